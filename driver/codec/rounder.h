/// What a footprint has no room for is stored as something similar. The stored form keeps how far
/// each number is from what is expected of it, to the last bit, and the eight samples of a region
/// all take as many bits as the farthest of them. So numbers have to move towards what is expected.
///
/// All of them may be wrong by the same amount, the tolerance: the smallest with which there is
/// room. It is found without rounding anything. How far the numbers of a region lie from what is
/// expected, at the most, tells the bits that they take with any tolerance.
///
///   measure   finds these distances, for each way to expect numbers
///   search    finds the tolerance, and so the bits of every region
///   approach  moves the numbers as far as these reach, each way, and keeps what loses least
///
/// The best way depends on the bits, and they on the way, so both are found twice. The first time,
/// the tolerance is for what a bit is worth, and regions give up all bits that are worth less: some
/// pictures lose less like this, others with the same error everywhere. After that, one channel
/// after the other is left with its mean, while the others gain more than it loses.
#pragma once

#include <limits>

#include "driver/codec/planner.h"
#include "driver/hardware/texture_layout.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

/// Works on rows of subblocks (see lanes.h), none of which knows of its neighbours: what becomes of
/// one is the same on every processor.
template <PixelFormat F>
class Rounder {
    using A = ChannelMath<F>;
    using L = Lanes<F>;
    using V = typename L::Values;
    using S = typename L::Signed;
    using Lane = typename L::Lane;
    using Part = typename Planner<F>::Part;
    static constexpr const FormatTraits& traits = L::traits;
    static constexpr unsigned laneBits = traits.lane;

    static constexpr unsigned kRegions = 4;
    using Regions = std::array<V, kRegions>;
    using Totals = std::array<float, L::columns>;  ///< what each subblock loses

    /// The regions of all channels of a sample are numbered one after the other.
    static constexpr V kFirstRegion = A::perLane([](unsigned c) { return c * kRegions; });

    static constexpr Lane kTop = Lane(Lane{1} << (laneBits - 1));
    static constexpr V kWidest = A::perLane([](unsigned c) { return traits.channel[c].bits; });
    static constexpr V kCrosses =
        A::perLane([](unsigned c) { return traits.cross >> c & 1 ? ~0ull : 0; });
    static constexpr bool kMayFloat = laneBits > 8 && traits.channel[0].bits == laneBits;
    static constexpr Lane kOctave = Lane(kTop >> (laneBits == 16 ? 5 : 8));  ///< of a float

public:
    using Columns = std::array<unsigned, L::columns>;  ///< a number for each subblock of a row

    /// `part` tells which positions exist.
    Rounder(const V* row, const Part& part, eZarnTextureFormatComponentType type)
        : _part(part), _isFloating(kMayFloat && type == eZarnTextureFormatComponentType::real) {
        // Where nothing exists, the picture begins again: its pixels weigh about the same.
        for (unsigned m = 0; m < kPositions; ++m) {
            const unsigned x = m & 0b10101, y = m - x;  // the bits of the column and of the row
            _wanted[m] = row[m];
            const V left = _wanted[m - std::bit_floor(x)], above = _wanted[m - std::bit_floor(y)];
            const V again = part.position[x] != 0 ? above : left;
            _wanted[m] = part.position[m] != 0 ? row[m] : again;
        }
        order(type);
        measure();
    }

    /// `limit` are the bits that each subblock may have for reductions and residuals. The planner
    /// sometimes takes a few more.
    void round(const Columns& limit, V* row) const {
        // The mean, black and white have to wait: with any bits, the first number would become just
        // that.
        Distance distance = _distance[likeNeighbour];
        Regions width;
        const V refers = kCrosses & isShorter(_distance[likeReference], distance);
        distance.replace(refers, _distance[likeReference]);
        Totals least;
        least.fill(std::numeric_limits<float>::infinity());
        V givenUp{}, goesOn = ~V{};
        for (unsigned i = 0; i < 2 + L::channels / 2 && A::any(goesOn); ++i) {
            const bool givesUp = i >= 2;
            if (givesUp) givenUp |= cheapest(width);
            if (i == 1 && A::any(_hasEnds)) {
                const V staysGrey = isShorter(distance, _distance[likeEnd]);
                distance.replace(_hasEnds & ~staysGrey, _distance[likeEnd]);
            }
            for (unsigned r = 0; r < kRegions; ++r) {
                distance.most[r] &= ~givenUp;
                distance.bits[r] &= ~givenUp;
            }
            width = i == 0 ? search(pricesOf(refers, distance), limit)
                           : search(Errors{distance}, limit);
            const Outcome tried = approach(width);
            distance = tried.distance;
            const V better = goesOn & tried.loss.lower(least);
            for (unsigned m = 0; m < kPositions; ++m) {
                row[m] = better != 0 ? tried.row[m] ^ _turned : row[m];
            }
            if (givesUp) goesOn = better;
        }
    }

private:
    // ---- Numbers without a sign, which stop at both ends

    static V smaller(V a, V b) { return a < b ? a : b; }
    static V larger(V a, V b) { return a > b ? a : b; }
    static V minus(V a, V b) { return larger(a, b) - b; }
    static V plus(V a, V b) {
        const V sum = a + b;
        return (sum | V(sum < a)) & A::kChannelMask;
    }
    /// From `a` towards `b`, but not farther up or down than that.
    static V towards(V a, V b, V up, V down) {
        return a + smaller(minus(b, a), up) - smaller(minus(a, b), down);
    }

    /// `of`(column) in all channels of each subblock.
    template <class Of>
    static V ofColumns(Of of) {
        Lane lanes[elements<V>];
        for (unsigned i = 0; i < elements<V>; ++i) lanes[i] = Lane(of(i / L::channels));
        return load<V>(lanes);
    }
    static V reference(V row) { return A::template broadcast<traits.reference>(row); }
    /// `join`(a, b) of all channels of a sample, in each of them.
    template <class Join>
    static V ofSample(V row, Join join) {
        if constexpr (L::channels == 1) return row;
        const V two = join(A::template broadcast<0>(row), A::template broadcast<1>(row));
        if constexpr (L::channels == 2) return two;
        return join(two, join(A::template broadcast<2>(row), A::template broadcast<3>(row)));
    }
    static V sumOfSample(V row) {
        return ofSample(row, [](V a, V b) { return a + b; });
    }

    /// Takes numbers in the order of what they mean. Those with a floating point have one on either
    /// side of zero: the side that weighs less becomes zero. And none gets larger than the largest.
    void order(eZarnTextureFormatComponentType type) {
        using enum eZarnTextureFormatComponentType;
        if (!_isFloating) {
            _highest = A::kChannelMask;
            _turned = type == snorm || type == sint ? V{} + kTop : V{};
            for (V& number : _wanted) number ^= _turned;
            return;
        }
        constexpr Lane infinity = Lane(kTop - kOctave);
        const auto sizeOf = [](V number) {
            return smaller(number & Lane(~kTop), V{} + Lane(infinity - 1));
        };
        S balance{};
        for (const V& number : _wanted) {
            const S sign = S(number) < 0;
            balance += (S(sizeOf(number) / kPositions) ^ sign) - sign;
        }
        _turned = V(balance < 0) & kTop;
        _highest = V{};
        for (V& number : _wanted) {
            number = sizeOf(number) & V((number & kTop) == _turned);
            _highest = larger(_highest, number);
        }
        _highest = ofSample(_highest, larger);
    }

    // ---- What can be expected

    enum Way {
        likeMean,
        likeEnd,        ///< black or white: behind the highest number comes 0, so they are close
        likeNeighbour,  ///< in the tree; without one, like the first sample
        likeReference,  ///< as far from that channel as the others
        kWays
    };

    /// From what is expected.
    struct Distance {
        Regions most;  ///< of the farthest number
        Regions bits;  ///< that a region needs with any tolerance

        void replace(V better, const Distance& other) {
            for (unsigned r = 0; r < kRegions; ++r) {
                most[r] = better != 0 ? other.most[r] : most[r];
                bits[r] = better != 0 ? other.bits[r] : bits[r];
            }
        }
    };

    void measure() {
        // Channels are apart by plain numbers, however bright they look.
        _mean = meanOf(_wanted);
        _above = minus(_mean, reference(_mean));
        _below = minus(reference(_mean), _mean);
        if (_isFloating) _mean = smaller(Loss::meanOf(_wanted), _highest);
        // From here on, the picture goes on as it is where nothing exists.
        for (const unsigned m : kTreeOrder) {
            const V before = _wanted[m == kRoot ? 0 : kPosition.parent[m]];
            _wanted[m] = _part.position[m] != 0 ? _wanted[m] : before;
        }
        for (Distance& each : _distance) {
            each.most.fill(~V{});
            each.bits.fill(V{});
        }
        for (unsigned r = 0; r < kRegions; ++r) {
            const auto farthest = [&](Way way) {
                V most{};
                for (unsigned m = 8 * r; m < 8 * r + 8; ++m) {
                    most = larger(most, _part.only(m, distanceFrom(way, m)));
                }
                return most;
            };
            _distance[likeMean].most[r] = farthest(likeMean);
            _distance[likeNeighbour].most[r] = farthest(likeNeighbour);
            if constexpr (traits.tree) _distance[likeNeighbour].most[r] |= ~_part.firstRegion;
            if constexpr (traits.cross != 0) {
                _distance[likeReference].most[r] = ~kCrosses | farthest(likeReference);
            }
            if (!_isFloating) _distance[likeEnd].most[r] = farthest(likeEnd);
        }
        // Glyphs have soft rims: a few grey pixels do not tell.
        _hasEnds = _isFloating ? V{} : V(usualDistance(likeEnd) < usualDistance(likeMean));
        if (A::any(_hasEnds)) measureEnds();
    }
    V usualDistance(Way way) const {
        V distance[kPositions];
        for (unsigned m = 0; m < kPositions; ++m) {
            distance[m] = _part.only(m, distanceFrom(way, m));
        }
        return meanOf(distance);
    }
    /// It takes a bit from black to white, and one more the other way.
    void measureEnds() {
        const V first = endOf(_wanted[0]), bits = first != 0 ? V{} + 2 : V{} + 1;
        for (unsigned r = 0; r < kRegions; ++r) {
            V turns{};
            for (unsigned m = 8 * r; m < 8 * r + 8; ++m) turns |= endOf(_wanted[m]) ^ first;
            _distance[likeEnd].bits[r] = bits & V(turns != 0);
        }
    }
    /// What a number is expected to be before any is rounded.
    V expectedBy(Way way, unsigned m) const {
        if (way == likeEnd) return endOf(_wanted[m]);
        if (way == likeNeighbour) return _wanted[parentOf(m)];
        if (way == likeMean) return _mean;
        return minus(plus(reference(_wanted[m]), _above), _below);
    }
    V distanceFrom(Way way, unsigned m) const {
        if (way != likeReference) return difference(_wanted[m], expectedBy(way, m));
        // Numbers may be expected beyond the ends.
        const V apart = _wanted[m] - reference(_wanted[m]) - _above + _below;
        return smaller(apart, V{} - apart);
    }
    static V difference(V a, V b) { return minus(a, b) | minus(b, a); }
    static V endOf(V number) { return V(number >= kTop) & A::kChannelMask; }
    static constexpr unsigned parentOf(unsigned m) { return traits.tree ? kPosition.parent[m] : 0; }

    static V meanOf(const V* row) {
        V part[kPositions];
        std::copy_n(row, kPositions, part);
        bool up = false;  // halves go up and down in turn
        for (unsigned n = kPositions / 2; n; n /= 2, up = !up) {
            for (unsigned i = 0; i < n; ++i) {
                const V a = part[i], b = part[i + n], half = (a ^ b) >> 1;
                part[i] = up ? (a | b) - half : (a & b) + half;
            }
        }
        return part[0] & A::kChannelMask;
    }

    // ---- Bits

    static V widthFor(V distance) {
        const V width = A::bitsBeyond(distance, A::kSpareBits) + 1;  // with the sign
        return smaller(width, kWidest) & V(distance != 0);
    }
    static V fieldOf(V width) { return A::ones(width + A::kSpareBits) & A::kChannelMask; }

    /// What regions need when each number may be wrong by the tolerance.
    struct Errors {
        static constexpr unsigned kBits = std::min<unsigned>(traits.channel[0].bits, 24);
        const Distance& distance;

        V widthWith(V tolerance, unsigned r) const {
            // The largest tolerance leaves nothing.
            const V all = A::kChannelMask & Lane(~Lane{} << (laneBits - kBits));
            const V width = widthFor(minus(distance.most[r] & all, tolerance & all));
            return larger(width, distance.bits[r]);
        }
    };

    /// What regions need when they give up the bits that are worth no more than the tolerance.
    /// After the first few, nearly everything is lost, and the others are worth nothing.
    struct Prices {
        static constexpr unsigned kBits = std::min(laneBits, 16u);
        Regions width;  ///< with which nothing is lost
        /// Of the bit that goes first, then of the next. None is below those before it.
        std::array<Regions, 4> ofBit;

        V widthWith(V tolerance, unsigned r) const {
            V left = width[r];
            for (const Regions& each : ofBit) left = minus(left, V(each[r] <= tolerance) & 1);
            return left & V(ofBit.back()[r] > tolerance);
        }
    };

    /// Channels expect their numbers to be like the reference, or else like neighbours.
    Prices pricesOf(V refers, const Distance& distance) const {
        const auto expected = [&](unsigned m) {
            const V neighbour = expectedBy(likeNeighbour, m);
            if (traits.cross == 0) return neighbour;
            return refers != 0 ? expectedBy(likeReference, m) : neighbour;
        };
        Prices prices;
        for (unsigned r = 0; r < kRegions; ++r) {
            prices.width[r] = widthFor(distance.most[r]);
            V field = fieldOf(prices.width[r]), highest{};
            Loss before(_isFloating);
            for (Regions& price : prices.ofBit) {
                field = field >> 1 & A::kChannelMask;
                const V up = field >> 1 & A::kChannelMask, down = field - up;
                Loss loss(_isFloating);
                for (unsigned m = 8 * r; m < 8 * r + 8; ++m) {
                    loss.add(towards(expected(m), _wanted[m], up, down), _wanted[m]);
                }
                highest = larger(highest, loss.beyond(before));
                price[r] = highest;
                before = loss;
            }
        }
        return prices;
    }

    struct Widths {
        Regions region;
        V bytes;  ///< of all regions, as if the first sample had residuals, too
    };

    template <class Need>
    Widths widthsWith(const Regions& tolerance, const Need& need) const {
        Widths widths;
        V widest{}, reduced{};
        for (unsigned r = 0; r < kRegions; ++r) {
            widths.region[r] = need.widthWith(tolerance[r], r);
            widest = larger(widest, widths.region[r]);
        }
        widths.bytes = V{};
        for (unsigned r = 0; r < kRegions; ++r) {
            const V reduction =
                smaller(widest - widths.region[r], V{} + A::kReductionMask) & ~_part.outside[r];
            widths.region[r] = widest - reduction;
            widths.bytes += widths.region[r];
            reduced |= reduction;
        }
        widths.bytes += V(reduced != 0) & Lane(kRegions * traits.reductionBits / 8);
        return widths;
    }

    /// Where one way needs fewer bits than another without losses.
    V isShorter(const Distance& one, const Distance& other) const {
        const auto bytesOf = [&](const Distance& each) {
            return widthsWith(Regions{}, Errors{each}).bytes;
        };
        return V(bytesOf(one) < bytesOf(other));
    }

    /// The bits of each region with the smallest tolerance that leaves room for all of them.
    template <class Need>
    Regions search(const Need& need, const Columns& limit) const {
        const V bytes = ofColumns([&](unsigned column) { return limit[column] / 8; });
        const V rest = ofColumns([&](unsigned column) { return limit[column] % 8; });
        const auto fits = [&](const Regions& tolerance) {
            const Widths widths = widthsWith(tolerance, need);
            const V bitsOfFirst = sumOfSample(widths.region[0]);
            return V(sumOfSample(widths.bytes) <= bytes + ((bitsOfFirst + rest) >> 3));
        };
        constexpr unsigned bits = Need::kBits;
        constexpr Lane finest = Lane(Lane{1} << (laneBits - bits));
        // It needs a bit when all those below it together leave no room.
        V tolerance{}, step = V{} + kTop;
        for (unsigned i = 0; i < bits; ++i, step >>= 1) {
            const V tried = tolerance + (step - finest);
            tolerance += step & ~fits({tried, tried, tried, tried});
        }
        // With the last step of it, many regions may save bits. Only as many take it as have to.
        const auto takenBy = [&](V count) {
            Regions each;
            for (unsigned r = 0; r < kRegions; ++r) {
                each[r] = minus(tolerance, V(kFirstRegion + Lane(r) >= count) & finest);
            }
            return each;
        };
        V count{};
        step = V{} + Lane(kRegions * L::channels / 2);
        for (unsigned i = std::bit_width(L::channels) + 1; i; --i, step >>= 1) {
            count += step & ~fits(takenBy(count + step));
        }
        return widthsWith(takenBy(count + 1), need).region;
    }

    /// The channels that lose least when all their numbers become what is expected, among those
    /// that have bits. An alpha of two bits has none to give.
    V cheapest(const Regions& width) const {
        V loss = usualDistance(likeMean);
        if constexpr (traits.cross != 0) {
            loss = smaller(loss, ~kCrosses | usualDistance(likeReference));
        }
        loss |= V((width[0] | width[1] | width[2] | width[3]) == 0) | V(kWidest < 4);
        return V(loss == ofSample(loss, smaller));
    }

    // ---- Rounding

    /// Sums of squares for all lanes. Floats are exact enough, and the same everywhere.
    class Loss {
        using Floats = Vector<float, kRegisterBytes>;
        using Words = Vector<std::uint32_t, kRegisterBytes>;
        using Integers = Vector<std::int32_t, kRegisterBytes>;
        static constexpr unsigned kParts = 32 / laneBits;
        static constexpr std::uint32_t kMask = ~0u >> (32 - laneBits);

    public:
        explicit Loss(bool isFloating) : _isFloating(isFloating) {}

        /// The number that looks as bright as all of them together, with a floating point.
        static V meanOf(const V* row) {
            V mean{};
            for (unsigned p = 0; p < kParts; ++p) {
                Floats sum{};
                for (unsigned m = 0; m < kPositions; ++m) sum += lookOf(row[m], p);
                mean |= V(numberWith(sum / float(kPositions)) << p * laneBits);
            }
            return mean;
        }

        void add(V a, V b) {
            for (unsigned p = 0; p < kParts; ++p) {
                const Floats lost =
                    _isFloating ? lookOf(a, p) - lookOf(b, p) : numberOf(difference(a, b), p);
                _part[p] += lost * lost;
            }
        }
        /// How much more this is than `less`: the first bits of a float, at most 16. Where there is
        /// only room for 8, it begins at 1.
        V beyond(const Loss& less) const {
            constexpr unsigned bits = std::min(laneBits, 16u);
            V more{};
            for (unsigned p = 0; p < kParts; ++p) {
                const Floats lost = _part[p] - less._part[p];
                const Words number =
                    bits == 8 ? (Words(lost + 1) - (127u << 23)) >> 20 : Words(lost) >> 15;
                more |= V(number << ((p + 1) * laneBits - bits));
            }
            return more;
        }
        V isLess(const Loss& other) const {
            Words less{};
            for (unsigned p = 0; p < kParts; ++p) {
                less |= Words(_part[p] < other._part[p]) & kMask << p * laneBits;
            }
            return V(less);
        }
        void replace(V better, const Loss& other) {
            for (unsigned p = 0; p < kParts; ++p) {
                const Words isBetter = Words(better) & kMask << p * laneBits;
                _part[p] = isBetter != 0 ? other._part[p] : _part[p];
            }
        }
        /// Tells which subblocks lose less than ever, and lowers that.
        V lower(Totals& least) const {
            std::array<bool, L::columns> isLess;
            for (unsigned column = 0; column < L::columns; ++column) {
                float sum = 0;
                for (unsigned c = 0; c < L::channels; ++c) {
                    const unsigned lane = column * L::channels + c;
                    sum += _part[lane % kParts][lane / kParts];
                }
                isLess[column] = sum < least[column];
                least[column] = std::min(least[column], sum);
            }
            return ofColumns([&](unsigned column) { return isLess[column] ? ~Lane{} : 0; });
        }

    private:
        static Words laneOf(V row, unsigned part) { return Words(row) >> part * laneBits & kMask; }
        static Floats numberOf(V row, unsigned part) {
            return __builtin_convertvector(Integers(laneOf(row, part) >> laneBits / 32), Floats);
        }
        /// How bright a number looks with a floating point: as the root of its value, which has
        /// half the exponent. Their squares must not become too small or too large.
        static Floats lookOf(V row, unsigned part) {
            const Words number = laneOf(row, part);
            if (laneBits == 16) return Floats((number << 12) + (112u << 23));
            return Floats((number >> 1) + (48u << 23));
        }
        static Words numberWith(Floats look) {
            if (laneBits == 16) return (Words(look) - (112u << 23)) >> 12;
            return (Words(look) - (48u << 23)) << 1;
        }

        bool _isFloating;
        Floats _part[kParts]{};
    };

    struct Outcome {
        V row[kPositions];
        Loss loss;
        Distance distance;

        void replace(V better, const Outcome& other) {
            for (unsigned m = 0; m < kPositions; ++m) {
                row[m] = better != 0 ? other.row[m] : row[m];
            }
            loss.replace(better, other.loss);
            distance.replace(better, other.distance);
        }
    };

    /// How far the residuals of each region reach.
    struct Reach {
        Regions up, down;
    };

    /// Rounds with `next`(position, numbers before it).
    template <class Next>
    Outcome attempt(Way way, Next next) const {
        Outcome outcome{{}, Loss(_isFloating), _distance[way]};
        for (const unsigned m : kTreeOrder) {
            outcome.row[m] = next(m, outcome.row);
            const V seen = _part.position[m] != 0 ? outcome.row[m] : _wanted[m];
            outcome.loss.add(seen, _wanted[m]);
        }
        return outcome;
    }

    Outcome approach(const Regions& width) const {
        Reach reach;
        V hasWay = _hasEnds;
        for (unsigned r = 0; r < kRegions; ++r) {
            const V field = fieldOf(width[r]);
            const V all = V(width[r] == kWidest) & A::kChannelMask;
            reach.up[r] = (field >> 1 & A::kChannelMask) | all;
            reach.down[r] = (field - reach.up[r]) | all;
            hasWay &= V(width[r] >= _distance[likeEnd].bits[r]);
        }
        // The stored form begins with the first number, which has no residual.
        const auto fromExpected = [&](V expected, unsigned m) {
            if (m == 0) return expected;
            return towards(expected, _wanted[m], reach.up[m / 8], reach.down[m / 8]);
        };
        Outcome best =
            attempt(likeMean, [&](unsigned m, const V*) { return fromExpected(_mean, m); });
        const auto consider = [&](V isPossible, const Outcome& other) {
            best.replace(isPossible & other.loss.isLess(best.loss), other);
        };
        if (A::any(hasWay)) {
            consider(hasWay, attempt(likeEnd, [&](unsigned m, const V*) {
                         const V end = endOf(_wanted[m]), up = reach.up[m / 8];
                         // From the highest number, 0 is one step away: out of reach without a bit.
                         return m == 0 ? end : towards(end, _wanted[m], minus(up, A::kUnit), up);
                     }));
        }
        if constexpr (traits.tree) {
            V target[kPositions];
            meetHalfWay(reach, target);
            consider(_part.firstRegion, attempt(likeNeighbour, [&](unsigned m, const V* rounded) {
                         if (m == kRoot) return target[m];
                         return towards(rounded[parentOf(m)], target[m], reach.up[m / 8],
                                        reach.down[m / 8]);
                     }));
        } else {
            consider(~V{}, attempt(likeNeighbour, [&](unsigned m, const V*) {
                return fromExpected(_wanted[0], m);
            }));
        }
        if constexpr (traits.cross != 0) consider(kCrosses, followReference(best.row, reach));
        return best;
    }

    /// Keeps the usual distance from the reference, which has been `rounded`, too. What is expected
    /// may lie beyond the ends where residuals reach back.
    Outcome followReference(const V* rounded, const Reach& reach) const {
        V lowest = ~V{}, highest{}, from[kPositions];
        for (unsigned m = 0; m < kPositions; ++m) {
            from[m] = reference(rounded[m]);
            lowest = smaller(lowest, m ? plus(from[m], reach.up[m / 8]) : from[m]);
            highest = larger(highest, m ? minus(from[m], reach.down[m / 8]) : from[m]);
        }
        const V above = smaller(_above, minus(_highest, highest));
        const V below = smaller(_below, lowest);
        // So far from the reference are the lowest and the highest number that can be stored. Both
        // may be on the same side of it.
        Regions fall, leastRise, rise, leastFall;
        for (unsigned r = 0; r < kRegions; ++r) {
            const V up = plus(above, reach.up[r]), down = plus(below, reach.down[r]);
            fall[r] = minus(down, above);
            leastRise[r] = minus(above, down);
            rise[r] = minus(up, below);
            leastFall[r] = minus(below, up);
        }
        return attempt(likeReference, [&](unsigned m, const V*) {
            if (m == 0) return from[0] + above - below;
            const V least = minus(from[m], fall[m / 8]) + leastRise[m / 8];
            const V most = plus(from[m], rise[m / 8]) - leastFall[m / 8];
            return smaller(larger(_wanted[m], least), most);
        });
    }

    /// Where a number is out of reach for its neighbour, each of them comes towards the other. The
    /// root has many neighbours. Where a float can move by an octave, the darker one comes alone:
    /// that shows least.
    void meetHalfWay(const Reach& reach, V* target) const {
        std::copy_n(_wanted, kPositions, target);
        for (unsigned i = kPositions; --i;) {
            const unsigned m = kTreeOrder[i], shift = parentOf(m) == kRoot ? 2 : 1;
            V& parent = target[parentOf(m)];
            const V wish = towards(target[m], parent, reach.down[m / 8], reach.up[m / 8]);
            const V rise = minus(wish, parent), fall = minus(parent, wish);
            const V halfWay = (rise >> shift & A::kChannelMask) - (fall >> shift & A::kChannelMask);
            const V isFar = _isFloating ? V(reach.down[m / 8] >= kOctave) : V{};
            parent += isFar != 0 ? rise : halfWay;
        }
    }

    const Part& _part;
    const bool _isFloating;
    V _turned;   // bits of numbers that are stored the other way round
    V _highest;  // that a number can become
    V _mean, _wanted[kPositions];
    V _above, _below;  // how far a channel usually is from its reference
    V _hasEnds;        // channels that are rather black and white than grey
    Distance _distance[kWays];
};

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
