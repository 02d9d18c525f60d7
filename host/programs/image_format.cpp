/*
 * Finds the pixel format for what a state word says of a texel: a code, a component type, a
 * transfer curve and an order of channels. Two constant tables hold the formats, one of single
 * texels and one of blocks. For single texels, findFormat takes code and type as binding and
 * weighs curve and channels as wishes; it turns to the blocks when no single texel fits. What it
 * returns points into the tables, so it stays valid and nobody has to free it.
 */
#include "host/programs/image_format.h"

namespace host {
namespace {

using enum Zarn::eZarnTextureFormatComponentType;  // clang 14 takes no alias
constexpr auto xr = extended;                      ///< range

// Code and type together are not unique: code 38 with unorm stands in six rows that differ in
// curve or channels. The order of rows counts too, since findFormat keeps the first of equals. One
// pixelFormat may stand under two codes, as 10 does under 0 and 1.
constexpr ImageFormat formats[] = {
    {10, 0, unorm, 1, "R001"},     {11, 0, unorm, 1, "R001", 1},   {1, 0, unorm, 1, "000R"},
    {12, 0, snorm, 1, "R001"},     {13, 0, uint, 1, "R001"},       {14, 0, sint, 1, "R001"},
    {10, 1, unorm, 1, "R001"},     {11, 1, unorm, 1, "R001", 1},   {1, 1, unorm, 1, "000R"},
    {20, 9, unorm, 2, "R001"},     {22, 9, snorm, 2, "R001"},      {23, 9, uint, 2, "R001"},
    {24, 9, sint, 2, "R001"},      {25, 9, real, 2, "R001"},       {20, 17, unorm, 2, "R001"},
    {30, 10, unorm, 2, "RG01"},    {31, 10, unorm, 2, "RG01", 3},  {32, 10, snorm, 2, "RG01"},
    {33, 10, uint, 2, "RG01"},     {34, 10, sint, 2, "RG01"},      {40, 11, unorm, 2, "BGR1"},
    {41, 13, unorm, 2, "ABGR"},    {42, 12, unorm, 2, "ABGR"},     {44, 12, unorm, 2, "GBAR"},
    {43, 14, unorm, 2, "BGRA"},    {53, 33, uint, 4, "R001"},      {54, 33, sint, 4, "R001"},
    {55, 33, real, 4, "R001"},     {60, 35, unorm, 4, "RG01"},     {62, 35, snorm, 4, "RG01"},
    {63, 35, uint, 4, "RG01"},     {64, 35, sint, 4, "RG01"},      {65, 35, real, 4, "RG01"},
    {70, 40, unorm, 4, "RGBA"},    {71, 40, unorm, 4, "RGBA", 1},  {72, 40, snorm, 4, "RGBA"},
    {73, 40, uint, 4, "RGBA"},     {74, 40, sint, 4, "RGBA"},      {80, 40, unorm, 4, "BGRA"},
    {81, 40, unorm, 4, "BGRA", 1}, {84, 40, unorm, 4, "GBAR"},     {85, 40, unorm, 4, "GBAR", 3},
    {90, 38, unorm, 4, "RGBA"},    {94, 38, unorm, 4, "BGRA"},     {91, 38, uint, 4, "RGBA"},
    {92, 37, real, 4, "RGB1"},     {93, 39, real, 4, "RGB1"},      {103, 49, uint, 8, "RG01"},
    {104, 49, sint, 8, "RG01"},    {105, 49, real, 8, "RG01"},     {110, 50, unorm, 8, "RGBA"},
    {112, 50, snorm, 8, "RGBA"},   {113, 50, uint, 8, "RGBA"},     {114, 50, sint, 8, "RGBA"},
    {115, 50, real, 8, "RGBA"},    {552, 50, xr, 8, "BGRA"},       {553, 50, xr, 8, "BGRA", 1},
    {554, 38, xr, 4, "BGR1"},      {555, 38, xr, 4, "BGR1", 1},    {123, 56, uint, 16, "RGBA"},
    {124, 56, sint, 16, "RGBA"},   {125, 56, real, 16, "RGBA"},    {576, 8, unorm, 2, "R001"},
    {577, 8, unorm, 2, "R001", 1}, {578, 34, unorm, 4, "RG01"},    {579, 34, unorm, 4, "RG01", 1},
    {603, 15, unorm, 2, "R001"},   {604, 15, unorm, 2, "R001", 3}, {587, 38, unorm, 4, "RGBA", 3},
    {606, 8, unorm, 2, "R001", 3}, {586, 38, unorm, 4, "RGBA", 1}, {628, 38, unorm, 4, "BGRA", 1},
    {605, 41, unorm, 4, "RG01"},   {629, 38, unorm, 4, "BGRA", 3},
};

/// Of blocks, whose type makes no difference to how they lie.
constexpr ImageFormat blockFormats[] = {
    {130, 116, unorm, 8, "", 0, 4, 4},    {132, 117, unorm, 16, "", 0, 4, 4},
    {134, 118, unorm, 16, "", 0, 4, 4},   {140, 119, unorm, 8, "", 0, 4, 4},
    {142, 120, unorm, 16, "", 0, 4, 4},   {150, 121, unorm, 16, "", 0, 4, 4},
    {151, 122, unorm, 16, "", 0, 4, 4},   {152, 123, unorm, 16, "", 0, 4, 4},
    {170, 91, unorm, 8, "", 0, 4, 4},     {174, 92, unorm, 16, "", 0, 4, 4},
    {178, 89, unorm, 16, "", 0, 4, 4},    {180, 88, unorm, 8, "", 0, 4, 4},
    {182, 90, unorm, 8, "", 0, 4, 4},     {203, 110, unorm, 16, "", 0, 4, 2},
    {204, 96, unorm, 16, "", 0, 4, 4},    {205, 97, unorm, 16, "", 0, 5, 4},
    {206, 98, unorm, 16, "", 0, 5, 5},    {207, 99, unorm, 16, "", 0, 6, 5},
    {208, 100, unorm, 16, "", 0, 6, 6},   {209, 111, unorm, 16, "", 0, 8, 4},
    {210, 101, unorm, 16, "", 0, 8, 5},   {211, 102, unorm, 16, "", 0, 8, 6},
    {212, 103, unorm, 16, "", 0, 8, 8},   {213, 104, unorm, 16, "", 0, 10, 5},
    {214, 105, unorm, 16, "", 0, 10, 6},  {215, 106, unorm, 16, "", 0, 10, 8},
    {216, 107, unorm, 16, "", 0, 10, 10}, {217, 108, unorm, 16, "", 0, 12, 10},
    {218, 109, unorm, 16, "", 0, 12, 12},
};

}  // namespace

const ImageFormat* findFormat(std::uint64_t code, ComponentType type, std::uint64_t transfer,
                              std::string_view channels) {
    const ImageFormat* found = nullptr;
    // Below the least score, so that a row with neither the wished curve nor the wished channels
    // is still found.
    int mostAlike = -1;
    for (const auto& format : formats) {
        const bool storesAlike = format.code == code && format.type == type;
        if (!storesAlike) continue;
        // A curve on both sides or on neither gives 4, the same curve 2 more, equal channels 1.
        // For code 40, unorm, curve 3 and RGBA, format 70 gets 1, 71 gets 5 and 85 gets 6: the
        // curve outweighs the channels.
        const int alike = 4 * (!format.transfer == !transfer) + 2 * (format.transfer == transfer) +
                          (format.channels == channels);
        // Equals lose to the earlier row: with no curve and no channels given, code 40 with unorm
        // yields 70 and not 80.
        if (alike <= mostAlike) continue;
        found = &format;
        mostAlike = alike;
    }
    if (found) return found;
    // The type is left out here, so a block is found whichever type the caller names. Its row has
    // no curve, even if one was asked for.
    for (const auto& format : blockFormats) {
        if (format.code == code) return &format;
    }
    return nullptr;
}

}  // namespace host
