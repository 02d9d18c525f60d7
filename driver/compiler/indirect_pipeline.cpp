/*
 * Condenses compiled pipelines into flat records that indirect commands can use, and places such
 * records in memory of the device. The two indirectRecord functions only read the pipeline and
 * fill a record by value. For draws, the shared raster state comes first, and the vertex, fragment
 * and open-target helpers then add their parts to the same record. IndirectPipeline::make takes
 * the finished bytes, copies them to the heap for indirect code and enters their address in the
 * pool of pipelines.
 */
#include "driver/compiler/indirect_pipeline.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "driver/common/bits.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/device/device.h"
#include "driver/hardware/indirect_draws.h"
#include "driver/hardware/stream_address.h"
#include "driver/programs/compute_variant.h"

namespace Zarn {

// ---- Dispatches

IndirectPipelineRecord indirectRecord(const ComputePipeline& pipeline) {
    // The variant must exist and have been loaded with its executeIndirect program, because the
    // branch leads to the address of that program.
    const auto& variant = *pipeline.variant;
    const auto& linked = pipeline.linked.state;
    IndirectPipelineRecord record;
    record.branch = BranchInstruction(variant.loadState.executeIndirect->memory().gpuAddress());
    record.launch.header = variant.executeIndirectLaunch.header;
    record.launch.program = variant.executeIndirectLaunch.program;
    // Set on the copy in the record, so the variant keeps its launch words for other uses.
    record.launch.program.set<LaunchProgram::IndirectCommand>();
    record.threadgroupBytes = variant.threadgroupMemory;
    // Counted in words and rounded up, so a sample of 10 bytes takes 3.
    record.sampleWords = divideUp(variant.imageBlockSampleSize, 4);
    record.threadBytes = std::uint32_t(linked.maxLMSpillSize);
    record.simdGroupBytes = std::uint32_t(variant.simdGroupMemory(linked));
    record.words = pipeline.linked.indirectWords();
    return record;
}

// ---- Draws

namespace {

using Record = IndirectRenderPipelineRecord;

// Needs a vertex variant, and has to run after the kinds of the raster state are set, because it
// adds to them.
void addVertices(Record& record, const RenderPipeline& pipeline) {
    const auto& program = *pipeline.vertex.variant;
    record.vertexBranch =
        BranchInstruction(program.loadState.executeIndirect->memory().gpuAddress());
    const auto& token = program.executeIndirectToken(pipeline.isRasterizationEnabled, 0);
    record.launch = {.needs = token.needs,
                     .program = token.program,
                     .outputs = token.outputs,
                     .mode = token.mode};
    record.launch.program.set<VertexStageProgram::IndirectCommand>();

    auto& state = record.primitive;
    const auto& counts = program.outputCounts();
    // A union, so the kinds that came from raster and primitives remain when those of the output
    // counts are added.
    state.kinds = PrimitiveStateKinds::fromRaw(state.kinds.raw() | counts.kinds.raw());
    std::copy(std::begin(counts.all), std::end(counts.all), state.varyings);
    std::copy(std::begin(counts.amplified), std::end(counts.amplified), state.amplifiedVaryings);
    state.outputSize = program.outputSize;
    using S = IndirectOutputSelects;
    using V = VertexOutputSelects;
    // Copied field by field from the selects of the vertex program into those of the record. These
    // are one half of the selects; addFragments fills the rest in the same word without touching
    // these.
    const auto& selects = program.outputSelects;
    state.outputs.set<S::Outputs>(selects.get<V::Outputs>())
        .set<S::Separate>(selects.get<V::Separate>())
        .set<S::FirstOrSecond>(selects.get<V::FirstOrSecond>())
        .set<S::Second>(selects.get<V::Second>())
        .set<S::Special>(selects.get<V::Special>())
        .set<S::Last>(selects.get<V::Last>());
}

// Called only when the pipeline rasterizes and has a fragment variant. Otherwise its fields keep
// their defaults and HasFragmentProgram stays clear.
void addFragments(Record& record, const RenderPipeline& pipeline) {
    const auto& program = *pipeline.fragment.variant;
    const auto& indirect = *program.loadState.executeIndirect;
    record.fragmentBranch = BranchInstruction(indirect.memory().gpuAddress());
    const auto& header = indirect.encoder.header();
    record.fragmentMemory = header.localMemory;
    record.fragmentHeader = header.program;
    record.fragment = program.executeIndirectWords;
    // The words copied from the program are completed with the address of the varying table, which
    // belongs to the pipeline and not to the program.
    record.fragment.inputs.set<FragmentStageInputs::Address>(pipeline.varyingTable()->address(0));
    using S = IndirectOutputSelects;
    using F = FragmentOutputSelects;
    const auto& selects = program.outputSelects;
    record.primitive.outputs.set<S::AnyInput>(selects.get<F::AnyInput>())
        .set<S::InFirstSlot>(selects.get<F::InFirstSlot>())
        .set<S::FirstPair>(selects.get<F::FirstPair>())
        .set<S::SecondPair>(selects.get<F::SecondPair>());
    record.flags.set<Record::Flags::HasFragmentProgram>();
}

void addOpenTargets(Record& record, const RenderPipeline& pipeline) {
    const auto* const open = pipeline.framebuffer();
    // Nothing is added unless the pass still has a say in where targets lie. PassDecides then
    // stays clear, and so do the masks of targets.
    if (!open || !open->isCompletedByPass()) return;
    const auto& rules = pipeline.fragment.variant->passRules;
    using F = Record::Flags;
    // MayDiscard and ReadsTargets come from the rules of the fragment program, whereas
    // Multisampled depends on the pipeline: a sample count of 1 leaves it clear, 4 sets it.
    record.flags.set<F::PassDecides>()
        .set<F::ReadsTargets>(rules.readsTargets)
        .set<F::Multisampled>(pipeline.sampleCount > 1)
        .set<F::MayDiscard>(rules.mayDiscard());
    record.targetsRead = open->targetsRead;
    record.targetsWritten = open->targetsWritten;
}

}  // namespace

IndirectRenderPipelineRecord indirectRecord(const RenderPipeline& pipeline) {
    // The face is passed by value, so clearing its object type leaves the pipeline as it is.
    const auto faceOf = [](FaceControl face) { return face.set<FaceControl::ObjectType>(0); };
    using Kinds = PrimitiveStateKinds;
    Record record;
    auto& state = record.primitive;
    // Besides what raster and primitives contain, the record has output selects and an output size
    // of its own, so their kinds are added here.
    state.kinds = Kinds::fromRaw(pipeline.raster.kinds.raw() | pipeline.primitives.kinds.raw())
                      .set<Kinds::OutputSelects>()
                      .set<Kinds::OutputSize>();
    state.control = pipeline.raster.control;
    state.control.set<RasterControl::FromIndirectCommands>();
    state.front = faceOf(pipeline.raster.front);
    state.back = faceOf(pipeline.raster.back);
    state.depthClamp = pipeline.primitives.depthClamp;
    state.primitives = pipeline.primitives.control;
    state.flush = pipeline.raster.flush;
    // The raster state is also kept unaltered, next to the primitive state above, in which control
    // and faces were changed.
    record.raster = pipeline.raster;
    record.flags.set<Record::Flags::Rasterizes>(pipeline.isRasterizationEnabled);
    // Without a vertex variant the vertex branch and launch words stay at their defaults.
    if (pipeline.vertex.variant) addVertices(record, pipeline);
    if (pipeline.isRasterizationEnabled && pipeline.fragment.variant) {
        addFragments(record, pipeline);
    }
    addOpenTargets(record, pipeline);

    const auto fragment = pipeline.fragment.linked.indirectWords(),
               vertex = pipeline.vertex.linked.indirectWords(),
               object = pipeline.object.linked.indirectWords(),
               mesh = pipeline.mesh.linked.indirectWords();
    // The first word of each stage goes to links and the second to constructors, in the same order
    // in both: fragment, vertex, object, mesh. Whoever reads one array by stage can use the same
    // index for the other.
    record.links = {fragment.words[0], vertex.words[0], object.words[0], mesh.words[0]};
    record.constructors = {fragment.words[1], vertex.words[1], object.words[1], mesh.words[1]};
    return record;
}

// ---- All

std::unique_ptr<const IndirectPipeline> IndirectPipeline::make(Device& device, const void* record,
                                                               std::size_t bytes,
                                                               std::uint64_t resourceIndex) {
    auto indirect = std::make_unique<IndirectPipeline>();
    // The bytes are copied, so the caller may discard its record afterwards.
    indirect->_memory = HeapBuffer(device.heaps->indirectCode, bytes);
    std::memcpy(indirect->_memory.cpuAddress(), record, bytes);
    indirect->_slot = device.pools->pipelines.allocate(1, resourceIndex);
    // Without a slot nothing is published, and the memory goes with the object that is dropped
    // here.
    if (!indirect->_slot) return nullptr;
    // The address is entered last, when the record is already complete in memory, so the slot does
    // not lead to unfinished contents.
    device.pools->pipelines.write(indirect->resourceIndex(), indirect->gpuAddress());
    return indirect;
}

// Includes the offset of the code window, so this is the address to publish, not the plain one of
// the buffer.
std::uint64_t IndirectPipeline::gpuAddress() const { return _memory.gpuAddress() + codeWindow; }

}  // namespace Zarn
