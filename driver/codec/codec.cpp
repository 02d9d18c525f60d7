/*
 * Compresses blocks of pixels into payloads with one header byte for each subblock, and
 * decompresses them again. The methods of Codec cut a run of macroblocks into groups, list their
 * subblocks in a fixed array and give that to the coder of the pixel format, which does the actual
 * coding. Blocks at an edge take a detour through a buffer completed with zeros. The codecs
 * themselves are entries of a table computed at compile time, in which codecFor looks them up.
 * State shared by all of them is the set of coders, picked for the processor at startup.
 */
#include "driver/codec/codec.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "driver/codec/coders.h"

namespace Zarn::HalvaneCompressionGen2 {

// Set while static objects are initialised, so nothing may be coded before that.
const SubblockCoders* usedCoders = [] {
#ifdef __x86_64__
    // A processor with only one of the two extensions gets the portable coders, as the others may
    // use instructions of both.
    if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("bmi2")) return &kAvx2Coders;
#endif
    return &kPortableCoders;
}();

namespace {

// The format is an index without a check here. codecFor refuses formats outside the table before a
// codec is handed out.
const SubblockCoder& coderFor(PixelFormat format) { return (*usedCoders)[std::size_t(format)]; }

/// The positions of samples in the order in which a picture has them.
constexpr auto positionsInPicture(unsigned samples) {
    // The table is indexed by place in the picture and yields the position m. Samples of one pixel
    // stand side by side: with 16 samples in a row and 4 a pixel, sample 3 of the pixel at x = 2,
    // y = 1 has place 1 * 16 + 2 * 4 + 3 = 27.
    const unsigned inRow = SubblockSize::of(samples).width * samples;
    std::array<std::uint8_t, kPositions> positions{};
    for (unsigned m = 0; m < kPositions; ++m) {
        const Position pixel = Position::ofPixel(m, samples);
        positions[pixel.y * inRow + pixel.x * samples + m % samples] = std::uint8_t(m);
    }
    return positions;
}

SampleOrder sampleOrder(const Codec& codec, std::size_t stride) {
    static constexpr std::array positions{positionsInPicture(1), positionsInPicture(2),
                                          positionsInPicture(4)};
    SampleOrder order;
    // Halving maps 1, 2 and 4 samples to the entries 0, 1 and 2. The tables are static, so the
    // pointer stays valid after the return.
    order.position = positions[codec.samples / 2].data();
    const std::size_t runBytes = 8 * codec.bytesPerSample;
    for (unsigned r = 0; r < 4; ++r) {
        // Four samples a pixel make rows of two runs.
        order.run[r] = codec.samples == 4 ? r / 2 * stride + r % 2 * runBytes : r * stride;
        // Neighbouring samples in a run are two positions of the same pair, so one offset serves
        // both. With 4 bytes a sample and a stride of 256, run 1 and i = 2 give the offset 256 + 8
        // = 264 unless rows have two runs.
        for (unsigned i = 0; i < 8; i += 2) {
            order.pair[order.position[8 * r + i] / 2] = order.run[r] + i * codec.bytesPerSample;
        }
    }
    return order;
}

/// Bit m is set when position m belongs to one of the `width` x `height` pixels.
std::uint32_t validPositions(unsigned samples, unsigned width, unsigned height) {
    // All samples of a pixel share its fate. For 3 x 2 pixels with one sample each, six bits are
    // set. A width or height beyond the subblock does no harm.
    std::uint32_t valid = 0;
    for (unsigned m = 0; m < kPositions; ++m) {
        const Position pixel = Position::ofPixel(m, samples);
        if (pixel.x < width && pixel.y < height) valid |= 1u << m;
    }
    return valid;
}

// compressPart keeps that much on the stack, so no macroblock may have more bytes than this.
constexpr std::size_t kMostBytes = 256 * 16;  // of a macroblock's pixels

/// A single subblock is coded like a macroblock that has no other.
constexpr SubblockOrderInfo kOneSubblock{1, {}};

// Native codecs with 4 samples share the entry for 1 sample, since only 2 samples have an order of
// their own. The other orders index by their enumerator, which must be 1 for interchange and 2 for
// interchangeTiles.
const SubblockOrderInfo& subblocksOf(const Codec& codec) {
    static constexpr SubblockOrderInfo orders[] = {
        SubblockOrderInfo::of(SubblockOrder::native, 1),
        SubblockOrderInfo::of(SubblockOrder::native, 2),
        SubblockOrderInfo::of(SubblockOrder::interchange, 1),
        SubblockOrderInfo::of(SubblockOrder::interchangeTiles, 1)};
    if (codec.order == SubblockOrder::native) return orders[codec.samples == 2];
    return orders[1 + std::size_t(codec.order)];
}

struct MacroblockSize {
    unsigned width, height;
};
// Only the last subblock is looked at, so each order has to end at the bottom right corner. If
// that is column 3, row 1 and subblocks are 8 x 4, the macroblock has 32 x 8 pixels.
MacroblockSize sizeOf(const Codec& codec, const SubblockOrderInfo& order) {
    const SubblockSize subblock = SubblockSize::of(codec.samples);
    const Position last = order.kSubblockPositions[order.count - 1];
    return {(last.x + 1u) * subblock.width, (last.y + 1u) * subblock.height};
}

/// So many subblocks go to a coder at once. Those of four macroblocks fill its registers in every
/// format.
constexpr unsigned kMostSubblocks = 32;

/// Returns where the last payload ends.
std::uint8_t* compress(const Codec& codec, const SubblockOrderInfo& order,
                       std::span<const Macroblock> run, std::size_t stride, unsigned width,
                       unsigned height, Losses losses) {
    const SubblockSize size = SubblockSize::of(codec.samples);
    const std::size_t pixelBytes = codec.samples * codec.bytesPerSample;
    // Room for one group only: callers pass at most kMostSubblocks / order.count macroblocks, and
    // at least one.
    SubblockToEncode subblocks[kMostSubblocks];
    unsigned present = 0;
    for (const auto& [pixels, payload, headers] : run) {
        for (unsigned k = 0; k < order.count; ++k) {
            const unsigned x = order.kSubblockPositions[k].x * size.width;
            const unsigned y = order.kSubblockPositions[k].y * size.height;
            // A subblock wholly outside the picture gets header 0 and is not passed to the coder,
            // so it adds no payload.
            if (x >= width || y >= height) {
                headers[k] = 0;
                continue;
            }
            const bool whole = x + size.width <= width && y + size.height <= height;
            // The coder writes the header through the pointer. Only the first subblock of a
            // macroblock names a payload address; null tells that the payload follows the one
            // before.
            subblocks[present++] = {
                pixels + y * stride + x * pixelBytes,
                whole ? ~0u : validPositions(codec.samples, width - x, height - y),
                (losses.subblocks >> k & 1) != 0, &headers[k], k == 0 ? payload : nullptr};
        }
    }
    // Happens when width or height is 0. The end equals the start, which makes a size of 0.
    if (present == 0) return run.front().payload;
    const SubblockCoder& coder = coderFor(codec.format);
    const SampleOrder samples = sampleOrder(codec, stride);
    return codec.storesRaw
               ? coder.store(subblocks, present, samples)
               : coder.encode(subblocks, present, samples, codec.footprint, losses.type);
}

/// The same for one that may lie at an edge. Coders read whole subblocks: zeros complete it.
std::uint8_t* compressPart(const Codec& codec, const SubblockOrderInfo& order,
                           Macroblock macroblock, std::size_t stride, unsigned width,
                           unsigned height, Losses losses) {
    const auto [fullWidth, fullHeight] = sizeOf(codec, order);
    // Larger sizes are cut to the macroblock, or the copy below would run past its rows.
    width = std::min(width, fullWidth);
    height = std::min(height, fullHeight);
    const std::size_t pixelBytes = codec.samples * codec.bytesPerSample;
    const std::size_t rowBytes = fullWidth * pixelBytes;
    std::uint8_t completed[kMostBytes];
    // Only the part that this codec uses is cleared. This has to come before the rows are copied
    // in.
    std::memset(completed, 0, rowBytes * fullHeight);
    for (unsigned y = 0; y < height; ++y) {
        std::memcpy(completed + y * rowBytes, macroblock.pixels + y * stride, width * pixelBytes);
    }
    // The macroblock came by value, so the caller's pixels pointer is untouched, while payload and
    // headers still lead to the caller's memory. The stride changes to that of the buffer, but
    // width and height stay those of the real pixels, from which compress finds the valid
    // positions.
    macroblock.pixels = completed;
    return compress(codec, order, {&macroblock, 1}, rowBytes, width, height, losses);
}

const std::uint8_t* decompress(const Codec& codec, const SubblockOrderInfo& order,
                               std::span<const Macroblock> run, std::size_t stride,
                               std::size_t payloadSize, std::uint32_t wanted = ~0u) {
    const SubblockSize size = SubblockSize::of(codec.samples);
    const std::size_t pixelBytes = codec.samples * codec.bytesPerSample;
    // Bytes from one subblock to the one below it and to the one on its right.
    const std::size_t down = size.height * stride, across = size.width * pixelBytes;
    SubblockToDecode subblocks[kMostSubblocks];
    unsigned count = 0;
    for (const auto& [first, payload, headers] : run) {
        for (unsigned k = 0; k < order.count; ++k) {
            const auto [column, row] = order.kSubblockPositions[k];
            std::uint8_t* const pixels = first + row * down + column * across;
            subblocks[count++] = {pixels, headers[k], k == 0 ? payload : nullptr};
            // Pixels are written at the very end. Until then their memory has time to come near.
            // Where a row begins in the middle of a cache line, its neighbour to the left fetches
            // that one.
            for (unsigned y = 0; y < size.height; ++y) {
                // Touches the last byte of each row; the argument 1 announces a write.
                __builtin_prefetch(pixels + y * stride + across - 1, 1);
            }
        }
    }
    if (~wanted) {  // of a single macroblock
        // Subblocks behind the last wanted one are dropped. Those in front stay in the list with
        // null pixels, because the payloads follow each other and their headers tell how far to
        // go. The mask 0b1010 gives a count of 4 with subblocks 0 and 2 not written. Unless all 32
        // bits are set, bits from order.count on must be clear, as no entry was filled for them.
        count = unsigned(std::bit_width(wanted));
        for (unsigned k = 0; k < count; ++k) {
            if (!(wanted >> k & 1)) subblocks[k].pixels = nullptr;
        }
    }
    return coderFor(codec.format)
        .decode(subblocks, count, sampleOrder(codec, stride), codec.footprint, payloadSize,
                showsDamage(codec.format, codec.order));
}

}  // namespace

// A macroblock names memory to write to; in one direction each part of it is only read.
std::size_t Codec::compressSubblock(std::uint8_t* payload, std::uint8_t& header,
                                    const std::uint8_t* source, std::size_t sourceStride,
                                    std::uint8_t width, std::uint8_t height) const {
    const Macroblock one{const_cast<std::uint8_t*>(source), payload, &header};
    // Even a whole subblock goes through the buffer, so the source is read only within width and
    // height. The end of the payload minus its start is the size.
    return std::size_t(compressPart(*this, kOneSubblock, one, sourceStride, width, height, {}) -
                       payload);
}

std::size_t Codec::decompressSubblock(std::uint8_t* destination, std::size_t stride,
                                      const std::uint8_t* payload, std::uint8_t header) const {
    const Macroblock one{destination, const_cast<std::uint8_t*>(payload), &header};
    // The header alone determines how many payload bytes may be read.
    return std::size_t(decompress(*this, kOneSubblock, {&one, 1}, stride, payloadBytes(header)) -
                       payload);
}

void Codec::compressMacroblocks(std::span<const Macroblock> run, std::size_t stride, unsigned width,
                                unsigned height, Losses losses) const {
    const SubblockOrderInfo& order = subblocksOf(*this);
    const auto [fullWidth, fullHeight] = sizeOf(*this, order);
    // The same width and height apply to each macroblock of the run. Partial ones are coded one by
    // one, since each needs the buffer for itself.
    if (width < fullWidth || height < fullHeight) {
        for (const Macroblock& each : run) {
            compressPart(*this, order, each, stride, width, height, losses);
        }
        return;
    }
    while (!run.empty()) {
        // With 8 subblocks in a macroblock 4 of them go at once, so a run of 10 is coded as 4, 4
        // and 2. An order with more than kMostSubblocks would give 0 here and the loop would not
        // end.
        const auto some =
            run.first(std::min<std::size_t>(run.size(), kMostSubblocks / order.count));
        // Takes the full size, not the caller's, which may be larger than a macroblock.
        compress(*this, order, some, stride, fullWidth, fullHeight, losses);
        run = run.subspan(some.size());
    }
}

void Codec::decompressMacroblocks(std::span<const Macroblock> run, std::size_t stride) const {
    const SubblockOrderInfo& order = subblocksOf(*this);
    while (!run.empty()) {
        const auto some =
            run.first(std::min<std::size_t>(run.size(), kMostSubblocks / order.count));
        // The payload size is that of one macroblock, however many are in the group.
        decompress(*this, order, some, stride, order.count * budget);
        run = run.subspan(some.size());
    }
}

void Codec::decompressSubblocks(const Macroblock& macroblock, std::size_t stride,
                                std::uint32_t wanted) const {
    const SubblockOrderInfo& order = subblocksOf(*this);
    decompress(*this, order, {&macroblock, 1}, stride, order.count * budget, wanted);
}

std::size_t Codec::payloadBytes(std::span<const std::uint8_t> headers) const {
    const FormatTraits& traits = kFormats[std::size_t(format)];
    std::size_t bytes = 0;
    // Sizes follow from the headers without a look at the payload. No headers give 0.
    for (const std::uint8_t header : headers) bytes += payloadOf(traits, footprint, header).bytes;
    return bytes;
}

namespace {

/// Codings are footprints 0 to 3, and 4: every subblock stored raw.
constexpr unsigned kCodings = 5, kRaw = 4;

struct Placement {
    SubblockOrder order;
    std::uint8_t samples;
};
// The place in this list is part of the index into kCodecs. Both the table and codecFor take it
// from here.
constexpr std::array<Placement, 5> kPlacements{{{SubblockOrder::native, 1},
                                                {SubblockOrder::native, 2},
                                                {SubblockOrder::native, 4},
                                                {SubblockOrder::interchange, 1},
                                                {SubblockOrder::interchangeTiles, 1}}};

// Decides which entries of kCodecs are filled. A format may be missing in one order and present in
// another, such as R10in16, which exists only in interchangeTiles.
constexpr bool exists(PixelFormat format, SubblockOrder order, unsigned coding) {
    using enum PixelFormat;
    const auto isOneOf = [&](auto... formats) { return ((format == formats) || ...); };
    const bool native = !isOneOf(R10in16, R12in16, RG10in16, RG12in16);
    const bool packed = isOneOf(P565, P4444, P5551, P1555, F11F11F10, E9995);
    switch (order) {
        case SubblockOrder::native:
            // RGBA8 thus has the native codings 0, 3 and 4, RGBA10in16 has 0, 1 and 4, and a
            // packed format such as P565 only 0 and 4. The interchange orders below do not look at
            // the coding and allow all five.
            if (coding == 0 || coding == kRaw) return native;
            return native && !packed && coding == (format == RGBA10in16 ? 1 : 3);
        case SubblockOrder::interchange:
            return isOneOf(R8, R16, RG8, RG10in16, RG12in16, RG16, P1010102, RGBA8, RGBA16,
                           RGBA10in16);
        case SubblockOrder::interchangeTiles:
            return isOneOf(R8, R10in16, R12in16, R16);
    }
    return false;
}

constexpr std::size_t codecIndex(PixelFormat format, std::size_t placement, unsigned coding) {
    // Coding varies fastest, then placement, then format: format 2, placement 1 and coding 4 give
    // (2 * 5 + 1) * 5 + 4 = 59.
    return (std::size_t(format) * kPlacements.size() + placement) * kCodings + coding;
}

/// Combinations that do not exist have no samples.
constexpr auto kCodecs = [] {
    std::array<Codec, kFormats.size() * kPlacements.size() * kCodings> codecs{};
    for (std::size_t f = 0; f < kFormats.size(); ++f) {
        for (std::size_t p = 0; p < kPlacements.size(); ++p) {
            for (unsigned coding = 0; coding < kCodings; ++coding) {
                const auto [order, samples] = kPlacements[p];
                if (!exists(PixelFormat(f), order, coding)) continue;
                // A raw codec has footprint 0 like coding 0, and only storesRaw tells them apart.
                const auto footprint = std::uint8_t(coding == kRaw ? 0 : coding);
                const bool isPlain =
                    order == SubblockOrder::native && footprint == 0 && kFormats[f].wordCode() == 0;
                // Without a footprint the budget of a subblock is its 32 samples in full, 128
                // bytes for 4 bytes a sample. The plain header is nonzero at most for native
                // codecs with footprint 0 whose format has word code 0.
                codecs[codecIndex(PixelFormat(f), p, coding)] = {
                    .bytesPerSample = kFormats[f].bytes,
                    .budget = footprint ? kFormats[f].budget[footprint] : 32u * kFormats[f].bytes,
                    .lossy = footprint != 0,
                    .format = PixelFormat(f),
                    .samples = samples,
                    .storesRaw = coding == kRaw,
                    .order = order,
                    .footprint = footprint,
                    .plainHeader = isPlain ? std::uint8_t(kFormats[f].rawCode()) : std::uint8_t(0)};
            }
        }
    }
    return codecs;
}();

}  // namespace

const Codec* codecFor(PixelFormat format, unsigned samples, unsigned codecSetting,
                      SubblockOrder order, unsigned footprint) {
    const auto placement = std::ranges::find_if(kPlacements, [&](const Placement& each) {
        return each.order == order && each.samples == samples;
    });
    const bool raw = codecSetting == 1;
    // These tests stand before the lookup, because a value out of range would lead to another
    // codec's entry or past the table. Setting 1 means raw and allows only footprint 0; setting 0
    // allows 0 to 3.
    if (std::size_t(format) >= kFormats.size() || placement == kPlacements.end() ||
        codecSetting > 1 || footprint > (raw ? 0u : 3u)) {
        return nullptr;
    }
    const Codec& codec = kCodecs[codecIndex(format, std::size_t(placement - kPlacements.begin()),
                                            raw ? kRaw : footprint)];
    // Values in range can still name a combination that does not exist: RGBA8 in native order with
    // footprint 2 finds an entry with 0 samples and returns null. Other results point into the
    // static table and are not to be freed.
    return codec.samples ? &codec : nullptr;
}

}  // namespace Zarn::HalvaneCompressionGen2
