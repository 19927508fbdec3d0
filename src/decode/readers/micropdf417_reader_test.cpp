/*
 * Checks the MicroPDF417 reader on symbols drawn by an encoder and placed in slightly noisy
 * pictures. One test goes through the symbol sizes, upright and upside down; the other cuts the
 * two-dimensional component out of composite symbols. Both hand picture and corners to one helper,
 * which sets up the code area and the reader, and then compare the text and the single modules
 * with what was drawn.
 */
#include "decode/readers/micropdf417_reader.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "decode/module_function_table.h"
#include "main/lvx_main/entry/module_table_fill.h"
#include "settings/barcode_format.h"
#include "testing/module_matrix.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// Tells the reader whether the symbol is part of a composite and how many columns it has. The
// default of -1 columns goes with symbols that stand alone.
struct Component {
    bool isComposite = false;
    int columns = -1;
};

// The whole picture, with the zone where the symbol is.
OVRef<matrixcore::Result> Read(const cv::Mat& image, const Corners& corners, double modulePixels, Component component) {
    // The reader takes its detector from this table and returns nothing while the entry is empty,
    // so the table has to be filled before the first read.
    LVXModuleLoader::Instance().FillOnce(FillModuleFunctionTable);
    const OVRef<OVMatrix> grey = ToOVMatrix(image);
    // The window spans about twelve modules, and the lowest bit is set to keep it odd: 3 pixels
    // for a module give 36 | 1 = 37.
    const OVRef<OVMatrix> binary = AdaptiveBinary(*grey, int(modulePixels * 12) | 1, 10);
    auto area = MakeOVRefOfObject<LVX_CodeArea>(image.cols, image.rows);
    OVQuadPoints vertices;
    for (int i = 0; i < 4; ++i) vertices[i] = {int(corners[i].x), int(corners[i].y)};
    area->SetVertices(vertices);
    area->pdf417.compositeFlag = component.isComposite;
    area->pdf417.compositeColumnCount = component.columns;
    DecodeHints hints;
    MicroPDF417Reader reader;
    reader.codeArea = area.get();
    reader.hints = &hints;
    OVRef<matrixcore::Result> result;
    OVRef<OVMatrix> samples;
    reader.decode(result, binary, grey, samples);
    return result;
}

// One pixel for each module of a row, as `modules` has several rows of pixels for one of the symbol.
bool HasModulesOf(const matrixcore::BitMatrix& read, const cv::Mat& modules) {
    // With 20 drawn rows for 10 symbol rows the height is 2, and rows 0, 2, 4 and so on are
    // compared. A height of 0 means that more rows were read than drawn, which fails below.
    const int height = modules.rows / int(read.height);
    if (int(read.width) != modules.cols || height < 1) return false;
    for (int y = 0; y < int(read.height); ++y) {
        for (int x = 0; x < modules.cols; ++x) {
            if (read.get(x, y) != (modules.at<uint8_t>(y * height, x) < 128)) return false;
        }
    }
    return true;
}

TEST(MicroPDF417Reader, ReadsEverySizeUprightAndTurned) {
    constexpr int kSizes = 28;  // that the encoder chooses for letters
    std::mt19937 random(TestSeed(5));
    std::set<std::pair<int, int>> sizes;
    for (const int columns : {1, 2, 3, 4}) {
        // The step grows with the length, from 3 to 4, from 20 to 22 and from 100 to 106, so short
        // texts are tried densely and long ones sparsely.
        for (int length = 3; length <= 250; length += 1 + length / 20) {
            std::string text(length, 'A');
            for (char& letter : text) letter = char('A' + random() % 26);
            const DrawnSymbol symbol = DrawSymbol({"84", text, {"--cols=" + std::to_string(columns)}});
            // Lengths that the encoder refuses for this number of columns are passed over, and so
            // are those that lead to a size already seen. The set therefore counts distinct sizes,
            // which the check at the end relies on.
            if (symbol.modules.empty() || !sizes.emplace(symbol.modules.cols, symbol.modules.rows).second) continue;
            const SymbolPicture picture = MakePicture(symbol, {.modulePixels = 3, .noiseSigma = 2}, random);
            for (const bool isTurned : {false, true}) {
                cv::Mat image = picture.image;
                Corners corners = picture.corners;
                if (isTurned) {
                    cv::rotate(picture.image, image, cv::ROTATE_180);
                    for (int i = 0; i < 4; ++i) {
                        // After a half turn the opposite corner takes each place, so index 0 is
                        // again the top left of the picture. The zone is thus given as if the
                        // symbol were upright, and the reader has to find the turn itself.
                        const cv::Point2f& corner = picture.corners[(i + 2) % 4];
                        corners[i] = {float(image.cols) - corner.x, float(image.rows) - corner.y};
                    }
                }
                const auto result = Read(image, corners, picture.modulePixels, {});
                ASSERT_TRUE(result) << text << " in " << columns << " columns, " << symbol.modules.rows << " rows";
                EXPECT_EQ(result->text, text);
                EXPECT_TRUE(HasModulesOf(*result->moduleMatrix, symbol.modules)) << text;
                EXPECT_GE(result->confidence, 80);
            }
        }
    }
    EXPECT_GE(int(sizes.size()), kSizes);
}

// The component above a linear code, which has no left pattern where the code is narrow.
TEST(MicroPDF417Reader, ReadsCompositeComponents) {
    std::mt19937 random(TestSeed(5));
    struct Case {
        const char* name;
        SymbolRequest request;
        int dataColumns;
        cv::Rect component;  // modules
        std::string text = "211234";
    };
    // The rectangle keeps the component's modules and cuts off the linear code: {1, 0, 55, 10}
    // starts at column 1 and takes 55 columns and 10 rows. The last expected text is split after
    // \x1D because the hexadecimal escape would otherwise take in the characters 8004AB that
    // follow.
    for (const Case& c : std::vector<Case>{
             {"two columns", {"137", "[21]1234", {"--primary=1234567890123"}}, 2, {1, 0, 55, 10}},
             {"three columns", {"130", "[21]1234", {"--primary=1234567"}}, 3, {0, 0, 72, 8}},
             {"four columns", {"130", "[21]1234", {"--primary=331234567890"}}, 4, {0, 0, 99, 6}},
             {"a number that begins like bytes",
              {"130", "[90]23BCD[8004]AB", {"--primary=331234567890"}},
              4,
              {0, 0, 99, 6},
              "9023BCD\x1D"
              "8004AB"},
         }) {
        DrawnSymbol symbol = DrawSymbol(c.request);
        ASSERT_FALSE(symbol.modules.empty()) << symbol.error;
        // The clone gives the cut pixels of its own, in place of a view into the larger matrix
        // that is being replaced.
        symbol.modules = symbol.modules(c.component).clone();
        const SymbolPicture picture = MakePicture(symbol, {.modulePixels = 4, .noiseSigma = 2}, random);
        const auto result = Read(picture.image, picture.corners, picture.modulePixels, {true, c.dataColumns});
        ASSERT_TRUE(result) << c.name;
        EXPECT_EQ(result->text, c.text) << c.name;
        EXPECT_TRUE(HasModulesOf(*result->moduleMatrix, symbol.modules)) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
