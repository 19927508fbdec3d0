/*
 * Checks the edge cases of the picture class: cutting out regions, sharing or copying pixels,
 * sizes it can't hold, inverting transforms and taking in foreign buffers. Several tests run a
 * table of cases through one short body and print a field of the case when a check fails. MakeGrey
 * and GetRowsOf turn rows of numbers into pictures and back, so the expected pixels can be read in
 * place.
 */
#include "platform/imaging/ov_matrix.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>

#include "platform/base/errorcodes.h"
#include "testing/small_image.h"

namespace orvane {
namespace {
using namespace basic_structures;
using testing::GetRowsOf;
using testing::MakeGrey;
using testing::Rows;

// The source is given as rows, then columns, the region as x, y, width, height. A region at 90, 40
// in a picture 100 wide and 50 high keeps 10 columns and 10 rows. In the last case x plus width
// would overflow an int.
TEST(OVMatrix, RegionIsClippedToTheSource) {
    const OVMatrix image(50, 100, OVMatrix::k8U);
    struct Case {
        OVRect_<int> region;
        int columns, rows;
    };
    for (const Case& c : std::vector<Case>{
             {{90, 40, 20, 20}, 10, 10},
             {{-5, 0, 10, 10}, 5, 10},
             {{100, 0, 5, 5}, 0, 0},
             {{-20, -20, 10, 10}, 0, 0},
             {{10, 10, -3, 5}, 0, 0},
             {{50, 10, INT32_MAX, INT32_MAX}, 50, 40},
         }) {
        const OVMatrix part(image, c.region);
        EXPECT_EQ(part.GetCols(), c.columns) << c.region.x;
        EXPECT_EQ(part.GetRows(), c.rows) << c.region.x;
        EXPECT_EQ(part.empty(), c.columns == 0) << c.region.x;
    }
}

// The 60 goes to the region's top left pixel after both cuts, so the view must show it and the
// copy must still hold 6. The source dies with the inner block, so the view has to keep the pixels
// alive.
TEST(OVMatrix, ViewOutlivesItsSourceAndCopyIsIndependent) {
    OVMatrix view, copy;
    {
        OVMatrix image = MakeGrey({{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}});
        view = OVMatrix(image, {1, 1, 2, 2}, false);
        copy = OVMatrix(image, {1, 1, 2, 2});
        image.ptr(1)[1] = 60;
    }
    EXPECT_EQ(GetRowsOf(view), (Rows{{60, 7}, {10, 11}}));
    EXPECT_EQ(GetRowsOf(copy), (Rows{{6, 7}, {10, 11}}));
    // The view keeps the row step of its source, whose rows hold 4 bytes, so its own rows of 2
    // don't lie next to each other.
    EXPECT_GT(view.GetStep(), 2u);
    EXPECT_EQ(GetRowsOf(view.Clone()), GetRowsOf(view));
}

TEST(OVMatrix, UnusableSizesGiveAnEmptyImage) {
    // The low 32 bits of 2^20 times 2^20 are all zero, so a size worked out in int could pass for
    // a small one.
    for (const auto& [rows, columns] : {std::pair{0, 5}, {5, 0}, {-1, 5}, {1 << 20, 1 << 20}, {INT32_MAX, INT32_MAX}}) {
        EXPECT_TRUE(OVMatrix(rows, columns, OVMatrix::k8U).empty()) << rows;
    }
    EXPECT_EQ(GetRowsOf(OVMatrix(1, 2, OVMatrix::k8UC3, 7)), (Rows{{7, 7, 7, 7, 7, 7}}));
}

TEST(OVMatrix, InvertRefusesSingularMatrices) {
    struct Case {
        const char* name;
        std::vector<double> values;
        bool invertible;
    };
    // The tiny scale has a determinant of 1e-10 and still counts as invertible. In the dependent
    // rows 0.1 * 0.6 equals 0.2 * 0.3, but these decimals aren't exact in binary, so a test for
    // exactly zero can't be relied on.
    for (const Case& c : std::vector<Case>{
             {"perspective", {1.1, 0.2, 300, -0.1, 0.9, 40, 1e-4, 2e-5, 1}, true},
             {"tiny scale", {1e-5, 0, 7, 0, 1e-5, 9, 0, 0, 1}, true},
             {"affine", {0, 1, 0, -1, 0, 99}, true},
             {"no transform", {0, 0, 0, 0, 0, 0, 0, 0, 0}, false},
             {"dependent rows", {0.1, 0.2, 5, 0.3, 0.6, 9, 0, 0, 1}, false},
             {"not a number", {1, 0, NAN, 0, 1, 0, 0, 0, 1}, false},
         }) {
        const int rows = static_cast<int>(c.values.size()) / 3;
        OVMatrix m(rows, 3, OVMatrix::k64F);
        std::copy(c.values.begin(), c.values.end(), m.GetMat());
        EXPECT_EQ(m.Invert(), c.invertible) << c.name;
        EXPECT_EQ(m.Invert(), c.invertible) << c.name;  // and back
        // Two inversions lead back to the start; after a refusal this shows that the values were
        // left alone. NaN equals nothing, so that entry is let through.
        for (size_t i = 0; i < c.values.size(); ++i) {
            EXPECT_TRUE(std::isnan(c.values[i]) || std::abs(m.GetMat()[i] - c.values[i]) < 1e-6) << c.name << i;
        }
    }
}

// 1 and 254 are the nearest neighbours of the two allowed levels. They go into the very last
// pixel, which a check that samples or stops early would miss.
TEST(OVMatrix, IsBinaryAnswersFromThePixels) {
    OVMatrix image(3, 1000, OVMatrix::k8U, 255);
    image.ptr(1)[500] = 0;
    EXPECT_TRUE(image.IsBinary());
    for (int other : {1, 254}) {
        image.ptr(2)[999] = other;
        EXPECT_FALSE(image.IsBinary()) << other;
    }
    EXPECT_FALSE(OVMatrix().IsBinary());
    EXPECT_FALSE(OVMatrix(2, 2, OVMatrix::k8UC3).IsBinary());
}

TEST(OVMatrix, NormalizingThereAndBackKeepsTheImage) {
    const OVMatrix image = MakeGrey({{0, 51, 255}});
    OVMatrix normalized, back;
    image.ConvertToNormalize(normalized, OVMatrix::k32F);
    EXPECT_FLOAT_EQ(normalized.ptr<float>(0)[1], 0.2f);
    // As a byte level 1.5 would be 382.5; it has to end at 255 and not wrap.
    normalized.ptr<float>(0)[2] = 1.5f;
    normalized.ConvertToNormalize(back, OVMatrix::k8U);
    EXPECT_EQ(GetRowsOf(back), GetRowsOf(image));
}

TEST(OVMatrix, ReadsEveryPixelFormat) {
    struct Case {
        ImagePixelFormat format;
        int width, stride;
        std::vector<uint8_t> bytes;  // two rows
        Rows expected;
    };
    // Colours come out as BGR without alpha, and the padding of 99 must not show. With one bit a
    // pixel the highest bit comes first: 0x80, 0x80 lights pixels 0 and 8. Sixteen-bit grey is
    // little-endian and keeps its high byte, so 0x34, 0x12 gives 0x12.
    for (const Case& c : std::vector<Case>{
             {IPF_GRAY_8, 2, 3, {1, 2, 99, 3, 4, 99}, {{1, 2}, {3, 4}}},
             {IPF_BINARY_8, 2, 2, {0, 255, 255, 0}, {{0, 255}, {255, 0}}},
             {IPF_BINARY_8_INVERTED, 2, 2, {0, 255, 255, 0}, {{255, 0}, {0, 255}}},
             {IPF_BINARY_1,
              9,
              2,
              {0x80, 0x80, 0x01, 0},
              {{255, 0, 0, 0, 0, 0, 0, 0, 255}, {0, 0, 0, 0, 0, 0, 0, 255, 0}}},
             {IPF_BGR_24, 1, 4, {1, 2, 3, 99, 4, 5, 6, 99}, {{1, 2, 3}, {4, 5, 6}}},
             {IPF_RGB_24, 1, 3, {1, 2, 3, 4, 5, 6}, {{3, 2, 1}, {6, 5, 4}}},
             {IPF_BGRA_32, 1, 4, {1, 2, 3, 99, 4, 5, 6, 99}, {{1, 2, 3}, {4, 5, 6}}},
             {IPF_RGBA_32, 1, 4, {1, 2, 3, 99, 4, 5, 6, 99}, {{3, 2, 1}, {6, 5, 4}}},
             {IPF_GRAY_16, 1, 2, {0x34, 0x12, 0xff, 0xfe}, {{0x12}, {0xfe}}},
         }) {
        OVMatrix matrix;
        EXPECT_EQ(matrix.GetMatrixByCImageData(OVImageDataInner(c.bytes.data(), c.width, 2, c.stride, c.format)), 0);
        EXPECT_EQ(GetRowsOf(matrix), c.expected) << c.format;
    }
}

TEST(OVMatrix, RefusesUnusableBuffers) {
    const uint8_t bytes[16] = {};
    OVMatrix matrix = MakeGrey({{5}});
    EXPECT_EQ(matrix.UpdateDataByCImageData(nullptr), EC_NULL_ARGUMENT);
    struct Case {
        const uint8_t* bytes;
        int width, height, stride, format, code;
    };
    // The array has 16 bytes, so large sizes must be refused before a pixel is read. Two BGR
    // pixels need 6 bytes a row, more than the stride of 5. A refusal leaves the matrix as it was,
    // which the check of the 5 at the end proves.
    for (const Case& c : std::vector<Case>{
             {nullptr, 2, 2, 2, IPF_GRAY_8, EC_NULL_ARGUMENT},
             {bytes, 2, 2, 2, 99, EC_PIXEL_FORMAT_INVALID},
             {bytes, 4, 2, 3, IPF_GRAY_8, EC_VALUE_INVALID},
             {bytes, 2, 2, 5, IPF_BGR_24, EC_VALUE_INVALID},
             {bytes, 2, 2, -2, IPF_GRAY_8, EC_VALUE_INVALID},
             {bytes, 0, 2, 2, IPF_GRAY_8, EC_VALUE_INVALID},
             {bytes, 2, 65536, 2, IPF_GRAY_8, EC_VALUE_INVALID},
             {bytes, 65535, 65535, 65535, IPF_GRAY_8, EC_VALUE_INVALID},
         }) {
        const OVImageDataInner image(c.bytes, c.width, c.height, c.stride, static_cast<ImagePixelFormat>(c.format));
        EXPECT_EQ(matrix.GetMatrixByCImageData(image), c.code) << c.width << "x" << c.height;
    }
    EXPECT_EQ(GetRowsOf(matrix), Rows{{5}});
}

}  // namespace
}  // namespace orvane
