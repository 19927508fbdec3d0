// What reading picture files costs on one thread, in adaptive thresholds of the same picture, by processor time.

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <opencv2/imgproc.hpp>
#include <random>
#include <string>

#include "testing/image_file_samples.h"
#include "testing/page_reader.h"
#include "testing/photo_page.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

// The product is 995,328 pixels.
constexpr int kWidth = 1152, kHeight = 864;  // a megapixel

template <class Work>
double MeasureMilliseconds(const Work& work) {
    // std::clock adds up the processor time of the whole process, so waiting for the disk costs
    // nothing, while work on other threads would be added.
    const std::clock_t start = std::clock();
    work();
    return 1000.0 * double(std::clock() - start) / CLOCKS_PER_SEC;
}

// The best of all repetitions: what else runs on the machine only adds.
template <class Work>
double MeasureBest(const Work& work) {
    constexpr int kRepetitions = 20;
    double best = MeasureMilliseconds(work);
    for (int i = 1; i < kRepetitions; ++i) best = std::min(best, MeasureMilliseconds(work));
    return best;
}

void Report(const std::string& name, const cv::Mat& page) {
    constexpr int kBlock = 31, kConstant = 10;
    // Built on the first call, before anything is timed, and shared by the later reports, so its
    // construction is in no figure.
    static PageReader reader(1);
    const TemporaryFile file("");
    // Written before the timing starts, so the figure covers reading the file and not making it.
    WritePicture(file.path(), page);
    // At first grey shares its pixels with page. A colour page gets a grey copy in new memory, and
    // this conversion stays outside the timed threshold.
    cv::Mat grey = page, ink;
    if (page.channels() == 3) cv::cvtColor(page, grey, cv::COLOR_BGR2GRAY);
    const double threshold = MeasureBest([&] {
        cv::adaptiveThreshold(grey, ink, 255, cv::ADAPTIVE_THRESH_MEAN_C, cv::THRESH_BINARY_INV, kBlock, kConstant);
    });
    size_t found = 0;
    // Each repetition overwrites found, so the printed count is that of the last one.
    const double read = MeasureBest([&] { found = reader.ReadFile(file.path()).size(); });
    // A read of 30 ms beside a threshold of 0.5 ms prints 60.0 in the last column.
    std::printf("%-36s %6zu %9.2f %11.1f\n", name.c_str(), found, read, read / threshold);
    std::fflush(stdout);
}

// Draws from the caller's generator and moves it on, so each picture depends on those drawn before
// it. Reordering the reports changes the pictures.
cv::Mat DrawOneCode(const SymbolRequest& request, double modulePixels, std::mt19937& random) {
    PageDrawer page(kWidth, kHeight);
    Look look;
    look.modulePixels = modulePixels;
    look.degrees = 20;
    page.Add(DrawSymbol(request), look, {500, 400}, random);
    return page.Finish(0.7, 0.2, 3, random);
}

void ReportAll() {
    std::mt19937 random(1);
    std::printf("%-36s %6s %9s %11s\n", "", "codes", "ms", "thresholds");
    const PageDrawer empty(kWidth, kHeight);
    Report("blank page", empty.Finish(0.7, 0.2, 3, random));
    Report("one QR code", DrawOneCode({"58", "https://example.org/one/clear/code", {}}, 6, random));
    Report("one Micro QR code", DrawOneCode({"97", "12345", {}}, 8, random));
    Report("one DataMatrix code", DrawOneCode({"71", "one clear code", {}}, 8, random));
    Report("one Code 128", DrawOneCode({"20", "one clear code", {}}, 3, random));
    PageDrawer text(kWidth, kHeight);
    text.AddTextBlock({60, 60, kWidth - 120, kHeight - 120}, 26, random);
    Report("a page of text", text.Finish(0.7, 0.2, 3, random));
    Report("a photo of a page, 12 megapixels", DrawPhotoOfPage(random));
}

}  // namespace
}  // namespace orvane::testing

int main() {
    // Keeps OpenCV's work on the calling thread, as the clock would sum the time of its helpers.
    cv::setNumThreads(1);
    orvane::testing::ReportAll();
    return 0;
}
