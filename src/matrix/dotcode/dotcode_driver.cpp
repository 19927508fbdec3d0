#include "matrix/dotcode/dotcode_driver.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <utility>
#include <vector>

#include "deblur/grid/image_module_info.h"
#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "matrix/dotcode/dotcode_decoder.h"
#include "matrix/dotcode/dotcode_grid_fit.h"
#include "matrix/dotcode/dotcode_rectification.h"
#include "matrix/dotcode/dotcode_result.h"
#include "matrix/dotcode/dotcode_sampler.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_image_process.h"

namespace orvane::lvx {
namespace {

using matrixcore::BitMatrix;
using matrixcore::DecoderResult;

class DotCodeDriver {
public:
    explicit DotCodeDriver(DotCodeDecodeRequest& request)
        : mRequest(request), mCodeArea(request.image->GetCols(), request.image->GetRows()) {}

    bool Run() {
        const OVRef<LVXSamplerResult> fitted = FitGrid();
        if (fitted) {
            if (!SampleDotCodeGridPoints(*fitted)) return false;
            if (TryDotCodeGridSizes(fitted->GetSampleValues())) return true;
        }
        return DecodeRectified();
    }

private:
    bool IsStopped() const { return IsTimeUp(mRequest.hints) || IsTimeUp(mRequest.timeoutHolder); }

    // From the dots that were located before.
    OVRef<LVXSamplerResult> FitGrid() {
        mCodeArea.SetVertices(*mRequest.vertices);
        mCodeArea.moduleSize = mRequest.initialModuleSize;
        if (mRequest.hints && mRequest.hints->refinedBounds) mCodeArea.refinedBounds = *mRequest.hints->refinedBounds;
        return FitDotGridFromMarks(*mRequest.image, mCodeArea, mRequest.hints);
    }

    bool SampleDotCodeGridPoints(LVXSamplerResult& fitted) {
        std::vector<OVPoint_<float>>* points = nullptr;
        std::vector<DotMark>* marks = nullptr;
        std::vector<int>* indices = nullptr;
        int offset[2] = {0, 0};
        fitted.GetDotData(&points, &marks, &mRequest.dotParity);
        fitted.GetDotGridInfo(&indices, offset);
        mRequest.moduleRows = fitted.GetModuleRows();
        mRequest.moduleColumns = fitted.GetModuleColumns();

        std::vector<uint8_t> greyValues;
        for (const OVPoint_<float>& point : *points) {
            const int grey = MeanGreyAround({MathUtils::round(point.x), MathUtils::round(point.y)});
            if (grey < 0) return false;
            greyValues.push_back(static_cast<uint8_t>(grey));
        }
        ModulePositions dots;
        for (int index : *indices) {
            const DotMark& mark = (*marks)[index];
            dots.emplace_back(mark.row + offset[0], mark.column + offset[1]);
        }
        ImageModuleInfo modules({mRequest.moduleRows, mRequest.moduleColumns}, std::move(greyValues));
        modules.SetCheckerboardModules(mRequest.dotParity ? 1 : 0, dots);
        modules.ResolveUncertainModules();
        if (IsStopped()) return false;
        mRequest.dotMatrix = modules.MakeBitMatrix();
        return true;
    }

    // -1 outside the image.
    int MeanGreyAround(const OVPoint_<int>& p) const {
        const OVMatrix& image = *mRequest.image;
        const int reach = std::max(1, MathUtils::round(0.3f * mRequest.moduleSize));
        const int left = std::max(p.x - reach, 0), right = std::min(p.x + reach, image.GetCols() - 1);
        const int top = std::max(p.y - reach, 0), bottom = std::min(p.y + reach, image.GetRows() - 1);
        if (left > right || top > bottom) return -1;
        int64_t sum = 0;
        for (int y = top; y <= bottom; ++y) {
            const uint8_t* row = image.ptr(y);
            for (int x = left; x <= right; ++x) sum += row[x];
        }
        return static_cast<int>(sum / (int64_t{right - left + 1} * (bottom - top + 1)));
    }

    // The grid may have been fitted with some lines too many or too few.
    bool TryDotCodeGridSizes(const std::vector<std::pair<int, int>>& sizes) {
        constexpr int kMostAdded = 8;
        const OVRef<BitMatrix> dots = mRequest.dotMatrix;
        const int width = static_cast<int>(dots->width), height = static_cast<int>(dots->height);
        for (auto [rows, columns] : sizes) {
            if ((rows + columns) % 2 == 0) ++(rows > columns ? rows : columns);
            if (rows + columns - width - height > kMostAdded) continue;
            for (int i = -1; i <= std::abs(height - rows) + 1; ++i) {
                for (int j = -1; j <= std::abs(width - columns) + 1; ++j) {
                    if (IsStopped()) return false;
                    const OVPoint_<int> offset(columns <= width ? j : -j, rows <= height ? i : -i);
                    if (DecodeDots(CutDots(*dots, columns, rows, offset))) return true;
                }
            }
        }
        return false;
    }
    static OVRef<BitMatrix> CutDots(const BitMatrix& dots, int columns, int rows, const OVPoint_<int>& offset) {
        auto part = MakeOVRefOfObject<BitMatrix>(columns, rows);
        const int width = static_cast<int>(dots.width), height = static_cast<int>(dots.height);
        for (int y = std::max(0, -offset.y); y < std::min(rows, height - offset.y); ++y) {
            for (int x = std::max(0, -offset.x); x < std::min(columns, width - offset.x); ++x) {
                if (dots.get(x + offset.x, y + offset.y)) part->set(x, y);
            }
        }
        return part;
    }

    bool DecodeRectified() {
        OVRef<OVMatrix> binary = Binarize(*mRequest.image);
        if (!binary || IsStopped()) return false;
        RectifyDotCodeArea(mRequest, binary);
        if (IsStopped() || mRequest.rectifiedImage->empty()) return false;
        binary = Binarize(*mRequest.rectifiedImage);
        mCodeArea.SetVertices(mRequest.quad);
        mCodeArea.moduleSize = mRequest.moduleSize;
        DotCodeSmapler sampler(binary, mRequest.rectifiedImage, mRequest.hints);
        mRequest.samplerResult = sampler.CreateDotCodeSamplerResult(mCodeArea);
        OVRef<OVMatrix> greyValues;
        const bool isRead = sampler.SampleDotCodeModules(mRequest.samplerResult, greyValues) &&
                            DecodeDots(mRequest.samplerResult->GetBitMatrix());
        if (!isRead) mRequest.samplerResult.Reset();
        return isRead;
    }
    static OVRef<OVMatrix> Binarize(const OVMatrix& grey) {
        constexpr int kBlock = 21, kCompensation = 10;
        constexpr int64_t kMostFilledPixels = 40000000;
        const bool fillsInnerSpace = int64_t{grey.GetRows()} * grey.GetCols() <= kMostFilledPixels;
        const auto binary = MakeOVRefOfObject<OVMatrix>();
        return OV_ImageProcess::BinImgWithFillInnerSpace(grey, *binary, kBlock, kBlock, kCompensation, fillsInnerSpace)
                   ? binary
                   : OVRef<OVMatrix>();
    }

    bool DecodeDots(const OVRef<BitMatrix>& dots) {
        DotCodeDecodeState state{.mirrorMode = mRequest.mirrorMode};
        const OVRef<DecoderResult> decoded = DecodeDotCodeCodewords(state, dots);
        if (!decoded) return false;
        mRequest.dotMatrix = dots;
        const int confidence = mRequest.samplerResult ? mRequest.samplerResult->GetConfidence() : ScoreDots(dots);
        mRequest.result = MakeDotCodeResult(*decoded,
                                            {*mRequest.vertices, MathUtils::truncate(mRequest.moduleSize),
                                             mRequest.extentX, mRequest.extentY, confidence},
                                            state.rotation, dots);
        return true;
    }
    // How clearly the picture shows them.
    int ScoreDots(OVRef<BitMatrix> dots) const {
        const auto image = MakeOVRefOfObject<OVMatrix>(
            *mRequest.image, OVRect_<int>(0, 0, mRequest.image->GetCols(), mRequest.image->GetRows()), false);
        DotCodeSmapler sampler(image, image, mRequest.hints);
        std::vector<OVRef<matrixcore::ResultPoint>> corners;
        for (const OVPoint_<int>& v : *mRequest.vertices) {
            corners.push_back(MakeOVRefOfObject<matrixcore::ResultPoint>(v.x, v.y));
        }
        const int columns = static_cast<int>(dots->width), rows = static_cast<int>(dots->height);
        const OVRef<OVMatrix> transform =
            sampler.CreateTransform(corners[0], corners[1], corners[3], corners[2], columns, rows);
        OVRef<BitMatrix> sampled;
        OVRef<OVMatrix> greyValues;
        int confidence = 0;
        SampleModuleGrid(sampler, sampled, image, greyValues, {columns, rows, transform},
                         {.tolerateOutside = true, .scoresTarget = true}, &confidence, dots);
        return confidence;
    }

    DotCodeDecodeRequest& mRequest;
    LVX_CodeArea mCodeArea;
};

}  // namespace

bool DecodeDotCodeArea(DotCodeDecodeRequest* request) {
    if (!request || !request->image || request->image->empty() || !request->vertices) return false;
    if (!(request->moduleSize > 0)) return false;
    return DotCodeDriver(*request).Run();
}

}  // namespace orvane::lvx
