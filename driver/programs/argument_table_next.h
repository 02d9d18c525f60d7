/// The argument table of version 4. Setting a slot is a store; encoders read the table when they
/// write a dispatch or a draw.
#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "driver/common/slot_mask.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/argument_gathering.h"
#include "driver/programs/argument_uses.h"
#include "driver/programs/user_argument_table.h"
#include "platform/gantrel/argument_table.h"

class TLQ4ArgumentTableDescriptor;

class ZarnFenworFamilyArgumentTable_tlqnext final : public _TLQ4ArgumentTable {
public:
    bool initWithDescriptor(TLQ4ArgumentTableDescriptor* descriptor,
                            ZarnFenworFamilyDevice* device);

    GantrelTellanDevice* device() const override { return _device.get(); }

    // Slots that the table does not have are reported.
    void setAddress(std::uint64_t address, std::uint32_t index) override;
    void setAddress(std::uint64_t address, std::uint32_t attributeStride,
                    std::uint32_t index) override;
    void setResource(std::uint64_t address, std::uint32_t bufferIndex) override;
    void setTexture(std::uint64_t handle, std::uint32_t index) override;
    void setSamplerState(std::uint64_t handle, std::uint32_t index) override;

    std::uint64_t bufferBindingCount() const override { return _buffers.size(); }
    std::uint64_t textureBindingCount() const override { return _textures.size(); }
    std::uint64_t samplerBindingCount() const override { return _samplers.size(); }
    void getBufferBindings(std::uint64_t* bindings, std::uint64_t count) const override;
    void getTextureBindings(std::uint64_t* bindings, std::uint64_t count) const override;

    // ---- For encoders

    /// Valid for as long as the table, whose slots it follows.
    Zarn::BoundArguments arguments() const;
    /// Moves with the first change after a reader has taken what was there.
    std::uint64_t generation() const { return _generation; }
    /// Of the generation that a reader has taken last; ~0: none.
    Zarn::ArgumentMask changesSince(std::uint64_t seen) const;
    void consumed() {
        if (!_consumed) _consumed = true;  // threads may draw with the same table
    }

private:
    template <class Entry>
    void set(std::vector<Entry>& slots, Zarn::SlotMask& changes, std::uint32_t index,
             const Entry& wanted);

    Ref<ZarnFenworFamilyDevice> _device;
    std::vector<std::uint64_t> _buffers;
    std::vector<std::uint32_t> _attributeStrides;
    std::vector<Zarn::TextureRecord> _textures;
    std::vector<Zarn::SamplerRecord> _samplers;
    Zarn::SlotMask _compressedTextures;
    std::atomic<std::uint64_t> _generation{1};
    std::atomic<bool> _consumed{false};
    Zarn::ArgumentMask _changes;  ///< of this generation
};
