/*
 * Checks localized barcode objects as an application sees them: format names, confidence,
 * coordinates, hashes, duplicates, clones and the empty element. Localized builds zones directly
 * in region coordinates, while the test of coordinates goes through the constructor that takes a
 * locating image.
 */
#include "pipeline/localized_barcode_object.h"

#include <gtest/gtest.h>

#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

const OVQuadPoints kSquare = {{{20, 20}, {60, 20}, {60, 60}, {20, 60}}};

// Each call makes a new image info, and the hash test relies on two of them being told apart.
OVRef<OVRegionImageInfo> RegionInfo() {
    static constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    return MakeOVRefOfObject<OVRegionImageInfo>(MakeOVRefOfObject<OVMatrix>(100, 200, OVMatrix::k8U), kIdentity);
}

OVRef<LocalizedBarcodeObject> Localized(const OVRef<OVRegionImageInfo>& info, const OVQuadPoints& vertices,
                                        uint32_t groups) {
    LVX_CodeArea area(200, 100);
    area.SetVertices(vertices);
    area.formats.AddFormats(groups);
    return MakeOVRefOfObject<LocalizedBarcodeObject>(area, BF_ALL, info, 2);
}

TEST(LocalizedBarcode, NamesItsFormats) {
    const auto object = Localized(RegionInfo(), kSquare, BFG_QR);
    EXPECT_STREQ(object->GetPossibleFormatsString(), "QR_CODE");
    // A format or a combination without a readable name gives "Unknown", whereas the empty mask
    // has a name of its own.
    for (const auto& [formats, name] : std::initializer_list<std::pair<uint64_t, const char*>>{
             {0x33FFFF, "OneD,GS1 Databar"}, {BF_TELEPEN, "Unknown"}, {0x3, "Unknown"}, {0, "No Barcode Format"}}) {
        object->SetPossibleFormats(formats);
        EXPECT_STREQ(object->GetPossibleFormatsString(), name);
    }
    // This format belongs to no group, so the translated mask is 0.
    EXPECT_EQ(object->SetPossibleFormats(BF_PATCHCODE), 0u);
}

TEST(LocalizedBarcode, ConfidenceIsTheMeanOfItsGroupsAndIsKept) {
    const auto object = Localized(RegionInfo(), kSquare, BFG_QR | BFG_DATAMATRIX);
    object->formats.SetConfidence(BFG_QR, 80);
    object->formats.SetConfidence(BFG_DATAMATRIX, 60);
    EXPECT_EQ(object->GetConfidence(), 70);
    // A fresh mean would be (0 + 60) / 2 = 30, so the 70 below shows that the first result was
    // kept.
    object->formats.SetConfidence(BFG_QR, 0);
    EXPECT_EQ(object->GetConfidence(), 70);
}

TEST(LocalizedBarcode, LiesInTheRegionAndInTheImageItWasLocatedIn) {
    const auto info = RegionInfo();
    const auto transform = OVTransform::GetIdentityMatrix();
    // The order matters: region to image first moves the origin to x = 10, then doubles. Region
    // point (20, 10) becomes (10, 10) and then (20, 20), the first corner of kSquare.
    OVTransform::AddShiftToOperateMat(*transform, 10, 0);
    OVTransform::AddScaleTimeToOperateMat(*transform, 2, 2);
    LVX_CodeArea area(400, 200);
    area.SetVertices(kSquare);
    area.moduleSize = 4;
    const LocalizedBarcodeObject object(area, BF_ALL, {.locatedTransform = transform}, info, nullptr);
    EXPECT_EQ(object.GetVertices(), (OVQuadPoints{{{20, 10}, {40, 10}, {40, 30}, {20, 30}}}));
    // Lengths are scaled as well: 4 pixels in the located image are 2 in the region.
    EXPECT_EQ(object.GetModuleSize(), 2);
    const OVRef<LVX_CodeArea> located = object.CopyCodeArea();
    EXPECT_EQ(located->GetVertices(), kSquare);
    EXPECT_FLOAT_EQ(located->moduleSize, 4);
}

TEST(LocalizedBarcode, HashTellsPlaceAndGroupsApart) {
    const auto info = RegionInfo();
    // One corner differs by a single pixel, which is enough for another hash.
    const OVQuadPoints elsewhere = {{{21, 20}, {60, 20}, {60, 60}, {20, 60}}};
    const std::string id = Localized(info, kSquare, BFG_QR)->GetRegionHashId();
    EXPECT_EQ(Localized(info, kSquare, BFG_QR)->GetRegionHashId(), id);
    EXPECT_NE(Localized(info, kSquare, BFG_AZTEC)->GetRegionHashId(), id);
    EXPECT_NE(Localized(info, elsewhere, BFG_QR)->GetRegionHashId(), id);
    // The same square on another region image is another place.
    EXPECT_NE(Localized(RegionInfo(), kSquare, BFG_QR)->GetRegionHashId(), id);
}

TEST(LocalizedBarcode, TheSurerDuplicateStays) {
    const auto info = RegionInfo();
    const auto large = Localized(info, kSquare, BFG_QR);
    const auto small = Localized(info, {{{30, 30}, {50, 30}, {50, 50}, {30, 50}}}, BFG_QR);
    const auto apart = Localized(info, {{{80, 30}, {90, 30}, {90, 50}, {80, 50}}}, BFG_QR);
    large->SetRegionConfidence(50);
    small->SetRegionConfidence(40);
    // The centre of the small square, (40, 40), lies in the large one, so they share a place and
    // the confidence of 50 beats 40. Swapping the two swaps the answer from 1 to 2.
    EXPECT_EQ(large->CheckDuplicateStatusWithRegionObject(*small, nullptr), 1);
    EXPECT_EQ(small->CheckDuplicateStatusWithRegionObject(*large, nullptr), 2);
    // Here apart has the smaller area, 200 against 400, and its centre (85, 40) lies outside the
    // small square.
    EXPECT_EQ(small->CheckDuplicateStatusWithRegionObject(*apart, nullptr), 0);
}

TEST(LocalizedBarcode, ClonesHaveNoDecodedBarcodeYet) {
    const auto object = Localized(RegionInfo(), kSquare, BFG_QR);
    // Linked so that the clone has something it could wrongly take over. The qualified call picks
    // the Clone that returns a code area and not the one that returns an element.
    object->SetLinkedObject(object->LVX_CodeArea::Clone());
    CRegionObjectElement* clone = object->Clone();
    EXPECT_EQ(clone->GetType(), 1);
    EXPECT_FALSE(dynamic_cast<LocalizedBarcodeObject*>(clone)->GetLinkedObject());
    clone->ReleaseCache();
}

TEST(LocalizedBarcode, ApplicationsStartWithAnEmptyOne) {
    auto* element = CBarcodeReaderModule::CreateLocalizedBarcodeElement();
    EXPECT_EQ(element->GetPossibleFormats(), 0u);
    EXPECT_EQ(element->GetConfidence(), 0);
    // INT_MIN and -1 are what a zone reports when its angle and module size were not set.
    EXPECT_EQ(element->GetAngle(), INT_MIN);
    EXPECT_EQ(element->GetModuleSize(), -1);
    element->ReleaseCache();
}

}  // namespace
}  // namespace orvane::lvx
