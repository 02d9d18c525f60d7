/// A render pass on its way to the GPU: the record that the kernel gets, the control stream behind
/// it, and the draws in it. Encoder objects of both versions of the API tell it what is bound and
/// what to draw.
///
/// A pass can take several records, its pieces: because one of them is full, because work in it
/// must wait for other work in it, or because several encoders share it. Pieces in between keep
/// everything that is in the tiles; only the last one stores what the application wants stored.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "driver/render/framebuffer.h"
#include "driver/render/render_bindings.h"
#include "driver/render/render_state.h"
#include "driver/resources/counters.h"
#include "driver/submission/context_common.h"

class GantrelTellanFence;

namespace Zarn {

/// Where a draw finds its indices.
struct IndexBuffer {
    std::uint64_t address = 0;
    std::uint64_t bytes = 0;                    ///< from the address, rounded down to 4, to the end
    std::uint64_t type = 0;                     ///< the API's
    GantrelTellanResource* resource = nullptr;  ///< none when it is resident anyway
};
/// Where the GPU finds the numbers of a draw.
struct DrawInMemory {
    std::uint64_t address = 0;
    GantrelTellanResource* resource = nullptr;
};

class RenderContext {
public:
    struct Configuration {
        CommandBuffer& commandBuffer;
        GantrelTellanCommandBufferStorage& storage;
        Framebuffer& framebuffer;
        const TLQRenderPassDescriptor& descriptor;
        // For traces, and for whoever asks the kernel how the encoder fared.
        std::uint64_t commandBufferIdentifier = 0, encoderIdentifier = 0;
        std::uint32_t subEncoderIndex = 0;
        // The pass began in another context, or will go on in one.
        bool resumes = false, suspends = false;
        bool skip = false;  ///< nothing is rendered
        std::uint32_t coreMode = 0;
    };
    RenderContext(Device& device, const Configuration& configuration);
    ~RenderContext();

    // ---- The pass

    void beginRenderPass();
    /// Afterwards no record is open. False when one of the pass cannot run.
    bool endRenderPass(const std::string& label);
    /// Goes on in a new record. `reasons`: for those who wait for it.
    void restartRenderPass(std::uint64_t reasons = 0);
    static constexpr std::uint64_t splitByApplication = 8, splitByBarrier = 16;
    /// Called before a record is ended so that the pass can go on in another.
    std::vector<std::function<void(std::uint64_t reasons)>> splitHandlers;

    // ---- Its parts

    Framebuffer& framebuffer;
    ContextCommon common;
    VertexBindings vertex;
    FragmentBindings fragment;
    RenderState state;
    CounterSamplingContextGen1 samples;  ///< of vertex work, then of fragment work
    /// Argument tables of version 4, in place of what is bound.
    BoundArguments vertexTable, fragmentTable;

    /// Memory of the pass for small data. Bytes that programs check the bounds of are aligned.
    DataBufferSpan allocateDataBuffer(eZarnDataBufferPools pool, std::uint64_t size);
    GantrelTellanResource* resourceOf(eZarnDataBufferPools pool) const;  ///< holds it

    // ---- Draws. `type` is the API's primitive type.

    void drawPrimitives(std::uint64_t type, std::uint32_t firstVertex, std::uint32_t vertexCount,
                        std::uint32_t instanceCount = 1, std::uint32_t baseInstance = 0);
    void drawPrimitives(std::uint64_t type, const DrawInMemory& numbers);
    void drawIndexedPrimitives(std::uint64_t type, const IndexBuffer& indices,
                               std::uint32_t indexCount, std::uint32_t instanceCount = 1,
                               std::int32_t baseVertex = 0, std::uint32_t baseInstance = 0);
    void drawIndexedPrimitives(std::uint64_t type, const IndexBuffer& indices,
                               const DrawInMemory& numbers);

    // ---- Order. Stages are the API's render stages.

    void memoryBarrier(std::uint64_t afterStages, std::uint64_t beforeStages);
    void updateFence(GantrelTellanFence& fence, std::uint64_t afterStages);
    void waitForFence(GantrelTellanFence& fence, std::uint64_t beforeStages);

    // ---- Tools

    /// Counters count only these draws of the pass.
    void countBatches(std::uint32_t first, std::uint32_t last);
    /// The draws since the last call; false without any.
    bool takeBatches(std::uint32_t& first, std::uint32_t& last);
    std::uint32_t batchCount() const;
};

}  // namespace Zarn
