/// Where the arguments of a program lie while its launch is written: the program's own table, with
/// what the application bound, and the driver's. Each kind of program has its layout; the numbers
/// are those that compilers and encoders agree on.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "driver/hardware/word.h"
#include "driver/programs/program_type.h"

namespace Zarn {

/// Names an argument: which array of a stage's tables it stands in, and where. Offsets count words
/// of 8 bytes, or of 4 where a plan gathers values.
struct DriverArgumentOffset : Word<DriverArgumentOffset> {
    enum SectionType : std::uint32_t {
        driver,   ///< the table that the driver fills for each launch
        program,  ///< the addresses of the application's buffers
        textures,
        samplers,
        attributeStrides,
        secondBuffers,
        bufferBounds,
    };
    struct Section : Field<29, 3> {};
    struct Offset : Field<0, 29> {};
    using Fields = FieldList<Section, Offset>;

    static constexpr DriverArgumentOffset of(SectionType section, std::uint32_t offset) {
        return DriverArgumentOffset{}.set<Section>(section).set<Offset>(offset);
    }
    /// For layouts that have no such argument.
    static constexpr DriverArgumentOffset none() { return of(driver, 0x1FFFFFFF); }
};

/// Buffer slots below 64, as a mask.
constexpr std::uint64_t slots(std::initializer_list<unsigned> numbers) {
    std::uint64_t mask = 0;
    for (const auto number : numbers) mask |= std::uint64_t(1) << number;
    return mask;
}

struct ArgumentTableLayout {
    using Argument = DriverArgumentOffset;

    ProgramVariantType variant;

    /// User programs find the application's 31 buffers in their own table, and everything else at a
    /// distance from its bind index in the driver's.
    bool isUser = false;
    std::int32_t driverDistance = 0;

    /// Other programs: one argument for all bind indices, or counted from it on; and exceptions.
    Argument usual{};
    bool counts = false;
    struct Exception {
        std::uint32_t bindIndex = ~0u;
        Argument argument{};
    };
    using Exceptions = std::array<Exception, 3>;
    Exceptions exceptions{};

    /// The arguments with the addresses of the two tables of image states.
    std::array<Argument, 2> tableBaseArgumentOffsets{};

    // Buffer slots that are in use when a texture or a sampler comes out of an argument buffer, and
    // those that do not count when they are bound.
    std::uint64_t indirectTextureBufferBits = 0, indirectSamplerBufferBits = 0;
    std::uint64_t unrecordedBufferSlots = 0;

    /// The argument with the address of the table that a bind index names.
    constexpr Argument argumentOffsetForBindIndex(std::uint32_t bindIndex) const {
        constexpr std::uint32_t applicationBuffers = 31;
        if (isUser) {
            return bindIndex < applicationBuffers
                       ? Argument::of(Argument::program, bindIndex)
                       : Argument::of(Argument::driver, bindIndex + std::uint32_t(driverDistance));
        }
        for (const auto& exception : exceptions) {
            if (exception.bindIndex == bindIndex) return exception.argument;
        }
        return counts ? Argument::fromRaw(usual.raw() + bindIndex) : usual;
    }
};

namespace ArgumentTables {

using Layout = ArgumentTableLayout;
using Argument = DriverArgumentOffset;
constexpr Argument ofDriver(std::uint32_t offset) { return Argument::of(Argument::driver, offset); }
constexpr Argument ofProgram(std::uint32_t offset) {
    return Argument::of(Argument::program, offset);
}

/// `slotDistance`: how much lower than in other stages the driver's slots are.
constexpr Layout user(ProgramVariantType variant, std::int32_t driverDistance,
                      std::uint32_t firstTable, unsigned slotDistance = 0) {
    Layout layout{variant};
    layout.isUser = true;
    layout.driverDistance = driverDistance;
    layout.tableBaseArgumentOffsets = {ofDriver(firstTable), ofDriver(firstTable + 1)};
    layout.indirectTextureBufferBits = slots({47, 48, 52}) >> slotDistance;
    layout.indirectSamplerBufferBits = slots({52}) >> slotDistance;
    layout.unrecordedBufferSlots = slots({49, 50, 53}) >> slotDistance;
    return layout;
}

/// `samplers`: slot of the table through which indirect textures and samplers are reached.
constexpr Layout internal(ProgramVariantType variant, Argument usual, unsigned samplers = 0,
                          std::uint64_t unrecorded = 0, Layout::Exceptions exceptions = {}) {
    Layout layout{variant};
    layout.usual = usual;
    layout.exceptions = exceptions;
    layout.tableBaseArgumentOffsets = {usual, usual};
    layout.indirectTextureBufferBits = slots({0, samplers});
    layout.indirectSamplerBufferBits = slots({samplers});
    layout.unrecordedBufferSlots = unrecorded;
    return layout;
}
constexpr Layout counting(Layout layout) {
    layout.counts = true;
    return layout;
}

using enum ProgramVariantType;
inline constexpr Layout userVertexLayout = user(userVertex, -26, 0x15);
inline constexpr Layout userObjectLayout = user(userObject, -26, 0x15);
inline constexpr Layout userMeshLayout = user(userMesh, -26, 0x15);
inline constexpr Layout userFragmentLayout = user(userFragment, -25, 0x16);
inline constexpr Layout userComputeLayout = user(userCompute, 0x80, 0xAA, 5);

inline constexpr Layout passthroughVertexLayout = internal(passthroughVertex, ofProgram(0));
inline constexpr Layout endOfTileLayout = internal(endOfTile, Argument::none());
inline constexpr Layout tileDispatchVertexLayout = internal(tileDispatchVertex, Argument::none());
inline constexpr Layout clearVisibilityLayout = internal(clearVisibilityVertex, ofDriver(0));
inline constexpr Layout dummyFeedbackLayout = internal(dummyFeedbackFragment, ofDriver(0));
inline constexpr Layout blitFastClearVertexLayout =
    counting(internal(blitFastClearVertex, ofProgram(0), 52));
inline constexpr Layout backgroundObjectLayout =
    internal(backgroundObject, ofProgram(0x4C), 52, slots({49, 50, 53}),
             {{{49, ofProgram(0x4B)}, {62, ofDriver(0)}}});
inline constexpr Layout blitFragmentLayout =
    internal(blitFragment, ofProgram(7), 52, slots({49, 50, 53}),
             {{{49, ofProgram(0x0B)}, {50, ofProgram(0x0C)}, {53, ofProgram(0x0D)}}});
inline constexpr Layout blitVertexLayout =
    internal(blitVertex, Argument::none(), 52, slots({49, 50, 53}),
             {{{49, ofProgram(6)}, {53, ofProgram(7)}}});
inline constexpr Layout blitComputeLayout =
    counting(internal(blitCompute, ofProgram(0x0D), 47, slots({44, 45, 48}),
                      {{{44, ofProgram(0x11)}, {45, ofProgram(0x12)}, {48, ofProgram(0x13)}}}));

}  // namespace ArgumentTables

/// The textures or samplers of a table, in words of 8 bytes. The state of a texture has three; that
/// of a sampler is followed by its border colour.
struct StateRecords {
    std::uint32_t count = 0, words = 0;
    std::uint32_t readState = 0, writtenState = 0;  ///< where they stand in a record

    constexpr std::uint32_t allWords() const { return count * words; }
};

/// What differs between the stages when arguments are gathered.
struct ArgumentStage {
    std::uint32_t driverWords;  ///< of 8 bytes, in the driver's table
    /// Where the table has the values of local buffers, in words of 4 bytes; 0: it has none.
    std::uint32_t localBuffers = 0;

    // The program's own table: an application's, unless a stage says otherwise.
    std::uint32_t programWords = 31;
    StateRecords textures = {128, 14, 8, 11}, samplers = {16, 4, 1, 1};
    bool describesResources = true;  ///< the records have more than states

    /// Words of 8 bytes that an array has.
    constexpr std::uint32_t words(DriverArgumentOffset::SectionType section) const {
        switch (section) {
            case DriverArgumentOffset::driver:
                return driverWords;
            case DriverArgumentOffset::program:
                return programWords;
            case DriverArgumentOffset::textures:
                return textures.allWords();
            case DriverArgumentOffset::samplers:
                return samplers.allWords();
            default:
                return 31;
        }
    }
};

inline constexpr ArgumentStage vertexArguments{94};
inline constexpr ArgumentStage fragmentArguments{243, 184};
inline constexpr ArgumentStage tileArguments{233, 168};
inline constexpr ArgumentStage computeArguments{272, 474};
inline constexpr ArgumentStage blitComputeArguments{16};
inline constexpr ArgumentStage blitFragmentArguments{8};
inline constexpr ArgumentStage blitVertexArguments{6, 0, 8};
/// The tables of tile_program_arguments.h. Textures are the images that the one of background
/// objects begins with; its sampler is the only one.
inline constexpr ArgumentStage backgroundObjectArguments{55,           0,    77, {8, 3, 0, 0},
                                                         {1, 3, 0, 0}, false};
inline constexpr ArgumentStage endOfTileArguments{285, 0, 0, {}, {}, false};

}  // namespace Zarn
