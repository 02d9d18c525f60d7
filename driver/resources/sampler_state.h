/// Sampler objects, and what a device knows of all its samplers: it makes only one of a kind, and
/// when the kernel overrides their quality of service, it reaches every one that exists.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_set>
#include <vector>

#include "driver/common/living_objects.h"
#include "driver/resources/mempool.h"
#include "driver/resources/sampler.h"
#include "platform/runtime/mutex.h"
#include "platform/tellan/tlq_states.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

class Device;
class DeviceSamplers;

/// A sampler's words for the GPU, and its place in the array of sampler states if programs reach it
/// through argument buffers.
class SamplerGen2 {
public:
    /// `resourceIndex` asks for a certain place; 0 is any.
    SamplerGen2(Device& device, const SamplerDescriptor& descriptor, std::uint32_t overrideState,
                std::uint64_t resourceIndex, bool forceSlot);
    ~SamplerGen2();

    /// False when it needed a slot and there was none left: programs could not reach it.
    bool isUsable() const { return _slot || !_needsSlot; }
    std::uint32_t slot() const { return _slot.index(); }
    /// Handles of programs count from here.
    static constexpr std::uint64_t firstHandle = 28;
    /// What names it in programs and argument buffers.
    std::uint64_t uniqueIdentifier() const;

    SamplerStateFields word() const {
        return SamplerStateFields::fromRaw(_word.load(std::memory_order_relaxed));
    }
    /// With the lock of the device's samplers held.
    void overrideQualityOfService(std::uint32_t state);

    const std::array<std::uint32_t, 4> borderColor;

private:
    void writeSlot();

    DeviceSamplers& _samplers;
    const bool _needsSlot;
    std::atomic<std::uint64_t> _word;
    RangeAllocation _slot;
};

namespace Fenwo {
using Sampler = SamplerGen2;
}

/// The sampler words in the constants of a program. They stay where they are.
using ConstantSamplerList = std::vector<std::uint64_t*>;

}  // namespace Zarn

/// What applications get.
class ZarnFenworFamilySampler final : public _TLQSamplerState {
public:
    ZarnFenworFamilySampler() { countApart(); }

    bool initWithDevice(ZarnFenworFamilyDevice* device,
                        const TLQSamplerDescriptor& samplerDescriptor,
                        const Zarn::SamplerDescriptor& driverDescriptor,
                        std::uint32_t initialQOSOverride);

    std::uint64_t uniqueIdentifier() const override { return _impl->uniqueIdentifier(); }
    std::uint64_t resourceIndex() const override { return _impl->slot(); }

    Zarn::SamplerGen2& impl() { return *_impl; }

private:
    std::optional<Zarn::SamplerGen2> _impl;
};

namespace Zarn {

class DeviceSamplers {
public:
    explicit DeviceSamplers(Device& device) : _device(device) {}

    /// The one sampler of this description.
    Ref<ZarnFenworFamilySampler> samplerWithDescriptor(const TLQSamplerDescriptor& descriptor);
    /// The one sampler of a constant that programs name by its place in the array of sampler
    /// states; none when that is full.
    std::shared_ptr<Fenwo::Sampler> allocateBindlessConstantSampler(
        const SamplerDescriptor& descriptor);

    /// Between these two, an override reaches the words of the list.
    void registerConstantSamplerList(const ConstantSamplerList& list);
    void unregisterConstantSamplerList(const ConstantSamplerList& list);

    /// Of a sampler that programs name by its address; none when there is no such sampler.
    struct Words {
        std::uint64_t state;
        std::array<std::uint32_t, 4> borderColor;
    };
    std::optional<Words> wordsOf(std::uint64_t handle) const;

    /// For all samplers, those of the future too. 0 ends it.
    void overrideQualityOfService(std::uint32_t state);

private:
    friend class SamplerGen2;

    Ref<ZarnFenworFamilySampler> findOrMake(const TLQSamplerDescriptor& descriptor,
                                            const SamplerDescriptor& key);

    Device& _device;
    RememberedObjects<SamplerDescriptor, WeakRef<ZarnFenworFamilySampler>> _remembered;

    mutable platform::Mutex _addressLock;
    std::unordered_set<std::uint64_t> _addresses;  ///< of samplers without a place in the array

    /// Taken before the lock of the index pool.
    platform::Mutex _lock;
    std::uint32_t _overrideState = 0;
    std::vector<const ConstantSamplerList*> _constantLists;
    LivingObjects<SamplerDescriptor, WeakRef<ZarnFenworFamilySampler>> _samplers;
    LivingObjects<SamplerDescriptor, std::weak_ptr<Fenwo::Sampler>> _bindlessSamplers;
};

}  // namespace Zarn
