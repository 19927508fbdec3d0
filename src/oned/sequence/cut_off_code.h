#pragma once

namespace orvane::lvx {

class LVXOnedDecoderBase;

// Whether the text is only a part of what the rows show, as where the picture cuts a code off: bars go on behind an
// end. Short end patterns also stand inside of characters, so that a part of a code may pass for a whole one.
bool IsPartOfLongerCode(const LVXOnedDecoderBase& decoder);

}  // namespace orvane::lvx
