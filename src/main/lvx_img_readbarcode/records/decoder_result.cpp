/*
 * Fills decoder results, builds the text with its macro prefix, and reads bit fields from a byte
 * array, highest bit first. BitSource keeps its position between reads, so the order of the calls
 * decides what each one returns. ComputeSegmentLengths completes segments for which just the
 * starts are known.
 */
#include "main/lvx_img_readbarcode/records/decoder_result.h"

#include <algorithm>
#include <utility>

namespace matrixcore {

DecoderResult::DecoderResult(OVRef<OVArray<unsigned char>>&& rawBytes, const std::string& text,
                             const ByteSegments& byteSegments, const std::string& ecLevel, int structuredAppendParity,
                             int structuredAppendSequence)
    : rawBytes(std::move(rawBytes)),
      text(text),
      byteSegments(byteSegments),
      ecLevel(ecLevel),
      structuredAppendParity(structuredAppendParity),
      structuredAppendSequence(structuredAppendSequence) {}

// The other fields keep their defaults, so both structured append values stay at -1, meaning none.
DecoderResult::DecoderResult(OVRef<OVArray<unsigned char>>&& rawBytes, const std::string& text)
    : rawBytes(std::move(rawBytes)), text(text) {}

void DecoderResult::setECISegments(const std::vector<ECISegment>& value) { eciSegments = value; }

OVRef<OVArray<unsigned char>> DecoderResult::GetTextWithMacroPrefix() const {
    std::string prefixed;
    if (pdf417Metadata && !pdf417Metadata->fileId.empty()) {
        const std::string index = std::to_string(pdf417Metadata->segmentIndex);
        prefixed = "{" + pdf417Metadata->fileId + "_" + index + "_" + index + "}";
    }
    prefixed += text;
    auto bytes = orvane::MakeOVRefOfObject<OVArray<unsigned char>>(prefixed.size());
    std::copy(prefixed.begin(), prefixed.end(), bytes->data());
    return bytes;
}

// On false, neither the position nor *out has changed, so a caller can try again with a smaller
// count.
bool BitSource::readBits(int numBits, uint32_t* out) {
    if (!bytes || byteOffset >= bytes->size()) return false;
    // The check above keeps this subtraction from wrapping. At bit 6 of the first of 4 bytes, 32 -
    // 6 = 26 bits are left.
    const uint64_t available = (bytes->size() - byteOffset) * 8 - bitOffset;
    if (numBits < 1 || numBits > 32 || static_cast<uint64_t>(numBits) > available) return false;

    const unsigned char* data = bytes->data();
    uint32_t value = 0;
    // Uses up the rest of a started byte first. At bit 6, a read of 3 takes 2 bits here and leaves
    // 1 for the next byte.
    if (bitOffset > 0) {
        const int taken = std::min(numBits, 8 - bitOffset);
        value = (data[byteOffset] >> (8 - bitOffset - taken)) & ((1u << taken) - 1);
        numBits -= taken;
        bitOffset += taken;
        if (bitOffset == 8) {
            bitOffset = 0;
            ++byteOffset;
        }
    }
    for (; numBits >= 8; numBits -= 8) value = (value << 8) | data[byteOffset++];
    // Any bits still wanted start at a byte border, so they are the top bits of the next byte.
    if (numBits > 0) {
        value = (value << numBits) | (data[byteOffset] >> (8 - numBits));
        bitOffset = numBits;
    }
    *out = value;
    return true;
}

void ComputeSegmentLengths(std::vector<ECISegment>& segments, const std::string& text) {
    int end = static_cast<int>(text.size());
    // Runs backwards because each segment ends where its successor starts; the last one ends with
    // the text.
    for (size_t i = segments.size(); i-- > 0;) {
        segments[i].length = end - segments[i].start;
        end = segments[i].start;
    }
}

}  // namespace matrixcore
