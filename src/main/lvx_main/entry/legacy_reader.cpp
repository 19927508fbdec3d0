#include "main/lvx_main/entry/legacy_reader.h"

#include <string>

#include "main/lvx_main/entry/export_guard.h"
#include "main/lvx_main/entry/module_exports.h"
#include "main/lvx_main/readercore/reader_core.h"
#include "platform/base/errorcodes.h"
#include "platform/base/pathhelper.h"

namespace orvane::lvx {
namespace {

std::string TextOf(const char* text) { return text ? text : ""; }

}  // namespace

CBarcodeReader::CBarcodeReader() : mInner(new BarcodeReaderInner) {}
CBarcodeReader::~CBarcodeReader() { delete mInner; }
const char* CBarcodeReader::GetVersion() { return LVX_GetVersion(); }

int CBarcodeReader::InitRuntimeSettingsWithFile(const char* fileName, ConflictMode, char* const message,
                                                int messageLength) {
    return Guard<int>(EC_VALUE_INVALID,
                      [&] { return mInner->InitRuntimeSettingsWithFile(fileName, message, messageLength); });
}

int CBarcodeReader::DecodeFile(const char* fileName, const char* templateName) {
    return Guard<int>(EC_VALUE_INVALID, [&] { return mInner->DecodeFile(fileName, TextOf(templateName)); });
}

int CBarcodeReader::DecodeBuffer(const unsigned char* buffer, int width, int height, int stride,
                                 basic_structures::ImagePixelFormat format, const char* templateName) {
    return Guard<int>(EC_VALUE_INVALID, [&] {
        const basic_structures::OVImageDataInner image(buffer, width, height, stride, format);
        return mInner->DecodeBuffer(image, TextOf(templateName));
    });
}

int CBarcodeReader::GetAllTextResults(tagTextResultArray** results) const {
    if (!results) return EC_NULL_ARGUMENT;
    *results = nullptr;
    return Guard<int>(EC_VALUE_INVALID, [&]() -> int {
        std::vector<OwnedTextResult> copies = mInner->CopyResults();
        auto array = std::make_unique<tagTextResultArray>();
        if (!copies.empty()) array->results = new tagTextResult*[copies.size()];
        for (OwnedTextResult& copy : copies) array->results[array->count++] = copy.release();
        *results = array.release();
        return EC_OK;
    });
}

void CBarcodeReader::FreeTextResults(tagTextResultArray** results) {
    if (!results || !*results) return;
    for (int i = 0; i < (*results)->count; ++i) OwnedTextResult((*results)->results[i]);
    delete[](*results)->results;
    delete *results;
    *results = nullptr;
}

int CBarcodeReader::DecodeBase64String(const char*, const char*) { return mInner->RefuseCall(); }
int CBarcodeReader::DecodeDIB(void* const, const char*) { return mInner->RefuseCall(); }
int CBarcodeReader::DecodeFileInMemory(const unsigned char*, int, const char*) { return mInner->RefuseCall(); }
int CBarcodeReader::InitRuntimeSettingsWithString(const char*, ConflictMode, char* const message, int messageLength) {
    const int code = mInner->RefuseCall();
    CopyStringToBuffer(OB_GetErrorString(code), message, messageLength);
    return code;
}
int CBarcodeReader::OutputSettingsToFile(const char*, const char*) { return EC_OK; }
int CBarcodeReader::OutputSettingsToString(char* const, int, const char*) { return EC_OK; }
int CBarcodeReader::OutputSettingsToStringPtr(char**, const char*) { return EC_OK; }
void CBarcodeReader::FreeSettingsString(char**) {}
int CBarcodeReader::GetModeArgument(const char*, int, const char*, char* const, int, char* const, int) { return EC_OK; }
int CBarcodeReader::SetModeArgument(const char*, int, const char*, const char*, char* const, int) { return EC_OK; }

}  // namespace orvane::lvx

CBarcodeReaderEx::CBarcodeReaderEx() = default;
CBarcodeReaderEx::~CBarcodeReaderEx() = default;
int CBarcodeReaderEx::GetPageCount() { return orvane::EC_OK; }
int CBarcodeReaderEx::SetCountOveredFrame(int) { return orvane::EC_OK; }
int CBarcodeReaderEx::SetFrameFrequency(int) { return orvane::EC_OK; }
