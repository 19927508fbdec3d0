/*
 * Draws symbols, turns them into binary pictures with a chosen angle, shear, blur and noise, and
 * checks which blocks ClassifyContours finds in them. Most tests go through Classify, which
 * returns the classified image along with the picture, whose corners tell where the symbol lies.
 * Others build their picture by hand, such as a table, a page of text or rounded finders, and call
 * ClassifyContours themselves. Tests that ask for a verdict, such as whether a Data Matrix is
 * accepted, then hand the classified image to LVXContourClassifier.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <functional>
#include <map>
#include <opencv2/imgproc.hpp>

#include "platform/base/ovquad.h"
#include "platform/imaging/contour_classifier.h"
#include "platform/imaging/contour_image.h"
#include "testing/binary_picture.h"
#include "testing/processor_time.h"

namespace orvane {
namespace {

using testing::DrawnSymbol;
using testing::Look;
using testing::SymbolRequest;
using Blocks = std::vector<CodeConnBlock>;

// Degrees: upright, oblique, and the diagonal, where edges are most jagged.
constexpr double kTurns[] = {0, 17, 45};

// The contours stay null if the symbol could not be drawn.
struct Scene {
    OVRef<OVContourImg> contours;
    testing::SymbolPicture picture;
};

// Draws each symbol once and keeps its modules for later calls; the look is applied anew each
// time. Bar height 0 is the default for symbols whose height the test does not set.
Scene Classify(const SymbolRequest& request, const Look& look, int barHeight = 0) {
    static std::map<std::pair<std::string, int>, DrawnSymbol> drawn;
    // The key joins symbology, data and options. The look is left out, because it changes the
    // picture and not the modules.
    std::string key = request.symbology + ' ' + request.data;
    for (const std::string& option : request.options) key += ' ' + option;
    DrawnSymbol& symbol = drawn[{key, barHeight}];
    if (symbol.modules.empty()) symbol = testing::DrawSymbol(request, barHeight);
    Scene scene;
    // ASSERT_FALSE cannot stand here, as it needs a function that returns void; hence the check
    // and the separate return below.
    EXPECT_FALSE(symbol.modules.empty()) << symbol.error;
    if (symbol.modules.empty()) return scene;
    // A new generator with the same seed for each call, so the noise of a scene does not depend on
    // which tests ran before.
    std::mt19937 random(1);
    scene.picture = testing::MakePicture(symbol, look, random);
    // The last argument is the number of threads, here one.
    scene.contours = MakeOVRefOfObject<OVContourImg>(testing::Binarize(scene.picture.image), INT_MAX, nullptr, 1);
    scene.contours->ClassifyContours();
    return scene;
}

Look At(double degrees, double modulePixels = 4) {
    Look look;
    look.degrees = degrees;
    look.modulePixels = modulePixels;
    // Keeps the margin at 40 pixels for any module size: 10 modules of 4 pixels, or 20 modules of
    // 2.
    look.marginModules = 40 / modulePixels;
    return look;
}

Look Poor(double degrees, double modulePixels, double blurPixels, double noise) {
    Look look = At(degrees, modulePixels);
    // Look wants the blur in modules: 1 pixel of blur on modules of 6 pixels is a sixth of a
    // module.
    look.blurModules = blurPixels / modulePixels;
    look.noiseSigma = noise;
    return look;
}

// Angle between two undirected lines, from 0 to 90 degrees. For 179 and 1 the difference is 178,
// and the smaller of 178 and 2 gives 2.
int AngleBetween(int a, int b) {
    const int difference = std::abs(a - b) % 180;
    return std::min(difference, 180 - difference);
}

std::ptrdiff_t Count(const Blocks& blocks, const std::function<bool(const CodeConnBlock&)>& fits) {
    return std::count_if(blocks.begin(), blocks.end(), fits);
}

// Has the classifier judge each Data Matrix candidate again and collects the blocks of those it
// accepts. ClassifyContours must have run before, as it fills the list of candidates.
Blocks AcceptedDataMatrix(OVContourImg& image) {
    Blocks accepted;
    for (int contour : image.dataMatrixCandidates) {
        CodeConnBlock block;
        lvx::LVXContourClassifier(&image).RejudgeDataMatrix(contour, block);
        // The verdict is read from the flags of the contour, which RejudgeDataMatrix sets; the
        // block alone does not tell whether it was accepted.
        if (image.GetContourInfoSet()[contour].flags & ContourInfo::kAcceptedAsDataMatrix) accepted.push_back(block);
    }
    return accepted;
}

TEST(ClassifyContours, FinderPatterns) {
    struct Case {
        const char* name;
        SymbolRequest request;
        // The exact number of finders expected in each list. A QR code has three, a Micro QR code
        // one, and a symbol must leave the lists of the other kinds empty.
        std::size_t qr, aztec, maxiCode;
        // Compared only for Aztec, where 1 goes with the compact finder and 0 with the full one.
        int scaleFlag = 0;
    };
    for (const Case& c : std::vector<Case>{
             {"QR 1", {"58", "01234567", {}}, 3, 0, 0},
             {"QR 7", {"58", "0123456789", {"--vers=7"}}, 3, 0, 0},
             {"Micro QR", {"97", "12345", {}}, 1, 0, 0},
             {"Aztec compact", {"92", "Aztec", {"--vers=1"}}, 0, 1, 0, 1},
             {"Aztec full", {"92", "Aztec", {"--vers=10"}}, 0, 1, 0, 0},
             {"MaxiCode", {"57", "MaxiCode", {"--scale=1"}}, 0, 0, 1},
             {"DataMatrix", {"71", "123456", {"--vers=10"}}, 0, 0, 0},
             {"DotCode", {"115", "DotCode test", {"--scale=4"}}, 0, 0, 0},
         }) {
        for (double degrees : kTurns) {
            // These two are drawn with a scale option, so their modules are already pixels and are
            // not enlarged again.
            const bool isDrawnInPixels = c.maxiCode > 0 || c.request.symbology == "115";
            const Scene scene = Classify(c.request, At(degrees, isDrawnInPixels ? 1 : 4));
            ASSERT_EQ(scene.contours->qrBlocks.size(), c.qr) << c.name << " at " << degrees;
            ASSERT_EQ(scene.contours->aztecBlocks.size(), c.aztec) << c.name << " at " << degrees;
            ASSERT_EQ(scene.contours->maxiCodeBlocks.size(), c.maxiCode) << c.name << " at " << degrees;
            for (const CodeConnBlock& finder : scene.contours->qrBlocks) {
                EXPECT_EQ(finder.blockValue, 100) << c.name;
                // A finder is 7 modules wide, so its two sides make 14 modules: 28 and 28 pixels
                // give 56, and 56 / 14 is the 4 pixels of a module.
                EXPECT_NEAR((finder.longSide + finder.shortSide) / 14.0, 4, 0.1) << c.name;
                // The vertices lie on the outermost pixels, so a finder 28 pixels wide has corners
                // 27 apart.
                EXPECT_NEAR(OV_Quad(finder.vertices).GetArea(), 27 * 27, 27) << c.name;
            }
            for (const CodeConnBlock& finder : scene.contours->aztecBlocks) {
                EXPECT_EQ(finder.scaleFlag, c.scaleFlag) << c.name;
                EXPECT_NEAR(finder.moduleSize, 4, 0.1) << c.name;
                EXPECT_NEAR(finder.angle, degrees, 2) << c.name;
            }
            for (const CodeConnBlock& bullseye : scene.contours->maxiCodeBlocks) {
                EXPECT_GE(bullseye.grade, 5);
                EXPECT_NEAR(bullseye.radius, 46.4, 1);
            }
        }
    }
}

TEST(ClassifyContours, FinderPatternsInPoorPictures) {
    // At(0, 2) is clean but small; the others have larger modules with a blur of one pixel and
    // noise.
    for (const Look& look : {At(0, 2), Poor(0, 6, 1, 12), Poor(17, 6, 1, 12)}) {
        EXPECT_EQ(Classify({"58", "0123456789", {"--vers=7"}}, look).contours->qrBlocks.size(), 3u)
            << look.modulePixels;
    }
    // The blur of the last ones leaves nothing of the dot in the middle.
    for (const Look& look : {At(0, 2), At(17, 2), Poor(0, 3, 1.2, 2), Poor(17, 3, 1.2, 2)}) {
        const Scene scene = Classify({"92", "Aztec", {"--vers=1"}}, look);
        EXPECT_EQ(scene.contours->aztecBlocks.size(), 1u) << look.modulePixels << " at " << look.degrees;
        // Rings without their middle must still count as Aztec and not as a bullseye.
        EXPECT_TRUE(scene.contours->maxiCodeBlocks.empty()) << look.modulePixels << " at " << look.degrees;
    }
}

TEST(ClassifyContours, FinderPatternsThatLean) {
    // True if some vertex of the finder lies less than 4 pixels, one module, from the corner. Any
    // vertex will do, so the test does not depend on their order.
    const auto isAt = [](const cv::Point2f& corner, const CodeConnBlock& finder) {
        return std::ranges::any_of(finder.vertices, [&](const OVPoint_<int>& vertex) {
            return std::hypot(vertex.x - corner.x, vertex.y - corner.y) < 4;
        });
    };
    for (double shear : {-0.8, -0.4, 0.4, 0.8}) {
        for (double degrees : kTurns) {
            Look look = At(degrees);
            look.shear = shear;
            const Scene qr = Classify({"58", "01234567", {}}, look);
            ASSERT_EQ(qr.contours->qrBlocks.size(), 3u) << shear << " at " << degrees;
            // The corners of the QR code that hold a finder: top left, top right and bottom left.
            // Corner 2, the bottom right, has none.
            for (int corner : {0, 1, 3}) {
                EXPECT_TRUE(std::ranges::any_of(
                    qr.contours->qrBlocks,
                    [&](const CodeConnBlock& finder) { return isAt(qr.picture.corners[corner], finder); }))
                    << corner << " leaning by " << shear << " at " << degrees;
            }
            const Scene aztec = Classify({"92", "Aztec", {"--vers=1"}}, look);
            ASSERT_EQ(aztec.contours->aztecBlocks.size(), 1u) << shear << " at " << degrees;
            // Shear leaves an area as it is, so one number serves every lean. The compact finder
            // is 9 modules or 36 pixels wide, which puts its corners 35 apart.
            EXPECT_NEAR(OV_Quad(aztec.contours->aztecBlocks[0].vertices).GetArea(), 35 * 35, 70) << shear;
        }
    }
}

// Draws a finder of 7 by 7 modules at 16 pixels each, as a black, a white and a black square with
// round corners, each painted over the last.
DrawnSymbol DrawRoundedFinder(double radius) {  // as a share of half a side
    constexpr int kModule = 16;
    DrawnSymbol finder{cv::Mat(7 * kModule, 7 * kModule, CV_8U, cv::Scalar(255)), ""};
    int colour = 0;
    for (const int modules : {7, 5, 3}) {
        // The "| 1" makes the size of the round brush odd, so that it has a middle pixel. For 7
        // modules and radius 0.4, side is 112, round is 45 and from is 22.
        const int side = modules * kModule, round = int(radius * side) | 1, from = (7 * kModule - side + round) / 2;
        cv::Mat square = cv::Mat::zeros(finder.modules.size(), CV_8U);
        square(cv::Rect(from, from, side - round, side - round)) = 255;
        // Growing a smaller square with a round brush rounds its corners. In the example, 67
        // pixels grow by 22 on either side to 111, nearly the full 112.
        cv::dilate(square, square, cv::getStructuringElement(cv::MORPH_ELLIPSE, {round, round}));
        // The square serves as a mask here: only its pixels take the colour.
        finder.modules.setTo(colour, square);
        colour = 255 - colour;
    }
    return finder;
}

TEST(ClassifyContours, RoundedFinderPatternsThatLean) {
    std::mt19937 random(1);
    for (const double radius : {0.4, 0.7}) {
        for (const double shear : {-0.8, -0.4, 0.4, 0.8}) {
            for (const double degrees : kTurns) {
                // Each pixel of the drawing counts as a module here, so 0.5 turns the 16 pixels of
                // a finder's module into 8, and the margin of 40 into 20 pixels.
                const Look look{.modulePixels = 0.5, .degrees = degrees, .shear = shear, .marginModules = 40};
                const cv::Mat picture = testing::MakePicture(DrawRoundedFinder(radius), look, random).image;
                OVContourImg contours(testing::Binarize(picture), INT_MAX, nullptr, 1);
                contours.ClassifyContours();
                EXPECT_EQ(contours.qrBlocks.size(), 1u) << radius << " leaning by " << shear << " at " << degrees;
            }
        }
    }
}

TEST(ClassifyContours, DataMatrixByItsTimingSides) {
    // Several sizes of symbol for the same short data, because the version option sets the size.
    for (const char* version : {"--vers=1", "--vers=5", "--vers=10", "--vers=15", "--vers=25", "--vers=30"}) {
        for (double degrees : kTurns) {
            const Scene scene = Classify({"71", "12", {version}}, At(degrees));
            const Blocks accepted = AcceptedDataMatrix(*scene.contours);
            ASSERT_EQ(accepted.size(), 1u) << version << " at " << degrees;
            EXPECT_GE(accepted[0].score, 65) << version << " at " << degrees;
            EXPECT_NEAR(accepted[0].moduleSize, 4, 0.2) << version << " at " << degrees;
            EXPECT_TRUE(OV_Quad(accepted[0].vertices).IsClockwise());
            // The corner of the L is the symbol's bottom left.
            const cv::Point2f corner = scene.picture.corners[3];
            // Vertex 3 must be that corner at each angle, within 4 pixels, so the order of the
            // vertices tells how the symbol is turned.
            EXPECT_LT(accepted[0].vertices[3].DistanceTo({cvRound(corner.x), cvRound(corner.y)}), 4) << version;
        }
    }
    // Codes of other kinds may well put contours among the candidates; what counts is that the
    // classifier accepts none of them.
    for (const SymbolRequest& other : std::vector<SymbolRequest>{{"58", "0123456789", {"--vers=7"}},
                                                                 {"92", "Aztec", {"--vers=10"}},
                                                                 {"55", "PDF417 data for testing", {"--cols=3"}},
                                                                 {"20", "Code 128", {"--height=50"}}}) {
        EXPECT_TRUE(AcceptedDataMatrix(*Classify(other, At(0)).contours).empty()) << other.symbology;
    }
}

// Wipes part of one solid side and expects the symbol to be accepted all the same, with the module
// size of the whole symbol.
TEST(ClassifyContours, DataMatrixWithAThinSolidSide) {
    constexpr int kModule = 5, kMargin = 40;
    std::mt19937 random(1);
    // 40 / 5 gives a margin of exactly 8 modules, so the symbol starts at pixel 40 and the cuts
    // below hit its edge.
    const Look look{.modulePixels = kModule, .marginModules = kMargin / kModule};
    for (const char* version : {"--vers=3", "--vers=7", "--vers=12"}) {
        // Pixels taken off a side that is 5 thick, which leaves 3 or 2.
        for (const int cut : {2, 3}) {
            const cv::Mat whole =
                testing::MakePicture(testing::DrawSymbol({"71", "12", {version}}), look, random).image;
            // Cloned, because copies of a cv::Mat share their pixels and both cuts would land in
            // the same picture.
            cv::Mat thinLeft = whole.clone(), thinBottom = whole.clone();
            thinLeft.colRange(0, kMargin + cut) = 255;
            // Whitens the lower margin and the lowest pixel rows of the symbol, where its other
            // solid side lies.
            thinBottom.rowRange(whole.rows - kMargin - cut, whole.rows) = 255;
            for (const cv::Mat& picture : {thinLeft, thinBottom}) {
                OVContourImg contours(testing::Binarize(picture), INT_MAX, nullptr, 1);
                contours.ClassifyContours();
                const Blocks accepted = AcceptedDataMatrix(contours);
                ASSERT_EQ(accepted.size(), 1u) << version << " without " << cut << " pixels";
                EXPECT_NEAR(accepted[0].moduleSize, kModule, 0.2) << version << " without " << cut << " pixels";
            }
        }
    }
}

// With two pixels a module, blur alone makes one run half as long again as the next.
TEST(ClassifyContours, BlurredDataMatrixCodesOfSmallModules) {
    // 8 versions at 3 angles make the 24 pictures, of which two thirds must be read.
    constexpr int kVersions = 8, kFewestAccepted = 16;  // of 24
    int accepted = 0;
    for (int version = 1; version <= kVersions; ++version) {
        for (const double degrees : kTurns) {
            const Scene scene =
                Classify({"71", "12", {"--vers=" + std::to_string(version)}}, Poor(degrees, 2.2, 1.1, 2));
            // Adds the number of accepted blocks, so a picture adds nothing when its symbol is
            // missed.
            accepted += static_cast<int>(AcceptedDataMatrix(*scene.contours).size());
        }
    }
    EXPECT_GE(accepted, kFewestAccepted);
}

TEST(ClassifyContours, BarsOfLinearCodes) {
    struct Case {
        const char* name;
        SymbolRequest request;
        // Number of dark bars. Code 128 has 3 for each of start, 12 characters and check, and 4
        // for the stop: 14 * 3 + 4 = 46. Code 39 has 5 for each of 6 characters and 2 asterisks,
        // and EAN-13 has 2 for each of 12 digits and 6 in its guards.
        int bars;
    };
    for (const Case& c : std::vector<Case>{{"Code 128", {"20", "Code 128 abc", {}}, 46},
                                           {"Code 39", {"8", "CODE39", {}}, 40},
                                           {"EAN-13", {"13", "123456789012", {}}, 30}}) {
        for (double degrees : kTurns) {
            for (bool isPoor : {false, true}) {
                const Look look = isPoor ? Poor(degrees, 4, 1, 12) : At(degrees);
                const Scene scene = Classify(c.request, look, 50);
                const auto found = Count(scene.contours->linearPdf417Blocks, [&](const CodeConnBlock& bar) {
                    // A negative sideIndex tells a bar from a column, and kindFlag 1 a dark bar
                    // from a light one. Bars are 50 modules or 200 pixels long, so half the length
                    // is enough to count.
                    return bar.sideIndex < 0 && bar.kindFlag == 1 && bar.longSide > 100 &&
                           AngleBetween(bar.angle, static_cast<int>(degrees)) <= 2;
                });
                // Fewer bars are asked of poor pictures on the diagonal: of 46 bars at least 31
                // there, and 42 elsewhere.
                const double share = isPoor && degrees == 45 ? 0.66 : 0.9;
                EXPECT_GE(found, share * c.bars) << c.name << " at " << degrees << (isPoor ? " poor" : "");
            }
        }
    }
}

// Checks the geometry of every block in the list, so one stray block that is no bar of the code
// would fail it.
TEST(ClassifyContours, QuadsOfBars) {
    for (int degrees : {0, 30, 90, 120}) {
        const Scene scene = Classify({"20", "Quads", {}}, At(degrees, 6), 30);
        ASSERT_FALSE(scene.contours->linearPdf417Blocks.empty());
        for (const CodeConnBlock& bar : scene.contours->linearPdf417Blocks) {
            const OV_Quad quad(bar.vertices);
            EXPECT_LE(AngleBetween(bar.angle, degrees), 1) << degrees;
            EXPECT_TRUE(quad.IsClockwise()) << degrees;
            // Edge 0 is a short end of the bar and edge 1 a long side.
            EXPECT_LT(quad.GetEdges()[0].GetRealLength(), quad.GetEdges()[1].GetRealLength()) << degrees;
            // 30 modules of 6 pixels.
            EXPECT_NEAR(bar.longSide, 180, 3) << degrees;
            // A bar is a whole number of modules wide, give or take a pixel: 13 leaves 1 and 17
            // leaves -1, but 15 leaves 3 and fails.
            EXPECT_NEAR(std::remainder(bar.shortSide, 6), 0, 1) << degrees;
            const OVPoint_<int> first = quad.GetEdges()[0].GetMidPoint(), second = quad.GetEdges()[2].GetMidPoint();
            // The end nearer the top left comes first, which settles the order of the vertices for
            // a bar that looks the same after half a turn. The 1 allows for rounding.
            EXPECT_LE(first.x + first.y, second.x + second.y + 1) << degrees;
        }
    }
}

// Dark bars that touch a frame form one contour with it, so such a code is found by the light bars
// between them, which have kindFlag 0.
TEST(ClassifyContours, LightBarsOfAFramedCode) {
    for (double degrees : kTurns) {
        const Scene scene = Classify({"89", "1234567890123", {}}, At(degrees), 50);
        EXPECT_GE(Count(scene.contours->linearPdf417Blocks, [](const CodeConnBlock& b) { return b.kindFlag == 0; }),
                  38);
    }
}

// Builds a table with a bar code in each cell. The ruled lines enclose white areas much like a
// framed code does, yet no light bars may come from them.
TEST(ClassifyContours, CellsOfATableAreNoLightBars) {
    constexpr int kRows = 7, kMargin = 10, kModulePixels = 3;
    const cv::Mat code = testing::DrawSymbol({"3", "0123456789", {}}, 12).modules;
    // Leaves 10 white modules on the left and right of the code and 5 above and below, so the bars
    // never touch the lines.
    const cv::Size cell(code.cols + 2 * kMargin, code.rows + kMargin);
    cv::Mat table(kRows * cell.height + 2 * kMargin, cell.width + 2 * kMargin, CV_8U, cv::Scalar(255));
    for (int row = 0; row < kRows; ++row) {
        const cv::Point corner(kMargin, kMargin + row * cell.height);
        // The lower line of a cell falls on the upper line of the next one, so neighbours share
        // it.
        cv::rectangle(table, corner, corner + cv::Point(cell), 0);
        code.copyTo(table(cv::Rect(corner + cv::Point(kMargin, kMargin / 2), code.size())));
    }
    // Nearest neighbour adds no grey pixels, so the edges stay sharp.
    cv::resize(table, table, {}, kModulePixels, kModulePixels, cv::INTER_NEAREST);
    OVContourImg contours(testing::Binarize(table), INT_MAX, nullptr, 1);
    contours.ClassifyContours();
    // At least one block for each row, so that the zero below does not come from a table in which
    // nothing was found.
    EXPECT_GE(contours.linearPdf417Blocks.size(), size_t(kRows));
    EXPECT_EQ(Count(contours.linearPdf417Blocks, [](const CodeConnBlock& b) { return b.kindFlag == 0; }), 0);
}

TEST(ClassifyContours, ColumnsOfStackedCodes) {
    struct Case {
        const char* name;
        SymbolRequest request;
        // Bounds for blocks of nearly full height. PDF417 with 3 data columns has 2 more for the
        // row indicators, which makes 5, and its start and stop patterns have 4 and 5 bars, which
        // makes 9.
        int leastColumns, mostColumns, leastBars, mostBars;
    };
    for (const Case& c : std::vector<Case>{
             {"PDF417", {"55", "PDF417 data is here for testing", {"--cols=3"}}, 5, 5, 9, 9},
             {"MicroPDF417", {"84", "MicroPDF417 data", {"--cols=3"}}, 3, 4, 8, 15},
         }) {
        // 180 and 197 stand the symbol on its head, where the marked side must still face the
        // start of the rows.
        for (double degrees : {0, 17, 45, 180, 197}) {
            const Scene scene = Classify(c.request, At(degrees));
            const testing::Corners& corners = scene.picture.corners;
            const double height = cv::norm(corners[3] - corners[0]);
            // Unit vector along the rows, from the symbol's top left to its top right.
            const cv::Point2f reading = (corners[1] - corners[0]) / cv::norm(corners[1] - corners[0]);
            int columns = 0, bars = 0;
            for (const CodeConnBlock& block : scene.contours->linearPdf417Blocks) {
                // Leaves out fragments; only blocks of at least 0.9 of the symbol's height are
                // counted.
                if (block.longSide < 0.9 * height) continue;
                bars += block.sideIndex < 0 && block.kindFlag == 1;
                if (block.sideIndex < 0) continue;
                ++columns;
                // The side runs from vertex sideIndex to the next one; the remainder leads from
                // vertex 3 back to vertex 0.
                const OV_LineSegmentEnhanced side(block.vertices[block.sideIndex],
                                                  block.vertices[(block.sideIndex + 1) % 4]);
                OV_LineSegmentEnhanced outward = side;
                outward.TranslateBasedOnDirection(LSTD_LEFT, 100);
                const OVPoint_<int> from = side.GetMidPoint(), to = outward.GetMidPoint();
                // The side was shifted by 100 pixels to its left. Along the rows that must come to
                // less than -90, so the marked side is the one nearer the start, with some 25
                // degrees of tolerance.
                EXPECT_LT((to.x - from.x) * reading.x + (to.y - from.y) * reading.y, -90)
                    << c.name << " at " << degrees;
                // The angle of a column is a quarter turn from that of a bar, which equals the
                // symbol's own.
                EXPECT_LE(AngleBetween(block.angle, static_cast<int>(degrees) + 90), 2) << c.name;
            }
            EXPECT_GE(columns, c.leastColumns) << c.name << " at " << degrees;
            EXPECT_LE(columns, c.mostColumns) << c.name << " at " << degrees;
            EXPECT_GE(bars, c.leastBars) << c.name << " at " << degrees;
            EXPECT_LE(bars, c.mostBars) << c.name << " at " << degrees;
        }
    }
}

TEST(ClassifyContours, BarsOfDataBar) {
    struct Case {
        SymbolRequest request;
        // Just a lower bound; further blocks in the list do no harm here.
        std::size_t least;
    };
    for (const Case& c : std::vector<Case>{{{"29", "0123456789012", {"--height=33"}}, 20},
                                           {{"79", "0123456789012", {}}, 8},
                                           {{"80", "0123456789012", {}}, 14},
                                           {{"81", "[01]98898765432106[3202]012345[15]991231", {"--cols=2"}}, 25}}) {
        for (double degrees : kTurns) {
            EXPECT_GE(Classify(c.request, At(degrees)).contours->dataBarBlocks.size(), c.least)
                << c.request.symbology << " at " << degrees;
        }
    }
}

TEST(ClassifyContours, BarsOfPostalCodes) {
    struct Case {
        const char* name;
        SymbolRequest request;
    };
    for (const Case& c : std::vector<Case>{{"POSTNET", {"40", "123456789", {}}},
                                           {"Intelligent Mail", {"85", "01234567094987654321-01234", {}}},
                                           {"RM4SCC", {"70", "W1J0TR01", {}}},
                                           {"KIX", {"90", "2500GG30250", {}}},
                                           {"Australia Post", {"63", "12345678", {}}}}) {
        const cv::Mat modules = testing::DrawSymbol(c.request, 0).modules;
        ASSERT_FALSE(modules.empty());
        // Bars and gaps are one module wide each, and a bar stands at either end: 5 modules hold 3
        // bars.
        const int bars = (modules.cols + 1) / 2;
        for (const Look& look : {At(0), At(17), At(45), Poor(0, 8, 2, 9), Poor(17, 8, 2, 9)}) {
            const Scene scene = Classify(c.request, look);
            const auto hasRightAngle = [&](const CodeConnBlock& bar) {
                constexpr int kLargestNoise = 9;  // pixels
                // With noise, blocks of 9 pixels or less are taken for specks and left out. In a
                // clean picture the shortest bars count too.
                return (look.noiseSigma == 0 || bar.longSide > kLargestNoise) &&
                       AngleBetween(bar.angle, static_cast<int>(look.degrees)) <= 12;
            };
            // Bars of different heights may be split between the two lists, so they are added up.
            const auto found = Count(scene.contours->linearPdf417Blocks, hasRightAngle) +
                               Count(scene.contours->smallBlocks, hasRightAngle);
            // No more blocks than bars: a bar that appeared in both lists would be counted twice
            // and could break this.
            EXPECT_LE(found, bars) << c.name << " at " << look.degrees << ", " << look.modulePixels;
            // Blur and noise make some of the shortest bars round.
            EXPECT_GE(found, look.noiseSigma == 0 ? bars : 0.95 * bars) << c.name << " at " << look.degrees;
        }
    }
}

TEST(ClassifyContours, TextHoldsFewBlocks) {
    std::mt19937 random(testing::TestSeed(31));
    testing::PageDrawer page(1600, 1600);
    page.AddTextBlock({60, 60, 1480, 1480}, 36, random);
    const OVRef<OVMatrix> binary = testing::Binarize(page.Finish(0.7, 0.2, 4, random));
    OVContourImg contours(binary, INT_MAX, nullptr, 1);
    contours.ClassifyContours();
    const auto strokes = Count(contours.linearPdf417Blocks, [](const CodeConnBlock& b) { return b.sideIndex < 0; });
    // Makes sure that the page yields plenty of strokes, since the next limit is a share of them:
    // with 400 strokes, fewer than 20 DataBar blocks.
    EXPECT_GT(strokes, 200);
    EXPECT_LT(static_cast<double>(contours.dataBarBlocks.size()), 0.05 * static_cast<double>(strokes));
    const auto columns = Count(contours.linearPdf417Blocks, [](const CodeConnBlock& b) { return b.sideIndex >= 0; });
    EXPECT_LT(static_cast<double>(columns), 0.2 * static_cast<double>(contours.GetContourSet().size()));
    EXPECT_TRUE(contours.qrBlocks.empty());
    EXPECT_TRUE(contours.aztecBlocks.empty());
    EXPECT_TRUE(contours.maxiCodeBlocks.empty());
    // Whole division: a page with 1499 contours may have 2 accepted blocks, and one with fewer
    // than 500 none.
    EXPECT_LE(AcceptedDataMatrix(contours).size(), contours.GetContourSet().size() / 500);
}

// Classifies the same image again with other masks. A new mask makes a new request, so the lists
// are cleared and filled afresh instead of being kept.
TEST(ClassifyContours, OnlyTheFormatsAskedFor) {
    const Scene scene = Classify({"58", "01234567", {}}, At(0));
    scene.contours->formatMask = 0x8000000;
    scene.contours->ClassifyContours();
    EXPECT_TRUE(scene.contours->qrBlocks.empty());
    // The mask asks for Data Matrix, and parts of a QR code are solid enough to become candidates,
    // though none of them is a Data Matrix.
    EXPECT_FALSE(scene.contours->dataMatrixCandidates.empty());
    // One of the bits in kQrFormats; a single matching bit is enough.
    scene.contours->formatMask = 0x4000000;
    scene.contours->ClassifyContours();
    EXPECT_EQ(scene.contours->qrBlocks.size(), 3u);
    EXPECT_TRUE(scene.contours->dataMatrixCandidates.empty());
}

// True if both lists have the same length and agree block by block in the fields below, so a
// different order counts as a difference.
bool AreEqual(const Blocks& a, const Blocks& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](const CodeConnBlock& x, const CodeConnBlock& y) {
        return x.contourIndex == y.contourIndex && x.vertices == y.vertices && x.angle == y.angle &&
               x.sideIndex == y.sideIndex && x.blockValue == y.blockValue;
    });
}

TEST(SlowClassifyContours, ANoisyPageOnOneThreadAndOnEight) {
    std::mt19937 random(testing::TestSeed(37));
    testing::PageDrawer page(4000, 3000);
    for (int i = 0; i < 10; ++i) {
        const SymbolRequest qr{"58", "Symbol " + std::to_string(i), {}}, bars{"20", "Symbol " + std::to_string(i), {}};
        // Five symbols to a row, in two rows: symbol 7 is centred at x = 400 + 2 * 800 and y = 800
        // + 1400. Each is turned 13 degrees further than the last.
        page.Add(testing::DrawSymbol(i % 2 ? bars : qr, 50), At(13 * i, 5),
                 cv::Point2f(400 + i % 5 * 800, 800 + i / 5 * 1400), random);
    }
    const OVRef<OVMatrix> binary = testing::Binarize(page.Finish(0, 0, 0, random));
    // Flips about one pixel in a hundred of the 12 million, which strews the page with tiny
    // contours. A pixel hit twice turns back.
    for (int i = 0; i < 120000; ++i) {
        unsigned char& pixel = binary->ptr(static_cast<int>(random() % 3000))[random() % 4000];
        pixel = 255 - pixel;
    }

    const testing::ProcessorTime tracing;
    OVContourImg single(binary, INT_MAX, nullptr, 1), parallel(binary, INT_MAX, nullptr, 8);
    // Asks for the contours first, so that their tracing falls under this clock and not under the
    // one for classifying.
    single.GetContourSet();
    EXPECT_LT(tracing.GetSeconds(), 0.5);
    const testing::ProcessorTime classifying;
    single.ClassifyContours();
    EXPECT_LT(classifying.GetSeconds(), 0.3);
    // Five QR codes with 3 finders each.
    EXPECT_EQ(single.qrBlocks.size(), 15u);
    // Bars are 50 * 5 = 250 pixels long. Each of the five codes has 10 characters of 3 bars, with
    // start and check, and a stop of 4, which makes 34; nine tenths of 170 is 153.
    EXPECT_GE(Count(single.linearPdf417Blocks, [](const CodeConnBlock& b) { return b.longSide > 200; }),
              5 * 34 * 9 / 10);

    parallel.ClassifyContours();
    // Joined slices must give the same candidates in the same order as a single thread.
    EXPECT_EQ(single.dataMatrixCandidates, parallel.dataMatrixCandidates);
    for (const auto list : {&OVContourImg::linearPdf417Blocks, &OVContourImg::smallBlocks, &OVContourImg::qrBlocks,
                            &OVContourImg::dataBarBlocks}) {
        EXPECT_TRUE(AreEqual(single.*list, parallel.*list));
    }
}

TEST(ContourClassifier, LinearCodesAreKept) {
    const auto isLinear = [](const SymbolRequest& request, const Look& look) {
        // The classifier gets a plain pointer into this scene, so the scene has to live until the
        // verdict is in.
        const Scene scene = Classify(request, look, 40);
        return lvx::LVXContourClassifier(scene.contours.get()).RejudgeOneDCodeBlock(scene.contours.get(), -1);
    };
    for (double degrees : kTurns) {
        EXPECT_TRUE(isLinear({"20", "Code 128", {}}, At(degrees))) << degrees;
        EXPECT_TRUE(isLinear({"89", "1234567890123", {}}, At(degrees))) << degrees;
    }
    EXPECT_TRUE(isLinear({"8", "CODE39", {}}, Poor(0, 2, 1, 15)));
    EXPECT_FALSE(isLinear({"58", "01234567", {}}, At(0)));
    // Without an image the answer is false, not a crash.
    EXPECT_FALSE(lvx::LVXContourClassifier(nullptr).RejudgeOneDCodeBlock(nullptr, -1));
}

// Counts lines within the area of the symbol: a MicroPDF417 must show at least 3, an Aztec code
// none.
TEST(ContourClassifier, MicroPdf417ShowsLongCleanLines) {
    const auto linesOf = [](const SymbolRequest& request, double degrees) {
        const Scene scene = Classify(request, At(degrees));
        OVQuadPoints quad;
        // The corners are rounded to whole pixels and keep their order.
        for (int i = 0; i < 4; ++i)
            quad[i] = {cvRound(scene.picture.corners[i].x), cvRound(scene.picture.corners[i].y)};
        return lvx::LVXContourClassifier(scene.contours.get()).ReJudgeMicroPdf417Area(static_cast<int>(degrees), quad);
    };
    for (double degrees : kTurns) {
        EXPECT_GE(linesOf({"84", "MicroPDF417 data", {"--cols=3"}}, degrees), 3) << degrees;
        EXPECT_EQ(linesOf({"92", "Aztec", {"--vers=10"}}, degrees), 0) << degrees;
    }
    // Without an image there are no lines to count.
    EXPECT_EQ(lvx::LVXContourClassifier(nullptr).ReJudgeMicroPdf417Area(0, {}), 0);
}

}  // namespace
}  // namespace orvane
