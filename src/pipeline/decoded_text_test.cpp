/*
 * Checks the conversion with a table of byte strings, segment lists and expected UTF-8 that runs
 * through one loop.
 */
#include "pipeline/decoded_text.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

TEST(DecodedText, FollowsTheSegments) {
    const std::string warning = "Warning: Unknown character encoding. Retrieve raw bytes and decode accordingly.";
    struct Case {
        const char* name;
        std::string text;
        std::vector<matrixcore::ECISegment> segments;
        std::string expected;
    };
    // Byte E9 is one Latin-1 letter, which UTF-8 writes as C3 A9. Where C3 BC is itself read as
    // Latin-1, each of the two bytes grows to two: C3 83 and C2 BC. A single invalid byte is
    // enough to have the whole text read that way.
    for (const Case& c : std::vector<Case>{
             {"none",
              "A\xE9"
              "B",
              {},
              "A\xC3\xA9"
              "B"},
             {"none, UTF-8", "Gr\xC3\xBC\xC3\x9F", {}, "Gr\xC3\xBC\xC3\x9F"},
             {"none, UTF-8 but for one byte", "\xC3\xBC\xE9", {}, "\xC3\x83\xC2\xBC\xC3\xA9"},
             {"UTF-8 before a segment", "\xC3\xBCz", {{3, 2, 1}}, "\xC3\x83\xC2\xBCz"},
             {"Greek after Latin", "\xE9\xE1", {{9, 1, 1}}, "\xC3\xA9\xCE\xB1"},
             {"UTF-8 and Shift JIS", "\xC3\xA9\x93\x5F", {{26, 0, 2}, {20, 2, 2}}, "\xC3\xA9\xE7\x82\xB9"},
             {"gap", "abcd", {{3, 0, 1}, {3, 3, 1}}, "ad"},
             {"unknown set", "ab", {{3, 0, 1}, {14, 1, 1}}, warning},
             {"segment outside", "abcde", {{26, 3, 10}}, "abcde"},
             {"negative segment", "ab", {{26, 0, 2}, {26, -2, 3}, {26, 0, -1}}, "ab"},
         }) {
        std::string text = ConvertTextByECISegments(c.text, c.segments);
        // Zero bytes are dropped before the comparison, so these cases don't tell whether the
        // output holds any.
        std::erase(text, '\0');
        EXPECT_EQ(text, c.expected) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
