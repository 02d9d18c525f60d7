#include "platform/tellan/reply_image.h"

#include <flatbuffers/flatbuffers.h>

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>

#include "driver/hardware/relocation_entry.h"
#include "platform/gpu/stand_in.h"

namespace platform {

// An image is a header and three commands: the list of sections, the symbols, and which of these
// a linker may use. The sections' data follows, then relocations, symbols and names.
namespace {

struct Section {
    std::string_view name, segment;
    std::span<const std::uint8_t> data;
    std::uint64_t zeroBytes = 0;  ///< instead of data
    std::span<const Zarn::RelocationEntry> relocations = {};
};

enum class SymbolType : std::uint8_t { undefined = 0x01, exported = 0x0F, hidden = 0x1F };

struct Symbol {
    std::string_view name;  ///< without the underscore that the table puts before it
    std::uint64_t address;  ///< from the start of the first section
    std::uint8_t section = 1;
    SymbolType type = SymbolType::exported;
    bool isLinkable = true;
};

constexpr std::uint32_t magic = 0xFEEDFACF;
constexpr std::size_t headerSize = 32, commandCount = 3;
constexpr std::size_t sectionCommandSize = 72, sectionHeaderSize = 80;  // the command, one section
constexpr std::size_t symbolCommandSize = 24, exportCommandSize = 80;
constexpr std::size_t symbolSize = 16, nameSize = 16;
constexpr std::size_t codeAlignment = 64, dataAlignment = 8;
constexpr std::size_t relocationSize = 8;

constexpr std::size_t aligned(std::size_t value, std::size_t alignment) {
    return (value + alignment - 1) / alignment * alignment;
}

/// Where the parts of an image lie, in bytes from its start.
struct Layout {
    std::size_t symbolCommand, exportCommand, data, relocations, symbols, names, end;

    constexpr Layout(std::span<const Section> sections, std::span<const Symbol> symbolList) {
        symbolCommand = headerSize + sectionCommandSize + sectionHeaderSize * sections.size();
        exportCommand = symbolCommand + symbolCommandSize;
        data = aligned(exportCommand + exportCommandSize, codeAlignment);
        relocations = data;
        for (const auto& section : sections) {
            relocations = aligned(relocations + section.data.size(), dataAlignment);
        }
        symbols = relocations;
        for (const auto& section : sections) symbols += relocationSize * section.relocations.size();
        names = symbols + symbolSize * symbolList.size();
        end = names + 1;
        for (const auto& symbol : symbolList) end += symbol.name.size() + 2;
    }
};

/// Little-endian numbers and texts, at places in a zeroed image.
struct Bytes {
    std::span<std::uint8_t> image;

    template <class Number>
    constexpr void number(std::size_t at, Number value) const {
        for (std::size_t i = 0; i < sizeof value; ++i) image[at + i] = std::uint8_t(value >> 8 * i);
    }
    constexpr void u32(std::size_t at, std::uint64_t value) const {
        number(at, std::uint32_t(value));
    }
    constexpr void u64(std::size_t at, std::uint64_t value) const { number(at, value); }
    constexpr void text(std::size_t at, std::string_view value) const {
        for (std::size_t i = 0; i < value.size(); ++i) image[at + i] = std::uint8_t(value[i]);
    }
    /// Begins a command and answers its place.
    constexpr void command(std::size_t at, std::uint32_t code, std::size_t size) const {
        u32(at, code);
        u32(at + 4, size);
    }
};

constexpr void writeSections(Bytes out, const Layout& layout, std::span<const Section> sections) {
    out.command(headerSize, 25, sectionCommandSize + sectionHeaderSize * sections.size());
    out.u32(headerSize + 64, sections.size());
    auto header = headerSize + sectionCommandSize;
    auto place = layout.data, relocation = layout.relocations;
    for (const auto& section : sections) {
        out.text(header, section.name.substr(0, nameSize));
        out.text(header + nameSize, section.segment.substr(0, nameSize));
        out.u64(header + 32, place - layout.data);
        out.u64(header + 40, section.data.size() + section.zeroBytes);
        out.u32(header + 48, place);
        for (std::size_t i = 0; i < section.data.size(); ++i)
            out.image[place + i] = section.data[i];
        if (!section.relocations.empty()) out.u32(header + 56, relocation);
        out.u32(header + 60, section.relocations.size());
        for (const auto& entry : section.relocations) {
            out.u64(relocation, entry.raw());
            relocation += relocationSize;
        }
        header += sectionHeaderSize;
        place = aligned(place + section.data.size(), dataAlignment);
    }
}

/// Those that a linker may use come first.
constexpr void writeSymbols(Bytes out, const Layout& layout, std::span<const Symbol> symbols) {
    out.command(layout.symbolCommand, 2, symbolCommandSize);
    out.u32(layout.symbolCommand + 8, layout.symbols);
    out.u32(layout.symbolCommand + 12, symbols.size());
    out.u32(layout.symbolCommand + 16, layout.names);
    out.u32(layout.symbolCommand + 20, layout.end - layout.names);

    std::size_t linkable = 0, entry = layout.symbols, name = layout.names + 1;
    for (const auto& symbol : symbols) {
        linkable += symbol.isLinkable;
        out.u32(entry, name - layout.names);
        out.image[entry + 4] = std::uint8_t(symbol.type);
        out.image[entry + 5] = symbol.section;
        out.u64(entry + 8, symbol.address);
        out.text(name, "_");
        out.text(name + 1, symbol.name);
        entry += symbolSize;
        name += symbol.name.size() + 2;
    }
    out.command(layout.exportCommand, 11, exportCommandSize);
    out.u32(layout.exportCommand + 20, linkable);
}

constexpr void writeImage(std::span<std::uint8_t> image, std::span<const Section> sections,
                          std::span<const Symbol> symbols) {
    const Bytes out{image};
    const Layout layout(sections, symbols);
    out.u32(0, magic);
    out.u32(16, commandCount);
    writeSections(out, layout, sections);
    writeSymbols(out, layout, symbols);
}

// ---- The fixed image

constexpr std::uint8_t hexDigit(char digit) {
    return std::uint8_t(digit <= '9' ? digit - '0' : digit - 'a' + 10);
}
template <std::size_t Size>
constexpr auto fromHex(const char (&text)[Size]) {
    std::array<std::uint8_t, Size / 2> bytes{};
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        bytes[i] = std::uint8_t(hexDigit(text[2 * i]) << 4 | hexDigit(text[2 * i + 1]));
    }
    return bytes;
}

constexpr auto standInNumber = ReplyImage::entryOffset + offsetof(gpu::StandInMark, number);
constexpr auto standInKeyState = ReplyImage::entryOffset + offsetof(gpu::StandInMark, keyState);

constexpr auto idleCode = [] {
    std::array<std::uint8_t, 128> code{};
    Bytes{code}.u32(ReplyImage::entryOffset, gpu::StandInMark().marker);
    return code;
}();

/// {0: {0: 4, 2: [], 9: 8, 10: [{0: 0, 2: 0}], 13: []}, 2: {2: []}}: four registers, and one
/// driver argument in eight bytes.
constexpr auto idleProgram = fromHex(
    "1000000000000a000c000400000008000a0000002c00000078000000000000002000180004000000"
    "08000000000000000000000000000c00100000000000140020000000040000001000000008000000"
    "0c0000002800000000000000010000001000000000000a000c000400000008000a00000000000000"
    "00000000000000000000000000000a0008000000000004000a000000040000000000000000000000");

/// {0: {6: 64}, 1: {6: {0: 0}, 9: []}}: the entry.
constexpr auto idleLoadInformation = fromHex(
    "100000000000000008000c0004000800080000001c00000038000000000012000800000000000000"
    "0000000000000400120000004000000018000c000000000000000000000000000400000000000800"
    "18000000140000001800000000000000000006000500040006000000000000000000000000000000");

/// {0: {0: 0}}
constexpr auto idleArchitecture =
    fromHex("10000000000000000000060008000400060000000c00000000000600080004000600000000000000");

constexpr Section idleSections[] = {
    {"__text", "__TEXT", idleCode},
    {"__metadata", "__GPU_METADATA", idleProgram},
    {"__metadata", "__GPU_LD_MD", idleLoadInformation},
    {"__metadata", "__GPU_ARCH_LD_MD", idleArchitecture},
};
constexpr Symbol idleSymbols[] = {{"corvic.main", ReplyImage::entryOffset}};
constexpr Layout idleLayout(idleSections, idleSymbols);

constexpr auto fixedImage = [] {
    std::array<std::uint8_t, idleLayout.end> image{};
    writeImage(image, idleSections, idleSymbols);
    return image;
}();
static_assert(fixedImage.size() == 1054);

}  // namespace

Ref<Data> fixedReplyImage(std::uint32_t programNumber) {
    auto image = fixedImage;
    Bytes{image}.u32(idleLayout.data + standInNumber, programNumber);
    return Data::copy(image.data(), image.size());
}

// ---- Images built from tables

/// Writes one table and everything below it.
class TableWriter {
public:
    using Table = ReplyImage::Table;

    static std::vector<std::uint8_t> write(const Table& root) {
        TableWriter writer;
        writer._builder.ForceDefaults(true);
        writer._builder.Finish(writer.writeTable(root));
        const auto* bytes = writer._builder.GetBufferPointer();
        return {bytes, bytes + writer._builder.GetSize()};
    }

private:
    using Place = flatbuffers::Offset<void>;

    /// What a table refers to has to be written before it.
    flatbuffers::Offset<Table> writeTable(const Table& table) {
        std::map<unsigned, Place> places;
        for (const auto& [field, content] : table._fields) {
            places[field] =
                std::visit([&](const auto& value) { return writeApart(value); }, content);
        }
        const auto start = _builder.StartTable();
        for (const auto& [field, content] : table._fields) {
            const auto slot = flatbuffers::FieldIndexToOffset(flatbuffers::voffset_t(field));
            const auto place = places[field];
            std::visit(
                [&](const auto& value) {
                    if constexpr (std::is_arithmetic_v<std::decay_t<decltype(value)>>) {
                        _builder.AddElement(slot, value);
                    } else {
                        _builder.AddOffset(slot, place);
                    }
                },
                content);
        }
        return _builder.EndTable(start);
    }

    template <class Number>
    Place writeApart(const Number&) {
        return {};  // numbers lie in the table itself
    }
    Place writeApart(const std::string& text) { return _builder.CreateString(text).Union(); }
    template <class Number>
    Place writeApart(const std::vector<Number>& list) {
        return _builder.CreateVector(list).Union();
    }
    Place writeApart(const Table::Tables& content) {
        std::vector<flatbuffers::Offset<Table>> elements;
        for (const auto& table : content.tables) elements.push_back(writeTable(table));
        return content.isList ? _builder.CreateVector(elements).Union() : elements.front().Union();
    }

    flatbuffers::FlatBufferBuilder _builder;
};

ReplyImage::Table::Tables& ReplyImage::Table::tables(unsigned field, bool isList) {
    auto& content = _fields[field];
    auto* tables = std::get_if<Tables>(&content);
    if (!tables || tables->isList != isList) tables = &content.emplace<Tables>(Tables{isList, {}});
    return *tables;
}

ReplyImage::Table& ReplyImage::Table::table(unsigned field) {
    auto& only = tables(field, false).tables;
    return only.empty() ? only.emplace_back() : only.front();
}

ReplyImage::Table& ReplyImage::Table::append(unsigned field) {
    return tables(field, true).tables.emplace_back();
}

ReplyImage::Table& ReplyImage::Table::list(unsigned field) {
    tables(field, true);
    return *this;
}

const ReplyImage::SectionName ReplyImage::codeSection{"__TEXT", "__text"};
const ReplyImage::SectionName ReplyImage::commonSection{"__DATA", "__common"};

ReplyImage::ReplyImage() : _code(idleCode.begin(), idleCode.end()) {}

void ReplyImage::code(std::vector<std::uint8_t> bytes) { _code = std::move(bytes); }
std::uint64_t ReplyImage::addProgram(std::uint32_t programNumber) {
    constexpr std::size_t programBytes = 64;
    const auto start = (_code.size() + programBytes - 1) / programBytes * programBytes;
    _code.resize(start + programBytes);
    if (programNumber != 0) {
        const gpu::StandInMark mark{.number = programNumber};
        std::memcpy(&_code[start], &mark, sizeof mark);
    }
    return start;
}
void ReplyImage::standIn(std::uint32_t programNumber, std::uint32_t keyState) {
    platform::Bytes{_code}.u32(standInNumber, programNumber);
    platform::Bytes{_code}.u32(standInKeyState, keyState);
}

void ReplyImage::section(SectionName name, std::vector<std::uint8_t> bytes) {
    _sections.push_back({std::move(name), std::move(bytes)});
}

void ReplyImage::symbol(std::string name, std::uint64_t offset, bool exported,
                        SectionName section) {
    _symbols.push_back({std::move(name), offset, exported, std::move(section)});
}

void ReplyImage::relocate(Relocation relocation) { _relocations.push_back(std::move(relocation)); }

ReplyImage::Table& ReplyImage::metadata(std::string segment, std::string section) {
    const auto known = std::find_if(_metadata.begin(), _metadata.end(), [&](const auto& other) {
        return other.segment == segment && other.section == section;
    });
    if (known != _metadata.end()) return known->root;
    return _metadata.emplace_back(Metadata{std::move(segment), std::move(section), {}}).root;
}

ReplyImage::Table& ReplyImage::symbolMetadata(const std::string& name) {
    return _symbolMetadata[name + "@md"];
}

/// Numbers the sections and symbols of an image, then writes it.
class ImageBuilder {
public:
    explicit ImageBuilder(const ReplyImage& content) {
        add(ReplyImage::codeSection, content._code);
        for (const auto& section : content._sections) add(section.name, section.bytes);
        for (const auto& metadata : content._metadata) {
            add({metadata.segment, metadata.section}, TableWriter::write(metadata.root));
        }
        addSymbolMetadata(content);
        if (content._commonBytes) {
            add(ReplyImage::commonSection, {});
            _sections.back().zeroBytes = content._commonBytes;
        }
        for (const auto& symbol : content._symbols) {
            const auto section = number(symbol.section);
            _symbols.push_back({symbol.name, _addresses[section - 1] + symbol.offset, section,
                                symbol.exported ? SymbolType::exported : SymbolType::hidden});
        }
        std::stable_partition(_symbols.begin(), _symbols.end(),
                              [](const Symbol& symbol) { return symbol.isLinkable; });
        for (const auto& relocation : content._relocations) add(relocation);
    }

    Ref<Data> build() {
        for (std::size_t i = 0; i < _sections.size(); ++i) {
            _sections[i].relocations = _relocations[i];
        }
        std::vector<std::uint8_t> image(Layout(_sections, _symbols).end);
        writeImage(image, _sections, _symbols);
        return Data::copy(image.data(), image.size());
    }

private:
    using SectionName = ReplyImage::SectionName;

    void add(const SectionName& name, std::vector<std::uint8_t> bytes) {
        const auto& [ownName, data] = _contents.emplace_back(name, std::move(bytes));
        _sections.push_back({ownName.section, ownName.segment, data});
        _addresses.push_back(_end);
        _relocations.emplace_back();
        _end = aligned(_end + data.size(), dataAlignment);
    }

    void addSymbolMetadata(const ReplyImage& content) {
        if (content._symbolMetadata.empty()) return;
        std::vector<std::uint8_t> helpers;
        for (const auto& [name, table] : content._symbolMetadata) {
            _symbols.push_back({name, _end + helpers.size(), std::uint8_t(_sections.size() + 1),
                                SymbolType::hidden, false});
            const auto bytes = TableWriter::write(table);
            helpers.insert(helpers.end(), bytes.begin(), bytes.end());
            helpers.resize(aligned(helpers.size(), dataAlignment));
        }
        add({"__GPU_METADATA", "__helpers"}, std::move(helpers));
    }

    void add(const ReplyImage::Relocation& relocation) {
        using Entry = Zarn::RelocationEntry;
        Entry entry;
        entry.set<Entry::Address>(relocation.address)
            .set<Entry::PCRelative>(relocation.pcRelative)
            .set<Entry::Type>(relocation.type);
        if (const auto* section = std::get_if<SectionName>(&relocation.target)) {
            entry.set<Entry::Target>(number(*section));
        } else {
            entry.set<Entry::Target>(symbolNumber(std::get<std::string>(relocation.target)))
                .set<Entry::TargetIsSymbol>();
        }
        _relocations[number(relocation.section) - 1].push_back(entry);
    }

    /// From 1; the code for a section that is not there.
    std::uint8_t number(const SectionName& name) const {
        std::uint8_t number = 1;
        for (const auto& [known, bytes] : _contents) {
            if (known == name) return number;
            ++number;
        }
        return 1;
    }
    /// From 0. A symbol that nobody has defined here is one of another image.
    std::size_t symbolNumber(const std::string& name) {
        const auto known = std::find_if(_symbols.begin(), _symbols.end(),
                                        [&](const Symbol& symbol) { return symbol.name == name; });
        const auto number = std::size_t(known - _symbols.begin());
        if (known == _symbols.end()) {
            _symbols.push_back({name, 0, 0, SymbolType::undefined, false});
        }
        return number;
    }

    std::list<std::pair<SectionName, std::vector<std::uint8_t>>> _contents;
    std::vector<Section> _sections;
    std::vector<std::size_t> _addresses;
    std::size_t _end = 0;
    std::vector<Symbol> _symbols;  ///< refer to the names of the content
    std::vector<std::vector<Zarn::RelocationEntry>> _relocations;
};

Ref<Data> ReplyImage::build() const { return ImageBuilder(*this).build(); }

Ref<Data> writeTable(const ReplyImage::Table& root) {
    const auto bytes = TableWriter::write(root);
    return Data::copy(bytes.data(), bytes.size());
}

}  // namespace platform
