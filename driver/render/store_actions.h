/// What becomes of the attachments of a render pass in the end. An application may leave that open
/// until the pass ends; the program of the tile then learns from two masks what it still stores.
#pragma once

#include <array>
#include <cstdint>

#include "driver/render/framebuffer_driver_config.h"
#include "driver/render/tile_program_keys.h"

namespace Zarn {

constexpr bool isStoreAction(std::uint64_t action) {
    return action <= TLQStoreActionCustomSampleDepthStore;
}

class StoreActions {
public:
    /// `lateToSoftware` and `spills`: of the programs that store.
    StoreActions(const FramebufferDriverConfig& config, StoreSlotMask lateToSoftware, bool spills,
                 DeviceOptions options);

    /// Settles an open attachment. Contents that could be kept are not thrown away unless `force`.
    void set(std::size_t attachment, std::uint64_t action, bool force = false);
    /// The application is done. What it left open is stored when `next`, the pass behind this one,
    /// draws to it.
    void settle(const FramebufferDriverConfig& config, const TLQRenderPassDescriptor* next);
    /// The attachment has something to be resolved to after all. `lateToSoftware`: as above.
    void addResolveTarget(std::size_t attachment, StoreSlotMask lateToSoftware);
    /// What the attachment held before the pass is not needed.
    void dropLoaded(std::size_t attachment);
    /// Also for what nobody has settled: depth and stencil are kept.
    void finalize();

    const AttachmentActions& masks() const { return _masks; }
    std::uint64_t action(std::size_t attachment) const { return _actions[attachment]; }
    bool isFinal() const { return _isFinal; }

    // Slots that turned out to be stored.
    StoreSlotMask lateStores() const { return _lateStores; }
    StoreSlotMask lateSoftwareStores() const { return _lateSoftwareStores; }

    /// Stored, or perhaps.
    AttachmentMask written() const { return _masks.store | _masks.deferred; }
    bool storesLoaded() const { return _masks.load & written(); }
    bool hasResolveWork() const { return _masks.resolve | (_masks.deferred & _resolvePresent); }

private:
    bool isWanted(const FramebufferDriverConfig& config, std::size_t attachment,
                  const TLQRenderPassDescriptor* next) const;
    void setSlots(std::size_t attachment, bool stores, bool resolves);
    void closeSettled() { _masks.deferred &= ~(_masks.store | _masks.resolve | _masks.dontCare); }

    AttachmentMask _resolvePresent;
    const AttachmentMask _memoryless;
    StoreSlotMask _lateToSoftware;
    const DeviceOptions _options;
    const bool _spills, _keepsUnwanted;
    AttachmentActions _masks;
    std::array<std::uint64_t, attachmentCount> _actions;
    StoreSlotMask _lateStores = 0, _lateSoftwareStores = 0;
    bool _isFinal = false;
};

}  // namespace Zarn
