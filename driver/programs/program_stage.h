/// The stage that a program is for, as far as its arguments depend on it: the tables that they come
/// from, and what the driver tells the program. Every kind of variant has one.
#pragma once

#include <cstdint>
#include <span>

#include "driver/programs/argument_layouts.h"
#include "driver/programs/program_type.h"

namespace Zarn {

/// A value that compilers ask for by kind: so many words, `stride` × number of the resource +
/// offset into an array, in words of 4 bytes.
struct ValueSource {
    std::uint8_t kind;
    DriverArgumentOffset::SectionType section;
    std::uint8_t stride;
    std::uint16_t offset;
    std::uint16_t words;
    /// The offset among the arguments of an indirect command; 0: they do not have it, so it stands
    /// in the table of the pass.
    std::uint16_t inCommand = 0;
    /// Instead of the offsets, for numbers that lie in no order; none of a number that is not
    /// there.
    std::span<const std::uint8_t> offsets = {}, offsetsInCommand = {};
    std::uint8_t step = 1;  ///< from one of the words to the next
};

struct ProgramStage {
    /// Of the application and of the driver.
    static constexpr std::uint32_t bufferSlots = 70;

    ProgramType type;
    const ArgumentTableLayout& layout;
    const ArgumentStage& arguments;
    std::span<const ValueSource> values;

    constexpr bool has(DriverArgumentOffset argument) const {
        using Argument = DriverArgumentOffset;
        const auto section = Argument::SectionType(argument.get<Argument::Section>());
        return argument.get<Argument::Offset>() < arguments.words(section);
    }
    constexpr bool hasBuffer(std::uint32_t bindPoint) const {
        return bindPoint < bufferSlots && has(layout.argumentOffsetForBindIndex(bindPoint));
    }
};

}  // namespace Zarn
