#include "main/lvx_main/entry/legacy_reader.h"

#include <gtest/gtest.h>
#include <cstdio>
#include "platform/imaging/ov_matrix_cv.h"
#include "testing/image_file_samples.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {
using namespace orvane::testing;

TEST(Probe, QR) {
    const TemporaryFile settings("{}");
    CBarcodeReader reader;
    char message[100] = "";
    printf("init %d\n", reader.InitRuntimeSettingsWithFile(settings.path(), CM_REPLACE, message, 100));
    std::mt19937 random(1);
    for (const SymbolRequest& r : std::vector<SymbolRequest>{{"58", "HELLO WORLD", {}}, {"20", "HELLO", {}}, {"71", "HELLO", {}}, {"13", "501234567890", {}},{"13", "501234567890+12", {}}}) {
        const SymbolPicture p = MakePicture(DrawSymbol(r), {}, random);
        const std::string path = std::string(settings.path()) + ".png";
        WritePicture(path, p.image);
        const int code = reader.DecodeFile(path.c_str(), "");
        tagTextResultArray* results;
        reader.GetAllTextResults(&results);
        printf("%s code %d n %d\n", r.symbology.c_str(), code, results->count);
        for (int i = 0; i < results->count; ++i) printf("  %s %s\n", results->results[i]->formatName, results->results[i]->text);
        CBarcodeReader::FreeTextResults(&results);
    }
}

}
}
