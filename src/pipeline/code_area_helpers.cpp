/*
 * Picks the model that serves a zone's formats, draws a decoded module grid as a picture, locates
 * a quad's first corner among its mapped corners and ranks linear formats. Both model lookups run
 * through one template and differ only in the list they search. No state is kept between calls.
 * Callers have to test for null, which stands for no matching model or no grid to draw.
 */
#include "pipeline/code_area_helpers.h"

#include <algorithm>

#include "pipeline/format_groups.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"
#include "settings/format_families.h"
#include "settings/model_wrappers.h"

namespace orvane::lvx {
namespace {

template <class Wrapper>
OVRef<Wrapper> FindWrapper(const std::vector<OVRef<Wrapper>>& wrappers, const BarcodeFormatContainer& formats) {
    const uint64_t wanted = MapDeblurFormatFlagsToBarcodeFormat(formats);
    for (const OVRef<Wrapper>& wrapper : wrappers) {
        // One shared format bit is enough, so the order of the list decides between models that
        // both match.
        if (wrapper->GetModelBarcodeFormats() & wanted) return wrapper;
    }
    return nullptr;
}

}  // namespace

OVRef<LVX_DeblurModelWrapper> FindModelByFormat(const LVX_DnnModel& models, const BarcodeFormatContainer& formats) {
    return FindWrapper(models.deblurModels, formats);
}

OVRef<LVX_LocalizationModelWrapper> FindLocalizationModelByFormat(const LVX_DnnModel& models,
                                                                  const BarcodeFormatContainer& formats) {
    return FindWrapper(models.localizationModels, formats);
}

OVRef<OVMatrix> ModuleMatrixToImage(const OVRef<matrixcore::BitMatrix>& bits, int factor) {
    if (!bits || factor < 1) return nullptr;
    const int rows = static_cast<int>(bits->height), columns = static_cast<int>(bits->width);
    auto image = MakeOVRefOfObject<OVMatrix>(rows * factor, columns * factor, OVMatrix::k8U);
    if (image->empty()) return image;
    for (int y = 0; y < rows; ++y) {
        unsigned char* firstRow = image->ptr(y * factor);
        for (int x = 0; x < columns; ++x) std::fill_n(firstRow + x * factor, factor, bits->get(x, y) ? kInk : kPaper);
        // Each module row is drawn once and then copied down: with factor 3, module row 2 fills
        // pixel row 6 and is copied to rows 7 and 8.
        for (int copy = 1; copy < factor; ++copy)
            std::copy_n(firstRow, columns * factor, image->ptr(y * factor + copy));
    }
    return image;
}

bool TransformPoints(const OVPoint_<int> points[4], const OVMatrix* operateMatrix) {
    OVPoint_<int> mapped[4];
    OVTransform::CalOperatePts(points, mapped, 4, operateMatrix);
    // Four int coordinates can overflow an int when added, hence the 64-bit sums.
    int64_t sumX = 0, sumY = 0;
    for (const OVPoint_<int>& point : mapped) {
        sumX += point.x;
        sumY += point.y;
    }
    return mapped[0].x > sumX / 4 && mapped[0].y > sumY / 4;
}

// Records that tie in both confidence and EAN/UPC membership compare false both ways, which a
// standard sort needs.
bool CompareLinearRecords(const FormatDecodeStat& a, const FormatDecodeStat& b) {
    const int bestOfA = std::max(a.confidences[0], a.confidences[1]);
    const int bestOfB = std::max(b.confidences[0], b.confidences[1]);
    if (bestOfA != bestOfB) return bestOfA > bestOfB;
    // EAN and UPC stand behind formats that are as likely.
    return a.format != kEanUpcFormats && b.format == kEanUpcFormats;
}

}  // namespace orvane::lvx
