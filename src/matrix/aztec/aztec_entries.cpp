/*
 * Checks the references and pointers it is handed and passes the work on to an AztecSampler or a
 * Decoder. Where there is an out reference, it is left empty if an input is missing or the step
 * fails.
 */
#include "matrix/aztec/aztec_entries.h"

#include "matrix/aztec/aztec_decoder.h"

namespace orvane::lvx {

void CreateAztecSampler(OVRef<AztecSampler>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> secondImage,
                        DecodeHints* hints) {
    out.Reset();
    if (binaryImage) out = MakeOVRefOfObject<AztecSampler>(binaryImage, secondImage, hints);
}

void RunAztecSamplerEntry(OVRef<AztecSampler> sampler, OVRef<AztecSamplerResult>& out, LVX_CodeArea* codeArea) {
    out.Reset();
    if (sampler && codeArea) out = sampler->RunAztecSampler(*codeArea);
}

void RefitAztecSymbolEntry(OVRef<AztecSampler> sampler, OVRef<AztecSamplerResult>& out,
                           OVRef<AztecSamplerResult> first) {
    out.Reset();
    if (sampler && first) out = sampler->RefitWholeSymbol(*first);
}

void LocateAztecReferenceGridEntry(OVRef<AztecSampler> sampler, OVRef<AztecSamplerResult>& out,
                                   OVRef<AztecSamplerResult> first) {
    out.Reset();
    // On success the caller gets the object it passed in, not a new result.
    if (sampler && first && sampler->LocateReferenceGrid(*first)) out = first;
}

bool SampleAztecGridByCellsEntry(OVRef<AztecSampler> sampler, OVRef<AztecSamplerResult> result,
                                 OVRef<OVMatrix>& moduleGrey) {
    return sampler && result && sampler->SampleByReferenceGrid(*result, moduleGrey);
}

void DecodeAztecSymbol(OVRef<matrixcore::DecoderResult>& out, OVRef<AztecSamplerResult> result, int* confidence) {
    // An empty result needs no check here, because decode returns empty for it. Each call takes a
    // new Decoder, which keeps the state of one symbol. The confidence stays untouched if decoding
    // fails before error correction succeeds.
    out = matrixcore::aztec::Decoder().decode(result, confidence);
}

}  // namespace orvane::lvx
