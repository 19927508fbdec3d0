/*
 * Makes deep copies of text results and frees them again. CopyTextResult puts an empty record into
 * its owner first and then fills it, and the record copies call CopyText, CopyBytes and
 * CopyDetails for what each record owns. Numbers and the static format names are taken over by
 * plain assignment. The deleter mirrors the copying, so an owned pointer added to a record needs a
 * line in both.
 */
#include "main/lvx_main/entry/text_result.h"

#include <algorithm>
#include <cstring>

#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// Applications read these records as they lie in memory.
static_assert(sizeof(tagLocalizationRecord) == 228 && sizeof(tagExtendedRecord) == 128);
// With 4-byte packing an int and an 8-byte pointer take 12 bytes, so this holds on 64-bit targets
// only.
static_assert(sizeof(tagTextResult) == 132 && sizeof(tagTextResultArray) == 12);

template <class Details>
CBarcodeDetails* MakeDetailsLike(const CBarcodeDetails* source) {
    // The cast trusts the format: the source must really be of this class. Without a source the
    // new details hold their defaults.
    return source ? new Details(static_cast<const Details&>(*source)) : new Details;
}

CBarcodeDetails* MakeDetailsLike(uint64_t format, const CBarcodeDetails* source) {
    // The linear formats share one class and are tested as a mask. The others must match exactly,
    // so two of them joined in one value get null.
    if (format & kPlainLinearFormats) return MakeDetailsLike<COneDCodeDetails>(source);
    switch (format) {
        case BF_PDF417:
            return MakeDetailsLike<CPDF417Details>(source);
        case BF_QR_CODE:
            return MakeDetailsLike<CQRCodeDetails>(source);
        case BF_DATAMATRIX:
            return MakeDetailsLike<CDataMatrixDetails>(source);
        case BF_AZTEC:
            return MakeDetailsLike<CAztecDetails>(source);
        default:
            return nullptr;
    }
}

CBarcodeDetails* CopyDetails(uint64_t format, const CBarcodeDetails* source) {
    // A result without details stays without, where MakeDetailsLike would make blank ones.
    return source ? MakeDetailsLike(format, source) : nullptr;
}

const char* SkipByteOrderMark(const char* text) {
    constexpr char kByteOrderMark[] = "\xEF\xBB\xBF";
    // The array ends in a NUL, so its size is 4 and the mark's length 3. The comparison stops at a
    // NUL, so shorter texts are not read past their end.
    constexpr size_t kLength = sizeof kByteOrderMark - 1;
    return text && std::strncmp(text, kByteOrderMark, kLength) == 0 ? text + kLength : text;
}

// The copies below first forget what belongs to the source, so that a copy can be freed at any time.

void CopyRecord(const tagLocalizationRecord& source, tagLocalizationRecord& copy) {
    copy = source;
    copy.regionName = copy.docName = nullptr;
    copy.extraBytes = nullptr;

    copy.regionName = CopyText(source.regionName);
    copy.docName = CopyText(source.docName);
    copy.extraBytes = CopyBytes(source.extraBytes, source.extraBytesLength);
}

void CopyRecord(const tagExtendedRecord& source, tagExtendedRecord& copy) {
    copy = source;
    copy.bytes = copy.extraBytes = copy.image = nullptr;
    copy.details = nullptr;

    copy.bytes = CopyBytes(source.bytes, source.bytesLength);
    copy.extraBytes = CopyBytes(source.extraBytes, source.extraBytesLength);
    copy.details = CopyDetails(source.format, source.details);
    // The image holds one byte for each pixel, so width times height is its length.
    copy.image = CopyBytes(source.image, source.imageWidth * source.imageHeight);
}

void CopyRecord(const tagTextResult& source, tagTextResult& copy) {
    copy = source;
    copy.text = copy.extraText = nullptr;
    copy.bytes = nullptr;
    copy.localization = nullptr;
    copy.details = nullptr;
    copy.extended = nullptr;
    // The deleter walks the array by this count, so it stays 0 until the array exists.
    copy.extendedCount = 0;

    copy.text = CopyText(SkipByteOrderMark(source.text));
    copy.extraText = CopyText(source.extraText);
    copy.bytes = CopyBytes(source.bytes, source.bytesLength);
    copy.localization = new tagLocalizationRecord{};
    // The source must have a localization record, as it is read without a test.
    CopyRecord(*source.localization, *copy.localization);
    copy.details = CopyDetails(source.format, source.details);
    if (source.extendedCount == 0) return;
    // The pointers start as null. If a later allocation throws, the deleter finds either a record
    // or null in each place, and Free passes over null.
    copy.extended = new tagExtendedRecord* [source.extendedCount] {};
    copy.extendedCount = source.extendedCount;
    for (int i = 0; i < source.extendedCount; ++i) {
        copy.extended[i] = new tagExtendedRecord{};
        CopyRecord(*source.extended[i], *copy.extended[i]);
    }
}

void Free(tagExtendedRecord* record) {
    if (!record) return;
    delete[] record->extraBytes;
    delete[] record->bytes;
    delete record->details;
    delete[] record->image;
    delete record;
}

void Free(tagLocalizationRecord* record) {
    if (!record) return;
    delete[] record->docName;
    delete[] record->regionName;
    delete[] record->extraBytes;
    delete record;
}

}  // namespace

// Called by unique_ptr for a non-null result only, so the result itself needs no test.
void TextResultDeleter::operator()(tagTextResult* result) const noexcept {
    for (int i = 0; i < result->extendedCount; ++i) Free(result->extended[i]);
    delete[] result->extended;
    Free(result->localization);
    delete result->details;
    delete[] result->bytes;
    delete[] result->text;
    delete[] result->extraText;
    delete result;
}

OwnedTextResult CopyTextResult(const tagTextResult& source) {
    // The owner exists before the copying starts, so an exception on the way frees what was
    // already copied.
    OwnedTextResult copy(new tagTextResult{});
    CopyRecord(source, *copy);
    return copy;
}

char* CopyText(const char* text) {
    if (!text) return nullptr;
    const size_t size = std::strlen(text) + 1;
    // The copying returns the end of the new text, and going back by its size gives the start:
    // "ab" has size 3 with its NUL.
    return std::copy_n(text, size, new char[size]) - size;
}

unsigned char* CopyBytes(const unsigned char* bytes, int length) {
    if (!bytes || length < 1) return nullptr;
    // One byte more than the length leaves room for a closing NUL. The cast comes before the
    // addition, so the largest int can't overflow.
    auto* copy = new unsigned char[static_cast<size_t>(length) + 1];
    *std::copy_n(bytes, length, copy) = 0;
    return copy;
}

CBarcodeDetails* MakeDetails(uint64_t format) { return MakeDetailsLike(format, nullptr); }

}  // namespace orvane::lvx
