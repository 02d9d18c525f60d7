/// Sparse textures whose pages the kernel maps: turns regions of pages, as applications name them,
/// into runs of the GPU's tiles.
#pragma once

#include <cstdint>
#include <vector>

#include "driver/hardware/kernel_records.h"
#include "driver/resources/textures/texture.h"
#include "platform/gantrel/command_queue.h"

namespace Zarn {

struct SparseMapping {
    const char* fault = nullptr;  ///< why nothing is mapped
    /// Entries that the kernel's command has room for; at least as many as there are. None: the
    /// texture has nothing there.
    std::uint64_t room = 0;
    std::vector<SparseMappingEntry> entries = {};
};

/// Regions are cut off at the texture's edges, pages are not.
SparseMapping updateSparseMapping(const Texture& texture,
                                  const TLQ4TextureMappingOperation& operation,
                                  std::uint64_t heapBytes);

/// The destination gets the memory of the source. Both have pages of the same size.
SparseMapping copySparseMapping(const Texture& source, const Texture& destination,
                                const TLQ4TextureMappingCopy& operation);

}  // namespace Zarn
