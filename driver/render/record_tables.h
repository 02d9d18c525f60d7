/// Tables that a render record addresses as a whole: draws name their entries by index. A pass
/// whose table is full goes on in a new record, with an empty one.
#pragma once

#include <cstdint>
#include <cstring>

#include "driver/hardware/scissor_words.h"
#include "driver/submission/data_buffers.h"

namespace Zarn {

/// A draw adds at most `mostPerDraw` entries.
template <class Entry, eZarnDataBufferPools pool, std::uint32_t mostPerDraw>
class RecordTable {
public:
    /// Indices have 16 bits. One more, and the memory of the pool would be too small too.
    static constexpr std::uint32_t mostEntries = 65535;

    explicit RecordTable(DataBufferAllocator& buffers) : _buffers(buffers) {}

    /// For a new record. `staysInPlace`: entries keep their addresses, as they must when the GPU
    /// corrects them; else the table moves when it outgrows its memory.
    void begin(bool staysInPlace = false) {
        _count = 0;
        _hasLostEntries = false;
        _buffers.getBasePointer(pool);
        if (staysInPlace) _buffers.growTable(pool, mostEntries * sizeof(Entry));
    }

    /// Whether the next draw may find no room.
    bool isFull() const { return _count + mostPerDraw > mostEntries; }
    std::uint32_t count() const { return _count; }  ///< also the index of the next entry
    bool hasLostEntries() const { return _hasLostEntries; }

    /// Answers the entry's address. In a pass that could not go on in a new record, entries that
    /// find no room cost it the record.
    std::uint64_t add(const Entry& entry) {
        if (_count == mostEntries) {
            _hasLostEntries = true;
            _buffers.lose();
            return address();
        }
        _buffers.growTable(pool, sizeof entry);
        const auto place = _buffers.reserve(pool, sizeof entry);
        std::memcpy(place.cpu, &entry, sizeof entry);
        _buffers.advance(pool, sizeof entry);
        ++_count;
        return place.gpu;
    }

    bool hasRoomFor(const RecordTable& other) const { return _count + other._count <= mostEntries; }
    /// Takes over the entries of another table. Answers the index of the first.
    std::uint32_t append(const RecordTable& other) {
        const auto first = _count;
        const auto bytes = other._count * sizeof(Entry);
        _buffers.growTable(pool, bytes);
        if (bytes) {
            std::memcpy(_buffers.reserve(pool, bytes).cpu,
                        other._buffers.reserve(pool, 0).cpu - bytes, bytes);
        }
        _buffers.advance(pool, bytes);
        _count += other._count;
        _hasLostEntries |= other._hasLostEntries;
        return first;
    }

    /// Of the first entry; final once the record is complete.
    std::uint64_t address() const { return _buffers.reserve(pool, 0).gpu - _count * sizeof(Entry); }

private:
    DataBufferAllocator& _buffers;
    std::uint32_t _count = 0;
    bool _hasLostEntries = false;
};

using ScissorTable = RecordTable<IPFEncoderGen4::ScissorBits, poolScissors, 16>;
using DepthBiasTable = RecordTable<IPFEncoderGen4::DepthBiasBits, poolDepthBias, 1>;

}  // namespace Zarn
