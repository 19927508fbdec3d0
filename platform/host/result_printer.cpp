/*
 * Turns one barcode result into one line of text, either plain fields between tabs or a JSON
 * object. The plain line escapes the file name and the text itself, while the JSON line leaves
 * that to the JSON writer and adds raw bytes, position and the details that belong to the format.
 * Neither ends with a newline, so the caller has to add it.
 */
#include "platform/host/result_printer.h"

#include <json/json.h>

namespace orvane::host {
namespace {

// Two digits for each byte, the high half first: 0x0a gives "0a". Null bytes or a length of 0 give
// an empty string.
std::string ToHex(const unsigned char* bytes, int length) {
    static constexpr char kDigits[] = "0123456789abcdef";
    std::string text;
    for (int i = 0; bytes && i < length; ++i) {
        text += kDigits[bytes[i] >> 4];
        text += kDigits[bytes[i] & 15];
    }
    return text;
}

// What would break a line, or a terminal.
std::string Escape(const std::string& text) {
    std::string escaped;
    for (const char c : text) {
        // Where char is signed, a UTF-8 byte such as 0xC3 is negative and would pass for a control
        // character below 0x20. As unsigned it stays as it is.
        const auto byte = static_cast<unsigned char>(c);
        // Doubled so that a text holding the four characters \x09 differs from an escaped tab.
        if (c == '\\') {
            escaped += "\\\\";
        } else if (byte < 0x20 || byte == 0x7F) {
            escaped += "\\x" + ToHex(&byte, 1);
        } else {
            escaped += c;
        }
    }
    return escaped;
}

// Starts as an array, so null values or a count of 0 print as [] and not as null.
template <class T>
Json::Value MakeList(const T* values, int count) {
    Json::Value list(Json::arrayValue);
    for (int i = 0; values && i < count; ++i) list.append(values[i]);
    return list;
}

// The pattern ranges are pairs, hence the fixed count of 2.
Json::Value DescribeLinear(const lvx::COneDCodeDetails& details) {
    Json::Value value;
    value["startCharsBytes"] = ToHex(details.startCharsBytes, details.startCharsBytesLength);
    value["stopCharsBytes"] = ToHex(details.stopCharsBytes, details.stopCharsBytesLength);
    value["checkDigitBytes"] = ToHex(details.checkDigitBytes, details.checkDigitBytesLength);
    value["startPatternRange"] = MakeList(details.startPatternRange, 2);
    value["middlePatternRange"] = MakeList(details.middlePatternRange, 2);
    value["endPatternRange"] = MakeList(details.endPatternRange, 2);
    return value;
}

Json::Value DescribeQR(const lvx::CQRCodeDetails& details) {
    Json::Value value;
    value["rows"] = details.rows;
    value["columns"] = details.columns;
    // Goes out as the number of the enum value, not as its name.
    value["errorCorrectionLevel"] = static_cast<int>(details.errorCorrectionLevel);
    value["version"] = details.version;
    value["model"] = details.model;
    value["mode"] = details.mode;
    value["page"] = details.page;
    value["totalPage"] = details.totalPage;
    value["parityData"] = static_cast<int>(details.parityData);
    value["extraValue"] = details.extraValue;
    value["bytes"] = ToHex(details.bytes, details.bytesLength);
    return value;
}

Json::Value DescribePDF417(const lvx::CPDF417Details& details) {
    Json::Value value;
    value["rows"] = details.rows;
    value["columns"] = details.columns;
    value["errorCorrectionLevel"] = details.errorCorrectionLevel;
    value["areaFlag1"] = details.areaFlag1;
    value["areaFlag2"] = details.areaFlag2;
    value["codewords"] = MakeList(details.codewords, details.codewordsCount);
    return value;
}

Json::Value DescribeDataMatrix(const lvx::CDataMatrixDetails& details) {
    Json::Value value;
    value["rows"] = details.rows;
    value["columns"] = details.columns;
    value["dataRegionRows"] = details.dataRegionRows;
    value["dataRegionColumns"] = details.dataRegionColumns;
    value["dataRegionNumber"] = details.dataRegionNumber;
    return value;
}

Json::Value DescribeAztec(const lvx::CAztecDetails& details) {
    Json::Value value;
    value["rows"] = details.rows;
    value["columns"] = details.columns;
    value["layerNumber"] = details.layerNumber;
    return value;
}

// The class of the details follows from the format.
Json::Value DescribeDetails(const lvx::CBarcodeResultItem& item) {
    const lvx::CBarcodeDetails* details = item.GetDetails();
    // An empty Json::Value prints as null, here and for a format without a branch below.
    if (!details) return {};
    const uint64_t format = item.GetFormat();
    // The casts are unchecked: a format bit that doesn't fit the object's class would read foreign
    // memory. The first matching bit decides, and a new kind of details needs its own branch.
    if (format & BF_ONED) return DescribeLinear(static_cast<const lvx::COneDCodeDetails&>(*details));
    if (format & BF_QR_CODE) return DescribeQR(static_cast<const lvx::CQRCodeDetails&>(*details));
    if (format & BF_PDF417) return DescribePDF417(static_cast<const lvx::CPDF417Details&>(*details));
    if (format & BF_DATAMATRIX) return DescribeDataMatrix(static_cast<const lvx::CDataMatrixDetails&>(*details));
    if (format & BF_AZTEC) return DescribeAztec(static_cast<const lvx::CAztecDetails&>(*details));
    return {};
}

}  // namespace

// The page is printed as given, so the caller decides where counting starts. A text of a, tab, b
// in a.png on page 1 ends as a\x09b in the fourth field.
std::string MakePlainLine(const std::string& file, int page, const lvx::CBarcodeResultItem& item) {
    return Escape(file) + '\t' + std::to_string(page) + '\t' + item.GetFormatString() + '\t' + Escape(item.GetText());
}

std::string MakeJsonLine(const std::string& file, int page, const lvx::CBarcodeResultItem& item) {
    Json::Value line;
    line["file"] = file;
    line["page"] = page;
    line["format"] = item.GetFormatString();
    line["text"] = item.GetText();
    line["bytes"] = ToHex(item.GetBytes(), item.GetBytesLength());
    line["confidence"] = item.GetConfidence();
    line["angle"] = item.GetAngle();
    line["moduleSize"] = item.GetModuleSize();
    // The first append turns the missing value into an array. The points keep their order, each as
    // [x, y].
    for (const OVPoint_<int>& point : item.GetLocation().points) {
        const int coordinates[] = {point.x, point.y};
        line["points"].append(MakeList(coordinates, 2));
    }
    line["details"] = DescribeDetails(item);
    Json::StreamWriterBuilder writer;
    // An empty indentation makes the writer leave out line breaks, which keeps the object on one
    // line.
    writer["indentation"] = "";
    return Json::writeString(writer, line);
}

}  // namespace orvane::host
