/// What is bound to a compute encoder: the tables out of which programs get their arguments, and
/// the resources behind them, which become resident when a program uses them.
#pragma once

#include <array>
#include <cstdint>

#include "driver/common/slot_mask.h"
#include "driver/compute/argument_tables.h"
#include "driver/device/deferred_setup.h"
#include "driver/device/options.h"
#include "driver/programs/argument_gathering.h"

class GantrelTellanBuffer;
class GantrelTellanResource;
class ZarnFenworFamilySampler;
class ZarnFenworFamilyTexture;

namespace Zarn {

class ComputeCoalescingResourceTracker;
class ContextCommon;

class ComputeBindings {
public:
    static constexpr std::uint32_t bufferSlots =
        ComputeDriverArgumentTable::firstSlot + ComputeDriverArgumentTable::slotCount;

    /// `nullTexture`: stands in for textures that are not bound.
    ComputeBindings(ShaderBufferBounds bounds, const NullTextureWords& nullTexture,
                    std::uint64_t nullBuffer);

    ComputeDriverArgumentTable driver;
    Fenwo::FixedLayoutUserArgumentTable user;
    /// The application's tables, for whoever writes a launch.
    ArgumentSources sources() const;

    /// As if nothing had ever been bound.
    void reset();

    // ---- Buffers, the application's and the driver's

    void setBuffer(std::uint32_t slot, GantrelTellanBuffer* buffer, std::uint64_t offset,
                   std::uint32_t attributeStride = 0);
    void setBufferOffset(std::uint32_t slot, std::uint64_t offset, std::uint32_t attributeStride);
    /// Memory of the encoder itself, or of the driver. The resource may be null.
    void setAddress(std::uint32_t slot, std::uint64_t address, GantrelTellanResource* resource);
    /// The same for bytes that the application handed over.
    void setBytes(std::uint32_t slot, std::uint64_t address, std::uint64_t length,
                  std::uint32_t attributeStride, GantrelTellanResource* resource);
    /// Something that programs know by a number instead of an address.
    void setIdentifier(std::uint32_t slot, std::uint64_t identifier, GantrelTellanBuffer* buffer);
    std::uint64_t address(std::uint32_t slot) const;

    // ---- Textures and samplers

    void setTexture(std::uint32_t slot, ZarnFenworFamilyTexture* texture);
    void setSampler(std::uint32_t slot, ZarnFenworFamilySampler* sampler);
    void setSampler(std::uint32_t slot, ZarnFenworFamilySampler* sampler, float lodMinClamp,
                    float lodMaxClamp);

    // ---- Residency

    /// Makes resident what the program uses and the open record does not know yet: of the driver's
    /// slots, and of the application's unless it has a table.
    void use(ContextCommon& context, const ProgramArguments& arguments, bool application,
             ComputeCoalescingResourceTracker* tracker);
    /// For a new record.
    void forgetResidency();
    const SlotMask& compressedTextures() const { return _compressedTextures; }

    /// What unbound slots hold.
    std::uint64_t nullBuffer;

private:
    struct Buffer {
        GantrelTellanResource* resource = nullptr;
        std::uint64_t address = 0, secondAddress = 0, length = 0;  ///< without any offset
    };
    void write(std::uint32_t slot, const Buffer& buffer, std::uint64_t offset,
               std::uint32_t attributeStride, std::uint32_t boundsLength);
    std::uint32_t boundsLength(std::uint64_t length, std::uint64_t offset) const;

    const ShaderBufferBounds _bounds;
    const NullTextureWords& _nullTexture;
    std::array<Buffer, bufferSlots> _buffers{};
    std::array<ZarnFenworFamilyTexture*, Fenwo::FixedLayoutUserArgumentTable::textureCount>
        _textures{};
    SlotMask _compressedTextures;
    SlotMask _newBuffers, _newTextures;  ///< that the open record does not know
};

}  // namespace Zarn
