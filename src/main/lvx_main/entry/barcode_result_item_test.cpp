/*
 * Checks how barcode values pass from a decoder result into an element, from there into the item
 * for the application, and into the unit that holds decoded barcodes. MakeResult builds a fixed
 * set of corners and bytes, and MakeBarcode wraps it with a transform from source to region, so
 * the expected corners can be worked out by hand. The tests also pin down error codes, ownership
 * of references and the use of an object's own data as input.
 */
#include "main/lvx_main/entry/barcode_result_item.h"

#include <gtest/gtest.h>

#include "main/lvx_main/entry/decoded_barcodes_result.h"
#include "main/lvx_main/entry/decoded_barcodes_unit.h"
#include "platform/base/errorcodes.h"

// The returned item comes with a reference that the caller has to release.
extern "C" orvane::basic_structures::LMRItemBase* LVX_CreateBarcodeResultItem(orvane::OVRegionObject* region);

namespace orvane::lvx {
namespace {

using matrixcore::ResultPoint;

OVRef<matrixcore::Result> MakeResult(uint64_t format, const std::string& text) {
    std::vector<OVRef<ResultPoint>> points;
    // The first pair names its type because the braces after it give the compiler nothing to
    // deduce from. Its 20.6 shows that coordinates are cut off to 20, not rounded to 21.
    for (const auto& [x, y] : {std::pair{20.6f, 40.f}, {120.f, 40.f}, {120.f, 80.f}, {20.f, 80.f}}) {
        points.push_back(MakeOVRefOfObject<ResultPoint>(x, y));
    }
    auto bytes = MakeOVRefOfObject<OVArray<unsigned char>>(4);
    std::copy_n("\1\2\3\4", 4, bytes->data());
    return MakeOVRefOfObject<matrixcore::Result>(text, std::move(bytes), OVRef<OVArray<unsigned char>>(), points,
                                                 format, matrixcore::ResultSize{3, 100, 40});
}

OVRef<DecodeBarcodeObject> MakeBarcode(const double sourceToRegion[9], uint64_t format, const std::string& text) {
    auto info =
        MakeOVRefOfObject<OVRegionImageInfo>(MakeOVRefOfObject<OVMatrix>(100, 200, OVMatrix::k8U), sourceToRegion);
    OVRef<matrixcore::Result> result = MakeResult(format, text);
    result->startChar = '*';
    return MakeOVRefOfObject<DecodeBarcodeObject>(info, result, false);
}

constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

TEST(DecodedBarcode, TakesItsValuesFromAResult) {
    const auto linear = MakeBarcode(kIdentity, BF_CODE_39, "");
    EXPECT_STREQ(linear->GetFormatString(), "CODE_39");
    EXPECT_EQ(linear->GetVertices()[0], OVPoint_<int>(20, 40));
    const auto* details = dynamic_cast<const COneDCodeDetails*>(linear->GetDetails());
    ASSERT_TRUE(details);
    ASSERT_EQ(details->startCharsBytesLength, 1);
    EXPECT_EQ(details->startCharsBytes[0], '*');
    EXPECT_EQ(details->stopCharsBytesLength, 0);
    EXPECT_EQ(linear->GetExtendedBarcodeResult(0)->GetExtendedResultType(), 2);
    EXPECT_EQ(linear->GetExtendedBarcodeResult(1), nullptr);

    // The explicit length carries the zero byte into the text; the element drops it, so the C
    // string does not end after the first letter.
    const auto matrix = MakeBarcode(kIdentity, BF_QR_CODE, std::string("a\0b", 3));
    EXPECT_STREQ(matrix->GetText(), "ab");
    EXPECT_EQ(matrix->GetExtendedBarcodeResult(0)->GetExtendedResultType(), 0);

    matrix->SetBytes(matrix->GetBytes() + 2, matrix->GetBytesLength() - 2);  // bytes of its own array
    ASSERT_EQ(matrix->GetBytesLength(), 2);
    EXPECT_EQ(matrix->GetBytes()[1], 4);
}

TEST(BarcodeResultItem, LiesInTheSourceImage) {
    // The region is the page at double size, turned by 90 degrees.
    const double sourceToRegion[9] = {0, -2, 400, 2, 0, 0, 0, 0, 1};
    const auto barcode = MakeBarcode(sourceToRegion, BF_QR_CODE, "text");
    basic_structures::LMRItemBase* base = LVX_CreateBarcodeResultItem(barcode.get());
    ASSERT_TRUE(base);
    const OVRef<basic_structures::LMRItemBase> holder(base);
    // The holder has its own reference by now, so giving up the one from the factory does not
    // delete the item.
    base->release();
    auto* item = dynamic_cast<CBarcodeResultItem*>(base);
    // The region has x' = 400 - 2y and y' = 2x, so its corner (20, 40) comes from x = 40 / 2 and y
    // = (400 - 20) / 2. The second corner (120, 40) gives y = 140, so the edge points straight up,
    // which counts as 270 degrees.
    EXPECT_EQ(item->GetLocation().points[0], OVPoint_<int>(20, 190));
    EXPECT_EQ(item->GetLocation().points[1], OVPoint_<int>(20, 140));
    EXPECT_EQ(item->GetAngle(), 270);
    EXPECT_EQ(item->GetModuleSize(), 2);  // 1.5, rounded

    CQuadrilateral crossed;
    // Despite the name no edges cross: the third corner (4, 1) lies inside the triangle of the
    // others, so no order of the corners makes the shape convex.
    crossed.points = {{{0, 0}, {10, 0}, {4, 1}, {0, 10}}};
    EXPECT_EQ(item->SetLocation(crossed), EC_QUADRILATERAL_INVALID);
    EXPECT_EQ(LVX_CreateBarcodeResultItem(nullptr), nullptr);

    const auto result =
        MakeOVRefOfObject<DecodedBarcodesResultImp>(nullptr, basic_structures::ResultImpBase("page", 5, 0, ""));
    EXPECT_EQ(result->AddItem(nullptr), EC_NULL_ARGUMENT);
    ASSERT_EQ(result->AddItem(item), EC_OK);
    EXPECT_NE(result->GetItem(0), item);
    EXPECT_STREQ(result->GetItem(0)->GetText(), "text");
    EXPECT_EQ(result->GetItem(1), nullptr);
}

TEST(DecodedBarcodesUnit, HoldsTheBarcodeThatWasSet) {
    auto info = MakeOVRefOfObject<OVRegionImageInfo>(OVRef<OVMatrix>(), kIdentity);
    const auto unit = MakeOVRefOfObject<BarcodeDecodeResultUnit>("hash", nullptr, info.get());
    const auto barcode = MakeBarcode(kIdentity, BF_QR_CODE, "text");
    const double doubled[9] = {2, 0, 0, 0, 2, 0, 0, 0, 1};
    // The second call replaces the first barcode instead of adding one.
    for (int i = 0; i < 2; ++i) ASSERT_EQ(unit->SetDecodedBarcode(barcode.get(), doubled), EC_OK);
    ASSERT_EQ(unit->GetCount(), 1);
    EXPECT_EQ(unit->GetDecodedBarcode(0)->GetLocation().points[1], OVPoint_<int>(60, 20));
    // The zero row leaves this matrix without an inverse.
    const double flat[9] = {1, 0, 0, 0, 0, 0, 0, 0, 1};
    EXPECT_EQ(unit->SetDecodedBarcode(barcode.get(), flat), EC_QUADRILATERAL_INVALID);

    EXPECT_EQ(unit->SetDecodedBarcode(nullptr, kIdentity), EC_NULL_ARGUMENT);
    EXPECT_EQ(unit->SetDecodedBarcode(barcode->GetExtendedBarcodeResult(0), kIdentity), EC_NULL_ARGUMENT);
    // Replacing the held element by itself must not destroy it before it has been read.
    ASSERT_EQ(unit->SetDecodedBarcode(unit->GetDecodedBarcode(0), kIdentity), EC_OK);  // its own element

    CIntermediateResultUnit* copy = unit->Clone();
    EXPECT_EQ(copy->GetType(), IRUT_DECODED_BARCODES);
    EXPECT_STREQ(copy->GetHashId(), "hash");
    EXPECT_EQ(copy->Replace(unit.get()), EC_REPLACE_NOT_SUPPORTED);
    copy->Release();
    EXPECT_EQ(unit->RemoveDecodedBarcode(1), EC_INDEX_INVALID);
}

}  // namespace
}  // namespace orvane::lvx
