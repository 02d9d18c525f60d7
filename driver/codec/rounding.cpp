/// What a footprint has no room for is stored as something similar. The stored form keeps every bit
/// of what it holds, and numbers take fewer bits only where they lie closer to what is expected of
/// them. So they are moved there, a bit at a time, and first where the least is lost by it.
#include <algorithm>
#include <array>
#include <cstring>

#include "driver/codec/codec.h"
#include "driver/codec/predictor.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

class SubblockRounder {
    static constexpr unsigned kRegions = 4;
    static constexpr float kNever = 1e30f;

    /// One number for each channel.
    using Row = Vector<float, 16>;
    using Regions = std::array<Row, kRegions>;

    /// Numbers can be expected to be like their neighbor in the tree, like the mean, or as far from
    /// the reference channel as the others. Without a tree, the first sample is their neighbor.
    /// Black and white are neighbors, too: behind the highest number comes 0.
    enum Expectation { neighbor, mean, ends, distance, kExpectations };

    struct Channel {
        std::array<unsigned, kRegions> width;
        int bits = 0;
        /// With another bit less: in the region where that is cheapest, or in all of them.
        float loss = kNever, lossOfAll = kNever;
        unsigned cheapest = 0;

        void narrow(bool all) {
            for (unsigned r = 0; r < kRegions; ++r) width[r] -= all || r == cheapest;
        }
    };

public:
    SubblockRounder(const Codec& codec, std::uint8_t width, std::uint8_t height)
        : _codec(codec),
          _traits(kFormats[std::size_t(codec.format)]),
          _width(width),
          _height(height),
          _first(!_traits.tree || exists(kRoot) ? neighbor : mean),
          _last(_traits.cross ? distance : ends),
          _dropped(_traits.lane == 32 ? 8 : 0) {}

    void round(std::uint8_t* pixels, std::size_t stride, Numbers numbers) {
        read(pixels, stride, numbers);
        measure();
        for (unsigned c = 0; c < _traits.channels; ++c) {
            Channel& channel = _channels[c];
            channel.width.fill(_traits.channel[c].bits);
            for (weigh(c); channel.lossOfAll <= 0; weigh(c)) channel.narrow(true);
        }
        // The codec may take a little more than the shortest form.
        for (int missing = 0;;) {
            int excess = missing + int(_traits.fixedBits()) - 8 * int(_codec.budget);
            for (const Channel& each : _channels) excess += each.bits;
            // All regions together save more, if so much is needed.
            const float worth = std::clamp(float(excess) / 8, 1.f, float(kRegions));
            const auto loss = [&](const Channel& each) {
                return std::min(each.loss * worth, each.lossOfAll);
            };
            Channel& next = *std::ranges::min_element(_channels, {}, loss);
            const bool isLast = loss(next) >= kNever;
            if (excess <= 0 || isLast) {
                if (write(pixels, stride) || isLast) return;
                missing += missing + 1;
            }
            next.narrow(next.lossOfAll < next.loss * worth);
            weigh(unsigned(&next - _channels.data()));
        }
    }

private:
    /// Finds what a channel takes, and what it loses next.
    void weigh(unsigned c) {
        Channel& channel = _channels[c];
        const auto& width = channel.width;
        const auto& losses = _losses[c];
        const auto least = [](Row loss) {
            return std::min(std::min(loss[0], loss[1]), std::min(loss[2], loss[3]));
        };
        const auto [narrowest, widest] = std::ranges::minmax(width);
        Row now{}, all{};
        for (unsigned r = 0; r < kRegions; ++r) now += losses[width[r] + 1][r];
        channel.bits = -int(width[0]);
        channel.loss = kNever;
        for (unsigned r = 0; r < kRegions; ++r) {
            // Regions of which nothing exists are never reduced.
            channel.bits += int(8 * (exists(8 * r) ? width[r] : widest));
            const Row more = losses[width[r]][r] - losses[width[r] + 1][r];
            all += more;
            const float loss = least(now + more) - least(now);
            if ((widest - width[r] + 1) >> _traits.reductionBits || loss >= channel.loss) continue;
            channel.loss = loss;
            channel.cheapest = r;
        }
        channel.lossOfAll = least(now + all) - least(now);
        if (narrowest < widest) channel.bits += 4 * _traits.reductionBits;
    }

    /// Finds what every region loses with every width.
    void measure() {
        expectDistance(_wanted);
        for (auto& losses : _losses) losses[0].fill(Row{} + kNever);
        for (unsigned width = 0; width <= _traits.channel[0].bits; ++width) {
            Regions reach, losses[kExpectations];
            reach.fill(Row{} + reachOf(width));
            for (auto& each : losses) each.fill(Row{} + kNever);
            Row rounded[kPositions];
            for (unsigned e = _first; e <= _last; ++e) losses[e] = approach(e, reach, rounded);
            for (unsigned c = 0; c < _traits.channels; ++c) {
                for (unsigned r = 0; r < kRegions; ++r) {
                    const Row loss{losses[0][r][c], losses[1][r][c], losses[2][r][c],
                                   losses[3][r][c]};
                    _losses[c][width + 1][r] = loss * _scale[c];
                }
            }
        }
    }
    /// How far differences of `width` bits reach. With all bits, that is everywhere.
    float reachOf(unsigned width) const {
        if (width >= _traits.channel[0].bits) return kNever;
        return width > _dropped ? float((1u << (width - _dropped)) / 2) : 0;
    }

    static Row whole(Row numbers) {
        using Integers = Vector<std::int32_t, 16>;
        return __builtin_convertvector(__builtin_convertvector(numbers, Integers), Row);
    }
    void expectDistance(const Row* from) {
        const auto reference = [&](unsigned m) { return from[m][_traits.reference] * _crosses; };
        Row sum{};
        for (unsigned m = 0; m < kPositions; ++m) sum += _wanted[m] - reference(m);
        const Row usual = whole(sum / kPositions);
        for (unsigned m = 0; m < kPositions; ++m) _expected[distance][m] = usual + reference(m);
    }

    /// Takes numbers from what is expected towards what is wanted; returns what regions lose.
    Regions approach(unsigned expectation, const Regions& reach, Row* rounded) const {
        return expectation == neighbor && _traits.tree
                   ? approach<true>(expectation, reach, rounded)
                   : approach<false>(expectation, reach, rounded);
    }
    template <bool isTree>
    INLINE Regions approach(unsigned expectation, const Regions& reach, Row* rounded) const {
        const Row* const expected = _expected[expectation];
        rounded[kRoot] = _wanted[kRoot];
        Regions losses{};
#pragma GCC unroll 4
        for (unsigned r = 0; r < kRegions; ++r) {
            const Row below = reach[r], above = below > 0 ? below - 1 : below;
#pragma GCC unroll 8
            for (unsigned i = 8 * r; i < 8 * r + 8; ++i) {
                const unsigned m = kTreeOrder[i];
                const Row from = isTree ? rounded[kPosition.parent[m]] : expected[m];
                const Row lowest = from - below, highest = from + above;
                const Row value = _wanted[m] > lowest ? _wanted[m] : lowest;
                rounded[m] = value < highest ? value : highest;
                if (m == 0 && !isTree) rounded[m] = from;  // the stored form begins with it
                const Row loss = _wanted[m] - rounded[m];
                losses[r] += loss * loss;
            }
        }
        return losses;
    }

    /// Subblocks at the edge of a level lack some pixels.
    bool exists(unsigned m) const {
        const Position pixel = Position::ofPixel(m, _codec.samples);
        return pixel.x < _width && pixel.y < _height;
    }
    std::size_t placeOf(unsigned m, std::size_t stride) const {
        const Position pixel = Position::ofPixel(m, _codec.samples);
        return pixel.y * stride + (pixel.x * _codec.samples + m % _codec.samples) * _traits.bytes;
    }

    /// Numbers as they grow. Those with a floating point do so on either side of zero: the side
    /// that weighs less becomes zero.
    void read(const std::uint8_t* pixels, std::size_t stride, Numbers kind) {
        const bool isFloating = kind == Numbers::floatingPoint;
        const auto signOf = [&](unsigned c) {
            return std::int64_t{1} << (_traits.channel[c].bits - 1);
        };
        for (unsigned m = 0; m < kPositions; ++m) {
            if (!exists(m)) continue;
            std::uint64_t words[2] = {};
            std::memcpy(words, pixels + placeOf(m, stride), _traits.bytes);
            for (unsigned c = 0; c < _traits.channels; ++c) {
                const unsigned lo = _traits.channel[c].lo;
                const std::int64_t sign = signOf(c);
                auto number = std::int64_t(words[lo / 64] >> lo % 64) & (2 * sign - 1);
                if (kind == Numbers::withSign) number ^= sign;
                if (isFloating && number & sign) number = sign - number;
                _wanted[m][c] = float(number >> _dropped);
            }
        }
        Row balance{}, sum{}, side{};
        for (const Row& sample : _wanted) balance += sample;
        for (unsigned c = 0; c < _traits.channels; ++c) {
            const std::int64_t sign = signOf(c);
            const std::int64_t end = isFloating ? sign - (sign >> (_dropped ? 8 : 5)) : 2 * sign;
            side[c] = balance[c] < 0 ? -1 : 1;
            _turned[c] = kind == Numbers::withSign || balance[c] < 0 ? std::uint64_t(sign) : 0;
            _highest[c] = float((end - 1) >> _dropped);
            _scale[c] = 1 / (float(sign) * float(sign));
            _crosses[c] = _traits.cross >> c & 1;
        }
        for (Row& sample : _wanted) {
            sample *= side;
            sample = sample < 0 ? Row{} : sample > _highest ? _highest : sample;
            sum += sample;
        }
        std::ranges::fill(_expected[neighbor], _wanted[0]);
        std::ranges::fill(_expected[mean], whole(sum / float(_width * _height * _codec.samples)));
        const Row middle = _highest / 2, count = _highest + 1;
        const Row first = _wanted[0] > middle ? _highest : Row{};
        for (unsigned m = 0; m < kPositions; ++m) {
            if (!exists(m)) _wanted[m] = _expected[mean][m];
            const Row end = _wanted[m] > middle ? _highest : Row{};
            const Row other = first != 0 ? first - count : count;
            _expected[ends][m] = end == first ? first : isFloating ? first : other;
        }
    }

    /// False when the codec still finds no room.
    bool write(std::uint8_t* pixels, std::size_t stride) {
        Regions reach{};
        for (unsigned c = 0; c < _traits.channels; ++c) {
            for (unsigned r = 0; r < kRegions; ++r) reach[r][c] = reachOf(_channels[c].width[r]);
        }
        Row rounded[kPositions], best[kPositions], least = Row{} + kNever;
        for (unsigned e = _first; e <= _last; ++e) {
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
                const auto number = std::uint64_t(std::clamp(best[m][c], 0.f, _highest[c]));
                words[lo / 64] |= ((number << _dropped) ^ _turned[c]) << lo % 64;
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
    const unsigned _first, _last;        // expectations that the subblock can have
    const unsigned _dropped;             // last bits of numbers, beyond those of floats
    std::uint64_t _turned[4];
    Row _wanted[kPositions] = {}, _expected[kExpectations][kPositions];
    Row _highest{}, _scale{}, _crosses{};
    Regions _losses[4][34];  // by channel, and by width and 1
    std::array<Channel, 4> _channels;
};

}  // namespace

void Codec::round(std::uint8_t* pixels, std::size_t stride, std::uint8_t width, std::uint8_t height,
                  Numbers numbers) const {
    SubblockRounder(*this, width, height).round(pixels, stride, numbers);
}

}  // namespace Zarn::HalvaneCompressionGen2
