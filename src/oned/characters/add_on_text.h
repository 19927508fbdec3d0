#pragma once

#include <string>

#include "main/lvx_img_readbarcode/records/result.h"

// The result of an EAN/UPC code takes that of the add-on beside it over as soon as both are read:
// - in one binary image: DecodeAndMergeAddOn;
// - in a zone, by several of its deblur modes: HandBackBestResult;
// - in a zone, from several of its pictures: ChooseCandidateResult;
// - in two zones of a page: AttachAddOns in linear_result_merge.cpp.
namespace orvane::lvx {

// Between the text of an EAN/UPC code and that of its add-on; the raw bytes go without it.
constexpr char kAddOnSeparator = '-';

OVRef<OVArray<unsigned char>> MakeBytesWithoutSeparator(const std::string& text);
void SetTextWithAddOn(matrixcore::Result& result, const std::string& text);

}  // namespace orvane::lvx
