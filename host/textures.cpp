/*
 * Checks the texture codec and the region copies on the CPU alone, each by a round trip that is
 * compared with the original picture. showCompression runs every named pixel format through
 * compress and prints the share of bytes that remains. showLayouts writes one picture into four
 * memory orders, reads it back and prints the time for both copies. Neither needs a device.
 */
#include <chrono>
#include <cstdio>

#include "driver/codec/codec.h"
#include "driver/texture_access/region_copy.h"
#include "host/picture.h"
#include "host/tour.h"

namespace host {
namespace {

using namespace Zarn;
using namespace Zarn::HalvaneCompressionGen2;

// Indexed by the value of PixelFormat, and showCompression makes formats from these indices, so
// the names must follow that enumeration without gaps.
constexpr const char* formatNames[] = {
    "R8",    "R10in16", "R12in16", "R16",   "RG8",    "RG10in16",   "RG12in16",
    "P565",  "P4444",   "P5551",   "P1555", "RG16",   "F11F11F10",  "P1010102",
    "E9995", "RGBA8",   "R32",     "RG32",  "RGBA16", "RGBA10in16", "RGBA32"};

struct Outcome {
    double share;  ///< of the raw size
    bool exact;
};

/// Sends the picture through the codec.
Outcome compress(PixelFormat format) {
    constexpr std::uint32_t side = 16;
    // Tries the native order first, then interchange, and at last interchangeTiles, whose
    // macroblocks are 32 pixels wide instead of 16.
    const bool shared = codecFor(format, 1, 0, SubblockOrder::native, 0) == nullptr;
    const auto* codec =
        codecFor(format, 1, 0, shared ? SubblockOrder::interchange : SubblockOrder::native, 0);
    if (!codec) codec = codecFor(format, 1, 0, SubblockOrder::interchangeTiles, 0);
    const auto tile = codec->order == SubblockOrder::interchangeTiles ? 2 * side : side;
    const auto picture = pictureIn(format);
    auto pixels = picture;

    const std::size_t pitch = pictureSide * codec->bytesPerSample;
    // A subblock has 32 pixels, so a macroblock holds 8 of them, or 32 with the larger tile. Each
    // has one header byte.
    const auto subblocks = tile * tile / 32;
    std::vector<std::uint8_t> payload(picture.size()), headers(pictureSide * pictureSide / 32);
    std::vector<Macroblock> macroblocks;
    for (std::uint32_t y = 0; y < pictureSide; y += tile) {
        for (std::uint32_t x = 0; x < pictureSide; x += tile) {
            // Counts the subblocks of all earlier macroblocks, which places both header and
            // payload. The third macroblock of 16 x 16 pixels starts at header 16 and at payload
            // byte 16 * budget.
            const auto before = macroblocks.size() * subblocks;
            macroblocks.push_back({&pixels[y * pitch + x * codec->bytesPerSample],
                                   &payload[before * codec->budget], &headers[before]});
        }
    }
    codec->compressMacroblocks(macroblocks, pitch, tile, tile);
    // Clears the source so that leftover pixels cannot pass for decompressed ones. The macroblocks
    // point into this vector, so it must not be reallocated.
    std::fill(pixels.begin(), pixels.end(), 0);
    codec->decompressMacroblocks(macroblocks, pitch);
    // Counts what the headers say is used, not the budget reserved. For RGBA8 a subblock is 128
    // bytes raw, so 63 payload bytes and one header byte make 50 %.
    std::size_t stored = headers.size();
    for (const auto header : headers) stored += codec->payloadBytes(header);
    return {double(stored) / double(picture.size()), pixels == picture};
}

}  // namespace

void showCompression() {
    std::printf("\nA picture of %u x %u pixels, compressed\n", pictureSide, pictureSide);
    for (unsigned i = 0; i < std::size(formatNames); ++i) {
        const auto [share, exact] = compress(PixelFormat(i));
        std::printf("  %-10s %3.0f %%%s%s", formatNames[i], 100 * share,
                    exact ? "" : " (not what it was!)", i % 5 == 4 ? "\n" : "");
    }
    std::printf("\n");
}

void showLayouts() {
    using Order = ZarnHardwareTextureMemoryOrder;
    struct Layout {
        const char* name;
        Order order;
        bool tiled;
    };
    std::printf("\nThe same picture written into each memory layout and read back\n");
    const auto picture = pictureIn(PixelFormat::RGBA8);
    for (const auto& [name, order, tiled] :
         {Layout{"linear", Order::linear, false}, Layout{"twiddled", Order::twiddled, false},
          Layout{"tiled", Order::tiled, true}, Layout{"interchange", Order::interchange, false}}) {
        TextureDescription texture;
        texture.width = texture.height = pictureSide;
        texture.bytesPerElement = 4;
        texture.pixelFormat = TLQPixelFormatRGBA8;
        texture.layout = {order, ZarnHardwareTextureDimension::d2, 0};
        // Each layout gets just the bytes of the picture, so pictureSide must be a size that needs
        // no padding. back starts as zeros, so a read that does nothing shows up.
        std::vector<std::uint8_t> memory(picture.size()), back(picture.size());
        LevelMemory level;
        level.data = memory.data();
        // Only linear memory has a row stride to set.
        if (order == Order::linear) level.stride = pictureSide * 4;
        level.tiled = tiled;
        const TextureRegion whole{0, 0, 0, pictureSide, pictureSide, 1};
        auto pixels = picture;
        // Allocations are done by now, so the time covers the write and the read together and
        // nothing else.
        const auto start = std::chrono::steady_clock::now();
        copyRegion(texture, level, whole, {pixels.data(), 0, 0}, CopyDirection::write);
        copyRegion(texture, level, whole, {back.data(), 0, 0}, CopyDirection::read);
        const std::chrono::duration<double, std::micro> time =
            std::chrono::steady_clock::now() - start;
        std::printf("  %-12s %5.0f us  %s\n", name, time.count(),
                    back == picture ? "exact" : "not what it was!");
    }
}

}  // namespace host
