/*
 * Turns the load operations of a compiled program into instructions that fill its registers, in a
 * form that can be copied and patched for a launch. The builder goes over the same list of
 * operations once per kind of source, appending to one encoder while it counts in `sections` and
 * notes argument offsets in `patches`; the three have to stay in step. The constructor runs it and
 * then points the encoder at the code. An encoder for indirect launches may follow, `require`
 * adjusts both to linked functions, and `finish` closes both.
 */
#include "driver/programs/load_state.h"

#include <algorithm>
#include <array>
#include <tuple>

#include "driver/device/device.h"
#include "driver/hardware/driver_slots.h"

namespace Zarn {

// ---- The state-load program

/// Writes the instructions of a state-load program in the order in which `StateLoadSections` tells
/// them apart: states out of the application's tables, loads relative to the argument block, loads
/// relative to an argument, and those that are complete.
class StateLoadBuilder {
public:
    StateLoadBuilder(ProgramVariantESLState& state, const ArgumentTableLayout& layout,
                     const CompiledProgram& program)
        : _state(state),
          _encoder(state.encoder),
          _layout(layout),
          _remap(program.remap),
          _loads(program.bindings.loads),
          _constantsAddress(taggedAddress(state.uniforms.address(), program.tables.load)) {}

    // The passes leave an end in bytes and counts of instructions, not positions. Another order,
    // or an instruction added between two passes, would shift later instructions against their
    // counts and patches.
    void build() {
        loadTableStates();
        loadFromArgumentBlock();
        loadFromBuffers();
        loadConstants();
    }

private:
    void loadTableStates();
    void loadFromArgumentBlock();
    void loadFromBuffers();
    void loadConstants();

    std::uint32_t tableBase(bool second);
    // Notes the argument together with the position at which the next instruction will begin, so
    // it has to be called right before the instruction to patch is added.
    void addPatch(DriverArgumentOffset argument) {
        _state.patches.push_back(argument.raw());
        _state.patches.push_back(std::uint32_t(_encoder.size()));
    }

    static std::uint64_t taggedAddress(std::uint64_t address, const MetadataTable& load) {
        if (!load.flag(LoadField::taggedConstants)) return address;
        return TaggedAddress{}
            .set<TaggedAddress::Address>(address)
            .set<TaggedAddress::Tag>(0xFF)
            .set<TaggedAddress::Kind>(load.flag(LoadField::taggedTwice) ? 9 : 0)
            .raw();
    }

    ProgramVariantESLState& _state;
    ESLStateLoadEncoderGen1& _encoder;
    const ArgumentTableLayout& _layout;
    const ProgramBindingRemap& _remap;
    const std::vector<LoadOperation>& _loads;
    const std::uint64_t _constantsAddress;
    std::array<std::optional<std::uint32_t>, 2> _tableBases;  ///< pairs of uniform registers
};

/// Loads the address of one of the two tables of image states into a pair of registers.
std::uint32_t StateLoadBuilder::tableBase(bool second) {
    // A table gets its pair on first use. The pair's number is the count so far: with one taken,
    // the next is pair 1, registers 2 and 3, and the register end rises to at least 4. The two
    // zeros hold the place of the address.
    auto& pair = _tableBases[second];
    if (pair) return *pair;
    pair = _state.sections.frontAddresses++;
    addPatch(_layout.tableBaseArgumentOffsets[second]);
    const auto first = 2 * *pair;
    _encoder.addUniformConstant(first, 0);
    _encoder.addUniformConstant(first + 1, 0);
    _encoder.uniformRegisterEnd = std::max(_encoder.uniformRegisterEnd, first + 2);
    return *pair;
}

/// Textures that an argument buffer names: the name is read from the buffer, then the state from a
/// table.
void StateLoadBuilder::loadTableStates() {
    constexpr auto slots = TemporaryLoad::offsets;  // that one address reaches
    struct TableImage {
        std::uint32_t buffer, part, slot, number;
        std::uint32_t tableBase;
        bool operator<(const TableImage& other) const {
            return std::tie(buffer, part, slot, number) <
                   std::tie(other.buffer, other.part, other.slot, other.number);
        }
    };
    std::vector<TableImage> images;
    // Collects first, since `tableBase` adds its instructions during this loop: the table
    // addresses thus stand ahead of the loads that use them, and their entries come first in
    // `patches`.
    for (const auto& load : _loads) {
        if (load.kind != LoadOperation::images) continue;
        for (auto texture = load.first; texture < load.end(); ++texture) {
            const auto& source = _remap.textures[texture];
            if (source.kind != WordSource::Kind::argumentBuffer) continue;
            // The slot is split into a part, which goes into the address, and a remainder for the
            // load itself. If one address reached 16 slots, slot 35 would be part 2 with remainder
            // 3: 8 * 16 * 2 + 8 * 3 = 280 bytes, which is 35 * 8.
            images.push_back({source.table, source.slot / slots, source.slot % slots,
                              load.firstRegister + texture - load.first,
                              tableBase(_remap.getsWrittenState[texture])});
        }
    }
    constexpr std::uint32_t nameRegister = 2;  // a temporary, behind the buffer's address
    if (!images.empty()) _encoder.add(stateLoadContinue);
    // Images of one buffer and part become neighbours, so that the address is set up once for the
    // group.
    std::sort(images.begin(), images.end());
    const TableImage* last = nullptr;
    for (const auto& image : images) {
        if (!last || last->buffer != image.buffer || last->part != image.part) {
            ++_state.sections.frontConstants;
            addPatch(_layout.argumentOffsetForBindIndex(image.buffer));
            // The low half starts out with the byte offset of the part, so putting in the buffer's
            // address must not lose it.
            _encoder.add(TemporaryConstant{}
                             .set<TemporaryConstant::Register>(0)
                             .set<TemporaryConstant::Value>(8 * slots * image.part));
            _encoder.add(TemporaryConstant{}.set<TemporaryConstant::Register>(1));
            _encoder.invariantSpillRegisters =
                std::max(_encoder.invariantSpillRegisters, std::uint8_t(4));
        }
        last = &image;
        _encoder.add(TemporaryLoad::of(nameRegister, 0, image.slot));
        _encoder.add(indirectUniformEnd);
        _encoder.add(TextureIndexFirst::of(nameRegister));
        _encoder.add(TextureIndexSecond::of(nameRegister));
        _encoder.add(ImageTableLoad{}
                         .set<ImageTableLoad::FirstRegister>(image.number)
                         .set<ImageTableLoad::Count>(1)
                         .set<ImageTableLoad::Index>(2 * nameRegister)
                         .set<ImageTableLoad::TablePair>(image.tableBase));
        _encoder.imageRegisterEnd = std::max(_encoder.imageRegisterEnd, image.number + 1);
    }
    while (_encoder.size() % 8 != 0) _encoder.add(stateLoadPadding);
    _state.sections.frontBytes = std::uint32_t(_encoder.size());
}

void StateLoadBuilder::loadFromArgumentBlock() {
    auto& count = _state.sections.relative;
    for (const auto& load : _loads) {
        if (load.kind == LoadOperation::imageRegisters) {
            _encoder.imageRegisterEnd =
                std::max(_encoder.imageRegisterEnd, load.firstRegister + load.count);
        }
        // A load may draw on several sources. This pass takes the runs that lie in the argument
        // block and leaves the others to the passes for their source.
        eachRun(_remap, load, [&](WordSource word, std::uint32_t first, std::uint32_t length) {
            if (word.kind != WordSource::Kind::argumentBlock) return;
            switch (load.kind) {
                case LoadOperation::values:
                    // One run can take several instructions, so the encoder's own count is added,
                    // not 1. The last argument is an offset into the block: value slot 5 lies 20
                    // bytes behind the start of the values.
                    count += _encoder.addUniformDMA(first, length,
                                                    _remap.valuesOffset() + 4 * word.slot);
                    break;
                case LoadOperation::images:
                    count +=
                        _encoder.addImageStateDMA(first, length, _remap.textureOffset(word.slot));
                    break;
                case LoadOperation::samplers:
                    _encoder.addSamplerStateDMA(first, length, _remap.samplerOffset(word.slot));
                    ++count;
                    break;
                case LoadOperation::addresses:
                    count += _encoder.addUniformDMA(first, length, _remap.bufferOffset(word.slot));
                    break;
                default:
                    break;
            }
        });
    }
}

void StateLoadBuilder::loadFromBuffers() {
    // Adds one entry per instruction and, unlike `addPatch`, no position: the instructions of this
    // section follow one another, so the order of the entries tells which is meant. Three
    // instructions for one bind point add its argument offset three times.
    const auto count = [&](std::uint32_t instructions, std::uint32_t bindPoint) {
        _state.sections.direct += instructions;
        _state.patches.insert(_state.patches.end(), instructions,
                              _layout.argumentOffsetForBindIndex(bindPoint).raw());
    };
    for (const auto& load : _loads) {
        if (load.kind == LoadOperation::fromBuffer && std::int32_t(load.table) >= 0) {
            count(_encoder.addUniformDMA(load.firstRegister, load.count, 4ull * load.first),
                  load.table);
        }
        eachRun(_remap, load, [&](WordSource word, std::uint32_t first, std::uint32_t length) {
            if (word.kind != WordSource::Kind::argumentBuffer) return;
            // Samplers and addresses take eight bytes each in an argument buffer, so slot 3 is
            // read at byte 24.
            if (load.kind == LoadOperation::samplers) {
                _encoder.addSamplerStateDMA(first, length, 8ull * word.slot);
                count(1, word.table);
            } else if (load.kind == LoadOperation::addresses) {
                count(_encoder.addUniformDMA(first, length, 8ull * word.slot), word.table);
            }
        });
    }
}

void StateLoadBuilder::loadConstants() {
    const auto& uniforms = _state.uniforms;
    // The addresses used here are known when the variant is made, so these instructions need
    // neither a count nor a patch. They are what remains behind the counted sections.
    for (const auto& load : _loads) {
        const auto first = load.firstRegister;
        switch (load.kind) {
            case LoadOperation::constants:
                _encoder.addUniformDMA(first, load.count, uniforms.address() + 4ull * load.first);
                break;
            case LoadOperation::constantStates:
                // Table 0 copies sampler states from the start of the area, table 1 a single image
                // state found `first` words into it. For other tables nothing is written.
                if (load.table == 0) {
                    _encoder.addSamplerStateDMA(first, load.registers(_remap.samplerWords()),
                                                uniforms.samplerArea());
                } else if (load.table == 1) {
                    _encoder.addImageStateDMA(first, 1, uniforms.samplerArea() + 4ull * load.first);
                }
                break;
            case LoadOperation::constantsAddress:
                _encoder.addUniformConstant(first, std::uint32_t(_constantsAddress));
                _encoder.addUniformConstant(first + 1, std::uint32_t(_constantsAddress >> 32));
                break;
            case LoadOperation::zero:
                _encoder.addUniformConstant(first, 0);
                break;
            default:
                break;
        }
    }
}

// ---- The whole

ProgramVariantESLState::ProgramVariantESLState(Device& device, const ArgumentTableLayout& layout,
                                               const CompiledProgram& program, BufferView code,
                                               bool executeIndirect)
    : encoder(layout.variant),
      uniforms(device, program.tables, program.remap.customBorderColors, executeIndirect),
      _device(device),
      _variant(layout.variant),
      _leastTemporaries(layout.variant == ProgramVariantType::userCompute ? 8 : 0) {
    using P = ProgramField;
    const auto& info = program.tables.program;
    _ownNeeds = {info.u32(P::temporaries), info.u32(P::spillBytes), info.u32(P::interfaceRegisters),
                 info.u32(P::invariantSpillBytes)};
    _needs = _ownNeeds;
    StateLoadBuilder(*this, layout, program).build();

    // Linked functions find their tables in these two buffers.
    const auto linkTables = layout.variant == ProgramVariantType::userCompute
                                ? slots({ComputeSlot::linkTable, ComputeSlot::constructorTable})
                                : slots({RenderSlot::linkTable, RenderSlot::constructorTable});
    if (layout.isUser && program.uses.used.buffers.words[0] & linkTables) {
        // The offset is taken before the padding that keeps the place free. The place lies behind
        // the last section, so the counts and patches made by the builder still hold.
        linkedSamplers = {std::uint32_t(encoder.size()), std::uint8_t(program.remap.samplerExtent)};
        for (int i = 0; i < 4; ++i) encoder.add(stateLoadPadding);
    }
    setProgram(encoder, program, code);
}

void ProgramVariantESLState::setupExecuteIndirectESL(const CompiledProgram& program,
                                                     const ProgramBindingRemap& remap,
                                                     BufferView code) {
    executeIndirect = ExecuteIndirectProgram::make(_variant, program, remap, uniforms);
    // Without a result the program just has no indirect form. The current `_needs` go in, and
    // later calls of `require` reach this encoder too.
    if (executeIndirect) setProgram(executeIndirect->encoder, program, code);
}

/// What a state-load program starts.
void ProgramVariantESLState::setProgram(ESLStateLoadEncoderGen1& encoder,
                                        const CompiledProgram& program, BufferView code) const {
    const auto& info = program.tables.program;
    encoder.patchLdshdr(_needs.temporaries, code.gpuAddress + program.tables.entryOffset, code.size,
                        _needs.spillBytes, _needs.invariantSpillBytes != 0);
    encoder.tail = program.reply.metadata(SectionGroup::metadata2).get<std::uint16_t>(1);

    if (const auto phase = program.tables.constantPhaseOffset) {
        // `phases[0]` exists here, because `ProgramTables` sets the offset only if this list has
        // an entry.
        const auto phases = info.vector<MetadataTable>(ProgramField::constantPhase);
        encoder.constantPhaseRegisters = std::uint8_t(phases[0].u32(2));
        encoder.continuation = code.gpuAddress + *phase;
    }
}

// Takes the larger figure, not the sum. In a user's compute program, whose least is 8, own 6
// temporaries and linked 5 give 8, while linked 12 give 12. The invariant spill stays the
// program's own.
ProgramVariantESLState::Needs ProgramVariantESLState::needsWith(const Needs& linked) const {
    return {std::max({_ownNeeds.temporaries, linked.temporaries, _leastTemporaries}),
            std::max(_ownNeeds.spillBytes, linked.spillBytes),
            std::max(_ownNeeds.interfaceRegisters, linked.interfaceRegisters),
            _ownNeeds.invariantSpillBytes};
}

void ProgramVariantESLState::require(const Needs& linked) {
    // Starts from the program's own needs, not from the last result, so a call with smaller needs
    // brings the figures down again.
    _needs = needsWith(linked);
    encoder.patchLdshdrTempSpillSize(_needs.temporaries, _needs.spillBytes);
    if (executeIndirect) {
        executeIndirect->patchTempSpillSize(_needs.temporaries, _needs.spillBytes);
    }
}

void ProgramVariantESLState::finish(std::uint32_t localMemory) {
    // Empty needs still bring in the least number of temporaries, which the constructor did not
    // apply. The figures and the local memory are set before the encoder is finished.
    require({});
    encoder.setLocalMemory(localMemory);
    encoder.finish();
    // `setupExecuteIndirectESL` has to come before this call, or its program would stay
    // unfinished.
    if (executeIndirect) {
        executeIndirect->encoder.setLocalMemory(localMemory);
        executeIndirect->finish(_device.heaps->indirectCode);
    }
}

}  // namespace Zarn
