#pragma once

#include <cstdint>

#include "platform/base/ovlog.h"
#include "platform/base/ovtimeoutchecker.h"

namespace orvane::lvx {

// Logs a function's entry, and its exit with the time it took. The name must outlive the object.
class FunctionLog {
public:
    FunctionLog(int level, const char* name) : level(level), name(name), isWritten(AllowLogging(level, LOG_MODE_TEXT)) {
        if (!isWritten) return;
        start = GetMilliseconds();
        OVLog::m_instance.WriteFuncStartLog(level, "%s", name);
    }
    ~FunctionLog() {
        if (isWritten) OVLog::m_instance.WriteFuncEndLog(level, name, GetMilliseconds() - start);
    }
    // For calls that come to nothing: no exit follows their entry.
    void OmitExit() { isWritten = false; }
    FunctionLog(const FunctionLog&) = delete;
    FunctionLog& operator=(const FunctionLog&) = delete;

private:
    const int level;
    const char* const name;
    bool isWritten;
    std::int64_t start = 0;
};

}  // namespace orvane::lvx
