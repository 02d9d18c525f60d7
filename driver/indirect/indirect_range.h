/// Which commands of an indirect command buffer a pass runs.
#pragma once

#include <cstdint>

#include "driver/common/address_set.h"
#include "driver/hardware/indirect_command_buffer.h"

class GantrelTellanResource;

namespace Zarn {

/// As the CPU knows it, or as memory says when the GPU gets there.
struct IndirectRange {
    std::uint32_t first = 0, count = 0;  ///< `count` is not 0, and the buffer has them
    std::uint64_t address = 0;
    GantrelTellanResource* resource = nullptr;  ///< holds it; none when it is resident anyway

    /// What the commands have of a section in the buffer: all of it when only memory knows them.
    GPUVirtualAddressRange partOf(IndirectSection section, std::uint32_t commandCount,
                                  std::uint64_t buffer) const {
        const std::uint64_t start = buffer + section.offset, stride = section.stride;
        if (address != 0) return {start, stride * commandCount};
        return {start + stride * first, stride * count};
    }
};

}  // namespace Zarn
