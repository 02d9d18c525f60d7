/// Samples of running programs: the records in which the counter service delivers them, the older
/// format that profiling tools read, and the list from which these know which program it was.
#pragma once

#include <cstddef>
#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

/// The sample's own words follow.
struct CounterServiceRecord {
    std::uint64_t timestamp = 0;
    std::uint32_t gpuCycles = 0;
    std::uint32_t at12 = 0;
    std::uint64_t sampleType = 0;
    std::uint32_t encoderIdentifier = 0;
    std::uint32_t at28 = 0;
};
static_assert(sizeof(CounterServiceRecord) == 32);
static_assert(offsetof(CounterServiceRecord, encoderIdentifier) == 24);

struct LegacySampleWord : Word<LegacySampleWord, std::uint64_t> {
    struct Kind : Constant<0, 2, 3> {};
    struct PayloadWords : Field<6, 8> {};  ///< of 64 bits, cut to 8 bits for long samples
    struct Ones : Constant<14, 34, (1ull << 34) - 1> {};
    struct Mark : Constant<48, 16, 0xFEED> {};
    using Fields = FieldList<Kind, PayloadWords, Ones, Mark>;

    bool hasMark() const { return get<Mark>() == 0xFEED; }
};

/// The sample's own words follow.
struct LegacySample {
    static constexpr std::uint32_t unknownEncoder = 0xFFFFFFFF;

    LegacySampleWord word;
    std::uint64_t timestamp = 0;
    std::uint32_t gpuCycles = 0;
    std::uint32_t encoderIdentifier = unknownEncoder;
    std::uint64_t reserved = 0;
};
static_assert(sizeof(LegacySample) == 32);
static_assert(offsetof(LegacySample, encoderIdentifier) == 20);

enum class ProgramInfoKind : std::uint8_t {
    vertex = 1,
    fragment = 2,
    kernel = 3,  ///< of tiles, too
    backgroundObject = 100,
    endOfTile = 101,
    fastClear = 102,
};

struct ProgramInfoWord : Word<ProgramInfoWord> {
    struct Kind : Field<0, 8> {};
    struct Number : Field<8, 24> {};
    using Fields = FieldList<Kind, Number>;
};

/// A program that has run. Its encoder and its command have a number each: the encoder's is in the
/// word while there is a sample buffer, else it is the command's.
struct ProgramInfo {
    static constexpr std::uint32_t wholePass = 0xFFFFFFFF;  ///< in place of a command

    ProgramInfoWord word;
    std::uint32_t number = 0;
    std::uint64_t start = 0, end = 0;  ///< of its code
};
static_assert(sizeof(ProgramInfo) == 24);

}  // namespace Zarn
