/*
 * Checks the ink records that a probe line yields for the rows beside it, on small drawn images
 * where the ink can be counted by eye. A record is filled either by marking its index and
 * computing the marked ones together, or at once by asking for its offset in pixels. The results
 * are then read back by index. The tests cover the counts, the sense of the offsets on the four
 * sides, the place of the outer measure and pixels beyond the image.
 */
#include "main/lvx_barcodezoneformatdetection/edges/bound_probe_line.h"

#include <gtest/gtest.h>

#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using testing::BinaryImage;
using Probe = BdProbeLineWithNeighbour;

TEST(BoundProbeLine, CountsInkBesideTheLine) {
    const auto image = BinaryImage({
        "..........",
        "##........",
        "##.##.####",
        "##########",
        "..........",
    });
    // A top edge: outside is above.
    Probe probe({{0, 2}, {9, 2}}, 0, 1, image.get(), true);
    for (int index : {Probe::kOneInside, Probe::kOneOutside, Probe::kOnLine}) probe.MarkNeeded(index);
    probe.ComputeNeededRecords();
    EXPECT_EQ(probe.GetRecord(Probe::kOneInside).ink, 10);
    EXPECT_EQ(probe.GetRecord(Probe::kOneOutside).firstHalfInk, 2);
    EXPECT_EQ(probe.GetRecord(Probe::kTwoOutside).ink, 0) << "nobody asked for it";

    // The row has ink at 0, 1, 3, 4 and 6 to 9. Its thirds take 3, 4 and 3 pixels, so the middle
    // one covers 3 to 6 and finds 3 ink.
    const NeighbourRecord& line = probe.GetRecord(Probe::kOnLine);
    EXPECT_EQ(line.runLengths, (std::vector<int>{2, 1, 2, 1, 4}));
    EXPECT_EQ(line.firstHalfInk, 4);
    EXPECT_EQ(line.secondHalfInk, 4);
    EXPECT_EQ(line.firstThirdInk, 2);
    EXPECT_EQ(line.middleThirdInk, 3);
    EXPECT_EQ(line.lastThirdInk, 3);
    EXPECT_EQ(line.firstHalfChanges, 2);
    EXPECT_EQ(line.secondHalfChanges, 2) << "one at position 6 and the end; the one in the middle counts nowhere";
    EXPECT_EQ(line.meanRunLength, 2);

    // Two rows above and the row itself.
    EXPECT_EQ(probe.MeasureBand({probe.GetRecordIndex(0), probe.GetRecordIndex(1)}).ink, 8);
}

TEST(BoundProbeLine, MeasuresAcrossInTheSenseOfItsSide) {
    const auto image = BinaryImage({"####", "....", "####", "#..#", "...."});
    struct Case {
        uint32_t side;
        OV_LineSegmentEnhanced line;
        int outsideInk, insideInk;
    };
    // For side 2 at x = 1, outside is x = 0 with ink in rows 0, 2 and 3, and inside is x = 2 with
    // ink in rows 0 and 2.
    for (const Case& c : {Case{0, {{0, 1}, {3, 1}}, 4, 4}, Case{1, {{0, 2}, {3, 2}}, 2, 0},
                          Case{2, {{1, 0}, {1, 4}}, 3, 2}, Case{3, {{2, 0}, {2, 4}}, 3, 2}}) {
        Probe probe(c.line, c.side, 1, image.get(), false);
        EXPECT_EQ(probe.GetRecord(probe.GetRecordIndex(1)).ink, c.outsideInk) << c.side;
        EXPECT_EQ(probe.GetRecord(probe.GetRecordIndex(-1)).ink, c.insideInk) << c.side;
    }
}

TEST(BoundProbeLine, PlacesTheOuterMeasure) {
    const OVMatrix image(100, 100, OVMatrix::k8U);
    struct Case {
        const char* name;
        int row, width, index, widthAfter;
    };
    // With a unit of 3, a width of 3 from row 2 would lie at row -7, so the width drops to 1.
    for (const Case& c : {Case{"listed offset", 50, 2, Probe::kTwoOutside, 2}, Case{"own offset", 50, 3, 9, 3},
                          Case{"beyond the image", 2, 3, Probe::kOneOutside, 1}}) {
        Probe probe;
        probe.Reset({10, c.row}, {90, c.row}, 0, c.width, &image, 3);
        EXPECT_EQ(probe.GetWidthIndex(), c.index) << c.name;
        EXPECT_EQ(probe.GetWidth(), c.widthAfter) << c.name;
        EXPECT_EQ(probe.GetRecordIndex(3 * c.widthAfter), c.index) << c.name << ": offsets grow with the unit";
        // No multiple of 3 gives 5. The new record gets 10 even where the outer measure uses a
        // listed offset, since 9 stays reserved for it.
        EXPECT_EQ(probe.GetRecordIndex(5), 10) << c.name << ": a new one";
    }
}

TEST(BoundProbeLine, PixelsOutsideTheImageDontCount) {
    const auto image = BinaryImage({"######", "######"});
    // GetRecordIndex may measure and so needs a probe that isn't const; the checks then read a
    // const one.
    const Probe probe = [&] {
        Probe probe({{0, 1}, {11, 1}}, 1, 1, image.get(), false);
        probe.GetRecordIndex(0);
        probe.GetRecordIndex(4);
        return probe;
    }();
    // The line covers x = 0 to 11 on an image 6 wide, so the first half has 6 ink of 6 and the
    // second none.
    EXPECT_EQ(probe.GetRecord(Probe::kOnLine).firstHalfRatio, 1);
    EXPECT_EQ(probe.GetRecord(Probe::kOnLine).secondHalfRatio, 0);
    EXPECT_EQ(probe.GetRecord(Probe::kFourOutside).firstValue, 128);
}

}  // namespace
}  // namespace orvane::lvx
