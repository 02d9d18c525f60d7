/// The record by which the GPU knows a tensor; an array of them lies in the tensor-state pool.
#pragma once

#include <cstddef>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

struct TensorTypeByte : Word<TensorTypeByte, std::uint8_t> {
    struct Code : Field<3, 5> {};
    using Fields = FieldList<Code>;
};

/// Dimension 0 is the innermost. Extents and strides have 48 bits, the low 32 apart from the high
/// 16; strides are in bytes. Fields named after their offset are 0.
struct [[gnu::packed]] TensorState {
    /// There is no room for a sixteenth stride.
    static constexpr unsigned maximumRank = 15;

    std::uint64_t gpuAddress = 0;  ///< of the first element
    std::uint64_t at8 = 0;
    std::uint32_t extentsLow[4] = {};
    std::uint32_t stridesLow[3] = {};  ///< from dimension 1 on
    std::uint8_t at44 = 0;
    std::uint8_t type = 0;  ///< a `TensorTypeByte`
    std::uint16_t at46 = 0;
    std::uint16_t extentsHigh[4] = {};
    std::uint16_t stridesHigh[3] = {};
    std::uint16_t at62 = 0;
    std::uint32_t outerExtentsLow[12] = {};  ///< from dimension 4 on
    std::uint32_t outerStridesLow[11] = {};
    std::uint16_t outerExtentsHigh[12] = {};
    std::uint16_t outerStridesHigh[11] = {};
    std::uint64_t innermostStride = 0;
    std::uint8_t rank = 0;
    std::uint64_t at211 = 0;
    std::uint8_t elementBytes = 0;
    std::uint8_t at220[36] = {};

    void setExtent(unsigned dimension, std::uint64_t extent) {
        const bool outer = dimension >= 4;
        (outer ? outerExtentsLow[dimension - 4] : extentsLow[dimension]) = std::uint32_t(extent);
        (outer ? outerExtentsHigh[dimension - 4] : extentsHigh[dimension]) =
            std::uint16_t(extent >> 32);
    }
    void setStride(unsigned dimension, std::uint64_t bytes) {
        if (dimension == 0) {
            innermostStride = bytes;
            return;
        }
        const bool outer = dimension >= 4;
        (outer ? outerStridesLow[dimension - 4] : stridesLow[dimension - 1]) = std::uint32_t(bytes);
        (outer ? outerStridesHigh[dimension - 4] : stridesHigh[dimension - 1]) =
            std::uint16_t(bytes >> 32);
    }
};
static_assert(sizeof(TensorState) == 256);
static_assert(offsetof(TensorState, type) == 45);
static_assert(offsetof(TensorState, extentsHigh) == 48);
static_assert(offsetof(TensorState, outerExtentsLow) == 64);
static_assert(offsetof(TensorState, outerExtentsHigh) == 156);
static_assert(offsetof(TensorState, innermostStride) == 202);
static_assert(offsetof(TensorState, rank) == 210);
static_assert(offsetof(TensorState, elementBytes) == 219);

}  // namespace Zarn
