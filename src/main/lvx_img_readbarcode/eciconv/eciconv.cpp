/*
 * Converts bytes in the character set of an ECI value to UTF-8, or only measures the result. Both
 * public functions go through Convert, which picks one of three ways: a converter from the
 * character set table, a UTF-8 reader that checks its input, or bytes taken directly as code
 * points. Each way appends code points to a Utf8Output, which counts bytes and remembers whether
 * anything was replaced. Callers measure first, allocate, and then convert the same input.
 */
#include "main/lvx_img_readbarcode/eciconv/eciconv.h"

#include <cstdint>

#include "main/lvx_img_readbarcode/eciconv/character_sets.h"

namespace {

constexpr uint32_t kReplacementCharacter = 0xFFFD;
constexpr int kUtf8Eci = 26;

// 1, 3 and 27 have empty entries in the table of FindCharacterSet, and 170 and 899 lie beyond its
// end.
constexpr bool IsByteItsCodePoint(int eci) { return eci == 1 || eci == 3 || eci == 27 || eci == 170 || eci == 899; }

// Writes UTF-8, or only counts it when there is nowhere to write: both passes take the same decisions.
class Utf8Output {
public:
    explicit Utf8Output(unsigned char* dest) : mDest(dest) {}

    // The branches write the lead and middle bytes and share the last one. U+1F600 becomes F0 9F
    // 98 80. The value must not exceed U+10FFFF, since the lead byte isn't masked.
    void Append(uint32_t codePoint) {
        if (codePoint < 0x80) {
            Put(codePoint);
            return;
        }
        if (codePoint < 0x800) {
            Put(0xC0 | codePoint >> 6);
        } else {
            if (codePoint < 0x10000) {
                Put(0xE0 | codePoint >> 12);
            } else {
                Put(0xF0 | codePoint >> 18);
                Put(0x80 | (codePoint >> 12 & 0x3F));
            }
            Put(0x80 | (codePoint >> 6 & 0x3F));
        }
        Put(0x80 | (codePoint & 0x3F));
    }
    // Only this sets the flag: a U+FFFD that was encoded in the input goes through Append and
    // still counts as OK.
    void AppendReplacement() {
        Append(kReplacementCharacter);
        mReplaced = true;
    }
    int length() const { return mLength; }
    int result() const { return mReplaced ? ECICONV_REPLACED : ECICONV_OK; }

private:
    void Put(uint32_t byte) {
        if (mDest) mDest[mLength] = static_cast<unsigned char>(byte);
        ++mLength;
    }

    unsigned char* mDest;
    int mLength = 0;
    bool mReplaced = false;
};

// What may follow a lead byte: so many further bytes, the first of them within a range that keeps out overlong
// forms, surrogates and values beyond U+10FFFF.
struct Utf8Lead {
    int following = 0;
    uint8_t first = 0x80, last = 0xBF;
    uint32_t bits = 0;
};

// Refuses 0x80 to 0xC1 and 0xF5 to 0xFF. The narrowed ranges stop E0 80 (below U+0800), ED A0
// (U+D800), F0 80 (below U+10000) and F4 90 (U+110000).
bool ReadUtf8Lead(uint8_t byte, Utf8Lead& lead) {
    if (byte >= 0xC2 && byte <= 0xDF) {
        lead = {1, 0x80, 0xBF, byte & 0x1Fu};
    } else if (byte >= 0xE0 && byte <= 0xEF) {
        lead = {2, static_cast<uint8_t>(byte == 0xE0 ? 0xA0 : 0x80), static_cast<uint8_t>(byte == 0xED ? 0x9F : 0xBF),
                byte & 0x0Fu};
    } else if (byte >= 0xF0 && byte <= 0xF4) {
        lead = {3, static_cast<uint8_t>(byte == 0xF0 ? 0x90 : 0x80), static_cast<uint8_t>(byte == 0xF4 ? 0x8F : 0xBF),
                byte & 0x07u};
    } else {
        return false;
    }
    return true;
}

// Reads one character at `at`. False: broken; `at` stands behind the byte that broke it, or at the end.
bool ReadUtf8Character(const unsigned char* src, int length, int& at, uint32_t& codePoint) {
    const uint8_t byte = src[at++];
    codePoint = byte;
    if (byte < 0x80) return true;

    Utf8Lead lead;
    if (!ReadUtf8Lead(byte, lead)) return false;
    codePoint = lead.bits;
    uint8_t first = lead.first, last = lead.last;
    for (int i = 0; i < lead.following; ++i) {
        if (at >= length) return false;
        const uint8_t next = src[at++];
        if (next < first || next > last) return false;
        codePoint = codePoint << 6 | (next & 0x3F);
        // Only the first following byte has a narrowed range; later ones may be any continuation
        // byte.
        first = 0x80;
        last = 0xBF;
    }
    return true;
}

// The reader consumes at least one byte, and an ASCII byte that breaks a sequence is never its
// first, so stepping back still leaves progress. In ED A0 80, A0 breaks the sequence and 80 is
// passed over, which gives one replacement.
void ConvertUtf8(const unsigned char* src, int length, Utf8Output& output) {
    for (int at = 0; at < length;) {
        uint32_t codePoint = 0;
        if (ReadUtf8Character(src, length, at, codePoint)) {
            output.Append(codePoint);
            continue;
        }
        output.AppendReplacement();
        // An ASCII byte that cut a sequence short is a character of its own; other remains are passed over.
        if (src[at - 1] < 0x80) {
            --at;
        } else {
            while (at < length && (src[at] & 0xC0) == 0x80) ++at;
        }
    }
}

// `set` must have both functions.
void ConvertByTable(const eciconv::CharacterSet& set, const unsigned char* src, int length, Utf8Output& output) {
    for (int at = 0; at < length;) {
        uint32_t codePoint = 0;
        if (const int used = set.convert(src + at, length - at, codePoint)) {
            output.Append(codePoint);
            at += used;
        } else {
            output.AppendReplacement();
            at += set.invalidLength(src + at, length - at);
        }
    }
}

int Convert(int eci, const unsigned char* src, int src_len, bool hasOutputs, unsigned char* dest, int* p_dest_len) {
    const eciconv::CharacterSet set = eciconv::FindCharacterSet(eci);
    // The ECI value is checked before the pointers, so an unknown value is reported even with null
    // arguments. Neither error writes `p_dest_len`.
    if (!set.convert && eci != kUtf8Eci && !IsByteItsCodePoint(eci)) return ECICONV_INVALID_ECI;
    if (!src || !hasOutputs) return ECICONV_NULL_ARGUMENT;

    Utf8Output output(dest);
    if (set.convert) {
        ConvertByTable(set, src, src_len, output);
    } else if (eci == kUtf8Eci) {
        ConvertUtf8(src, src_len, output);
    } else {
        for (int i = 0; i < src_len; ++i) output.Append(src[i]);
    }
    *p_dest_len = output.length();
    return output.result();
}

}  // namespace

int eciconv_eci_to_utf8(int eci, const unsigned char* src, int src_len, unsigned, unsigned, unsigned char* dest,
                        int* p_dest_len) {
    return Convert(eci, src, src_len, dest && p_dest_len, dest, p_dest_len);
}

int eciconv_dest_len_utf8(int eci, const unsigned char* src, int src_len, unsigned, unsigned, int* p_dest_len) {
    // The null destination makes Utf8Output count without writing.
    return Convert(eci, src, src_len, p_dest_len != nullptr, nullptr, p_dest_len);
}
