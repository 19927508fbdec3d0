/*
 * Walks the contour lines of an image and turns them into barcode zones. A seed line is classified
 * by the lengths of the lines meeting its two ends, and its class decides which locator receives
 * it: the linear and postal ones, the DataMatrix one or the QR one. The status list, with one
 * entry per line, ties the steps together: lines that were used or given up are marked there, and
 * consumed ones are not seeded again. QR finder patterns collect in a list that lasts for the
 * whole run, and surplus ones get a joint attempt after the walk.
 */
#include "localization/locators/lines/zone_line_locator.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "localization/locators/lines/postal_line_locator.h"
#include "localization/locators/patterns/postal_bar_grouping.h"
#include "localization/shapes/bar_line_geometry.h"
#include "pipeline/function_log.h"
#include "pipeline/localization_section_records.h"
#include "platform/imaging/ov_image_process.h"
#include "settings/format_families.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// With none of these formats wanted, groups of parallel edges are still grown for the postal check
// in LocatePostalCode, which has its own mask, but they do not go to the linear locator.
constexpr uint64_t kFormatsOfBarLines =
    kLinearFormatMask | BF_GS1_DATABAR | BF_PDF417 | BF_MICRO_PDF417 | BF_GS1_COMPOSITE | BF_PHARMACODE_ONE_TRACK;

// What meets one end of a seed, by length.
struct EndCounts {
    // Except for shortOnes, a ratio below 1 is inverted before it is compared, so longer and
    // farLonger also take in neighbours that are much shorter: beside a seed of 100, lines of 30
    // and 333 both count as about 3.3 times unequal. A line in shortOnes can be in one of the
    // other counts too.
    int neighbours = 0, shortOnes = 0, similar = 0, longer = 0, farLonger = 0;
};

// The spaces between bars are much wider than the bars themselves, or nothing could be measured.
bool IsGapRatioAbnormal(const std::vector<float>& bars, const std::vector<WideGap>& spaces) {
    // Expects the spaces sorted by width, because the last and widest is left out of the mean. Two
    // spaces and one bar are the minimum, or the means divide by zero; MeasureGaps checks both
    // first. Spaces of 2, 3 and 10 average 2.5, so bars averaging 13 give 5.2 and are refused.
    constexpr float kMostUnequal = 5;
    float spaceSum = 0;
    for (size_t i = 0; i + 1 < spaces.size(); ++i) spaceSum += spaces[i].width;
    const float space = spaceSum / static_cast<float>(spaces.size() - 1);
    const float bar = std::accumulate(bars.begin(), bars.end(), 0.0f) / static_cast<float>(bars.size());
    return !(bar > 0) || !(space > 0) || bar / space > kMostUnequal;
}

}  // namespace

// The zone locator base is a virtual base, so it has to be initialised here as well. All locators
// receive the same status list, which is how a line used by one is known to the others. Without
// size settings the least aspect is -1 and the default limits of ClassifySeedLine apply.
LVXBarcodeZoneLineLocator::LVXBarcodeZoneLineLocator(OVContourImg* contourImage, OVImgLineSet* lineSet,
                                                     std::vector<uint8_t>& status, uint64_t formats,
                                                     const BarcodeSizeSettings* sizeSettings)
    : LVXBarcodeZoneLocatorBase(contourImage, lineSet),
      LVXLineSegsLocatorBase(contourImage, lineSet, status, formats),
      mWantsQr(formats & (BF_QR_CODE | BF_MICRO_QR)),
      mWantsDataMatrix(formats & BF_DATAMATRIX),
      mWantsLinear(formats & kFormatsOfBarLines),
      mLeastAspect(sizeSettings ? sizeSettings->minDataMatrixRatio : -1),
      mLinear(contourImage, lineSet, status, formats),
      mDataMatrix(contourImage, lineSet, status, formats),
      mQr(contourImage, lineSet, status, formats) {}

void LVXBarcodeZoneLineLocator::IterateLinesToAssembleCode(Areas& areas, OVSpatialIndexOfPolygons& polygonIndex,
                                                           bool toleratesHoles) {
    constexpr int kLogLevel = 5, kPatternsOfCode = 3;
    FunctionLog log(kLogLevel, "IterateLinesToAssembleCode");
    if (lines->empty() || !mLineIndex) return log.OmitExit();
    // The index holds positions in mPatterns, so both must be emptied together; an entry left from
    // an earlier run would point at a wrong or absent pattern.
    polygonIndex.ClearSpatialIndex();
    mPatternIndex = &polygonIndex;
    mPatterns.clear();
    mQrZones = 0;
    mToleratesHoles = toleratesHoles;
    // From the top level down, so a long seed can mark the shorter lines around it before their
    // own turn comes.
    for (int level = mLineIndex->GetLevelCount() - 1; level >= 0; --level) {
        for (int row = 0; row < mLineIndex->GetLevelRowsByLevel(level); ++row) {
            for (int column = 0; column < mLineIndex->GetLevelColsByLevel(level); ++column) {
                for (const OVSpatialIndexOfLines::Entry& entry : mLineIndex->GetCell(level, row, column)) {
                    if (entry.code != 0 && !TrySeed(areas, entry.line, level)) return log.OmitExit();
                }
            }
            if (contourImage->IsNeedExiting()) return log.OmitExit();
        }
    }
    // An assembled code uses three patterns. With two zones, six patterns are accounted for, and
    // only a seventh starts this second pass over the whole list.
    if (static_cast<int>(mPatterns.size()) > kPatternsOfCode * mQrZones) {
        Areas further;
        mQr.AssembleQRPatterns(mPatterns, further, polygonIndex, false);
        for (const OVRef<LVX_CodeArea>& area : further) {
            area->localizationMode = LM_LINES;
            areas.push_back(area);
        }
    }
    // Sorts the whole list, including areas that the caller had in it before. An exit for lack of
    // time leaves it in the order found.
    SortCodeAreasByArea(areas);
}

// An end without a neighbour and a missing continuation have a negative index and must be skipped,
// as the index goes straight into the status list.
void LVXBarcodeZoneLineLocator::MarkFound(const SeedNeighbours& neighbours, int seed, uint8_t mark) const {
    StatusOf(seed) |= mark;
    for (const EndNeighbourRecord& record : neighbours.ends) {
        if (record.line >= 0) StatusOf(record.line) |= mark;
    }
    if (neighbours.continuation >= 0) StatusOf(neighbours.continuation) |= mark;
}

bool LVXBarcodeZoneLineLocator::LocateFinderPattern(const SeedNeighbours& neighbours, int seed) {
    const bool isFound = mQr.Locate(neighbours, mPatterns, *mPatternIndex, seed);
    if (isFound) {
        MarkFound(neighbours, seed, LS_IN_FINDER);
    } else {
        // Only the seed is given up. Its neighbours stay free, since one of them may succeed as a
        // seed of its own.
        StatusOf(seed) |= LS_EXAMINED;
    }
    return isFound;
}

bool LVXBarcodeZoneLineLocator::LocateDataMatrix(Areas& areas, const SeedNeighbours& neighbours, int seed) const {
    const bool isFound = mDataMatrix.Locate(areas, neighbours, seed);
    if (isFound) {
        MarkFound(neighbours, seed, LS_IN_L);
    } else {
        StatusOf(seed) |= LS_EXAMINED;
    }
    return isFound;
}

bool LVXBarcodeZoneLineLocator::TrySeed(Areas& areas, int seed, int level) {
    // A reference, so marks set by the locators called below show up here. Status gathers bits
    // over time, which is why the branches compare the separate kind.
    uint8_t& status = StatusOf(seed);
    if (IsConsumed(status)) return true;
    SeedNeighbours neighbours;
    uint8_t kind = status;
    // A line that ExpandFinderCandidateSide classified as a bar edge arrives with its kind stored.
    // It is not classified again, and the empty neighbours do no harm because the bar branch does
    // not read them.
    if (status == 0 || (status & LS_RECONSIDER)) {
        kind = ClassifySeedLine(seed, neighbours, mLeastAspect);
        status |= kind;
    }
    // Lines handed back by MeasureGaps have already failed as bar edges, so their second chance is
    // only as an arm of a DataMatrix code.
    if ((status & LS_RECONSIDER) && kind != LS_L_SEED) return true;
    if (kind == LS_BAR_SEED) {
        LocateLinearOrPostalCode(areas, seed, level);
    } else if (kind == LS_FINDER_SEED && mWantsQr) {
        if (LocateFinderPattern(neighbours, seed) && !AssembleQRCodeAreasFromLines(areas)) return false;
    } else if (kind == LS_L_SEED && mWantsDataMatrix) {
        LocateDataMatrix(areas, neighbours, seed);
    } else if (kind == LS_FINDER_SEED || kind == LS_L_SEED) {
        status |= LS_EXAMINED;
    }
    return true;
}

uint8_t LVXBarcodeZoneLineLocator::ClassifySeedLine(int seed, SeedNeighbours& neighbours, float leastAspect) const {
    constexpr float kSimilar = 1.9f, kLongArm = 30, kShortPiece = 0.6f, kSpeck = 0.05f;
    std::vector<EndNeighbourRecord> atEnd[2];
    for (const int end : {0, 1}) {
        if (!CollectEndNeighbourLines(seed, end, atEnd[end])) return LS_EXAMINED;
    }
    // The limits follow from the narrowest code wanted, with some slack: a least aspect of 0.5
    // allows neighbours up to 2.4 times the seed and counts them as longer below 2.2.
    const float mostRatio = leastAspect > 0 ? 1.2f / leastAspect : 5.0f;
    const float longRatio = leastAspect > 0 ? 1.1f / leastAspect : 4.2f;
    const float length = Line(seed).GetRealLength();
    EndCounts counts[2];
    float lastLongRatio = 1;
    for (const int end : {0, 1}) {
        counts[end].neighbours = static_cast<int>(atEnd[end].size());
        for (const EndNeighbourRecord& record : atEnd[end]) {
            const float ratio = Line(record.line).GetRealLength() / length, unequal = ratio < 1 ? 1 / ratio : ratio;
            if (ratio > kSpeck && ratio < kShortPiece && record.angleClass == 0) ++counts[end].shortOnes;
            // One neighbour beyond the limit rules the seed out, whatever meets its other end.
            if (ratio > mostRatio) return LS_EXAMINED;
            if (unequal < kSimilar) {
                ++counts[end].similar;
                neighbours.ends[end] = record;
            } else if (record.angleClass == 0 && unequal < longRatio) {
                ++counts[end].longer;
                neighbours.ends[end] = record;
                lastLongRatio = ratio;
            } else if (record.angleClass == 0) {
                ++counts[end].farLonger;
            }
        }
    }
    // Exactly one short piece in total means that counts[1].shortOnes is 0 or 1, and so is itself
    // the number of the end that has it. If no continuation turns up, the normal classification
    // goes on.
    if (length > kLongArm && counts[0].shortOnes + counts[1].shortOnes == 1) {
        if (FindArmContinuation(seed, neighbours, atEnd[counts[1].shortOnes].front())) return LS_L_SEED;
    }
    const int similar = counts[0].similar + counts[1].similar;
    int longer = counts[0].longer + counts[1].longer;
    // Here the one counted as longer is really a stub. With a seed of 100 and neighbours of 90 and
    // 27, the ratio 0.27 is 3.7 times unequal and passes the default 4.2. Dropping it leaves one
    // similar neighbour, hence an L.
    if (similar == 1 && longer == 1 && counts[0].neighbours == 1 && counts[1].neighbours == 1 && lastLongRatio < 0.3f) {
        neighbours.ends[counts[0].longer == 1 ? 0 : 1].line = -1;
        longer = counts[0].longer = counts[1].longer = 0;
    }
    if (counts[0].neighbours + counts[1].neighbours == 0 || similar + longer == 0) return LS_BAR_SEED;
    if (similar + longer == 1) return LS_L_SEED;
    const bool isSquare = counts[0].similar == 1 && counts[1].similar == 1 && longer == 0 &&
                          counts[0].farLonger + counts[1].farLonger == 0;
    if (isSquare) return LS_FINDER_SEED;
    // One unequal neighbour at both ends fits a thick bar: an edge of 100 between two short sides
    // of 30. Thinner bars, with sides of 10, have already left as bar seeds because those sides
    // count as farLonger.
    return counts[0].longer == 1 && counts[1].longer == 1 ? LS_BAR_SEED : LS_EXAMINED;
}

// An arm that a scratch has cut goes on beyond the gap, until it is about as long as the seed.
bool LVXBarcodeZoneLineLocator::FindArmContinuation(int seed, SeedNeighbours& neighbours,
                                                    const EndNeighbourRecord& partner) const {
    const OV_ContourLine &seedLine = Line(seed), &partnerLine = Line(partner.line);
    const int junction = partner.junctionAtFirstVertex ? 0 : 1, angle = seedLine.GetAngle(360);
    const OVPoint_<int> corner = partnerLine.GetVertex(junction), end = partnerLine.GetVertex(1 - junction);
    // The gap scales with the seed: 8 for a length of 100, never below 1. The tolerances below
    // derive from it.
    const float length = seedLine.GetRealLength(), gap = std::max(1.0f, 0.08f * length);

    OV_LineSegmentEnhanced beyond = partnerLine;
    // Stretches the piece at its free end and keeps only the added part, then shifts it to both
    // sides. For a gap of 8 the search band is about 9 long and 8 wide, centred on the piece's
    // axis.
    beyond.StretchLength(junction == 0 ? LSPA_SECOND : LSPA_FIRST, gap * 1.05 + 0.5, LSLTM_PIXELS);
    beyond.SetVertices(end, beyond.GetVertex(1 - junction));
    beyond.TranslateBasedOnAngle(angle, static_cast<int>(0.5f * gap + 0.5f));
    OVQuadPoints band{beyond.GetStartPoint(), beyond.GetEndPoint(), {}, {}};
    beyond.TranslateBasedOnAngle((angle + 180) % 360, static_cast<int>(gap + 0.5f));
    // End before start, so that the outline runs around the band instead of crossing itself.
    band[2] = beyond.GetEndPoint();
    band[3] = beyond.GetStartPoint();

    for (const OVPoint_<int>& cell : GetCellsOf(band, mLineIndex->GetBlockExponent())) {
        for (const OVSpatialIndexOfLines::Entry& entry : mLineIndex->GetCell(0, cell.y, cell.x)) {
            if (entry.code == 0 || entry.line == partner.line) continue;
            const OV_ContourLine& line = Line(entry.line);
            // Directions wrap at 180, so 178 against 2 gives 176, which is nearly parallel and
            // accepted.
            const int turn = std::abs(line.GetAngle(180) - partnerLine.GetAngle(180));
            // Measured from the corner to the farther end, this is the length of the whole arm
            // with the gap included. A seed of 100 needs between 70 and 130.
            const double reach = std::max(line.GetVertex(0).DistanceTo(corner), line.GetVertex(1).DistanceTo(corner));
            if ((turn >= 11 && turn <= 169) || reach <= 0.7 * length || reach >= 1.3 * length) continue;
            const double toFirst = line.GetVertex(0).DistanceTo(end), toSecond = line.GetVertex(1).DistanceTo(end);
            const bool isFirstNearer = toFirst < toSecond;
            const float aside = std::fabs(partnerLine.CalcDistanceToPoint(line.GetVertex(isFirstNearer ? 0 : 1)));
            if (std::min(toFirst, toSecond) >= 3 * gap || aside > std::max(1.0f, 0.25f * gap)) continue;
            // Replaces what ClassifySeedLine had filled in. The partner goes to the second slot
            // whichever end of the seed it meets; without a match the neighbours stay as they
            // were.
            neighbours = {{{}, partner}, entry.line, isFirstNearer};
            return true;
        }
    }
    return false;
}

void LVXBarcodeZoneLineLocator::LocateLinearOrPostalCode(Areas& areas, int seed, int level) {
    constexpr float kLeastSeed = 10;
    constexpr size_t kFewestEdges = 7;
    if (Line(seed).GetRealLength() < kLeastSeed) return;
    ParallelLineGroup group = GrowParallelLineGroup(seed, level);
    if (contourImage->IsNeedExiting()) return;
    std::vector<WideGap> gaps;
    // Remembered so that the areas of the postal locator can be taken back if the gaps then prove
    // implausible.
    const size_t count = areas.size();
    if (LocatePostalCode(areas, group, seed, level)) {
        const auto measured = MeasureGaps(group.members, seed);
        if (!measured) {
            areas.resize(count);
            return;
        }
        gaps = *measured;
        // A postal find does not end the work: the same group still goes to the linear locator
        // below.
        StatusOf(seed) |= LS_IN_BARS;
    } else if (group.members.size() >= kFewestEdges) {
        const auto measured = MeasureGaps(group.members, seed);
        if (!measured) return;
        gaps = *measured;
    }
    // A group of fewer than seven edges gets here unmeasured, with an empty gap list.
    const bool isFound =
        mWantsLinear && !group.members.empty() && mLinear.Locate(areas, group, gaps, seed, level, mToleratesHoles);
    StatusOf(seed) |= isFound ? LS_IN_BARS : LS_EXAMINED;
}

bool LVXBarcodeZoneLineLocator::LocatePostalCode(Areas& areas, ParallelLineGroup& group, int seed, int level) const {
    constexpr float kLeastSeed = 12;
    constexpr int kFewestPaired = 6;
    if (!(mFormats & kPostalFormats) || Line(seed).GetRealLength() < kLeastSeed) return false;
    // Sets the flags that the count below reads, so it has to come first. Six flagged edges are
    // the least worth collecting.
    PairBarEdges(*contourImage, *lineSet, group.members);
    const auto paired = std::count_if(group.members.begin(), group.members.end(), [](const auto& m) { return m.flag; });
    if (paired < kFewestPaired || !CollectPostalBarLines(*contourImage, *lineSet, group.members)) return false;
    if (LVXPostalCodeLineLocator(contourImage, lineSet, *mStatus, mFormats)
            .Locate(areas, group.members, seed, level, false)) {
        return true;
    }
    StatusOf(seed) |= LS_EXAMINED;
    return false;
}

float LVXBarcodeZoneLineLocator::CalcWRatioBetweenLines(int a, int b) const {
    float ratio = 0;
    OV_ImageProcess::LineWRatio(*contourImage->GetBinaryImage(), {Line(a).GetMidPoint(), Line(b).GetMidPoint()}, ratio,
                                0);
    return ratio;
}

// The distances over ink between neighbouring edges. Empty when the group is no plausible code: its lines are consumed.
std::optional<std::vector<WideGap>> LVXBarcodeZoneLineLocator::MeasureGaps(std::vector<GroupMember>& members,
                                                                           int seed) const {
    constexpr float kWide = 20, kSolid = 0.8f, kHollow = 0.2f, kFarWider = 10;
    const auto refuse = [&](uint8_t ofOthers) {
        // All members are consumed, but only the others can get the extra mark. The seed is left
        // out so that it is not tried again.
        for (const GroupMember& member : members) {
            StatusOf(member.index) |= LS_EXAMINED | (member.index == seed ? 0 : ofOthers);
        }
        return std::nullopt;
    };
    if (members.size() < 2) return refuse(0);
    SortByKeyAscending(members.begin(), members.end());
    std::vector<float> others;
    std::vector<WideGap> gaps;
    for (size_t i = 0; i + 1 < members.size(); ++i) {
        const GroupMember &a = members[i], &b = members[i + 1];
        // Only neighbours of opposite direction bound a stripe; the direction of the first tells
        // which of the two lists it belongs to. Offsets of 10 and 13 make a width of 4, both edges
        // included.
        if (a.sameDirection == b.sameDirection) continue;
        const float width = b.offset - a.offset + 1;
        if (a.sameDirection) {
            others.push_back(width);
        } else if (width <= kWide || CalcWRatioBetweenLines(a.index, b.index) > kSolid) {
            gaps.push_back({width, a.index, b.index});
        }
    }
    if (gaps.size() < 2) return refuse(LS_RECONSIDER);
    std::sort(gaps.begin(), gaps.end(), [](const WideGap& a, const WideGap& b) { return a.width < b.width; });
    // Takes off the widest gaps while they exceed ten times the lower median, which is found anew
    // each round. Widths 1, 1, 1 and 15 lose the 15 if it is hollow. Gaps above 20 had to be solid
    // to get in, so only narrower ones can go here.
    while (gaps.size() > 1 && gaps.back().width > kFarWider * gaps[(gaps.size() - 1) / 2].width &&
           CalcWRatioBetweenLines(gaps.back().firstLine, gaps.back().secondLine) < kHollow) {
        gaps.pop_back();
    }
    if (others.empty() || gaps.size() < 2 || IsGapRatioAbnormal(others, gaps)) return refuse(0);
    // Ordered by width, no longer by position; the line indices in each entry tell where it lies.
    return gaps;
}

}  // namespace orvane::lvx
