/// Where a render pass finds its depth and stencil buffers, and what it does with them. The words
/// lie in the rendering half of a command, see `Zarn3DCommandCommonRec`.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

struct DepthStencilControl : Word<DepthStencilControl, std::uint64_t> {
    struct HasDepth : Flag<0> {};
    // Whether compression headers go with the surfaces.
    struct DepthLoadMetadata : Flag<2> {};
    struct StencilLoadMetadata : Flag<4> {};
    struct DepthStoreMetadata : Flag<6> {};
    struct StencilStoreMetadata : Flag<8> {};
    // What the command does.
    struct LoadStencil : Flag<14> {};
    struct LoadDepth : Flag<15> {};
    struct StoreStencil : Flag<18> {};
    struct StoreDepth : Flag<19> {};
    struct Depth16 : Flag<26> {};  ///< normalized integers of 16 bits
    // Of several samples; 0: nothing is resolved.
    struct StencilFilter : Field<56, 2> {};
    struct DepthFilter : Field<58, 2> {};
    using Fields = FieldList<HasDepth, DepthLoadMetadata, StencilLoadMetadata, DepthStoreMetadata,
                             StencilStoreMetadata, LoadStencil, LoadDepth, StoreStencil, StoreDepth,
                             Depth16, StencilFilter, DepthFilter>;
};

struct DepthStencilSize : Word<DepthStencilSize, std::uint64_t> {
    struct LastColumn : Field<0, 14> {};
    struct LastRow : Field<15, 14> {};
    using Fields = FieldList<LastColumn, LastRow>;
};

struct DepthStencilAddress : Word<DepthStencilAddress, std::uint64_t> {
    struct Address : Field<7, 33, 7> {};
    using Fields = FieldList<Address>;
};

/// From one layer to the next, in units of 128 bytes or of 16 KiB, less one.
struct DepthStencilStride : Word<DepthStencilStride, std::uint64_t> {
    struct InPages : Flag<0> {};
    struct Units : Field<14, 20> {};
    using Fields = FieldList<InPages, Units>;

    static constexpr std::uint64_t unit = 128, page = 16384;
    static constexpr DepthStencilStride of(std::uint64_t bytes) {
        if (bytes < unit) return {};
        const bool inPages = bytes >= page;
        return DepthStencilStride{}.set<InPages>(inPages).set<Units>(
            bytes / (inPages ? page : unit) - 1);
    }
};

/// The same between compression headers.
struct DepthStencilMetadataStride : Word<DepthStencilMetadataStride, std::uint64_t> {
    struct Units : Field<14, 18> {};
    using Fields = FieldList<Units>;

    static constexpr DepthStencilMetadataStride of(std::uint64_t bytes) {
        constexpr auto unit = DepthStencilStride::unit;
        if (bytes < unit) return {};
        return DepthStencilMetadataStride{}.set<Units>(bytes / unit - 1);
    }
};

/// What cleared stencil starts with.
struct StencilClear : Word<StencilClear> {
    struct Value : Field<0, 8> {};
    struct Bit8 : Flag<8> {};  ///< always
    struct Bit9 : Flag<9> {};  ///< unless nothing needs to be there when the pass begins
    using Fields = FieldList<Value, Bit8, Bit9>;
};

/// Of a pass with several layers: those that exist.
using LayerMask = std::array<std::uint64_t, 32>;

}  // namespace Zarn
