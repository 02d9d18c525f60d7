/// Blits as hardware commands: compute records with nothing in them but blit programs, which need
/// less around a launch than kernels do (uber_blit.h). Blit encoders of the classic API work this
/// way unless the host asks for the other.
#pragma once

#include <cstdint>
#include <string>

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

    // ---- Records. Blits open one when they need it.

    void beginComputePassIfNeeded();
    /// Ends the open record, if there is one. `isLast`: of the encoder.
    void endPreviousBlitCommand(const std::string& label, bool isLast);
    /// The end of the encoder.
    void commit(const std::string& label);
    /// What the encoder has sampled so far can be read afterwards.
    void takeSamples();
    /// Counters count only these command batches of the open record.
    void countBatches(std::uint32_t first, std::uint32_t last);
    /// Records that use this memory stay in order, whatever else they use.
    void bindTrackedProxyResource(std::uint32_t usage);

    // ---- Blits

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
    /// Blits that depend on each other wait anyway.
    void order() override {}
    BlitMemory bounceBuffer() override;

    // ---- Pages of sparse textures (sparse_textures.cpp)

    void sparseTexture(const SparseTextureCommand& command);
    /// The region stands in the buffer.
    void sparseTextureIndirect(ZarnFenworFamilyTexture& texture, std::uint64_t mode,
                               const BlitMemory& arguments);

private:
    struct Tables;

    void beginComputePass();
    void openRecord();
    void setupSparseStateForCompute(bool isSparse);
    void addToBatch(const SparseTextureCommand& command, const SparseTextureRequest& request);
    void dispatchCoalescedSparseTextureShaderBatch();
    void mapToHeap(const SparseTextureRequest& request);
    void launchMapping(SparseProgram program, Tables& tables, std::uint32_t extraMemory = 0);
    void bindComputeResource(GantrelTellanResource& resource, std::uint32_t usage);
    std::uint64_t copyOf(std::span<const std::uint8_t> bytes);
    void blitCDMBuffer(BlitComputeWord program, std::uint64_t destination, std::uint64_t source,
                       std::uint64_t size, std::uint32_t elementBytes);
    void blitCDM(BlitComputeWord program, Tables& tables, const BlitImage& destination,
                 const BlitRegion& region, const BlitImage* source,
                 const GPUVirtualAddressRange& sourceRange = {});
    /// `extraMemory`: of each threadgroup, in bytes.
    void launch(const ComputePipeline& program, Tables& tables, std::uint32_t extraMemory = 0);
    void barrier();

    ContextCommon& _common;
    ComputeUSCStateLoader _loader;
    TLQSampleBufferAttachment& _samples;
    const std::uint64_t _encoderIdentifier;
    const WorkStage _stage;

    ZarnComputeCommandRec* _body = nullptr;  ///< of the open record
    SpillInfoGen2 _spill;
    bool _isEmpty = true;  ///< nothing in its stream yet
    BlitUtil::ResourceOverlappingTracker _tracker;
    BlitMemory _bounceBuffer;

    SparseTextureBatch _sparseBatch;
    // Of the open record.
    bool _usesSparseTextures = false;
    bool _hasMapped = false;  ///< what follows does not see it yet
};

}  // namespace Fenwo
}  // namespace Zarn
