/*
 * Checks the ranking of two units and the rearranging of a list separately. The ranking is tried
 * on chosen pairs and then on random units for the properties that sorting relies on. The
 * rearranging is tried on strings in which each letter stands for one unit.
 */
#include "decode/units/decode_unit_order.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// The code area may be null because neither the ranking nor the reordering reads it.
MultiThreadUnit MakeUnit(uint64_t format, int confidence = 0, int binIndex = 0, int binLevel = 0) {
    MultiThreadUnit unit(nullptr, DM_DIRECT_BINARIZATION, 0);
    unit.unitFormat = format;
    unit.directionConfidence = confidence;
    unit.binIndex = binIndex;
    unit.binLevel = binLevel;
    return unit;
}

TEST(DecodeUnitOrder, SurestDirectionThenKeyThenFormat) {
    struct Case {
        const char* name;
        MultiThreadUnit first, second;
    };
    // Each pair is set up so that a later criterion would decide the other way or has nothing to
    // say. In the second, Code 39 has the better place and the lower level, yet key index 0 still
    // beats 1.
    for (const Case& c : std::vector<Case>{
             {"surer direction", MakeUnit(BF_MAXICODE, 70, 3), MakeUnit(BF_CODE_39, 40)},
             {"earlier key, whatever its level", MakeUnit(BF_CODE_128, 5, 0, 3), MakeUnit(BF_CODE_39, 5, 1, 2)},
             {"preferred format", MakeUnit(BF_UPC_A), MakeUnit(BF_EAN_13)},
             {"format without a place", MakeUnit(BF_CODE_11), MakeUnit(BF_CODE_128)},
         }) {
        EXPECT_TRUE(CompareDecodeUnits(c.first, c.second)) << c.name;
        EXPECT_FALSE(CompareDecodeUnits(c.second, c.first)) << c.name;
    }
    // Both directions are false because an unlisted format and Code 39 share place 0.
    EXPECT_FALSE(CompareDecodeUnits(MakeUnit(BF_CODE_11), MakeUnit(BF_CODE_39)));
    EXPECT_FALSE(CompareDecodeUnits(MakeUnit(BF_CODE_39), MakeUnit(BF_CODE_11)));
}

TEST(DecodeUnitOrder, IsAnOrder) {
    std::mt19937 random(3);
    std::vector<MultiThreadUnit> units;
    // Few distinct values per field make ties frequent among the 40 units, which the tie check
    // below needs to be of use.
    for (int i = 0; i < 40; ++i) {
        units.push_back(MakeUnit(uint64_t(1) << random() % 12, random() % 3, random() % 3, random() % 3));
    }
    const auto ties = [](const MultiThreadUnit& a, const MultiThreadUnit& b) {
        return !CompareDecodeUnits(a, b) && !CompareDecodeUnits(b, a);
    };
    for (const MultiThreadUnit& a : units) {
        EXPECT_FALSE(CompareDecodeUnits(a, a));
        for (const MultiThreadUnit& b : units) {
            for (const MultiThreadUnit& c : units) {
                // An implication written as alternatives: if a precedes b and b precedes c, a must
                // precede c. The next line asks the same of ties, as std::sort needs a strict weak
                // ordering.
                ASSERT_TRUE(!CompareDecodeUnits(a, b) || !CompareDecodeUnits(b, c) || CompareDecodeUnits(a, c));
                ASSERT_TRUE(!ties(a, b) || !ties(b, c) || ties(a, c));
            }
        }
    }
}

// E EAN/UPC, P pharmacode; others by their code area's number in the alphabet.
TEST(DecodeUnitOrder, SpreadsEanUnitsAndMovesPharmacodesBack) {
    const auto reorder = [](const std::string& letters) {
        std::vector<MultiThreadUnit> units;
        for (char letter : letters) {
            units.push_back(MakeUnit(letter == 'E' ? BF_EAN_13 : letter == 'P' ? BF_PHARMACODE_ONE_TRACK : BF_ITF));
            // Units of one format are alike to the reordering, so the id carries the letter along
            // for reading the result back.
            units.back().unitId = letter;
        }
        ReorderDecodeUnits(units);
        std::string result;
        for (const MultiThreadUnit& unit : units) result += static_cast<char>(unit.unitId);
        return result;
    };
    EXPECT_EQ(reorder("EEEXYZ"), "EXEYEZ");
    EXPECT_EQ(reorder("EEX"), "EXE");
    EXPECT_EQ(reorder("XEE"), "XEE");
    EXPECT_EQ(reorder("EXEEY"), "EXEYE");
    EXPECT_EQ(reorder("PAB"), "ABP");
    // The second P slides into the first one's place and is not looked at again, so it stays in
    // front of A.
    EXPECT_EQ(reorder("PPA"), "PAP");
    EXPECT_EQ(reorder(""), "");
}

}  // namespace
}  // namespace orvane::lvx
