/// The argument tables of the driver's programs that run at the beginning and at the end of every
/// tile of a render pass. The framebuffer fills in what it knows of the attachments; the render
/// state loader adds addresses and hands copies to the GPU.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "driver/hardware/image_state_words.h"
#include "driver/hardware/pixel_back_end_words.h"
#include "driver/hardware/program_key_words.h"
#include "driver/hardware/sampler_words.h"

namespace Zarn {

/// Memory for what does not fit into tile memory.
struct SpilledTileMemory {
    std::uint64_t address = 0;
    std::uint32_t bytesPerTile = 0, tilesPerBlock = 0;
    std::uint32_t bytesPerSample = 0;  ///< of tile memory
    std::uint32_t gap14 = 0;
    friend constexpr bool operator==(const SpilledTileMemory&, const SpilledTileMemory&) = default;
};
static_assert(sizeof(SpilledTileMemory) == 24);

struct BackgroundObjectArgumentTable {
    std::array<ImageState, 8> images{};  ///< through which the attachments are loaded
    std::uint64_t gap0C0[48] = {};
    SamplerStateFields sampler;
    std::uint64_t gap248[2] = {};
    std::uint64_t textureTable = 0, samplerTable = 0;  ///< from the loader
};
static_assert(sizeof(BackgroundObjectArgumentTable) == 616);

/// From a point of the render target to one of the attachment, which may be stored rotated:
/// (x * a + y * c + offsetX, x * b + y * d + offsetY).
struct AttachmentTransform {
    float a = 1, b = 0, c = 0, d = 1;
    float offsetX = 0, offsetY = 0;
    friend constexpr bool operator==(const AttachmentTransform&,
                                     const AttachmentTransform&) = default;
};

/// What a background object is compiled for.
struct BackgroundObjectState {
    _CorvicDrawBufferState drawBuffers;
    BackgroundObjectWord word;
};

struct BackgroundObjectDriverArgumentTable {
    std::uint64_t allOnes = ~0ull;
    std::array<std::array<std::uint32_t, 4>, 8> clearWords{};
    std::array<AttachmentTransform, 8> transforms{};
    std::uint64_t section = 0;  ///< from the loader
    SpilledTileMemory spilled;
    BackgroundObjectState resume;  ///< for a pass that was split
    std::array<float, 8> layers{};
};
static_assert(sizeof(BackgroundObjectDriverArgumentTable) == 440);
static_assert(offsetof(BackgroundObjectDriverArgumentTable, spilled) == 336);
static_assert(offsetof(BackgroundObjectDriverArgumentTable, layers) == 408);

/// By slot: 0 to 7 store colour attachments, 8 to 15 what they are resolved to.
struct EndOfTileDriverArgumentTable {
    template <class T>
    using Slots = std::array<T, 16>;

    struct Image : Word<Image> {
        struct Level : Field<0, 16> {};
        struct Slice : Field<16, 16> {};
        using Fields = FieldList<Level, Slice>;
    };

    std::uint64_t allOnes = ~0ull;
    std::uint64_t section = 0;  ///< from the loader
    std::uint64_t marker = 0xDEADBEEFBAADC0DE;
    std::uint64_t gap018[16] = {};
    // Of textures with a residency companion.
    Slots<std::uint64_t> addresses{}, residencyAddresses{};
    SpilledTileMemory spilled;
    std::uint64_t loaderAddresses[3] = {};
    Slots<std::uint32_t> sampleOffsets{};  ///< in tile memory, or in what is spilled of it
    Slots<Image> images{};                 ///< of textures with a residency companion
    std::uint64_t gap248[48] = {};
    Slots<std::uint32_t> slabs{};
    EndOfTileState split;  ///< for a pass that is split
    std::uint32_t lateStores = 0, lateSoftwareStores = 0;
    std::uint64_t gap460[49] = {};
    Slots<PixelBackEndState> stores{};
    std::uint64_t gap768[48] = {};
};
static_assert(sizeof(EndOfTileDriverArgumentTable) == 2280);
static_assert(offsetof(EndOfTileDriverArgumentTable, spilled) == 408);
static_assert(offsetof(EndOfTileDriverArgumentTable, sampleOffsets) == 456);
static_assert(offsetof(EndOfTileDriverArgumentTable, slabs) == 968);
static_assert(offsetof(EndOfTileDriverArgumentTable, split) == 1032);
static_assert(offsetof(EndOfTileDriverArgumentTable, lateStores) == 1112);
static_assert(offsetof(EndOfTileDriverArgumentTable, stores) == 1512);

}  // namespace Zarn
