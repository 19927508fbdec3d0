/*
 * Puts the deblurring classes behind plain functions in a module function table. The micro reader
 * is built, run and dropped within one call, whereas the PDF417 reader is created once and passed
 * back in, because its votes, measures and attempts must last from call to call. The caller sets
 * the attempts and collects the votes first, may ask for the dimensions, and then runs either the
 * full reading or the merge alone. HandOver turns each reading into the output arguments.
 */
#include "pdf417/pdf417_deblur_entries.h"

#include <utility>

#include "pdf417/pdf417_deblur.h"

namespace orvane::lvx {
namespace {

using DecodeInfos = ModuleFunctionTable::DecodeInfos;
using matrixcore::pdf417::kIndicatorColumns;

// `out` is written in either case and is empty after a failure; the other outputs then keep what
// the caller had in them. The reading comes by value so that its codewords can be moved out.
void HandOver(PDF417_Deblur::Reading reading, OVRef<matrixcore::DecoderResult>& out,
              OVRef<matrixcore::ValueVotes>& votes, OVRef<matrixcore::ReadPositions>* positions,
              matrixcore::CodewordVector& codewords) {
    out = reading.decoded;
    if (!out) return;
    votes = reading.readings.valueVotes;
    if (positions) *positions = reading.readings.readPositions;
    codewords = std::move(reading.codewords);
}

// `infos` may be null, but the image and the code area are dereferenced and may not. The answer
// tells whether the symbol is component A, not whether it was read: that is for `out` to say.
bool RunMicroPDF417Deblur(OVRef<matrixcore::DecoderResult>& out, DecodeHints* hints, OVContourImg* contourImage,
                          const DecodeInfos* infos, OVMatrix* greyImage, LVX_CodeArea* codeArea,
                          OVRef<matrixcore::ValueVotes>& votes, matrixcore::CodewordVector& codewords) {
    MicroPDF417_Deblur deblur(hints, contourImage);
    deblur.SetDecodeInfos(infos);
    if (infos) deblur.CollectVotes(*infos);
    HandOver(deblur.Run(*greyImage, *codeArea), out, votes, nullptr, codewords);
    return deblur.GetSymbol().isComponentA;
}

void CreatePDF417Deblur(OVRef<PDF417_Deblur>& out, DecodeHints* hints, OVContourImg* contourImage) {
    out = MakeOVRefOfObject<PDF417_Deblur>(hints, contourImage);
}

void RunPDF417Deblur(OVRef<PDF417_Deblur> deblur, OVRef<matrixcore::DecoderResult>& out, OVMatrix* greyImage,
                     LVX_CodeArea* codeArea, OVRef<matrixcore::ValueVotes>& votes,
                     OVRef<matrixcore::ReadPositions>& positions, matrixcore::CodewordVector& codewords) {
    HandOver(deblur->Run(*greyImage, *codeArea), out, votes, &positions, codewords);
}

// These votes serve the grid reading until a failed merge puts its own in their place.
void SetPDF417DeblurParameters(OVRef<PDF417_Deblur> deblur, OVRef<matrixcore::ValueVotes> votes, int, int) {
    deblur->SetKnownVotes(votes);
}

void CollectPDF417DeblurVotes(OVRef<PDF417_Deblur> deblur, const DecodeInfos& infos, float& bestScore) {
    bestScore = deblur->CollectVotes(infos);
}

void GetPDF417DeblurDimensions(OVRef<PDF417_Deblur> deblur, int& rows, int& columns, int& ecLevel, int& candidateHint) {
    const matrixcore::pdf417::SymbolMeasures& symbol = deblur->GetSymbol();
    rows = symbol.rows;
    // Counts both indicators, so 5 data columns are reported as 7. Without column votes the -1
    // becomes 1, which the caller must not take for a real count.
    columns = symbol.dataColumns + kIndicatorColumns;
    ecLevel = symbol.ecLevel;
    candidateHint = deblur->GetCandidateHint();
}

// The pointer is stored and the list isn't copied, so it must outlive the runs that use it.
void SetPDF417DeblurDecodeInfos(OVRef<PDF417_Deblur> deblur, const DecodeInfos* infos) {
    deblur->SetDecodeInfos(infos);
}

// Tries another size on the same attempts, which must have been set before. The size replaces the
// voted one in the reader and stays there afterwards.
void RunPDF417DeblurAlternative(OVRef<PDF417_Deblur> deblur, OVRef<matrixcore::DecoderResult>& out,
                                OVRef<matrixcore::ValueVotes>& votes, OVRef<matrixcore::ReadPositions>& positions,
                                matrixcore::CodewordVector& codewords, int rows, int columns, int ecLevel) {
    matrixcore::pdf417::SymbolMeasures& symbol = deblur->GetSymbol();
    symbol.rows = rows;
    // Undoes the addition in GetPDF417DeblurDimensions: 7 columns are 5 of data.
    symbol.dataColumns = columns - kIndicatorColumns;
    symbol.ecLevel = ecLevel;
    HandOver(deblur->DecodeMergedCandidates(), out, votes, &positions, codewords);
}

}  // namespace

void FillPDF417DeblurEntries(ModuleFunctionTable& table) {
    table.RunMicroPDF417Deblur = RunMicroPDF417Deblur;
    table.CreatePDF417Deblur = CreatePDF417Deblur;
    table.RunPDF417Deblur = RunPDF417Deblur;
    table.SetPDF417DeblurParameters = SetPDF417DeblurParameters;
    table.CollectPDF417DeblurVotes = CollectPDF417DeblurVotes;
    table.GetPDF417DeblurDimensions = GetPDF417DeblurDimensions;
    table.SetPDF417DeblurDecodeInfos = SetPDF417DeblurDecodeInfos;
    table.RunPDF417DeblurAlternative = RunPDF417DeblurAlternative;
}

}  // namespace orvane::lvx
