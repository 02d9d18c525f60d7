/// The border between macroblocks, which know where pixels lie, and the subblock coders, which are
/// compiled for several instruction sets. Nothing here depends on either.
#pragma once

#include "driver/codec/pixel_format.h"

namespace Zarn::HalvaneCompressionGen2 {

constexpr std::uint8_t kOverBudget = 0xF0;  ///< and every header above it, under a footprint

/// The payload that a header claims, in bytes. A coded subblock that would be longer than it can be
/// is damaged, and nothing of it is read.
constexpr std::size_t payloadBytes(const FormatTraits& traits, unsigned footprint,
                                   std::uint8_t header) {
    if (header == 0) return 0;
    if (footprint && header >= kOverBudget) return traits.budget[footprint];
    if (header == traits.rawCode()) return traits.rawBytes();
    if (header == traits.wordCode()) return 32 * traits.bytes;
    if (header == traits.constantCode()) return traits.constantBytes();
    const std::size_t bytes = ((header & 0xFF >> traits.headerModeBits) + 1u) * traits.unit;
    return bytes <= traits.capacity(footprint) ? bytes : 0;
}

/// Two samples that follow each other in position order are neighbours in memory, too. This is
/// where each such pair of a subblock lies, in bytes from its first pixel.
using PairOffsets = std::array<std::size_t, kPositions / 2>;

struct SubblockToEncode {
    const std::uint8_t* pixels;  ///< all 32 samples can be read
    std::uint32_t valid;         ///< bit m: position m exists
    std::uint8_t* header;
};

struct SubblockToDecode {
    std::uint8_t* pixels;
    std::uint8_t header;
};

/// The coder of one pixel format. It takes any number of subblocks, whose payloads stand back to
/// back, and returns the bytes that the payloads take.
struct SubblockCoder {
    std::size_t (*encode)(const SubblockToEncode*, unsigned count, const PairOffsets&,
                          unsigned footprint, std::uint8_t* payload);
    /// Stores every subblock in the packed raw form.
    std::size_t (*store)(const SubblockToEncode*, unsigned count, const PairOffsets&,
                         std::uint8_t* payload);
    /// Payloads that reach beyond `size` are not read. Damaged subblocks become magenta or 0.
    std::size_t (*decode)(const SubblockToDecode*, unsigned count, const PairOffsets&,
                          unsigned footprint, const std::uint8_t* payload, std::size_t size,
                          bool magenta);
};

/// By pixel format.
using SubblockCoders = std::array<SubblockCoder, kFormats.size()>;

extern const SubblockCoders kPortableCoders;
#ifdef __x86_64__
extern const SubblockCoders kAvx2Coders;
#endif

}  // namespace Zarn::HalvaneCompressionGen2
