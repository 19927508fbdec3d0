/*
 * Ties the bits of barcode formats to their names in settings, in results and for people, in one
 * table built at compile time. The order of its rows carries meaning: the two counts at the end
 * are taken from the unbroken runs at its start, so loops up to them see just the single formats,
 * or just what settings can name. A row in the wrong place silently shortens a count.
 */
#pragma once

#include <bit>
#include <cstdint>
#include <iterator>

namespace orvane {

// What a format, or a combination of them, is called, and whether it is linear. Null where it has no name.
struct BarcodeFormatNames {
    // One bit for a single format, several for a combination, 0 for no format. BF_PHARMACODE, for
    // example, is 0x400000000 | 0x800000000 = 0xC00000000. BF_DEFAULT leaves out bits 18, 22, 23
    // and 24, which are PatchCode, the two add-ons and Code 32, and everything above bit 31.
    uint64_t formats;
    // Null marks the rows after the last one that settings can name, and kBarcodeFormatsOfSettings
    // stops there.
    const char* inSettings;
    const char* inResults;
    // Null for both Telepen rows, so check before printing.
    const char* forPeople;
    // Combinations leave this false, even BF_ONED. The flag also reaches further than that mask:
    // Code 32, Matrix 25 and both Telepen rows set it, though their bits are not in 0x3007FF.
    bool isLinear = false;  // a row of bars, read by what the module's table of linear formats names
};

// Single formats by their bit, then the combinations, then what settings can't ask for.
inline constexpr BarcodeFormatNames kBarcodeFormatNames[] = {
    {0x1, "BF_CODE_39", "CODE_39", "CODE_39", true},
    {0x2, "BF_CODE_128", "CODE_128", "CODE_128", true},
    {0x4, "BF_CODE_93", "CODE_93", "CODE_93", true},
    {0x8, "BF_CODABAR", "CODABAR", "CODABAR", true},
    {0x10, "BF_ITF", "ITF", "ITF", true},
    {0x20, "BF_EAN_13", "EAN_13", "EAN_13", true},
    {0x40, "BF_EAN_8", "EAN_8", "EAN_8", true},
    {0x80, "BF_UPC_A", "UPC_A", "UPC_A", true},
    {0x100, "BF_UPC_E", "UPC_E", "UPC_E", true},
    {0x200, "BF_INDUSTRIAL_25", "INDUSTRIAL_25", "INDUSTRIAL_25", true},
    {0x400, "BF_CODE_39_EXTENDED", "CODE_39_EXTENDED", "CODE_39_EXTENDED", true},
    {0x800, "BF_GS1_DATABAR_OMNIDIRECTIONAL", "GS1_DATABAR_OMNIDIRECTIONAL", "GS1 Databar Omnidirectional"},
    {0x1000, "BF_GS1_DATABAR_TRUNCATED", "GS1_DATABAR_TRUNCATED", "GS1 Databar Truncated"},
    {0x2000, "BF_GS1_DATABAR_STACKED", "GS1_DATABAR_STACKED", "GS1 Databar Stacked"},
    {0x4000, "BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL", "GS1_DATABAR_STACKED_OMNIDIRECTIONAL",
     "GS1 Databar Stacked Omnidirectional"},
    {0x8000, "BF_GS1_DATABAR_EXPANDED", "GS1_DATABAR_EXPANDED", "GS1 Databar Expanded"},
    {0x10000, "BF_GS1_DATABAR_EXPANDED_STACKED", "GS1_DATABAR_EXPANDED_STACKED", "GS1 Databar ExpandedStacked"},
    {0x20000, "BF_GS1_DATABAR_LIMITED", "GS1_DATABAR_LIMITED", "GS1 Databar Limited"},
    {0x40000, "BF_PATCHCODE", "PATCHCODE", "PatchCode"},
    {0x80000, "BF_MICRO_PDF417", "MICRO_PDF417", "Micro PDF417"},
    {0x100000, "BF_MSI_CODE", "MSI_CODE", "MSICode", true},
    {0x200000, "BF_CODE_11", "CODE_11", "CODE_11", true},
    {0x400000, "BF_TWO_DIGIT_ADD_ON", "TWO_DIGIT_ADD_ON", "TWO_DIGIT_ADD_ON"},
    {0x800000, "BF_FIVE_DIGIT_ADD_ON", "FIVE_DIGIT_ADD_ON", "FIVE_DIGIT_ADD_ON"},
    {0x1000000, "BF_CODE_32", "CODE_32", "CODE_32", true},
    {0x2000000, "BF_PDF417", "PDF417", "PDF417"},
    {0x4000000, "BF_QR_CODE", "QR_CODE", "QR_CODE"},
    {0x8000000, "BF_DATAMATRIX", "DATAMATRIX", "DATAMATRIX"},
    {0x10000000, "BF_AZTEC", "AZTEC", "AZTEC"},
    {0x20000000, "BF_MAXICODE", "MAXICODE", "Maxicode"},
    {0x40000000, "BF_MICRO_QR", "MICRO_QR", "Micro QR"},
    {0x80000000, "BF_GS1_COMPOSITE", "GS1_COMPOSITE", "GS1 Composite Code"},
    {0x100000000, "BF_NONSTANDARD_BARCODE", "NONSTANDARD_BARCODE", "Nonstandard barcode"},
    {0x200000000, "BF_DOTCODE", "DOTCODE", "DotCode"},
    {0x400000000, "BF_PHARMACODE_ONE_TRACK", "PHARMACODE_ONE_TRACK", "PHARMACODE_ONE_TRACK"},
    {0x800000000, "BF_PHARMACODE_TWO_TRACK", "PHARMACODE_TWO_TRACK", "PHARMACODE_TWO_TRACK"},
    {0x1000000000, "BF_MATRIX_25", "MATRIX_25", "MATRIX_25", true},
    {0x2000000000, "BF_TELEPEN", "TELEPEN", nullptr, true},
    {0x4000000000, "BF_TELEPEN_NUMERIC", "TELEPEN_NUMERIC", nullptr, true},
    {0x10000000000000, "BF_USPSINTELLIGENTMAIL", "USPSINTELLIGENTMAIL", "USPS Intelligent Mail"},
    {0x20000000000000, "BF_POSTNET", "POSTNET", "Postnet"},
    {0x40000000000000, "BF_PLANET", "PLANET", "Planet"},
    {0x80000000000000, "BF_AUSTRALIANPOST", "AUSTRALIANPOST", "Australian Post"},
    {0x100000000000000, "BF_RM4SCC", "RM4SCC", "Royal Mail 4-State Customer Barcode"},
    {0x200000000000000, "BF_KIX", "KIX", "KIX"},
    {0xFFFFFFFEFFFFFFFF, "BF_ALL", "All Supported Code", "All Supported Code"},
    {0x3007FF, "BF_ONED", "ONED", "OneD"},
    {0xFE3BFFFF, "BF_DEFAULT", "Default Barcode Format", "Default Barcode Format"},
    {0x3F800, "BF_GS1_DATABAR", "GS1_DATABAR", "GS1 Databar"},
    {0x3F0000000000000, "BF_POSTALCODE", "POSTALCODE", "Postal Code"},
    {0xC00000000, "BF_PHARMACODE", "PHARMACODE", "PHARMACODE"},
    {0, nullptr, "No Barcode Format", "No Barcode Format"},
    {0x3007FF | 0x3F800, nullptr, nullptr, "OneD,GS1 Databar"},
};

// Counts rows from the start up to the first that fails the test; matching rows after it don't
// count. The size is checked before the row is read, as a read past the end would not compile in a
// constant expression.
template <class Test>
constexpr int CountFirstBarcodeFormats(const Test& belongs) {
    int count = 0;
    for (; count < int(std::size(kBarcodeFormatNames)) && belongs(kBarcodeFormatNames[count]); ++count) {
    }
    return count;
}
// Stops at BF_ALL and gives 45. A new single format has to go before that row. The position of a
// row is its bit number up to bit 38 only, as the next row holds bit 52.
constexpr int kSingleBarcodeFormats =
    CountFirstBarcodeFormats([](const BarcodeFormatNames& row) { return std::has_single_bit(row.formats); });
// The 45 single formats and the 6 combinations after them make 51; the row without any format ends
// the run.
constexpr int kBarcodeFormatsOfSettings =
    CountFirstBarcodeFormats([](const BarcodeFormatNames& row) { return row.inSettings != nullptr; });

}  // namespace orvane
