/*
 * Decodes drawn symbols of many linear formats through DecodeLinear and checks what is read as
 * well as what has to be refused. A test draws a symbol or sets one up from bare element widths,
 * may damage its modules, renders it with some blur, noise and angle, wraps the picture in a
 * LinearZone and hands that to one of the two Decode helpers. Each call starts with fresh progress
 * and relay, so no reading leans on an earlier one. Several tests accept a missing result but not
 * a wrong one; some of them also count the readings, so that refusing everything doesn't pass.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <opencv2/imgproc.hpp>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "oned/oned_decoder.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using testing::LinearCode;

// The attempt holds plain pointers to the hints, the list and the specification. They live until
// DecodeLinear returns, and so has the caller's specification to.
OVRef<matrixcore::Result> Decode(testing::LinearZone& zone, uint64_t formats,
                                 LVX_BarcodeFormatSpecification& specification, bool mayLackEnds = false) {
    const std::vector<LVX_BarcodeFormatSpecification*> specifications{&specification};
    DecodeHints hints;
    hints.formats = formats;
    hints.specification = &specification;
    CodeAreaGroupInfo progress;
    LinearRelay relay;
    LinearAttempt attempt{&zone.area, zone.binary.get(), &specifications, &hints};
    attempt.noStartStop = mayLackEnds;
    return DecodeLinear(attempt, progress, relay);
}

OVRef<matrixcore::Result> Decode(testing::LinearZone& zone, uint64_t formats, int enableAddOnCode = 0) {
    LVX_BarcodeFormatSpecification specification;
    specification.enableAddOnCode = enableAddOnCode;
    return Decode(zone, formats, specification);
}

// From the printed symbol's top left corner on, whichever way it lies.
double LargestCornerDistance(const testing::Corners& truth, const matrixcore::Result& result) {
    double largest = 0;
    for (int i = 0; i < 4; ++i) {
        const cv::Point2f found(result.resultPoints[i]->getX(), result.resultPoints[i]->getY());
        largest = std::max(largest, cv::norm(truth[i] - found));
    }
    return largest;
}

// Every second picture upside down.
testing::Look MakeLook(double modulePixels, int picture, std::mt19937& random) {
    testing::Look look;
    look.modulePixels = modulePixels;
    look.blurModules = 0.3;
    look.noiseSigma = 6;
    // Even pictures lie within 1.5 degrees of upright, odd ones within 1.5 degrees of upside down.
    look.degrees = (picture % 2 == 0 ? 0 : 180) + std::uniform_real_distribution<>(-1.5, 1.5)(random);
    return look;
}

// Each code has to be read in both directions at three sizes. Text, direction and the number of
// elements have to be right in each picture, while a few corners may be off.
TEST(LinearDecoding, ZonesGiveTextAndCorners) {
    constexpr int kPictures = 4, kCornerTolerance = 2;  // modules
    std::mt19937 random(testing::TestSeed(1));
    for (double modulePixels : {2.0, 3.0, 5.0}) {
        int total = 0, misplaced = 0;
        for (const LinearCode& code : testing::GetLinearCodes()) {
            const testing::DrawnSymbol symbol = testing::DrawSymbol(code.request, 30);
            // Counted on the symbol itself, bars and spaces together, for comparison with the
            // module widths that the decoder reports.
            const size_t elements = testing::MeasureWidths(symbol, 1, 0, random).size();
            // Some codes are looked for by other formats than their own, so the format found below
            // only has to share a bit with the ones wanted.
            const uint64_t formats = code.requested != 0 ? code.requested : code.format;
            for (int i = 0; i < kPictures; ++i) {
                const testing::SymbolPicture picture =
                    testing::MakePicture(symbol, MakeLook(modulePixels, i, random), random);
                testing::LinearZone zone(picture);
                const OVRef<matrixcore::Result> result = Decode(zone, formats);
                ASSERT_TRUE(result) << code.name << " at " << modulePixels;
                EXPECT_EQ(result->text, code.text) << code.name;
                EXPECT_NE(result->format & formats, 0u) << code.name;
                // The odd pictures are the ones upside down, and the result has to say so.
                EXPECT_EQ(result->mirrored, i % 2 == 1) << code.name;
                EXPECT_EQ(result->moduleWidths.size(), elements) << code.name;
                if (LargestCornerDistance(picture.corners, *result) > kCornerTolerance * modulePixels) ++misplaced;
                ++total;
            }
        }
        // At most one picture in twenty may have a corner more than two modules away from the
        // print's.
        EXPECT_LE(misplaced, 0.05 * total) << modulePixels;
    }
}

struct Contents {
    const char* name;
    uint64_t format;
    testing::SymbolRequest request;  // without its data
    const char* alphabet;
    int shortest, longest;
};

// Draws characters of the alphabet at random. A length of 0 gives an empty text, which the add-on
// test at the end uses for codes without one.
std::string RandomText(const Contents& contents, std::mt19937& random) {
    const std::string alphabet = contents.alphabet;
    std::string text;
    const int length = std::uniform_int_distribution(contents.shortest, contents.longest)(random);
    while (static_cast<int>(text.size()) < length) text += alphabet[random() % alphabet.size()];
    // ITF encodes digits in pairs, so an odd length gets one more: 29 becomes 30.
    if (contents.format == BF_ITF && length % 2 == 1) text += '0';
    return text;
}

// Two demands at once: 98 of 100 texts of each kind have to be read at each size, and a wrong text
// may only come with a low confidence.
TEST(SlowLinearDecoding, NearlyAllTextsAreReadAndNoneWrongly) {
    static const char kDigits[] = "0123456789", kCapitals[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-. ",
                      kLetters[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-./";
    const std::vector<std::string> flat{"--guarddescent=0"};
    constexpr int kTexts = 100, kLeastConfidence = 30;
    std::mt19937 random(testing::TestSeed(1));
    for (const Contents& contents : std::vector<Contents>{
             {"Code 39", BF_CODE_39, {"8", "", {}}, kCapitals, 1, 25},
             {"Code 93", BF_CODE_93, {"25", "", {}}, kLetters, 1, 25},
             {"Code 128", BF_CODE_128, {"20", "", {}}, kLetters, 1, 30},
             {"Code 128, digits", BF_CODE_128, {"20", "", {}}, kDigits, 4, 30},
             {"Codabar", BF_CODABAR, {"18", "", {}}, kDigits, 3, 20},
             {"ITF", BF_ITF, {"3", "", {}}, kDigits, 4, 30},
             {"Industrial 2 of 5", BF_INDUSTRIAL_25, {"7", "", {}}, kDigits, 4, 20},
             {"EAN-13", BF_EAN_13, {"13", "", flat}, kDigits, 12, 12},
             {"EAN-8", BF_EAN_8, {"13", "", flat}, kDigits, 7, 7},
             {"UPC-A", BF_UPC_A, {"34", "", flat}, kDigits, 11, 11},
             {"UPC-E", BF_UPC_E, {"37", "", flat}, kDigits, 6, 6},
             {"MSI", BF_MSI_CODE, {"47", "", {"--vers=1"}}, kDigits, 3, 18},
         }) {
        constexpr double kModulePixels[] = {2, 3, 5};
        int read[3] = {};
        for (int i = 0; i < kTexts;) {
            const std::string text = RandomText(contents, random);
            testing::SymbolRequest request = contents.request;
            // Codabar needs a start and a stop character to be drawn. The comparison below looks
            // for the digits between them.
            request.data = contents.format == BF_CODABAR ? "A" + text + "B" : text;
            const testing::DrawnSymbol symbol = testing::DrawSymbol(request, 30);
            // The count stays where it is, so another text is drawn for the same place and the
            // shares below still refer to 100 symbols.
            if (symbol.modules.empty()) continue;  // not every six digits are a UPC-E code
            for (int size = 0; size < 3; ++size) {
                const testing::Look look = MakeLook(kModulePixels[size], i, random);
                testing::LinearZone zone(testing::MakePicture(symbol, look, random));
                const OVRef<matrixcore::Result> result = Decode(zone, contents.format);
                // A missing result isn't an error in itself, but it lowers the count that is
                // checked at the end.
                if (!result) continue;
                // Check digits follow the text, the number system goes before it.
                const bool isRight = result->text.find(text) <= 1;
                EXPECT_TRUE(isRight || result->getConfidence() < kLeastConfidence)
                    << contents.name << " " << text << ": " << result->text;
                if (isRight) ++read[size];
            }
            ++i;
        }
        for (int size = 0; size < 3; ++size) {
            EXPECT_GE(read[size], 0.98 * kTexts) << contents.name << " at " << kModulePixels[size];
        }
    }
}

// The add-on follows the code's text behind a hyphen, but only when it is enabled and printed. The
// two cases that lack one of these have to give the bare code.
TEST(LinearDecoding, AddOnsJoinTheTextOfTheirCode) {
    struct Case {
        const char* name;
        uint64_t format;
        const char *symbology, *data;
        int enabled;
        double degrees;
        const char* text;
    };
    for (const Case& c : std::vector<Case>{
             {"two digits", BF_EAN_13, "13", "590123412345+12", 1, 0, "5901234123457-12"},
             {"five digits", BF_EAN_13, "13", "590123412345+52495", 1, 0, "5901234123457-52495"},
             {"upside down", BF_EAN_13, "13", "590123412345+52495", 1, 180, "5901234123457-52495"},
             {"not wanted", BF_EAN_13, "13", "590123412345+12", 0, 0, "5901234123457"},
             {"UPC-E", BF_UPC_E, "37", "123456+12", 1, 0, "01234565-12"},
             {"without add-on", BF_EAN_13, "13", "590123412345", 1, 0, "5901234123457"},
         }) {
        std::mt19937 random(1);
        testing::Look look;
        look.modulePixels = 3;
        look.degrees = c.degrees;
        testing::LinearZone zone(
            testing::MakePicture(testing::DrawSymbol({c.symbology, c.data, {"--guarddescent=0"}}), look, random));
        const OVRef<matrixcore::Result> result = Decode(zone, c.format, c.enabled);
        ASSERT_TRUE(result) << c.name;
        EXPECT_EQ(result->text, c.text) << c.name;
        EXPECT_EQ(result->format, c.format) << c.name;
        // The hyphen belongs to the text alone; the raw bytes have to be free of it.
        const std::string digits(result->rawBytes->data(), result->rawBytes->data() + result->rawBytes->size());
        EXPECT_EQ(digits.find('-'), std::string::npos) << c.name;
    }
}

// Rows that lean run out of the add-on, whose bars are shorter, and some take its end for that of the code.
TEST(LinearDecoding, AddOnsAreFoundOnLeaningRows) {
    constexpr int kTexts = 100, kHeight = 40;
    std::mt19937 random(1);
    int found = 0;
    for (int i = 0; i < kTexts; ++i) {
        // The large offset keeps twelve digits, as a number has no leading zeros to print. The
        // add-on gets its five digits in the same way.
        const std::string digits = std::to_string(100000000000 + random() % 900000000000);
        const std::string addOn = std::to_string(10000 + random() % 90000);
        // No option flattens the guards here, so they keep the descent that the drawing gives
        // them, which matters to rows that lean by 3 degrees.
        testing::LinearZone zone(testing::MakePicture(testing::DrawSymbol({"13", digits + '+' + addOn, {}}, kHeight),
                                                      {.modulePixels = 2, .degrees = -3}, random));
        const OVRef<matrixcore::Result> result = Decode(zone, BF_EAN_13, 1);
        if (result && result->text.ends_with('-' + addOn)) ++found;
    }
    EXPECT_EQ(found, kTexts);
}

// The zone holds the add-on and the last digit of its code. Bars that resemble the start pattern don't make other
// digits.
TEST(LinearDecoding, AddOnsBeginAtTheirStartPattern) {
    // The last digit's 7 modules and the end guard's 3 make 10; with 12 and 20 the piece that is
    // kept is 42 columns wide.
    constexpr int kFromLastDigit = 10 + 12 + 20;  // modules: digit and guard, gap, add-on
    for (int addOn = 10; addOn < 100; ++addOn) {
        const std::string text = std::to_string(addOn);
        testing::DrawnSymbol symbol = testing::DrawSymbol({"34", "33385489001+" + text, {"--guarddescent=0"}});
        symbol.modules = symbol.modules.colRange(symbol.modules.cols - kFromLastDigit, symbol.modules.cols).clone();
        std::mt19937 random(1);
        testing::Look look;
        look.modulePixels = 3;
        testing::LinearZone zone(testing::MakePicture(symbol, look, random));
        const OVRef<matrixcore::Result> result = Decode(zone, kAddOnFormats, 1);
        // No result counts as right, since the piece may be refused. Other digits than the printed
        // ones may not come out.
        EXPECT_EQ(result ? result->text : text, text);
    }
}

// A threshold that is too high for the last bar makes it wider.
TEST(LinearDecoding, WideLastBarsMakeNoOtherAddOns) {
    // Five columns a module allow changes finer than a module: with two more columns the last bar
    // is 7 / 5 = 1.4 modules wide.
    constexpr int kFine = 5, kWider = 2;  // parts of a module
    int read = 0;
    for (int addOn = 10; addOn < 100; ++addOn) {
        const std::string text = std::to_string(addOn);
        testing::DrawnSymbol symbol = testing::DrawSymbol({"13", "590123412345+" + text, {"--guarddescent=0"}});
        cv::resize(symbol.modules, symbol.modules, {}, kFine, kFine, cv::INTER_NEAREST);
        cv::Mat& modules = symbol.modules;
        const int lastBar = modules.cols - kFine;
        // The bar's dark columns are copied over the light ones before it. When the last bar is
        // wider than a module, the columns before it are dark already and the symbol stays as it
        // was.
        modules.colRange(lastBar, lastBar + kWider).copyTo(modules.colRange(lastBar - kWider, lastBar));
        std::mt19937 random(1);
        // A column is now a fifth of a module, so 0.6 pixels for each of them make 3 pixels a
        // module.
        testing::LinearZone zone(testing::MakePicture(symbol, {.modulePixels = 3.0 / kFine}, random));
        // The area has to state the size of a whole module and not that of a fifth.
        zone.area.moduleSize = 3;
        const OVRef<matrixcore::Result> result = Decode(zone, BF_EAN_13, 1);
        const size_t separator = result ? result->text.find('-') : std::string::npos;
        if (separator == std::string::npos) continue;
        EXPECT_EQ(result->text.substr(separator + 1), text);
        ++read;
    }
    // More than half of the 90 add-ons have to be read, so refusing the widened bars altogether
    // isn't enough.
    EXPECT_GT(read, 45);
}

// Every row beside the code shows other digits, as a background may. No text is made up of them.
TEST(LinearDecoding, RowsThatDisagreeGiveNoAddOn) {
    constexpr int kHeight = 40, kAddOnModules = 20;
    const auto draw = [](int addOn) {
        const std::string data = "590123412345+" + std::to_string(addOn);
        return testing::DrawSymbol({"13", data, {"--guarddescent=0"}}, kHeight);
    };
    testing::DrawnSymbol symbol = draw(10);
    const auto addOnOf = [](const cv::Mat& row) { return row.colRange(row.cols - kAddOnModules, row.cols); };
    std::vector<cv::Mat> rows;
    // The even numbers from 10 to 98 give 45 rows. There have to be at least as many as the symbol
    // has, because the loop below takes another one for each of its rows.
    for (int addOn = 10; addOn < 100; addOn += 2) rows.push_back(draw(addOn).modules.row(kHeight / 2));
    std::mt19937 random(1);
    for (int picture = 0; picture < 30; ++picture) {
        std::shuffle(rows.begin(), rows.end(), random);
        // Only the last 20 columns are replaced, so the code to the left of them stays untouched.
        for (int y = 0; y < symbol.modules.rows; ++y) addOnOf(rows[y]).copyTo(addOnOf(symbol.modules.row(y)));
        testing::LinearZone zone(testing::MakePicture(symbol, MakeLook(3, 0, random), random));
        const OVRef<matrixcore::Result> result = Decode(zone, BF_EAN_13, 1);
        EXPECT_EQ(result ? result->text : "", "5901234123457") << picture;
    }
}

// Thresholds that make bars thicker or thinner leave narrow and wide elements of small modules nearly alike.
TEST(LinearDecoding, SmallCode11CharactersPassForNoOthers) {
    // Each seed draws the same digits for both thresholds, since the generator starts anew inside
    // the inner loop.
    for (unsigned seed : {3, 35, 50, 57}) {
        for (int threshold : {100, 160}) {
            std::mt19937 random(seed);
            std::string data;
            for (int i = 0; i < 7; ++i) data += static_cast<char>('0' + random() % 10);
            const testing::Look look = {.modulePixels = 2.5, .blurModules = 0.3, .noiseSigma = 4};
            testing::LinearZone zone(testing::MakePicture(testing::DrawSymbol({"1", data, {"--vers=1"}}), look, random),
                                     threshold);
            const OVRef<matrixcore::Result> result = Decode(zone, BF_CODE_11);
            // Check digits may follow, so only the first seven characters are compared. No result
            // is accepted as well.
            EXPECT_EQ(result ? result->text.substr(0, data.size()) : data, data) << threshold;
        }
    }
}

// Library labels have two pixels a module, and wide elements of two modules. A high threshold spreads the ink until a
// wide space is as narrow as the narrow bars.
TEST(LinearDecoding, SmallCodabarCharactersPassForNoOthers) {
    constexpr int kTexts = 50, kDigits = 14;
    std::mt19937 random(1);
    // The smaller modules go with the threshold that thickens the bars, the larger ones with the
    // middle of the grey scale.
    for (const auto& [modulePixels, threshold] : {std::pair{1.97, 160}, std::pair{2.2, 128}}) {
        for (int i = 0; i < kTexts; ++i) {
            std::string data;
            while (data.size() < kDigits) data += static_cast<char>('0' + random() % 10);
            const testing::DrawnSymbol symbol = testing::DrawSymbol({"18", "A" + data + "B", {}});
            testing::LinearZone zone(testing::MakePicture(symbol, {.modulePixels = modulePixels}, random), threshold);
            const OVRef<matrixcore::Result> result = Decode(zone, BF_CODABAR);
            // Here a missing result fails too, unlike in the Code 11 test above. The text comes
            // without the A and the B around the data.
            EXPECT_EQ(result ? result->text : "", data) << modulePixels;
        }
    }
}

// The start and the stop character are cut off the picture. The outermost characters of a Code 39 then take their
// place.
TEST(LinearDecoding, CodesWithoutStartAndStop) {
    struct Case {
        uint64_t format;
        const char *symbology, *data;
        // Example: a Code 39 character has 9 elements, and the gap beside it makes 10. Code 128
        // has no gaps, so 6 go for its start and 7 for its stop.
        int startElements, stopElements;  // with their gaps
        const char* text;
    };
    for (const Case& c : std::vector<Case>{{BF_CODE_39, "8", "CODE39", 10, 10, "CODE39"},
                                           {BF_CODABAR, "18", "A4015672B", 8, 8, "4015672"},
                                           {BF_CODABAR, "18", "A54061358B", 8, 8, "54061358"},
                                           {BF_MATRIX_25, "2", "57416299", 6, 6, "57416299"},
                                           {BF_CODE_11, "1", "85545652", 6, 6, "8554565219"},
                                           {BF_CODE_128, "20", "Hello", 6, 7, "Hello"},
                                           {BF_CODE_93, "25", "CODE93", 6, 7, "CODE93"},
                                           {BF_ITF, "3", "57416299", 4, 3, "57416299"},
                                           {BF_INDUSTRIAL_25, "7", "5741629", 6, 6, "5741629"}}) {
        std::mt19937 random(1);
        testing::DrawnSymbol symbol = testing::DrawSymbol({c.symbology, c.data, {}});
        const uint8_t* row = symbol.modules.ptr(0);
        // Walks over whole elements from one end: each round remembers the colour at x and moves
        // on until it changes. The result is the first column, seen from that end, of what
        // remains.
        const auto skip = [&](int x, int step) {
            for (int element = step > 0 ? c.startElements : c.stopElements; element > 0; --element) {
                for (const uint8_t colour = row[x]; row[x] == colour;) x += step;
            }
            return x;
        };
        // Coming from the right, the walk ends on the last column that is kept, hence the one more
        // for a range whose end is excluded.
        symbol.modules = symbol.modules.colRange(skip(0, 1), skip(symbol.modules.cols - 1, -1) + 1).clone();
        testing::LinearZone zone(testing::MakePicture(symbol, {}, random));
        LVX_BarcodeFormatSpecification specification;
        // The subset of a Code 128 is told by its start character; with that cut off, the
        // specification has to name it.
        specification.code128Subset = "B";
        const OVRef<matrixcore::Result> result = Decode(zone, c.format, specification, true);
        ASSERT_TRUE(result) << c.data;
        EXPECT_EQ(result->text, c.text);
    }
}

// Characters of a standard code between patterns of the user's own, which may have any length. Every element may be
// printed some modules too wide.
TEST(LinearDecoding, CodesWithOwnStartAndStop) {
    struct Case {
        const char *likeFormat, *symbology, *data, *subset;
        // For Code 39 and Codabar the gap beside the start or stop character isn't counted, unlike
        // in the test above. It stays between the own pattern and the data, which is why their
        // heads have an odd number of elements.
        int startElements, stopElements;  // that the own patterns replace
        const char *head, *tail;
        const char* text;
        int deviation = 0;
    };
    for (const Case& c : std::vector<Case>{
             {"BF_CODE_128", "20", "Hello, World", "B", 6, 7, "211214", "2331112", "Hello, World"},
             {"BF_CODE_128", "20", "Hello, World", "B", 6, 7, "12412111", "21112", "Hello, World"},
             {"BF_CODE_128", "20", "12345678", "C", 6, 7, "1241", "2111211", "12345678"},
             {"BF_CODE_93", "25", "CODE93", "", 6, 7, "1321", "22111", "CODE93"},
             {"BF_CODE_39", "8", "CODE39", "", 9, 9, "12112", "21112", "CODE39"},
             {"BF_CODABAR", "18", "A4015672B", "", 7, 7, "212", "12122", "4015672"},
             {"BF_ITF", "3", "01234567", "", 4, 3, "113131", "31113", "01234567"},
             {"BF_INDUSTRIAL_25", "7", "01234567", "", 6, 5, "3113", "1331", "01234567"},
             {"BF_CODE_128", "20", "Hello, World", "B", 6, 7, "211214", "2331112", "Hello, World", 1},
             {"BF_CODE_93", "25", "CODE93", "", 6, 7, "111141", "1111411", "CODE93", 2},
             {"BF_ITF", "3", "01234567", "", 4, 3, "1111", "311", "01234567", 2},
         }) {
        std::mt19937 random(1);
        // Industrial 2 of 5 carries its data in the bars, so its ratios name bars only. Example:
        // the head 3113 becomes 3 1 1 1 1 1 3 1.
        const bool isInBars = c.likeFormat == std::string("BF_INDUSTRIAL_25");  // with a thin space behind each
        const auto toElements = [isInBars](const std::string& ratio) {
            std::vector<int> elements;
            for (char digit : ratio) {
                elements.push_back(digit - '0');
                if (isInBars) elements.push_back(1);
            }
            return elements;
        };
        std::vector<int> elements = toElements(c.head), stop = toElements(c.tail);
        // The symbol ends with a bar, so the space behind the last one goes: 1331 becomes 1 1 3 1
        // 3 1 1.
        if (isInBars) stop.pop_back();
        const std::vector<int> standard =
            testing::MeasureWidths(testing::DrawSymbol({c.symbology, c.data, {}}), 1, 0, random);
        // The elements of the data come from a symbol drawn with its standard ends, which are left
        // out on both sides.
        elements.insert(elements.end(), standard.begin() + c.startElements, standard.end() - c.stopElements);
        elements.insert(elements.end(), stop.begin(), stop.end());

        // Bars and spaces grow alike. With 2, the head 1321 would become 3 5 4 3, while the
        // specification keeps the ratios as they were and names the deviation on its own.
        for (int& modules : elements) modules += c.deviation;

        LVX_BarcodeFormatSpecification specification;
        specification.SetBarcodeFormatIds(BF_NONSTANDARD_BARCODE);
        specification.standardFormat = c.likeFormat;
        specification.headModuleRatio = c.head;
        specification.tailModuleRatio = c.tail;
        specification.code128Subset = c.subset;
        specification.allModuleDeviation = c.deviation;
        // Upside down the stop pattern comes first, so the decoder has to recognise the own
        // patterns from both ends.
        for (double degrees : {0.0, 180.0}) {
            testing::Look look;
            look.degrees = degrees;
            testing::LinearZone zone(testing::MakePicture(testing::DrawElements(elements), look, random));
            const OVRef<matrixcore::Result> result = Decode(zone, BF_NONSTANDARD_BARCODE, specification);
            const std::string name = std::string(c.likeFormat) + " " + c.head;
            ASSERT_TRUE(result) << name << ", " << degrees << " degrees, wider by " << c.deviation;
            EXPECT_EQ(result->text, c.text) << name;
            EXPECT_EQ(result->format, BF_NONSTANDARD_BARCODE) << name;
            // The own patterns count among the elements of the result, not just the characters
            // between them.
            EXPECT_EQ(result->moduleWidths.size(), elements.size()) << name;
        }
    }
}

// Without its first bar a 4 of Matrix 2 of 5 reads as 5, a 1 with a filled space as 4, and no check digit tells.
TEST(LinearDecoding, RowsThatLostABarDontOutvoteWholeOnes) {
    // Bars and spaces in turn: six elements each for the start and the four digits, the last of
    // them a space, and five for the stop.
    const std::vector<int> elements{3, 1, 1, 1, 1, 1, 1, 3, 3, 1, 1, 1, 1, 1, 3, 1, 3, 1,  // start, 6, 4
                                    1, 3, 3, 1, 1, 1, 3, 1, 1, 1, 3, 1, 3, 1, 1, 1, 1};    // 6, 1, stop
    struct Case {
        // Element 12 is the first bar of the 4, which vanishes in white. Element 25 is the first
        // space of the 1, which black joins with the bars beside it to one of 3 + 1 + 1 = 5
        // modules.
        int element, colour, wholeRows;
        const char* text;
    };
    std::mt19937 random(1);
    for (const Case& c : std::vector<Case>{
             {12, 255, 8, "6461"},
             {12, 255, 12, "6461"},
             {12, 255, 20, "6461"},
             {25, 0, 8, "6461"},
             {25, 0, 2, ""},  // too few to read by
         }) {
        const int x = std::accumulate(elements.begin(), elements.begin() + c.element, 0);
        testing::DrawnSymbol symbol = testing::DrawElements(elements);
        // Both elements are one module wide. The damage reaches from the given row down to the
        // bottom, so only the rows above it show the code whole.
        symbol.modules(cv::Rect(x, c.wholeRows, 1, symbol.modules.rows - c.wholeRows)) = c.colour;
        testing::LinearZone zone(testing::MakePicture(symbol, {}, random));
        const OVRef<matrixcore::Result> result = Decode(zone, BF_MATRIX_25);
        EXPECT_EQ(result ? result->text : "", c.text) << c.element << " " << c.wholeRows;
    }
}

// The characters that are left join to a shorter text, and no check character tells.
TEST(LinearDecoding, CodesThatLostACharacterAreRefused) {
    constexpr int kCharacterModules = 12, kGapModules = 1;
    const std::string text = "AB12CD";
    std::mt19937 random(1);
    for (size_t lost = 0; lost <= text.size(); ++lost) {  // none in the end
        testing::DrawnSymbol symbol = testing::DrawSymbol({"8", text, {}});
        const int first = static_cast<int>(lost + 1) * (kCharacterModules + kGapModules);  // behind the start character
        // Character 0 covers columns 13 to 24, behind the start character's 12 modules and the
        // gap. White there leaves a wide space between whole characters.
        if (lost < text.size()) symbol.modules.colRange(first, first + kCharacterModules) = 255;
        testing::LinearZone zone(testing::MakePicture(symbol, {}, random));
        const OVRef<matrixcore::Result> result = Decode(zone, BF_CODE_39);
        EXPECT_EQ(result ? result->text : "", lost < text.size() ? "" : text) << lost;
    }
}

// Wide spaces of the code itself aren't taken for the gap before an add-on.
TEST(LinearDecoding, AddOnsAreFoundWhereTheyAre) {
    static const char kDigits[] = "0123456789";
    std::mt19937 random(testing::TestSeed(1));
    int read = 0, total = 0;
    for (int addOnDigits : {0, 2, 5}) {
        for (double modulePixels : {2.0, 3.0, 4.0}) {
            for (int i = 0; i < 12; ++i) {
                const std::string code = RandomText({"", BF_EAN_13, {}, kDigits, 12, 12}, random);
                const std::string addOn = RandomText({"", BF_EAN_13, {}, kDigits, addOnDigits, addOnDigits}, random);
                const std::string data = addOnDigits > 0 ? code + "+" + addOn : code;
                const testing::DrawnSymbol symbol = testing::DrawSymbol({"13", data, {"--guarddescent=0"}});
                testing::LinearZone zone(testing::MakePicture(symbol, MakeLook(modulePixels, i, random), random));
                const OVRef<matrixcore::Result> result = Decode(zone, BF_EAN_13, 1);
                ++total;
                if (!result) continue;
                const size_t separator = result->text.find('-');
                const std::string found = separator == std::string::npos ? "" : result->text.substr(separator + 1);
                EXPECT_EQ(result->text.substr(0, 12), code);
                // An add-on may be missed but not misread. For a code without one this allows no
                // add-on at all.
                EXPECT_TRUE(found.empty() || found == addOn) << data << ": " << result->text;
                // Without an add-on both texts are empty, so a code that rightly shows none counts
                // as read.
                if (found == addOn) ++read;
            }
        }
    }
    // Of the 3 * 3 * 12 = 108 pictures at least 106 have to be right.
    EXPECT_GE(read, 0.98 * total);
}

}  // namespace
}  // namespace orvane::lvx
