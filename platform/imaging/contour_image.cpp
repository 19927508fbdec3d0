#include "platform/imaging/contour_image.h"

#include <algorithm>

#include "platform/imaging/contour_shape.h"
#include "platform/imaging/datamatrix_corner.h"
#include "platform/imaging/regions/source_image_object.h"
#include "platform/imaging/spatial_index_of_polygons.h"

namespace orvane {
namespace {

ContourInfo InfoOf(ContourPoints points, const TracedBorder& border) {
    ContourInfo info;
    info.level = border.level;
    info.box = OVRect_<int>(border.left, border.top, border.right - border.left + 1, border.bottom - border.top + 1);
    info.pointCount = static_cast<int32_t>(points.size());
    return info;
}

int32_t NearestPoint(ContourPoints points, const OVPoint_<int>& corner) {
    const auto distanceTo = [&](const OVPoint_<int>& p) {
        const int64_t dx = p.x - corner.x, dy = p.y - corner.y;
        return dx * dx + dy * dy;
    };
    const auto nearest = std::min_element(points.begin(), points.end(),
                                          [&](const auto& a, const auto& b) { return distanceTo(a) < distanceTo(b); });
    return static_cast<int32_t>(nearest - points.begin());
}

void FillRectangle(ContourInfo& info, ContourPoints points) {
    constexpr double kElongatedRatio = 3.4;
    const LeastBox box = FindLeastBox(points, FindHull(points));
    info.corners = RoundCorners(CornersAround(box, box.length / 2, box.width / 2));
    info.extentLong = static_cast<int32_t>(std::lround(box.length)) + 1;
    info.extentShort = static_cast<int32_t>(std::lround(box.width)) + 1;
    if (info.extentLong >= kElongatedRatio * info.extentShort) info.flags |= ContourInfo::kElongated;
    for (int i = 0; i < 4; ++i) info.cornerIndex[i] = NearestPoint(points, info.corners[i]);
}

}  // namespace

OVContourImgBase::OVContourImgBase(const OVRef<OVMatrix>& binary, int maxContours)
    : mBinary(binary), mMaxContours(maxContours) {}

const TracedContours& OVContourImgBase::GetTracedContours() const {
    std::call_once(mIsTraced, [this] {
        if (mBinary) mTraced = TracedContours(*mBinary, mMaxContours);
    });
    return mTraced;
}

const std::vector<ContourPoints>& OVContourImgBase::GetContourSet(bool) const {
    return GetTracedContours().GetPoints();
}

std::vector<ContourInfo>& OVContourImgBase::GetContourInfoSet() const {
    const TracedContours& contours = GetTracedContours();
    std::call_once(mHasInfos, [&] {
        mInfos.reserve(contours.GetPoints().size());
        for (std::size_t i = 0; i < contours.GetPoints().size(); ++i) {
            mInfos.push_back(InfoOf(contours.GetPoints()[i], contours.GetBorders()[i]));
        }
    });
    return mInfos;
}

const std::vector<int>& OVContourImgBase::GetOutContourIdxSet() const {
    const TracedContours& contours = GetTracedContours();
    std::call_once(mHasOutlines, [&] {
        mOutlines.reserve(contours.GetBorders().size());
        for (const TracedBorder& border : contours.GetBorders()) {
            mOutlines.push_back(border.IsHole() ? border.parent : static_cast<int>(mOutlines.size()));
        }
    });
    return mOutlines;
}

int OVContourImgBase::GetContourLevelIdx(int i) const {
    const std::vector<TracedBorder>& borders = GetTracedContours().GetBorders();
    return i >= 0 && i < static_cast<int>(borders.size()) ? borders[i].level : -1;
}

void OVContourImgBase::GetContourQuadVertices(int i) const {
    std::vector<ContourInfo>& infos = GetContourInfoSet();
    if (i < 0 || i >= static_cast<int>(infos.size())) return;
    const std::lock_guard<std::mutex> lock(mInfoMutex);
    if (infos[i].extentLong == 0) FillRectangle(infos[i], GetContourSet()[i]);
}

void OVContourImgBase::AcceptAsDataMatrix(int i) const {
    std::vector<ContourInfo>& infos = GetContourInfoSet();
    if (i < 0 || i >= static_cast<int>(infos.size())) return;
    const std::lock_guard<std::mutex> lock(mInfoMutex);
    infos[i].flags |= ContourInfo::kAcceptedAsDataMatrix;
}

OVContourImg::OVContourImg(const OVRef<OVMatrix>& binary, int maxContours, OVSourceImageObject* source, int threads)
    : OVContourImgBase(binary, maxContours), mHasTimeLimit(source != nullptr), mThreads(std::max(threads, 1)) {
    if (source) mTimeoutChecker = OVTimeoutChecker(source->GetStopState());
}

OVContourImg::OVContourImg(int, OVSourceImageObject* source, int) : OVContourImg({}, INT_MAX, source, 1) {}

OVContourImg::~OVContourImg() = default;

bool OVContourImg::IsNeedExiting() const { return mHasTimeLimit && mTimeoutChecker.IsNeedExiting(); }

int OVContourImg::GetRemainTime() const { return mHasTimeLimit ? mTimeoutChecker.GetRemainTime() : INT_MAX; }

OVSpatialIndexOfPolygons* OVContourImg::GetSpatialIndexOfPolygons() {
    std::call_once(mHasPolygonIndex, [this] {
        constexpr int kCellExponent = 4;
        if (GetBinaryImage()) {
            mPolygonIndex = MakeOVRefOfObject<OVSpatialIndexOfPolygons>(GetHeight(), GetWidth(), kCellExponent);
        }
    });
    return mPolygonIndex.get();
}

void OVContourImg::CreateContourSpatialIndex() {
    std::call_once(mHasContourIndex, [this] {
        constexpr int kCellExponent = 6;
        auto index = MakeOVRefOfObject<OVSpatialIndexOfPolygons>(GetHeight(), GetWidth(), kCellExponent);
        int contour = 0;
        for (const TracedBorder& border : GetTracedContours().GetBorders()) {
            index->InsertCentralPointOfPolygonsToSpatialIndex(
                {(border.left + border.right + 1) / 2, (border.top + border.bottom + 1) / 2}, contour++);
        }
        mContourIndex = index;
    });
}

}  // namespace orvane
