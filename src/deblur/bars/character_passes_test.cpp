/*
 * Checks the character passes on a drawn Code 128 whose true counts are known. Code128Row draws
 * the symbol, measures its runs of modules and builds the engine's elements at their exact
 * positions; the profile has to come before the elements, and these before the extrema and their
 * lists. The tests then wipe counts, shift a module between neighbours or go to the ends of the
 * row, and compare with the drawn counts or check limits.
 */
#include <gtest/gtest.h>

#include "deblur/bars/oned_debluring.h"
#include "testing/linear_codes.h"
#include "testing/picture_matrix.h"

namespace orvane::lvx {
namespace {

constexpr int kModulePixels = 5;
constexpr float kUnit = kModulePixels;

// The elements of a Code 128 as a caller prepares them for the character passes, without quiet zones.
struct Code128Row {
    explicit Code128Row(double blurModules) {
        // The fixed seed makes the random source start alike for every row, so a spoilt row
        // differs from the reference only by what the test changes.
        std::mt19937 random(1);
        const auto symbol = testing::DrawSymbol({"20", "PASSES 128", {}}, 20);
        // The first column opens the first run and each change of colour opens another: two
        // columns of one colour and one of the other give {2, 1}.
        modules = {1};
        for (int x = 1; x < symbol.modules.cols; ++x) {
            if (symbol.modules.at<uint8_t>(0, x) != symbol.modules.at<uint8_t>(0, x - 1)) modules.push_back(0);
            ++modules.back();
        }
        const auto picture = testing::MakePicture(
            symbol, {.modulePixels = kModulePixels, .blurModules = blurModules, .dark = 0, .light = 255}, random);
        // The cut begins at the symbol's left edge, so that element 0 starts at profile position
        // 0.
        const int left = static_cast<int>(picture.corners[0].x), width = symbol.modules.cols * kModulePixels;
        const int middle = picture.image.rows / 2;
        engine = MakeOVRefOfObject<OneD_Debluring>(
            testing::ToMatrix(picture.image(cv::Rect(left, middle - 2, width, 4)).clone()));
        engine->ComputeProfile();
        int position = 0;
        for (size_t i = 0; i < modules.size(); ++i) {
            OneDDeblurElement element;
            element.start = position;
            element.startPos = position;
            position += modules[i] * kModulePixels;
            element.endPos = position;
            // The last endPos lies one past the last pixel, so the pixel index is held back to
            // width - 1.
            element.end = std::min(position, width - 1);
            element.moduleWidthAt = kModulePixels;
            element.chosenModuleCount = element.baseModuleCount = modules[i];
            element.chosenWidth = static_cast<float>(element.FittedLength());
            element.meanValue = static_cast<float>(engine->MeanProfile(element.start, element.end));
            engine->m_elements.push_back(element);
        }
        // This is the sentinel behind the last bar, which the bounds of the passes count on.
        engine->m_elements.emplace_back();
        engine->FindAllElementExtrema(engine->m_elements);
        engine->BuildExtremumLists();
    }

    std::vector<int> CountsOf(int first) const {
        std::vector<int> counts;
        for (int k = first; k < first + 6; ++k) counts.push_back(engine->m_elements[k].chosenModuleCount);
        return counts;
    }
    std::vector<int> DrawnCounts(int first) const { return {modules.begin() + first, modules.begin() + first + 6}; }

    OVRef<OneD_Debluring> engine;
    std::vector<int> modules;
};

TEST(FitCharacterModules, FindsTheCountsFromThePositions) {
    Code128Row row(0.6);
    // Leaves out the start character and the seven elements of the stop pattern: with 37 elements,
    // first takes 6, 12, 18 and 24.
    for (int first = 6; first + 12 < static_cast<int>(row.modules.size()); first += 6) {
        // With all counts wiped to 1, the right ones can come only from the positions.
        for (int k = first; k < first + 6; ++k) row.engine->m_elements[k].chosenModuleCount = 1;
        row.engine->FitCharacterModules(first, first + 5, -1, 0, false);
        EXPECT_EQ(row.CountsOf(first), row.DrawnCounts(first)) << first;
    }
}

TEST(DeblurCharactersPass1, MovesAModuleBetweenNeighbours) {
    Code128Row row(0.5);
    int repaired = 0, spoilt = 0;
    for (int first = 6; first + 12 < static_cast<int>(row.modules.size()); first += 6) {
        for (int k = first; k < first + 5; ++k) {
            // Keeps both counts within 1 to 4 after the shift.
            if (row.modules[k] < 2 || row.modules[k + 1] > 3) continue;
            // Each case needs a new row, as the pass edits its elements. The extrema and means
            // were taken at the true extents and aren't measured again after the shift.
            Code128Row wrong(0.5);
            OneDDeblurElement &narrowed = wrong.engine->m_elements[k], &widened = wrong.engine->m_elements[k + 1];
            --narrowed.chosenModuleCount;
            ++widened.chosenModuleCount;
            // The shared edge goes back by one module: counts of 2 and 1 then meet after 5 pixels
            // instead of 10.
            narrowed.endPos -= kUnit;
            widened.startPos -= kUnit;
            narrowed.chosenWidth -= kUnit;
            widened.chosenWidth += kUnit;
            const float bar = wrong.engine->m_evenExtrema[wrong.engine->m_evenExtrema.size() * 3 / 10].value;
            const float space = wrong.engine->m_oddExtrema[wrong.engine->m_oddExtrema.size() / 2].value;
            // One call makes one change at most, so a character gets up to three; false means that
            // no change was accepted.
            for (int attempt = 0; attempt < 3 && wrong.CountsOf(first) != wrong.DrawnCounts(first); ++attempt) {
                if (!wrong.engine->DeblurCharactersPass1(first, first + 5, kUnit, {bar, space}, {true, false})) break;
            }
            ++spoilt;
            repaired += wrong.CountsOf(first) == wrong.DrawnCounts(first);
        }
    }
    // More than half must come back. This also fails if no case was tried, since 0 isn't greater
    // than 0.
    EXPECT_GT(repaired, spoilt / 2) << "of " << spoilt;
}

TEST(DeblurCharactersPasses, EndsOfTheRowAndSaturatedLevelsAreSafe) {
    Code128Row row(0);  // every bar reaches 255, every space 0, and the code fills the whole profile
    const int last = static_cast<int>(row.modules.size()) - 1;
    EXPECT_FALSE(row.engine->ApplyModuleChange(0, 1, kUnit));
    EXPECT_FALSE(row.engine->ApplyModuleChange(last, -1, kUnit));
    // The widest element has 20 pixels, so a module of 200 reaches far past the neighbours. The
    // answers aren't checked, only that the calls return and the counts stay at 1 or more.
    for (int change : {1, -1}) {
        for (int index : {1, last - 1}) row.engine->ApplyModuleChange(index, change, 200);
    }
    for (int first = 0; first + 6 < last; first += 6) {
        const ModuleChangeCandidate candidate = row.engine->EvaluateCharacter(first, first + 5, kUnit, {255, 0});
        // The limits must also hold for the empty candidate that stands for no accepted change.
        EXPECT_GE(candidate.score, 0);
        EXPECT_LE(candidate.score, 110);
        row.engine->DeblurCharactersPass2(first, first + 5, kUnit);
        row.engine->DeblurCharactersPass3(first, first + 5, kUnit);
        for (int count : row.CountsOf(first)) EXPECT_GE(count, 1);
    }
}

}  // namespace
}  // namespace orvane::lvx
