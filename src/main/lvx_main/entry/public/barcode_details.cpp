#include "main/lvx_main/entry/public/barcode_details.h"

#include <algorithm>
#include <utility>

namespace orvane::lvx {
namespace {

// The members are packed, so they go in and out by value.
template <class T>
T* CopyArray(const T* source, int length) {
    return source && length > 0 ? std::copy_n(source, length, new T[length]) - length : nullptr;
}

// A copy that takes over the arrays of a temporary, so that assigning an object to itself is safe.
template <class Details>
void SwapArray(Details& a, Details& b, auto Details::*array, int Details::*length) {
    const auto pointer = a.*array;
    a.*array = b.*array;
    b.*array = pointer;
    const int size = a.*length;
    a.*length = b.*length;
    b.*length = size;
}

}  // namespace

CBarcodeDetails::CBarcodeDetails() = default;
CBarcodeDetails::CBarcodeDetails(const CBarcodeDetails&) {}
CBarcodeDetails& CBarcodeDetails::operator=(const CBarcodeDetails&) { return *this; }
CBarcodeDetails::~CBarcodeDetails() = default;

COneDCodeDetails::COneDCodeDetails() = default;

COneDCodeDetails::COneDCodeDetails(const COneDCodeDetails& other)
    : CBarcodeDetails(other),
      startCharsBytes(CopyArray(other.startCharsBytes, other.startCharsBytesLength)),
      startCharsBytesLength(startCharsBytes ? other.startCharsBytesLength : 0),
      stopCharsBytes(CopyArray(other.stopCharsBytes, other.stopCharsBytesLength)),
      stopCharsBytesLength(stopCharsBytes ? other.stopCharsBytesLength : 0),
      checkDigitBytes(CopyArray(other.checkDigitBytes, other.checkDigitBytesLength)),
      checkDigitBytesLength(checkDigitBytes ? other.checkDigitBytesLength : 0),
      startPatternRange{other.startPatternRange[0], other.startPatternRange[1]},
      middlePatternRange{other.middlePatternRange[0], other.middlePatternRange[1]},
      endPatternRange{other.endPatternRange[0], other.endPatternRange[1]} {}

COneDCodeDetails& COneDCodeDetails::operator=(const COneDCodeDetails& other) {
    COneDCodeDetails copy(other);
    SwapArray(*this, copy, &COneDCodeDetails::startCharsBytes, &COneDCodeDetails::startCharsBytesLength);
    SwapArray(*this, copy, &COneDCodeDetails::stopCharsBytes, &COneDCodeDetails::stopCharsBytesLength);
    SwapArray(*this, copy, &COneDCodeDetails::checkDigitBytes, &COneDCodeDetails::checkDigitBytesLength);
    std::copy_n(copy.startPatternRange, 2, startPatternRange);
    std::copy_n(copy.middlePatternRange, 2, middlePatternRange);
    std::copy_n(copy.endPatternRange, 2, endPatternRange);
    return *this;
}

COneDCodeDetails::~COneDCodeDetails() {
    delete[] startCharsBytes;
    delete[] stopCharsBytes;
    delete[] checkDigitBytes;
}

CQRCodeDetails::CQRCodeDetails(int rows, int columns, QRCodeErrorCorrectionLevel level, int version, int model,
                               int mode, int page, int totalPage, int parityData)
    : rows(rows),
      columns(columns),
      errorCorrectionLevel(level),
      version(version),
      model(model),
      mode(mode),
      page(page),
      totalPage(totalPage),
      parityData(static_cast<unsigned char>(parityData)) {}

CQRCodeDetails::CQRCodeDetails(const CQRCodeDetails& other)
    : CBarcodeDetails(other),
      rows(other.rows),
      columns(other.columns),
      errorCorrectionLevel(other.errorCorrectionLevel),
      version(other.version),
      model(other.model),
      mode(other.mode),
      page(other.page),
      totalPage(other.totalPage),
      parityData(other.parityData),
      extraValue(other.extraValue),
      bytes(CopyArray(other.bytes, other.bytesLength)),
      bytesLength(bytes ? other.bytesLength : 0) {}

CQRCodeDetails& CQRCodeDetails::operator=(const CQRCodeDetails& other) {
    CQRCodeDetails copy(other);
    SwapArray(*this, copy, &CQRCodeDetails::bytes, &CQRCodeDetails::bytesLength);
    rows = copy.rows;
    columns = copy.columns;
    errorCorrectionLevel = copy.errorCorrectionLevel;
    version = copy.version;
    model = copy.model;
    mode = copy.mode;
    page = copy.page;
    totalPage = copy.totalPage;
    parityData = copy.parityData;
    extraValue = copy.extraValue;
    return *this;
}

CQRCodeDetails::~CQRCodeDetails() { delete[] bytes; }

CPDF417Details::CPDF417Details(int rows, int columns, int errorCorrectionLevel, int areaFlag1, int areaFlag2)
    : rows(rows),
      columns(columns),
      errorCorrectionLevel(errorCorrectionLevel),
      areaFlag1(areaFlag1),
      areaFlag2(areaFlag2) {}

CPDF417Details::CPDF417Details(const CPDF417Details& other)
    : CBarcodeDetails(other),
      rows(other.rows),
      columns(other.columns),
      errorCorrectionLevel(other.errorCorrectionLevel),
      areaFlag1(other.areaFlag1),
      areaFlag2(other.areaFlag2),
      codewords(CopyArray(other.codewords, other.codewordsCount)),
      codewordsCount(codewords ? other.codewordsCount : 0) {}

CPDF417Details& CPDF417Details::operator=(const CPDF417Details& other) {
    CPDF417Details copy(other);
    SwapArray(*this, copy, &CPDF417Details::codewords, &CPDF417Details::codewordsCount);
    rows = copy.rows;
    columns = copy.columns;
    errorCorrectionLevel = copy.errorCorrectionLevel;
    areaFlag1 = copy.areaFlag1;
    areaFlag2 = copy.areaFlag2;
    return *this;
}

CPDF417Details::~CPDF417Details() { delete[] codewords; }

CDataMatrixDetails::CDataMatrixDetails(int rows, int columns, int dataRegionRows, int dataRegionColumns,
                                       int dataRegionNumber)
    : rows(rows),
      columns(columns),
      dataRegionRows(dataRegionRows),
      dataRegionColumns(dataRegionColumns),
      dataRegionNumber(dataRegionNumber) {}
CDataMatrixDetails::CDataMatrixDetails(const CDataMatrixDetails&) = default;
CDataMatrixDetails::CDataMatrixDetails(CDataMatrixDetails&&) = default;
CDataMatrixDetails& CDataMatrixDetails::operator=(const CDataMatrixDetails&) = default;
CDataMatrixDetails::~CDataMatrixDetails() = default;

CAztecDetails::CAztecDetails(int rows, int columns, int layerNumber)
    : rows(rows), columns(columns), layerNumber(layerNumber) {}
CAztecDetails::CAztecDetails(const CAztecDetails&) = default;
CAztecDetails::CAztecDetails(CAztecDetails&&) = default;
CAztecDetails& CAztecDetails::operator=(const CAztecDetails&) = default;
CAztecDetails::~CAztecDetails() = default;

}  // namespace orvane::lvx
