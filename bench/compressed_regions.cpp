// Region copies of compressed 2048 x 2048 textures, beside the codec alone for the same
// macroblocks. "shared" uses all processors; the processor time is that of all of them.
#include <benchmark/benchmark.h>

#include <vector>

#include "driver/texture_access/compressed_formats.h"
#include "driver/texture_access/compressed_walk.h"
#include "driver/texture_access/macroblock_layout.h"
#include "platform/runtime/work_queue.h"

namespace Zarn {
namespace {

// Times copies between client memory and a tiled texture, for four formats, raw and compressed, in
// both directions. Each benchmark builds its own Picture, which holds the texture's description,
// its memory and the client's pixels, and writes the picture once so that reads find valid
// contents. region() goes through copyCompressedRegion() for a given box, while codecAlone() hands
// the codec a finished list of macroblocks; the difference is the cost of walking the texture. The
// 2048 x 2048 pixels make 16384 macroblocks of 16 x 16.
constexpr std::uint32_t kSide = 2048, kMacroblocks = kSide * kSide / 256;

struct Format {
    const char* name;
    std::uint16_t pixelFormat;
    std::uint8_t bytes;
};
constexpr Format kFormatsShown[] = {
    {"R8", 10, 1}, {"RGBA8", 70, 4}, {"RGBA16", 110, 8}, {"RGBA32", 123, 16}};

struct Picture {
    TextureDescription texture;
    LevelMemory level;
    const HalvaneCompressionGen2::Codec* codec;
    std::size_t pitch;
    std::vector<std::uint8_t> data, metadata, client;

    // The data has room for the uncompressed picture, and the metadata has 8 bytes for each
    // macroblock.
    Picture(const Format& format, bool compresses)
        : pitch(kSide * format.bytes),
          data(kSide * pitch),
          metadata(kMacroblocks * 8),
          client(kSide * pitch) {
        texture.width = texture.height = kSide;
        texture.pixelFormat = format.pixelFormat;
        texture.bytesPerElement = format.bytes;
        texture.layout.order = ZarnHardwareTextureMemoryOrder::tiled;
        texture.compression.set<ZarnTextureCompressionSettings::FullCompressor>(compresses);
        // The coding is derived from the texture, so format, layout and compression have to be set
        // before. Its result is dereferenced unchecked: the format must have a coding.
        const auto coding = macroblockCoding(texture);
        codec = codecFor(coding->format, 1, coding->codecSetting, coding->order, 0);
        // The level points into the vectors, which must not be resized from here on.
        level.data = data.data();
        level.metadata = metadata.data();
        level.tiled = true;
        // A soft gradient with a little noise.
        for (std::size_t i = 0; i < client.size(); ++i) {
            const std::size_t x = i % pitch / format.bytes, y = i / pitch;
            // All bytes of a pixel get the same value, and the sum wraps at 256. For x = 32 and y
            // = 16 it is 2 + 2 + 112 % 3 = 5.
            client[i] = std::uint8_t(x / 16 + y / 8 + (x * y * 7 >> 5) % 3);
        }
        copy({.width = kSide, .height = kSide}, CopyDirection::write);
    }

    void copy(const TextureRegion& region, CopyDirection direction) {
        // Client rows are a whole picture's pitch apart, however narrow the region is.
        copyCompressedRegion(texture, level, region, {client.data(), pitch, 0}, direction);
    }
};

/// The codec's share: the place of every macroblock is known beforehand.
void codecAlone(benchmark::State& state, Format format, bool compresses, CopyDirection direction) {
    Picture picture(format, compresses);
    std::vector<HalvaneCompressionGen2::Macroblock> macroblocks;
    const auto layout = macroblockLayout(picture.texture, picture.level,
                                         *macroblockCoding(picture.texture), 256 * format.bytes);
    for (std::uint32_t row = 0; row < kSide / 16; ++row) {
        for (std::uint32_t column = 0; column < kSide / 16; ++column) {
            // Looking up the places here, ahead of the timed loop, keeps the layout's arithmetic
            // out of the codec's time.
            const auto place = layout.at(column, row);
            macroblocks.push_back(
                {&picture.client[row * 16 * picture.pitch + column * 16 * format.bytes],
                 &picture.data[place.data], &picture.metadata[place.headers]});
        }
    }
    const auto& codec = *picture.codec;
    for (auto _ : state) {
        if (direction == CopyDirection::read) {
            codec.decompressMacroblocks(macroblocks, picture.pitch);
        } else {
            codec.compressMacroblocks(macroblocks, picture.pitch, 16, 16);
        }
    }
    state.SetBytesProcessed(std::int64_t(state.iterations() * picture.client.size()));
}

void region(benchmark::State& state, Format format, bool compresses, CopyDirection direction,
            TextureRegion region, bool shared) {
    Picture picture(format, compresses);
    const auto partial = platform::WorkQueue::serial("partial macroblocks");
    const auto workers = platform::WorkQueue::concurrent("macroblocks");
    // The texture gets plain pointers, so the queues are held here while the copies run. The queue
    // for whole macroblocks is set only for shared runs.
    picture.texture.partialMacroblockQueue = partial.get();
    if (shared) picture.texture.macroblockQueue = workers.get();
    for (auto _ : state) picture.copy(region, direction);
    // Counts the bytes of the region, not of the macroblocks it touches: 5 x 3 pixels of RGBA8 are
    // 60 bytes, though they lie in a macroblock of 1024.
    state.SetBytesProcessed(std::int64_t(state.iterations()) * region.width * region.height *
                            format.bytes);
}

const int registered = [] {
    constexpr TextureRegion whole{.width = kSide, .height = kSide};
    // Reaches from (3, 5) to just before (2044, 2043), so it cuts through macroblocks along all
    // four edges.
    constexpr TextureRegion odd{.x = 3, .y = 5, .width = 2041, .height = 2038};
    // Exactly one macroblock, aligned to its borders.
    constexpr TextureRegion small{.x = 32, .y = 64, .width = 16, .height = 16};
    // Lies inside a single macroblock, from column 5 and row 3 of it, and covers only part of it.
    constexpr TextureRegion few{.x = 37, .y = 67, .width = 5, .height = 3};
    for (const Format& format : kFormatsShown) {
        for (const bool compresses : {false, true}) {
            for (const auto direction : {CopyDirection::read, CopyDirection::write}) {
                const std::string name = std::string(format.name) +
                                         (compresses ? "/compressed/" : "/raw/") +
                                         (direction == CopyDirection::read ? "read/" : "write/");
                const auto add = [&](const char* what, const TextureRegion& box, bool shared) {
                    // Rates follow the wall clock, so the gain from sharing work among threads
                    // shows in them.
                    benchmark::RegisterBenchmark((name + what).c_str(), region, format, compresses,
                                                 direction, box, shared)
                        ->MeasureProcessCPUTime()
                        ->UseRealTime();
                };
                benchmark::RegisterBenchmark((name + "codec").c_str(), codecAlone, format,
                                             compresses, direction)
                    ->UseRealTime();
                add("whole", whole, false);
                add("odd", odd, false);
                add("shared", whole, true);
                add("16x16", small, false);
                add("5x3", few, false);
            }
        }
    }
    return 0;
}();

}  // namespace
}  // namespace Zarn
