/// The payloads of subblocks: which form each takes, and the bits of the coded one. Everything that
/// can be done for all subblocks at once is done in rows (see lanes.h); only the streams themselves
/// are written and read one by one.
#pragma once

#include "driver/codec/predictor.h"
#include "driver/codec/samples.h"

namespace Zarn::HalvaneCompressionGen2 {
namespace {

// Encoding has two steps: a group of up to `L::columns` subblocks is planned and turned into
// residuals in vectors, then the streams are written one by one, as each starts where the last one
// ended. Decoding has to alternate between vectors and streams, since one part of a stream tells
// how long the next is. A column is the index of a subblock in its group, and `column /
// L::columnsPerVector` selects its vector.
template <PixelFormat F>
class Coder {
    using L = Lanes<F>;
    using V = typename L::Values;
    using P = Predictor<F>;
    static constexpr const FormatTraits& traits = L::traits;

public:
    // Payloads follow each other without gaps, and the result is the sum of their sizes. The last
    // group may be smaller.
    static std::size_t encode(const SubblockToEncode* subblocks, unsigned count,
                              const PairOffsets& offsets, unsigned footprint,
                              std::uint8_t* payload) {
        std::size_t taken = 0;
        while (count) {
            const unsigned n = count < L::columns ? count : L::columns;
            taken += encodeGroup(subblocks, n, offsets, footprint, payload + taken);
            subblocks += n;
            count -= n;
        }
        return taken;
    }

    // Takes the raw form without trying to code anything, so all payloads have the same size.
    static std::size_t store(const SubblockToEncode* subblocks, unsigned count,
                             const PairOffsets& offsets, std::uint8_t* payload) {
        for (unsigned i = 0; i < count; ++i, payload += traits.rawBytes()) {
            *subblocks[i].header = std::uint8_t(traits.rawCode());
            if constexpr (traits.wordCode()) {
                Cells<F> samples;
                samples.gather(0, subblocks[i].pixels, offsets);
                std::uint8_t buffer[kBufferBytes];
                writeSamples(samples, 0, L::cells, BitWriter(buffer));
                std::memcpy(payload, buffer, traits.rawBytes());
            } else {
                for (unsigned pair = 0; pair < kPositions / 2; ++pair) {
                    std::memcpy(payload + pair * kPairBytes, subblocks[i].pixels + offsets[pair],
                                kPairBytes);
                }
            }
        }
        return count * traits.rawBytes();
    }

    // A group can end early at a damaged subblock. It still includes that one, so each round makes
    // progress, and the next group reads from where the damaged payload began.
    static std::size_t decode(const SubblockToDecode* subblocks, unsigned count,
                              const PairOffsets& offsets, unsigned footprint,
                              const std::uint8_t* payload, std::size_t size, bool magenta) {
        std::size_t taken = 0;
        while (count) {
            Decoding group(subblocks, count < L::columns ? count : L::columns, footprint,
                           payload + taken, size - taken);
            group.write(subblocks, offsets, magenta);
            taken += group.taken;
            subblocks += group.count;
            count -= group.count;
        }
        return taken;
    }

private:
    static constexpr std::size_t kPairBytes = 2 * traits.bytes;
    static constexpr std::size_t kBufferBytes = traits.rawBytes() + 16;

    // The fields of a sample stand in one word, or in two for the largest samples.
    static constexpr unsigned wordBytes = L::sampleBytes < 8 ? L::sampleBytes : 8;
    static constexpr unsigned words = L::sampleBytes / wordBytes;
    using Fields = std::array<WordFields, words>;

    /// `bits`(channel) gives the lowest and the count of each field.
    struct Field {
        unsigned lowest, count;
    };
    template <class Of>
    static constexpr Fields fieldsOf(Of of, unsigned copies = 1) {
        Fields fields;
        for (unsigned i = 0; i < words; ++i) {
            std::uint64_t mask = 0;
            for (unsigned c = 0; c < traits.channels; ++c) {
                // Lanes are counted through all words: if they have 32 bits, channel 2 begins at
                // 64, which is bit 0 of word 1.
                const unsigned at = c * traits.lane;
                const Field field = of(c);
                if (at / 64 == i) mask |= lowBits(field.count) << (at % 64 + field.lowest);
            }
            // Doubling fills a cell: four copies of a 16-bit sample take shifts by 16 and by 32. A
            // single copy skips the loop.
            for (unsigned copy = 1; copy < copies; copy *= 2) {
                mask |= mask << copy * 8 * L::sampleBytes;
            }
            fields[i] = WordFields(mask);
        }
        return fields;
    }
    static constexpr unsigned inHeader(unsigned c) { return c ? 0 : traits.headerModeBits; }
    // Values stand in the highest bits of their lanes: 5 bits in a lane of 16 begin at bit 11.
    // Sums of lanes then wrap at the width of the channel by themselves.
    static constexpr Field channelField(unsigned c) {
        return {unsigned(traits.lane - traits.channel[c].bits), traits.channel[c].bits};
    }
    // The field of channel 0 begins above the bits that the header carries, so the decoder can
    // join both with an OR.
    static constexpr Fields kModes = fieldsOf([](unsigned c) {
        return Field{inHeader(c), traits.channel[c].modeBits - inHeader(c)};
    });
    static constexpr Fields kWidths = fieldsOf([](unsigned c) {
        return Field{0, traits.channel[c].widthBits};
    });
    static constexpr Fields kSample = fieldsOf(channelField);
    static constexpr Fields kCell = fieldsOf(channelField, L::positionsPerCell);

    /// The lanes of one subblock in a vector.
    static std::uint8_t* lanes(V& values, unsigned column) {
        // `values` must be the vector that holds the column. The column may count from the start
        // of the group or, as in `covers`, from that of the vector.
        return reinterpret_cast<std::uint8_t*>(&values) + L::slot(column) * L::sampleBytes;
    }
    static const std::uint8_t* lanes(const V& values, unsigned column) {
        return reinterpret_cast<const std::uint8_t*>(&values) + L::slot(column) * L::sampleBytes;
    }
    // Small samples fill only the lowest `wordBytes` and the rest stays 0, so nothing of a
    // neighboring subblock gets in.
    static std::uint64_t word(const std::uint8_t* lanes, unsigned i = 0) {
        std::uint64_t word = 0;
        std::memcpy(&word, lanes + i * wordBytes, wordBytes);
        return word;
    }
    static Fields fieldsOf(const V& mask, unsigned column) {
        Fields fields;
        for (unsigned i = 0; i < words; ++i) fields[i] = WordFields(word(lanes(mask, column), i));
        return fields;
    }
    static void put(BitWriter& stream, const std::uint8_t* values, const Fields& fields) {
        for (unsigned i = 0; i < words; ++i) stream.append(word(values, i), fields[i]);
    }

    static std::size_t encodeGroup(const SubblockToEncode* subblocks, unsigned count,
                                   const PairOffsets& offsets, unsigned footprint,
                                   std::uint8_t* payload) {
        Cells<F> samples, residuals;
        // Whole vectors are computed below, so columns that no subblock fills get zeros first.
        if (count < L::columns) samples = {};
        for (unsigned i = 0; i < count; ++i) {
            samples.gather(i, subblocks[i].pixels, offsets);
        }
        Plan<F> plans[L::vectors];
        for (unsigned v = 0; v * L::columnsPerVector < count; ++v) {
            V row[kPositions], residual[kPositions];
            samples.toRows(v, row);
            // The predictor sees only the bits in this mask. `samples` keeps the others, which the
            // field masks drop when raw or constant samples are written.
            if constexpr (traits.wordCode()) {
                for (V& each : row) each &= P::kChannelMask;
            }
            const unsigned first = v * L::columnsPerVector;
            typename P::Coverage part;
            // `part` stays unset when everything exists, hence the choice below.
            const bool whole =
                covers(subblocks + first, std::min(count - first, L::columnsPerVector), part);
            const typename P::Coverage& coverage = whole ? P::kWhole : part;
            plans[v] = P::choose(row, coverage);
            P::residuals(row, coverage, plans[v], residual);
            residuals.fromRows(v, residual);
        }
        std::size_t taken = 0;
        // The order matters from here on: each payload begins where the one before it ended.
        for (unsigned i = 0; i < count; ++i) {
            taken += write(plans[i / L::columnsPerVector], samples, residuals, i, footprint,
                           payload + taken, *subblocks[i].header);
        }
        return taken;
    }

    /// Whether all positions exist; else tells which ones do.
    static bool covers(const SubblockToEncode* subblocks, unsigned count,
                       typename P::Coverage& coverage) {
        std::uint32_t all = ~0u;
        for (unsigned i = 0; i < count; ++i) all &= subblocks[i].valid;
        if (all == ~0u) return true;
        // Starting from the whole coverage leaves the columns beyond `count` without gaps.
        coverage = P::kWhole;
        const auto clear = [](V& values, unsigned i) {
            std::memset(lanes(values, i), 0, L::sampleBytes);
        };
        for (unsigned i = 0; i < count; ++i) {
            const std::uint32_t valid = subblocks[i].valid;
            for (unsigned m = 0; m < kPositions; ++m) {
                if (!(valid >> m & 1)) clear(coverage.position[m], i);
            }
            // One gap among the first eight positions is enough here, whereas `outside` is set
            // only for a region without any sample: 0xFFFFFF7F clears the former and sets nothing
            // in the latter.
            if (~valid & 0xFF) clear(coverage.firstRegion, i);
            for (unsigned r = 0; r < 4; ++r) {
                if (!(valid >> 8 * r & 0xFF))
                    std::memset(lanes(coverage.outside[r], i), 0xFF, L::sampleBytes);
            }
        }
        return false;
    }

    static void writeSamples(const Cells<F>& samples, unsigned column, unsigned cells,
                             BitWriter stream) {
        for (unsigned i = 0; i < cells; ++i) putCell(stream, samples.bytes[i][column], kCell);
    }

    /// Writes one subblock in the form that suits it.
    static std::size_t write(const Plan<F>& plan, const Cells<F>& samples,
                             const Cells<F>& residuals, unsigned column, unsigned footprint,
                             std::uint8_t* payload, std::uint8_t& header) {
        // Starts as zeros because more of it is copied than a stream fills.
        std::uint8_t buffer[kBufferBytes] = {};
        BitWriter stream(buffer);
        unsigned bits = traits.fixedBits();
        bool constant = true;
        for (unsigned c = 0; c < traits.channels; ++c) {
            bits += lane(plan.cost, column, c);
            // The mode has to equal flat, without flags, in all channels.
            constant &= lane(plan.mode, column, c) == flat;
        }
        if (constant) {
            put(stream, samples.bytes[0][column], kSample);
            std::memcpy(payload, buffer, traits.constantBytes());
            header = std::uint8_t(traits.constantCode());
            return traits.constantBytes();
        }
        // The header alone tells of the refusal: the payload stays as it was, but its budget is
        // counted as taken.
        if (footprint && bits > 8u * traits.budget[footprint]) {
            header = kOverBudget;
            return traits.budget[footprint];
        }
        // Coding has to save at least one unit, or the samples are stored raw.
        if (!footprint && bits > 8 * (traits.rawBytes() - traits.unit)) {
            writeSamples(samples, column, L::cells, stream);
            std::memcpy(payload, buffer, traits.rawBytes());
            header = std::uint8_t(traits.rawCode());
            return traits.rawBytes();
        }
        writeStream(plan, residuals, column, stream);
        if (footprint) {
            std::memcpy(payload, buffer, traits.capacity(footprint));
        } else {
            // A coded stream is shorter than this copy, and the next payload overwrites the
            // surplus. Each start, the last one included, therefore needs `rawBytes` of room
            // behind it.
            std::memcpy(payload, buffer, traits.rawBytes());
        }
        // Rounded up: in units of 8 bytes, 130 bits take 3, which the header holds as 2.
        const unsigned units = (bits + 8 * traits.unit - 1) / (8 * traits.unit);
        constexpr unsigned shift = 8 - traits.headerModeBits;
        // The cast cuts off the mode bits that go into the stream: with 2 header bits, mode 5 is
        // shifted by 6 to 0x140 and leaves 0x40.
        header = std::uint8_t(lane(plan.mode, column, 0) << shift | (units - 1));
        return units * std::size_t{traits.unit};
    }
    static typename L::Lane lane(const V& values, unsigned column, unsigned c) {
        typename L::Lane lane;
        std::memcpy(&lane, lanes(values, column) + c * sizeof lane, sizeof lane);
        return lane;
    }

    // `Decoding::decode` reads the parts in this same order, in which the size of each part
    // follows from those before it.
    static void writeStream(const Plan<F>& plan, const Cells<F>& residuals, unsigned column,
                            BitWriter stream) {
        // A comparison gives all ones or 0 in each lane, so 1 is subtracted from every width but
        // 0: 5 is written as 4, and both 1 and 0 as 0.
        const V widthField = plan.width - (V(plan.width != 0) & 1);
        put(stream, lanes(plan.mode, column), kModes);
        put(stream, lanes(widthField, column), kWidths);
        stream.append(0, traits.pad);
        put(stream, lanes(plan.base, column), kSample);
        put(stream, lanes(plan.reductions, column), fieldsOf(plan.reductionMask, column));
        put(stream, lanes(plan.offset, column), fieldsOf(plan.offsetMask, column));
        if constexpr (traits.plane) {
            if ((lane(plan.mode, column, 0) & 3) == plane) {
                constexpr unsigned half = traits.lane / 2;
                // A negative gradient loses its upper half here and `readGradients` restores it:
                // in a lane of 16 bits, -3 is 0xFFFD and is written as 0xFD.
                stream.append(lane(plan.gradientX, column, 0) & lowBits(half), half);
                stream.append(lane(plan.gradientY, column, 0) & lowBits(half), half);
            }
        }
        for (unsigned r = 0; r < 4; ++r) {
            eachResidualCell(plan, r, column, [&](unsigned cell, const Fields& fields) {
                putCell(stream, residuals.bytes[cell][column], fields);
            });
        }
    }

    /// Calls `move`(cell, places of the residuals in it) for the cells of a region.
    template <class Move>
    static void eachResidualCell(const Plan<F>& plan, unsigned region, unsigned column, Move move) {
        constexpr unsigned perRegion = L::cells / 4;
        std::array<std::uint64_t, words> places;
        Fields fields;
        for (unsigned i = 0; i < words; ++i) {
            places[i] = word(lanes(plan.regionMask[region], column), i);
            // The mask covers one sample and is repeated over the cell: 16-bit samples take shifts
            // by 16 and by 32, those of 8 bytes or more none.
            for (unsigned bits = 8 * L::sampleBytes; bits < 64; bits *= 2) {
                places[i] |= places[i] << bits;
            }
            fields[i] = WordFields(places[i]);
        }
        unsigned cell = region * perRegion;
        if (region == 0) {
            // Position 0 has no residual.
            if constexpr (L::positionsPerCell > 1) {
                // Leaves out the lowest sample of the cell: of four 16-bit samples, the upper
                // three keep their fields.
                move(0, Fields{WordFields(places[0] & ~lowBits(8 * L::sampleBytes))});
            }
            // Cell 0 is done by now, or holds nothing but position 0 if cells have a single
            // position.
            ++cell;
        }
        for (; cell < (region + 1) * perRegion; ++cell) move(cell, fields);
    }

    static void putCell(BitWriter& stream, const std::uint8_t* cell, const Fields& fields) {
        for (unsigned i = 0; i < words; ++i) {
            stream.append(load<std::uint64_t>(cell + 8 * i), fields[i]);
        }
    }
    static void takeCell(BitReader& stream, std::uint8_t* cell, const Fields& fields) {
        for (unsigned i = 0; i < words; ++i) {
            const std::uint64_t word = stream.read(fields[i]);
            std::memcpy(cell + 8 * i, &word, sizeof word);
        }
    }

    // Overwrites whole words, bits outside the fields included, so anything from elsewhere has to
    // be added afterwards.
    static void take(BitReader& stream, std::uint8_t* values, const Fields& fields) {
        for (unsigned i = 0; i < words; ++i) {
            const std::uint64_t word = stream.read(fields[i]);
            std::memcpy(values + i * wordBytes, &word, wordBytes);
        }
    }

    /// Subblocks on their way from payloads to pixels. Where a payload begins is known only when
    /// those before it are known to be sound, so the group ends behind the first damaged one.
    struct Decoding {
        // May end up lower than the number asked for. The caller uses it and `taken` to find the
        // next group.
        unsigned count;
        std::size_t taken = 0;

        // Splits the payload by the headers alone, then decodes all coded subblocks together,
        // which can still shorten the group.
        Decoding(const SubblockToDecode* subblocks, unsigned n, unsigned footprint,
                 const std::uint8_t* payload, std::size_t size)
            : count(n), _payload(payload) {
            unsigned coded = 0;
            for (unsigned i = 0; i < n; ++i) {
                std::uint8_t header = subblocks[i].header;
                std::size_t bytes = payloadBytes(traits, footprint, header);
                // `taken` never exceeds `size`, so the subtraction cannot wrap. A payload longer
                // than what is left is treated like header 0: it takes no bytes and its subblock
                // becomes absent.
                if (bytes > size - taken) header = 0, bytes = 0;
                _start[i] = taken;
                _form[i] = formOf(header, footprint);
                if (_form[i] == Form::coded && bytes == 0) _form[i] = Form::damaged;
                if (_form[i] == Form::coded) _coded[coded++] = std::uint8_t(i);
                taken += bytes;
                if (_form[i] == Form::damaged) {
                    // The damaged subblock stays in the group so that `write` fills it.
                    count = i + 1;
                    break;
                }
            }
            if (coded) decode(subblocks, coded);
        }

        // The payload given to the constructor must still be there, as the stored, packed and
        // constant forms are read only now.
        void write(const SubblockToDecode* subblocks, const PairOffsets& offsets, bool magenta) {
            for (unsigned i = 0; i < count; ++i) {
                std::uint8_t* pixels = subblocks[i].pixels;
                const std::uint8_t* payload = _payload + _start[i];
                switch (_form[i]) {
                    case Form::coded:
                        _samples.scatter(i, pixels, offsets);
                        break;
                    case Form::stored:
                        for (unsigned pair = 0; pair < kPositions / 2; ++pair) {
                            std::memcpy(pixels + offsets[pair], payload + pair * kPairBytes,
                                        kPairBytes);
                        }
                        break;
                    case Form::packed: {
                        std::uint8_t buffer[kBufferBytes] = {};
                        std::memcpy(buffer, payload, traits.rawBytes());
                        BitReader stream(buffer);
                        for (unsigned cell = 0; cell < L::cells; ++cell) {
                            // Must come after `decode`, whose rebuilding runs over whole vectors
                            // and would change this column too.
                            takeCell(stream, _samples.bytes[cell][i], kCell);
                        }
                        _samples.scatter(i, pixels, offsets);
                        break;
                    }
                    case Form::constant: {
                        std::uint8_t buffer[24] = {}, sample[16] = {};
                        std::memcpy(buffer, payload, traits.constantBytes());
                        if constexpr (traits.wordCode()) {
                            BitReader stream(buffer);
                            take(stream, sample, kSample);
                        } else {
                            std::memcpy(sample, buffer, sizeof sample);
                        }
                        fill(pixels, offsets, sample);
                        break;
                    }
                    case Form::absent:
                        fill(pixels, offsets, kZero);
                        break;
                    case Form::damaged:
                        fill(pixels, offsets, magenta ? kMagenta.data() : kZero);
                        break;
                    case Form::overBudget:
                        // The pixels keep what they had.
                        break;
                }
            }
        }

    private:
        enum class Form : std::uint8_t {
            absent,
            constant,
            stored,  // as in memory
            packed,  // without the unused bits of 16-bit containers
            overBudget,
            coded,
            damaged
        };
        // The order matters. Header 0 is tested first, since `wordCode` is 0 in formats without
        // such a code and would turn absent subblocks into stored ones. Headers from `kOverBudget`
        // on mean a refusal only with a footprint; without one they go on to the later tests.
        static Form formOf(std::uint8_t header, unsigned footprint) {
            if (header == 0) return Form::absent;
            if (footprint && header >= kOverBudget) return Form::overBudget;
            if (header == traits.rawCode()) return traits.wordCode() ? Form::packed : Form::stored;
            if (header == traits.wordCode()) return Form::stored;
            return header == traits.constantCode() ? Form::constant : Form::coded;
        }

        static constexpr std::uint8_t kZero[16] = {};
        // Sets all bits of every channel but channel 1: a channel of 5 bits from bit 11 on gives
        // 0xF8 in byte 1.
        static constexpr std::array<std::uint8_t, 16> kMagenta = [] {
            std::array<std::uint8_t, 16> sample{};
            for (unsigned c = 0; c < traits.channels; ++c) {
                for (unsigned bit = 0; c != 1 && bit < traits.channel[c].bits; ++bit) {
                    const unsigned at = traits.channel[c].lo + bit;
                    sample[at / 8] |= std::uint8_t(1 << at % 8);
                }
            }
            return sample;
        }();
        // Reads only the first `traits.bytes` of `sample` and doubles them, because samples are
        // adjacent in a picture only in pairs.
        static void fill(std::uint8_t* pixels, const PairOffsets& offsets,
                         const std::uint8_t* sample) {
            std::uint8_t pair[kPairBytes];
            std::memcpy(pair, sample, traits.bytes);
            std::memcpy(pair + traits.bytes, sample, traits.bytes);
            for (const std::size_t offset : offsets) std::memcpy(pixels + offset, pair, kPairBytes);
        }

        /// How far fields may reach beyond a payload before it is known to be damaged, in bytes.
        static constexpr std::size_t kBeyond = 128;

        /// Reads the streams of the coded subblocks and rebuilds their samples.
        void decode(const SubblockToDecode* subblocks, unsigned coded) {
            // The fields before the residuals are read without a check of the size. If a stream is
            // too short, they run into the next payload or into the zeros behind the copy, not out
            // of the buffer, and `readResiduals` then finds the mismatch.
            std::uint8_t payload[L::columns * 32 * traits.bytes + kBeyond];
            const std::size_t first = _start[_coded[0]], all = taken - first;
            std::memcpy(payload, _payload + first, all);
            std::memset(payload + all, 0, kBeyond);

            // Columns without a stream keep plans of zeros, as the vector steps below run over
            // them as well.
            Plan<F> plans[L::vectors] = {};
            BitReader streams[L::columns];
            for (unsigned k = 0; k < coded; ++k) {
                const unsigned i = _coded[k];
                Plan<F>& plan = plans[i / L::columnsPerVector];
                BitReader& stream = streams[i] = BitReader(payload + _start[i] - first);
                take(stream, lanes(plan.mode, i), kModes);
                // Has to follow `take`, which overwrites these bits of the mode.
                if constexpr (traits.headerModeBits != 0) {
                    *lanes(plan.mode, i) |= subblocks[i].header >> (8 - traits.headerModeBits);
                }
                take(stream, lanes(plan.width, i), kWidths);
                stream.read(traits.pad);
                take(stream, lanes(plan.base, i), kSample);
            }
            // Derives the masks of the optional fields from modes and widths, for whole vectors at
            // once. No stream can be read further before this.
            for (Plan<F>& plan : plans) P::expect(plan);
            for (unsigned k = 0; k < coded; ++k) {
                const unsigned i = _coded[k];
                Plan<F>& plan = plans[i / L::columnsPerVector];
                take(streams[i], lanes(plan.reductions, i), fieldsOf(plan.reductionMask, i));
                take(streams[i], lanes(plan.offset, i), fieldsOf(plan.offsetMask, i));
                readGradients(streams[i], plan, i);
            }
            V impossible[L::vectors];
            // With the reductions known, the places of the residuals can be settled. Any bit set
            // in the result rejects its subblock below.
            for (unsigned v = 0; v < L::vectors; ++v) impossible[v] = P::expectResiduals(plans[v]);
            for (unsigned k = 0; k < coded; ++k) {
                const unsigned i = _coded[k], v = i / L::columnsPerVector;
                const std::size_t end = i + 1 < count ? _start[i + 1] : taken;
                std::uint64_t bad = 0;
                for (unsigned w = 0; w < words; ++w) bad |= word(lanes(impossible[v], i), w);
                if (bad || !readResiduals(streams[i], plans[v], i, end - _start[i])) {
                    _form[i] = Form::damaged;
                    // Gives up the subblocks behind this one, whose places depended on its length.
                    // Those before it stay decoded, and the next group starts from here.
                    taken = _start[i];
                    count = i + 1;
                    break;
                }
            }
            // Turns residuals into samples in place. Columns that were given up go along, but
            // `write` stops before them.
            for (unsigned v = 0; v < L::vectors; ++v) {
                V row[kPositions];
                _samples.toRows(v, row);
                P::rebuild(plans[v], row);
                _samples.fromRows(v, row);
            }
        }

        static void readGradients(BitReader& stream, Plan<F>& plan, unsigned i) {
            for (unsigned c = 0; c < traits.channels; ++c) {
                if ((lane(plan.mode, i, c) & 3) != plane) continue;
                const unsigned bits = traits.channel[c].bits, half = bits / 2;
                for (V* gradient : {&plan.gradientX, &plan.gradientY}) {
                    // Flipping the sign bit and subtracting it extends the sign: of 8 bits, 0xFD
                    // becomes 0x7D and then -3. A half of 0 bits has no sign bit, and its shift
                    // count would wrap.
                    const std::uint64_t sign = half ? 1ull << (half - 1) : 0;
                    const auto value = typename L::Lane(((stream.read(half) ^ sign) - sign)
                                                        << (traits.lane - bits));
                    std::memcpy(lanes(*gradient, i) + c * sizeof value, &value, sizeof value);
                }
            }
        }

        /// False when the stream does not end in the payload's last unit.
        bool readResiduals(BitReader& stream, const Plan<F>& plan, unsigned i, std::size_t bytes) {
            // Adds up the length before reading on: the bits consumed so far, and for each region
            // the fields of one sample times its residuals. The residuals are read only if this
            // fits, so they stay inside the payload.
            unsigned bits = stream.position();
            for (unsigned r = 0; r < 4; ++r) {
                for (const WordFields& fields : fieldsOf(plan.regionMask[r], i)) {
                    bits += fields.bits() * (r ? 8 : 7);
                }
            }
            constexpr unsigned unit = 8 * traits.unit;
            // With units of 8 bytes, 130 bits require exactly 24 bytes; 16 and 32 are both
            // refused.
            if ((bits + unit - 1) / unit * traits.unit != bytes) return false;
            for (unsigned r = 0; r < 4; ++r) {
                eachResidualCell(plan, r, i, [&](unsigned cell, const Fields& fields) {
                    takeCell(stream, _samples.bytes[cell][i], fields);
                });
            }
            return true;
        }

        const std::uint8_t* _payload;
        // Offsets from `_payload`, set only up to the first subblock found damaged by its header.
        std::size_t _start[L::columns];
        Form _form[L::columns];
        std::uint8_t _coded[L::columns];
        // Holds residuals until `rebuild` replaces them with samples.
        Cells<F> _samples;
    };
};

// Entry f belongs to the format whose `PixelFormat` value is f, so the values have to run from 0
// without gaps, as many as `kFormats` has.
template <std::size_t... f>
constexpr SubblockCoders makeCoders(std::index_sequence<f...>) {
    return {SubblockCoder{Coder<PixelFormat(f)>::encode, Coder<PixelFormat(f)>::store,
                          Coder<PixelFormat(f)>::decode}...};
}
constexpr SubblockCoders kCoders = makeCoders(std::make_index_sequence<kFormats.size()>{});

}  // namespace
}  // namespace Zarn::HalvaneCompressionGen2
