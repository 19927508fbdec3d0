#pragma once

#include <cstdint>
#include <memory>

#include "main/lvx_main/entry/public/barcode_details.h"

// What the reader class hands to applications. Each record owns all that it points to, except the format names.
namespace orvane::lvx {

#pragma pack(push, 4)

struct tagLocalizationRecord {
    uint64_t format;         // BF_ONED for each of its formats
    const char* formatName;  // static text
    uint64_t reserved64;
    int x1, y1, x2, y2, x3, y3, x4, y4;  // corners as printed: top left, top right, bottom right, bottom left
    int angle;                           // degrees
    int moduleSize;                      // pixels
    int pageNumber;                      // from 0
    char* regionName;
    char* docName;
    int reservedInt;
    unsigned char* extraBytes;
    int extraBytesLength;
    int confidence;                                     // 0..100
    double transform[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};  // 3 x 3, from the upright page to the stored one
    char reservedTail[52];
};

struct tagExtendedRecord {
    int resultType;
    uint64_t format;
    const char* formatName;  // static text
    uint64_t reserved64;
    int confidence;        // 0..100
    unsigned char* bytes;  // one NUL more than their length
    int bytesLength;
    unsigned char* extraBytes;
    int extraBytesLength;
    int reservedInt;
    CBarcodeDetails* details;  // of the format's class, or null
    unsigned char* image;
    int imageWidth;
    int imageHeight;
    int imageTag = -1;  // while there is no image
    char reservedTail[40];
};

struct tagTextResult {
    uint64_t format;
    const char* formatName;  // static text, by which applications tell the format: "QR_CODE"
    uint64_t reserved64;
    char* text;
    unsigned char* bytes;  // one NUL more than their length
    int bytesLength;
    tagLocalizationRecord* localization;
    CBarcodeDetails* details;  // of the format's class, or null
    int extendedCount;
    tagExtendedRecord** extended;
    char* extraText;
    int reservedA;
    int reservedB;
    char reservedTail[44];
};

struct tagTextResultArray {
    int count;
    tagTextResult** results;  // null without any
};

#pragma pack(pop)

struct TextResultDeleter {
    void operator()(tagTextResult* result) const noexcept;
};
using OwnedTextResult = std::unique_ptr<tagTextResult, TextResultDeleter>;

OwnedTextResult CopyTextResult(const tagTextResult& source);  // without the text's byte-order mark

char* CopyText(const char* text);                                  // null stays null
unsigned char* CopyBytes(const unsigned char* bytes, int length);  // null without any
CBarcodeDetails* MakeDetails(uint64_t format);  // nothing known yet; null for formats without details

}  // namespace orvane::lvx
