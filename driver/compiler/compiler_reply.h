/// The compiler's answer, taken apart: a relocatable image with code, data, metadata and symbols.
/// Nothing is copied, so the image must outlive this view. Images also come from files and
/// archives; one whose structures do not fit into it is refused as a whole.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "driver/common/metadata_table.h"
#include "driver/hardware/relocation_entry.h"

namespace Zarn {

enum class SectionGroup : std::uint8_t {
    text,
    textConst,
    textCString,
    data,
    dataCommon,
    metadata,
    metadata2,
    statisticsCounters,
    statisticsTelemetry,
    vidmaList,
    remarks,
    loadMetadata,
    architectureLoadMetadata,
    compileStatistics,
    count
};

class CorvicDeserializedReply {
public:
    using Bytes = std::span<const std::uint8_t>;

    struct Section {
        Bytes bytes;
        std::uint64_t size = 0;  ///< when loaded; common data takes no room in the image
        std::vector<RelocationEntry> relocations = {};
        std::uint8_t number = 0;  ///< from 1, as symbols name it; 0: there is no such section
        explicit operator bool() const { return !bytes.empty(); }
    };

    /// False for an image without code, metadata or symbols, and for a damaged one.
    bool deserialize(Bytes image);

    Bytes image() const { return _image; }
    const Section& section(SectionGroup group) const { return _sections[std::size_t(group)]; }
    /// A second program's metadata, beside that of the first.
    const Section& secondMetadata() const { return _secondMetadata; }
    MetadataTable metadata(SectionGroup group) const {
        return MetadataTable::root(section(group).bytes);
    }

    /// Symbols of a group by name; the value is an offset into its section.
    using Symbols = std::map<std::string_view, std::uint32_t>;
    const Symbols& symbols(SectionGroup group) const { return _symbols[std::size_t(group)]; }
    std::optional<std::uint32_t> symbol(SectionGroup group, std::string_view name) const;

    /// What the compiler says about a symbol, mostly a function; an empty table for most others.
    MetadataTable symbolMetadata(std::string_view name) const;
    /// The symbols that have such a table, and its distance from the start of the code.
    const Symbols& describedSymbols() const { return _describedSymbols; }

    /// The group in which a section was placed; none for one that was skipped.
    std::optional<SectionGroup> groupOfSection(std::uint8_t number) const;
    /// From the first section's data to that of this one.
    std::uint32_t sectionOffset(std::uint8_t number) const;

    /// An entry of the symbol table.
    struct Symbol {
        std::string_view name;
        std::uint64_t value = 0;   ///< its section's offset included
        std::uint8_t section = 0;  ///< 0: another image has it
        bool isDefined = false;
        bool isPrivate = false;  ///< not for other images
    };
    /// None when the table has no such entry, or the entry no name.
    std::optional<Symbol> symbol(std::uint64_t index) const;
    struct SymbolRange {
        std::uint32_t first = 0, count = 0;
    };
    /// Where the symbols stand in the table that a linker may use.
    SymbolRange linkableSymbols() const { return _linkableSymbols; }

private:
    friend class ProgramDescription;
    struct SectionHeader;
    bool readSegment(Bytes command);
    bool place(const SectionHeader& header, std::uint8_t number);
    bool readSymbols(Bytes command);
    bool makeSection(const SectionHeader& header, std::uint8_t number, Section& section) const;

    Bytes _image;
    std::array<Section, std::size_t(SectionGroup::count)> _sections;
    Section _secondMetadata;
    bool _hasOwnMetadata = false;  ///< of the program, not of helpers
    std::array<Symbols, std::size_t(SectionGroup::count)> _symbols;
    std::map<std::uint8_t, SectionGroup> _groups;
    std::vector<std::uint32_t> _offsets;
    Bytes _symbolTable, _names;
    Symbols _describedSymbols;
    SymbolRange _linkableSymbols;
};

}  // namespace Zarn
