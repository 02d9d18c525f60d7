/*
 * Describes pixel formats as compile-time constants and finds them by number. colour fills in what
 * the formats share; blocks, depth and video call it and adjust the result, while asVideo,
 * withAlpha and andByte change a finished format. The results stand in `rows`, and rowOf maps a
 * pixel format to its row. chooseTextureFormatOBJC reads through that map, and
 * chooseInterchangeFormat puts a few replacements before it and a test of the hardware code behind
 * it. Both return references to constants, and a number without a format gives
 * texFormatUnsupported.
 */
#include "driver/resources/textures/texture_format.h"

#include <algorithm>
#include <iterator>

namespace Zarn {
namespace {

using enum eZarnTextureFormatComponentType;
using enum RenderPixelType;
using Chroma = eZarnTextureFormatYUVType;
using Gamma = eZarnTextureFormatGammaEncoding;
using Depth = TextureDepthKind;

// How the stored values are encoded, kept as one argument so that a row can name it in a word. The
// defaults mean no encoding, which is what a builder uses when its row names no transfer.
struct Transfer {
    // Names the channels that are encoded. It does not follow the read order: sBGRA8 uses rgba
    // just as sRGBA8 does, while sARGB8 uses argb.
    Gamma gamma = Gamma::none;
    // The constants that set this also name channels in `gamma`. A test of the gamma encoding
    // alone therefore cannot tell sR from pqR; it takes both fields.
    bool pq = false;
};
// The suffix tells which channels are encoded, not how many a format has. The encoded video rows
// use sRG or pqRG although they read three channels, so the gamma encoding cannot be derived from
// the component count.
constexpr Transfer linear, sR{Gamma::r}, sRG{Gamma::rg}, sRGB{Gamma::rgba}, sARGB{Gamma::argb},
    pqR{Gamma::r, true}, pqRG{Gamma::rg, true}, pqRGB{Gamma::rgba, true};

// Counts the different stored channels that a map reads. Constants do not count and repeats count
// once: "RGB1" gives 3, "RRR1" gives 1 and "000R" gives 1.
constexpr std::uint8_t countChannels(const ChannelMap& swizzle) {
    std::uint8_t count = 0;
    // Steps through the sources by number, so red to alpha must be numbered without gaps, and the
    // constants 0 and 1 must lie outside that range or they would be counted as channels.
    for (auto channel = ChannelSource::red; channel <= ChannelSource::alpha;
         channel = ChannelSource(int(channel) + 1)) {
        // The comparison adds 0 or 1, however often the channel occurs in the map.
        count += std::find(swizzle.begin(), swizzle.end(), channel) != swizzle.end();
    }
    return count;
}

// The base of the other builders. The component count comes from the read map, so a row cannot
// state one that disagrees with it. Capabilities default to 3; rows that differ must say so, as
// R8_SNORM does with 1.
constexpr TextureFormat colour(std::string_view name, std::uint8_t code,
                               eZarnTextureFormatComponentType type, RenderPixelType render,
                               std::uint8_t bytes, ChannelMap read, ChannelMap store,
                               std::uint8_t capabilities = 3, Transfer transfer = linear) {
    // These values are matched to the members of TextureFormat by position, so their order must
    // follow its declaration. Members that are neither listed here nor set below keep their
    // defaults.
    TextureFormat format{name, code, type, render, countChannels(read)};
    // Bytes of a pixel, or of a whole block for the formats from blocks. Packed rows such as
    // YCBCR10_420_2PLANE_PACKED pass 0, which fitsInterchangeTiles takes as a size that the
    // surface alone knows. Just the first plane is set here: andByte fills in the second, and
    // video rows with two planes leave that entry at its default.
    format.planeBytesPerElement[0] = bytes;
    // For each of red, green, blue and alpha, the stored component it is read from. ARGB8 reads
    // with "GBAR": red comes from the second stored component and alpha from the first.
    format.swizzle = read;
    // The other direction: for each stored component, the channel that goes there. ARGB8 stores
    // with "ARGB", so alpha goes first and red second, where "GBAR" finds them again. If one of
    // the two maps of such a row changes, the other has to follow, or a pixel that is written and
    // read back has its channels swapped.
    format.storeSwizzle = store;
    format.capabilities = capabilities;
    // The transfer is split over two fields here. The builders that call colour pass theirs on and
    // do not set these fields again; depth passes none, so its formats stay linear.
    format.gammaEncoding = transfer.gamma;
    format.pq = transfer.pq;
    return format;
}

// For formats whose element is a block of pixels. `bytes` is the size of the block, so BC1 with 8
// bytes for 4 x 4 pixels takes 4 bits a pixel, and PVRTC2 with 8 bytes for 8 x 4 takes 2.
// Capabilities have no default here, because the block formats differ in them: the ASTC rows pass
// 0, and BC4 passes 3 or 1.
constexpr TextureFormat blocks(std::string_view name, std::uint8_t code,
                               eZarnTextureFormatComponentType type, std::uint8_t bytes,
                               std::uint8_t width, std::uint8_t height, ChannelMap read,
                               ChannelMap store, std::uint8_t capabilities,
                               Transfer transfer = linear) {
    // No block format names a render pixel type, so `none` is fixed here and is not a column of
    // the table.
    auto format = colour(name, code, type, none, bytes, read, store, capabilities, transfer);
    // newTextureData packs each side into four bits, so 15 is the largest that fits. The largest
    // in the table is 12.
    format.blockWidth = width;
    format.blockHeight = height;
    return format;
}

// For depth and stencil formats. The capabilities must be given: D32 has 4, S8 has 8, and
// D32FS8_2PLANE has 12, the bits of both.
constexpr TextureFormat depth(std::string_view name, std::uint8_t code,
                              eZarnTextureFormatComponentType type, RenderPixelType render,
                              std::uint8_t bytes, ChannelMap read, ChannelMap store,
                              std::uint8_t capabilities, Depth kind) {
    auto format = colour(name, code, type, render, bytes, read, store, capabilities);
    // Depth::none does not mean that the format is a colour: S8 passes it, as it has stencil but
    // no depth. The format with both passes f32, for its first plane.
    format.depthKind = kind;
    // An exponent: 1 << 5 is 32. newTextureData copies it into a field of three bits, so it can be
    // 7 at most.
    format.log2WidthAlignment = 5;
    return format;
}

// Marks a format whose planes follow the rules of a surface. hasTilesOfFormat then accepts it
// without comparing tile sizes, which matters for rows such as R10_1PLANE_PACKED, whose element
// size of 0 gives nothing to compare. The other fields stay as they are, so a format built by
// colour can be marked too, with no chroma set.
constexpr TextureFormat asVideo(TextureFormat format) {
    format.video = true;
    return format;
}

// Decides how large fitsSurface takes the second plane to be. For a texture of 1920 x 1080 that is
// 1920 x 1080 with chroma444, 960 x 1080 with chroma422 and 960 x 540 with chroma420. The
// comparison there needs both halved kinds to be numbered from halvedWidth on, with full below
// them.
constexpr Chroma chroma444 = Chroma::full, chroma422 = Chroma::halvedWidth,
                 chroma420 = Chroma::halvedBothWays;

// For formats with separate or interleaved chroma. They read as "RGB1", three components with
// alpha fixed at 1, and have capabilities of 3. `bytes` is the element size of the first plane
// alone: 1 for YCBCR8_420_2PLANE, 2 for YCBCR8_422_1PLANE, where the chroma lies between the luma.
constexpr TextureFormat video(std::string_view name, std::uint8_t code, RenderPixelType render,
                              std::uint8_t planes, std::uint8_t bytes, Chroma chroma,
                              Transfer transfer = linear) {
    // The component type follows from the render type, so the rows do not repeat it. Another
    // render type with an extended range has to be added here, or its formats would be described
    // as unorm.
    const auto type = render == xrf16 ? extended : unorm;
    auto format = colour(name, code, type, render, bytes, "RGB1", "RGBA", 3, transfer);
    // With two planes, fitsTexture lets a view begin at plane 1, and fitsSurface needs two
    // neighbouring planes in the surface.
    format.planeCount = planes;
    // Set for one plane as well, though fitsSurface looks at it from the second plane on and
    // fitsTexture when the view has several planes. In YCBCR8_422_1PLANE it therefore halves
    // nothing there.
    format.yuvType = chroma;
    return asVideo(format);
}

// Undoes the fixed alpha of video. The map and the count have to change together: colour has
// already counted 3 channels from "RGB1", and nothing counts again when the map is replaced.
constexpr TextureFormat withAlpha(TextureFormat format) {
    format.swizzle = "RGBA";
    format.componentCount = 4;
    return format;
}

/// A second plane has one byte more of each pixel: alpha, or stencil.
constexpr TextureFormat andByte(TextureFormat format) {
    // The count is what makes the second plane reachable. A view of plane 1 of D32FS8_2PLANE
    // passes the plane test of fitsTexture if its own format has one plane, since 1 + 1 does not
    // exceed 2.
    format.planeCount = 2;
    // fitsTexture compares element sizes plane by plane, so a view of this plane needs a format of
    // one byte, such as S8. The component count is not raised: D32FS8_2PLANE keeps the 1 that was
    // counted from "RRR1".
    format.planeBytesPerElement[1] = 1;
    return format;
}

// One line of the table. The last row must have the largest number, because lastPixelFormat is
// taken from it and sizes the map; a larger one further up would be written past the end of the
// map and stop the build. A number that occurs twice is not noticed: the later row wins.
struct Row {
    // The API's number, which has gaps: nothing stands between 1 and 10. It is no index into the
    // table; rowOf translates it.
    std::uint16_t pixelFormat;
    // Held by value in a constant table, so a reference to it that a lookup returns stays valid
    // while the program runs.
    TextureFormat format;
};

// clang-format off
constexpr Row rows[] = {
    //    name        code  type      render target   bytes  read    store   capabilities, transfer
    {  1, colour("A8",             0, unorm,    unorm8,              1, "000R", "ARRR")},
    { 10, colour("R8",             0, unorm,    unorm8,              1, "R001", "RRRR")},
    { 11, colour("sR8",            0, unorm,    unorm8,              1, "R001", "RRRR", 3, sR)},
    { 12, colour("R8_SNORM",       0, snorm,    snorm8,              1, "R001", "RRRR", 1)},
    { 13, colour("R8UI",           0, uint,     uint8,               1, "R001", "RRRR")},
    { 14, colour("R8I",            0, sint,     sint8,               1, "R001", "RRRR")},
    { 20, colour("R16",            9, unorm,    unorm16,             2, "R001", "RRRR", 1)},
    { 22, colour("R16_SNORM",      9, snorm,    snorm16,             2, "R001", "RRRR", 1)},
    { 23, colour("R16UI",          9, uint,     uint16,              2, "R001", "RRRR")},
    { 24, colour("R16I",           9, sint,     sint16,              2, "R001", "RRRR")},
    { 25, colour("R16F",           9, real,     f16,                 2, "R001", "RRRR")},
    { 30, colour("RG8",           10, unorm,    unorm8,              2, "RG01", "RGRR")},
    { 31, colour("sRG8",          10, unorm,    unorm8,              2, "RG01", "RGRR", 3, sRG)},
    { 32, colour("RG8_SNORM",     10, snorm,    snorm8,              2, "RG01", "RGRR", 1)},
    { 33, colour("RG8UI",         10, uint,     uint8,               2, "RG01", "RGRR")},
    { 34, colour("RG8I",          10, sint,     sint8,               2, "RG01", "RGRR")},
    { 40, colour("RGB565",        11, unorm,    f16UnsignedClamped,  2, "BGR1", "BGRR")},
    { 41, colour("RGB5A1",        13, unorm,    f16UnsignedClamped,  2, "ABGR", "ABGR")},
    { 42, colour("RGBA4",         12, unorm,    f16UnsignedClamped,  2, "ABGR", "ABGR")},
    { 43, colour("A1RGB5",        14, unorm,    f16UnsignedClamped,  2, "BGRA", "BGRA")},
    { 44, colour("BGRA4",         12, unorm,    f16UnsignedClamped,  2, "GBAR", "ARGB")},
    { 53, colour("R32UI",         33, uint,     uint32,              4, "R001", "RRRR")},
    { 54, colour("R32I",          33, sint,     sint32,              4, "R001", "RRRR")},
    { 55, colour("R32F",          33, real,     f32,                 4, "R001", "RRRR")},
    { 60, colour("RG16",          35, unorm,    unorm16,             4, "RG01", "RGRR", 1)},
    { 62, colour("RG16_SNORM",    35, snorm,    snorm16,             4, "RG01", "RGRR", 1)},
    { 63, colour("RG16UI",        35, uint,     uint16,              4, "RG01", "RGRR")},
    { 64, colour("RG16I",         35, sint,     sint16,              4, "RG01", "RGRR")},
    { 65, colour("RG16F",         35, real,     f16,                 4, "RG01", "RGRR")},
    { 70, colour("RGBA8",         40, unorm,    unorm8,              4, "RGBA", "RGBA")},
    { 71, colour("sRGBA8",        40, unorm,    unorm8,              4, "RGBA", "RGBA", 3, sRGB)},
    { 72, colour("RGBA8_SNORM",   40, snorm,    snorm8,              4, "RGBA", "RGBA", 1)},
    { 73, colour("RGBA8UI",       40, uint,     uint8,               4, "RGBA", "RGBA")},
    { 74, colour("RGBA8I",        40, sint,     sint8,               4, "RGBA", "RGBA")},
    { 80, colour("BGRA8",         40, unorm,    unorm8,              4, "BGRA", "BGRA")},
    { 81, colour("sBGRA8",        40, unorm,    unorm8,              4, "BGRA", "BGRA", 3, sRGB)},
    { 84, colour("ARGB8",         40, unorm,    unorm8,              4, "GBAR", "ARGB")},
    { 85, colour("sARGB8",        40, unorm,    unorm8,              4, "GBAR", "ARGB", 3, sARGB)},
    { 90, colour("RGB10_A2",      38, unorm,    unorm1010102,        4, "RGBA", "RGBA")},
    { 91, colour("RGB10_A2UI",    38, uint,     uint1010102,         4, "RGBA", "RGBA")},
    { 92, colour("R11FG11FB10F",  37, real,     f111110,             4, "RGB1", "RGBA")},
    { 93, colour("RGB9_E5",       39, real,     f9e5,                4, "RGB1", "RGBA")},
    { 94, colour("BGR10_A2",      38, unorm,    unorm1010102,        4, "BGRA", "BGRA")},
    {103, colour("RG32UI",        49, uint,     uint32,              8, "RG01", "RGRR")},
    {104, colour("RG32I",         49, sint,     sint32,              8, "RG01", "RGRR")},
    {105, colour("RG32F",         49, real,     f32,                 8, "RG01", "RGRR")},
    {110, colour("RGBA16",        50, unorm,    unorm16,             8, "RGBA", "RGBA", 1)},
    {112, colour("RGBA16_SNORM",  50, snorm,    snorm16,             8, "RGBA", "RGBA", 1)},
    {113, colour("RGBA16UI",      50, uint,     uint16,              8, "RGBA", "RGBA")},
    {114, colour("RGBA16I",       50, sint,     sint16,              8, "RGBA", "RGBA")},
    {115, colour("RGBA16F",       50, real,     f16,                 8, "RGBA", "RGBA")},
    {123, colour("RGBA32UI",      56, uint,     uint32,             16, "RGBA", "RGBA")},
    {124, colour("RGBA32I",       56, sint,     sint32,             16, "RGBA", "RGBA")},
    {125, colour("RGBA32F",       56, real,     f32,                16, "RGBA", "RGBA")},

    //    name                     code  type  bytes  block  read    store   capabilities, transfer
    {130, blocks("BC1_RGBA_UNORM",       116, unorm,  8,  4,  4, "RGBA", "RGBA", 3)},
    {131, blocks("BC1_sRGBA_UNORM",      116, unorm,  8,  4,  4, "RGBA", "RGBA", 3, sRGB)},
    {132, blocks("BC2_RGBA_UNORM",       117, unorm, 16,  4,  4, "RGBA", "RGBA", 3)},
    {133, blocks("BC2_sRGBA_UNORM",      117, unorm, 16,  4,  4, "RGBA", "RGBA", 3, sRGB)},
    {134, blocks("BC3_RGBA_UNORM",       118, unorm, 16,  4,  4, "RGBA", "RGBA", 3)},
    {135, blocks("BC3_sRGBA_UNORM",      118, unorm, 16,  4,  4, "RGBA", "RGBA", 3, sRGB)},
    {140, blocks("BC4_R_UNORM",          119, unorm,  8,  4,  4, "R001", "RRRR", 3)},
    {141, blocks("BC4_R_SNORM",          119, snorm,  8,  4,  4, "R001", "RRRR", 1)},
    {142, blocks("BC5_RG_UNORM",         120, unorm, 16,  4,  4, "RG01", "RGRR", 3)},
    {143, blocks("BC5_RG_SNORM",         120, snorm, 16,  4,  4, "RG01", "RGRR", 1)},
    {150, blocks("BC6H_RGB_FLOAT",       121, real,  16,  4,  4, "RGB1", "RGBR", 3)},
    {151, blocks("BC6H_RGB_UFLOAT",      122, real,  16,  4,  4, "RGB1", "RGBR", 3)},
    {152, blocks("BC7_RGBA_UNORM",       123, unorm, 16,  4,  4, "RGBA", "RGBA", 3)},
    {153, blocks("BC7_sRGBA_UNORM",      123, unorm, 16,  4,  4, "RGBA", "RGBA", 3, sRGB)},
    {160, blocks("PVRTC2RGB",             80, unorm,  8,  8,  4, "RGB1", "GBAR", 0)},
    {161, blocks("PVRTC2sRGB",            80, unorm,  8,  8,  4, "RGB1", "GBAR", 0, sARGB)},
    {162, blocks("PVRTC4RGB",             81, unorm,  8,  4,  4, "RGB1", "GBAR", 0)},
    {163, blocks("PVRTC4sRGB",            81, unorm,  8,  4,  4, "RGB1", "GBAR", 0, sARGB)},
    {164, blocks("PVRTC2RGBA",            80, unorm,  8,  8,  4, "RGBA", "GBAR", 0)},
    {165, blocks("PVRTC2sRGBA",           80, unorm,  8,  8,  4, "RGBA", "GBAR", 0, sARGB)},
    {166, blocks("PVRTC4RGBA",            81, unorm,  8,  4,  4, "RGBA", "GBAR", 0)},
    {167, blocks("PVRTC4sRGBA",           81, unorm,  8,  4,  4, "RGBA", "GBAR", 0, sARGB)},
    {170, blocks("R11EAC",                91, unorm,  8,  4,  4, "R001", "RGBA", 0)},
    {172, blocks("R11EAC_SNORM",          91, snorm,  8,  4,  4, "R001", "RGBA", 0)},
    {174, blocks("RG11EAC",               92, unorm, 16,  4,  4, "RG01", "RGBA", 0)},
    {176, blocks("RG11EAC_SNORM",         92, snorm, 16,  4,  4, "RG01", "RGBA", 0)},
    {178, blocks("ETC2RGBA8",             89, unorm, 16,  4,  4, "RGBA", "RGBA", 0)},
    {179, blocks("ETC2sRGBA8",            89, unorm, 16,  4,  4, "RGBA", "RGBA", 0, sRGB)},
    {180, blocks("ETC2RGB8",              88, unorm,  8,  4,  4, "RGB1", "RGBA", 0)},
    {181, blocks("ETC2sRGB8",             88, unorm,  8,  4,  4, "RGB1", "RGBA", 0, sRGB)},
    {182, blocks("ETC2RGB8A1",            90, unorm,  8,  4,  4, "RGBA", "RGBA", 0)},
    {183, blocks("ETC2sRGB8A1",           90, unorm,  8,  4,  4, "RGBA", "RGBA", 0, sRGB)},
    {185, blocks("ASTC4x2sRGBA_UNORM",   110, unorm, 16,  4,  2, "RGBA", "RGBA", 0, sRGB)},
    {186, blocks("ASTC4x4sRGBA_UNORM",    96, unorm, 16,  4,  4, "RGBA", "RGBA", 0, sRGB)},
    {187, blocks("ASTC5x4sRGBA_UNORM",    97, unorm, 16,  5,  4, "RGBA", "RGBA", 0, sRGB)},
    {188, blocks("ASTC5x5sRGBA_UNORM",    98, unorm, 16,  5,  5, "RGBA", "RGBA", 0, sRGB)},
    {189, blocks("ASTC6x5sRGBA_UNORM",    99, unorm, 16,  6,  5, "RGBA", "RGBA", 0, sRGB)},
    {190, blocks("ASTC6x6sRGBA_UNORM",   100, unorm, 16,  6,  6, "RGBA", "RGBA", 0, sRGB)},
    {191, blocks("ASTC8x4sRGBA_UNORM",   111, unorm, 16,  8,  4, "RGBA", "RGBA", 0, sRGB)},
    {192, blocks("ASTC8x5sRGBA_UNORM",   101, unorm, 16,  8,  5, "RGBA", "RGBA", 0, sRGB)},
    {193, blocks("ASTC8x6sRGBA_UNORM",   102, unorm, 16,  8,  6, "RGBA", "RGBA", 0, sRGB)},
    {194, blocks("ASTC8x8sRGBA_UNORM",   103, unorm, 16,  8,  8, "RGBA", "RGBA", 0, sRGB)},
    {195, blocks("ASTC10x5sRGBA_UNORM",  104, unorm, 16, 10,  5, "RGBA", "RGBA", 0, sRGB)},
    {196, blocks("ASTC10x6sRGBA_UNORM",  105, unorm, 16, 10,  6, "RGBA", "RGBA", 0, sRGB)},
    {197, blocks("ASTC10x8sRGBA_UNORM",  106, unorm, 16, 10,  8, "RGBA", "RGBA", 0, sRGB)},
    {198, blocks("ASTC10x10sRGBA_UNORM", 107, unorm, 16, 10, 10, "RGBA", "RGBA", 0, sRGB)},
    {199, blocks("ASTC12x10sRGBA_UNORM", 108, unorm, 16, 12, 10, "RGBA", "RGBA", 0, sRGB)},
    {200, blocks("ASTC12x12sRGBA_UNORM", 109, unorm, 16, 12, 12, "RGBA", "RGBA", 0, sRGB)},
    {203, blocks("ASTC4x2RGBA_LP",       110, unorm, 16,  4,  2, "RGBA", "RGBA", 0)},
    {204, blocks("ASTC4x4RGBA_LP",        96, unorm, 16,  4,  4, "RGBA", "RGBA", 0)},
    {205, blocks("ASTC5x4RGBA_LP",        97, unorm, 16,  5,  4, "RGBA", "RGBA", 0)},
    {206, blocks("ASTC5x5RGBA_LP",        98, unorm, 16,  5,  5, "RGBA", "RGBA", 0)},
    {207, blocks("ASTC6x5RGBA_LP",        99, unorm, 16,  6,  5, "RGBA", "RGBA", 0)},
    {208, blocks("ASTC6x6RGBA_LP",       100, unorm, 16,  6,  6, "RGBA", "RGBA", 0)},
    {209, blocks("ASTC8x4RGBA_LP",       111, unorm, 16,  8,  4, "RGBA", "RGBA", 0)},
    {210, blocks("ASTC8x5RGBA_LP",       101, unorm, 16,  8,  5, "RGBA", "RGBA", 0)},
    {211, blocks("ASTC8x6RGBA_LP",       102, unorm, 16,  8,  6, "RGBA", "RGBA", 0)},
    {212, blocks("ASTC8x8RGBA_LP",       103, unorm, 16,  8,  8, "RGBA", "RGBA", 0)},
    {213, blocks("ASTC10x5RGBA_LP",      104, unorm, 16, 10,  5, "RGBA", "RGBA", 0)},
    {214, blocks("ASTC10x6RGBA_LP",      105, unorm, 16, 10,  6, "RGBA", "RGBA", 0)},
    {215, blocks("ASTC10x8RGBA_LP",      106, unorm, 16, 10,  8, "RGBA", "RGBA", 0)},
    {216, blocks("ASTC10x10RGBA_LP",     107, unorm, 16, 10, 10, "RGBA", "RGBA", 0)},
    {217, blocks("ASTC12x10RGBA_LP",     108, unorm, 16, 12, 10, "RGBA", "RGBA", 0)},
    {218, blocks("ASTC12x12RGBA_LP",     109, unorm, 16, 12, 12, "RGBA", "RGBA", 0)},
    {221, blocks("ASTC4x2RGBA",          110, real,  16,  4,  2, "RGBA", "RGBA", 0)},
    {222, blocks("ASTC4x4RGBA",           96, real,  16,  4,  4, "RGBA", "RGBA", 0)},
    {223, blocks("ASTC5x4RGBA",           97, real,  16,  5,  4, "RGBA", "RGBA", 0)},
    {224, blocks("ASTC5x5RGBA",           98, real,  16,  5,  5, "RGBA", "RGBA", 0)},
    {225, blocks("ASTC6x5RGBA",           99, real,  16,  6,  5, "RGBA", "RGBA", 0)},
    {226, blocks("ASTC6x6RGBA",          100, real,  16,  6,  6, "RGBA", "RGBA", 0)},
    {227, blocks("ASTC8x4RGBA",          111, real,  16,  8,  4, "RGBA", "RGBA", 0)},
    {228, blocks("ASTC8x5RGBA",          101, real,  16,  8,  5, "RGBA", "RGBA", 0)},
    {229, blocks("ASTC8x6RGBA",          102, real,  16,  8,  6, "RGBA", "RGBA", 0)},
    {230, blocks("ASTC8x8RGBA",          103, real,  16,  8,  8, "RGBA", "RGBA", 0)},
    {231, blocks("ASTC10x5RGBA",         104, real,  16, 10,  5, "RGBA", "RGBA", 0)},
    {232, blocks("ASTC10x6RGBA",         105, real,  16, 10,  6, "RGBA", "RGBA", 0)},
    {233, blocks("ASTC10x8RGBA",         106, real,  16, 10,  8, "RGBA", "RGBA", 0)},
    {234, blocks("ASTC10x10RGBA",        107, real,  16, 10, 10, "RGBA", "RGBA", 0)},
    {235, blocks("ASTC12x10RGBA",        108, real,  16, 12, 10, "RGBA", "RGBA", 0)},
    {236, blocks("ASTC12x12RGBA",        109, real,  16, 12, 12, "RGBA", "RGBA", 0)},

    {240, asVideo(colour("YUY2_RGB", 64, unorm, f16UnsignedClamped, 2, "BRG1", "RGBA", 0))},
    {241, asVideo(colour("UYVY_RGB", 65, unorm, f16UnsignedClamped, 2, "BRG1", "RGBA", 0))},
    {250, depth("D16",   9, unorm, unorm16, 2, "RRR1", "RRRR",  4, Depth::unorm16)},
    {252, depth("D32",  33, real,  f32,     4, "RRR1", "RRRR",  4, Depth::f32)},
    {253, depth("S8",    0, uint,  uint8,   1, "R001", "RRRR",  8, Depth::none)},
    {255, andByte(depth("D32FS8_2PLANE", 33, real, f32, 4, "RRR1", "RGBA", 12, Depth::f32))},
    {300, colour("RGB8",          40, unorm,    unorm8,              4, "RGB1", "RGBG")},
    {301, colour("sRGB8",         40, unorm,    unorm8,              4, "RGB1", "RGBG", 3, sRGB)},
    {302, colour("RGB8_SNORM",    40, snorm,    snorm8,              4, "RGB1", "RGBG", 1)},
    {303, colour("RGB8UI",        40, uint,     uint8,               4, "RGB1", "RGBG")},
    {304, colour("RGB8I",         40, sint,     sint8,               4, "RGB1", "RGBG")},
    {313, colour("RGBX16UI",      50, uint,     uint16,              8, "RGB1", "RGBG")},
    {314, colour("RGBX16I",       50, sint,     sint16,              8, "RGB1", "RGBG")},
    {315, colour("RGBX16F",       50, real,     f16,                 8, "RGB1", "RGBG")},
    {323, colour("RGBX32UI",      56, uint,     uint32,             16, "RGB1", "RGBG")},
    {324, colour("RGBX32I",       56, sint,     sint32,             16, "RGB1", "RGBG")},
    {325, colour("RGBX32F",       56, real,     f32,                16, "RGB1", "RGBG")},

    //    name                            code  render target   planes, bytes, chroma, transfer
    {500, video("YCBCR8_420_2PLANE",            66, f16UnsignedClamped, 2, 1, chroma420)},
    {501, video("YCBCR8_422_1PLANE",            64, f16UnsignedClamped, 1, 2, chroma422)},
    {502, video("YCBCR8_422_2PLANE",            67, f16UnsignedClamped, 2, 1, chroma422)},
    {503, video("YCBCR8_444_2PLANE",            68, f16UnsignedClamped, 2, 1, chroma444)},
    {504, video("YCBCR10_444_1PLANE",           69, f16,                1, 4, chroma444)},
    {505, video("YCBCR10_420_2PLANE",           70, f16,                2, 2, chroma420)},
    {506, video("YCBCR10_422_2PLANE",           71, f16,                2, 2, chroma422)},
    {507, video("YCBCR10_444_2PLANE",           72, f16,                2, 2, chroma444)},
    {508, video("YCBCR10_420_2PLANE_PACKED",    73, f16,                2, 0, chroma420)},
    {509, video("YCBCR10_422_2PLANE_PACKED",    74, f16,                2, 0, chroma422)},
    {510, video("YCBCR10_444_2PLANE_PACKED",    75, f16,                2, 0, chroma444)},
    {520, video("sYCBCR8_420_2PLANE",           66, f16UnsignedClamped, 2, 1, chroma420, sRG)},
    {521, video("sYCBCR8_422_1PLANE",           64, f16UnsignedClamped, 1, 2, chroma422, sRG)},
    {522, video("sYCBCR8_422_2PLANE",           67, f16UnsignedClamped, 2, 1, chroma422, sRG)},
    {523, video("sYCBCR8_444_2PLANE",           68, f16UnsignedClamped, 2, 1, chroma444, sRG)},
    {524, video("sYCBCR10_444_1PLANE",          69, f16,                1, 4, chroma444, sRG)},
    {525, video("sYCBCR10_420_2PLANE",          70, f16,                2, 2, chroma420, sRG)},
    {526, video("sYCBCR10_422_2PLANE",          71, f16,                2, 2, chroma422, sRG)},
    {527, video("sYCBCR10_444_2PLANE",          72, f16,                2, 2, chroma444, sRG)},
    {528, video("sYCBCR10_420_2PLANE_PACKED",   73, f16,                2, 0, chroma420, sRG)},
    {529, video("sYCBCR10_422_2PLANE_PACKED",   74, f16,                2, 0, chroma422, sRG)},
    {530, video("sYCBCR10_444_2PLANE_PACKED",   75, f16,                2, 0, chroma444, sRG)},
    {540, video("RGB8_420_2PLANE",              66, f16UnsignedClamped, 2, 1, chroma420)},
    {541, video("RGB8_422_2PLANE",              67, f16UnsignedClamped, 2, 1, chroma422)},
    {542, video("RGB8_444_2PLANE",              68, f16UnsignedClamped, 2, 1, chroma444)},
    {543, video("RGB10_420_2PLANE",             70, f16,                2, 2, chroma420)},
    {544, video("RGB10_422_2PLANE",             71, f16,                2, 2, chroma422)},
    {545, video("RGB10_444_2PLANE",             72, f16,                2, 2, chroma444)},
    {546, video("RGB10_420_2PLANE_PACKED",      73, f16,                2, 0, chroma420)},
    {547, video("RGB10_422_2PLANE_PACKED",      74, f16,                2, 0, chroma422)},
    {548, video("RGB10_444_2PLANE_PACKED",      75, f16,                2, 0, chroma444)},
    {550, andByte(colour("XRRGB10_PLANE_A8_PLANE", 76, extended, xr10, 4, "BGRA", "BGRA"))},
    {551, andByte(colour("XRSRGB10_PLANE_A8_PLANE", 76, extended, srgbxr10, 4, "BGRA", "BGRA", 3,
                         sRGB))},
    {552, colour("ARGBV16_XR10",  50, extended, xr10,                8, "BGRA", "BGRA")},
    {553, colour("sARGBV16_XR10", 50, extended, srgbxr10,            8, "BGRA", "BGRA", 3, sRGB)},
    {554, colour("XRRGB10",       38, extended, xr10,                4, "BGR1", "BGRR")},
    {555, colour("XRSRGB10",      38, extended, srgbxr10,            4, "BGR1", "BGRR", 3, sRGB)},
    {560, withAlpha(video("YCBCR8A8_444_1PLANE", 77, f16UnsignedClamped, 1, 4, chroma444))},
    {562, video("YCBCR8_422_1PLANE_REV",        65, f16UnsignedClamped, 1, 2, chroma422)},
    {563, video("pqYCBCR10_444_1PLANE",         69, f16,                1, 4, chroma444, pqRG)},
    {564, video("pqYCBCR10_420_2PLANE",         70, f16,                2, 2, chroma420, pqRG)},
    {565, video("pqYCBCR10_422_2PLANE",         71, f16,                2, 2, chroma422, pqRG)},
    {566, video("pqYCBCR10_444_2PLANE",         72, f16,                2, 2, chroma444, pqRG)},
    {567, video("pqYCBCR10_420_2PLANE_PACKED",  73, f16,                2, 0, chroma420, pqRG)},
    {568, video("pqYCBCR10_422_2PLANE_PACKED",  74, f16,                2, 0, chroma422, pqRG)},
    {569, video("pqYCBCR10_444_2PLANE_PACKED",  75, f16,                2, 0, chroma444, pqRG)},
    {570, video("YCBCR12_420_2PLANE",           61, f16,                2, 2, chroma420)},
    {571, video("YCBCR12_422_2PLANE",           62, f16,                2, 2, chroma422)},
    {572, video("YCBCR12_444_2PLANE",           63, f16,                2, 2, chroma444)},
    {573, video("pqYCBCR12_420_2PLANE",         61, f16,                2, 2, chroma420, pqRG)},
    {574, video("pqYCBCR12_422_2PLANE",         62, f16,                2, 2, chroma422, pqRG)},
    {575, video("pqYCBCR12_444_2PLANE",         63, f16,                2, 2, chroma444, pqRG)},
    {576, colour("R10X6F",         8, unorm,    f16,                 2, "R001", "RRRR")},
    {577, colour("sR10X6F",        8, unorm,    f16,                 2, "R001", "RRRR", 3, sR)},
    {578, colour("RG10X12F",      34, unorm,    f16,                 4, "RG01", "RGRR")},
    {579, colour("sRG10X12F",     34, unorm,    f16,                 4, "RG01", "RGRR", 3, sRG)},
    {580, video("YCBCR12_420_2PLANE_PACKED",    58, f16,                2, 2, chroma420)},
    {581, video("YCBCR12_422_2PLANE_PACKED",    59, f16,                2, 2, chroma422)},
    {582, video("YCBCR12_444_2PLANE_PACKED",    60, f16,                2, 2, chroma444)},
    {583, video("pqYCBCR12_420_2PLANE_PACKED",  58, f16,                2, 2, chroma420, pqRG)},
    {584, video("pqYCBCR12_422_2PLANE_PACKED",  59, f16,                2, 2, chroma422, pqRG)},
    {585, video("pqYCBCR12_444_2PLANE_PACKED",  60, f16,                2, 2, chroma444, pqRG)},
    {586, colour("sRGB10_A2",     38, unorm,    unorm1010102,        4, "RGBA", "RGBA", 3, sRGB)},
    {587, colour("pqRGB10_A2",    38, unorm,    unorm1010102,        4, "RGBA", "RGBA", 3, pqRGB)},
    {588, asVideo(colour("R10_1PLANE_PACKED", 32, unorm, f16, 0, "R001", "RRRR"))},
    {589, asVideo(colour("RG10_1PLANE_PACKED", 48, unorm, f16, 0, "RG01", "RGRR"))},
    {590, video("YCBCR10_444_1PLANE_XR",        69, xrf16,              1, 4, chroma444, sRG)},
    {591, video("YCBCR10_420_2PLANE_XR",        70, xrf16,              2, 2, chroma420, sRG)},
    {592, video("YCBCR10_422_2PLANE_XR",        71, xrf16,              2, 2, chroma422, sRG)},
    {593, video("YCBCR10_444_2PLANE_XR",        72, xrf16,              2, 2, chroma444, sRG)},
    {594, video("YCBCR10_420_2PLANE_PACKED_XR", 73, xrf16,              2, 0, chroma420, sRG)},
    {595, video("YCBCR10_422_2PLANE_PACKED_XR", 74, xrf16,              2, 0, chroma422, sRG)},
    {596, video("YCBCR10_444_2PLANE_PACKED_XR", 75, xrf16,              2, 0, chroma444, sRG)},
    {597, video("YCBCR12_420_2PLANE_XR",        61, xrf16,              2, 2, chroma420)},
    {598, video("YCBCR12_422_2PLANE_XR",        62, xrf16,              2, 2, chroma422)},
    {599, video("YCBCR12_444_2PLANE_XR",        63, xrf16,              2, 2, chroma444)},
    {600, video("YCBCR12_420_2PLANE_PACKED_XR", 58, xrf16,              2, 2, chroma420)},
    {601, video("YCBCR12_422_2PLANE_PACKED_XR", 59, xrf16,              2, 2, chroma422)},
    {602, video("YCBCR12_444_2PLANE_PACKED_XR", 60, xrf16,              2, 2, chroma444)},
    {603, colour("R12X4U",        15, unorm,    unorm16,             2, "R001", "RRRR")},
    {604, colour("pqR12X4U",      15, unorm,    unorm16,             2, "R001", "RRRR", 3, pqR)},
    {605, colour("RG12X8U",       41, unorm,    unorm16,             4, "RG01", "RGRR")},
    {606, colour("pqR10X6U",       8, unorm,    unorm16,             2, "R001", "RRRR", 3, pqR)},
    {628, colour("sBGR10_A2",     38, unorm,    unorm1010102,        4, "BGRA", "BGRA", 3, sRGB)},
    {629, colour("pqBGR10_A2",    38, unorm,    unorm1010102,        4, "BGRA", "BGRA", 3, pqRGB)},
};
// clang-format on

constexpr unsigned lastPixelFormat = std::end(rows)[-1].pixelFormat;
// Marks a pixel format without a row in the one-byte map, so it can never be the index of a real
// row.
constexpr std::uint8_t noRow = 255;
// At most 254 rows pass, with 253 as the last index. That keeps the marker free and lets the cast
// to one byte below lose nothing. A longer table needs a wider index type, in the map and in the
// marker.
static_assert(std::size(rows) < noRow);

/// The row of each pixel format.
constexpr auto rowOf = [] {
    // One entry more than the largest number, so that number is itself an index: with 629 as the
    // last format there are 630 entries.
    std::array<std::uint8_t, lastPixelFormat + 1> result;
    // Has to come before the loop, which writes just the formats that have a row. Numbers in the
    // gaps, such as 2, keep this marker and are later found to be unsupported.
    result.fill(noRow);
    // A8 is row 0, so entry 1 becomes 0; R8 is row 1, so entry 10 becomes 1. The map is built at
    // compile time, where an index out of range is an error and not a stray write.
    for (unsigned i = 0; i < std::size(rows); ++i) result[rows[i].pixelFormat] = std::uint8_t(i);
    // Formats without a row of their own that are described by another: 260 like D32FS8_2PLANE,
    // and 261 and 262 like S8. This copies entries that the loop has filled, so it must stay
    // behind it. The name in the description is that of the shared row, not of the format asked
    // for.
    result[260] = result[255];
    result[261] = result[262] = result[253];
    return result;
}();

// Works on a copy, so the row in the main table keeps its code. The capabilities are set to 3 as
// well, which changes R16: it goes from code 9 with 1 to code 17 with 3. For A8, R8 and sR8, which
// have 3 already, just the code changes.
constexpr TextureFormat withCode(const TextureFormat& format, std::uint8_t code) {
    auto result = format;
    result.hardwareCode = code;
    result.capabilities = 3;
    return result;
}

/// Formats that have a code of their own in the interchange layout.
constexpr Row interchangeRows[] = {
    {1, withCode(rows[rowOf[1]].format, 1)},
    {10, withCode(rows[rowOf[10]].format, 1)},
    {11, withCode(rows[rowOf[11]].format, 1)},
    {20, withCode(rows[rowOf[20]].format, 17)},
};

// Whether a format with this hardware code can be used in the interchange layout. The test sees
// the code alone, so formats that share one are accepted or refused together: RGBA8, BGRA8 and
// sRGB8 all have 40 and pass.
constexpr bool isInterchangeCode(std::uint8_t code) {
    // Single codes outside the two ranges below. Codes such as 33 of R32F, 49 of RG32F and 56 of
    // RGBA32F are absent, so those formats are refused.
    constexpr std::uint8_t others[] = {0,  1,  8,  9,  10, 15, 16, 17, 32,
                                       34, 35, 38, 40, 41, 42, 48, 50};
    // Both ends of the ranges are included. 64 and 65 lie between them and are left out, so
    // YCBCR8_422_1PLANE is refused while YCBCR8_422_2PLANE with 67 passes. The block formats have
    // codes from 80 on and pass neither test.
    return (code >= 58 && code <= 63) || (code >= 66 && code <= 77) ||
           std::find(std::begin(others), std::end(others), code) != std::end(others);
}

}  // namespace

// Has a name and otherwise the defaults of TextureFormat. The lookups return it where they have no
// answer, so a caller gets a valid reference and must look at the format itself to notice.
constexpr TextureFormat texFormatUnsupported{"Unsupported"};

// The lookup for everyday use; it takes any 64-bit number, including ones the API never defined.
const TextureFormat& Fenwo::TextureFormatTable::chooseTextureFormatOBJC(std::uint64_t pixelFormat) {
    // The range has to be tested first, as it guards the access to the map behind it: 630 stops at
    // the first test, while 2 passes it and is caught by the marker.
    if (pixelFormat > lastPixelFormat || rowOf[pixelFormat] == noRow) return texFormatUnsupported;
    return rows[rowOf[pixelFormat]].format;
}

// Finds the format under which a texture is described in the interchange layout. `linear` chooses
// between two codes for the few formats in interchangeRows and makes no difference to the others:
// R8 has code 1 with it and 0 without, R16 has 17 or 9.
const TextureFormat& Fenwo::TextureFormatTable::chooseInterchangeFormat(std::uint64_t pixelFormat,
                                                                        bool linear) {
    // Must come before the general lookup, which also knows these formats and would return them
    // with their usual code. A format that is not among them falls through to it.
    if (linear) {
        for (const auto& row : interchangeRows) {
            if (row.pixelFormat == pixelFormat) return row.format;
        }
    }
    const auto& format = chooseTextureFormatOBJC(pixelFormat);
    // RGBA8 with code 40 comes back unchanged, BC1 with 116 becomes unsupported. If the lookup
    // above found nothing, both branches give texFormatUnsupported, so that case needs no test of
    // its own.
    return isInterchangeCode(format.hardwareCode) ? format : texFormatUnsupported;
}

}  // namespace Zarn
