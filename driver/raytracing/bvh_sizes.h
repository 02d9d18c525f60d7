/// How large a tree for the GPU's own traversal becomes, and how its builders divide scratch
/// memory. Pure arithmetic on the descriptor: an application asks for the sizes first and builds
/// later, and both must find the same ones.
#pragma once

#include <array>
#include <cstdint>

#include "driver/raytracing/bvh_descriptor.h"

namespace Zarn {

/// Bytes of a cache line. Nodes and most arrays begin with one.
constexpr std::uint64_t bvhLine = 64;

struct BVHSize {
    std::uint64_t structure;
    std::uint64_t body;  ///< without what the builder appends to the nodes and leaves
};
BVHSize calcRiaBvhSize(const BVHDescriptor& descriptor);
/// Bytes of a leaf, as kernels are told. Some generations have 4 more reserved behind it.
std::uint32_t leafBytes(const BVHDescriptor& descriptor, BVHLeafClass leafClass);
inline std::uint32_t leafBytes(const BVHDescriptor& descriptor) {
    return leafBytes(descriptor, descriptor.leafClass());
}

/// Bytes of a node's offset, which counts lines of 64 bytes.
constexpr std::uint64_t nodeOffsetWidth(std::uint64_t bodySize) {
    return indexWidth((bodySize + 63) / 64);
}

// ---- Scratch memory (bvh_scratch.cpp)

/// One temporary array of a build. All zero stands for one that the build does without.
struct SharedBuilderBuffer {
    std::uint32_t kind = 0;  ///< its pool
    std::uint32_t region = 0;
    std::uint64_t offset = 0, size = 0;  ///< from the start of the region
    friend bool operator==(const SharedBuilderBuffer&, const SharedBuilderBuffer&) = default;
};

/// Arrays of one pool lie one after the other. Those of the first four pools are never in use at
/// the same time as those of another; they lie in the new structure itself (region 0) as long as
/// they fit there, else in the shared part of the scratch buffer (region 1). The last pool is the
/// private part behind it.
class ScratchAllocator {
public:
    static constexpr std::uint32_t privatePool = 4;

    explicit ScratchAllocator(std::uint64_t destinationSize) : _destinationSize(destinationSize) {}

    SharedBuilderBuffer allocate(std::uint32_t pool, std::uint64_t size);
    /// Of the shared part.
    std::uint64_t sharedSize() const;
    /// Of the scratch buffer that an application has to provide.
    std::uint64_t scratchSize() const;

    /// Once everything is allocated. `scratch`: a multiple of 64.
    void bind(std::uint64_t destination, std::uint64_t scratch) {
        _destination = destination;
        _scratch = scratch;
    }
    /// 0 for an array that the build does without.
    std::uint64_t addressOf(const SharedBuilderBuffer& buffer) const;

private:
    const std::uint64_t _destinationSize;
    std::array<std::array<std::uint64_t, 2>, privatePool + 1> _cursors{};
    std::uint64_t _destination = 0, _scratch = 0;
};

/// Arrays of a build from the leaves up, by the numbers that kernels know. A small build is a
/// single partition.
struct PLOCArrays {
    enum : std::size_t {
        candidates = 0,
        nodes = 1,
        wideNodes = 2,
        references = 3,
        sortedReferences = 4,
        partitionReferences = 5,
        sortKeys = 6,
        sortedKeys = 7,
        digitCounts = 8,
        digitSums = 9,
        partitions = 10,
        allNodes = 11,
        counters = 12,
        partitionSizes = 13,
        partitionBoxes = 14,
        partitionRoots = 15,
        bins = 16,
        partitionTree = 17,
        blocks = 18,
        blockBins = 19,
        partitionOrder = 20,
        launchSizes = 21,
        pairing = 22,  ///< and the next two
        pairs = 25,
        pairsOfGeometries = 26,
    };
};
struct PLOCScratchInfo {
    std::array<SharedBuilderBuffer, 28> entries;
    std::uint32_t layout = 2;
};
PLOCScratchInfo allocatePLOCScratch(const BVHDescriptor& descriptor, ScratchAllocator& allocator);

/// Those of a build from the top down. What only kernels know has no name here.
struct TopDownArrays {
    enum : std::size_t {
        pairing = 0,  ///< and the next two
        references = 3,
        parents = 4,
        nextOrder = 5,
        sides = 6,
        work = 7,
        nextWork = 8,
        finalSizes = 9,
        blockSums = 14,
        leafWork = 15,
        batchWork = 16,
        nextLeafWork = 17,
        nextBatchWork = 18,
        spatialSplits = 19,
        bins = 20,
        splits = 21,
        motionBins = 22,
        leaves = 23,
        counters = 24,
        passSizes = 25,
        tree = 27,
        nodes = 28,
        leafReferences = 29,
        motionReferences = 30,
        order = 31,
        children = 32,
        levelStarts = 33,
        levelEnds = 34,
        firstSums = 36,
        secondSums = 37,
        firstBlockSums = 38,
        secondBlockSums = 39,
        instances = 40,
        pairs = 41,  ///< and the next two
        refitHeader = 47,
        refitOrder = 48,
        outputCounters = 49,
        wideReferences = 52,
        levelCounts = 58,
        launchSizes = 59,
        setup = 61,
    };
};
struct TopDownScratchInfo {
    std::array<SharedBuilderBuffer, 62> entries;
    std::uint64_t nodeOffsetWidth = 0;
};
TopDownScratchInfo allocateTopDownScratch(const BVHDescriptor& descriptor,
                                          ScratchAllocator& allocator, std::uint64_t bodySize);

/// Everything that an application has to know before a build.
TLQAccelerationStructureSizes accelerationStructureSizes(const BVHDescriptor& descriptor);

}  // namespace Zarn
