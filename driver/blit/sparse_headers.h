/// Headers of compressed macroblocks are no part of the pages of a sparse texture, but go where the
/// pages go.
#pragma once

#include <cstdint>
#include <vector>

#include "driver/blit/dependent_blits.h"
#include "driver/hardware/fast_clear_arguments.h"

namespace Zarn {

class Texture;
struct SparseTextureCommand;  // sparse_requests.h

struct SparseHeaderCopy {
    GPUVirtualAddressRange source, destination;  ///< of the levels
    HeaderCopyArguments arguments;
    std::uint32_t columns, rows;
};

/// A part of an image that consists of whole pages. What lies outside does not count.
struct SparseTexels {
    const Texture& texture;
    TexturePlace place;
    std::uint64_t x = 0, y = 0, width = ~std::uint32_t{0}, height = ~std::uint32_t{0};
};

/// Adds the copies that take the headers there, one after the other.
void addHeaderCopies(std::vector<SparseHeaderCopy>& copies, const SparseTexels& source,
                     const SparseTexels& destination);
/// All that is left to do for the GPU where the kernel lets textures share pages.
std::vector<SparseHeaderCopy> headersOfKernelPages(const SparseTextureCommand& command);

}  // namespace Zarn
