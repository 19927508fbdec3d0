/*
 * Finds a settings file beside the running library and handles plain path and buffer strings.
 */
#include "platform/base/pathhelper.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

namespace orvane {

// The function's own address tells dladdr which library holds it. The second argument is ignored,
// and path stays as it was on failure.
bool PathHelper::GetINIPath(const std::string& fileName, const std::string&, std::string& path) {
    Dl_info library{};
    if (!dladdr(reinterpret_cast<const void*>(&PathHelper::GetINIPath), &library) || !library.dli_fname) return false;
    const std::string libraryPath = library.dli_fname;
    const size_t separator = libraryPath.find_last_of('/');
    // Without a slash the folder is empty, so the name is looked up in the working directory.
    const std::string folder = separator == std::string::npos ? "" : libraryPath.substr(0, separator + 1);
    const std::string candidate = folder + fileName;
    if (access(candidate.c_str(), F_OK) != 0) return false;
    path = candidate;
    return true;
}

std::string PathHelper::GetFileNameFromFilePath(const std::string& path) {
    const size_t separator = path.find_last_of("/\\");
    return separator == std::string::npos ? path : path.substr(separator + 1);
}

// Cuts the text to fit and ends it with a zero: "abcdef" in a buffer of 4 becomes "abc".
void CopyStringToBuffer(const std::string& text, char* buffer, int length) {
    if (!buffer || length < 1) return;
    const size_t copied = std::min(text.size(), static_cast<size_t>(length) - 1);
    std::memcpy(buffer, text.data(), copied);
    buffer[copied] = '\0';
}

}  // namespace orvane
