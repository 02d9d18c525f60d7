/// The two words by which the GPU knows a depth and stencil test, and the packed word of the
/// description from which they are made.
#pragma once

#include "driver/hardware/word.h"

namespace Zarn {

/// Values are those of the API.
struct DepthStencilStateWord : Word<DepthStencilStateWord, std::uint64_t> {
    // `Lowest` begins 13 bits in a row, `Masks` 16 more. With 0 and 32 the front takes bits 0 to
    // 12 and 32 to 47; with 13 and 48 the back takes 13 to 25 and 48 to 63, so the two never
    // overlap.
    template <unsigned Lowest, unsigned Masks>
    struct Face {
        struct Compare : Field<Lowest, 3> {};
        struct StencilFailure : Field<Lowest + 3, 3> {};
        struct DepthFailure : Field<Lowest + 6, 3> {};
        struct Pass : Field<Lowest + 9, 3> {};
        // Bit 12 in front, 25 at the back; the faces of `StencilWord` have no such bit.
        struct Enabled : Flag<Lowest + 12> {};
        struct ReadMask : Field<Masks, 8> {};
        struct WriteMask : Field<Masks + 8, 8> {};
    };
    using Front = Face<0, 32>;
    using Back = Face<13, 48>;
    // Starts right behind the back face's last bit, 25, so a longer `Face` would run into it.
    struct DepthCompare : Field<26, 3> {};
    struct DepthWrite : Flag<29> {};
    using Fields =
        FieldList<Front::Compare, Front::StencilFailure, Front::DepthFailure, Front::Pass,
                  Front::Enabled, Back::Compare, Back::StencilFailure, Back::DepthFailure,
                  Back::Pass, Back::Enabled, DepthCompare, DepthWrite, Front::ReadMask,
                  Front::WriteMask, Back::ReadMask, Back::WriteMask>;
};

/// What a pass has to load and store because of the test.
struct DepthStencilUsage : Word<DepthStencilUsage> {
    struct ReadsDepth : Flag<0> {};
    struct WritesDepth : Flag<1> {};
    struct ReadsStencil : Flag<2> {};
    struct WritesStencil : Flag<3> {};
    using Fields = FieldList<ReadsDepth, WritesDepth, ReadsStencil, WritesStencil>;
};

struct DepthWord : Word<DepthWord, std::uint64_t> {
    struct StencilFaces : Field<18, 2> {};
    // The reverse sense of `DepthWrite`, so the bit has to be inverted on the way here.
    struct WriteDisabled : Flag<53> {};
    struct Compare : Field<56, 3> {};
    using Fields = FieldList<StencilFaces, WriteDisabled, Compare>;
};

struct StencilWord : Word<StencilWord, std::uint64_t> {
    // Takes 28 bits, which leaves the top four of each half without a field.
    template <unsigned Lowest>
    struct Face {
        // The write mask is the lower one here, the upper one in `DepthStencilStateWord`.
        struct WriteMask : Field<Lowest, 8> {};
        struct ReadMask : Field<Lowest + 8, 8> {};
        // From here the order is also reversed, so fields move one by one: the back's `Pass` goes
        // from bit 22 to 48.
        struct Pass : Field<Lowest + 16, 3> {};
        struct DepthFailure : Field<Lowest + 19, 3> {};
        struct StencilFailure : Field<Lowest + 22, 3> {};
        struct Compare : Field<Lowest + 25, 3> {};
    };
    using Front = Face<0>;
    using Back = Face<32>;
    using Fields = FieldList<Front::WriteMask, Front::ReadMask, Front::Pass, Front::DepthFailure,
                             Front::StencilFailure, Front::Compare, Back::WriteMask, Back::ReadMask,
                             Back::Pass, Back::DepthFailure, Back::StencilFailure, Back::Compare>;
};

}  // namespace Zarn
