/*
 * Draws small pictures from text or from real symbols, cuts them along a line and compares the
 * runs of equal colour with lengths known beforehand. In the text pictures '#' is ink, which a
 * probe reports as 255, and '.' is paper, reported as 0. LengthsOf reduces a probe to its run
 * lengths, while ExpectSoundRuns checks that offsets, end points and finer lengths fit together.
 * Later tests pass two lists of runs to the similarity score, or a probe to the classifier of
 * timing patterns, edges and blank lines. Random input starts from fixed seeds, so a failure can
 * be repeated.
 */
#include "platform/imaging/probe_line.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <string>
#include <vector>

#include "platform/imaging/probe_line_feature.h"
#include "testing/binary_picture.h"

namespace orvane {
namespace {

using testing::BinaryImage;
using testing::DrawSymbol;
using Point = OVPoint_<int>;
using Probe = OV_BinaryImageProbeLine;
using Settings = Probe::ParameterObject;

std::vector<int> LengthsOf(const Probe& probe) {
    std::vector<int> lengths;
    for (const SegmentInfo& run : probe.GetSegmentInfoVector()) lengths.push_back(run.length);
    return lengths;
}

// The runs tile the listed pixels and the whole line.
void ExpectSoundRuns(const Probe& probe) {
    // Both sums start at zero and grow run by run, so a gap or an overlap shows at the first run
    // behind it. End offsets are inclusive: a run of 3 pixels starting at offset 2 ends at 4.
    int offset = 0, finer = 0, index = 0;
    for (const SegmentInfo& run : probe.GetSegmentInfoVector()) {
        EXPECT_EQ(run.index, index++);
        EXPECT_EQ(run.startOffset, offset);
        EXPECT_EQ(run.endOffset, offset + run.length - 1);
        EXPECT_EQ(run.finerStart, finer);
        EXPECT_EQ(Point(run.startX, run.startY), probe.GetPixels()[run.startOffset]);
        EXPECT_EQ(Point(run.endX, run.endY), probe.GetPixels()[run.endOffset]);
        offset += run.length;
        finer += run.finerLength;
    }
    EXPECT_EQ(offset, static_cast<int>(probe.GetPixels().size()));
    // Finer lengths share out 10000 parts over the line however long it is; a probe without runs
    // has none to share.
    EXPECT_EQ(finer, offset ? 10000 : 0);
}

TEST(ProbeLine, SettingsChooseTheRuns) {
    const OVRef<OVMatrix> row = BinaryImage({"..###.#."});
    const OVRef<OVMatrix> outline = BinaryImage({"........", "..###.#.", "..#.###."});
    struct Case {
        const char* name;
        Settings settings;
        std::vector<int> lengths;
        int colour;
        Point first;
    };
    const OVMatrix* image = row.get();
    const Point left(0, 0), right(7, 0);
    // The row has ink at x = 2 to 4 and at 6, hence 2, 3, 1, 1, 1. Starting from ink drops the two
    // leading paper pixels. Completing a run walks outwards from x = 3 to its border, back to 2 or
    // on to 4. Folding the one-pixel gap at x = 5 joins 3 + 1 + 1 into 5. A window beginning at
    // 5000 of 10000 skips half of the six steps from 0 to 6 and so starts at x = 3.
    for (const Case& c : std::vector<Case>{
             {"any colour", {image, left, right}, {2, 3, 1, 1, 1}, 0, {0, 0}},
             {"from ink", {image, left, right, {.firstColour = 255}}, {3, 1, 1, 1}, 255, {2, 0}},
             {"from paper", {image, left, right, {.firstColour = 0}}, {2, 3, 1, 1, 1}, 0, {0, 0}},
             {"first run completed",
              {image, {3, 0}, right, {.firstColour = 255, .completesFirstRun = true}},
              {3, 1, 1, 1},
              255,
              {2, 0}},
             {"last run completed", {image, left, {3, 0}, {.completesLastRun = true}}, {2, 3}, 0, {0, 0}},
             {"two runs at most", {image, left, right, {.mostRuns = 2}}, {2, 3}, 0, {0, 0}},
             {"thin gap folded", {image, left, right, {.foldsThinGaps = true}}, {2, 5, 1}, 0, {0, 0}},
             {"second half", {image, left, {6, 0}, {.windowBegin = 5000}}, {2, 1, 1}, 255, {3, 0}},
             {"beyond both ends", {image, {-5, 0}, {12, 0}}, {2, 3, 1, 1, 1}, 0, {0, 0}},
             {"reversed", {image, right, left}, {1, 1, 1, 3, 2}, 0, {7, 0}},
             {"one pixel", {image, {6, 0}, {6, 0}}, {1}, 255, {6, 0}},
         }) {
        const Probe probe(c.settings, 0);
        EXPECT_EQ(LengthsOf(probe), c.lengths) << c.name;
        // Has to stop the test here, since the check of the first pixel below indexes the vector.
        ASSERT_FALSE(probe.GetPixels().empty()) << c.name;
        EXPECT_EQ(probe.GetFirstSegmentColour(), c.colour) << c.name;
        EXPECT_EQ(probe.GetPixels()[0], c.first) << c.name;
        // The start point stays as it was given, even where the first pixel differs: -5 against 0
        // when clipped, 3 against 2 when the first run is completed.
        EXPECT_EQ(probe.GetStartPoint(), c.settings.start) << c.name;
        ExpectSoundRuns(probe);
    }
}

TEST(ProbeLine, NothingInsideTheImageGivesNoRuns) {
    const OVRef<OVMatrix> ink = BinaryImage({"####", "####"});
    // Ends at these extremes lie 2^32 - 1 apart on each axis, more than an int can hold, so a
    // plain int subtraction of them would overflow.
    const int least = std::numeric_limits<int>::min(), most = std::numeric_limits<int>::max();
    for (const Settings& settings : std::vector<Settings>{{ink.get(), {-5, -1}, {9, -1}},
                                                          {ink.get(), {-9, 1}, {-1, 0}},
                                                          {ink.get(), {least, least}, {most, most}},
                                                          {nullptr, {0, 0}, {3, 0}}}) {
        const Probe probe(settings, 0);
        EXPECT_TRUE(probe.GetSegmentInfoVector().empty());
        EXPECT_TRUE(probe.GetPixels().empty());
        EXPECT_EQ(probe.CalcWhitePixelRatio(), 0);
        // With no runs the colour is -1, because 0 already means paper.
        EXPECT_EQ(probe.GetFirstSegmentColour(), -1);
    }
}

TEST(ProbeLine, WalksThePixelsOfItsSegment) {
    const OVRef<OVMatrix> paper = MakeOVRefOfObject<OVMatrix>(60, 80, 0);
    std::vector<Point> expected;
    // Steps of 11 degrees give 33 directions up to 352, and only the first is parallel to an axis.
    for (int degrees = 0; degrees < 360; degrees += 11) {
        const OV_LineSegmentEnhanced line(Point(40, 30), degrees, 70);
        const Probe probe(Settings(paper.get(), line), 0);
        line.Pixelate(expected);
        // Erasing keeps the order of the remaining pixels, so the probe must clip the line without
        // shifting or reordering what is inside. The vector is reused, which relies on Pixelate
        // replacing the pixels of the previous round.
        std::erase_if(expected, [&](const Point& p) { return !paper->isValidPoint(p); });
        EXPECT_EQ(probe.GetPixels(), expected) << degrees;
    }
}

// Rows are cut several pixels at a time: no border may get lost between two lots or behind the last one.
TEST(ProbeLine, RowsOfAnyLengthAreCutAtEveryBorder) {
    const std::string row = ".##.#...########.........#.#.#.##";
    const OVRef<OVMatrix> image = BinaryImage({row});
    // Moving both ends through the 33 pixels puts the borders at many positions within a lot and
    // gives lengths from 2 to 33, so the last lot is often only partly filled.
    for (int first = 0; first < static_cast<int>(row.size()); ++first) {
        for (int last = first + 1; last < static_cast<int>(row.size()); ++last) {
            // Counts the expected runs one pixel at a time, independently of the probe: from 0 to
            // 4 the pixels are ".##.#", which gives 1, 2, 1, 1.
            std::vector<int> lengths{1};
            for (int x = first + 1; x <= last; ++x) {
                if (row[x] == row[x - 1]) {
                    ++lengths.back();
                } else {
                    lengths.push_back(1);
                }
            }
            EXPECT_EQ(LengthsOf(Probe({image.get(), {first, 0}, {last, 0}}, 0)), lengths) << first << " to " << last;
            // Walking the same pixels from the other end must give the same runs in reverse order.
            std::reverse(lengths.begin(), lengths.end());
            const Probe backwards({image.get(), {last, 0}, {first, 0}}, 0);
            EXPECT_EQ(LengthsOf(backwards), lengths) << last << " to " << first;
            ExpectSoundRuns(backwards);
        }
    }
}

TEST(ProbeLine, SpecksAcrossTheLine) {
    const OVRef<OVMatrix> alone = BinaryImage({".....", "..#..", "....."});
    const OVRef<OVMatrix> stroke = BinaryImage({"..#..", "..#..", "....."});
    const Point left(0, 1), right(4, 1);
    // Both middle rows read "..#..", so the line alone can't tell them apart. The pixel at (2, 1)
    // is dropped where paper lies above and below it, and kept where ink continues above. Dropping
    // it joins 2 + 1 + 2 into one run of 5.
    const Probe suppressed({alone.get(), left, right, {.specks = 2}}, 0),
        kept({stroke.get(), left, right, {.specks = 2}}, 0);
    EXPECT_EQ(LengthsOf(suppressed), (std::vector<int>{5}));
    EXPECT_EQ(suppressed.GetSuppressedPixels(), (std::vector<Point>{{2, 1}}));
    EXPECT_EQ(LengthsOf(kept), (std::vector<int>{2, 1, 2}));
    // Without the specks setting the lone pixel counts as a run of its own.
    EXPECT_EQ(LengthsOf(Probe({alone.get(), left, right}, 0)), (std::vector<int>{2, 1, 2}));
}

TEST(ProbeLine, DiagonalInkIsNotSteppedOver) {
    const OVRef<OVMatrix> stroke = BinaryImage({"...#", "..#.", ".#..", "#..."});
    const OVRef<OVMatrix> corner = BinaryImage({"....", ".##.", ".##.", "...."});
    // The line visits (0, 0), (1, 1), (2, 2) and (3, 3), while the stroke's middle pixels are (2,
    // 1) and (1, 2). It slips between them and sees only paper.
    const Settings across(stroke.get(), {0, 0}, {3, 3});
    EXPECT_EQ(LengthsOf(Probe(across, 0)), (std::vector<int>{4}));
    const Probe closed(across, 1);
    // With 1 as second argument a pixel is added where the diagonal step crosses ink, making five
    // in all. Adding one at each of the three steps would make seven.
    EXPECT_EQ(LengthsOf(closed), (std::vector<int>{2, 1, 2}));
    ExpectSoundRuns(closed);
    // Here (1, 1) and (2, 2) are ink themselves, so nothing is added and the square keeps its
    // width of 2.
    EXPECT_EQ(LengthsOf(Probe({corner.get(), {0, 0}, {3, 3}}, 1)), (std::vector<int>{1, 2, 1}));
}

TEST(ProbeLine, FinerLengthsAddUp) {
    const OVRef<OVMatrix> thirds = BinaryImage({"###...###"});
    Probe probe({thirds.get(), {0, 0}, {8, 0}}, 0);
    // A reference, so the extending and merging below show through it without fetching the runs
    // again.
    const Probe::SegmentVec& runs = probe.GetSegmentInfoVector();
    // The starts are rounded, not the lengths: 3 of 9 pixels is 3333.3 and 6 of 9 is 6666.7. The
    // lengths become 3333, 3334 and 3333; rounding each third by itself would add up to 9999.
    EXPECT_EQ(runs[1].finerStart, 3333);
    EXPECT_EQ(runs[2].finerStart, 6667);
    ExpectSoundRuns(probe);

    // Appends an empty run, whose start offset of 9 is one past the last pixel.
    probe.ExtendSegmentInfoVector();
    ASSERT_EQ(runs.size(), 4u);
    EXPECT_EQ(runs[3].length, 0);
    EXPECT_EQ(runs[3].startOffset, 9);
    // Run 1 absorbs both neighbours, 3 + 3 + 3 = 9. Four runs become two, and the empty one has to
    // be renumbered from 3 to 1.
    Probe::MergeSegmentPreAndNext(probe.GetSegmentInfoVector(), 1);
    EXPECT_EQ(LengthsOf(probe), (std::vector<int>{9, 0}));
    EXPECT_EQ(runs[0].finerLength, 10000);
    EXPECT_EQ(runs[1].index, 1);
}

TEST(ProbeLine, ExtendingKeepsTheRunsBeforeTheEnd) {
    const OVRef<OVMatrix> code = testing::DrawExactly(DrawSymbol({"58", "Extended", {}}), 3, 4);
    Probe probe({code.get(), {2, 5}, {40, 23}}, 0);
    // Copies are needed here, because extending changes the probe's own vectors.
    const Probe::SegmentVec before = probe.GetSegmentInfoVector();
    const std::vector<Point> pixels = probe.GetPixels();
    probe.ExtendProbeLine(15);
    ASSERT_EQ(probe.GetPixels().size(), pixels.size() + 15);
    EXPECT_TRUE(std::equal(pixels.begin(), pixels.end(), probe.GetPixels().begin()));
    // The last run is left out: the new pixels may continue its colour and make it longer.
    for (std::size_t i = 0; i + 1 < before.size(); ++i) {
        EXPECT_EQ(probe.GetSegmentInfoVector()[i].length, before[i].length);
    }
    EXPECT_EQ(probe.GetEndPoint(), probe.GetPixels().back());
    // Far more than the image can hold, so the line must stop at the border; falling 18 pixels
    // over 38, it meets the last column first.
    probe.ExtendProbeLine(1000);
    EXPECT_TRUE(probe.IsValidInImgRange());
    EXPECT_EQ(probe.GetEndPoint().x, code->GetCols() - 1);
}

int SimilarityOfRows(const OVMatrix& image, int firstRow, int secondRow) {
    const int right = image.GetCols() - 1;
    const Probe a({&image, {0, firstRow}, {right, firstRow}}, 0), b({&image, {0, secondRow}, {right, secondRow}}, 0);
    return Probe::GetSimilarityScoreForSegmet(a.GetSegmentInfoVector(), b.GetSegmentInfoVector(), 0.25f, 0.2f, 2);
}

TEST(ProbeLine, RowsOfOneLinearCodeAreAlike) {
    std::mt19937 random(3);
    testing::Look look;
    look.modulePixels = 3;
    look.blurModules = 0.3;
    look.noiseSigma = 6;
    const OVRef<OVMatrix> code128 =
        testing::Binarize(testing::MakePicture(DrawSymbol({"20", "Similar rows", {}}), look, random).image);
    const int middle = code128->GetRows() / 2;
    EXPECT_EQ(SimilarityOfRows(*code128, middle, middle), 100);
    // Two pixels further down the line crosses the same bars, so only blur and noise can make a
    // difference.
    EXPECT_GE(SimilarityOfRows(*code128, middle, middle + 2), 95);

    const testing::DrawnSymbol stacked = DrawSymbol({"81", "[01]98898765432106[3202]012345[15]991231", {"--cols=2"}});
    ASSERT_FALSE(stacked.modules.empty()) << stacked.error;
    const OVRef<OVMatrix> rows = testing::DrawExactly(stacked, 3, 30);
    // With a margin of 30 and modules of 3 pixels, y = 36 lies in the third row of modules; the
    // other line lies equally close to the bottom.
    EXPECT_LT(SimilarityOfRows(*rows, 36, rows->GetRows() - 36), 75);
}

// Strokes of letters are as wide as each other, but stand in other places on the next line.
TEST(ProbeLine, LinesOfTextAreNotAlike) {
    constexpr int kLineHeight = 24;
    std::mt19937 random(5);
    testing::PageDrawer page(400, 20 * kLineHeight);
    page.AddTextBlock({0, 0, 400, 20 * kLineHeight}, kLineHeight, random);
    const OVRef<OVMatrix> text = testing::Binarize(page.Finish(0, 0, 0, random));
    const auto runsOf = [&](int line) {
        const int y = line * kLineHeight + kLineHeight / 2;
        // The lambda returns by value, so the vector is copied before the temporary probe dies.
        return Probe({text.get(), {0, y}, {399, y}}, 0).GetSegmentInfoVector();
    };
    for (int line = 0; line < 19; ++line) {
        const Probe::SegmentVec a = runsOf(line), b = runsOf(line + 1);
        EXPECT_LT(Probe::GetSimilarityScoreForSegmet(a, b, 1.0f, 0.2f, 0), 60) << line;
    }
}

// A line may begin or end on the pixel beside the code's border.
TEST(ProbeLine, EndsOnTheBorderMeetBesideASliverOfPaper) {
    // The first two rows differ near the right end and the next two near the left. The fourth
    // begins with six paper pixels, which is no longer a sliver.
    const OVRef<OVMatrix> image = BinaryImage({
        "###..#...##.####.#..",
        "###..#...##.####.##.",
        ".##..#...##.####.##.",
        "......##..##.####.##",
    });
    const auto runsOf = [&](int row, int last) {
        return Probe({image.get(), {0, row}, {last, row}}, 0).GetSegmentInfoVector();
    };
    const auto score = [](const Probe::SegmentVec& a, const Probe::SegmentVec& b, int mode, bool alignStart) {
        return Probe::GetSimilarityScoreForSegmet(a, b, 0.25f, 0.2f, mode, alignStart);
    };
    constexpr int kEndsMeet = 1;
    // Cut at 17, row 0 ends on ink; cut at 19, row 1 ends with one more run, a single paper pixel.
    // That extra run must not spoil the score.
    EXPECT_GE(score(runsOf(0, 17), runsOf(1, 19), kEndsMeet, false), 80);
    // The same at the start: row 1 begins with 3 ink pixels, row 2 with 1 paper and 2 ink.
    EXPECT_GE(score(runsOf(1, 18), runsOf(2, 18), 0, true), 80);
    EXPECT_LT(score(runsOf(1, 18), runsOf(3, 19), 0, true), 60);
}

TEST(ProbeLine, FewRunsAreAlikeOnlyInNumberAndColour) {
    const OVRef<OVMatrix> image = BinaryImage({"#.#.#.#.#.", ".........."});
    const auto runsOf = [&](int row) { return Probe({image.get(), {0, row}, {9, row}}, 0).GetSegmentInfoVector(); };
    const auto score = [](const Probe::SegmentVec& a, const Probe::SegmentVec& b) {
        return Probe::GetSimilarityScoreForSegmet(a, b, 1.0f, 0.2f, 0);
    };
    // An empty list is like nothing, and ten runs are not like one. A single run against itself
    // still scores 100, although it has no pattern to compare.
    EXPECT_EQ(score(runsOf(0), {}), 0);
    EXPECT_EQ(score(runsOf(0), runsOf(1)), 0);
    EXPECT_EQ(score(runsOf(1), runsOf(1)), 100);
}

TEST(ProbeLineFeature, PatternsOfSymbols) {
    constexpr int kModule = 4, kMargin = 20;
    // Truncation makes .9 the last pixel of a module and .5 its middle: 20.9 gives 20 + 83 = 103,
    // the end of module 20, which covers 100 to 103. Negative modules fall into the margin.
    const auto pixelOf = [](double module) { return kMargin + static_cast<int>(module * kModule); };
    const OVRef<OVMatrix> qr = testing::DrawExactly(DrawSymbol({"58", "01234567", {}}), kModule, kMargin);
    const OVRef<OVMatrix> micro = testing::DrawExactly(DrawSymbol({"97", "12345", {"--vers=1"}}), kModule, kMargin);
    const OVRef<OVMatrix> aztec = testing::DrawExactly(DrawSymbol({"92", "Aztec", {"--vers=1"}}), kModule, kMargin);
    // The rows and columns below fit only symbols of 11 and 15 modules, so another size must stop
    // the test.
    ASSERT_EQ(micro->GetCols(), 11 * kModule + 2 * kMargin);
    ASSERT_EQ(aztec->GetCols(), 15 * kModule + 2 * kMargin);
    struct Case {
        const char* name;
        const OVMatrix* image;
        double firstColumn, lastColumn, row;  // modules
        bool shortAllowed;
        int type, leastValue;
    };
    // The Micro QR line covers just four modules and is a timing pattern only when short ones are
    // allowed. The last case has 12 pixels of paper before 28 of ink and still counts as blank.
    for (const Case& c : std::vector<Case>{
             {"QR timing", qr.get(), 0, 20.9, 6.5, false, lvx::PLFT_REGULAR_MODULES, 80},
             {"Micro QR timing", micro.get(), 7, 10.9, 0.5, true, lvx::PLFT_SHORT_TIMING_PATTERN, 50},
             {"Micro QR timing, not allowed", micro.get(), 7, 10.9, 0.5, false, lvx::PLFT_NOTHING_KNOWN, 0},
             {"Aztec centre", aztec.get(), 3, 11.9, 7.5, false, lvx::PLFT_REGULAR_MODULES, 80},
             {"Aztec ring edge", aztec.get(), 5, 9.9, 5.5, false, lvx::PLFT_SOLID_EDGE, 100},
             {"paper", qr.get(), 0, 20.9, -2, false, lvx::PLFT_BLANK, 0},
             {"finder edge and paper", qr.get(), -3, 6.9, 0.5, false, lvx::PLFT_BLANK, 0},
         }) {
        const Probe probe({c.image, {pixelOf(c.firstColumn), pixelOf(c.row)}, {pixelOf(c.lastColumn), pixelOf(c.row)}},
                          0);
        lvx::ProbeLineFeatureInfo feature;
        EXPECT_EQ(lvx::GetProbeLineFeatureType(probe, feature, c.shortAllowed), c.type) << c.name;
        EXPECT_EQ(feature.type, c.type) << c.name;
        EXPECT_GE(feature.value, c.leastValue) << c.name;
        // The module size is compared only where the classifier has set one.
        if (feature.moduleSize > 0) {
            EXPECT_NEAR(feature.moduleSize, kModule, 0.1) << c.name;
        }
    }
    lvx::ProbeLineFeatureInfo feature;
    EXPECT_EQ(lvx::GetProbeLineFeatureType(Probe(), feature, true), lvx::PLFT_NO_RUNS);
}

TEST(ProbeLineFeature, DataRowsAreSeldomTimingPatterns) {
    constexpr int kModule = 3;
    int rows = 0, mistaken = 0;
    std::mt19937 random(11);
    for (int length : {20, 100, 300, 600, 900}) {
        std::string data(length, ' ');
        for (char& c : data) c = static_cast<char>('a' + random() % 26);
        const testing::DrawnSymbol symbol = DrawSymbol({"58", data, {}});
        const OVRef<OVMatrix> image = testing::DrawExactly(symbol, kModule, 0);
        // Leaves out nine rows at the top and at the bottom, where the finder patterns and the
        // horizontal timing pattern lie, so data rows remain.
        for (int row = 9; row < symbol.modules.rows - 9; ++row) {
            const int y = row * kModule + 1;
            lvx::ProbeLineFeatureInfo feature;
            mistaken += lvx::GetProbeLineFeatureType(Probe({image.get(), {0, y}, {image->GetCols() - 1, y}}, 0),
                                                     feature, false) == lvx::PLFT_REGULAR_MODULES;
            ++rows;
        }
    }
    // At most 2 percent may be mistaken, rounded down; chance can make a data row look regular, so
    // zero would ask too much.
    EXPECT_LE(mistaken, rows / 50) << "of " << rows;
}

}  // namespace
}  // namespace orvane
