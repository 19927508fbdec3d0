#include "main/lvx_barcodezoneformatdetection/code_area_bound_detector.h"

#include <algorithm>
#include <span>
#include <utility>

#include "pipeline/function_log.h"
#include "platform/base/mathutils.h"
#include "settings/format_families.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

void SetAllowedFromBarcodeFormat(uint64_t formats, BarcodeFormatContainer& container, bool isStatisticsZone) {
    constexpr uint64_t kInLinearZones =
        kLinearFormatMask | BF_GS1_DATABAR_LIMITED | BF_PHARMACODE_ONE_TRACK | BF_NONSTANDARD_BARCODE;
    static constexpr FormatGroup kInAnyZone[] = {
        {BFG_LINEAR, kInLinearZones | BF_GS1_COMPOSITE},
        {BFG_PDF417, BF_PDF417 | BF_GS1_COMPOSITE},
        {BFG_DATABAR, BF_GS1_DATABAR | BF_GS1_COMPOSITE},
        {BFG_QR, BF_QR_CODE},
        {BFG_DATAMATRIX, BF_DATAMATRIX},
        {BFG_AZTEC, BF_AZTEC},
        {BFG_MICRO_QR, BF_MICRO_QR},
    };
    static constexpr FormatGroup kOutsideStatistics[] = {
        {BFG_MICRO_PDF417, BF_MICRO_PDF417 | BF_GS1_COMPOSITE},
        {BFG_MAXICODE, BF_MAXICODE},
    };
    constexpr uint32_t kWithBoundsOfTheirOwn = BFG_POSTAL | BFG_DOTCODE;  // their locators measure them
    static_assert((GroupsIn(kInAnyZone) | GroupsIn(kOutsideStatistics) | kWithBoundsOfTheirOwn) == kAllGroups,
                  "the bounds of the missing group would never be found");
    container.groups = 0;
    const auto allow = [&](std::span<const FormatGroup> rows) {
        for (const FormatGroup& row : rows) {
            if (formats & row.formats) container.groups |= row.group;
        }
    };
    allow(kInAnyZone);
    if (!isStatisticsZone) allow(kOutsideStatistics);
}

CodeAreaBoundDetector::CodeAreaBoundDetector(CodeAreaEdgeSet* edgeSet, const OVMatrix* image,
                                             const OVMatrix* classificationImage, const OVMatrix* transform,
                                             uint64_t barcodeFormats, const LVX_BarcodeReaderTaskSetting* taskSetting,
                                             OVRef<OVObjectBase> carried)
    : BdAdjusterBase(edgeSet, image),
      mCodeArea(edgeSet->codeArea),
      mTransform(transform && !transform->empty() ? transform : nullptr),
      mBarcodeFormats(barcodeFormats),
      mTaskSetting(taskSetting),
      mCarried(std::move(carried)),
      mClassifier(classificationImage ? classificationImage : image, mCodeArea, barcodeFormats, taskSetting) {
    for (EdgeBoundState& bound : mCodeArea->edgeBounds) {
        bound.status = 0;
        bound.score = -1;
    }
    SetAllowedFromBarcodeFormat(barcodeFormats, mAllowedGroups, mCodeArea->localizationMode == LM_STATISTICS);
}

bool CodeAreaBoundDetector::DetectBound(uint32_t& status) {
    FunctionLog log(1, "DetectBound");
    const auto refuse = [&log] {
        log.OmitExit();
        return false;
    };
    LVX_CodeArea& area = *mCodeArea;
    if (AllowLogging(5, LOG_MODE_TEXT)) {
        OVLog::m_instance.WriteTextLog(5, "DetectBound Start codeArea %s", area.ToText().c_str());
    }
    area.formats.groups &= mAllowedGroups.groups;
    if (area.formats.IsFormat(0) || !area.IsConvex()) return refuse();

    status = 0;
    PrepareInitialEdges();
    AdjustBoundsBySmallStep();
    if (!HasKeptSides() || !area.IsConvex()) return refuse();
    if (!SettleWithoutLargeStep()) AdjustBoundsByLargeStep();
    if (!HasKeptSides() || !area.IsConvex()) return refuse();
    StraightenTimingEdges();

    const bool isGood = JudgeGood();
    if (isGood) {
        area.SetAngle(area.GetOrientationAngle(360));
    } else {
        area.formats.ClearFormats();
    }
    if (AllowLogging(5, LOG_MODE_TEXT)) {
        OVLog::m_instance.WriteTextLog(5, "before judgeGood codeArea %s", area.ToText().c_str());
    }
    for (int i = 0; i < 4; ++i) area.edgeVerified[i] = IsVerified(i);
    status = VerifyAllEdges() ? 2 : 1;
    return isGood;
}

bool CodeAreaBoundDetector::VerifyAllEdges() {
    constexpr int kWidth = 2;
    for (int i = 0; i < 4; ++i) {
        if (IsVerified(i)) continue;
        BdProbeLineWithNeighbour probe(mCodeArea->GetEdges()[i], edgeSet->sideCodes[i], kWidth, image, true);
        if (!IsBoundLine(probe, i)) return false;
    }
    return true;
}

bool CodeAreaBoundDetector::AreAllEdgesVerified() const {
    return IsVerified(0) && IsVerified(1) && IsVerified(2) && IsVerified(3);
}

int CodeAreaBoundDetector::CountFinderPatterns() const {
    return static_cast<int>(std::count_if(std::begin(mCodeArea->finderPatterns), std::end(mCodeArea->finderPatterns),
                                          [](const FinderPatternRecord& finder) { return finder.score >= 0; }));
}

// Brings the edges to where the searches should begin.
void CodeAreaBoundDetector::PrepareInitialEdges() {
    constexpr int kGoodFinder = 10;
    LVX_CodeArea& area = *mCodeArea;
    const int mode = area.localizationMode;
    const uint32_t groups = area.formats.groups;
    if (IsLinearFamily(groups)) {
        // The locators find bars: their ends are ragged.
        if ((mode == LM_CONNECTED_BLOCKS || mode == LM_LINES) && (groups & BFG_LINEAR)) {
            const float heights = area.GetEdges()[3].GetRealLength() + area.GetEdges()[1].GetRealLength();
            const int distance = MathUtils::truncate(heights) >> 4;
            for (int edgeIndex : {0, 2}) area.TranslateEdge(edgeIndex, QED_INWARD, distance);
        }
    } else if (groups == BFG_MAXICODE) {
        PrepareMaxiCodeBounds();
    } else if (mode == LM_STATISTICS) {
        const bool hasFinder =
            std::any_of(std::begin(area.finderPatterns), std::end(area.finderPatterns),
                        [](const FinderPatternRecord& finder) { return finder.score > kGoodFinder; });
        if (groups != BFG_QR || !hasFinder) PlaceCrossInStatisticsZone();
    }
    mInitialEdges = area.GetEdges();
}

// The statistics mode finds a place with much texture, not its border: the edges start from short lines near the
// middle.
void CodeAreaBoundDetector::PlaceCrossInStatisticsZone() {
    const OVPoint_<int>&first = mCodeArea->GetVertices()[0], &opposite = mCodeArea->GetVertices()[2];
    const double width = opposite.x - first.x, height = opposite.y - first.y;
    if (width <= 0 || height <= 0) return;
    const double flat = (width > height ? height / width : 1) / 6, narrow = (width > height ? 1 : width / height) / 6;
    const auto at = [&](double x, double y) {
        return OVPoint_<int>(MathUtils::round(static_cast<float>(first.x + x * width)),
                             MathUtils::round(static_cast<float>(first.y + y * height)));
    };
    OVQuadEdges& edges = mCodeArea->GetEdges();
    edges[0] = {at(0.25, 0.5 - flat), at(0.75, 0.5 - flat)};
    edges[1] = {at(0.5 + narrow, 0.25), at(0.5 + narrow, 0.75)};
    edges[2] = {at(0.75, 0.5 + flat), at(0.25, 0.5 + flat)};
    edges[3] = {at(0.5 - narrow, 0.75), at(0.5 - narrow, 0.25)};
}

// Whether a classifier has already seen the structure of the code.
bool CodeAreaBoundDetector::SettleWithoutLargeStep() {
    BarcodeFormatContainer& formats = mCodeArea->formats;
    const uint32_t groups = formats.groups;
    if (groups == BFG_MAXICODE || (groups == BFG_MICRO_QR && CountFinderPatterns() == 1)) return true;
    constexpr uint32_t kSquareGroups = BFG_DATAMATRIX | BFG_QR;
    if (!formats.HasAnyFormat(BFG_PDF417 | BFG_DATAMATRIX | BFG_QR)) return false;

    const OVQuadEdges& edges = mCodeArea->GetEdges();
    const float ratio = edges[0].GetRealLength() / edges[1].GetRealLength();
    const auto isConfirmed = [&] {
        ClassifyBarcodeFormat();
        if (!(formats.confirmedGroups & formats.groups)) return false;
        AdjustBoundsByBarcodeFormatFeature(nullptr);
        return true;
    };
    const uint32_t squareGroups = groups & kSquareGroups;
    if (squareGroups && ratio > 0.9f && ratio < 1.2f) {
        formats = BarcodeFormatContainer(static_cast<int>(squareGroups));
        if (isConfirmed()) return true;
        formats.groups = groups & ~kSquareGroups;
    }
    if (isConfirmed()) return true;
    formats.groups = groups;
    return false;
}

// Blur hides modules of a timing pattern, and the search leans into the gaps: such an edge goes back to where it was
// located, if it ran along the solid one there.
void CodeAreaBoundDetector::StraightenTimingEdges() {
    constexpr int kLeaning = 6, kParallel = 4, kUndirected = 90;  // degrees
    if (!mCodeArea->formats.IsFormat(BFG_DATAMATRIX)) return;
    OVQuadEdges& edges = mCodeArea->GetEdges();
    for (int timing : {0, 1}) {
        const OV_LineSegmentEnhanced &solid = edges[timing + 2], &located = edgeSet->snapshotEdges[timing];
        if (!IsVerified(timing) && edges[timing].CalcAngleBetweenLines(solid, kUndirected) >= kLeaning &&
            located.CalcAngleBetweenLines(solid, kUndirected) <= kParallel) {
            edges[timing] = located;
        }
    }
    mCodeArea->InitQuad();
}

// Whether every edge still lies on its side of the zone.
bool CodeAreaBoundDetector::HasKeptSides() const {
    constexpr float kShortest = 5;
    constexpr int kLeastDistance = 3;
    const OVQuadEdges& edges = mCodeArea->GetEdges();
    if (std::any_of(edges.begin(), edges.end(),
                    [](const OV_LineSegmentEnhanced& edge) { return edge.GetRealLength() < kShortest; })) {
        return false;
    }
    const OVQuadPoints& vertices = mCodeArea->GetVertices();
    for (int i = 0; i < 2; ++i) {
        const uint32_t side = edgeSet->sideCodes[i];
        const int axis = side < 2 ? 1 : 0, outward = side & 1 ? 1 : -1;
        const int first = vertices[i][axis] - vertices[(i + 3) % 4][axis];
        const int second = vertices[i + 1][axis] - vertices[i + 2][axis];
        if (first * outward < kLeastDistance || second * outward < kLeastDistance) return false;
    }
    return true;
}

}  // namespace orvane::lvx
