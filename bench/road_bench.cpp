// What each step from a photo to its lines costs, in adaptive thresholds of the same picture.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <opencv2/imgproc.hpp>
#include <random>
#include <string>
#include <vector>

#include "platform/imaging/ov_matrix_cv.h"
#include "platform/imaging/parameters/image_stages.h"
#include "platform/imaging/regions/data_cache.h"
#include "platform/imaging/steps/image_steps.h"
#include "testing/page_region.h"
#include "testing/photo_page.h"
#include "testing/simple_task.h"

namespace orvane {
namespace {

// Holds both for the threshold, which is timed by hand, and for the benchmarks set up in KeepBest.
constexpr int kRepetitions = 20;

// Drawn once, on the first call, from a fixed seed, so the threshold and both roads work on the
// same picture.
const OVRef<OVMatrix>& GetPhoto() {
    static const OVRef<OVMatrix> photo = [] {
        std::mt19937 random(1);
        return MakeOVRefOfObject<OVMatrix>(FromMat(testing::DrawPhotoOfPage(random)));
    }();
    return photo;
}

// Wall time, from a clock that is never set back. The result is in seconds, as SetIterationTime
// expects.
template <class Work>
double MeasureSeconds(const Work& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The unit of all figures.
double GetSecondsOfThreshold() {
    // Measured on the first call and kept, so that all ratios in one run share the same divisor.
    static const double seconds = [] {
        constexpr int kBlock = 31, kConstant = 10;
        cv::Mat grey, ink;
        cv::cvtColor(AsMat(*GetPhoto()), grey, cv::COLOR_BGR2GRAY);
        // Larger than a run can take, so the first repetition replaces it.
        double best = 1e9;
        for (int i = 0; i < kRepetitions; ++i) {
            best = std::min(best, MeasureSeconds([&] {
                                cv::adaptiveThreshold(grey, ink, 255, cv::ADAPTIVE_THRESH_MEAN_C, cv::THRESH_BINARY_INV,
                                                      kBlock, kConstant);
                            }));
        }
        return best;
    }();
    return seconds;
}

// The steps of a localization tree down to the lines, run on one photo after the other.
class Road {
public:
    // Sets up a task with the given scaling and hangs two further steps below the text-removed
    // binary image: short lines, then lines. The tree from the task ends before them, so they are
    // made by hand.
    explicit Road(int largestEdge) {
        const auto scaling = MakeOVRefOfObject<OV_ScaleImageStage>();
        scaling->GetImageScaleSetting()->SetSimplifiedSettingVal(largestEdge);
        const auto setting = MakeOVRefOfObject<testing::SimpleTaskSetting>();
        setting->SetMaxThreadsInOneTask(1);
        // Every section gets the same scaling stage object.
        for (const OVRef<OV_SectionBase>& section : setting->GetSections()) section->UpdateStage(scaling);
        mTask.SetDataManagerPool(&mPool);
        mTask.InitTaskSetting(static_cast<OV_TaskSettingBase*>(setting.get()), "WholeImage", "AllBarcodes");

        const OVRef<OVParameterTree> tree = mTask.GetTree(2);
        ParameterNodeBase* node = tree->GetNodesFromMap(IRUT_TEXT_REMOVED_BINARY_IMAGE).at(0);
        const auto shortLines =
            MakeOVRefOfObject<PN_ShortLineSegments>(tree.get(), node, OV_ShortlineDetectionSetting(0), 1);
        // Each step names the one before it as its parent, and GetSteps follows these links. mLast
        // is kept because that walk starts from it.
        mLast = MakeOVRefOfObject<PN_LineSegments>(tree.get(), shortLines.get(), OV_LineAssemblySetting(0), 1);
        tree->PushBackNode(shortLines);
        tree->PushBackNode(mLast);
        StartPage();
    }

    // Empties the caches and makes a new region, so that no step finds its result from an earlier
    // run. It must come before each measurement.
    void StartPage() {
        mPool.GetCacheManager().CleanAllCacheMap();
        mPage = testing::MakePageRegion(GetPhoto());
    }
    // Asks the step for its data on the current page. GetSteps hands out const pointers, hence the
    // cast.
    void RunTo(const ParameterNodeBase* step) {
        const OVRef<DW_Base> data =
            const_cast<ParameterNodeBase*>(step)->GetWrapperWithData(mPage.get(), nullptr, true);
        // Without this request the tracing would be charged to the later step that first uses the
        // contours.
        if (step->GetUnitType() == IRUT_CONTOURS) {  // are traced when somebody asks for them
            static_cast<DW_Contours*>(data.get())->GetData(true)->GetEntityData(true)->GetContourSet();
        }
    }
    // Walks from the last step up through the parents and turns the list round: the first element
    // has no parent, the last one is mLast.
    std::vector<const ParameterNodeBase*> GetSteps() const {
        std::vector<const ParameterNodeBase*> steps;
        for (const ParameterNodeBase* step = mLast.get(); step; step = step->GetParentNode()) steps.push_back(step);
        std::reverse(steps.begin(), steps.end());
        return steps;
    }

private:
    // Declared before mTask, which is given its address, so that it is built earlier and destroyed
    // later.
    OVDataManagerPool mPool;
    testing::SimpleTask mTask;
    OVRef<PN_LineSegments> mLast;
    OVRef<OVImageRegion> mPage;
};

// Hands over the time taken by hand and its ratio: 6 ms beside a threshold of 2 ms gives 3.
void Report(benchmark::State& state, double seconds) {
    state.SetIterationTime(seconds);
    state.counters["thresholds"] = seconds / GetSecondsOfThreshold();
}

// Reports the kept best time in each repetition, so its ratio is 1.
void TimeThreshold(benchmark::State& state) {
    for (auto _ : state) Report(state, GetSecondsOfThreshold());
}

// Times one step alone: on a fresh page everything up to its parent runs first, untimed, and the
// step then builds on those results. The first step has no parent and starts from the bare page.
void TimeStep(benchmark::State& state, Road* road, const ParameterNodeBase* step) {
    for (auto _ : state) {
        road->StartPage();
        if (step->GetParentNode()) road->RunTo(step->GetParentNode());
        Report(state, MeasureSeconds([&] { road->RunTo(step); }));
    }
}

// Times the whole chain at once from empty caches, without the preparation that TimeStep does.
void TimeRoad(benchmark::State& state, Road* road) {
    for (auto _ : state) {
        road->StartPage();
        Report(state, MeasureSeconds([&] { road->RunTo(road->GetSteps().back()); }));
    }
}

// The best of all repetitions: what else runs on the machine only adds.
void KeepBest(benchmark::internal::Benchmark* measured) {
    const auto best = [](const std::vector<double>& values) { return *std::min_element(values.begin(), values.end()); };
    // One iteration for each repetition: the time of several would be averaged, and the minimum
    // could then no longer pick out the single fastest run.
    measured->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(1)->Repetitions(kRepetitions);
    measured->ComputeStatistics("best", best);
}

class BestOnly : public benchmark::BenchmarkReporter {
public:
    // Returning false here would keep the benchmarks from running.
    bool ReportContext(const Context&) override {
        std::printf("%-42s %8s %11s\n", "", "ms", "thresholds");
        return true;
    }
    void ReportRuns(const std::vector<Run>& runs) override {
        for (const Run& run : runs) {
            // The library also passes on the single repetitions and its own statistics, such as
            // mean and median. The rows named in KeepBest are the ones to print.
            if (run.aggregate_name != "best") continue;
            // The time comes in the unit set by KeepBest, milliseconds. The counter exists because
            // Report sets it in every run.
            std::printf("%-42s %8.2f %11.2f\n", run.run_name.function_name.c_str(), run.GetAdjustedRealTime(),
                        run.counters.at("thresholds").value);
            std::fflush(stdout);
        }
    }
};

// The benchmarks keep the road and step pointers and use them later, so the road must outlive the
// run.
void RegisterRoad(const std::string& name, Road* road) {
    for (const ParameterNodeBase* step : road->GetSteps()) {
        KeepBest(benchmark::RegisterBenchmark((name + "/" + GetUnitTypeName(step->GetUnitType())).c_str(), TimeStep,
                                              road, step));
    }
    KeepBest(benchmark::RegisterBenchmark((name + "/Whole").c_str(), TimeRoad, road));
}

}  // namespace
}  // namespace orvane

int main(int argc, char** argv) {
    using namespace orvane;
    // The times are wall times, so helper threads would make OpenCV's steps look cheaper than the
    // work they do.
    cv::setNumThreads(1);
    benchmark::Initialize(&argc, argv);
    // Building the roads also draws the photo, before any timing. Both stay alive in main until
    // the benchmarks have run.
    Road fullSize(10000), standard(2560);
    KeepBest(benchmark::RegisterBenchmark("AdaptiveThreshold", TimeThreshold));
    RegisterRoad("FullSize", &fullSize);
    RegisterRoad("StandardSize", &standard);
    BestOnly reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
    return 0;
}
