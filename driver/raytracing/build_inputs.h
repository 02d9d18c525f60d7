/// What a build is made of, whichever builder does it.
#pragma once

#include "driver/raytracing/builder_stream.h"
#include "driver/raytracing/bvh_sizes.h"
#include "driver/raytracing/instance_tables.h"

namespace Zarn {

struct BuildInputs {
    const BVHDescriptor& descriptor;
    const TLQAccelerationStructureDescriptor& application;
    GantrelTellanAccelerationStructure& destination;
    const ScratchAllocator& scratch;  ///< bound
    InstanceTables instances;
    BuilderBuffer pairCounts;  ///< a zero for each geometry whose triangles are paired
};
/// Addresses of scratch arrays, by their number.
template <class Layout>
class ScratchEntries {
public:
    ScratchEntries(const ScratchAllocator& allocator, const Layout& layout)
        : _allocator(allocator), _layout(layout) {}

    std::uint64_t address(std::size_t entry) const {
        return _allocator.addressOf(_layout.entries[entry]);
    }
    Counted counted(std::size_t entry, std::uint64_t elementBytes = 1) const {
        return {address(entry), _layout.entries[entry].size / elementBytes};
    }

private:
    const ScratchAllocator& _allocator;
    const Layout& _layout;
};

}  // namespace Zarn
