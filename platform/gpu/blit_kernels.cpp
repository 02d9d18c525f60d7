#include "platform/gpu/blit_kernels.h"

#include <cstring>

#include "driver/hardware/uber_blit_arguments.h"
#include "platform/gpu/stand_in.h"

namespace platform::gpu {

void blitBufferToBuffer(Launch& launch) {
    using Slots = Zarn::UberBlitSlots;
    const auto arguments = launch.buffer<Zarn::BufferBlitArguments>(Slots::bufferRecord)[0];
    if (!arguments.sourceIsBuffer) return;
    const auto source = launch.buffer<std::uint8_t>(Slots::sourceBuffer);
    const auto destination = launch.buffer<std::uint8_t>(Slots::destinationBuffer);
    const std::size_t size = launch.threads() * arguments.elementBytes;
    auto* const to = &destination[arguments.destinationOffset];
    // Reaching for the last byte finds out whether all are there.
    destination[arguments.destinationOffset + size - 1];
    if (arguments.patternBytes == 0) {
        source[arguments.sourceOffset + size - 1];
        std::memmove(to, &source[arguments.sourceOffset], size);
        return;
    }
    for (std::size_t i = 0; i < size; ++i) {
        to[i] = source[(arguments.sourceOffset + i) % arguments.patternBytes];
    }
}

}  // namespace platform::gpu
