#include "platform/imaging/img_io_module_loader.h"

#include "platform/base/errorcodes.h"
#include "platform/imaging/files/image_file.h"

namespace orvane {

constinit LVXImgIOModuleLoader LVXImgIOModuleLoader::m_Instance;

int LVXImgIOModuleLoader::Init() { return EC_OK; }

int LVXImgIOModuleLoader::LVX_DecodeFile(const char* fileName, void* context, PageCountCallback onPageCount,
                                         PageCallback onPage, EndCallback onEnd, unsigned* pageCount,
                                         ContinueCallback mayContinue, int) {
    if (!fileName) return EC_NULL_ARGUMENT;
    int result = EC_OK;
    const std::unique_ptr<ImageFile> file = ImageFile::Open(fileName, result);
    if (!file) return result;

    const int count = file->GetPageCount();
    if (pageCount) *pageCount = count;
    if (onPageCount) onPageCount(context, count);

    DibPage page;
    for (int index = 0; index < count && onPage; ++index) {
        if (mayContinue && mayContinue(context, index) == 0) break;
        int orientation = 1, pageResult = EC_OK;
        const bool isDecoded = file->DecodePage(index, page, orientation);
        const unsigned char* dib = isDecoded ? page.Finish() : nullptr;
        onPage(context, dib, isDecoded ? page.length() : 0, index, &pageResult, isDecoded && page.isCutOff,
               orientation);
        if (result == EC_OK) result = pageResult;
    }
    if (onEnd) onEnd(context);
    return result;
}

}  // namespace orvane
