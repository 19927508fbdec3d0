/*
 * Checks TryDeblurShortcuts on drawn linear codes, from runs of pixels to the barcode that the
 * processor returns. ScannedZone draws a code, probes its binary picture at three heights and
 * fills the zone's run lists, group indices and line ends from them. Read makes the call and then
 * fetches the processor's data, so a test that needs another kind of zone changes it through
 * GetLocalized before that. The tests cover both scan modes and directions, formats read under
 * another name, rows without a code, and zones that the shortcuts refuse.
 */
#include "decode/modes/deblur_shortcuts.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "decode/images/scaled_image_step.h"
#include "pipeline/decoded_barcode.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/probe_line.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

using testing::LinearCode;

// Also the tolerance for corners below: they may lie one module off.
constexpr int kModulePixels = 4;

// A zone with the lines that it was found by, as the direct scans leave it.
class ScannedZone {
public:
    ScannedZone(const LinearCode& code, int localizationMode, uint64_t formats, double degrees = 0)
        : picture(Draw(code, degrees)), zone(picture) {
        // Zones stand upright, whichever way their code does.
        OVQuadPoints corners = zone.area.GetVertices();
        // For a code on its head the first corner lies at the bottom right of the page; starting
        // two corners later puts the top left one first again.
        if (degrees == 180) std::rotate(corners.begin(), corners.begin() + 2, corners.end());
        zone.area.SetVertices(corners);
        constexpr double kHeights[] = {0.3, 0.5, 0.7};
        // AddLine reads the corners, so it follows SetVertices, and the localized zone below is
        // made from the area that it fills.
        for (double height : kHeights) AddLine(height);
        zone.area.formats.groups = BFG_LINEAR;
        zone.area.localizationMode = localizationMode;
        // A known starting state, so that the tests can tell whether the reading changed it.
        zone.area.linearClassificationState = LCS_EXCLUDES_MATRIX_CODES;
        const auto source = MakeOVRefOfObject<OVSourceImageObject>(zone.binary, 0);
        const LocatingImage image{.locatedImage = zone.binary,
                                  .locatedTransform = OVTransform::GetIdentityMatrix(),
                                  .grayscaleTransformationMode = GTM_ORIGINAL};
        wrapper.localizedBarcode = MakeOVRefOfObject<LocalizedBarcodeObject>(
            zone.area, BF_ALL, image, MakeOVRefOfObject<OVRegionImageInfo>(zone.binary, kIdentity), source);
        // The clone keeps edges that a decoder moves apart from the area held here.
        wrapper.codeAreaInfo = MakeOVRefOfObject<LVXCodeAreaInfo>(zone.binary, zone.area.Clone(), OVRef<OVMatrix>(),
                                                                  OVRef<LVX_CodeArea>(), OVRef<OVMatrix>());
        wrapper.formats = formats;
        wrapper.formatSpecifications = &specifications;
        processor = MakeOVRefOfObject<DP_DeblurModes>(source);
        contourImage = MakeOVRefOfObject<OVContourImg>(0, source.get(), 1);
    }

    OVRef<DecodeBarcodeObject> Read(bool& applies) {
        // Kept apart from the barcode, because the call also returns true when nothing was read.
        applies = TryDeblurShortcuts(wrapper, *processor, contourImage);
        return processor->GetEntityData(false);
    }
    LocalizedBarcodeObject& GetLocalized() { return *wrapper.localizedBarcode; }

    // Declared before the zone, which is built from it: members are initialized in the order of
    // their declaration.
    testing::SymbolPicture picture;

private:
    static constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

    static testing::SymbolPicture Draw(const LinearCode& code, double degrees) {
        // A fixed seed gives the same picture on every run.
        std::mt19937 random(1);
        testing::Look look;
        look.modulePixels = kModulePixels;
        look.degrees = degrees;
        return testing::MakePicture(testing::DrawSymbol(code.request), look, random);
    }

    void AddLine(double height) {
        const OVQuadPoints& corners = zone.area.GetVertices();
        // A share of the way down the left side: between y 100 and 200, a height of 0.3 probes row
        // 130.
        const int y = static_cast<int>(corners[0].y + height * (corners[3].y - corners[0].y));
        OV_BinaryImageProbeLine line({zone.binary.get(), {0, y}, {zone.binary->GetCols() - 1, y}}, 0);
        std::vector<SegmentInfo> runs = line.GetSegmentInfoVector();
        // The probe crosses the whole picture, so its first and last runs are the margins. Without
        // them the row starts and ends with a bar of the code. At least three runs are needed, as
        // the lines below use what is left.
        runs.erase(runs.begin());
        runs.pop_back();
        std::vector<int>& widths = zone.area.scanRunLists.emplace_back();
        for (const SegmentInfo& run : runs) widths.push_back(run.length);
        // Both ends count: runs from x 20 to 219 are 200 pixels wide.
        zone.area.scanGroupIndices.push_back(runs.back().endX - runs.front().startX + 1);
        zone.area.scanLineEnds.push_back({OVPoint_<int>(runs.front().startX, y), OVPoint_<int>(runs.back().endX, y)});
    }

    testing::LinearZone zone;
    LVX_BarcodeFormatSpecification specification;
    // The wrapper points at this vector, so a copy of a ScannedZone would still refer to the first
    // one's.
    std::vector<LVX_BarcodeFormatSpecification*> specifications{&specification};
    DW_DeblurModes wrapper;
    OVRef<DP_DeblurModes> processor;
    OVRef<OVContourImg> contourImage;
};

TEST(DeblurShortcuts, ScannedZonesAreReadByTheirLines) {
    for (int mode : {LM_ONED_FAST_SCAN, LM_SCAN_DIRECTLY}) {
        for (const LinearCode& code : testing::PlainLinearCodes()) {
            for (int degrees : {0, 180}) {
                ScannedZone zone(code, mode, code.format, degrees);
                bool applies = false;
                const OVRef<DecodeBarcodeObject> barcode = zone.Read(applies);
                EXPECT_TRUE(applies);
                ASSERT_TRUE(barcode) << code.name << ", mode " << mode << ", " << degrees;
                EXPECT_EQ(barcode->payload.text, code.text) << code.name;
                // The upright corners were given to the zone, so 180 can only come from the
                // reading itself.
                EXPECT_EQ(barcode->GetAngle(), degrees) << code.name;
                testing::Corners corners;
                for (int i = 0; i < 4; ++i) {
                    corners[i] = {float(barcode->GetVertices()[i].x), float(barcode->GetVertices()[i].y)};
                }
                EXPECT_LE(testing::LargestCornerDistance(zone.picture.corners, corners), kModulePixels) << code.name;
                // An unchanged state shows that enough of the first row was decoded for the zone
                // to count as linear.
                EXPECT_EQ(zone.GetLocalized().linearClassificationState, LCS_EXCLUDES_MATRIX_CODES) << code.name;
            }
        }
    }
}

// Some formats are read as others; a task may want nothing but them.
TEST(DeblurShortcuts, VariantsAreReadAlone) {
    // Each code is read by a task that names its format alone. The Code 32 text has an A in front
    // and a check digit behind: 0, 2, 4 and 6 add up to 12, the others doubled give the digit sums
    // 2, 6, 1 and 5, and 26 ends in 6.
    for (const LinearCode& code : std::vector<LinearCode>{
             testing::GetLinearCode(BF_UPC_A),
             {"full ASCII", BF_CODE_39_EXTENDED, {"9", "Code-39?", {}}, "Code-39?"},
             {"Code 32", BF_CODE_32, {"129", "01234567", {}}, "A012345676"},
             {"Telepen numeric", BF_TELEPEN_NUMERIC, {"87", "0123456789", {}}, "0123456789"},
         }) {
        for (int mode : {LM_ONED_FAST_SCAN, LM_SCAN_DIRECTLY}) {
            bool applies = false;
            const OVRef<DecodeBarcodeObject> barcode = ScannedZone(code, mode, code.format).Read(applies);
            ASSERT_TRUE(barcode) << code.name << ", mode " << mode;
            EXPECT_EQ(barcode->payload.text, code.text) << code.name << ", mode " << mode;
            EXPECT_EQ(barcode->payload.format, code.format) << code.name << ", mode " << mode;
            // The same task must not take a plain EAN-13 code for its own format, least of all for
            // UPC-A, which is drawn with the same bars.
            EXPECT_FALSE(ScannedZone(testing::GetLinearCode(BF_EAN_13), mode, code.format).Read(applies)) << code.name;
        }
    }
}

TEST(DeblurShortcuts, RowsWithoutACodeMarkTheZone) {
    ScannedZone zone(testing::GetLinearCode(BF_CODE_128), LM_ONED_FAST_SCAN, BF_ONED);
    std::mt19937 random(1);
    // Shuffling keeps the number of runs and their widths, so only the order that makes them a
    // code is lost.
    for (std::vector<int>& row : zone.GetLocalized().scanRunLists) std::shuffle(row.begin(), row.end(), random);
    bool applies = false;
    EXPECT_FALSE(zone.Read(applies));
    // The way still applied, so the zone isn't passed on although nothing was read.
    EXPECT_TRUE(applies);
    EXPECT_EQ(zone.GetLocalized().linearClassificationState, LCS_NOT_CLASSIFIED);
}

TEST(DeblurShortcuts, OtherZonesAreLeftToTheDeblurModes) {
    struct Case {
        const char* name;
        // The lambdas below capture nothing, which lets them convert to this plain function
        // pointer.
        void (*change)(LocalizedBarcodeObject& zone);
        bool applies;
    };
    for (const Case& c : std::vector<Case>{
             {"found by its lines", [](LocalizedBarcodeObject& zone) { zone.localizationMode = LM_LINES; }, false},
             {"no rows", [](LocalizedBarcodeObject& zone) { zone.scanRunLists.clear(); }, false},
             {"bar groups",
              [](LocalizedBarcodeObject& zone) {
                  // The rows have to go, as scan rows of this mode are chosen before postal
                  // points.
                  zone.scanRunLists.clear();
                  zone.postalPoints.resize(4);
              },
              true},
             {"marks on a part",
              [](LocalizedBarcodeObject& zone) { zone.dpmBinaryImage = zone.dpmGrayImage = zone.GetLocatedImage(); },
              true},
         }) {
        // Each case gets a fresh zone, since both the change and the reading alter it.
        ScannedZone zone(testing::GetLinearCode(BF_CODE_128), LM_ONED_FAST_SCAN, BF_ONED);
        c.change(zone.GetLocalized());
        bool applies = false;
        // No case yields a barcode, so only the flag tells a refused zone from one read in vain.
        // The zone with marks on a part keeps its readable rows, and an empty result shows that
        // they weren't tried.
        EXPECT_FALSE(zone.Read(applies)) << c.name;
        EXPECT_EQ(applies, c.applies) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
