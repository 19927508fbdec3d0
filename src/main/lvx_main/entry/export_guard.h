#pragma once

#include <exception>

#include "platform/base/ovlog.h"

namespace orvane::lvx {

// Exceptions end at the border of the module.
template <class Result, class Work>
Result Guard(Result failure, const Work& work) {
    try {
        return work();
    } catch (const std::exception& error) {
        OVLog::m_instance.WriteTextLog(0, "%s", error.what());
        return failure;
    }
}

}  // namespace orvane::lvx
