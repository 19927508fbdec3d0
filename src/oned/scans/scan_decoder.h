#pragma once

#include <cstdint>

#include "oned/characters/format_families.h"
#include "oned/oned_decoder.h"

namespace orvane::lvx {

// Calls `use` with a decoder of the class that reads lines of the format, and answers what it answers.
template <class Use>
auto WithScanDecoder(uint64_t format, LVX_CodeArea* codeArea, const Use& use) {
    if (format & kDataBarRowFormats) {
        LVXDatabarDecoder decoder(codeArea);
        return use(static_cast<LVXOnedDecoder&>(decoder));
    }
    if (format == BF_GS1_DATABAR_EXPANDED) {
        LVXDatabarExpandedDecoder decoder(codeArea);
        return use(static_cast<LVXOnedDecoder&>(decoder));
    }
    LVXOnedDecoder decoder(codeArea);
    return use(decoder);
}

}  // namespace orvane::lvx
