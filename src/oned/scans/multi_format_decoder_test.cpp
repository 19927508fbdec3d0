#include "oned/scans/multi_format_decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <random>

#include "oned/oned_decoder.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

using Entries = std::vector<FormatDecodeStat>;
using Specifications = std::vector<LVX_BarcodeFormatSpecification*>;

int BestConfidence(const FormatDecodeStat& entry) { return std::max(entry.confidences[0], entry.confidences[1]); }

Entries ScoreZoneBy(const Specifications& specifications, testing::LinearZone& zone, uint64_t requested,
                    uint32_t groups) {
    Entries entries;
    bool isBanded = false;
    DecodeOnedMultiFormat(entries, {&zone.area, zone.binary}, {}, &specifications,
                          BarcodeFormatContainer(static_cast<int>(groups)), requested, isBanded);
    return entries;
}

Entries ScoreZone(testing::LinearZone& zone, const LVX_BarcodeFormatSpecification& settings,
                  uint64_t requested = BF_ONED, uint32_t groups = BFG_LINEAR) {
    LVX_BarcodeFormatSpecification specification = settings;
    return ScoreZoneBy({&specification}, zone, requested, groups);
}

const FormatDecodeStat* FindEntry(const Entries& entries, uint64_t format) {
    const auto entry =
        std::find_if(entries.begin(), entries.end(), [=](const FormatDecodeStat& e) { return e.format == format; });
    return entry == entries.end() ? nullptr : &*entry;
}

testing::SymbolPicture DrawZone(const testing::DrawnSymbol& symbol, double modulePixels, double degrees) {
    std::mt19937 random(1);
    testing::Look look;
    look.modulePixels = modulePixels;
    look.degrees = degrees;
    look.blurModules = 0.3;
    return testing::MakePicture(symbol, look, random);
}

// Without the paper above and below: a zone ends where its code does.
testing::SymbolPicture CutToHeight(testing::SymbolPicture picture) {
    const auto [top, bottom] = std::minmax_element(picture.corners.begin(), picture.corners.end(),
                                                   [](cv::Point2f a, cv::Point2f b) { return a.y < b.y; });
    const int first = static_cast<int>(top->y), last = static_cast<int>(bottom->y);
    picture.image = picture.image.rowRange(first, last + 1).clone();
    for (cv::Point2f& corner : picture.corners) corner.y -= static_cast<float>(first);
    return picture;
}

// EAN and UPC codes begin with the same guard: which of them it is shows when they are decoded.
bool IsRight(uint64_t found, uint64_t format) {
    return (found & format) || ((found & kEanUpcFormats) && (format & kEanUpcFormats));
}

TEST(MultiFormatDecoder, TheRightFormatComesFirst) {
    constexpr int kZonesOfCode = 20;
    std::mt19937 random(testing::TestSeed(1));
    std::uniform_real_distribution<> turn(-1.5, 1.5), size(2, 6);
    int zones = 0, right = 0;
    for (const testing::LinearCode& code : testing::PlainLinearCodes()) {
        const testing::DrawnSymbol symbol = testing::DrawSymbol(code.request, 30);
        for (int i = 0; i < kZonesOfCode; ++i) {
            const double modulePixels = size(random), degrees = i % 2 * 180 + turn(random);
            testing::LinearZone zone(CutToHeight(DrawZone(symbol, modulePixels, degrees)));
            Entries entries = ScoreZone(zone, {});
            std::erase_if(entries, [](const FormatDecodeStat& entry) { return entry.format == kAddOnFormats; });
            const auto first = std::max_element(entries.begin(), entries.end(), [](const auto& a, const auto& b) {
                return BestConfidence(a) < BestConfidence(b);
            });
            ++zones;
            if (IsRight(first->format, code.format)) {
                ++right;
            } else {
                std::printf("%s, %g pixels: %llx\n", code.name, modulePixels,
                            static_cast<unsigned long long>(first->format));
            }
        }
    }
    EXPECT_GE(right, 0.98 * zones) << right << " of " << zones;
}

TEST(MultiFormatDecoder, FamiliesHoldTheirFormats) {
    const testing::DrawnSymbol blank{cv::Mat(30, 100, CV_8U, cv::Scalar(255)), {}};
    testing::LinearZone zone(DrawZone(blank, 2, 0));
    struct Case {
        uint32_t groups;
        uint64_t requested;
        size_t entries;
    };
    for (const Case& c : std::vector<Case>{
             {BFG_LINEAR, BF_ONED, 14}, {BFG_DATABAR, BF_GS1_DATABAR, 5}, {BFG_LINEAR | BFG_DATABAR, BF_ONED, 18}}) {
        const Entries entries = ScoreZone(zone, {}, c.requested, c.groups);
        EXPECT_EQ(entries.size(), c.entries);
        for (const FormatDecodeStat& entry : entries) {
            // Rows that agree on no finders may be those of a stacked code.
            EXPECT_LE(BestConfidence(entry), entry.format == BF_GS1_DATABAR_EXPANDED_STACKED ? 10 : 0) << entry.format;
        }
    }
}

TEST(MultiFormatDecoder, GuardsFarApartMakeNoEanCode) {
    const cv::Mat code = testing::DrawSymbol({"13", "590123412345", {"--guarddescent=0"}}, 30).modules;
    const cv::Mat space(code.rows, 1, CV_8U, cv::Scalar(255));
    cv::Mat two;
    cv::hconcat(std::vector<cv::Mat>{code, space, code}, two);
    for (const cv::Mat& modules : {code, two}) {
        testing::LinearZone zone(DrawZone({modules, {}}, 4, 0));
        const Entries entries = ScoreZone(zone, {});
        const bool isLikely = std::any_of(entries.begin(), entries.end(), [](const FormatDecodeStat& entry) {
            return (entry.format & kEanUpcAFormats) && BestConfidence(entry) > 0;
        });
        EXPECT_EQ(isLikely, modules.cols == code.cols);
    }
}

TEST(MultiFormatDecoder, SureFormatsRuleOutOthers) {
    const auto score = [](const char* symbology, const char* text) {
        testing::LinearZone zone(DrawZone(testing::DrawSymbol({symbology, text, {}}, 30), 4, 0));
        return ScoreZone(zone, {});
    };
    const Entries code128 = score("20", "Hello, World 42");
    for (size_t i = 3; i < code128.size(); ++i) {
        EXPECT_EQ(code128[i].confidences[0], -1) << code128[i].format;
        EXPECT_EQ(code128[i].confidences[1], -1) << code128[i].format;
    }

    // EAN and UPC codes are taken for Code 93, so they stay as likely; what isn't in question stays open.
    const Entries code93 = score("25", "Code 93 abc");
    const FormatDecodeStat& sure = *FindEntry(code93, BF_CODE_93);
    EXPECT_GT(sure.confidences[0], 80);
    EXPECT_EQ(FindEntry(code93, BF_UPC_E)->confidences[0], sure.confidences[0]);
    EXPECT_EQ(FindEntry(code93, kEanUpcAFormats)->confidences[0], sure.confidences[0]);
    EXPECT_EQ(FindEntry(code93, BF_CODE_128)->confidences[0], -1);
    EXPECT_EQ(FindEntry(code93, BF_TELEPEN)->confidences[0], 0);

    // So are ITF codes whose outermost digits look like its start and stop.
    EXPECT_GT(FindEntry(score("3", "1675580755"), BF_ITF)->confidences[0], 60);
}

TEST(MultiFormatDecoder, CodesWithoutStartAndStopAreMarkedWhereAllowed) {
    struct Case {
        uint64_t format;
        const char *symbology, *data;
        int startModules, stopModules;
    };
    for (const Case& c : std::vector<Case>{{BF_CODE_39, "8", "ABC1234567", 13, 13},
                                           {BF_ITF, "3", "974857631582", 4, 5},
                                           {BF_ITF, "3", "78309200972687", 4, 5}}) {
        testing::DrawnSymbol symbol = testing::DrawSymbol({c.symbology, c.data, {}}, 30);
        symbol.modules = symbol.modules.colRange(c.startModules, symbol.modules.cols - c.stopModules).clone();
        for (int required : {0, 1}) {
            testing::LinearZone zone(DrawZone(symbol, 4, 0));
            LVX_BarcodeFormatSpecification specification;
            specification.requireStartStopChars = required;
            const Entries entries = ScoreZone(zone, specification);
            const FormatDecodeStat& entry = *FindEntry(entries, c.format);
            EXPECT_EQ(entry.noStartStop, required == 0) << c.data;
            EXPECT_EQ(entry.confidences[0] > 60, required == 0) << c.data << ": " << entry.confidences[0];
        }
    }
}

// Print stands five modules from the code.
TEST(MultiFormatDecoder, EveryFormatHasItsOwnQuietZone) {
    constexpr int kGap = 5, kPrint = 12;  // modules
    testing::DrawnSymbol symbol = testing::DrawSymbol({"20", "Hello, World 42", {}}, 30);
    cv::Mat print(symbol.modules.rows, kGap + kPrint, CV_8U, cv::Scalar(255));
    for (int x = kGap; x < kGap + kPrint; x += 4) print.colRange(x, x + 2).setTo(0);
    cv::hconcat(symbol.modules, print, symbol.modules);
    const auto score = [&symbol](int quietZone) {
        testing::LinearZone zone(DrawZone(symbol, 4, 0));
        LVX_BarcodeFormatSpecification code39, code128;
        code39.SetBarcodeFormatIds(BF_CODE_39);
        code39.minQuietZoneWidth = 10;
        code128.SetBarcodeFormatIds(BF_CODE_128);
        code128.minQuietZoneWidth = quietZone;
        const Entries entries = ScoreZoneBy({&code39, &code128}, zone, BF_ONED, BFG_LINEAR);
        return BestConfidence(*FindEntry(entries, BF_CODE_128));
    };
    EXPECT_GT(score(0), 80);
    EXPECT_LT(score(10), 80);
}

TEST(MultiFormatDecoder, PharmacodesAreFoundByTheirSpaces) {
    testing::LinearZone zone(DrawZone(testing::DrawSymbol({"51", "117480", {}}, 30), 4, 0));
    const Entries entries = ScoreZone(zone, {}, BF_ONED | BF_PHARMACODE_ONE_TRACK);
    ASSERT_TRUE(FindEntry(entries, BF_PHARMACODE_ONE_TRACK));
    EXPECT_EQ(FindEntry(entries, BF_PHARMACODE_ONE_TRACK)->confidences[0], 100);

    testing::LinearZone other(DrawZone(testing::DrawSymbol({"3", "1234", {}}, 30), 4, 0));
    EXPECT_FALSE(FindEntry(ScoreZone(other, {}, BF_ONED | BF_PHARMACODE_ONE_TRACK), BF_PHARMACODE_ONE_TRACK));
}

TEST(MultiFormatDecoder, NonstandardBarcodesAreScoredWhereDescribed) {
    for (const char* likeFormat : {"BF_CODE_93", ""}) {
        testing::LinearZone zone(DrawZone(testing::DrawSymbol({"25", "Code 93 abc", {}}, 30), 4, 0));
        LVX_BarcodeFormatSpecification specification;
        specification.SetBarcodeFormatIds(BF_NONSTANDARD_BARCODE);
        specification.standardFormat = likeFormat;
        specification.headModuleRatio = "111141";
        const Entries entries = ScoreZone(zone, specification, BF_NONSTANDARD_BARCODE);
        const FormatDecodeStat* entry = FindEntry(entries, BF_NONSTANDARD_BARCODE);
        ASSERT_EQ(entry != nullptr, *likeFormat != 0);
        if (entry) {
            EXPECT_GT(entry->confidences[0], 80);
        }
        EXPECT_NE(FindEntry(entries, kAddOnFormats), nullptr);
    }
}

TEST(MultiFormatDecoder, CodesPrintedTooWideAreScoredInBothDirections) {
    std::mt19937 random(1);
    for (double degrees : {0.0, 180.0}) {
        std::vector<int> modules = testing::MeasureWidths(testing::DrawSymbol({"3", "40211742", {}}), 1, 0, random);
        for (int& count : modules) count += 2;
        testing::LinearZone zone(DrawZone(testing::DrawElements(modules), 4, degrees));
        LVX_BarcodeFormatSpecification specification;
        specification.SetBarcodeFormatIds(BF_NONSTANDARD_BARCODE);
        specification.standardFormat = "BF_ITF";
        specification.headModuleRatio = "1111";
        specification.tailModuleRatio = "311";
        specification.allModuleDeviation = 2;
        const Entries entries = ScoreZone(zone, specification, BF_NONSTANDARD_BARCODE);
        const FormatDecodeStat* entry = FindEntry(entries, BF_NONSTANDARD_BARCODE);
        ASSERT_TRUE(entry);
        EXPECT_GT(entry->confidences[degrees == 0 ? 0 : 1], 80);
    }
}

TEST(MultiFormatDecoder, StackedSymbolsAreJudgedByTheirRows) {
    struct Case {
        const char* name;
        int confidence, mark;
        int stacked, expanded;
    };
    for (const Case& c : std::vector<Case>{{"rows disagree", 60, -10, 7, 60},
                                           {"undecided", 20, 10, 50, 30},
                                           {"rows agree", 50, 20, 70, 80},
                                           {"at most 100", 90, 20, 100, 120}}) {
        FormatDecodeStat expanded, stacked;
        expanded.confidences[1] = c.confidence;
        expanded.agreementMarks[1] = c.mark;
        ScoreStackedByExpanded(expanded, stacked, 1, 7);
        EXPECT_EQ(stacked.confidences[1], c.stacked) << c.name;
        EXPECT_EQ(expanded.confidences[1], c.expanded) << c.name;
        EXPECT_EQ(stacked.confidences[0], 0) << c.name;
    }
}

// The lines of a code as the direct scan measures them.
std::vector<std::vector<int>> MeasureLines(const testing::LinearCode& code, double modulePixels, bool reversed,
                                           std::mt19937& random) {
    const testing::DrawnSymbol symbol = testing::DrawSymbol(code.request);
    std::vector<std::vector<int>> lines;
    for (int i = 0; i < 3; ++i) {
        lines.push_back(testing::MeasureWidths(symbol, modulePixels, 0, random));
        if (reversed) std::reverse(lines.back().begin(), lines.back().end());
    }
    return lines;
}

TEST(ScanLineClassification, TheRightFormatComesFirst) {
    std::mt19937 random(testing::TestSeed(1));
    LVX_BarcodeFormatSpecification specification;
    const Specifications specifications{&specification};
    int total = 0, right = 0;
    for (const testing::LinearCode& code : testing::PlainLinearCodes()) {
        for (double modulePixels : {2.0, 2.6, 4.0, 6.5}) {
            for (bool reversed : {false, true}) {
                LVXOnedMultiFormatDecoder decoder;
                decoder.mFormatSpecifications = &specifications;
                const auto [forwards, backwards] =
                    decoder.DecodeOnedByScanLines(MeasureLines(code, modulePixels, reversed, random));
                const std::vector<uint64_t>& found = reversed ? backwards : forwards;
                ++total;
                if (!found.empty() && IsRight(found.front(), code.format)) ++right;
                EXPECT_LE(found.size(), 3u);
            }
        }
    }
    EXPECT_GE(right, 0.98 * total) << right << " of " << total;
    const auto nothing = LVXOnedMultiFormatDecoder().DecodeOnedByScanLines({});
    EXPECT_TRUE(nothing.first.empty() && nothing.second.empty());
}

}  // namespace
}  // namespace orvane::lvx
