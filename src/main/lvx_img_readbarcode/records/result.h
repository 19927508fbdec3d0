#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/datamatrix_decode_info.h"
#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "main/lvx_img_readbarcode/records/result_point.h"
#include "main/lvx_main/entry/public/barcode_details.h"

namespace matrixcore {

struct ECISegment {
    int eci = 0;
    int start = 0;  // byte in the text
    int length = 0;
};

struct ResultSize {
    int moduleSize, width = 0, height = 0;  // pixels
    int orientation = 0;                    // degrees
};

class Result : public OVObjectBase {
public:
    using Bytes = OVRef<OVArray<unsigned char>>;

    Result(const std::string& text, Bytes&& rawBytes, Bytes&& extraBytes, const std::vector<OVRef<ResultPoint>>& points,
           uint64_t format, const ResultSize& size);
    explicit Result(const OVRef<PDF417DecodeInfo>& info);      // decode information only, confidence 0
    explicit Result(const OVRef<DataMatrixDecodeInfo>& info);  // decode information only, confidence 0
    Result(const Result& other);

    void setText(const std::string& value);
    void setRawBytes(const Bytes& value);
    std::vector<OVRef<ResultPoint>>& getResultPoints() { return resultPoints; }
    uint64_t getBarcodeFormat() const { return format; }
    int getModuleSize() const { return moduleSize; }
    void setModuleSize(int value) { moduleSize = value; }
    bool isDecodeInfoOnly() const { return decodeInfoOnly; }
    void setOrientation(int value) { orientation = value; }
    int getWidth() const { return width; }
    void setWidth(int value) { width = value; }
    int getConfidence() const { return confidence; }
    void setConfidence(int value) { confidence = value; }
    void setMirrored(bool value) { mirrored = value; }
    bool isMirrored() const { return mirrored; }
    std::vector<OVRef<Result>>& getAttachedObjects() { return attachedObjects; }
    void setAttachedObjects(const std::vector<OVRef<Result>>& value);
    void setModuleMatrix(OVRef<BitMatrix> value);
    void setModuleWidths(const std::vector<int>& value);
    void setErrorCorrectionLevel(int value) { errorCorrectionLevel = value; }
    void setMirroredSymbol(bool value) { mirroredSymbol = value; }
    bool isDPM() const { return directPartMark; }
    void setIsDPM(bool value) { directPartMark = value; }
    // The details must be of the class that belongs to the format; formats without such a class change nothing.
    void setFormatDetails(uint64_t format, const orvane::lvx::CBarcodeDetails& details);

    std::string text;  // as decoded, not converted
    Bytes rawBytes, extraBytes;
    std::vector<OVRef<ResultPoint>> resultPoints;  // at least the four corners
    uint64_t format = 0;                           // one bit
    int moduleSize = 0, width = 0, height = 0;     // pixels
    int orientation = 0;                           // degrees
    int confidence = 100;                          // 0..100
    int resultIndex = -1;                          // place in its unit's result list
    int resultOrderValue = 0;                      // id of the decode unit; smaller wins
    int occurrenceCount = 1;
    bool mirrored = false;        // linear code read right to left
    bool mirroredSymbol = false;  // matrix code read as its mirror image
    bool decoderFlag = false;     // a linked composite component follows
    bool decodeInfoOnly = false;  // nothing decoded, only a progress record
    bool addOnEnabled = false;    // an EAN/UPC add-on was asked for
    bool directPartMark = false;
    std::vector<OVRef<Result>> attachedObjects;  // alternatives, add-on results
    OVRef<PDF417DecodeInfo> pdf417DecodeInfo;
    OVRef<DataMatrixDecodeInfo> dataMatrixDecodeInfo;
    int errorCorrectionLevel = -1;
    OVRef<BitMatrix> moduleMatrix;  // sampled modules; one row for a linear code
    std::vector<int> moduleWidths;  // elements of a linear code in reading order
    std::vector<ECISegment> eciSegments;
    std::vector<ECISegment> charsetRuns;  // of the whole text, when it has Kanji or Hanzi segments
    orvane::lvx::CQRCodeDetails qrDetails;
    orvane::lvx::CPDF417Details pdf417Details;
    orvane::lvx::CDataMatrixDetails dataMatrixDetails;
    orvane::lvx::CAztecDetails aztecDetails;
    uint8_t startChar = 10, stopChar = 10;                          // 10 = none
    uint8_t checkChars[2] = {10, 10};                               // 10 = none
    float patternRanges[6] = {-1.f, -1.f, -1.f, -1.f, -1.f, -1.f};  // start, middle, end (from, to) as parts of the row
    int rowRange[2] = {-1, -1};                                     // first and last element of a linear code
};

int CombineConfidence(float a, float b, float weight, float reference);

}  // namespace matrixcore
