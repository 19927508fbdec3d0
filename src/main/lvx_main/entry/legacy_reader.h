#pragma once

#include "main/lvx_main/entry/public/export_macro.h"
#include "main/lvx_main/entry/text_result.h"
#include "platform/imaging/image_data.h"

namespace orvane::lvx {

class BarcodeReaderInner;

enum ConflictMode : int { CM_REPLACE = 0 };  // new settings always take the place of the old ones

// Reads barcodes for an application that has no framework: load a settings file, decode, get the results.
// Codes are 0 for success, else those of OB_GetErrorString.
class LVX_EXPORT_CLASS CBarcodeReader {
public:
    CBarcodeReader();
    ~CBarcodeReader();
    CBarcodeReader(const CBarcodeReader&) = delete;
    CBarcodeReader& operator=(const CBarcodeReader&) = delete;
    static const char* GetVersion();

    // The message tells what is wrong in the file, or has no effect.
    int InitRuntimeSettingsWithFile(const char* fileName, ConflictMode mode, char* const message, int messageLength);

    // A null or empty template name stands for the first template of the settings. The results take the place of those
    // of the last call.
    int DecodeFile(const char* fileName, const char* templateName);
    int DecodeBuffer(const unsigned char* buffer, int width, int height, int stride,
                     basic_structures::ImagePixelFormat format, const char* templateName);

    // Each call makes a copy, which the caller gives back.
    int GetAllTextResults(tagTextResultArray** results) const;
    static void FreeTextResults(tagTextResultArray** results);

    // These are here for applications that link to them. The first four answer an error and drop the results, the
    // others do nothing.
    int DecodeBase64String(const char* text, const char* templateName);
    int DecodeDIB(void* const dib, const char* templateName);
    int DecodeFileInMemory(const unsigned char* bytes, int length, const char* templateName);
    int InitRuntimeSettingsWithString(const char* text, ConflictMode mode, char* const message, int messageLength);
    int OutputSettingsToFile(const char* fileName, const char* templateName);
    int OutputSettingsToString(char* const text, int length, const char* templateName);
    int OutputSettingsToStringPtr(char** text, const char* templateName);
    void FreeSettingsString(char** text);
    int GetModeArgument(const char* modes, int index, const char* name, char* const value, int valueLength,
                        char* const message, int messageLength);
    int SetModeArgument(const char* modes, int index, const char* name, const char* value, char* const message,
                        int messageLength);

private:
    BarcodeReaderInner* mInner;
};

}  // namespace orvane::lvx

class LVX_EXPORT_CLASS CBarcodeReaderEx : public orvane::lvx::CBarcodeReader {
public:
    CBarcodeReaderEx();
    ~CBarcodeReaderEx();

    // These do nothing either.
    int GetPageCount();
    int SetCountOveredFrame(int count);
    int SetFrameFrequency(int frequency);
};
