/*
 * Feeds random dot pictures to the decoder and to RefineEdges until the time is up. DrawRandomZone
 * makes a zone from one of four symbols, Disturb falsifies its bounds in about half of the rounds,
 * and both calls then work on that same zone. No result is checked: a round passes when the calls
 * return, and the counts printed at the end show how much was read and refined.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "dpm/code_area_standardizer.h"
#include "dpm/dpm_decoder.h"
#include "pipeline/format_groups.h"
#include "testing/dot_picture.h"
#include "testing/fuzz_run.h"

namespace orvane::lvx {
namespace {

using namespace testing;

int Between(int low, int high, std::mt19937& random) { return std::uniform_int_distribution<int>(low, high)(random); }

DotZone DrawRandomZone(const DrawnSymbol& symbol, std::mt19937& random) {
    Look look;
    look.modulePixels = Between(2, 12, random);
    look.degrees = Between(0, 359, random);
    look.perspective = Between(0, 8, random) * 0.01;
    look.marginModules = Between(0, 5, random);
    DotLook dots;
    dots.diameter = Between(3, 12, random) * 0.1;
    dots.missingShare = random() % 2 ? 0 : Between(0, 50, random) * 0.01;
    dots.textureLevels = Between(0, 30, random);
    // A braced list is evaluated from left to right, so the picture takes its random numbers
    // before the later arguments do; with round brackets the order would be open.
    return {MakeDotPicture(symbol, look, dots, random), dots, Between(0, 4, random) * 0.5, random};
}

// What a locator may say of a zone, and what it never should.
void Disturb(LVX_CodeArea& area, std::mt19937& random) {
    CodeAreaRefinedBounds& bounds = area.refinedBounds;
    const auto anywhere = [&] {
        return OVPoint_<int>(Between(-50, area.imageWidth + 50, random), Between(-50, area.imageHeight + 50, random));
    };
    int* const numbers[] = {&bounds.pitchA,         &bounds.pitchB,    &bounds.peakMarkWidth,
                            &bounds.peakMarkHeight, &bounds.gridScore, &bounds.directionA};
    // The same number may be hit twice, and 0 is among the values, so a pitch can vanish.
    for (int n = Between(0, 3, random); n > 0; --n) *numbers[random() % std::size(numbers)] = Between(0, 200, random);
    if (random() % 4 == 0) bounds.vertices[random() % 4] = anywhere();
    // One point is drawn for all four corners, which leaves a quad without area.
    if (random() % 8 == 0) bounds.vertices.fill(anywhere());
    // Drops marks from the end, up to all of them; the 1 added keeps the divisor above 0 when
    // there are none.
    if (random() % 4 == 0) bounds.marks.resize(random() % (bounds.marks.size() + 1));
    for (OVPoint_<int>& mark : bounds.marks) {
        if (random() % 20 == 0) mark = anywhere();
    }
    // The preparation reads corners from the bounds and from the area, so both get the same ones.
    area.SetVertices(bounds.vertices);
}

// Every zone is answered, whatever stands in it and whatever is said of it.
TEST(SlowDotCodeFuzz, AnswersEveryZone) {
    std::vector<DrawnSymbol> symbols;
    for (const SymbolRequest& request : std::vector<SymbolRequest>{{"71", "12345", {"--vers=2"}},
                                                                   {"71", "12345", {"--vers=26"}},
                                                                   {"58", "12345", {}},
                                                                   {"115", "12345", {}}}) {
        symbols.push_back(DrawSymbol(request));
        ASSERT_FALSE(symbols.back().modules.empty()) << symbols.back().error;
    }
    FuzzRun run(10);
    int read = 0, refined = 0, rounds = 0;
    // At least one round is run, however short the time.
    do {
        run.StartRound();
        const DotZone zone = DrawRandomZone(symbols[run.random() % symbols.size()], run.random);
        if (run.random() % 2 != 0) Disturb(*zone.area, run.random);
        zone.area->formats.groups = BFG_DATAMATRIX | BFG_QR;
        CodeAreaStandardizer standardizer(zone.binary, zone.grey, nullptr, zone.area);
        OVRef<matrixcore::Result> result;
        DecodeDPMCode(standardizer, result);
        read += bool(result);
        refined += CodeAreaStandardizer(zone.binary, zone.binary, nullptr, zone.area).RefineEdges();
        ++rounds;
    } while (run.HasTime());
    std::printf("%d zones, %d read, %d refined\n", rounds, read, refined);
}

}  // namespace
}  // namespace orvane::lvx
