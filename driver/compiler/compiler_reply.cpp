#include "driver/compiler/compiler_reply.h"

#include <cstdio>
#include <cstring>

namespace Zarn {
namespace {

using Bytes = CorvicDeserializedReply::Bytes;

constexpr std::uint32_t imageMagic = 0xFEEDFACF;
constexpr std::uint32_t symbolTableCommand = 2, dynamicSymbolTableCommand = 11, segmentCommand = 25;
constexpr std::size_t mostPlacedSections = 15;
constexpr std::string_view metadataSuffix = "@md";
/// The image says how much there is, but holds none of it: a damaged number must not take all
/// memory.
constexpr std::uint64_t mostCommonBytes = 256 << 20;

struct ImageHeader {
    std::uint32_t magic, passedOn[3], commandCount, alsoPassedOn[3];
};
struct CommandHeader {
    std::uint32_t command, size;
};
struct SegmentHeader {
    CommandHeader header;
    std::uint8_t passedOn[56];
    std::uint32_t sectionCount, flags;
};
static_assert(sizeof(ImageHeader) == 32 && sizeof(SegmentHeader) == 72);
struct SymbolTable {
    CommandHeader header;
    std::uint32_t symbolOffset, symbolCount, stringOffset, stringBytes;
};
struct DynamicSymbolTable {
    CommandHeader header;
    std::uint32_t passedOn[2], firstExported, exportedCount;
};
struct SymbolEntry {
    static constexpr std::uint8_t definedInSection = 0x0E, privateToImage = 0x10;
    std::uint32_t name;
    std::uint8_t type, section;
    std::uint16_t description;
    std::uint64_t value;
};
static_assert(sizeof(SymbolEntry) == 16);

template <class Record>
bool read(Bytes bytes, std::uint64_t offset, Record& record) {
    if (offset > bytes.size() || bytes.size() - offset < sizeof record) return false;
    std::memcpy(&record, bytes.data() + offset, sizeof record);
    return true;
}

std::optional<Bytes> part(Bytes bytes, std::uint64_t offset, std::uint64_t size) {
    if (offset > bytes.size() || size > bytes.size() - offset) return std::nullopt;
    return bytes.subspan(offset, size);
}

std::vector<RelocationEntry> relocationEntries(Bytes bytes) {
    std::vector<RelocationEntry> entries(bytes.size() / sizeof(RelocationEntry));
    if (!entries.empty()) std::memcpy(entries.data(), bytes.data(), bytes.size());
    return entries;
}

std::string_view name(const char (&field)[16]) { return {field, strnlen(field, sizeof field)}; }

std::optional<SectionGroup> groupOf(std::string_view segment, std::string_view section) {
    using enum SectionGroup;
    if (segment == "__TEXT") {
        return section == "__const" ? textConst : section == "__cstring" ? textCString : text;
    }
    if (segment == "__DATA") return section == "__common" ? dataCommon : data;
    if (segment == "__GPU_STATS") {
        if (section == "__counters") return statisticsCounters;
        if (section == "__telemetry") return statisticsTelemetry;
        return std::nullopt;
    }
    constexpr std::pair<std::string_view, SectionGroup> segments[] = {
        {"__GPU_METADATA", metadata},          {"__GPU_METADATA_2", metadata2},
        {"__GPU_VIDMALIST", vidmaList},        {"__GPU_REMARKS_MD", remarks},
        {"__GPU_LD_MD", loadMetadata},         {"__GPU_ARCH_LD_MD", architectureLoadMetadata},
        {"__GPU_STATS_MD", compileStatistics},
    };
    for (const auto& [known, group] : segments) {
        if (segment == known) return group;
    }
    return std::nullopt;
}

/// For whoever has to find out where an image with unknown sections came from.
void dump(Bytes image) {
    for (std::size_t i = 0; i < image.size(); ++i) {
        std::fprintf(stderr, i % 32 == 31 ? "%02x \n" : "%02x ", image[i]);
    }
}

}  // namespace

struct CorvicDeserializedReply::SectionHeader {
    char section[16], segment[16];
    std::uint64_t address, size;
    std::uint32_t fileOffset, alignment, relocationOffset, relocationCount;
    std::uint32_t passedOn[4];
};

bool CorvicDeserializedReply::deserialize(Bytes image) {
    static_assert(sizeof(SectionHeader) == 80);
    *this = {};
    _image = image;
    ImageHeader header;
    if (!read(image, 0, header) || header.magic != imageMagic) return false;

    std::uint64_t position = sizeof header;
    for (std::uint32_t i = 0; i < header.commandCount; ++i) {
        CommandHeader command;
        if (!read(image, position, command) || command.size < sizeof command) return false;
        const auto bytes = part(image, position, command.size);
        if (!bytes) return false;
        if (command.command == segmentCommand && !readSegment(*bytes)) return false;
        if (command.command == symbolTableCommand && !readSymbols(*bytes)) return false;
        if (command.command == dynamicSymbolTableCommand) {
            DynamicSymbolTable table;
            if (!read(*bytes, 0, table)) return false;
            _linkableSymbols = {table.firstExported, table.exportedCount};
        }
        position += command.size;
    }
    return section(SectionGroup::text) && section(SectionGroup::metadata) &&
           !symbols(SectionGroup::text).empty();
}

bool CorvicDeserializedReply::readSegment(Bytes command) {
    SegmentHeader segment;
    if (!read(command, 0, segment)) return false;
    if (segment.sectionCount > (command.size() - sizeof segment) / sizeof(SectionHeader)) {
        return false;
    }
    _offsets.assign(segment.sectionCount + 1, 0);
    std::uint32_t firstOffset = 0;
    for (std::uint32_t i = 0; i < segment.sectionCount && _groups.size() < mostPlacedSections;
         ++i) {
        SectionHeader header;
        read(command, sizeof segment + i * sizeof header, header);
        if (i == 0) firstOffset = header.fileOffset;
        _offsets[i + 1] = header.fileOffset - firstOffset;
        if (!place(header, std::uint8_t(i + 1))) return false;
    }
    return true;
}

/// False when the section does not fit into the image.
bool CorvicDeserializedReply::place(const SectionHeader& header, std::uint8_t number) {
    const auto segment = name(header.segment), sectionName = name(header.section);
    if (segment == "__DWARF") return true;
    const auto group = groupOf(segment, sectionName);
    if (!group) {
        dump(_image);
        return true;
    }
    if (*group == SectionGroup::dataCommon) _offsets[number] = std::uint32_t(header.address);

    auto& section = _sections[std::size_t(*group)];
    if (*group == SectionGroup::metadata) {
        // Helpers stand in for the program's own metadata only as long as there are none.
        const bool isOfHelpers = sectionName == "__helpers";
        if (isOfHelpers && section) {  // only its symbols are of interest
            _groups.emplace(number, *group);
            return true;
        }
        if (!isOfHelpers && _hasOwnMetadata) return makeSection(header, number, _secondMetadata);
        _hasOwnMetadata |= !isOfHelpers;
    }
    _groups.emplace(number, *group);
    return makeSection(header, number, section);
}

bool CorvicDeserializedReply::makeSection(const SectionHeader& header, std::uint8_t number,
                                          Section& section) const {
    const bool inFile = groupOf(name(header.segment), name(header.section)) !=
                        std::optional(SectionGroup::dataCommon);
    const auto bytes = part(_image, header.fileOffset, inFile ? header.size : 0);
    const auto relocations =
        part(_image, header.relocationOffset, header.relocationCount * sizeof(RelocationEntry));
    if (!bytes || !relocations || (!inFile && header.size > mostCommonBytes)) return false;
    section = {*bytes, header.size, relocationEntries(*relocations), number};
    return true;
}

bool CorvicDeserializedReply::readSymbols(Bytes command) {
    SymbolTable table;
    if (!read(command, 0, table)) return false;
    const auto entries = part(_image, table.symbolOffset, table.symbolCount * sizeof(SymbolEntry));
    const auto names = part(_image, table.stringOffset, table.stringBytes);
    if (!entries || !names) return false;
    _symbolTable = *entries;
    _names = *names;
    for (std::uint32_t i = 0; i < table.symbolCount; ++i) {
        const auto symbol = this->symbol(i);
        if (!symbol) return false;
        const auto group = groupOfSection(symbol->section);
        if (!symbol->isDefined || !group) continue;
        const auto value = std::uint32_t(symbol->value);
        _symbols[std::size_t(*group)].emplace(symbol->name, value);
        if (symbol->name.ends_with(metadataSuffix)) {
            const auto length = symbol->name.size() - metadataSuffix.size();
            _describedSymbols.emplace(symbol->name.substr(0, length), value);
        }
    }
    return true;
}

std::optional<CorvicDeserializedReply::Symbol> CorvicDeserializedReply::symbol(
    std::uint64_t index) const {
    SymbolEntry entry;
    if (!read(_symbolTable, index * sizeof entry, entry)) return std::nullopt;
    // Without the platform's underscore in front.
    const auto text = std::uint64_t(entry.name) + 1;
    if (text > _names.size()) return std::nullopt;
    const auto* start = reinterpret_cast<const char*>(_names.data()) + text;
    return Symbol{{start, strnlen(start, _names.size() - text)},
                  entry.value,
                  entry.section,
                  (entry.type & SymbolEntry::definedInSection) == SymbolEntry::definedInSection,
                  (entry.type & SymbolEntry::privateToImage) != 0};
}

MetadataTable CorvicDeserializedReply::symbolMetadata(std::string_view name) const {
    const auto found = _describedSymbols.find(name);
    if (found == _describedSymbols.end()) return {};
    const auto code = std::uint64_t(section(SectionGroup::text).bytes.data() - _image.data());
    const auto place = code + found->second;
    return place < _image.size() ? MetadataTable::root(_image.subspan(place)) : MetadataTable();
}

std::optional<std::uint32_t> CorvicDeserializedReply::symbol(SectionGroup group,
                                                             std::string_view name) const {
    const auto& symbols = this->symbols(group);
    const auto found = symbols.find(name);
    return found == symbols.end() ? std::nullopt : std::optional(found->second);
}

std::optional<SectionGroup> CorvicDeserializedReply::groupOfSection(std::uint8_t number) const {
    const auto found = _groups.find(number);
    return found == _groups.end() ? std::nullopt : std::optional(found->second);
}

std::uint32_t CorvicDeserializedReply::sectionOffset(std::uint8_t number) const {
    return number < _offsets.size() ? _offsets[number] : 0;
}

}  // namespace Zarn
