/// Instructions of state-load programs. Such a program runs before every program of a shader core:
/// it fetches the textures, samplers and constants that the program finds in its registers, says
/// how much memory the program needs, and starts it.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

/// Loads the state of up to 64 images or samplers.
struct StateLoad : Word<StateLoad, std::uint64_t> {
    enum : std::uint64_t { images = 0xDD, samplers = 0x9D };
    struct Kind : Field<0, 8> {};
    struct FirstRegister : Field<8, 8> {};
    struct Count : Field<20, 6> {};  ///< 64 is written as 0
    struct Address : Field<26, 38, 2> {};
    using Fields = FieldList<Kind, FirstRegister, Count, Address>;
};

/// What an address adds to a load that was written without it.
constexpr std::uint64_t stateLoadAddress(std::uint64_t address) {
    return StateLoad{}.set<StateLoad::Address>(address).raw();
}

/// Loads half of an address; two of them follow each other.
struct AddressHalfLoad : Word<AddressHalfLoad, std::uint64_t> {
    struct Instruction : Field<0, 20> {};
    struct Mark : Constant<20, 4, 2> {};
    struct Half : Field<24, 32> {};
    using Fields = FieldList<Instruction, Mark, Half>;
};

/// Loads one constant through a register that holds its base. Register, base and word number are
/// cut into pieces; each piece takes the whole number and keeps its part.
struct IndirectUniformLoad : Word<IndirectUniformLoad, std::uint64_t> {
    struct Mark0 : Constant<0, 11, 0x105> {};
    struct RegisterLow : Field<11, 5> {};
    struct BaseLow : Field<17, 3> {};
    struct WordLow : Field<20, 4> {};
    struct Mark1 : Constant<24, 8, 0x4B> {};
    struct WordMiddle : Field<32, 4, 4> {};
    struct BaseHigh : Field<36, 4, 3> {};
    struct RegisterHigh : Field<40, 2, 5> {};
    struct Mark2 : Constant<42, 14, 0x4A4> {};
    struct WordHigh : Field<56, 8, 8> {};
    using Fields = FieldList<Mark0, RegisterLow, BaseLow, WordLow, Mark1, WordMiddle, BaseHigh,
                             RegisterHigh, Mark2, WordHigh>;
};

/// Starts the program.
struct ProgramSize : Word<ProgramSize, std::uint16_t> {
    struct Mark : Constant<0, 10, 0x0D> {};
    struct Blocks : Field<10, 2> {};  ///< of 64 bytes; 3 for all larger programs
    using Fields = FieldList<Mark, Blocks>;
};
struct ProgramTemporaries : Word<ProgramTemporaries, std::uint16_t> {
    struct Mark : Constant<0, 8, 0x8D> {};
    struct Granules : Field<8, 5> {};  ///< of 4 registers; 0 stands for 32
    using Fields = FieldList<Mark, Granules>;
};
struct ProgramSpill : Word<ProgramSpill, std::uint16_t> {
    struct Kept : Field<0, 2> {};
    struct SizeClass : Field<2, 4> {};
    struct Mark : Constant<8, 1, 1> {};
    using Fields = FieldList<Kept, SizeClass, Mark>;
};
struct LoadShaderHeader {
    ProgramSize size;
    std::uint16_t addressLow = 0, addressHigh = 0;  ///< below 4 GiB, at a multiple of 64
    ProgramTemporaries temporaries;
    ProgramSpill spill;
};
static_assert(sizeof(LoadShaderHeader) == 10);

/// Memory of a core that the program's threadgroups or tiles use.
struct LocalMemoryShape : Word<LocalMemoryShape, std::uint16_t> {
    static constexpr std::uint64_t noImage = 36;
    struct Mark : Constant<0, 8, 0x4D> {};
    struct Used : Flag<8> {};
    struct Shape : Field<10, 6> {};
    using Fields = FieldList<Mark, Used, Shape>;
};
struct LocalMemorySize : Word<LocalMemorySize, std::uint16_t> {
    struct SamplesCode : Field<0, 2> {};
    struct SampleSizePlusOne : Field<4, 4, 1> {};
    struct Granules : Field<8, 8, 8> {};  ///< of 256 bytes
    using Fields = FieldList<SamplesCode, SampleSizePlusOne, Granules>;
};
struct LocalMemoryWords {
    LocalMemoryShape shape;
    LocalMemorySize size;
};
static_assert(sizeof(LocalMemoryWords) == 4);

/// Behind the header of fragment programs, and wherever it is not 0.
struct StateLoadTail : Word<StateLoadTail> {
    struct Mark : Constant<0, 8, 0x58> {};
    struct Value : Field<8, 10> {};
    using Fields = FieldList<Mark, Value>;
};

/// The last instruction; one variant of it goes on elsewhere.
inline constexpr std::uint16_t stateLoadEnd = 0x0088, stateLoadContinue = 0x0038,
                               stateLoadContinueAddress = 0xC080, indirectUniformEnd = 0x0138;

}  // namespace Zarn
