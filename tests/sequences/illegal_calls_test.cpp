/// Calls that make no sense, over all encoders of both versions of the API: after the end, with
/// slots and ranges that do not exist, without objects. Nothing may crash or hang, and nothing may
/// touch what was not named. The sanitizers see more of it.
///
/// `SEED` chooses other calls than the usual ones, `ROUNDS` how many command buffers there are.
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <functional>
#include <thread>

#include "host/programs/texture_programs.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gpu/arena.h"
#include "platform/runtime/settings.h"
#include "tests/sequences/any_arguments.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

template <class Encoder>
using Calls = std::vector<void (*)(Encoder&, AnyArguments&)>;

#define CALL(...) [](E& e, [[maybe_unused]] AnyArguments& a) { (void)e.__VA_ARGS__; }
#define ALL(draw) a.array(&AnyArguments::draw)

// ---- What each encoder can be asked for

template <class E>
void addCopies(Calls<E>& calls) {
    const Calls<E> copies{
        CALL(copyFromBuffer(a.buffer(), a.number(), a.buffer(), a.number(), a.number())),
        CALL(copyFromBuffer(a.buffer(), a.number(), a.number(), a.number(), a.size(), a.texture(),
                            a.little(), a.little(), a.origin())),
        CALL(copyFromBuffer(a.buffer(), 0, 256, 8192, {4, 4, 1}, a.texture(), 0, a.little(),
                            a.origin(), a.below(8))),
        CALL(copyFromTexture(a.texture(), a.little(), a.little(), a.origin(), a.size(), a.buffer(),
                             a.number(), a.number(), a.number(), a.below(8))),
        CALL(copyFromTexture(a.texture(), a.little(), a.little(), a.origin(), a.size(), a.texture(),
                             a.little(), a.little(), a.origin())),
        CALL(copyFromTexture(a.texture(), a.little(), a.little(), a.texture(), a.little(),
                             a.little(), a.number(), a.number())),
        CALL(copyFromTexture(a.texture(), a.texture())),
        CALL(copyFromTensor(a.perhaps(&Objects::tensor), a.slice(), a.perhaps(&Objects::tensor),
                            a.slice())),
        CALL(fillBuffer(a.buffer(), {a.number(), a.number()}, 1)),
        CALL(fillBufferPattern4(a.buffer(), {a.number(), a.number()}, 1)),
        CALL(fillTexture(a.texture(), a.little(), a.little(), a.region(), a.bytes(), a.below(20))),
        CALL(generateMipmapsForTexture(a.texture())),
        CALL(optimizeContentsForGPUAccess(a.texture())),
        CALL(optimizeContentsForGPUAccess(a.texture(), a.little(), a.little())),
        CALL(optimizeContentsForCPUAccess(a.texture())),
        CALL(optimizeContentsForCPUAccess(a.texture(), a.little(), a.little())),
        CALL(resetCommandsInBuffer(a.commands(), a.range())),
        CALL(copyIndirectCommandBuffer(a.commands(), a.range(), a.commands(), a.little())),
        CALL(optimizeIndirectCommandBuffer(a.commands(), a.range())),
    };
    calls.insert(calls.end(), copies.begin(), copies.end());
}

template <class E>
void addMappings(Calls<E>& calls) {
    const Calls<E> mappings{
        CALL(updateTextureMapping(a.texture(), a.little(), a.region(), a.little(), a.little())),
        CALL(updateTextureMapping(a.texture(), a.little(), a.buffer(), a.number())),
        CALL(moveTextureMappingsFromTexture(a.texture(), a.little(), a.little(), a.origin(),
                                            a.size(), a.texture(), a.little(), a.little(),
                                            a.origin())),
        CALL(updateFence(a.perhaps(&Objects::fence))),
        CALL(waitForFence(a.perhaps(&Objects::fence))),
        CALL(barrierAfterQueueStages(a.number(), a.number())),
    };
    calls.insert(calls.end(), mappings.begin(), mappings.end());
}

Calls<GantrelTellanBlitCommandEncoder> blitCalls() {
    using E = GantrelTellanBlitCommandEncoder;
    Calls<E> calls{
        CALL(getTextureAccessCounters(a.texture(), a.region(), a.little(), a.little(), a.once(2),
                                      a.buffer(), a.number())),
        CALL(resetTextureAccessCounters(a.texture(), a.region(), a.little(), a.little())),
        CALL(invalidateCompressedTexture(a.texture())),
        CALL(invalidateCompressedTexture(a.texture(), a.little(), a.little())),
        CALL(optimizeContentsForTexture(a.texture(), a.little(), a.little())),
        CALL(optimizeContentsForTexture(a.texture(), a.little(), a.little(), a.little(),
                                        a.little())),
        CALL(synchronizeResource(a.resource())),
        CALL(synchronizeTexture(a.texture(), a.number(), a.number())),
        CALL(setTLQCounterSampleLocationWithBuffer(a.perhaps(&Objects::samples), a.number(),
                                                   a.number())),
        CALL(resolveCounters(a.perhaps(&Objects::samples), a.range(), a.buffer(), a.number())),
        CALL(filterCounterRangeWithFirstBatch(1, 2, 3)),
        CALL(commandBatchIdOffset()),
    };
    addCopies(calls);
    addMappings(calls);
    return calls;
}

Calls<GantrelTellanResourceStateCommandEncoder> resourceStateCalls() {
    using E = GantrelTellanResourceStateCommandEncoder;
    Calls<E> calls{CALL(updateTextureMapping(a.texture(), a.little(), a.region(), a.little(),
                                             a.little(), a.perhaps(&Objects::heap), a.number()))};
    addMappings(calls);
    return calls;
}

/// What encoders bind to a stage; the name of the stage stands in the middle of the methods' names.
#define BINDINGS(Stage)                                                              \
    CALL(set##Stage##Buffer(a.buffer(), a.number(), a.number())),                    \
        CALL(set##Stage##Buffer(a.buffer(), a.number(), a.below(80))),               \
        CALL(set##Stage##Buffers(ALL(buffer), a.numbers(), a.range())),              \
        CALL(set##Stage##BufferOffset(a.number(), a.number())),                      \
        CALL(set##Stage##Bytes(a.bytes(), a.byteCount(), a.number())),               \
        CALL(set##Stage##VisibleFunctionTable(nullptr, a.number())),                 \
        CALL(set##Stage##AccelerationStructure(nullptr, a.number())),                \
        CALL(set##Stage##Texture(a.texture(), a.number())),                          \
        CALL(set##Stage##Textures(ALL(texture), a.range())),                         \
        CALL(set##Stage##SamplerState(a.sampler(), a.number())),                     \
        CALL(set##Stage##SamplerState(a.sampler(), a.real(), a.real(), a.number())), \
        CALL(set##Stage##SamplerStates(ALL(sampler), a.range())),                    \
        CALL(set##Stage##SamplerStates(ALL(sampler), a.reals(), a.reals(), a.range()))

Calls<GantrelTellanComputeCommandEncoder> computeCalls() {
    using E = GantrelTellanComputeCommandEncoder;
    return {
        BINDINGS(),
        CALL(dispatchType()),
        CALL(setComputePipelineState(a.kernel())),
        CALL(dispatchThreadgroups(a.size(), a.threads())),
        CALL(dispatchThreads(a.size(), a.threads())),
        CALL(dispatchThreadgroupsWithIndirectBuffer(a.buffer(), a.number(), a.threads())),
        CALL(dispatchThreadsWithIndirectBuffer(a.buffer(), a.number())),
        CALL(executeCommandsInBuffer(a.commands(), a.range())),
        CALL(executeCommandsInBuffer(a.commands(), a.buffer(), a.number())),
        CALL(setToolsDispatchBufferSPI(a.address(), std::int32_t(a.number()))),
        CALL(setToolsDispatchBufferSPI(a.address(), std::int32_t(-a.number()))),
        CALL(setThreadgroupMemoryLength(a.number(), a.number())),
        CALL(setImageblockWidth(a.number(), a.number())),
        CALL(setStageInRegion(a.region())),
        CALL(setStageInRegionWithIndirectBuffer(a.buffer(), a.number())),
        CALL(enableNullBufferBinds(true)),
        CALL(useResource(a.resource(), a.number())),
        CALL(useResources(ALL(resource), a.below(a.most), a.number())),
        CALL(useHeap(a.perhaps(&Objects::heap))),
        CALL(useResidencySet(a.perhaps(&Objects::residencySet))),
        CALL(updateFence(a.perhaps(&Objects::fence))),
        CALL(waitForFence(a.perhaps(&Objects::fence))),
        CALL(memoryBarrierWithScope(a.number())),
        CALL(memoryBarrierWithResources(ALL(resource), a.below(a.most))),
        CALL(barrierAfterQueueStages(a.number(), a.number())),
        CALL(dispatchWaitFlush()),
        CALL(insertCompressedTextureReinterpretationFlush()),
        CALL(insertSplit()),
        CALL(setTLQCounterSampleLocationWithBuffer(a.perhaps(&Objects::samples), a.number(),
                                                   a.number())),
        CALL(filterCounterRangeWithFirstBatch(1, 2, 3)),
        CALL(setSubstream(std::uint32_t(a.number()))),
        CALL(signalProgress(std::uint32_t(a.number()))),
        CALL(waitForProgress(std::uint32_t(a.number()))),
        CALL(beginVirtualSubstream()),
        CALL(nextVirtualSubstream()),
        CALL(endVirtualSubstream()),
        CALL(waitForVirtualSubstream(std::uint32_t(a.number()))),
        CALL(encodeStartIf(a.buffer(), a.number(), a.little(), 0)),
        CALL(encodeStartElse()),
        CALL(encodeEndIf()),
        CALL(encodeStartWhile(a.buffer(), a.number(), TLQCompareFunctionNever, 0)),  // loops end
        CALL(encodeEndWhile()),
        CALL(encodeStartDoWhile()),
        CALL(encodeEndDoWhile(a.buffer(), a.number(), TLQCompareFunctionNever, 0)),
    };
}

template <class E>
void addRenderCommands(Calls<E>& calls) {
    const Calls<E> common{
        CALL(setRenderPipelineState(a.shape())),
        CALL(drawPrimitives(a.below(6), a.number(), a.number())),
        CALL(drawPrimitives(a.below(6), a.number(), a.number(), a.number(), a.number())),
        CALL(drawMeshThreadgroups(a.size(), a.threads(), a.threads())),
        CALL(drawMeshThreads(a.size(), a.threads(), a.threads())),
        CALL(dispatchThreadsPerTile(a.threads())),
        CALL(executeCommandsInBuffer(a.commands(), a.range())),
        CALL(setViewport({a.real(), a.real(), a.real(), a.real(), a.real(), a.real()})),
        CALL(setViewports(std::array<TLQViewport, 16>().data(), a.number())),
        CALL(setScissorRect({a.number(), a.number(), a.number(), a.number()})),
        CALL(setScissorRects(std::array<TLQScissorRect, 16>().data(), a.number())),
        CALL(setCullMode(a.number())),
        CALL(setFrontFacingWinding(a.number())),
        CALL(setDepthClipMode(a.number())),
        CALL(setDepthBias(a.real(), a.real(), a.real())),
        CALL(setDepthTestMinBound(a.real(), a.real())),
        CALL(setTriangleFillMode(a.number())),
        CALL(setLineWidth(a.real())),
        CALL(setDepthStencilState(a.perhaps(&Objects::depthStencil))),
        CALL(setStencilReferenceValue(std::uint32_t(a.number()))),
        CALL(setBlendColorRed(a.real(), a.real(), a.real(), a.real())),
        CALL(setVisibilityResultMode(a.below(4), a.number())),
        CALL(setVertexAmplificationMode(a.below(3), a.number())),
        CALL(setVertexAmplificationCount(a.number(), nullptr)),
        CALL(setColorAttachmentMap(nullptr)),
        CALL(setThreadgroupMemoryLength(a.number(), a.number(), a.number())),
        CALL(setObjectThreadgroupMemoryLength(a.number(), a.number())),
        CALL(setToolsDispatchBufferSPI(a.address(), a.number(), a.number())),
        CALL(setColorStoreAction(a.number(), a.number())),
        CALL(setDepthStoreAction(a.number())),
        CALL(setStencilStoreAction(a.number())),
        CALL(isMemorylessRender()),
        CALL(tileWidth()),
        CALL(tileHeight()),
        CALL(filterCounterRangeWithFirstBatch(1, 2, 3)),
        CALL(commandBatchIdRangeMin(nullptr, nullptr)),
        CALL(commandBatchIdOffset()),
        CALL(updateFence(a.perhaps(&Objects::fence), a.number())),
        CALL(waitForFence(a.perhaps(&Objects::fence), a.number())),
    };
    calls.insert(calls.end(), common.begin(), common.end());
}

Calls<GantrelTellanRenderCommandEncoder> renderCalls() {
    using E = GantrelTellanRenderCommandEncoder;
    Calls<E> calls{
        BINDINGS(Vertex),
        BINDINGS(Fragment),
        BINDINGS(Tile),
        BINDINGS(Object),
        BINDINGS(Mesh),
        CALL(drawMeshThreadgroupsWithIndirectBuffer(a.buffer(), a.number(), a.threads(),
                                                    a.threads())),
        CALL(drawPrimitivesIndirectBuffer(a.below(6), a.buffer(), a.number())),
        CALL(drawIndexedPrimitives(a.below(6), a.number(), a.below(3), a.buffer(), a.number())),
        CALL(drawIndexedPrimitivesIndirectBuffer(a.below(6), a.below(3), a.buffer(), a.number(),
                                                 a.buffer(), a.number())),
        CALL(executeCommandsInBuffer(a.commands(), a.buffer(), a.number())),
        CALL(setTessellationFactorBuffer(a.buffer(), a.number(), a.number())),
        CALL(setTessellationFactorScale(a.real())),
        CALL(drawPatches(a.number(), a.number(), a.number(), a.buffer(), a.number(), a.number(),
                         a.number())),
        CALL(drawPatches(a.number(), a.buffer(), a.number(), a.buffer(), a.number())),
        CALL(drawIndexedPatches(a.number(), a.number(), a.number(), a.buffer(), a.number(),
                                a.buffer(), a.number(), a.number(), a.number())),
        CALL(drawIndexedPatches(a.number(), a.buffer(), a.number(), a.buffer(), a.number(),
                                a.buffer(), a.number())),
        CALL(setVertexBuffer(a.buffer(), a.number(), a.number(), a.number())),
        CALL(setVertexBuffers(ALL(buffer), a.numbers(), a.numbers(), a.range())),
        CALL(setAlphaTestReferenceValue(a.real())),
        CALL(setPointSize(a.real())),
        CALL(setViewportTransformEnabled(a.once(2))),
        CALL(setProvokingVertexMode(a.number())),
        CALL(setPrimitiveRestartEnabled(a.once(2), a.number())),
        CALL(useResource(a.resource(), a.number())),
        CALL(useResource(a.resource(), a.number(), a.number())),
        CALL(useResources(ALL(resource), a.below(a.most), a.number(), a.number())),
        CALL(useHeap(a.perhaps(&Objects::heap), a.number())),
        CALL(useResidencySet(a.perhaps(&Objects::residencySet))),
        CALL(textureBarrier()),
        CALL(memoryBarrierWithScope(a.number(), a.number(), a.number())),
        CALL(memoryBarrierWithResources(ALL(resource), a.below(a.most), a.number(), a.number())),
        CALL(barrierAfterQueueStages(a.number(), a.number())),
        CALL(insertSplit()),
        CALL(setColorResolveTexture(a.texture(), a.number(), a.number(), a.number(), a.number())),
        CALL(setTLQCounterSampleLocationWithBuffer(a.perhaps(&Objects::samples), a.number(),
                                                   a.number(), a.number(), a.number())),
    };
    addRenderCommands(calls);
    return calls;
}

/// One of its encoders, with some calls of its own. It need not end.
void useOneOf(GantrelTellanParallelRenderCommandEncoder& parallel, AnyArguments& a) {
    const auto encoder = parallel.renderCommandEncoder();
    if (!encoder) return;
    const auto calls = renderCalls();
    for (auto count = a.below(20); count > 0; --count) calls[a.below(calls.size())](*encoder, a);
    if (a.once(2)) encoder->endEncoding();
}

Calls<GantrelTellanParallelRenderCommandEncoder> parallelCalls() {
    using E = GantrelTellanParallelRenderCommandEncoder;
    return {
        useOneOf,
        CALL(renderCommandEncoder()),
        CALL(setColorStoreAction(a.number(), a.number())),
        CALL(setDepthStoreAction(a.number())),
        CALL(setStencilStoreAction(a.number())),
        CALL(isMemorylessRender()),
        CALL(filterCounterRangeWithFirstBatch(1, 2, 3)),
        CALL(barrierAfterQueueStages(a.number(), a.number())),
        CALL(setTLQCounterSampleLocationWithBuffer(a.perhaps(&Objects::samples), a.number(),
                                                   a.number())),
    };
}

Calls<GantrelTellan4RenderCommandEncoder> renderNextCalls() {
    using E = GantrelTellan4RenderCommandEncoder;
    Calls<E> calls{
        CALL(setArgumentTable(a.perhaps(&Objects::table), a.number())),
        CALL(drawPrimitivesIndirectBuffer(a.below(6), a.address())),
        CALL(executeCommandsInBuffer(a.commands(), a.address())),
        CALL(drawIndexedPrimitives(a.below(6), a.number(), a.below(3), a.address(), a.number())),
        CALL(drawIndexedPrimitivesIndirectBuffer(a.below(6), a.below(3), a.address(), a.number(),
                                                 a.address())),
        CALL(drawMeshThreadgroupsWithIndirectBuffer(a.address(), a.threads(), a.threads())),
        CALL(barrierAfterQueueStages(a.number(), a.number(), a.below(4))),
        CALL(barrierAfterStages(a.number(), a.number(), a.below(4))),
        CALL(barrierAfterEncoderStages(a.number(), a.number(), a.below(4))),
        CALL(writeTimestampWithGranularity(a.below(3), a.number(), a.perhaps(&Objects::counters),
                                           a.number())),
        CALL(isMergeable()),
    };
    addRenderCommands(calls);
    return calls;
}

Calls<GantrelTellan4ComputeCommandEncoder> computeNextCalls() {
    using E = GantrelTellan4ComputeCommandEncoder;
    Calls<E> calls{
        CALL(setComputePipelineState(a.kernel())),
        CALL(setArgumentTable(a.perhaps(&Objects::table))),
        CALL(setThreadgroupMemoryLength(a.number(), a.number())),
        CALL(setImageblockWidth(a.number(), a.number())),
        CALL(setToolsDispatchBufferSPI(a.address(), std::int32_t(-a.number()))),
        CALL(useResources(ALL(resource), a.below(a.most), a.number())),
        CALL(fillTexture(a.texture(), a.little(), a.little(), a.region(), TLQClearColor{1, 2, 3, 4},
                         a.number())),
        CALL(dispatchThreadgroups(a.size(), a.threads())),
        CALL(dispatchThreads(a.size(), a.threads())),
        CALL(dispatchThreadgroupsWithIndirectBuffer(a.address(), a.threads())),
        CALL(dispatchThreadsWithIndirectBuffer(a.address())),
        CALL(executeCommandsInBuffer(a.commands(), a.range())),
        CALL(executeCommandsInBuffer(a.commands(), a.address())),
        CALL(barrierAfterQueueStages(a.number(), a.number(), a.below(4))),
        CALL(barrierAfterStages(a.number(), a.number(), a.below(4))),
        CALL(barrierAfterEncoderStages(a.number(), a.number(), a.below(4))),
        CALL(stages()),
        CALL(writeTimestampWithGranularity(a.below(3), a.perhaps(&Objects::counters), a.number())),
        CALL(filterCounterRangeWithFirstBatch(1, 2, 3)),
        CALL(buildAccelerationStructure(a.structure(), a.tree(), a.memory())),
        CALL(refitAccelerationStructure(a.structure(), a.tree(), a.structure(), a.memory())),
        CALL(copyAccelerationStructure(a.structure(), a.structure())),
        CALL(writeCompactedAccelerationStructureSize(a.structure(), a.memory())),
        CALL(serializePrimitiveAccelerationStructure(a.structure(), a.memory())),
        CALL(deserializePrimitiveAccelerationStructure(a.structure(), a.memory())),
        CALL(deserializeInstanceAccelerationStructure(a.structure(), {a.structure()}, a.memory())),
    };
    addCopies(calls);
    return calls;
}

Calls<_TLQAccelerationStructureCommandEncoder> structureCalls() {
    using E = _TLQAccelerationStructureCommandEncoder;
    return {
        CALL(buildAccelerationStructure(a.structure(), a.tree(), a.buffer(), a.number())),
        CALL(refitAccelerationStructure(a.structure(), a.tree(), a.structure(), a.buffer(),
                                        a.number(), a.below(4))),
        CALL(copyAccelerationStructure(a.structure(), a.structure())),
        CALL(copyAndCompactAccelerationStructure(a.structure(), a.structure())),
        CALL(writeCompactedAccelerationStructureSize(a.structure(), a.buffer(), a.number())),
        CALL(writeSerializedAccelerationStructureSize(a.structure(), a.buffer(), a.number())),
        CALL(writeDeserializedAccelerationStructureSize(a.buffer(), a.number(), a.buffer(),
                                                        a.number())),
        CALL(serializePrimitiveAccelerationStructure(a.structure(), a.buffer(), a.number())),
        CALL(deserializePrimitiveAccelerationStructure(a.structure(), a.buffer(), a.number())),
        CALL(useResource(a.resource(), a.number())),
        CALL(updateFence(a.perhaps(&Objects::fence))),
        CALL(waitForFence(a.perhaps(&Objects::fence))),
    };
}

Calls<GantrelTellan4MachineLearningCommandEncoder> machineLearningCalls() {
    using E = GantrelTellan4MachineLearningCommandEncoder;
    return {
        CALL(barrierAfterQueueStages(a.number(), a.number(), a.below(4))),
        CALL(barrierAfterStages(a.number(), a.number(), a.below(4))),
        CALL(barrierAfterEncoderStages(a.number(), a.number(), a.below(4))),
        CALL(updateFence(a.perhaps(&Objects::fence), a.number())),
        CALL(waitForFence(a.perhaps(&Objects::fence), a.number())),
    };
}

#undef BINDINGS
#undef ALL
#undef CALL

// ---- Every encoder

Ref<TLQRenderPassDescriptor> anyPass(AnyArguments& a) {
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    auto& target = pass->colorAttachments[a.below(2)];
    const auto& objects = a.someObjects();
    target.texture = objects.textures[a.once(4) ? a.below(objects.textures.size()) : 0];
    target.level = a.once(8) ? a.number() : a.below(3);
    target.slice = a.once(8) ? a.number() : 0;
    target.loadAction = a.below(3);
    target.storeAction = a.below(6);
    if (a.once(2)) pass->visibilityResultBuffer = objects.buffers[1];
    return pass;
}

/// Opens an encoder of some kind and hands it to `use`, with all that it can be asked for.
template <class Use>
void withAnyEncoder(GantrelTellanCommandBuffer& commands, AnyArguments& a, Use&& use) {
    switch (a.below(6)) {
        case 0:
            return use(commands.blitCommandEncoder(), blitCalls());
        case 5:
            return use(commands.accelerationStructureCommandEncoder(), structureCalls());
        case 1:
            return use(commands.resourceStateCommandEncoder(), resourceStateCalls());
        case 2:
            return use(commands.computeCommandEncoderWithDispatchType(a.below(3), a.little()),
                       computeCalls());
        case 3:
            return use(commands.parallelRenderCommandEncoderWithDescriptor(anyPass(a).get()),
                       parallelCalls());
        default:
            return use(commands.renderCommandEncoderWithDescriptor(anyPass(a).get()),
                       renderCalls());
    }
}
template <class Use>
void withAnyEncoder(GantrelTellan4CommandBuffer& commands, AnyArguments& a, Use&& use) {
    switch (a.below(5)) {
        case 0:
            return use(commands.machineLearningCommandEncoder(), machineLearningCalls());
        case 1:
        case 2:
            return use(commands.computeCommandEncoder(), computeNextCalls());
        default:
            // Half of them go on from others, or in others, which may not be there.
            return use(commands.renderCommandEncoderWithDescriptor(anyPass(a).get(),
                                                                   a.once(2) ? a.below(4) : 0),
                       renderNextCalls());
    }
}

class IllegalCalls : public testing::Test {
protected:
    static void SetUpTestSuite() { host::describeTexturePrograms(); }

    const TLQReportCollector reports;
};

/// Every call of its kind, on thirty encoders of any kind.
template <class CommandBuffer>
void callAllAfterTheEnd(CommandBuffer& commands, AnyArguments& a) {
    for (int i = 0; i < 30; ++i) {
        withAnyEncoder(commands, a, [&](const auto& encoder, const auto& calls) {
            if (!encoder) return;
            encoder->endEncoding();
            const auto position = commands.commandBufferStorage()->kernelCommandPosition;
            const TLQReportCollector late;
            for (const auto call : calls) call(*encoder, a);
            EXPECT_EQ(commands.commandBufferStorage()->kernelCommandPosition, position);
            EXPECT_FALSE(late.reports().empty());
        });
    }
}

TEST_F(IllegalCalls, AfterTheEndDoNothing) {
    Objects objects;
    AnyArguments a(objects, 2);
    const auto commands = objects.queue->commandBuffer();
    callAllAfterTheEnd(*commands, a);
    commands->commit();
    commands->waitUntilCompleted();
    EXPECT_FALSE(commands->error()) << commands->error()->description;

    const auto next = objects.device->newCommandBuffer();
    next->beginCommandBufferWithAllocator(objects.device->newCommandAllocator().get());
    callAllAfterTheEnd(*next, a);
    EXPECT_FALSE(next->error()) << next->error()->description;
}

TEST_F(IllegalCalls, MayForgetToEnd) {
    Objects objects;
    AnyArguments a(objects, 1);
    const auto commands = objects.queue->commandBuffer();
    const auto next = objects.device->newCommandBuffer();
    next->beginCommandBufferWithAllocator(objects.device->newCommandAllocator().get());
    const auto forget = [](const auto&, const auto&) {};
    for (int i = 0; i < 30; ++i) {
        withAnyEncoder(*commands, a, forget);
        withAnyEncoder(*next, a, forget);
        EXPECT_FALSE(commands->commandBufferStorage()->segmentOpen);
        EXPECT_FALSE(next->commandBufferStorage()->segmentOpen);
    }
    commands->commit();
    commands->waitUntilCompleted();
    EXPECT_FALSE(commands->error()) << commands->error()->description;
}

TEST_F(IllegalCalls, MayComeWhenTheCommandBufferIsGone) {
    Objects objects;
    AnyArguments a(objects, 3);
    std::vector<std::function<void()>> later;
    const auto endAndKeep = [&](const auto& encoder, const auto& calls) {
        if (!encoder) return;
        encoder->endEncoding();
        later.push_back([&a, encoder, calls] {
            encoder->endEncoding();
            for (const auto call : calls) call(*encoder, a);
        });
    };
    for (int i = 0; i < 20; ++i) {
        withAnyEncoder(*objects.queue->commandBuffer(), a, endAndKeep);
        const auto next = objects.device->newCommandBuffer();
        next->beginCommandBufferWithAllocator(objects.device->newCommandAllocator().get());
        withAnyEncoder(*next, a, endAndKeep);
    }
    for (const auto& call : later) call();
}

// ---- All together

/// Encoders are sometimes used after their end, sometimes forgotten, and objects released that they
/// still use.
template <class CommandBuffer>
void encodeAnything(CommandBuffer& commands, AnyArguments& a) {
    for (auto encoders = 1 + a.below(4); encoders > 0; --encoders) {
        withAnyEncoder(commands, a, [&](const auto& encoder, const auto& calls) {
            if (!encoder) return;
            const auto callSome = [&, &calls = calls] {
                for (auto count = a.below(40); count > 0; --count) {
                    a.beginCall();
                    calls[a.below(calls.size())](*encoder, a);
                }
            };
            callSome();
            if (a.once(8)) return;
            encoder->endEncoding();
            if (a.once(8)) callSome();
        });
    }
}

/// What names released programs is not committed: nobody says what the GPU would find there.
void playRound(Objects& objects, AnyArguments& a) {
    const auto releases = a.releases;
    if (a.once(2)) {
        const bool keeps = a.once(2);
        const auto commands = keeps ? objects.queue->commandBuffer()
                                    : objects.queue->commandBufferWithUnretainedReferences();
        encodeAnything(*commands, a);
        if (!keeps && a.releases != releases) return;
        if (a.once(4)) commands->encodeSignalEvent(a.perhaps(&Objects::event), 1);
        if (a.once(16)) return;
        commands->commit();
        if (a.once(8)) commands->commit();
        commands->waitUntilCompleted();
    } else {
        const auto allocator = objects.device->newCommandAllocator();
        std::vector<Ref<GantrelTellan4CommandBuffer>> kept;
        std::vector<GantrelTellan4CommandBuffer*> buffers;
        for (auto count = 1 + a.below(3); count > 0; --count) {
            const auto& commands = kept.emplace_back(objects.device->newCommandBuffer());
            commands->beginCommandBufferWithAllocator(a.once(16) ? nullptr : allocator.get());
            encodeAnything(*commands, a);
            if (!a.once(16)) commands->endCommandBuffer();
            buffers.push_back(commands.get());
        }
        if (a.releases != releases) return;
        const auto done = objects.device->newSharedEvent();
        objects.queueNext->commit(buffers.data(), buffers.size());
        objects.queueNext->signalEvent(done.get(), 1);
        ASSERT_TRUE(done->waitUntilSignaledValue(1, 60000));
    }
}

/// All that is left of it.
class AllMemory {
public:
    AllMemory() {
        for (const auto zone : {platform::gpu::Zone::low, platform::gpu::Zone::general}) {
            for (auto size = 1ull << 35; size >= platform::pageSize; size /= 2) {
                while (const auto memory = platform::gpu::arena().allocate(size, zone)) {
                    _memory.push_back(memory);
                }
            }
        }
    }
    ~AllMemory() {
        for (const auto& memory : _memory) platform::gpu::arena().free(memory);
    }

private:
    std::vector<platform::gpu::Allocation> _memory;
};

TEST_F(IllegalCalls, WithoutMemoryLoseOnlyTheirCommandBuffer) {
    Objects objects;
    const auto copy = [&] {
        const auto commands = objects.queue->commandBuffer();
        const auto encoder = commands->blitCommandEncoder();
        encoder->fillBuffer(objects.buffers[2].get(), {0, 70000}, 1);
        encoder->endEncoding();
        commands->commit();
        commands->waitUntilCompleted();
        return commands->error() == nullptr;
    };
    const auto play = [&] {
        AnyArguments a(objects, setting("SEED", 1));
        for (auto rounds = setting("ROUNDS", 60); rounds > 0; --rounds) playRound(objects, a);
    };
    const auto late = newDevice();
    EXPECT_TRUE(copy());
    play();  // so that all programs are there
    objects.device->_purgeDevice();
    {
        const AllMemory none;
        EXPECT_FALSE(copy());
        EXPECT_FALSE(late->newCommandQueue());
        play();
    }
    EXPECT_TRUE(copy());
    EXPECT_TRUE(late->newCommandQueue());
}

TEST_F(IllegalCalls, HarmNobody) {
    const auto seed = setting("SEED", 1), rounds = setting("ROUNDS", 60);
    Objects devices[2];
    std::vector<std::thread> threads;
    for (std::uint32_t number = 0; number < 8; ++number) {
        threads.emplace_back([&, number] {
            AnyArguments a(devices[number % 2], seed * 1000ull + number);
            a.ownsSome = true;
            for (std::uint32_t round = 0; round < rounds; ++round) playRound(a.objects, a);
        });
    }
    for (auto& thread : threads) thread.join();
    for (const auto& objects : devices) {
        const auto* const bytes = static_cast<const std::uint8_t*>(objects.untouched->contents());
        EXPECT_EQ(std::count(bytes, bytes + objects.untouched->length(), 0),
                  std::ptrdiff_t(objects.untouched->length()));
    }
}

}  // namespace
}  // namespace Zarn
