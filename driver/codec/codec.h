/// The compressed texture format as region copies see it: one `Codec` for each combination of pixel
/// format, sample count, codec setting, subblock order and footprint. This is all of `codec/` that
/// the driver's other folders include.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "driver/codec/pixel_format.h"
#include "driver/hardware/texture_layout.h"

namespace Zarn::HalvaneCompressionGen2 {

/// Where the pixels of a macroblock lie, and what is stored of them.
struct Macroblock {
    std::uint8_t *pixels, *payload, *headers;
};

/// What may become of pixels that a footprint has no room for.
struct Losses {
    std::uint32_t subblocks = 0;  ///< bit k: the k-th of each macroblock may become a similar one
    eZarnTextureFormatComponentType type{};
};

/// Codes macroblocks, or a single subblock. Every function is pure, allocates nothing and
/// touches no byte outside the macroblock's own rows, headers and payload area.
struct Codec {
    std::size_t bytesPerSample = 0;
    std::size_t budget = 0;  ///< bytes of the payload area that a subblock may take
    bool lossy = false;  ///< a subblock may exceed its budget; it is marked then, and not stored

    PixelFormat format{};
    std::uint8_t samples = 0;
    bool storesRaw = false;  ///< writes every subblock raw; reads all forms
    SubblockOrder order{};
    std::uint8_t footprint = 0;
    /// Where all subblocks of a macroblock have this header, its pixels lie in Morton order, as
    /// they do without compression. 0: there is no such header.
    std::uint8_t plainHeader = 0;

    /// Codes the `width` x `height` pixels at `source`; returns the payload bytes taken.
    std::size_t compressSubblock(std::uint8_t* payload, std::uint8_t& header,
                                 const std::uint8_t* source, std::size_t sourceStride,
                                 std::uint8_t width, std::uint8_t height) const;
    /// Writes the whole subblock; nothing for one over budget. Returns the payload bytes taken.
    std::size_t decompressSubblock(std::uint8_t* destination, std::size_t stride,
                                   const std::uint8_t* payload, std::uint8_t header) const;

    /// The same for any number of macroblocks, of each of which `width` x `height` pixels exist.
    /// Several times as fast as one subblock after the other; samples of one or two bytes like to
    /// have four macroblocks at once.
    void compressMacroblocks(std::span<const Macroblock> run, std::size_t stride, unsigned width,
                             unsigned height, Losses losses = {}) const;
    void decompressMacroblocks(std::span<const Macroblock> run, std::size_t stride) const;
    /// Bit k of `wanted`: the k-th subblock is written. Others are left out.
    void decompressSubblocks(const Macroblock& macroblock, std::size_t stride,
                             std::uint32_t wanted) const;

    /// The payload bytes that headers claim; decoders read no more than these.
    std::size_t payloadBytes(std::span<const std::uint8_t> headers) const;
    std::size_t payloadBytes(std::uint8_t header) const { return payloadBytes({&header, 1}); }

    bool isOverBudget(std::uint8_t header) const { return lossy && header >= 0xF0; }
};

/// Null for a combination that the hardware does not have. `codecSetting` 1 stores every subblock
/// raw.
const Codec* codecFor(PixelFormat format, unsigned samples, unsigned codecSetting,
                      SubblockOrder order, unsigned footprint);

}  // namespace Zarn::HalvaneCompressionGen2
