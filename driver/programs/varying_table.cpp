/*
 * Turns the inputs of up to two fragment programs into lists of words for the rasterizer: a
 * header, then an entry for each input it keeps. The lists are first built on the CPU, where each
 * varying is traced through the link tables to the slot of a vertex output. The constructor then
 * writes them into one heap buffer, once per provoking-vertex mode, so the blocks differ just in
 * the mode of flat entries. Entries with a named output are remembered by offset, so that patch
 * can move them later without the metadata; a caller that needs a separate copy clones the table
 * first.
 */
#include "driver/programs/varying_table.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "driver/common/unaligned.h"
#include "driver/hardware/primitive_state_words.h"
#include "driver/programs/compiled_program.h"
#include "driver/programs/render_metadata.h"

namespace Zarn {
namespace {

// A longer list makes the whole table fail in make, before memory is allocated.
constexpr std::size_t mostInputs = 127;

/// An input of a fragment program, as its compiler describes it.
struct FragmentInput {
    std::int8_t kind;
    std::uint32_t varying, components, destination, slotOffset;

    /// Named by the functions of the application.
    bool isVarying() const {
        return kind == varyingInput || kind == varyingInput9 || kind == varyingInput10;
    }
};

std::vector<FragmentInput> readInputs(const MetadataTable& fragment) {
    using I = FragmentInputField;
    std::vector<FragmentInput> inputs;
    for (const auto& input : fragment.vector<MetadataTable>(FragmentField::inputs)) {
        inputs.push_back({input.get<std::int8_t>(I::kind), input.u32(I::varying),
                          input.u32(I::components), input.u32(I::destination),
                          input.u32(I::slotOffset)});
    }
    return inputs;
}

/// All other inputs: what the rasterizer knows, and outputs that every vertex program can have.
/// Those outputs lie in front of the varyings, in this order, when the list has them.
struct BuiltinInput {
    std::int8_t kind;
    std::uint8_t source, components;
    bool isOutput, isFlat;
    std::uint8_t mode;
    bool isSecond = false;  ///< of two inputs of this kind

    // Kind alone decides, except for pairs, where varying 0 means the first row and any other
    // value the second.
    bool matches(const FragmentInput& input) const {
        return input.kind == kind && (kind != pairInput || (input.varying != 0) == isSecond);
    }
};
// The order of the output rows is the order of their slots. With all three present they start at
// slots 1, 2 and 4, and the varyings begin at 6.
constexpr BuiltinInput builtinInputs[] = {
    {0, 0, 1, false, false, 1},  //
    {5, 2, 2, false, false, 1},  //
    {primitiveIdentifierInput, 3, 1, false, true, 0},
    {firstSlotInput, 1, 1, true, false, 1},
    {pairInput, 5, 2, true, false, 3},
    {pairInput, 5, 2, true, false, 1, true},
};

/// `VaryingEntry::Mode` of flat inputs, by provoking-vertex mode.
constexpr std::uint8_t provokingVertex[] = {0, 3, 1};

struct VertexOutput {
    std::uint32_t location = 0;  ///< in halves of a slot
    std::uint8_t interpolation = 0;
    bool isInterpolated = true;
    std::string name = {};
};

/// What the varyings of a fragment program are in the vertex program.
class LinkedOutputs {
public:
    explicit LinkedOutputs(const MetadataTable& link)
        : _outputOfVarying(link.vector<std::uint32_t>(FragmentLinkField::outputOfVarying)),
          _outputs(link.vector<MetadataTable>(FragmentLinkField::outputs)) {}

    // Goes from the varying to an output number, and from there, past the fixed outputs, to the
    // description. A number outside either list gives nothing, which makes read fail.
    std::optional<VertexOutput> find(std::uint32_t varying) const {
        using O = VertexOutputField;
        if (varying >= _outputOfVarying.size()) return std::nullopt;
        // Added in 64 bits, so that a huge number from the image cannot wrap around to a small one
        // and pass the check below.
        const auto number = std::uint64_t(_outputOfVarying[varying]) + O::fixedOutputs;
        if (number >= _outputs.size()) return std::nullopt;
        const auto output = _outputs[number];
        return VertexOutput{output.u32(O::location), output.u8(O::interpolation),
                            !output.flag(O::isNotInterpolated),
                            std::string(output.string(O::name))};
    }

private:
    const MetadataVector<std::uint32_t> _outputOfVarying;
    const MetadataVector<MetadataTable> _outputs;
};

}  // namespace

// ---- Lists

struct ProgramVaryingTable::List {
    struct Entry {
        VaryingEntry word;
        bool isFlat = false;
        std::string name = {};        ///< of the output that it is
        std::uint32_t firstSlot = 0;  ///< where that would lie at location 0
    };
    // Slots are handed out from 1, so a list that takes no vertex outputs still ends at 1.
    VaryingHeader header = VaryingHeader{}.set<VaryingHeader::SlotEnd>(1);
    std::vector<Entry> entries;
    // Moved up by read, past the built-in outputs that the list uses.
    std::uint32_t firstSlot = 1;  ///< of varyings

    /// False when an input has no output.
    bool read(const std::vector<FragmentInput>& inputs, const LinkedOutputs& outputs);
    /// The driver's own vertex programs write varying after varying. They have nothing else.
    void readFixedSlots(const std::vector<FragmentInput>& inputs);

private:
    void add(const FragmentInput& input, std::uint32_t components, std::uint32_t slotEnd,
             Entry entry);
    void addVarying(const FragmentInput& input, const VertexOutput& output);
};

// Finishes an entry and keeps the header in step with it. The word holds the component count less
// one, so 4 components are stored as 3.
void ProgramVaryingTable::List::add(const FragmentInput& input, std::uint32_t components,
                                    std::uint32_t slotEnd, Entry entry) {
    using H = VaryingHeader;
    entry.word.set<VaryingEntry::ComponentsMinusOne>(components - 1)
        .set<VaryingEntry::Interpolated>(!entry.isFlat)
        .set<VaryingEntry::Destination>(input.destination);
    entries.push_back(std::move(entry));
    // The maximum makes the order of the inputs irrelevant, and a slot end of 0 leaves the
    // header's end as it is.
    header.set<H::Components>(header.get<H::Components>() + components)
        .set<H::SlotEnd>(std::max<std::uint64_t>(header.get<H::SlotEnd>(), slotEnd));
}

// Locations count half slots, so they are halved here. With firstSlot 1, slotOffset 2, location 6
// and 3 components, the base is 3, the slot is 6 and the end is 9.
void ProgramVaryingTable::List::addVarying(const FragmentInput& input, const VertexOutput& output) {
    constexpr std::uint8_t usual = 0, flat = 1;
    std::uint32_t mode = 1;
    // Other interpolations keep mode 1. For flat outputs that is a placeholder, replaced in each
    // block when the table is written.
    if (output.interpolation == usual) mode = input.kind == varyingInput9 ? 2 : 3;
    const auto first = firstSlot + input.slotOffset, slot = first + output.location / 2;
    // An output that is not interpolated passes 0 and so does not extend the header's end. The
    // entry's own Interpolated bit follows the interpolation value instead.
    add(input, input.components, output.isInterpolated ? slot + input.components : 0,
        {VaryingEntry{}.set<VaryingEntry::Mode>(mode).set<VaryingEntry::Slot>(slot),
         output.interpolation == flat, output.name, first});
}

// Needs two passes: a varying may stand in front of a built-in input in the list, yet its slot
// depends on how many built-in outputs there are.
bool ProgramVaryingTable::List::read(const std::vector<FragmentInput>& inputs,
                                     const LinkedOutputs& outputs) {
    std::uint32_t slots[std::size(builtinInputs)] = {};
    for (std::size_t i = 0; i < std::size(builtinInputs); ++i) {
        const auto& builtin = builtinInputs[i];
        if (!builtin.isOutput) continue;
        slots[i] = firstSlot;
        if (std::any_of(inputs.begin(), inputs.end(),
                        [&](const FragmentInput& input) { return builtin.matches(input); })) {
            // Added once per row, however many inputs match it.
            firstSlot += builtin.components;
        }
    }
    for (const auto& input : inputs) {
        if (input.isVarying()) {
            const auto output = outputs.find(input.varying);
            if (!output) return false;
            addVarying(input, *output);
            continue;
        }
        // An input that matches no row gets no entry and does not make the list fail. Rows that
        // are no outputs have slot 0 and leave the header's end alone.
        for (std::size_t i = 0; i < std::size(builtinInputs); ++i) {
            const auto& builtin = builtinInputs[i];
            if (!builtin.matches(input)) continue;
            add(input, builtin.components, builtin.isOutput ? slots[i] + builtin.components : 0,
                {VaryingEntry{}
                     .set<VaryingEntry::Source>(builtin.source)
                     .set<VaryingEntry::Mode>(builtin.mode)
                     .set<VaryingEntry::Slot>(slots[i]),
                 builtin.isFlat});
        }
    }
    return true;
}

// Needs no link tables. The location is twice the varying, which addVarying halves again, so
// varying 3 lands in slot 4. The outputs have no name, so patch never touches these entries.
void ProgramVaryingTable::List::readFixedSlots(const std::vector<FragmentInput>& inputs) {
    for (auto input : inputs) {
        if (input.kind != varyingInput) continue;
        input.slotOffset = 0;
        addVarying(input, {.location = 2 * input.varying});
    }
}

// ---- Tables

std::unique_ptr<ProgramVaryingTable> ProgramVaryingTable::make(Heap& heap,
                                                               const CompiledProgram& program,
                                                               Outputs outputs) {
    const auto& tables = program.tables;
    const MetadataTable fragments[] = {program.reply.metadata(SectionGroup::metadata2).table(0),
                                       tables.root.table(RenderTable::fragment)};
    // Both fragment programs are linked against the same vertex outputs.
    const LinkedOutputs ofFunction(tables.loadRoot.table(RenderTable::fragmentLink));
    std::vector<List> lists;
    for (const auto& fragment : fragments) {
        List list;
        const auto inputs = readInputs(fragment);
        if (outputs == Outputs::inFixedSlots) {
            list.readFixedSlots(inputs);
        } else if (!list.read(inputs, ofFunction)) {
            return nullptr;
        }
        if (list.entries.size() > mostInputs) return nullptr;
        // An empty list leaves not even a header. If just the second program has inputs, its count
        // is therefore counts[0].
        if (!list.entries.empty()) lists.push_back(std::move(list));
    }
    return std::unique_ptr<ProgramVaryingTable>(new ProgramVaryingTable(heap, lists));
}

namespace {

// Header and entries must be equally large, since offsets advance by this size for both.
constexpr std::uint32_t wordBytes = sizeof(VaryingEntry);
static_assert(sizeof(VaryingHeader) == wordBytes);

}  // namespace

ProgramVaryingTable::ProgramVaryingTable(Heap& heap, const std::vector<List>& lists) : _heap(heap) {
    // One more word per list for its header: lists of 3 and 2 entries make blocks of 7 words.
    for (const auto& list : lists)
        _blockBytes += wordBytes * std::uint32_t(1 + list.entries.size());
    if (_blockBytes == 0) return;
    _memory = HeapBuffer(heap, blocks * _blockBytes);

    std::uint32_t offset = 0;
    for (std::size_t i = 0; i < lists.size(); ++i) {
        const auto& list = lists[i];
        counts[i] = std::uint32_t(list.entries.size());
        for (unsigned mode = 0; mode < blocks; ++mode) store(word(mode, offset), list.header);
        offset += wordBytes;
        for (const auto& entry : list.entries) {
            // The offset is relative to a block, so a single record serves all three copies.
            // Built-in inputs have no name and stay where they are.
            if (!entry.name.empty()) _named.push_back({entry.name, offset, entry.firstSlot});
            for (unsigned mode = 0; mode < blocks; ++mode) {
                // Changes a copy, as the mode of a flat entry is different in each block.
                auto copy = entry.word;
                if (entry.isFlat) copy.set<VaryingEntry::Mode>(provokingVertex[mode]);
                store(word(mode, offset), copy);
            }
            offset += wordBytes;
        }
    }
}

// Constructs an empty table, which allocates nothing, and then copies the bytes of all blocks.
// Earlier patches are thus carried over, and the named inputs come along so that the copy can be
// patched in turn.
std::unique_ptr<ProgramVaryingTable> ProgramVaryingTable::clone() const {
    std::unique_ptr<ProgramVaryingTable> copy(new ProgramVaryingTable(_heap, {}));
    copy->counts = counts;
    copy->_blockBytes = _blockBytes;
    copy->_named = _named;
    if (_blockBytes != 0) {
        copy->_memory = HeapBuffer(_heap, blocks * _blockBytes);
        std::memcpy(copy->_memory.cpuAddress(), _memory.cpuAddress(), blocks * _blockBytes);
    }
    return copy;
}

// Computes the slot from the stored base and not from the slot in memory, so patching again does
// not add up. Base 3 and location 10 give slot 8. Inputs whose name is absent keep their slot.
void ProgramVaryingTable::patch(const VertexOutputLocations& locations) {
    for (const auto& input : _named) {
        const auto location = locations.find(input.name);
        if (location == locations.end()) continue;
        for (unsigned mode = 0; mode < blocks; ++mode) {
            // Loaded and stored back whole, to keep the other fields, among them the mode that
            // belongs to this block.
            auto entry = load<VaryingEntry>(word(mode, input.offset));
            entry.set<VaryingEntry::Slot>(input.firstSlot + location->second / 2);
            store(word(mode, input.offset), entry);
        }
    }
}

}  // namespace Zarn
