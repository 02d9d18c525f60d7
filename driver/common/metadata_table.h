/// Reads the tables that describe a compiled program. They come from a compiler, from files and
/// from archives, so nothing in them is trusted: a field that is absent, or that points outside its
/// section, answers the default.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <type_traits>

namespace Zarn {

template <class Element>
class MetadataVector;

/// One FlatBuffers table, or none, which has no fields. It refers to the section's bytes, which
/// must outlive it.
class MetadataTable {
public:
    using Section = std::span<const std::uint8_t>;

    MetadataTable() = default;
    MetadataTable(Section section, std::uint64_t position);

    /// The table that a section begins with an offset to.
    static MetadataTable root(Section section);

    /// Whether there is a table. One that only has defaults is there too, without fields.
    explicit operator bool() const { return _fields != 0; }
    bool has(unsigned field) const { return fieldPosition(field) != 0; }

    template <class Number>
    Number get(unsigned field, Number fallback = {}) const {
        const auto position = fieldPosition(field);
        return position ? read<Number>(position, fallback) : fallback;
    }
    std::uint8_t u8(unsigned field) const { return get<std::uint8_t>(field); }
    std::uint32_t u32(unsigned field) const { return get<std::uint32_t>(field); }
    std::uint64_t u64(unsigned field) const { return get<std::uint64_t>(field); }
    bool flag(unsigned field) const { return u8(field) != 0; }

    MetadataTable table(unsigned field) const;
    std::string_view string(unsigned field) const;

    /// Elements are numbers, `MetadataTable` or `std::string_view`.
    template <class Element>
    MetadataVector<Element> vector(unsigned field) const;

private:
    template <class Element>
    friend class MetadataVector;

    template <class Number>
    Number read(std::uint64_t position, Number fallback = {}) const {
        static_assert(std::is_arithmetic_v<Number>);
        if (position > _section.size() || _section.size() - position < sizeof(Number)) {
            return fallback;
        }
        Number value;
        std::memcpy(&value, _section.data() + position, sizeof value);
        return value;
    }
    /// Where the field's value lies in the section; 0 when there is none.
    std::uint64_t fieldPosition(unsigned field) const;
    /// Where the offset stored at `position` leads; 0 when it is no offset.
    std::uint64_t follow(std::uint64_t position) const;
    std::string_view stringAt(std::uint64_t position) const;

    Section _section;
    std::uint64_t _position = 0;
    std::uint64_t _fields = 0;  ///< where the offsets of the fields begin
    unsigned _fieldCount = 0;
};

template <class Element>
class MetadataVector {
public:
    MetadataVector() = default;

    std::size_t size() const { return _size; }
    bool empty() const { return _size == 0; }
    /// Where the elements lie in the section.
    std::uint64_t position() const { return _first; }

    Element operator[](std::size_t index) const {
        const auto position = _first + index * elementBytes;
        if constexpr (std::is_same_v<Element, MetadataTable>) {
            const auto target = _table.follow(position);
            return target ? MetadataTable(_table._section, target) : MetadataTable();
        } else if constexpr (std::is_same_v<Element, std::string_view>) {
            return _table.stringAt(_table.follow(position));
        } else {
            return _table.read<Element>(position);
        }
    }

    class Iterator {
    public:
        Iterator(const MetadataVector& vector, std::size_t index)
            : _vector(vector), _index(index) {}
        Element operator*() const { return _vector[_index]; }
        Iterator& operator++() {
            ++_index;
            return *this;
        }
        bool operator!=(const Iterator& other) const { return _index != other._index; }

    private:
        const MetadataVector& _vector;
        std::size_t _index;
    };
    Iterator begin() const { return {*this, 0}; }
    Iterator end() const { return {*this, _size}; }

private:
    friend class MetadataTable;
    static constexpr std::size_t elementBytes = [] {
        if constexpr (std::is_arithmetic_v<Element>) return sizeof(Element);
        return sizeof(std::uint32_t);  // an offset to the element
    }();

    MetadataTable _table;  ///< lends its section and its checks
    std::uint64_t _first = 0;
    std::size_t _size = 0;
};

template <class Element>
MetadataVector<Element> MetadataTable::vector(unsigned field) const {
    MetadataVector<Element> result;
    const auto start = follow(fieldPosition(field));
    if (!start) return result;
    const std::uint64_t count = read<std::uint32_t>(start);
    const auto first = start + sizeof(std::uint32_t);
    if (first > _section.size() ||
        count > (_section.size() - first) / MetadataVector<Element>::elementBytes) {
        return result;
    }
    result._table = *this;
    result._first = first;
    result._size = count;
    return result;
}

}  // namespace Zarn
