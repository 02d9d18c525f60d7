/// The only draw of a pass that is a blit. It has no vertices: the control stream itself says where
/// the corners of its triangles are.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "driver/compute/argument_tables.h"
#include "driver/hardware/blit_program_words.h"
#include "driver/programs/driver_variants.h"

namespace Zarn {

struct FastTriangles {
    std::uint32_t count, corners;
    std::uint32_t inputBytes;  ///< of a corner
    // As the GPU reads them: what the program gets, the corners of each triangle, where they are.
    std::span<const std::byte> inputs, order, places;
    bool coverPass = false;  ///< and reach beyond it
};

struct FastDraw {
    BlitFragmentWord program;
    BlitFragmentDriverTable driver;
    std::uint64_t buffer = 0;               ///< address
    std::span<const std::uint8_t> bytes{};  ///< copied for the program, in place of a buffer
    TextureRecord texture{};
    SamplerRecord sampler;
    FastTriangles triangles;
};

}  // namespace Zarn
