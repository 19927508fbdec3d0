/*
 * Loads settings, decodes one picture and prints a line for each result. The exit code is 0 for
 * success, 1 for a failed load or decoding and 2 for a wrong number of arguments.
 */
#include <barcode_reader.h>

#include <cstdio>

// read_one SETTINGS PICTURE: prints format and text of each barcode.
int main(int count, char** words) {
    using namespace orvane::lvx;
    if (count != 3) return 2;
    CBarcodeReader reader;
    char message[512] = "";
    int code = reader.InitRuntimeSettingsWithFile(words[1], CM_REPLACE, message, sizeof message);  // before all else
    // Skipped when the settings fail, so that code keeps the first error.
    if (code == 0) code = reader.DecodeFile(words[2], "");
    tagTextResultArray* found = nullptr;
    reader.GetAllTextResults(&found);
    for (int i = 0; i < found->count; ++i) {
        std::printf("%s %s\n", found->results[i]->formatName, found->results[i]->text);
    }
    CBarcodeReader::FreeTextResults(&found);
    if (code != 0) std::fprintf(stderr, "%s %s\n", orvane::OB_GetErrorString(code), message);
    return code == 0 ? 0 : 1;
}
