/// The argument block of a program, which encoders fill for every launch: what stands in it, and
/// from where in the stage's argument tables each word is gathered. Planned once for each variant.
///
///     words        what was bound to the program's own slots, 8 bytes each
///     states       of textures and samplers that it reaches by number
///     values       of the driver, 4 bytes each
///     globals      what linked functions bind
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "driver/common/slot_mask.h"
#include "driver/programs/argument_layouts.h"
#include "driver/programs/compiled_program.h"

namespace Zarn {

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
    /// `wordBytes`: 8 or 4.
    SegmentedArgumentGatherer(std::span<const DriverArgumentOffset> entries,
                              const ArgumentStage& stage, unsigned wordBytes);

    std::uint32_t size() const { return std::uint32_t(_indices.size()); }
    /// For tables whose arrays lie in a fixed order: where each word stands in the whole table.
    const std::vector<std::uint32_t>& indices() const { return _indices; }
    /// For tables whose arrays lie anywhere.
    const std::vector<Run>& runs() const { return _runs; }

private:
    std::vector<std::uint32_t> _indices;
    std::vector<Run> _runs;
};

/// A value that compilers ask for by kind: so many words, `stride` × number of the resource +
/// offset into an array, in words of 4 bytes.
struct ValueSource {
    std::uint8_t kind;
    DriverArgumentOffset::SectionType section;
    std::uint8_t stride;
    std::uint16_t offset;
    std::uint8_t words;
};

class ProgramArguments {
public:
    /// None when the program asks for something outside the tables. `stageValues` go before those
    /// that all stages have.
    static std::optional<ProgramArguments> make(const ArgumentStage& stage,
                                                const CompiledProgram& program,
                                                std::span<const ValueSource> stageValues);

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
    const GlobalMasks& globalMasks() const { return _globalMasks; }
    /// Of a sampler's state: with a border colour of its own it takes three.
    std::uint32_t samplerWords() const { return _customBorderColors ? 3 : 1; }
    /// Linked functions bind these too.
    void bindGlobally(const GlobalMasks& masks);

    // ---- What the application's bindings are used for

    SlotMask usedBuffers, usedTextures, texturesWritten;

private:
    class Planner;
    explicit ProgramArguments(const ArgumentStage& stage) : _stage(stage) {}
    void placeGlobals();

    const ArgumentStage& _stage;
    GlobalMasks _globalMasks;
    bool _customBorderColors = false;
};

}  // namespace Zarn
