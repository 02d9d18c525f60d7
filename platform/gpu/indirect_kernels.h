/// What the driver's programs do that look after commands of indirect command buffers, and what
/// kernels do that fill such buffers on the GPU.
#pragma once

#include <cstdint>
#include <type_traits>

#include "driver/hardware/driver_slots.h"
#include "driver/hardware/indirect_blit_arguments.h"
#include "driver/hardware/indirect_command_buffer.h"
#include "platform/gpu/stand_in.h"

struct TLQIndirectCommandBufferExecutionRange;

namespace platform::gpu {

/// A range that lies in memory, as far as a buffer with so many commands has them.
TLQIndirectCommandBufferExecutionRange readRange(const Launch& launch, std::uint64_t address,
                                                 std::uint32_t commandCount);

/// Of a range that lies in memory: how many commands there are to prepare, and which one is called.
void readIndirectRange(Launch& launch);

/// Makes the commands of a range follow each other, and return behind the last one.
void prepareIndirectDispatches(Launch& launch);

/// Copies or resets commands of any kind, one for each thread.
void copyOrResetCommands(const Launch& launch, const Zarn::IndirectBlitArguments& record,
                         std::uint64_t commandsAddress, std::uint64_t sourceAddress);
/// The same for the kernel, which finds all of that in its buffers.
void blitIndirectCommands(Launch& launch);

/// The memory of an indirect command buffer. Of constant bytes: only to read it.
template <class Byte>
class IndirectMemory {
public:
    IndirectMemory(const Launch& launch, std::uint64_t address)
        : address(address), _memory(launch.at<Byte>(address)) {}

    template <class Header>
    const Header& header() const {
        return at<Header>({0, 0}, 0);
    }
    template <class Record>
    auto& at(Zarn::IndirectSection section, std::uint64_t command) const {
        using Found = std::conditional_t<std::is_const_v<Byte>, const Record, Record>;
        const auto offset = section.offset + section.stride * command;
        _memory[offset + sizeof(Record) - 1];
        return reinterpret_cast<Found&>(_memory[offset]);
    }

    std::uint64_t addressOf(Zarn::IndirectSection section, std::uint64_t command) const {
        return address + section.offset + section.stride * command;
    }

    const std::uint64_t address;

private:
    const LaunchMemory<Byte> _memory;
};
using IndirectCommands = IndirectMemory<std::uint8_t>;

/// One dispatch of an indirect command buffer, as a kernel writes it. The kernel has to describe
/// buffer `passSlot`, through which it learns where the objects of its argument buffers lie.
class EncodedDispatch {
public:
    static constexpr std::uint32_t passSlot = Zarn::ComputeSlot::passConstants;
    /// `buffer`: what the argument buffer holds for it.
    EncodedDispatch(const Launch& launch, std::uint64_t buffer, std::uint32_t command);

    /// `pipeline`: the same.
    void setPipeline(std::uint64_t pipeline);
    void setBuffer(std::uint64_t address, std::uint32_t index);
    void dispatchThreads(const TLQSize& grid, const TLQSize& threadsPerThreadgroup);

private:
    const Launch& _launch;
    const IndirectCommands _commands;
    const Zarn::IndirectComputeHeader& _header;
    const std::uint32_t _command;
};

}  // namespace platform::gpu
