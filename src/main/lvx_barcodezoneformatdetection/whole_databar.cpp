/*
 * Finds the whole of a DataBar symbol from a line across part of it. The line is stretched at both
 * ends and cut into dark and light runs; then dark runs are tried in turn as the first bar, with
 * the section tables that the wanted formats select, read forwards and backwards. A place fits
 * when each section takes up its share of the total width, so no single bar has to be judged.
 */
#include "main/lvx_barcodezoneformatdetection/whole_databar.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "platform/imaging/probe_line.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

// Neighbouring elements whose widths have the same sum in every symbol.
struct Section {
    int elements, modules;
};

// Guards, characters, and finder or check patterns that have narrow elements at one end.
constexpr Section kOmnidirectional[] = {{1, 1},  {8, 16}, {3, 13}, {2, 2},  {8, 15},
                                        {8, 15}, {2, 2},  {3, 13}, {8, 16}, {2, 2}};
// Both tables come to 45 elements, an odd number, so a symbol begins and ends with a bar. They
// differ in width: 95 modules above, 73 here.
constexpr Section kLimited[] = {{1, 1}, {14, 26}, {12, 16}, {2, 2}, {14, 26}, {2, 2}};

// The last run of the symbol that begins with run `first`; -1 when none does.
int FindLastRun(const std::vector<SegmentInfo>& runs, int first, std::span<const Section> sections, bool isReversed) {
    constexpr double kMostPixelsOff = 1.2, kMostModulesOff = 0.5;
    int elements = 0, modules = 0;
    for (const Section& section : sections) {
        elements += section.elements;
        modules += section.modules;
    }
    const int last = first + elements - 1;
    if (last >= static_cast<int>(runs.size())) return -1;
    // The module size comes from the tried runs themselves: 190 pixels over 95 modules make 2
    // pixels each. A section of 16 modules must then measure 32 pixels, give or take 1.2 + 0.5 * 2
    // = 2.2, so 30 to 34 pass.
    const double modulePixels = static_cast<double>(runs[last].endOffset + 1 - runs[first].startOffset) / modules;
    int begin = first;
    for (size_t i = 0; i < sections.size(); ++i) {
        const Section& section = sections[isReversed ? sections.size() - 1 - i : i];
        const int end = begin + section.elements - 1;
        const int pixels = runs[end].endOffset + 1 - runs[begin].startOffset;
        if (std::abs(pixels - section.modules * modulePixels) > kMostPixelsOff + kMostModulesOff * modulePixels) {
            return -1;
        }
        begin = end + 1;
    }
    return last;
}

}  // namespace

std::optional<OV_LineSegmentEnhanced> FindWholeDataBar(const OVMatrix& image, const OV_LineSegmentEnhanced& part,
                                                       double reach, uint64_t formats) {
    OV_LineSegmentEnhanced line = part;
    line.StretchLength(LSPA_FIRST, reach, LSLTM_PIXELS);
    line.StretchLength(LSPA_SECOND, reach, LSLTM_PIXELS);
    const OV_BinaryImageProbeLine scan({&image, line}, 1);
    const std::vector<SegmentInfo>& runs = scan.GetSegmentInfoVector();

    std::vector<std::span<const Section>> symbols;
    if (formats & (BF_GS1_DATABAR_OMNIDIRECTIONAL | BF_GS1_DATABAR_TRUNCATED)) symbols.push_back(kOmnidirectional);
    if (formats & BF_GS1_DATABAR_LIMITED) symbols.push_back(kLimited);
    const OVPoint_<int> middle = part.GetMidPoint();
    const int axis = part.GetLineDirectionStatus();
    for (int first = 0; first < static_cast<int>(runs.size()); ++first) {
        if (runs[first].colour == 0) continue;
        for (const std::span<const Section>& sections : symbols) {
            for (bool isReversed : {false, true}) {
                const int last = FindLastRun(runs, first, sections, isReversed);
                if (last < 0) continue;
                const OVPoint_<int> start(runs[first].startX, runs[first].startY),
                    end(runs[last].endX, runs[last].endY);
                // The line may run towards smaller coordinates, so the ends are sorted first. A
                // match that doesn't span the middle of the part isn't the symbol asked for, and
                // the search goes on.
                const auto [low, high] = std::minmax(start[axis], end[axis]);
                if (low < middle[axis] && middle[axis] < high) return OV_LineSegmentEnhanced(start, end);
            }
        }
    }
    return {};
}

}  // namespace orvane::lvx
