/// How far each encoder of a command buffer came, for applications that ask for it: what the kernel
/// left in the debug buffer after a fault, told by encoder.
#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "driver/submission/command_buffer_state.h"

namespace Zarn {

/// The kernel's status by the encoder's identifier, corrected where several encoders shared a
/// record.
std::unordered_map<std::uint64_t, std::uint8_t> encoderStatuses(
    std::span<const std::uint8_t> debugBuffer, const std::vector<ProgressMarker>& markers);

}  // namespace Zarn
