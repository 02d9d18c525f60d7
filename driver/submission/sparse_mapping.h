/// Sparse textures whose pages the kernel maps: turns regions of pages, as applications name them,
/// into runs of the GPU's 16 KiB tiles. An application's page is 1, 4 or 16 tiles: a square of
/// them, or a row in one-dimensional textures and in the levels that share their pages, the tail.
#pragma once

#include <cstdint>
#include <vector>

#include "driver/hardware/kernel_records.h"
#include "driver/resources/textures/texture.h"
#include "platform/gantrel/command_queue.h"

namespace Zarn {

struct SparseMapping {
    /// Entries that the kernel's command has room for; at least as many as there are.
    std::uint64_t room = 0;
    std::vector<SparseMappingEntry> entries;
};

/// No room: the texture has nothing there. Regions are cut off at the texture's edges.
SparseMapping updateSparseMapping(const Texture& texture,
                                  const TLQ4TextureMappingOperation& operation);
/// The destination gets the memory of the source. Both have pages of the same size.
SparseMapping copySparseMapping(const Texture& source, const Texture& destination,
                                const TLQ4TextureMappingCopy& operation);

}  // namespace Zarn
