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
    int turn = 0;          // from 1 on, each once; 0 = not tried
    uint64_t alsoFor = 0;  // formats that this one is tried for besides itself
};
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
    uint64_t format = 0;
    uint64_t variants = 0;  // read by the same fragment decoder, alone or together with the format
    const LVXIFragmentDecoder& (*fragment)() = nullptr;  // null: SelectDataBarFragmentDecoder knows
    float scoreWeight = 1;  // when a zone is scored as each format, before anything is decoded
    LinearPrint print = LP_MODULES;
    FormatTurn runWidths = {};   // widths of one line: DecodeRunsByFormatTable
    FormatTurn directScan = {};  // rows of the direct scan: DecodeOnedScanLinesAllFormats

    EndPatternRows ends = {};
    int characterElements = -1;  // with the gap behind the character; -1 where they vary
    int characterModules = 0;    // 0 where they vary
    RowStructure wholeRow = {};

    constexpr uint64_t TriedFor(const FormatTurn& search) const { return format | search.alsoFor; }
};

constexpr uint64_t kForms39 = BF_CODE_39_EXTENDED | BF_CODE_32;

// In the order in which a zone is scored. The first three have start and stop patterns that others hardly show: one of
// them may end the scoring. EAN and UPC-A are scored as one and tried one by one. GS1 DataBar Expanded Stacked is
// scored by the row before it.
inline constexpr LinearFormat kLinearFormats[] = {
    {.format = BF_CODE_39,
     .variants = kForms39,
     .fragment = GetCode39Fragment,
     .scoreWeight = 1.15f,
     .print = LP_GAPS,
     .runWidths = {.turn = 1, .alsoFor = BF_CODE_39_EXTENDED},
     .directScan = {.turn = 1, .alsoFor = kForms39},
     .ends = {.firstStart = 7, .lastStart = 7, .stop = 5},
     .characterElements = 10,
     .wholeRow = {.period = 10, .offset = 2}},
    {.format = BF_CODE_93,
     .fragment = GetCode93Fragment,
     .scoreWeight = 1.08f,
     .runWidths = {.turn = 2},
     .directScan = {.turn = 4},
     .ends = {.firstStart = 2, .lastStart = 2, .stop = 2},
     .characterElements = 6,
     .characterModules = 9,
     .wholeRow = {.period = 6}},
    {.format = BF_CODE_128,
     .fragment = GetCode128Fragment,
     .scoreWeight = 1.08f,
     .runWidths = {.turn = 3},
     .directScan = {.turn = 3},
     .ends = {.firstStart = 3, .lastStart = 5, .stop = 3},
     .characterElements = 6,
     .characterModules = 11,
     .wholeRow = {.period = 6}},
    {.format = BF_CODABAR,
     .fragment = GetCodabarFragment,
     .scoreWeight = 1.08f,
     .print = LP_GAPS,
     .runWidths = {.turn = 4},
     .directScan = {.turn = 5},
     .characterElements = 8},
    {.format = BF_UPC_E,
     .fragment = GetEanUpcFragment,
     .scoreWeight = 1.02f,
     .runWidths = {.turn = 5},
     .directScan = {.turn = 6},
     .ends = {.firstStart = 1, .lastStart = 1, .stop = 1},
     .characterElements = 4,
     .characterModules = 7,
     .wholeRow = {.period = 33, .offset = 1}},
    {.format = kEanUpcAFormats,  // scored as one
     .fragment = GetEanUpcFragment,
     .ends = {.firstStart = 0, .lastStart = 0, .stop = 0},
     .characterElements = 4,
     .characterModules = 7},
    {.format = BF_EAN_13,
     .fragment = GetEanUpcFragment,
     .scoreWeight = kNotScored,
     .runWidths = {.turn = 6},
     .directScan = {.turn = 2, .alsoFor = BF_UPC_A},
     .ends = {.firstStart = 0, .lastStart = 0, .stop = 0},
     .characterElements = 4,
     .characterModules = 7,
     .wholeRow = {.period = 59, .offset = 1}},
    {.format = BF_EAN_8,
     .fragment = GetEanUpcFragment,
     .scoreWeight = kNotScored,
     .runWidths = {.turn = 7},
     .directScan = {.turn = 7},
     .ends = {.firstStart = 0, .lastStart = 0, .stop = 0},
     .characterElements = 4,
     .characterModules = 7,
     .wholeRow = {.period = 43, .offset = 1}},
    {.format = BF_UPC_A,
     .fragment = GetEanUpcFragment,
     .scoreWeight = kNotScored,
     .ends = {.firstStart = 0, .lastStart = 0, .stop = 0},
     .characterElements = 4,
     .characterModules = 7,
     .wholeRow = {.period = 59, .offset = 1}},
    {.format = BF_ITF,
     .fragment = GetTwoOfFiveFragment,
     .print = LP_TWO_WIDTHS,
     .runWidths = {.turn = 8},
     .directScan = {.turn = 8},
     .ends = {.firstStart = 6, .lastStart = 6, .stop = 4},
     .characterElements = 10},
    {.format = BF_INDUSTRIAL_25,
     .fragment = GetTwoOfFiveFragment,
     .print = LP_TWO_WIDTHS,
     .runWidths = {.turn = 9},
     .directScan = {.turn = 9},
     .ends = {.firstStart = 8, .lastStart = 8, .stop = 6},
     .characterElements = 10},
    {.format = BF_GS1_DATABAR_LIMITED, .runWidths = {.turn = 12}, .directScan = {.turn = 13}, .characterElements = 14},
    {.format = BF_MSI_CODE,
     .fragment = GetMsiFragment,
     .runWidths = {.turn = 13},
     .directScan = {.turn = 10},
     .ends = {.firstStart = 9, .lastStart = 9, .stop = 7},
     .characterElements = 8,
     .characterModules = 12},
    {.format = BF_GS1_DATABAR_OMNIDIRECTIONAL, .runWidths = {.turn = 10, .alsoFor = BF_GS1_DATABAR_TRUNCATED}},
    {.format = BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL},
    {.format = BF_GS1_DATABAR_EXPANDED, .runWidths = {.turn = 11}},
    {.format = BF_GS1_DATABAR_EXPANDED_STACKED},
    {.format = BF_CODE_11,
     .fragment = GetCode11Fragment,
     .print = LP_GAPS,
     .runWidths = {.turn = 14},
     .directScan = {.turn = 11},
     .ends = {.firstStart = 10, .lastStart = 10, .stop = 8},
     .characterElements = 6},
    {.format = BF_MATRIX_25,
     .fragment = GetTwoOfFiveFragment,
     .print = LP_GAPS,
     .directScan = {.turn = 12},
     .ends = {.firstStart = 11, .lastStart = 11, .stop = 9},
     .characterElements = 6},
    {.format = BF_TELEPEN,
     .variants = BF_TELEPEN_NUMERIC,
     .fragment = GetTelepenFragment,
     .print = LP_TWO_WIDTHS,
     .directScan = {.turn = 14, .alsoFor = BF_TELEPEN_NUMERIC},
     .ends = {.firstStart = 13, .lastStart = 13, .stop = 10}},
    {.format = kAddOnFormats,
     .fragment = GetAddOnFragment,
     .ends = {.firstStart = 12, .lastStart = 12, .stop = 0},
     .characterElements = 4},
};

inline constexpr LinearFormat kNoLinearFormat = {.scoreWeight = kNotScored};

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
