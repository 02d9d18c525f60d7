/// The beginning of every global offset table: what linked fragment code asks about its pipeline.
#pragma once

#include <cstdint>

namespace Zarn::DylibBuiltinState {

struct MainBuiltinPsoState {
    std::uint32_t sampleCounts[2] = {};
    /// Functions that read and write the color attachments, in pairs.
    std::uint64_t libraryFunctionAddresses[16] = {};
    std::uint16_t drawBufferOffsets[8] = {};
};
static_assert(sizeof(MainBuiltinPsoState) == 152);

}  // namespace Zarn::DylibBuiltinState
