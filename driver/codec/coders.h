/// The border between macroblocks, which know where pixels lie, and the subblock coders, which are
/// compiled for several instruction sets. Nothing here depends on either.
#pragma once

#include "driver/codec/pixel_format.h"
#include "driver/hardware/texture_layout.h"

namespace Zarn::HalvaneCompressionGen2 {

constexpr std::uint8_t kOverBudget = 0xF0;  ///< and every header above it, under a footprint

enum class PayloadForm : std::uint8_t {
    absent,
    constant,
    stored,  ///< the samples as they lie in memory
    packed,  ///< the same without the unused bits of 16-bit containers
    overBudget,
    coded,
    damaged,  ///< a coded subblock that would be longer than it can be; nothing of it is read
};

struct Payload {
    PayloadForm form;
    std::size_t bytes;
};

/// What a header claims to have as its payload.
constexpr Payload payloadOf(const FormatTraits& traits, unsigned footprint, std::uint8_t header) {
    using enum PayloadForm;
    const bool containers = traits.wordCode() != 0;
    if (header == 0) return {absent, 0};
    if (footprint && header >= kOverBudget) return {overBudget, traits.budget[footprint]};
    if (header == traits.rawCode()) return {containers ? packed : stored, traits.rawBytes()};
    if (header == traits.wordCode()) return {stored, 32u * traits.bytes};
    if (header == traits.constantCode()) return {constant, traits.constantBytes()};
    const std::size_t bytes = ((header & 0xFF >> traits.headerModeBits) + 1u) * traits.unit;
    if (bytes > traits.capacity(footprint)) return {damaged, 0};
    return {coded, bytes};
}

/// How the samples of a subblock lie in a picture: four runs of eight that follow each other.
/// Offsets are in bytes.
struct SampleOrder {
    std::array<std::size_t, 4> run;
    const std::uint8_t* position;  ///< of the 32 samples, one run behind the other
    /// An even position and the next one are neighbours in the picture, too.
    std::array<std::size_t, kPositions / 2> pair;
};

/// Payloads stand back to back, but for the first of a macroblock, which says where it begins.
struct SubblockToEncode {
    const std::uint8_t* pixels;  ///< all 32 samples can be read
    std::uint32_t valid;         ///< bit m: position m exists
    bool mayLose;                ///< what has no room becomes something similar
    std::uint8_t* header;
    std::uint8_t* payload;  ///< null: it follows the one before
};

struct SubblockToDecode {
    std::uint8_t* pixels;  ///< null: nobody wants them
    std::uint8_t header;
    const std::uint8_t* payload;  ///< null: it follows the one before
};

/// The coder of one pixel format. It takes any number of subblocks and returns where the last
/// payload ends.
struct SubblockCoder {
    std::uint8_t* (*encode)(const SubblockToEncode*, unsigned count, const SampleOrder&,
                            unsigned footprint, eZarnTextureFormatComponentType);
    /// Stores every subblock in the packed raw form.
    std::uint8_t* (*store)(const SubblockToEncode*, unsigned count, const SampleOrder&);
    /// Payloads that reach beyond the `area` bytes of their macroblock are not read. Damaged
    /// subblocks become magenta or 0.
    const std::uint8_t* (*decode)(const SubblockToDecode*, unsigned count, const SampleOrder&,
                                  unsigned footprint, std::size_t area, bool magenta);
};

/// By pixel format.
using SubblockCoders = std::array<SubblockCoder, kFormats.size()>;

extern const SubblockCoders kPortableCoders;
#ifdef __x86_64__
extern const SubblockCoders kAvx2Coders;
#endif

/// Those that suit this processor best, until a test wants others.
extern const SubblockCoders* usedCoders;

}  // namespace Zarn::HalvaneCompressionGen2
