/// Macroblocks: where subblocks lie among the pixels, and which of its forms each one has. One
/// instance for each pixel format, sample count, codec setting, subblock order and footprint; the
/// coded form itself knows only the pixel format.
#pragma once

#include <algorithm>

#include "driver/codec/bit_stream.h"
#include "driver/codec/samples.h"
#include "driver/codec/subblock_coder.h"

namespace Zarn::HalvaneCompressionGen2 {

constexpr std::uint8_t kOverBudget = 0xF0;  ///< and every header above it, under a footprint

// Pixels pass through `Ordered`, the 32 samples in Morton order, on the way in and out, so only
// gathering, scattering and the subblock grid depend on the sample count.
template <PixelFormat F, unsigned samples, unsigned codecSetting, SubblockOrder order,
          unsigned footprint>
struct Compressor {
    static constexpr const FormatTraits& traits = Traits<F>;
    // Without a footprint this is the uncompressed size: 128 bytes for RGBA8, against 96 under
    // footprint 1.
    static constexpr std::size_t budget = footprint ? traits.budget[footprint] : 32 * traits.bytes;
    static constexpr SubblockSize size = SubblockSize::of(samples);
    static constexpr std::size_t pixelBytes = samples * std::size_t{traits.bytes};
    static constexpr SubblockOrderInfo subblocks = SubblockOrderInfo::of(order, samples);

    // The order of the tests matters, because special headers overlap the coded range. 0xFF is the
    // raw header of RGBA16, but under a footprint it means over budget and has to be caught first.
    // Otherwise the bits below the mode give the size: for R8 the mode takes three bits, so 0x25
    // leaves 5 and claims 6 bytes.
    static std::size_t payloadBytes(std::uint8_t header) {
        if (header == 0) return 0;
        if (footprint && header >= kOverBudget) return budget;
        if (header == traits.rawCode()) return traits.rawBytes();
        if (traits.wordCode() && header == traits.wordCode()) return 32 * traits.bytes;
        if (header == traits.constantCode()) return traits.constantBytes();
        // A coded payload that is longer than it can be is damaged, and not read at all.
        const std::size_t bytes =
            ((header & 0xFF >> traits.headerModeBits) + 1) * std::size_t{traits.unit};
        // For R8 under footprint 3, header 0x3F claims 32 bytes where 16 are the limit, so it
        // counts as 0.
        return bytes <= traits.capacity(footprint) ? bytes : 0;
    }

    static std::size_t compressSubblock(std::uint8_t* payload, std::uint8_t& header,
                                        const std::uint8_t* source, std::size_t sourceStride,
                                        std::uint8_t width, std::uint8_t height) {
        Ordered ordered;
        // One bit for each Morton position. At the picture's edge the mask tells the encoder which
        // samples exist; a whole subblock keeps all bits set.
        std::uint32_t valid = ~0u;
        if (width >= size.width && height >= size.height) {
            gather<F, samples>(ordered.data(), source, sourceStride);
        } else {
            gatherPart<F, samples>(ordered.data(), source, sourceStride, width, height);
            valid = validPositions(samples, width, height);
        }
        // This path ignores `valid`: all 32 positions are stored, whether they exist or not.
        if (codecSetting == 1) {
            header = std::uint8_t(traits.rawCode());
            // Without 16-bit containers the ordered samples already are the raw form. With them
            // the unused bits are squeezed out: R10in16 takes 40 bytes instead of 64.
            if (!traits.wordCode()) {
                std::memcpy(payload, ordered.data(), ordered.size());
            } else {
                packRaw(payload, ordered);
            }
            return traits.rawBytes();
        }
        // The encoder gets plain channel values, one array per channel, and need not know where a
        // channel lies in the stored word.
        ChannelPlanes planes;
        for (unsigned m = 0; m < kPositions; ++m) {
            for (unsigned c = 0; c < traits.channels; ++c) planes[c][m] = channelOf(ordered, m, c);
        }
        return encodeSubblock(traits, planes, valid, footprint, payload, header);
    }

    static std::size_t decompressSubblock(std::uint8_t* destination, std::size_t stride,
                                          const std::uint8_t* payload, std::uint8_t header) {
        // Must start as zeros: `putChannel` only sets bits, and header 0 scatters these samples
        // untouched.
        Ordered ordered{};
        std::size_t taken = payloadBytes(header);
        // The pixels stay as they are, but the budget is still returned, since the next payload
        // begins behind that space.
        if (footprint && header >= kOverBudget) return taken;
        if (header == 0) {
        } else if (header == traits.rawCode() && !traits.wordCode()) {
            // The payload has the layout of `Ordered` here, so it is scattered directly without a
            // copy.
            scatter<F, samples>(destination, stride, payload);
            return taken;
        } else if (header == traits.rawCode()) {
            unpackRaw(ordered, payload);
        } else if (traits.wordCode() && header == traits.wordCode()) {
            scatter<F, samples>(destination, stride, payload);
            return taken;
        } else if (header == traits.constantCode()) {
            // Reading from a larger, zeroed copy keeps a reader that fetches whole words from
            // touching bytes behind the payload, which may be as short as one byte.
            std::array<std::uint8_t, 32> buffer{};
            std::memcpy(buffer.data(), payload, taken);
            BitReader stream(buffer.data());
            for (unsigned c = 0; c < traits.channels; ++c) {
                const std::uint32_t value = stream.read(traits.channel[c].bits);
                for (unsigned m = 0; m < kPositions; ++m) putChannel(ordered, m, c, value);
            }
        } else {
            ChannelPlanes planes;
            // The decoder's own count replaces the one from the header. 0 means damaged, and
            // `planes` is not used then.
            taken = decodeSubblock(traits, payload, header, footprint, planes);
            for (unsigned c = 0; c < traits.channels; ++c) {
                const bool full = showsDamage(F, order) && c != 1;
                // A full channel has all its significant bits set, 0xFFFF for the one channel of
                // R16.
                const auto damaged = std::uint32_t(full ? lowBits(traits.channel[c].bits) : 0);
                for (unsigned m = 0; m < kPositions; ++m) {
                    putChannel(ordered, m, c, taken ? planes[c][m] : damaged);
                }
            }
        }
        scatter<F, samples>(destination, stride, ordered.data());
        return taken;
    }

    // Payloads are packed without gaps: `payload` advances by what each subblock took, so where
    // one begins follows from the headers before it.
    static void compressMacroblock(const std::uint8_t* source, std::size_t sourceStride,
                                   std::uint8_t* payload, std::uint8_t* headers, std::uint8_t width,
                                   std::uint8_t height) {
        for (unsigned k = 0; k < subblocks.count; ++k) {
            const unsigned x = subblocks.kSubblockPositions[k].x * size.width;
            const unsigned y = subblocks.kSubblockPositions[k].y * size.height;
            // Set before the test, so that a subblock wholly outside the picture is marked absent
            // and takes no payload.
            headers[k] = 0;
            if (x >= width || y >= height) continue;
            // Subblocks that cross the edge are cut. With one sample, native order and a width of
            // 12, the subblock at x = 8 gets 4 of its 8 columns.
            payload +=
                compressSubblock(payload, headers[k], source + y * sourceStride + x * pixelBytes,
                                 sourceStride, std::uint8_t(std::min(width - x, size.width)),
                                 std::uint8_t(std::min(height - y, size.height)));
        }
    }

    static void decompressMacroblock(std::uint8_t* destination, std::size_t stride,
                                     const std::uint8_t* payload, const std::uint8_t* headers) {
        // Bytes of the payload area not yet used up, 8 * 128 = 1024 at first for RGBA8 with eight
        // subblocks and no footprint.
        std::size_t left = subblocks.count * budget;
        for (unsigned k = 0; k < subblocks.count; ++k) {
            const auto [column, row] = subblocks.kSubblockPositions[k];
            // A payload that would leave the macroblock's area is not read.
            const std::uint8_t header = payloadBytes(headers[k]) <= left ? headers[k] : 0;
            // A header replaced by 0 clears its subblock and moves neither `payload` nor `left`,
            // so a later, shorter payload may still be read from the same place.
            const std::size_t taken = decompressSubblock(
                destination + row * size.height * stride + column * size.width * pixelBytes, stride,
                payload, header);
            payload += taken;
            left -= taken;
        }
    }

private:
    using Ordered = OrderedSamples<F>;

    // Reads the 32-bit word that holds the channel, or the whole sample if that is smaller. No
    // channel crosses such a word. Channel 3 of RGBA10in16 has `lo` 54: the word at byte 4,
    // shifted by 22. The first byte in memory has to be the lowest, as on little-endian
    // processors.
    static std::uint32_t channelOf(const Ordered& ordered, unsigned m, unsigned c) {
        const unsigned lo = traits.channel[c].lo;
        std::uint64_t word = 0;
        std::memcpy(&word, &ordered[m * traits.bytes + lo / 32 * 4],
                    std::min<std::size_t>(traits.bytes, 4));
        return std::uint32_t(word >> lo % 32 & lowBits(traits.channel[c].bits));
    }
    // The counterpart of `channelOf`. It ORs, so the channel's bits must still be 0 and `value`
    // must fit into them, or it would spill into the neighbour. Unused container bits stay 0.
    static void putChannel(Ordered& ordered, unsigned m, unsigned c, std::uint32_t value) {
        const unsigned lo = traits.channel[c].lo;
        std::uint8_t* at = &ordered[m * traits.bytes + lo / 32 * 4];
        constexpr std::size_t bytes = std::min<std::size_t>(traits.bytes, 4);
        std::uint32_t word = 0;
        std::memcpy(&word, at, bytes);
        word |= value << lo % 32;
        std::memcpy(at, &word, bytes);
    }
    // Sample by sample, channels in ascending order and without gaps; `unpackRaw` relies on the
    // same sequence. The 8 spare bytes give the bit stream room past the end, and only
    // `rawBytes()` of them reach the payload.
    static void packRaw(std::uint8_t* payload, const Ordered& ordered) {
        std::array<std::uint8_t, traits.rawBytes() + 8> buffer{};
        BitWriter stream(buffer.data());
        for (unsigned m = 0; m < kPositions; ++m) {
            for (unsigned c = 0; c < traits.channels; ++c) {
                stream.append(channelOf(ordered, m, c), traits.channel[c].bits);
            }
        }
        std::memcpy(payload, buffer.data(), traits.rawBytes());
    }
    // `ordered` must come in zeroed, as `putChannel` requires. The copy again keeps reads past the
    // last bit inside the buffer.
    static void unpackRaw(Ordered& ordered, const std::uint8_t* payload) {
        std::array<std::uint8_t, traits.rawBytes() + 8> buffer{};
        std::memcpy(buffer.data(), payload, traits.rawBytes());
        BitReader stream(buffer.data());
        for (unsigned m = 0; m < kPositions; ++m) {
            for (unsigned c = 0; c < traits.channels; ++c) {
                putChannel(ordered, m, c, stream.read(traits.channel[c].bits));
            }
        }
    }
};

}  // namespace Zarn::HalvaneCompressionGen2
