/// What the programs read that clear whole macroblocks of compressed textures: one of them writes
/// the macroblocks' headers, the other their data. Blits run them, and render passes at their end.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

/// The state word of their keys.
struct FastClearWord : Word<FastClearWord> {
    struct Always : Constant<1, 1, 1> {};
    struct Metadata : Flag<2> {};  ///< writes headers; then there is no texel size
    struct TexelSize : Field<3, 8> {};
    struct CopiesHeaders : Flag<11> {};  ///< clears nothing, see `HeaderCopyArguments`
    using Fields = FieldList<Always, Metadata, TexelSize, CopiesHeaders>;
};

/// When pages of a sparse texture move, the headers of the macroblocks in them do too. In
/// macroblocks.
struct HeaderCopyArguments {
    struct Pair {
        std::uint32_t columns = 0, rows = 0;
    };
    Pair sourceLevel, destinationLevel;
    Pair source, destination;  ///< where the region begins
    std::uint8_t isLargeInterchange = 0;
    std::uint8_t gap21[3] = {};
};
static_assert(sizeof(HeaderCopyArguments) == 36);

struct FastClearArguments {
    std::array<std::uint8_t, 16> value{};  ///< of a texel, packed
    std::array<std::uint8_t, 4> texelCode{};
    // In macroblocks; turned for textures that are stored sideways.
    std::uint32_t levelWidth = 0, levelHeight = 0;
    std::uint32_t firstColumn = 0, firstRow = 0;
    std::uint32_t tiledStride = 0;  ///< texels of a row of tiles
    std::uint32_t sampleCount = 0;
    std::uint16_t compressionMode = 0;
    std::uint8_t isLargeInterchange = 0;  ///< macroblocks are 32 pixels wide
    std::uint8_t isTiled = 0;
};
static_assert(sizeof(FastClearArguments) == 48);

}  // namespace Zarn
