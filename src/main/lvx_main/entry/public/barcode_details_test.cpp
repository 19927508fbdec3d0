#include "main/lvx_main/entry/public/barcode_details.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace orvane::lvx {
namespace {

TEST(BarcodeDetails, EachObjectOwnsItsArrays) {
    CQRCodeDetails details(25, 25, ECL_M, 2, 2, 4, -1, -1, 300);
    EXPECT_EQ(details.parityData, 44);
    details.bytes = new unsigned char[3]{1, 2, 3};
    details.bytesLength = 3;
    CQRCodeDetails copy(details), assigned;
    assigned = copy;
    assigned = *&assigned;
    copy.bytes[0] = 9;
    ASSERT_EQ(assigned.bytesLength, 3);
    EXPECT_EQ(assigned.bytes[0], 1);
    assigned = CQRCodeDetails();
    EXPECT_EQ(assigned.bytes, nullptr);
    EXPECT_EQ(assigned.bytesLength, 0);

    COneDCodeDetails linear;
    linear.checkDigitBytes = new unsigned char[2]{'4', '2'};
    linear.checkDigitBytesLength = 2;
    linear.stopCharsBytes = new unsigned char[1]{'*'};  // without a length it doesn't count
    const COneDCodeDetails linearCopy(linear);
    EXPECT_EQ(linearCopy.checkDigitBytes[1], '2');
    EXPECT_EQ(linearCopy.stopCharsBytes, nullptr);
    COneDCodeDetails linearAssigned;
    linearAssigned = linearCopy;
    ASSERT_EQ(linearAssigned.checkDigitBytesLength, 2);
    EXPECT_EQ(linearAssigned.checkDigitBytes[1], '2');
}

TEST(BarcodeDetails, CodewordsGoWithTheirCount) {
    CPDF417Details full(10, 3, 2), empty;
    full.codewords = new int[2]{900, 12};
    full.codewordsCount = 2;
    const CPDF417Details copy(full);
    EXPECT_EQ(copy.codewords[1], 12);
    full = empty;
    EXPECT_EQ(full.codewords, nullptr);
    EXPECT_EQ(full.codewordsCount, 0);
    EXPECT_EQ(full.rows, -1);
}

}  // namespace
}  // namespace orvane::lvx
