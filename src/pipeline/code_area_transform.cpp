/*
 * Carries a zone from one image's coordinates to another's and compares zones with each other and
 * with the task's settings. TransformCodeAreaToImage moves the quad first, derives one scale from
 * it and passes that to ScaleFormatRecords for the format's own points and sizes.
 * MapFormatRecordsThroughTransform is the second route: it moves points with a scale of 1 and
 * measures PDF417 widths again from the moved points. Both routes share FormatRecordMapper, which
 * leaves out patterns that weren't found. The remaining functions only read the zones they are
 * given.
 */
#include "pipeline/code_area_transform.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>

#include "pipeline/decode_formats.h"
#include "pipeline/decode_stage_helpers.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"
#include "settings/format_families.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

// Maps what a zone knows of its format. A scale of 1 leaves the sizes alone.
class FormatRecordMapper {
public:
    // The matrix is held by reference, so a mapper must not outlive it; the callers here build one
    // per call.
    FormatRecordMapper(const OVMatrix& transform, float scale, bool roundSizes)
        : transform(transform), scale(scale), roundSizes(roundSizes) {}

    // The input is a temporary copy because the same point receives the output: a new x written
    // early must not enter the sum for y.
    void Map(OVPoint_<int>& point) const { PerspectiveTransformPoint(OVPoint_<int>(point), point, &transform); }

    template <class Points>
    void MapAll(Points& points) const {
        for (OVPoint_<int>& point : points) Map(point);
    }

    // This overload keeps fractions, which finder centres such as 186.5 need.
    void Map(float& x, float& y) const {
        OVPoint_<float> mapped(x, y);
        TransformPointF({x, y}, mapped, &transform);
        x = mapped.x;
        y = mapped.y;
    }

    void Scale(float& size) const { size *= scale; }
    // With a scale of 1.75 a size of 5 becomes 8.75, stored as 9 when rounding and as 8 when
    // truncating.
    void Scale(int& size) const {
        size = roundSizes ? MathUtils::round(size * scale) : MathUtils::truncate(size * scale);
    }

    void MapFinderPatterns(LVX_CodeArea& area) const {
        for (int k = 0; k < 4; ++k) {
            FinderPatternRecord& finder = area.finderPatterns[k];
            // A finder without a positive module size is skipped together with its two lines. The
            // negated test also skips NaN.
            if (!(finder.moduleSize > 0)) continue;
            Map(finder.centreX, finder.centreY);
            Scale(finder.moduleSize);
            MapAll(finder.corners);
            for (PatternLineRecord* line : {&area.patternLines[2 * k], &area.patternLines[2 * k + 1]}) {
                if (line->count < 0) continue;
                Map(line->start);
                Map(line->end);
                Scale(line->length);
            }
        }
    }

    // The centre passes through the integer mapping, so it loses its fraction before and after the
    // move.
    void MapAztecRecord(AztecInfo& aztec) const {
        OVPoint_<int> centre(MathUtils::truncate(aztec.centreX), MathUtils::truncate(aztec.centreY));
        Map(centre);
        aztec.centreX = static_cast<float>(centre.x);
        aztec.centreY = static_cast<float>(centre.y);
        MapAll(aztec.corners);
        Scale(aztec.moduleSize);
    }

    void MapPDF417Points(PDF417PatternInfo& pdf417) const {
        if (pdf417.startFound) MapAll(pdf417.startPatternPoints);
        if (pdf417.stopFound) MapAll(pdf417.stopPatternPoints);
    }

    // The scale is stored as it is, not multiplied onto an earlier one, while the sizes below are
    // multiplied.
    void MapRefinedBounds(CodeAreaRefinedBounds& bounds) const {
        bounds.scale = scale;
        for (int* size : {&bounds.peakMarkWidth, &bounds.peakMarkHeight, &bounds.minMarkWidth, &bounds.maxMarkWidth,
                          &bounds.minMarkHeight, &bounds.maxMarkHeight, &bounds.pitchA, &bounds.pitchB}) {
            Scale(*size);
        }
        MapAll(bounds.marks);
        MapAll(bounds.vertices);
        Map(bounds.anchor);
    }

private:
    const OVMatrix& transform;
    const float scale;
    const bool roundSizes;
};

void OrderCodewordWidths(PDF417PatternInfo& pdf417) {
    if (pdf417.minCodewordWidth > pdf417.maxCodewordWidth) {
        std::swap(pdf417.minCodewordWidth, pdf417.maxCodewordWidth);
    }
}

float TotalEdgeLength(const LVX_CodeArea& area) {
    float total = 0;
    for (const OV_LineSegmentEnhanced& edge : area.GetEdges()) total += edge.GetRealLength();
    return total;
}

// The ratio of the perimeters serves as the one scale for all sizes: a square of side 100 mapped
// to side 200 gives 800 / 400 = 2. Under perspective this averages over the four edges. A quad
// without length yields 1, which avoids dividing by zero and leaves the sizes alone.
float EdgeLengthRatio(const LVX_CodeArea& mapped, const LVX_CodeArea& original) {
    const float before = TotalEdgeLength(original), after = TotalEdgeLength(mapped);
    return before > 0 && after >= 0 ? after / before : 1.0f;
}

// The transform for a bull's-eye that is searched in an image scaled back to the original size.
OVRef<OVMatrix> TransformWithoutScale(const OVMatrix& transform, float scale) {
    OVRef<OVMatrix> result = MakeOVRefOfObject<OVMatrix>(transform);
    // Scaling the inverse and inverting back puts a division by the scale in front of the
    // transform. For example x -> 2x - 20 with scale 2 has the inverse (y + 20) / 2, scaled y +
    // 20, which inverts to x -> x - 20.
    if (scale == 1.0f || !result->Invert()) return result;
    OVTransform::AddScaleTimeToOperateMat(*result, scale, scale);
    result->Invert();
    return result;
}

// A pattern's points are its ends along the row, one codeword apart.
void MeasureCodewordWidths(PDF417PatternInfo& pdf417) {
    // A width that isn't positive stays as it is; only one already known is measured again.
    const auto measure = [](float& width, const OVPoint_<int>(&ends)[2]) {
        if (width > 0) width = static_cast<float>(ends[0].DistanceTo(ends[1]));
    };
    // The start pattern's width goes into the minimum and the stop pattern's into the maximum for
    // now, whichever is larger; the ordering at the end sorts them out.
    if (pdf417.startFound) measure(pdf417.minCodewordWidth, pdf417.startPatternPoints);
    if (pdf417.stopFound) measure(pdf417.maxCodewordWidth, pdf417.stopPatternPoints);
    // With a single pattern found, its width serves as both limits, so no old value is left beside
    // the new one.
    if (pdf417.startFound && !pdf417.stopFound) pdf417.maxCodewordWidth = pdf417.minCodewordWidth;
    if (pdf417.stopFound && !pdf417.startFound) pdf417.minCodewordWidth = pdf417.maxCodewordWidth;
    OrderCodewordWidths(pdf417);
}

}  // namespace

// Works on a clone, so the given zone keeps its coordinates. A 2 x 3 affine matrix is refused as
// well and has to be extended to three rows first.
OVRef<LVX_CodeArea> TransformCodeAreaToImage(const LVX_CodeArea& area, const OVMatrix* transform) {
    if (!transform || transform->GetRows() != 3 || transform->GetCols() != 3) return nullptr;

    OVRef<LVX_CodeArea> mapped = area.Clone();
    mapped->SetVertices(OVTransform::CalOperatePts(area.GetVertices(), transform));
    // Read from the mapped quad, so the vertices must be set before this; the same holds for the
    // scale.
    mapped->angle = mapped->GetOrientationAngle(360);
    const float scale = EdgeLengthRatio(*mapped, area);
    // ScaleFormatRecords doesn't touch the zone's own module size, so it is scaled here.
    mapped->moduleSize *= scale;

    ScaleFormatRecords(*mapped, *transform, scale, false);
    return mapped;
}

void ScaleFormatRecords(LVX_CodeArea& area, const OVMatrix& transform, float scale, bool roundSizes) {
    const FormatRecordMapper mapper(transform, scale, roundSizes);
    // DataBar is tested apart from the switch, so its finders are mapped even when the zone holds
    // other groups too.
    if (area.formats.HasAnyFormat(BFG_DATABAR)) {
        for (DataBarFinderRecord* finder : {&area.dataBar.rowBFinder, &area.dataBar.rowAFinder}) {
            mapper.Map(finder->start);
            mapper.Map(finder->end);
        }
    }
    // The whole set of groups is compared, so a case applies only to a zone that holds just that
    // group.
    switch (area.formats.groups) {
        case BFG_POSTAL:
            mapper.MapAll(area.postalPoints);
            break;
        case BFG_AZTEC:
            mapper.MapAztecRecord(area.aztec);
            break;
        case BFG_QR:
        case BFG_MICRO_QR:
            mapper.MapFinderPatterns(area);
            break;
        case BFG_DATAMATRIX:
            for (EdgeStatusRecord& edge : area.edgeStates) mapper.Scale(edge.moduleSize);
            break;
        case BFG_MAXICODE: {
            MaxiCodeInfo& maxiCode = area.maxiCode;
            maxiCode.scale = MathUtils::truncate(scale);
            mapper.Map(maxiCode.originalCentre);
            mapper.Map(maxiCode.centre);
            mapper.Scale(maxiCode.ringScale);
            mapper.Scale(maxiCode.extentX);
            mapper.Scale(maxiCode.extentY);
            mapper.MapAll(maxiCode.corners);
            maxiCode.transform = TransformWithoutScale(transform, scale);
            // No image is passed on this route, so one left from an earlier mapping must not stay
            // paired with the new transform.
            maxiCode.transformImage = nullptr;
            break;
        }
        case BFG_PDF417:
        case BFG_MICRO_PDF417: {
            PDF417PatternInfo& pdf417 = area.pdf417;
            // Both PDF417 kinds have codeword widths, but the start and stop points are mapped for
            // the full kind only.
            if (area.formats.IsFormat(BFG_PDF417)) mapper.MapPDF417Points(pdf417);
            if (pdf417.minCodewordWidth > 0) mapper.Scale(pdf417.minCodewordWidth);
            if (pdf417.maxCodewordWidth > 0) mapper.Scale(pdf417.maxCodewordWidth);
            OrderCodewordWidths(pdf417);
            break;
        }
        default:
            break;
    }
    // A negative serial marks bounds that weren't set. Those that were are mapped whatever the
    // format.
    if (area.refinedBounds.zoneSerial >= 0) mapper.MapRefinedBounds(area.refinedBounds);
}

void MapFormatRecordsThroughTransform(LVX_CodeArea& area, const OVMatrix* transform, const OVMatrix* image) {
    if (transform && !transform->empty()) MapFormatRecordsOfGroup(area, area.formats.groups, *transform, image);
}

void MapFormatRecordsOfGroup(LVX_CodeArea& area, uint32_t group, const OVMatrix& transform, const OVMatrix* image) {
    // With a scale of 1 the mapper moves points but leaves module sizes unchanged.
    const FormatRecordMapper mapper(transform, 1.0f, false);
    switch (group) {
        case BFG_QR:
        case BFG_MICRO_QR:
            mapper.MapFinderPatterns(area);
            break;
        case BFG_MAXICODE:
            // Saved before the centre is mapped, so both positions are kept. The corners are
            // likewise taken fresh from the zone's vertices and then mapped, which leaves no trace
            // of an earlier mapping.
            area.maxiCode.originalCentre = area.maxiCode.centre;
            area.maxiCode.scale = 1;
            mapper.Map(area.maxiCode.centre);
            area.maxiCode.corners = area.GetVertices();
            mapper.MapAll(area.maxiCode.corners);
            area.maxiCode.transform = MakeOVRefOfObject<OVMatrix>(transform);
            area.maxiCode.transformImage = image;
            break;
        case BFG_PDF417:
            mapper.MapPDF417Points(area.pdf417);
            MeasureCodewordWidths(area.pdf417);
            break;
        case BFG_AZTEC:
            mapper.MapAztecRecord(area.aztec);
            break;
        case BFG_DOTCODE:
            mapper.MapAll(area.refinedBounds.marks);
            break;
        default:
            break;
    }
}

// INT_MIN means not set, so an angle of 0 counts as a real one.
int GetReadingAngle(const LVX_CodeArea& area) {
    return area.angle != INT_MIN ? area.angle : area.GetOrientationAngle(360);
}

// Each vertex of a takes the first free vertex of b within the tolerance, so neither the starting
// corner nor the direction of numbering matters. Differences must be smaller than the tolerance,
// and a tolerance of 0 matches nothing. exact may be null and is written only when the zones
// match, so callers set it beforehand.
bool IsSameCodeArea(const LVX_CodeArea& a, const LVX_CodeArea& b, int toleranceX, int toleranceY, bool* exact,
                    bool ignoreGroups) {
    if (!ignoreGroups && !a.formats.IsFormat(b.formats.groups)) return false;

    int64_t totalDistance = 0;
    bool taken[4] = {};
    for (const OVPoint_<int>& vertex : a.GetVertices()) {
        int match = 0;
        for (; match < 4; ++match) {
            const OVPoint_<int>& candidate = b.GetVertices()[match];
            const int64_t dx = std::abs(int64_t(vertex.x) - candidate.x),
                          dy = std::abs(int64_t(vertex.y) - candidate.y);
            if (taken[match] || dx >= toleranceX || dy >= toleranceY) continue;
            totalDistance += dx + dy;
            break;
        }
        if (match == 4) return false;
        // A vertex of b can be used once; otherwise two close corners of a could both match it.
        taken[match] = true;
    }
    if (exact) *exact = totalDistance == 0;
    return true;
}

bool CheckBarcodeZoneDistanceToBorders(const OVRef<LVX_CodeArea>& area, const LVX_BarcodeReaderTaskSetting& task,
                                       int width, int height) {
    // Unless a distance is asked for, zones may stick out by a tenth of the image.
    int distance = MathUtils::truncate(-0.1 * std::max(width, height));
    const uint64_t formats = ContainerToPublicFormat(area->formats);
    // The first specification that shares a format with the zone decides, even if it asks for no
    // distance; later ones aren't consulted.
    for (const LVX_BarcodeFormatSpecification* specification : task.GetFormatSpecifications()) {
        if (!(specification->GetBarcodeFormatIds() & formats)) continue;
        if (specification->barcodeZoneMinDistanceToImageBorders > 0) {
            distance = specification->barcodeZoneMinDistanceToImageBorders;
        }
        break;
    }
    const OVQuadPoints& vertices = area->GetVertices();
    // In an image of 1000 x 500 the default distance is -100, so x may run from -100 to 1100 and y
    // from -100 to 600. A set distance of 5 narrows x to 5 to 995.
    return std::all_of(vertices.begin(), vertices.end(), [=](const OVPoint_<int>& vertex) {
        return vertex.x >= distance && vertex.x <= int64_t(width) - distance && vertex.y >= distance &&
               vertex.y <= int64_t(height) - distance;
    });
}

// Uses the first specification with a plain linear format, whatever format the zone itself has.
// Without one the zone passes and both counts stay 0. The counts are only handed out, not checked
// here.
bool CheckBarcodeSizeRange(const OVRef<LVX_CodeArea>& area, const LVX_BarcodeReaderTaskSetting& task, int* barCountMin,
                           int* barCountMax) {
    *barCountMin = *barCountMax = 0;
    const auto& specifications = task.GetFormatSpecifications();
    const auto found = std::find_if(specifications.begin(), specifications.end(), [](const auto* specification) {
        return specification->GetBarcodeFormatIds() & kPlainLinearFormats;
    });
    if (found == specifications.end()) return true;

    const LVX_BarcodeFormatSpecification& specification = **found;
    if (!specification.barcodeZoneBarCountRangeArray.empty()) {
        *barCountMin = specification.barcodeZoneBarCountRangeArray[0].GetMinValue();
        *barCountMax = specification.barcodeZoneBarCountRangeArray[0].GetMaxValue();
    }
    const OVQuadPoints& v = area->GetVertices();
    // The first edge counts as the width and the second as the height: 200 by 50 gives 4, which
    // passes if one of the bounds includes it. An empty list of bounds accepts every ratio.
    const float ratio = static_cast<float>(v[0].DistanceTo(v[1]) / v[1].DistanceTo(v[2]));
    const auto& bounds = specification.widthToHeightRatioBounds;
    return bounds.empty() || std::any_of(bounds.begin(), bounds.end(), [ratio](const auto& bound) {
               return ratio >= bound.first && ratio <= bound.second;
           });
}

}  // namespace orvane::lvx
