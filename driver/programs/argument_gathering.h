/// The argument block of a program, which encoders fill for every launch: what stands in it, and
/// from where in the stage's argument tables each word is gathered. Planned once for each variant.
///
///     words        what was bound to the program's own slots, 8 bytes each
///     states       of textures and samplers that it reaches by number
///     values       of the driver, 4 bytes each
///     globals      what linked functions bind
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <vector>

#include "driver/common/slot_mask.h"
#include "driver/programs/argument_layouts.h"
#include "driver/programs/argument_uses.h"
#include "driver/programs/compiled_program.h"

namespace Zarn {

/// Where the arrays of a stage's tables lie while a launch is written. Programs may want more than
/// an application's table has; that reads as 0.
struct ArgumentSources {
    using SectionType = DriverArgumentOffset::SectionType;
    struct Array {
        Array() = default;
        Array(const void* start, std::uint32_t bytes) : start(start), bytes(bytes) {}
        // One member after the other: both at once would have to wait until each is written.
        Array(const Array& other) : start(other.start), bytes(other.bytes) {}
        Array& operator=(const Array&) = default;

        const void* start = nullptr;
        std::uint32_t bytes = 0;
    };
    std::array<Array, 7> arrays;

    template <class Word>
    Word word(SectionType section, std::uint32_t offset) const {
        const auto& array = arrays[section];
        return offset < array.bytes / sizeof(Word) ? static_cast<const Word*>(array.start)[offset]
                                                   : Word{};
    }
};

/// An argument table that takes the place of everything that was bound to an encoder: the one of
/// version 4, or what a kernel of the driver gets. It is read at each dispatch.
struct BoundArguments {
    ArgumentSources sources;
    const SlotMask* compressedTextures = nullptr;  ///< none: no table
};

/// From where to gather words that follow each other in the block.
class SegmentedArgumentGatherer {
public:
    using SectionType = DriverArgumentOffset::SectionType;
    /// Words of one array.
    struct Run {
        SectionType section;
        std::vector<std::uint32_t> offsets;
    };

    SegmentedArgumentGatherer() = default;
    explicit SegmentedArgumentGatherer(std::span<const DriverArgumentOffset> entries);

    std::uint32_t size() const { return _size; }
    const std::vector<Run>& runs() const { return _runs; }

    /// `Word` has 8 or 4 bytes, as offsets count them.
    template <class Word>
    void gather(std::uint8_t* destination, const ArgumentSources& sources) const {
        for (const auto& [section, offsets] : _runs) {
            for (const auto offset : offsets) {
                const auto word = sources.word<Word>(section, offset);
                std::memcpy(destination, &word, sizeof word);
                destination += sizeof word;
            }
        }
    }

private:
    std::vector<Run> _runs;
    std::uint32_t _size = 0;
};

/// Where programs that run from indirect command buffers find their values, word by word.
std::vector<WordSource> executeIndirectValues(const ProgramBindingsAndDMAList& bindings,
                                              const ProgramStage& stage);

class ProgramArguments : public ArgumentUses {
public:
    /// None when the program asks for values outside the tables, or when its block is larger than
    /// any that encoders have room for.
    static std::optional<ProgramArguments> make(const ProgramStage& stage,
                                                const CompiledProgram& program);

    // ---- Offsets in the block, in bytes

    std::uint32_t size = 0;
    std::uint32_t readTextures = 0, writtenTextures = 0, samplers = 0;  ///< states
    std::uint32_t values = 0, globalSamplers = 0, globals = 0;

    // ---- What to write

    SegmentedArgumentGatherer words;
    /// Bits that belong into words of 4 bytes beside an address.
    struct HighBits {
        std::uint32_t word, bits;
    };
    std::vector<HighBits> highBits;

    // States, as words of the arrays of textures and samplers. A texture has three words.
    std::vector<std::uint32_t> textureStates, samplerStates;

    SegmentedArgumentGatherer valueWords;

    /// Addresses of the buffers up to the highest that linked functions use, then the other words.
    struct GlobalBindings {
        std::uint32_t buffers = 0;
        std::vector<std::uint32_t> samplerStates;
        SegmentedArgumentGatherer words;
    } globalBindings;
    /// Of a sampler's state: with a border colour of its own it takes three.
    std::uint32_t samplerWords() const { return _customBorderColors ? 3 : 1; }
    /// Linked functions bind these too. `writes`: what they write.
    void bindGlobally(const GlobalMasks& masks, const MemoryWrites& writes);

private:
    class Planner;
    ProgramArguments(const ArgumentStage& stage, const ArgumentUses& uses)
        : ArgumentUses(uses), _stage(stage) {}
    void placeGlobals();

    const ArgumentStage& _stage;
    GlobalMasks _globalMasks;
    bool _customBorderColors = false;
};

}  // namespace Zarn
