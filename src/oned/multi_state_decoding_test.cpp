/*
 * Draws postal codes and two-track pharmacodes as small binary pictures and checks what is read
 * from them. The picture tests go through DrawCode, which turns a symbol request into a picture
 * with a matching code area, and then through DecodeMultiStateCode, directly or by way of Decode.
 * The later tests need no picture: they hand bar states straight to the Intelligent Mail and
 * Australia Post decoders, or bar extents to the classifier. No state is shared between tests.
 */
#include <gtest/gtest.h>

#include "oned/postal/four_state_standards.h"
#include "oned/postal/multi_state_entry.h"
#include "platform/imaging/ink.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// A binary picture and the place of the code in its pixel coordinates. Both are held by reference,
// so a test can still draw into the picture before it is decoded.
struct Zone {
    OVRef<OVMatrix> binary;
    OVRef<LVX_CodeArea> area;
};

// The code alone with some paper, as it is cut out of its page.
Zone DrawCode(const SymbolRequest& request, double modulePixels, bool isUpsideDown, int spread = 0,
              bool hasMarksBeside = false) {
    DrawnSymbol symbol = DrawSymbol(request);
    EXPECT_FALSE(symbol.modules.empty()) << symbol.error;
    if (hasMarksBeside) {  // as high as the code, and as far from it as its bars from each other
        // The white column goes on first and the black one after it, so one empty module parts
        // each mark from the code.
        for (const uint8_t colour : {255, 0}) {
            cv::copyMakeBorder(symbol.modules, symbol.modules, 0, 0, 1, 1, cv::BORDER_CONSTANT, colour);
        }
    }
    cv::Mat picture;
    cv::resize(symbol.modules, picture, {}, modulePixels, modulePixels, cv::INTER_NEAREST);
    // Ink is black here, so erosion, which takes the darkest neighbour, widens it; a spread of 0
    // gives a kernel of one pixel and changes nothing. The paper is added only afterwards, so ink
    // at the picture's edge can't grow outwards and the corners set below still enclose it.
    cv::erode(picture, picture, cv::Mat::ones(1, 1 + spread, CV_8U));  // by that much the ink widens the bars
    if (isUpsideDown) cv::rotate(picture, picture, cv::ROTATE_180);
    cv::copyMakeBorder(picture, picture, 2, 2, 10, 10, cv::BORDER_CONSTANT, 255);
    Zone zone{ToOVMatrix(255 - picture), MakeOVRefOfObject<LVX_CodeArea>(picture.cols, picture.rows)};
    // The corners are the outermost pixels of the code itself. With 10 columns of paper on either
    // side, a code 100 pixels wide makes 120 columns and right = 109.
    const int right = picture.cols - 11, bottom = picture.rows - 3;
    zone.area->SetVertices({OVPoint_<int>{10, 2}, {right, 2}, {right, bottom}, {10, bottom}});
    zone.area->moduleSize = static_cast<float>(modulePixels);
    // The angle stays 0 for a code drawn upside down too, so the decoder has to find that out from
    // the bars.
    zone.area->angle = 0;
    return zone;
}

// The result stays empty when nothing is read, which the tests take as a refusal.
OVRef<matrixcore::Result> Decode(const Zone& zone, uint64_t formats,
                                 const std::vector<LVX_BarcodeFormatSpecification*>* specifications = nullptr) {
    DecodeHints hints;
    hints.formats = formats;
    hints.specifications = specifications;
    OVRef<matrixcore::Result> result;
    DecodeMultiStateCode(result, 0, zone.area.get(), zone.binary.get(), &hints);
    return result;
}

TEST(MultiStateDecoding, ReadsEveryKindUprightAndUpsideDown) {
    struct Case {
        const char* name;
        SymbolRequest request;
        uint64_t format;
        std::string text;
        // False where the bars make a valid code from either end, so that both readings have to be
        // returned.
        bool tellsItsTop = true;
    };
    // The postal formats are asked for together, so the format has to be recognised as well as the
    // text. Check digits are part of the expected text: 1+2+3+4+5 = 15 needs 5 more to reach a
    // multiple of ten, hence 123455.
    for (const Case& c : std::vector<Case>{
             {"POSTNET of a ZIP code", {"40", "12345", {}}, BF_POSTNET, "123455"},
             {"POSTNET with delivery point", {"40", "12345678901", {}}, BF_POSTNET, "123456789014"},
             {"PLANET", {"82", "12345678901", {}}, BF_PLANET, "123456789014"},
             {"Intelligent Mail",
              {"85", "01234567094987654321-01234567891", {}},
              BF_USPSINTELLIGENTMAIL,
              "0123456709498765432101234567891"},
             {"Intelligent Mail without routing code",
              {"85", "01234567094987654321", {}},
              BF_USPSINTELLIGENTMAIL,
              "01234567094987654321"},
             {"Australia Post", {"63", "96184209", {}}, BF_AUSTRALIANPOST, "11,96184209,"},
             {"Australia Post with letters", {"63", "96184209AbC12", {}}, BF_AUSTRALIANPOST, "59,96184209AbC12,"},
             {"Royal Mail", {"70", "SN34RD1A", {}}, BF_RM4SCC, "SN34RD1A"},
             {"KIX", {"90", "2500GG30250", {}}, BF_KIX, "2500GG30250", false},
             {"two-track pharmacode", {"53", "29876543", {}}, BF_PHARMACODE_TWO_TRACK, "29876543", false},
         }) {
        for (const double modulePixels : {2.0, 3.0, 6.0}) {
            for (const bool isUpsideDown : {false, true}) {
                const auto result = Decode(DrawCode(c.request, modulePixels, isUpsideDown), kPostalFormats);
                ASSERT_TRUE(result) << c.name << " at " << modulePixels << (isUpsideDown ? ", upside down" : "");
                EXPECT_EQ(result->format, c.format) << c.name;
                // The main result follows the bars as they lie in the picture, so for a turned
                // code the printed text is found in the attached one.
                const bool isOther = isUpsideDown && !c.tellsItsTop;
                ASSERT_EQ(result->attachedObjects.size(), c.tellsItsTop ? 0u : 1u) << c.name;
                if (!c.tellsItsTop) {  // it begins at the other end
                    const matrixcore::Result& other = *result->attachedObjects[0];
                    EXPECT_EQ(other.orientation, (result->orientation + 180) % 360) << c.name;
                    EXPECT_EQ(other.resultPoints[0]->getX(), result->resultPoints[2]->getX()) << c.name;
                }
                const std::string& text = isOther ? result->attachedObjects[0]->text : result->text;
                EXPECT_TRUE(text.starts_with(c.text)) << c.name << ": " << text;
                // An expected text that ends in a comma is only a beginning, behind which the
                // decoder may add more. Other texts have to match in full.
                EXPECT_TRUE(c.text.ends_with(',') || text == c.text) << c.name << ": " << text;
            }
        }
    }
}

// A KIX code can be read from either end, and here the pattern decides: 2500, GG and 30250 fit it,
// so that reading has to come first whichever way the code lies. The other one stays attached.
TEST(MultiStateDecoding, TheWantedPatternTellsTheTopOfKixCodes) {
    LVX_BarcodeFormatSpecification specification;
    specification.SetBarcodeFormatIds(BF_KIX);
    specification.barcodeTextRegExPattern = "[0-9]{4}[A-Z]{2}[0-9]+";
    const std::vector<LVX_BarcodeFormatSpecification*> specifications{&specification};
    for (const bool isUpsideDown : {false, true}) {
        const auto result = Decode(DrawCode({"90", "2500GG30250", {}}, 3, isUpsideDown), BF_KIX, &specifications);
        ASSERT_TRUE(result);
        EXPECT_EQ(result->text, "2500GG30250") << isUpsideDown;
        EXPECT_EQ(result->attachedObjects.size(), 1u);
    }
}

// At 6 pixels a module, a spread of 2 widens a bar inside the code by a third of a module, at the
// expense of the spaces beside it.
TEST(MultiStateDecoding, ReadsTwoTracksHoweverMuchInkSpreads) {
    for (const char* value : {"14955883", "10964731", "48169158"}) {  // as many bars above as below, and wide gaps
        for (const int spread : {0, 1, 2}) {
            const auto result = Decode(DrawCode({"53", value, {}}, 6, false, spread), kPostalFormats);
            ASSERT_TRUE(result) << value << ", " << spread;
            EXPECT_EQ(result->text, value) << spread;
        }
    }
}

// Bars that other print could resemble are refused unless short pharmacodes are asked for, and the
// fence even then. A two-track value sums powers of three times 1, 2 or 3, where 3 is a bar in
// both tracks: 363 = 3 * (81 + 27 + 9 + 3 + 1) is five such bars, while 500 has bars of each kind.
TEST(MultiStateDecoding, TwoTracksThatLookLikeLettersAreOnlyReadOnRequest) {
    struct Case {
        const char* value;
        bool isRead, isReadOnRequest;
    };
    for (const Case& c : std::vector<Case>{{"251", false, true},   // one bar in both tracks, as in "hill" upside down
                                           {"363", false, false},  // all bars in both: a fence
                                           {"4956", false, true},  // no bar in the upper track alone, as in POSTNET
                                           {"500", true, true}}) {
        const Zone zone = DrawCode({"53", c.value, {}}, 4, false);
        for (const bool readsShort : {false, true}) {
            DecodeHints hints;
            hints.formats = kPostalFormats;
            hints.readsShortPharmacodes = readsShort;
            OVRef<matrixcore::Result> result;
            DecodeMultiStateCode(result, 0, zone.area.get(), zone.binary.get(), &hints);
            // An empty string stands for no result, so refusals and readings share one comparison.
            EXPECT_EQ(result ? result->text : "", (readsShort ? c.isReadOnRequest : c.isRead) ? c.value : "");
        }
    }
}

// The marks are as tall as the frame bars of POSTNET, so the decoder has to find out which tall
// bar begins the code. Only the beginning of the text is compared because a check digit follows
// the nine digits.
TEST(MultiStateDecoding, ReadsTwoStateCodesWithAMarkAtEitherEnd) {
    for (const char* digits : {"12345678", "87654321", "10293847", "99110022", "53535353", "70707070"}) {
        const SymbolRequest request{"40", digits + std::string("1"), {}};
        const auto result = Decode(DrawCode(request, 4, false, 0, true), BF_POSTNET);
        ASSERT_TRUE(result) << digits;
        EXPECT_TRUE(result->text.starts_with(request.data)) << digits;
    }
}

TEST(MultiStateDecoding, ReadsRoyalMailBetweenTheLinesOfATable) {
    // Four empty pixels part the lines from the code, which keeps them within the 10 columns of
    // paper from DrawCode: the left one is at column 10 - 4 - 1 = 5.
    constexpr int kModule = 2, kGap = 2 * kModule;
    for (const bool isUpsideDown : {false, true}) {
        const Zone zone = DrawCode({"70", "QLZO6QE", {}}, kModule, isUpsideDown);
        const OVQuadPoints& corners = zone.area->GetVertices();
        // The lines also cross the paper above and below, so they are taller than the bars of the
        // code.
        for (int y = 0; y < zone.binary->GetRows(); ++y) {
            uint8_t* row = zone.binary->ptr(y);
            row[corners[0].x - kGap - 1] = row[corners[1].x + kGap + 1] = kInk;
        }
        const auto result = Decode(zone, kPostalFormats);
        ASSERT_TRUE(result) << isUpsideDown;
        EXPECT_EQ(result->text, "QLZO6QE") << isUpsideDown;
    }
}

TEST(MultiStateDecoding, ReadsNothingButWhatIsWanted) {
    // This code is readable at this size when POSTNET is wanted, so its refusal comes from the
    // formats alone.
    const Zone postnet = DrawCode({"40", "12345", {}}, 3, false);
    EXPECT_FALSE(Decode(postnet, BF_PLANET | BF_KIX));
    EXPECT_FALSE(Decode(DrawCode({"90", "2500G", {}}, 3, false), kPostalFormats));  // less than a postcode
    EXPECT_FALSE(Decode(DrawCode({"20", "ORDINARY", {}}, 3, false), kPostalFormats));
}

// F full, A ascender, D descender, T neither.
BarStates BarsOf(const std::string& letters) {
    // The position of a letter is used as its state, so this string has to keep the order of the
    // FourState values. A full bar counts as ascender and descender at once.
    const std::string order = "FADT";
    BarStates bars;
    for (const char letter : letters) {
        const int state = static_cast<int>(order.find(letter));
        bars.push_back(
            {state, state == FS_FULL || state == FS_ASCENDER, state == FS_FULL || state == FS_DESCENDER, 100});
    }
    return bars;
}

TEST(IntelligentMail, PublishedExamplesAndDamage) {
    struct Case {
        const char *name, *bars, *text;
    };
    const std::string tracking = "01234567094987654321";
    for (const Case& c : std::vector<Case>{
             {"no routing code", "ATTFATTDTTADTAATTDTDTATTDAFDDFADFDFTFFFFFTATFAAAATDFFTDAADFTFDTDT", ""},
             {"5 digits", "DTTAFADDTTFTDTFTFDTDDADADAFADFATDDFTAAAFDTTADFAAATDFDTDFADDDTDFFT", "01234"},
             {"9 digits", "ADFTTAFDTTTTFATTADTAAATFTFTATDAAAFDDADATATDTDTTDFDTDATADADTDFFTFA", "012345678"},
             {"11 digits", "AADTFFDFTDADTAADAATFDTDDAAADDTDTTDAFADADDDTFFFDDTTTADFAAADFTDAADA", "01234567891"},
         }) {
        BarStates bars = BarsOf(c.bars);
        std::string text;
        bool isUpsideDown = false;
        ASSERT_TRUE(LVXUSPSIntelligentMailDecoder().DecodeStates(text, bars, {}, isUpsideDown)) << c.name;
        EXPECT_EQ(text, tracking + c.text) << c.name;
        EXPECT_FALSE(isUpsideDown) << c.name;
        bars = BarsOf(c.bars);
        // Only the flag is turned over while the state of the bar stays as it was, so the refusal
        // relies on the decoder reading the flags. One wrong bar has to be enough.
        bars[7].ascender = !bars[7].ascender;
        EXPECT_FALSE(LVXUSPSIntelligentMailDecoder().DecodeStates(text, bars, {}, isUpsideDown)) << c.name;
    }
    // The number of bars is right for the format, but such a fence is no code.
    BarStates full = BarsOf(std::string(65, 'F'));
    std::string text;
    bool isUpsideDown = false;
    EXPECT_FALSE(LVXUSPSIntelligentMailDecoder().DecodeStates(text, full, {}, isUpsideDown));
}

// One in a hundred random bars is corrected to some code; only what a printer writes may count.
TEST(AustraliaPost, RandomBarsGiveNoDigitsThatNobodyPrints) {
    // Bars 2 to 21 form ten pairs of one digit each. The digit 9 is written as a tracker and a
    // full bar, and no other digit begins with a tracker.
    constexpr int kTries = 20000, kBars = 37, kFirstDigit = 2, kPastDigits = 22;
    std::mt19937 random(TestSeed(4));
    int accepted = 0;
    for (int i = 0; i < kTries; ++i) {
        BarStates bars(kBars);
        for (BarStateRecord& bar : bars) bar.state = static_cast<int>(random() % 4);
        std::string text;
        bool isUpsideDown = false;
        if (!LVXAustralianPostDecoder().DecodeStates(text, bars, {}, isUpsideDown)) continue;
        ++accepted;
        for (int bar = kFirstDigit; bar < kPastDigits; bar += 2) {
            EXPECT_TRUE(bars[bar].state != FS_TRACKER || bars[bar + 1].state == FS_FULL) << text;
        }
    }
    // Without an accepted sample the loop would have checked nothing; at one in a hundred, about
    // 200 are to be expected.
    EXPECT_GT(accepted, 0);
}

// An extent is a top and a height, so {12, 20} reaches from 12 to 32. The last arguments of the
// call are the tolerance, 4, and the height of the code, 40. {2, 30} also ends at 32 but begins 10
// higher than its tracker neighbour, which makes it an ascender. {14, 27} is off by 2 at the top
// and 1 at the bottom and keeps its neighbour's state. {30, 40} is full by its height, although it
// lies lower than its neighbour.
TEST(FourStateBars, AreToldByTheirNeighbours) {
    struct Case {
        const char* name;
        FourState neighbour;
        BarExtent extent, bar;
        int expected;  // -1 = none
    };
    for (const Case& c : std::vector<Case>{
             {"both ends drawn in", FS_FULL, {2, 40}, {12, 20}, FS_TRACKER},
             {"a tracker can't shrink", FS_TRACKER, {12, 20}, {18, 10}, -1},
             {"top rises", FS_TRACKER, {12, 20}, {2, 30}, FS_ASCENDER},
             {"bottom falls", FS_TRACKER, {12, 20}, {12, 30}, FS_DESCENDER},
             {"as high as the code", FS_TRACKER, {12, 20}, {30, 40}, FS_FULL},
             {"alike within the tolerance", FS_DESCENDER, {12, 30}, {14, 27}, FS_DESCENDER},
         }) {
        const auto state = ClassifyBarAgainstNeighbour(c.neighbour, c.extent, c.bar, 4, 40);
        EXPECT_EQ(state ? *state : -1, c.expected) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
