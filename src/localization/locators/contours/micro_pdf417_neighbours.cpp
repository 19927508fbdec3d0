#include "localization/locators/contours/micro_pdf417_neighbours.h"

#include <algorithm>
#include <cmath>

#include "localization/shapes/bar_block_group.h"

namespace orvane::lvx {
namespace {

using Bars = std::vector<const CodeConnBlock*>;

constexpr size_t kBarsOfStart = 3, kBarsOfStop = 4;

// The stretches of bars between the codewords of a row.
std::vector<Bars> FindPatterns(const OVContourImg& contours, const std::vector<int>& row) {
    std::vector<Bars> patterns(1);
    for (int index : row) {
        const CodeConnBlock& block = GetBarBlock(contours, index);
        const bool isCodeword = block.sideIndex >= 0;
        if (!isCodeword) {
            patterns.back().push_back(&block);
        } else if (!patterns.back().empty()) {
            patterns.emplace_back();
        }
    }
    return patterns;
}

double DistanceBetween(const CodeConnBlock& a, const CodeConnBlock& b) { return a.centre.DistanceTo(b.centre); }

MicroPdf417Gap MakeGap(const CodeConnBlock& last, const CodeConnBlock& next, double patternLength) {
    const double distance = std::max(DistanceBetween(last, next), 1.0);
    return {Rounded(Between(last.centre, next.centre, last.shortSide / 2. / distance)),
            Rounded(Between(next.centre, last.centre, next.shortSide / 2. / distance)), float(patternLength)};
}

// Stop and start pattern in one stretch. A bar may have melted into a codeword, or one of a codeword may stand apart.
bool IsStopAndStart(const Bars& bars) {
    constexpr size_t kBars = kBarsOfStop + kBarsOfStart;
    return bars.size() >= kBars - 1 && bars.size() <= kBars + 1;
}

// The paper is the widest space about the middle.
MicroPdf417Gap FindGapAmid(const Bars& bars) {
    const auto spaceBehind = [&bars](size_t i) {
        return DistanceBetween(*bars[i], *bars[i + 1]) - (bars[i]->shortSide + bars[i + 1]->shortSide) / 2.;
    };
    size_t last = bars.size() / 2;
    for (size_t i = (bars.size() - 1) / 2 - 1; i < bars.size() / 2; ++i) {
        if (spaceBehind(i) > spaceBehind(last)) last = i;
    }
    return MakeGap(*bars[last], *bars[last + 1], DistanceBetween(*bars.front(), *bars[last]));
}

// A gap when the patterns stand so close that no codeword has room between them.
void AddGapBetween(const Bars& stop, const Bars& start, std::vector<MicroPdf417Gap>& gaps) {
    constexpr double kWidestGap = 1.5;  // from bar to bar, in lengths of the stop pattern
    const double patternLength = DistanceBetween(*stop.front(), *stop.back());
    double least = kWidestGap * patternLength;
    const CodeConnBlock *last = nullptr, *next = nullptr;
    for (const CodeConnBlock* a : {stop.front(), stop.back()}) {
        for (const CodeConnBlock* b : {start.front(), start.back()}) {
            if (DistanceBetween(*a, *b) >= least) continue;
            least = DistanceBetween(*a, *b);
            last = a;
            next = b;
        }
    }
    if (last) gaps.push_back(MakeGap(*last, *next, patternLength));
}

// A part of a zone, in shares of its length.
struct Part {
    double from, to;
};

// Where the zone has the gap. Gaps so near its ends that no code has room there don't count.
std::vector<Part> PlaceInZone(const LVX_CodeArea& zone, const std::vector<MicroPdf417Gap>& gaps) {
    constexpr double kLeastPatterns = 3;  // the narrowest codes are 38 modules wide, their patterns ten
    const OVPoint_<int>& start = zone.GetVertices()[0];
    const OVPoint_<int> way = zone.GetVertices()[1] - start;
    const double square = Dot(way, way);
    std::vector<Part> places;
    if (!(square > 0)) return places;
    for (const MicroPdf417Gap& gap : gaps) {
        const bool isOutside = zone.CalcPointPositionRelation(gap.from) == QPR_OUTSIDE &&
                               zone.CalcPointPositionRelation(gap.to) == QPR_OUTSIDE;
        if (isOutside) continue;
        const auto [from, to] = std::minmax({Dot(gap.from - start, way) / square, Dot(gap.to - start, way) / square});
        const double least = kLeastPatterns * gap.patternLength / std::sqrt(square);
        if (from >= least && to <= 1 - least) places.push_back({from, to});
    }
    std::sort(places.begin(), places.end(), [](const Part& a, const Part& b) { return a.from < b.from; });
    return places;
}

OVRef<LVX_CodeArea> MakeCode(const LVX_CodeArea& zone, const Part& part) {
    constexpr int kSure = 100;
    const auto corner = [&v = zone.GetVertices()](int first, int second, double share) {
        return Rounded(Between(v[size_t(first)], v[size_t(second)], share));
    };
    const auto code = MakeOVRefOfObject<LVX_CodeArea>(zone.imageWidth, zone.imageHeight);
    code->SetVertices({corner(0, 1, part.from), corner(0, 1, part.to), corner(3, 2, part.to), corner(3, 2, part.from)});
    code->directionState = zone.directionState;
    code->angle = code->GetOrientationAngle(360);
    code->formats.AddFormats(BFG_LINEAR | BFG_PDF417 | BFG_DATABAR | BFG_MICRO_PDF417);
    code->pdf417.locatorScore = kSure;
    code->allowEdgeExtension = false;  // it would take in the neighbour again
    return code;
}

}  // namespace

std::vector<MicroPdf417Gap> FindMicroPdf417Gaps(const OVContourImg& contours,
                                                const std::vector<OVRef<LVX_CodeArea>>& zones) {
    constexpr size_t kMostPatterns = 1000;  // hatching has any number
    std::vector<Bars> starts, stops;
    std::vector<MicroPdf417Gap> gaps;
    for (const OVRef<LVX_CodeArea>& zone : zones) {
        for (const Bars& bars : FindPatterns(contours, zone->sourceBlocks)) {
            if (bars.size() == kBarsOfStart) starts.push_back(bars);
            if (bars.size() == kBarsOfStop) stops.push_back(bars);
            if (IsStopAndStart(bars)) gaps.push_back(FindGapAmid(bars));
        }
    }
    if (std::max({starts.size(), stops.size(), gaps.size()}) > kMostPatterns) return {};
    for (const Bars& stop : stops) {
        for (const Bars& start : starts) AddGapBetween(stop, start, gaps);
    }
    return gaps;
}

std::vector<OVRef<LVX_CodeArea>> CutAtMicroPdf417Gaps(const LVX_CodeArea& zone,
                                                      const std::vector<MicroPdf417Gap>& gaps) {
    std::vector<OVRef<LVX_CodeArea>> codes;
    double start = 0;
    for (const Part& place : PlaceInZone(zone, gaps)) {
        if (place.from > start) codes.push_back(MakeCode(zone, {start, place.from}));
        start = place.to;
    }
    if (!codes.empty()) codes.push_back(MakeCode(zone, {start, 1}));
    return codes;
}

}  // namespace orvane::lvx
