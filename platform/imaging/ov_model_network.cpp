/*
 * Runs the networks behind the models: it finds the engine library, packs pixels into float inputs
 * and checks the shape of an output before reading it through plain pointers. Network::Read makes
 * an engine, and Network::Run is the single way to it for the deblurring, text and localization
 * models. For localization, GetNormalizedInputImg fits the picture into the network's size,
 * GetInputData turns it into planes, and RunLocalizationInference reads regions from the answer.
 * Failures come back as false, null or an empty result.
 */
#include "platform/imaging/ov_model_network.h"

#include <dlfcn.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/base/ovlog.h"
#include "platform/base/point_bounds.h"
#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
namespace {

constexpr int kCornerValues = 8, kRegionValues = kCornerValues + 1;  // and the region's own confidence
constexpr float kLargestOverlap = 0.45f;
constexpr int kWhite = 255;

// planes x rows x columns of floats as the network's input, without a copy
cv::Mat MakeInput(const float* data, int planes, int rows, int columns) {
    const int sizes[] = {1, planes, rows, columns};
    // cv::Mat takes no const data, hence the cast. The matrix only points at the floats, so they
    // must live until the network has run.
    return cv::Mat(4, sizes, CV_32F, const_cast<float*>(data));
}

bool HasSizes(const cv::Mat& output, std::initializer_list<int> sizes) {
    // The number of dimensions is compared first, which keeps std::equal from reading past the
    // output's sizes.
    return output.dims == static_cast<int>(sizes.size()) && std::equal(sizes.begin(), sizes.end(), output.size.p);
}

cv::Rect2f GetBounds(const ModelRegion& region) {
    const PointBounds<float> box(region.corners);
    return {box.left, box.top, box.Width(), box.Height()};
}

// Shared area divided by joint area, taken from upright boxes even if the regions are turned. Two
// 10 x 10 boxes shifted by 2 share 80 of 120, or 0.67, and count as one; shifted by 5 they share
// 50 of 150, or 0.33, and both stay. Boxes without area give 0 instead of a division by zero.
float CalcOverlap(const ModelRegion& a, const ModelRegion& b) {
    const cv::Rect2f first = GetBounds(a), second = GetBounds(b);
    const float common = (first & second).area(), all = first.area() + second.area() - common;
    return all > 0 ? common / all : 0;
}

// Of regions that lie on each other the surest stays.
std::vector<ModelRegion> RemoveOverlaps(std::vector<ModelRegion> regions) {
    // Equal confidences keep the network's order. The comparison needs numbers free of NaN, so
    // IsFinite has to sort those out beforehand.
    std::stable_sort(regions.begin(), regions.end(),
                     [](const ModelRegion& a, const ModelRegion& b) { return a.confidence > b.confidence; });
    std::vector<ModelRegion> kept;
    for (const ModelRegion& region : regions) {
        // A region is measured against those kept so far, whatever their labels, so one that
        // overlaps just a dropped region can still stay.
        const bool isNew = std::none_of(kept.begin(), kept.end(), [&region](const ModelRegion& other) {
            return CalcOverlap(region, other) > kLargestOverlap;
        });
        if (isNew) kept.push_back(region);
    }
    return kept;
}

// eight corner coordinates, the region's confidence, one score a label
ModelRegion ReadRegion(const float* values, int labels) {
    ModelRegion region{};
    for (int i = 0; i < 4; ++i) region.corners[i] = {values[2 * i], values[2 * i + 1]};
    const float* scores = values + kRegionValues;
    // There must be at least one label, or this would point past the scores; the caller checks
    // that. Of equal scores the first wins.
    const float* best = std::max_element(scores, scores + labels);
    region.label = static_cast<int>(best - scores);
    // A region confidence of 0.5 and a best score of 0.8 give 0.4.
    region.confidence = values[kCornerValues] * *best;
    return region;
}

// An infinite confidence would pass any threshold, and corners that aren't finite would spoil the
// overlap: a comparison with NaN is false, so such a region would count as new.
bool IsFinite(const ModelRegion& region) {
    return std::isfinite(region.confidence) &&
           std::all_of(std::begin(region.corners), std::end(region.corners),
                       [](const OVPoint_<float>& p) { return std::isfinite(p.x) && std::isfinite(p.y); });
}

// Sizes of 1 x 4 x 3 and of 4 x 3 both give 4 frames of 3 labels; a batch of more than one is
// refused. CTC keeps one label for the blank, so fewer than two could spell nothing.
bool ReadHead(const cv::Mat& output, OV_CTCModel::Head& head) {
    const int first = output.dims == 3 && output.size[0] == 1 ? 1 : 0;  // with or without the batch
    if (output.dims != first + 2 || output.size[first] < 1 || output.size[first + 1] < 2) return false;
    head.frames = output.size[first];
    head.labels = output.size[first + 1];
    // Copied, because the network's outputs go away when the caller returns. Reading them in one
    // run needs the continuous floats that Run has checked.
    head.values.assign(output.ptr<float>(), output.ptr<float>() + output.total());
    return true;
}

// Null without the library; that is told once.
MakeNetworkEngine FindNetworkEngine() {
    static const MakeNetworkEngine make = [] {
        Dl_info own{};  // the library lies beside this one
        // Any address inside this library would do; dladdr tells from it which file the library
        // was loaded from.
        dladdr(kNetworkLibrary, &own);
        const std::string file = own.dli_fname ? own.dli_fname : "";
        // "/a/b/own.so" gives "/a/b/" and the name. Without a slash, npos + 1 wraps to 0, so the
        // bare name is left and dlopen searches its usual places.
        const std::string path = file.substr(0, file.rfind('/') + 1) + kNetworkLibrary;
        // RTLD_NOW makes unresolved functions fail here and not in the middle of a run. The
        // library isn't closed, as the function is kept for the life of the process.
        void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
        void* function = library ? dlsym(library, kMakeNetworkEngine) : nullptr;
        if (!function) OVLog::m_instance.WriteTextLog(0, "Models can't be used: %s", dlerror());
        return reinterpret_cast<MakeNetworkEngine>(function);
    }();
    return make;
}

}  // namespace

std::shared_ptr<OV_ModelObject::Network> OV_ModelObject::Network::Read(const std::string& path) {
    const MakeNetworkEngine make = FindNetworkEngine();
    if (!make) return nullptr;
    auto network = std::make_shared<Network>();
    network->engine.reset(make(path.c_str()));
    if (network->engine) return network;
    OVLog::m_instance.WriteTextLog(0, "The model %s is unreadable", path.c_str());
    return nullptr;
}

std::vector<cv::Mat> OV_ModelObject::Network::Run(const cv::Mat& input, const std::vector<std::string>& outputs,
                                                  const float* validRatio) {
    std::vector<cv::Mat> results;
    // One engine serves one call at a time; other networks have their own lock and can run
    // meanwhile.
    std::lock_guard lock(mutex);
    const bool isSound = engine->Run(input, outputs, validRatio, results) && !results.empty() &&
                         std::all_of(results.begin(), results.end(),
                                     [](const auto& m) { return m.type() == CV_32F && m.isContinuous(); });
    return isSound ? results : std::vector<cv::Mat>();
}

bool OV_DeblurModel::RunDeblurInference(const float* planarInput, int rows, int columns, int channels, OVMatrix& out) {
    const int factor = GetModelConfig()->GetUpsamplingFactor();
    const int outRows = rows * factor, outColumns = columns * factor;
    const int type = channels == 3 ? OVMatrix::k32FC3 : OVMatrix::k32F;
    // The output must already have its final size, such as 80 x 200 for an input of 40 x 100 and a
    // factor of 2. Otherwise cv::merge would allocate new memory for its target and leave the
    // caller's picture untouched.
    if (!planarInput || out.GetRows() != outRows || out.GetCols() != outColumns || out.type() != type) return false;

    const std::vector<cv::Mat> results = mNetwork->Run(MakeInput(planarInput, channels, rows, columns), {}, nullptr);
    if (results.empty() || !HasSizes(results[0], {1, channels, outRows, outColumns})) return false;
    std::vector<cv::Mat> planes;
    for (int i = 0; i < channels; ++i) {
        // These are views of the planes in the network's answer, so the results must stay alive
        // until they are merged into interleaved pixels.
        planes.emplace_back(outRows, outColumns, CV_32F, const_cast<float*>(results[0].ptr<float>(0, i)));
    }
    cv::Mat target = AsMat(out);
    return GuardCv([&] { cv::merge(planes, target); });
}

// The picture keeps its width: the modules were scaled to what the network knows. What it lacks is paper.
bool OV_CTCModel::RunCTCInference(const OVMatrix& image, bool validRatio, Head& bars, Head& spaces) {
    const int height = GetModelConfig()->GetInputHeight(), width = GetModelConfig()->GetInputWidth();
    if (image.empty() || image.type() != OVMatrix::k8U || height < 1) return false;
    cv::Mat input;
    const bool isMade = GuardCv([&] {
        cv::Mat scaled;
        cv::resize(AsMat(image), scaled, cv::Size(image.GetCols(), height), 0, 0, cv::INTER_LINEAR);
        // Without a fixed width the input is as wide as the picture. With one, a wider picture
        // loses its right side and a narrower one is followed by white columns.
        cv::Mat framed(height, width > 0 ? width : scaled.cols, CV_8U, cv::Scalar(kWhite));
        const cv::Rect common(0, 0, std::min(scaled.cols, framed.cols), height);
        scaled(common).copyTo(framed(common));
        framed.convertTo(input, CV_32F, 1.0 / 255);
    });
    if (!isMade) return false;
    // The share of the input that the picture fills: 5 columns in a width of 6 give 0.83, and a
    // cut picture gives 1.
    const float ratio = std::min(1.0f, static_cast<float>(image.GetCols()) / static_cast<float>(input.cols));
    const std::vector<cv::Mat> results = mNetwork->Run(MakeInput(input.ptr<float>(), 1, input.rows, input.cols),
                                                       {"bars", "spaces"}, validRatio ? &ratio : nullptr);
    // The results are expected in the order of the names asked for. If the second head is refused,
    // the first is already filled, so neither counts without a true result.
    return results.size() == 2 && ReadHead(results[0], bars) && ReadHead(results[1], spaces);
}

OV_DNNModle::NormalizedInput OV_DNNModle::GetNormalizedInputImg(const OVMatrix& image,
                                                                const OV_LocalizationModelWrapper& wrapper) const {
    NormalizedInput input;
    const OV_ModelConfig* config = wrapper.GetModelConfig();
    if (image.empty() || !config || config->GetInputWidth() < 1 || config->GetInputHeight() < 1) return input;
    const int width = config->GetInputWidth(), height = config->GetInputHeight();
    // The 1 keeps small pictures from being enlarged. A picture 4 wide and 2 high for a network of
    // 11 x 1 gets min(1, 2.75, 0.5) = 0.5, so it becomes 2 x 1 and starts at column (11 - 2) / 2 =
    // 4. A point found at x lies at (x - offsetX) / scale in the source.
    const float scale = std::min({1.0f, static_cast<float>(width) / static_cast<float>(image.GetCols()),
                                  static_cast<float>(height) / static_cast<float>(image.GetRows())});
    cv::Mat framed(height, width, AsMat(image).type(), cv::Scalar::all(kWhite));
    // A very thin picture could round to a side of 0, which cv::resize refuses, so a side is at
    // least 1.
    const cv::Size size(std::clamp(static_cast<int>(std::lround(scale * image.GetCols())), 1, width),
                        std::clamp(static_cast<int>(std::lround(scale * image.GetRows())), 1, height));
    const cv::Rect place({(width - size.width) / 2, (height - size.height) / 2}, size);
    if (!GuardCv([&] { cv::resize(AsMat(image), framed(place), size, 0, 0, cv::INTER_AREA); })) return input;
    input.image = MakeOVRefOfObject<OVMatrix>(FromMat(framed));
    input.scale = scale;
    input.offsetX = place.x;
    input.offsetY = place.y;
    return input;
}

std::vector<float> OV_DNNModle::GetInputData(const OVMatrix& input) const {
    std::vector<float> data(static_cast<size_t>(input.GetRows()) * input.GetCols() * input.channels());
    const size_t plane = static_cast<size_t>(input.GetRows()) * input.GetCols();
    const bool isDone = GuardCv([&] {
        std::vector<cv::Mat> planes;
        for (int i = 0; i < input.channels(); ++i) {
            // The planes lie directly in the result, one after another: for 2 x 2 pixels of three
            // channels they start at 0, 4 and 8. Their size and type fit what cv::split writes, so
            // it fills them in place.
            planes.emplace_back(input.GetRows(), input.GetCols(), CV_32F, data.data() + i * plane);
        }
        cv::Mat scaled;
        AsMat(input).convertTo(scaled, CV_32F, 1.0 / 255);
        cv::split(scaled, planes);
    });
    return isDone ? data : std::vector<float>();
}

std::vector<ModelRegion> OV_DNNModle::RunLocalizationInference(const OV_LocalizationModelWrapper& wrapper,
                                                               const std::vector<float>& data, int rows, int columns,
                                                               float minConfidence) const {
    OV_ModelSetting* setting = wrapper.GetModelSetting();
    const auto* model = setting ? dynamic_cast<OV_LocalizationModel*>(setting->GetModel("", true)) : nullptr;
    const size_t plane = rows > 0 && columns > 0 ? static_cast<size_t>(rows) * columns : 0;
    // The data must be whole planes: 33 floats are 3 planes of 1 x 11 but don't divide into planes
    // of 2 x 11. A model of another kind or an unreadable network ends here too.
    if (!model || plane == 0 || data.empty() || data.size() % plane != 0) return {};

    const int planes = static_cast<int>(data.size() / plane);
    const std::vector<cv::Mat> results =
        model->mNetwork->Run(MakeInput(data.data(), planes, rows, columns), {}, nullptr);
    const int labels = static_cast<int>(model->GetModelConfig()->GetLabels().size());
    if (results.empty() || labels < 1) return {};
    const cv::Mat& output = results[0];
    // The number of regions is free, but a row must hold exactly 9 values and one score for each
    // label, or ReadRegion would read beyond it.
    if (output.dims != 3 || !HasSizes(output, {1, output.size[1], kRegionValues + labels})) return {};

    std::vector<ModelRegion> regions;
    for (int i = 0; i < output.size[1]; ++i) {
        const ModelRegion region = ReadRegion(output.ptr<float>(0, i), labels);
        if (IsFinite(region) && region.confidence >= minConfidence) regions.push_back(region);
    }
    return RemoveOverlaps(std::move(regions));
}

float OV_DNNModle::CalcLocateScaleRatio(int columns, int rows, int maxPixels) {
    const double area = static_cast<double>(columns) * rows;
    // The root is there because both sides shrink: 4000 x 3000 with 3,000,000 pixels allowed gives
    // sqrt(0.25) = 0.5, so 2000 x 1500. The area is a double since the product may not fit an int.
    return area > maxPixels ? static_cast<float>(std::sqrt(maxPixels / area)) : 1.0f;
}

}  // namespace orvane
