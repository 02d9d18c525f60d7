/// The pixel back-end state: how the GPU stores to a texture from render passes and shaders. Its
/// third word is that of the image state.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

using PixelBackEndState = std::array<std::uint64_t, 3>;

struct StoreShape : Word<StoreShape, std::uint64_t> {
    struct Kind : Field<0, 4> {};
    struct MemoryOrder : Field<4, 2> {};
    struct Format : Field<6, 7> {};
    struct ComponentType : Field<13, 3> {};
    // What the channels of the storage hold. 0 to 3: red to alpha.
    struct First : Field<16, 2> {};
    struct Second : Field<18, 2> {};
    struct Third : Field<20, 2> {};
    struct Fourth : Field<22, 2> {};
    struct LastColumn : Field<24, 14> {};
    struct LastRow : Field<38, 14> {};
    struct AccessPattern : Flag<52> {};
    struct LinearOption : Flag<53> {};
    struct Rotation : Field<54, 2> {};
    struct Samples : Field<56, 2, 2> {};
    struct Mipmapped : Flag<58> {};
    struct Compressed : Flag<59> {};
    struct Sparse : Flag<60> {};
    struct SparsePages : Field<61, 2> {};
    using Fields = FieldList<Kind, MemoryOrder, Format, ComponentType, First, Second, Third, Fourth,
                             LastColumn, LastRow, AccessPattern, LinearOption, Rotation, Samples,
                             Mipmapped, Compressed, Sparse, SparsePages>;
};

struct StoreMemory : Word<StoreMemory, std::uint64_t> {
    struct Address : Field<0, 36, 4> {};
    struct Level : Field<36, 4> {};
    struct LastLevel : Field<40, 4> {};
    struct Extent : Field<44, 16> {};  ///< as in the image state
    struct AlignedLayers : Flag<60> {};
    struct Transfer : Field<61, 2> {};
    struct HasThirdWord : Flag<63> {};
    using Fields =
        FieldList<Address, Level, LastLevel, Extent, AlignedLayers, Transfer, HasThirdWord>;
};

}  // namespace Zarn
