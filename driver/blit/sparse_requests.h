/// Turns what applications ask of the pages of sparse textures into requests for the driver's
/// mapping programs, one for each level and slice. Here it is checked that textures, heaps and
/// buffers have what is asked for; behind, everything relies on it.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "driver/blit/texture_place.h"
#include "driver/hardware/sparse_pages.h"

namespace Zarn {

enum class eZarnSparseTextureDispatchType : std::uint32_t { none, counters, map, unmap, move };

/// Origins and sizes count pages. In the first level of those that share pages, the tail, all of
/// them are meant; with a heap, a run of pages that is counted through them.
struct SparseTextureCommand {
    eZarnSparseTextureDispatchType kind;
    BlitTexturePlace place;
    TLQSize size;

    /// Where pages are moved. With a heap they stay where they were, too: both share them.
    std::optional<BlitTexturePlace> destination = {};

    struct Counters {
        BlitMemory memory = {};  ///< without it, counters are only reset
        std::uint64_t bytes = 0;
        bool reset = false;
    } counters = {};

    /// Memory that the application itself gives to pages, from the first one on. Without it they
    /// come from the texture's heap and go back there.
    struct HeapPages {
        std::uint64_t address = 0, bytes = 0;
    };
    std::optional<HeapPages> heap = {};
};

struct SparseTextureRequest {
    ZarnSparseTextureConstInputs source = {};
    ZarnSparseTextureConstInputs destination = {};  ///< of moves
};

/// None when the command does not fit. Regions are cut off at the edges of their level.
std::vector<SparseTextureRequest> sparseTextureRequests(const SparseTextureCommand& command);

}  // namespace Zarn
