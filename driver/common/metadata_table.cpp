#include "driver/common/metadata_table.h"

namespace Zarn {

// A table begins with the distance back to its list of fields: that list's size in bytes, the
// table's size, then for each field the distance from the table's start, 0 when it is absent.
MetadataTable::MetadataTable(Section section, std::uint64_t position)
    : _section(section), _position(position) {
    const auto list = std::int64_t(position) - read<std::int32_t>(position);
    if (list <= 0 || position + sizeof(std::int32_t) > section.size()) return;
    const std::uint64_t bytes = read<std::uint16_t>(std::uint64_t(list));
    if (bytes < 4 || std::uint64_t(list) + bytes > section.size()) return;
    _fields = std::uint64_t(list) + 4;
    _fieldCount = unsigned(bytes - 4) / 2;
}

MetadataTable MetadataTable::root(Section section) {
    const MetadataTable start(section, section.size());
    const auto position = start.read<std::uint32_t>(0);
    return position ? MetadataTable(section, position) : MetadataTable();
}

std::uint64_t MetadataTable::fieldPosition(unsigned field) const {
    if (field >= _fieldCount) return 0;
    const auto distance = read<std::uint16_t>(_fields + 2 * field);
    return distance ? _position + distance : 0;
}

std::uint64_t MetadataTable::follow(std::uint64_t position) const {
    if (!position) return 0;
    const auto distance = read<std::uint32_t>(position);
    const auto target = position + distance;
    return distance && target < _section.size() ? target : 0;
}

MetadataTable MetadataTable::table(unsigned field) const {
    const auto position = follow(fieldPosition(field));
    return position ? MetadataTable(_section, position) : MetadataTable();
}

std::string_view MetadataTable::string(unsigned field) const {
    return stringAt(follow(fieldPosition(field)));
}

std::string_view MetadataTable::stringAt(std::uint64_t position) const {
    if (!position) return {};
    const std::uint64_t length = read<std::uint32_t>(position);
    const auto first = position + sizeof(std::uint32_t);
    if (first > _section.size() || length > _section.size() - first) return {};
    const std::string_view text(reinterpret_cast<const char*>(_section.data()) + first, length);
    return text.substr(0, text.find('\0'));
}

}  // namespace Zarn
