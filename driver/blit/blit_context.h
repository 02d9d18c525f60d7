/// Plans what blit encoders are asked for: in which format texels are copied, in which pieces and
/// in which order. The pieces go to one of the two ways of running them, see `BlitCommands`.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "driver/blit/blit_commands.h"
#include "driver/blit/texture_place.h"
#include "platform/tellan/tlq_types.h"

namespace Zarn {

/// Rows of a buffer. An offset or a distance may have any size.
struct BlitBuffer {
    BlitMemory start;
    std::uint64_t bytesPerRow = 0, bytesPerImage = 0;
};

/// Whether copies can carry texels from one to the other unchanged, in all planes that both have.
bool haveEqualTexels(const Texture& destination, const Texture& source);
/// Of several samples, kernels write only small ones, which look like a single larger sample. They
/// clear whole macroblocks, too.
bool canFillWithKernels(const BlitTexturePlace& destination, const TLQSize& size);

class BlitContext {
public:
    explicit BlitContext(BlitCommands& commands) : _commands(commands) {}

    /// Also where the two overlap.
    void copyBufferToBuffer(const BlitMemory& destination, const BlitMemory& source,
                            std::uint64_t size);
    void copyBufferToTexture(const BlitTexturePlace& destination, TLQSize size,
                             const BlitBuffer& source);
    void copyTextureToBuffer(const BlitBuffer& destination, const BlitTexturePlace& source,
                             TLQSize size);

    /// All planes that both textures have.
    void copyTextureRegion(const BlitTexturePlace& destination, const BlitTexturePlace& source,
                           TLQSize size);
    /// Whole slices and levels, also inside one texture.
    void copyTextureToTexture(const BlitTexturePlace& destination, const BlitTexturePlace& source,
                              std::uint32_t sliceCount, std::uint32_t levelCount);
    /// As many levels and slices as both have, from the first level of the same size on. False
    /// where there is none.
    bool copyTexture(ZarnFenworFamilyTexture& destination, ZarnFenworFamilyTexture& source);

    /// Fewer bytes than a texel has are repeated.
    void fillTexture(const BlitTexturePlace& destination, TLQSize size,
                     std::span<const std::uint8_t> texel);
    void generateMipmaps(ZarnFenworFamilyTexture& texture);

    // Of levels of one texture; nothing where they are not compressed. Only lossless contents can
    // be rewritten.
    void optimizeContentsForUncompressedAccess(std::span<const BlitTexturePlace> levels);
    void optimizeContentsForCompressedAccess(std::span<const BlitTexturePlace> levels);
    void invalidateCompressedTexture(std::span<const BlitTexturePlace> levels);

private:
    void copyRows(const BlitTexturePlace& place, TLQSize size, const BlitBuffer& buffer,
                  bool toTexture);
    /// For rows that do not follow each other by whole texels.
    void copyRowByRow(const BlitTexturePlace& place, const TLQSize& size, const BlitBuffer& buffer,
                      bool toTexture);
    void copyImages(const BlitTexturePlace& place, const TLQSize& size, const BlitBuffer& buffer,
                    bool toTexture, const BlitFormat& format);
    /// `texelBytes`: of all samples.
    void copySamplesToBuffer(const BlitBuffer& destination, const BlitImage& source,
                             const BlitRegion& region, const BlitFormat& format,
                             std::uint32_t texelBytes);
    /// Of some, pieces only arrive with `finishDetours`.
    void copyPlane(const BlitTexturePlace& destination, const BlitTexturePlace& source,
                   TLQSize size);
    void addDetour(const BlitTexturePlace& destination, const BlitTexturePlace& source,
                   const TLQSize& size);
    void finishDetours();
    /// Of one image.
    void copySingleElement(const BlitTexturePlace& destination, const BlitTexturePlace& source,
                           const TLQSize& size);
    void copyElement(const BlitElement& destination, const BlitElement& source,
                     std::uint64_t elementBytes);
    /// Gives all macroblocks of these levels headers of this byte.
    void fillHeaders(std::span<const BlitTexturePlace> levels, std::uint32_t plane,
                     std::uint8_t header);

    BlitCommands& _commands;
    /// Texels go through memory between compressed levels whose formats are stored differently.
    struct Detour {
        BlitTexturePlace destination, source;
        TLQSize size;
        std::uint64_t offset, rowBytes;  ///< in that memory
    };
    std::vector<Detour> _detours;
    std::uint64_t _detourBytes = 0, _mostDetourBytes = 4 << 20;
};

}  // namespace Zarn
