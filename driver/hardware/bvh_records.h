/// A tree for the GPU's own traversal, as far as the driver looks into one, and its serialized
/// form. All else in it is the builder's.
#pragma once

#include <cstddef>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

struct BVHVersion : Word<BVHVersion> {
    struct Format : Field<0, 29> {};
    struct TrianglePairs : Flag<29> {};
    struct Motion : Flag<30> {};
    struct Instances : Flag<31> {};
    using Fields = FieldList<Format, TrianglePairs, Motion, Instances>;
};

/// Offsets count from the start of the structure.
struct BVHHeader {
    std::uint8_t builder0[64];
    BVHVersion version;
    std::uint32_t builder68;
    std::uint64_t usedSize;
    std::uint8_t builder80[40];
    std::uint64_t instancesEnd, instancesStart;  ///< of the table of instances
    std::uint64_t builder136;
    std::uint64_t uniqueIdentifier;
};
static_assert(offsetof(BVHHeader, version) == 64);
static_assert(offsetof(BVHHeader, usedSize) == 72);
static_assert(offsetof(BVHHeader, instancesEnd) == 120);
static_assert(offsetof(BVHHeader, instancesStart) == 128);
static_assert(offsetof(BVHHeader, uniqueIdentifier) == 144);

struct BVHInstance {
    std::uint64_t record;  ///< where the instance's own record lies in the structure
    std::uint32_t child;   ///< its index; in a serialized structure its place among the children
    std::uint32_t builder12;
};
static_assert(sizeof(BVHInstance) == 16);

/// Where the record of an instance names the structure that it places. Moving instances have no
/// address.
struct BVHInstanceRecord {
    std::uint32_t index, address;

    static constexpr BVHInstanceRecord of(std::uint32_t generation, bool motion) {
        return generation >= 5 ? BVHInstanceRecord{motion ? 0u : 4u, 88} : BVHInstanceRecord{0, 84};
    }
};

/// In front of the used bytes of a serialized structure.
struct SerializedHeader {
    std::uint32_t chip = 0;
    BVHVersion version;
    std::uint64_t serializedSize = 0;  ///< this header included
    std::uint64_t structureSize = 0;
};
static_assert(sizeof(SerializedHeader) == 24);

/// By generation of the GPU's traversal.
constexpr std::uint32_t kBvhVersions[] = {0x1000,    0x1001007, 0x2001006,
                                          0x3001002, 0x4001001, 0x5001000};

}  // namespace Zarn
