/*
 * Opens the barcode reader's shared library at run time and fills a table with the addresses of
 * its functions. The path is looked up first, then the library is opened, then the names are
 * resolved; the first step that fails puts its reason into error and ends the load with false.
 */
#include "platform/host/module_library.h"

#include <dlfcn.h>

#include "platform/base/pathhelper.h"

namespace orvane::host {
namespace {

constexpr const char* kLibraryName = "libOrvaneBarcodeReader.so";

// Function is deduced from the table's field, and dlsym knows no signatures: a field declared with
// the wrong type compiles and goes wrong in the call.
template <class Function>
bool Resolve(void* library, const char* name, Function& function, std::string& error) {
    function = reinterpret_cast<Function>(dlsym(library, name));
    if (!function) error = std::string(kLibraryName) + " has no " + name;
    return function != nullptr;
}

}  // namespace

// Never closed: objects of its classes live until the process ends.
bool LoadModule(ModuleExports& exports, std::string& error) {
    std::string path;
    if (!PathHelper::GetINIPath(kLibraryName, "", path)) {
        error = std::string(kLibraryName) + " is missing";
        return false;
    }
    // With RTLD_NOW a function that the library itself needs and lacks fails here, not in a later
    // call.
    void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) {
        error = dlerror();
        return false;
    }
    // The chain stops at the first name not found, which leaves exports partly filled: use it only
    // after true.
    return Resolve(library, "LVX_CreateParameters", exports.LVX_CreateParameters, error) &&
           Resolve(library, "LVX_ReadTaskSetting", exports.LVX_ReadTaskSetting, error) &&
           Resolve(library, "LVX_CreateTaskAlgEntity", exports.LVX_CreateTaskAlgEntity, error) &&
           Resolve(library, "LVX_CreateTargetRoiDefConditionFilter", exports.LVX_CreateTargetRoiDefConditionFilter,
                   error) &&
           Resolve(library, "LVX_CreateBarcodeResultItem", exports.LVX_CreateBarcodeResultItem, error) &&
           Resolve(library, "LVX_CreateDecodedBarcodesResult", exports.LVX_CreateDecodedBarcodesResult, error) &&
           Resolve(library, "LVX_SetLog", exports.LVX_SetLog, error);
}

}  // namespace orvane::host
