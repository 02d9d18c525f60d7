/// Several refits at once: what they need is prepared side by side, and trees that were cut from
/// the root are gone through together, level by level.
#include <algorithm>

#include "driver/common/bits.h"
#include "driver/raytracing/refits.h"
#include "driver/raytracing/structure_copies.h"

namespace Zarn {
namespace {

/// Launches wait for the virtual substreams that prepare something for them.
class WaitList {
public:
    // Keeps only a reference, so the encoder has to outlive the list.
    explicit WaitList(ZarnFenworFamilyComputeContext& encoder) : _encoder(encoder) {}
    /// For preparations.
    void add() { _substreams.push_back(_encoder.nextVirtualSubstream()); }
    // Stays true until the first add(). prepareAll() uses that to find out whether its common
    // copies already have a substream that later launches wait for.
    bool empty() const { return _substreams.empty(); }
    /// For what depends on them.
    void follow() {
        // Opens a substream for the launches to come and lets it wait for each one noted by add().
        // The list is not emptied, so follow() can be called again: every further group of
        // launches gets its own substream and waits for the same preparations.
        _encoder.nextVirtualSubstream();
        for (const auto substream : _substreams) _encoder.waitForVirtualSubstream(substream);
    }

private:
    ZarnFenworFamilyComputeContext& _encoder;
    std::vector<std::uint32_t> _substreams;
};

/// That move with its primitives or instances.
bool hasData(const Refit& refit) {
    // Instances count only if they move and there is at least one. For the rest, new primitive
    // data is enough, while new vertex data matters here only with curves as leaves.
    const auto& d = refit.descriptor;
    if (d.isInstances()) return d.isMotion() && d.instanceCount != 0;
    return refit.refitsPrimitiveData ||
           (refit.refitsVertexData && d.leafClass() == BVHLeafClass::curves);
}

/// Copies that nothing depends on but the refit itself run together.
void prepareAll(BuilderStream& stream, std::span<const Refit> refits, WaitList& waits) {
    // Gathers the copies of refits without data of their own, which are encoded together after the
    // loop.
    std::vector<DeferredBatch::Copy> copies;
    for (const auto& refit : refits) {
        stream.use(refit.source->buffer(), BuilderStream::reads);
        stream.use(refit.target->buffer(), BuilderStream::writes);
        const bool hasOwnData = hasData(refit);
        // Comes before the copy and the data of this refit, so that all of them land in the
        // substream just opened and follow() waits for them.
        if (hasOwnData) waits.add();
        const DeferredBatch::Copy copy{refit.source, refit.target};
        if (refit.copies && hasOwnData) {
            // The data of this refit goes into the target after the copy, so this copy cannot be
            // put off to the common batch at the end.
            encodeCopies(stream, {&copy, 1});
        } else if (refit.copies) {
            copies.push_back(copy);
        }
        if (!hasOwnData) continue;
        encodeRefitData(stream, refit);
        encodeRefitPrimitiveData(stream, refit);
    }
    if (copies.empty()) return;
    // Without any substream so far, the copies need one of their own, or follow() would have
    // nothing to wait for. Otherwise they join the one opened last, which the list holds already.
    if (waits.empty()) waits.add();
    encodeCopies(stream, copies);
}

/// The records of all trees of a pass.
struct Trees {
    BuilderBuffer params;  ///< their addresses
    std::uint32_t count;
};

Trees treesOf(BuilderStream& stream, std::span<const Refit* const> refits) {
    // One address of 8 bytes for each tree: three refits take 24 bytes.
    const auto params =
        stream.BuilderBufferForPrivateAllocation(refits.size() * sizeof(std::uint64_t), false);
    for (std::size_t i = 0; i < refits.size(); ++i) {
        std::memcpy(params.cpuAddress + i * sizeof(std::uint64_t), &refits[i]->params.gpuAddress,
                    sizeof(std::uint64_t));
    }
    return {params, std::uint32_t(refits.size())};
}

// What all launches of a pass have in common. encodeCoalescedRefits() adds scratch memory and
// level to its own copy; the launch for the roots uses the record as it comes from here.
CoalescedRefitParams paramsOf(const Trees& trees) {
    CoalescedRefitParams params;
    params.refits = trees.params.gpuAddress;
    params.refitCount = std::uint16_t(trees.count);
    params.count = trees.count;
    return params;
}

/// One level of all trees, or the blocks of triangles of all of them.
void encodeCoalescedRefits(BuilderStream& stream, std::uint32_t kernel, const Trees& trees,
                           const BuilderBuffer& scratch, CoalescedRefitLevel level) {
    // Begins with no threadgroups at all, only with the threads of one. The kernel launched last
    // takes its size from this memory, so the measuring launch has to come first and have it
    // bound.
    const auto size = stream.copyOf(BVHLaunchSize{{0, 0, 0}, {level.threads[0], 1, 1}}, true);
    std::memset(scratch.cpuAddress, 0, trees.count * sizeof(std::uint32_t));
    constexpr std::uint32_t levelSlot = 8, sizeSlot = 9;
    auto params = paramsOf(trees);
    params.scratch = scratch.gpuAddress;
    params.scratchCount = std::uint16_t(trees.count);
    params.level = level.level;
    const auto record = stream.copyOf(params), levelRecord = stream.copyOf(level);
    stream.bind(sizeSlot, size);
    stream.bind(levelSlot, levelRecord);
    stream.bind(paramsSlot, record);
    // A single threadgroup measures all trees, with its threads rounded up to whole SIMD groups:
    // one tree more than simdGroup makes it twice simdGroup threads.
    stream.runThreadgroups(BuilderKernels::measureLevelOfAll, 1, roundUp(trees.count, simdGroup));
    stream.runFromMemory(kernel, size.gpuAddress);
}

// Goes from the deepest level up to the root, since the box of a node depends on those of its
// children. The deepest tree sets the number of launches: with depths 5 and 3, levels 4, 3, 2 and
// 1 are launched for both trees, then the roots. The depth has to be at least 1, because the loop
// starts at depth - 1 in unsigned arithmetic.
void encodeTopDownRefits(BuilderStream& stream, std::span<const Refit* const> refits,
                         WaitList& waits) {
    constexpr std::uint32_t refitNarrow = 117, threadsOfRoot = 8;
    const auto wide = firstWideRefitLevel(stream);
    std::uint32_t depth = 0;
    for (const auto* refit : refits) depth = std::max(depth, refit->descriptor.maxDepth);
    setRefitMemory(stream);
    waits.follow();
    constexpr std::uint32_t forBuilds = 1;
    // Substream 1 can be chosen only if the encoder has more than one.
    if (stream.encoder.impl().substreams.count() > forBuilds) {
        stream.encoder.setSubstream(forBuilds);
    }
    const auto trees = treesOf(stream, refits);
    const auto scratch =
        stream.BuilderBufferForPrivateAllocation(trees.count * sizeof(std::uint32_t), true);
    // The level decides on the kernel: if `wide` is 3, levels 4 and 3 use refitNarrow, levels 2
    // and 1 refitWideLevelOfAll. Level 0 is left to the launch behind the loop.
    for (auto level = depth - 1; level > 0; --level) {
        encodeCoalescedRefits(
            stream, level < wide ? BuilderKernels::refitWideLevelOfAll : refitNarrow, trees,
            scratch, {CoalescedRefitLevel::nodes, level, wide, {simdGroup, simdGroup}});
    }
    // The number of roots is known beforehand, so nothing is measured: three trees run 24 threads
    // in groups of 8, one group for each tree.
    stream.bindValue(paramsSlot, paramsOf(trees));
    stream.runThreads(BuilderKernels::refitWideLevelOfAll, trees.count * threadsOfRoot,
                      threadsOfRoot);
}

// One measured launch does the blocks of all trees, with allLevels in place of a level. Its
// follow() waits for the preparations again, not for the launches that refit nodes.
void encodeBlockRefits(BuilderStream& stream, std::span<const Refit* const> refits,
                       WaitList& waits) {
    constexpr std::uint32_t refitBlocks = 119, allLevels = ~0u;
    waits.follow();
    const auto trees = treesOf(stream, refits);
    const auto scratch =
        stream.BuilderBufferForPrivateAllocation(trees.count * sizeof(std::uint32_t), true);
    encodeCoalescedRefits(stream, refitBlocks, trees, scratch,
                          {CoalescedRefitLevel::blocks,
                           allLevels,
                           firstWideRefitLevel(stream),
                           {simdGroup, simdGroup}});
}

}  // namespace

// A single refit takes the plain path without a wait list. For several, prepareAll() has to run
// first, because each later follow() waits for just the substreams that it noted.
void encodeRefits(BuilderStream& stream, std::span<const Refit> refits) {
    if (refits.size() == 1) return encodeRefit(stream, refits.front());
    WaitList waits(stream.encoder);
    prepareAll(stream, refits, waits);
    std::vector<const Refit*> topDown, withBlocks;
    for (const auto kind : {BVHBuilderKind::small, BVHBuilderKind::medium}) {
        for (const auto& refit : refits) {
            // A refit without a parameter record has no boxes to refit here; what prepareAll()
            // encoded for it is all it gets. The same holds for trees built from the top down
            // below.
            if (refit.descriptor.builderKind != kind || !refit.params.gpuAddress) continue;
            // Each of these refits gets a substream of its own, so it waits for the preparations
            // but not for the refit before it.
            waits.follow();
            encodeRefitBoxes(stream, refit);
        }
    }
    for (const auto& refit : refits) {
        if (refit.descriptor.builderKind != BVHBuilderKind::topDown) continue;
        if (!refit.params.gpuAddress) continue;
        topDown.push_back(&refit);
        // Such a tree is in both lists: its nodes are refitted with the first, its blocks with the
        // second.
        if (refit.refitsBlocks) withBlocks.push_back(&refit);
    }
    if (!topDown.empty()) encodeTopDownRefits(stream, topDown, waits);
    if (!withBlocks.empty()) encodeBlockRefits(stream, withBlocks, waits);
}

}  // namespace Zarn
