#include "main/lvx_main/entry/linear_result_merge.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <tuple>

#include "main/lvx_main/entry/add_on_join.h"
#include "main/lvx_main/entry/quad_overlap.h"
#include "pipeline/geometry_helpers.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// A scratch along the rows leaves two readable parts.
constexpr uint64_t kSplittableFormats = kLinearFormatMask | BF_GS1_DATABAR | BF_PHARMACODE_ONE_TRACK;

using Results = std::vector<OVRef<DecodeBarcodeObject>>;

void RemoveAt(Results& results, size_t index) { results.erase(results.begin() + static_cast<std::ptrdiff_t>(index)); }

// A result as it lies in the binary image, with the line across its bars.
struct Part {
    Part(const DecodeBarcodeObject& result, const OVMatrix* transform)
        : quad(OVTransform::CalOperatePts(result.GetVertices(), transform)),
          top(quad.GetEdges()[0].GetMidPoint()),
          bottom(quad.GetEdges()[2].GetMidPoint()) {}
    bool IsOutside(const OVPoint_<int>& point) const { return quad.CalcPointPositionRelation(point, 1) == QPR_OUTSIDE; }
    double CalcDistance(const Part& other) const {
        return OV_LineSegmentEnhanced(top, bottom).CalcDistanceToPoint(other.quad.GetCentralPoint());
    }

    OV_Quad quad;
    OVPoint_<int> top, bottom;
};

enum class PairAnswer { kApart, kSecondRepeats, kFirstRepeats, kFirstLeads, kSecondLeads };

bool MayBeOneCode(const DecodeBarcodeObject& a, const DecodeBarcodeObject& b) {
    constexpr int kLargestTurn = 30;
    const int difference = std::abs(a.GetAngle() - b.GetAngle());
    return a.payload.format == b.payload.format && a.payload.text == b.payload.text &&
           std::min(difference, 360 - difference) < kLargestTurn;
}

bool HaveCommonSides(const OV_Quad& a, const OV_Quad& b, float tolerance) {
    for (int side : {1, 3}) {
        const OV_LineSegmentEnhanced &first = a.GetEdges()[side], &second = b.GetEdges()[side];
        const bool isFirstShorter = first.GetRealLength() < second.GetRealLength();
        const OV_LineSegmentEnhanced& shorter = isFirstShorter ? first : second;
        const OV_LineSegmentEnhanced& longer = isFirstShorter ? second : first;
        const float distance = std::max(std::abs(longer.CalcDistanceToPoint(shorter.GetStartPoint())),
                                        std::abs(longer.CalcDistanceToPoint(shorter.GetEndPoint())));
        if (std::trunc(distance) > tolerance) return false;
    }
    return true;
}

float MeasureInk(const OVMatrix& binary, const OVPoint_<int>& from, const OVPoint_<int>& to) {
    std::vector<OVPoint_<int>> points;
    OV_LineSegmentEnhanced(from, to).Pixelate(points);
    const auto ink = std::count_if(points.begin(), points.end(), [&binary](const OVPoint_<int>& p) {
        return binary.isValidPoint(p) && binary.ptr(p.y)[p.x] == kInk;
    });
    return points.empty() ? 0 : static_cast<float>(ink) / static_cast<float>(points.size());
}

// Whether bars run on between the two parts.
bool HasBarsBetween(const OVMatrix& binary, const OV_Quad& first, const OV_Quad& second, double gap, float moduleSize) {
    constexpr float kLeastInk = 0.15f, kMostInk = 0.9f;
    constexpr int kAllowedEmptyRows = 1;
    const OV_Quad between(first.GetVertices()[2], first.GetVertices()[3], second.GetVertices()[0],
                          second.GetVertices()[1]);
    const int rows = moduleSize > 0 ? static_cast<int>(std::clamp(gap / (2 * moduleSize), 3.0, 30.0)) : 30;
    int empty = 0;
    for (int i = 0; i < rows; ++i) {
        const double v = (i + 0.5) / rows;
        const float ink =
            MeasureInk(binary, between.CalcPointFromRelativeCoord(0, v), between.CalcPointFromRelativeCoord(1, v));
        if (ink < kLeastInk || ink > kMostInk) ++empty;
    }
    return empty <= kAllowedEmptyRows;
}

PairAnswer ComparePair(const DecodeBarcodeObject& a, const DecodeBarcodeObject& b, const OVMatrix& binary,
                       const OVMatrix& transform) {
    constexpr float kAcross = 12, kAlong = 4;  // modules
    if (!MayBeOneCode(a, b)) return PairAnswer::kApart;
    const Part first(a, &transform), second(b, &transform);
    const float moduleSize =
        static_cast<float>(a.GetModuleSize() + b.GetModuleSize()) / 2 * GetTransformScale(&transform);
    const double shift = std::min(std::abs(first.CalcDistance(second)), std::abs(second.CalcDistance(first)));
    if (kAcross * moduleSize < shift) return PairAnswer::kApart;
    if (!first.IsOutside(second.top) && !first.IsOutside(second.bottom)) return PairAnswer::kSecondRepeats;
    if (!second.IsOutside(first.top) && !second.IsOutside(first.bottom)) return PairAnswer::kFirstRepeats;

    const double gapAbove = first.top.DistanceTo(second.bottom), gapBelow = first.bottom.DistanceTo(second.top);
    const bool isFirstAbove = gapBelow < gapAbove;
    const double gap = std::min(gapAbove, gapBelow);
    const bool isTouching = gap < kAlong * moduleSize || !first.IsOutside(isFirstAbove ? second.top : second.bottom) ||
                            !second.IsOutside(isFirstAbove ? first.bottom : first.top);
    const PairAnswer joined = isFirstAbove ? PairAnswer::kFirstLeads : PairAnswer::kSecondLeads;
    if (isTouching) return joined;
    const OV_Quad &above = isFirstAbove ? first.quad : second.quad, &below = isFirstAbove ? second.quad : first.quad;
    return HaveCommonSides(above, below, kAlong * moduleSize) && HasBarsBetween(binary, above, below, gap, moduleSize)
               ? joined
               : PairAnswer::kApart;
}

// An end of a side of the joined quad, and the part and vertex that it comes from.
struct SideEnd {
    OVPoint_<int> point;
    int vertex;
    bool isOther;
    bool operator<(const SideEnd& b) const {
        return std::tuple(int64_t(point.x) + point.y, point.x, point.y, isOther, vertex) <
               std::tuple(int64_t(b.point.x) + b.point.y, b.point.x, b.point.y, b.isOther, b.vertex);
    }
};

// The outermost ends along one side; `upper` and `lower` are the vertices of that side.
void JoinSide(const OV_Quad& quad, const OV_Quad& other, int side, int upper, int lower, OVQuadPoints& joined) {
    const OVQuadPoints& p = quad.GetVertices();
    std::array<SideEnd, 4> ends{
        {{p[upper], upper, false}, {p[lower], lower, false}, {{}, upper, true}, {{}, lower, true}}};
    for (int i : {0, 1}) {
        ends[2 + i].point = other.GetVertices()[i == 0 ? upper : lower];
        CalcLinesIntersection(other.GetEdges()[2 * i], quad.GetEdges()[side], ends[2 + i].point);
    }
    std::sort(ends.begin(), ends.end());
    const auto vertexOf = [&](const SideEnd& end, int vertex) {
        return (end.isOther ? other : quad).GetVertices()[vertex];
    };
    const bool isForward = ends.front().vertex == upper;
    joined[upper] = vertexOf(isForward ? ends.front() : ends.back(), upper);
    joined[lower] = vertexOf(isForward ? ends.back() : ends.front(), lower);
}

void MergeInto(DecodeBarcodeObject& survivor, const DecodeBarcodeObject& other) {
    OVQuadPoints joined = survivor.GetVertices();
    JoinSide(survivor, other, 3, 0, 3, joined);
    JoinSide(survivor, other, 1, 1, 2, joined);
    survivor.SetVertices(joined);
    survivor.SetEdges();
    ++survivor.occurrenceCount;
    survivor.SetConfidence(std::max(survivor.GetConfidence(), other.GetConfidence()));
}

// A zone over two codes gives the text of one of them a box over both.
bool ReachesOverNeighbour(const DecodeBarcodeObject& result, const DecodeBarcodeObject& twin, const Results& results,
                          const OVMatrix& binary, const OVMatrix& transform) {
    return std::any_of(results.begin(), results.end(), [&](const OVRef<DecodeBarcodeObject>& other) {
        return other.get() != &result && other.get() != &twin && !(other->payload.format & kAddOnFormats) &&
               result.CalcPointPositionRelation(other->GetCentralPoint(), 1) == QPR_INSIDE &&
               ComparePair(twin, *other, binary, transform) == PairAnswer::kApart;
    });
}

PairAnswer CompareAmongOthers(const DecodeBarcodeObject& a, const DecodeBarcodeObject& b, const Results& results,
                              const OVMatrix& binary, const OVMatrix& transform) {
    const PairAnswer answer = ComparePair(a, b, binary, transform);
    if (answer == PairAnswer::kApart) return answer;
    const bool isFirstTooLarge = ReachesOverNeighbour(a, b, results, binary, transform);
    if (isFirstTooLarge == ReachesOverNeighbour(b, a, results, binary, transform)) return answer;
    return isFirstTooLarge ? PairAnswer::kFirstRepeats : PairAnswer::kSecondRepeats;
}

void MergeParts(Results& results, const OVMatrix& binary, const OVMatrix& transform) {
    for (size_t i = 0; i < results.size(); ++i) {
        if (!(results[i]->payload.format & kSplittableFormats)) continue;
        for (size_t j = i + 1; j < results.size();) {
            const PairAnswer answer = CompareAmongOthers(*results[i], *results[j], results, binary, transform);
            if (answer == PairAnswer::kApart) {
                ++j;
                continue;
            }
            if (answer == PairAnswer::kFirstLeads) MergeInto(*results[i], *results[j]);
            if (answer == PairAnswer::kSecondLeads) MergeInto(*results[j], *results[i]);
            const bool isFirstKept = answer == PairAnswer::kFirstLeads || answer == PairAnswer::kSecondRepeats;
            RemoveAt(results, isFirstKept ? j : i);
            if (!isFirstKept) j = i + 1;  // the next result stands in the first one's place
            if (!isFirstKept && (i >= results.size() || !(results[i]->payload.format & kSplittableFormats))) break;
        }
    }
}

// A point in the middle of the article number that the add-on would stand beside.
OVPoint_<int> CalcPlaceOfMain(const DecodeBarcodeObject& addOn) {
    constexpr size_t kTwoDigits = 2;
    const OVQuadPoints& p = addOn.GetVertices();
    OV_LineSegmentEnhanced start(p[3], p[0]);
    const OV_LineSegmentEnhanced end(p[1], p[2]);
    const double width = start.GetMidPoint().DistanceTo(end.GetMidPoint());
    start.TranslateBasedOnDirection(LSTD_LEFT, addOn.payload.text.size() == kTwoDigits ? 2 * width : width);
    return start.GetMidPoint();
}

// Without the add-on that may have been joined before.
const OV_Quad& GetOwnBars(const DecodeBarcodeObject& main) {
    return *main.extendedResults[main.extendedResults.size() > 1 ? 1 : 0];
}

// Some digits of a code, read on their own, pass for an add-on.
bool LiesOnCode(const DecodeBarcodeObject& addOn, const Results& results) {
    return std::any_of(results.begin(), results.end(), [&addOn](const OVRef<DecodeBarcodeObject>& result) {
        if ((result->payload.format & kAddOnFormats) || result->extendedResults.empty()) return false;
        const OV_Quad& bars = (result->payload.format & kEanUpcFormats) ? GetOwnBars(*result) : *result;
        return bars.CalcPointPositionRelation(addOn.GetCentralPoint(), 1) == QPR_INSIDE;
    });
}

// The number printed below a code may pass for an add-on, whichever way it is read.
bool StandsBeside(const OV_Quad& code, const OVPoint_<int>& point) {
    const OVQuadPoints& p = code.GetVertices();
    const OV_LineSegmentEnhanced start(p[3], p[0]), end(p[1], p[2]);
    const float distance = OV_LineSegmentEnhanced(start.GetMidPoint(), end.GetMidPoint()).CalcDistanceToPoint(point);
    return 4 * std::abs(distance) <= start.GetRealLength() + end.GetRealLength();  // half the mean height
}

// Whether the add-on may join; a text that was joined before goes back to its main part.
bool TakesAddOn(DecodeBarcodeObject& main, const DecodeBarcodeObject& addOn, const OVPoint_<int>& place) {
    if (!(main.payload.format & kEanUpcFormats) || main.extendedResults.empty() || addOn.extendedResults.empty()) {
        return false;
    }
    const intermediate_results::CExtendedBarcodeResult* joined = main.GetExtendedBarcodeResult(2);
    if (main.extendedResults.size() > 1 && (!joined || joined->GetFormat() != BF_TWO_DIGIT_ADD_ON)) return false;
    if (main.CalcPointPositionRelation(place, 1) != QPR_INSIDE) return false;
    if (!StandsBeside(GetOwnBars(main), addOn.GetCentralPoint())) return false;
    const size_t dash = main.payload.text.find('-');
    if (dash == std::string::npos) return true;
    if (main.payload.text.substr(dash + 1) == addOn.payload.text) return false;
    main.payload.text.resize(dash);
    return true;
}

void AttachAddOns(Results& results) {
    constexpr size_t kLongestAddOn = 5;
    for (size_t i = 0; i < results.size();) {
        const OVRef<DecodeBarcodeObject> addOn = results[i];
        if (!(addOn->payload.format & kAddOnFormats) || addOn->payload.text.size() > kLongestAddOn) {
            ++i;
            continue;
        }
        const OVPoint_<int> place = CalcPlaceOfMain(*addOn);
        const bool isPiece = LiesOnCode(*addOn, results);
        const auto main = std::find_if(results.begin(), results.end(), [&](const OVRef<DecodeBarcodeObject>& result) {
            return !isPiece && TakesAddOn(*result, *addOn, place);
        });
        if (main != results.end()) JoinAddOn(**main, *addOn);
        RemoveAt(results, i);
    }
}

// The article number on its own, read once more on the spot of the joined result.
void RemoveRepeatedMainParts(Results& results) {
    constexpr size_t kJoinedResults = 3;
    for (size_t i = 0; i < results.size(); ++i) {
        const OVRef<DecodeBarcodeObject> joined = results[i];
        const size_t dash = joined->payload.text.find('-');
        if (!(joined->payload.format & kEanUpcFormats) || joined->extendedResults.size() != kJoinedResults ||
            dash == std::string::npos) {
            continue;
        }
        const std::string main = joined->payload.text.substr(0, dash);
        std::erase_if(results, [&](const OVRef<DecodeBarcodeObject>& result) {
            return result != joined && (result->payload.format & kEanUpcFormats) && result->payload.text == main &&
                   DoQuadsOverlap(*result, *joined);
        });
        i = static_cast<size_t>(std::find(results.begin(), results.end(), joined) - results.begin());
    }
}

}  // namespace

void MergeLinearResults(const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& transform,
                        SectionOutputStruct* output) {
    Results results;
    const std::vector<OVRef<OVRegionObject>> found = output->GetSectionResults(OST_DECODING);
    for (const OVRef<OVRegionObject>& region : found) {
        if (const auto result = OVRefCast<DecodeBarcodeObject>(region)) results.push_back(result);
    }
    if (found.size() < 2 || !binaryImage || !transform) return;
    MergeParts(results, *binaryImage, *transform);
    AttachAddOns(results);
    RemoveRepeatedMainParts(results);
    output->SetSectionResults(OST_DECODING, {results.begin(), results.end()});
}

}  // namespace orvane::lvx
