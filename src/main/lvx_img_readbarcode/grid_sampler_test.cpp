/*
 * Tests grid sampling on a synthetic checkerboard whose module colours follow from their indices,
 * so expected values can be computed. The fixture holds a binary and a grey image of the same
 * pattern and passes them through SampleModuleGrid. Its grey buffer and confidence last from one
 * call to the next within a test, and some tests depend on that. Scoring is also tested alone, on
 * two modules with chosen grey values.
 */
#include "main/lvx_img_readbarcode/grid_sampler.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

using matrixcore::BitMatrix;

// Row by row a 3 x 3 matrix that scales by the module size and shifts x: with 4 and -3, the centre
// 0.5 lands on -1.
OVRef<OVMatrix> ModulesToPixels(double modulePixels, double shiftX = 0) {
    const double values[9] = {modulePixels, 0, shiftX, 0, modulePixels, 0, 0, 0, 1};
    return OVTransform::CreateOperateMatFromValue(values);
}

struct PlainSampler : LVXBarocdeModuleSampler {
    explicit PlainSampler(OVRef<OVMatrix> grey) : LVXBarocdeModuleSampler(nullptr) { secondImage_ = grey; }
    OVRef<OVMatrix> CreateTransform(Point, Point, Point, Point, int, int) override { return {}; }
};

// A checkerboard of 8 x 8 modules, 4 pixels each; dark is 255 in the binary image, 40 in the grey one.
class GridSampler : public ::testing::Test {
protected:
    GridSampler() : sampler(grey) {
        for (int y = 0; y < 32; y++) {
            for (int x = 0; x < 32; x++) {
                // Module (0, 0) is dark, and so is each one whose column and row add up to an even
                // number.
                const bool dark = (x / 4 + y / 4) % 2 == 0;
                binary->ptr(y)[x] = dark ? 255 : 0;
                grey->ptr(y)[x] = dark ? 40 : 200;
            }
        }
    }
    // Takes columns as the row count too. The result is empty when sampling fails.
    OVRef<BitMatrix> sample(int columns, const OVRef<OVMatrix>& transform, bool majority, bool tolerateOutside) {
        OVRef<BitMatrix> out;
        SampleModuleGrid(sampler, out, binary, moduleGrey, {columns, columns, transform},
                         {.majority3x3 = majority, .truncateCoordinates = true, .tolerateOutside = tolerateOutside},
                         &confidence);
        return out;
    }

    OVRef<OVMatrix> binary = MakeOVRefOfObject<OVMatrix>(32, 32, OVMatrix::k8U);
    OVRef<OVMatrix> grey = MakeOVRefOfObject<OVMatrix>(32, 32, OVMatrix::k8U);
    OVRef<OVMatrix> moduleGrey;
    // Must stay declared after grey, because members are built in this order and the constructor
    // hands grey to the sampler.
    PlainSampler sampler;
    int confidence = -1;
};

// Centres fall on pixel 4 * i + 2, so the 3 x 3 window covers 4 * i + 1 to 4 * i + 3 and stays
// within its module. Both ways of reading must therefore agree.
TEST_F(GridSampler, SamplesAndScoresAllModules) {
    for (bool majority : {false, true}) {
        const OVRef<BitMatrix> modules = sample(8, ModulesToPixels(4), majority, false);
        ASSERT_TRUE(modules);
        for (int y = 0; y < 8; y++) {
            for (int x = 0; x < 8; x++) EXPECT_EQ(bool(modules->get(x, y)), (x + y) % 2 == 0) << x << ", " << y;
        }
        EXPECT_EQ(confidence, 100);
    }
}

TEST_F(GridSampler, ModulesOutsideTheImage) {
    // The first centre lands on x = -2, just beyond the limit.
    EXPECT_FALSE(sample(8, ModulesToPixels(4, -4), false, false));
    // The ninth centre lands on 34, while positions have to be below 33.
    EXPECT_FALSE(sample(9, ModulesToPixels(4), false, false));
    const OVRef<BitMatrix> modules = sample(9, ModulesToPixels(4), false, true);
    ASSERT_TRUE(modules);
    EXPECT_FALSE(modules->get(8, 8));
    EXPECT_EQ(moduleGrey->ptr(8)[8], 0);
    EXPECT_TRUE(sample(8, ModulesToPixels(4, -3), false, false)) << "one pixel outside counts as the border";

    // At column centre 3.5, w is 0.125 and x becomes 14 / 0.125 = 112, far outside the image.
    const double horizon[9] = {4, 0, 0, 0, 4, 0, -0.25, 0, 1};  // w = 0 at column 4
    EXPECT_FALSE(sample(8, OVTransform::CreateOperateMatFromValue(horizon), true, false));
    EXPECT_FALSE(sample(0, ModulesToPixels(4), false, false));
    // Comes from the value set on entry, not from a score, since the last call has no modules to
    // sample.
    EXPECT_EQ(confidence, 100);
}

// The first call leaves an 8 x 8 buffer behind. Were it reused for the 4 x 4 grid, the size check
// would turn the score into 0.
TEST_F(GridSampler, BufferOfALargerSymbolDoesNotSpoilTheScore) {
    sample(8, ModulesToPixels(4), false, false);
    sample(4, ModulesToPixels(4), false, false);
    EXPECT_EQ(confidence, 100);
}

TEST_F(GridSampler, BlocksGoIntoOneMatrix) {
    const auto modules = MakeOVRefOfObject<BitMatrix>(8, 8);
    // Made at full size beforehand, as SampleModuleGrid would otherwise make a buffer of only the
    // block's 4 x 4 modules.
    moduleGrey = MakeOVRefOfObject<OVMatrix>(8, 8, OVMatrix::k8U);
    for (int x : {0, 4}) {
        for (int y : {0, 4}) {
            OVRef<BitMatrix> out;
            SampleModuleGrid(sampler, out, binary, moduleGrey, {4, 4, ModulesToPixels(4), x, y},
                             {.truncateCoordinates = true}, &confidence, modules);
            EXPECT_TRUE(out == modules);
        }
    }
    // Scored again after the loop, because the score of a single block also covers modules that
    // are not filled yet.
    EXPECT_EQ(ScoreModuleMatrix(moduleGrey, modules), 100);
    EXPECT_TRUE(modules->get(5, 5) && modules->get(0, 6) && !modules->get(7, 0));
}

TEST_F(GridSampler, MeasuredColumnAndRowCentres) {
    std::vector<OVRef<matrixcore::ResultPoint>> columns, rows;
    for (int i = 0; i < 8; i++) {
        // Off the true centre on purpose: 4 * i + 1.5 rounds to pixel 4 * i + 2 and 4 * i + 2.5 to
        // 4 * i + 3, both still in module i. The constant 3 and 2 play no part, as only x counts
        // for columns and y for rows.
        columns.push_back(MakeOVRefOfObject<matrixcore::ResultPoint>(4 * i + 1.5f, 3.f));
        rows.push_back(MakeOVRefOfObject<matrixcore::ResultPoint>(2.f, 4 * i + 2.5f));
    }
    OVRef<BitMatrix> modules;
    SampleGridByInverseMapping(modules, binary, 8, 8, ModulesToPixels(4), columns, rows);
    ASSERT_TRUE(modules);
    for (int i = 0; i < 8; i++) EXPECT_EQ(bool(modules->get(i, 3)), i % 2 == 1) << i;
    SampleGridByInverseMapping(modules, binary, 8, 9, ModulesToPixels(4), columns, rows);
    EXPECT_FALSE(modules) << "a row without centre";
}

TEST(ScoreModuleMatrix, ContrastAgainstOtherColour) {
    struct Case {
        int light, dark, score;
    };
    // Contrasts of 100, 115, 11 and -100; the last has the colours reversed and earns nothing.
    for (const Case& c : std::vector<Case>{{200, 100, 76}, {215, 100, 100}, {111, 100, 0}, {100, 200, 0}}) {
        auto grey = MakeOVRefOfObject<OVMatrix>(1, 2, OVMatrix::k8U);
        grey->ptr(0)[0] = static_cast<unsigned char>(c.light);
        grey->ptr(0)[1] = static_cast<unsigned char>(c.dark);
        auto modules = MakeOVRefOfObject<BitMatrix>(2, 1);
        modules->set(1, 0);
        EXPECT_EQ(ScoreModuleMatrix(grey, modules), c.score) << c.light << " over " << c.dark;
    }
    EXPECT_EQ(ScoreModuleMatrix(MakeOVRefOfObject<OVMatrix>(3, 3, OVMatrix::k8U), MakeOVRefOfObject<BitMatrix>(2, 3)),
              0);
}

}  // namespace
}  // namespace orvane::lvx
