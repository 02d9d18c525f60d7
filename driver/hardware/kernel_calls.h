/// The calls that the driver makes to the kernel outside of submissions: their selectors, records
/// and result codes. Both ends read and write them through these declarations.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace Zarn {

enum KernelCall : std::uint32_t {
    KernelCallCoreConfiguration = 0x100,   ///< → ZarnGPUCoreConfig
    KernelCallDriverInformation = 0x102,   ///< → KernelDriverInformation
    KernelCallNotifications = 0x107,       ///< asynchronous
    KernelCallPerformanceState = 0x109,    ///< KernelPerformanceState, both ways
    KernelCallNewDeadlineProfile = 0x10B,  ///< KernelDeadlineProfile → KernelNewDeadlineProfile
    KernelCallReleaseDeadlineProfile = 0x10C,  ///< KernelDeadlineProfile
    KernelCallPerformanceAssertion = 0x10D,    ///< KernelPerformanceAssertion, both ways
    KernelCallTelemetryPools = 0x10F,          ///< → KernelTelemetryPools
    KernelCallTelemetryBuckets = 0x112,        ///< → KernelTelemetryBuckets
};

enum KernelResult : std::uint32_t {
    KernelResultSuccess = 0,
    KernelResultNotPermitted = 0xE00002C1,
    KernelResultBadArgument = 0xE00002C2,
    KernelResultIncompatibleState = 0xE00002C5,
    KernelResultUnsupported = 0xE00002C7,
};

/// The defaults stand for whatever a short reply leaves out. Fields named after their offset are
/// kept as the kernel sent them; nothing here depends on them.
struct [[gnu::packed]] ZarnGPUCoreConfig {
    std::array<std::uint64_t, 2> coreMask = {};
    std::array<std::uint64_t, 2> secondCoreMask = {};  ///< counts when the first is 0
    std::uint32_t at32 = 0;
    std::uint32_t gpuRevision = 0;  ///< 0 to 6
    std::uint32_t at40[2] = {};
    std::uint32_t coreCount = 0;
    std::uint32_t at52[2] = {};
    std::uint32_t tilingSaveBlocks = 0;  ///< of 256 bytes; also sizes classes of data buffers
    std::uint32_t at64[2] = {};
    std::uint32_t at72[7] = {1, 1, 1, 1, 1, 1, 0};
    std::uint32_t clusterCount = 1;  ///< never 0
    std::uint32_t at104[4] = {1, 1, 0, 0};
    std::uint32_t coresPerClusterWidth = 0;  ///< bits of a cluster in the core mask
    std::uint8_t at124[10] = {};
    std::uint8_t coreMaskValid = 0;
    std::uint8_t at135 = 0;
    std::uint8_t at136 = 1;
    std::uint32_t at137 = 0;
    std::uint8_t at141 = 0;
    std::uint32_t at142 = 1;
    std::uint8_t at146[6] = {};
};
static_assert(sizeof(ZarnGPUCoreConfig) == 152);
static_assert(offsetof(ZarnGPUCoreConfig, secondCoreMask) == 16);
static_assert(offsetof(ZarnGPUCoreConfig, gpuRevision) == 36);
static_assert(offsetof(ZarnGPUCoreConfig, coreCount) == 48);
static_assert(offsetof(ZarnGPUCoreConfig, tilingSaveBlocks) == 60);
static_assert(offsetof(ZarnGPUCoreConfig, clusterCount) == 100);
static_assert(offsetof(ZarnGPUCoreConfig, coresPerClusterWidth) == 120);
static_assert(offsetof(ZarnGPUCoreConfig, coreMaskValid) == 134);
static_assert(offsetof(ZarnGPUCoreConfig, at142) == 142);

struct KernelDriverInformation {
    std::uint8_t reserved[232] = {};
    char features[224] = {};  ///< text, zero-terminated
};
static_assert(sizeof(KernelDriverInformation) == 456);
static_assert(offsetof(KernelDriverInformation, features) == 232);

/// The reply overwrites the request; its meaning depends on the operation.
struct KernelPerformanceState {
    enum Operation : std::uint8_t { switchConsistent, setLevel, query, readTable };

    std::uint8_t operation = switchConsistent;
    std::uint8_t argument = 0;  ///< on or off; the level; whether a query resets. Table: lowest
    std::uint8_t enabled = 0;   ///< table: middle
    std::uint8_t wasConsistent = 0;  ///< table: highest
    std::uint8_t level = 0;
    std::uint8_t reserved[3] = {};
};
static_assert(sizeof(KernelPerformanceState) == 8);

struct KernelDeadlineProfile {
    std::uint64_t reserved = 0;
    std::uint32_t executionSize = 0;
    std::uint32_t identifier = 0;
};
struct KernelNewDeadlineProfile {
    std::uint64_t traceObjectID = 0;
    std::uint32_t reserved = 0;
    std::uint32_t identifier = 0;
};
static_assert(sizeof(KernelDeadlineProfile) == 16 && sizeof(KernelNewDeadlineProfile) == 16);
static_assert(offsetof(KernelNewDeadlineProfile, identifier) == 12);

struct KernelPerformanceAssertion {
    static constexpr std::uint8_t release = 4;

    std::uint8_t operation = 1;
    std::uint8_t level = 0;  ///< 0 to 2 acquires the level
    std::uint8_t reserved[6] = {};
};
static_assert(sizeof(KernelPerformanceAssertion) == 8);

struct KernelTelemetryPools {
    std::uint64_t renderSize = 0, renderRequest = 0, computeSize = 0, computeRequest = 0;
};
static_assert(sizeof(KernelTelemetryPools) == 32);

struct KernelTelemetryBuckets {
    std::uint64_t groups[6][9] = {};
};
static_assert(sizeof(KernelTelemetryBuckets) == 432);

}  // namespace Zarn
