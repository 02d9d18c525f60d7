/*
 * Does the work of the copy and fill kernels on the CPU: arguments come out of the launch, GPU
 * addresses become pointers, and bytes are moved. Hardware blits pass loose 32-bit values, while
 * the other kernels read a record from a buffer slot. Patterns are written through a helper that
 * asks the arena which parts of the range have memory. Single elements first resolve an optional
 * page entry on either side, then copy with a rule for sides that are missing.
 */
#include "platform/gpu/blit_kernels.h"

#include <cstring>
#include <optional>

#include "driver/hardware/sparse_pages.h"
#include "driver/hardware/tensor_copy_arguments.h"
#include "driver/hardware/uber_blit_arguments.h"
#include "platform/gpu/arena.h"
#include "platform/gpu/stand_in.h"

namespace platform::gpu {
namespace {

// Places among the 32-bit values. An address takes two of them, so the source fills 0 and 1, the
// destination 2 and 3, and the offset follows at 4.
constexpr std::size_t source = 0, destination = 2, offsetInPage = 4;

std::uint64_t addressAt(const Launch& launch, std::size_t value) {
    // Low half first. The widening has to come before the shift, or the high half would be lost in
    // 32 bits.
    return launch.value(value) | std::uint64_t{launch.value(value + 1)} << 32;
}

/// Null when the page is not there. `offset`: in the page whose entry lies at the address; without
/// one the element itself does.
template <class Byte>
Byte* elementAt(const Launch& launch, std::uint64_t address, std::optional<std::uint32_t> offset,
                std::uint32_t bytes) {
    if (offset) {
        // Here the address leads to the page's entry, not to the data. Mapped is tested before
        // Page is used, because only a mapped entry leads to an element.
        const auto entry = launch.at<const Zarn::SparsePageEntry>(address)[0];
        if (!entry.get<Zarn::SparsePageEntry::Mapped>()) return nullptr;
        address = entry.get<Zarn::SparsePageEntry::Page>() + *offset;
    }
    return launch.bytes<Byte>(address, bytes);
}

/// Pages that are not there read 0.
void copyElement(std::uint8_t* to, const std::uint8_t* from, std::uint32_t bytes) {
    // A write to a missing page is dropped, which also keeps null away from both calls below.
    if (!to) return;
    from ? std::memcpy(to, from, bytes) : std::memset(to, 0, bytes);
}

/// Leaves missing pages alone: a sparse resource can be larger than all memory of the machine.
template <class ByteAt>
void fill(const Launch& launch, std::uint64_t address, std::uint64_t size, const ByteAt& byteAt) {
    // Parts are measured from here, so a byte's index counts the gaps before it too. A part that
    // begins 4096 bytes into the range starts with byteAt(4096), and the pattern stays in step
    // across a hole.
    const auto* const start = launch.bytes(address, size);
    for (const auto part : arena().memoryIn(address, size)) {
        const auto first = std::size_t(part.data() - start);
        for (std::size_t i = 0; i < part.size(); ++i) part[i] = byteAt(first + i);
    }
}

}  // namespace

void copyElements(Launch& launch, std::uint32_t elementBytes) {
    const auto size = launch.threads() * elementBytes;
    // The ranges may overlap, which memcpy would not allow.
    std::memmove(launch.bytes(addressAt(launch, destination), size),
                 launch.bytes<const std::uint8_t>(addressAt(launch, source), size), size);
}

void fillElements(Launch& launch, std::uint32_t elementBytes) {
    constexpr std::size_t patternBytes = 16;
    const auto* pattern = launch.bytes<const std::uint8_t>(addressAt(launch, source), patternBytes);
    // The pattern is tied to the address, not to the start of the fill. The low half is enough,
    // since 16 divides 2^32. With 0x1004 the first byte is pattern[4], and byte 12 is pattern[0]
    // again.
    const auto first = launch.value(destination);
    fill(launch, addressAt(launch, destination), launch.threads() * elementBytes,
         [&](std::size_t i) { return pattern[(first + i) % patternBytes]; });
}

void blitBufferToBuffer(Launch& launch) {
    using Slots = Zarn::UberBlitSlots;
    const auto arguments = launch.buffer<const Zarn::BufferBlitArguments>(Slots::bufferRecord)[0];
    if (!arguments.sourceIsBuffer) return;
    const auto source = launch.buffer<const std::uint8_t>(Slots::sourceBuffer);
    const auto destination = launch.buffer<std::uint8_t>(Slots::destinationBuffer);
    const std::size_t size = launch.threads() * arguments.elementBytes;
    auto* const to = &destination[arguments.destinationOffset];
    // Reaching for the last byte finds out whether all are there.
    destination[arguments.destinationOffset + size - 1];
    // Zero stands for a plain copy. It has to be handled before the fill, which divides by
    // patternBytes.
    if (arguments.patternBytes == 0) {
        source[arguments.sourceOffset + size - 1];
        std::memmove(to, &source[arguments.sourceOffset], size);
        return;
    }
    // Unlike in fillElements, the phase comes from the source offset. With offset 4 and 16 pattern
    // bytes, byte 0 is source[4] and byte 12 is source[0].
    fill(launch, destination.address() + arguments.destinationOffset, size, [&](std::size_t i) {
        return source[(arguments.sourceOffset + i) % arguments.patternBytes];
    });
}

void copyPackedElement(Launch& launch, std::uint32_t elementBytes, bool sourceInPage) {
    // The offset goes to exactly one side, the one in the page. The other side gets none, so its
    // address is taken as that of the element itself.
    const std::optional offset(launch.value(offsetInPage)), none = std::optional<std::uint32_t>();
    copyElement(elementAt<std::uint8_t>(launch, addressAt(launch, destination),
                                        sourceInPage ? none : offset, elementBytes),
                elementAt<const std::uint8_t>(launch, addressAt(launch, source),
                                              sourceInPage ? offset : none, elementBytes),
                elementBytes);
}

void copyBetweenMipTails(Launch& launch) {
    using Slots = Zarn::UberBlitSlots;
    const auto record = launch.buffer<const Zarn::MipTailBlitArguments>(Slots::bufferRecord)[0];
    // Each side decides for itself whether it lies in a page, so both may. For such a side the
    // slot's address is that of the page entry. Byte can't be deduced from the arguments, hence
    // the explicit operator() calls below.
    const auto element = [&]<class Byte>(std::uint32_t slot, bool isInPage, std::uint32_t offset) {
        return elementAt<Byte>(launch, launch.buffer<const std::uint8_t>(slot).address(),
                               isInPage ? std::optional(offset) : std::nullopt,
                               record.elementBytes);
    };
    copyElement(element.operator()<std::uint8_t>(Slots::destinationBuffer, record.destinationInPage,
                                                 record.destinationOffset),
                element.operator()<const std::uint8_t>(Slots::sourceBuffer, record.sourceInPage,
                                                       record.sourceOffset),
                record.elementBytes);
}

void copyTensor(Launch& launch) {
    using Arguments = Zarn::TensorCopyArguments;
    const auto arguments = launch.buffer<const Arguments>(2)[0];
    const auto source = launch.buffer<const std::uint8_t>(0);
    const auto destination = launch.buffer<std::uint8_t>(1);
    // Turns the number of a unit into a byte offset. The counts are running products, so counts[d]
    // / inner is the extent of dimension d. With counts 4 and 12, unit 7 has the coordinates 7 % 4
    // = 3 and 7 / 4 % 3 = 1, to which the origin is added before the stride applies.
    const auto offsetOf = [](std::uint64_t unit, const Arguments::Dimensions& origin,
                             const Arguments::Dimensions& stride,
                             const Arguments::Dimensions& counts) {
        std::uint64_t offset = 0, inner = 1;
        for (std::size_t d = 0; d < counts.size(); ++d) {
            // A dimension with count 0 adds nothing, not even its origin. Letting it through would
            // mean a remainder by zero.
            if (counts[d] == 0) continue;
            offset += (origin[d] + unit / inner % (counts[d] / inner)) * stride[d];
            inner = counts[d];
        }
        return offset;
    };
    // The same unit number goes through both shapes, so they may differ: unit 7 is (3, 1) under
    // counts 4 and 12, but (1, 1) under counts 6 and 12.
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
