/*
 * Gives one code zone an upright image of its own. NeedsDeskew decides from format and shape
 * whether a perspective correction is tried, Deskew then picks one of two routes by format, and
 * CropUpright takes over when no deskew is wanted or it fails. Each route works on a clone of the
 * zone and fills a StandardImage, whose zone, image and step have to agree. The caller's zone and
 * transform are written only after a route has succeeded.
 */
#include "deformation/engine/recrop.h"

#include <algorithm>
#include <utility>

#include "pipeline/code_area_helpers.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/function_log.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// An image of the code with the zone moved into it.
struct StandardImage {
    OVRef<LVX_CodeArea> codeArea;
    OVRef<OVMatrix> image = MakeOVRefOfObject<OVMatrix>();
    OVRef<OVMatrix> step = OVTransform::GetIdentityMatrix();  // zone's image to this one
};

// A symbol's four edges are two solid and two alternating ones; anything else was misjudged.
bool HasDataMatrixEdges(const LVX_CodeArea& area) {
    // An edge of any other status counts for neither, so a single undecided side fails the test
    // and the code is cropped instead.
    int solid = 0, alternating = 0;
    for (const EdgeStatusRecord& edge : area.edgeStates) {
        solid += edge.status == DMES_SOLID;
        alternating += edge.status == DMES_ALTERNATING;
    }
    return solid == 2 && alternating == 2;
}

// Opposite edges are summed first, so a side shortened by perspective is balanced by its longer
// counterpart. Edges of 100, 45, 90 and 40 give 190 against 85, and 190 > 170 holds; exactly twice
// as long does not count.
bool IsTwiceAsLongAsWide(const LVX_CodeArea& area) {
    const OVQuadEdges& edges = area.GetEdges();
    const auto [shorter, longer] = std::minmax(
        {edges[0].GetRealLength() + edges[2].GetRealLength(), edges[1].GetRealLength() + edges[3].GetRealLength()});
    return longer > 2 * shorter;
}

// False is no error, it only selects the plain crop. The edge check at the end binds DataMatrix
// alone; other formats that get that far pass.
bool NeedsDeskew(const LVX_CodeArea& area) {
    const BarcodeFormatContainer& formats = area.formats;
    if (formats.HasAnyFormat(BFG_DOTCODE) || !area.CheckRectangular()) return false;
    if (formats.HasAnyFormat(BFG_MICRO_PDF417) && area.pdf417.compositeFlag) return false;
    if (formats.HasAnyFormat(BFG_DATAMATRIX | BFG_QR) && IsTwiceAsLongAsWide(area)) return false;
    return !formats.HasAnyFormat(BFG_DATAMATRIX) || HasDataMatrixEdges(area);
}

// order[i] names the old corner that becomes corner i: {3, 0, 1, 2} puts old corner 3 first and
// old corner 0 second.
OVQuadPoints Reordered(const OVQuadPoints& points, const int (&order)[4]) {
    return {points[order[0]], points[order[1]], points[order[2]], points[order[3]]};
}

// Takes a quarter of the outline as the side and divides it by seven modules: sides of 42 give 168
// * 0.25 / 7 = 6. The corners must already be mapped into the new image.
void MeasureFinderModules(LVX_CodeArea& area) {
    constexpr double kFinderModules = 7.0;
    for (FinderPatternRecord& finder : area.finderPatterns) {
        if (finder.score < 0) continue;
        double outline = 0;
        for (int i = 0; i < 4; ++i) outline += finder.corners[i].DistanceTo(finder.corners[(i + 1) % 4]);
        finder.moduleSize = static_cast<float>(outline * 0.25 / kFinderModules);
    }
}

// The crop expects the corner between the code's own finders second.
bool DeskewSquareCode(const OVMatrix& image, StandardImage& out) {
    // Each order needs its matching inverse. The QR order swaps neighbours and undoes itself; the
    // DataMatrix order is a rotation and needs the opposite one.
    static constexpr int kQrOrder[4] = {1, 0, 3, 2}, kDataMatrixOrder[4] = {3, 0, 1, 2};
    static constexpr int kQrOrderBack[4] = {1, 0, 3, 2}, kDataMatrixOrderBack[4] = {1, 2, 3, 0};
    LVX_CodeArea& area = *out.codeArea;
    const bool isQr = area.formats.HasAnyFormat(BFG_QR);

    area.SetVertices(Reordered(area.GetVertices(), isQr ? kQrOrder : kDataMatrixOrder));
    float corners[8];
    // On failure the zone keeps the changed corner order, so the caller must discard it.
    if (!CropRotatedCodeArea(&image, area, out.image.get(), corners, out.step.get())) return false;
    OVQuadPoints vertices;
    for (int i = 0; i < 4; ++i) {
        vertices[i] = {MathUtils::truncate(corners[2 * i]), MathUtils::truncate(corners[2 * i + 1])};
    }
    // Old corner 0 went through the crop in second place, so it is fetched back from index 1 and
    // the zone's numbering survives.
    area.SetVertices(Reordered(vertices, isQr ? kQrOrderBack : kDataMatrixOrderBack));
    if (isQr) {
        MapFormatRecordsOfGroup(area, BFG_QR, *out.step, nullptr);
        MeasureFinderModules(area);
    }
    return true;
}

bool DeskewByCorners(const OVMatrix& image, const OVMatrix& sectionTransform, StandardImage& out) {
    LVX_CodeArea& area = *out.codeArea;
    OVQuadPoints quad = area.GetVertices();
    const bool isUpsideDown = TransformPoints(quad.data(), &sectionTransform);
    // A half turn of the numbering, corner 2 becoming corner 0, for linear and DataBar codes only.
    if (area.formats.HasAnyFormat(BFG_LINEAR | BFG_DATABAR) && isUpsideDown) quad = Reordered(quad, {2, 3, 0, 1});

    // Opposite sides are averaged for the size of the upright image: 100 and 120 make it 110 wide.
    const double width = (quad[0].DistanceTo(quad[1]) + quad[2].DistanceTo(quad[3])) * 0.5;
    const double height = (quad[1].DistanceTo(quad[2]) + quad[0].DistanceTo(quad[3])) * 0.5;
    OVQuadPoints vertices;
    if (!OV_ImageProcess::BarcodeImgNormalized(image, quad, {MathUtils::truncate(width), MathUtils::truncate(height)},
                                               *out.image, out.step.get(), &vertices)) {
        return false;
    }
    area.SetVertices(vertices);
    for (uint32_t group : {BFG_PDF417, BFG_MICRO_QR, BFG_AZTEC}) {
        if (area.formats.HasAnyFormat(group)) MapFormatRecordsOfGroup(area, group, *out.step, nullptr);
    }
    return true;
}

bool Deskew(const OVMatrix& image, const OVMatrix& sectionTransform, StandardImage& out) {
    constexpr uint32_t kDeskewedByCorners =
        BFG_LINEAR | BFG_PDF417 | BFG_AZTEC | BFG_DATABAR | BFG_MICRO_PDF417 | BFG_MICRO_QR;
    const FunctionLog log(5, "CalPerspectiveDeskewedImg");
    LVX_CodeArea& area = *out.codeArea;
    if (AllowLogging(9, LOG_MODE_TEXT)) {
        OVLog::m_instance.WriteTextLog(9, "codeArea: %s", area.ToText().c_str());
        OVLog::m_instance.WriteTextLog(9, "codeArea angle %d", area.angle);
    }
    bool isDeskewed = false;
    if (area.formats.HasAnyFormat(BFG_QR | BFG_DATAMATRIX)) {
        isDeskewed = DeskewSquareCode(image, out);
    } else if (area.formats.HasAnyFormat(kDeskewedByCorners)) {
        isDeskewed = DeskewByCorners(image, sectionTransform, out);
    }
    // Set on failure too, which does no harm because the clone is then dropped.
    area.angle = 0;
    return isDeskewed && !out.image->empty();
}

bool CropUpright(const OVMatrix& image, StandardImage& out) {
    constexpr int kChosenByFormat = -1;
    LVX_CodeArea& area = *out.codeArea;
    const uint8_t border = area.formats.HasAnyFormat(BFG_POSTAL) ? 255 : 0;
    if (!CropBarcodeRegion(&image, area, out.image.get(), kChosenByFormat, border, out.step.get(), 1, 3)) return false;
    // The vertices must be moved first, since the angle is measured anew from their first edge.
    area.SetVertices(OVTransform::CalOperatePts(area.GetVertices(), out.step.get()));
    area.angle = OV_LineSegmentEnhanced(area.GetVertices()[0], area.GetVertices()[1]).GetAngle(360);
    return true;
}

}  // namespace

bool ReCropStdImg(const OVRef<LVX_CodeArea>& codeArea, const OVRef<OVMatrix>& image, OVRef<OVMatrix>& outImage,
                  OVMatrix& transform) {
    const FunctionLog log(5, "ReCropStdImg");
    outImage.Reset();
    if (!codeArea || !image || image->empty()) return false;

    StandardImage standard{codeArea->Clone()};
    if (!NeedsDeskew(*codeArea) || !Deskew(*image, transform, standard)) {
        // A failed deskew may have changed corners, angle, image or step, so the crop starts from
        // a fresh clone.
        standard = StandardImage{codeArea->Clone()};
        if (!CropUpright(*image, standard)) return false;
    }
    standard.codeArea->AssignKeepRefCount(codeArea.get());
    // Appended last because Deskew needs the transform without this step, and a failure must leave
    // it unchanged.
    OVTransform::AddPrespectiveMatToOperateMat(transform, *standard.step);
    outImage = standard.image;
    return true;
}

}  // namespace orvane::lvx
