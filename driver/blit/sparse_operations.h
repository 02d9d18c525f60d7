/// The mappings of sparse textures that blit encoders share with resource-state encoders. They take
/// what the application says and leave the rest to `BlitDispatchContext`.
#pragma once

#include <cstdint>

#include "driver/blit/blit_operations.h"
#include "driver/blit/hardware_blits.h"

class GantrelTellanHeap;

namespace Zarn {

/// Pages of a texture as an application names them.
struct SparsePages {
    GantrelTellanTexture* texture;
    std::uint64_t slice, level;
    TLQOrigin origin;
};

void updateSparsePages(Fenwo::BlitDispatchContext& mappings, const SparsePages& pages,
                       const TLQSize& size, std::uint64_t mode);
/// The heap's pages count from `heapOffset`.
void updateSparsePages(Fenwo::BlitDispatchContext& mappings, const SparsePages& pages,
                       const TLQSize& size, std::uint64_t mode, const GantrelTellanHeap* heap,
                       std::uint64_t heapOffset);
/// The region stands in the buffer.
void updateSparsePages(Fenwo::BlitDispatchContext& mappings, GantrelTellanTexture* texture,
                       std::uint64_t mode, GantrelTellanBuffer* buffer, std::uint64_t offset);
void moveSparsePages(Fenwo::BlitDispatchContext& mappings, const SparsePages& source,
                     const TLQSize& size, const SparsePages& destination);
/// Both textures have the pages then.
void shareSparsePages(Fenwo::BlitDispatchContext& mappings, const SparsePages& source,
                      const TLQSize& size, const SparsePages& destination);
/// Without a buffer, counters are only reset.
void countSparsePages(Fenwo::BlitDispatchContext& mappings, const SparsePages& pages,
                      const TLQSize& size, bool reset, GantrelTellanBuffer* buffer,
                      std::uint64_t offset);

template <class Encoder>
class SparseOperations : public Encoder {
public:
    using Encoder::updateTextureMapping;
    void updateTextureMappings(GantrelTellanTexture* texture, std::uint64_t mode,
                               const TLQRegion* regions, const std::uint64_t* levels,
                               const std::uint64_t* slices, std::uint64_t count) override {
        if (!this->isOpen()) return;
        auto& mappings = this->mappings();
        for (std::uint64_t i = 0; i < count; ++i) {
            const auto& [origin, size] = regions[i];
            updateSparsePages(mappings, {texture, slices[i], levels[i], origin}, size, mode);
        }
    }
    void updateTextureMapping(GantrelTellanTexture* texture, std::uint64_t mode,
                              const TLQRegion& region, std::uint64_t level,
                              std::uint64_t slice) override {
        updateTextureMappings(texture, mode, &region, &level, &slice, 1);
    }
    void updateTextureMapping(GantrelTellanTexture* texture, std::uint64_t mode,
                              GantrelTellanBuffer* indirectBuffer, std::uint64_t offset) override {
        if (!this->isOpen()) return;
        updateSparsePages(mappings(), texture, mode, indirectBuffer, offset);
    }
    void moveTextureMappingsFromTexture(GantrelTellanTexture* source, std::uint64_t sourceSlice,
                                        std::uint64_t sourceLevel, TLQOrigin sourceOrigin,
                                        TLQSize sourceSize, GantrelTellanTexture* destination,
                                        std::uint64_t destinationSlice,
                                        std::uint64_t destinationLevel,
                                        TLQOrigin destinationOrigin) override {
        if (!this->isOpen()) return;
        moveSparsePages(mappings(), {source, sourceSlice, sourceLevel, sourceOrigin}, sourceSize,
                        {destination, destinationSlice, destinationLevel, destinationOrigin});
    }

protected:
    virtual Fenwo::BlitDispatchContext& mappings() = 0;
};

}  // namespace Zarn
