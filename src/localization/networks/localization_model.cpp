/*
 * Turns the regions a localization network reports into zones of the picture it was given. Regions
 * are mapped from the pixels of the network input back to the picture. Those that reach the
 * threshold become zones, while weaker ones can just add their formats to zones found before them.
 * The filter for a single zone runs the same search on a cut around it, shrunk if large, then
 * moves the results back to the whole image before it compares them with the zone's centre.
 */
#include "localization/networks/localization_model.h"

#include <algorithm>
#include <optional>

#include "pipeline/code_area_helpers.h"
#include "pipeline/function_log.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ov_transform.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// A region of the network in the pixels of the picture.
struct LocatedRegion {
    OVQuadPoints vertices;
    uint32_t group;
    // A share of 1, as the threshold it is compared with; the formats receive it in percent.
    float confidence;
};

void LogRegion(const char* format, const OVQuadPoints& v) {
    OVLog::m_instance.WriteTextLog(9, format, v[0].x, v[0].y, v[1].x, v[1].y, v[2].x, v[2].y, v[3].x, v[3].y);
}

// Networks place corners a little beyond the border of codes that are cut off there.
bool MoveIntoImage(int& coordinate, int size, int tolerance) {
    // With size 100 and tolerance 9, coordinates from -9 to 108 pass and end up in 0 to 99. The
    // size must be at least 1, or the bounds of the clamp would cross. A rejected coordinate stays
    // unchanged.
    if (coordinate < -tolerance || coordinate >= size + tolerance) return false;
    coordinate = std::clamp(coordinate, 0, size - 1);
    return true;
}

// Empty for a region outside of the image or of an unknown kind.
std::optional<LocatedRegion> MapRegion(const ModelRegion& region, const OV_DNNModle::NormalizedInput& input,
                                       const OVMatrix& image, const std::vector<uint64_t>& labelFormats) {
    constexpr double kToleranceShare = 0.09;
    // The label is an index into the wrapper's list of formats, so a network with more labels than
    // the list has entries loses the surplus regions here.
    if (region.label < 0 || region.label >= static_cast<int>(labelFormats.size())) return {};
    BarcodeFormatContainer formats;
    LocatedRegion located{{}, PublicFormatsToGroupMask(labelFormats[region.label], formats), region.confidence};
    if (located.group == 0) return {};

    const int longerSide = std::max(input.image->GetCols(), input.image->GetRows());
    // An input of 640 by 480 gives 57 pixels; tiny inputs still get 1.
    const int tolerance = std::max(1, MathUtils::truncate(kToleranceShare * longerSide));
    OVQuadPoints inInput;
    for (int i = 0; i < 4; ++i) {
        const OVPoint_<float>& corner = region.corners[i];
        inInput[i] = {MathUtils::truncate(corner.x), MathUtils::truncate(corner.y)};
        // Undoes the placing in the input in reverse order, first the offset, then the scale:
        // corner 340 with offset 20 and scale 0.5 lies at 640 in the picture.
        located.vertices[i] = {MathUtils::truncate((corner.x - float(input.offsetX)) / input.scale),
                               MathUtils::truncate((corner.y - float(input.offsetY)) / input.scale)};
    }
    LogRegion("dnn locate area (%d,%d)(%d,%d)(%d,%d)(%d,%d)", inInput);
    for (OVPoint_<int>& vertex : located.vertices) {
        // One corner too far out drops the whole region. Corners are clamped one by one, so a
        // region at the border may change its shape.
        if (!MoveIntoImage(vertex.x, image.GetCols(), tolerance) ||
            !MoveIntoImage(vertex.y, image.GetRows(), tolerance))
            return {};
    }
    LogRegion("dnn locate area in ori img (%d,%d)(%d,%d)(%d,%d)(%d,%d)", located.vertices);
    return located;
}

uint8_t ToPercent(float confidence) {
    // Clamped before the cast, so that a confidence above 1 gives 100 and can't wrap around in
    // eight bits.
    return static_cast<uint8_t>(std::clamp(MathUtils::truncate(100 * confidence), 0, 100));
}

OVRef<LVX_CodeArea> MakeCodeArea(const LocatedRegion& region, const OVMatrix& image) {
    constexpr float kModulesOfLinearCode = 100, kModulesOfDataMatrix = 20;
    const auto area = MakeOVRefOfObject<LVX_CodeArea>(image.GetCols(), image.GetRows());
    area->SetVertices(region.vertices);
    area->formats.groups = region.group;
    area->formats.SetConfidence(region.group, ToPercent(region.confidence));
    const auto lengthOf = [&area](int edge) { return area->GetEdges()[edge].GetRealLength(); };
    // These codes are read along their longer side, which has to be edge 0. The direction, the
    // angle and the module size below rely on that, so the reordering comes first.
    if ((region.group & (BFG_LINEAR | BFG_PDF417)) && lengthOf(0) < lengthOf(1)) area->ReorderVertices(1);
    area->directionState = RD_ALONG_FIRST_EDGE;
    area->angle = area->GetEdges()[0].GetAngle(360);
    area->localizationMode = LM_NEURAL_NETWORK;
    // A rough guess from an assumed number of modules: 300 pixels along edge 0 give a module of 3.
    if (region.group & BFG_LINEAR) area->moduleSize = lengthOf(0) / kModulesOfLinearCode;
    // Compared as a whole, not as a bit, so a region of several groups gets no size here. Edges of
    // 100 pixels on average give a module of 5.
    if (region.group == BFG_DATAMATRIX) {
        area->moduleSize = (lengthOf(0) + lengthOf(1) + lengthOf(2) + lengthOf(3)) / 4 / kModulesOfDataMatrix;
    }
    return area;
}

// A region that isn't sure enough to stand alone may name another kind for a sure one.
void AddFormatToAreas(const LocatedRegion& region, const std::vector<OVRef<LVX_CodeArea>>& areas) {
    const OVPoint_<int> centre = OV_Quad(region.vertices).GetCentralPoint();
    for (const OVRef<LVX_CodeArea>& area : areas) {
        // A zone that has the group already keeps its confidence, so a weak region can't lower
        // that of a sure one.
        if (area->formats.HasAnyFormat(region.group) || area->CalcPointPositionRelation(centre) != QPR_INSIDE) continue;
        area->formats.AddFormats(region.group);
        area->formats.SetConfidence(region.group, ToPercent(region.confidence));
    }
}

OVRef<LVX_LocalizationModelWrapper> ChooseModel(const LVX_DnnModel& models, const LVX_CodeArea& area) {
    // A zone that may be linear or DataBar is given to the model for linear codes, even if it has
    // other formats as well.
    const bool isLinear = area.formats.HasAnyFormat(BFG_LINEAR | BFG_DATABAR);
    return FindLocalizationModelByFormat(models, isLinear ? BarcodeFormatContainer(BFG_LINEAR) : area.formats);
}

OVRect_<int> GetSurroundings(const LVX_CodeArea& area, const OVMatrix& image) {
    constexpr double kMarginShare = 0.1;
    OVRect_<int> box;
    GetBoundingRectOfPoints(box, area.GetVertices().data(), 4);
    const int margin = MathUtils::truncate(kMarginShare * std::max(box.width, box.height));
    const int left = std::max(box.x - margin, 0), top = std::max(box.y - margin, 0);
    // The right and bottom ends are clipped before left and top are subtracted, so a margin lost
    // on one side doesn't widen the other. For x 10, width 200 and margin 20, the cut runs from 0
    // to 230.
    return {left, top, std::min(box.x + box.width + margin, image.GetCols()) - left,
            std::min(box.y + box.height + margin, image.GetRows()) - top};
}

// Large cuts are made smaller: networks find codes of ordinary size best.
float ChooseScale(const LVX_CodeArea& area, const OVMatrix& cut) {
    constexpr int kMostPixels = 81920;
    constexpr float kLargestModule = 7, kGoodModule = 5;
    float scale = 1;
    // The product is formed in 64 bits, as that of two large sides could overflow an int.
    if (int64_t(cut.GetCols()) * cut.GetRows() > kMostPixels) {
        scale = OV_DNNModle::CalcLocateScaleRatio(cut.GetCols(), cut.GetRows(), kMostPixels);
    }
    const float module = area.moduleSize * scale;
    // Judged by the module after the first shrinking. A module of 10 at scale 1 gives 0.5, which
    // leaves 5 pixels; an unknown size of 0 never gets to the division.
    return area.formats.IsFormat(BFG_DATAMATRIX) && module > kLargestModule ? scale * kGoodModule / module : scale;
}

void MapToImage(LVX_CodeArea& area, float scale, const OVRect_<int>& cut, const OVMatrix& image) {
    OVQuadPoints vertices = area.GetVertices();
    for (OVPoint_<int>& vertex : vertices) {
        // The cut was taken before it was scaled, so the scale is undone first: 100 at scale 0.5
        // in a cut that starts at 30 becomes 230.
        vertex = {MathUtils::truncate(float(vertex.x) / scale) + cut.x,
                  MathUtils::truncate(float(vertex.y) / scale) + cut.y};
    }
    // Until now the zone held the size of the scaled cut it was found in.
    area.imageWidth = image.GetCols();
    area.imageHeight = image.GetRows();
    area.SetVertices(vertices);
    if (area.moduleSize > 0) area.moduleSize /= scale;
}

}  // namespace

void LVX_DnnModel_LocatedBarcode(const LVX_DnnModel& models, const OVMatrix& image,
                                 const LVX_LocalizationModelWrapper& wrapper, std::vector<OVRef<LVX_CodeArea>>& found) {
    constexpr float kLeastShareOfThreshold = 0.3f;
    const FunctionLog log(1, "LVX_DnnModel_LocatedBarcode");
    const OV_ModelConfig* config = wrapper.GetModelConfig();
    if (!config || image.empty()) return;
    const OV_DNNModle::NormalizedInput input = models.GetNormalizedInputImg(image, wrapper);
    if (!input.image || input.image->empty()) return;

    const float own = wrapper.GetModelArgs().GetResultConfidenceThreshold();
    // A negative value of the wrapper means that it has none of its own. The one of the
    // configuration is in percent, so 50 becomes 0.5.
    const float threshold = own >= 0 ? own : float(config->GetResultConfidenceThreshold()) / 100;
    const int rows = input.image->GetRows(), columns = input.image->GetCols();
    // Asks for weaker regions than the threshold allows, because they can still name formats: with
    // 0.5, regions from 0.15 on are requested.
    const std::vector<ModelRegion> regions = models.RunLocalizationInference(
        wrapper, models.GetInputData(*input.image), rows, columns, kLeastShareOfThreshold * threshold);
    OVLog::m_instance.WriteTextLog(9, "dnn locate input h %d, w%d, areaN %d", rows, columns,
                                   static_cast<int>(regions.size()));
    for (const ModelRegion& region : regions) {
        const std::optional<LocatedRegion> located = MapRegion(region, input, image, wrapper.labelFormats);
        if (!located) continue;
        if (located->confidence >= threshold) {
            found.push_back(MakeCodeArea(*located, image));
        } else {
            // Reaches just the zones already in the list, including those the caller passed in, so
            // the order of the regions matters.
            AddFormatToAreas(*located, found);
        }
    }
}

bool DnnFilterCodeArea(const LVX_DnnModel& models, const OVRef<OVMatrix>& image, const LVX_CodeArea& area,
                       std::vector<OVRef<LVX_CodeArea>>* found, const LVX_LocalizationModelWrapper* wrapper) {
    // Holds the chosen model until the end of the function, since the code below uses it through a
    // plain pointer.
    const OVRef<LVX_LocalizationModelWrapper> chosen = wrapper ? nullptr : ChooseModel(models, area);
    if (!wrapper) wrapper = chosen.get();
    if (!wrapper || !image || image->empty()) return true;

    const OVRect_<int> rect = GetSurroundings(area, *image);
    OVMatrix cut(*image, rect, false);
    if (cut.empty()) return false;
    const float scale = ChooseScale(area, cut);
    // The cut is source and target at once, hence the temporary matrix as the source. A failure
    // here counts as no code found.
    if (scale < 1 && !OVTransform::Scale(OVMatrix(cut), cut, scale, scale, OVTransform::kLinear)) return false;

    std::vector<OVRef<LVX_CodeArea>> located;
    LVX_DnnModel_LocatedBarcode(models, cut, *wrapper, located);
    if (AllowLogging(9, LOG_MODE_TEXT)) {
        OVLog::m_instance.WriteTextLog(9, "dnn filter code area %s, result %d", LVX_CodeArea(area).ToText().c_str(),
                                       static_cast<int>(located.size()));
    }
    // Has to come before the test at the end, which compares with a centre in coordinates of the
    // whole image. Callers get the zones in those coordinates too.
    for (const OVRef<LVX_CodeArea>& code : located) MapToImage(*code, scale, rect, *image);
    if (found) found->insert(found->end(), located.begin(), located.end());
    return std::any_of(located.begin(), located.end(), [&area](const OVRef<LVX_CodeArea>& code) {
        return code->CalcPointPositionRelation(area.GetCentralPoint()) == QPR_INSIDE;
    });
}

}  // namespace orvane::lvx
