/*
 * Finds the converter for an ECI value and reads one character from the front of a byte sequence
 * into a code point. FindCharacterSet picks a pair of functions by index; the caller runs the
 * first at its current position and, when that answers 0, asks the second how many bytes to pass
 * over. The converters for two-byte sets check lead and trail before they compute a table index
 * from them. GB18030 tries the GBK converter first and adds further pairs and four-byte codes.
 * Nothing is remembered between calls.
 */
#include "main/lvx_img_readbarcode/eciconv/character_sets.h"

#include <algorithm>
#include <iterator>

namespace eciconv {
namespace {

// 0 in a table: no such character. Rows follow each other without a gap. The tables are written by
// scripts/make_character_tables.py.
constexpr int kSingleByteRow = 0x80;
// 128 entries for each set, for bytes 0x80 to 0xFF. FromSingleByte takes an entry as it stands, so
// a byte that is to stand for itself needs its own value here.
constexpr uint16_t kSingleByte[] = {
#include "main/lvx_img_readbarcode/eciconv/tables_single_byte.inc"
};

constexpr int kLowTrails = 0x7F - 0x40;  // trail bytes 0x40 to 0x7E come before the high ones in a row

// 63 low trails and 125 high ones, 0x80 to 0xFC, make 188 columns.
constexpr int kShiftJisRow = kLowTrails + 0xFD - 0x80;
constexpr uint16_t kShiftJis[] = {
#include "main/lvx_img_readbarcode/eciconv/tables_shift_jis.inc"
};
constexpr int kBig5Row = kLowTrails + 0xFF - 0xA1;
constexpr uint16_t kBig5[] = {
#include "main/lvx_img_readbarcode/eciconv/tables_big5.inc"
};
// Trails 0xA1 to 0xFE, for both of the tables below.
constexpr int kEucRow = 94;
constexpr uint16_t kKsx1001[] = {
#include "main/lvx_img_readbarcode/eciconv/tables_ksx1001.inc"
};
constexpr uint16_t kGb2312[] = {
#include "main/lvx_img_readbarcode/eciconv/tables_gb2312.inc"
};
// 63 + 127 = 190 columns.
constexpr int kGbkRow = kLowTrails + 0xFF - 0x80;
constexpr uint16_t kGbk[] = {
#include "main/lvx_img_readbarcode/eciconv/tables_gbk.inc"
};

// `code` is lead << 8 | trail in the pairs, but a linear position in the ranges. Both tables must
// be sorted by it, because they are searched by bisection.
struct CodeMapping {
    uint32_t code;
    uint32_t codePoint;
};
constexpr CodeMapping kGb18030Pairs[] = {
#include "main/lvx_img_readbarcode/eciconv/tables_gb18030_pairs.inc"
};
// Starts of runs, by the position of a four-byte code; code point 0: no characters up to the next start.
constexpr CodeMapping kGb18030Ranges[] = {
#include "main/lvx_img_readbarcode/eciconv/tables_gb18030_ranges.inc"
};

constexpr bool IsBetween(int value, int first, int last) { return value >= first && value <= last; }

// Lets a converter store its result and return the byte count in one expression. 0 is a proper
// value here: the byte 0x00 is the character U+0000.
int Accept(uint32_t value, int length, uint32_t& codePoint) {
    codePoint = value;
    return length;
}

// For values out of a table. On 0 it leaves `codePoint` unwritten, and the caller reports an
// invalid code.
int AcceptMapped(uint32_t value, int length, uint32_t& codePoint) {
    return value ? Accept(value, length, codePoint) : 0;
}

// `Set` counts the tables and not the ECI values: ECI 4 uses Set 1.
template <int Set>
int FromSingleByte(const uint8_t* source, int, uint32_t& codePoint) {
    const uint8_t byte = source[0];
    return Accept(byte < 0x80 ? byte : kSingleByte[Set * kSingleByteRow + byte - 0x80], 1, codePoint);
}

int FromShiftJis(const uint8_t* source, int length, uint32_t& codePoint) {
    const int lead = source[0];
    if (lead < 0x80) return Accept(lead, 1, codePoint);
    // Half-width katakana take one byte: 0xB1 gives 0xFF61 + 0x10 = U+FF71. This comes before the
    // length test, or such a byte at the end of the input would be refused.
    if (IsBetween(lead, 0xA1, 0xDF)) return Accept(0xFF61 + lead - 0xA1, 1, codePoint);
    if (length < 2) return 0;

    const int trail = source[1];
    if (!IsBetween(trail, 0x40, 0x7E) && !IsBetween(trail, 0x80, 0xFC)) return 0;
    // 0x7F is no trail, so the columns close up over it: 0x7E is column 62 and 0x80 is column 63.
    const int column = trail - (trail < 0x80 ? 0x40 : 0x41);
    // Users' characters are computed: 0xF0 0x40 is U+E000, and 0xF9 0xFC is 0xE000 + 9 * 188 + 187
    // = U+E757.
    if (IsBetween(lead, 0xF0, 0xF9)) return Accept(0xE000 + (lead - 0xF0) * kShiftJisRow + column, 2, codePoint);
    // Leads 0x81 to 0x9F are rows 0 to 30, and 0xE0 to 0xEA are rows 31 to 41.
    const int row = IsBetween(lead, 0x81, 0x9F) ? lead - 0x81 : IsBetween(lead, 0xE0, 0xEA) ? lead - 0xE0 + 31 : -1;
    return row < 0 ? 0 : AcceptMapped(kShiftJis[row * kShiftJisRow + column], 2, codePoint);
}

int FromBig5(const uint8_t* source, int length, uint32_t& codePoint) {
    const int lead = source[0];
    if (lead < 0x80) return Accept(lead, 1, codePoint);
    // 0xC8 is refused, yet its row still counts in the index below: 0xC9 is row 40, not 39.
    if (!IsBetween(lead, 0xA1, 0xF9) || lead == 0xC8 || length < 2) return 0;

    const int trail = source[1];
    const uint16_t* row = kBig5 + (lead - 0xA1) * kBig5Row;
    if (IsBetween(trail, 0x40, 0x7E)) return AcceptMapped(row[trail - 0x40], 2, codePoint);
    if (IsBetween(trail, 0xA1, 0xFE)) return AcceptMapped(row[trail - 0xA1 + kLowTrails], 2, codePoint);
    return 0;
}

int FromKsx1001(const uint8_t* source, int length, uint32_t& codePoint) {
    const int lead = source[0];
    if (lead < 0x80) return Accept(lead, 1, codePoint);
    if (length < 2 || !IsBetween(source[1], 0xA1, 0xFE)) return 0;
    // The two rows left out are free for users' characters.
    if (!IsBetween(lead, 0xA1, 0xAC) && !IsBetween(lead, 0xB0, 0xC8) && !IsBetween(lead, 0xCA, 0xFD)) return 0;
    // Refused rows count in the index too: lead 0xB0 is row 15.
    return AcceptMapped(kKsx1001[(lead - 0xA1) * kEucRow + source[1] - 0xA1], 2, codePoint);
}

int FromGb2312(const uint8_t* source, int length, uint32_t& codePoint) {
    const int lead = source[0];
    if (lead < 0x80) return Accept(lead, 1, codePoint);
    if (length < 2 || !IsBetween(source[1], 0xA1, 0xFE)) return 0;
    if (!IsBetween(lead, 0xA1, 0xA9) && !IsBetween(lead, 0xB0, 0xF7)) return 0;
    return AcceptMapped(kGb2312[(lead - 0xA1) * kEucRow + source[1] - 0xA1], 2, codePoint);
}

int FromGbk(const uint8_t* source, int length, uint32_t& codePoint) {
    const int lead = source[0];
    if (lead < 0x80) return Accept(lead, 1, codePoint);
    if (!IsBetween(lead, 0x81, 0xFE) || length < 2) return 0;

    const int trail = source[1];
    if (!IsBetween(trail, 0x40, 0x7E) && !IsBetween(trail, 0x80, 0xFE)) return 0;
    return AcceptMapped(kGbk[(lead - 0x81) * kGbkRow + trail - (trail < 0x80 ? 0x40 : 0x41)], 2, codePoint);
}

bool ComesFirst(const CodeMapping& mapping, uint32_t code) { return mapping.code < code; }

// Computes private use characters in three blocks that join up: 6 * 94 from U+E000, 7 * 94 from
// U+E234 and 7 * 96 from U+E4C6, which ends at U+E765. 0 means that the pair lies in none of them.
// The trail must have been checked before, as 0x7F would share a column with 0x80's neighbour.
uint32_t Gb18030PrivateCharacter(int lead, int trail) {
    if (trail >= 0xA1 && IsBetween(lead, 0xAA, 0xAF)) return 0xE000 + (lead - 0xAA) * 94 + trail - 0xA1;
    if (trail >= 0xA1 && IsBetween(lead, 0xF8, 0xFE)) return 0xE000 + (lead - 0xF8 + 6) * 94 + trail - 0xA1;
    if (trail <= 0xA0 && IsBetween(lead, 0xA1, 0xA7)) {
        return 0xE4C6 + (lead - 0xA1) * 96 + trail - (trail < 0x80 ? 0x40 : 0x41);
    }
    return 0;
}

int FromGb18030Pair(int lead, int trail, uint32_t& codePoint) {
    if (!IsBetween(trail, 0x40, 0x7E) && !IsBetween(trail, 0x80, 0xFE)) return 0;
    if (const uint32_t own = Gb18030PrivateCharacter(lead, trail)) return Accept(own, 2, codePoint);

    const uint32_t code = static_cast<uint32_t>(lead << 8 | trail);
    // lower_bound gives the first entry not below `code`, which may be another code or the end;
    // hence both tests.
    const CodeMapping* found = std::lower_bound(std::begin(kGb18030Pairs), std::end(kGb18030Pairs), code, ComesFirst);
    return found != std::end(kGb18030Pairs) && found->code == code ? Accept(found->codePoint, 2, codePoint) : 0;
}

int FromGb18030Four(const uint8_t* source, uint32_t& codePoint) {
    if (!IsBetween(source[0], 0x81, 0xE3) || !IsBetween(source[1], '0', '9') || !IsBetween(source[2], 0x81, 0xFE) ||
        !IsBetween(source[3], '0', '9')) {
        return 0;
    }
    // The four bytes are digits of a number with 10 * 126 * 10 = 12600 values for each lead. 81 35
    // F4 37 is 5 * 1260 + 115 * 10 + 7 = 7457.
    const uint32_t position =
        ((source[0] - 0x81u) * 10 + source[1] - '0') * 1260 + (source[2] - 0x81u) * 10 + source[3] - '0';
    // Lead 0x90 starts U+10000, at position 15 * 12600 = 189000. From there the code points run on
    // without a table. Lead 0xE3 reaches past U+10FFFF, so the upper end needs its own check.
    constexpr uint32_t kSecondPlane = (0x90 - 0x81) * 12600;
    if (position >= kSecondPlane) {
        const uint32_t value = 0x10000 + position - kSecondPlane;
        return value <= 0x10FFFF ? Accept(value, 4, codePoint) : 0;
    }
    // upper_bound gives the first range that starts behind the position, so the range before it is
    // the one that holds the position.
    const CodeMapping* next =
        std::upper_bound(std::begin(kGb18030Ranges), std::end(kGb18030Ranges), position,
                         [](uint32_t wanted, const CodeMapping& range) { return wanted < range.code; });
    const CodeMapping& range = *std::prev(next);  // the first range starts at 0
    return range.codePoint ? Accept(range.codePoint + position - range.code, 4, codePoint) : 0;
}

// The order of the attempts can't mix up lengths: a four-byte code has a digit as its second byte,
// and the trails of pairs start at 0x40.
int FromGb18030(const uint8_t* source, int length, uint32_t& codePoint) {
    if (const int used = FromGbk(source, length, codePoint)) return used;
    if (!IsBetween(source[0], 0x81, 0xFE) || length < 2) return 0;
    if (const int used = FromGb18030Pair(source[0], source[1], codePoint)) return used;
    return length >= 4 ? FromGb18030Four(source, codePoint) : 0;
}

constexpr bool IsHighSurrogate(uint32_t unit) { return unit >= 0xD800 && unit < 0xDC00; }
constexpr bool IsLowSurrogate(uint32_t unit) { return unit >= 0xDC00 && unit < 0xE000; }

template <bool BigEndian>
int FromUtf16(const uint8_t* source, int length, uint32_t& codePoint) {
    const auto unitAt = [source](int i) -> uint32_t {
        return BigEndian ? source[i] << 8 | source[i + 1] : source[i + 1] << 8 | source[i];
    };
    if (length < 2) return 0;
    const uint32_t unit = unitAt(0);
    if (!IsHighSurrogate(unit) && !IsLowSurrogate(unit)) return Accept(unit, 2, codePoint);
    if (!IsHighSurrogate(unit) || length < 4 || !IsLowSurrogate(unitAt(2))) return 0;
    // D83D DE00 gives 0x10000 + (0x3D << 10) + 0x200 = U+1F600.
    return Accept(0x10000 + ((unit - 0xD800) << 10) + unitAt(2) - 0xDC00, 4, codePoint);
}

template <bool BigEndian>
int FromUtf32(const uint8_t* source, int length, uint32_t& codePoint) {
    if (length < 4) return 0;
    uint32_t value = 0;
    // Takes the most significant byte first in either byte order.
    for (int i = 0; i < 4; ++i) value = value << 8 | source[BigEndian ? i : 3 - i];
    if (IsHighSurrogate(value) || IsLowSurrogate(value) || value >= 0x110000) return 0;
    return Accept(value, 4, codePoint);
}

// At least 1 for input that isn't empty, so the caller's loop moves on even when the last
// character is cut short.
template <int Count>
int UpTo(const uint8_t*, int length) {
    return std::min(length, Count);
}

// An unassigned code such as 84 31 A5 30 is passed over whole. With 2 bytes only, A5 30 would be
// read as the start of another code and give a second replacement.
int InvalidGb18030Length(const uint8_t* source, int length) {
    const bool looksLikeFour = length >= 4 && IsBetween(source[0], 0x81, 0xE3) && IsBetween(source[1], '0', '9');
    return looksLikeFour ? 4 : std::min(length, 2);
}

}  // namespace

// The position in the table is the ECI value, so entries can't be moved or left out; {} keeps the
// place of a value without a converter. ECI 0 and 2 share one table.
CharacterSet FindCharacterSet(int eci) {
    static constexpr CharacterSet kSets[] = {
        {FromSingleByte<0>, UpTo<1>},  // code page 437
        {},                            // ISO/IEC 8859-1: a byte is its own code point
        {FromSingleByte<0>, UpTo<1>},
        {},
        {FromSingleByte<1>, UpTo<1>},  // ISO/IEC 8859-2 and on
        {FromSingleByte<2>, UpTo<1>},
        {FromSingleByte<3>, UpTo<1>},
        {FromSingleByte<4>, UpTo<1>},
        {FromSingleByte<5>, UpTo<1>},
        {FromSingleByte<6>, UpTo<1>},
        {FromSingleByte<7>, UpTo<1>},
        {FromSingleByte<8>, UpTo<1>},
        {FromSingleByte<9>, UpTo<1>},
        {FromSingleByte<10>, UpTo<1>},  // ISO/IEC 8859-11
        {},
        {FromSingleByte<11>, UpTo<1>},  // ISO/IEC 8859-13 and on
        {FromSingleByte<12>, UpTo<1>},
        {FromSingleByte<13>, UpTo<1>},
        {FromSingleByte<14>, UpTo<1>},
        {},
        {FromShiftJis, UpTo<2>},
        {FromSingleByte<15>, UpTo<1>},  // Windows-1250, 1251, 1252, 1256
        {FromSingleByte<16>, UpTo<1>},
        {FromSingleByte<17>, UpTo<1>},
        {FromSingleByte<18>, UpTo<1>},
        {FromUtf16<true>, UpTo<2>},
        {},  // UTF-8 resynchronises by rules of its own
        {},
        {FromBig5, UpTo<2>},
        {FromGb2312, UpTo<2>},
        {FromKsx1001, UpTo<2>},
        {FromGbk, UpTo<2>},
        {FromGb18030, InvalidGb18030Length},
        {FromUtf16<false>, UpTo<2>},
        {FromUtf32<true>, UpTo<4>},
        {FromUtf32<false>, UpTo<4>},
    };
    return eci >= 0 && eci < static_cast<int>(std::size(kSets)) ? kSets[eci] : CharacterSet{};
}

}  // namespace eciconv
