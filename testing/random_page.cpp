/*
 * Draws one random test picture in two steps: DrawContents chooses between plain shades, noise,
 * texture, stripes and codes, then DrawRandomPage damages the result up to four times and
 * sometimes gives it colour. Every choice here draws from the caller's generator, so adding,
 * dropping or moving a draw changes all pages that follow from the same seed. Up to the final
 * colouring the picture has one 8-bit channel, which the damage code relies on.
 */
#include "testing/random_page.h"

#include <iterator>
#include <map>
#include <opencv2/imgproc.hpp>

#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

// lowest can be returned, highest is the open end of the range.
double Pick(std::mt19937& random, double lowest, double highest) {
    return std::uniform_real_distribution<double>(lowest, highest)(random);
}
// Both ends can be returned, so lowest must not be above highest.
int PickWhole(std::mt19937& random, int lowest, int highest) {
    return std::uniform_int_distribution<int>(lowest, highest)(random);
}
// True once in count calls on average; count must not be 0.
bool IsOneOf(std::mt19937& random, int count) { return random() % count == 0; }

struct Sample {
    const char* symbology;  // the encoder's number
    const char* data;
};
// PickSymbol chooses a line, not a symbology, so one with several lines is drawn more often. Such
// lines differ in their data, which leads to other sizes or add-ons.
constexpr Sample kSamples[] = {
    {"8", "CODE 39"},
    {"9", "Code 39"},
    {"129", "01234567"},
    {"20", "Code 128 / 0123456789"},
    {"25", "CODE 93"},
    {"18", "A0123456789B"},
    {"3", "0123456789"},
    {"89", "1234567890123"},
    {"7", "01234567"},
    {"2", "01234567"},
    {"13", "590123412345"},
    {"13", "590123412345+12"},
    {"13", "590123412345+54"},
    {"13", "1234567"},
    {"34", "01234567890"},
    {"37", "0123456"},
    {"47", "0123456"},
    {"1", "0123-4567"},
    {"32", "Telepen"},
    {"87", "0123456789"},
    {"29", "0950110153001"},
    {"30", "0950110153001"},
    {"31", "[01]09501101530010[10]AB12"},
    {"79", "0950110153001"},
    {"80", "0950110153001"},
    {"81", "[01]09501101530010[10]AB12"},
    {"51", "1234"},
    {"53", "123456"},
    {"40", "012345678"},
    {"82", "01234567890"},
    {"85", "01234567094987654321"},
    {"63", "12345678"},
    {"70", "LE28HS9Z"},
    {"90", "2500GG30250"},
    {"58", "1"},
    {"58", "A QR code of middle size that tells something, 0123456789 and so on"},
    {"97", "12345"},
    {"97", "Micro QR"},
    {"71", "DataMatrix"},
    {"71", "A DataMatrix that is large enough for several regions: 0123456789 0123456789 0123456789 0123456789"},
    {"55", "PDF417 with some text, 0123456789"},
    {"84", "MicroPDF417"},
    {"92", "Aztec"},
    {"92", "A larger Aztec code with a reference grid, 0123456789 0123456789 0123456789 0123456789 0123456789"},
    {"128", "42"},
    {"57", "MaxiCode"},
    {"115", "DotCode 0123456789"},
};

// The encoder runs once for each sample.
const DrawnSymbol& PickSymbol(std::mt19937& random) {
    // Lives as long as the program. A map keeps its elements in place when it grows, so the
    // references handed out earlier stay valid.
    static std::map<size_t, DrawnSymbol> drawn;
    // Drawn before the lookup, so a known sample uses up as many random numbers as a new one.
    const size_t index = random() % std::size(kSamples);
    const auto known = drawn.find(index);
    if (known != drawn.end()) return known->second;
    return drawn[index] = DrawSymbol({kSamples[index].symbology, kSamples[index].data, {}});
}

// Every other code is easy to read, so that the road is walked to its end.
Look PickLook(std::mt19937& random) {
    Look look;
    look.modulePixels = Pick(random, 2.5, 8);
    // Half of the codes lie at 0, 90, 180 or 270 degrees, the others at any angle.
    look.degrees = IsOneOf(random, 2) ? 90 * (random() % 4) : Pick(random, 0, 360);
    if (IsOneOf(random, 2)) return look;
    // Replaces the moderate size in one of three harder looks, down to half a pixel a module,
    // where bars run into each other.
    if (IsOneOf(random, 3)) look.modulePixels = Pick(random, 0.5, 30);
    look.perspective = IsOneOf(random, 2) ? Pick(random, 0, 0.25) : 0;
    look.shear = IsOneOf(random, 4) ? Pick(random, -0.5, 0.5) : 0;
    look.marginModules = IsOneOf(random, 3) ? Pick(random, -6, 3) : 10;  // below 0 the code is cut off
    look.mirrored = IsOneOf(random, 4);
    look.blurModules = IsOneOf(random, 2) ? Pick(random, 0, 1.2) : 0;
    look.lightFallOff = IsOneOf(random, 3) ? Pick(random, 0, 0.9) : 0;
    look.noiseSigma = IsOneOf(random, 2) ? Pick(random, 0, 40) : 0;
    return look;
}

// In pixels, for the longer side of a single code with its margin, before it is turned.
constexpr double kLargestSide = 2500;

cv::Mat DrawOneCode(std::mt19937& random) {
    const DrawnSymbol& symbol = PickSymbol(random);
    Look look = PickLook(random);
    // The 20 make room for 10 margin modules on both sides, the widest margin PickLook sets. A
    // symbol of 80 modules counts as 100, so its modules get at most 25 pixels.
    const double modules = std::max(symbol.modules.cols, symbol.modules.rows) + 20;
    look.modulePixels = std::min(look.modulePixels, kLargestSide / modules);
    return MakePicture(symbol, look, random).image;
}

cv::Mat DrawManyCodes(std::mt19937& random) {
    const cv::Size size(PickWhole(random, 200, 2000), PickWhole(random, 200, 1600));
    PageDrawer page(size.width, size.height);
    for (int codes = PickWhole(random, 1, 12); codes > 0; --codes) {
        // The centre may lie right at the border or on another code, so codes can be cut off or
        // overlap.
        const cv::Point2f centre(Pick(random, 0, size.width), Pick(random, 0, size.height));
        page.Add(PickSymbol(random), PickLook(random), centre, random);
    }
    for (int blocks = random() % 4; blocks > 0; --blocks) {
        const cv::Point start(random() % size.width, random() % size.height);
        page.AddTextBlock({start, size}, PickWhole(random, 8, 60), random);
    }
    return page.Finish(Pick(random, 0, 2), Pick(random, 0, 0.5), Pick(random, 0, 15), random);
}

cv::Mat DrawNoise(cv::Size size, std::mt19937& random) {
    cv::Mat noise(size, CV_8U);
    // The upper bound is exclusive, so values go from 0 to 255. The caller's generator gives just
    // one number as the seed, whatever the size.
    cv::RNG(random()).fill(noise, cv::RNG::UNIFORM, 0, 256);
    return noise;
}

// Grain of several sizes, as wood, fabric or leaves show it.
cv::Mat DrawTexture(cv::Size size, std::mt19937& random) {
    // Summed as floats, because several layers together exceed what 8 bits hold.
    cv::Mat sum = cv::Mat::zeros(size, CV_32F), layer;
    // Each round is coarser by a factor of 2 to 4. A picture of one pixel skips the loop and comes
    // out black.
    for (int grain = 1; grain < std::max(size.width, size.height); grain *= PickWhole(random, 2, 4)) {
        // The added 1 keeps at least one grain when a side is shorter than the grain. The second
        // divisor stretches grains downwards: at 100 by 100 pixels, grain 8 and divisor 4 there
        // are 13 columns but only 4 rows.
        const cv::Size grains(1 + size.width / grain, 1 + size.height / PickWhole(random, 1, 4) / grain);
        cv::resize(DrawNoise(grains, random), layer, size, 0, 0, cv::INTER_LINEAR);
        layer.convertTo(layer, CV_32F);
        sum += layer * Pick(random, 0, 1);
    }
    // The weights are random, so the sum has no fixed range until it is spread over 0 to 255.
    cv::normalize(sum, sum, 0, 255, cv::NORM_MINMAX);
    sum.convertTo(sum, CV_8U);
    return sum;
}

// Bars, or squares when both directions have a period, also of random widths.
cv::Mat DrawStripes(cv::Size size, std::mt19937& random) {
    // Runs of 0 and 255 take turns, beginning with 0. With narrow at 3 and widest at 2 each run is
    // 3 or 6 long; with widest at 1 all are equal. The last run may pass length, and the surplus
    // is not used.
    const auto makeProfile = [&random](int length) {
        std::vector<uint8_t> profile;
        const int narrow = PickWhole(random, 1, 12), widest = PickWhole(random, 1, 4);
        while (static_cast<int>(profile.size()) < length) {
            const uint8_t value = profile.empty() || profile.back() ? 0 : 255;
            profile.insert(profile.end(), narrow * PickWhole(random, 1, widest), value);
        }
        return profile;
    };
    const std::vector<uint8_t> columns = makeProfile(size.width), rows = makeProfile(size.height);
    const bool isGrid = IsOneOf(random, 2);
    cv::Mat stripes(size, CV_8U);
    for (int y = 0; y < size.height; ++y) {
        // XOR with 255 inverts the columns in every other band of rows, which makes a chequered
        // pattern; XOR with 0 leaves plain bars.
        for (int x = 0; x < size.width; ++x) stripes.at<uint8_t>(y, x) = columns[x] ^ (isGrid ? rows[y] : 0);
    }
    if (IsOneOf(random, 2)) {
        const cv::Point2f centre(size.width / 2.f, size.height / 2.f);
        cv::warpAffine(stripes.clone(), stripes, cv::getRotationMatrix2D(centre, Pick(random, 0, 360), 1), size);
    }
    return stripes;
}

// The limit is chosen anew for each side, so tiny sides are frequent and long, thin strips occur.
// No side is ever 0, as the remainders taken by PickPart and PickPoint need it.
cv::Size PickSize(std::mt19937& random) {
    static constexpr int kLongest[] = {4, 20, 100, 600, 2000};
    const auto pickSide = [&] { return PickWhole(random, 1, kLongest[random() % std::size(kLongest)]); };
    return {pickSide(), pickSide()};
}

cv::Mat DrawContents(std::mt19937& random) {
    // Of twelve numbers, six give a single code, two a page of codes and one each the four kinds
    // without codes.
    switch (random() % 12) {
        case 0:
            return cv::Mat(PickSize(random), CV_8U, cv::Scalar(random() % 256));
        case 1:
            return DrawNoise(PickSize(random), random);
        case 2:
            return DrawTexture(PickSize(random), random);
        case 3:
            return DrawStripes(PickSize(random), random);
        case 4:
        case 5:
            return DrawManyCodes(random);
        default:
            return DrawOneCode(random);
    }
}

// The part lies inside and has at least one pixel: left is at most width - 1, so one column or
// more remains. size must not be empty.
cv::Rect PickPart(cv::Size size, std::mt19937& random) {
    const int left = random() % size.width, top = random() % size.height;
    return {left, top, PickWhole(random, 1, size.width - left), PickWhole(random, 1, size.height - top)};
}

cv::Point PickPoint(cv::Size size, std::mt19937& random) {
    return {static_cast<int>(random() % size.width), static_cast<int>(random() % size.height)};
}

void DamageOnce(cv::Mat& page, std::mt19937& random) {
    // Read anew on each call, because cutting and stretching change the size for the damage that
    // follows.
    const cv::Size size = page.size();
    const cv::Scalar shade(random() % 256);
    switch (random() % 9) {
        case 0:
            page = page(PickPart(size, random)).clone();
            break;
        case 1:
            // The overlap of two parts; when they don't meet it is empty and the page stays as it
            // is.
            page(PickPart(size, random) & PickPart(size, random)) = shade;
            break;
        case 2:
            cv::line(page, PickPoint(size, random), PickPoint(size, random), shade, PickWhole(random, 1, 12));
            break;
        case 3:
            cv::circle(page, PickPoint(size, random), PickWhole(random, 1, 60), shade, cv::FILLED);
            break;
        case 4:
            cv::bitwise_not(page, page);
            break;
        case 5:
            // Changes contrast and brightness. Results are held within 0 to 255: grey 40 times 3
            // plus 150 is 270 and becomes 255.
            page.convertTo(page, CV_8U, Pick(random, 0.05, 3), Pick(random, -100, 150));
            break;
        case 6: {
            const cv::Rect from = PickPart(size, random), to = PickPart(size, random);
            cv::Mat copy;
            // Goes through a separate picture, since the two parts may overlap and differ in size.
            cv::resize(page(from), copy, to.size());
            copy.copyTo(page(to));
            break;
        }
        case 7: {
            // A side of 3 pixels times 0.2 would round down to 0, hence the lower limit of 1.
            const cv::Size stretched(std::max<int>(1, size.width * Pick(random, 0.2, 1.6)),
                                     std::max<int>(1, size.height * Pick(random, 0.2, 1.6)));
            cv::resize(page.clone(), page, stretched, 0, 0, IsOneOf(random, 2) ? cv::INTER_NEAREST : cv::INTER_LINEAR);
            break;
        }
        case 8: {
            const cv::Mat grain = DrawNoise(size, random);
            // Both steps share one grain picture. Black takes values below 59 at most and white
            // those above 196 at least, so no pixel is hit twice, and each takes up to 59 of 256
            // pixels.
            page.setTo(0, grain < random() % 60);
            page.setTo(255, grain > 255 - random() % 60);
            break;
        }
    }
}

}  // namespace

cv::Mat DrawRandomPage(std::mt19937& random) {
    cv::Mat page = DrawContents(random);
    if (page.empty()) return cv::Mat(1, 1, CV_8U, cv::Scalar(0));  // the code was cut off as a whole
    // Half of the pages get no damage at all, the others 0 to 4 in a row, each working on the
    // result of the one before.
    for (int damages = IsOneOf(random, 2) ? 0 : random() % 5; damages > 0; --damages) DamageOnce(page, random);
    if (!IsOneOf(random, 4)) return page;
    cv::Mat colour;
    // Different weights for the channels give a tint; green keeps the full page, and the last
    // channel may vanish almost wholly.
    cv::merge(std::vector<cv::Mat>{page * 0.8, page, page * Pick(random, 0, 1)}, colour);
    return colour;
}

}  // namespace orvane::testing
