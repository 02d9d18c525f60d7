/// The mappings of sparse textures that blit encoders share with resource-state encoders. What
/// cannot be done is an error of the command buffer.
#pragma once

#include <cstdint>

#include "driver/blit/hardware_blits.h"
#include "driver/blit/sparse_requests.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gantrel/command_buffer.h"

namespace Zarn {

// Adds the page mapping calls to whatever encoder it derives from, which supplies isOpen, fail and
// the command buffer, while the final class supplies the context through mappings(). Direct calls
// end in map(), and the indirect one asks the context itself. Both pass a fault to fail() and
// otherwise may arrange for a report on the texture's heap.
template <class Encoder>
class SparseOperations : public Encoder {
public:
    using Encoder::updateTextureMapping;
    void updateTextureMappings(GantrelTellanTexture* texture, std::uint64_t mode,
                               const TLQRegion* regions, const std::uint64_t* levels,
                               const std::uint64_t* slices, std::uint64_t count) override {
        if (!this->isOpen()) return;
        // Lives until the method returns, so all regions of the loop fall within one command.
        const UserCommand command(&mappings().common());
        for (std::uint64_t i = 0; i < count; ++i) {
            // An unknown mode becomes none, a kind that planSparseTexture answers with a fault.
            map({.kind = sparseDispatchOf(mode),
                 .pages = {texture, slices[i], levels[i], regions[i].origin},
                 .size = regions[i].size});
        }
    }
    void updateTextureMapping(GantrelTellanTexture* texture, std::uint64_t mode,
                              const TLQRegion& region, std::uint64_t level,
                              std::uint64_t slice) override {
        // The addresses of the parameters are enough, as the loop reads them before this call
        // returns.
        updateTextureMappings(texture, mode, &region, &level, &slice, 1);
    }
    void updateTextureMapping(GantrelTellanTexture* texture, std::uint64_t mode,
                              GantrelTellanBuffer* indirectBuffer, std::uint64_t offset) override {
        if (!this->isOpen()) return;
        const UserCommand command(&mappings().common());
        const auto* const fault =
            mappings().sparseTextureIndirect(texture, mode, indirectBuffer, offset);
        // Must come before the next line, which dereferences the texture.
        if (fault) return this->fail(__func__, fault);
        reportMissingPages(*texture);
    }
    void moveTextureMappingsFromTexture(GantrelTellanTexture* source, std::uint64_t sourceSlice,
                                        std::uint64_t sourceLevel, TLQOrigin sourceOrigin,
                                        TLQSize sourceSize, GantrelTellanTexture* destination,
                                        std::uint64_t destinationSlice,
                                        std::uint64_t destinationLevel,
                                        TLQOrigin destinationOrigin) override {
        if (!this->isOpen()) return;
        const UserCommand command(&mappings().common());
        map({.kind = eZarnSparseTextureDispatchType::move,
             .pages = {source, sourceSlice, sourceLevel, sourceOrigin},
             .size = sourceSize,
             .destination = {destination, destinationSlice, destinationLevel, destinationOrigin}});
    }

protected:
    virtual Fenwo::BlitDispatchContext& mappings() = 0;
    // The default argument takes the name of the calling method, so a fault is reported under that
    // name. For a single region this is updateTextureMappings.
    void map(const SparseTextureCommand& command, const char* method = __builtin_FUNCTION()) {
        if (!this->isOpen(method)) return;
        const auto* const fault = mappings().sparseTexture(command);
        if (fault) return this->fail(method, fault);
        // Pages given by the application do not come from the texture's own heap, so that heap
        // cannot run short through them.
        if (command.kind == eZarnSparseTextureDispatchType::map && !command.heap) {
            reportMissingPages(*command.pages.texture);
        }
    }

private:
    /// Only the GPU knows how many pages a heap has left.
    void reportMissingPages(const GantrelTellanTexture& texture) {
        auto* const heap = static_cast<const ZarnFenworFamilyTexture&>(texture).sparseHeap();
        // Only the last heap is remembered. Mapping from heaps A, A, B and A again adds three
        // handlers.
        if (!heap || heap == _watched) return;
        _watched = heap;
        // Captures a Ref to the heap and nothing of the encoder, which may be gone when the
        // command buffer completes.
        static_cast<GantrelTellanCommandBuffer&>(*this->_commandBuffer)
            .addCompletedHandler([heap = Ref(heap)](auto*) { heap->reportMissingPages(); });
    }

    // Only compared, never dereferenced.
    const ZarnFenworFamilySparseHeap* _watched = nullptr;
};

}  // namespace Zarn
