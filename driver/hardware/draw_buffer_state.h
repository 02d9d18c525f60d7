/// What compilers, pipelines and encoders know of the render targets of a pass. Part of the keys
/// under which fragment and tile programs are compiled, so its layout is fixed.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

/// One render target.
struct CorvicDrawBuffer : Word<CorvicDrawBuffer> {
    struct SourceFormat : Field<0, 5> {};  ///< of the pixel back end
    struct Components : Field<5, 3> {};    ///< units of tile memory that it takes
    struct GammaCorrection : Flag<8> {};
    struct Swizzle : Field<9, 3> {};
    struct PartitionOffset : Field<12, 8> {};  ///< in the tile memory of a sample
    struct KnownInTile : Flag<20> {};
    struct Slab : Field<21, 4> {};
    struct Packed : Flag<25> {};
    using Fields = FieldList<SourceFormat, Components, GammaCorrection, Swizzle, PartitionOffset,
                             KnownInTile, Slab, Packed>;

    static constexpr std::uint64_t openFormat = 23, openPartitionOffset = 0xFF;
    /// What a program reads and writes is said in masks, with so many bits for each target.
    static constexpr std::uint32_t mostUnits = 4;
};

/// All of them together.
struct DrawBuffersInCommon : Word<DrawBuffersInCommon> {
    struct Enabled : Field<0, 8> {};  ///< a bit for each target
    struct SampleCountLog2 : Field<8, 2> {};
    struct ColorSampleCountLog2 : Field<10, 2> {};
    struct PartitionSize : Field<12, 9> {};
    struct Spills : Flag<21> {};  ///< tile memory does not suffice
    struct SpillsKnown : Flag<22> {};
    struct EmulatedRaytracing : Flag<23> {};
    struct HighestSlab : Field<24, 4> {};
    struct UsesSlabs : Flag<28> {};
    using Fields = FieldList<Enabled, SampleCountLog2, ColorSampleCountLog2, PartitionSize, Spills,
                             SpillsKnown, EmulatedRaytracing, HighestSlab, UsesSlabs>;
};

struct _CorvicDrawBufferState {
    std::array<CorvicDrawBuffer, 8> targets{};
    DrawBuffersInCommon common;
    std::uint32_t reserved = 0;

    bool isEnabled(unsigned target) const {
        return common.get<DrawBuffersInCommon::Enabled>() >> target & 1;
    }
    // Left to be fixed when a pipeline is specialized.
    bool isRtFormatUnknown(unsigned target) const {
        return targets[target].get<CorvicDrawBuffer::SourceFormat>() ==
               CorvicDrawBuffer::openFormat;
    }
    bool isRtPartitionOffsetUnknown(unsigned target) const {
        return targets[target].get<CorvicDrawBuffer::PartitionOffset>() ==
               CorvicDrawBuffer::openPartitionOffset;
    }
    /// Whether it holds for any target, enabled or not.
    bool anyFunction(bool (_CorvicDrawBufferState::*predicate)(unsigned) const) const {
        for (unsigned target = 0; target < targets.size(); ++target) {
            if ((this->*predicate)(target)) return true;
        }
        return false;
    }

    friend bool operator==(const _CorvicDrawBufferState& a, const _CorvicDrawBufferState& b) {
        return a.common == b.common && a.targets == b.targets;
    }
    /// The same for a program that knows nothing of targets that are not enabled.
    bool looksLike(const _CorvicDrawBufferState& other) const {
        for (unsigned target = 0; target < targets.size(); ++target) {
            if (isEnabled(target) && !(targets[target] == other.targets[target])) return false;
        }
        return common == other.common;
    }
};
static_assert(sizeof(_CorvicDrawBufferState) == 40);

}  // namespace Zarn
