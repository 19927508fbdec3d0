#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "testing/fuzz_run.h"
#include "testing/page_reader.h"
#include "testing/random_page.h"
#include "testing/random_settings.h"

namespace orvane::testing {
namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

// For the reading program, when a round is to be looked at. The folder is ORVANE_FUZZ_FOLDER.
void KeepRound(const cv::Mat& page, const std::string& settings) {
    const char* folder = std::getenv("ORVANE_FUZZ_FOLDER");
    if (!folder) return;
    WritePicture(std::string(folder) + "/page.png", page);
    std::ofstream(std::string(folder) + "/settings.json") << settings;
}

// Whatever stands in a picture and in the settings: it is answered, soon after the time limit at the latest.
TEST(SlowReadingRoad, AnswersEveryPictureUnderAnySettings) {
    constexpr int kShortLimitMs = 200, kLongLimitMs = 10000;
    constexpr Seconds kNoteworthy(1), kGrace(60);  // sanitizers and a busy machine need it
    FuzzRun run(10);
    int pages = 0;
    size_t codes = 0;
    do {
        run.StartRound();
        const int timeLimitMs = run.random() % 2 ? kShortLimitMs : kLongLimitMs;
        const cv::Mat page = DrawRandomPage(run.random);
        const std::string settings = MakeRandomSettings(timeLimitMs, run.random);
        KeepRound(page, settings);
        PageReader reader(settings);
        const Clock::time_point start = Clock::now();
        codes += reader.Read(page).size();
        const Seconds time = Clock::now() - start;
        if (time > kNoteworthy) std::printf("took %.1f s, limit %d ms\n", time.count(), timeLimitMs);
        ASSERT_LT(time, std::chrono::milliseconds(timeLimitMs) + kGrace);
        ++pages;
    } while (run.HasTime());
    std::printf("%d pages, %zu codes read\n", pages, codes);
}

}  // namespace
}  // namespace orvane::testing
