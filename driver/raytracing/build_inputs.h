/// What a build is made of, whichever builder does it.
#pragma once

#include "driver/raytracing/build_records.h"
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
    /// Of three arrays from `one` on, for one geometry at a time, and three from `all` on. `setup`:
    /// of builds from the top down.
    TrianglePairingAddresses pairing(const BuildInputs& inputs, std::size_t one, std::size_t all,
                                     std::uint64_t setup = 0) const {
        if (!inputs.pairCounts.gpuAddress) return {};
        return {inputs.pairCounts.gpuAddress,
                address(one),
                address(one + 2),
                address(all),
                address(all + 1),
                address(all + 2),
                address(one + 1),
                setup};
    }

private:
    const ScratchAllocator& _allocator;
    const Layout& _layout;
};

}  // namespace Zarn
