/// Builds and refits that wait for their turn: what the CPU still has to know of them.
#pragma once

#include <array>
#include <cstdint>

#include "driver/raytracing/builder_stream.h"
#include "driver/raytracing/bvh_descriptor.h"
#include "platform/gantrel/acceleration_structure.h"

namespace Zarn {

/// Scratch memory that pairs triangles; all 0 for builds that do without.
using TrianglePairingAddresses = std::array<std::uint64_t, 8>;

/// From the leaves up, in one partition.
struct SmallBuild {
    BuilderBuffer params;  ///< a `BVHSmallBuildParams`
    TrianglePairingAddresses pairing;
    BVHDescriptor descriptor;
    Ref<GantrelTellanAccelerationStructure> destination;
    BuilderBuffer resources;  ///< see `newResourceBuffer`
};
/// In many.
struct MediumBuild : SmallBuild {};

struct TopDownBuild {
    BVHDescriptor descriptor;
    Ref<GantrelTellanAccelerationStructure> destination;
    BuilderBuffer bindings;        ///< a `GBVHBindings`
    BuilderBuffer instanceParams;  ///< a `TopDownInstanceParams`; none for primitives
    /// Makes the structure of what was found: a `WideBuildParams`, or else a
    /// `HardwareFormatParams`.
    BuilderBuffer output;
    BuilderBuffer resources;
    TrianglePairingAddresses pairing;
    std::uint64_t setup;  ///< what the first kernel writes
    // Of the hardware format.
    BuilderBuffer counters;             ///< eight words
    std::array<BuilderBuffer, 2> sums;  ///< of nodes, level by level
    std::array<BuilderBuffer, 2> sumScratch;
    BuilderBuffer refitHeader, refitOrder;  ///< none unless it can be refitted
};

struct Refit {
    BVHDescriptor descriptor;
    Ref<GantrelTellanAccelerationStructure> source, target;
    BuilderBuffer params;  ///< a `RefitParams`; none when only a copy is wanted
    BuilderBuffer resources;
    bool refitsBlocks;  ///< of triangles
    bool refitsVertexData, refitsPrimitiveData;
    bool copies;
};

}  // namespace Zarn
