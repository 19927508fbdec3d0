/*
 * Finds the linear part of a composite symbol by comparing the runs of neighbouring rows, parallel
 * to an edge of the zone. For stacked DataBar, doubtful PDF417, MicroPDF417 and unknown zones,
 * Find walks inwards from edge 0 and then edge 2 until several rows agree. MeasureRows has to come
 * before that walk, as it sets the row step and the height. If no such rows turn up, a MicroPDF417
 * zone is searched once more for equal rows right at its border. A companion found either way is
 * wrapped in a unit and appended; the zone itself is kept.
 */
#include "localization/reading/composite_companion.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <optional>
#include <utility>

#include "localization/networks/localization_model.h"
#include "localization/steps/mode_helpers.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/format_classifier.h"
#include "oned/characters/element_pattern.h"
#include "pipeline/geometry_helpers.h"
#include "pipeline/line_evenness.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int8_t kCompanionConfidence = 85;

// One line across the zone, parallel to the edge that the search starts from.
struct ZoneRow {
    ZoneRow(const OVMatrix& image, const OV_LineSegmentEnhanced& line)
        : line(line), runs(GetRunsAlong(image, line)), pattern(runs) {}
    OV_LineSegmentEnhanced line;
    std::vector<SegmentInfo> runs;
    ElementPattern pattern;
};

// Rows of a stacked code change, those of a linear code repeat: looks for a stretch of equal ones.
class CompanionSearch {
public:
    CompanionSearch(DP_BarcodeLocaterBase& locater, LVX_CodeArea& zone, const OVMatrix& image,
                    const OVRef<OVMatrix>& grayImage)
        : mLocater(locater), mZone(zone), mImage(image), mGrayImage(grayImage) {
        constexpr float kLeastStep = 2, kShareOfSide = 0.025f;
        const float side = kShareOfSide * zone.GetEdges()[1].GetRealLength();
        // Without a usable module size the step is 2.5% of edge 1: a length of 200 pixels gives 5,
        // one of 60 gives 1.5 and is raised to 2.
        mStep = static_cast<int>(std::max(HasModuleSize() ? zone.moduleSize : side, kLeastStep));
    }

    OVRef<LVX_CodeArea> Find() {
        constexpr uint8_t kDoubtfulPdf417 = 20;
        const BarcodeFormatContainer& formats = mZone.formats;
        if (formats.groups == 0 && !TurnTowardsEqualRows()) return {};
        const bool isStackedDataBar =
            formats.IsFormat(BFG_DATABAR) && (mZone.dataBar.confirmed || mZone.dataBar.stacked);
        const bool isDoubtfulPdf417 =
            formats.IsFormat(BFG_PDF417) && formats.GetConfidence(BFG_PDF417) < kDoubtfulPdf417;
        if (isStackedDataBar || isDoubtfulPdf417 || formats.groups == 0 || formats.IsFormat(BFG_MICRO_PDF417)) {
            MeasureRows();
            // The first edge with equal rows settles the search, even if MakeCompanion then turns
            // the result down. An edge one pixel long ends the search altogether.
            for (int edge : {0, 2}) {
                if (mZone.GetEdges()[edge].GetPixelLength() == 1) return {};
                if (const std::optional<OV_LineSegmentEnhanced> row = FindEqualRows(edge)) {
                    return MakeCompanion(*row, edge);
                }
            }
        }
        return FindRowsBesideMicroPdf417();
    }

private:
    bool HasModuleSize() const { return mZone.moduleSize > 1 && mZone.formats.groups != 0; }
    bool IsStopped() const { return mLocater.contourImage->IsNeedExiting(); }

    // A zone that holds nothing known may have the linear code on any side. Its rows are then parallel to edge 0.
    bool TurnTowardsEqualRows() {
        constexpr size_t kLeastRuns = 20;
        constexpr int kRows = 3, kAlike = 85;
        const int step = mStep < 4 ? 2 : mStep / 2;
        for (int edge = 0; edge < 4; ++edge) {
            OV_LineSegmentEnhanced line = mZone.GetEdges()[edge];
            line.TranslateBasedOnDirection(LSTD_RIGHT, step);
            const ZoneRow first(mImage, line);
            if (first.runs.size() < kLeastRuns) continue;
            int alike = 0;
            for (; alike < kRows; ++alike) {
                line.TranslateBasedOnDirection(LSTD_RIGHT, step);
                // Each row is held against the first one, not against its neighbour, so a slow
                // change from row to row counts as a difference too.
                if (ZoneRow(mImage, line).pattern.CompareTo(first.pattern) < kAlike) break;
            }
            if (alike < kRows) continue;
            // Edges 1 and 3 become edges 0 and 2, the two that Find starts from. This reorders the
            // corners of the caller's zone, not of a copy.
            if (edge % 2 == 1) mZone.ReorderVertices(1);
            return true;
        }
        return false;
    }

    // The module size by the guards that the rows begin with.
    int EstimateModule() const {
        constexpr size_t kLeastRuns = 19, kGuardRuns = 6;
        constexpr int kStartRatio = 6, kStartModules = 8, kGuardModules = 10;
        constexpr size_t kRunsOfRows[] = {21, 29, 37, 43, 51};  // MicroPDF417 and EAN/UPC
        if (HasModuleSize()) return static_cast<int>(mZone.moduleSize);
        const int module = static_cast<int>(0.025f * mZone.GetEdges()[1].GetRealLength());
        for (int edge : {0, 2}) {
            OV_LineSegmentEnhanced line = mZone.GetEdges()[edge];
            line.TranslateBasedOnDirection(LSTD_RIGHT, module);
            const std::vector<SegmentInfo> runs = GetRunsAlong(mImage, line, kInk);
            if (runs.size() < kLeastRuns) continue;
            // A first bar more than six times as wide as the run after it is taken for the start
            // of a PDF417 row, eight modules wide: 24 pixels give a module of 3.
            if (runs[0].length > kStartRatio * runs[1].length) {
                return MathUtils::round(static_cast<float>(runs[0].length) / kStartModules);
            }
            // A closing run that isn't paper is left out of the count, so 44 runs that end in ink
            // count as 43. The first six runs of such a row cover ten modules: 30 pixels give 3.
            const size_t count = runs.size() - (runs.back().colour != kPaper ? 1 : 0);
            if (std::find(std::begin(kRunsOfRows), std::end(kRunsOfRows), count) != std::end(kRunsOfRows)) {
                int pixels = 0;
                for (size_t i = 0; i < kGuardRuns; ++i) pixels += runs[i].length;
                return MathUtils::round(static_cast<float>(pixels) / kGuardModules);
            }
            int narrowest = INT_MAX;
            for (const SegmentInfo& run : runs) {
                if (run.colour == kPaper) narrowest = std::min(narrowest, run.length);
            }
            // No known start was met, so the narrowest space serves if it is wider than the 2.5%
            // estimate. The other edge is not asked any more.
            return std::max(module, narrowest);
        }
        return module;
    }

    void MeasureRows() {
        constexpr int kLeastStep = 4;
        // With a module of 3 the rows are 6 pixels apart for PDF417; for other zones 3.6 is cut to
        // 3 and raised to 4.
        const float modulesOfRow = mZone.formats.IsFormat(BFG_PDF417) ? 2.0f : 1.2f;
        mRowStep = std::max(static_cast<int>(EstimateModule() * modulesOfRow), kLeastStep);
        mHeight = mZone.GetEdges()[0].GetMidPoint().DistanceTo(mZone.GetEdges()[2].GetMidPoint());
    }

    // Moves the line inwards, and cuts it to the zone. False when it leaves the zone's sides.
    bool StepInwards(OV_LineSegmentEnhanced& line, int step, int edge) const {
        line.TranslateBasedOnDirection(LSTD_RIGHT, step);
        OVPoint_<int> start, end;
        const OVQuadEdges& edges = mZone.GetEdges();
        // A row seen from edge 2 runs the other way, so the sides swap. That keeps start and end
        // in order, and the right-hand side stays inwards for the next step.
        if (IntersectLineSegments(line, edges[edge == 0 ? 3 : 1], start) != SI_ON_BOTH ||
            IntersectLineSegments(line, edges[edge == 0 ? 1 : 3], end) != SI_ON_BOTH) {
            return false;
        }
        line = {start, end};
        return true;
    }

    // The first of several rows that look alike, in steps that get smaller once two of them do.
    std::optional<OV_LineSegmentEnhanced> FindEqualRows(int edge) const {
        constexpr size_t kLeastRuns = 11, kRunsOfLinear = 20, kLeastRows = 6;
        constexpr int kAlike = 75, kEnoughEqual = 4, kSmallStep = 2;
        OV_LineSegmentEnhanced line = mZone.GetEdges()[edge];
        line.TranslateBasedOnDirection(LSTD_RIGHT, mRowStep);
        std::vector<ZoneRow> rows{ZoneRow(mImage, line)};
        int bars = 0, spaces = 0;
        float meanBar = 0, meanSpace = 0;
        if (LocatorScoreLines(rows[0].runs, &bars, &spaces, &meanBar, &meanSpace, false, nullptr, 0)) {
            return {};
        }
        const double mostRows = mHeight / mRowStep;
        int step = mRowStep, equal = 0;
        while (!IsStopped() && StepInwards(line, step, edge)) {
            rows.emplace_back(mImage, line);
            const ZoneRow& newest = rows.back();
            // Read now, since the pop_back below may end the life of this row.
            const bool isLast = newest.runs.size() < kLeastRuns;
            if (newest.pattern.CompareTo(rows[rows.size() - 2].pattern) > kAlike &&
                newest.runs.size() > kRunsOfLinear) {
                ++equal;
                if (equal == 1) step /= 2;
                // With a row step of 8 and a first match 40 pixels from the edge, the step becomes
                // 4. The match at 44 is dropped again, the line goes back by 6 to 38, and steps of
                // 2 give rows at 40 and 42 as the third and fourth match.
                if (equal == 2) {
                    line.TranslateBasedOnDirection(LSTD_LEFT, static_cast<int>(1.5 * step));
                    rows.pop_back();
                    step = kSmallStep;
                }
            } else {
                equal = 0;
                step = mRowStep;
            }
            const double passed = mZone.GetEdges()[edge].GetMidPoint().DistanceTo(rows.back().line.GetMidPoint());
            const double count = static_cast<double>(rows.size());
            // Ends at a row with fewer than 11 runs, after four matches, or once the rows have
            // outrun the zone's height. Small steps add rows without much progress, so one and a
            // half times the expected number is a limit of its own.
            if (isLast || equal == kEnoughEqual || (count > mostRows && passed > mHeight) || count > 1.5 * mostRows) {
                break;
            }
        }
        if (equal <= 2 || rows.size() < kLeastRows) return {};
        // Counted back by the number of matches: after four of them, this is the row that the
        // first match was compared with, 32 pixels from the edge in the example above.
        return GetInkSpan(rows[rows.size() - equal].runs);
    }

    OVRef<LVX_CodeArea> MakeCompanion(const OV_LineSegmentEnhanced& row, int edge) const {
        const OVRef<LVX_CodeArea> companion = mZone.Clone();
        OV_LineSegmentEnhanced opposite(row.GetEndPoint(), row.GetStartPoint());
        // The reversed row is moved by its distance to the middle of the other edge; as it runs
        // backwards, its left is the row's right. The companion thus reaches from the first equal
        // row to the far edge of the zone.
        const float distance = std::abs(row.CalcDistanceToPoint(mZone.GetEdges()[2 - edge].GetMidPoint()));
        opposite.TranslateBasedOnDirection(LSTD_LEFT, distance);
        companion->SetVertices(
            {row.GetStartPoint(), row.GetEndPoint(), opposite.GetStartPoint(), opposite.GetEndPoint()});
        const bool keepsFormat = mZone.formats.IsFormat(BFG_DATABAR) && !mZone.dataBar.stacked;
        if (!keepsFormat && !ClassifyCompanion(companion)) return {};
        companion->localizationConfidence = kCompanionConfidence;
        return companion;
    }

    bool ClassifyCompanion(const OVRef<LVX_CodeArea>& companion) const {
        companion->dataBar = {};
        BarcodeFormatClassifier classifier(&mImage, companion.get(), mLocater.formatIds, mLocater.taskSetting);
        uint32_t groups = 0;
        for (uint32_t group : {BFG_DATABAR, BFG_LINEAR}) {
            // Each group is tested alone and the survivors are joined afterwards, so that one
            // can't displace the other.
            companion->formats.groups = group;
            ClassifyCodeAreaFormats(classifier, companion, group);
            groups |= companion->formats.groups & group;
        }
        companion->formats.groups = groups;
        const LVX_CodeAreaDecoder* decoder = mLocater.decoderRecord.get();
        // A refusal by the network removes the linear group, unless the runs have already ruled
        // out matrix codes or the DataBar is stacked; the zone is then noted as not judged.
        // DataBar can remain without the linear group.
        if ((groups & BFG_LINEAR) && decoder && HasModelForCodeArea(*decoder, *companion) &&
            !DnnFilterCodeArea(*decoder->dnnModel, mGrayImage, *companion)) {
            if (companion->linearClassificationState == LCS_EXCLUDES_MATRIX_CODES || companion->dataBar.stacked) {
                companion->networkCheckState = NCS_NOT_JUDGED;
            } else {
                companion->formats.RemoveFormats(BFG_LINEAR);
            }
        }
        return companion->formats.groups != 0;
    }

    // The linear code may begin right at the edge of the component's zone.
    OVRef<LVX_CodeArea> FindRowsBesideMicroPdf417() const {
        constexpr int kAlike = 85, kFewestRows = 3, kMostRows = 10;
        if (!mZone.formats.IsFormat(BFG_MICRO_PDF417) || mZone.pdf417.locatorScore != 0 ||
            mZone.linearClassificationState == LCS_EXCLUDES_MATRIX_CODES) {
            return {};
        }
        for (int edge : {0, 2}) {
            const OV_LineSegmentEnhanced& border = mZone.GetEdges()[edge];
            OV_LineSegmentEnhanced line = border;
            line.TranslateBasedOnDirection(LSTD_RIGHT, mStep);
            const ZoneRow first(mImage, line);
            int rows = 0;
            // A mismatch halves the step and leaves the line where it was, so the line closes in
            // on the last equal row: a step of 6 becomes 3, then 1, which ends the loop.
            for (int step = mStep; rows < kMostRows && step >= 2;) {
                OV_LineSegmentEnhanced next = line;
                next.TranslateBasedOnDirection(LSTD_RIGHT, step);
                if (ZoneRow(mImage, next).pattern.CompareTo(first.pattern) >= kAlike) {
                    line = next;
                    ++rows;
                } else {
                    step /= 2;
                }
            }
            // Ten matches mean that the end of the equal rows wasn't reached, so no separate band
            // shows; fewer than three prove too little.
            if (rows < kFewestRows || rows == kMostRows) continue;
            const auto companion = MakeOVRefOfObject<LVX_CodeArea>(mImage.GetCols(), mImage.GetRows());
            companion->SetVertices(
                {border.GetStartPoint(), border.GetEndPoint(), line.GetEndPoint(), line.GetStartPoint()});
            companion->formats = BarcodeFormatContainer(BFG_LINEAR | BFG_DATABAR);
            companion->formats.SetConfidence(BFG_LINEAR, 100);
            companion->localizationConfidence = kCompanionConfidence;
            companion->localizationMode = mZone.localizationMode;
            companion->moduleSize = mZone.moduleSize;
            companion->SetAngle(line.GetAngle(360));
            companion->sourceImage = mZone.sourceImage;
            return companion;
        }
        return {};
    }

    DP_BarcodeLocaterBase& mLocater;
    LVX_CodeArea& mZone;
    const OVMatrix& mImage;
    const OVRef<OVMatrix>& mGrayImage;
    int mStep;
    int mRowStep = 0;
    double mHeight = 0;
};

}  // namespace

void SearchCompositeCompanionZone(DP_BarcodeLocaterBase& locater, LVXCodeAreaUnit& unit,
                                  std::vector<OVRef<LVXCodeAreaUnit>>& companions, const OVRef<OVMatrix>& grayImage) {
    if (!(locater.formatIds & BF_GS1_COMPOSITE) || !locater.contourImage || !unit.codeArea->IsConvex()) return;
    const OVRef<OVMatrix> image = locater.contourImage->GetBinaryImage();
    if (!image) return;
    if (const OVRef<LVX_CodeArea> companion = CompanionSearch(locater, *unit.codeArea, *image, grayImage).Find()) {
        companions.push_back(MakeOVRefOfObject<LVXCodeAreaUnit>(companion));
    }
}

}  // namespace orvane::lvx
