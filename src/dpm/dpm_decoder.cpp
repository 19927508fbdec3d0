#include "dpm/dpm_decoder.h"

#include <algorithm>

#include "dpm/cell_decisions.h"
#include "dpm/dpm_preprocessing.h"
#include "dpm/grid_decoding.h"
#include "dpm/module_grid_search.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "main/lvx_img_readbarcode/qr/qr_result.h"
#include "matrix/datamatrix/dm_decoder.h"
#include "matrix/datamatrix/dm_result.h"
#include "pipeline/format_groups.h"
#include "platform/base/ovdataprioriterater.h"
#include "platform/imaging/ov_blur.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using matrixcore::Result;

bool AreSidesAlike(const OVQuadEdges& edges) {
    constexpr float kMostRatio = 5;
    const auto isAlike = [&](int side) {
        const float a = edges[side].GetRealLength(), b = edges[side + 2].GetRealLength();
        return std::max(a, b) <= kMostRatio * std::min(a, b);
    };
    return isAlike(0) && isAlike(1);
}

class DPMDecoder {
public:
    DPMDecoder(CodeAreaStandardizer& standardizer, uint32_t formatGroup)
        : mStandardizer(standardizer), mContext(standardizer, formatGroup) {}

    OVRef<Result> Run() {
        if (!ChooseWorkingFrame() || !PrepareDPMCodeArea(mContext)) return {};
        const LVX_CodeArea& area = *mStandardizer.codeArea;
        const bool isInside =
            std::all_of(area.GetVertices().begin(), area.GetVertices().end(),
                        [this](const OVPoint_<int>& p) { return mStandardizer.Grey().isValidPoint(p); });
        if (!isInside || !AreSidesAlike(area.GetEdges()) || !DrawUpright()) return {};

        bool useDotGrid = true;
        SearchModuleGrid(mContext, useDotGrid);
        if (!HasSoundGrid()) return {};
        if (mContext.formatGroup == BFG_DATAMATRIX && DecodeCells()) return MakeResult();
        if (useDotGrid) {
            useDotGrid = false;
            for (auto& strips : mContext.strips) strips.clear();
            SearchModuleGrid(mContext, useDotGrid);
        }
        return DecodeSamples() ? MakeResult() : nullptr;
    }

private:
    // Large codes are halved, small ones doubled.
    bool ChooseWorkingFrame() {
        constexpr int kLargeCode = 450, kSmallPitch = 7, kSmallMark = 5;
        CodeAreaRefinedBounds& bounds = mStandardizer.codeArea->refinedBounds;
        const PointsExtent code = GetPointsExtent(bounds.vertices);
        if (std::min(code.Width(), code.Height()) > kLargeCode) {
            mReduction = 0.5f;
            if (!mStandardizer.ScaleWorkingFrame(mReduction, {0, 0})) return false;
        }
        if (std::min(bounds.pitchA, bounds.pitchB) < kSmallPitch ||
            std::max(bounds.peakMarkWidth, bounds.peakMarkHeight) < kSmallMark) {
            if (!mStandardizer.EnlargeFrame()) return false;
        }
        mStandardizer.dotScale = static_cast<float>(std::max(bounds.peakMarkWidth, bounds.peakMarkHeight));
        mStandardizer.InitEdgeModuleSizes();
        mStandardizer.noMarks = bounds.marks.empty();
        return true;
    }

    bool DrawUpright() {
        constexpr int kCompensation = 20;
        OVTransform::AddScaleTimeToOperateMat(*mTransform, mReduction, mReduction);
        const int scale = mStandardizer.scaleFactor;
        OVTransform::AddShiftToOperateMat(*mTransform, mStandardizer.offset.x, mStandardizer.offset.y);
        OVTransform::AddScaleTimeToOperateMat(*mTransform, scale, scale);
        if (!PrepareUprightCodeImage(mContext, *mTransform)) return false;
        mStandardizer.primaryImage = MakeOVRefOfObject<OVMatrix>();
        return OV_ImageProcess::BinarizeImage(mContext.Grey(), *mStandardizer.primaryImage, 0, 0, kCompensation);
    }

    bool HasSoundGrid() const {
        constexpr double kMostElongated = 4;
        const size_t columns = mContext.strips[0].size(), rows = mContext.strips[1].size();
        return columns > 0 && rows > 0 && std::max(columns, rows) <= kMostElongated * std::min(columns, rows);
    }

    // By the binary picture alone, with the alternating borders to compare with.
    bool DecodeCells() {
        constexpr int kMostAttempts = 200;
        DPMCellGrid cells(mContext);
        std::vector<DPMCell> uncertain;
        mDecoded.bits = cells.DecideModules(uncertain);
        if (!mDecoded.bits) return false;
        mDecoded.quarterTurns = cells.GetOrientation();

        std::vector<AmbiguousIndexValuesInfo> entries;
        for (const DPMCell& cell : uncertain) {
            const int likely = cell.contourDark ? 1 : 0;
            entries.push_back({{likely, 1 - likely}, static_cast<int>(cell.score * 10000), int(entries.size())});
        }
        OVDataPriorIterater combinations(2, entries);
        const matrixcore::datamatrix::Decoder decoder(MM_BOTH);
        for (int attempt = 0; attempt < kMostAttempts && !mStandardizer.IsTimeUp(); ++attempt) {
            mDecoded.decoded = decoder.decode(mDecoded.bits);
            if (mDecoded.decoded) return true;
            if (uncertain.empty() || !combinations.UpdateCurAmbiguousWordsArray()) return false;
            const std::vector<int>& values = combinations.GetCurAmbiguousWordsArray();
            for (size_t i = 0; i < uncertain.size(); ++i) {
                const DPMCell& cell = uncertain[i];
                if (mDecoded.bits->get(cell.x, cell.y) != (values[i] == 1)) mDecoded.bits->flip(cell.x, cell.y);
            }
        }
        return false;
    }

    // By the grey levels of the modules.
    bool DecodeSamples() {
        constexpr int kLeastWidth = 3;
        if (!HasSoundGrid()) return false;
        for (int axis = 0; axis < 2; ++axis) {
            for (const ModuleStrip& strip : mContext.strips[axis]) {
                if (WidthOf(strip, axis) < kLeastWidth) return false;
            }
        }
        const auto opened = OVBlur::Morphology(mContext.Binary(), OVMORPH_OPEN, OVMORPH_RECT, 2, 2);
        if (!opened) return false;
        mStandardizer.primaryImage = opened;
        mDecoded = SampleAndDecodeModuleGrid(mContext);
        return bool(mDecoded.decoded);
    }

    // The symbol's top left. The grid's lies in the upright picture's.
    int FindFirstCorner() const {
        const OVQuadPoints& corners = mContext.code.quad.GetVertices();
        const auto topLeft = std::min_element(corners.begin(), corners.end(),
                                              [](const auto& a, const auto& b) { return a.x + a.y < b.x + b.y; });
        return static_cast<int>(topLeft - corners.begin()) + mDecoded.quarterTurns;
    }

    OVRef<Result> MakeResult() const {
        const OVRef<OVMatrix> toPicture = MakeOVRefOfObject<OVMatrix>(*mTransform);
        if (!toPicture->Invert()) return {};
        const int firstCorner = FindFirstCorner();
        std::vector<OVPoint_<float>> corners;
        for (int i = 0; i < 4; ++i) {
            const OVPoint_<int>& corner = mContext.code.quad.GetVertices()[(firstCorner + i) & 3];
            corners.emplace_back(static_cast<float>(corner.x), static_cast<float>(corner.y));
        }
        OVTransform::OVPerspectiveTransform(std::vector(corners), corners, toPicture.get());
        std::vector<OVRef<matrixcore::ResultPoint>> points;
        for (const OVPoint_<float>& p : corners) points.push_back(MakeOVRefOfObject<matrixcore::ResultPoint>(p.x, p.y));
        const OV_LineSegmentEnhanced top({int(corners[0].x), int(corners[0].y)},
                                         {int(corners[1].x), int(corners[1].y)});

        constexpr int kConfidence = 100;
        const bool isQR = mContext.formatGroup == BFG_QR;
        const int moduleSize = static_cast<int>(mContext.pitches[0][0] / mStandardizer.scaleFactor / mReduction);
        const OVRef<Result> result = matrixcore::MakeMatrixResult(
            *mDecoded.decoded, points, isQR ? BF_QR_CODE : BF_DATAMATRIX, moduleSize, 0, 0, top.GetAngle(360));
        const int columns = static_cast<int>(mDecoded.bits->width), rows = static_cast<int>(mDecoded.bits->height);
        if (isQR) {
            matrixcore::qrcode::CompleteQRResult(*result, *mDecoded.decoded, columns, false, kConfidence);
        } else {
            matrixcore::datamatrix::CompleteDataMatrixResult(*result, *mDecoded.decoded, columns, rows, false,
                                                             kConfidence);
        }
        result->setConfidence(kConfidence);
        result->setModuleMatrix(mDecoded.bits);
        result->setIsDPM(true);
        return result;
    }

    CodeAreaStandardizer& mStandardizer;
    DPMDecodeContext mContext;
    float mReduction = 1;
    const OVRef<OVMatrix> mTransform = OVTransform::GetIdentityMatrix();  // caller's picture to upright one
    DecodedModules mDecoded;
};

}  // namespace

void DecodeDPMCode(CodeAreaStandardizer& standardizer, OVRef<Result>& result) {
    if (!standardizer.primaryImage || !standardizer.secondaryImage || !standardizer.codeArea) return;
    for (uint32_t group : {BFG_DATAMATRIX, BFG_QR}) {
        if (!standardizer.codeArea->formats.HasAnyFormat(group)) continue;
        // Every attempt changes pictures and zone on its way.
        CodeAreaStandardizer own(standardizer.primaryImage, standardizer.secondaryImage, standardizer.contourImage,
                                 standardizer.codeArea->Clone());
        result = DPMDecoder(own, group).Run();
        if (result) return;
    }
}

}  // namespace orvane::lvx
