/// Turns what applications ask of the pages of sparse textures into requests for the driver's
/// mapping programs, one for each level and slice. Here, and only here, it is checked that
/// textures, heaps and buffers have what is asked for; behind, everything relies on it.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "driver/blit/sparse_headers.h"
#include "driver/hardware/sparse_pages.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanBuffer;
class GantrelTellanHeap;
class GantrelTellanTexture;

namespace Zarn {

/// None: an application named a mode that there is not.
enum class eZarnSparseTextureDispatchType : std::uint32_t { none, counters, map, unmap, move };
eZarnSparseTextureDispatchType sparseDispatchOf(std::uint64_t mode);

/// Where a region of pages begins, as an application names it.
struct SparsePages {
    GantrelTellanTexture* texture = nullptr;
    std::uint64_t slice = 0, level = 0;
    TLQOrigin origin = {};

    /// In each direction; no level has so many.
    static constexpr std::uint64_t most = 1 << 20;

    const Texture& impl() const;
};

/// Origins and sizes count pages. In the first level of those that share pages, the tail, all of
/// them are meant; with a heap, a run of pages that is counted through them. The levels behind it
/// have no pages of their own, and nothing is done for them.
struct SparseTextureCommand {
    eZarnSparseTextureDispatchType kind;
    SparsePages pages;
    TLQSize size;

    /// Where pages are moved. With `heap` they stay where they were, too: both share them.
    SparsePages destination = {};

    struct Counters {
        GantrelTellanBuffer* buffer = nullptr;  ///< without it, counters are only reset
        std::uint64_t offset = 0;
        bool reset = false;
    } counters = {};

    /// The application itself gives memory to pages, from the first page of a heap on. Without this
    /// they come from the texture's own heap and go back there.
    struct HeapPages {
        const GantrelTellanHeap* heap = nullptr;  ///< only needed to map
        std::uint64_t first = 0;
    };
    std::optional<HeapPages> heap = {};
};

struct SparseTextureRequest {
    ZarnSparseTextureConstInputs source = {};
    ZarnSparseTextureConstInputs destination = {};  ///< of moves
};

struct SparseTexturePlan {
    const char* fault = nullptr;  ///< why the command is not possible
    std::vector<SparseTextureRequest> requests = {};
    std::vector<SparseHeaderCopy> headers = {};  ///< one after the other
};

/// Regions are cut off at the edges of their level. Pages that the kernel maps can only be shared,
/// and then just the headers are left to do.
SparseTexturePlan planSparseTexture(const SparseTextureCommand& command);

}  // namespace Zarn
