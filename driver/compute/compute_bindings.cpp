/*
 * Turns what an encoder binds into the words that programs read, and reports to the kernel the
 * resources behind them. The setters write the words of a slot into `user` or `driver` at once,
 * keep the object beside them and mark the slot as new. `use` goes over the marks that a program
 * needs and clears them, so that a binding is reported once in a record and not with each
 * dispatch. When a new record begins, `forgetResidency` has to set the marks again, or its
 * programs would run on resources that it never listed.
 */
#include "driver/compute/compute_bindings.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/compute/joined_encoders.h"
#include "driver/resources/sampler_state.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/submission/context_common.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/resource_list.h"

namespace Zarn {
namespace {

using Driver = ComputeDriverArgumentTable;

/// Tables of the driver's own are only read, and belong to no group of the application.
constexpr SlotMask driverTables = [] {
    // These numbers count all slots, as `_buffers` does, not from the driver's first. In `use`
    // they go straight to the resource list, past the tracker.
    SlotMask mask;
    for (const auto slot : {37, 42, 43, 46, 47, 49, 50, 51, 56, 58, 59, 62, 63, 64, 65, 66}) {
        mask.add(std::uint32_t(slot));
    }
    return mask;
}();
// One bit for each slot below the driver's first: a first slot of 4 would give 0b1111. The shift
// holds only while that number is below 64.
constexpr SlotMask applicationBuffers{{(std::uint64_t(1) << Driver::firstSlot) - 1, 0}};
constexpr std::uint32_t usageRead = 1, usageWrite = 2;

// Fixed point in steps of 1/64: 2.5 gives 160, and 20 is cut to 14, which gives 896. Negative
// values and NaN fail the comparison and give 0.
std::uint32_t clampCode(float lod) {
    constexpr float steps = 64, most = 14;
    return lod > 0 ? std::uint32_t(std::min(lod, most) * steps) : 0;
}

}  // namespace

ComputeBindings::ComputeBindings(ShaderBufferBounds bounds, const NullTextureWords& nullTexture,
                                 std::uint64_t nullBuffer)
    : nullBuffer(nullBuffer), _bounds(bounds), _nullTexture(nullTexture) {
    reset();
}

void ComputeBindings::reset() {
    driver = {};
    user = {};
    _buffers = {};
    // An empty texture slot is not all 0 but holds the words of the null texture, so the clearing
    // of `user` is not enough.
    for (std::uint32_t slot = 0; slot < _textures.size(); ++slot) setTexture(slot, nullptr);
}

// Sizes are in bytes. The entries point into `user`, so they show later changes and must not
// outlive this object.
ArgumentSources ComputeBindings::sources() const {
    const auto array = [](const auto& entries) {
        return ArgumentSources::Array{entries.data(), std::uint32_t(sizeof entries)};
    };
    return {{ArgumentSources::Array{}, array(user.buffers), array(user.textures),
             array(user.samplers), array(user.attributeStrides), array(user.secondAddresses),
             array(user.bounds)}};
}

// ---- Buffers

/// What programs may reach of a buffer, as checks in their code want to know it.
std::uint32_t ComputeBindings::boundsLength(std::uint64_t length, std::uint64_t offset) const {
    using Bounds = ShaderBufferBounds;
    // Here the length is what lies behind the offset: 1000 bytes at offset 256 leave 744, and an
    // offset past the end leaves 0.
    if (_bounds.get<Bounds::Unchecked3>()) {
        return std::uint32_t(offset < length ? length - offset : 0);
    }
    // The offset does not count here. In words the length is rounded up, so 10 bytes give 3.
    const bool inWords = _bounds.get<Bounds::Checked>() && _bounds.get<Bounds::Checked5>();
    return std::uint32_t(inWords ? divideUp(length, 4) : length);
}

void ComputeBindings::write(std::uint32_t slot, const Buffer& buffer, std::uint64_t offset,
                            std::uint32_t attributeStride, std::uint32_t boundsLength) {
    _buffers[slot] = buffer;
    _newBuffers.add(slot);
    const auto address = buffer.address + offset;
    // 0 means that there is no second address. Adding the offset to it would make one up.
    const auto secondAddress = buffer.secondAddress ? buffer.secondAddress + offset : 0;
    if (slot >= Driver::firstSlot) {
        driver.buffers[slot - Driver::firstSlot] = address;
        driver.secondAddresses[slot - Driver::firstSlot] = secondAddress;
        return;
    }
    user.buffers[slot] = address;
    user.secondAddresses[slot] = secondAddress;
    user.attributeStrides[slot] = attributeStride;
    user.lengths[slot] = std::uint32_t(buffer.length);
    // The address is kept in units of 256 bytes, so its low eight bits are lost: 0x12345600
    // becomes 0x123456.
    user.bounds[slot] = {boundsLength, std::uint32_t(address >> 8)};
}

void ComputeBindings::setBuffer(std::uint32_t slot, GantrelTellanBuffer* buffer,
                                std::uint64_t offset, std::uint32_t attributeStride) {
    // An empty slot gets the address of the null buffer, with length and bounds 0. No resource
    // goes with it, so `use` passes it over.
    if (!buffer) return write(slot, {nullptr, nullBuffer, 0, 0}, 0, 0, 0);
    const auto& words = buffer->_res;
    write(slot, {buffer, words.gpuAddress, words.cpuAddress, buffer->length()}, offset,
          attributeStride, boundsLength(buffer->length(), offset));
}

void ComputeBindings::setBufferOffset(std::uint32_t slot, std::uint64_t offset,
                                      std::uint32_t attributeStride) {
    // A copy, because `write` assigns to the same slot. It holds the address without an offset, so
    // offsets replace each other: 256 and then 512 give the base plus 512.
    const auto buffer = _buffers[slot];
    write(slot, buffer, offset, attributeStride, boundsLength(buffer.length, offset));
}

void ComputeBindings::setAddress(std::uint32_t slot, std::uint64_t address,
                                 GantrelTellanResource* resource) {
    write(slot, {resource, address, 0, 0}, 0, 0, 0);
}

void ComputeBindings::setBytes(std::uint32_t slot, std::uint64_t address, std::uint64_t length,
                               std::uint32_t attributeStride, GantrelTellanResource* resource) {
    write(slot, {resource, address, 0, length}, 0, attributeStride, boundsLength(length, 0));
}

void ComputeBindings::setIdentifier(std::uint32_t slot, std::uint64_t identifier,
                                    GantrelTellanBuffer* buffer) {
    // Unlike in `setBuffer`, an empty slot is 0 here and not the address of the null buffer.
    if (!buffer) return write(slot, {}, 0, 0, 0);
    write(slot, {buffer, identifier, buffer->_res.cpuAddress, buffer->length()}, 0, 0,
          boundsLength(buffer->length(), 0));
}

std::uint64_t ComputeBindings::address(std::uint32_t slot) const {
    return slot < Driver::firstSlot ? user.buffers[slot] : driver.buffers[slot - Driver::firstSlot];
}

// ---- Textures and samplers

void ComputeBindings::setTexture(std::uint32_t slot, ZarnFenworFamilyTexture* texture) {
    _textures[slot] = texture;
    _newTextures.add(slot);
    // The slot may have held a compressed texture before. A bit left behind would cause cache
    // flushes for nothing.
    _compressedTextures.remove(slot);
    if (!texture) {
        user.textures[slot] = {};
        user.textures[slot].image = _nullTexture.image;
        user.textures[slot].pixelBackEnd = _nullTexture.pixelBackEnd;
        return;
    }
    const auto& impl = *texture->impl();
    if (impl.compressedLevelCount() != 0) _compressedTextures.add(slot);
    user.textures[slot] =
        describeTexture(texture->uniqueIdentifier(), impl.imageState(), impl.pixelBackEndState());
}

void ComputeBindings::setSampler(std::uint32_t slot, ZarnFenworFamilySampler* sampler) {
    auto& record = user.samplers[slot];
    record = {};
    if (!sampler) return;
    record.identifier = sampler->uniqueIdentifier();
    record.state = sampler->impl().word().raw();
    record.borderColor = sampler->impl().borderColor;
}

void ComputeBindings::setSampler(std::uint32_t slot, ZarnFenworFamilySampler* sampler,
                                 float lodMinClamp, float lodMaxClamp) {
    setSampler(slot, sampler);
    if (!sampler) return;
    using Fields = SamplerStateFields;
    // The minimum is held to the maximum: 5 and 2 give 2 for both, which is 128 in the word.
    user.samplers[slot].state =
        sampler->impl()
            .word()
            .set<Fields::LODMinimum>(clampCode(std::min(lodMinClamp, lodMaxClamp)))
            .set<Fields::LODMaximum>(clampCode(lodMaxClamp))
            .raw();
}

// ---- Residency

void ComputeBindings::use(ContextCommon& context, const ProgramArguments& arguments,
                          bool application, ComputeCoalescingResourceTracker* tracker) {
    const auto bind = [&](GantrelTellanResource& resource, ResourceGroupBindingType type,
                          std::uint32_t slot, std::uint32_t usage) {
        context.useBoundResource(resource, type, slot, usage);
        if (tracker) tracker->addResource(resource.resourceID(), usage);
    };
    // Only marks that the program uses are cleared. With 1 and 5 fresh and 5 and 7 used, it takes
    // 5, and 1 waits for a program that needs it.
    const auto take = [](SlotMask& fresh, const SlotMask& used) {
        const auto taken = fresh & used;
        fresh = fresh & ~used;
        return taken;
    };
    // What a program does with a buffer is not known, so it counts as written.
    const auto buffers =
        application ? arguments.usedBuffers : arguments.usedBuffers & ~applicationBuffers;
    take(_newBuffers, buffers).each([&](std::uint32_t slot) {
        auto* const resource = _buffers[slot].resource;
        if (!resource) return;
        if (driverTables.has(slot)) {
            GantrelResourceListAddResource(context.storage.resourceList, resource->_res,
                                           resourceUsageDriverPrograms);
        } else {
            bind(*resource, ResourceGroupBindingType::computeBuffers, slot, usageRead | usageWrite);
        }
    });
    if (!application) return;
    take(_newTextures, arguments.usedTextures).each([&](std::uint32_t slot) {
        if (!_textures[slot]) return;
        const bool writes = arguments.texturesWritten.has(slot);
        bind(*_textures[slot], ResourceGroupBindingType::computeTextures, slot,
             usageRead | (writes ? usageWrite : 0));
    });
}

void ComputeBindings::forgetResidency() {
    // Marks of empty slots do no harm, since `use` skips slots without an object. The bindings
    // themselves stay.
    _newBuffers = _newTextures = {{~std::uint64_t(0), ~std::uint64_t(0)}};
}

}  // namespace Zarn
