/*
 * Writes the short GPU program that fills the registers of another program when a command hands
 * over the addresses of its tables in temporary registers. Planning comes first: it looks through
 * the list of loads, notes which tables they read and finds a pair of uniform registers for each,
 * if need be by sending some loads to temporary registers for the time being. Then the same list
 * is walked again to write the instructions, and the redirected values are moved to their real
 * places at the end. The encoder is shared by both steps, and a load that cannot be expressed
 * makes the whole attempt fail with a null program. A finished program is copied to GPU memory,
 * and copied again when its spill size is patched.
 */
#include "driver/programs/execute_indirect.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <cstdio>
#include <cstring>
#include <map>
#include <optional>
#include <vector>

#include "driver/common/bits.h"
#include "driver/hardware/driver_slots.h"
#include "driver/hardware/indirect_command_buffer.h"

namespace Zarn {
namespace {

/// What needs a pair of uniform registers while the program runs, in the order in which pairs are
/// given out. Promoted tables are those whose address stands in another table.
enum Table : std::uint32_t { arguments, buffers, pipeline, pass, promoted, attributeStrides };
// Has to match the number of enumerators in Table, whose values index both the bit set and the
// array of pairs.
constexpr std::size_t tableCount = 6;
using TableSet = std::bitset<tableCount>;

TableSet setOf(std::initializer_list<Table> tables) {
    TableSet set;
    for (const auto table : tables) set.set(table);
    return set;
}

/// None for what is out of reach.
std::optional<Table> tableOf(WordSource word) {
    // Addresses of the application's buffers and words of frequency3 share one table, so loadWords
    // has to tell the two apart by itself.
    if (word.kind != WordSource::Kind::table) return std::nullopt;
    switch (word.table) {
        case ExecuteIndirectTable::applicationBuffers:
        case ExecuteIndirectTable::frequency3:
            return buffers;
        case ExecuteIndirectTable::frequency0:
            return arguments;
        case ExecuteIndirectTable::frequency1:
            return pipeline;
        case ExecuteIndirectTable::frequency2:
            return pass;
        case ExecuteIndirectTable::kind3:
            return attributeStrides;
        default:
            return std::nullopt;
    }
}

// Answers false so that callers can report and fail in one statement.
bool reportSecondLevel() {
    std::fputs("Zarn: second-level indirections not handled in EI uniform ABI\n", stderr);
    return false;
}

/// Gives out the registers, then writes the loads.
class ExecuteIndirectUniformABI {
public:
    ExecuteIndirectUniformABI(ESLStateLoadEncoderGen1& encoder, ProgramType type,
                              const ProgramBindingRemap& remap, const UniformBlock& constants)
        : _encoder(encoder), _type(type), _remap(remap), _constants(constants) {}

    /// False when there are not enough registers, or something is out of reach.
    bool setProgramSharedRegisterCount(const std::vector<LoadOperation>& loads);
    // Needs a successful setProgramSharedRegisterCount before it, with the same loads, because it
    // uses the pairs chosen there without planning anew.
    bool load(const LoadOperation& load);
    void restoreRedirected();

    /// One past the highest register that holds a table.
    std::uint32_t uniformRegisterEnd() const;

private:
    /// Registers that one load fills, for which temporary registers can stand in.
    struct Candidate {
        // Uniform register numbers: the run covers first up to, but not including, first + length.
        std::uint32_t first, length;
    };
    /// A place in a table.
    struct Source {
        // One of the tables whose address the command hands over, so it can be read without
        // another promoted table. The slot counts addresses of eight bytes.
        Table table;
        std::uint32_t slot;
    };

    // ---- Planning

    bool require(const LoadOperation& load);
    bool requireTextures(const LoadOperation& load);
    bool promote(std::uint32_t bindPoint);
    void addCandidate(std::uint32_t first, std::uint32_t length);
    void assignPairs(const std::vector<LoadOperation>& loads);
    bool redirect();
    std::uint32_t takeTemporaries(std::uint32_t count);
    void moveTables();
    static std::optional<Source> sourceOf(std::uint32_t bindPoint, ProgramType type);

    // ---- Loading

    bool loadWords(const LoadOperation& load, std::uint32_t wordBytes);
    void loadTextures(const LoadOperation& load);
    void loadConstantStates(const LoadOperation& load);

    void setTemporary(std::uint32_t number, std::uint64_t value);
    void raiseImageRegisterEnd(std::uint32_t end) {
        _encoder.imageRegisterEnd = std::max(_encoder.imageRegisterEnd, end);
    }
    void addUniformDMA(std::uint32_t first, std::uint32_t count, std::uint64_t address);
    void addIndirectUniformDMA(std::uint32_t first, std::uint32_t count, std::uint32_t pair,
                               std::uint32_t offset);
    void addUnalignedIndirectUniformDMA(std::uint32_t first, std::uint32_t count,
                                        std::uint32_t pair, std::uint32_t offset);
    void setScratchAddress(std::uint32_t pair, std::uint32_t offset);
    void addIndirectImageStateDMA(WordSource texture, bool writtenState, std::uint32_t number);
    /// Answers the pair that holds the address of the table.
    std::uint32_t preparePromotedResourceTable(std::uint32_t bindPoint);
    void loadPromoted(std::uint32_t bindPoint, std::uint32_t pair);

    /// The table that holds the states of textures: those for reading, or those for writing.
    std::uint32_t heapOf(bool writtenState) const {
        // The answer is a bind point of the driver. Planning promotes it and loading looks it up
        // again, so both must ask with the same flag for a texture.
        if (_type == ProgramType::compute) {
            return writtenState ? ComputeSlot::pixelBackEndStates : ComputeSlot::imageStates;
        }
        return writtenState ? RenderSlot::pixelBackEndStates : RenderSlot::imageStates;
    }
    /// The temporary register that stands in for this one.
    std::optional<std::uint32_t> standIn(std::uint32_t number) const {
        // Callers ask for the first register of a run only and count on from the answer. This
        // works because redirect moves whole runs to temporary registers that follow each other.
        const auto found = _redirected.find(number);
        return found == _redirected.end() ? std::nullopt : std::optional(found->second);
    }

    ESLStateLoadEncoderGen1& _encoder;
    const ProgramType _type;
    const ProgramBindingRemap& _remap;
    const UniformBlock& _constants;

    TableSet _missing;  ///< tables that are needed and have no pair yet
    std::vector<Candidate> _candidates;
    // Numbers of pairs, not of registers: pair 5 is registers 10 and 11. Empty for a table that no
    // load needs.
    std::array<std::optional<std::uint32_t>, tableCount> _pairs;
    std::vector<std::uint32_t> _promoted;  ///< bind points, in the order of their first use
    /// Each promoted table has a pair of its own; else they share one, one after the other.
    bool _preloaded = false;
    bool _waitedForPreloads = false;

    std::map<std::uint32_t, std::uint32_t> _redirected;  ///< uniform to temporary registers
    std::uint32_t _temporaries = 0;                      ///< that are taken
    std::uint32_t _scratch = 0;                          ///< two temporary registers
};

// ---- Which tables are needed

/// The place that holds the address of another table. The last frequency is an address by itself,
/// which no table has.
std::optional<ExecuteIndirectUniformABI::Source> ExecuteIndirectUniformABI::sourceOf(
    std::uint32_t bindPoint, ProgramType type) {
    // An application's bind point is itself the slot in the table of buffers. For the driver's
    // own, the frequency is the index into the list below, whose order must therefore stay
    // arguments, pipeline, pass.
    if (bindPoint < firstDriverBindPoint) return Source{buffers, bindPoint};
    constexpr Table tables[] = {arguments, pipeline, pass};
    const auto [slot, frequency] = remapBindPoint(bindPoint, type);
    if (frequency >= std::size(tables)) return std::nullopt;
    return Source{tables[frequency], slot};
}

// Needs two things: a pair for the table that holds the address, and one for the promoted table
// itself. A bind point is listed once however many loads use it, since its position in the list
// later gives its pair.
bool ExecuteIndirectUniformABI::promote(std::uint32_t bindPoint) {
    const auto source = sourceOf(bindPoint, _type);
    if (!source) return false;
    _missing.set(source->table);
    _missing.set(promoted);
    if (std::find(_promoted.begin(), _promoted.end(), bindPoint) == _promoted.end()) {
        _promoted.push_back(bindPoint);
    }
    return true;
}

/// Only whole pairs that hold tables are of use.
void ExecuteIndirectUniformABI::addCandidate(std::uint32_t first, std::uint32_t length) {
    // Registers 62 and 63 are left out, as in redirect, so 60 is the last place where a pair can
    // start.
    constexpr std::uint32_t highest = 60;
    // A run from 3 of length 3 covers 3 to 5 and holds the pair 4 and 5: 3 + 3 reaches 4 + 2. With
    // length 2 it would end at 5 and be of no use.
    if (first <= highest && first + length >= roundUp(first, 2) + 2) {
        _candidates.push_back({first, length});
    }
}

bool ExecuteIndirectUniformABI::requireTextures(const LoadOperation& load) {
    // How many eight-byte entries lie within reach of the emulated load that later fetches the
    // texture's name.
    constexpr auto slots = IndirectUniformLoad::words * 4 / 8;
    for (auto texture = load.first; texture < load.end(); ++texture) {
        const auto& word = _remap.textures[texture];
        if (!word.isLoaded()) continue;
        // Two tables are promoted for each texture, the argument buffer and the heap of states, as
        // addIndirectImageStateDMA reads one after the other.
        if (word.kind != WordSource::Kind::argumentBuffer || word.slot >= slots ||
            !promote(word.table) || !promote(heapOf(_remap.getsWrittenState[texture]))) {
            return false;
        }
        _missing |= setOf({arguments, buffers, pass});
    }
    return true;
}

// Collects what one load needs in _missing, _promoted and _candidates, and writes no instructions.
// False means that this load cannot be done here, which ends the whole plan.
bool ExecuteIndirectUniformABI::require(const LoadOperation& load) {
    bool possible = true;
    switch (load.kind) {
        case LoadOperation::values:
            eachRun(_remap, load, [&](WordSource, std::uint32_t first, std::uint32_t length) {
                // All four get a pair as soon as there is one run, whichever of them its words
                // come from.
                _missing |= setOf({arguments, pipeline, pass, attributeStrides});
                addCandidate(first, length);
            });
            return true;
        case LoadOperation::images:
            return requireTextures(load);
        case LoadOperation::samplers:
            // Being visited at all means that there is a sampler to load from a table, which is
            // refused. A load without runs passes.
            eachRun(_remap, load,
                    [&](WordSource, std::uint32_t, std::uint32_t) { possible = false; });
            if (!possible) {
                std::fputs("Zarn: Unexpected type BufferTypeSamplerState passed to UniformABI.\n",
                           stderr);
            }
            return possible;
        case LoadOperation::addresses:
            eachRun(_remap, load, [&](WordSource word, std::uint32_t first, std::uint32_t length) {
                const auto table = tableOf(word);
                if (table && table != attributeStrides) _missing.set(*table);
                // What the command hands over goes straight to its place.
                if (word.table != ExecuteIndirectTable::frequency3) addCandidate(first, length);
            });
            return true;
        case LoadOperation::fromBuffer:
            // A set top bit marks a table that is reached through a further one.
            if (std::int32_t(load.table) < 0) return reportSecondLevel();
            _missing |= load.table < firstDriverBindPoint ? setOf({buffers})
                                                          : setOf({arguments, pipeline, pass});
            // Once redirected, the load goes through the emulated path, which reaches only so many
            // words from the start of the table. A run that ends beyond must keep its uniform
            // registers.
            if (load.end() <= IndirectUniformLoad::words) {
                addCandidate(load.firstRegister, load.count);
            }
            return promote(load.table);
        case LoadOperation::constants:
            addCandidate(load.firstRegister, load.count);
            return true;
        case LoadOperation::constantStates:
        case LoadOperation::constantsAddress:
        case LoadOperation::zero:
        case LoadOperation::imageRegisters:
            return true;
        default:
            return false;
    }
}

// ---- Where they go

constexpr std::uint32_t pairCount = 32;  // that loads can name

// Pairs that no load writes to. One register is enough to take a pair: a load of registers 3 and 4
// takes pairs 1 and 2. Two kinds have a fixed size, whatever their count says.
std::bitset<pairCount> freePairs(const std::vector<LoadOperation>& loads) {
    std::bitset<pairCount> free;
    free.set();
    for (const auto& load : loads) {
        auto count = load.count;
        if (load.kind == LoadOperation::constantsAddress) count = 2;
        if (load.kind == LoadOperation::zero) count = 1;
        const auto end = std::min(load.firstRegister + count, 2 * pairCount);
        for (auto number = load.firstRegister; number < end; ++number) free.reset(number / 2);
    }
    return free;
}

/// The first of so many pairs that follow each other.
std::optional<std::uint32_t> findStretch(const std::bitset<pairCount>& free, std::size_t length) {
    // Counts free pairs in a row. If 3, 4 and 5 are free and three are wanted, the count reaches 3
    // at pair 5 and the answer is 5 + 1 - 3 = 3. The length must not be zero, which the caller
    // sees to.
    for (std::uint32_t pair = 0, found = 0; pair < pairCount; ++pair) {
        found = free[pair] ? found + 1 : 0;
        if (found == length) return pair + 1 - found;
    }
    return std::nullopt;
}

// Uses only registers that no load fills. Tables that find no pair stay in _missing, which tells
// the caller to try redirect.
void ExecuteIndirectUniformABI::assignPairs(const std::vector<LoadOperation>& loads) {
    auto free = freePairs(loads);
    const auto stretch = _promoted.empty() ? std::nullopt : findStretch(free, _promoted.size());
    // The list takes the place of the one shared pair, hence the - 1. With arguments, buffers and
    // promoted missing and four promoted tables, 3 + 4 - 1 = 6 free pairs are needed. If there are
    // fewer, the promoted tables share one pair instead.
    if (stretch && _missing.count() + _promoted.size() - 1 <= free.count()) {
        _preloaded = true;
        _pairs[promoted] = *stretch;
        _missing.reset(promoted);
        for (std::size_t i = 0; i < _promoted.size(); ++i) free.reset(*stretch + i);
    }
    std::uint32_t pair = 0;
    for (std::size_t table = 0; table < tableCount; ++table) {
        if (!_missing[table]) continue;
        while (pair < pairCount && !free[pair]) ++pair;
        if (pair == pairCount) return;
        _pairs[table] = pair++;
        _missing.reset(table);
    }
}

/// Registers for `count` words in a row. The pair that the command hands over for the application's
/// buffers is read until the end.
std::uint32_t ExecuteIndirectUniformABI::takeTemporaries(std::uint32_t count) {
    constexpr auto kept = IndirectStateLoad::buffers, keptEnd = kept + 2;
    // A run that would touch the kept pair starts behind it, and the registers skipped are not
    // used. If that pair were 6 and 7, four registers asked for at 4 would begin at 8.
    if (_temporaries < keptEnd && _temporaries + count > kept) _temporaries = keptEnd;
    const auto first = _temporaries;
    _temporaries += count;
    return first;
}

/// Loads go to temporary registers until the tables are no longer needed. What fits exactly comes
/// first, then what is short.
bool ExecuteIndirectUniformABI::redirect() {
    // Fixed before any pair is given out, so the ranking does not shift on the way. If two tables
    // are missing, a run of 4 is taken before runs of 2, and those before a run of 8.
    const auto wanted = std::uint32_t(2 * _missing.count());
    const auto rank = [&](const Candidate& run) {
        return run.length == wanted ? std::pair(0u, run.first) : std::pair(run.length, 0u);
    };
    std::stable_sort(_candidates.begin(), _candidates.end(),
                     [&](const Candidate& a, const Candidate& b) { return rank(a) < rank(b); });
    for (const auto& [first, length] : _candidates) {
        if (_missing.none()) break;
        const auto temporary = takeTemporaries(length);
        // The whole run moves, even if tables need just a part of it, because a load looks up its
        // first register and fills the rest from there.
        for (std::uint32_t i = 0; i < length; ++i) _redirected[first + i] = temporary + i;
        const auto end = std::min(first + length, 2 * pairCount - 2);
        // A run from 5 of length 4 covers 5 to 8 and gives just one pair, 6 and 7: the next would
        // need register 9. The pairs go to the missing tables in the order of the enumeration.
        for (auto even = roundUp(first, 2); even + 2 <= end && _missing.any(); even += 2) {
            std::size_t table = 0;
            while (!_missing[table]) ++table;
            _pairs[table] = even / 2;
            _missing.reset(table);
        }
    }
    return _missing.none();
}

// Plans for all loads before any is written. Each failure returns before moveTables, so a plan
// that fails adds no instructions to the encoder.
bool ExecuteIndirectUniformABI::setProgramSharedRegisterCount(
    const std::vector<LoadOperation>& loads) {
    constexpr std::uint32_t mostTemporaries = 128, leastInvariantRegisters = 18;
    for (const auto& load : loads) {
        if (!require(load)) return false;
    }
    assignPairs(loads);
    if (_missing.any() && !redirect()) return false;
    _scratch = takeTemporaries(2);
    if (_temporaries > mostTemporaries) return false;
    moveTables();
    // Raises the count and never lowers it. At most 128 temporary registers got this far, so the
    // result fits into eight bits.
    _encoder.invariantSpillRegisters = std::uint8_t(std::max(
        {std::uint32_t(_encoder.invariantSpillRegisters), leastInvariantRegisters, _temporaries}));
    return true;
}

void ExecuteIndirectUniformABI::moveTables() {
    constexpr struct {
        Table table;
        std::uint32_t source;
    } moves[] = {
        {buffers, IndirectStateLoad::buffers},
        {arguments, IndirectStateLoad::arguments},
        {pipeline, IndirectStateLoad::pipeline},
        {attributeStrides, IndirectStateLoad::attributeStrides},
        {pass, IndirectStateLoad::pass},
    };
    bool moved = false;
    for (const auto& [table, source] : moves) {
        if (!_pairs[table]) continue;
        _encoder.add(UniformMove::of(source, 2 * *_pairs[table], UniformMove::two));
        moved = true;
    }
    // The pairs just written are read by the loads of promoted tables that follow, so the moves
    // are closed first.
    if (moved) _encoder.add(indirectUniformEnd);
    if (!_preloaded) return;
    // Table i goes to the pair i places after the first. preparePromotedResourceTable relies on
    // this order.
    for (std::uint32_t i = 0; i < _promoted.size(); ++i) {
        loadPromoted(_promoted[i], *_pairs[promoted] + i);
    }
}

std::uint32_t ExecuteIndirectUniformABI::uniformRegisterEnd() const {
    std::uint32_t last = 0;
    for (std::size_t table = 0; table < tableCount; ++table) {
        const bool isList = table == promoted && _preloaded;
        if (_pairs[table]) {
            last = std::max(last, *_pairs[table] + (isList ? std::uint32_t(_promoted.size()) : 0));
        }
    }
    // From a pair to the register behind it: pair 5 is registers 10 and 11, which gives 12.
    // Without any table the answer is 2.
    return 2 * last + 2;
}

// ---- Promoted tables

void ExecuteIndirectUniformABI::loadPromoted(std::uint32_t bindPoint, std::uint32_t pair) {
    constexpr std::uint32_t addressBytes = 8;
    const auto [table, slot] = *sourceOf(bindPoint, _type);
    _encoder.add(TableLoad{}
                     .set<TableLoad::Register>(2 * pair)
                     .set<TableLoad::LoadsTable>()
                     .set<TableLoad::Count>(2)
                     .set<TableLoad::Offset>(addressBytes * slot)
                     .set<TableLoad::HasOffset>()
                     .set<TableLoad::TablePair>(*_pairs[table]));
}

// With one shared pair, each call loads the table anew and overwrites the one before, so a caller
// must have finished with the last answer. With preloaded tables nothing is loaded here.
std::uint32_t ExecuteIndirectUniformABI::preparePromotedResourceTable(std::uint32_t bindPoint) {
    if (!_preloaded) {
        loadPromoted(bindPoint, *_pairs[promoted]);
        _encoder.add(indirectUniformEnd);
        return *_pairs[promoted];
    }
    // One end mark, before the first use, covers all tables that moveTables preloaded.
    if (!_waitedForPreloads) _encoder.add(indirectUniformEnd);
    _waitedForPreloads = true;
    const auto place = std::find(_promoted.begin(), _promoted.end(), bindPoint);
    return *_pairs[promoted] + std::uint32_t(place - _promoted.begin());
}

// ---- Loads

/// Calls `visit(first register, count, bytes before it)` for as much as one instruction loads.
template <class Visitor>
void eachLoad(std::uint32_t first, std::uint32_t count, Visitor&& visit) {
    // The third argument is in bytes, four for each register. If an instruction could load 16,
    // then 20 registers would become 16 from byte 0 and 4 from byte 64.
    for (std::uint32_t done = 0; done < count; done += TableLoad::most) {
        visit(first + done, std::min(count - done, TableLoad::most), 4 * done);
    }
}

TableLoad tableLoad(std::uint32_t first, std::uint32_t count, std::uint32_t pair) {
    return TableLoad{}
        .set<TableLoad::Register>(first)
        .set<TableLoad::RegisterHigh>(first)
        .set<TableLoad::Count>(count)
        .set<TableLoad::TablePair>(pair);
}

void ExecuteIndirectUniformABI::setTemporary(std::uint32_t number, std::uint64_t value) {
    _encoder.add(TemporaryConstant{}
                     .set<TemporaryConstant::Register>(number)
                     .set<TemporaryConstant::RegisterHigh>(number)
                     .set<TemporaryConstant::Value>(value));
}

void ExecuteIndirectUniformABI::addUniformDMA(std::uint32_t first, std::uint32_t count,
                                              std::uint64_t address) {
    const auto temporary = standIn(first);
    if (!temporary) {
        _encoder.addUniformDMA(first, count, address);
        return;
    }
    for (std::uint32_t i = 0; i < count; ++i, address += 4) {
        // Both halves are set for each word, so that a step across a 4 GiB boundary reaches the
        // high one too: after 0xFFFFFFFC it becomes 1.
        setTemporary(_scratch, address);
        setTemporary(_scratch + 1, address >> 32);
        _encoder.add(TemporaryLoad::of(*temporary + i, _scratch, 0));
    }
    _encoder.add(indirectUniformEnd);
}

// The offset is in bytes. The emulated load wants the register number of the table, hence 2 *
// pair, while the table load takes the pair itself.
void ExecuteIndirectUniformABI::addIndirectUniformDMA(std::uint32_t first, std::uint32_t count,
                                                      std::uint32_t pair, std::uint32_t offset) {
    if (const auto temporary = standIn(first)) {
        return _encoder.addEmulatedIndirectUniformDMA(*temporary, count, 2 * pair, offset);
    }
    eachLoad(first, count, [&](std::uint32_t number, std::uint32_t length, std::uint32_t before) {
        _encoder.add(tableLoad(number, length, pair)
                         .set<TableLoad::Offset>(offset + before)
                         .set<TableLoad::HasOffset>());
    });
}

void ExecuteIndirectUniformABI::addUnalignedIndirectUniformDMA(std::uint32_t first,
                                                               std::uint32_t count,
                                                               std::uint32_t pair,
                                                               std::uint32_t offset) {
    // The emulated load takes the byte offset as it is, so a redirected run needs no address in
    // the scratch registers.
    if (standIn(first)) return addIndirectUniformDMA(first, count, pair, offset);
    eachLoad(first, count, [&](std::uint32_t number, std::uint32_t length, std::uint32_t before) {
        // Computed again for each instruction, because the offset grows with what has been loaded.
        setScratchAddress(pair, offset + before);
        // HasOffset stays unset here: the field then names the scratch register, by its doubled
        // number, in place of a number of bytes.
        _encoder.add(tableLoad(number, length, pair).set<TableLoad::Offset>(2 * _scratch));
    });
}

// Leaves the result in _scratch and may use the register after it for the table's address. There
// are three ways, the shortest first: below the limit, offset 16 takes one instruction, while 20
// is no multiple of 8 and takes two. Larger offsets are first set as a constant.
void ExecuteIndirectUniformABI::setScratchAddress(std::uint32_t pair, std::uint32_t offset) {
    const auto table = _scratch + 1;
    if (offset < AddSmallOffset::limit && offset % 8 == 0) {
        return _encoder.add(AlignedTableAddress::of(_scratch, pair, offset));
    }
    _encoder.add(TableAddress::of(table, pair));
    if (offset < AddSmallOffset::limit) {
        return _encoder.add(AddSmallOffset::of(_scratch, table, offset));
    }
    setTemporary(_scratch, offset);
    _encoder.add(AddRegister::of(_scratch, table));
}

/// The argument buffer names the texture; the name leads to its state.
void ExecuteIndirectUniformABI::addIndirectImageStateDMA(WordSource texture, bool writtenState,
                                                         std::uint32_t number) {
    const auto argumentBuffer = preparePromotedResourceTable(texture.table);
    // Fetches one word of the eight-byte entry; slot 3 starts at byte 24.
    _encoder.addEmulatedIndirectUniformDMA(_scratch, 1, 2 * argumentBuffer, 8 * texture.slot);
    _encoder.add(TextureIndexFirst::of(_scratch));
    _encoder.add(TextureIndexSecond::of(_scratch));
    // Only now, when the name is in the scratch register: if the promoted tables share a pair,
    // this call replaces the argument buffer's address.
    const auto heap = preparePromotedResourceTable(heapOf(writtenState));
    _encoder.add(ImageTableLoad{}
                     .set<ImageTableLoad::FirstRegister>(number)
                     .set<ImageTableLoad::Count>(1)
                     .set<ImageTableLoad::Index>(2 * _scratch)
                     .set<ImageTableLoad::TablePair>(heap));
    raiseImageRegisterEnd(number + 1);
}

void ExecuteIndirectUniformABI::loadTextures(const LoadOperation& load) {
    for (auto texture = load.first; texture < load.end(); ++texture) {
        const auto& word = _remap.textures[texture];
        if (!word.isLoaded()) continue;
        // The register follows the position in the load, so textures that are skipped leave gaps.
        // With first 2 and firstRegister 8, texture 4 goes to register 10.
        addIndirectImageStateDMA(word, _remap.getsWrittenState[texture],
                                 load.firstRegister + texture - load.first);
    }
}

/// `wordBytes`: of what the words count.
bool ExecuteIndirectUniformABI::loadWords(const LoadOperation& load, std::uint32_t wordBytes) {
    bool reached = true;
    eachRun(_remap, load, [&](WordSource word, std::uint32_t first, std::uint32_t length) {
        // The walk over the runs goes on after a failure, so the rest of them are passed over
        // here.
        if (!reached) return;
        const auto table = tableOf(word);
        // Has to stand before the lookup of the pair: tableOf names the table of buffers for this
        // word too, but what is wanted is that table's own address, not an entry in it.
        if (load.kind == LoadOperation::addresses && table &&
            word.table == ExecuteIndirectTable::frequency3) {
            const auto registers = length == 2 ? UniformMove::two : UniformMove::one;
            return _encoder.add(UniformMove::of(IndirectStateLoad::buffers, first, registers));
        }
        // A word from no known table is reported. A table without a pair fails silently.
        reached = table ? _pairs[*table].has_value() : reportSecondLevel();
        if (reached) {
            // Slot 3 is byte 12 for values and byte 24 for addresses.
            addIndirectUniformDMA(first, length, *_pairs[*table], wordBytes * word.slot);
        }
    });
    return reached;
}

// Here load.table is no bind point but chooses the kind of state: 0 for samplers, 1 for a single
// image state, which starts load.first words into the area. Other numbers load nothing.
void ExecuteIndirectUniformABI::loadConstantStates(const LoadOperation& load) {
    const auto area = _constants.samplerArea();
    if (load.table == 0) {
        _encoder.addSamplerStateDMA(load.firstRegister, load.registers(_remap.samplerWords()),
                                    area);
    }
    if (load.table == 1) _encoder.addImageStateDMA(load.firstRegister, 1, area + 4ull * load.first);
}

bool ExecuteIndirectUniformABI::load(const LoadOperation& load) {
    const auto first = load.firstRegister;
    switch (load.kind) {
        case LoadOperation::values:
            return loadWords(load, 4);
        case LoadOperation::addresses:
            return loadWords(load, 8);
        case LoadOperation::images:
            loadTextures(load);
            break;
        case LoadOperation::fromBuffer:
            // The table's own instructions are written while the arguments are evaluated, and so
            // stand before the load that reads through it.
            addUnalignedIndirectUniformDMA(
                first, load.count, preparePromotedResourceTable(load.table), 4 * load.first);
            break;
        case LoadOperation::constants:
            addUniformDMA(first, load.count, _constants.address() + 4ull * load.first);
            break;
        case LoadOperation::constantStates:
            loadConstantStates(load);
            break;
        case LoadOperation::constantsAddress:
            _encoder.addUniformConstant(first, std::uint32_t(_constants.address()));
            _encoder.addUniformConstant(first + 1, std::uint32_t(_constants.address() >> 32));
            break;
        case LoadOperation::zero:
            _encoder.addUniformConstant(first, 0);
            break;
        case LoadOperation::imageRegisters:
            // Loads nothing; it only makes sure that the encoder counts these registers.
            raiseImageRegisterEnd(first + load.count);
            break;
        // Samplers come here when they have no runs, so there is nothing to write. Unknown kinds
        // were refused while planning.
        default:
            break;
    }
    return true;
}

// Has to be last: the targets include the pairs that held tables, and any load through such a
// table would afterwards read from a wrong address.
void ExecuteIndirectUniformABI::restoreRedirected() {
    for (const auto& [uniform, temporary] : _redirected) {
        _encoder.add(UniformMove::of(temporary, uniform, UniformMove::one));
    }
    if (!_redirected.empty()) _encoder.add(indirectUniformEnd);
}

}  // namespace

// ---- The program

std::unique_ptr<ExecuteIndirectProgram> ExecuteIndirectProgram::make(
    ProgramVariantType variant, const CompiledProgram& program, const ProgramBindingRemap& remap,
    const UniformBlock& constants) {
    constexpr std::uint32_t mostRegisters = 256;
    // Answers null if the program uses too many uniform registers, if the plan fails or if a load
    // cannot be written. The half-made program is then freed with its pointer.
    const auto used = program.tables.program.u32(ProgramField::uniformRegisters);
    if (used > mostRegisters) return nullptr;

    std::unique_ptr<ExecuteIndirectProgram> made(new ExecuteIndirectProgram(variant));
    // In front of the others stands what says how much local memory they have.
    if (variant != ProgramVariantType::userVertex) {
        made->encoder.headerForm = ESLStateLoadEncoderGen1::HeaderForm::programOnly;
    }
    ExecuteIndirectUniformABI registers(made->encoder, programType(variant), remap, constants);
    const auto& loads = program.bindings.loads;
    if (!registers.setProgramSharedRegisterCount(loads)) return nullptr;
    for (const auto& load : loads) {
        if (!registers.load(load)) return nullptr;
    }
    registers.restoreRedirected();
    // Tables may lie above the registers that the program itself uses, so the larger of the two
    // ends counts.
    made->uniformRegisters = std::max(registers.uniformRegisterEnd(), used);
    return made;
}

// The encoder must be finished before its size is asked for, as the buffer is made exactly that
// large.
void ExecuteIndirectProgram::finish(Heap& heap) {
    encoder.finish();
    _memory = HeapBuffer(heap, encoder.size());
    copyToMemory();
}

void ExecuteIndirectProgram::patchTempSpillSize(std::uint32_t temporaries,
                                                std::uint32_t spillBytes) {
    encoder.patchLdshdrTempSpillSize(temporaries, spillBytes);
    // Before finish there is no memory, and the patched encoder is copied later. Afterwards the
    // whole program is copied again into the same buffer, so a patch must not make it longer.
    if (_memory) copyToMemory();
}

// Needs the buffer that finish makes; it does not check for it.
void ExecuteIndirectProgram::copyToMemory() {
    std::memcpy(_memory.cpuAddress(), encoder.program().data(), encoder.size());
}

}  // namespace Zarn
