#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "main/lvx_img_readbarcode/records/result.h"

namespace orvane::lvx {

// Turns corrected and unmasked DotCode codewords into text.
class DotCodeText {
public:
    explicit DotCodeText(std::vector<int> codewords) : mCodewords(std::move(codewords)) {}

    bool Decode();  // false when the codewords make no sense
    const std::string& GetText() const { return mText; }
    const std::vector<matrixcore::ECISegment>& GetSegments() const { return mSegments; }

private:
    enum Set { kError = -1, kSetA, kSetB, kSetC, kBinary, kSameSet, kAtEnd };

    // Each decodes codewords up to `end` and answers the set that goes on behind them.
    Set DecodeSet(Set set, size_t end, bool isNested);  // A, B or C
    Set DecodeBinary(size_t end);

    // One codeword; kSameSet when the set stays.
    Set DecodeInSetA(int value, bool isNested);
    Set DecodeInSetB(int value, bool isNested);
    Set DecodeInSetC(int value, bool isNested);
    Set DecodeCommon(int value);
    Set Shift(Set set, int count);
    Set ShiftUp(bool isSetA);
    void TakeFunction(int value);
    bool TakeMacro(int value);
    void AddDigits(int value);

    bool AddByteDigits(int64_t number, int count);

    std::vector<int> mCodewords;
    size_t mNext = 0;
    std::string mText, mTrailer;
    std::vector<matrixcore::ECISegment> mSegments;
    int mCharacterSetBytes = 0, mCharacterSet = 0;  // still to come inside binary data
};

}  // namespace orvane::lvx
