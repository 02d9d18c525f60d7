/// What is bound to a stage of an encoder: the tables out of which its programs get their
/// arguments, and the resources behind them, which become resident when a program uses them.
/// Encoders with a table of their own for the driver's part derive from it.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>

#include "driver/common/slot_mask.h"
#include "driver/device/deferred_setup.h"
#include "driver/device/options.h"
#include "driver/hardware/driver_slots.h"
#include "driver/programs/argument_gathering.h"
#include "driver/programs/argument_uses.h"
#include "driver/programs/user_argument_table.h"
#include "driver/submission/resource_group_usage.h"

class GantrelTellanAccelerationStructure;
class GantrelTellanBuffer;
class GantrelTellanResource;
class ZarnFenworFamilySampler;
class ZarnFenworFamilyTexture;

namespace Zarn {

class ContextCommon;

class StageBindings {
public:
    /// Buffers that are not the application's have slots behind its own.
    static constexpr std::uint32_t mostDriverSlots = 39;
    static constexpr std::uint32_t bufferSlots = firstDriverSlot + mostDriverSlots;

    /// What differs between the stages.
    struct Stage {
        ResourceGroupBindingType buffers, textures;
        std::uint32_t readUsage, writeUsage;  ///< as residency lists say it
        /// Buffers of the driver's own, which are only read and in no group of the application.
        SlotMask driverTables;
    };
    /// Where the driver's table has its buffers.
    struct DriverBuffers {
        std::span<std::uint64_t> addresses, secondAddresses;
    };
    StageBindings(const StageBindings&) = delete;
    StageBindings& operator=(const StageBindings&) = delete;

    Fenwo::FixedLayoutUserArgumentTable user;
    /// The application's tables, for whoever writes a launch.
    ArgumentSources sources() const;

    // ---- Buffers, the application's and the driver's

    void setBuffer(std::uint32_t slot, GantrelTellanBuffer* buffer, std::uint64_t offset,
                   std::uint32_t attributeStride = 0);
    void setBufferOffset(std::uint32_t slot, std::uint64_t offset, std::uint32_t attributeStride);
    /// Whether the open record uses the buffer there already, with whatever offset. Before that it
    /// need not live, and another can have come to its address.
    bool hasBuffer(std::uint32_t slot, const GantrelTellanResource* buffer) const {
        const auto& [resource, address, secondAddress, length] = _buffers[slot];
        return resource && resource == buffer && !_bufferReports.missing.has(slot) &&
               length != 0;  // 0: just an address in it
    }
    /// Memory of the encoder itself, or of the driver. The resource may be null.
    void setAddress(std::uint32_t slot, std::uint64_t address, GantrelTellanResource* resource);
    /// The same for bytes that the application handed over.
    void setBytes(std::uint32_t slot, std::uint64_t address, std::uint64_t length,
                  std::uint32_t attributeStride, GantrelTellanResource* resource);
    /// For tools: whatever else belongs to the slot stays as it is.
    void replaceAddress(std::uint32_t slot, std::uint64_t address);
    /// Something that programs know by a number instead of an address.
    void setIdentifier(std::uint32_t slot, std::uint64_t identifier, GantrelTellanBuffer* buffer);
    void setAccelerationStructure(std::uint32_t slot,
                                  GantrelTellanAccelerationStructure* structure);
    std::uint64_t address(std::uint32_t slot) { return addressAt(slot); }
    /// Behind this one, neither the application's table nor the driver's has any.
    std::uint32_t bufferSlotCount() const {
        return firstDriverSlot + std::uint32_t(_driver.addresses.size());
    }

    // ---- Textures and samplers

    void setTexture(std::uint32_t slot, ZarnFenworFamilyTexture* texture);
    void setSampler(std::uint32_t slot, ZarnFenworFamilySampler* sampler);
    void setSampler(std::uint32_t slot, ZarnFenworFamilySampler* sampler, float lodMinClamp,
                    float lodMaxClamp);

    // ---- Residency

    /// Makes resident what the program uses and the open record does not know yet: of the driver's
    /// slots, and of the application's unless it has a table. `visit` learns of each resource.
    using Visitor = std::function<void(GantrelTellanResource& resource, std::uint32_t usage)>;
    template <class Visit>
    void use(ContextCommon& context, const ArgumentUses& arguments, bool application,
             Visit&& visit) {
        if (hasNews(arguments, application)) report(context, arguments, application, visit);
    }
    void use(ContextCommon& context, const ArgumentUses& arguments, bool application) {
        if (hasNews(arguments, application)) report(context, arguments, application, {});
    }
    /// For a new record.
    void forgetResidency();
    const SlotMask& compressedTextures() const { return _compressedTextures; }
    /// All textures that were bound since then lie in memory row by row, and there are some.
    bool hadOnlyLinearTextures() const { return _hadLinearTextures && !_hadOtherTextures; }
    /// Programs with these bindings run in the same record.
    void merge(const StageBindings& other) {
        _hadLinearTextures |= other._hadLinearTextures;
        _hadOtherTextures |= other._hadOtherTextures;
    }

    /// What was set since somebody last cleared it. Whoever sets values of the driver adds the
    /// flags.
    ArgumentMask changes;

    /// What unbound slots hold.
    std::uint64_t nullBuffer;

protected:
    /// `nullTexture`: stands in for textures that are not bound. Whoever derives from it resets it.
    StageBindings(const Stage& stage, DriverBuffers driver, ShaderBufferBounds bounds,
                  const NullTextureWords& nullTexture, std::uint64_t nullBuffer);
    /// As if nothing had ever been bound; the driver's table is the caller's.
    void reset();

private:
    struct Buffer {
        GantrelTellanResource* resource;
        std::uint64_t address, secondAddress, length;  ///< without any offset
    };
    void hold(std::uint32_t slot, GantrelTellanResource* resource, std::uint64_t address,
              std::uint64_t secondAddress, std::uint64_t length);
    /// Tells programs of what stands in the slot now.
    void publish(std::uint32_t slot, std::uint64_t offset, std::uint32_t attributeStride,
                 std::uint32_t boundsLength);
    std::uint32_t boundsLength(std::uint64_t length, std::uint64_t offset) const;
    std::uint64_t& addressAt(std::uint32_t slot);

    const Stage& _stage;
    const DriverBuffers _driver;
    const ShaderBufferBounds _bounds;
    const NullTextureWords& _nullTexture;
    std::array<Buffer, bufferSlots> _buffers;
    std::array<ZarnFenworFamilyTexture*, Fenwo::FixedLayoutUserArgumentTable::textureCount>
        _textures;
    SlotMask _compressedTextures, _linearTextures, _otherTextures;
    bool _hadLinearTextures = false, _hadOtherTextures = false;  ///< in the open record

    /// What the open record has learned of the slots.
    struct Reports {
        SlotMask missing;   ///< it does not know that they are used
        SlotMask readOnly;  ///< of the others: it does not know that they are written
        bool hasNews(const SlotMask& uses, const SlotMask& writes) const {
            return (uses & (missing | (readOnly & writes))).any();
        }
        /// What it has to learn of a program, by slot: `visit(slot, isWritten)`.
        template <class Visit>
        void take(const SlotMask& uses, const SlotMask& writes, Visit&& visit);
    };
    Reports _bufferReports, _textureReports;
    static constexpr SlotMask applicationBuffers{{(std::uint64_t(1) << firstDriverSlot) - 1, 0}};
    /// Most draws use what the record knows already.
    bool hasNews(const ArgumentUses& arguments, bool application) const {
        const auto& [buffers, textures, samplers, flags] = arguments.used;
        if (!application) {
            return _bufferReports.hasNews(buffers & ~applicationBuffers, arguments.buffersWritten);
        }
        return _bufferReports.hasNews(buffers, arguments.buffersWritten) ||
               _textureReports.hasNews(textures, arguments.texturesWritten);
    }
    void report(ContextCommon& context, const ArgumentUses& arguments, bool application,
                const Visitor& visit);
};

/// State-load programs may ask for any of the application's buffers, also for those that an
/// argument table lacks.
class CompleteSources {
public:
    /// Valid until the next call.
    ArgumentSources of(const ArgumentSources& table);

private:
    std::array<std::uint64_t, Fenwo::FixedLayoutUserArgumentTable::bufferCount> _buffers{};
};

}  // namespace Zarn
