/// The beginning of every global offset table: what linked fragment code asks about its pipeline.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

/// What such code asks about the pass when its program does not know the render targets.
struct StatelessPipelineMetadata {
    struct Target : Word<Target, std::uint16_t> {
        struct PartitionOffset : Field<0, 8> {};  ///< in the tile memory of a sample
        struct Packed : Flag<15> {};
        using Fields = FieldList<PartitionOffset, Packed>;
    };
    std::array<Target, 8> targets{};  ///< for each output; zeros for one that goes nowhere
    std::array<float, 4> blendColor{};
    std::array<std::uint64_t, 3> reserved{};
    std::array<std::uint64_t, 3> spilledTiles{};

    bool operator==(const StatelessPipelineMetadata&) const = default;
};
static_assert(sizeof(StatelessPipelineMetadata) == 80);

}  // namespace Zarn

namespace Zarn::DylibBuiltinState {

struct MainBuiltinPsoState {
    std::uint32_t sampleCounts[2] = {};
    /// Functions that read and write the color attachments, in pairs.
    std::uint64_t libraryFunctionAddresses[16] = {};
    std::uint16_t drawBufferOffsets[8] = {};
};
static_assert(sizeof(MainBuiltinPsoState) == 152);

}  // namespace Zarn::DylibBuiltinState
