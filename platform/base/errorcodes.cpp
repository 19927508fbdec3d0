/*
 * Turns the library's error codes into fixed English sentences for people to read.
 */
#include "platform/base/errorcodes.h"

namespace orvane {

// The texts are string literals: they stay valid for the whole run, and the caller must not free
// or change them. Nothing is allocated, so the function can't throw and may be called while
// another error is being handled.
const char* OB_GetErrorString(int code) noexcept {
    switch (code) {
        case EC_OK:
            return "Successful.";
        case EC_NO_SOURCE_IMAGE:
            return "The source image is missing or unreadable.";
        case EC_NULL_ARGUMENT:
            return "A required argument is missing.";
        case EC_FILE_NOT_OPENED:
            return "The file cannot be opened.";
        case EC_INDEX_INVALID:
            return "The index is out of range.";
        case EC_TIMEOUT:
            return "The time limit was reached.";
        case EC_JSON_KIND_INVALID:
            return "The JSON value has the wrong type.";
        case EC_LIST_EXPLICITLY_EMPTY:
            return "The list must not be empty.";
        case EC_TEMPLATE_NOT_FOUND:
            return "The template name is not found.";
        case EC_NAME_IN_ARRAY_INVALID:
            return "The name is invalid.";
        case EC_VALUE_INVALID:
            return "The value is invalid.";
        case EC_SIMPLIFIED_VALUE_INVALID:
            return "The simplified setting is out of range.";
        case EC_PIXEL_FORMAT_INVALID:
            return "The pixel format is not supported.";
        case EC_REPLACE_NOT_SUPPORTED:
            return "The operation is not supported.";
        // Has a text of its own, as the code differs from EC_OK: a caller that compares with EC_OK
        // takes it for a failure.
        case EC_WARNING:
            return "Some parameters were ignored.";
        case EC_PAGES_TOO_LARGE:
            return "The pages are too large for so small a file.";
        case EC_QUADRILATERAL_INVALID:
            return "The quadrilateral is invalid.";
        // A code without a case still gets a text, so the result is never null.
        default:
            return "Unknown error.";
    }
}

}  // namespace orvane
