/// What a footprint has no room for is stored as something similar. The stored form keeps how far
/// each number is from what is expected of it, to the last bit, and the eight samples of a region
/// all take as many bits as the farthest of them. So numbers have to move towards what is expected:
///
///   read     takes the numbers of a subblock
///   expect   finds what can be expected of them, in four ways
///   measure  tells what regions lose when they have fewer bits
///   narrow   takes one bit after the other from where it is missed least
///   write    moves the numbers as far as that asks for
#include <algorithm>
#include <array>
#include <cstring>

#include "driver/codec/codec.h"
#include "driver/codec/predictor.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

class SubblockRounder {
    static constexpr unsigned kRegions = 4, kSamplesOfRegion = kPositions / kRegions;
    static constexpr float kNever = 1e30f;

    /// One number for each channel.
    using Row = Vector<float, 16>;
    using Integers = Vector<std::int32_t, 16>;
    using Regions = std::array<Row, kRegions>;

    enum Expectation {
        neighbor,  ///< like the one before it in the tree; without a tree, like the first sample
        mean,
        ends,      ///< black or white: behind the highest number comes 0, so they are close
        distance,  ///< as far from the reference channel as the others
        kExpectations
    };

    struct Channel {
        std::array<unsigned, kRegions> width{};  ///< bits of each sample
        int bits = 0;                            ///< of all samples
        /// With a bit less for each sample: of the region where that is cheapest, or of them all.
        float loss = kNever, lossOfAll = kNever;
        unsigned cheapest = 0;
    };

public:
    SubblockRounder(const Codec& codec, std::uint8_t width, std::uint8_t height,
                    eZarnTextureFormatComponentType type)
        : _codec(codec),
          _traits(kFormats[std::size_t(codec.format)]),
          _width(width),
          _height(height),
          _isFloating(type == eZarnTextureFormatComponentType::real),
          _hasSign(type == eZarnTextureFormatComponentType::snorm ||
                   type == eZarnTextureFormatComponentType::sint),
          _hasTree(_traits.tree && exists(kRoot)),
          _last(_traits.cross ? distance : ends) {}

    void round(std::uint8_t* pixels, std::size_t stride) {
        read(pixels, stride);
        expect();
        measure();
        // The codec may take a little more than the shortest form. When no bit is left, all samples
        // are equal, and that always fits.
        int spare = 0;
        do {
            for (int excess; (excess = bitsBeyondBudget() + spare) > 0;) narrow(excess);
            spare += 2;
        } while (!write(pixels, stride));
    }

private:
    static Row larger(Row a, Row b) { return a > b ? a : b; }
    static Row smaller(Row a, Row b) { return a < b ? a : b; }

    /// Subblocks at the edge of a level lack some pixels.
    bool exists(unsigned m) const {
        const Position pixel = Position::ofPixel(m, _codec.samples);
        return pixel.x < _width && pixel.y < _height;
    }
    std::size_t placeOf(unsigned m, std::size_t stride) const {
        const Position pixel = Position::ofPixel(m, _codec.samples);
        return pixel.y * stride + (pixel.x * _codec.samples + m % _codec.samples) * _traits.bytes;
    }

    // ---- Numbers and what is expected of them

    /// Takes numbers in the order of what they mean. Those with a floating point have one on either
    /// side of zero: the side that weighs less becomes zero. And none gets larger than the largest.
    void read(const std::uint8_t* pixels, std::size_t stride) {
        const auto signOf = [&](unsigned c) {
            return std::int64_t{1} << (_traits.channel[c].bits - 1);
        };
        Row balance{};
        for (unsigned m = 0; m < kPositions; ++m) {
            if (!exists(m)) continue;
            std::uint64_t words[2] = {};
            std::memcpy(words, pixels + placeOf(m, stride), _traits.bytes);
            for (unsigned c = 0; c < _traits.channels; ++c) {
                const unsigned lo = _traits.channel[c].lo;
                const std::int64_t sign = signOf(c);
                auto number = std::int64_t(words[lo / 64] >> lo % 64) & (2 * sign - 1);
                if (_hasSign) number ^= sign;
                if (_isFloating && number & sign) number = sign - number;
                _wanted[m][c] = float(number >> _dropped);
            }
            balance += _wanted[m];
        }
        for (unsigned c = 0; c < _traits.channels; ++c) {
            const std::int64_t sign = signOf(c), infinity = sign - (sign >> (_dropped ? 8 : 5));
            const float side = balance[c] < 0 ? -1 : 1;
            _turned[c] = _hasSign || side < 0 ? std::uint64_t(sign) : 0;
            _highest[c] = float(((_isFloating ? infinity : 2 * sign) - 1) >> _dropped);
            for (Row& sample : _wanted) sample[c] = std::clamp(sample[c] * side, 0.f, _highest[c]);
        }
        if (!_isFloating) return;
        Row largest{};
        for (const Row& sample : _wanted) largest = larger(largest, sample);
        _highest = Row{} + std::max({largest[0], largest[1], largest[2], largest[3]});
    }

    /// How bright a number looks beside the highest. With a floating point, that is the root of its
    /// value, which has half the exponent.
    Row lookOf(Row number) const {
        if (!_isFloating) return number * _scale;
        return Row((__builtin_convertvector(number, Integers) << _exponentShift) + kZero) * _scale;
    }
    Row numberOf(Row look) const {
        look /= _scale;
        const Integers number = _isFloating ? (Integers(look) - kZero) >> _exponentShift
                                            : __builtin_convertvector(look, Integers);
        return smaller(larger(__builtin_convertvector(number, Row), Row{}), _highest);
    }
    static constexpr int kZero = 64 << 23;

    void expect() {
        _scale /= lookOf(_highest);
        Row sum{};
        for (unsigned m = 0; m < kPositions; ++m) {
            if (exists(m)) sum += lookOf(_wanted[m]);
        }
        const Row usual = numberOf(sum / float(_width * _height * _codec.samples));
        for (unsigned m = 0; m < kPositions; ++m) {
            if (!exists(m)) _wanted[m] = usual;
            _look[m] = lookOf(_wanted[m]);
            const Row end = _wanted[m] > _highest / 2 ? _highest : Row{};
            _expected[neighbor][m] = _wanted[0];
            _expected[mean][m] = usual;
            _expected[ends][m] = _isFloating ? usual : end;
        }
        expectDistance(_wanted);
    }

    /// In the stored form, the reference channel has been rounded, too.
    void expectDistance(const Row* from) {
        std::ranges::copy(_expected[mean], _expected[distance]);
        for (unsigned c = 0; c < _traits.channels; ++c) {
            if (!(_traits.cross >> c & 1)) continue;
            float sum = 0, least = _highest[c], most = 0;
            for (unsigned m = 0; m < kPositions; ++m) {
                const float reference = from[m][_traits.reference];
                sum += _wanted[m][c] - reference;
                least = std::min(least, reference);
                most = std::max(most, reference);
            }
            const auto usual = float(int(sum / kPositions));
            for (unsigned m = 0; m < kPositions; ++m) {
                _expected[distance][m][c] =
                    from[m][_traits.reference] + std::clamp(usual, -least, _highest[c] - most);
            }
        }
    }

    // ---- What is lost

    /// How far differences of `width` bits reach. With all bits, that is everywhere.
    float reachOf(unsigned c, unsigned width) const {
        if (width >= _traits.channel[c].bits) return kNever;
        return width > _dropped ? float((1u << (width - _dropped)) / 2) : 0;
    }

    /// Takes numbers from what is expected towards what is wanted; returns what regions lose.
    Regions approach(unsigned expectation, const Regions& reach, Row* rounded) const {
        const bool isTree = expectation == neighbor && _hasTree;
        const Row* const expected = _expected[expectation];
        rounded[kRoot] = _wanted[kRoot];
        Regions losses{};
        for (unsigned r = 0; r < kRegions; ++r) {
            const Row above = larger(reach[r] - 1, Row{});
            const Row below = expectation == ends ? above : reach[r];
            // Without a bit, there is no way from one end to the other: the loss is above all
            // others.
            if (expectation == ends) losses[r] = reach[r] > 0 ? Row{} : Row{} + kPositions;
            for (unsigned i = r * kSamplesOfRegion; i < (r + 1) * kSamplesOfRegion; ++i) {
                const unsigned m = kTreeOrder[i];
                const Row from = isTree ? rounded[kPosition.parent[m]] : expected[m];
                rounded[m] = smaller(larger(_wanted[m], from - below), from + above);
                if (m == 0 && !isTree) rounded[m] = from;  // the stored form begins with it
                const Row loss = _look[m] - lookOf(rounded[m]);
                losses[r] += loss * loss;
            }
        }
        return losses;
    }

    /// Finds what every region loses with every width, up to the first that loses nothing.
    void measure() {
        bool isLossy = true;
        for (unsigned width = 0; isLossy && width <= _traits.channel[0].bits; ++width) {
            Row reach{}, rounded[kPositions];
            for (unsigned c = 0; c < _traits.channels; ++c) reach[c] = reachOf(c, width);
            Regions losses[kExpectations];
            for (auto& each : losses) each.fill(Row{} + kNever);
            for (unsigned e = 0; e <= _last; ++e) {
                losses[e] = approach(e, {reach, reach, reach, reach}, rounded);
            }
            isLossy = false;
            for (unsigned c = 0; c < _traits.channels; ++c) {
                Row all{};
                for (unsigned r = 0; r < kRegions; ++r) {
                    all += _losses[c][width][r] =
                        Row{losses[0][r][c], losses[1][r][c], losses[2][r][c], losses[3][r][c]};
                }
                if (least(all) <= 0) continue;
                _channels[c].width.fill(width + 1);
                isLossy = true;
            }
        }
        for (unsigned c = 0; c < _traits.channels; ++c) weigh(c);
    }

    /// With the expectation that suits a channel best.
    static float least(Row losses) {
        return std::min(std::min(losses[0], losses[1]), std::min(losses[2], losses[3]));
    }

    // ---- Widths

    int bitsBeyondBudget() const {
        int bits = int(_traits.fixedBits()) - 8 * int(_codec.budget);
        for (const Channel& each : _channels) bits += each.bits;
        return bits;
    }

    /// Takes a bit away where it is missed least.
    void narrow(int excess) {
        // All regions together save more, if so much is needed.
        const float worth = std::clamp(float(excess) / kSamplesOfRegion, 1.f, float(kRegions));
        const auto loss = [&](const Channel& each) {
            return std::min(each.loss * worth, each.lossOfAll);
        };
        Channel& next = *std::ranges::min_element(_channels, {}, loss);
        const bool all = next.lossOfAll < next.loss * worth;
        for (unsigned r = 0; r < kRegions; ++r) next.width[r] -= all || r == next.cheapest;
        weigh(unsigned(&next - _channels.data()));
    }

    /// Finds what a channel takes, and what it loses next.
    void weigh(unsigned c) {
        Channel& channel = _channels[c];
        const auto& width = channel.width;
        const auto [narrowest, widest] = std::ranges::minmax(width);
        Row now{}, all{};
        for (unsigned r = 0; r < kRegions; ++r) now += _losses[c][width[r]][r];
        channel.bits = narrowest < widest ? int(kRegions * _traits.reductionBits) : 0;
        channel.bits -= int(width[0]);  // of the first sample
        channel.loss = kNever;
        for (unsigned r = 0; r < kRegions; ++r) {
            // Regions of which nothing exists are never reduced.
            const bool isMissing = !exists(r * kSamplesOfRegion);
            channel.bits += int(kSamplesOfRegion * (isMissing ? widest : width[r]));
            const Row more =
                width[r] ? _losses[c][width[r] - 1][r] - _losses[c][width[r]][r] : Row{} + kNever;
            all += more;
            const float loss = least(now + more) - least(now);
            if ((widest - width[r] + 1) >> _traits.reductionBits || loss >= channel.loss) continue;
            channel.loss = loss;
            channel.cheapest = r;
        }
        channel.lossOfAll = least(now + all) - least(now);
    }

    /// False when the codec still finds no room.
    bool write(std::uint8_t* pixels, std::size_t stride) {
        Regions reach{};
        for (unsigned c = 0; c < _traits.channels; ++c) {
            for (unsigned r = 0; r < kRegions; ++r) reach[r][c] = reachOf(c, _channels[c].width[r]);
        }
        Row rounded[kPositions], best[kPositions], least = Row{} + kNever;
        for (unsigned e = 0; e <= _last; ++e) {
            if (e == distance) expectDistance(best);
            const Regions losses = approach(e, reach, rounded);
            const Row loss = losses[0] + losses[1] + losses[2] + losses[3];
            const auto better = loss < least;
            least = better ? loss : least;
            for (unsigned m = 0; m < kPositions; ++m) best[m] = better ? rounded[m] : best[m];
        }
        std::uint8_t samples[kPositions * 16], payload[kPositions * 16], header;
        const std::size_t rowBytes = _width * _codec.samples * _traits.bytes;
        for (unsigned m = 0; m < kPositions; ++m) {
            if (!exists(m)) continue;
            std::uint64_t words[2] = {};
            for (unsigned c = 0; c < _traits.channels; ++c) {
                const unsigned lo = _traits.channel[c].lo;
                words[lo / 64] |= ((std::uint64_t(best[m][c]) << _dropped) ^ _turned[c]) << lo % 64;
            }
            std::memcpy(samples + placeOf(m, rowBytes), words, _traits.bytes);
        }
        _codec.compressSubblock(payload, header, samples, rowBytes, _width, _height);
        if (_codec.isOverBudget(header)) return false;
        for (unsigned y = 0; y < _height; ++y) {
            std::memcpy(pixels + y * stride, samples + y * rowBytes, rowBytes);
        }
        return true;
    }

    const Codec& _codec;
    const FormatTraits& _traits;
    const std::uint8_t _width, _height;  // in pixels
    const bool _isFloating, _hasSign, _hasTree;
    const unsigned _last;                                  // expectation that the channels can have
    const unsigned _dropped = _traits.lane == 32 ? 8 : 0;  // last bits, which rows have no room for
    const int _exponentShift = _dropped ? 7 : 12;
    std::uint64_t _turned[4];  // bits of channels that are stored the other way round
    Row _wanted[kPositions] = {}, _look[kPositions], _expected[kExpectations][kPositions];
    Row _highest = Row{} + 1, _scale = Row{} + 1;
    Regions _losses[4][33];  // of channels by width; each region's row has one for each expectation
    std::array<Channel, 4> _channels;
};

}  // namespace

void Codec::round(std::uint8_t* pixels, std::size_t stride, std::uint8_t width, std::uint8_t height,
                  eZarnTextureFormatComponentType type) const {
    SubblockRounder(*this, width, height, type).round(pixels, stride);
}

}  // namespace Zarn::HalvaneCompressionGen2
