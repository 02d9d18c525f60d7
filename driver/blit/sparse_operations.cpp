/*
 * Records mapping, unmapping, moving, sharing and counting of sparse pages in a blit dispatch
 * context. Arguments are checked first, with placeOf and kindOf where they apply, and a call whose
 * arguments do not fit returns without recording anything. Moves and shares take one path,
 * movePages, and differ only in the heap argument they hand to it. Nothing is kept between calls.
 */
#include "driver/blit/sparse_operations.h"

#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gantrel/command_queue.h"

namespace Zarn {
namespace {

using Kind = eZarnSparseTextureDispatchType;

/// None where no texture has a level or a slice.
std::optional<BlitTexturePlace> placeOf(const SparsePages& pages) {
    // Values below these limits fit in 32 bits, so the casts in the returned place lose nothing.
    constexpr std::uint64_t levels = 32, slices = 1 << 16;
    if (!pages.texture || pages.level >= levels || pages.slice >= slices) return {};
    return BlitTexturePlace{static_cast<ZarnFenworFamilyTexture&>(*pages.texture),
                            std::uint32_t(pages.slice), std::uint32_t(pages.level), pages.origin};
}

/// None for a mode that there is not.
std::optional<Kind> kindOf(std::uint64_t mode) {
    if (mode > TLQSparseMappingModeUnmap) return {};
    return mode == TLQSparseMappingModeMap ? Kind::map : Kind::unmap;
}

void movePages(Fenwo::BlitDispatchContext& mappings, const SparsePages& source, const TLQSize& size,
               const SparsePages& destination,
               std::optional<SparseTextureCommand::HeapPages> heap) {
    const auto from = placeOf(source), into = placeOf(destination);
    if (!from || !into) return;
    mappings.sparseTexture(
        {.kind = Kind::move, .place = *from, .size = size, .destination = into, .heap = heap});
}

}  // namespace

void updateSparsePages(Fenwo::BlitDispatchContext& mappings, const SparsePages& pages,
                       const TLQSize& size, std::uint64_t mode) {
    const auto place = placeOf(pages);
    const auto kind = kindOf(mode);
    if (place && kind) mappings.sparseTexture({.kind = *kind, .place = *place, .size = size});
}

void updateSparsePages(Fenwo::BlitDispatchContext& mappings, const SparsePages& pages,
                       const TLQSize& size, std::uint64_t mode, const GantrelTellanHeap* heap,
                       std::uint64_t heapOffset) {
    const auto place = placeOf(pages);
    const auto kind = kindOf(mode);
    if (!place || !kind || !place->impl().isSparse()) return;
    // An unmap hands this on with its default values. The command then still has a heap set, which
    // tells it apart from one of the overload without a heap.
    SparseTextureCommand::HeapPages memory;
    if (kind == Kind::map) {
        const std::uint64_t pageBytes = place->impl().sparsePageBytes;
        // The offset counts pages, so it is held against the whole pages of the heap. With
        // 65536-byte pages and a heap of 1 MiB, 15 is the last offset that passes. As this comes
        // before the multiplication, the product stays below the heap's size and cannot overflow.
        if (!heap || heapOffset >= heap->size() / pageBytes) return;
        const auto start = heapOffset * pageBytes;
        memory = {heap->_resource->gpuAddress() + start, heap->size() - start};
    }
    mappings.sparseTexture({.kind = *kind, .place = *place, .size = size, .heap = memory});
}

void updateSparsePages(Fenwo::BlitDispatchContext& mappings, GantrelTellanTexture* texture,
                       std::uint64_t mode, GantrelTellanBuffer* buffer, std::uint64_t offset) {
    // The kind is only tested here; the mode itself goes on as the number the caller gave.
    if (!texture || !buffer || !kindOf(mode) || offset >= buffer->length()) return;
    mappings.sparseTextureIndirect(static_cast<ZarnFenworFamilyTexture&>(*texture), mode,
                                   {buffer, buffer->gpuAddress() + offset});
}

void moveSparsePages(Fenwo::BlitDispatchContext& mappings, const SparsePages& source,
                     const TLQSize& size, const SparsePages& destination) {
    movePages(mappings, source, size, destination, {});
}

void shareSparsePages(Fenwo::BlitDispatchContext& mappings, const SparsePages& source,
                      const TLQSize& size, const SparsePages& destination) {
    // The optional is set although its value is empty. That alone makes this a share, where
    // moveSparsePages passes no value.
    movePages(mappings, source, size, destination, SparseTextureCommand::HeapPages());
}

void countSparsePages(Fenwo::BlitDispatchContext& mappings, const SparsePages& pages,
                      const TLQSize& size, bool reset, GantrelTellanBuffer* buffer,
                      std::uint64_t offset) {
    const auto place = placeOf(pages);
    // Without a buffer, only a reset leaves something to do.
    if (!place || (!buffer && !reset) || (buffer && offset >= buffer->length())) return;
    SparseTextureCommand::Counters counters{.reset = reset};
    if (buffer) {
        counters.memory = {buffer, buffer->gpuAddress() + offset};
        counters.bytes = buffer->length() - offset;
    }
    mappings.sparseTexture(
        {.kind = Kind::counters, .place = *place, .size = size, .counters = counters});
}

}  // namespace Zarn
