#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "oned/characters/fragment_selection.h"
#include "settings/format_families.h"

// What reads each linear format and when it is tried, one row a format.
//
// To add a linear format, give it a bit in BarcodeFormat, a row in kBarcodeFormatNames, a fragment decoder that knows
// its characters, its start and stop patterns in StartPatternTable and StopPatternTable, and a row here. What finds
// zones and chooses their decoders takes all formats that have a linear name.
namespace orvane::lvx {

// The place of a format in a search that ends with the first format that reads.
struct FormatTurn {
    int turn;              // from 1 on, each once; kNotTried
    uint64_t alsoFor = 0;  // formats that this one is tried for besides itself
};
constexpr FormatTurn kNotTried = {0};
constexpr float kNotScored = 0;

// Where every row has all elements: a multiple of `period`, with `offset` added.
struct RowStructure {
    int period = 0, offset = 0;
};

// In StartPatternTable and StopPatternTable; none where a format has ends of its own kind.
struct EndPatternRows {
    int firstStart = -1, lastStart = -1, stop = -1;
};

enum LinearPrint {
    LP_MODULES,     // elements of one to four modules
    LP_TWO_WIDTHS,  // narrow and wide elements, nothing between
    LP_GAPS         // the same, with a gap that carries no data behind each character
};

struct LinearFormat {
    uint64_t format;
    uint64_t variants;                         // read by the same fragment decoder, alone or together with the format
    const LVXIFragmentDecoder& (*fragment)();  // null: SelectDataBarFragmentDecoder knows
    float scoreWeight;                         // when a zone is scored as each format, before anything is decoded
    LinearPrint print;
    FormatTurn runWidths;   // widths of one line: DecodeRunsByFormatTable
    FormatTurn directScan;  // rows of the direct scan: DecodeOnedScanLinesAllFormats

    EndPatternRows ends = {};
    int characterElements = -1;  // with the gap behind the character; -1 where they vary
    int characterModules = 0;    // 0 where they vary
    RowStructure wholeRow = {};

    constexpr uint64_t TriedFor(const FormatTurn& search) const { return format | search.alsoFor; }
};

constexpr uint64_t kAscii39 = BF_CODE_39_EXTENDED, kForms39 = kAscii39 | BF_CODE_32;
constexpr uint64_t kNumericTelepen = BF_TELEPEN_NUMERIC;

// In the order in which a zone is scored. The first three have start and stop patterns that others hardly show: one of
// them may end the scoring. EAN and UPC-A are scored as one and tried one by one. GS1 DataBar Expanded Stacked is
// scored by the row before it.
inline constexpr LinearFormat kLinearFormats[] = {
    {BF_CODE_39, kForms39, GetCode39Fragment, 1.15f, LP_GAPS, {1, kAscii39}, {1, kForms39}, {7, 7, 5}, 10, 0, {10, 2}},
    {BF_CODE_93, 0, GetCode93Fragment, 1.08f, LP_MODULES, {2}, {4}, {2, 2, 2}, 6, 9, {6, 0}},
    {BF_CODE_128, 0, GetCode128Fragment, 1.08f, LP_MODULES, {3}, {3}, {3, 5, 3}, 6, 11, {6, 0}},
    {BF_CODABAR, 0, GetCodabarFragment, 1.08f, LP_GAPS, {4}, {5}, {}, 8},
    {BF_UPC_E, 0, GetEanUpcFragment, 1.02f, LP_MODULES, {5}, {6}, {1, 1, 1}, 4, 7, {33, 1}},
    {kEanUpcAFormats, 0, GetEanUpcFragment, 1, LP_MODULES, kNotTried, kNotTried, {0, 0, 0}, 4, 7},  // scored as one
    {BF_EAN_13, 0, GetEanUpcFragment, kNotScored, LP_MODULES, {6}, {2, BF_UPC_A}, {0, 0, 0}, 4, 7, {59, 1}},
    {BF_EAN_8, 0, GetEanUpcFragment, kNotScored, LP_MODULES, {7}, {7}, {0, 0, 0}, 4, 7, {43, 1}},
    {BF_UPC_A, 0, GetEanUpcFragment, kNotScored, LP_MODULES, kNotTried, kNotTried, {0, 0, 0}, 4, 7, {59, 1}},
    {BF_ITF, 0, GetTwoOfFiveFragment, 1, LP_TWO_WIDTHS, {8}, {8}, {6, 6, 4}, 10},
    {BF_INDUSTRIAL_25, 0, GetTwoOfFiveFragment, 1, LP_TWO_WIDTHS, {9}, {9}, {8, 8, 6}, 10},
    {BF_GS1_DATABAR_LIMITED, 0, nullptr, 1, LP_MODULES, {12}, {13}, {}, 14},
    {BF_MSI_CODE, 0, GetMsiFragment, 1, LP_MODULES, {13}, {10}, {9, 9, 7}, 8, 12},
    {BF_GS1_DATABAR_OMNIDIRECTIONAL, 0, nullptr, 1, LP_MODULES, {10, BF_GS1_DATABAR_TRUNCATED}, kNotTried},
    {BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL, 0, nullptr, 1, LP_MODULES, kNotTried, kNotTried},
    {BF_GS1_DATABAR_EXPANDED, 0, nullptr, 1, LP_MODULES, {11}, kNotTried},
    {BF_GS1_DATABAR_EXPANDED_STACKED, 0, nullptr, 1, LP_MODULES, kNotTried, kNotTried},
    {BF_CODE_11, 0, GetCode11Fragment, 1, LP_GAPS, {14}, {11}, {10, 10, 8}, 6},
    {BF_MATRIX_25, 0, GetTwoOfFiveFragment, 1, LP_GAPS, kNotTried, {12}, {11, 11, 9}, 6},
    {BF_TELEPEN, kNumericTelepen, GetTelepenFragment, 1, LP_TWO_WIDTHS, kNotTried, {14, kNumericTelepen}, {13, 13, 10}},
    {kAddOnFormats, 0, GetAddOnFragment, 1, LP_MODULES, kNotTried, kNotTried, {12, 12, 0}, 4},
};

inline constexpr LinearFormat kNoLinearFormat = {0, 0, nullptr, kNotScored, LP_MODULES, kNotTried, kNotTried};

static_assert(
    [] {
        uint64_t read = 0;
        for (const LinearFormat& row : kLinearFormats) read |= row.format | row.variants;
        return (kLinearFormatMask & ~read) == 0;
    }(),
    "a format is named as linear, but nothing reads it");

template <class Wanted>
constexpr uint64_t FormatsPrinted(Wanted isWanted, bool withVariants) {
    uint64_t formats = 0;
    for (const LinearFormat& row : kLinearFormats) {
        if (isWanted(row.print)) formats |= row.format | (withVariants ? row.variants : 0);
    }
    return formats;
}
constexpr uint64_t kTwoWidthFormatsAndVariants =
    FormatsPrinted([](LinearPrint print) { return print != LP_MODULES; }, true);
constexpr uint64_t kTwoWidthFormats = kTwoWidthFormatsAndVariants & ~kForms39;
constexpr uint64_t kGapFormats = FormatsPrinted([](LinearPrint print) { return print == LP_GAPS; }, false);

// Exact values: a format, or a combination of it and its variants.
constexpr const LinearFormat* FindLinearFormat(uint64_t format) {
    for (const LinearFormat& row : kLinearFormats) {
        const bool isVariant = row.variants != 0 && format != 0 && !(format & ~(row.format | row.variants));
        if (format == row.format || isVariant) return &row;
    }
    return nullptr;
}

// The format's own row, not that of a format that it is a variant of; an empty one when it has none.
constexpr const LinearFormat& EntryOf(uint64_t format) {
    const LinearFormat* row = FindLinearFormat(format);
    return row && row->format == format ? *row : kNoLinearFormat;
}

// The rows that a search tries, in its order. Doesn't compile where two have the same turn or one is missing.
template <FormatTurn LinearFormat::*search>
constexpr auto FormatsInTurn() {
    constexpr size_t kCount = [] {
        size_t count = 0;
        for (const LinearFormat& row : kLinearFormats) count += (row.*search).turn > 0;
        return count;
    }();
    std::array<const LinearFormat*, kCount> rows{};
    for (const LinearFormat& row : kLinearFormats) {
        const int turn = (row.*search).turn;
        if (turn > 0 && rows[turn - 1]) throw "two formats have the same turn";
        if (turn > 0) rows[turn - 1] = &row;
    }
    return rows;
}

}  // namespace orvane::lvx
