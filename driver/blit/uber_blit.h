/// Blits as compute kernels of the driver. They run inside a compute pass, between dispatches of
/// the application, and need a barrier only where they depend on each other.
#pragma once

#include <array>
#include <cstdint>

#include "driver/blit/blit_commands.h"
#include "driver/blit/dependent_blits.h"
#include "driver/compute/argument_tables.h"
#include "driver/hardware/uber_blit_arguments.h"
#include "driver/programs/argument_gathering.h"

namespace Zarn {

class ComputeContext;
class ComputePipeline;
struct TensorCopy;

class QSLBlitDispatchContext final : public BlitCommands {
public:
    enum class BufferOrder : std::uint8_t {
        tracked,        ///< dependent buffer blits wait for each other
        byApplication,  ///< version 4: the application sets all barriers
    };
    QSLBlitDispatchContext(ComputeContext& context, BufferOrder bufferOrder)
        : _context(context), _bufferOrder(bufferOrder) {}

    /// Something else has put a barrier behind all blits so far.
    void forgetBlits() { _tracker.clear(); }

    void copyBuffer(const BlitMemory& destination, const BlitMemory& source,
                    std::uint64_t size) override;
    void fillBuffer(const BlitMemory& destination, std::uint64_t size,
                    std::span<const std::uint8_t> pattern) override;
    void copyTexture(const BlitImage& destination, const BlitImage& source,
                     const BlitRegion& region) override;
    void copyPackedElement(const BlitElement& destination, const BlitElement& source,
                           std::uint32_t elementBytes) override;
    void scaleTexture(const BlitImage& destination, const BlitImage& source) override;
    void copyBufferToTexture(const BlitImage& destination, const BlitMemory& source,
                             const BlitRows& rows, const BlitRegion& region) override;
    void copyTextureToBuffer(const BlitMemory& destination, const BlitImage& source,
                             const BlitRows& rows, const BlitRegion& region) override;
    void fillTexture(const BlitImage& destination, std::span<const std::uint8_t> texel,
                     const BlitFormat& format, const BlitRegion& region) override;
    void clearMacroblocks(const FastClear& clear, const MacroblockArea& area,
                          const BlitMemory& data, const BlitMemory& metadata) override;
    void order() override;
    BlitMemory bounceBuffer() override;

    /// There is no other way to copy tensors.
    void copyTensor(const BlitMemory& destination, const BlitMemory& source,
                    const TensorCopy& copy);

private:
    void blitCDMBuffer(const BlitMemory& destination, const BlitMemory& source, std::uint64_t size,
                       std::uint32_t elementBytes, std::uint32_t patternBytes);
    void blitToTexture(UberBlit kind, TextureBlitArguments record, const BlitImage& destination,
                       const BlitRegion& region, const BlitImage* source,
                       const GPUVirtualAddressRange& sourceRange);

    /// A copy of `value` that the kernel finds in this slot.
    template <class T>
    void bindRecord(std::uint32_t slot, const T& value);
    BlitMemory copyOf(std::span<const std::uint8_t> bytes, std::size_t repetitions = 1);
    void bindBuffer(std::uint32_t slot, const BlitMemory& memory, std::uint32_t usage);
    void bindTexture(std::uint32_t slot, const BlitImage& image, std::uint32_t usage);
    /// `image`: the texels that a threadgroup keeps in its memory.
    void launch(UberBlit kind, const ComputeSize& grid, const ComputeSize& threads,
                const ComputeSize& image = {});
    void launch(const ComputePipeline& kernel, const ComputeSize& grid, const ComputeSize& threads,
                const ComputeSize& image = {});
    void barrier();

    ComputeContext& _context;
    const BufferOrder _bufferOrder;
    BlitUtil::ResourceOverlappingTracker _tracker;
    BlitMemory _bounceBuffer;

    // The kernels' own argument table.
    std::array<std::uint64_t, UberBlitSlots::buffers> _buffers{};
    std::array<TextureRecord, UberBlitSlots::textures> _textures{};
    std::array<SamplerRecord, UberBlitSlots::samplers> _samplers{};
    SlotMask _compressedTextures;
};

}  // namespace Zarn
