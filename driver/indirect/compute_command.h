/// One dispatch of an indirect command buffer, filled in by the CPU. All of it is in the memory of
/// the buffer, where kernels on the GPU may have written it too.
#pragma once

#include <cstdint>

#include "driver/indirect/command_buffer.h"

class ZarnFenworFamilyIndirectComputeCommand final : public GantrelTellanIndirectComputeCommand {
public:
    ZarnFenworFamilyIndirectComputeCommand(ZarnFenworFamilyIndirectCommandBuffer& buffer,
                                           std::uint32_t index)
        : _buffer(&buffer), _commands(*buffer.computeCommands()), _index(index) {}

    /// Has no effect where the pipeline is inherited. With one that was made without support for
    /// this, the command does nothing.
    void setComputePipelineState(_TLQComputePipelineState* pipeline) override;
    // An index that the buffer was not made for is reported.
    void setKernelBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                         std::uint64_t index) override;
    void setKernelBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset,
                         std::uint64_t attributeStride, std::uint64_t index) override;
    void setThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) override;
    void setStageInRegion(TLQRegion region) override;
    void setImageblockWidth(std::uint64_t width, std::uint64_t height) override;
    void setToolsDispatchBufferSPI(std::uint64_t address, std::uint64_t index) override;
    void concurrentDispatchThreadgroups(TLQSize threadgroups,
                                        TLQSize threadsPerThreadgroup) override;
    void concurrentDispatchThreads(TLQSize threads, TLQSize threadsPerThreadgroup) override;
    void setBarrier() override;
    void clearBarrier() override;
    void reset() override;

    bool hasBarrier() const override;
    std::uint64_t getCommandType() const override;
    std::uint64_t getPipelineStateUniqueIdentifier() const override;
    std::uint64_t getKernelBufferAddressAtIndex(std::uint64_t index) const override;
    std::int64_t getKernelAttributeStrideAtIndex(std::uint64_t index) const override;
    std::uint64_t getThreadgroupMemoryLengthAtIndex(std::uint64_t index) const override;
    TLQRegion getStageInRegion() const override;
    _TLQImageBlockArguments getImageBlockSize() const override;
    _TLQIndirectDispatchThreadgroupsArguments dispatchThreadgroupsArguments() const override;
    _TLQIndirectDispatchThreadsArguments dispatchThreadsArguments() const override;

private:
    template <class Record>
    Record& at(Zarn::IndirectSection section) const {
        return _commands.memory.at<Record>(section, _index);
    }
    const Zarn::IndirectComputeHeader& header() const { return _commands.header; }
    Zarn::IndirectComputeSlot& slot() const {
        return at<Zarn::IndirectComputeSlot>(header().slots);
    }
    bool inheritsPipeline() const {
        return header().flags.get<Zarn::IndirectBufferFlags::InheritsPipeline>();
    }
    std::uint32_t* attributeStride(std::uint64_t index) const;
    void dispatch(TLQSize grid, TLQSize gridInThreads, TLQSize threadsPerThreadgroup, bool threads);
    void recalculateThreadgroupOffsets();

    const Ref<ZarnFenworFamilyIndirectCommandBuffer> _buffer;
    const Zarn::IndirectComputeCommandBufferGen4& _commands;
    const std::uint32_t _index;
};
