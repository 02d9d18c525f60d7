/// Blocks of memory that end anywhere: an encoder goes on in new ones in the middle of its next
/// calls.
#pragma once

#include <cstring>
#include <random>

#include "driver/hardware/compute_words.h"
#include "driver/hardware/render_words.h"
#include "driver/submission/data_buffers.h"

namespace Zarn {

/// Between two calls. Leaves little room in some of the blocks that the encoder writes to.
inline void fillBlocks(DataBufferAllocator& buffers, std::mt19937& random) {
    /// Bytes to pass over: whole cache lines, for what is aligned.
    const auto bytesOf = [&](eZarnDataBufferPools pool) {
        const std::size_t left = 64 + random() % 512, room = buffers.room(pool);
        return random() % 4 == 0 && room > left ? (room - left) / 64 * 64 : 0;
    };
    for (const auto pool :
         {poolRecords, poolPrograms, poolArguments, poolScissorIndices, poolFragmentTables,
          poolFragmentPrograms, poolFragmentArguments, poolRangeRecords, poolPrimitiveState}) {
        buffers.advance(pool, bytesOf(pool));
    }
    const auto jumpOver = [&](eZarnDataBufferPools stream, auto jumpTo) {
        const auto bytes = bytesOf(stream);
        if (bytes == 0) return;
        const auto place = buffers.reserve(stream, bytes);
        const auto jump = jumpTo(place.gpu + bytes);
        std::memcpy(place.cpu, &jump, sizeof jump);
        buffers.advance(stream, bytes);
    };
    for (const auto stream : {poolRenderStream, poolRenderPatchStream, poolRenderRangeStream}) {
        jumpOver(stream, RenderJump::to);
    }
    for (const auto stream : {poolComputeStream, poolComputePatchStream, poolComputeRangeStream,
                              poolObjectStream, poolMeshStream, poolSetupStream}) {
        jumpOver(stream, ComputeJump::to);
    }
}

}  // namespace Zarn
