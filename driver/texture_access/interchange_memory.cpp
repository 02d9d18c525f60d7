/*
 * Works out how large the tiles, blocks and compressed blocks of a pixel format are in the
 * interchange layout. A constant table lists groups of formats with the layout of their planes;
 * the lookup takes the first row that holds the format and falls back to sizes scaled from the
 * bytes of an element. The bytes of a whole tile are not in the table but multiplied up from those
 * of one block. Callers that want only the sides of a tile get them from the surface if there is
 * one, and else from the same lookup.
 */
#include "driver/texture_access/interchange_memory.h"

#include "driver/texture_access/texture_description.h"
#include "platform/panesh/panesh.h"

namespace Zarn {
namespace {

/// Pixels of the 8 x 4 blocks that make up a tile.
constexpr unsigned kBlockPixels = 32;

// A row of the table needs no more than this: the size of an uncompressed block and those of whole
// tiles follow from it.
struct PlaneLayout {
    std::uint8_t tileSide, bitsPerPixel;
    std::uint8_t blockBytes[3];  ///< in footprints 1 to 3
};

// Both ends belong to the range. The constructors from int are implicit, so that a row can mix
// single formats with pairs: {20, {22, 25}} holds 20 and 22 to 25.
struct FormatRange {
    // With 0 and 0 an unused entry would hold format 0.
    std::uint16_t first = 1, last = 0;  ///< empty

    constexpr FormatRange() = default;
    constexpr FormatRange(int format) : FormatRange(format, format) {}
    constexpr FormatRange(int from, int to) : first(std::uint16_t(from)), last(std::uint16_t(to)) {}
    constexpr bool isEmpty() const { return first > last; }
};

// Ranges that a row does not name stay empty. A row without a second plane repeats the first, so
// that any plane number finds a layout.
struct FormatLayout {
    FormatRange formats[11];
    PlaneLayout firstPlane;
    PlaneLayout secondPlane = firstPlane;

    constexpr bool holds(std::uint64_t format) const {
        for (const FormatRange& range : formats) {
            // Rows fill the array from the front, so the first empty range ends the search.
            if (range.isEmpty()) return false;
            if (range.first <= format && format <= range.last) return true;
        }
        return false;
    }
};

// clang-format off
constexpr FormatLayout kInterchangeMacroblockInfos[] = {
    {{{10, 14}},                                    {32,  8, { 24, 20, 16}}},
    {{20, {22, 25}},                                {32, 16, { 48, 40, 32}}},
    {{90, 91, 94, 504, 524, {554, 555}, 563,
      {586, 587}, 590, 607},                        {16, 32, {112, 80, 64}}},
    {{623, {628, 629}},                             {16, 32, {112, 80, 64}}},
    {{500, {502, 503}, 520, {522, 523}, {540, 542}},
                                                    {32,  8, { 24, 20, 16}},
                                                    {16, 16, { 48, 48, 32}}},
    {{{505, 507}, {525, 527}, {543, 545}, {564, 566}, {591, 593}, {608, 610}},
                                                    {32, 16, { 32, 24, 20}},
                                                    {16, 32, { 64, 48, 48}}},
    {{{508, 510}, {528, 530}, {546, 548}, {567, 569}, {594, 596}, {611, 613}},
                                                    {32, 10, { 32, 24, 20}},
                                                    {16, 20, { 64, 48, 48}}},
    {{{550, 551}, {624, 627}, 650},                 {16, 32, {112, 80, 64}},
                                                    {16,  8, { 32, 32, 16}}},
    {{{552, 553}, {637, 641}},                      {16, 64, {128, 96,  0}}},
    {{{570, 575}, {597, 599}, {615, 617}},          {32, 16, { 36, 32, 24}},
                                                    {16, 32, { 80, 64, 48}}},
    {{{576, 577}, 606, 621, 642},                   {32, 16, { 32, 24, 20}}},
    {{{578, 579}, 644},                             {16, 32, { 64, 48,  0}}},
    {{{580, 585}, {600, 602}, {618, 620}},          {32, 12, { 36, 32, 24}},
                                                    {16, 24, { 80, 64, 48}}},
    {{588, 643},                                    {32, 10, { 32, 24, 20}}},
    {{589, 645},                                    {16, 20, { 64, 48,  0}}},
    {{{603, 604}, 622, 646},                        {32, 16, { 36, 32, 24}}},
    {{605, 648},                                    {16, 32, { 80, 64, 48}}},
    {{{630, 636}},                                  {16, 40, {128, 96,  0}}},
    {{647},                                         {32, 12, { 36, 32, 24}}},
    {{649},                                         {16, 24, { 80, 64, 48}}},
};
// clang-format on

InterchangeTiledMemory describe(unsigned tileSide, std::uint64_t bitsPerPixel,
                                const std::array<std::uint64_t, 3>& footprints) {
    InterchangeTiledMemory plane{};
    plane.macroblock = {std::uint8_t(tileSide), std::uint8_t(tileSide), std::uint8_t(bitsPerPixel)};
    // 32 pixels make whole bytes at any depth: 10 bits give 32 * 10 / 8 = 40.
    plane.subblockBytes = {kBlockPixels * bitsPerPixel / 8, footprints[0], footprints[1],
                           footprints[2]};
    for (unsigned footprint = 0; footprint < 4; ++footprint) {
        // A tile has 32 blocks if its side is 32 and 8 if it is 16. With 10 bits and side 32 that
        // is 1280 bytes uncompressed and 32 * 32 = 1024 in footprint 1. A footprint of 0 bytes
        // stays 0.
        plane.tileBytes[footprint] =
            plane.subblockBytes[footprint] * (tileSide * tileSide / kBlockPixels);
    }
    return plane;
}

}  // namespace

InterchangeTiledMemory InterchangeTiledMemory::getPlaneInfo(std::uint32_t plane,
                                                            std::uint64_t pixelFormat,
                                                            std::uint64_t bytesPerElement) {
    for (const FormatLayout& layout : kInterchangeMacroblockInfos) {
        if (!layout.holds(pixelFormat)) continue;
        const auto& [side, bits, bytes] = plane == 0 ? layout.firstPlane : layout.secondPlane;
        return describe(side, bits, {bytes[0], bytes[1], bytes[2]});
    }
    // For formats outside the table the plane makes no difference. Elements of 4 bytes give blocks
    // of 128, 96, 80 and 64 bytes.
    return describe(16, 8 * bytesPerElement,
                    {24 * bytesPerElement, 20 * bytesPerElement, 16 * bytesPerElement});
}

InterchangeTile InterchangeTile::of(const Panesh* surface, std::uint32_t surfacePlane,
                                    std::uint32_t plane, std::uint64_t pixelFormat,
                                    std::uint64_t bytesPerElement) {
    // A surface decides alone: the format and `plane` are then not looked at. Without one,
    // `surfacePlane` is not.
    if (surface) {
        return {std::uint32_t(PaneshGetCompressedTileWidthOfPlane(surface, surfacePlane)),
                std::uint32_t(PaneshGetCompressedTileHeightOfPlane(surface, surfacePlane))};
    }
    const auto tile =
        InterchangeTiledMemory::getPlaneInfo(plane, pixelFormat, bytesPerElement).macroblock;
    return {tile.tileWidth, tile.tileHeight};
}

InterchangeTile InterchangeTile::of(const TextureDescription& texture) {
    return of(texture.surface, texture.surfacePlane, 0, texture.pixelFormat,
              texture.bytesPerElement);
}

}  // namespace Zarn
