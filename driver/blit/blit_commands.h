/// The pieces of which every copy and fill is made, each one launch or draw on the GPU. What a
/// piece does is a value that says nothing of the way; it is bound, and waits for what it depends
/// on, in the same manner everywhere. Only the launch itself differs: compute kernels inside a
/// compute pass (uber_blit.h), or hardware commands with records of their own (hardware_blits.h).
/// `BlitContext` plans the pieces and does not know the way.
#pragma once

#include <cstdint>
#include <span>

#include "driver/blit/blit_format.h"
#include "driver/blit/dependent_blits.h"
#include "driver/hardware/fast_clear_arguments.h"
#include "driver/hardware/indirect_blit_arguments.h"
#include "driver/hardware/resource_usage.h"

class GantrelTellanResource;

namespace Zarn {

class Texture;
enum class EncoderEvent : std::uint32_t;  // encoder_trace.h
struct ComputeSize;
struct FastClear;       // fast_clear.h
struct MacroblockArea;  // fast_clear.h

struct BlitMemory {
    GantrelTellanResource* resource = nullptr;  ///< holds the address
    std::uint64_t address = 0;

    BlitMemory operator+(std::uint64_t offset) const { return {resource, address + offset}; }
};

/// The base level of a texture, usually of a view that was made for the copy. Or none.
struct BlitImage {
    GantrelTellanResource* resource = nullptr;  ///< holds the texture's memory
    const Texture* texture = nullptr;
    std::uint32_t slice = 0;  ///< of a volume

    explicit operator bool() const { return texture != nullptr; }
    const Texture* operator->() const { return texture; }
};

/// In texels of the two images.
struct BlitRegion {
    std::uint32_t width = 0, height = 0;
    std::uint32_t destinationX = 0, destinationY = 0, sourceX = 0, sourceY = 0;
};

/// Texels in a buffer.
struct BlitRows {
    BlitMemory start = {};
    std::uint32_t texelBytes = 0;
    std::uint64_t rowBytes = 0;
};

/// Texels from one side to the other. At least one side is an image, the other may be rows. Without
/// a source, all are the same.
struct Blit {
    BlitImage destination = {}, source = {};
    BlitRegion region = {};
    BlitFormat format = {};  ///< of the texels, wherever they are
    BlitRows rows = {};
    std::span<const std::uint8_t> texel = {};
    std::uint32_t samples = 1;  ///< of a texel; several take a render pass
    bool isScaled = false;      ///< filters the whole source, which is larger, into the destination

    bool isFill() const { return !texel.empty(); }
    bool isSparse() const;
};

/// From memory to memory, or a pattern all over it.
struct BufferBlit {
    BlitMemory destination, source;
    std::uint64_t size;
    std::uint32_t patternBytes = 0;  ///< 0: a copy

    std::uint64_t sourceAt(std::uint64_t offset) const {
        return source.address + (patternBytes ? 0 : offset);
    }
};

/// Where the macroblocks of an image lie, and which of them a blit writes.
struct CompressedImage {
    GPUVirtualAddressRange data, metadata;
    BlitUtil::WrittenPart part;
};

/// A single element, which is all that the smallest levels of block-compressed textures have.
struct BlitElement {
    BlitMemory memory;
    /// Of a sparse texture: `memory` is the entry of the element's page in the page table.
    bool isInPage = false;
    std::uint32_t offsetInPage = 0;
};

class BlitCommands {
public:
    virtual ~BlitCommands() = default;

    void copyBuffer(const BlitMemory& destination, const BlitMemory& source, std::uint64_t size);
    /// Out of a buffer of counter samples, behind all records that sample into it.
    void copySamples(const BlitMemory& destination, const BlitMemory& source, std::uint64_t size);
    /// The pattern has 1, 2, 4, 8 or 16 bytes and begins with the first byte of the destination.
    void fillBuffer(const BlitMemory& destination, std::uint64_t size,
                    std::span<const std::uint8_t> pattern);
    virtual void blit(const Blit& blit);
    /// All levels of all slices that the view of a texture shows, so many of them. False where
    /// every level has to be a blit.
    virtual bool drawMipmaps(GantrelTellanResource& /*texture*/, const Texture& /*view*/,
                             std::uint32_t /*levelCount*/) {
        return false;
    }
    /// Whether compressed levels move as memory between equal textures, which takes few launches.
    /// Kernels copy their texels.
    virtual bool movesCompressedLevels() const { return false; }
    /// For kernel traces.
    virtual void trace(EncoderEvent event) const = 0;
    /// For elements of which at least one is in a page.
    virtual void copyPackedElement(const BlitElement& destination, const BlitElement& source,
                                   std::uint32_t elementBytes);
    /// Clears whole macroblocks of an image of the texture.
    void clearMacroblocks(const FastClear& clear, const MacroblockArea& area,
                          GantrelTellanResource& texture, const CompressedImage& image);

    /// Copies or resets commands of indirect command buffers. Only copies have a source.
    virtual void blitICBCommon(const BlitMemory& commands, const BlitMemory& source,
                               const IndirectBlitArguments& record, std::uint32_t count) = 0;

    /// Lets whatever comes next wait for the blits so far.
    void waitForAll();
    /// Between pieces of a copy that share the application's memory. What else blits share, they
    /// wait for by themselves.
    void order();
    /// Memory for what cannot be copied at once: the same each time, until somebody needs more of
    /// it. Empty only when more than the usual is wanted, and the GPU has none.
    static constexpr std::uint32_t bounceBytes = 32768;
    BlitMemory bounceBuffer(std::uint64_t bytes = bounceBytes);

protected:
    static constexpr std::uint64_t blitResources = 96;  ///< more than any blit needs

    /// Opens a record that has room for a blit.
    virtual void makeRoom() = 0;
    virtual void use(GantrelTellanResource& resource, std::uint32_t usage) = 0;
    virtual void useSamples(GantrelTellanResource& samples) = 0;
    /// In memory that lives as long as the record.
    virtual BlitMemory copyOf(std::span<const std::uint8_t> bytes) = 0;
    virtual BlitMemory allocateBounceBuffer(std::uint64_t bytes) = 0;
    virtual void barrier() = 0;

    /// The bytes of a pattern, as its launches want them.
    virtual BlitMemory patternFor(const BlitMemory& destination,
                                  std::span<const std::uint8_t> pattern) = 0;
    /// Version 4 leaves the order of buffer blits to the application.
    virtual bool ordersBuffers() const { return true; }
    virtual void run(const BufferBlit& blit, std::uint32_t elementBytes);

    // Threads that move an element each.
    virtual void launch(const BufferBlit& blit, std::uint64_t offset, std::uint32_t elements,
                        std::uint32_t elementBytes) = 0;
    virtual void launch(const Blit& blit) = 0;
    virtual void launch(const BlitElement& destination, const BlitElement& source,
                        std::uint32_t elementBytes) = 0;
    virtual void launch(FastClearWord program, const BlitMemory& arguments,
                        const BlitMemory& memory, const ComputeSize& grid) = 0;

    using Accesses = std::span<const BlitUtil::ResourceOverlappingTracker::Access>;
    /// For blits that touch the same memory.
    void waitFor(Accesses accesses, const BlitUtil::WrittenPart& part = {}) {
        if (_tracker.checkDependentBlits(accesses, part)) barrier();
    }
    // Around what later dispatches of version 4 see without a barrier of the application.
    virtual void beginSeen(Accesses accesses, const BlitUtil::WrittenPart& part) {
        waitFor(accesses, part);
    }
    virtual void endSeen() {}

    BlitUtil::ResourceOverlappingTracker _tracker;

private:
    void use(const BlitMemory& memory, std::uint32_t usage);
    GPUVirtualAddressRange trackedRange(const BlitMemory& memory, std::uint64_t size) const;

    BlitMemory _bounceBuffer;
    std::uint64_t _bounceBytes = 0;
    bool _copiesSamples = false;
};

}  // namespace Zarn
