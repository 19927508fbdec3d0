#pragma once

#include <string>

#include "main/lvx_img_readbarcode/records/result.h"

namespace orvane::lvx {

// Between the text of an EAN/UPC code and that of its add-on; the raw bytes go without it.
constexpr char kAddOnSeparator = '-';

OVRef<OVArray<unsigned char>> MakeBytesWithoutSeparator(const std::string& text);
void SetTextWithAddOn(matrixcore::Result& result, const std::string& text);

}  // namespace orvane::lvx
