/// The image state: what a shader's texture unit reads at a texture's index of the image-state
/// pool.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

using ImageState = std::array<std::uint64_t, 3>;

enum class ImageKind : std::uint8_t {
    d1,
    d1Array,
    d2,
    d2Array,
    d2Multisample,
    d3,
    cube,
    cubeArray,
    d2MultisampleArray,
};

struct ImageShape : Word<ImageShape, std::uint64_t> {
    struct Kind : Field<0, 4> {};
    struct MemoryOrder : Field<4, 2> {};
    struct Format : Field<6, 7> {};
    struct ComponentType : Field<13, 3> {};
    // 0 to 3: red to alpha of the storage; 4: one; 5: zero.
    struct Red : Field<16, 3> {};
    struct Green : Field<19, 3> {};
    struct Blue : Field<22, 3> {};
    struct Alpha : Field<25, 3> {};
    struct LastColumn : Field<28, 14> {};
    struct LastRow : Field<42, 14> {};
    struct FirstLevel : Field<56, 4> {};
    struct LastLevel : Field<60, 4> {};
    using Fields = FieldList<Kind, MemoryOrder, Format, ComponentType, Red, Green, Blue, Alpha,
                             LastColumn, LastRow, FirstLevel, LastLevel>;
};

struct ImageMemory : Word<ImageMemory, std::uint64_t> {
    struct Samples : Field<0, 2, 2> {};
    struct Address : Field<2, 36, 4> {};
    struct Mipmapped : Flag<38> {};
    struct Compressed : Flag<39> {};
    struct SparsePages : Field<40, 3> {};
    struct UnmappedReadsOne : Flag<43> {};  ///< the default value of sparse textures
    struct Transfer : Field<44, 2> {};
    /// The stride, the last layer or the last depth slice.
    struct Extent : Field<46, 16> {};
    struct AlignedLayers : Flag<62> {};  ///< layers begin at 16 KiB or at a page
    struct HasThirdWord : Flag<63> {};
    using Fields = FieldList<Samples, Address, Mipmapped, Compressed, SparsePages, UnmappedReadsOne,
                             Transfer, Extent, AlignedLayers, HasThirdWord>;
};

/// Third word of linear 2D arrays.
struct LinearLayers : Word<LinearLayers, std::uint64_t> {
    struct LastLayer : Field<0, 11> {};
    struct Distance : Field<11, 27, 7> {};  ///< less one unit
    using Fields = FieldList<LastLayer, Distance>;
};

/// Third word of all others. The pixel back end reads it too.
struct SecondPlane : Word<SecondPlane, std::uint64_t> {
    struct Address : Field<0, 36, 4> {};  ///< of the plane, else of the compression metadata
    struct Stride : Field<36, 16> {};     ///< in hardware units, less one
    struct ColorSpace : Field<52, 3> {};
    struct ChromaLocation : Field<55, 3> {};
    using Fields = FieldList<Address, Stride, ColorSpace, ChromaLocation>;
};

/// The extra word of an image-state pool entry.
struct ExtraTextureMetadata : Word<ExtraTextureMetadata, std::uint64_t> {
    struct Details : Field<0, 32> {};  ///< texels of a buffer, or how atomics find a texel
    struct ResidencySlot : Field<32, 32> {};
    using Fields = FieldList<Details, ResidencySlot>;
};

/// The extra word of a residency companion: from the texture's coordinates to those of its pages.
struct ResidencyScale : Word<ResidencyScale, std::uint64_t> {
    struct U : Field<0, 32> {};  ///< floats
    struct V : Field<32, 32> {};
    using Fields = FieldList<U, V>;
};

/// How shader atomics reach a layer. Textures without layers have only the level's offset.
struct AtomicLayers : Word<AtomicLayers> {
    struct Level : Field<0, 16> {};
    struct Layer : Field<16, 16> {};
    using Fields = FieldList<Level, Layer>;
};

}  // namespace Zarn
