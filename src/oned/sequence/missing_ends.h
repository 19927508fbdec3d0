#pragma once

namespace orvane::lvx {

class LVXOnedDecoderBase;

// A code printed without start and stop characters is decoded as if it had them: the outermost characters, which stood
// in for them while the rows were read, become data. False when the code can't be completed.
bool AddMissingEnds(LVXOnedDecoderBase& decoder);

}  // namespace orvane::lvx
