#include "driver/indirect/command_buffer.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/resource_usage.h"
#include "driver/hardware/stream_address.h"
#include "driver/indirect/compute_command.h"
#include "driver/indirect/render_command.h"
#include "driver/indirect/state_load_program.h"
#include "driver/programs/state_load_encoder.h"
#include "platform/runtime/settings.h"

namespace Zarn {
namespace {

using namespace IndirectExecutionCommonGen4;

constexpr std::uint32_t addressBytes = sizeof(std::uint64_t), strideBytes = sizeof(std::uint32_t);
constexpr std::uint64_t stateLoadAlignment = 64;

/// Gives each section its place behind the one before.
struct SectionPlan {
    const std::uint64_t commandCount;
    std::uint64_t end;

    IndirectSection add(bool present, std::uint64_t recordBytes, std::uint64_t alignment = 1) {
        if (!present) return {};
        end = alignUp(end, alignment);
        const IndirectSection section{std::uint32_t(end), std::uint32_t(recordBytes)};
        end += commandCount * recordBytes;
        return section;
    }
};

IndirectBufferFlags bufferFlags(const TLQIndirectCommandBufferDescriptor& descriptor) {
    const bool hasStrides = descriptor.supportDynamicAttributeStride && !descriptor.inheritBuffers;
    return IndirectBufferFlags{}
        .set<IndirectBufferFlags::InheritsPipeline>(descriptor.inheritPipelineState)
        .set<IndirectBufferFlags::InheritsBuffers>(descriptor.inheritBuffers)
        .set<IndirectBufferFlags::AttributeStrides>(hasStrides);
}

/// Where a state-load program branches to the pipeline's: behind the addresses that it hands over.
std::uint32_t branchOffset(std::size_t addresses, bool saysLocalMemory) {
    return std::uint32_t(2 * sizeof(TemporaryConstant) * addresses +
                         sizeof IndirectStateLoad::branchEnd +
                         (saysLocalMemory ? sizeof(LocalMemoryWords) : 0));
}

void writeStateLoad(std::uint8_t* destination, const CommandProgram& program) {
    fillMemory(destination, IndirectStateLoad::size, commandPadding);
    emitABIStateLoadProgram(program, destination);
}

}  // namespace

// ---- Compute commands

IndirectComputeCommandBufferGen4::IndirectComputeCommandBufferGen4(
    const TLQIndirectCommandBufferDescriptor& descriptor, std::uint32_t commandCount) {
    header.flags = bufferFlags(descriptor).set<IndirectBufferFlags::Compute>();
    header.commandCount = commandCount;
    header.commandTypes = std::uint32_t(descriptor.commandTypes);
    const bool ownPipeline = !descriptor.inheritPipelineState;
    const bool ownBuffers = !descriptor.inheritBuffers;
    const bool strides = header.flags.get<IndirectBufferFlags::AttributeStrides>();
    if (ownBuffers) header.bufferCount = std::uint32_t(descriptor.maxKernelBufferBindCount);
    if (ownPipeline) header.branchOffset = branchOffset(2 + ownBuffers + strides, true);

    SectionPlan plan{commandCount, sizeof header};
    header.slots = plan.add(true, sizeof(IndirectComputeSlot));
    plan.end += 8;  // the return word
    header.buffers = plan.add(true, std::uint64_t(header.bufferCount) * addressBytes);
    header.arguments = plan.add(true, sizeof(IndirectDispatchArguments));
    header.pipelineWords = plan.add(ownPipeline, sizeof(IndirectPipelineWords));
    header.attributeStrides =
        plan.add(strides, std::uint64_t(header.bufferCount) * strideBytes, addressBytes);
    header.stateLoads = plan.add(true, IndirectStateLoad::size, stateLoadAlignment);
    header.threadgroupMemory = plan.add(true, sizeof(IndirectThreadgroupMemory));
    header.pipelines = ownPipeline ? plan.add(true, addressBytes) : IndirectSection{0, 0};
    header.sizes = plan.add(true, sizeof(IndirectDispatchSize));
    header.kinds = plan.add(true, sizeof(IndirectDispatchKind));

    constexpr std::uint64_t leastBytes = 620;
    _contentsSize =
        std::max(leastBytes + header.slots.stride * std::uint64_t(commandCount), plan.end);
}

void IndirectComputeCommandBufferGen4::initialize(const IndirectCommandMemory& newMemory) {
    memory = newMemory;
    std::memcpy(memory.cpuAddress, &header, sizeof header);
    for (std::uint64_t i = 0; i < header.commandCount; ++i) writeStateLoad(i);
    resetCommands(0, header.commandCount);
    constexpr ComputeReturn end;
    std::memcpy(memory.record(header.slots, header.commandCount), &end, sizeof end);
}

void IndirectComputeCommandBufferGen4::writeStateLoad(std::uint64_t command) const {
    const bool ownBuffers = !header.flags.get<IndirectBufferFlags::InheritsBuffers>();
    Zarn::writeStateLoad(
        memory.record(header.stateLoads, command),
        {.tables = {.buffers = ownBuffers ? memory.address(header.buffers, command) : 0,
                    .arguments = memory.address(header.arguments, command),
                    .pipeline = memory.address(header.pipelineWords, command),
                    .attributeStrides = memory.address(header.attributeStrides, command)},
         .localMemory = ESLInstructionEncoderGen2_3::SpecLM()});
}

void IndirectComputeCommandBufferGen4::resetCommands(std::uint64_t first,
                                                     std::uint64_t count) const {
    for (auto command = first; command < first + count; ++command) {
        std::memset(memory.record(header.buffers, command), 0, header.buffers.stride);
        const auto self = memory.address(header.arguments, command);
        const auto size = memory.address(header.sizes, command);
        memory.at<IndirectDispatchArguments>(header.arguments, command) = {
            .size = size,
            .threadsPerThreadgroup = size + offsetof(IndirectDispatchSize, threadsPerThreadgroup),
            .region = self + offsetof(IndirectDispatchArguments, stageInRegion),
            .self = self};
        memory.at<IndirectThreadgroupMemory>(header.threadgroupMemory, command) = {};
        if (!header.flags.get<IndirectBufferFlags::InheritsPipeline>()) {
            memory.at<IndirectPipelineWords>(header.pipelineWords, command) = {};
            memory.at<std::uint64_t>(header.pipelines, command) = noPipeline;
        }
        auto& slot = memory.at<IndirectComputeSlot>(header.slots, command);
        slot = {};
        slot.launch.program.set<LaunchProgram::IndirectCommand>().set<LaunchProgram::Address>(
            memory.address(header.stateLoads, command));
    }
}

// ---- Render commands

namespace {

constexpr std::uint64_t indexedDraws = TLQIndirectCommandTypeDrawIndexed,
                        patchDraws = TLQIndirectCommandTypeDrawPatches |
                                     TLQIndirectCommandTypeDrawIndexedPatches,
                        draws = TLQIndirectCommandTypeDraw | indexedDraws | patchDraws,
                        meshDraws = TLQIndirectCommandTypeDrawMeshThreadgroups |
                                    TLQIndirectCommandTypeDrawMeshThreads,
                        dispatches = TLQIndirectCommandTypeDispatchThreadgroups |
                                     TLQIndirectCommandTypeDispatchThreads;

IndirectOwnStates ownStates(const TLQIndirectCommandBufferDescriptor& descriptor) {
    using S = IndirectOwnStates;
    return S{}
        .set<S::DepthStencilState>(!descriptor.inheritDepthStencilState)
        .set<S::DepthBias>(!descriptor.inheritDepthBias)
        .set<S::DepthTestBounds>(!descriptor.inheritDepthTestBounds)
        .set<S::DepthClipMode>(!descriptor.inheritDepthClipMode)
        .set<S::CullMode>(!descriptor.inheritCullMode)
        .set<S::StencilReferenceValues>(!descriptor.inheritStencilReferenceValues)
        .set<S::FrontFacingWinding>(!descriptor.inheritFrontFacingWinding)
        .set<S::TriangleFillMode>(!descriptor.inheritTriangleFillMode)
        .set<S::BlendColor>(!descriptor.inheritBlendColor)
        .set<S::ScissorRects>(!descriptor.inheritScissorRects)
        .set<S::Viewports>(!descriptor.inheritViewports);
}

}  // namespace

IndirectRenderCommandBufferGen4::IndirectRenderCommandBufferGen4(
    const TLQIndirectCommandBufferDescriptor& descriptor, std::uint32_t commandCount,
    std::uint32_t tilingSaveBlocks) {
    const auto types = descriptor.commandTypes;
    header.flags = bufferFlags(descriptor);
    header.commandCount = commandCount;
    header.kinds.set<IndirectRenderKinds::InheritsPipeline>(descriptor.inheritPipelineState)
        .set<IndirectRenderKinds::Patches>((types & patchDraws) != 0)
        .set<IndirectRenderKinds::Draws>((types & draws) != 0)
        .set<IndirectRenderKinds::Meshes>((types & meshDraws) != 0);
    if (!descriptor.inheritBuffers) {
        header.vertexBufferCount = std::uint32_t(descriptor.maxVertexBufferBindCount);
        header.fragmentBufferCount = std::uint32_t(descriptor.maxFragmentBufferBindCount);
        header.objectBufferCount = std::uint32_t(descriptor.maxObjectBufferBindCount);
        header.meshBufferCount = std::uint32_t(descriptor.maxMeshBufferBindCount);
    }
    header.ownStates = ownStates(descriptor);
    header.scissorRectCount = std::uint8_t(descriptor.maxScissorRectCount);
    header.viewportCount = std::uint8_t(descriptor.maxViewportCount);
    planStreams(types);
    const std::uint64_t leastBytes = std::uint64_t(tilingSaveBlocks) << 8 | 0x80;
    _contentsSize = std::max(leastBytes, planSections());
}

/// How long the parts of a command's stream are, and what depends on the kinds of its draws.
void IndirectRenderCommandBufferGen4::planStreams(std::uint64_t types) {
    const bool inherits = header.flags.get<IndirectBufferFlags::InheritsPipeline>();
    const bool ownBuffers = !header.flags.get<IndirectBufferFlags::InheritsBuffers>();
    const bool strides = header.flags.get<IndirectBufferFlags::AttributeStrides>();
    std::uint32_t launch = 0, draw = 0;
    if (types & draws) launch = inherits ? 8 : 20;
    if (types & indexedDraws) launch = inherits ? 16 : 28;
    if (types & patchDraws) launch = inherits ? 16 : 40;
    if (types & TLQIndirectCommandTypeDraw) draw = 16;
    if (types & indexedDraws) draw = 24;
    if (types & patchDraws) draw = 32;
    header.readerValue = inherits ? 92 : 104;
    if (types & draws) header.vertexReaderValue = header.readerValue;
    if (types & meshDraws) {
        launch = std::max(launch, 1u);
        draw = std::max(draw, 1u);
        header.objectReaderValue = header.meshReaderValue = header.readerValue;
        header.objectThreadgroupCount = IndirectRenderHeader::objectThreadgroupBuffers;
    }
    header.drawOffset = header.launchOffset + launch;
    header.endOffset = header.drawOffset + draw;

    if (inherits) return;
    header.fragmentBranchOffset = branchOffset(2 + ownBuffers, false);
    if (types & draws) header.vertexBranchOffset = branchOffset(2 + ownBuffers + strides, false);
    if (types & meshDraws) {
        header.objectBranchOffset = branchOffset(3 + ownBuffers, true);
        header.meshBranchOffset = branchOffset(2 + ownBuffers, false);
    }
}

/// Answers the end of the last one.
std::uint64_t IndirectRenderCommandBufferGen4::planSections() {
    using Bytes = IndirectRenderBytes;
    using Kinds = IndirectRenderKinds;
    const bool inherits = header.flags.get<IndirectBufferFlags::InheritsPipeline>();
    const bool strides = header.flags.get<IndirectBufferFlags::AttributeStrides>();
    const bool hasDraws = header.kinds.get<Kinds::Draws>();
    const bool hasMeshes = header.kinds.get<Kinds::Meshes>();
    const auto streamBytes = header.endOffset + std::uint32_t(sizeof(RenderBarrier));

    SectionPlan plan{header.commandCount, sizeof header};
    header.streams = plan.add(true, streamBytes);
    plan.end += streamBytes;  // one more, which returns
    header.states =
        plan.add(true, inherits ? sizeof(IndirectInheritedState) : sizeof(IndirectPipelineState));

    plan.end = alignUp(plan.end, stateLoadAlignment);
    header.fragmentStateLoads = plan.add(true, IndirectStateLoad::size);
    header.vertexStateLoads = plan.add(hasDraws, IndirectStateLoad::size);
    header.objectStateLoads = plan.add(hasMeshes, IndirectStateLoad::size);
    header.meshStateLoads = plan.add(hasMeshes, IndirectStateLoad::size);

    const auto addTable = [&](bool present, std::uint64_t buffers) {
        const bool inheritsBuffers = header.flags.get<IndirectBufferFlags::InheritsBuffers>();
        return inheritsBuffers ? IndirectSection{0, 0} : plan.add(present, buffers * addressBytes);
    };
    header.vertexBuffers = addTable(hasDraws, header.vertexBufferCount);
    header.objectBuffers = addTable(hasMeshes, header.objectBufferCount);
    header.meshBuffers = addTable(hasMeshes, header.meshBufferCount);
    header.fragmentBuffers = addTable(true, header.fragmentBufferCount);

    header.vertexArguments = plan.add(hasDraws, sizeof(IndirectStageArguments));
    header.vertexPipelines = plan.add(hasDraws && !inherits, Bytes::pipelineWords);
    header.objectArguments = plan.add(hasMeshes, sizeof(IndirectStageArguments));
    header.meshArguments = plan.add(hasMeshes, sizeof(IndirectStageArguments));
    header.objectPipelines = plan.add(hasMeshes && !inherits, Bytes::pipelineWords);
    header.meshPipelines = plan.add(hasMeshes && !inherits, Bytes::pipelineWords);
    header.fragmentArguments = plan.add(true, sizeof(IndirectStageArguments));
    header.fragmentPipelines = plan.add(!inherits, Bytes::pipelineWords);

    header.drawBases = plan.add(hasDraws, sizeof(IndirectDrawBase));
    header.meshSizes = plan.add(hasMeshes, sizeof(IndirectMeshSize));
    header.attributeStrides =
        plan.add(strides, std::uint64_t(header.vertexBufferCount) * strideBytes, addressBytes);
    header.patches = plan.add(header.kinds.get<Kinds::Patches>(), sizeof(IndirectPatch));
    header.pipelines = plan.add(true, Bytes::pipeline);
    constexpr auto threadgroupBuffers = IndirectRenderHeader::objectThreadgroupBuffers;
    header.objectThreadgroupLengths = plan.add(hasMeshes, 4 + 4 * threadgroupBuffers);
    header.objectThreadgroupOffsets = plan.add(hasMeshes, 4 * threadgroupBuffers);
    return plan.end;
}

void IndirectRenderCommandBufferGen4::initialize(const IndirectCommandMemory& newMemory) {
    memory = newMemory;
    std::memcpy(memory.cpuAddress, &header, sizeof header);
    fillMemory(memory.record(header.streams, 0),
               std::uint64_t(header.streams.stride) * header.commandCount, RenderBarrier{});
    const auto end = renderBarriers::callEnd;
    std::memcpy(memory.record(header.streams, header.commandCount), &end, sizeof end);

    const bool ownPipeline = !header.flags.get<IndirectBufferFlags::InheritsPipeline>();
    for (std::uint64_t command = 0; command < header.commandCount; ++command) {
        writeStateLoads(command);
        if (ownPipeline) {
            constexpr auto front = offsetof(IndirectPipelineState, primitive);
            const IndirectPrimitiveState state;
            std::memcpy(memory.record(header.states, command) + front, &state, sizeof state);
        }
        for (const auto& arguments : {header.vertexArguments, header.objectArguments,
                                      header.meshArguments, header.fragmentArguments}) {
            const auto self = memory.address(arguments, command);
            if (self == 0) continue;
            std::memcpy(memory.record(arguments, command) + offsetof(IndirectStageArguments, self),
                        &self, sizeof self);
        }
    }
}

void IndirectRenderCommandBufferGen4::writeStateLoads(std::uint64_t command) const {
    const struct {
        IndirectSection program, buffers, arguments, pipelines;
        IndirectSection threadgroupOffsets = {}, attributeStrides = {};
        bool saysLocalMemory = false;
    } stages[] = {
        {header.vertexStateLoads,
         header.vertexBuffers,
         header.vertexArguments,
         header.vertexPipelines,
         {},
         header.attributeStrides},
        {header.objectStateLoads,
         header.objectBuffers,
         header.objectArguments,
         header.objectPipelines,
         header.objectThreadgroupOffsets,
         {},
         true},
        {header.meshStateLoads, header.meshBuffers, header.meshArguments, header.meshPipelines},
        {header.fragmentStateLoads, header.fragmentBuffers, header.fragmentArguments,
         header.fragmentPipelines},
    };
    const bool inherits = header.flags.get<IndirectBufferFlags::InheritsPipeline>();
    for (const auto& stage : stages) {
        if (stage.program == IndirectSection{}) continue;
        CommandProgram program{
            .abi = inherits ? ABI::inheritedProgram : ABI::program,
            .tables = {.buffers = memory.address(stage.buffers, command),
                       .arguments = memory.address(stage.arguments, command),
                       .pipeline = memory.address(stage.pipelines, command),
                       .threadgroupOffsets = memory.address(stage.threadgroupOffsets, command),
                       .attributeStrides = memory.address(stage.attributeStrides, command)}};
        if (stage.saysLocalMemory) program.localMemory = ESLInstructionEncoderGen2_3::SpecLM();
        writeStateLoad(memory.record(stage.program, command), program);
    }
}

void IndirectRenderCommandBufferGen4::resetCommands(std::uint64_t first,
                                                    std::uint64_t count) const {
    fillMemory(memory.record(header.streams, first), header.streams.stride * count,
               RenderBarrier{});
    for (const auto& section : {header.fragmentBuffers, header.vertexBuffers, header.pipelines}) {
        if (section == IndirectSection{}) continue;
        std::memset(memory.record(section, first), 0, section.stride * count);
    }
}

// ---- The object

namespace {

/// Sizes could overflow otherwise. Programs bind far fewer.
bool hasSaneBindCounts(const TLQIndirectCommandBufferDescriptor& descriptor) {
    constexpr std::uint64_t most = 0xFFFF;
    return descriptor.maxKernelBufferBindCount <= most &&
           descriptor.maxVertexBufferBindCount <= most &&
           descriptor.maxFragmentBufferBindCount <= most &&
           descriptor.maxObjectBufferBindCount <= most && descriptor.maxMeshBufferBindCount <= most;
}

}  // namespace
}  // namespace Zarn

bool ZarnFenworFamilyIndirectCommandBuffer::initWithDevice(
    ZarnFenworFamilyDevice* device, TLQIndirectCommandBufferDescriptor* descriptor,
    std::uint64_t maxCommandCount, std::uint64_t options) {
    // Records name their places in 32 bits.
    constexpr std::uint64_t most = std::numeric_limits<std::uint32_t>::max();
    const auto refuse = [] {
        TLQReportFailure(0, "newIndirectCommandBuffer",
                         "There is no room for so many commands or bindings");
        return false;
    };
    if (!descriptor) return false;
    if (maxCommandCount > most || !Zarn::hasSaneBindCounts(*descriptor)) return refuse();
    const auto size = Zarn::roundUp(
        planCommands(*device, *descriptor, std::uint32_t(maxCommandCount)), platform::pageSize);
    if (size > most) return refuse();

    const bool executable = !(options & TLQResourceOptionsNotExecutable);
    constexpr std::uint64_t programs = 0x48000000;  // what the kernel is told of such memory
    const auto arguments = GantrelResourceArgs::request(size, executable ? programs : 0);
    _buffer = platform::make<ZarnFenworFamilyBuffer>();
    // The CPU writes the commands, whatever the storage mode.
    options =
        (options | TLQResourceOptionsMapForCPU) & ~std::uint64_t(TLQResourceOptionsNoCPUMapping);
    if (!_buffer->initWithDevice(device, size, 1, 0, options, true, arguments) ||
        !initWithBuffer(_buffer.get(), descriptor, maxCommandCount)) {
        return false;
    }
    writeCommands(executable);
    auto& pool = device->impl()->pools->indirectCommandBuffers;
    _slot = pool.allocate(1, descriptor->resourceIndex);
    pool.write(_slot.index(), _res.gpuAddress);
    return bool(_slot);
}

/// Answers how many bytes they take.
std::uint64_t ZarnFenworFamilyIndirectCommandBuffer::planCommands(
    ZarnFenworFamilyDevice& device, const TLQIndirectCommandBufferDescriptor& descriptor,
    std::uint32_t count) {
    using Zarn::TelemetryFeature;
    device.telemetry().use(TelemetryFeature::IndirectCommandBuffer);
    if (descriptor.commandTypes & Zarn::dispatches) {
        return _impl.emplace<Zarn::IndirectComputeCommandBufferGen4>(descriptor, count)
            .contentsSize();
    }
    const auto blocks = device.impl()->coreConfiguration.tilingSaveBlocks;
    const auto& commands =
        _impl.emplace<Zarn::IndirectRenderCommandBufferGen4>(descriptor, count, blocks);
    if (commands.header.ownStates.raw() != 0) {
        device.telemetry().use(TelemetryFeature::ExtendedIndirectCommandBufferInheritance);
    }
    return commands.contentsSize();
}

void ZarnFenworFamilyIndirectCommandBuffer::writeCommands(bool executable) {
    // Each execution changes the commands. No application can order what it does not know of.
    auto& record = _buffer->_res;
    record.info.usage = _res.info.usage = Zarn::resourceUsageInternal;
    if (executable) record.gpuAddress += Zarn::codeWindow;
    _res.gpuAddress = record.gpuAddress;
    _res.cpuAddress = record.cpuAddress;
    _res.lengthWord.set<GantrelResourceLength::Length>(_buffer->length());
    const Zarn::IndirectCommandMemory memory{record.virtualAddress, record.gpuAddress};
    std::visit(
        [&](auto& commands) {
            if constexpr (requires { commands.initialize(memory); }) commands.initialize(memory);
        },
        _impl);
}

bool ZarnFenworFamilyIndirectCommandBuffer::takesCommandsOf(
    const ZarnFenworFamilyIndirectCommandBuffer& other) const {
    if (const auto* commands = computeCommands(); commands && other.computeCommands()) {
        const auto &a = commands->header, &b = other.computeCommands()->header;
        return a.flags == b.flags && a.bufferCount == b.bufferCount;
    }
    if (const auto* commands = renderCommands(); commands && other.renderCommands()) {
        const auto &a = commands->header, &b = other.renderCommands()->header;
        return a.flags == b.flags && a.kinds == b.kinds && a.ownStates == b.ownStates &&
               a.vertexBufferCount == b.vertexBufferCount &&
               a.fragmentBufferCount == b.fragmentBufferCount &&
               a.objectBufferCount == b.objectBufferCount &&
               a.meshBufferCount == b.meshBufferCount && a.endOffset == b.endOffset;
    }
    return false;
}

void ZarnFenworFamilyIndirectCommandBuffer::resetWithRange(TLQRange range) {
    const auto first = std::min(range.location, size());
    const auto count = std::min(range.length, size() - first);
    if (const auto* commands = computeCommands()) commands->resetCommands(first, count);
    if (const auto* commands = renderCommands()) commands->resetCommands(first, count);
}

Ref<GantrelTellanIndirectComputeCommand>
ZarnFenworFamilyIndirectCommandBuffer::indirectComputeCommandAtIndex(std::uint64_t index) {
    if (!computeCommands() || index >= size()) return nullptr;
    return platform::make<ZarnFenworFamilyIndirectComputeCommand>(*this, std::uint32_t(index));
}

Ref<GantrelTellanIndirectRenderCommand>
ZarnFenworFamilyIndirectCommandBuffer::indirectRenderCommandAtIndex(std::uint64_t index) {
    if (!renderCommands() || index >= size()) return nullptr;
    return platform::make<ZarnFenworFamilyIndirectRenderCommand>(*this, std::uint32_t(index));
}
