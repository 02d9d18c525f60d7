/*
 * Holds what is bound to one stage and keeps the tables from which argument blocks are gathered.
 * Setters for buffers go through hold, which remembers the resource and its base address, and then
 * publish, which writes the tables and marks the slot as changed. Residency is settled later:
 * report walks the slots that a program uses and passes on only those that are new since the last
 * report, or that were only read and are now written. reset starts a pass, and forgetResidency
 * makes everything count as unreported again.
 */
#include "driver/programs/stage_bindings.h"

#include <algorithm>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/resources/sampler_state.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/submission/context_common.h"
#include "platform/gantrel/acceleration_structure.h"

namespace Zarn {

StageBindings::StageBindings(const Stage& stage, DriverBuffers driver, ShaderBufferBounds bounds,
                             const NullTextureWords& nullTexture, std::uint64_t nullBuffer)
    : nullBuffer(nullBuffer),
      _stage(stage),
      _driver(driver),
      _bounds(bounds),
      _nullTexture(nullTexture) {}

/// Every pass begins with it, so each word is written once, and those of textures only for programs
/// that ask for them.
void StageBindings::reset() {
    user.buffers.fill(nullBuffer);
    user.secondAddresses = {};
    user.samplers = {};
    user.attributeStrides = user.lengths = {};
    // Length 0 at the null buffer, with the base in units of 256 bytes as in publish.
    user.bounds.fill({0, std::uint32_t(nullBuffer >> 8)});

    constexpr SlotMask all{{~std::uint64_t(0), ~std::uint64_t(0)}};
    _buffers = {};
    _textures = {};
    _compressedTextures = _linearTextures = _otherTextures = {};
    // The texture records are left as they were. Marking every slot as missing makes report write
    // the null texture into those that a program asks for and that are still empty.
    _textureReports.missing = changes.textures = all;
}

// Points into the tables without copying them, so later bindings show through, and the result must
// not outlive this object.
ArgumentSources StageBindings::sources() const {
    const auto array = [](const auto& entries) {
        return ArgumentSources::Array{entries.data(), std::uint32_t(sizeof entries)};
    };
    return {{ArgumentSources::Array{}, array(user.buffers), array(user.textures),
             array(user.samplers), array(user.attributeStrides), array(user.secondAddresses),
             array(user.bounds)}};
}

// ---- Buffers

/// What programs may reach of a buffer, as checks in their code want to know it.
std::uint32_t StageBindings::boundsLength(std::uint64_t length, std::uint64_t offset) const {
    using Bounds = ShaderBufferBounds;
    // Only this mode subtracts the offset. For a length of 10 and an offset of 4 it gives 6, and 0
    // once the offset reaches the end; the other modes give the whole 10, or 3 when counted in
    // words.
    if (_bounds.get<Bounds::Unchecked3>()) {
        return std::uint32_t(offset < length ? length - offset : 0);
    }
    const bool inWords = _bounds.get<Bounds::Checked>() && _bounds.get<Bounds::Checked5>();
    return std::uint32_t(inWords ? divideUp(length, 4) : length);
}

/// What the open record has learned of the slot stays true for the same resource.
void StageBindings::hold(std::uint32_t slot, GantrelTellanResource* resource, std::uint64_t address,
                         std::uint64_t secondAddress, std::uint64_t length) {
    auto& buffer = _buffers[slot];
    // Has to compare before the entry is overwritten. A new offset or address in the same resource
    // needs no new report.
    if (buffer.resource != resource) _bufferReports.missing.add(slot);
    buffer = {resource, address, secondAddress, length};
}

// Reads what hold has stored for the slot, so hold comes first.
void StageBindings::publish(std::uint32_t slot, std::uint64_t offset, std::uint32_t attributeStride,
                            std::uint32_t boundsLength) {
    const auto& buffer = _buffers[slot];
    const auto address = buffer.address + offset;
    // 0 means that there is no second address, and adding the offset would turn it into one that
    // looks valid.
    const auto secondAddress = buffer.secondAddress ? buffer.secondAddress + offset : 0;
    changes.buffers.add(slot);
    // The driver's tables have only the two addresses; strides, lengths and bounds exist for the
    // application's slots alone.
    if (slot >= firstDriverSlot) {
        _driver.addresses[slot - firstDriverSlot] = address;
        _driver.secondAddresses[slot - firstDriverSlot] = secondAddress;
        return;
    }
    user.buffers[slot] = address;
    user.secondAddresses[slot] = secondAddress;
    user.attributeStrides[slot] = attributeStride;
    user.lengths[slot] = std::uint32_t(buffer.length);
    // The base leaves out the offset and drops the low 8 bits: 0x12340 becomes 0x123.
    user.bounds[slot] = {boundsLength, std::uint32_t(buffer.address >> 8)};
}

void StageBindings::setBuffer(std::uint32_t slot, GantrelTellanBuffer* buffer, std::uint64_t offset,
                              std::uint32_t attributeStride) {
    // An empty slot still gets the address of the null buffer, but no resource, so report passes
    // over it.
    if (!buffer) {
        hold(slot, nullptr, nullBuffer, 0, 0);
        return publish(slot, 0, attributeStride, 0);
    }
    const auto& words = buffer->_res;
    const auto length = buffer->length();
    hold(slot, buffer, words.gpuAddress, words.cpuAddress, length);
    publish(slot, offset, attributeStride, boundsLength(length, offset));
}

void StageBindings::setBufferOffset(std::uint32_t slot, std::uint64_t offset,
                                    std::uint32_t attributeStride) {
    // The offset counts from the start of the held buffer, not from the last offset.
    const auto& buffer = _buffers[slot];
    if (!buffer.resource) return;  // nothing that the offset could count from
    // Many bind everything again for each draw, which then need not send its program anew.
    const bool isKnown = addressAt(slot) == buffer.address + offset && slot < firstDriverSlot &&
                         user.attributeStrides[slot] == attributeStride;
    // Slots of the driver are published each time. In the test above, the slot is compared before
    // the stride is read, as the stride table has no entry for them.
    if (!isKnown) publish(slot, offset, attributeStride, boundsLength(buffer.length, offset));
}

void StageBindings::setAddress(std::uint32_t slot, std::uint64_t address,
                               GantrelTellanResource* resource) {
    // Pipelines of one program often share the tables that it looks into.
    const auto& held = _buffers[slot];
    // Checks the published address as well as the held one, because replaceAddress and
    // setIdentifier change the first without the second.
    if (slot >= firstDriverSlot && held.resource == resource && held.address == address &&
        held.secondAddress == 0 && addressAt(slot) == address) {
        return;
    }
    // A bare address has no known length, so an application slot publishes a length and a bound of
    // 0.
    hold(slot, resource, address, 0, 0);
    publish(slot, 0, 0, 0);
}

// Changes only what programs see. The held resource stays, so it is still the one reported, and a
// later setBufferOffset counts from its old address.
void StageBindings::replaceAddress(std::uint32_t slot, std::uint64_t address) {
    addressAt(slot) = address;
    (slot < firstDriverSlot ? user.secondAddresses[slot]
                            : _driver.secondAddresses[slot - firstDriverSlot]) = 0;
    changes.buffers.add(slot);
}

void StageBindings::setBytes(std::uint32_t slot, std::uint64_t address, std::uint64_t length,
                             std::uint32_t attributeStride, GantrelTellanResource* resource) {
    hold(slot, resource, address, 0, length);
    publish(slot, 0, attributeStride, boundsLength(length, 0));
}

void StageBindings::setIdentifier(std::uint32_t slot, std::uint64_t identifier,
                                  GantrelTellanBuffer* buffer) {
    if (!buffer) return setAddress(slot, 0, nullptr);
    // Binds the buffer first so that it is held and reported; publish writes its address into the
    // slot, so the identifier has to be stored afterwards.
    setBuffer(slot, buffer, 0);
    addressAt(slot) = identifier;
}

void StageBindings::setAccelerationStructure(std::uint32_t slot,
                                             GantrelTellanAccelerationStructure* structure) {
    if (structure) return setIdentifier(slot, structure->resourceIndex(), structure->buffer());
    // An empty slot gets the null buffer here, where setIdentifier would leave 0. The bounds are
    // then cleared, since publish has just put the base of the null buffer there.
    setAddress(slot, nullBuffer, nullptr);
    if (slot < firstDriverSlot) user.bounds[slot] = {};
}

std::uint64_t& StageBindings::addressAt(std::uint32_t slot) {
    return slot < firstDriverSlot ? user.buffers[slot] : _driver.addresses[slot - firstDriverSlot];
}

// ---- Textures and samplers

void StageBindings::setTexture(std::uint32_t slot, ZarnFenworFamilyTexture* texture) {
    // What the open record uses lives as long.
    if (texture && _textures[slot] == texture && !_textureReports.missing.has(slot)) return;
    _textures[slot] = texture;
    // Set for an empty slot too, as that is what brings report to write the null texture.
    _textureReports.missing.add(slot);
    changes.textures.add(slot);
    // The slot leaves all three sets first, so no trace of the former texture's kind remains.
    _compressedTextures.remove(slot);
    _linearTextures.remove(slot);
    _otherTextures.remove(slot);
    if (!texture) return;  // the next program that asks for the slot finds what stands in for it
    const auto& impl = *texture->impl();
    if (impl.compressedLevelCount() != 0) _compressedTextures.add(slot);
    const bool isLinear = impl.layout.order == ZarnHardwareTextureMemoryOrder::linear;
    (isLinear ? _linearTextures : _otherTextures).add(slot);
    (isLinear ? _hadLinearTextures : _hadOtherTextures) = true;
    // The record is complete at once; report only has to deal with residency.
    user.textures[slot] =
        describeTexture(texture->uniqueIdentifier(), impl.imageState(), impl.pixelBackEndState());
}

namespace {

/// False when the slot has the same sampler already.
bool replaceSampler(SamplerRecord& record, ZarnFenworFamilySampler* sampler,
                    SamplerStateFields state) {
    // Without a sampler the wanted record equals what reset leaves, so clearing an empty slot is
    // no change.
    SamplerRecord wanted{};
    if (sampler) wanted = {sampler->uniqueIdentifier(), state.raw(), sampler->impl().borderColor};
    if (std::memcmp(&record, &wanted, sizeof record) == 0) return false;
    record = wanted;
    return true;
}

}  // namespace

void StageBindings::setSampler(std::uint32_t slot, ZarnFenworFamilySampler* sampler) {
    const auto state = sampler ? sampler->impl().word() : SamplerStateFields();
    if (replaceSampler(user.samplers[slot], sampler, state)) changes.samplers.add(slot);
}

void StageBindings::setSampler(std::uint32_t slot, ZarnFenworFamilySampler* sampler,
                               float lodMinClamp, float lodMaxClamp) {
    // The clamps become part of the state word, so the same sampler with other clamps counts as a
    // change.
    const auto state = sampler ? sampler->impl().word().clampLevels(lodMinClamp, lodMaxClamp)
                               : SamplerStateFields();
    if (replaceSampler(user.samplers[slot], sampler, state)) changes.samplers.add(slot);
}

// ---- Residency

template <class Visit>
void StageBindings::Reports::take(const SlotMask& uses, const SlotMask& writes, Visit&& visit) {
    // Word by word: a processor cannot read more at once than `add` has just written.
    for (std::size_t i = 0; i < missing.words.size(); ++i) {
        const auto written = writes.words[i];
        // Takes used slots that are unreported, or reported as read and now written. With missing
        // 0b001, readOnly 0b010, uses 0b011 and writes 0b010, both slots are taken; afterwards
        // missing is 0 and readOnly is 0b001.
        const auto taken = (missing.words[i] | (readOnly.words[i] & written)) & uses.words[i];
        if (taken == 0) continue;
        missing.words[i] &= ~taken;
        readOnly.words[i] = (readOnly.words[i] & ~taken) | (taken & ~written);
        SlotMask slots;
        // Put back at its own word, so that `each` yields full slot numbers.
        slots.words[i] = taken;
        slots.each([&](std::uint32_t slot) { visit(slot, writes.has(slot)); });
    }
}

// Without `application`, only buffers outside the application's slots are taken. The rest stay
// marked as missing, and a later call with it still finds them.
void StageBindings::report(ContextCommon& context, const ArgumentUses& arguments, bool application,
                           const Visitor& visit) {
    const auto bind = [&](GantrelTellanResource& resource, ResourceGroupBindingType type,
                          std::uint32_t slot, bool isWritten) {
        const auto usage = _stage.readUsage | (isWritten ? _stage.writeUsage : 0);
        context.useBoundResource(resource, type, slot, usage);
        if (visit) visit(resource, usage);
    };
    const auto buffers =
        application ? arguments.used.buffers : arguments.used.buffers & ~applicationBuffers;
    _bufferReports.take(buffers, arguments.buffersWritten, [&](std::uint32_t slot, bool writes) {
        auto* const resource = _buffers[slot].resource;
        // The slot no longer counts as missing, but hold marks it again as soon as a resource
        // arrives.
        if (!resource) return;
        // Bytes from before a split may have found no memory, and been lost with their record.
        if (resource->resourceID() == 0) context.buffers.lose();
        // The driver's own tables take another way into the context and are not shown to the
        // visitor.
        if (_stage.driverTables.has(slot)) {
            context.useDriverMemory(*resource);
        } else {
            bind(*resource, _stage.buffers, slot, writes);
        }
    });
    if (!application) return;
    _textureReports.take(arguments.used.textures, arguments.texturesWritten,
                         [&](std::uint32_t slot, bool writes) {
                             if (_textures[slot]) {
                                 bind(*_textures[slot], _stage.textures, slot, writes);
                             } else {
                                 // Until this runs, an emptied slot may still describe its former
                                 // texture, so report has to come before the table is read for the
                                 // program.
                                 auto& record = user.textures[slot] = {};
                                 record.image = _nullTexture.image;
                                 record.pixelBackEnd = _nullTexture.pixelBackEnd;
                             }
                         });
}

void StageBindings::forgetResidency() {
    // The read-only marks may stay, since a missing slot is taken whatever they say and its mark
    // is then rewritten.
    _bufferReports.missing = _textureReports.missing = {{~std::uint64_t(0), ~std::uint64_t(0)}};
    // Between two calls these flags only go up, even if the texture is replaced; here they start
    // again from what is bound now.
    _hadLinearTextures = _linearTextures.any();
    _hadOtherTextures = _otherTextures.any();
}

// Copies the buffer addresses into a longer array of its own and leaves zeros behind them. The
// result points into this object, so the next call overwrites it, and passing that result back in
// would clear it before the copy. The other arrays still point at the original tables.
ArgumentSources CompleteSources::of(const ArgumentSources& table) {
    auto sources = table;
    auto& buffers = sources.arrays[DriverArgumentOffset::program];
    _buffers = {};
    std::copy_n(static_cast<const std::uint64_t*>(buffers.start), buffers.bytes / 8,
                _buffers.begin());
    buffers = {_buffers.data(), sizeof _buffers};
    return sources;
}

}  // namespace Zarn
