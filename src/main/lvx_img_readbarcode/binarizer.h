#pragma once

#include <array>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"

namespace matrixcore {

// Turns a grey image into black and white: a bit matrix, or an 8-bit image with black as 255.
class Binarizer : public OVObjectBase {
public:
    explicit Binarizer(OVRef<OVMatrix> source) : source(source) {}
    virtual bool getBlackRow(int y, OVRef<BitArray>& row) = 0;
    virtual OVRef<BitMatrix> getBlackMatrix() = 0;
    virtual OVRef<Binarizer> createBinarizer(OVRef<OVMatrix> source) const = 0;
    OVRef<OVMatrix> getMatrix() const { return matrix; }

    OVRef<OVMatrix> source;
    bool outputToMatrix = false;
    OVRef<OVMatrix> matrix;
};

// One threshold for the whole image, or row, from its luminance histogram.
class GlobalHistogramBinarizer : public Binarizer {
public:
    using Binarizer::Binarizer;
    bool getBlackRow(int y, OVRef<BitArray>& row) override;
    OVRef<BitMatrix> getBlackMatrix() override;
    OVRef<Binarizer> createBinarizer(OVRef<OVMatrix> source) const override;

protected:
    static constexpr int kBuckets = 32;
    std::array<int, kBuckets> buckets{};
};

// A threshold for each block of pixels, from the blocks around it. Binarizes when it is constructed.
class HybridBinarizer : public GlobalHistogramBinarizer {
public:
    // Power 0 chooses the block by the size of the image.
    HybridBinarizer(OVRef<OVMatrix> source, int blockSizePower, bool outputToMatrix);
    bool getBlackRow(int y, OVRef<BitArray>& row) override;
    OVRef<BitMatrix> getBlackMatrix() override { return blackMatrix; }
    OVRef<Binarizer> createBinarizer(OVRef<OVMatrix> source) const override;

private:
    void binarizeBlocks();

    OVRef<BitMatrix> blackMatrix;
    int blockSizePower;
};

// For images that have two levels already.
class BinarizerToNothing : public Binarizer {
public:
    BinarizerToNothing(OVRef<OVMatrix> source, bool outputToMatrix);
    bool getBlackRow(int y, OVRef<BitArray>& row) override;
    OVRef<BitMatrix> getBlackMatrix() override;
    OVRef<Binarizer> createBinarizer(OVRef<OVMatrix> source) const override;
};

}  // namespace matrixcore
