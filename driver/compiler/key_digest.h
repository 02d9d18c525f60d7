/// Under which identifier archives keep a program: a digest of its key and of the vertex format of
/// its pipeline. Archives are files, so what goes into the digest never changes.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "driver/compiler/program_key.h"

namespace Zarn {

/// The attributes that the vertex descriptor in a pipeline's script fetches from buffers, and the
/// layouts of these buffers. Empty without any.
std::vector<std::uint8_t> GetSerializedVertexFormat(std::span<const std::uint8_t> script);

platform::Sha256::Digest vendorPluginFunctionId(const ProgramKey& key,
                                                std::span<const std::uint8_t> script);

}  // namespace Zarn
