/// Writes the images with which the compiler service answers: object files that hold code, symbols
/// and metadata tables. The one place on this side of the border that knows their format.
#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/runtime/object.h"
#include "platform/runtime/value.h"

namespace platform {

class ReplyImage {
public:
    /// A table of numbered fields. What is set is written, whatever its value: readers tell an
    /// absent field from a 0.
    class Table {
    public:
        Table& set(unsigned field, std::uint8_t value) { return put(field, value); }
        Table& set(unsigned field, std::uint32_t value) { return put(field, value); }
        Table& set(unsigned field, std::uint64_t value) { return put(field, value); }
        Table& set(unsigned field, bool value) { return put(field, std::uint8_t(value)); }
        Table& set(unsigned field, std::string text) { return put(field, std::move(text)); }
        Table& set(unsigned field, const char* text) { return put(field, std::string(text)); }
        Table& set(unsigned field, std::vector<std::uint8_t> list) {
            return put(field, std::move(list));
        }
        Table& set(unsigned field, std::vector<std::uint32_t> list) {
            return put(field, std::move(list));
        }
        Table& set(unsigned field, std::vector<std::uint64_t> list) {
            return put(field, std::move(list));
        }

        /// The table in a field; made when it is not there yet.
        Table& table(unsigned field);
        /// A new table at the end of the list in a field.
        Table& append(unsigned field);
        /// The list of tables in a field, which may stay empty.
        Table& list(unsigned field);

    private:
        friend class TableWriter;
        struct Tables {
            bool isList = false;  ///< else it is the one table of the field
            std::list<Table> tables;
        };
        using Content = std::variant<std::uint8_t, std::uint32_t, std::uint64_t, std::string,
                                     std::vector<std::uint8_t>, std::vector<std::uint32_t>,
                                     std::vector<std::uint64_t>, Tables>;

        template <class T>
        Table& put(unsigned field, T value) {
            _fields[field] = std::move(value);
            return *this;
        }
        Tables& tables(unsigned field, bool isList);

        std::map<unsigned, Content> _fields;
    };

    /// Where the code of every image begins; what lies before it is the driver's to overwrite.
    static constexpr std::uint64_t entryOffset = 64;

    struct SectionName {
        std::string_view segment, section;
        friend bool operator==(const SectionName&, const SectionName&) = default;
    };
    static const SectionName codeSection, commonSection;

    ReplyImage();

    /// The bytes of "__TEXT"; at first, those of a program that does nothing.
    void code(std::vector<std::uint8_t> bytes);
    /// A second program behind the first; 0: nobody stands in for it. Answers where it begins.
    std::uint64_t addProgram(std::uint32_t programNumber = 0);
    /// The number of the closure that plays that program on the CPU.
    void standIn(std::uint32_t programNumber, std::uint32_t keyState = 0);
    void section(SectionName name, std::vector<std::uint8_t> bytes);
    /// Data that begin as zeros and take no room in the image.
    void commonData(std::uint64_t bytes) { _commonBytes = bytes; }

    /// Names a place in a section. Other images can refer to an exported name.
    void symbol(std::string name, std::uint64_t offset, bool exported = true,
                SectionName section = codeSection);
    /// A place that holds an address: of a symbol, in this image or another, or of a section.
    struct Relocation {
        std::uint32_t address = 0;
        std::uint8_t type = 0;
        std::variant<std::string, SectionName> target;
        bool pcRelative = false;
        SectionName section = codeSection;  ///< that has the place
    };
    void relocate(Relocation relocation);

    /// The root table of a metadata section.
    Table& metadata(std::string segment, std::string section = "__metadata");
    /// The metadata table of a symbol, found as "NAME@md".
    Table& symbolMetadata(const std::string& name);

    Ref<Data> build() const;

private:
    struct NamedPlace {
        std::string name;
        std::uint64_t offset;
        bool exported;
        SectionName section;
    };
    struct Bytes {
        SectionName name;
        std::vector<std::uint8_t> bytes;
    };
    struct Metadata {
        std::string segment, section;
        Table root;
    };
    friend class ImageBuilder;

    std::vector<std::uint8_t> _code;
    std::vector<Bytes> _sections;
    std::uint64_t _commonBytes = 0;
    std::vector<NamedPlace> _symbols;
    std::vector<Relocation> _relocations;
    std::list<Metadata> _metadata;  ///< in the order in which they were asked for
    std::map<std::string, Table> _symbolMetadata;
};

/// A root table by itself.
Ref<Data> writeTable(const ReplyImage::Table& root);

/// The image of a program that does nothing, with the number of its stand-in on the CPU.
Ref<Data> fixedReplyImage(std::uint32_t programNumber = 0);

}  // namespace platform
