#pragma once

#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Pharmacodes of few bars look like letters and like parts of other codes: who wants every format doesn't get them.
bool ReadsShortPharmacodes(uint64_t wantedFormats);

// Reads a one-track pharmacode; empty when there is none, or when the hints don't ask for one. Nothing tells where such
// a code begins: it is taken to stand as the page does, which the image may show upside down, and the reading from the
// other end is attached to the result.
OVRef<matrixcore::Result> DecodeOneTrackPharmacode(LVX_CodeArea& codeArea, const OVRef<OVMatrix>& binaryImage,
                                                   DecodeHints& hints, bool isPageUpsideDown = false);

}  // namespace orvane::lvx
