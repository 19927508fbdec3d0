/*
 * Checks CalcResistDeformImgInfo on drawn codes that are bent on purpose, so the true corners are
 * known. A Zone pairs one picture with a region as if already located, Straighten runs the step on
 * it once, and the tests look at what the step left in the zone. The transform is checked by
 * carrying points through it: corners forward from the bent picture to the upright code, or,
 * inverted, the result's corners back into the picture.
 */
#include "deformation/engine/resist_deform_step.h"

#include <gtest/gtest.h>

#include "platform/imaging/ov_transform.h"
#include "settings/mode_values.h"
#include "settings/task_setting.h"
#include "testing/bent_picture.h"
#include "testing/picture_matrix.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// Input and output of one run. The transform starts as the identity, while upright and result
// start empty, which is how the tests tell success from failure.
struct Zone {
    Zone(const SymbolPicture& picture, uint32_t groups)
        : image(ToMatrix(picture.image)),
          area(MakeOVRefOfObject<LVX_CodeArea>(picture.image.cols, picture.image.rows)) {
        OVQuadPoints corners;
        for (size_t i = 0; i < 4; ++i) corners[i] = {int(picture.corners[i].x), int(picture.corners[i].y)};
        area->SetVertices(corners);
        area->angle = 0;
        area->moduleSize = float(picture.modulePixels);
        area->formats.AddFormats(groups);
    }
    void Straighten(int mode) {
        LVX_BarcodeReaderTaskSetting task;
        const DeformationResistingModeSetting setting(mode);
        const auto limit = MakeOVRefOfObject<OVContourImg>(0, nullptr, 1);
        CalcResistDeformImgInfo(image, upright, area, *transform, &task, &setting, result, limit.get());
    }
    OVRef<OVMatrix> image, upright, transform = OVTransform::GetIdentityMatrix();
    OVRef<LVX_CodeArea> area;
    OVRef<matrixcore::Result> result;
};

// The generator gets the same seed on each call, so equal arguments draw the same picture.
SymbolPicture DrawBentCode(const char* symbology, const char* version, double bend) {
    std::mt19937 random(3);
    Look look;
    look.modulePixels = 8;
    const DrawnSymbol symbol = DrawSymbol({symbology, "STRAIGHTENED 0123456789 AGAIN", {version}});
    return BendPicture(MakePicture(symbol, look, random), {0, bend, 3.14, 3.14});
}

SymbolPicture DrawBentDataMatrix(double bend) { return DrawBentCode("71", "--vers=9", bend); }

TEST(ResistDeformStep, TheTransformLeadsToTheUprightCode) {
    const struct {
        uint32_t group;
        const char *symbology, *version;
    } codes[] = {{BFG_DATAMATRIX, "71", "--vers=9"}, {BFG_QR, "58", "--vers=3"}};
    for (const auto& [group, symbology, version] : codes) {
        for (const int mode : {DRM_AUTO, DRM_BROAD_WARP, DRM_DEWRINKLE}) {
            const std::string name = std::string(symbology) + " in mode " + std::to_string(mode);
            const SymbolPicture picture = DrawBentCode(symbology, version, 20);
            Zone zone(picture, group);
            // A copy taken before the run, because the region's vertices are those of the upright
            // code afterwards.
            const OVQuadPoints corners = zone.area->GetVertices();
            zone.Straighten(mode);
            ASSERT_TRUE(zone.upright) << name;
            EXPECT_TRUE(zone.area->deformationResisted);
            const OVQuadPoints mapped = OVTransform::CalOperatePts(corners, zone.transform.get());
            const OVQuadPoints& upright = zone.area->GetVertices();
            for (size_t i = 0; i < 4; ++i) {
                EXPECT_LE(mapped[i].DistanceTo(upright[i]), 1.5 * zone.area->moduleSize) << name << " corner " << i;
            }
            // The first two corners must also be almost level; closeness to the mapped corners
            // alone would let a slanted code pass.
            EXPECT_LE(std::abs(upright[0].y - upright[1].y), 2) << name;
        }
    }
}

// Of the sides of bent codes, few are known: here a solid and an alternating one.
TEST(ResistDeformStep, DataMatrixCodesMayBeginAtAnyCorner) {
    // These follow the picture's own corner order. Each round turns corners, angle and states
    // together: with first = 1 the region's side 0 gets entry 1, alternating, and side 1 gets
    // entry 2, solid.
    constexpr int kSides[4] = {DMES_UNDECIDED, DMES_ALTERNATING, DMES_SOLID, DMES_UNDECIDED};
    const SymbolPicture picture = DrawBentDataMatrix(20);
    for (int first = 0; first < 4; ++first) {
        Zone zone(picture, BFG_DATAMATRIX);
        const OVQuadPoints corners = zone.area->GetVertices();
        zone.area->ReorderVertices(first);
        zone.area->angle = 90 * first;
        for (int i = 0; i < 4; ++i) zone.area->edgeStates[i].status = kSides[(i + first) % 4];
        zone.Straighten(DRM_DEWRINKLE);
        ASSERT_TRUE(zone.upright) << first;
        const OVQuadPoints mapped = OVTransform::CalOperatePts(corners, zone.transform.get());
        for (size_t i = 0; i < 4; ++i) {
            // The corners were copied before the turn, so vertex i meets mapped corner i only if
            // the step brings the code back into the picture's order.
            EXPECT_LE(mapped[i].DistanceTo(zone.area->GetVertices()[i]), 1.5 * zone.area->moduleSize) << first;
        }
    }
}

// Tries 17 bends, from 2 to 34. A bend that isn't read is passed over, so the counts at the end
// keep the test from passing without any reads. A text that is read must be right each time.
TEST(ResistDeformStep, SplitCodesAreReadAtOnce) {
    int read = 0, readUpright = 0;
    for (double bend = 2; bend < 36; bend += 2) {
        const SymbolPicture picture = DrawBentDataMatrix(bend);
        Zone zone(picture, BFG_DATAMATRIX);
        for (int i = 0; i < 4; ++i) zone.area->edgeStates[i].status = i < 2 ? DMES_ALTERNATING : DMES_SOLID;
        zone.Straighten(DRM_LOCAL_REFERENCE);
        if (!zone.result) continue;
        ++read;
        readUpright += bool(zone.upright);
        EXPECT_EQ(zone.result->text, "STRAIGHTENED 0123456789 AGAIN") << bend;
        // The result's corners, led back into the picture.
        const OVRef<OVMatrix> back = MakeOVRefOfObject<OVMatrix>(*zone.transform);
        ASSERT_TRUE(back->Invert());
        for (size_t i = 0; i < 4; ++i) {
            const matrixcore::ResultPoint& corner = *zone.result->resultPoints[i];
            OVPoint_<int> place;
            OVTransform::OVPerspectiveTransform({int(corner.getX()), int(corner.getY())}, place, back.get());
            EXPECT_LE(std::hypot(place.x - picture.corners[i].x, place.y - picture.corners[i].y),
                      1.5 * picture.modulePixels)
                << bend;
        }
    }
    EXPECT_GE(read, 8);         // an even grid fits codes that are bent a little
    EXPECT_GE(readUpright, 1);  // the others are split
}

// Each case spoils one thing: the mode, the single suitable format or the module size. The same
// picture is straightened in auto mode by the first test, so the picture isn't what stops the step
// here.
TEST(ResistDeformStep, NothingChangesWithoutAnUprightImage) {
    const SymbolPicture picture = DrawBentDataMatrix(20);
    const struct {
        const char* name;
        int mode;
        uint32_t groups;
        float moduleSize;
    } cases[] = {
        {"mode skip", DRM_SKIP, BFG_DATAMATRIX, 8},
        {"mode general", DRM_GENERAL, BFG_DATAMATRIX, 8},
        {"two possible formats", DRM_AUTO, BFG_DATAMATRIX | BFG_QR, 8},
        {"another format", DRM_AUTO, BFG_AZTEC, 8},
        {"unknown module size", DRM_AUTO, BFG_DATAMATRIX, -1},
        {"tiny module size", DRM_AUTO, BFG_DATAMATRIX, 0.01f},
    };
    for (const auto& [name, mode, groups, moduleSize] : cases) {
        Zone zone(picture, groups);
        zone.area->moduleSize = moduleSize;
        // Keeps hold of the region the zone starts with, so that a replacement shows up as a
        // different address.
        const OVRef<LVX_CodeArea> area = zone.area;
        zone.Straighten(mode);
        EXPECT_FALSE(zone.upright) << name;
        EXPECT_FALSE(zone.result) << name;
        EXPECT_EQ(zone.area.get(), area.get()) << name;
        EXPECT_EQ(zone.transform->GetMat()[2], 0) << name;
    }
}

}  // namespace
}  // namespace orvane::lvx
