/// What the driver tells the programs of a draw, in the order on which compilers and drivers agree.
/// Programs get copies of single words; which ones says their gather plan, by position.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "driver/hardware/driver_slots.h"
#include "driver/hardware/tile_program_arguments.h"

namespace Zarn {

/// Values that the driver tells vertex programs, by the flag under which they ask for them.
struct VertexValue {
    enum : std::uint32_t {
        patches = 5,
        amplification = 7,
        instanceFactors = 8,
        meshDraw = 11,
        meshState = 12
    };
};

struct VertexDriverArgumentTable {
    using Slot = RenderSlot;
    static constexpr std::uint32_t slotCount = 39;

    std::uint64_t allOnes = ~0ull;
    std::uint64_t gap008 = 0;
    std::uint64_t values = 0;                   ///< address of the program's copy of these words
    std::uint64_t meshDraw = 0, meshState = 0;  ///< of emulated geometry
    std::array<std::uint64_t, slotCount> buffers{}, secondAddresses{};
    float tessellationScale = 1;
    enum FixedFunction : std::size_t { hasPatchIndices = 3, controlPoints = 12 };
    std::array<std::uint32_t, 17> fixedFunction{};
    std::uint32_t viewCount = 1, viewMask = 1;  ///< of vertex amplification
    std::uint32_t instanceFactors = 0;          ///< tessellation factors of an instance
    std::uint32_t gap2EC = 0;
};
static_assert(offsetof(VertexDriverArgumentTable, buffers) == 5 * 8);
static_assert(offsetof(VertexDriverArgumentTable, tessellationScale) == 166 * 4);
static_assert(offsetof(VertexDriverArgumentTable, viewCount) == 184 * 4);
static_assert(sizeof(VertexDriverArgumentTable) == 94 * 8);

struct FragmentDriverArgumentTable {
    using Slot = RenderSlot;
    static constexpr std::uint32_t slotCount = 39;

    std::uint64_t allOnes = ~0ull;
    std::uint64_t gap008 = 0;
    std::uint64_t values = 0;  ///< address of the program's copy of these words
    SpilledTileMemory spilledTiles;
    std::array<std::uint64_t, slotCount> buffers{}, secondAddresses{};
    std::array<std::array<float, 2>, 8> samplePositions{};  ///< in pixels
    std::array<std::uint32_t, 35> threadgroupOffsets{};
    std::array<float, 4> blendColor{};
    float sampleCoverage = 1;
    std::uint32_t sampleMask = 0xFFFFFFFF;
    float alphaReference = 0;
    std::uint32_t facing = 0;
    std::array<std::uint32_t, 258> gap38C{};
    std::uint32_t provokesMiddleVertex = 0;
};
static_assert(offsetof(FragmentDriverArgumentTable, buffers) == 6 * 8);
static_assert(offsetof(FragmentDriverArgumentTable, samplePositions) == 168 * 4);
static_assert(offsetof(FragmentDriverArgumentTable, threadgroupOffsets) == 184 * 4);
static_assert(offsetof(FragmentDriverArgumentTable, blendColor) == 876);
static_assert(offsetof(FragmentDriverArgumentTable, sampleCoverage) == 892);
static_assert(offsetof(FragmentDriverArgumentTable, facing) == 904);
static_assert(offsetof(FragmentDriverArgumentTable, provokesMiddleVertex) == 1940);
static_assert(sizeof(FragmentDriverArgumentTable) == 243 * 8);

struct TileDriverArgumentTable {
    using Slot = RenderSlot;
    static constexpr std::uint32_t slotCount = 39;

    /// What tile functions ask of their pass, and of their own dispatch.
    struct Parameters {
        std::uint64_t tools;  ///< address of the first buffer of tools
        std::uint32_t tilesAcross, tilesDown;
        std::uint32_t threadsAcross, threadsDown;  ///< of a tile
    };

    std::uint64_t allOnes = ~0ull;
    std::uint64_t gap008 = 0;
    std::uint64_t values = 0;  ///< address of the program's copy of these words
    SpilledTileMemory spilledTiles;
    std::array<std::uint64_t, slotCount> buffers{}, secondAddresses{};
    std::array<std::uint32_t, 35> threadgroupOffsets{inThreadgroupMemory};
    std::array<std::uint32_t, 257> gap32C{};
    Parameters parameters{};
};
static_assert(offsetof(TileDriverArgumentTable, buffers) == 6 * 8);
static_assert(offsetof(TileDriverArgumentTable, threadgroupOffsets) == 168 * 4);
static_assert(offsetof(TileDriverArgumentTable, parameters) == 460 * 4);
static_assert(sizeof(TileDriverArgumentTable) == 233 * 8);

}  // namespace Zarn
