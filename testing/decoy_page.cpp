#include "testing/decoy_page.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <string>

namespace orvane::testing {
namespace {

constexpr int kPaperGrey = 235, kInkGrey = 25;

int Pick(std::mt19937& random, int least, int most) { return std::uniform_int_distribution(least, most)(random); }
double PickReal(std::mt19937& random, double least, double most) {
    return std::uniform_real_distribution(least, most)(random);
}

cv::Mat Blank(cv::Size size) { return cv::Mat(size, CV_8U, cv::Scalar(kPaperGrey)); }

std::string PickWord(const std::string& letters, int length, std::mt19937& random) {
    std::string word(length, ' ');
    for (char& c : word) c = letters[random() % letters.size()];
    return word;
}

const std::string kSmall = "abcdefghijklmnopqrstuvwxyz", kCapitals = "ABCDEFGHIJKLMNOPQRSTUVWXYZ",
                  kDigits = "0123456789", kUpright = "IlH1iEFTLN|!M";

cv::Mat DrawText(cv::Size size, std::mt19937& random) {
    constexpr int kFonts[] = {cv::FONT_HERSHEY_SIMPLEX,        cv::FONT_HERSHEY_PLAIN,
                              cv::FONT_HERSHEY_DUPLEX,         cv::FONT_HERSHEY_COMPLEX,
                              cv::FONT_HERSHEY_TRIPLEX,        cv::FONT_HERSHEY_SCRIPT_SIMPLEX,
                              cv::FONT_HERSHEY_SCRIPT_COMPLEX, cv::FONT_HERSHEY_COMPLEX | cv::FONT_ITALIC};
    cv::Mat page = Blank(size);
    for (int y = 20; y < size.height;) {
        const int font = kFonts[random() % std::size(kFonts)], height = Pick(random, 6, 70);
        const std::string* alphabets[] = {&kSmall, &kSmall, &kCapitals, &kDigits, &kUpright};
        const std::string& alphabet = *alphabets[random() % std::size(alphabets)];
        const int thickness = Pick(random, 1, std::max(1, height / 5));
        const double scale = cv::getFontScaleFromHeight(font, height, thickness);
        for (int lines = Pick(random, 1, 8); lines > 0; --lines) {
            y += height * 5 / 3 + 2;
            std::string line;
            for (int x = 0; x < size.width;) {
                line += PickWord(alphabet, Pick(random, 1, 9), random) + ' ';
                int base = 0;
                x = cv::getTextSize(line, font, scale, thickness, &base).width;
            }
            cv::putText(page, line, {Pick(random, 0, 40), y}, font, scale, kInkGrey, thickness, cv::LINE_AA);
        }
        y += height;
    }
    return page;
}

cv::Mat DrawTable(cv::Size size, std::mt19937& random) {
    cv::Mat page = Blank(size);
    const int width = Pick(random, 20, 120), height = Pick(random, 12, 50), line = Pick(random, 1, 3);
    const bool isFilled = random() % 4 != 0;
    for (int y = 20; y + height < size.height - 10; y += height) {
        for (int x = 20; x + width < size.width - 10; x += width) {
            cv::rectangle(page, {x, y, width + 1, height + 1}, kInkGrey, line);
            if (!isFilled) continue;
            const std::string number = PickWord(kDigits, Pick(random, 1, 6), random);
            const double scale = cv::getFontScaleFromHeight(cv::FONT_HERSHEY_SIMPLEX, std::max(5, height / 2));
            cv::putText(page(cv::Rect(x, y, width, height)), number, {3, height * 3 / 4}, cv::FONT_HERSHEY_SIMPLEX,
                        scale, kInkGrey, 1, cv::LINE_AA);
        }
    }
    return page;
}

cv::Mat DrawLineArt(cv::Size size, std::mt19937& random) {
    cv::Mat page = Blank(size);
    const auto point = [&] { return cv::Point(Pick(random, 0, size.width), Pick(random, 0, size.height)); };
    for (int shapes = Pick(random, 20, 150); shapes > 0; --shapes) {
        const int thickness = Pick(random, 1, 8), side = Pick(random, 5, 150);
        const cv::Point start = point();
        switch (random() % 5) {
            case 0:
                cv::line(page, start, point(), kInkGrey, thickness, cv::LINE_AA);
                break;
            case 1:
                cv::rectangle(page, start, start + cv::Point(side, Pick(random, 5, 150)), kInkGrey,
                              random() % 3 ? thickness : cv::FILLED);
                break;
            case 2:  // rings
                for (int r = side; r > 0; r -= 2 * thickness + 2)
                    cv::circle(page, start, r, kInkGrey, thickness, cv::LINE_AA);
                break;
            case 3:  // squares in squares
                for (int r = side; r > 0; r -= 2 * thickness + 1) {
                    cv::rectangle(page, start - cv::Point(r, r), start + cv::Point(r, r), kInkGrey, thickness);
                }
                break;
            default:  // hatching
                for (int k = 0; k < side; k += 2 * thickness + 1) {
                    cv::line(page, start + cv::Point(k, 0), start + cv::Point(k + side / 4, side), kInkGrey, thickness,
                             cv::LINE_AA);
                }
        }
    }
    return page;
}

cv::Mat Turn(const cv::Mat& page, std::mt19937& random) {
    if (random() % 2) return page;
    cv::Mat turned;
    const cv::Point2f centre(page.cols / 2.f, page.rows / 2.f);
    cv::warpAffine(page, turned, cv::getRotationMatrix2D(centre, PickReal(random, 0, 360), 1), page.size(),
                   cv::INTER_LINEAR, cv::BORDER_CONSTANT, kPaperGrey);
    return turned;
}

// Fences, rulers, zebra crossings, blinds.
cv::Mat DrawStripes(cv::Size size, std::mt19937& random) {
    cv::Mat page = Blank(size);
    for (int y = 10; y < size.height - 20;) {
        const int height = std::min(Pick(random, 10, 400), size.height - 10 - y);
        const double bar = PickReal(random, 1.5, 14), space = PickReal(random, 1.5, 14);
        for (double x = 20; x + bar < size.width - 20; x += bar + space) {
            const bool isTick = random() % 64 == 0;
            cv::rectangle(page, cv::Point(int(x), y),
                          cv::Point(int(x + bar) - 1, y + height - (isTick ? height / 4 : 1)), kInkGrey, cv::FILLED);
        }
        y += height + Pick(random, 4, 60);
    }
    return Turn(page, random);
}

// Bars of chance widths: books on a shelf, trees.
cv::Mat DrawUnevenBars(cv::Size size, std::mt19937& random) {
    cv::Mat page = Blank(size);
    for (int y = 10; y < size.height - 20;) {
        const int height = std::min(Pick(random, 20, 300), size.height - 10 - y);
        const int narrow = Pick(random, 2, 8), widest = Pick(random, 2, 5);
        const bool isAnyWidth = random() % 2;
        const auto width = [&] {
            return isAnyWidth ? Pick(random, 2, narrow * widest) : narrow * Pick(random, 1, widest);
        };
        for (int x = 20; x < size.width - 40;) {
            const int bar = width();
            cv::rectangle(page, {x, y, bar, height}, kInkGrey, cv::FILLED);
            x += bar + width();
        }
        y += height + Pick(random, 4, 60);
    }
    return Turn(page, random);
}

cv::Mat DrawTexture(cv::Size size, std::mt19937& random) {
    cv::Mat sum = cv::Mat::zeros(size, CV_32F), layer;
    for (int grain = Pick(random, 1, 4); grain < 200; grain *= Pick(random, 2, 4)) {
        cv::Mat noise(1 + size.height / grain / Pick(random, 1, 6), 1 + size.width / grain, CV_32F);
        cv::RNG(random()).fill(noise, cv::RNG::UNIFORM, 0, 1);
        cv::resize(noise, layer, size, 0, 0, cv::INTER_CUBIC);
        sum += layer * PickReal(random, 0.2, 1);
    }
    cv::Mat page;
    cv::normalize(sum, page, 0, 255, cv::NORM_MINMAX, CV_8U);
    return page;
}

// Keyboards, halftone, perforation.
cv::Mat DrawDots(cv::Size size, std::mt19937& random) {
    cv::Mat page = Blank(size);
    const int step = Pick(random, 4, 60), radius = std::max(1, int(step * PickReal(random, 0.2, 0.48)));
    const bool isSquare = random() % 2, isStaggered = random() % 2, isLettered = step > 30 && random() % 2;
    const double missing = random() % 2 ? 0 : PickReal(random, 0, 0.6);
    for (int row = 0, y = step; y < size.height - step; y += step, ++row) {
        for (int x = step + (isStaggered && row % 2 ? step / 2 : 0); x < size.width - step; x += step) {
            if (PickReal(random, 0, 1) < missing) continue;
            const cv::Point centre(x, y), corner(radius, radius);
            if (isSquare) {
                cv::rectangle(page, centre - corner, centre + corner, kInkGrey, isLettered ? 2 : cv::FILLED);
            } else {
                cv::circle(page, centre, radius, kInkGrey, isLettered ? 2 : cv::FILLED, cv::LINE_AA);
            }
            if (isLettered) {
                cv::putText(page, PickWord(kCapitals, 1, random), centre + cv::Point(-radius / 2, radius / 2),
                            cv::FONT_HERSHEY_SIMPLEX, radius / 22.0, kInkGrey, 1, cv::LINE_AA);
            }
        }
    }
    return Turn(page, random);
}

// Mosaics, crosswords, camouflage: modules that say nothing.
cv::Mat DrawMosaic(cv::Size size, std::mt19937& random) {
    const int module = Pick(random, 3, 20);
    cv::Mat modules(size.height / module, size.width / module, CV_8U), page;
    cv::RNG(random()).fill(modules, cv::RNG::UNIFORM, 0, 256);
    modules = modules < 256 * PickReal(random, 0.3, 0.7);
    cv::resize(modules, page, {}, module, module, cv::INTER_NEAREST);
    page.convertTo(page, CV_8U, (kPaperGrey - kInkGrey) / 255.0, kInkGrey);
    cv::Mat whole = Blank(size);
    page.copyTo(whole(cv::Rect({0, 0}, page.size())));
    return Turn(whole, random);
}

}  // namespace

const std::vector<DecoyPage>& GetDecoyPages() {
    static const std::vector<DecoyPage> pages{
        {"text", DrawText},
        {"table", DrawTable},
        {"line art", DrawLineArt},
        {"stripes", DrawStripes},
        {"uneven bars", DrawUnevenBars},
        {"texture", DrawTexture},
        {"dots", DrawDots},
        {"mosaic", DrawMosaic},
    };
    return pages;
}

cv::Mat DrawDecoyPage(const DecoyPage& decoy, cv::Size size, std::mt19937& random) {
    constexpr int kMostNoise = 5;
    cv::Mat page;
    decoy.draw(size, random).convertTo(page, CV_16S);
    cv::GaussianBlur(page, page, {}, PickReal(random, 0.3, 1.3));
    cv::Mat noise(size, CV_16S);
    cv::RNG(random()).fill(noise, cv::RNG::NORMAL, 0, Pick(random, 0, kMostNoise));
    page += noise;
    page.convertTo(page, CV_8U);
    return page;
}

}  // namespace orvane::testing
