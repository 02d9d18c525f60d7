/*
 * Creates textures in several ways and prints a table row for each: memory order, size, levels,
 * bytes, address and whether it is compressed. Most come straight from the device, one lies over a
 * buffer's memory and one comes from a sparse heap. Every texture goes through showTexture, which
 * also copes with a creation that returned null. Nothing is drawn or copied; only properties of
 * the new objects are read.
 */
#include <cinttypes>
#include <cstdio>

#include "driver/resources/textures/fenwor_texture.h"
#include "host/tour.h"
#include "platform/gantrel/device.h"
#include "platform/tellan/tlq_descriptors.h"

namespace host {
namespace {

/// Applications never see this; the tour looks into the driver's half of the texture.
const char* orderOf(GantrelTellanTexture& texture) {
    // Indexed by the numeric value of the layout's order, so the names must stay in the order of
    // that enumeration. The cast is unchecked and needs a texture of the driver's own class.
    constexpr const char* names[] = {"linear", "twiddled", "tiled", "interchange"};
    return names[unsigned(static_cast<ZarnFenworFamilyTexture&>(texture).impl()->layout.order)];
}

void showTexture(const char* name, GantrelTellanTexture* texture) {
    // A null texture still gets its row, so one failed creation does not end the table.
    if (!texture) {
        std::printf("  %-22s none\n", name);
        return;
    }
    char size[32];
    std::snprintf(size, sizeof size, "%" PRIu64 " x %" PRIu64, texture->width(), texture->height());
    std::printf("  %-22s %-12s %-12s %6" PRIu64 "  %9" PRIu64 "  0x%010" PRIx64 "  %s\n", name,
                orderOf(*texture), size, texture->mipmapLevelCount(), texture->allocatedSize(),
                texture->gpuAddress(), texture->compressionFeedback() == 1 ? "compressed" : "");
}

}  // namespace

void showTextures(GantrelTellanDevice& device) {
    constexpr std::uint64_t RGBA8 = TLQPixelFormatRGBA8, ASTC8x8 = TLQPixelFormatASTC8x8RGBA_LP;
    // The callers pass full mipmap chains or a single level: 4000 pixels halve down to 1 in 12
    // levels, 1024 in 11 and 16384 in 15.
    const auto describe = [](std::uint64_t format, std::uint64_t width, std::uint64_t height,
                             std::uint64_t levels) {
        auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = format;
        descriptor->width = width;
        descriptor->height = height;
        descriptor->mipmapLevelCount = levels;
        return descriptor;
    };
    std::printf("\n%-24s %-12s %-12s %6s  %9s  %s\n", "Textures", "order", "size", "levels",
                "bytes", "at");
    showTexture("photograph",
                device.newTextureWithDescriptor(describe(RGBA8, 4000, 3000, 12).get()).get());
    showTexture("icon", device.newTextureWithDescriptor(describe(RGBA8, 20, 20, 1).get()).get());
    showTexture("blocks of 8 x 8",
                device.newTextureWithDescriptor(describe(ASTC8x8, 1024, 1024, 11).get()).get());

    auto lossy = describe(RGBA8, 1920, 1080, 1);
    lossy->compressionFootprint = 2;
    showTexture("lossy", device.newTextureWithDescriptor(lossy.get()).get());

    // Exactly 480 rows of 640 * 4 = 2560 bytes, the row pitch given below, starting at offset 0.
    const auto buffer = device.newBufferWithLength(640 * 480 * 4, 0);
    showTexture(
        "rows of a buffer",
        buffer->newTextureWithDescriptor(describe(RGBA8, 640, 480, 1).get(), 0, 640 * 4).get());

    auto sparse = platform::make<TLQHeapDescriptor>();
    sparse->type = TLQHeapTypeSparse;
    // The heap has 16 MiB while level 0 of the texture alone would take 1 GiB, so this works only
    // because the heap is sparse.
    sparse->size = 16 << 20;
    const auto heap = device.newHeapWithDescriptor(sparse.get());
    showTexture("sparse, in a heap",
                heap->newTextureWithDescriptor(describe(RGBA8, 16384, 16384, 15).get()).get());
}

}  // namespace host
