#include "testing/decoy_page.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <limits>
#include <map>
#include <opencv2/imgproc.hpp>
#include <string>

#include "testing/page_reader.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

double MeasureSeconds(const auto& work) {
    const std::clock_t start = std::clock();
    work();
    return double(std::clock() - start) / CLOCKS_PER_SEC;
}

double MeasureThreshold(const cv::Mat& page) {
    double best = 1;
    cv::Mat ink;
    for (int i = 0; i < 5; ++i) {
        best = std::min(best, MeasureSeconds([&] {
                            cv::adaptiveThreshold(page, ink, 255, cv::ADAPTIVE_THRESH_MEAN_C, cv::THRESH_BINARY_INV, 31,
                                                  10);
                        }));
    }
    return best;
}

// What a page may cost in the mean of its kind, looked at as it is: a good third more than it takes on an idle machine.
double GetLimit(const std::string& kind) {
    static const std::map<std::string, double> limits{
        {"text", 120},        {"table", 180},   {"line art", 400}, {"stripes", 220},
        {"uneven bars", 350}, {"texture", 120}, {"dots", 380},     {"mosaic", 130},
    };
    return limits.at(kind);
}
constexpr double kMostOfOnePage = 1300;
// The look at the inverted picture takes half as much again over all kinds, and more than that where it is all lines.
constexpr double kMostWithInvertedPicture = 1.75;

// In adaptive thresholds of the page, by processor time. What else runs on the machine only adds: an expensive
// page is measured again.
double MeasureCost(PageReader& reader, const cv::Mat& page, double expensive, std::vector<ReadCode>& codes) {
    constexpr int kTrials = 3;
    double least = std::numeric_limits<double>::max();
    for (int i = 0; i < kTrials && least > expensive; ++i) {
        const double seconds = MeasureSeconds([&] { codes = reader.Read(page); });
        least = std::min(least, seconds / MeasureThreshold(page));
    }
    return least;
}

// Hardly any text comes out of them, and none costs much. ORVANE_TEST_COUNT: pages of each kind. What was read, and the
// most expensive pages, are kept in the folder ORVANE_LOST_PICTURES.
TEST(SlowDecoyPages, HardlyAnythingIsRead) {
    const char* folder = std::getenv("ORVANE_LOST_PICTURES");
    const int count = TestCount(10);
    const uint32_t seed = TestSeed(9);
    cv::setNumThreads(1);
    struct Request {
        const char* name;
        std::vector<const char*> formats;
    };
    for (const Request& request : std::vector<Request>{
             {"all formats", {"BF_ALL"}},
             {"linear codes", {"BF_ONED"}},
             {"rare linear codes", {"BF_TELEPEN", "BF_MSI_CODE", "BF_CODE_11", "BF_MATRIX_25"}},
         }) {
        const std::string settings = MakeSettingsFor(request.formats);
        PageReader reader(settings), readerAsItIs(WithoutInvertedPicture(settings));
        double costAsItIs = 0, costOfBoth = 0;
        for (const DecoyPage& decoy : GetDecoyPages()) {
            const double limit = GetLimit(decoy.name);
            std::mt19937 random(seed);
            double highest = 0, sum = 0;
            int texts = 0;
            for (int i = 0; i < count; ++i) {
                const cv::Mat page = DrawDecoyPage(decoy, {1152, 864}, random);
                std::vector<ReadCode> codes;
                const double cost = MeasureCost(readerAsItIs, page, limit, codes);
                costOfBoth += MeasureCost(reader, page, kMostWithInvertedPicture * cost, codes);
                costAsItIs += cost;
                sum += cost;
                highest = std::max(highest, cost);
                const std::string name = std::string(decoy.name) + ", " + request.name + " " + std::to_string(i);
                EXPECT_LT(cost, kMostOfOnePage) << name;
                // Nothing tells hatching from a pharmacode.
                if (decoy.name == std::string("line art")) {
                    std::erase_if(codes, [](const ReadCode& code) { return code.format == "PHARMACODE_ONE_TRACK"; });
                }
                for (const ReadCode& code : codes) {
                    ++texts;
                    std::printf("%s: %s '%s'\n", name.c_str(), code.format.c_str(), code.text.c_str());
                }
                if (folder && (!codes.empty() || cost > limit)) {
                    WritePicture(std::string(folder) + "/" + name + ".png", page);
                }
            }
            EXPECT_LE(texts, 2) << decoy.name << ", " << request.name;  // short ones, from stripes and dots
            EXPECT_LT(sum / count, limit) << decoy.name << ", " << request.name;
            std::printf("%-18s %-12s %4.0f thresholds, most %4.0f\n", request.name, decoy.name, sum / count, highest);
            std::fflush(stdout);
        }
        EXPECT_LT(costOfBoth, kMostWithInvertedPicture * costAsItIs) << request.name;
        std::printf("%-18s with the inverted picture %.2f times as much\n", request.name, costOfBoth / costAsItIs);
    }
}

}  // namespace
}  // namespace orvane::testing
