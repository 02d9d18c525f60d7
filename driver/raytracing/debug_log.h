/// What the kernels of the tree builders write down when one of their checks fails, and its text.
/// Kernels get such a log only while somebody looks for a fault in them, which no part of the
/// driver does: besides tests, nobody reads one here.
#pragma once

#include <cstddef>
#include <cstdint>

namespace Zarn {

/// Slots are filled in any order by threads that run side by side.
struct BVHDebugLog {
    struct Place {
        std::uint32_t dispatch;
        std::int32_t threadgroup[3];
    };
    struct Record {
        Place place;
        std::uint32_t wave;
        std::uint32_t entry;  ///< see `debugLogEntries`
        std::uint32_t lanes;  ///< that have a value
        std::uint32_t unused;
        std::uint64_t values[32];
    };
    static constexpr std::int32_t noLine = -1;
    static constexpr std::uint32_t capacity = 16384;

    std::uint64_t unused00;
    std::uint8_t isPrepared;
    std::int32_t lines[2];  ///< of the checks that failed
    char file[256];
    Place place;
    std::int32_t thread[3], simdGroup;
    std::uint32_t unused134;
    std::uint64_t context[10];
    std::uint32_t count, nonTemporalCount;
    Record records[capacity];
};
static_assert(sizeof(BVHDebugLog::Record) == 288);
static_assert(offsetof(BVHDebugLog, lines) == 12);
static_assert(offsetof(BVHDebugLog, place) == 0x114);
static_assert(offsetof(BVHDebugLog, context) == 0x138);
static_assert(offsetof(BVHDebugLog, records) == 0x190);
static_assert(sizeof(BVHDebugLog) == 0x480190);

/// To standard error and the system log: the check that failed, and what its threadgroup noted
/// before. Nothing without one. `label` says what was built, if anything.
void bvhPrintDebugBufferContents(const BVHDebugLog* log, const char* label);

}  // namespace Zarn
