/// The part of the walker that reads the records of encoders, with their streams and tables.
#include <bit>
#include <cstring>

#include "driver/hardware/indirect_execution.h"
#include "driver/hardware/render_words.h"
#include "driver/hardware/scissor_words.h"
#include "platform/gpu/fast_draw.h"
#include "platform/gpu/format.h"
#include "platform/gpu/read.h"
#include "platform/gpu/record_check.h"
#include "platform/gpu/stream.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

/// Follows one stream of the record. Answers the address of its end word, 0 after a fault.
std::uint64_t walkStream(RecordCheck& check, StreamKind kind, std::uint64_t start,
                         const auto& checkItem, WalkDepth depth = WalkDepth::all) {
    // A start without memory ends the check at once, since the stream would be read from there.
    // The 0 tells the caller that there is no end to compare.
    if (!check.memory(start, 4, "a control stream")) return 0;
    StreamVisitor visitor;
    visitor.item = [&](const StreamItem& item) {
        if (check.prints()) check.print(item.address, describe(kind, item));
        checkItem(item);
    };
    visitor.fault = [&](std::uint64_t at, const std::string& text) { check.fault(at, text); };
    // Only a full walk goes into the commands that a stream starts; with any other depth it stays
    // out of them.
    visitor.entersCommands = depth == WalkDepth::all;
    return followStream(kind, start, visitor);
}

/// Numbers that the application, or another program, may have left anywhere.
void arguments(RecordCheck& check, std::uint64_t address, std::uint64_t size, const char* what) {
    if (!check.memory(address, size, what)) return;
    // Reached only for memory that is there, so that a bad address is not reported twice. An
    // address of 0x1002 is a fault, since it is 2 bytes past a whole word.
    if (address % 4 != 0) check.fault(address, formatted("%s lie between two words", what));
}

void link(RecordCheck& check, const StreamItem& item) {
    check.memory(item.target(), 4, "the target of a link");
}

// --- Compute ---------------------------------------------------------------------------------

void computeItem(RecordCheck& check, const StreamItem& item) {
    switch (ComputeItemWord::fromRaw(item.word()).item()) {
        case ComputeItem::launch: {
            // This form has a layout of its own, so its program is taken from
            // IndirectExecutionStart, and the checks below, which expect the other layout, are
            // left out.
            if (item.as<LaunchHeader>().get<LaunchHeader::StartsCommands>()) {
                const auto start = item.as<IndirectExecutionStart>();
                check.memory(start.passProgram.get<LaunchProgram::Address>(), 8,
                             "a state-load program");
                return;
            }
            const bool fromMemory = item.as<LaunchHeader>().get<LaunchHeader::FromMemory>();
            check.memory(item.as<LaunchProgram>(4).get<LaunchProgram::Address>(), 8,
                         "a state-load program");
            // A direct launch is told by its size alone. Any other one names arguments in memory:
            // 24 bytes if FromMemory is set, 12 if not.
            if (item.size != sizeof(DirectLaunch)) {
                arguments(check, item.target(2), fromMemory ? 24 : 12, "the arguments of a launch");
            }
            return;
        }
        case ComputeItem::link:
            // A link may still be without a target when it is walked. It is let through, since
            // there is no address to check yet.
            if (item.target() != undecidedTarget) link(check, item);
            return;
        case ComputeItem::substream: {
            constexpr unsigned substreams = 4;
            const auto selected = item.as<SubstreamSelect>().get<SubstreamSelect::Substream>();
            // Selections count from 1, and 0 passes too: 4 is the last that is allowed, and 5 is
            // reported as substream 4.
            if (selected > substreams) {
                check.fault(item.address, formatted("substream %u", unsigned(selected) - 1));
            }
            return;
        }
        case ComputeItem::synchronise:
        case ComputeItem::returns:
        case ComputeItem::end:
            return;
    }
}

/// Threadgroups that are put aside leave their registers in memory. Where only memory says how
/// large they are, they may have as many as a core runs.
void preemption(RecordCheck& check, const ZarnSpillDesc& room, const StreamItem& item) {
    constexpr std::uint32_t ofAnyThreadgroup = 1, ofLargeOnes = 9;
    const bool isKnown = item.size == sizeof(DirectLaunch);
    // A save class of 5 is enough for a direct launch, which needs 1, but not for one whose size
    // stands in memory, which needs 9.
    if (room.preemptionSaveClass < (isKnown ? ofAnyThreadgroup : ofLargeOnes)) {
        check.fault(item.address, "a launch has too little memory to be put aside");
    }
}

void spill(RecordCheck& check, const ZarnSpillDesc& spill) {
    check.memoryOrNone(spill.driverPrograms, 1, "the driver programs of a spill descriptor");
}

void counterSample(RecordCheck& check, const CounterSample& sample) {
    // A value of its own says that there is no buffer, so it must not be looked up as a resource.
    if (sample.resource != sample.none) check.resource(sample.resource, "a counter sample buffer");
}

void samplerPool(RecordCheck& check, const SamplerPool& pool) {
    if (pool.count != 0) check.memory(pool.address, 1, "the sampler pool");
}

void computeBody(RecordCheck& check, const ZarnComputeCommandRec& body,
                 WalkDepth depth = WalkDepth::all) {
    // Set from within the walk, so that the test for a timestamp has to come after walkStream().
    bool hasWork = false;
    const auto end = walkStream(
        check, StreamKind::compute, body.controlStream,
        [&](const StreamItem& item) {
            computeItem(check, item);
            if (ComputeItemWord::fromRaw(item.word()).item() != ComputeItem::launch) return;
            // A launch that starts commands counts as work too, since the item is asked only for
            // its kind.
            hasWork = true;
            if (body.preemptionAllowed) preemption(check, body.spill, item);
        },
        depth);
    if (body.commandBufferTimestamp && !hasWork) check.fault("a timestamp needs work to be taken");
    // With an end of 0 the walk has failed, and a second fault would say nothing new. Otherwise
    // the stream has to stop exactly where the record says, so that one that ends early is found
    // as well as one that runs on.
    if (end != 0 && end != body.streamEnd) {
        check.fault(end, formatted("the stream ends here, not at %llx", wide(body.streamEnd)));
    }
    check.memoryOrNone(body.contextSwitchArea, 1, "the context-switch area");
    if (body.slotsValid) {
        for (const auto slot : body.slots) check.memory(slot, 8, "a slot of the record");
    }
    samplerPool(check, body.samplerPool);
    spill(check, body.spill);
    counterSample(check, body.counterSample);
}

// --- Render ----------------------------------------------------------------------------------

/// A table from which the draws of a record take entries by number.
struct EntryTable {
    const char* entry;
    std::uint64_t count;
};

/// `writtenEnd` says how far the table was filled, unless it was copied here from the storage of
/// another command buffer: then all of its memory counts.
EntryTable entryTable(const char* entry, std::uint64_t start, std::uint64_t entrySize,
                      std::uint64_t writtenEnd) {
    const auto memory = arena().find(start);
    // A missing table is no fault by itself, since the draws may take nothing from it. With a
    // count of 0, the first index that is checked against it becomes the fault.
    if (!memory) return {entry, 0};
    const auto memoryEnd = memory->gpuAddress + memory->size;
    // With entries of 16 bytes, a table at 0x1000 that is filled up to 0x1040 has 4. An end at
    // 0x900 cannot belong to it; then memory that reaches to 0x2000 counts as 256 entries.
    const bool known = writtenEnd >= start && writtenEnd <= memoryEnd;
    return {entry, ((known ? writtenEnd : memoryEnd) - start) / entrySize};
}

struct RecordTables {
    EntryTable scissors, depthBiases;
};

void tableIndex(RecordCheck& check, const EntryTable& table, std::uint64_t at,
                std::uint64_t index) {
    if (index >= table.count) {
        check.fault(at,
                    formatted("%s %u of %llu", table.entry, unsigned(index), wide(table.count)));
    }
}

void primitiveState(RecordCheck& check, const RecordTables& tables, const StreamItem& item) {
    const auto words = item.as<StatePointer>().get<StatePointer::Words>();
    const auto* block = check.memory(item.target(), 4 * words, "a block of primitive state");
    if (!block || words == 0) return;
    const auto kinds = read<PrimitiveStateKinds>(block);
    if (!kinds.get<PrimitiveStateKinds::TableIndices>()) return;
    // Word 0 holds the kinds, and each kind before the indices takes one word. With three of them
    // the indices are word 4, so that the block needs at least 5 words.
    const auto index = 1u + std::popcount(kinds.get<PrimitiveStateKinds::BeforeTableIndices>());
    if (index >= words) return check.fault(item.target(), "a block of primitive state is cut off");
    const auto indices = read<TableIndices>(block + 4 * index);
    tableIndex(check, tables.scissors, item.target(), indices.get<TableIndices::Scissor>());
    // Draws without a depth bias name entry 0, written or not.
    const auto depthBias = indices.get<TableIndices::DepthBias>();
    if (depthBias != 0) tableIndex(check, tables.depthBiases, item.target(), depthBias);
}

/// The values stand in the order of the flags.
void stateUpdate(RecordCheck& check, const StreamItem& item) {
    const auto update = item.as<StateUpdate>();
    std::size_t program = 0;
    if (update.get<StateUpdate::Program>()) {
        // Word 0 holds the flags; a restart index and the needs of the program take one word each
        // if they are there. With both, the program begins at word 3, with neither at word 1.
        program =
            1 + update.get<StateUpdate::RestartIndex>() + update.get<StateUpdate::ProgramNeeds>();
    } else if (update.get<StateUpdate::ProgramOnly>()) {
        // Counted from the end here: an item of 20 bytes has 5 words, so the program begins at
        // word 4, or at word 3 if there is a tessellation scale.
        program = item.size / 4 - 1 - update.get<StateUpdate::TessellationScale>();
    }
    if (program != 0) {
        check.memory(item.as<VertexProgram>(4 * program).get<VertexProgram::Address>(), 8,
                     "a state-load program");
    }
}

/// Indexed draws and patches begin with the address of their indices or factors, and end with how
/// much lies behind it.
void draw(RecordCheck& check, const StreamItem& item) {
    constexpr std::uint32_t nothingBehind = 0xFFFFFFFF;
    const auto draw = item.as<DrawWord>();
    const bool indexed = draw.get<DrawWord::Indexed>();
    // The last word may say that nothing lies behind the address, which is then not looked at.
    // Otherwise one byte is asked for: this shows that the address lies in memory, not that the
    // whole draw fits.
    if (indexed && item.word(item.size / 4 - 1) != nothingBehind) {
        check.memory(item.target(), 1, "the indices or factors of a draw");
    }
    if (draw.get<DrawWord::Indirect>()) {
        // The address of indices or factors comes first, and so moves that of the arguments from 1
        // to 2.
        arguments(check, item.target(indexed ? 2 : 1), 16, "the arguments of a draw");
    }
}

void renderItem(RecordCheck& check, const RecordTables& tables, const StreamItem& item) {
    switch (RenderItemWord::fromRaw(item.word()).item()) {
        case RenderItem::statePointer:
            return primitiveState(check, tables, item);
        case RenderItem::stateUpdate:
            return stateUpdate(check, item);
        case RenderItem::draw:
        case RenderItem::patches:
            return draw(check, item);
        case RenderItem::link:
            // A link without a target is not excused here, as it is in computeItem().
            return link(check, item);
        case RenderItem::barrier:
        case RenderItem::end:
            return;
    }
}

/// Memoryless attachments have an address without memory, and so have their stencil and levels.
void attachment(RecordCheck& check, std::uint64_t address) {
    constexpr std::uint64_t memoryless = 0xEEEE0000, end = std::uint64_t(1) << 32;
    // 0xEEEE0040 lies in the range and is passed over, while 0x100000000 is the first address
    // above it that is checked again.
    if (address < memoryless || address >= end)
        check.memoryOrNone(address, 1, "a depth or stencil attachment");
}

// Shared by the second half of a render record and by fast renders, which both keep this part
// under common. A pass need not use each of these places, so the addresses are checked with
// memoryOrNone().
void commonRenderBody(RecordCheck& check, const Zarn3DCommandCommonRec& body) {
    for (const auto& program : {body.background, body.endOfTile[0], body.endOfTile[1]}) {
        check.memoryOrNone(program.program.get<TileProgramAddress::Address>(), 8,
                           "a program of the tile");
    }
    for (const auto& surface :
         {body.depthLoad, body.depthStore, body.stencilLoad, body.stencilStore}) {
        attachment(check, surface.address);
        attachment(check, surface.metadata);
    }
    check.memoryOrNone(body.layerMask, 256, "the layer mask");
    check.memoryOrNone(body.contextSwitchArea, 1, "the context-switch area");
    spill(check, body.spill);
    counterSample(check, body.counterSample);
}

// Needs check.segment, which says how far the tables were filled. The walker comes here only with
// a record that has one.
void firstHalf(RecordCheck& check, const ZarnRenderCommandRec& body) {
    const auto& [tiling, rendering] = body;
    // The tables are named in the rendering part, though it is the stream of the tiling part that
    // takes entries from them. They have to be known before the walk, since primitiveState()
    // compares indices with their counts.
    const RecordTables tables{
        entryTable("scissor", rendering.common.scissorTable, sizeof(IPFEncoderGen4::ScissorBits),
                   check.segment->scissorEnd),
        entryTable("depth bias", rendering.common.depthBiasTable,
                   sizeof(IPFEncoderGen4::DepthBiasBits), check.segment->depthBiasEnd)};
    walkStream(check, StreamKind::render, tiling.controlStream,
               [&](const StreamItem& item) { renderItem(check, tables, item); });

    for (const auto area : tiling.contextSwitchAreas) {
        check.memoryOrNone(area, 1, "the context-switch area");
    }
    for (const auto table : tiling.rateMapTables) check.memoryOrNone(table, 1, "a rate table");
    check.memoryOrNone(tiling.rateMapFlags, 1, "the flag block of the rate map");
    check.memoryOrNone(tiling.scratchBlock, 32, "the scratch block");
    spill(check, tiling.spill);
    counterSample(check, tiling.counterSample);
}

void secondHalf(RecordCheck& check, const Zarn3DCommandRec& rendering) {
    commonRenderBody(check, rendering.common);
    check.memoryOrNone(rendering.visibilityResults, 1, "the visibility results");
    check.memoryOrNone(rendering.rateMapFlags, 1, "the flag block of the rate map");
    samplerPool(check, rendering.samplerPool);
}

void fastRenderBody(RecordCheck& check, const ZarnFastRenderCommandRec& body) {
    // With 0 there is no draw to read; the common part is checked all the same.
    if (body.controlStream != 0) readFastDraw(check, body);
    commonRenderBody(check, body.common);
}

void geometryEmulation(RecordCheck& check, const GeometryEmulationRec& emulation,
                       const EncoderIdentification& pass) {
    check.resource(emulation.stateResource, "the state block of the emulated geometry");
    for (const auto& command : emulation.commands) {
        // Each command is a whole compute record of its own: the hardware record comes first, and
        // the body that is read here follows it.
        const auto body =
            read<ZarnComputeCommandRec>(command + sizeof(ZarnStreamHardwareCommandRec));
        computeBody(check, body);
        // The functions have to carry the identification of the pass byte for byte, so that work
        // of another encoder is not taken for its own.
        if (std::memcmp(&body.identification, &pass, sizeof pass) != 0) {
            check.fault("object or mesh functions of another encoder");
        }
    }
}

}  // namespace

void walkBody(RecordCheck& check, CommandType type, const std::uint8_t* body, WalkDepth depth) {
    switch (type) {
        case CommandType::compute:
            return computeBody(check, read<ZarnComputeCommandRec>(body), depth);
        case CommandType::render:
        case CommandType::renderWithGeometryEmulation: {
            const auto pass = read<ZarnRenderCommandRec>(body);
            if (pass.tiling.skip) return;  // nobody reads the rest
            // A record may be checked in parts. For vertices, the first half and any emulated
            // geometry are walked; for pixels, the second half alone; otherwise both halves and
            // the geometry.
            if (check.part != RecordPart::pixels) firstHalf(check, pass);
            if (check.part != RecordPart::vertices) secondHalf(check, pass.rendering);
            if (type == CommandType::render || check.part == RecordPart::pixels) return;
            return geometryEmulation(check, read<GeometryEmulationRec>(body + sizeof pass),
                                     pass.rendering.identification);
        }
        case CommandType::fastRender:
            return fastRenderBody(check, read<ZarnFastRenderCommandRec>(body));
        case CommandType::machineLearning: {
            const auto work = read<MachineLearningCommandRec>(body);
            return check.print(formatted("waits for %llu, signals %llu", wide(work.waitValue),
                                         wide(work.signalValue)));
        }
    }
}

}  // namespace platform::gpu
