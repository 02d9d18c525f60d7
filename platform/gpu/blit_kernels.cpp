#include "platform/gpu/blit_kernels.h"

#include <cstring>

#include "driver/hardware/tensor_copy_arguments.h"
#include "driver/hardware/uber_blit_arguments.h"
#include "platform/gpu/stand_in.h"

namespace platform::gpu {
namespace {

/// Reaching for the last byte finds out whether all are there.
std::uint8_t* bytesAt(const Launch& launch, std::size_t value, std::size_t size) {
    const auto memory =
        launch.at<std::uint8_t>(launch.value(value) | std::uint64_t{launch.value(value + 1)} << 32);
    memory[size - 1];
    return memory.data();
}

constexpr std::size_t source = 0, destination = 2;

}  // namespace

void copyElements(Launch& launch, std::uint32_t elementBytes) {
    const auto size = launch.threads() * elementBytes;
    std::memmove(bytesAt(launch, destination, size), bytesAt(launch, source, size), size);
}

void fillElements(Launch& launch, std::uint32_t elementBytes) {
    constexpr std::size_t patternBytes = 16;
    const auto* pattern = bytesAt(launch, source, patternBytes);
    const auto size = launch.threads() * elementBytes;
    auto* const to = bytesAt(launch, destination, size);
    const auto first = launch.value(destination);
    for (std::size_t i = 0; i < size; ++i) to[i] = pattern[(first + i) % patternBytes];
}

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

void copyTensor(Launch& launch) {
    using Arguments = Zarn::TensorCopyArguments;
    const auto arguments = launch.buffer<Arguments>(2)[0];
    const auto source = launch.buffer<std::uint8_t>(0),
               destination = launch.buffer<std::uint8_t>(1);
    const auto offsetOf = [](std::uint64_t unit, const Arguments::Dimensions& origin,
                             const Arguments::Dimensions& stride,
                             const Arguments::Dimensions& counts) {
        std::uint64_t offset = 0, inner = 1;
        for (std::size_t d = 0; d < counts.size(); ++d) {
            if (counts[d] == 0) continue;
            offset += (origin[d] + unit / inner % (counts[d] / inner)) * stride[d];
            inner = counts[d];
        }
        return offset;
    };
    for (std::uint64_t unit = 0; unit < launch.threads(); ++unit) {
        const auto from =
            offsetOf(unit, arguments.sourceOrigin, arguments.sourceStride, arguments.sourceCounts);
        const auto to = offsetOf(unit, arguments.destinationOrigin, arguments.destinationStride,
                                 arguments.destinationCounts);
        for (std::uint32_t i = 0; i < arguments.unitBytes; ++i) {
            destination[to + i] = source[from + i];
        }
    }
}

}  // namespace platform::gpu
