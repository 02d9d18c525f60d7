#include "driver/blit/blit_commands.h"

#include <algorithm>
#include <bit>

#include "driver/blit/blit_launch.h"
#include "driver/hardware/resource_usage.h"
#include "driver/resources/textures/fast_clear.h"
#include "platform/gantrel/resource.h"

namespace Zarn {

bool Blit::isSparse() const {
    return (destination && destination->isSparse()) || (source && source->isSparse());
}

// ---- Order

void BlitCommands::waitForAll() {
    if (!_tracker.isEmpty()) barrier();
    _tracker.clear();
}

void BlitCommands::order() {
    if (ordersBuffers()) return;
    barrier();
    _tracker.clear();
}

/// Nobody but the driver can order what the application does not know of: memory of the driver's
/// own, and the pieces in which textures are copied.
GPUVirtualAddressRange BlitCommands::trackedRange(const BlitMemory& memory,
                                                  std::uint64_t size) const {
    const auto isKnown = [](const GantrelTellanResource& resource) {
        return !(resource._res.info.usage & resourceUsageInternal) &&
               resource._res.lengthWord.get<GantrelResourceLength::Kind>() !=
                   GantrelResourceKindTexture;
    };
    if (!ordersBuffers() && (!memory.resource || isKnown(*memory.resource))) return {};
    return {memory.address, size};
}

BlitMemory BlitCommands::bounceBuffer(std::uint64_t bytes) {
    if (_bounceBytes < bytes) {
        bytes = std::max<std::uint64_t>(bytes, bounceBytes);
        const auto larger = allocateBounceBuffer(bytes);
        if (!larger.resource) return {};
        _bounceBuffer = larger;
        _bounceBytes = bytes;
    }
    return _bounceBuffer;
}

/// Version 4 knows some memory by its address alone, and has it resident anyway.
void BlitCommands::use(const BlitMemory& memory, std::uint32_t usage) {
    if (!memory.resource) return;
    if (_copiesSamples && usage == resourceUsageRead) return useSamples(*memory.resource);
    use(*memory.resource, usage);
}

// ---- Buffers

void BlitCommands::copyBuffer(const BlitMemory& destination, const BlitMemory& source,
                              std::uint64_t size) {
    // The largest element to which both sides are aligned at once.
    const auto distance = destination.address - source.address;
    run({destination, source, size}, 1u << std::countr_zero(distance | mostElementBytes));
}

void BlitCommands::copySamples(const BlitMemory& destination, const BlitMemory& source,
                               std::uint64_t size) {
    _copiesSamples = true;
    copyBuffer(destination, source, size);
    _copiesSamples = false;
}

void BlitCommands::fillBuffer(const BlitMemory& destination, std::uint64_t size,
                              std::span<const std::uint8_t> pattern) {
    if (size == 0) return;
    makeRoom();
    run({destination, patternFor(destination, pattern), size, std::uint32_t(pattern.size())},
        mostElementBytes);
}

void BlitCommands::run(const BufferBlit& blit, std::uint32_t elementBytes) {
    if (blit.size == 0) return;
    makeRoom();
    use(blit.source, resourceUsageRead);
    use(blit.destination, resourceUsageReadWrite);
    const BlitUtil::ResourceOverlappingTracker::Access access{
        trackedRange(blit.source, blit.patternBytes ? 0 : blit.size),
        trackedRange(blit.destination, blit.size)};
    waitFor({&access, 1});

    // Elements as far as the destination is aligned to them, single bytes in front and behind.
    // Both are powers of two.
    const auto cut = [&](std::uint64_t start, std::uint64_t end, std::uint32_t bytes) {
        for (; start < end; start += mostBytesOfLaunch) {
            const auto length = std::min(end - start, mostBytesOfLaunch);
            launch(blit, start, std::uint32_t(length >> std::countr_zero(bytes)), bytes);
        }
    };
    const auto first = blit.destination.address;
    const auto head = std::min(blit.size, alignUp(first, elementBytes) - first);
    const auto tail = (blit.size - head) & (elementBytes - 1);
    cut(0, head, 1);
    cut(head, blit.size - tail, elementBytes);
    cut(blit.size - tail, blit.size, 1);
}

// ---- Textures

void BlitCommands::blit(const Blit& wanted) {
    makeRoom();
    auto blit = wanted;
    if (blit.isFill()) blit.rows.start = copyOf(blit.texel);
    use(blit.source ? BlitMemory{blit.source.resource} : blit.rows.start, resourceUsageRead);
    use(blit.destination ? BlitMemory{blit.destination.resource} : blit.rows.start,
        resourceUsageReadWrite);
    // Nobody knows which pages of sparse textures are the same: these blits wait for all others,
    // and all later ones for them.
    if (blit.isSparse()) {
        waitForAll();
        launch(blit);
        barrier();
    } else {
        const BlitAccesses accesses(blit);
        waitFor(accesses.all(), accesses.part());
        launch(blit);
    }
}

void BlitCommands::copyPackedElement(const BlitElement& destination, const BlitElement& source,
                                     std::uint32_t elementBytes) {
    // Between two pages the element goes through it, and making it may open a record.
    if (destination.isInPage && source.isInPage) bounceBuffer();
    makeRoom();
    use(source.memory, resourceUsageRead);
    use(destination.memory, resourceUsageReadWrite);
    waitForAll();
    launch(destination, source, elementBytes);
    barrier();
}

void BlitCommands::clearMacroblocks(const FastClear& clear, const MacroblockArea& area,
                                    GantrelTellanResource& texture, const CompressedImage& image) {
    const TracedBlit traced(*this);
    makeRoom();
    use(texture, resourceUsageReadWrite);
    const BlitUtil::ResourceOverlappingTracker::Access accesses[] = {{{}, image.data},
                                                                     {{}, image.metadata}};
    beginSeen(accesses, image.part);
    const auto arguments =
        copyOf({reinterpret_cast<const std::uint8_t*>(&clear.arguments), sizeof clear.arguments});
    launch(FastClearWord{}.set<FastClearWord::Metadata>(), arguments,
           {&texture, image.metadata.start}, {area.columns * clear.headersPerBlock, area.rows, 1});
    launch(FastClearWord{}.set<FastClearWord::TexelSize>(clear.texelSize), arguments,
           {&texture, image.data.start}, {area.columns * clear.threadsPerBlock, area.rows, 1});
    endSeen();
}

}  // namespace Zarn
