/*
 * Uses the reader as a linked application would: it asks each entry for its version, builds
 * elements through the factories, and moves a record that owns an image. Elements and items made
 * by the module are given back by ReleaseCache, while the record releases its image through the
 * function passed to it.
 */
#include <gtest/gtest.h>

#include "main/lvx_main/entry/legacy_reader.h"
#include "main/lvx_main/entry/module_exports.h"
#include "main/lvx_main/entry/public/barcode_elements.h"
#include "main/lvx_main/entry/public/barcode_result.h"
#include "platform/base/errorcodes.h"

// What an application does that links to the module: it reaches nothing but what the module exports.
namespace orvane::lvx {
namespace {

TEST(Application, EveryEntryTellsOneVersion) {
    EXPECT_STREQ(CBarcodeReaderModule::GetVersion(), LVX_GetVersion());
    EXPECT_STREQ(CBarcodeReader::GetVersion(), LVX_GetVersion());
    EXPECT_STREQ(OV_GetLibVersion(), LVX_GetVersion());
}

TEST(Application, MakesElementsOfItsOwn) {
    const CQuadrilateral place{{{{10, 10}, {30, 10}, {30, 20}, {10, 20}}}};
    intermediate_results::CDecodedBarcodeElement* barcode = CBarcodeReaderModule::CreateDecodedBarcodeElement();
    barcode->SetFormat(BF_CODE_39);
    barcode->SetText("made");
    ASSERT_EQ(barcode->SetLocation(place), EC_OK);
    // A decoded element becomes a result item that is released separately from the element.
    basic_structures::LMRItemBase* item = LVX_CreateBarcodeResultItem(LVX_ConvertElement(barcode));
    ASSERT_TRUE(item);
    // The cast works across the module's border only if the type information of the class is
    // exported.
    const auto* face = dynamic_cast<const CBarcodeResultItem*>(item);
    ASSERT_TRUE(face);
    EXPECT_STREQ(face->GetText(), "made");
    EXPECT_STREQ(face->GetFormatString(), "CODE_39");
    EXPECT_EQ(face->GetLocation().points, place.points);
    barcode->ReleaseCache();
    item->ReleaseCache();

    intermediate_results::CLocalizedBarcodeElement* zone = CBarcodeReaderModule::CreateLocalizedBarcodeElement();
    EXPECT_EQ(zone->SetLocation(place), EC_OK);
    // A zone that was merely localized has no text to report, so no item is made from it.
    EXPECT_FALSE(LVX_CreateBarcodeResultItem(LVX_ConvertElement(zone)));
    zone->ReleaseCache();
}

TEST(Application, ImageOfARecordIsReleasedOnce) {
    // Static, because the release function captures nothing and still has to reach the counter.
    static int releases = 0;
    const OVMatrix image(2, 3, OVMatrix::k8U);
    {
        CDeformationResistedBarcode barcode(
            &image, [](const CImageData*) { ++releases; }, CQuadrilateral(), BF_QR_CODE);
        CDeformationResistedBarcode other, &same = other;
        other = std::move(barcode);
        // Since same refers to other, this moves the record onto itself, which must neither lose
        // nor release the image.
        other = std::move(same);
        // The source of a move gives up its image, so its destructor has nothing to release.
        EXPECT_FALSE(barcode.GetImageData());
        EXPECT_EQ(releases, 0);
    }
    // Both records are gone by now, but just one of them still owned the image.
    EXPECT_EQ(releases, 1);
    EXPECT_EQ(CCandidateBarcodeZone().GetPossibleFormats(), 0u);
}

}  // namespace
}  // namespace orvane::lvx
