/*
 * Checks that drawn codes come back as their text, both from a single line and from several lines
 * together, and that module counts are drawn with the right colours. DrawWidths turns a drawn
 * symbol into run lengths. DeblurredLine builds elements and matching edges from them for
 * DecodeByScanLine, while DecodeLines feeds plain pixel widths to DecodeRows after the setup steps
 * that this path needs.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "oned/oned_decoder.h"
#include "settings/format_families.h"
#include "testing/linear_codes.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using testing::LinearCode;

// Module counts of a code's elements, first bar to last.
std::vector<int> DrawWidths(const testing::SymbolRequest& request) {
    const testing::DrawnSymbol symbol = testing::DrawSymbol(request, 4);
    std::vector<int> widths;
    const uint8_t* row = symbol.modules.ptr(symbol.modules.rows / 2);
    for (int x = 0; x < symbol.modules.cols; ++x) {
        // Pixels dark, dark, light, dark give 2, 1, 1. Testing x == 0 first opens the first run
        // and keeps row[x - 1] inside the row.
        if (x == 0 || row[x] != row[x - 1]) widths.push_back(0);
        ++widths.back();
    }
    return widths;
}

// A line that was deblurred: lengths are module counts, with the edges they were made of.
struct DeblurredLine {
    explicit DeblurredLine(const std::vector<int>& widths) {
        constexpr float kModulePixels = 2.4f;
        int position = 0;
        for (int width : widths) {
            // Three scales must agree here: modules, tenths of a module and pixels. A width of 3
            // at position 5 covers modules 5 to 7, starts at 50 tenths with a length of 30, and
            // has edges at 12.0 and 19.2 pixels.
            SegmentInfo& element = elements.emplace_back();
            element.index = static_cast<int>(elements.size()) - 1;
            element.length = width;
            element.finerLength = 10 * width;
            element.startOffset = element.startX = position;
            element.finerStart = 10 * position;
            element.colour = elements.size() % 2 == 1 ? 255 : 0;
            edges.push_back({width, width, position * kModulePixels, (position + width) * kModulePixels});
            position += width;
            element.endOffset = element.endX = position - 1;
        }
        length = position;
    }
    std::vector<SegmentInfo> elements;
    std::vector<DeblurredElementInfo> edges;
    int length = 0;
};

TEST(ScanLineDecoding, DeblurredLinesGiveTheirText) {
    for (const LinearCode& code : testing::GetLinearCodes()) {
        if (code.format == BF_TELEPEN) continue;  // its characters have no fixed number of elements
        const std::vector<int> widths = DrawWidths(code.request);
        const DeblurredLine line(widths);
        for (bool hasEdges : {false, true}) {
            DecodeHints hints;
            hints.formats = code.requested != 0 ? code.requested : code.format;
            LVXOnedDecoder decoder;
            decoder.mHints = &hints;
            OVRef<matrixcore::Result> result;
            OnedScanRange range;
            // A line without edges still needs a pointer to an empty list, because the decoder
            // dereferences it.
            decoder.DecodeByScanLine(result, {line.elements, line.length, {hasEdges ? &line.edges : &kNoEdges}},
                                     code.format, range);
            ASSERT_TRUE(result) << code.name << hasEdges;
            EXPECT_EQ(result->text, code.text) << code.name;
            EXPECT_EQ(result->moduleWidths.size(), widths.size()) << code.name;
            EXPECT_EQ(range.first, 0) << code.name;
            EXPECT_EQ(range.last, static_cast<int>(widths.size()) - 1) << code.name;
            const bool hasGuards = (code.format & kEanUpcFormats) != 0;
            // Slot 5 is the end of the stop guard. The line ends with the code, so EAN and UPC
            // give 1; for other formats the range is not set and stays at -1.
            EXPECT_FLOAT_EQ(result->patternRanges[5], hasGuards ? 1.0f : -1.0f) << code.name;
        }
    }
}

TEST(ScanLineDecoding, OtherLinesGiveNothing) {
    const std::vector<int> widths = DrawWidths({"20", "Hello 42", {}});
    const std::vector<int> reversed(widths.rbegin(), widths.rend());
    // Puts as many elements again in front of the code, so its start pattern lies at the middle of
    // the line, beyond the first quarter in which a start is accepted.
    std::vector<int> secondHalf(widths.size(), 7);
    secondHalf.insert(secondHalf.end(), widths.begin(), widths.end());
    for (const std::vector<int>& other : {reversed, secondHalf}) {
        const DeblurredLine line(other);
        LVXOnedDecoder decoder;
        OVRef<matrixcore::Result> result;
        OnedScanRange range;
        decoder.DecodeByScanLine(result, {line.elements, line.length, {&line.edges}}, BF_CODE_128, range);
        EXPECT_FALSE(result);
    }
}

// Lines that the caller found over the image, in pixels.
OVRef<matrixcore::Result> DecodeLines(LVXOnedDecoder& decoder, const std::vector<std::vector<int>>& lines,
                                      uint64_t format, OnedAttempt* attempt) {
    // The format has to be set before the fragment decoder is fetched and its parameters are
    // filled, the same order as in Prepare.
    decoder.mBarcodeFormat = format;
    decoder.GetFragmentDecoder(true);
    decoder.FillFragmentParams();
    decoder.TakeLines(lines, false);
    decoder.MeasureWidthSamples(true);
    return decoder.DecodeRows(false, attempt);
}

TEST(ScanLineDecoding, LinesAcrossACodeAgreeOnItsText) {
    for (const LinearCode& code : testing::GetLinearCodes()) {
        std::vector<int> widths = DrawWidths(code.request);
        for (int& width : widths) width *= 4;
        std::vector<int> thinBars = widths;  // a pixel of each bar lost to its neighbour
        // Widths of 4, 4, 8 become 3, 5, 8: the total stays the same, and the last bar keeps its
        // width because no space follows it.
        for (size_t i = 0; i + 1 < thinBars.size(); i += 2) {
            --thinBars[i];
            ++thinBars[i + 1];
        }
        DecodeHints hints;
        hints.formats = code.requested != 0 ? code.requested : code.format;
        LVXOnedDecoder decoder;
        decoder.mHints = &hints;
        OnedAttempt attempt;
        const OVRef<matrixcore::Result> result =
            DecodeLines(decoder, {widths, thinBars, widths}, code.format, &attempt);
        ASSERT_TRUE(result) << code.name;
        EXPECT_EQ(result->text, code.text) << code.name;
        EXPECT_EQ(result->height, 1) << code.name;
        EXPECT_GT(attempt.bestElementCount, 0) << code.name;
        EXPECT_EQ(attempt.format, static_cast<uint32_t>(code.format)) << code.name;
    }
}

TEST(ScanLineDecoding, ModulesOfACode) {
    struct Case {
        uint64_t format;
        std::vector<int> counts;
        const char* modules;
    };
    // One case for each way of drawing: bar first, space first with the colours swapped, and bars
    // alone, where two added spaces turn 7 modules into 9.
    for (const Case& c : std::vector<Case>{{BF_CODE_128, {2, 1, 1, 3}, "1101000"},
                                           {BF_GS1_DATABAR_OMNIDIRECTIONAL, {2, 1, 1, 3}, "0010111"},
                                           {BF_INDUSTRIAL_25, {3, 1, 3}, "111010111"}}) {
        LVXOnedDecoderBase decoder;
        decoder.mBarcodeFormat = c.format;
        const OVRef<matrixcore::BitMatrix> matrix = decoder.WidthsToBitMatrix(c.counts);
        std::string modules;
        // Running to the matrix width makes the comparison check the width as well as the colours.
        for (uint64_t x = 0; x < matrix->width; ++x) modules += matrix->get(x, 0) ? '1' : '0';
        EXPECT_EQ(modules, c.modules);
    }
}

}  // namespace
}  // namespace orvane::lvx
