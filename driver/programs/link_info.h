/// What a compiled binary, a program or a dynamic library, offers to others and needs from them. It
/// is read out of the compiler's image once; the dynamic loader works with nothing else. The places
/// of addresses in code and data were checked against the image, so patching them needs no care.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "driver/common/slot_mask.h"
#include "driver/compiler/compiler_reply.h"
#include "driver/resources/heap.h"
#include "platform/runtime/mutex.h"

namespace Zarn {

class Device;
class SamplerGen2;

namespace DynamicLoader {

/// Where the loadable sections of a binary lie. The data of a program are its constants, those of a
/// library its section of that name. A section that the binary does not have is empty.
class PlacedSections {
public:
    BufferView& operator[](SectionGroup group) { return _views[std::size_t(group)]; }
    const BufferView& operator[](SectionGroup group) const { return _views[std::size_t(group)]; }

private:
    std::array<BufferView, std::size_t(SectionGroup::dataCommon) + 1> _views;
};

/// Entries of the table through which linked code reaches the resources of a command.
struct GlobalBindings {
    std::uint64_t buffers = 0;
    SlotMask textures = {};
    std::uint64_t samplers = 0, threadgroupBuffers = 0;

    bool any() const {
        return buffers != 0 || textures.any() || samplers != 0 || threadgroupBuffers != 0;
    }
    GlobalBindings& operator|=(const GlobalBindings& other);
};

/// What code needs of whoever runs it.
struct Requirements {
    std::uint32_t temporaryRegisters = 0, interfaceRegisters = 0;
    std::uint32_t spillBytes = 0;
    std::uint32_t lmSpillBytes = 0, sgprLMBytes = 0;  ///< in local memory
    bool hasSideEffects = false, readsTGSRs = false, requiresBuiltinState = false;
    bool hasTextureStores = false;

    /// Enough for both.
    Requirements& operator|=(const Requirements& other);
};

/// What the last few links have made, if it is still in use: the next one may come out the same.
template <class Piece>
class LastLinked {
public:
    /// With `tried` at 0 the latest one, then the one before it, and so on; none after the first.
    std::shared_ptr<const Piece> next(std::size_t& tried) const {
        std::lock_guard lock(_lock);
        while (tried < _pieces.size()) {
            if (auto piece = _pieces[tried++].lock()) return piece;
        }
        return nullptr;
    }
    void add(const std::shared_ptr<const Piece>& piece) const {
        constexpr std::size_t most = 4;
        const auto isOther = [&](const auto& known) {
            return known.owner_before(piece) || piece.owner_before(known);
        };
        std::lock_guard lock(_lock);
        std::erase_if(_pieces,
                      [&](const auto& known) { return known.expired() || !isOther(known); });
        _pieces.insert(_pieces.begin(), piece);
        if (_pieces.size() > most) _pieces.pop_back();
    }

private:
    mutable platform::Mutex _lock;
    mutable std::vector<std::weak_ptr<const Piece>> _pieces;
};

class LinkInfo;

struct ExternalSymbolInfo {
    enum class Kind : std::uint8_t {
        address,     ///< in a section
        moduleData,  ///< in the binary's share of the memory of each thread
        binding,     ///< in the table of global bindings; `bindings` has the one that it is
        sampler,     ///< the identifier of a constant sampler
    };
    Kind kind = Kind::address;
    SectionGroup section = SectionGroup::text;
    std::uint64_t offset = 0;
    const LinkInfo* owner = nullptr;
    Requirements needs = {};  ///< of a function
    GlobalBindings bindings = {};
};

/// Slots of the global offset table, relative to the binary's own part of it.
class GOTEntryLayout {
public:
    struct Slot {
        std::uint32_t place, bytes;
    };
    /// The slot of a symbol. Whoever asks first decides its size, a power of two.
    Slot insert(std::string_view symbol, std::uint32_t bytes);
    std::uint32_t bytes() const { return _bytes; }

private:
    std::map<std::string, Slot, std::less<>> _slots;
    std::uint32_t _bytes = 0;
};

/// The part of all global offset tables of this process that belongs to one binary, for as long as
/// it lives. Any pipeline can thus link any binaries, and code need not know which.
class GOTRange {
public:
    /// Before all parts lies what the driver itself tells linked code.
    static constexpr std::uint32_t builtinStateBytes = 152;

    GOTRange() = default;
    explicit GOTRange(std::uint32_t bytes);
    GOTRange(GOTRange&& other) noexcept { *this = std::move(other); }
    GOTRange& operator=(GOTRange&& other) noexcept {
        std::swap(_base, other._base);
        std::swap(_bytes, other._bytes);
        return *this;
    }
    ~GOTRange();

    std::uint32_t base() const { return _base; }
    std::uint64_t end() const { return std::uint64_t(_base) + _bytes; }
    std::uint32_t bytes() const { return _bytes; }

private:
    std::uint32_t _base = builtinStateBytes, _bytes = 0;
};

/// An address that only linking can tell.
struct ExternalReference {
    enum class Kind : std::uint8_t {
        low,  ///< in code: half of the address
        high,
        branch,   ///< in code: becomes a branch to the address
        pointer,  ///< in data: the address
        offset,   ///< in data: the place in the symbol's section
        slot8,    ///< in the global offset table
        slot4,
        slot2,  ///< of a symbol that is a number
    };
    Kind kind;
    std::string symbol;
    std::uint32_t place;  ///< in the code, the data, or the binary's part of the table

    bool isInTable() const { return kind >= Kind::slot8; }
};

/// An address within the binary itself, or the place of a slot of the global offset table.
struct InternalReference {
    enum class Kind : std::uint8_t {
        low,        ///< in code: adds the section's address to an offset; keeps the lower half
        high,       ///< the same, but keeps the upper half
        upperHalf,  ///< in code: adds the upper half of the section's address
        pointer,    ///< in data: adds the section's address
        slot,       ///< in code: the number of a table slot, counted in units of its size
    };
    Kind kind;
    SectionGroup section = SectionGroup::text;
    std::uint32_t place = 0;
    std::uint32_t slot = 0, slotUnit = 1;
    std::uint32_t before = 0;  ///< what the compiler put there; only in code
};

/// The one whose immediate stands at this place in code.
inline AddressInstruction instructionAt(const std::uint8_t* code, std::uint32_t place) {
    std::uint64_t raw = 0;
    std::memcpy(&raw, code + place - AddressInstruction::immediateOffset,
                AddressInstruction::bytes);
    return AddressInstruction::fromRaw(raw);
}
/// Changes it.
template <class Edit>
void editInstruction(const BufferView& code, std::uint32_t place, Edit&& edit) {
    auto instruction = instructionAt(code.cpuAddress, place);
    edit(instruction);
    const auto raw = instruction.raw();
    std::memcpy(code.cpuAddress + place - AddressInstruction::immediateOffset, &raw,
                AddressInstruction::bytes);
}

/// Filled once, then only read, but for the tables that links remember. Other binaries refer to it
/// by its address: it does not move.
class LinkInfo {
public:
    LinkInfo() = default;
    LinkInfo(const LinkInfo&) = delete;
    LinkInfo& operator=(const LinkInfo&) = delete;

    /// False when the image contradicts itself.
    bool initialize(const CorvicDeserializedReply& reply, Device& device, std::string name,
                    bool isDynamicLibrary);

    /// Makes new sections refer to themselves, also with code that was copied from others.
    void applyInternalRelocations(const PlacedSections& sections) const;
    /// What an application binds to a symbol of constants or common data. An unknown name, or a
    /// value that does not fit into the section, changes nothing.
    void applySPIRelocation(std::string_view symbol, std::uint64_t value,
                            const PlacedSections& sections) const;
    void applySPIConstantRelocation(std::string_view symbol, std::span<const std::uint8_t> bytes,
                                    const PlacedSections& sections) const;
    /// Whether copies of the code can differ from pipeline to pipeline: they hold addresses of
    /// others, where self-contained code looks into the table of its pipeline.
    bool holdsForeignAddresses() const;
    /// All ones for a symbol that is not exported.
    std::uint64_t addressForSymbol(std::string_view symbol, std::uint64_t base) const;

    using Symbols = std::map<std::string, ExternalSymbolInfo, std::less<>>;

    std::string name;
    std::uint32_t programIdentifier = 0;
    Symbols exportedSymbols;
    std::optional<ExternalSymbolInfo> globalConstructor;  ///< runs before anything else
    std::vector<ExternalReference> externalReferences;
    GOTRange table;
    /// Of a program: all that it calls finds its way by these tables.
    LastLinked<HeapBuffer> lastTable, lastConstructors;

    Requirements needs;  ///< of the functions that count towards the binary
    /// Of the functions that stand in for the state of a fragment pipeline.
    Requirements statelessFunctionNeeds;
    bool anyFunctionRequiresBuiltinState = false;
    GlobalBindings bindings;

    /// Memory of each thread.
    std::uint32_t mainDataBytes = 0, moduleDataBytes = 0, moduleDataAlignment = 1;
    std::uint32_t maximumThreads = 0;  ///< of a threadgroup; 0: no limit of its own

private:
    friend class LinkInfoReader;

    Symbols _privateSymbols;  ///< only for what applications bind
    std::vector<InternalReference> _internalReferences;
    std::vector<std::shared_ptr<SamplerGen2>> _constantSamplers;
};

}  // namespace DynamicLoader
}  // namespace Zarn
