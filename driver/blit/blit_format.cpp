/*
 * Picks the pixel format through which a texture is viewed for a copy, and the codes by which
 * programs know it. getTextureViewFormat goes by the size of a whole texel alone, or looks the
 * format up: in the table of values if asked for, then by plane for the two formats with depth and
 * stencil, then by layout. The tables are constant, so no state is shared between calls. Codes of
 * 0 tell callers that no program fits.
 */
#include "driver/blit/blit_format.h"

#include <algorithm>
#include <span>

#include "platform/tellan/tlq_types.h"

namespace Zarn::BlitUtil {
namespace {

struct Alias {
    std::uint16_t first, last;  ///< pixel formats
    std::uint16_t view;         ///< 0: their own
    std::uint8_t kernelCode, commandCode;
};

// The search stops at the first hit, and no two ranges here overlap, so the order of rows is free.
// A new row has to keep it so.
constexpr Alias byLayout[] = {
    {1, 1, 13, 1, 1},        {10, 14, 13, 1, 1},      {253, 253, 13, 1, 1},
    {261, 262, 13, 1, 1},    {20, 20, 23, 2, 2},      {22, 26, 23, 2, 2},
    {250, 250, 23, 2, 2},    {30, 34, 33, 9, 6},      {40, 40, 0, 26, 17},
    {41, 41, 0, 29, 20},     {42, 42, 0, 27, 18},     {43, 43, 0, 30, 21},
    {44, 44, 0, 28, 19},     {53, 54, 53, 3, 3},      {55, 55, 55, 8, 5},
    {252, 252, 55, 8, 5},    {60, 60, 63, 10, 7},     {62, 66, 63, 10, 7},
    {70, 74, 73, 17, 11},    {80, 81, 73, 17, 11},    {84, 85, 73, 17, 11},
    {300, 304, 73, 17, 11},  {90, 91, 91, 25, 16},    {94, 94, 91, 25, 16},
    {554, 555, 91, 25, 16},  {586, 587, 91, 25, 16},  {628, 629, 91, 25, 16},
    {92, 92, 0, 31, 22},     {93, 93, 0, 32, 23},     {103, 105, 103, 11, 8},
    {110, 110, 113, 18, 12}, {112, 116, 113, 18, 12}, {313, 315, 113, 18, 12},
    {556, 556, 113, 18, 12}, {637, 641, 113, 18, 12}, {123, 125, 123, 23, 15},
    {323, 325, 123, 23, 15}, {500, 500, 13, 1, 1},    {502, 503, 13, 1, 1},
    {520, 520, 13, 1, 1},    {522, 523, 13, 1, 1},    {540, 542, 13, 1, 1},
    {552, 553, 552, 34, 25}, {576, 577, 576, 2, 2},   {578, 579, 578, 10, 7},
    {603, 604, 603, 2, 2},   {605, 605, 605, 10, 7},  {606, 606, 576, 2, 2},
};

constexpr Alias ofValues[] = {
    {10, 11, 10, 1, 1},    {12, 12, 0, 4, 1},     {14, 14, 0, 4, 1},     {22, 22, 0, 5, 2},
    {24, 24, 0, 5, 2},     {25, 25, 0, 7, 4},     {32, 32, 0, 12, 6},    {34, 34, 0, 12, 6},
    {54, 54, 0, 3, 3},     {62, 62, 0, 13, 7},    {64, 64, 0, 13, 7},    {65, 65, 0, 15, 9},
    {72, 72, 0, 19, 11},   {74, 74, 0, 19, 11},   {302, 302, 0, 19, 11}, {304, 304, 0, 19, 11},
    {104, 104, 0, 11, 8},  {105, 105, 0, 16, 10}, {112, 112, 0, 20, 12}, {114, 114, 0, 20, 12},
    {314, 314, 0, 20, 12}, {115, 115, 0, 21, 13}, {315, 315, 0, 21, 13}, {556, 556, 0, 21, 13},
    {124, 124, 0, 23, 15}, {324, 324, 0, 23, 15}, {125, 125, 0, 22, 14}, {325, 325, 0, 22, 14},
};

/// By plane: depth, then stencil.
constexpr Alias depth24Stencil8[] = {{255, 255, 53, 33, 24}, {255, 255, 13, 1, 1}};
constexpr Alias depth32Stencil8[] = {{260, 260, 55, 8, 5}, {260, 260, 13, 1, 1}};

BlitFormat bySize(std::uint32_t bytes, bool wide) {
    switch (bytes) {
        case 1:
            return {13, 1, 1, 1};
        case 2:
            return {23, 2, 2, 1};
        case 4:
            return {53, 3, 3, 1};
        case 8:
            return {103, 11, 8, 1};
        // 32 bytes are four texels of 8 bytes, or, if wide, fall through to 32 / 16 = 2 texels of
        // 16 bytes.
        case 32:
            if (!wide) return {113, 18, 12, 4};
            [[fallthrough]];
        case 16:
        case 64:
        case 128:
            return {123, 23, 15, bytes / 16};
        default:
            return {};
    }
}

const Alias* find(std::span<const Alias> aliases, std::uint64_t pixelFormat) {
    const auto alias = std::find_if(aliases.begin(), aliases.end(), [=](const Alias& row) {
        return row.first <= pixelFormat && pixelFormat <= row.last;
    });
    return alias == aliases.end() ? nullptr : &*alias;
}

const Alias* find(const BlitTexel& texel, BlitFormatAliasType type) {
    if (type == BlitFormatAliasType::values) {
        if (const auto* alias = find(ofValues, texel.pixelFormat)) return alias;
    }
    // The tables have two rows each. Any higher plane goes on to byLayout, which lists neither 255
    // nor 260, and ends as null.
    if (texel.plane < 2) {
        if (texel.pixelFormat == TLQPixelFormatDepth24Stencil8)
            return &depth24Stencil8[texel.plane];
        if (texel.pixelFormat == TLQPixelFormatDepth32Stencil8)
            return &depth32Stencil8[texel.plane];
    }
    return find(byLayout, texel.pixelFormat);
}

}  // namespace

BlitFormat getTextureViewFormat(const BlitTexel& texel, BlitFormatAliasType type, bool wide) {
    // Here all samples move as one unit: 4 samples of 4 bytes make 16 bytes, one texel of format
    // 123. The lookup below keeps samples apart and passes on their number.
    if (type == BlitFormatAliasType::size) return bySize(texel.bytes * texel.samples, wide);
    const auto* alias = find(texel, type);
    if (!alias) return {13, 0, 0, texel.samples};
    constexpr std::uint64_t byte = 13, normalizedByte = 10;
    std::uint64_t view = alias->view ? alias->view : texel.pixelFormat;
    // This follows the lookup, so it also catches stencil planes. Format 1 becomes 13 by layout
    // and then 10, still with codes 1 and 1.
    if (view == byte && type == BlitFormatAliasType::inTiles) view = normalizedByte;
    return {view, alias->kernelCode, alias->commandCode, texel.samples};
}

}  // namespace Zarn::BlitUtil
