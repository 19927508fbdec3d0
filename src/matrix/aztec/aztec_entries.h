/*
 * Declares free functions that create an Aztec sampler, run it on a code area, improve a first
 * result and decode the sampled modules. A sampler from the first function is handed to the
 * sampling and refitting calls, and their result goes to the decoder, which needs no sampler.
 * Failure shows as an empty out reference or as false.
 */
#pragma once

#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "matrix/aztec/aztec_sampler.h"
#include "matrix/aztec/aztec_sampler_result.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"

// The module function table's entries for Aztec symbols.
namespace orvane::lvx {

void CreateAztecSampler(OVRef<AztecSampler>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> secondImage,
                        DecodeHints* hints);
void RunAztecSamplerEntry(OVRef<AztecSampler> sampler, OVRef<AztecSamplerResult>& out, LVX_CodeArea* codeArea);
void RefitAztecSymbolEntry(OVRef<AztecSampler> sampler, OVRef<AztecSamplerResult>& out,
                           OVRef<AztecSamplerResult> first);
void LocateAztecReferenceGridEntry(OVRef<AztecSampler> sampler, OVRef<AztecSamplerResult>& out,
                                   OVRef<AztecSamplerResult> first);
bool SampleAztecGridByCellsEntry(OVRef<AztecSampler> sampler, OVRef<AztecSamplerResult> result,
                                 OVRef<OVMatrix>& moduleGrey);
void DecodeAztecSymbol(OVRef<matrixcore::DecoderResult>& out, OVRef<AztecSamplerResult> result, int* confidence);

}  // namespace orvane::lvx
