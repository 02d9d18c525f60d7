/// Mesh draws in memory. The GPU has no stages for object and mesh functions: they run as kernels
/// in front of the render pass, with three programs of the driver between them, and leave behind
/// what the pass then draws. The driver and these programs know the draws by their records.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "driver/hardware/render_words.h"

namespace Zarn {

struct MeshDrawRecord {
    /// A draw of its own and where it ends: written by programs, like everything below that no CPU
    /// knows.
    PrimitiveDraw draw;
    RenderBarrier drawEnd;
    std::uint32_t gap014[2];
    std::uint8_t hasObjectStage;
    std::uint8_t gap01D[3];
    std::uint64_t threadgroups;         ///< of the first stage; 0 when memory says it
    std::uint64_t threadgroupsAddress;  ///< where memory says it
    std::uint8_t fromMemory;
    std::uint8_t gap031[7];
    std::uint8_t constants038[2];
    std::uint16_t constant03A;
    std::uint16_t streamReserve;  ///< what streams keep free at the end of their blocks
    std::uint16_t payloadBytes;   ///< from an object threadgroup to those that it starts
    std::uint16_t indices;        ///< that a mesh threadgroup writes at most
    std::uint16_t vertexWords;
    std::uint16_t primitiveWords;  ///< of all primitives together
    std::uint16_t gap046;
    std::uint32_t meshThreadgroups[3];  ///< that object functions start
    std::uint32_t gap054;
    /// The render pass calls this, and this calls the draw.
    RenderJump call;
    RenderBarrier callEnd;
    std::uint32_t gap064;
};
static_assert(sizeof(MeshDrawRecord) == 104);
static_assert(offsetof(MeshDrawRecord, hasObjectStage) == 28);
static_assert(offsetof(MeshDrawRecord, threadgroups) == 32);
static_assert(offsetof(MeshDrawRecord, constants038) == 56);
static_assert(offsetof(MeshDrawRecord, payloadBytes) == 62);
static_assert(offsetof(MeshDrawRecord, meshThreadgroups) == 72);
static_assert(offsetof(MeshDrawRecord, call) == 88);

/// Records lie in groups, one behind the other. Behind a full group stands the address of the next.
struct MeshDrawTable {
    std::uint64_t first;  ///< record
    std::uint32_t count;
    std::uint32_t groupSize;
};
static_assert(sizeof(MeshDrawTable) == 16);

/// Of a render pass. Only programs read and write it.
struct MeshPassState {
    std::uint32_t stage;  ///< how many of the driver's programs have run
    std::uint32_t gap004[7];
};
static_assert(sizeof(MeshPassState) == 32);

/// Buffers that the driver's programs get: addresses of the two, in memory.
struct MeshProgramSlots {
    enum : std::uint32_t { state = 44, table = 52 };
};
/// What object and mesh functions can ask of the driver, and the programs that draw what they
/// wrote: the addresses of their draw's record, and of the state of the pass.
inline constexpr std::uint8_t meshDrawValue = 118, meshStateValue = 119;

/// Streams keep that much free at the end of their blocks. `saveBlocks`: of the GPU's tiling half.
constexpr std::uint32_t streamReserve(std::uint32_t saveBlocks) { return 256 * saveBlocks + 128; }

/// A block of memory holds one group, and at its end the address of the next.
inline constexpr std::uint32_t meshDrawBlockBytes = 32768, meshDrawBlockEnd = 8;
constexpr std::uint32_t meshDrawsOfGroup(std::uint32_t saveBlocks) {
    constexpr std::uint32_t together = 32;
    const auto room =
        meshDrawBlockBytes - meshDrawBlockEnd - std::max(streamReserve(saveBlocks), 512u);
    return room / (together * sizeof(MeshDrawRecord)) * together;
}

}  // namespace Zarn
