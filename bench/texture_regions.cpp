/// Region copies of uncompressed textures, beside a plain copy of the same bytes.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "driver/texture_access/region_copy.h"
#include "driver/texture_access/tile_shape.h"

namespace {

using namespace Zarn;
using Order = ZarnHardwareTextureMemoryOrder;

// Times copies between a client image and texture memory in linear, twiddled and tiled order, with
// a memcpy as the yardstick. A Picture owns both sides, and the registrations at the end choose
// order, direction, region, element size and side. Since level.data points into the memory vector,
// a copied Picture would still point at the first one's bytes; pictureOf builds its result in
// place.
struct Picture {
    Picture(Order order, std::uint32_t side, std::uint32_t bytes)
        : client(side * side * bytes), memory(client.size() + kTileBytes) {
        texture.width = texture.height = side;
        texture.bytesPerElement = bytes;
        texture.layout = {order, ZarnHardwareTextureDimension::d2, 0};
        // Textures begin at pages; the application's memory is as it comes.
        level.data = memory.data() + kTileBytes - std::uintptr_t(memory.data()) % kTileBytes;
        level.stride = side * bytes;
        level.tiled = order == Order::tiled;
    }
    TextureDescription texture;
    LevelMemory level;
    // The order counts: client is initialized first, and the size of memory is computed from it.
    std::vector<std::uint8_t> client, memory;
};

/// Rows name the bytes of an element and the side of the square picture.
Picture pictureOf(const benchmark::State& state, Order order) {
    return {order, std::uint32_t(state.range(1)), std::uint32_t(state.range(0))};
}

void copy(benchmark::State& state, Order order, CopyDirection direction, TextureRegion region) {
    Picture picture = pictureOf(state, order);
    // Width 0 stands for the whole picture, whose side is known only here, from the row's
    // arguments.
    if (region.width == 0) region.width = region.height = picture.texture.width;
    const ClientImage image{picture.client.data(), 0, 0};
    for (auto _ : state) {
        // The check is inside the loop, so its cost counts as part of each copy.
        if (!validateRegion(picture.texture, region, 0, 0, image)) state.SkipWithError("refused");
        copyRegion(picture.texture, picture.level, region, image, direction);
        // Makes the compiler treat the written bytes as observed, so it can't drop the copy.
        benchmark::ClobberMemory();
    }
    // The product starts with the 64-bit iteration count, so it doesn't wrap at 32 bits. A whole
    // picture of side 2048 with 4 bytes per element counts 16,777,216 bytes a round.
    state.SetBytesProcessed(state.iterations() * region.width * region.height * state.range(0));
}

void plainCopy(benchmark::State& state) {
    Picture picture = pictureOf(state, Order::linear);
    for (auto _ : state) {
        std::memcpy(picture.level.data, picture.client.data(), picture.client.size());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * std::int64_t(picture.client.size()));
}

// The odd region ends at 13 + 1501 = 1514 and 7 + 1203 = 1210, so it needs a picture larger than
// 512; that is why it runs with everyElement, whose side is 2048.
constexpr TextureRegion whole{0, 0, 0, 0, 0, 1}, odd{13, 7, 0, 1501, 1203, 1},
    small{32, 32, 0, 16, 16, 1};
constexpr auto read = CopyDirection::read, write = CopyDirection::write;

/// The smaller pictures lie in the processor's caches.
void everySize(benchmark::internal::Benchmark* rows) {
    // The order of the lists must match pictureOf: bytes is range 0 and side is range 1. This
    // makes 15 rows.
    rows->ArgNames({"bytes", "side"})->ArgsProduct({{1, 2, 4, 8, 16}, {256, 512, 2048}});
}
void everyElement(benchmark::internal::Benchmark* rows) {
    rows->ArgNames({"bytes", "side"})->ArgsProduct({{1, 2, 4, 8, 16}, {2048}});
}

BENCHMARK(plainCopy)->Apply(everySize);
BENCHMARK_CAPTURE(copy, linear_write, Order::linear, write, whole)->Apply(everyElement);
BENCHMARK_CAPTURE(copy, twiddled_write, Order::twiddled, write, whole)->Apply(everySize);
BENCHMARK_CAPTURE(copy, twiddled_read, Order::twiddled, read, whole)->Apply(everySize);
BENCHMARK_CAPTURE(copy, twiddled_write_odd, Order::twiddled, write, odd)->Apply(everyElement);
BENCHMARK_CAPTURE(copy, tiled_write, Order::tiled, write, whole)->Apply(everySize);
BENCHMARK_CAPTURE(copy, tiled_read, Order::tiled, read, whole)->Apply(everySize);
BENCHMARK_CAPTURE(copy, twiddled_write_16x16, Order::twiddled, write, small)->Apply(everyElement);
BENCHMARK_CAPTURE(copy, twiddled_read_16x16, Order::twiddled, read, small)->Apply(everyElement);

}  // namespace
