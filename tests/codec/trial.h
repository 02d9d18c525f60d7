/// Macroblocks drawn from a seed, on which the driver's codec and the literal model of it must
/// agree, with every instruction set that this processor has. The tests try some on each codec, the
/// fuzzer as many as it has time for.
#pragma once

#include <memory>
#include <random>
#include <string>

#include "driver/codec/coders.h"
#include "tests/codec/combinations.h"

namespace Zarn::HalvaneCompressionGen2 {

using Bytes = std::vector<std::uint8_t>;

/// Memory of its own, so that the address sanitizer sees the bytes before and behind it.
class Block {
public:
    // Two blocks of one size start out alike. Bytes that neither codec nor model touches therefore
    // compare equal, while a byte that just one of them writes shows up unless it happens to be
    // 0xA5.
    explicit Block(std::size_t size, std::uint8_t filling = 0xA5) : Block(Bytes(size, filling)) {}
    explicit Block(const Bytes& bytes) : Block(bytes.data(), bytes.size()) {}
    Block(const std::uint8_t* bytes, std::size_t size)
        : _size(size), _bytes(std::make_unique<std::uint8_t[]>(size)) {
        std::copy_n(bytes, size, _bytes.get());
    }
    // Even a const Block hands out writable memory. The methods below rely on this when they fill
    // blocks declared const or reached through a const Stored. The pointer holds as long as the
    // block does.
    operator std::uint8_t*() const { return _bytes.get(); }
    operator Bytes() const { return {_bytes.get(), _bytes.get() + _size}; }
    // Compares size and contents. Without it, the conversion to a pointer would make == compare
    // addresses.
    bool operator==(const Block& other) const { return Bytes(*this) == Bytes(other); }

private:
    std::size_t _size;
    // A Block can be moved but not copied, and a move keeps the address of the bytes.
    std::unique_ptr<std::uint8_t[]> _bytes;
};

// Pictures, streams, sizes and damage are all drawn from one generator, so what a method tests
// depends on the seed and on the calls before it. To repeat a failure, take the same combination
// and seed and make the same calls in the same order.
class Trial {
public:
    Trial(const Combination& combination, std::uint64_t seed)
        : _combination(combination),
          _codec(*combination.codec()),
          _model(combination.reference()),
          _row(_model.rowBytes()),
          _pixelBytes(_row * _model.macroblock().y),
          _random(seed),
          _count(1 + unsigned(upTo(4))) {}

    // Each of these returns what went wrong, and nothing if all is well.

    /// Pictures are stored as the model stores them, and come back.
    std::string storePictures() {
        const auto [fullWidth, fullHeight] = _model.macroblock();
        // One trial in three draws its own width and height, each from 1 up to the full size, so
        // either may still be full.
        const bool isPart = upTo(2) == 0;
        const unsigned width = isPart ? 1 + upTo(fullWidth - 1) : fullWidth;
        const unsigned height = isPart ? 1 + upTo(fullHeight - 1) : fullHeight;
        const std::size_t used = width * _model.pixelBytes();

        std::vector<Block> sources;
        std::vector<Stored> expected;
        std::vector<Bytes> pictures;
        for (unsigned i = 0; i < _count; ++i) {
            // The picture is kept without the stray bits that its source gets, because the
            // comparison below expects them to be gone.
            pictures.push_back(picture());
            // The last row ends where the pixels do.
            sources.emplace_back(withUnusedBits(pictures[i]).data(), (height - 1) * _row + used);
            expected.emplace_back(_model);
            _model.compressMacroblock(sources[i], _row, expected[i].payload, expected[i].headers,
                                      width, height);
        }
        // Each pass stores into a fresh run with the same filling as the expected one, so the
        // comparison also covers payload bytes behind the last stream.
        const std::string wrong = onEveryInstructionSet([&] {
            const std::vector<Stored> stored = emptyRun();
            _codec.compressMacroblocks(run(sources, stored), _row, width, height);
            return stored == expected ? "" : "stored otherwise than by the model";
        });
        if (!wrong.empty()) return wrong;

        for (unsigned i = 0; i < _count; ++i) {
            const Block back = decodedByModel(expected[i]);
            const Bytes headers = expected[i].headers;
            // A subblock over its budget may have lost something, so the whole macroblock is left
            // out of the exact comparison. It still goes through decode() below, where codec and
            // model must agree on it.
            if (std::ranges::any_of(headers, [&](auto h) { return _codec.isOverBudget(h); })) {
                continue;
            }
            // Compares just the rows and bytes that were stored. What the decoder puts beside or
            // below them is not part of the picture.
            for (std::size_t at = 0; at < height * _row; at += _row) {
                if (!std::equal(back + at, back + at + used, &pictures[i][at])) return "was lost";
            }
        }
        return decode(expected);
    }

    /// Streams with any mix of modes, most of which the encoder never writes.
    std::string readForeignStreams() {
        std::vector<Stored> foreign = emptyRun();
        for (const Stored& each : foreign) drawStreams(each);
        const std::uint8_t header = foreign[0].headers[0];
        // Streams lie end to end from the start of the payload, so the first one needs no offset.
        // Its copy is exactly as long as the stream, which exposes a read behind its end.
        const Block first(foreign[0].payload, _model.payloadBytes(header));
        const std::string wrong = onEveryInstructionSet([&] {
            const Block pixels(_pixelBytes), expected(_pixelBytes);
            return _codec.decompressSubblock(pixels, _row, first, header) ==
                               _model.decompressSubblock(expected, _row, first, header) &&
                           pixels == expected
                       ? ""
                       : "a single subblock is read otherwise than by the model";
        });
        return wrong.empty() ? decode(foreign) : wrong;
    }

    /// Sound macroblocks in which single bits are wrong, or anything at all.
    std::string readDamaged() {
        std::vector<Stored> damaged = emptyRun();
        const std::size_t area = _model.subblocks() * _model.budget();
        for (const Stored& each : damaged) {
            // Half of the macroblocks are noise throughout. A quarter are drawn streams and a
            // quarter stored pictures, and those two kinds then get their wrong bits.
            if (upTo(1)) {
                fill(each.payload, area);
                fill(each.headers, _model.subblocks());
                continue;
            }
            if (upTo(1)) {
                drawStreams(each);
            } else {
                _model.compressMacroblock(picture().data(), _row, each.payload, each.headers, 32,
                                          32);
            }
            // The header stays whole half of the time, as upTo(1) may be 0. The payload always has
            // one bit flipped, among its first budget() bytes: a draw of 3 flips the bit worth 8.
            each.headers[upTo(_model.subblocks() - 1)] ^= upTo(1) << upTo(7);
            each.payload[upTo(_model.budget() - 1)] ^= 1 << upTo(7);
        }
        return decode(damaged);
    }

private:
    struct Stored {
        Block headers, payload;

        explicit Stored(const reference::ReferenceCodec& model)
            : headers(model.subblocks()), payload(model.subblocks() * model.budget()) {}
        bool operator==(const Stored&) const = default;
    };

    std::vector<Stored> emptyRun() const {
        std::vector<Stored> stored;
        while (stored.size() < _count) stored.emplace_back(_model);
        return stored;
    }
    // The result only points into the blocks, so both vectors must outlive it. There must be at
    // least as many pixel blocks as stored macroblocks. They are sources when compressing and
    // targets when decompressing.
    static std::vector<Macroblock> run(const std::vector<Block>& pixels,
                                       const std::vector<Stored>& stored) {
        std::vector<Macroblock> run;
        for (std::size_t i = 0; i < stored.size(); ++i) {
            run.push_back({pixels[i], stored[i].payload, stored[i].headers});
        }
        return run;
    }

    // The body may run twice, so it must make its own output blocks and draw nothing at random, or
    // the passes would not see the same input. usedCoders is shared with the codec and is put back
    // after the second pass.
    template <class Body>
    static std::string onEveryInstructionSet(Body body) {
        const SubblockCoders* const best = usedCoders;
        std::string wrong = body();
        if (wrong.empty() && best != &kPortableCoders) {
            usedCoders = &kPortableCoders;
            wrong = body();
            if (!wrong.empty()) wrong += ", by the portable coders";
            usedCoders = best;
        }
        return wrong;
    }

    /// Whether `pixels` have the wanted subblocks of `all`, and no others.
    bool hasOnly(std::uint32_t wanted, const Block& pixels, const Block& all) const {
        // Starts with the same filling as the decoded block, so a subblock that was not wanted
        // must have been left untouched.
        const Block expected(_pixelBytes);
        const auto [width, height] = SubblockSize::of(_combination.samples);
        const auto order = SubblockOrderInfo::of(_combination.order, _combination.samples);
        const std::size_t across = width * _model.pixelBytes();
        for (unsigned k = 0; k < order.count; ++k) {
            const auto [column, row] = order.kSubblockPositions[k];
            for (unsigned y = 0; (wanted >> k & 1) && y < height; ++y) {
                const std::size_t at = (row * height + y) * _row + column * across;
                std::copy_n(all + at, across, expected + at);
            }
        }
        return pixels == expected;
    }

    Block decodedByModel(const Stored& stored) const {
        Block pixels(_pixelBytes);
        _model.decompressMacroblock(pixels, stored.payload, stored.headers);
        return pixels;
    }
    std::string decode(const std::vector<Stored>& stored) {
        // A mask with at least one subblock and perhaps all: for 8 subblocks, 1 + upTo(254) gives
        // 1 to 255. It is drawn here, outside the body, so that both passes want the same ones.
        const std::uint32_t wanted = std::uint32_t(1 + upTo((1ull << _model.subblocks()) - 2));
        std::vector<Block> expected;
        for (const Stored& each : stored) expected.push_back(decodedByModel(each));
        return onEveryInstructionSet([&] {
            std::vector<Block> pixels;
            while (pixels.size() < stored.size()) pixels.emplace_back(_pixelBytes);
            _codec.decompressMacroblocks(run(pixels, stored), _row);
            if (pixels != expected) return "read otherwise than by the model";
            const Block some(_pixelBytes);
            const Macroblock first{some, stored[0].payload, stored[0].headers};
            _codec.decompressSubblocks(first, _row, wanted);
            return hasOnly(wanted, some, expected[0]) ? "" : "some subblocks are read otherwise";
        });
    }

    // Both ends are included, so upTo(0) is 0. The standard does not fix how the distribution uses
    // the generator, so a seed may give other trials with another standard library.
    std::uint64_t upTo(std::uint64_t most) {
        return std::uniform_int_distribution<std::uint64_t>(0, most)(_random);
    }
    void fill(std::uint8_t* bytes, std::size_t size) {
        std::generate_n(bytes, size, [&] { return std::uint8_t(_random()); });
    }

    /// A macroblock of slopes with more or less grain, in which channels may follow each other.
    Bytes picture() {
        const FormatTraits& traits = _combination.traits();
        const std::size_t sampleBytes = traits.bytes;
        Bytes bytes(_pixelBytes);
        const std::uint64_t change = upTo(8);
        std::int64_t slopeX = 0, slopeY = 0, grain = 0, follows = 0;
        for (std::size_t at = 0; at < bytes.size(); at += sampleBytes) {
            // The picture changes its character at some places.
            if (at == 0 || (change == 0 && upTo(31) == 0)) {
                slopeX = std::int64_t(upTo(8)) - 4;
                slopeY = std::int64_t(upTo(8)) - 4;
                // Either no grain or one less than a power of two: a draw of 3 gives 7, which adds
                // 0 to 7 to each common value.
                grain = upTo(1) ? (std::int64_t(1) << upTo(traits.channel[0].bits)) - 1 : 0;
                follows = std::int64_t(upTo(15));
            }
            const std::int64_t x = at % _row / sampleBytes, y = at / _row;
            // This may fall below zero: slopes of -4 at x = 30 and y = 10 give 90 - 120 - 40 = -70
            // before the grain.
            const std::int64_t common = 90 + slopeX * x + slopeY * y + std::int64_t(upTo(grain));
            reference::Sample sample{};
            for (unsigned c = 0; c < traits.channels; ++c) {
                // Each bit of follows stands for a channel. With 5, channels 0 and 2 get common
                // and common + 14, while channel 1 stays near 40 with a quarter of the grain.
                sample[c] =
                    follows >> c & 1 ? common + 7 * c : 40 * c + std::int64_t(upTo(grain / 4));
            }
            _model.store(sample, &bytes[at]);
        }
        return bytes;
    }
    /// What stands in a container beside its channel is lost.
    Bytes withUnusedBits(Bytes pixels) {
        const FormatTraits& traits = _combination.traits();
        for (std::size_t i = 0; traits.wordCode() && i < pixels.size(); i += 2) {
            // Sets bits below the channel in the first byte of each two-byte word. If the channel
            // begins at bit 6, the draw is 0 to 63 and the channel's own bits stay as they are.
            pixels[i] |= upTo((1u << traits.channel[0].lo) - 1);
        }
        return pixels;
    }

    void drawStreams(const Stored& to) {
        std::size_t taken = 0;
        for (unsigned k = 0; k < _model.subblocks(); ++k) {
            std::uint8_t header = 0;
            Bytes stream(600);
            // Noise is drawn anew until the model finds a header for it, 0 meaning that it found
            // none.
            while (header == 0) {
                fill(stream.data(), stream.size());
                header = _model.soundHeader(stream.data(), stream.size(), unsigned(upTo(7)));
            }
            to.headers[k] = header;
            // Just the bytes that the header accounts for are taken, and the next stream follows
            // without a gap. The payload has room for budget() bytes per subblock, which the
            // streams together must not exceed.
            std::copy_n(stream.begin(), _model.payloadBytes(header), to.payload + taken);
            taken += _model.payloadBytes(header);
        }
    }

    const Combination& _combination;
    const Codec& _codec;
    const reference::ReferenceCodec _model;
    // Members are initialised in the order of declaration: these two need _model, and _count draws
    // from _random, so each must stay behind what it uses.
    const std::size_t _row, _pixelBytes;
    std::mt19937_64 _random;
    const unsigned _count;
};

}  // namespace Zarn::HalvaneCompressionGen2
