/// One level of a texture as a program of the GPU has it: found through the words of a state
/// register alone. Whatever the driver writes wrongly into them goes wrong here too. Long texture
/// buffers are rows of 16384 texels. Nobody decodes blocks: each of them is a texel here.
#pragma once

#include <cstdint>

#include "driver/hardware/image_state_words.h"
#include "driver/hardware/pixel_back_end_words.h"
#include "driver/texture_access/texture_description.h"
#include "host/programs/image_format.h"
#include "platform/gpu/stand_in.h"
#include "platform/panesh/panesh.h"

namespace host {

/// Pixels of a compressed macroblock: 256 samples, or a tile of a shared surface.
struct MacroblockSides {
    MacroblockSides(std::uint32_t width, std::uint32_t height) : width(width), height(height) {}
    explicit MacroblockSides(std::uint32_t samples)
        : width(samples > 2 ? 8 : 16),
          height(samples > 4   ? 4
                 : samples > 1 ? 8
                               : 16) {}
    const std::uint32_t width, height;
};

class GpuImage {
public:
    static GpuImage read(const platform::gpu::Launch& launch, const Zarn::ImageState& state);
    static GpuImage written(const platform::gpu::Launch& launch,
                            const Zarn::PixelBackEndState& state);

    /// A level of a depth or stencil texture, as render commands name it: by its address.
    struct Surface {
        std::uint64_t address, metadata;  ///< 0: not compressed
        std::uint32_t width, height, samples;
        const ImageFormat* format;
    };
    static GpuImage surface(const platform::gpu::Launch& launch, const Surface& surface);

    struct Area {
        std::uint32_t x = 0, y = 0, width = 0, height = 0;
    };
    /// Texels side by side, of all samples each. `slice`: a layer, a face or a depth slice. What
    /// lies outside of the level, or on a page that is not there, reads 0 and is not written.
    void copy(Zarn::CopyDirection direction, Area area, std::uint32_t slice, std::uint8_t* texels,
              std::uint64_t pitch) const;

    const ImageFormat& format() const { return *_format; }
    std::uint32_t samples() const { return _texture.sampleCount; }
    std::uint32_t texelBytes() const { return _format->texelBytes * samples(); }
    // Of the level, in texels.
    std::uint32_t width() const { return side(_texture.width, _texture.blockWidth); }
    std::uint32_t height() const { return side(_texture.height, _texture.blockHeight); }
    std::uint32_t depth() const { return side(_depth); }  ///< 1 unless it is a volume
    /// Whether threadgroups of this size have a part of a macroblock each, while the same launch
    /// writes other texels over it.
    bool isCutInPlace(const GpuImage& written, const TLQSize& threadgroup) const;

private:
    struct Words;
    GpuImage(const platform::gpu::Launch& launch, const Words& words);
    std::uint32_t side(std::uint32_t length, std::uint32_t ofBlock = 1) const {
        return length >> _level ? ((length >> _level) + ofBlock - 1) / ofBlock : 1;
    }
    void findSurface();
    std::uint32_t footprintOfSurface() const;
    void measureTiles(const Words& words);
    void measureLevels(const Words& words);
    void noticeLosses(const Words& words);
    void usePages(std::uint32_t pageBytes);
    Zarn::TextureDescription describe(std::uint32_t slice) const;
    std::uint8_t* bytes(std::uint64_t address, std::uint64_t size,
                        Zarn::CopyDirection direction) const;
    std::uint8_t* headersOfLevel(std::uint32_t slice, Zarn::CopyDirection direction) const;
    Zarn::LevelMemory memoryOf(Area area, std::uint32_t slice, Zarn::CopyDirection direction) const;

    void clearMissing(const Area& area, std::uint32_t slice, std::uint8_t* texels,
                      std::uint64_t pitch) const;
    void copyMacroblocks(Zarn::CopyDirection direction, Area area, std::uint32_t slice,
                         std::uint8_t* texels, std::uint64_t pitch) const;

    const platform::gpu::Launch& _launch;
    Ref<Panesh> _surface;  ///< one that says how it is tiled and compressed
    const ImageFormat* _format;
    Zarn::TextureDescription _texture;
    std::uint64_t _address, _metadata;  ///< of level 0 in slice 0; no metadata: 0
    std::uint32_t _level, _depth = 1;
    bool _isVolume = false;     ///< of a sparse texture: each depth slice has a page table
    std::uint64_t _stride = 0;  ///< of rows, in bytes
    std::uint64_t _sliceBytes = 0, _headerSliceBytes = 0;
};

}  // namespace host
