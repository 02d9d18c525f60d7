/// Blits as compute kernels of the driver. They run inside a compute pass, between dispatches of
/// the application, and need a barrier only where they depend on each other.
#pragma once

#include <array>
#include <cstdint>

#include "driver/blit/blit_commands.h"
#include "driver/blit/dependent_blits.h"
#include "driver/compute/argument_tables.h"
#include "driver/hardware/compute_words.h"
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
        byApplication,  ///< version 4: only in memory that the application does not know
    };
    QSLBlitDispatchContext(ComputeContext& context, BufferOrder bufferOrder)
        : _context(context), _bufferOrder(bufferOrder) {}

    /// Something else has put a barrier behind all blits so far.
    void forgetBlits() { _tracker.clear(); }

    /// There is no other way to copy tensors.
    void copyTensor(const BlitMemory& destination, const BlitMemory& source,
                    const TensorCopy& copy);
    void blitICBCommon(const BlitMemory& commands, const BlitMemory& source,
                       const IndirectBlitArguments& record, std::uint32_t count) override;
    void trace(EncoderEvent event) const override;

private:
    void makeRoom() override;
    void use(GantrelTellanResource& resource, std::uint32_t usage) override;
    void useSamples(GantrelTellanResource& samples) override;
    BlitMemory copyOf(std::span<const std::uint8_t> bytes) override;
    BlitMemory allocateBounceBuffer(std::uint64_t bytes) override;
    void barrier() override;
    void beginSeen(Accesses accesses, const BlitUtil::WrittenPart& part) override;
    void endSeen() override;
    Synchronise* endOfStream() const;
    BlitMemory patternFor(const BlitMemory& destination,
                          std::span<const std::uint8_t> pattern) override;
    bool ordersBuffers() const override { return _bufferOrder == BufferOrder::tracked; }

    /// A copy of `value` that the kernel finds in this slot.
    template <class T>
    void bindRecord(std::uint32_t slot, const T& value);
    void bindTexture(std::uint32_t slot, const BlitImage& image);

    void launch(const BufferBlit& blit, std::uint64_t offset, std::uint32_t elements,
                std::uint32_t elementBytes) override;
    void launch(const Blit& blit) override;
    void launchToBuffer(const Blit& blit);
    void launch(const BlitElement& destination, const BlitElement& source,
                std::uint32_t elementBytes) override;
    void launch(FastClearWord program, const BlitMemory& arguments, const BlitMemory& memory,
                const ComputeSize& grid) override;
    const ComputePipeline& kernelOf(UberBlit kind) const;
    /// `image`: the texels that a threadgroup keeps in its memory.
    void launch(const ComputePipeline& kernel, const ComputeSize& grid, const ComputeSize& threads,
                const ComputeSize& image = {});

    ComputeContext& _context;
    const BufferOrder _bufferOrder;
    Synchronise* _barrierForDispatches = nullptr;  ///< behind the last blit that they see

    // The kernels' own argument table.
    std::array<std::uint64_t, UberBlitSlots::buffers> _buffers{};
    std::array<TextureRecord, UberBlitSlots::textures> _textures{};
    std::array<SamplerRecord, UberBlitSlots::samplers> _samplers{};
    SlotMask _compressedTextures;
};

}  // namespace Zarn
