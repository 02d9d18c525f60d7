/// How a record uses a resource, as residency lists and write ranges say it.
#pragma once

#include <cstdint>

namespace Zarn {

enum eZarnAllocationListResourceFlags : std::uint32_t {
    resourceUsageRead = 1,
    resourceUsageWrite = 2,
    resourceUsageReadWrite = 3,
    resourceUsageFragmentRead = 4,  ///< by the second half of a render pass
    resourceUsageFragmentWrite = 8,
    resourceUsagePassRead = 5,  ///< by both halves
    resourceUsagePassReadWrite = 15,
    resourceUsageMeshRead = 16,        ///< by object and mesh programs
    resourceUsageEveryStageRead = 21,  ///< by all that a pass can have
    resourceUsageWrites = 0x2A,        ///< any of them
    resourceUsageGroupWrites = 0x82A,
    resourceUsageShaderWrites = 0xA,
    resourceUsageRenderTarget = 12,
    resourceUsageDrawNumbers = 65,  ///< says how much to draw, which the GPU reads by itself
    resourceUsageDriverPrograms = 128,
    resourceUsageCounters = 0x100,  ///< samples of counters, by any record that uses them
    resourceUsageTimestamps = 0x115,
    resourceUsageSamplesRead = 0x103,    ///< counts as written: those who sample count as readers
    resourceUsageIndirectDraws = 0x244,  ///< commands of an indirect command buffer
    resourceUsagePrimitiveState = 0x400,
    resourceUsageGroup = 1u << 29,      ///< of a residency set: what it holds is used
    resourceUsageInternal = 1u << 30,   ///< of the driver: ordered in each version of the API
    resourceUsageUntracked = 1u << 31,  ///< by any record: it has no order because of this
};

}  // namespace Zarn
