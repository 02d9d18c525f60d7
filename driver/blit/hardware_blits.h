/// Blits as hardware commands: compute records with nothing in them but blit programs, which need
/// less around a launch than kernels do (uber_blit.h). Blit encoders of the classic API work this
/// way unless the host asks for the other. What such programs cannot do, or not as fast, is drawn
/// in records of its own.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "driver/blit/blit_commands.h"
#include "driver/blit/dependent_blits.h"
#include "driver/blit/sparse_batch.h"
#include "driver/compute/state_loader.h"
#include "driver/hardware/blit_program_words.h"
#include "driver/submission/context_common.h"
#include "driver/submission/spill_info.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {

class ComputePipeline;
struct TextureFormat;

namespace Fenwo {

class BlitDispatchContext final : public BlitCommands {
public:
    /// `samples`: of the encoder. They can change until a record ends; the first one takes the
    /// sample of the beginning. `stage`: which kind of work barriers take its records for.
    BlitDispatchContext(ContextCommon& common, TLQSampleBufferAttachment& samples,
                        std::uint64_t encoderIdentifier, WorkStage stage = WorkStage::blit)
        : _common(common),
          _loader(common.buffers, poolRecords),
          _samples(samples),
          _encoderIdentifier(encoderIdentifier),
          _stage(stage) {}

    ContextCommon& common() { return _common; }

    // ---- Records. Blits open one when they need it.

    void beginComputePassIfNeeded();
    /// Ends the open record, if there is one. `isLast`: of the encoder.
    void endPreviousBlitCommand(const std::string& label, bool isLast);
    /// The end of the encoder.
    void commit(const std::string& label);
    /// What the encoder has sampled so far can be read afterwards.
    void takeSamples();

    void blit(const Blit& blit) override;
    bool drawMipmaps(GantrelTellanResource& texture, const Texture& view,
                     std::uint32_t levelCount) override;
    bool movesCompressedLevels() const override { return true; }
    void trace(EncoderEvent event) const override;
    void copyPackedElement(const BlitElement& destination, const BlitElement& source,
                           std::uint32_t elementBytes) override;
    void blitICBCommon(const BlitMemory& commands, const BlitMemory& source,
                       const IndirectBlitArguments& record, std::uint32_t count) override;

    // ---- Pages of sparse textures (sparse_textures.cpp)

    // Null, or why it is not possible.
    const char* sparseTexture(const SparseTextureCommand& command);
    /// The region stands in the buffer.
    const char* sparseTextureIndirect(GantrelTellanTexture* texture, std::uint64_t mode,
                                      GantrelTellanBuffer* buffer, std::uint64_t offset);

private:
    struct Tables;

    void beginComputePass();
    void endComputePass();
    void openRecord();
    void sampleDraws();
    /// What a record that draws needs beside that. There may be no source.
    void finish(ZarnFastRenderCommandRec& body, GantrelTellanResource& destination,
                GantrelTellanResource* source);
    /// The same for one of points.
    void finish(ZarnRenderCommandRec& points, const BlitMemory& destination,
                const BlitMemory& source);
    void setupSparseStateForCompute(bool isSparse);
    void addToBatch(const SparseTextureCommand& command, const SparseTextureRequest& request);
    void dispatchCoalescedSparseTextureShaderBatch();
    void copyHeaders(const SparseHeaderCopy& copy);
    void mapToHeap(const SparseTextureRequest& request);
    /// Memory of each threadgroup, beside what the program declares: `workMemory` counts as its
    /// own, `extraMemory` lies behind.
    void launchMapping(SparseProgram program, Tables& tables, std::uint32_t workMemory = 0,
                       std::uint32_t extraMemory = 0);
    void makeRoom() override { beginComputePassIfNeeded(); }
    void use(GantrelTellanResource& resource, std::uint32_t usage) override;
    void useSamples(GantrelTellanResource& samples) override;
    BlitMemory copyOf(std::span<const std::uint8_t> bytes) override;
    BlitMemory allocateBounceBuffer(std::uint64_t bytes) override;
    void barrier() override;
    BlitMemory patternFor(const BlitMemory& destination,
                          std::span<const std::uint8_t> pattern) override;
    void run(const BufferBlit& blit, std::uint32_t elementBytes) override;

    void launch(const BufferBlit& blit, std::uint64_t offset, std::uint32_t elements,
                std::uint32_t elementBytes) override;
    void launch(const Blit& blit) override;
    void launch(const BlitElement& destination, const BlitElement& source,
                std::uint32_t elementBytes) override;
    void launch(FastClearWord program, const BlitMemory& arguments, const BlitMemory& memory,
                const ComputeSize& grid) override;
    /// `written`: where texels go, unless that is a buffer.
    const ComputePipeline& pipelineOf(BlitComputeWord program, const Texture* written = nullptr);
    void launch(const ComputePipeline& program, Tables& tables);
    /// Memory of each threadgroup, in bytes: the program's, and more.
    void launch(const ComputePipeline& program, Tables& tables, std::uint32_t memory,
                std::uint32_t extraMemory);

    ContextCommon& _common;
    ComputeUSCStateLoader _loader;
    TLQSampleBufferAttachment& _samples;
    const std::uint64_t _encoderIdentifier;
    const WorkStage _stage;

    ZarnComputeCommandRec* _body = nullptr;  ///< of the open record
    SpillInfoGen2 _spill;
    bool _isEmpty = true;  ///< nothing in its stream yet
    /// What it was last told to use for reading, and for writing: most blits are one of many
    /// between the same two.
    std::array<std::pair<const GantrelTellanResource*, std::uint32_t>, 2> _lastUses{};

    /// Of this encoder.
    struct UsedProgram {
        std::uint32_t program;
        const TextureFormat* format;  ///< that it writes
        const ComputePipeline* pipeline;
    };
    std::vector<UsedProgram> _programs;

    SparseTextureBatch _sparseBatch;
    // Of the open record.
    bool _usesSparseTextures = false;
    bool _hasMapped = false;  ///< what follows does not see it yet
};

}  // namespace Fenwo
}  // namespace Zarn
