/*
 * Runs the linear, postal, pharmacode and patch code decoders on damaged pictures until the time
 * of the run is up, to show that they survive them. Each test draws its symbols once; a round then
 * renders one with a random look, prints over it, picks odd settings and decodes. Finding nothing
 * is a valid outcome, and the text of a result is not compared: a result only has to carry four
 * points. The choices of a test come from one generator, so adding or moving a draw changes the
 * rounds that follow.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <string>
#include <vector>

#include "oned/codes/patch_code_decoder.h"
#include "oned/codes/pharmacode_decoder.h"
#include "oned/oned_decoder.h"
#include "oned/postal/multi_state_entry.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"
#include "testing/fuzz_run.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

// GS1 DataBar has decoders of its own, for one row and for several.
const std::vector<testing::LinearCode>& GetCodes() {
    // Built on the first call and kept, so the reference handed out stays valid for the rest of
    // the program.
    static const std::vector<testing::LinearCode> codes = [] {
        const std::string number = "0950110153001", item = "[01]98898765432106[10]ABCDEF12345";
        std::vector<testing::LinearCode> all = testing::GetLinearCodes();
        all.insert(all.end(),
                   {{"DataBar", BF_GS1_DATABAR_OMNIDIRECTIONAL, {"29", number, {}}, ""},
                    {"DataBar Limited", BF_GS1_DATABAR_LIMITED, {"30", number, {}}, ""},
                    {"DataBar Stacked", BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL, {"80", number, {}}, ""},
                    {"DataBar Expanded", BF_GS1_DATABAR_EXPANDED, {"31", item, {}}, ""},
                    {"DataBar Expanded Stacked", BF_GS1_DATABAR_EXPANDED_STACKED, {"81", item, {"--cols=2"}}, ""}});
        return all;
    }();
    return codes;
}

// Print over a code: bars, gaps and specks.
void Disturb(OVMatrix& binary, std::mt19937& random) {
    const int columns = binary.GetCols(), rows = binary.GetRows();
    // Between 0 and 11 spots, so some pictures stay as they were rendered.
    for (int spots = random() % 12; spots > 0; --spots) {
        const int x = random() % columns, y = random() % rows;
        // One spot in four may be as wide as the picture, the others cover 1 to 9 columns. The
        // modulo needs a picture with at least one row and column.
        const int width = 1 + random() % (random() % 4 == 0 ? columns : 9), height = 1 + random() % rows;
        // Both values of a binary picture occur, so a spot can add a bar or wipe one out.
        const uint8_t ink = random() % 2 == 0 ? 255 : 0;
        for (int row = y; row < std::min(y + height, rows); ++row) {
            // The start lies inside the picture and only the end is clipped: with 100 columns, x =
            // 95 and width 9, columns 95 to 99 are filled.
            std::fill(binary.ptr(row) + x, binary.ptr(row) + std::min(x + width, columns), ink);
        }
    }
}

TEST(SlowLinearFuzz, DisturbedZonesDoNoHarm) {
    testing::FuzzRun run(5);
    const std::vector<testing::LinearCode>& codes = GetCodes();
    std::vector<testing::DrawnSymbol> symbols;
    // Filled in the order of the codes, so one index fits both lists.
    for (const testing::LinearCode& code : codes)
        symbols.push_back(testing::DrawSymbol(code.request, code.format & BF_GS1_DATABAR ? 40 : 12));
    while (run.HasTime()) {
        // The format asked for is drawn apart from the symbol, so a decoder mostly meets a code
        // that is not its own. The two extra values select the further formats below.
        const size_t drawn = run.random() % codes.size(), asked = run.random() % (codes.size() + 2);
        testing::Look look;
        look.modulePixels = 1 + run.random() % 4;
        look.marginModules = run.random() % 12;
        testing::LinearZone zone(testing::MakePicture(symbols[drawn], look, run.random));
        Disturb(*zone.binary, run.random);
        if (run.random() % 3 == 0) {
            OVQuadPoints corners = zone.area.GetVertices();
            for (OVPoint_<int>& corner : corners) {
                // Moves a corner by -20 to 20 pixels, possibly out of the picture. The cast comes
                // before the subtraction because the generator is unsigned and 5 - 20 would wrap
                // around.
                corner.x += static_cast<int>(run.random() % 41) - 20;
                corner.y += static_cast<int>(run.random() % 41) - 20;
            }
            zone.area.SetVertices(corners);
        }
        // One round in eight gets a negative module size and one in eight a size of 40; the rest
        // keep that of the zone.
        if (run.random() % 4 == 0) zone.area.moduleSize = run.random() % 2 == 0 ? -1.0f : 40.0f;

        LVX_BarcodeFormatSpecification specification;
        specification.enableAddOnCode = run.random() % 2;
        // The list and the hints point to the same specification, so both routes to the settings
        // agree.
        const std::vector<LVX_BarcodeFormatSpecification*> specifications{&specification};
        constexpr uint64_t kFurtherFormats[] = {kAddOnFormats, BF_MATRIX_25};
        DecodeHints hints;
        // With 20 codes, 19 would ask for the last of them, 20 for the add-on formats and 21 for
        // Matrix 2 of 5.
        hints.formats = asked < codes.size() ? codes[asked].format : kFurtherFormats[asked - codes.size()];
        hints.specification = &specification;
        CodeAreaGroupInfo progress;
        LinearRelay relay;
        // The attempt holds plain pointers, so zone, specifications and hints have to outlive the
        // decoding.
        LinearAttempt attempt{&zone.area, zone.binary.get(), &specifications, &hints};
        attempt.noStartStop = run.random() % 3 == 0;
        attempt.statisticsIndex = static_cast<int>(run.random() % 5);
        const OVRef<matrixcore::Result> result = DecodeLinear(attempt, progress, relay);
        if (result) {
            ASSERT_EQ(result->resultPoints.size(), 4u);
        }
    }
}

TEST(SlowLinearFuzz, DisturbedPostalCodesDoNoHarm) {
    testing::FuzzRun run(5);
    std::vector<testing::DrawnSymbol> symbols;
    for (const testing::SymbolRequest& request :
         std::vector<testing::SymbolRequest>{{"40", "12345678901", {}},
                                             {"82", "12345678901", {}},
                                             {"85", "01234567094987654321-01234", {}},
                                             {"63", "96184209AbC12", {}},
                                             {"70", "SN34RD1A", {}},
                                             {"90", "2500GG30250", {}},
                                             {"53", "29876543", {}}}) {
        symbols.push_back(testing::DrawSymbol(request));
    }
    while (run.HasTime()) {
        testing::Look look;
        // Ranges from 0.5 to 4.5 pixels, so modules may be finer than a pixel.
        look.modulePixels = 0.5 + run.random() % 5;
        look.marginModules = run.random() % 5;
        look.degrees = run.random() % 360;
        testing::LinearZone zone(testing::MakePicture(symbols[run.random() % symbols.size()], look, run.random));
        Disturb(*zone.binary, run.random);
        // Two rounds in three give the angle the picture was really turned by, the others an
        // extreme value.
        zone.area.angle = run.random() % 3 == 0 ? INT_MIN : static_cast<int>(look.degrees);
        zone.area.postalState = static_cast<MultiStateKind>(run.random() % 5);
        if (run.random() % 4 == 0) zone.area.moduleSize = run.random() % 2 == 0 ? -1.0f : 40.0f;
        // Four or six points, each up to 10 pixels outside the picture on any side.
        for (int points = 4 + static_cast<int>(run.random() % 2) * 2; points > 0; --points) {
            zone.area.postalPoints.emplace_back(static_cast<int>(run.random() % (zone.binary->GetCols() + 20)) - 10,
                                                static_cast<int>(run.random() % (zone.binary->GetRows() + 20)) - 10);
        }
        DecodeHints hints;
        hints.formats = kPostalFormats;
        std::vector<int> runCounts;
        // The counts are not looked at; the call only has to return.
        CountPostalRunsOnScanLines(runCounts, 4, zone.binary.get(), &zone.area, &hints);
        // The plus turns each lambda into a plain function pointer. Without it the two would
        // differ in type and could not share one braced list.
        for (const auto decode : {+[](OVRef<matrixcore::Result>&out, testing::LinearZone&zone, DecodeHints&hints) {
                                      DecodeMultiStateCode(out, 0, &zone.area, zone.binary.get(), &hints);
                                  },
                                  +[](OVRef<matrixcore::Result>&out, testing::LinearZone&zone, DecodeHints&hints) {
                                      DecodePostalAlongPresetLines(out, zone.binary.get(), &zone.area, &hints);
                                  }}) {
            // A fresh result for each decoder, so the second never sees what the first one found.
            OVRef<matrixcore::Result> result;
            decode(result, zone, hints);
            if (result) {
                ASSERT_EQ(result->resultPoints.size(), 4u);
            }
        }
    }
}

TEST(SlowLinearFuzz, DisturbedPharmacodesAndPatchCodesDoNoHarm) {
    testing::FuzzRun run(6);
    const testing::DrawnSymbol pharmacode = testing::DrawSymbol({"51", "117480", {}}, 30);
    while (run.HasTime()) {
        testing::Look look;
        look.modulePixels = 1 + run.random() % 4;
        look.marginModules = run.random() % 12;
        testing::LinearZone zone(testing::MakePicture(pharmacode, look, run.random));
        Disturb(*zone.binary, run.random);
        // Runs from -1 to 4 in whole steps, so zero and a negative size are covered too.
        zone.area.moduleSize = static_cast<float>(run.random() % 6) - 1;
        DecodeHints hints;
        hints.formats = BF_PHARMACODE_ONE_TRACK;
        const OVRef<matrixcore::Result> code = DecodeOneTrackPharmacode(zone.area, zone.binary, hints);
        if (code) {
            ASSERT_EQ(code->resultPoints.size(), 4u);
        }

        PatchCodeSearchingMarginSetting margins;
        margins.measuredByPercentage = run.random() % 2;
        // A third of the margins are as large as an int can be, the others 0 to 99, whether or not
        // they count as percentages.
        for (int* margin : {&margins.left, &margins.right, &margins.top, &margins.bottom}) {
            *margin = run.random() % 3 == 0 ? INT_MAX : static_cast<int>(run.random() % 100);
        }
        // Works on the same disturbed pharmacode picture, and its outcome is dropped.
        LVXPatchCodeDecoder(zone.binary, &margins).Decode();
    }
}

}  // namespace
}  // namespace orvane::lvx
