/// The compressed texture format as region copies see it: one record of values and functions for
/// each combination of pixel format, sample count, codec setting, subblock order and footprint.
/// This is all of `codec/` that other folders include.
#pragma once

#include <cstddef>
#include <cstdint>

#include "driver/codec/pixel_format.h"

namespace Zarn::HalvaneCompressionGen2 {

/// Codes one macroblock, or one of its subblocks. Every function is pure, allocates nothing and
/// touches no byte outside the macroblock's own rows, headers and payload area.
struct Codec {
    std::size_t bytesPerSample;
    std::size_t budget;  ///< bytes of the payload area that a subblock may take
    bool lossy;          ///< a subblock may exceed its budget; it is marked then, and not stored

    /// Codes the `width` x `height` pixels at `source`; returns the payload bytes taken.
    std::size_t (*compressSubblock)(std::uint8_t* payload, std::uint8_t& header,
                                    const std::uint8_t* source, std::size_t sourceStride,
                                    std::uint8_t width, std::uint8_t height);
    /// Writes the whole subblock; nothing for one over budget. Returns the payload bytes taken.
    std::size_t (*decompressSubblock)(std::uint8_t* destination, std::size_t stride,
                                      const std::uint8_t* payload, std::uint8_t header);

    /// The same for all subblocks of a macroblock, of which `width` x `height` pixels exist.
    void (*compressMacroblock)(const std::uint8_t* source, std::size_t sourceStride,
                               std::uint8_t* payload, std::uint8_t* headers, std::uint8_t width,
                               std::uint8_t height);
    void (*decompressMacroblock)(std::uint8_t* destination, std::size_t stride,
                                 const std::uint8_t* payload, const std::uint8_t* headers);

    /// The payload bytes that a header claims; decoders read no more than these.
    std::size_t (*payloadBytes)(std::uint8_t header);

    bool isOverBudget(std::uint8_t header) const { return lossy && header >= 0xF0; }
};

/// Null for a combination that the hardware does not have. `codecSetting` 1 stores every subblock
/// raw.
const Codec* codecFor(PixelFormat format, unsigned samples, unsigned codecSetting,
                      SubblockOrder order, unsigned footprint);

}  // namespace Zarn::HalvaneCompressionGen2
