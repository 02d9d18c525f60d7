/// What the driver's kernel that copies tensors reads. A thread moves one unit: an element, or
/// several that share bytes.
#pragma once

#include <array>
#include <cstdint>

namespace Zarn {

struct TensorCopyArguments {
    /// By dimension, the innermost first. Dimensions without elements are left out: all 0.
    using Dimensions = std::array<std::uint64_t, 16>;

    // In units, from the addresses of the two tensors.
    Dimensions sourceOrigin{}, destinationOrigin{};
    Dimensions sourceStride{}, destinationStride{};  ///< in bytes
    /// Units of the slice in this dimension and all inner ones.
    Dimensions sourceCounts{}, destinationCounts{};
    std::uint32_t unitBytes = 0;
    std::uint32_t rank = 0;  ///< the larger of the two
    std::uint32_t sourceRank = 0, destinationRank = 0;
};
static_assert(sizeof(TensorCopyArguments) == 784);

}  // namespace Zarn
