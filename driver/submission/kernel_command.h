/// Small kernel commands that command buffers write by themselves, between the records of encoders.
#pragma once

#include <cstdint>

#include "platform/gantrel/command_buffer.h"

namespace Zarn {

/// Zeroed room for one command. No record may be open.
inline std::uint8_t* reserveKernelCommandBufferSpace(GantrelTellanCommandBufferBase& buffer,
                                                     std::uint64_t size) {
    buffer.growKernelCommandBuffer(size);
    auto* const storage = buffer.commandBufferStorage();
    auto* const command = storage->kernelCommandPosition;
    GantrelTellanCommandBufferStorageBeginKernelCommands(storage, command);
    GantrelTellanCommandBufferStorageEndKernelCommands(storage, command + size);
    return command;
}

}  // namespace Zarn
