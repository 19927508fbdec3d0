/*
 * Turns the votes gathered for a symbol's codewords into a decoded result. The votes are filled
 * from a detection or supplied by the caller, then flattened row by row into a list of codewords
 * together with the doubts about them. The candidate search receives both, along with a callback
 * that decodes the bit stream of a corrected list. The ranked values also go back to the caller.
 */
#include "pdf417/micro_decoding.h"

#include "pdf417/candidate_search.h"
#include "pdf417/micro_structure.h"
#include "pdf417/pdf417_bit_stream.h"

namespace matrixcore::pdf417 {
namespace {

// The index runs on across rows and counts data columns alone, so `codewords` must already hold
// rows times data columns. The outer columns, 0 and innerColumns + 1, are left out.
CodewordDoubts ReadMatrix(const MicroPDF417Request& request, const VoteMatrix& votes, ValueVotes& valueVotes,
                          CodewordVector& codewords) {
    CodewordDoubts doubts;
    size_t codeword = 0;
    for (int row = 0; row < request.rows; ++row) {
        for (int column = 1; column <= request.innerColumns; ++column) {
            if (column == GetCentreColumn(request.innerColumns)) continue;
            const std::vector<RankedValue>& ranked = valueVotes.Row(row)[column] =
                votes.Row(row)[column].RankedValues();
            if (ranked.empty()) {
                // A position without votes is recorded as an erasure, so that its index still
                // counts and later codewords stay in place.
                doubts.erasures.push_back(static_cast<int>(codeword));
            } else {
                doubts.Add(codeword, ranked, codewords);
            }
            ++codeword;
        }
    }
    doubts.SortCandidates();
    return doubts;
}

}  // namespace

OVRef<DecoderResult> DecodeMicroPDF417CodewordCandidates(const MicroPDF417Request& request,
                                                         OVRef<ValueVotes>& valueVotes, CodewordVector& codewords) {
    const int rows = request.rows, columns = request.innerColumns + 2;
    // Nothing has been written to the outputs at this point, so they keep their former contents on
    // this and the next two early returns.
    if (rows < 1 || request.innerColumns < 1 || request.checkWords < 1) return {};
    OVRef<VoteMatrix> ownVotes;
    VoteMatrix* votes = request.votes;
    if (request.detection) {
        // Votes from a detection take precedence over the caller's; `ownVotes` keeps that matrix
        // alive until the function returns.
        ownVotes = orvane::MakeOVRefOfObject<VoteMatrix>(rows, columns);
        votes = ownVotes.get();
        if (!FillVotes(*request.detection, rows, *votes)) return {};
    }
    if (!votes || votes->rows < rows || votes->columns < columns) return {};

    valueVotes = orvane::MakeOVRefOfObject<ValueVotes>(rows, columns);
    codewords.resize(static_cast<size_t>(rows) * CountDataColumns(request.innerColumns));
    const CodewordDoubts doubts = ReadMatrix(request, *votes, *valueVotes, codewords);
    const auto decode = [&request](CodewordVector& corrected) {
        // The check words are part of the total: 28 codewords with 7 check words leave 21 for
        // data.
        const int dataCount = static_cast<int>(corrected.size()) - request.checkWords;
        return DecodePDF417BitStream(corrected, request.checkWords, dataCount, true, request.composite);
    };
    return SearchCandidates({request.checkWords, CR_MICRO_PDF417, decode, request.hints}, doubts, codewords);
}

OVRef<DecoderResult> DecodeMicroPDF417Codewords(DetectionResult& detection, CodewordVector& codewords,
                                                PDF417DecodeInfo& decodeInfo, orvane::lvx::DecodeHints* hints) {
    MicroPDF417Request request;
    request.rows = detection.metadata->rowCount;
    request.innerColumns = detection.columnCount;
    // For this kind of symbol ecLevel holds the number of check words itself, as the subtraction
    // from the codeword count shows.
    request.checkWords = detection.metadata->ecLevel;
    request.detection = &detection;
    request.composite = detection.composite;
    request.hints = hints;
    return DecodeMicroPDF417CodewordCandidates(request, decodeInfo.valueVotes, codewords);
}

void DecodeMicroPDF417CodewordsSlot(OVRef<DecoderResult>& out, OVRef<DetectionResult> detection,
                                    OVRef<PDF417DecodeInfo>& decodeInfo, orvane::lvx::DecodeHints* hints) {
    // Cleared first, so that a missing input leaves null and not an earlier result.
    out.Reset();
    if (!detection || !decodeInfo) return;
    CodewordVector codewords;
    out = DecodeMicroPDF417Codewords(*detection, codewords, *decodeInfo, hints);
}

}  // namespace matrixcore::pdf417
