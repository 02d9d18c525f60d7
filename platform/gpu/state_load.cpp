#include "platform/gpu/state_load.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "driver/hardware/compute_words.h"
#include "driver/hardware/state_load_words.h"
#include "platform/gpu/format.h"
#include "platform/gpu/free_choice.h"
#include "platform/gpu/read.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

/// The registers of each kind that a program has.
struct RegisterRoom {
    // Uniforms are counted in steps of 32, with 0 for the full number: code 2 gives 64 registers,
    // code 0 gives 256. Images come in steps of 8, and there 0 means none. Samplers follow no such
    // rule, hence the table: code 3 gives 16, code 6 gives 8. From `customBorderColors` on, a
    // sampler state has 24 bytes in memory, so the border colour is loaded with it.
    explicit RegisterRoom(const ProgramNeeds& codes)
        : uniforms(codes.uniforms ? 32 * codes.uniforms : Launch::registers),
          images(8 * codes.images),
          samplers(samplersOf[codes.samplers]),
          samplerBytes(codes.samplers >= LaunchHeader::customBorderColors ? 24 : 8) {}

    const std::uint64_t uniforms, images, samplers;
    const std::size_t samplerBytes;  ///< of the state of each

private:
    static constexpr std::uint64_t all = Launch::registers;
    static constexpr std::array<std::uint64_t, 8> samplersOf{0, 4, 8, 16, 20, all, 8, all};
};

/// Runs the program that fills a launch's registers.
class StateLoader {
public:
    StateLoader(RecordCheck& record, Launch& launch, const ProgramNeeds& codes)
        : _record(record), _launch(launch), _room(codes) {
        // A temporary that is read before an instruction has set it holds this filling, not zero.
        std::memset(_temporaries.data(), leftOver, sizeof _temporaries);
    }

    /// Answers the address of the code that it starts.
    std::uint64_t run(const ProgramStart& program);

private:
    /// Answers where it goes on; 0 at the end.
    std::uint64_t runPiece(std::uint64_t start);
    void execute(StateLoadKind kind, std::uint64_t bits);
    void checkSpill(const ProgramStart& program, bool computesConstants) const;

    /// `room`: of the program. `bytes`: of each register in memory, which may fill only the front
    /// of it.
    template <class Register>
    void load(std::array<Register, Launch::registers>& file, std::uint64_t room,
              std::uint64_t first, std::uint64_t count, std::uint64_t address,
              std::size_t bytes = sizeof(Register)) {
        // Both checks come before the first copy, so a load that faults leaves the registers as
        // they were.
        checkRoom(room, first, count);
        const auto* from =
            launchMemory(_record, address, count * bytes, "what registers are to hold");
        // Steps through memory by `bytes`, not by the size of a register. Three sampler states of
        // 8 bytes take 24 bytes of memory, and each fills the first of its register's three words;
        // the other two keep what they had.
        for (auto i = first; i < first + count; ++i, from += bytes) {
            std::memcpy(&file[i], from, bytes);
        }
    }
    void checkRoom(std::uint64_t room, std::uint64_t first, std::uint64_t count = 1) const {
        // Measured against the room of the program, which may be less than the array has. With
        // room for 64, a load of 8 from 56 on fits, and one from 60 on is a fault.
        if (first + count <= room) return;
        _launch.fault(_at,
                      formatted("a load of %llu registers from %llu on, in a program with %llu",
                                wide(count), wide(first), wide(room)));
    }
    std::uint32_t& uniform(std::uint64_t number) {
        checkRoom(_room.uniforms, number);
        return _launch.uniforms[number];
    }
    // Numbers wrap at 128, so the second half of a pair that begins at 127 is temporary 0.
    std::uint32_t& temporary(std::uint64_t number) { return _temporaries[number % temporaries]; }
    std::uint32_t loadWord(std::uint64_t address) {
        return read<std::uint32_t>(launchMemory(_record, address, 4, "an argument"));
    }
    // Pair 3 is uniforms 6 and 7, the low half first. An earlier instruction must have loaded
    // them.
    std::uint64_t tableAddress(std::uint64_t pair) const {
        return _launch.uniforms[2 * pair] | std::uint64_t{_launch.uniforms[2 * pair + 1]} << 32;
    }
    void loadFromTable(const TableLoad& word);

    static constexpr std::size_t temporaries = 128, mostBranches = 16;

    RecordCheck& _record;
    Launch& _launch;
    const RegisterRoom _room;
    std::uint64_t _at = 0;  ///< address of the instruction
    // Empty until an instruction names the program; `run` follows branches for as long as it is
    // empty. A later such instruction replaces the address.
    std::optional<std::uint64_t> _code;
    LoadShaderHeader _header;  ///< of that program
    std::array<std::uint32_t, temporaries> _temporaries;
};

/// Commands that take their pipeline from the pass have no branch to it, but the pass's program
/// has.
std::uint64_t StateLoader::run(const ProgramStart& program) {
    // The pass's program goes first, so that what the command loads itself overwrites it. Its
    // branch is only remembered, and taken if the command's own program ends without one.
    const auto inherited = program.passProgram ? runPiece(program.passProgram) : 0;
    auto next = runPiece(program.stateLoad);
    if (!next) next = inherited;
    // Follows at most 16 branches, so that a piece that leads back to itself ends in a fault. Once
    // the code is known, a branch that is left over is not followed; it only tells `checkSpill`
    // that constants are computed.
    for (std::size_t branches = 1; next && !_code; ++branches) {
        if (branches > mostBranches) _launch.fault(_at, "the branches never end");
        next = runPiece(next);
    }
    if (!_code) _launch.fault(_at, "the state-load program starts no program");
    checkSpill(program, next != 0);
    return *_code;
}

std::uint64_t StateLoader::runPiece(std::uint64_t start) {
    const std::span<const std::uint8_t> program = _launch.at<const std::uint8_t>(start);
    for (std::size_t offset = 0;;) {
        const auto rest = program.subspan(offset);
        _at = start + offset;
        std::uint64_t bits = 0;
        // Near the end of the resource fewer than 8 bytes are left; the missing ones stay 0.
        std::memcpy(&bits, rest.data(), std::min(sizeof bits, rest.size()));
        const auto [kind, size] = stateLoadInstruction(bits);
        // Size 0 would keep the loop at the same place for ever. At the end of the resource
        // nothing is left, so any other size is too large, and a program without an end stops
        // here.
        if (size == 0 || size > rest.size()) {
            _launch.fault(_at, formatted("unknown state-load word %016llx", wide(bits)));
        }
        if (kind == StateLoadKind::end) return 0;
        if (kind == StateLoadKind::branch) return read<BranchInstruction>(rest.data()).target();
        if (kind == StateLoadKind::program) {
            _header = read<LoadShaderHeader>(rest.data());
            // The low piece has 16 bits: 0x4000 with a high piece of 0x11 gives 0x114000. The loop
            // goes on, since instructions behind this one may still load registers.
            _code = _header.addressLow | std::uint64_t{_header.addressHigh} << 16;
        } else {
            execute(kind, bits);
        }
        offset += size;
    }
}

/// A field that has no room for the largest count says 0 for it.
constexpr std::uint64_t countOf(std::uint64_t field, std::uint64_t most) {
    // With 32 as the largest, a field of 5 means 5 and a field of 0 means 32.
    return field == 0 ? most : field;
}

/// Numbers of registers stand in two pieces of a word.
template <class Low, class High, class W>
constexpr std::uint64_t joined(const W& word) {
    // Nothing is shifted here, so `get` must answer each piece at its place in the number: 0x05
    // and 0x40 make 0x45.
    return word.template get<Low>() | word.template get<High>();
}

void StateLoader::execute(StateLoadKind kind, std::uint64_t bits) {
    switch (kind) {
        case StateLoadKind::states: {
            const auto word = StateLoad::fromRaw(bits);
            const auto first = word.get<StateLoad::FirstRegister>();
            const auto count = countOf(word.get<StateLoad::Count>(), StateLoad::most);
            const auto address = word.get<StateLoad::Address>();
            if (word.get<StateLoad::Kind>() == StateLoad::images) {
                return load(_launch.imageStates, _room.images, first, count, address);
            }
            // Samplers pass their size in memory, as it depends on the program; image states fill
            // their registers whole.
            return load(_launch.samplerStates, _room.samplers, first, count, address,
                        _room.samplerBytes);
        }
        case StateLoadKind::uniforms: {
            const auto word = UniformLoad::fromRaw(bits);
            return load(_launch.uniforms, _room.uniforms,
                        joined<UniformLoad::Register, UniformLoad::RegisterHigh>(word),
                        countOf(word.get<UniformLoad::Count>(), UniformLoad::most),
                        word.get<UniformLoad::Address>());
        }
        case StateLoadKind::uniformConstant: {
            using W = UniformConstant;
            const auto word = W::fromRaw(bits);
            uniform(joined<W::Register, W::RegisterHigh>(word)) =
                std::uint32_t(word.get<W::Value>());
            return;
        }
        case StateLoadKind::temporaryConstant: {
            using W = TemporaryConstant;
            const auto word = W::fromRaw(bits);
            temporary(joined<W::Register, W::RegisterHigh>(word)) =
                std::uint32_t(word.get<W::Value>());
            return;
        }
        case StateLoadKind::temporaryLoad: {
            using W = TemporaryLoad;
            const auto word = W::fromRaw(bits);
            const auto slot = joined<W::Offset, W::OffsetMiddle>(word) | word.get<W::OffsetHigh>();
            const auto base = joined<W::Base, W::BaseHigh>(word);
            // The base is a whole address in two temporaries, the low half first. Slots are 8
            // bytes apart though only 4 are loaded: slot 3 is the word at byte 24.
            const auto address = temporary(base) | std::uint64_t{temporary(base + 1)} << 32;
            temporary(joined<W::Register, W::RegisterHigh>(word)) = loadWord(address + 8 * slot);
            return;
        }
        // Together they multiply by the size of an image state.
        case StateLoadKind::textureIndexFirst: {
            using W = TextureIndexFirst;
            const auto word = W::fromRaw(bits);
            // With the same index as source and second, 5 becomes 5 + 2 * 5 = 15 here, and 15 * 8
            // = 120 in the next case: five image states of 24 bytes.
            temporary(joined<W::Target, W::TargetHigh>(word)) =
                temporary(joined<W::Source, W::SourceHigh>(word)) +
                2 * temporary(joined<W::Second, W::SecondHigh>(word));
            return;
        }
        case StateLoadKind::textureIndexSecond: {
            using W = TextureIndexSecond;
            const auto word = W::fromRaw(bits);
            temporary(joined<W::Target, W::TargetHigh>(word)) =
                8 * temporary(joined<W::Source, W::SourceHigh>(word));
            return;
        }
        case StateLoadKind::tableImages: {
            using W = ImageTableLoad;
            const auto word = W::fromRaw(bits);
            // The temporary holds an offset in bytes, so the index must have been multiplied
            // before. The field counts two for each temporary: 6 means temporary 3.
            return load(
                _launch.imageStates, _room.images, word.get<W::FirstRegister>(),
                countOf(word.get<W::Count>(), W::most),
                tableAddress(word.get<W::TablePair>()) + temporary(word.get<W::Index>() / 2));
        }
        case StateLoadKind::indirectUniform: {
            using W = IndirectUniformLoad;
            const auto word = W::fromRaw(bits);
            // The base is the number of a uniform, so half of it is the pair: base 6 reads the
            // address from uniforms 6 and 7. The offset counts words of 4 bytes: word 5 is 20
            // bytes on.
            const auto number = joined<W::WordLow, W::WordMiddle>(word) | word.get<W::WordHigh>();
            temporary(joined<W::RegisterLow, W::RegisterHigh>(word)) =
                loadWord(tableAddress(joined<W::BaseLow, W::BaseHigh>(word) / 2) + 4 * number);
            return;
        }
        case StateLoadKind::uniformMove: {
            using W = UniformMove;
            const auto word = W::fromRaw(bits);
            const auto source = joined<W::Source, W::SourceHigh>(word);
            const auto target =
                joined<W::Target, W::TargetMiddle>(word) | word.get<W::TargetHigh>();
            // Brings results from the temporaries, which closures do not see, to the uniforms. Two
            // at a time suit an address; each target is checked against the room by itself.
            const auto count = word.get<W::Registers>() == W::two ? 2u : 1u;
            for (std::uint64_t i = 0; i < count; ++i) {
                uniform(target + i) = temporary(source + i);
            }
            return;
        }
        case StateLoadKind::tableLoad:
            return loadFromTable(TableLoad::fromRaw(bits));
        case StateLoadKind::alignedTableAddress: {
            using W = AlignedTableAddress;
            const auto word = W::fromRaw(bits);
            // Keeps the low 32 bits of the sum. `loadFromTable` takes the upper half from the
            // table's own address again, so the sum has to stay within the same 4 GiB.
            temporary(joined<W::Target, W::TargetHigh>(word)) =
                std::uint32_t(tableAddress(joined<W::TablePair, W::TablePairHigh>(word)) +
                              joined<W::Offset, W::OffsetHigh>(word));
            return;
        }
        case StateLoadKind::tableAddress: {
            using W = TableAddress;
            const auto word = W::fromRaw(bits);
            temporary(joined<W::Target, W::TargetHigh>(word)) =
                std::uint32_t(tableAddress(joined<W::TablePair, W::TablePairHigh>(word)));
            return;
        }
        case StateLoadKind::addSmallOffset: {
            using W = AddSmallOffset;
            const auto word = W::fromRaw(bits);
            temporary(joined<W::Target, W::TargetHigh>(word)) =
                temporary(joined<W::Source, W::SourceHigh>(word)) +
                std::uint32_t(joined<W::Offset, W::OffsetHigh>(word));
            return;
        }
        case StateLoadKind::addRegister: {
            using W = AddRegister;
            const auto word = W::fromRaw(bits);
            // Adds in 32 bits and wraps, so 0xFFFFFFFF as the offset takes 1 away.
            temporary(joined<W::Target, W::TargetHigh>(word)) =
                temporary(joined<W::Source, W::SourceHigh>(word)) +
                temporary(joined<W::Offset, W::OffsetHigh>(word));
            return;
        }
        case StateLoadKind::localMemory: {
            // The size is the 16 bits behind the shape, which is skipped. `startProgram` compares
            // the result with a number of bytes. If there are several such instructions, the last
            // one counts.
            const auto size = std::uint16_t(bits >> (8 * sizeof(LocalMemoryShape)));
            _launch.localMemory = LocalMemorySize::fromRaw(size).get<LocalMemorySize::Granules>();
            return;
        }
        // `runPiece` handles the program, the branch and the end before it would call this.
        // Without a `default`, compilers can warn when a new kind has no case.
        case StateLoadKind::none:
        case StateLoadKind::program:
        case StateLoadKind::branch:
        case StateLoadKind::end:
            return;
    }
}

/// The kernel sets memory aside for what registers have no room for, as the record says: for each
/// thread that a core may hold, and for what the threads of a SIMD group have in common.
void StateLoader::checkSpill(const ProgramStart& program, bool computesConstants) const {
    constexpr std::uint64_t granulesOfCore = 6656,  // each for two threads
        mostGranules = 32, threadsOfGroup = 32, mostGroups = 96;
    const auto granules =
        countOf(_header.temporaries.get<ProgramTemporaries::Granules>(), mostGranules);
    // How many SIMD groups a core may hold at once, given their registers. With 32 granules: 6656
    // / 32 = 208, 208 / 32 = 6, times 2 is 12 groups. With 4 granules it would be 104, so the
    // limit of 96 applies.
    const auto groups = std::min(granulesOfCore / granules / threadsOfGroup * 2, mostGroups);
    const auto sizeClass = _header.spill.get<ProgramSpill::SizeClass>();
    // Class 0 spills nothing. For others the record's number must be greater than that of the
    // groups: with 12 groups, 12 is a fault and 13 passes.
    if (sizeClass != 0 && program.spill->occupancy[sizeClass] <= groups) {
        _launch.fault(program.stateLoad, "threads spill more than their record has room for");
    }
    // Who takes all registers for constants, and computes none, spills some.
    if (program.codes.constantPhase == 0 && !computesConstants && program.spill->spillClass == 0) {
        _launch.fault(program.stateLoad, "SIMD groups spill, and their record has no room for it");
    }
}

void StateLoader::loadFromTable(const TableLoad& word) {
    using W = TableLoad;
    const auto table = tableAddress(word.get<W::TablePair>());
    const auto offset = word.get<W::Offset>();
    // With an offset, the address is the table's plus that many bytes. Without, the field names a
    // temporary, two counts for each, that holds the low half: a table at 0x100001000 and a
    // temporary of 0x1020 give 0x100001020.
    const auto address =
        word.get<W::HasOffset>() ? table + offset : table >> 32 << 32 | temporary(offset / 2);
    load(_launch.uniforms, _room.uniforms, joined<W::Register, W::RegisterHigh>(word),
         countOf(word.get<W::Count>(), W::most), address);
}

// A SIMD group that is only partly filled needs its memory in full, so their number is rounded up:
// 33 threads make 2 groups. With 256 bytes for the threadgroup, 4 for each thread and 16 for each
// group, that is 256 + 132 + 32 = 420.
std::uint64_t threadgroupMemoryOf(const StandIn& program, const Launch& launch) {
    constexpr std::uint64_t threadsOfSIMDGroup = 32;
    const auto& [width, height, depth] = launch.threadsPerThreadgroup;
    const auto threads = width * height * depth;
    return program.threadgroupBytes + threads * program.threadBytes +
           (threads + threadsOfSIMDGroup - 1) / threadsOfSIMDGroup * program.simdGroupBytes;
}

}  // namespace

// Callers get a pointer that is not null, or do not go on at all. They must run inside
// `playPrograms`, which catches the throw.
const std::uint8_t* launchMemory(RecordCheck& record, std::uint64_t address, std::uint64_t size,
                                 const char* what) {
    const auto* bytes = record.memory(address, size, what);
    if (!bytes) throw LaunchFault();
    return bytes;
}

// `true` if the work ran to its end. What it wrote before a fault stays written. Exceptions of
// other types pass through.
bool playPrograms(RecordCheck& record, const std::function<void()>& work) {
    try {
        work();
        return true;
    } catch (const LaunchFault&) {  // it has been reported
    } catch (const std::bad_alloc&) {
        // Unlike a `LaunchFault`, this has not been reported by whoever threw it.
        record.fault("this host has too little memory for what the programs do");
    }
    return false;
}

std::shared_ptr<const StandIn> startProgram(RecordCheck& record, Launch& launch,
                                            const ProgramStart& program) {
    StateLoader loader(record, launch, program.codes);
    const auto code = launch.code = loader.run(program);
    const auto mark =
        read<StandInMark>(launchMemory(record, code, sizeof(StandInMark), "the code of a program"));
    // Null here, for code without a mark, looks the same to the caller as null for a number that
    // nobody added.
    if (mark.marker != StandInMark().marker) return nullptr;
    auto standIn = findStandIn(mark.number);
    if (standIn) {
        launch.name = standIn->name;
        launch.bindPoints = standIn->bindPoints;
        launch.keyState = mark.keyState;
        // Depends on `threadsPerThreadgroup`, so the caller must have set that before.
        const auto needed = threadgroupMemoryOf(*standIn, launch);
        if (needed > launch.localMemory) {
            launch.fault(code,
                         formatted("\"%s\" takes %llu bytes of threadgroup memory, and gets %llu",
                                   standIn->name.c_str(), wide(needed), wide(launch.localMemory)));
        }
    }
    return standIn;
}

}  // namespace platform::gpu
