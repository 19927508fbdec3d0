/*
 * Starts from a run on a row that may cross a QR finder pattern, confirms it with a vertical probe
 * and builds a code area around it. From the confirmed pattern, PartnerSearch sends probes out
 * along its sides to find up to two more. Three patterns that fit together give the area directly,
 * while a pair or a single pattern goes to the matching supplement method of the base locator. The
 * patterns share one list, in which the first is the confirmed one and partners are appended as
 * they are found.
 */
#include "localization/locators/scans/qr_direct_scan_locator.h"

#include <algorithm>
#include <array>

#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

OV_LineSegmentEnhanced BetweenSides(const QRPatternInfo& pattern, int from, int to) {
    // Side i runs from corner i to corner i + 1. The mask wraps the index, so callers may pass
    // side + 2 for the opposite side: for side 3 that is 5, which becomes 1.
    const auto middleOf = [&](int side) {
        return OV_LineSegmentEnhanced(pattern.vertices[side & 3], pattern.vertices[(side + 1) & 3]).GetMidPoint();
    };
    return {middleOf(from), middleOf(to)};
}

bool HasBothTimingRows(const QRPatternInfo& pattern) {
    return pattern.timingProbes[0].count > 0 && pattern.timingProbes[1].count > 0;
}

}  // namespace

// Goes out from a confirmed pattern (the first of the list) along the sides that may lead into its code.
class LVXQRDirectScanLocator::PartnerSearch {
public:
    enum Result { kTriple, kPair, kSingle };

    PartnerSearch(LVXQRDirectScanLocator& locator, const LVXQRLocatorBase& qrLocator,
                  std::vector<QRPatternInfo>& patterns)
        : mLocator(locator), mQrLocator(qrLocator), mPatterns(patterns) {
        SaveSideScores();
    }

    Result Run(AssembledQRPatternIndex& triple) {
        int pattern = 0;
        while (!mLocator.image->IsNeedExiting()) {
            const Step step = SearchFrom(pattern);
            if (step == Step::kDone) break;
            if (step == Step::kSwitchToPartner) {
                // Reached only from pattern 0, because the step is returned for the first partner
                // alone, and that one is found from there.
                pattern = FirstPartner();
                continue;
            }
            // Without a partner there is no second pattern to go on from. With one, the search
            // alternates between the two until the one at hand has no side left, and as searched
            // sides stay marked, this must end.
            if (mPartners != 1 || step == Step::kNothingToSearch) break;
            pattern = pattern == 0 ? FirstPartner() : 0;
        }
        // The marks served the search alone. The methods that build an area from these patterns
        // afterwards get the scores as they were found.
        for (size_t i = 0; i < mPatterns.size(); ++i) {
            std::copy(mSideScores[i].begin(), mSideScores[i].end(), mPatterns[i].sideScores);
        }
        triple = mTriple;
        return mResult;
    }

private:
    enum class Step { kExhausted, kNothingToSearch, kSwitchToPartner, kDone };
    static constexpr int kSearched = -1;

    // Reads the last pattern of the list, so it must run once right after each accepted one. That
    // keeps mSideScores in step with mPatterns, index by index.
    void SaveSideScores() { mSideScores.push_back(std::to_array(mPatterns.back().sideScores)); }

    // The side that leads back to the first pattern needs no search.
    int FirstPartner() {
        QRPatternInfo& partner = mPatterns[1];
        if (partner.firstLinkedSide >= 0) partner.sideScores[partner.firstLinkedSide] = kSearched;
        return 1;
    }

    Step SearchFrom(int self) {
        Step step = Step::kNothingToSearch;
        for (int order = 0; order < 4; ++order) {
            // The pattern is looked up by index each time and not held by reference, since
            // FindPartner may append to the list and move its elements.
            const int side = mPatterns[self].sideOrder[order];
            if (mPatterns[self].sideScores[side] < 1) continue;
            mPatterns[self].sideScores[side] = kSearched;
            step = Step::kExhausted;
            if (!FindPartner(self, side)) continue;
            if (++mPartners == 2) {
                // If the three don't fit together, the result stays at the pair noted with the
                // first partner, and the search ends all the same.
                if (LVXQRLocatorBase::AssembleTripleAtPattern(mPatterns, mTriple, self)) mResult = kTriple;
                return Step::kDone;
            }
            mResult = kPair;
            // A pattern with both timing rows stands at the right angle and sees the third one.
            if (HasBothTimingRows(mPatterns[1]) && !HasBothTimingRows(mPatterns[self])) return Step::kSwitchToPartner;
        }
        return step;
    }

    // Looks along the middle of the side and a little beside it.
    bool FindPartner(int self, int side) {
        OV_LineSegmentEnhanced line = mLocator.LineTowardsPartner(mPatterns[self], side);
        const OV_LineSegmentEnhanced across = BetweenSides(mPatterns[self], side + 1, side + 3);
        // With 28 pixels across, the offset is 8.4 + 0.5, cut to 8. The second pass shifts the
        // line by that much to one side, and the third goes back twice as far to reach the other.
        const int offset = static_cast<int>(std::max(3.0f, 0.3f * across.GetPixelLength() + 0.5f));
        const int width = BetweenSides(mPatterns[self], side + 2, side).GetPixelLength();
        const int angle = across.GetAngle(360);
        for (int pass = 0; pass < 3; ++pass) {
            if (pass == 1) line.TranslateBasedOnAngle(angle + 180, offset);
            if (pass == 2) line.TranslateBasedOnAngle(angle, 2 * offset);
            for (const PatternCandidate& candidate :
                 mLocator.ListFindersOnProbe(line, {.width = width, .narrowRatios = true})) {
                if (ConfirmPartner(self, side, candidate.extent, across)) return true;
            }
        }
        return false;
    }

    bool ConfirmPartner(int self, int side, const OV_LineSegmentEnhanced& extent, OV_LineSegmentEnhanced across) {
        constexpr int kLinked = 75;
        // The width must be read before the line is stretched below, as it states the expected
        // size of the partner. The stretched line, 1.6 times as long, only leaves room to cross
        // all of it.
        const FinderExpectation expected{.width = across.GetPixelLength(), .narrowRatios = true};
        across.TranslateToPoint(extent.GetMidPoint(), LSPA_MIDDLE);
        across.StretchLength(LSPA_MIDDLE, 0.6, LSLTM_FRACTION);
        OV_LineSegmentEnhanced crossing;
        if (!mLocator.CheckFinderOnProbe(across, expected, crossing) ||
            !mLocator.BuildZoneFromCross(extent, crossing, &mQrLocator, &mPatterns)) {
            return false;
        }
        const int candidate = static_cast<int>(mPatterns.size()) - 1;
        if (mQrLocator.ScorePartnerAlongSide({candidate}, mPatterns, self, side, false) < kLinked) {
            // The zone builder has already put the candidate into the list. Its scores are not
            // saved yet, so removing it here keeps both lists equally long.
            mPatterns.pop_back();
            return false;
        }
        SaveSideScores();
        return true;
    }

    LVXQRDirectScanLocator& mLocator;
    const LVXQRLocatorBase& mQrLocator;
    std::vector<QRPatternInfo>& mPatterns;
    std::vector<std::array<int, 4>> mSideScores;  // as they were found: the search marks sides
    AssembledQRPatternIndex mTriple;
    Result mResult = kSingle;
    int mPartners = 0;
};

// Takes the columns x0 to x1, both included, of a presumed finder on row y. True comes only from
// AppendCurrentIfNew, so finding an area is not enough.
bool LVXQRDirectScanLocator::CheckAt(int y, int x0, int x1) {
    const int width = x1 - x0 + 1, middle = (x0 + x1) / 2;
    OV_LineSegmentEnhanced vertical;
    if (!CheckFinderOnProbe({{middle, y - width}, {middle, y + width}}, {.width = width}, vertical)) return false;
    const int top = vertical.GetStartPoint().y, bottom = vertical.GetEndPoint().y;
    // The row must cross the middle half of the vertical extent: at a height of 28 it keeps 7
    // pixels from top and bottom. A row through the centre square of a finder, 3 of its 7 modules
    // high, meets this.
    const int leastReach = std::max((bottom - top) / 4, 2);
    if (bottom < y + leastReach || top > y - leastReach) return false;

    OV_LineSegmentEnhanced horizontal({x0, y}, {x1, y});
    RefineDiameters(horizontal, vertical);
    const auto qrLocator = MakeOVRefOfObject<LVXQRLocatorBase>(image.get());
    std::vector<QRPatternInfo> patterns;
    if (!BuildZoneFromCross(horizontal, vertical, qrLocator.get(), &patterns)) return false;

    AssembledQRPatternIndex triple;
    // Micro QR codes have a single finder pattern, so there is no partner to look for.
    const auto result = patterns.front().kind == QRPatternKind::kMicroQr
                            ? PartnerSearch::kSingle
                            : PartnerSearch(*this, *qrLocator, patterns).Run(triple);
    std::vector<OVRef<LVX_CodeArea>> zones;
    if (result == PartnerSearch::kTriple) {
        const auto zone = MakeOVRefOfObject<LVX_CodeArea>(image->GetWidth(), image->GetHeight());
        if (qrLocator->BuildCodeAreaFromTriple(*zone, triple, patterns)) zones.push_back(zone);
    } else if (result == PartnerSearch::kPair) {
        qrLocator->SupplementPatternForType1(patterns, zones);
    } else {
        qrLocator->SupplementPatternForType3(patterns, zones);
    }
    if (zones.empty()) return false;
    currentZone = zones.front();
    currentZone->localizationMode = LM_SCAN_DIRECTLY;
    return AppendCurrentIfNew();
}

// From beyond the side to the border of the image, or to a code that was found before.
OV_LineSegmentEnhanced LVXQRDirectScanLocator::LineTowardsPartner(const QRPatternInfo& pattern, int side) const {
    constexpr float kWidthsBeyondPattern = 1.8f;
    const int lastColumn = image->GetWidth() - 1, lastRow = image->GetHeight() - 1;
    OV_LineSegmentEnhanced line = BetweenSides(pattern, side + 2, side);
    // The shift counts from the line's start on the opposite side. A pattern of 28 pixels moves it
    // by 50, so probing begins about 22 pixels beyond the side.
    line.TranslateBasedOnDirection(LSTD_FORWARD, static_cast<int>(kWidthsBeyondPattern * line.GetRealLength()));

    // Rows grow downwards, so quadrants 0 and 1 lead to the last row, and 0 and 3 to the last
    // column. In an image of 1000 by 800, a line at 45 degrees through (500, 600) would reach
    // column 999 at row 1099, so it ends at (699, 799) instead.
    const int quadrant = line.GetAngle(360) / 90;
    OVPoint_<int> end(quadrant == 0 || quadrant == 3 ? lastColumn : 0, 0);
    const float y = line.CalcY(end.x);
    if (y >= 0 && y <= static_cast<float>(lastRow)) {
        end.y = static_cast<int>(y);
    } else {
        end.y = quadrant < 2 ? lastRow : 0;
        end.x = MathUtils::truncate(line.CalcX(end.y));
    }
    line.SetEndPoint(end);
    EndAtFoundRegion(line);
    return line;
}

void LVXQRDirectScanLocator::EndAtFoundRegion(OV_LineSegmentEnhanced& line) const {
    if (!foundRegions) return;
    int crossings = 0;
    for (const std::vector<int>& region : *foundRegions) {
        const int top = region[0], bottom = region[1], left = region[2], right = region[3];
        const OVQuadPoints corners{OVPoint_<int>(left, bottom), OVPoint_<int>(left, top), OVPoint_<int>(right, top),
                                   OVPoint_<int>(right, bottom)};
        for (int i = 0; i < 4; ++i) {
            OVPoint_<int> crossing;
            if (IntersectLineSegments(line, {corners[i], corners[(i + 1) % 4]}, crossing) != SI_ON_BOTH) continue;
            const OV_LineSegmentEnhanced cut(line.GetStartPoint(), crossing);
            // Only a shorter cut replaces the line, so its start stays and its end can only come
            // nearer.
            if (cut.GetPixelLength() < line.GetPixelLength()) line = cut;
            if (++crossings == 2) break;
        }
    }
}

}  // namespace orvane::lvx
