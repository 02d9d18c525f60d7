/// Texture views without objects: consecutive entries of the device's image-state pool, which an
/// application fills by number and shaders address by identifier. The first such pool of a device
/// fixes the place of all entries.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "driver/resources/mempool.h"
#include "platform/tellan/tlq_states.h"

class ZarnFenworFamilyDevice;

namespace Zarn {
class Texture;
}

/// Whatever cannot be shown leaves an entry that reads as no texture.
class ZarnFenworFamilyTextureViewPool final : public _TLQTextureViewPool {
public:
    bool initWithDevice(ZarnFenworFamilyDevice* device, TLQTextureViewPoolDescriptor* descriptor,
                        Ref<TLQError>* error);

    std::uint64_t resourceViewCount() const override { return _range.count(); }
    std::uint64_t baseResourceID() const override { return _range.index(); }

    // Each answers the identifier of the entry; 0 for one that the pool does not have.

    std::uint64_t setTextureView(GantrelTellanTexture* texture, std::uint64_t index) override;
    std::uint64_t setTextureView(GantrelTellanTexture* texture,
                                 TLQTextureViewDescriptor* descriptor,
                                 std::uint64_t index) override;
    std::uint64_t setTextureViewFromBuffer(GantrelTellanBuffer* buffer,
                                           TLQTextureDescriptor* descriptor, std::uint64_t offset,
                                           std::uint64_t bytesPerRow, std::uint64_t index) override;
    std::uint64_t copyResourceViewsFromPool(_TLQTextureViewPool* pool, TLQRange sourceRange,
                                            std::uint64_t destinationIndex) override;

private:
    /// The entry that tells which pages of a sparse texture are there. Copies of a view share it.
    using ResidencySlot = std::shared_ptr<const Zarn::RangeAllocation>;

    std::uint64_t write(const Zarn::Texture* texture, std::uint64_t index);
    /// None when the image-state pool is full.
    ResidencySlot residencySlot(const Zarn::Texture& companion);

    ZarnFenworFamilyDevice* _fenworDevice = nullptr;
    Zarn::RangeAllocation _range;
    std::vector<ResidencySlot> _residencySlots;  ///< by index
};
