#include "driver/compiler/indirect_pipeline.h"

#include <new>

#include "driver/common/bits.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/device/device.h"
#include "driver/hardware/stream_address.h"
#include "driver/programs/compute_variant.h"
#include "driver/submission/indirect_needs.h"

namespace Zarn {
namespace {

IndirectPipelineRecord recordOf(const ComputePipeline& pipeline) {
    constexpr std::uint32_t simdGroupThreads = 32;
    const auto& variant = *pipeline.variant;
    const auto& linked = pipeline.linked.state;
    IndirectPipelineRecord record;
    record.branch = BranchInstruction(variant.loadState.executeIndirect->memory().gpuAddress());
    record.launch.header = variant.executeIndirectLaunch.header;
    record.launch.program = variant.executeIndirectLaunch.program;
    record.launch.program.set<LaunchProgram::IndirectCommand>();
    record.threadgroupBytes = variant.threadgroupMemory;
    record.sampleWords = divideUp(variant.imageBlockSampleSize, 4);
    record.threadBytes = std::uint32_t(linked.maxLMSpillSize);
    record.simdGroupBytes =
        std::uint32_t(variant.maximumThreads / simdGroupThreads * linked.maxSGPRLMSize);
    record.words = pipeline.linked.indirectWords();
    return record;
}

}  // namespace

std::unique_ptr<const IndirectPipeline> IndirectPipeline::make(const ComputePipeline& pipeline,
                                                               std::uint64_t resourceIndex) {
    auto& device = pipeline.variant->device;
    std::unique_ptr<IndirectPipeline> indirect(new IndirectPipeline);
    indirect->_memory = HeapBuffer(device.heaps->indirectCode, sizeof(IndirectPipelineRecord));
    new (indirect->_memory.cpuAddress()) IndirectPipelineRecord(recordOf(pipeline));
    indirect->_slot = device.pools->pipelines.allocate(1, resourceIndex);
    if (!indirect->_slot) return nullptr;
    device.pools->pipelines.write(indirect->resourceIndex(), indirect->gpuAddress());
    device.indirectNeeds->compute.add(pipeline.spill);
    return indirect;
}

std::uint64_t IndirectPipeline::gpuAddress() const { return _memory.gpuAddress() + codeWindow; }

}  // namespace Zarn
