/*
 * Checks how candidate zones and localized barcodes are added, replaced, read and removed, and
 * which error code each bad argument gets. No parameter tree is involved: the fixture sets the
 * mode, creates the data and puts a binary picture behind it by hand. The last test also runs the
 * typed step on a drawn symbol, with the fixture's candidates as its parent.
 */
#include "main/lvx_main/entry/zone_steps.h"

#include <gtest/gtest.h>

#include "platform/base/errorcodes.h"
#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"
#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// Leads from the source to a picture twice its size. Corners given with it are therefore halved on
// storing.
constexpr double kTwiceTheSource[9] = {2, 0, 0, 0, 2, 0, 0, 0, 1};
// Has no inverse, so no place in the source can be worked out from it.
constexpr double kNoPlace[9] = {0, 0, 0, 0, 0, 0, 0, 0, 0};

// Uses the same two numbers for x and y and goes clockwise from the top left: Square(20, 60) has
// (20, 20) as point 0 and (60, 60) as point 2.
CQuadrilateral Square(int left, int right) { return {{{{left, left}, {right, left}, {right, right}, {left, right}}}}; }

class ZoneSteps : public ::testing::Test {
protected:
    void SetUp() override {
        candidates->modeSetting = &mode;
        // Has to come before GetData(false) below, whose result is used without a check.
        candidates->CreateData();
        const auto binary = MakeOVRefOfObject<DP_BinarizeTextureImage>(nullptr, Binarization());
        binary->SetEntityData(MakeOVRefOfObject<OVMatrix>(100, 200, OVMatrix::k8U));
        candidates->GetData(false)->textureBinarizeStep = binary;
    }

    // Declared before the candidates, so it is destroyed after the wrapper that points to it.
    LocalizationModeSetting mode{LM_SKIP};
    OVRef<DW_CandidateBarcodeZones> candidates = MakeOVRefOfObject<DW_CandidateBarcodeZones>();
};

TEST_F(ZoneSteps, CandidateZonesAreEditedOneByOne) {
    CCandidateBarcodeZone zone(Square(20, 60), BF_QR_CODE);
    EXPECT_EQ(candidates->GetCount(), 0);
    // The refused zone must not take up a place: the QR code zone added next is expected at index
    // 0.
    EXPECT_EQ(candidates->AddCandidateBarcodeZone(zone, kNoPlace), EC_QUADRILATERAL_INVALID);
    EXPECT_EQ(candidates->AddCandidateBarcodeZone(zone, kTwiceTheSource), EC_OK);
    EXPECT_EQ(candidates->AddCandidateBarcodeZone({Square(1, 9), BF_AZTEC}, nullptr), EC_OK);

    // Index 5 is out of range as well, so this also fixes the order of the checks: null comes
    // first.
    EXPECT_EQ(candidates->GetCandidateBarcodeZone(5, nullptr), EC_NULL_ARGUMENT);
    EXPECT_EQ(candidates->GetCandidateBarcodeZone(-1, &zone), EC_INDEX_INVALID);
    EXPECT_EQ(candidates->GetCandidateBarcodeZone(2, &zone), EC_INDEX_INVALID);
    ASSERT_EQ(candidates->GetCandidateBarcodeZone(0, &zone), EC_OK);
    // Point 2 was (60, 60) in the picture of twice the size.
    EXPECT_EQ(zone.GetLocation().points[2], (OVPoint_<int>{30, 30}));
    EXPECT_EQ(zone.GetPossibleFormats(), BF_QR_CODE);

    EXPECT_EQ(candidates->SetCandidateBarcodeZone(0, {Square(1, 5), BF_ONED}, kNoPlace), EC_QUADRILATERAL_INVALID);
    EXPECT_EQ(candidates->SetCandidateBarcodeZone(2, {Square(1, 5), BF_ONED}, nullptr), EC_INDEX_INVALID);
    EXPECT_EQ(candidates->SetCandidateBarcodeZone(0, {Square(1, 5), BF_ONED}, nullptr), EC_OK);
    EXPECT_EQ(candidates->RemoveCandidateBarcodeZone(2), EC_INDEX_INVALID);
    EXPECT_EQ(candidates->RemoveCandidateBarcodeZone(1), EC_OK);
    ASSERT_EQ(candidates->GetCount(), 1);
    candidates->GetCandidateBarcodeZone(0, &zone);
    // The Aztec zone was removed and the replaced one stayed, so the remaining format must be that
    // of the last successful set.
    EXPECT_EQ(zone.GetPossibleFormats(), BF_ONED);
}

TEST_F(ZoneSteps, ClonesKeepTheirZones) {
    candidates->AddCandidateBarcodeZone({Square(20, 60), BF_QR_CODE}, nullptr);
    auto* clone = dynamic_cast<DW_CandidateBarcodeZones*>(candidates->Clone());
    ASSERT_TRUE(clone);
    // Replacing and then removing the original's zone would both show in the clone if the two
    // shared a list.
    candidates->SetCandidateBarcodeZone(0, {Square(1, 5), BF_ONED}, nullptr);
    candidates->RemoveAllCandidateBarcodeZones();
    CCandidateBarcodeZone zone;
    EXPECT_EQ(clone->GetCandidateBarcodeZone(0, &zone), EC_OK);
    EXPECT_EQ(zone.GetPossibleFormats(), BF_QR_CODE);
    // Clone hands out a plain pointer, so the reference has to be given back by hand.
    clone->Release();
}

TEST_F(ZoneSteps, LocalizedBarcodesTakeElementsOfTheModuleOnly) {
    const DrawnSymbol symbol = DrawSymbol({"58", "ORVANE", {"--vers=1"}});
    candidates->GetData(false)->textureBinarizeStep->SetEntityData(DrawExactly(symbol, 2, 20));
    // A version 1 QR code is 21 modules wide; at 2 pixels each, starting at 20, it fills the
    // pixels 20 to 61.
    candidates->AddCandidateBarcodeZone({Square(20, 61), BF_QR_CODE}, nullptr);
    const auto barcodes = MakeOVRefOfObject<DW_TypedBarcodeZones>();
    barcodes->formatIds = BF_ALL;
    // The typed step gets its zones from this parent, so it must be known before the data is
    // created.
    barcodes->SetParentWrapper(candidates);
    barcodes->CreateData();
    ASSERT_TRUE(barcodes->GetData(false)->GetEntityData(true));
    ASSERT_EQ(barcodes->GetCount(), 1);
    // The step takes the zones out of its parent instead of copying them; the one added above is
    // gone.
    EXPECT_EQ(candidates->GetCount(), 0);
    const auto* element = barcodes->GetLocalizedBarcode(0);
    EXPECT_EQ(element->GetPossibleFormats(), BF_QR_CODE);
    EXPECT_EQ((*barcodes)[0], element);
    EXPECT_FALSE(barcodes->GetLocalizedBarcode(1));

    EXPECT_EQ(barcodes->AddLocalizedBarcode(nullptr, nullptr), EC_NULL_ARGUMENT);
    EXPECT_EQ(barcodes->AddLocalizedBarcode(element, kNoPlace), EC_QUADRILATERAL_INVALID);
    EXPECT_EQ(barcodes->AddLocalizedBarcode(element, kTwiceTheSource), EC_OK);
    EXPECT_EQ(barcodes->GetLocalizedBarcode(1)->GetLocation().points[0], (OVPoint_<int>{10, 10}));
    // Replaces the very entry that the element came from. The old pointer isn't used after this;
    // the next call asks for the entry anew.
    EXPECT_EQ(barcodes->SetLocalizedBarcode(0, element, kTwiceTheSource), EC_OK);
    EXPECT_EQ(barcodes->GetLocalizedBarcode(0)->GetLocation().points[0], (OVPoint_<int>{10, 10}));
    EXPECT_EQ(barcodes->SetLocalizedBarcode(2, barcodes->GetLocalizedBarcode(0), nullptr), EC_INDEX_INVALID);
    EXPECT_EQ(barcodes->RemoveLocalizedBarcode(2), EC_INDEX_INVALID);
    barcodes->RemoveAllLocalizedBarcodes();
    EXPECT_EQ(barcodes->GetCount(), 0);
}

}  // namespace
}  // namespace orvane::lvx
