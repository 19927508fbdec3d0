#pragma once

#include <algorithm>
#include <vector>

#include "pipeline/code_area.h"

// What the quick scan of a zone's bars says of its formats.
namespace orvane::lvx {

inline bool HasBars(const LVX_CodeArea& area) { return area.formats.HasAnyFormat(BFG_LINEAR | BFG_DATABAR); }

inline int BetterConfidence(const FormatDecodeStat& record) {
    return std::max(record.confidences[0], record.confidences[1]);
}

inline bool IsWithoutConfidence(const FormatDecodeStat& record) {
    return record.confidences[0] == 0 && record.confidences[1] == 0;
}

inline bool RulesOutEveryFormat(const std::vector<FormatDecodeStat>& records) {
    return !records.empty() && std::all_of(records.begin(), records.end(), IsWithoutConfidence);
}

}  // namespace orvane::lvx
