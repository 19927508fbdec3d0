/*
 * Draws symbols with the program zint and places them on a page through a 3 x 3 transform from
 * modules to page pixels. DrawSymbol yields the modules cropped to their ink, PageDrawer::Add
 * samples them through the transform and darkens the page, and Finish puts blur, uneven light and
 * noise on a copy. MakePicture runs these steps for one symbol on a page sized to fit. Random
 * numbers come from the caller's generator, so a picture depends on the seed and on the order of
 * calls.
 */
#include "testing/symbol_picture.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <opencv2/imgproc.hpp>

#include "testing/png_files.h"
#include "testing/program_run.h"

namespace orvane::testing {
namespace {

// Each pixel is the mean of this many by this many samples, as a sensor's is of the light that falls on it.
constexpr int kSamplesPerSide = 4;

cv::Mat Shift(double x, double y) { return (cv::Mat_<double>(3, 3) << 1, 0, x, 0, 1, y, 0, 0, 1); }
cv::Mat Scale(double factor) { return (cv::Mat_<double>(3, 3) << factor, 0, 0, 0, factor, 0, 0, 0, 1); }

// The division matters under perspective, where the third coordinate differs from 1.
cv::Point2f Map(const cv::Mat& transform, double x, double y) {
    const cv::Mat mapped = transform * (cv::Mat_<double>(3, 1) << x, y, 1);
    return {static_cast<float>(mapped.at<double>(0) / mapped.at<double>(2)),
            static_cast<float>(mapped.at<double>(1) / mapped.at<double>(2))};
}

// Rectangle of `columns` x `rows` modules -> page, its centre on `centre`.
cv::Mat ModulesToPage(int columns, int rows, const Look& look, cv::Point2f centre, std::mt19937& random) {
    // The product below works from right to left: the symbol's middle goes to the origin, then
    // come shear, turn with scale, and the move to `centre`. With 21 x 21 modules of 4 pixels and
    // no turn, module corner (0, 0) lands 42 pixels left of and above the centre.
    const double turn = look.degrees * CV_PI / 180;
    const double c = std::cos(turn) * look.modulePixels, s = std::sin(turn) * look.modulePixels;
    const cv::Mat turnAndScale = (cv::Mat_<double>(3, 3) << c, -s, centre.x, s, c, centre.y, 0, 0, 1);
    const cv::Mat shear = (cv::Mat_<double>(3, 3) << 1, look.shear, 0, 0, 1, 0, 0, 0, 1);
    const cv::Mat plain = turnAndScale * shear * Shift(-columns / 2.0, -rows / 2.0);
    if (look.perspective <= 0) return plain;

    std::uniform_real_distribution<float> share(-1, 1);
    // In page pixels: a perspective of 0.1 on 21 x 21 modules of 4 pixels lets each corner move up
    // to 8.4 pixels along x and along y.
    const float reach = static_cast<float>(look.perspective * std::min(columns, rows) * look.modulePixels);
    std::array<cv::Point2f, 4> from{cv::Point2f(0, 0), cv::Point2f(columns, 0), cv::Point2f(columns, rows),
                                    cv::Point2f(0, rows)};
    std::array<cv::Point2f, 4> to;
    for (int i = 0; i < 4; ++i) {
        to[i] = Map(plain, from[i].x, from[i].y) + cv::Point2f(share(random) * reach, share(random) * reach);
    }
    return cv::getPerspectiveTransform(from.data(), to.data());
}

// Four corners are enough, since the transform keeps straight edges straight.
cv::Rect BoundsOf(const cv::Mat& transform, double left, double top, double right, double bottom) {
    const std::vector<cv::Point2f> corners{Map(transform, left, top), Map(transform, right, top),
                                           Map(transform, right, bottom), Map(transform, left, bottom)};
    return cv::boundingRect(corners);
}

cv::Mat WithMargin(const cv::Mat& modules, int margin) {
    cv::Mat out;
    cv::copyMakeBorder(modules, out, margin, margin, margin, margin, cv::BORDER_CONSTANT, 255);
    return out;
}

}  // namespace

DrawnSymbol DrawSymbol(const SymbolRequest& request, int barHeight) {
    // At this scale a module is one pixel wide, which all later arithmetic in modules relies on.
    std::vector<std::string> words{"-b",
                                   request.symbology,
                                   "--direct",
                                   "--filetype=PNG",
                                   "--scale=0.5",
                                   "--notext",
                                   "--height=" + std::to_string(barHeight)};
    words.insert(words.end(), request.options.begin(), request.options.end());
    words.insert(words.end(), {"-d", request.data});

    DrawnSymbol symbol;
    const ProgramOutput encoder = RunProgram("zint", words);
    constexpr int kFirstError = 5;  // below are warnings: the symbol was drawn all the same
    if (encoder.exitCode >= 0 && encoder.exitCode < kFirstError) symbol.modules = DecodePng(encoder.output);
    // Covers a refusal, a negative exit code and a picture that can't be decoded; `error` is then
    // never empty.
    if (symbol.modules.empty()) {
        symbol.error = encoder.messages.empty() ? "no picture" : encoder.messages;
        return symbol;
    }
    cv::Mat ink;
    cv::findNonZero(symbol.modules < 128, ink);
    // Cropping puts module (0, 0) at the outer corner of the ink, so that the corners computed
    // later are those of the symbol. A picture without ink stays whole.
    if (!ink.empty()) symbol.modules = symbol.modules(cv::boundingRect(ink)).clone();
    return symbol;
}

SymbolRequest WithOtherText(SymbolRequest request, std::mt19937& random) {
    std::string& data = request.data;
    // Text in front of the first ']' stays as it is. If a leading '[' is never closed, find gives
    // npos and nothing changes.
    for (size_t i = data[0] == '[' ? data.find(']') : 0; i < data.size(); ++i) {
        char& c = data[i];
        // A zero stays and no other digit becomes one, so numbers keep their length and their
        // leading zeros.
        if (c >= '1' && c <= '9') c = static_cast<char>('1' + random() % 9);
        if (c >= 'a' && c <= 'z') c = static_cast<char>('a' + random() % 26);
    }
    return request;
}

PageDrawer::PageDrawer(int width, int height, int paper) : mPage(height, width, CV_8U, cv::Scalar(paper)) {}

// The sampling matrix runs backwards, from sample to module. The centre of sample 0 lies at 0.5,
// which is 0.125 of a page pixel; the area's origin is added, the inverse transform leads to the
// modules, and the last half is taken off to count in pixel centres again.
Corners PageDrawer::Add(const DrawnSymbol& symbol, const Look& look, cv::Point2f centre, std::mt19937& random) {
    const int columns = symbol.modules.cols, rows = symbol.modules.rows;
    cv::Mat toPage = ModulesToPage(columns, rows, look, centre, random);
    // Taken before the margin changes the transform, and not clipped to the page.
    const Corners corners{Map(toPage, 0, 0), Map(toPage, columns, 0), Map(toPage, columns, rows), Map(toPage, 0, rows)};
    cv::Mat modules = symbol.modules;
    // Only the content is flipped, the corners stay: the symbol's own left edge then lies between
    // corners 1 and 2.
    if (look.mirrored) cv::flip(symbol.modules, modules, 1);

    const int margin = 1;  // so that the symbol's own edge is mixed with paper
    modules = WithMargin(modules, margin);
    // The margin moved the old module (0, 0) to (1, 1); this shift brings it back to its place on
    // the page.
    toPage = toPage * Shift(-margin, -margin);
    cv::Rect area = BoundsOf(toPage, 0, 0, modules.cols, modules.rows);
    // One pixel more on each side catches pixels that are partly covered. What lies off the page
    // is cut away.
    area = cv::Rect(area.x - 1, area.y - 1, area.width + 2, area.height + 2) & cv::Rect(cv::Point(), mPage.size());
    if (area.empty()) return corners;

    // The warp counts in pixel centres, the transform in pixel borders.
    const cv::Mat sampleToModule =
        Shift(-0.5, -0.5) * toPage.inv() * Shift(area.x, area.y) * Scale(1.0 / kSamplesPerSide) * Shift(0.5, 0.5);
    cv::Mat samples, light;
    // The matrix already leads from output to input, hence the inverse flag. Nearest keeps each
    // sample at pure ink or paper; mixing is left to the resize.
    cv::warpPerspective(modules, samples, sampleToModule, area.size() * kSamplesPerSide,
                        cv::INTER_NEAREST | cv::WARP_INVERSE_MAP, cv::BORDER_CONSTANT, 255);
    // Averages each block of 4 x 4 samples: with 4 of 16 dark, the pixel is 191, which the next
    // line maps to 181 for a look of 20 and 235.
    cv::resize(samples, light, area.size(), 0, 0, cv::INTER_AREA);
    light.convertTo(light, CV_8U, (look.light - look.dark) / 255.0, look.dark);
    cv::Mat target = mPage(area);
    // The darker value wins, so a symbol's paper never wipes out ink already there. `target` is a
    // view, so this writes into the page.
    cv::min(target, light, target);
    return corners;
}

void PageDrawer::AddTextBlock(cv::Rect area, int lineHeight, std::mt19937& random) {
    std::uniform_int_distribution<int> letter('a', 'z'), length(2, 9);
    const double size = lineHeight / 32.0;
    const int thickness = std::max(1, lineHeight / 16);
    for (int y = area.y + lineHeight; y <= area.y + area.height; y += lineHeight) {
        std::string line;
        int width = 0, baseline = 0;
        // Ends at the first word that would reach the area's width; that word is dropped.
        while (width < area.width) {
            std::string word(length(random), ' ');
            for (char& c : word) c = static_cast<char>(letter(random));
            const std::string longer = line.empty() ? word : line + ' ' + word;
            width = cv::getTextSize(longer, cv::FONT_HERSHEY_COMPLEX, size, thickness, &baseline).width;
            if (width < area.width) line = longer;
        }
        cv::putText(mPage, line, {area.x, y - lineHeight / 4}, cv::FONT_HERSHEY_COMPLEX, size, 30, thickness,
                    cv::LINE_AA);
    }
}

cv::Mat PageDrawer::Finish(double blurSigma, double lightFallOff, double noiseSigma, std::mt19937& random) const {
    cv::Mat page;
    // Floats put off rounding and clamping to the last conversion. Noise comes after blur, which
    // would smooth it away.
    mPage.convertTo(page, CV_32F);
    if (blurSigma > 0) cv::GaussianBlur(page, page, {}, blurSigma);
    if (lightFallOff > 0) {
        for (int y = 0; y < page.rows; ++y) {
            float* row = page.ptr<float>(y);
            for (int x = 0; x < page.cols; ++x) {
                // The loss grows along the diagonal, from nothing at the top left: with a fall-off
                // of 0.4, the middle loses 0.2.
                row[x] *= static_cast<float>(1 - lightFallOff * (x + y) / (page.cols + page.rows));
            }
        }
    }
    if (noiseSigma > 0) {
        cv::Mat noise(page.size(), CV_32F);
        cv::RNG(random()).fill(noise, cv::RNG::NORMAL, 0, noiseSigma);
        page += noise;
    }
    page.convertTo(page, CV_8U);
    return page;
}

SymbolPicture MakePicture(const DrawnSymbol& symbol, const Look& look, std::mt19937& random) {
    const int columns = symbol.modules.cols, rows = symbol.modules.rows;
    // Adds room for the corners' shifts: 10 modules and a perspective of 0.1 on 21 modules make
    // 12.1.
    const double margin = look.marginModules + look.perspective * std::min(columns, rows);
    std::mt19937 unused;
    Look flat = look;
    flat.perspective = 0;
    const cv::Rect bounds =
        BoundsOf(ModulesToPage(columns, rows, flat, {}, unused), -margin, -margin, columns + margin, rows + margin);

    PageDrawer page(bounds.width, bounds.height, look.light);
    SymbolPicture picture;
    // The bounds were measured around a centre at the origin. If they start at (-82, -82), a
    // centre at (82, 82) moves them to the page's top left.
    picture.corners = page.Add(symbol, look, cv::Point2f(-bounds.x, -bounds.y), random);
    picture.modulePixels = look.modulePixels;
    picture.image = page.Finish(look.blurModules * look.modulePixels, look.lightFallOff, look.noiseSigma, random);
    return picture;
}

void WritePicture(const std::string& path, const cv::Mat& image) {
    if (!WritePng(path, image)) std::fprintf(stderr, "can't write %s\n", path.c_str());
}

double LargestCornerDistance(const Corners& truth, const Corners& found) {
    double best = std::numeric_limits<double>::max();
    for (int start = 0; start < 4; ++start) {
        // A step of 3 is one step back modulo 4: from 0 it visits 0, 3, 2, 1, the other winding.
        for (int step : {1, 3}) {
            double largest = 0;
            for (int i = 0; i < 4; ++i) {
                largest = std::max(largest, cv::norm(truth[i] - found[(start + i * step) % 4]));
            }
            best = std::min(best, largest);
        }
    }
    return best;
}

uint32_t TestSeed(uint32_t standard) {
    const char* wanted = std::getenv("ORVANE_TEST_SEED");
    // Text that isn't a number gives seed 0, not the standard one.
    const uint32_t seed = wanted ? static_cast<uint32_t>(std::strtoul(wanted, nullptr, 10)) : standard;
    std::printf("ORVANE_TEST_SEED=%u\n", seed);
    std::fflush(stdout);  // also when the test crashes
    return seed;
}

int TestCount(int standard) {
    const char* wanted = std::getenv("ORVANE_TEST_COUNT");
    return wanted ? std::max(1, std::atoi(wanted)) : standard;
}

}  // namespace orvane::testing
