/*
 * Joins a kind with the next value of one atomic counter shared by all kinds.
 */
#include "platform/imaging/regions/unique_id.h"

#include <atomic>
#include <cstdint>

namespace orvane {

std::string MakeUniqueId(const char* kind) {
    static std::atomic<uint64_t> last{0};
    return std::string(kind) + "-" + std::to_string(++last);
}

}  // namespace orvane
