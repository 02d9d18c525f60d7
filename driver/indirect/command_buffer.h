/// Indirect command buffers: commands that wait in memory until a pass runs a range of them. This
/// is the memory with its records; `compute_command.h` and `render_command.h` fill in single
/// commands.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <variant>

#include "driver/hardware/indirect_draws.h"
#include "driver/resources/buffer.h"
#include "driver/resources/mempool.h"
#include "platform/gantrel/indirect.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

/// The records of a buffer as the CPU and the GPU find them.
struct IndirectCommandMemory {
    std::uint8_t* cpuAddress = nullptr;
    std::uint64_t gpuAddress = 0;

    std::uint8_t* record(IndirectSection section, std::uint64_t command) const {
        return cpuAddress + section.offset + section.stride * command;
    }
    /// Of a section whose records are aligned.
    template <class Record>
    Record& at(IndirectSection section, std::uint64_t command) const {
        return *reinterpret_cast<Record*>(record(section, command));
    }
    /// 0 for a section that is absent.
    std::uint64_t address(IndirectSection section, std::uint64_t command) const {
        if (section.offset == IndirectSection::absent || section.offset == 0) return 0;
        return gpuAddress + section.offset + section.stride * command;
    }
};

/// Repeats the word; the last one may be cut off.
template <class Word>
void fillMemory(std::uint8_t* memory, std::uint64_t bytes, const Word& word) {
    for (std::uint64_t offset = 0; offset < bytes; offset += sizeof word) {
        std::memcpy(memory + offset, &word, std::min<std::uint64_t>(sizeof word, bytes - offset));
    }
}

class IndirectComputeCommandBufferGen4 {
public:
    IndirectComputeCommandBufferGen4(const TLQIndirectCommandBufferDescriptor& descriptor,
                                     std::uint32_t commandCount);

    std::uint64_t contentsSize() const { return _contentsSize; }
    /// Writes a buffer of commands that do nothing.
    void initialize(const IndirectCommandMemory& memory);
    void resetCommands(std::uint64_t first, std::uint64_t count) const;

    IndirectComputeHeader header;
    IndirectCommandMemory memory;

private:
    void writeStateLoad(std::uint64_t command) const;
    std::uint64_t _contentsSize = 0;
};

class IndirectRenderCommandBufferGen4 {
public:
    /// `tilingSaveBlocks`: of the GPU; its programs use the buffer's memory too.
    IndirectRenderCommandBufferGen4(const TLQIndirectCommandBufferDescriptor& descriptor,
                                    std::uint32_t commandCount, std::uint32_t tilingSaveBlocks);

    std::uint64_t contentsSize() const { return _contentsSize; }
    void initialize(const IndirectCommandMemory& memory);
    void resetCommands(std::uint64_t first, std::uint64_t count) const;

    IndirectRenderHeader header;
    IndirectCommandMemory memory;

private:
    void planStreams(std::uint64_t commandTypes);
    std::uint64_t planSections();
    void writeStateLoads(std::uint64_t command) const;
    std::uint64_t _contentsSize = 0;
};

}  // namespace Zarn

class ZarnFenworFamilyIndirectCommandBuffer final : public GantrelTellanIndirectCommandBuffer {
public:
    bool initWithDevice(ZarnFenworFamilyDevice* device,
                        TLQIndirectCommandBufferDescriptor* descriptor,
                        std::uint64_t maxCommandCount, std::uint64_t options);

    /// None when the commands are of the other kind.
    const Zarn::IndirectComputeCommandBufferGen4* computeCommands() const {
        return std::get_if<Zarn::IndirectComputeCommandBufferGen4>(&_impl);
    }
    const Zarn::IndirectRenderCommandBufferGen4* renderCommands() const {
        return std::get_if<Zarn::IndirectRenderCommandBufferGen4>(&_impl);
    }
    ZarnFenworFamilyBuffer* buffer() const { return _buffer.get(); }
    /// Passes run nothing from a buffer that is not.
    bool isExecutable() const { return !(resourceOptions() & TLQResourceOptionsNotExecutable); }

    /// Their records are alike.
    bool takesCommandsOf(const ZarnFenworFamilyIndirectCommandBuffer& other) const;

    std::uint64_t gpuAddress() const override { return _res.gpuAddress; }
    std::uint64_t uniqueIdentifier() const override { return _res.gpuAddress; }
    std::uint64_t resourceIndex() const override { return _slot.index(); }
    /// Commands behind the last one are left out.
    void resetWithRange(TLQRange range) override;
    // None for a command that the buffer does not have.
    Ref<GantrelTellanIndirectComputeCommand> indirectComputeCommandAtIndex(
        std::uint64_t index) override;
    Ref<GantrelTellanIndirectRenderCommand> indirectRenderCommandAtIndex(
        std::uint64_t index) override;

private:
    std::uint64_t planCommands(ZarnFenworFamilyDevice& device,
                               const TLQIndirectCommandBufferDescriptor& descriptor,
                               std::uint32_t count);
    void writeCommands(bool executable);

    std::variant<std::monostate, Zarn::IndirectComputeCommandBufferGen4,
                 Zarn::IndirectRenderCommandBufferGen4>
        _impl;
    Ref<ZarnFenworFamilyBuffer> _buffer;
    Zarn::RangeAllocation _slot;
};
