/// What a dispatch tells its program, in the order on which compilers and drivers agree. Programs
/// get copies of single words; which ones says their gather plan, by position.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "driver/hardware/blit_program_words.h"
#include "driver/hardware/dispatch_sizes.h"
#include "driver/hardware/driver_slots.h"
#include "driver/programs/user_argument_table.h"
#include "platform/tellan/tlq_types.h"

namespace Zarn {

struct ComputeSize {
    std::uint32_t x = 0, y = 0, z = 0;
    constexpr std::uint64_t count() const { return std::uint64_t(x) * y * z; }
};
/// From the API's. What is too large stays too large.
constexpr ComputeSize sizeOf(const TLQSize& size) {
    const auto side = [](std::uint64_t count) {
        return std::uint32_t(std::min<std::uint64_t>(count, ~0u));
    };
    return {side(size.width), side(size.height), side(size.depth)};
}

/// The driver's part.
struct ComputeDriverArgumentTable {
    using Slot = ComputeSlot;
    static constexpr std::uint32_t slotCount = 38;
    static constexpr std::uint32_t threadgroupArguments = 35;

    std::uint8_t gap000[16];
    ComputeSize threadgroups;  ///< all 0 when the grid is given in threads
    ComputeSize threadsPerThreadgroup;
    std::uint16_t threads;     ///< of a threadgroup
    std::uint16_t rowThreads;  ///< of its first two dimensions
    FastDivide<std::uint16_t> byRowThreads, byWidth;
    ComputeSize grid;  ///< in threads
    std::uint8_t gap040[8];
    std::uint64_t values;                        ///< address of the program's copy of these words
    std::array<std::uint32_t, 6> stageInRegion;  ///< origin and size; 0 while memory says it
    std::uint64_t meshDraw, meshState;           ///< of object and mesh functions: addresses
    std::uint8_t gap078[1152];
    std::array<std::uint64_t, slotCount> buffers;
    std::array<std::uint64_t, slotCount> secondAddresses;
    std::uint32_t gap758;
    std::uint32_t imageBlockMemory, threadgroupMemory;  ///< in bytes
    std::uint32_t viewCount;                            ///< of vertex amplification
    std::array<std::uint32_t, threadgroupArguments> threadgroupOffsets;
    std::array<std::uint32_t, threadgroupArguments> threadgroupLengths;
};
static_assert(offsetof(ComputeDriverArgumentTable, threads) == 40);
static_assert(offsetof(ComputeDriverArgumentTable, grid) == 52);
static_assert(offsetof(ComputeDriverArgumentTable, values) == 72);
static_assert(offsetof(ComputeDriverArgumentTable, meshDraw) == 104);
static_assert(offsetof(ComputeDriverArgumentTable, buffers) == 1272);
static_assert(offsetof(ComputeDriverArgumentTable, imageBlockMemory) == 1884);
static_assert(offsetof(ComputeDriverArgumentTable, threadgroupOffsets) == 1896);
static_assert(sizeof(ComputeDriverArgumentTable) == 2176);

/// The driver's part for the programs of hardware blits.
struct BlitComputeDriverTable {
    std::uint8_t gap00[12];
    ComputeSize threadsPerThreadgroup;
    ComputeSize grid;  ///< in threads
    std::uint32_t imageBlockMemory;
    TexelPair sourceOrigin, destinationOrigin;
    TexelPair firstTexel;  ///< of the first thread
    std::uint32_t gap34;
    std::uint32_t size;       ///< elements, or the region's `TexelPair`
    std::uint32_t rowTexels;  ///< of a buffer
    std::uint32_t level, sourceSlice, destinationSlice;
    float scaleX, scaleY, scaleDepth;  ///< from the destination to a larger source
    std::uint64_t values;              ///< address of the program's copy of these words
    std::uint64_t sourceAddress, destinationAddress;
    std::uint32_t gap70;
    std::uint32_t threadgroupMemory;
    std::uint32_t extraMemoryOffset;  ///< of what the launch adds to the threadgroup's memory
    std::uint32_t gap7C;
};
static_assert(offsetof(BlitComputeDriverTable, size) == 56);
static_assert(offsetof(BlitComputeDriverTable, values) == 88);
static_assert(offsetof(BlitComputeDriverTable, threadgroupMemory) == 116);
static_assert(sizeof(BlitComputeDriverTable) == 128);

/// The buffers that they bind.
struct BlitComputeArgumentTable {
    std::uint8_t gap00[104];
    std::array<std::uint64_t, 4> buffers;
    std::uint64_t readTextures, writtenTextures, samplers;  ///< in the program's argument block
    std::uint8_t gapA0[88];
};
static_assert(offsetof(BlitComputeArgumentTable, buffers) == 13 * 8);
static_assert(sizeof(BlitComputeArgumentTable) == 31 * 8);

}  // namespace Zarn
