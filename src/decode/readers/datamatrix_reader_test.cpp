/*
 * Draws Data Matrix symbols, cuts them out as zones whose corners may be off, and runs
 * DataMatrixReader on them directly. Draw and Read do this for all tests, and Read boils the
 * outcome down to a text, with fixed words for no result and for a result that holds only a size.
 * The tests cover sizes, mirroring, region details, bent and spoilt symbols, and a slow one
 * measures the rate of right reads.
 */
#include "decode/readers/datamatrix_reader.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <utility>

#include "matrix/datamatrix/dm_version.h"
#include "settings/barcode_format.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;
using matrixcore::datamatrix::DMVersion;

struct Drawn {
    SymbolPicture picture;
    int columns = 0, rows = 0;
};

Drawn Draw(int version, const std::string& text, Look look, std::mt19937& random) {
    const DrawnSymbol symbol = DrawSymbol({"71", text, {"--vers=" + std::to_string(version)}});
    EXPECT_EQ(symbol.error, "") << version;
    Drawn drawn{MakePicture(symbol, look, random), symbol.modules.cols, symbol.modules.rows};
    // Turning the list by three makes the last corner the first, a b c d to d a b c, and the sides
    // change places with it: version 25, with 18 columns and 8 rows, is then expected as 8 by 18.
    if (look.mirrored) {  // a zone's corners run clockwise with the solid sides last
        std::rotate(drawn.picture.corners.begin(), drawn.picture.corners.begin() + 3, drawn.picture.corners.end());
        std::swap(drawn.columns, drawn.rows);
    }
    return drawn;
}

struct Reading {
    OVRef<matrixcore::Result> result;
    std::string text;
    double cornerDistance = 0;  // modules
};

Reading Read(const Drawn& drawn, double cornerErrors, std::mt19937& random,
             int partitions = PM_WHOLE_BARCODE | PM_ALIGNMENT_PARTITION) {
    const QRZone zone = CutZone(drawn.picture, drawn.columns, Upright::kTurned, {.corners = cornerErrors}, random);
    zone.area->formats.groups = BFG_DATAMATRIX;
    // About twelve modules wide and made odd: 4 pixels a module give 48, then 49.
    const int block = int(zone.modulePixels * 12) | 1;
    DecodeHints hints;
    hints.formats = BF_DATAMATRIX;
    DataMatrixReader reader;
    // The reader gets plain pointers to the zone's area and to the local hints, so both must
    // outlive the call of decode.
    reader.codeArea = zone.area.get();
    reader.hints = &hints;
    reader.partitionMask = partitions;
    Reading reading;
    OVRef<OVMatrix> samples;
    reader.decode(reading.result, AdaptiveBinary(*zone.grey, block, 10), zone.grey, samples);
    reading.text = !reading.result                      ? "nothing"
                   : reading.result->isDecodeInfoOnly() ? "not decoded"
                                                        : reading.result->text;
    // Only a decoded symbol has its four corner points looked up. In the other cases the distance
    // stays 0, so check the text before relying on it.
    if (reading.result && !reading.result->isDecodeInfoOnly()) {
        Corners found;
        for (int i = 0; i < 4; ++i) {
            found[i] = {reading.result->resultPoints[i]->getX(), reading.result->resultPoints[i]->getY()};
        }
        reading.cornerDistance = LargestCornerDistance(zone.corners, found) / zone.modulePixels;
    }
    return reading;
}

std::string RandomText(int version, std::mt19937& random) {
    // Versions count from 1, the list from 0.
    const OVRef<DMVersion> size = DMVersion::getAllVersions()[version - 1];
    int capacity = 0;
    // Sums the data codewords over all runs of equal blocks.
    for (const auto& run : size->ecBlocks->ecBlocks) capacity += run->count * run->dataCodewords;
    std::string text;
    // Fills a little over half the symbol, at one codeword a letter at most: version 1 holds 3
    // codewords and gets 3 / 2 + 1 = 2 letters.
    for (int i = 0; i < capacity / 2 + 1; ++i) text += char('A' + random() % 26);
    return text;
}

TEST(DataMatrixReader, ReadsSquaresAndRectanglesAlsoMirrored) {
    std::mt19937 random(TestSeed(3));
    // Version 24 is the largest square and 25 the first rectangle.
    for (const int version : {1, 5, 10, 24, 25, 30, 31, 40, 47}) {
        for (const bool isMirrored : {false, true}) {
            const std::string text = RandomText(version, random);
            const Drawn drawn = Draw(version, text, {.modulePixels = 4, .degrees = 30, .mirrored = isMirrored}, random);
            const Reading reading = Read(drawn, 0.3, random);
            // Asserted because the lines below use the result; a missing one gives "nothing",
            // which can't equal a text in capitals.
            ASSERT_EQ(reading.text, text) << version << isMirrored;
            EXPECT_LT(reading.cornerDistance, 1.0) << version << isMirrored;
            EXPECT_EQ(reading.result->mirroredSymbol, isMirrored);
            EXPECT_EQ(reading.result->dataMatrixDetails.columns, drawn.columns) << version << isMirrored;
            EXPECT_EQ(reading.result->dataMatrixDetails.rows, drawn.rows) << version << isMirrored;
        }
    }
}

TEST(DataMatrixReader, TellsRegionsAndTrustsSmallSymbolsMore) {
    std::mt19937 random(TestSeed(3));
    struct Case {
        int version, regionRows, regionColumns, regions, confidence;
    };
    // Version 24 has 6 by 6 regions of 22 modules, each with a border module on either side: 6 *
    // 24 = 144 modules a side. Version 30 has two regions side by side, which makes 16 by 48.
    for (const Case& c : std::vector<Case>{{1, 8, 8, 1, 100}, {24, 22, 22, 36, 82}, {30, 14, 22, 2, 96}}) {
        const Reading reading =
            Read(Draw(c.version, RandomText(c.version, random), {.modulePixels = 5}, random), 0, random);
        ASSERT_TRUE(reading.result && !reading.result->isDecodeInfoOnly()) << c.version;
        const auto& details = reading.result->dataMatrixDetails;
        EXPECT_EQ(details.dataRegionRows, c.regionRows) << c.version;
        EXPECT_EQ(details.dataRegionColumns, c.regionColumns) << c.version;
        EXPECT_EQ(details.dataRegionNumber, c.regions) << c.version;
        EXPECT_EQ(reading.result->errorCorrectionLevel, 5) << c.version;
        EXPECT_NEAR(reading.result->getConfidence(), c.confidence, 2) << c.version;
    }
}

// Each data region lies a little off the common grid.
cv::Mat Bulge(const cv::Mat& flat, float strength) {
    // For each pixel of the bent picture, x and y hold the place in the flat one that it is taken
    // from.
    cv::Mat x(flat.size(), CV_32F), y(flat.size(), CV_32F), bent;
    const float middleX = float(flat.cols) / 2, middleY = float(flat.rows) / 2, reach = std::max(middleX, middleY);
    for (int v = 0; v < flat.rows; ++v) {
        for (int u = 0; u < flat.cols; ++u) {
            const float dx = (float(u) - middleX) / reach, dy = (float(v) - middleY) / reach;
            // The scale is 1 in the middle and grows with the square of the distance. At the
            // corner of a square picture dx and dy are 1 in size, so a strength of 0.03 gives 1.06
            // and the pixel comes from 6% further out.
            const float scale = 1 + strength * (dx * dx + dy * dy);
            x.at<float>(v, u) = middleX + dx * reach * scale;
            y.at<float>(v, u) = middleY + dy * reach * scale;
        }
    }
    // Places beyond the edge are asked for near the corners; repeating the edge pixels avoids a
    // dark rim there.
    cv::remap(flat, bent, x, y, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    return bent;
}

TEST(DataMatrixReader, ReadsABentSymbolByItsRegions) {
    constexpr int k52x52 = 15;
    std::mt19937 random(TestSeed(3));
    const std::string text = RandomText(k52x52, random);
    Drawn drawn = Draw(k52x52, text, {.modulePixels = 6}, random);
    // Only the image is bent. The corners stay those of the flat picture, so the zone is slightly
    // wrong too.
    drawn.picture.image = Bulge(drawn.picture.image, 0.03f);
    // The first read may use regions only and goes straight to them; the second starts with the
    // whole symbol.
    EXPECT_EQ(Read(drawn, 0, random, PM_ALIGNMENT_PARTITION).text, text);
    EXPECT_EQ(Read(drawn, 0, random).text, text);
}

TEST(DataMatrixReader, TellsTheSizeOfASymbolThatDoesNotDecode) {
    std::mt19937 random(TestSeed(3));
    Drawn drawn = Draw(5, "0123456789", {.modulePixels = 6}, random);
    const cv::Point2f& corner = drawn.picture.corners[0];
    // Starts 12 pixels, or two modules, in from the corner and covers 10 by 10 of the 18 by 18
    // modules. The outer modules that show the size remain, while much of the data is gone.
    const cv::Rect inside(int(corner.x) + 12, int(corner.y) + 12, 60, 60);
    drawn.picture.image(inside).setTo(235);
    const Reading reading = Read(drawn, 0, random);
    ASSERT_EQ(reading.text, "not decoded");
    EXPECT_EQ(reading.result->dataMatrixDecodeInfo->columns, 18);
    EXPECT_EQ(reading.result->dataMatrixDecodeInfo->rows, 18);
}

// Expects no result at all, not even one that tells a size.
TEST(DataMatrixReader, GuessesNoSizeWhereThereIsNoSymbol) {
    std::mt19937 random(TestSeed(3));
    Drawn drawn = Draw(5, "0123456789", {.modulePixels = 6}, random);
    drawn.picture.image.setTo(235);
    EXPECT_EQ(Read(drawn, 0, random).text, "nothing");
}

TEST(SlowDataMatrixReader, Rates) {
    std::mt19937 random(TestSeed(18));
    for (const double pixels : {5.0, 8.0}) {  // smaller modules arrive enlarged
        int right = 0, wrong = 0, count = 0;
        for (int version = 1; version <= 48; ++version) {
            for (int i = 0; i < 4; ++i, ++count) {
                const std::string text = RandomText(version, random);
                const Look look{.modulePixels = pixels,
                                .degrees = double(random() % 360),
                                .perspective = 0.06,
                                .blurModules = 0.3,
                                .lightFallOff = 0.4,
                                .noiseSigma = 6,
                                .mirrored = i == 3};
                const std::string read = Read(Draw(version, text, look, random), 0.4, random).text;
                right += read == text;
                // Failing to read isn't a misread, so the two fixed words are left out.
                wrong += read != text && read != "nothing" && read != "not decoded";
            }
        }
        std::printf("%.0f pixels a module: %d of %d read, %d wrong\n", pixels, right, count, wrong);
        EXPECT_EQ(wrong, 0) << pixels;
        // Each size has 48 * 4 = 192 pictures, and 192 * 90 / 100 is cut down to 172.
        EXPECT_GE(right, count * 90 / 100) << pixels;
    }
}

}  // namespace
}  // namespace orvane::lvx
