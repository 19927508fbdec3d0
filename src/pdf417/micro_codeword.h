#pragma once

#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "pdf417/codeword_reader.h"
#include "pdf417/pdf417_types.h"

namespace matrixcore::pdf417 {

// What the steps of reading one MicroPDF417 symbol share.
struct MicroPDF417Context {
    PDF417ScanningContext scanning;
    bool composite = false;    // the two-dimensional part above a linear code
    int compositeColumns = 0;  // its data columns
    bool ccA = false;          // found to be a composite component A
    int rapStarts = 0;         // left << 16 | centre << 8 | right

    bool IsStopped() const;
};

enum class MicroCodewordKind { kData, kRowAddress };

// Widths of the codewords that were read so far, pixels.
struct CodewordWidths {
    int minimum = 0, maximum = 0;
    bool IsKnown() const { return maximum > 0; }
    void Include(int width);
    CodewordWidths Scaled(int numerator, int denominator) const;
};

// The codeword that begins near the column on the image row; never null, but invalid when none is there. A row
// address has its number as value. The search's widths are those of the kind; 0 = any.
OVRef<Codeword> DetectMicroPDF417Codeword(const MicroPDF417Context& context, const OVMatrix& image,
                                          const CodewordSearch& search, int startColumn, int imageRow,
                                          MicroCodewordKind kind);

// Tells which rows take part in the mean width deviation of a column.
class SampledRows {
public:
    explicit SampledRows(int step) : mStep(step) {}
    bool IsNextSampled() {
        const bool isSampled = mPassed == mStep;
        mPassed = isSampled ? 0 : mPassed + 1;
        return isSampled;
    }
    void Add(float deviation) {
        mSum += deviation;
        ++mCount;
    }
    float Mean() const { return mCount > 0 ? mSum / static_cast<float>(mCount) : -1; }  // -1: none

private:
    const int mStep;
    int mPassed = 0, mCount = 0;
    float mSum = 0;
};

}  // namespace matrixcore::pdf417
