#pragma once

namespace orvane::lvx {

class LVXOnedDecoderBase;

// Whether the unit sequence may be a part of a longer code, of which the picture or a blot hides the rest. Formats
// whose start and stop patterns also stand inside of their characters are only told apart by the paper around them.
bool MayBelongToLongerCode(const LVXOnedDecoderBase& decoder);

}  // namespace orvane::lvx
