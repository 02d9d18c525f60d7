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

// ---- Scratch memory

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

/// Of a build from the leaves up. Kernels know the arrays by number.
struct PLOCScratchInfo {
    std::array<SharedBuilderBuffer, 28> entries;
    std::uint32_t layout = 2;
};
PLOCScratchInfo allocatePLOCScratch(const BVHDescriptor& descriptor, ScratchAllocator& allocator);

struct TopDownScratchInfo {
    std::array<SharedBuilderBuffer, 62> entries;
    std::uint64_t nodeOffsetWidth = 0;
};
TopDownScratchInfo allocateTopDownScratch(const BVHDescriptor& descriptor,
                                          ScratchAllocator& allocator, std::uint64_t bodySize);

/// Everything that an application has to know before a build.
TLQAccelerationStructureSizes accelerationStructureSizes(const BVHDescriptor& descriptor);

}  // namespace Zarn
