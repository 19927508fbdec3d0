#pragma once

#include <string>

#include "main/lvx_img_readbarcode/records/result.h"
#include "platform/base/ovquad.h"
#include "platform/base/ovref.h"

namespace orvane::lvx {

// Whether the add-on follows the end of the code, not that of a neighbour that the zone holds too.
bool StandsBehind(const OV_Quad& addOn, size_t digitCount, const OV_Quad& code);

// The confidence of both together. A code that is hardly read doesn't become sure by its add-on.
int JoinConfidences(int code, int addOn);

class LVXOnedDecoderBase;

// Whether rows show the digits of an add-on by themselves. Together, rows of mere background may give a text that
// hardly any of them shows.
bool IsAddOnSeenOnRows(const LVXOnedDecoderBase& decoder, const std::string& text);

// Finds the columns of an EAN/UPC code that has an add-on beside it, or of the add-on when that is what was read.
bool FindAddOnRange(LVXOnedDecoderBase& decoder, bool& reversed, bool twoDigits);

// Reads what lies beside the columns found. Without a code the add-on itself is the result.
void DecodeAndMergeAddOn(LVXOnedDecoderBase& decoder, OVRef<matrixcore::Result>& mainResult, bool reversed);

}  // namespace orvane::lvx
