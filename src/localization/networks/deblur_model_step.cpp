#include "localization/networks/deblur_model_step.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/code_area_bound_detector.h"
#include "main/lvx_img_readbarcode/binarizer.h"
#include "pipeline/code_area_helpers.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/function_log.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/probe_line.h"
#include "settings/model_wrappers.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

constexpr float kLinearModules = 100;  // taken for the width of a linear code whose modules weren't measured

struct Size {
    int width = 0, height = 0;
};

// Degrees that the zone is turned by. Of two edges that aren't parallel, the more level one tells.
int GetZoneAngle(const LVX_CodeArea& area) {
    constexpr int kParallelDegrees = 2;
    const OV_LineSegmentEnhanced &upper = area.GetEdges()[0], &lower = area.GetEdges()[2];
    if (upper.CalcAngleBetweenLines(lower, 90) <= kParallelDegrees) return area.GetOrientationAngle(360);
    const auto steepness = [](const OV_LineSegmentEnhanced& edge) {
        const int angle = edge.GetAngle(180);
        return std::min(angle, 180 - angle);
    };
    return (steepness(lower) < steepness(upper) ? lower : upper).GetAngle(180);
}

bool IsSlanted(int angle) {
    return std::abs(angle) >= 3 && std::abs(angle) <= 357 && std::abs(std::abs(angle) - 180) > 2;
}

// The cut as a network wants it.
class DeblurInput {
public:
    DeblurInput(const OVMatrix& source, const LVX_CodeArea& area, const OV_ModelConfig& config)
        : source(source), area(area), config(config), isLinear(area.formats.HasAnyFormat(BFG_LINEAR)) {}

    bool Make(const DeblurWindow& window) {
        const int angle = GetZoneAngle(area);
        if (!(IsSlanted(angle) ? CutTurned(angle) : CutStraight())) return false;
        const std::optional<Size> size = ChooseSize();
        return size && CutWindow(*size, window) && ScaleTo(*size);
    }

    OVMatrix image;                                                // three colour planes of 8 bits
    OVRef<OVMatrix> transform = OVTransform::GetIdentityMatrix();  // source to image

private:
    bool CutTurned(int angle) {
        OVRect_<int> box;
        GetBoundingRectOfPoints(box, area.GetVertices().data(), 4);
        OVTransform::AddRotateMatToOperateMat(*transform,
                                              *OVTransform::CalRotateTransformMat(box.width, box.height, angle));
        GetBoundingRectOfPoints(box, OVTransform::CalOperatePts(area.GetVertices(), transform.get()).data(), 4);
        const bool isPdf417 = area.formats.IsFormat(BFG_PDF417);
        const float unit = isPdf417 && area.moduleSize > 0.01f ? area.moduleSize : float(box.width) / kLinearModules;
        const int marginX = MathUtils::truncate((isPdf417 ? 4 : 12) * unit);
        const int marginY = MathUtils::truncate((isPdf417 ? 3 : 7) * unit);
        OVTransform::AddShiftToOperateMat(*transform, box.x - marginX, box.y - marginY);
        return OVTransform::OVWarpPerspective(source, image, *transform, box.width + 2 * marginX,
                                              box.height + 2 * marginY);
    }

    bool CutStraight() {
        constexpr float kMarginX = 0.12f, kMarginY = 0.07f;
        OVRect_<int> box;
        GetBoundingRectOfPoints(box, area.GetVertices().data(), 4);
        const int marginX = MathUtils::truncate(kMarginX * float(box.width));
        const int marginY = MathUtils::truncate(kMarginY * float(box.width));
        const int left = std::max(box.x - marginX, 0), top = std::max(box.y - marginY, 0);
        const int right = std::min(box.x + box.width + marginX, source.GetCols());
        const int bottom = std::min(box.y + box.height + marginY, source.GetRows());
        if (right <= left || bottom <= top) return false;
        image = OVMatrix(source, OVRect_<int>(left, top, right - left, bottom - top));
        OVTransform::AddShiftToOperateMat(*transform, left, top);
        return !image.empty();
    }

    // Of the whole cut in the network's input; empty where it would lose more than half of its pixels.
    std::optional<Size> ChooseSize() const {
        const int inputWidth = config.GetInputWidth(), inputHeight = config.GetInputHeight();
        if (isLinear) {
            return inputWidth > 0 && inputHeight > 0 ? std::optional<Size>({inputWidth, inputHeight}) : std::nullopt;
        }
        const double width = image.GetCols(), height = image.GetRows();
        const double toInput = height < width ? inputHeight / height : inputWidth / width;
        const bool isMeasured = area.moduleSize > 0.01f && config.GetInputModuleSize() >= 1;
        const bool isPdf417 = area.formats.IsFormat(BFG_PDF417);
        double factor = toInput;
        if (isMeasured) {
            factor = std::max(double(config.GetInputModuleSize()) / area.moduleSize, toInput);
        } else if (isPdf417) {
            factor = 1;
        }
        if (isMeasured || isPdf417) {
            if (config.GetMaxInputWidth() > 0) factor = std::min(factor, config.GetMaxInputWidth() / width);
            if (config.GetMaxInputHeight() > 0) factor = std::min(factor, config.GetMaxInputHeight() / height);
        }
        constexpr double kSmallest = 0.5;
        const double upsampled = factor * config.GetUpsamplingFactor();
        if (width * height * upsampled * upsampled > double(kMaxEnlargedPixels)) return {};
        const Size size{MathUtils::truncate(width * factor) & ~1, MathUtils::truncate(height * factor) & ~1};
        if (size.width / width < kSmallest || size.height / height < kSmallest) return {};
        return size;
    }

    // Gives the cut the proportions of the input: a band of its rows, or paper above and below.
    bool CutWindow(const Size& size, const DeblurWindow& window) {
        const int height = MathUtils::truncate(double(image.GetCols()) * size.height / size.width);
        if (height < 1) return false;
        const int missing = height - image.GetRows();
        if (missing > 0) {
            constexpr int kWhite = 255;
            OVTransform::AddShiftToOperateMat(*transform, 0, -(missing / 2));
            return OVTransform::MakeBorder(image, image, missing / 2, missing - missing / 2, 0, 0, kWhite);
        }
        const std::optional<float> centre = FindWindowCentre(window.verticalPosition);
        if (!centre) return false;
        const int above = MathUtils::round(float(height) * window.heightFraction);
        const int top = std::clamp(MathUtils::truncate(*centre) - above, 0, -missing);
        image = OVMatrix(image, OVRect_<int>(0, top, image.GetCols(), height));
        OVTransform::AddShiftToOperateMat(*transform, 0, top);
        return !image.empty();
    }

    // Bars count only where they cross the whole height of the zone.
    std::optional<float> FindWindowCentre(float position) const {
        if (!isLinear) return float(image.GetRows()) * position;
        const OV_Quad quad(OVTransform::CalOperatePts(area.GetVertices(), transform.get()));
        const int middle = quad.GetCentralPoint().y;
        int top = -1, bottom = image.GetRows();
        bool hasTop = false, hasBottom = false;
        for (const OVPoint_<int>& vertex : quad.GetVertices()) {
            if (vertex.y < middle) {
                top = hasTop ? std::max(top, vertex.y) : vertex.y;
                hasTop = true;
            } else if (vertex.y > middle) {
                bottom = hasBottom ? std::min(bottom, vertex.y) : vertex.y;
                hasBottom = true;
            }
        }
        if (!hasTop || !hasBottom) return {};
        return float(top) + float(bottom - top) * position;
    }

    bool ScaleTo(const Size& size) {
        const double x = double(size.width) / image.GetCols(), y = double(size.height) / image.GetRows();
        if (!OVTransform::Scale(image, image, x, y, OVTransform::kLinear)) return false;
        OVTransform::AddScaleTimeToOperateMat(*transform, x, y);
        return OVColor::ConvertColor(image, image, OVColor::kGreyToColour);
    }

    const OVMatrix& source;
    const LVX_CodeArea& area;
    const OV_ModelConfig& config;
    const bool isLinear;
};

// Replaces an edge by a line through a point, as far as the edges beside it.
void PlaceEdge(int edge, OV_LineSegmentEnhanced line, const OVPoint_<int>& point, const OVQuadEdges& edges,
               OVQuadPoints& vertices) {
    line.TranslateToPoint(point);
    CalcLinesIntersection(line, edges[(edge + 3) % 4], vertices[edge]);
    CalcLinesIntersection(line, edges[(edge + 1) % 4], vertices[(edge + 1) % 4]);
}

// Where the side that reaches furthest beyond the first or last row crosses it; empty for an edge inside the image.
std::optional<OVPoint_<int>> FindPointOnBorder(int edge, const OVQuadEdges& edges, int rows) {
    const int first = edges[edge].GetStartPoint().y, second = edges[edge].GetEndPoint().y;
    const bool isAbove = std::min(first, second) < 0;
    if (!isAbove && std::max(first, second) < rows) return {};
    const bool isSecondFurther = isAbove ? second < first : second > first;
    const int row = isAbove ? 0 : rows - 1;
    bool exists = false;
    const float x = edges[(edge + (isSecondFurther ? 1 : 3)) % 4].CalcX(row, &exists);
    return exists ? std::optional<OVPoint_<int>>({MathUtils::round(x), row}) : std::nullopt;
}

int ChooseBlockPower(float moduleSize) {
    int power = 1;
    while (power < 8 && float(1 << power) < moduleSize) ++power;
    return power;
}

OVRef<OVMatrix> Binarize(const OVRef<OVMatrix>& grey, const LVX_CodeArea& area) {
    constexpr int kBlockModules = 10, kCompensation = 15;
    const float module = area.moduleSize >= 0 ? area.moduleSize : area.GetEdges()[0].GetRealLength() / kLinearModules;
    if (area.formats.HasAnyFormat(BFG_LINEAR)) {
        return matrixcore::HybridBinarizer(grey, ChooseBlockPower(module), true).getMatrix();
    }
    const auto binary = MakeOVRefOfObject<OVMatrix>();
    const int block = std::max(MathUtils::truncate(kBlockModules * module), 3);
    return OV_ImageProcess::BinarizeImage(*grey, *binary, block, block, kCompensation) ? binary : nullptr;
}

// Through the middle of the zone's ends, from side to side of the picture.
std::vector<int> ReadMiddleRow(const OVMatrix& binary, const LVX_CodeArea& area) {
    const int row = (area.GetEdges()[1].GetMidPoint().y + area.GetEdges()[3].GetMidPoint().y) / 2;
    std::vector<int> widths;
    if (row < 0 || row >= binary.GetRows()) return widths;
    const OV_BinaryImageProbeLine probe(
        OV_BinaryImageProbeLine::ParameterObject(&binary, {0, row}, {binary.GetCols() - 1, row}), 0);
    for (const SegmentInfo& run : probe.GetSegmentInfoVector()) widths.push_back(run.length);
    return widths;
}

bool DiffersFrom(const std::vector<int>& widthsBefore, const std::vector<int>& widths) {
    constexpr double kMostDifference = 0.5;
    for (size_t i = 0; i < widthsBefore.size(); ++i) {
        const int width = i < widths.size() ? widths[i] : 0;
        if (std::abs(width - widthsBefore[i]) > kMostDifference * widthsBefore[i]) return true;
    }
    return false;
}

// By the narrow elements.
void MeasureLinearModule(std::vector<int> widths, LVX_CodeArea& area) {
    constexpr double kNarrowShare = 0.3;
    if (widths.empty()) return;
    const auto narrow = widths.begin() + MathUtils::truncate(kNarrowShare * double(widths.size()));
    std::nth_element(widths.begin(), narrow, widths.end());
    if (*narrow > 0) area.moduleSize = float(*narrow);
}

OVRef<OVMatrix> ToColour(const OVMatrix& levels) {
    const auto colour = MakeOVRefOfObject<OVMatrix>();
    levels.ConvertToNormalize(*colour, OVMatrix::k8UC3);
    return colour;
}

// What the network was given, in the size of what it gave.
std::vector<int> ReadMiddleRowOfInput(const OVMatrix& input, int factor, const LVX_CodeArea& area) {
    const OVRef<OVMatrix> grey = OVColor::Gray(ToColour(input));
    const auto enlarged = MakeOVRefOfObject<OVMatrix>();
    if (!OVTransform::Scale(*grey, *enlarged, factor, factor, OVTransform::kLinear)) return {};
    const OVRef<OVMatrix> binary = Binarize(enlarged, area);
    return binary ? ReadMiddleRow(*binary, area) : std::vector<int>();
}

}  // namespace

bool FitCodeAreaIntoImage(LVX_CodeArea& area, const OVMatrix& image) {
    const OVQuadEdges edges = area.GetEdges();
    const OVQuadPoints before = area.GetVertices();
    const std::optional<OVPoint_<int>> upper = FindPointOnBorder(0, edges, image.GetRows());
    const std::optional<OVPoint_<int>> lower = FindPointOnBorder(2, edges, image.GetRows());
    OVQuadPoints vertices = before;
    if (upper) PlaceEdge(0, edges[0], *upper, edges, vertices);
    if (lower) PlaceEdge(2, edges[2], *lower, edges, vertices);

    if (!OV_Quad(vertices).IsConvex()) {  // the moved edges cross: one of them takes the direction of the other
        const bool keepsUpper = upper && lower ? edges[0].GetAngle(90) < edges[2].GetAngle(90) : bool(lower);
        const int kept = keepsUpper ? 0 : 2, other = 2 - kept;
        const OV_LineSegmentEnhanced line(vertices[kept], vertices[kept + 1]);
        vertices[other] = before[other];
        vertices[other + 1] = before[other + 1];
        if (const auto& point = keepsUpper ? lower : upper) PlaceEdge(other, line, *point, edges, vertices);
    }
    area.SetVertices(vertices);
    return std::all_of(vertices.begin(), vertices.end(),
                       [&image](const OVPoint_<int>& vertex) { return image.isValidPoint(vertex); });
}

void ExtendBoundAfterDeblur(const LVX_DnnModel& models, LVX_CodeArea& area, const OVMatrix& binary) {
    CodeAreaEdgeSet edgeSet(&area);
    if (!area.formats.HasAnyFormat(BFG_LINEAR)) {
        const BarcodeFormatContainer formats = area.formats;
        const uint64_t wanted = models.taskSetting ? models.taskSetting->GetBarcodeFormatIds() : 0;
        uint32_t status = 0;
        CodeAreaBoundDetector(&edgeSet, &binary, &binary, nullptr, wanted, models.taskSetting, nullptr)
            .DetectBound(status);
        area.formats = formats;
        return;
    }
    constexpr int kModules = 3;
    LargeDisExtendBdAdjuster adjuster(&edgeSet, &binary);
    adjuster.ResetLines();
    adjuster.InitExtension(false);
    const int reach = MathUtils::truncate(kModules * area.GetEdges()[0].GetRealLength() / kLinearModules);
    for (int end : {1, 3}) adjuster.SearchBoundLine(area.GetEdges()[end], end, 1, reach);
    area.InitQuad();
    const OVQuadEdges found = area.GetEdges();
    for (int end : {1, 3}) adjuster.ExtendEdge(end, found);
    area.InitQuad();
}

DeblurredArea BarcodeAreaDeblur(const LVX_DnnModel& models, const OVRef<OVMatrix>& image, const LVX_CodeArea& area,
                                OVMatrix& operateMatrix, const DeblurWindow& window) {
    const FunctionLog log(1, "OV_DeblurModel::BarcodeAreaDeblur");
    const OVRef<LVX_DeblurModelWrapper> wrapper = FindModelByFormat(models, area.formats);
    auto* model = wrapper ? dynamic_cast<OV_DeblurModel*>(wrapper->GetModelSetting()->GetModel("", true)) : nullptr;
    if (!model || !image || image->empty()) return {};

    DeblurInput input(*image, area, *model->GetModelConfig());
    if (!input.Make(window)) return {};
    const int factor = model->GetModelConfig()->GetUpsamplingFactor();
    const int rows = input.image.GetRows(), columns = input.image.GetCols();
    OVMatrix sharpened(factor * rows, factor * columns, OVMatrix::k32FC3);
    if (sharpened.empty() || !model->RunDeblurInference(models.GetInputData(input.image).data(), rows, columns,
                                                        input.image.channels(), sharpened)) {
        return {};
    }
    OVTransform::AddScaleTimeToOperateMat(*input.transform, factor, factor);

    DeblurredArea out;
    out.area = TransformCodeAreaToImage(area, input.transform.get());
    if (!out.area) return {};
    out.area->imageWidth = sharpened.GetCols();
    out.area->imageHeight = sharpened.GetRows();
    if (!FitCodeAreaIntoImage(*out.area, sharpened)) return {};

    const OVRef<OVMatrix> colour = ToColour(sharpened);
    const OVRef<OVMatrix> binary = Binarize(OVColor::Gray(colour), *out.area);
    if (!binary || binary->empty()) return {};
    ExtendBoundAfterDeblur(models, *out.area, *binary);
    if (area.formats.HasAnyFormat(BFG_LINEAR)) {
        const std::vector<int> widths = ReadMiddleRow(*binary, *out.area);
        out.hasOtherWidths = DiffersFrom(ReadMiddleRowOfInput(input.image, factor, *out.area), widths);
        MeasureLinearModule(widths, *out.area);
    }
    OVTransform::AddPrespectiveMatToOperateMat(operateMatrix, *input.transform);
    out.image = colour;
    return out;
}

}  // namespace orvane::lvx
