/// What the driver's program gets to know that chooses threadgroups for dispatches whose size lies
/// in memory: a list of requests and their number.
#pragma once

#include <cstddef>
#include <cstdint>

namespace Zarn {

struct ThreadgroupRequest {
    std::uint64_t size = 0;    ///< address of three counts, or of six like those of `chosen`
    std::uint64_t chosen = 0;  ///< the answer goes there: grid in threads, threads per threadgroup
    std::uint32_t gap10[3] = {};
    std::uint16_t threads[3] = {};  ///< per threadgroup, as the application wants it

    // Limits: of a threadgroup; of a core, for the program and for all; of all cores.
    std::uint16_t maximumThreads = 0;
    std::uint16_t residentThreads = 0;
    std::uint16_t coreThreadgroups = 0, allThreadgroups = 0;

    std::uint16_t gap2A = 0;
    std::uint8_t sizeInThreads = 0;  ///< six counts
    std::uint8_t gap2D[3] = {};
};
static_assert(offsetof(ThreadgroupRequest, maximumThreads) == 34);
static_assert(offsetof(ThreadgroupRequest, sizeInThreads) == 44);
static_assert(sizeof(ThreadgroupRequest) == 48);

/// Its argument slots.
struct ThreadgroupRequestSlots {
    static constexpr std::uint32_t requests = 38, count = 39;  ///< `count` is 16 bits wide
};

}  // namespace Zarn
