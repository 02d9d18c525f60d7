/// Runs draws of indirect command buffers in a render pass. The control stream calls them where
/// they lie. Before that, the GPU prepares them with draws of the driver's own, one vertex for each
/// command: they say where the range ends and, when it lies in memory, where it begins.
///
/// These draws have two streams of their own. The control stream visits both through a link in
/// front of the first commands that are executed after a barrier, so that they prepare everything
/// up to the next barrier at once.
#pragma once

#include <cstdint>
#include <span>

#include "driver/common/address_set.h"
#include "driver/hardware/indirect_draws.h"
#include "driver/indirect/indirect_range.h"
#include "driver/submission/data_buffers.h"

class ZarnFenworFamilyIndirectCommandBuffer;

namespace Zarn {

class PassProgram;
class RenderContext;
class RenderPipeline;

class RenderIndirectExecutionContextGen4 {
public:
    explicit RenderIndirectExecutionContextGen4(RenderContext& context) : _context(context) {}

    /// `buffer`: of draws. Without what they inherit, the command buffer fails.
    void execute(ZarnFenworFamilyIndirectCommandBuffer& buffer, const IndirectRange& range);
    /// In front of a barrier, and at the end of each record: what comes later is prepared later.
    void patchVDMControlStreamAndReset();

private:
    // ---- Preparation

    void begin(const GPUVirtualAddressRange& commands);
    std::uint64_t prepare(std::uint64_t commands, IndirectSection streams,
                          const IndirectRange& range, std::uint64_t execution);
    void addRange(const IndirectRangeRecord& record);
    template <class Draw>
    std::uint8_t* draw(eZarnDataBufferPools stream, const RenderPipeline& program,
                       std::span<const std::uint64_t> arguments, const Draw& words);

    // ---- What commands take from their pass

    void use(ZarnFenworFamilyIndirectCommandBuffer& buffer, const IndirectRange& range);
    IndirectDrawExecution describe(IndirectBufferFlags flags, const IndirectRange& range) const;
    void startPrograms(IndirectBufferFlags flags);
    void startOwn(PassProgram& vertices, PassProgram& pixels, VertexStageAmplification views);
    void startInherited(PassProgram& vertices, PassProgram& pixels, VertexStageAmplification views);

    RenderContext& _context;

    // Since the last barrier.
    std::uint8_t* _link = nullptr;  ///< in the control stream; none: nothing waits
    std::uint64_t _behindLink = 0;
    std::uint64_t _patches = 0, _ranges = 0;  ///< where the draws begin; 0: there are no ranges
    AddressSet _prepared;                     ///< streams of commands
    /// One draw reads ranges that lie behind each other.
    struct Batch {
        std::uint8_t* countPlace = nullptr;  ///< in the draw
        std::uint32_t count = 0;
        std::uint64_t end = 0;
    } _batch;
};

}  // namespace Zarn
