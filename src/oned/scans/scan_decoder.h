#pragma once

#include <cstdint>

#include "oned/oned_decoder.h"
#include "settings/format_families.h"

namespace orvane::lvx {

const LVXIFragmentDecoder* SelectScanFragmentDecoder(uint64_t format);  // exact values only; null = none

// Calls `use` with a decoder that is set up for lines of the format, and answers what it answers.
template <class Use>
auto WithScanDecoder(uint64_t format, DecodeHints& hints, LVX_CodeArea* codeArea, const Use& use) {
    const auto setUpAndUse = [&](LVXOnedDecoder&& decoder) {
        decoder.mFragmentDecoder = SelectScanFragmentDecoder(format);
        return use(decoder);
    };
    const LinearRequest request{&hints};
    if (format & kDataBarRowFormats) return setUpAndUse(LVXDatabarDecoder(codeArea, request));
    if (format == BF_GS1_DATABAR_EXPANDED) return setUpAndUse(LVXDatabarExpandedDecoder(codeArea, request));
    return setUpAndUse(LVXOnedDecoder(codeArea, request));
}

}  // namespace orvane::lvx
