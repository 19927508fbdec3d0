/*
 * Turns decoded bytes into UTF-8, one ECI segment at a time, with the conversion functions of
 * eciconv. ConvertTextByECISegments first supplies a segment where the list is empty or doesn't
 * start at byte 0, then lets AppendConverted measure, grow and fill one output string for each
 * segment in turn. The first segment that fails ends the loop, and what was converted up to then
 * is dropped.
 */
#include "pipeline/decoded_text.h"

#include <algorithm>

#include "main/lvx_img_readbarcode/eciconv/eciconv.h"

namespace orvane::lvx {
namespace {

constexpr int kLatin1 = 3, kUtf8 = 26;
constexpr int kFirstFailure = 5;
constexpr const char* kWarning = "Warning: Unknown character encoding. Retrieve raw bytes and decode accordingly.";

bool AppendConverted(const std::string& text, const matrixcore::ECISegment& segment, std::string& converted) {
    const int64_t size = static_cast<int64_t>(text.size());
    // A negative start or length makes the segment an empty one at offset 0, so it reads no bytes
    // of the text.
    const bool isEmpty = segment.start < 0 || segment.length < 0;
    const int64_t start = isEmpty ? 0 : std::min<int64_t>(segment.start, size);
    // The sum is taken in 64 bits, so a large length can't overflow before it is cut to the text:
    // start 3 and length 10 in 5 bytes end at 5.
    const int64_t end = isEmpty ? 0 : std::min<int64_t>(start + segment.length, size);
    const auto* source = reinterpret_cast<const unsigned char*>(text.data()) + start;
    const int length = static_cast<int>(end - start);
    int needed = 0;
    // Results below kFirstFailure let the conversion go on, whereas IsUtf8 accepts ECICONV_OK
    // alone.
    if (eciconv_dest_len_utf8(segment.eci, source, length, 0, 0, &needed) >= kFirstFailure) return false;
    const size_t before = converted.size();
    converted.resize(before + needed);
    auto* destination = reinterpret_cast<unsigned char*>(converted.data()) + before;
    return eciconv_eci_to_utf8(segment.eci, source, length, 0, 0, destination, &needed) < kFirstFailure;
}

bool IsUtf8(const std::string& text) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(text.data());
    int needed = 0;
    return eciconv_dest_len_utf8(kUtf8, bytes, static_cast<int>(text.size()), 0, 0, &needed) == ECICONV_OK;
}

}  // namespace

std::string ConvertTextByECISegments(const std::string& text, std::vector<matrixcore::ECISegment> segments) {
    if (segments.empty()) {
        // Most programs write UTF-8 without naming it, and text in another set is hardly ever valid UTF-8 by chance.
        segments.push_back({IsUtf8(text) ? kUtf8 : kLatin1, 0, static_cast<int>(text.size())});
    } else if (segments.front().start != 0) {
        // A first segment at byte 2 leaves bytes 0 and 1 to this one. Gaps between later segments
        // aren't filled, so their bytes drop out of the text.
        segments.insert(segments.begin(), {kLatin1, 0, segments.front().start});
    }
    std::string converted;
    for (const matrixcore::ECISegment& segment : segments) {
        if (!AppendConverted(text, segment, converted)) return kWarning;
    }
    return converted;
}

}  // namespace orvane::lvx
