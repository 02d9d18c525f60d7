/*
 * Keeps, for each class of command encoder and command buffer, a table of small functions that
 * each make one call with freshly drawn arguments. The functions that build the tables combine a
 * class's own calls with lists shared between classes, and callsOf picks the table by the static
 * type of its argument, building it at first use. A caller draws an index into the table and runs
 * that entry with an object and an AnyArguments, as useOneOf does for the encoders of a parallel
 * one. Entries know nothing of each other, so starts and ends can come in any order or not at all.
 * Apart from the tables, anyPass draws the render pass descriptor.
 */
#include "tests/sequences/encoder_calls.h"

#include "platform/gantrel/argument_table.h"
#include "tests/sequences/any_descriptors.h"

namespace Zarn {
namespace {

// Wraps one method call in a lambda without captures, so that CALL(setLineWidth(a.real())) runs
// (void)e.setLineWidth(a.real()). It is variadic because the commas inside template arguments or
// braces would otherwise split it. The enclosing function must have a type named E. Arguments are
// drawn when the entry runs, not when the table is built, so each run gets new ones. C++ leaves
// the order open in which the arguments of a call are evaluated, so it may differ between
// compilers; inside braces it is left to right.
#define CALL(...) [](E& e, [[maybe_unused]] AnyArguments& a) { (void)e.__VA_ARGS__; }
// Passes the drawing method itself, not a drawn value, so that a.array can fill an array with it.
// The name must therefore be a member of AnyArguments that is not overloaded.
#define ALL(draw) a.array(&AnyArguments::draw)

// ---- What several kinds of encoder can be asked for

/// Of any kind. Ends some of them.
template <class E>
void addCommon(Calls<E>& calls) {
    // These go to each encoder through withCommon, so a method listed here must exist in all of
    // those classes, or the file no longer compiles. Pushing and popping debug groups are separate
    // entries, so a pop can come without a push.
    const Calls<E> common{
        CALL(setLabel("some")),
        CALL(label()),
        CALL(device()),
        CALL(globalTraceObjectID()),
        CALL(numThisEncoder()),
        CALL(skipRender()),
        CALL(insertDebugSignpost("here")),
        CALL(pushDebugGroup("group")),
        CALL(popDebugGroup()),
        [](E& e, AnyArguments& a) {
            // Ends the encoder only when a.once(20) hits, so that most picks of this entry leave
            // it open for further calls. Without this check a sequence would tend to end early,
            // and what follows would mainly reach ended encoders.
            if (a.once(20)) (void)e.endEncodingAndRetrieveProgramAddressTable();
        },
    };
    // Appends, so the entries that are already there keep their indices.
    calls.insert(calls.end(), common.begin(), common.end());
}

// Shared by the blit encoder and the compute encoder of version 4. As a template it is checked
// against each of them, so an overload that only one of them has belongs in that one's own list.
template <class E>
void addCopies(Calls<E>& calls) {
    // Entries with the same name differ in their arguments and so reach different overloads. One
    // copy from a buffer to a texture has fixed numbers, 0, 256 and 8192 with a size of 4 by 4 by
    // 1, so its source layout does not depend on chance, while its target is still drawn. The two
    // fills of a buffer take a range of two independent numbers, which may lie outside the buffer.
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
    // Only the list itself is copied; the lambdas hold no state, so a table and this local list
    // share nothing afterwards.
    calls.insert(calls.end(), copies.begin(), copies.end());
}

// Shared by the blit and the resource state encoder, and checked against both classes when it is
// compiled.
template <class E>
void addMappings(Calls<E>& calls) {
    // The counts that go with arrays are drawn below a.most, here and in the other lists, and 0 is
    // among them. The fence calls take only the fence; the encoders of version 4 take a number as
    // well and so have their own entries.
    const Calls<E> mappings{
        CALL(updateTextureMapping(a.texture(), a.little(), a.region(), a.little(), a.little())),
        CALL(updateTextureMappings(a.texture(), a.little(), a.regions(), a.numbers(), a.numbers(),
                                   a.below(a.most))),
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

// The blit encoder gets its own calls first, then the shared copies and mappings; callsOf adds the
// common ones last.
Calls<GantrelTellanBlitCommandEncoder> blitCalls() {
    using E = GantrelTellanBlitCommandEncoder;
    // The calls for whole textures stand beside those for one slice and level, since these are
    // separate overloads. The numbers of the filter call are fixed, so this entry takes no draws.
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
        CALL(sampleCountersInBuffer(a.perhaps(&Objects::samples), a.number(), a.once(2))),
        CALL(resolveCounters(a.perhaps(&Objects::samples), a.range(), a.buffer(), a.number())),
        CALL(filterCounterRangeWithFirstBatch(1, 2, 3)),
        CALL(commandBatchIdRangeMin(a.word(), a.word())),
        CALL(commandBatchIdOffset()),
    };
    // E is deduced from the list, so the shared entries are made for this very encoder class.
    addCopies(calls);
    addMappings(calls);
    return calls;
}

Calls<GantrelTellanResourceStateCommandEncoder> resourceStateCalls() {
    using E = GantrelTellanResourceStateCommandEncoder;
    // The overload with a heap stands here and not in addMappings, because there it would also
    // have to compile for the blit encoder.
    Calls<E> calls{CALL(updateTextureMapping(a.texture(), a.little(), a.region(), a.little(),
                                             a.little(), a.heap(), a.number()))};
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
        CALL(set##Stage##VisibleFunctionTable(a.functions(), a.number())),           \
        CALL(set##Stage##VisibleFunctionTables(ALL(functions), a.range())),          \
        CALL(set##Stage##IntersectionFunctionTable(a.intersections(), a.number())),  \
        CALL(set##Stage##IntersectionFunctionTables(ALL(intersections), a.range())), \
        CALL(set##Stage##AccelerationStructure(a.structure(), a.number())),          \
        CALL(set##Stage##Texture(a.texture(), a.number())),                          \
        CALL(set##Stage##Textures(ALL(texture), a.range())),                         \
        CALL(set##Stage##SamplerState(a.sampler(), a.number())),                     \
        CALL(set##Stage##SamplerState(a.sampler(), a.real(), a.real(), a.number())), \
        CALL(set##Stage##SamplerStates(ALL(sampler), a.range())),                    \
        CALL(set##Stage##SamplerStates(ALL(sampler), a.reals(), a.reals(), a.range()))

// Binds without a stage in the names and adds what only compute encoders offer, from dispatches to
// control flow.
Calls<GantrelTellanComputeCommandEncoder> computeCalls() {
    using E = GantrelTellanComputeCommandEncoder;
    // The empty argument makes BINDINGS paste nothing between the parts of a name, so
    // set##Stage##Buffer becomes setBuffer; with Vertex it would become setVertexBuffer. One of
    // the two calls of setToolsDispatchBufferSPI negates the number, so that negative values occur
    // too: 5 becomes -5. Starts and ends of conditions, loops and virtual substreams are separate
    // entries, so a sequence can nest them, leave them open or close what was never opened. Both
    // loop conditions compare with Never, so keep that when adding loops: another comparison could
    // keep one running.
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
        CALL(newKernelDebugInfo()),
        CALL(getDriverUniqueID()),
        CALL(setBuffers(ALL(buffer), a.numbers(), a.numbers(), a.range())),
        CALL(setBufferOffset(a.number(), a.number(), a.number())),
        CALL(setBytes(a.bytes(), a.byteCount(), a.number(), a.number())),
        CALL(setThreadgroupDistributionMode(a.number())),
        CALL(setThreadgroupDistributionModeWithClusterGroupIndex(a.number())),
        CALL(setParallelExecution(a.once(2))),
        CALL(parallelExecution()),
        CALL(sampleCountersInBuffer(a.perhaps(&Objects::samples), a.number(), a.once(2))),
        CALL(commandBatchIdRangeMin(a.word(), a.word())),
        CALL(useResource(a.resource(), a.number())),
        CALL(useResources(ALL(resource), a.below(a.most), a.number())),
        CALL(useHeap(a.heap())),
        CALL(useHeaps(ALL(heap), a.below(a.most))),
        CALL(useResidencySet(a.residencySet())),
        CALL(useResidencySets(ALL(residencySet), a.below(a.most))),
        CALL(updateFence(a.perhaps(&Objects::fence))),
        CALL(waitForFence(a.perhaps(&Objects::fence))),
        CALL(memoryBarrierWithScope(a.number())),
        CALL(memoryBarrierWithResources(ALL(resource), a.below(a.most))),
        CALL(barrierAfterQueueStages(a.number(), a.number())),
        CALL(dispatchWaitFlush()),
        CALL(dispatchFlushInvalidate()),
        CALL(dispatchFlushOnly()),
        CALL(dispatchInvalidateOnly()),
        CALL(dispatchFenceOnly()),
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

// Shared by the older render encoder and that of version 4. Calls that take a buffer in one and an
// address in the other stay in their own lists, since they could not compile for both.
template <class E>
void addRenderCommands(Calls<E>& calls) {
    // Primitive types are drawn from 0 to 5, while most other modes get an arbitrary number and so
    // often lie outside their enumeration. The amplification count and the attachment map get null
    // in one of two cases, to cover the call without a mapping. The fence calls take a number
    // besides the fence, unlike those in addMappings.
    const Calls<E> common{
        CALL(setRenderPipelineState(a.shape())),
        CALL(drawPrimitives(a.below(6), a.number(), a.number())),
        CALL(drawPrimitives(a.below(6), a.number(), a.number(), a.number(), a.number())),
        CALL(drawMeshThreadgroups(a.size(), a.threads(), a.threads())),
        CALL(drawMeshThreads(a.size(), a.threads(), a.threads())),
        CALL(dispatchThreadsPerTile(a.threads())),
        CALL(dispatchThreadsPerTile(a.threads(), a.region())),
        CALL(dispatchThreadsPerTile(a.threads(), a.region(), std::uint32_t(a.number()))),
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
        CALL(setStencilFrontReferenceValue(std::uint32_t(a.number()), std::uint32_t(a.number()))),
        CALL(setCommandDataCorruptModeSPI(a.number())),
        CALL(setBlendColorRed(a.real(), a.real(), a.real(), a.real())),
        CALL(setVisibilityResultMode(a.below(4), a.number())),
        CALL(setVertexAmplificationMode(a.below(3), a.number())),
        CALL(setVertexAmplificationCount(a.number(), a.once(2) ? nullptr : a.viewMappings())),
        CALL(setColorAttachmentMap(a.once(2) ? nullptr : a.attachmentMap())),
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
        CALL(commandBatchIdRangeMin(a.word(), a.word())),
        CALL(commandBatchIdOffset()),
        CALL(updateFence(a.perhaps(&Objects::fence), a.number())),
        CALL(waitForFence(a.perhaps(&Objects::fence), a.number())),
    };
    // Goes behind the encoder's own entries, whose indices stay as they are.
    calls.insert(calls.end(), common.begin(), common.end());
}

// By far the longest list, since each of the five stages has a full set of bindings.
Calls<GantrelTellanRenderCommandEncoder> renderCalls() {
    using E = GantrelTellanRenderCommandEncoder;
    // Each BINDINGS yields 16 entries, so the five stages put 80 in front of the rest. As calls
    // are picked by index, a new stage or binding also lowers the share of draws and barriers. The
    // overloads of the vertex buffer calls with one more number are listed apart, because BINDINGS
    // holds only what all stages have. One indexed draw casts a number to a signed type, so large
    // numbers turn into negative ones. The handler for splits does nothing; it only has to be
    // there to be called.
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
        CALL(drawIndexedPrimitives(a.below(6), a.number(), a.below(3), a.buffer(), a.number(),
                                   a.number())),
        CALL(drawIndexedPrimitives(a.below(6), a.number(), a.below(3), a.buffer(), a.number(),
                                   a.number(), std::int64_t(a.number()), a.number())),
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
        CALL(useHeap(a.heap())),
        CALL(useHeap(a.heap(), a.number())),
        CALL(useHeaps(ALL(heap), a.below(a.most))),
        CALL(useHeaps(ALL(heap), a.below(a.most), a.number())),
        CALL(useResidencySet(a.residencySet())),
        CALL(useResidencySets(ALL(residencySet), a.below(a.most))),
        CALL(useComputePipelineState(a.kernel())),
        CALL(useComputePipelineStates(ALL(kernel), a.below(a.most))),
        CALL(textureBarrier()),
        CALL(memoryBarrierWithScope(a.number(), a.number(), a.number())),
        CALL(memoryBarrierWithResources(ALL(resource), a.below(a.most), a.number(), a.number())),
        CALL(barrierAfterQueueStages(a.number(), a.number())),
        CALL(insertSplit()),
        CALL(addSplitHandler([](auto&, std::uint64_t) {})),
        CALL(setVertexBufferOffset(a.number(), a.number(), a.number())),
        CALL(setVertexBytes(a.bytes(), a.byteCount(), a.number(), a.number())),
        CALL(setFragmentTexture(a.texture(), a.number(), a.sampler(), a.number())),
        CALL(setColorResolveTexture(a.texture(), a.number(), a.number(), a.number(), a.number())),
        CALL(setColorResolveTexture(a.texture(), a.number(), a.number(), a.number(), a.once(2),
                                    a.number())),
        CALL(setDepthResolveTexture(a.texture(), a.number(), a.number(), a.number(), a.once(2))),
        CALL(setStencilResolveTexture(a.texture(), a.number(), a.number(), a.number(), a.once(2))),
        CALL(setDepthCleared()),
        CALL(setStencilCleared()),
        CALL(sampleCountersInBuffer(a.perhaps(&Objects::samples), a.number(), a.once(2))),
        CALL(setTLQCounterSampleLocationWithBuffer(a.perhaps(&Objects::samples), a.number(),
                                                   a.number(), a.number())),
        CALL(setTLQCounterSampleLocationWithBuffer(a.perhaps(&Objects::samples), a.number(),
                                                   a.number(), a.number(), a.number())),
    };
    // Adds the commands that version 4 has too; only what differs is written out above.
    addRenderCommands(calls);
    return calls;
}

/// One of its encoders, with some calls of its own. It need not end.
void useOneOf(GantrelTellanParallelRenderCommandEncoder& parallel, AnyArguments& a) {
    // Two ways to get an encoder: the sampled one also takes a buffer and an offset for it. The
    // result is held here until the function returns, so it outlives all the calls below.
    const auto encoder = a.once(8) ? parallel.sampledRenderCommandEncoderWithProgramInfoBuffer(
                                         a.buffer(), a.number())
                                   : parallel.renderCommandEncoder();
    // The parallel encoder can refuse to give one, and then there is nothing to call.
    if (!encoder) return;
    // The overload is chosen by the encoder's type. The table is static, so the reference stays
    // valid, and it is never empty, so below(calls.size()) has an index to give.
    const auto& calls = callsOf(*encoder);
    // Makes 0 to 19 calls, each drawn anew, so the same one can come twice. One of them may end
    // the encoder, and the rest are then still made.
    for (auto count = a.below(20); count > 0; --count)
        attempt(calls[a.below(calls.size())], *encoder, a);
    // Ends it in one of two cases, even if a call above has already done so. This covers both an
    // encoder that is left open and one that is ended twice.
    if (a.once(2)) encoder->endEncoding();
}

// The table of the parallel encoder itself; the calls of the encoders it hands out come from their
// own table, by way of useOneOf.
Calls<GantrelTellanParallelRenderCommandEncoder> parallelCalls() {
    using E = GantrelTellanParallelRenderCommandEncoder;
    // useOneOf has the same parameters as the lambdas, so it can stand among them by name. The
    // entry after it asks for an encoder and drops it at once, which covers one that never gets a
    // call nor an end.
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

// Where the older encoder takes a buffer and an offset, these calls take an address, and an
// argument table replaces the bindings for each stage.
Calls<GantrelTellan4RenderCommandEncoder> renderNextCalls() {
    using E = GantrelTellan4RenderCommandEncoder;
    // BINDINGS is absent on purpose of the interface: resources reach a stage through
    // setArgumentTable. The three barriers differ in name only and take the same arguments, two
    // arbitrary numbers and options from 0 to 3. The indexed draws come in three lengths, one for
    // each overload, and the last casts to a signed number as in renderCalls.
    Calls<E> calls{
        CALL(setArgumentTable(a.perhaps(&Objects::table), a.number())),
        CALL(drawPrimitivesIndirectBuffer(a.below(6), a.address())),
        CALL(executeCommandsInBuffer(a.commands(), a.address())),
        CALL(drawIndexedPrimitives(a.below(6), a.number(), a.below(3), a.address(), a.number())),
        CALL(drawIndexedPrimitives(a.below(6), a.number(), a.below(3), a.address(), a.number(),
                                   a.number())),
        CALL(drawIndexedPrimitives(a.below(6), a.number(), a.below(3), a.address(), a.number(),
                                   a.number(), std::int64_t(a.number()), a.number())),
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
    // The same commands as in renderCalls, compiled here against the class of version 4.
    addRenderCommands(calls);
    return calls;
}

// Covers dispatches, copies and acceleration structures in one table, which the older API spreads
// over several encoders.
Calls<GantrelTellan4ComputeCommandEncoder> computeNextCalls() {
    using E = GantrelTellan4ComputeCommandEncoder;
    // anyTree(a).get() hands out a raw pointer into a temporary Ref. The temporary lives until the
    // call returns, so the tree is valid during the call, and a callee that needs it longer has to
    // take its own reference. The same holds for the objects made for the BVH sizes and buffers.
    // Instances are passed as a list of one structure in braces. Results go to a range of memory
    // from a.memory(), where the older encoder takes a buffer and an offset.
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
        CALL(commandBatchIdRangeMin(a.word(), a.word())),
        CALL(updateFence(a.perhaps(&Objects::fence), a.number())),
        CALL(waitForFence(a.perhaps(&Objects::fence), a.number())),
        CALL(buildAccelerationStructure(a.structure(), anyTree(a).get(), a.memory())),
        CALL(
            refitAccelerationStructure(a.structure(), anyTree(a).get(), a.structure(), a.memory())),
        CALL(copyAccelerationStructure(a.structure(), a.structure())),
        CALL(writeCompactedAccelerationStructureSize(a.structure(), a.memory())),
        CALL(serializePrimitiveAccelerationStructure(a.structure(), a.memory())),
        CALL(deserializePrimitiveAccelerationStructure(a.structure(), a.memory())),
        CALL(serializeInstanceAccelerationStructure(a.structure(), {a.structure()}, a.memory())),
        CALL(deserializeInstanceAccelerationStructure(a.structure(), {a.structure()}, a.memory())),
        CALL(copyAndCompactAccelerationStructure(a.structure(), a.structure())),
        CALL(writeSerializedAccelerationStructureSize(a.structure(), a.memory())),
        CALL(writeDeserializedAccelerationStructureSize(a.memory(), a.memory())),
        CALL(writeAccelerationStructureSerializationData(a.structure(), a.memory())),
        CALL(writeAccelerationStructureTraversalDepth(a.structure(), a.memory())),
        CALL(writeGenericBVHStructureSizesOfAccelerationStructure(a.structure(), a.memory())),
        CALL(writeGenericBVHStructureSizesOfAccelerationStructure(
            a.structure(), platform::make<TLQGenericBVHSizes>().get())),
        CALL(writeGenericBVHStructureOfAccelerationStructure(
            a.structure(), platform::make<TLQGenericBVHBuffers>().get())),
    };
    // Only the copies are shared. The fence and barrier calls above take one more argument than
    // those in addMappings.
    addCopies(calls);
    return calls;
}

// The older counterpart of the structure calls in computeNextCalls, with a buffer and an offset in
// place of a memory range.
Calls<_TLQAccelerationStructureCommandEncoder> structureCalls() {
    using E = _TLQAccelerationStructureCommandEncoder;
    // Source and target structures are drawn separately, so a copy or refit can name the same one
    // twice. The trees are temporaries that live only as long as the call, as in computeNextCalls.
    // Deserializing comes with and without a descriptor, and the general form with and without a
    // list of structures, one entry for each overload. One BVH call gets an array of seven default
    // data references, so it covers references that have nothing set.
    return {
        CALL(buildAccelerationStructure(a.structure(), anyTree(a).get(), a.buffer(), a.number())),
        CALL(refitAccelerationStructure(a.structure(), anyTree(a).get(), a.structure(), a.buffer(),
                                        a.number(), a.below(4))),
        CALL(copyAccelerationStructure(a.structure(), a.structure())),
        CALL(copyAndCompactAccelerationStructure(a.structure(), a.structure())),
        CALL(writeCompactedAccelerationStructureSize(a.structure(), a.buffer(), a.number())),
        CALL(writeSerializedAccelerationStructureSize(a.structure(), a.buffer(), a.number())),
        CALL(writeDeserializedAccelerationStructureSize(a.buffer(), a.number(), a.buffer(),
                                                        a.number())),
        CALL(serializePrimitiveAccelerationStructure(a.structure(), a.buffer(), a.number())),
        CALL(serializeInstanceAccelerationStructure(a.structure(), a.structures(), a.buffer(),
                                                    a.number())),
        CALL(serializeAccelerationStructure(a.structure(), a.buffer(), a.number())),
        CALL(deserializePrimitiveAccelerationStructure(a.structure(), a.buffer(), a.number())),
        CALL(deserializePrimitiveAccelerationStructure(a.structure(), a.buffer(), a.number(),
                                                       anyTree(a).get())),
        CALL(deserializeInstanceAccelerationStructure(a.structure(), a.structures(), a.buffer(),
                                                      a.number())),
        CALL(deserializeInstanceAccelerationStructure(a.structure(), a.structures(), a.buffer(),
                                                      a.number(), anyTree(a).get())),
        CALL(deserializeAccelerationStructure(a.structure(), a.buffer(), a.number())),
        CALL(deserializeAccelerationStructure(a.structure(), a.structures(), a.buffer(),
                                              a.number())),
        CALL(writeDeserializedPrimitiveAccelerationStructureSizes(a.buffer(), a.number(),
                                                                  a.buffer(), a.number())),
        CALL(writeAccelerationStructureSerializationData(a.structure(), a.buffer(), a.number())),
        CALL(writeAccelerationStructureTraversalDepth(a.structure(), a.buffer(), a.number())),
        CALL(writeGeometrySizeOfAccelerationStructure(a.structure(), a.buffer(), a.number())),
        CALL(writeGeometryOfAccelerationStructure(a.structure(), a.buffer(), a.number())),
        CALL(writeGenericBVHStructureSizesOfAccelerationStructure(a.structure(), a.buffer(),
                                                                  a.number())),
        CALL(writeGenericBVHStructureOfAccelerationStructure(a.structure(),
                                                             std::array<TLQDataReference, 7>())),
        CALL(writeGenericBVHStructureSizesOfAccelerationStructure(
            a.structure(), platform::make<TLQGenericBVHSizes>().get())),
        CALL(writeGenericBVHStructureOfAccelerationStructure(
            a.structure(), platform::make<TLQGenericBVHBuffers>().get())),
        CALL(useResource(a.resource(), a.number())),
        CALL(useResources(ALL(resource), a.below(a.most), a.number())),
        CALL(useHeap(a.heap())),
        CALL(useHeaps(ALL(heap), a.below(a.most))),
        CALL(updateFence(a.perhaps(&Objects::fence))),
        CALL(waitForFence(a.perhaps(&Objects::fence))),
        CALL(barrierAfterQueueStages(a.number(), a.number())),
        CALL(sampleCountersInBuffer(a.perhaps(&Objects::samples), a.number(), a.once(2))),
    };
}

// A short list, mostly synchronization: it sets no pipeline and dispatches nothing.
Calls<GantrelTellan4MachineLearningCommandEncoder> machineLearningCalls() {
    using E = GantrelTellan4MachineLearningCommandEncoder;
    // The barriers and fences take the same arguments as in the other encoders of version 4.
    // Asking for the event and its values needs no draws, and can come before anything has set
    // them.
    return {
        CALL(barrierAfterQueueStages(a.number(), a.number(), a.below(4))),
        CALL(barrierAfterStages(a.number(), a.number(), a.below(4))),
        CALL(barrierAfterEncoderStages(a.number(), a.number(), a.below(4))),
        CALL(updateFence(a.perhaps(&Objects::fence), a.number())),
        CALL(waitForFence(a.perhaps(&Objects::fence), a.number())),
        CALL(event()),
        [](E& e, AnyArguments& a) {
            // Drawn once and used twice below, so that start and end refer to the same event. The
            // draw happens even if the encoder is not ended.
            auto* const event = a.perhaps(&Objects::event);
            // Held back by a.once(20) like the ending in addCommon, which this encoder gets as
            // well. It thus has two entries that can end it.
            if (a.once(20)) e.endEncodingWithSignalEvent(event, event, a.little(), 0);
        },
        CALL(startEventValue()),
        CALL(endEventValue()),
    };
}

// Captures and dumps, each with its shorter forms.
Calls<GantrelTellanDebugCommandEncoder> debugCalls() {
    using E = GantrelTellanDebugCommandEncoder;
    // Leaving out arguments step by step covers each way to make the call. Captures get null for
    // their settings, and nothing here pairs a start with a stop, so a stop may come first or a
    // start may stay open. The name of a dump is fixed; only the resource and the flag are drawn.
    return {
        CALL(startCaptureWithSettings(nullptr, nullptr)),
        CALL(startCaptureWithSettings(nullptr)),
        CALL(startCapture()),
        CALL(stopCapture(nullptr)),
        CALL(stopCapture()),
        CALL(getLastStartStopCaptureResult()),
        CALL(dumpBuffer(a.buffer(), "some")),
        CALL(dumpBuffer(a.buffer())),
        CALL(dumpTexture(a.texture(), "some", a.once(2))),
        CALL(dumpTexture(a.texture(), "some")),
        CALL(dumpTexture(a.texture())),
        CALL(postFinishEvent(a.perhaps(&Objects::event))),
        CALL(postFinishEvent()),
    };
}

// ---- What command buffers can be asked for, but for encoders

template <class E>
void addCommandBufferCommon(Calls<E>& calls) {
    // Must compile for the command buffers of both versions. The protection options are a bool
    // turned into a number, so they are 0 or 1, and 1 only when a.once(8) hits; skipping the
    // render is as rare, so that most buffers keep their work. Each setter has its getter beside
    // it, but they are picked independently.
    const Calls<E> common{
        CALL(useResidencySet(a.residencySet())),
        CALL(useResidencySets(ALL(residencySet), a.below(a.most))),
        CALL(globalTraceObjectID()),
        CALL(setProtectionOptions(std::uint32_t(a.once(8)))),
        CALL(protectionOptions()),
        CALL(setSkipRender(a.once(8))),
        CALL(skipRender()),
        CALL(status()),
        CALL(error()),
        CALL(commitEncoder()),
    };
    // Appended like the common calls of encoders, but from a list of its own, since command
    // buffers lack most of those methods.
    calls.insert(calls.end(), common.begin(), common.end());
}

// Leaves out what creates encoders, and also committing the buffer itself, so that the calls here
// act on one that the caller still controls.
Calls<GantrelTellanCommandBuffer> commandBufferCalls() {
    using E = GantrelTellanCommandBuffer;
    // The events that are waited for get the value 0, while signals use small numbers. Change the
    // waits to drawn values and a buffer could wait for a signal that never comes. Resource groups
    // are passed as arrays with a count that may be 0.
    Calls<E> calls{
        CALL(commandQueue()),
        CALL(setErrorOptions(a.below(4))),
        CALL(errorOptions()),
        CALL(getSupportedAndEnabledErrorOptions()),
        CALL(encoderInfos()),
        CALL(setPrivateData(a.buffer(), a.number())),
        CALL(privateData()),
        CALL(privateDataOffset()),
        CALL(validate()),
        CALL(addCompletedHandler([](GantrelTellanCommandBuffer* done) {
            // Waits from inside the handler for the very buffer that runs it. This returns only if
            // the buffer counts as completed before its handlers are called; otherwise it would
            // wait for itself forever.
            done->waitUntilCompleted();
            (void)done->encoderInfos();
        })),
        CALL(addCompletedHandler(nullptr)),
        // Nobody signals the values that are waited for, unless they are there.
        CALL(encodeWaitForEvent(a.perhaps(&Objects::event), 0)),
        CALL(encodeWaitForEvent(a.perhaps(&Objects::event), 0, std::uint32_t(a.number()))),
        CALL(encodeSignalEvent(a.perhaps(&Objects::event), a.little())),
        CALL(encodeSignalEvent(a.perhaps(&Objects::event), a.little(), a.number())),
        CALL(setResourceGroups(ALL(group), a.below(a.most))),
        CALL(dropResourceGroups(ALL(group), a.below(a.most))),
        CALL(encodeCacheHintTag(a.number(), ALL(group), a.below(a.most))),
        CALL(encodeCacheHintFinalize(a.number(), ALL(group), a.below(a.most))),
        CALL(encodeDashboardTagForResourceGroup(a.group())),
        CALL(
            encodeDashboardFinalizeForResourceGroup(a.group(), a.number(), a.number(), a.number())),
        CALL(encodeDashboardFinalizeForResourceGroup(a.group(), a.number(), a.numbers(),
                                                     a.numbers(), a.below(a.most))),
    };
    // Adds the calls shared with version 4. Encoders get theirs in withCommon instead.
    addCommandBufferCommon(calls);
    return calls;
}

Calls<GantrelTellan4CommandBuffer> commandBufferNextCalls() {
    using E = GantrelTellan4CommandBuffer;
    // Counters are resolved into a buffer with an offset or into a memory range, one entry for
    // each overload. The two fences are separate draws, so both can be the same one.
    Calls<E> calls{
        CALL(allocator()),
        CALL(resolveCounterHeap(a.perhaps(&Objects::counters), a.range(), a.buffer(), a.number(),
                                a.perhaps(&Objects::fence), a.perhaps(&Objects::fence))),
        CALL(resolveCounterHeap(a.perhaps(&Objects::counters), a.range(), a.memory(),
                                a.perhaps(&Objects::fence), a.perhaps(&Objects::fence))),
        CALL(writeTimestampIntoHeap(a.perhaps(&Objects::counters), a.number())),
    };
    // The same list as in commandBufferCalls, made for this class.
    addCommandBufferCommon(calls);
    return calls;
}

#undef BINDINGS
#undef ALL
#undef CALL

// Takes the list by value, so the temporary from a builder is moved in, extended and moved out
// again without copying its entries.
template <class E>
Calls<E> withCommon(Calls<E> calls) {
    addCommon(calls);
    return calls;
}

}  // namespace

// Defines one overload of callsOf. The parameter has no name because only its type matters, for
// choosing the overload. The static inside is built at the first call, once even if several
// threads arrive together, and lives until the program ends, so callers may keep the reference.
// The functions stand outside the unnamed namespace, as other files could not link to them
// otherwise.
#define TABLE(Class, table)                   \
    const Calls<Class>& callsOf(Class&) {     \
        static const Calls<Class> all(table); \
        return all;                           \
    }
// Command buffers do without withCommon: its entries call encoder methods, such as inserting
// signposts and ending, and their builders have already added a common part. A new encoder class
// needs a line here, with withCommon around its builder.
TABLE(GantrelTellanCommandBuffer, commandBufferCalls())
TABLE(GantrelTellan4CommandBuffer, commandBufferNextCalls())
TABLE(GantrelTellanBlitCommandEncoder, withCommon(blitCalls()))
TABLE(GantrelTellanResourceStateCommandEncoder, withCommon(resourceStateCalls()))
TABLE(GantrelTellanComputeCommandEncoder, withCommon(computeCalls()))
TABLE(GantrelTellanRenderCommandEncoder, withCommon(renderCalls()))
TABLE(GantrelTellanParallelRenderCommandEncoder, withCommon(parallelCalls()))
TABLE(GantrelTellanDebugCommandEncoder, withCommon(debugCalls()))
TABLE(_TLQAccelerationStructureCommandEncoder, withCommon(structureCalls()))
TABLE(GantrelTellan4RenderCommandEncoder, withCommon(renderNextCalls()))
TABLE(GantrelTellan4ComputeCommandEncoder, withCommon(computeNextCalls()))
TABLE(GantrelTellan4MachineLearningCommandEncoder, withCommon(machineLearningCalls()))
#undef TABLE

Ref<TLQRenderPassDescriptor> anyPass(AnyArguments& a) {
    // Never null, unlike the results of most builders of descriptors; what varies is how much of
    // the pass is filled in.
    const auto pass = platform::make<TLQRenderPassDescriptor>();
    // One target is the usual; otherwise there are 0 to 8 rounds, so a pass can lack color targets
    // altogether.
    for (auto targets = a.once(8) ? a.below(9) : 1; targets > 0; --targets) {
        // The index is 0 or 1, or 0 to 7 when a.once(4) hits. Rounds can meet the same attachment:
        // indices 0, 1 and 0 fill two of them, and the last round overwrites the first.
        auto& target = pass->colorAttachments[a.below(a.once(4) ? 8 : 2)];
        // The usual choice is a texture from colorTarget(); the other may be one that cannot be
        // rendered to.
        target.texture = a.once(4) ? a.texture() : a.colorTarget();
        // Levels 0 to 2 are common, even for a texture with fewer levels; an arbitrary number
        // comes when a.once(8) hits.
        target.level = a.once(8) ? a.number() : a.below(3);
        target.slice = a.once(8) ? a.number() : 0;
        target.depthPlane = a.once(16) ? a.number() : 0;
        // Set only on a hit, so a texture from an earlier round at the same index stays.
        if (a.once(8)) target.resolveTexture = a.texture();
        // Actions are drawn from 0 to 2 and from 0 to 5, independently of each other and of
        // whether there is a texture to resolve to.
        target.loadAction = a.below(3);
        target.storeAction = a.below(6);
    }
    // Pointers, so that the attachments in the pass are changed and not copies. Both must have the
    // same type for the list in braces to compile.
    for (auto* const target : {&pass->depthAttachment, &pass->stencilAttachment}) {
        // Each is decided on its own, so a pass can have depth without stencil and the other way
        // round.
        if (!a.once(8)) continue;
        target->texture = a.texture();
        target->loadAction = a.below(3);
        target->storeAction = a.below(6);
    }
    if (a.once(2)) pass->visibilityResultBuffer = a.buffer();
    if (a.once(8)) pass->rasterizationRateMap = a.perhaps(&Objects::rates);
    if (a.once(16)) pass->renderTargetArrayLength = a.number();
    // One draw goes to both fields, so the area is square.
    if (a.once(16)) pass->renderTargetWidth = pass->renderTargetHeight = a.number();
    // The shift gives 8, 16, 32 or 64, and the same for width and height.
    if (a.once(16)) pass->tileWidth = pass->tileHeight = 8 << a.below(4);
    if (a.once(16)) pass->defaultRasterSampleCount = a.little();
    if (a.once(8)) {
        // Fills one of the four slots from 0 to 3. Only the start of the vertex and the end of the
        // fragment stage get an index; the other two points in between keep their defaults.
        auto& samples = pass->sampleBufferAttachments[a.below(4)];
        samples.sampleBuffer = a.perhaps(&Objects::samples);
        samples.startOfVertexSampleIndex = std::uint32_t(a.number());
        samples.endOfFragmentSampleIndex = std::uint32_t(a.number());
    }
    return pass;
}

}  // namespace Zarn
