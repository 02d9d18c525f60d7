/// Values that commands of both kinds write and read alike.
#pragma once

#include <cstdint>

#include "platform/gantrel/resource.h"
#include "platform/tellan/tlq_error.h"

namespace Zarn {

/// What a buffer of commands was not made for has no effect, and is reported.
inline bool isMadeFor(bool hasRoom, const char* method = __builtin_FUNCTION()) {
    if (!hasRoom) TLQReportFailure(0, method, "The indirect command buffer was not made for it");
    return hasRoom;
}

inline void storeSize(std::uint32_t (&sides)[3], TLQSize size) {
    sides[0] = std::uint32_t(size.width);
    sides[1] = std::uint32_t(size.height);
    sides[2] = std::uint32_t(size.depth);
}
inline TLQSize loadSize(const std::uint32_t (&sides)[3]) { return {sides[0], sides[1], sides[2]}; }

/// How many whole threadgroups the threads are.
inline TLQSize threadgroupsOf(TLQSize threads, TLQSize perThreadgroup) {
    const auto count = [](std::uint64_t all, std::uint64_t perGroup) {
        return perGroup == 0 ? 0 : all / perGroup;
    };
    return {count(threads.width, perThreadgroup.width),
            count(threads.height, perThreadgroup.height),
            count(threads.depth, perThreadgroup.depth)};
}

}  // namespace Zarn
