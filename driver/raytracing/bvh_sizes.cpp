/*
 * Works out how many bytes a tree and its build need, from the descriptor alone and before there
 * is a tree. The largest number of inner nodes comes first, by a formula for each builder, and
 * nearly all else grows with it. `calcRiaBvhSize` then adds up nodes, leaves and triangle blocks
 * to the body, and puts tables for copies, refits and the application's data behind it.
 * `accelerationStructureSizes` hands the result to the scratch allocator and runs the builder's
 * own allocation to see how far it gets. Most formulas are upper bounds, so lowering one can let a
 * build write past its memory.
 */
#include "driver/raytracing/bvh_sizes.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "driver/common/bits.h"

namespace Zarn {
namespace {

/// With all levels above them, eight below each node.
std::uint64_t nodesOverLeaves(std::uint64_t leaves) {
    // The lowest level counts as well: 100 leaves give 100 + 13 + 2 + 1 = 116. One leaf gives 1,
    // and none give 0.
    auto nodes = leaves;
    while (leaves > 1) {
        leaves = divideUp(leaves, BVHDescriptor::treeWidth);
        nodes += leaves;
    }
    return nodes;
}

// Adds a tree over the partitions, a node for each partition and the nodes inside them. 100000
// primitives in partitions of 8192, at most 16384 leaves in one and at least 4 under a node, make
// 13 partitions: 6 nodes on top, 13, and 32767 inside, 32786 in all.
std::uint64_t mediumInnerNodes(const BVHDescriptor& d) {
    constexpr std::uint64_t partitionsOfLeaf = 3;
    const std::uint64_t perNode = d.minPrimitivesPerInnerNode;
    const auto partitions = d.partitionCount();
    const auto top = nodesOverLeaves(divideUp(partitions, partitionsOfLeaf));
    // Partitions can be uneven, so two cases are compared: all of the usual size, or fewer that
    // are filled to the limit. In the example above these are 2341 * 13 = 30433 and 4681 * 7 =
    // 32767.
    const auto nominal =
        nodesOverLeaves(divideUp<std::uint64_t>(d.partitionSize, perNode)) * partitions;
    const auto fullest = nodesOverLeaves(divideUp<std::uint64_t>(d.leavesPerPartition, perNode)) *
                         divideUp<std::uint64_t>(d.primitiveCount, d.leavesPerPartition);
    return std::max<std::uint64_t>(top, 1) + partitions + std::max(nominal, fullest);
}

std::uint64_t topDownInnerNodes(const BVHDescriptor& d) {
    constexpr std::uint64_t width = BVHDescriptor::treeWidth;
    // A minimum of 0 means that nothing is grouped, and must not reach the division.
    const auto groups =
        d.minPrimitivesPerInnerNode ? divideUp(d.referenceCount(), d.minPrimitivesPerInnerNode) : 0;
    if (d.isWide()) return nodesOverLeaves(groups);
    const bool isGrouped = d.maxPrimitivesPerInnerNode != 0;
    const auto below = isGrouped ? groups : d.topDownLeafNodeCapacity();
    const bool keyframes = !d.isInstances() && d.motionKeyframeCount >= 2;
    // Nodes above `below` others, when they are filled as badly as the bound allows. 100 below
    // give 797 / 14 + 1 = 57, or 401 / 5 = 80 for primitives with keyframes; 1 below gives 1
    // either way.
    const auto above = keyframes ? (4 * below + 1) / 5 : (below * width - 3) / (2 * width - 2) + 1;
    // Groups are inner nodes themselves and count too; leaf nodes do not.
    return isGrouped ? below + above : above;
}

}  // namespace

std::uint64_t BVHDescriptor::partitionCount() const {
    return divideUp<std::uint64_t>(primitiveCount, partitionSize);
}

// Leaves with the fewest primitives allowed make the most leaves.
std::uint64_t BVHDescriptor::topDownLeafNodeCapacity() const {
    return divideUp(referenceCount(), minPrimitivesPerLeaf);
}

// At least 1, even for an empty tree. Others rely on it: `triangleBlocks` divides by the number of
// nodes, and `primitiveLeaves` takes one node's share off.
std::uint64_t BVHDescriptor::maxInnerNodeCount() const {
    const auto count =
        builderKind == BVHBuilderKind::medium ? mediumInnerNodes(*this)
        : builderKind == BVHBuilderKind::small
            ? nodesOverLeaves(divideUp<std::uint64_t>(primitiveCount, minPrimitivesPerInnerNode))
            : topDownInnerNodes(*this);
    return std::max<std::uint64_t>(count, 1);
}

// ---- The structure

namespace {

/// Bytes, without and with motion.
struct LeafFormat {
    std::uint32_t bytes[2];
    std::uint32_t withData[2], withDataBefore5[2];  ///< with data of the application in them
    // Zero for all but triangles; `triangleBlocks` divides by it, and runs for triangles alone.
    std::uint32_t perBlock[2];                      ///< leaves that a block of triangles takes
};
// Rows are found by the value of `BVHLeafClass`, so they have to stay in its order.
constexpr LeafFormat leafFormats[] = {
    {{128, 44}, {}, {}, {}},                    // instances
    {{44, 84}, {52, 92}, {64, 96}, {4, 3}},     // triangles
    {{60, 112}, {76, 124}, {96, 128}, {4, 2}},  // pairs of triangles
    {{32, 60}, {40, 68}, {48, 96}, {}},         // boxes
    {{16, 28}, {24, 36}, {32, 48}, {}},         // curves
};
constexpr std::uint32_t behindLeaf = 4;  ///< bytes that every leaf has reserved

/// Older generations have leaves of a few sizes only.
std::uint32_t leafBytesBefore5(std::uint32_t bytes) {
    // Ascending, so that the first size that fits is the smallest. A triangle's 44 bytes and the 4
    // behind them take 48; a moving one's 84 take 96.
    constexpr std::uint32_t sizes[] = {32, 48, 64, 96};
    for (const auto size : sizes) {
        if (bytes + behindLeaf <= size) return size;
    }
    return 128;
}

}  // namespace

// Data of the application goes before the packed format, and that before the plain one. Sizes with
// data are final for older generations and are not rounded again.
std::uint32_t leafBytes(const BVHDescriptor& d, BVHLeafClass leafClass) {
    constexpr std::uint32_t packedBytes = 64;
    const auto& format = leafFormats[std::size_t(leafClass)];
    const bool isMoving = d.isMotion(), isNew = d.riaGen >= 5;
    if (d.primitiveDataSize) return (isNew ? format.withData : format.withDataBefore5)[isMoving];
    if (d.getPrimLeafEncodingMode() == PrimLeafEncodingMode::triangleBlocks) return packedBytes;
    return isNew ? format.bytes[isMoving] : leafBytesBefore5(format.bytes[isMoving]);
}

namespace {

/// With what lies behind it.
std::uint64_t leafStride(const BVHDescriptor& d) {
    // These sizes have the reserved bytes in them already, or have none. Otherwise they are added:
    // a triangle of 44 bytes takes 48 from generation 5 on.
    const bool isWhole = d.riaGen < 5 || d.primitiveDataSize || (d.isInstances() && !d.isMotion());
    return leafBytes(d) + (isWhole ? 0 : behindLeaf);
}

/// Records do not straddle lines more often than they must, which leaves gaps.
std::uint64_t gapOf(std::uint64_t stride) {
    if (stride % bvhLine == 0) return 0;
    // A short record may lose the rest of its line. A longer one loses the largest power of two in
    // what it has beyond whole lines: 32 for 44 bytes.
    return stride < bvhLine / 2 ? bvhLine - stride : std::bit_floor(stride % bvhLine);
}

/// Leaves, and what the nodes above keep of them.
std::uint64_t bvhComputeSizeForLeaves(const BVHDescriptor& d, std::uint64_t nodes) {
    const auto leaves = d.referenceCount(), stride = leafStride(d);
    const bool isPacked = d.getPrimLeafEncodingMode() == PrimLeafEncodingMode::triangleBlocks;
    if (isPacked) {
        const auto perNode =
            d.geometryCount >= 2 ? 4ull * d.maxPrimitivesPerInnerNode + 60 : bvhLine;
        return (bvhLine + 8) * leaves + (perNode + 28) * nodes;
    }
    if (d.isInstances() && d.riaGen >= 5) return stride * leaves + bvhLine * nodes;
    // No more gaps than nodes, and no more than leaves.
    return stride * leaves + gapOf(stride) * std::min(leaves, nodes);
}

std::uint64_t primitiveLeaves(const BVHDescriptor& d, std::uint64_t nodes) {
    const auto references = d.referenceCount();
    // Curves that neither move nor have to be refitted or small get whole lines for each leaf, and
    // one line more.
    const bool isCoarse = d.leafClass() == BVHLeafClass::curves && !d.isRefittable() &&
                          !d.isMinimizeMemory() && !d.isMotion();
    auto size = isCoarse ? (roundUp(leafStride(d), bvhLine) + bvhLine) * references
                         : roundUp(bvhComputeSizeForLeaves(d, nodes), bvhLine);
    if (!d.isMotion()) return size;
    // 32 bytes for all nodes but one. A refittable tree stops after this and does without the
    // lines for groups below.
    size += roundDown(32 * nodes - 32, bvhLine);
    if (d.isRefittable()) return size;
    // The minimum is 0 where nothing is grouped, and would divide by zero.
    const auto perGroup = std::max<std::uint64_t>(d.minPrimitivesPerInnerNode, 1);
    return size + 2 * bvhLine * std::min(divideUp(references, perGroup), nodes);
}

/// Triangles once more, in blocks that the GPU tests at once.
std::uint64_t triangleBlocks(const BVHDescriptor& d, std::uint64_t nodes) {
    constexpr std::uint32_t mostBlocks = 4;
    const auto references = d.referenceCount();
    const auto perBlock = leafFormats[std::size_t(d.leafClass())].perBlock[d.isMotion()];
    if (d.builderKind == BVHBuilderKind::topDown && !d.isWide()) {
        // Full leaves of 8 triangles at 4 to a block take 2 blocks. The result is the smaller of
        // two bounds, one from the groups under a node and one from the leaves.
        const auto blocks =
            std::min(divideUp<std::uint32_t>(d.maxPrimitivesPerLeaf, perBlock), mostBlocks);
        return std::min(4 * bvhLine * divideUp(references, d.minPrimitivesPerInnerNode),
                        blocks * bvhLine * d.topDownLeafNodeCapacity());
    }
    // Here the average counts, in fractions, and is rounded once at the end. 1000 references under
    // 250 nodes are 4 each; at 4 to a block that is 7 / 4 = 1.75 blocks, and 437.5 become 438
    // lines.
    const auto perNode = std::max(double(references) / double(nodes), 1.0);
    const auto blocks = std::min((perNode + perBlock - 1) / perBlock, double(mostBlocks));
    return bvhLine * std::max<std::uint64_t>(std::uint64_t(std::ceil(blocks * double(nodes))), 1);
}

/// The first generation starts pages with what their leaves have in common.
std::uint64_t pageHeaders(std::uint64_t size, std::uint64_t stride) {
    constexpr std::uint64_t page = 16384;
    if (size <= page) return 0;
    const auto header = stride < 16 ? 512 : roundUp(16 * stride + 256, bvhLine);
    // A header takes room from its page, so pages are counted by what is left of them. 100000
    // bytes with headers of 1024 need 7 of them, 7168 bytes.
    return (size - header + page - 1) / (page - header) * header;
}

/// What a copy has to know to leave out unused nodes.
std::uint64_t withCompactionMetadata(const BVHDescriptor& d, std::uint64_t size, std::uint64_t body,
                                     std::uint64_t nodes) {
    constexpr std::uint64_t largeBody = 4194240;
    if (!d.requiresCompactionMetadata(d.getPrimLeafEncodingMode())) return size;
    if (d.builderKind == BVHBuilderKind::medium) {
        return roundUp(roundUp(size, bvhLine) + 12 * nodes + 80 * (d.partitionCount() + 1),
                       bvhLine);
    }
    const auto perNode = body + bvhLine - 1 < largeBody ? 12 : 20;
    // The same as 76 bytes and the nodes, rounded up to 8: 10 nodes of 12 bytes make 196, and so
    // 200.
    return roundUp(roundUp(size, 4) + roundDown(83 + nodes * perNode, 8), bvhLine);
}

/// The order in which a refit visits the nodes.
std::uint64_t withRefitOrder(const BVHDescriptor& d, std::uint64_t size, std::uint64_t body,
                             std::uint64_t nodes) {
    if (!d.isRefittable()) return size;
    constexpr std::uint64_t width = 2;
    switch (d.builderKind) {
        case BVHBuilderKind::small:
            return roundUp(size, bvhLine) + roundDown(nodes * width + 143, bvhLine);
        case BVHBuilderKind::medium:
            return roundUp(size, bvhLine) + nodes * width + 80 * (d.partitionCount() + 1);
        case BVHBuilderKind::topDown:
            break;
    }
    // Space for the header and order that `addEncoding` prepares in scratch memory, with offsets
    // of the same width.
    return roundUp(size + 272, 8) + roundUp(nodes * nodeOffsetWidth(body), 8);
}

/// Strides can have any size; too much stays too much for every memory.
std::uint64_t motionTransformBytes(const BVHDescriptor& d) {
    constexpr std::uint64_t most = 1ull << 60;
    const std::uint64_t count = d.motionTransformCount, stride = d.motionTransformStride;
    // Compared by division, since the product could wrap; the count is tested first, so none is
    // divided by. The limit leaves room for the sums that follow.
    return count && stride > most / count ? most : count * stride;
}

std::uint64_t withTables(const BVHDescriptor& d, std::uint64_t size) {
    if (d.isInstances()) {
        const auto transforms = d.isMotion() ? motionTransformBytes(d) : d.instanceCount * 48ull;
        return roundUp(size + transforms, bvhLine) + roundUp(80 + 16ull * d.instanceCount, bvhLine);
    }
    if (d.leafClass() == BVHLeafClass::curves) {
        // A 64-bit number, so that the product with the control points does not wrap.
        const std::uint64_t keyframes = std::max(d.motionKeyframeCount, 1u);
        size = roundUp(size, 16) + 16 * keyframes * d.controlPointCount;
    }
    if (d.primitiveDataSize) size = roundUp(size, 32) + d.primitiveDataSize;
    return roundUp(size, bvhLine) + 2 * bvhLine + roundUp(8ull * d.geometryCount, bvhLine);
}

}  // namespace

// `body` is taken before any table is added, because widths of offsets depend on it. The tables
// follow in a fixed order, each rounded from where the last one ended.
BVHSize calcRiaBvhSize(const BVHDescriptor& d) {
    const bool isMedium = d.builderKind == BVHBuilderKind::medium;
    const auto nodes = d.maxInnerNodeCount();
    auto size = 2 * bvhLine + bvhLine * nodes;
    if (d.isInstances()) {
        size += bvhComputeSizeForLeaves(d, nodes);
    } else if (d.geometryCount != 0) {
        size += primitiveLeaves(d, nodes);
    }
    if (d.isQTBEnabled()) size += triangleBlocks(d, nodes);
    // Medium trees get their page headers at the end instead, when the tables of their partitions
    // are counted and take part in the paging.
    if (d.riaGen == 1 && !isMedium) size += pageHeaders(size, leafStride(d));

    const auto body = size;
    const auto partitions = isMedium ? d.partitionCount() : 0;
    if (isMedium) size = roundUp(size + bvhLine * partitions + 8 * (partitions + 1), bvhLine);
    size = withCompactionMetadata(d, size, body, nodes);
    size = withRefitOrder(d, size, body, nodes);
    if (isMedium) size += 32 * (partitions + 1);
    if (isMedium && d.riaGen == 1) size += pageHeaders(size, leafStride(d));
    return {withTables(d, size), body};
}

TLQAccelerationStructureSizes accelerationStructureSizes(const BVHDescriptor& descriptor) {
    const auto size = calcRiaBvhSize(descriptor);
    // The structure's size has to be known first: arrays of the shared pools go into the
    // destination while they fit, and what does not fit makes up the scratch size.
    ScratchAllocator allocator(size.structure);
    // The entries are dropped here, and just the allocator's cursors matter. A change to either
    // allocation function therefore changes the reported size with it.
    if (descriptor.builderKind == BVHBuilderKind::topDown) {
        allocateTopDownScratch(descriptor, allocator, size.body);
    } else {
        allocatePLOCScratch(descriptor, allocator);
    }
    return {size.structure, allocator.scratchSize(), 0};
}

}  // namespace Zarn
