/*
 * Makes sampler objects, shares them between equal descriptions and keeps their words up to date
 * when the quality of service is overridden. A request goes from the device through
 * `samplerWithDescriptor` to `findOrMake`, which builds a `SamplerGen2` inside the runtime's
 * object. That one is named either by a slot in the device's array or by its own address. `_lock`
 * guards the override, the lists and the living samplers together, so that a new sampler or list
 * cannot miss an override. `_addressLock` guards only the set of addresses.
 */
#include "driver/resources/sampler_state.h"

#include <algorithm>
#include <limits>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {

SamplerGen2::SamplerGen2(Device& device, const SamplerDescriptor& descriptor,
                         std::uint32_t overrideState, std::uint64_t resourceIndex, bool forceSlot)
    : borderColor(borderColorWords(descriptor)),
      _samplers(*device.samplers),
      _needsSlot(forceSlot || descriptor.modes.get<SamplerModeWord::ArgumentBuffers>()),
      _word(samplerStateFields(descriptor).overrideQualityOfService(overrideState).raw()) {
    // Without a slot the object's address is its handle, so the object must not move while it
    // lives. `findOrMake` already holds `_lock` here, so `_addressLock` is the inner one: nothing
    // may take `_lock` while holding it.
    if (!_needsSlot) {
        std::lock_guard lock(_samplers._addressLock);
        _samplers._addresses.insert(uniqueIdentifier());
        return;
    }
    // A full pool leaves `_slot` empty. Nothing is written then, the generation stays as it is,
    // and `isUsable` tells the caller.
    _slot = device.pools->samplerStates.allocate(1, resourceIndex);
    writeSlot();
    if (_slot) ++device.pools->samplerGeneration;
}

// The address goes out of the set before the members end, so `wordsOf` cannot find a sampler that
// is half gone. Samplers that need a slot were not put in.
SamplerGen2::~SamplerGen2() {
    if (_needsSlot) return;
    std::lock_guard lock(_samplers._addressLock);
    _samplers._addresses.erase(uniqueIdentifier());
}

// Slot 3, for example, gives 31. The result of an empty slot matters only for samplers that need
// none.
std::uint64_t SamplerGen2::uniqueIdentifier() const {
    return _slot ? firstHandle + slot() : reinterpret_cast<std::uintptr_t>(this);
}

// The load and the store are separate steps, so two overrides at once could lose one; the caller's
// lock prevents that. Relaxed order is enough because readers need only the word itself.
void SamplerGen2::overrideQualityOfService(std::uint32_t state) {
    _word.store(word().overrideQualityOfService(state).raw(), std::memory_order_relaxed);
    writeSlot();
}

void SamplerGen2::writeSlot() {
    if (_slot) _slot.pool()->write(slot(), word().raw());
}

// ---- All samplers of a device

Ref<ZarnFenworFamilySampler> DeviceSamplers::samplerWithDescriptor(
    const TLQSamplerDescriptor& descriptor) {
    const SamplerDescriptor key(descriptor);
    // Looks among the remembered samplers first, without taking `_lock`. Failures are not
    // remembered, so the next request tries again.
    if (auto known = _remembered.find(key)) return known;
    auto sampler = findOrMake(descriptor, key);
    if (sampler) _remembered.add(key, sampler);
    return sampler;
}

Ref<ZarnFenworFamilySampler> DeviceSamplers::findOrMake(const TLQSamplerDescriptor& descriptor,
                                                        const SamplerDescriptor& key) {
    std::lock_guard lock(_lock);
    // Searched under the lock, as another thread may have made the same sampler since the caller
    // looked. Making and adding it under the same lock keeps it the only one.
    if (auto known = _samplers.find(key)) return known;
    auto sampler = platform::make<ZarnFenworFamilySampler>();
    if (!sampler->initWithDevice(&_device.runtimeDevice, descriptor, key, _overrideState)) {
        return nullptr;
    }
    _samplers.add(key, sampler);
    return sampler;
}

// Kept apart from the samplers of applications, even with an equal descriptor, since these always
// need a slot. The map holds weak references, so the caller must keep the result alive.
std::shared_ptr<Fenwo::Sampler> DeviceSamplers::allocateBindlessConstantSampler(
    const SamplerDescriptor& descriptor) {
    std::lock_guard lock(_lock);
    if (auto known = _bindlessSamplers.find(descriptor)) return known;
    auto sampler = std::make_shared<Fenwo::Sampler>(_device, descriptor, _overrideState, 0, true);
    if (!sampler->isUsable()) return nullptr;
    _bindlessSamplers.add(descriptor, sampler);
    return sampler;
}

// The handle may be any number, so it is used as a pointer only after it is found in the set. The
// destructor needs the same lock to remove it, so the sampler stays whole while its words are
// copied.
std::optional<DeviceSamplers::Words> DeviceSamplers::wordsOf(std::uint64_t handle) const {
    std::lock_guard lock(_addressLock);
    if (!_addresses.contains(handle)) return {};
    const auto& sampler = *reinterpret_cast<const SamplerGen2*>(handle);
    return Words{sampler.word().raw(), sampler.borderColor};
}

namespace {

/// The GPU, and threads that encode, may read the words meanwhile.
void overrideWords(const ConstantSamplerList& list, std::uint32_t state) {
    for (auto* word : list) {
        std::atomic_ref shared(*word);
        shared.store(SamplerStateFields::fromRaw(shared.load(std::memory_order_relaxed))
                         .overrideQualityOfService(state)
                         .raw(),
                     std::memory_order_relaxed);
    }
}

}  // namespace

// Applying the current override and adding the list happen under one lock, or an override in
// between would miss the list. Only its address is kept, so the list must stay in place until it
// is unregistered.
void DeviceSamplers::registerConstantSamplerList(const ConstantSamplerList& list) {
    std::lock_guard lock(_lock);
    overrideWords(list, _overrideState);
    _constantLists.push_back(&list);
}

void DeviceSamplers::unregisterConstantSamplerList(const ConstantSamplerList& list) {
    std::lock_guard lock(_lock);
    // Compares addresses, not contents: the very list that was registered must be given. An
    // unknown one is ignored.
    const auto found = std::find(_constantLists.begin(), _constantLists.end(), &list);
    if (found != _constantLists.end()) _constantLists.erase(found);
}

void DeviceSamplers::overrideQualityOfService(std::uint32_t state) {
    // Released when the lock is free again: the last sampler of a device may end the device, and
    // this object with it.
    std::vector<Ref<ZarnFenworFamilySampler>> living;
    std::lock_guard lock(_lock);
    // Stored under the lock that guards making and registering, so whatever comes later starts
    // with the new state.
    _overrideState = state;
    for (const auto& [descriptor, entry] : _samplers) {
        if (auto sampler = entry.lock()) {
            sampler->impl().overrideQualityOfService(state);
            living.push_back(std::move(sampler));
        }
    }
    for (const auto* list : _constantLists) overrideWords(*list, state);
    // These need not be kept until the lock is free: they hold no reference that keeps the device
    // alive, and their destructor returns before it takes `_addressLock`.
    for (const auto& [descriptor, entry] : _bindlessSamplers) {
        if (const auto sampler = entry.lock()) sampler->overrideQualityOfService(state);
    }
}

}  // namespace Zarn

// ---- The runtime's side

bool ZarnFenworFamilySampler::initWithDevice(ZarnFenworFamilyDevice* device,
                                             const TLQSamplerDescriptor& samplerDescriptor,
                                             const Zarn::SamplerDescriptor& driverDescriptor,
                                             std::uint32_t initialQOSOverride) {
    if (!_TLQSamplerState::initWithDevice(device, &samplerDescriptor)) return false;
    // Built in place inside the optional, because its address may become its handle. It reads the
    // override as `findOrMake` passed it, under the lock.
    _impl.emplace(*device->impl(), driverDescriptor, initialQOSOverride,
                  samplerDescriptor.resourceIndex, false);
    return _impl->isUsable();
}

namespace {

/// What a missing descriptor stands for.
Ref<TLQSamplerDescriptor> allZeros() {
    // The result has pixel coordinates and a level range that ends at 0, so `samplerStateFields`
    // leaves anisotropy and the mip filter out of its word.
    auto descriptor = platform::make<TLQSamplerDescriptor>();
    descriptor->maxAnisotropy = 0;
    descriptor->normalizedCoordinates = false;
    descriptor->lodMaxClamp = 0;
    return descriptor;
}

// Counts whatever differs from a plain sampler. A missing descriptor, for example, counts as
// clamped and anisotropic, because its upper clamp is 0 and its anisotropy is not 1. An address
// mode used on all three axes is counted three times.
void countFeatures(ZarnATelemetry& telemetry, const TLQSamplerDescriptor& sampler) {
    using enum Zarn::TelemetryFeature;
    const auto useIf = [&](bool used, Zarn::TelemetryFeature feature) {
        if (used) telemetry.use(feature);
    };
    useIf(sampler.lodAverage, LODAverage);
    useIf(sampler.lodMinClamp != 0 || sampler.lodMaxClamp != std::numeric_limits<float>::max(),
          LODClamp);
    useIf(sampler.maxAnisotropy != 1, SamplerAniso);
    telemetry.use(sampler.normalizedCoordinates ? SamplerNormalized : SamplerNonNormalized);
    useIf(sampler.reductionMode != 0, SamplerReductionMode);
    useIf(sampler.lodBias != 0, LODBias);
    for (const auto mode : {sampler.sAddressMode, sampler.tAddressMode, sampler.rAddressMode}) {
        useIf(mode == TLQSamplerAddressModeClampToEdge, AddressModeClampToEdge);
        useIf(mode == TLQSamplerAddressModeRepeat, AddressModeRepeat);
        useIf(mode == TLQSamplerAddressModeMirrorRepeat, AddressMirroredRepeat);
        useIf(mode == TLQSamplerAddressModeClampToZero, AddressClampToZero);
    }
}

}  // namespace

Ref<_TLQSamplerState> ZarnFenworFamilyDevice::newSamplerStateWithDescriptor(
    TLQSamplerDescriptor* descriptor) {
    const Ref<TLQSamplerDescriptor> given = descriptor ? descriptor : allZeros();
    // Comes before the look-up, so it counts requests, including those that get a sampler that
    // already exists.
    if (_telemetry.isCapturing()) countFeatures(_telemetry, *given);
    auto sampler = _impl->samplers->samplerWithDescriptor(*given);
    if (!sampler) TLQReportFailure(0, __func__, "There is no index for the sampler");
    return sampler;
}
