/// Scratch memory of the builders. The order of the arrays is the builders': they lie in memory as
/// they are allocated here.
#include <algorithm>
#include <initializer_list>

#include "driver/common/bits.h"
#include "driver/raytracing/bvh_sizes.h"

namespace Zarn {
namespace {

// Moving triangles get no pairing arrays, even when their leaves hold pairs.
bool pairsTriangles(const BVHDescriptor& d) {
    return d.geometryKind == BVHGeometryKind::triangles && d.geometryCount != 0 &&
           d.hasTrianglePairs();
}

/// Places arrays under their numbers.
template <class Info>
struct Layout {
    ScratchAllocator& allocator;
    Info& info;

    void add(std::size_t entry, std::uint32_t pool, std::uint64_t size) {
        info.entries[entry] = allocator.allocate(pool, size);
    }
    // Gives the listed entries an array of this size apiece, one behind the other; for one array
    // under two numbers there is `share`.
    void add(std::initializer_list<std::size_t> entries, std::uint32_t pool, std::uint64_t size) {
        for (const auto entry : entries) add(entry, pool, size);
    }
    /// The array serves for both.
    void share(std::size_t entry, std::size_t with) { info.entries[entry] = info.entries[with]; }

    /// `first`: of what pairing needs for one geometry; `pairs`: of what it leaves for the build.
    void addPairing(const BVHDescriptor& d, std::size_t first, std::size_t pairs) {
        // The three work arrays fit the largest geometry, at 56 bytes for a primitive, so
        // geometries have to be paired one after another. What is left for the build counts the
        // primitives of the whole tree.
        const std::uint64_t most = d.maxGeometryPrimitiveCount;
        add(first, 0, 16 * most);
        add(first + 1, 0, 4 * most);
        add(first + 2, 0, 36 * most);
        add(pairs, ScratchAllocator::privatePool, 8ull * d.primitiveCount);
        add(pairs + 1, ScratchAllocator::privatePool, 8ull * d.geometryCount);
        add(pairs + 2, ScratchAllocator::privatePool, d.indexDataSize);
    }
};

constexpr auto privatePool = ScratchAllocator::privatePool;

}  // namespace

// ---- The allocator

SharedBuilderBuffer ScratchAllocator::allocate(std::uint32_t pool, std::uint64_t size) {
    // A pool has two cursors, one into the destination and one into scratch memory. The pools
    // below the private one start at the same base, so their arrays overlap: what is in one of
    // them is lost once another is written.
    auto& cursors = _cursors[pool];
    // The destination takes an array if its end, rounded up to a line, stays below the size; one
    // that would end exactly there goes outside. An array sent outside leaves the destination's
    // cursor alone, so a smaller one after it may still fit.
    const bool isOutside =
        pool == privatePool || roundUp(cursors[0] + size, bvhLine) >= _destinationSize;
    auto& cursor = cursors[isOutside];
    // The buffer keeps the exact size, while the cursor moves on to the next line. An empty array
    // does not move it and shares its offset with the one that follows.
    const SharedBuilderBuffer buffer{pool, isOutside, cursor, size};
    cursor = roundUp(cursor + size, bvhLine);
    return buffer;
}

// The shared pools lie on top of each other, so the longest decides: ends at 4096 and 10240 need
// 10240 bytes, not 14336.
std::uint64_t ScratchAllocator::sharedSize() const {
    std::uint64_t size = 0;
    for (std::uint32_t pool = 0; pool < privatePool; ++pool) {
        size = std::max(size, _cursors[pool][1]);
    }
    return size;
}

std::uint64_t ScratchAllocator::scratchSize() const {
    return sharedSize() + _cursors[privatePool][1] + bvhLine;
}

// Private arrays begin where the longest shared pool ends, and that end can move with a later
// allocation. Take addresses after the last `allocate`, or private ones may be stale. A buffer
// equal to a default one has address 0.
std::uint64_t ScratchAllocator::addressOf(const SharedBuilderBuffer& buffer) const {
    if (buffer == SharedBuilderBuffer{}) return 0;
    if (buffer.kind == privatePool) return _scratch + sharedSize() + buffer.offset;
    return (buffer.region ? _scratch : _destination) + buffer.offset;
}

// ---- From the leaves up

PLOCScratchInfo allocatePLOCScratch(const BVHDescriptor& d, ScratchAllocator& allocator) {
    PLOCScratchInfo info;
    Layout<PLOCScratchInfo> layout{allocator, info};
    const std::uint64_t count = d.primitiveCount, nodes = d.maxInnerNodeCount();
    // References are as wide as this many primitives need, 2, 4 or 8 bytes.
    const auto references = count * d.referenceWidth(count);
    if (pairsTriangles(d)) layout.addPairing(d, PLOCArrays::pairing, PLOCArrays::pairs);
    layout.add(PLOCArrays::sortedReferences, privatePool, references);
    if (d.builderKind == BVHBuilderKind::small) {
        // Either number can be the larger. 64 primitives with at least 1 under a node give 64 + 8
        // + 1 = 73 nodes; with at least 4 they give 16 + 2 + 1 = 19, and the primitives decide.
        layout.add(PLOCArrays::candidates, privatePool, 24 * std::max(nodes, count));
        layout.add(PLOCArrays::nodes, privatePool, 24 * nodes);
        layout.add(PLOCArrays::wideNodes, privatePool, 16 * nodes);
        layout.add(PLOCArrays::launchSizes, privatePool, 48);
        return info;
    }

    const bool sorts = d.flags.get<BVHFlags::Sort>(), bins = d.flags.get<BVHFlags::BinnedSAH>(),
               loads = d.flags.get<BVHFlags::LoadsBVH2>();
    const auto partitions = d.partitionCount();
    layout.add(PLOCArrays::references, 1, references);
    layout.add(PLOCArrays::partitionReferences, privatePool, partitions * d.referenceWidth(count));
    if (sorts) {
        layout.add({PLOCArrays::sortKeys, PLOCArrays::sortedKeys}, 1, 4 * count);
        // 1024 bytes for each started run of 2048 keys, and 1024 more: 2048 keys take 2048 bytes,
        // 2049 take 3072. The sums below take 8 bytes for each started run of 16384.
        layout.add(PLOCArrays::digitCounts, 1, roundDown((count + 2047) / 2, 1024) + 1024);
        layout.add(PLOCArrays::digitSums, 1, roundDown((count + 16383) / 2048, 8));
    }
    if (bins) {
        layout.add(PLOCArrays::bins, 1, 2 * count);
        // A binary tree over the partitions: 4 of them make 7 nodes, 252 bytes. With `LoadsBVH2`
        // it is private, out of reach of the other pools, and `partitionRoots` is left out.
        layout.add(PLOCArrays::partitionTree, loads ? privatePool : 1, (2 * partitions - 1) * 36);
    }
    if (bins && !sorts) {
        // Partitions of fewer than 512 primitives are binned in blocks of their own size, so no
        // block spans more than a partition's worth.
        const std::uint64_t binned = std::min(d.partitionSize, 512u);
        layout.add(PLOCArrays::blocks, 1,
                   std::max(96 * divideUp(count, 512), roundDown((count + 1023) / 256, 4)));
        layout.add(PLOCArrays::blockBins, 1, 2880 * divideUp(count, binned));
        layout.add(PLOCArrays::partitionOrder, 1, 4 * partitions);
        layout.add(PLOCArrays::launchSizes, privatePool, 336);
    }
    if (!bins || !loads) layout.add(PLOCArrays::partitionRoots, privatePool, 4 * partitions);
    layout.add(PLOCArrays::partitions, privatePool, 128 * (partitions + 1));
    layout.add(PLOCArrays::allNodes, privatePool,
               std::max(40 * nodes + 24 * (count + partitions), 28 * count));
    layout.add(PLOCArrays::counters, privatePool, 16);
    layout.add(PLOCArrays::partitionSizes, privatePool, 4 * partitions);
    layout.add(PLOCArrays::partitionBoxes, privatePool, 24 * partitions);
    return info;
}

// ---- From the top down

namespace {

/// Sums over runs of 4096 inner nodes, and over runs of those.
std::uint64_t prefixSumBytes(std::uint64_t nodes) {
    // One step turns a run into one sum, so up to 4096 * 4096 nodes are done in a single step.
    constexpr std::uint64_t run = 4096, mostInOneStep = run * run;
    auto level = roundUp(nodes, run);
    // A single run needs no sums of runs, so up to 4096 nodes take no memory here.
    if (level <= run) return 0;
    std::uint64_t sums = 0;
    bool isLast = false;
    while (!isLast) {
        // Decided before the division, as the level then shrinks to at most one run. 10000 nodes
        // become 3 sums, kept as 4096 numbers or 16384 bytes. 20000000 become 4883 and then 2,
        // kept as 8192 + 4096 numbers or 49152 bytes.
        isLast = level <= mostInOneStep;
        level = divideUp(level, run);
        sums += roundUp(level, run);
    }
    return sums * sizeof(std::uint32_t);
}

// Sizes the arrays of a top-down build from numbers worked out once, in the order of the fields,
// which is why `d` comes first. Call `addTree`, then `addWork`, then either `addWideConversion` or
// `addEncoding`: the last step shares arrays of the first two, and needs `nodeOffsetWidth` set.
struct TopDownLayout : Layout<TopDownScratchInfo> {
    TopDownLayout(const BVHDescriptor& d, ScratchAllocator& allocator, TopDownScratchInfo& info)
        : Layout{allocator, info}, d(d) {}

    const BVHDescriptor& d;
    const bool isMotion = d.isMotion(), isWide = d.isWide();
    const std::uint64_t references = d.referenceCount(), leaves = d.topDownLeafNodeCapacity(),
                        innerNodes = d.maxInnerNodeCount();
    // A wide build first makes a binary tree, with one inner node fewer than leaves: 100 leaves
    // give 199 nodes. There is at least one reference and so one leaf, and the subtraction cannot
    // wrap.
    const std::uint64_t nodes = leaves + (isWide ? leaves - 1 : innerNodes);
    // Below 2048 references there are none, and the arrays for batches are empty. 2048 references
    // make 4 batches, or 8 for instances.
    const std::uint64_t batches =  ///< of large builds
        references < d.fewestBatched ? 0 : divideUp<std::uint64_t>(references, d.batchSize());

    // A wide build has arrays that are no longer in use when others are needed.
    const std::uint64_t leafBytes = (isMotion ? 136 : 72) * leaves;
    const std::uint64_t sortedBytes = references * d.referenceWidth(references);
    // `nextOrder` needs 4 bytes for a reference, so it fits into the sorted references unless
    // these are 2 bytes wide.
    const bool sharesSorted = isWide && sortedBytes >= 4 * references;
    const bool sharesBins = isWide && 24 * innerNodes >= 1732 * batches;

    void addTree() {
        // Encoding uses pool 2, which lies over pool 1, so the tree has to be private to outlive
        // the work arrays. A wide build has no such step and can keep it in pool 1.
        const auto pool = isWide ? 1 : privatePool;
        add(TopDownArrays::leaves, 1, leafBytes);
        add(TopDownArrays::tree, pool, 16);
        add(TopDownArrays::nodes, pool, (isMotion ? 64 : 32) * nodes);
        add(TopDownArrays::leafReferences, pool, references * d.referenceWidth(d.primitiveCount));
        if (isMotion) add(TopDownArrays::motionReferences, pool, 60 * references);
        add(TopDownArrays::order, pool, 4 * references);
        if (!isWide) {
            // Numbers of children take 2 to 4 bytes: 200 nodes would fit in 1 but get 2, and
            // 100000 nodes get 3.
            const auto width = std::clamp<std::uint64_t>(indexWidth(nodes), 2, 4);
            add(TopDownArrays::children, privatePool, d.treeWidth * nodes * width);
        }
        add({TopDownArrays::levelStarts, TopDownArrays::levelEnds}, pool, 132);
    }

    void addWork() {
        // Moving primitives need the array too, even without spatial splits.
        const bool splits = d.useSpatialSplits() || (isMotion && !d.isInstances());
        add(TopDownArrays::references, 1, 24 * references);
        add(TopDownArrays::parents, 1, 4 * nodes);
        // An array left out here, or the bins below, gets its memory in `addWideConversion`.
        if (!sharesSorted) add(TopDownArrays::nextOrder, 1, 4 * references);
        add(TopDownArrays::sides, 1, 6 * references);
        add({TopDownArrays::work, TopDownArrays::nextWork}, 1, 16);
        add(TopDownArrays::finalSizes, 1, 128);
        if (isMotion) {
            add({10, 11}, 1, 16);
            add({12, 13, 26}, 1, 4);
        }
        // 4 bytes for each started run of 1024 references: 1024 take 4 bytes, 1025 take 8.
        add(TopDownArrays::blockSums, 1, roundDown((references + 1023) / 256, 4));
        add(TopDownArrays::leafWork, 1, 16 * leaves);
        add(TopDownArrays::batchWork, 1, 16 * batches);
        add(TopDownArrays::nextLeafWork, 1, 16 * leaves);
        add(TopDownArrays::nextBatchWork, 1, 16 * batches);
        if (splits) add(TopDownArrays::spatialSplits, 1, 8 * 2 * batches);
        if (!sharesBins) add(TopDownArrays::bins, 1, 1732 * batches);
        add(TopDownArrays::splits, 1, 200 * 2 * batches);
        if (isMotion) add(TopDownArrays::motionBins, 1, 1536 * batches);
        add(TopDownArrays::counters, 1, 12);
        add(TopDownArrays::passSizes, 1, 144);
        if (pairsTriangles(d)) addPairing(d, TopDownArrays::pairing, TopDownArrays::pairs);
        if (d.isInstances())
            add(TopDownArrays::instances, 1, (isMotion ? 56ull : 24ull) * d.instanceCount);
        add(TopDownArrays::setup, privatePool, 24);
    }

    void addWideConversion() {
        // Entry 50 takes over the memory of the leaves where that is large enough: 100 leaves
        // without motion have 7200 bytes, and their 199 nodes need 4378. Writing it destroys the
        // leaves.
        if (leafBytes >= 22 * nodes) {
            share(50, TopDownArrays::leaves);
        } else {
            add(50, 1, 22 * nodes);
        }
        add(51, privatePool, 20 * innerNodes);
        add(TopDownArrays::wideReferences, privatePool, sortedBytes);
        // Has to follow the line that allocates `wideReferences`, since sharing copies the entry
        // as it is now.
        if (sharesSorted) share(TopDownArrays::nextOrder, TopDownArrays::wideReferences);
        add(53, privatePool, info.nodeOffsetWidth * innerNodes);
        share(54, TopDownArrays::references);
        add(55, privatePool, 24 * innerNodes);
        if (sharesBins) share(TopDownArrays::bins, 55);
        if (6 * references >= 8 * innerNodes) {
            share(57, TopDownArrays::sides);
        } else {
            add(57, 1, 8 * nodes);
        }
        add(TopDownArrays::levelCounts, privatePool, 128);
        add(TopDownArrays::launchSizes, privatePool, 336);
        const auto fewest = std::min(innerNodes, nodes);
        // Five times 4 bytes for each started run of 128 nodes: 20 bytes up to 128 nodes, 40 from
        // 129 on.
        add(56, privatePool, fewest < 129 ? 20 : 5 * roundDown((8 * fewest + 1023) / 256, 4));
        add(60, privatePool, 4);
    }

    void addEncoding(std::uint64_t bodySize) {
        const auto unit = d.riaGen < 5 ? 8 : 4;
        add({35, TopDownArrays::firstSums, TopDownArrays::secondSums}, 2, 4 * innerNodes);
        add({TopDownArrays::firstBlockSums, TopDownArrays::secondBlockSums}, 2,
            prefixSumBytes(innerNodes));
        // Wide enough for an offset into the body, counted in units. A body of 400000 bytes has
        // 50000 units of 8, which fit in 2 bytes, but 100000 units of 4, which need 3.
        add(44, privatePool, nodes * indexWidth(divideUp(bodySize, unit)));
        add({45, 46}, privatePool, 4 * nodes);
        add(TopDownArrays::outputCounters, privatePool, 32);
        if (!d.isRefittable()) return;
        // These two have the sizes that `withRefitOrder` adds to the structure, and have to change
        // together with it.
        add(TopDownArrays::refitHeader, privatePool, 272);
        add(TopDownArrays::refitOrder, privatePool, roundUp(info.nodeOffsetWidth * innerNodes, 8));
    }
};

}  // namespace

// `bodySize` is the `body` of `calcRiaBvhSize` for the same descriptor; another value would change
// the widths of offsets, and with them the scratch size.
TopDownScratchInfo allocateTopDownScratch(const BVHDescriptor& descriptor,
                                          ScratchAllocator& allocator, std::uint64_t bodySize) {
    TopDownScratchInfo info;
    TopDownLayout layout(descriptor, allocator, info);
    layout.addTree();
    layout.addWork();
    info.nodeOffsetWidth = nodeOffsetWidth(bodySize);
    if (descriptor.isWide()) {
        layout.addWideConversion();
    } else {
        layout.addEncoding(bodySize);
    }
    return info;
}

}  // namespace Zarn
