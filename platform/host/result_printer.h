#pragma once

#include <string>

#include "main/lvx_main/entry/public/barcode_result.h"

namespace orvane::host {

// A line for a barcode: file, page from 1, format and text, separated by tabs.
std::string MakePlainLine(const std::string& file, int page, const lvx::CBarcodeResultItem& item);
// The same and all else that is known, as one JSON object in ASCII.
std::string MakeJsonLine(const std::string& file, int page, const lvx::CBarcodeResultItem& item);

}  // namespace orvane::host
