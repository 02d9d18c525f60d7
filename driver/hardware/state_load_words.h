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
    static constexpr std::uint32_t most = 64;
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

/// Fills up to 32 uniform registers from memory.
struct UniformLoad : Word<UniformLoad, std::uint64_t> {
    static constexpr std::uint32_t most = 32;
    struct Mark : Constant<0, 5, 0x1D> {};
    struct RegisterHigh : Field<5, 1, 7> {};
    struct Register : Field<9, 7> {};
    struct Count : Field<21, 5> {};  ///< 32 is written as 0
    struct Address : Field<26, 38, 2> {};
    using Fields = FieldList<Mark, RegisterHigh, Register, Count, Address>;
};

/// Puts a constant into a uniform register.
struct UniformConstant : Word<UniformConstant, std::uint64_t> {
    struct Mark : Constant<0, 5, 0x1D> {};
    struct RegisterHigh : Field<5, 1, 7> {};
    struct IsConstant : Constant<6, 1, 1> {};
    struct Register : Field<9, 7> {};
    struct One : Constant<21, 1, 1> {};
    struct Value : Field<24, 32> {};
    using Fields = FieldList<Mark, RegisterHigh, IsConstant, Register, One, Value>;
};

/// Puts a constant into a temporary register.
struct TemporaryConstant : Word<TemporaryConstant, std::uint64_t> {
    struct Mark : Constant<0, 10, 0x162> {};
    struct Register : Field<10, 5> {};
    struct MarkHigh : Constant<15, 1, 1> {};
    struct Value : Field<16, 32> {};
    struct RegisterHigh : Field<60, 2, 5> {};
    using Fields = FieldList<Mark, Register, MarkHigh, Value, RegisterHigh>;
};

/// Reads a word at an offset from the address in a pair of temporary registers.
struct TemporaryLoad : Word<TemporaryLoad, std::uint64_t> {
    static constexpr std::uint32_t offsets = 1 << 15;  ///< of 8 bytes
    struct Mark0 : Constant<0, 11, 0x105> {};
    struct Register : Field<11, 5> {};
    struct Base : Field<17, 3> {};
    struct Offset : Field<21, 3> {};
    struct Mark1 : Constant<24, 8, 0x43> {};
    struct OffsetMiddle : Field<32, 4, 3> {};
    struct BaseHigh : Field<36, 4, 3> {};
    struct RegisterHigh : Field<40, 2, 5> {};
    struct Mark2 : Constant<44, 12, 0x129> {};
    struct OffsetHigh : Field<56, 8, 7> {};
    using Fields = FieldList<Mark0, Register, Base, Offset, Mark1, OffsetMiddle, BaseHigh,
                             RegisterHigh, Mark2, OffsetHigh>;

    static constexpr TemporaryLoad of(std::uint32_t target, std::uint32_t base,
                                      std::uint32_t offset) {
        return TemporaryLoad{}
            .set<Register>(target)
            .set<RegisterHigh>(target)
            .set<Base>(base)
            .set<BaseHigh>(base)
            .set<Offset>(offset)
            .set<OffsetMiddle>(offset)
            .set<OffsetHigh>(offset);
    }
};

/// The two instructions that turn what names a texture, in a temporary register, into its place in
/// the array of image states.
struct TextureIndexFirst : Word<TextureIndexFirst, std::uint64_t> {
    struct Mark0 : Constant<0, 10, 0x10E> {};
    struct Target : Field<10, 5> {};
    struct Source : Field<17, 5> {};
    struct Mark1 : Constant<23, 3, 5> {};
    struct Second : Field<29, 5> {};
    struct Mark2 : Constant<34, 6, 0x29> {};
    struct TargetHigh : Field<40, 2, 5> {};
    struct SourceHigh : Field<42, 2, 5> {};
    struct SecondHigh : Field<44, 2, 5> {};
    using Fields =
        FieldList<Mark0, Target, Source, Mark1, Second, Mark2, TargetHigh, SourceHigh, SecondHigh>;

    static constexpr TextureIndexFirst of(std::uint32_t number) {
        return TextureIndexFirst{}
            .set<Target>(number)
            .set<Source>(number)
            .set<Second>(number)
            .set<TargetHigh>(number)
            .set<SourceHigh>(number)
            .set<SecondHigh>(number);
    }
};
struct TextureIndexSecond : Word<TextureIndexSecond, std::uint64_t> {
    struct Mark0 : Constant<0, 10, 0x10E> {};
    struct Target : Field<10, 5> {};
    struct Source : Field<29, 5> {};
    struct Mark1 : Constant<34, 6, 0x29> {};
    struct TargetHigh : Field<40, 2, 5> {};
    struct SourceHigh : Field<44, 2, 5> {};
    struct Mark2 : Constant<52, 1, 1> {};
    using Fields = FieldList<Mark0, Target, Source, Mark1, TargetHigh, SourceHigh, Mark2>;

    static constexpr TextureIndexSecond of(std::uint32_t number) {
        return TextureIndexSecond{}
            .set<Target>(number)
            .set<Source>(number)
            .set<TargetHigh>(number)
            .set<SourceHigh>(number);
    }
};

/// Loads up to 64 image states out of the array whose address is in a pair of uniform registers.
struct ImageTableLoad : Word<ImageTableLoad, std::uint64_t> {
    static constexpr std::uint32_t most = 64;
    struct Kind : Constant<0, 8, 0xED> {};
    struct FirstRegister : Field<8, 8> {};
    struct Count : Field<20, 6> {};   ///< 64 is written as 0
    struct Index : Field<26, 32> {};  ///< twice the temporary register that has it, and an offset
    struct TablePair : Field<59, 5> {};
    using Fields = FieldList<Kind, FirstRegister, Count, Index, TablePair>;
};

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
    static constexpr std::uint32_t words = 1 << 16;  ///< that it reaches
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

/// Copies one temporary register, or two, into uniform registers.
struct UniformMove : Word<UniformMove, std::uint64_t> {
    enum : std::uint64_t { one = 0x3, two = 0xF };
    struct Mark0 : Constant<0, 11, 0xC5> {};
    struct Source : Field<11, 5> {};
    struct Target : Field<21, 3> {};
    struct Mark1 : Constant<24, 8, 0x79> {};
    struct TargetMiddle : Field<32, 4, 3> {};
    struct SourceHigh : Field<40, 2, 5> {};
    struct Mark2 : Constant<47, 1, 1> {};
    struct Registers : Field<52, 4> {};
    struct TargetHigh : Field<56, 1, 7> {};
    using Fields = FieldList<Mark0, Source, Target, Mark1, TargetMiddle, SourceHigh, Mark2,
                             Registers, TargetHigh>;

    static constexpr UniformMove of(std::uint32_t source, std::uint32_t target,
                                    std::uint64_t registers) {
        return UniformMove{}
            .set<Source>(source)
            .set<SourceHigh>(source)
            .set<Target>(target)
            .set<TargetMiddle>(target)
            .set<TargetHigh>(target)
            .set<Registers>(registers);
    }
};

/// Fills up to 32 uniform registers out of a table whose address is in a pair of them.
struct TableLoad : Word<TableLoad, std::uint64_t> {
    static constexpr std::uint32_t most = 32;
    struct Mark : Constant<0, 6, 0x2D> {};
    struct RegisterHigh : Field<6, 1, 7> {};
    struct Register : Field<9, 7> {};
    struct LoadsTable : Flag<16> {};  ///< the address of another table
    struct Count : Field<21, 5> {};   ///< 32 is written as 0
    /// In bytes; or twice the temporary register that has the lower half of the address.
    struct Offset : Field<26, 32> {};
    struct HasOffset : Flag<58> {};
    struct TablePair : Field<59, 5> {};
    using Fields =
        FieldList<Mark, RegisterHigh, Register, LoadsTable, Count, Offset, HasOffset, TablePair>;
};

// The lower half of an address in a table, for loads that are not aligned. The first instruction
// does it alone for small multiples of 8; else the second one fetches the address of the table, and
// one of the other two adds the offset.

struct AlignedTableAddress : Word<AlignedTableAddress, std::uint64_t> {
    struct Mark0 : Constant<0, 10, 0x1AE> {};
    struct Target : Field<10, 5> {};
    struct Offset : Field<19, 3, 3> {};
    struct TablePair : Field<30, 4> {};
    struct Mark1 : Constant<34, 6, 0x34> {};
    struct TablePairHigh : Field<56, 2, 4> {};
    struct OffsetHigh : Field<58, 2, 6> {};
    struct TargetHigh : Field<60, 2, 5> {};
    using Fields =
        FieldList<Mark0, Target, Offset, TablePair, Mark1, TablePairHigh, OffsetHigh, TargetHigh>;

    static constexpr AlignedTableAddress of(std::uint32_t target, std::uint32_t tablePair,
                                            std::uint32_t offset) {
        return AlignedTableAddress{}
            .set<Target>(target)
            .set<TargetHigh>(target)
            .set<TablePair>(tablePair)
            .set<TablePairHigh>(tablePair)
            .set<Offset>(offset)
            .set<OffsetHigh>(offset);
    }
};

struct TableAddress : Word<TableAddress, std::uint64_t> {
    static constexpr std::size_t bytes = 6;
    struct Mark0 : Constant<0, 10, 0x17E> {};
    struct Target : Field<10, 5> {};
    struct TablePair : Field<18, 4> {};
    struct Mark1 : Constant<22, 10, 0x1C6> {};
    struct Mark2 : Constant<32, 8, 0x80> {};
    struct TablePairHigh : Field<42, 2, 4> {};
    struct TargetHigh : Field<44, 2, 5> {};
    struct Next : Field<48, 16> {};  ///< belongs to the next instruction
    using Fields =
        FieldList<Mark0, Target, TablePair, Mark1, Mark2, TablePairHigh, TargetHigh, Next>;

    static constexpr TableAddress of(std::uint32_t target, std::uint32_t tablePair) {
        return TableAddress{}
            .set<Target>(target)
            .set<TargetHigh>(target)
            .set<TablePair>(tablePair)
            .set<TablePairHigh>(tablePair);
    }
};

struct AddSmallOffset : Word<AddSmallOffset, std::uint64_t> {
    static constexpr std::uint32_t limit = 256;
    struct Mark0 : Constant<0, 10, 0x10E> {};
    struct Target : Field<10, 5> {};
    struct Offset : Field<16, 6> {};
    struct Source : Field<29, 5> {};
    struct Mark1 : Constant<34, 6, 0x9> {};
    struct SourceHigh : Field<40, 2, 5> {};
    struct OffsetHigh : Field<42, 2, 6> {};
    struct TargetHigh : Field<44, 2, 5> {};
    using Fields =
        FieldList<Mark0, Target, Offset, Source, Mark1, SourceHigh, OffsetHigh, TargetHigh>;

    static constexpr AddSmallOffset of(std::uint32_t target, std::uint32_t source,
                                       std::uint32_t offset) {
        return AddSmallOffset{}
            .set<Target>(target)
            .set<TargetHigh>(target)
            .set<Source>(source)
            .set<SourceHigh>(source)
            .set<Offset>(offset)
            .set<OffsetHigh>(offset);
    }
};

/// The offset is in the target.
struct AddRegister : Word<AddRegister, std::uint64_t> {
    struct Mark0 : Constant<0, 10, 0x10E> {};
    struct Target : Field<10, 5> {};
    struct Offset : Field<17, 5> {};
    struct Mark1 : Constant<23, 3, 5> {};
    struct Source : Field<29, 5> {};
    struct Mark2 : Constant<34, 6, 0x9> {};
    struct SourceHigh : Field<40, 2, 5> {};
    struct OffsetHigh : Field<42, 2, 5> {};
    struct TargetHigh : Field<44, 2, 5> {};
    using Fields =
        FieldList<Mark0, Target, Offset, Mark1, Source, Mark2, SourceHigh, OffsetHigh, TargetHigh>;

    static constexpr AddRegister of(std::uint32_t target, std::uint32_t source) {
        return AddRegister{}
            .set<Target>(target)
            .set<TargetHigh>(target)
            .set<Offset>(target)
            .set<OffsetHigh>(target)
            .set<Source>(source)
            .set<SourceHigh>(source);
    }
};

/// The address of a program's constants, as programs want it that tell kinds of memory apart.
struct TaggedAddress : Word<TaggedAddress, std::uint64_t> {
    struct Address : Field<0, 40> {};
    struct Tag : Field<40, 8> {};
    struct Kind : Field<60, 4> {};
    using Fields = FieldList<Address, Tag, Kind>;
};

/// Starts the program.
struct ProgramSize : Word<ProgramSize, std::uint16_t> {
    struct Mark : Constant<0, 8, 0x0D> {};
    struct FragmentOutputValue : Flag<8> {};
    struct FragmentValue9 : Flag<9> {};
    struct Blocks : Field<10, 2> {};  ///< of 64 bytes; 3 for all larger programs
    using Fields = FieldList<Mark, FragmentOutputValue, FragmentValue9, Blocks>;
};
struct ProgramTemporaries : Word<ProgramTemporaries, std::uint16_t> {
    struct Mark : Constant<0, 8, 0x8D> {};
    struct Granules : Field<8, 5> {};  ///< of 4 registers; 0 stands for 32
    /// Of the second part of a fragment program; the number goes on in the next word.
    struct SecondGranules : Field<13, 3> {};
    using Fields = FieldList<Mark, Granules, SecondGranules>;
};
struct ProgramSpill : Word<ProgramSpill, std::uint16_t> {
    struct SecondGranulesHigh : Field<0, 2, 3> {};
    struct SizeClass : Field<2, 4> {};
    struct Mark : Constant<8, 1, 1> {};
    using Fields = FieldList<SecondGranulesHigh, SizeClass, Mark>;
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
    struct SampleBytes : Field<4, 4, 3> {};  ///< a multiple of 8
    struct Granules : Field<8, 8, 8> {};     ///< of 256 bytes
    using Fields = FieldList<SamplesCode, SampleBytes, Granules>;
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
                               indirectUniformEnd = 0x0138, stateLoadPadding = 0x0008;

/// Indirect commands and their passes load state together. Each ends with this, unless it branches
/// to the program; behind the end lies padding.
inline constexpr std::uint64_t commandEnd = 0x1404'00A4'0A42'297E;
inline constexpr std::uint16_t commandPadding = 0x0018;

/// Goes on at another address below 4 GiB: in state-load programs and in the code of programs.
struct BranchInstruction {
    static constexpr std::uint16_t code = 0xC080;
    explicit BranchInstruction(std::uint64_t address = 0)
        : low(std::uint16_t(address / 2 * 2)), high(std::uint16_t(address >> 16)) {}
    std::uint64_t target() const { return low | std::uint64_t(high) << 16; }
    std::uint16_t instruction = code;
    std::uint16_t low, high;
};
static_assert(sizeof(BranchInstruction) == 6);

/// Stands in front of the branch at the end of an indirect command's program.
struct CommandBranchMark : Word<CommandBranchMark, std::uint64_t> {
    static constexpr std::size_t bytes = 6;
    struct Mark : Constant<0, 48, 0x1404'0020'2972> {};
    struct Next : Field<48, 16> {};  ///< belongs to the next instruction
    using Fields = FieldList<Mark, Next>;
};

// ---- Reading

enum class StateLoadKind : std::uint8_t {
    none,  ///< loads nothing
    localMemory,
    states,
    uniforms,
    uniformConstant,
    temporaryConstant,
    temporaryLoad,
    textureIndexFirst,
    textureIndexSecond,
    tableImages,
    indirectUniform,
    uniformMove,
    tableLoad,
    alignedTableAddress,
    tableAddress,
    addSmallOffset,
    addRegister,
    program,
    branch,  ///< to another state-load program, or into the code of the program
    end,
};

struct StateLoadInstruction {
    StateLoadKind kind = StateLoadKind::none;
    std::uint8_t size = 0;  ///< 0: no instruction that is known
};

/// What begins with these bytes.
constexpr StateLoadInstruction stateLoadInstruction(std::uint64_t bits) {
    using K = StateLoadKind;
    const auto first = std::uint16_t(bits);
    switch (first) {
        case stateLoadEnd:
        case commandPadding:
            return {K::end, sizeof first};
        case BranchInstruction::code:
            return {K::branch, sizeof(BranchInstruction)};
        case stateLoadContinue:
        case indirectUniformEnd:
        case stateLoadPadding:
            return {K::none, sizeof first};
    }
    if (bits == commandEnd) return {K::end, sizeof bits};
    if (ProgramSize::isWhole(first)) return {K::program, sizeof(LoadShaderHeader)};
    if (LocalMemoryShape::isWhole(first)) return {K::localMemory, sizeof(LocalMemoryWords)};
    if (StateLoadTail::isWhole(std::uint32_t(bits))) return {K::none, sizeof(StateLoadTail)};

    const auto kind = StateLoad::fromRaw(bits).get<StateLoad::Kind>();
    const bool isState = kind == StateLoad::images || kind == StateLoad::samplers;
    if (isState && StateLoad::isWhole(bits)) return {K::states, 8};
    if (UniformLoad::isWhole(bits)) return {K::uniforms, 8};
    if (UniformConstant::isWhole(bits)) return {K::uniformConstant, 8};
    if (TemporaryConstant::isWhole(bits)) return {K::temporaryConstant, 8};
    if (TemporaryLoad::isWhole(bits)) return {K::temporaryLoad, 8};
    if (TextureIndexFirst::isWhole(bits)) return {K::textureIndexFirst, 8};
    if (TextureIndexSecond::isWhole(bits)) return {K::textureIndexSecond, 8};
    if (ImageTableLoad::isWhole(bits)) return {K::tableImages, 8};
    if (IndirectUniformLoad::isWhole(bits)) return {K::indirectUniform, 8};
    if (UniformMove::isWhole(bits)) return {K::uniformMove, 8};
    if (TableLoad::isWhole(bits)) return {K::tableLoad, 8};
    if (AlignedTableAddress::isWhole(bits)) return {K::alignedTableAddress, 8};
    if (TableAddress::isWhole(bits)) return {K::tableAddress, TableAddress::bytes};
    if (CommandBranchMark::isWhole(bits)) return {K::none, CommandBranchMark::bytes};
    if (AddSmallOffset::isWhole(bits)) return {K::addSmallOffset, 8};
    if (AddRegister::isWhole(bits)) return {K::addRegister, 8};
    return {};
}

}  // namespace Zarn
