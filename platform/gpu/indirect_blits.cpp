/// What blits do to indirect command buffers: commands are copied, or become empty again.
#include <algorithm>
#include <array>
#include <cstring>
#include <span>

#include "driver/hardware/indirect_blit_arguments.h"
#include "driver/hardware/indirect_draws.h"
#include "driver/hardware/render_words.h"
#include "platform/gpu/indirect_kernels.h"
#include "platform/gpu/read.h"

namespace platform::gpu {
namespace {

using namespace Zarn;
using Dispatches = IndirectComputeHeader;
using Draws = IndirectRenderHeader;

// An offset of 0 and the absent mark both say that the buffer has no such section.
bool isThere(IndirectSection section) {
    return section.offset != 0 && section.offset != IndirectSection::absent;
}

/// A command with all of its records, which lie in the sections of its buffer.
template <class Byte>
struct CommandOf {
    // Held by reference: the buffer's view must outlive the command, as the local ones in
    // `copyOrResetCommands` do.
    const IndirectMemory<Byte>& commands;
    std::uint64_t number;

    // `offset` shifts the start of the section while the stride stays, so it reaches the same
    // field in the record of whichever command this is.
    template <class Record>
    auto& at(IndirectSection section, std::uint32_t offset = 0) const {
        return commands.template at<Record>({section.offset + offset, section.stride}, number);
    }
    /// Changes a word or an item that may lie anywhere.
    template <class Item, class Change>
    void change(IndirectSection section, std::uint32_t offset, Change&& change) const {
        // The item is changed in a copy and written back bytewise, because its place need not be
        // aligned for its type. The section must be there and the item must end within the record,
        // since an absent section gives an empty span.
        auto* const place = &record(section)[offset];
        auto item = read<Item>(place);
        change(item);
        std::memcpy(place, &item, sizeof item);
    }
    // The bytes of this command in one section, empty when the section is absent or has no stride.
    // Loops over records can therefore run without asking first.
    std::span<Byte> record(IndirectSection section) const {
        const auto stride = isThere(section) ? section.stride : 0;
        if (stride == 0) return {};
        // The span is made from the address of its first byte. Reaching for the last byte
        // beforehand puts the far end through `at` too, before anyone gets the span.
        at<std::uint8_t>(section, stride - 1);
        return {&at<std::uint8_t>(section), stride};
    }
    // Arithmetic only, without a look at the memory or at whether the section is there. With a
    // section at 0x100 and a stride of 0x40, command 3 lies 0x1C0 behind the start of the buffer.
    std::uint64_t address(IndirectSection section) const {
        return commands.address + section.offset + section.stride * number;
    }
};
using Command = CommandOf<std::uint8_t>;
using Source = CommandOf<const std::uint8_t>;

// Members of the header rather than sections, so that one list serves two buffers whose offsets
// and strides differ.
template <class Header>
using Sections = std::span<IndirectSection Header::*const>;

// These are copied whole, and are also the places that `moved` recognises as the command's own.
// `stateLoads` is not among them: `copyDispatch` copies parts of it and sets the address that
// leads there.
constexpr IndirectSection Dispatches::*dispatchRecords[] = {&Dispatches::slots,
                                                            &Dispatches::buffers,
                                                            &Dispatches::arguments,
                                                            &Dispatches::pipelineWords,
                                                            &Dispatches::threadgroupMemory,
                                                            &Dispatches::pipelines,
                                                            &Dispatches::sizes,
                                                            &Dispatches::kinds,
                                                            &Dispatches::attributeStrides};
// The fragment and vertex state loads are left out here for the same reason: `copyDraw` takes over
// their branches and points the programs at the new place itself.
constexpr IndirectSection Draws::*drawRecords[] = {&Draws::streams,
                                                   &Draws::states,
                                                   &Draws::fragmentBuffers,
                                                   &Draws::vertexBuffers,
                                                   &Draws::objectBuffers,
                                                   &Draws::meshBuffers,
                                                   &Draws::vertexArguments,
                                                   &Draws::objectArguments,
                                                   &Draws::meshArguments,
                                                   &Draws::fragmentArguments,
                                                   &Draws::vertexPipelines,
                                                   &Draws::objectPipelines,
                                                   &Draws::meshPipelines,
                                                   &Draws::fragmentPipelines,
                                                   &Draws::drawBases,
                                                   &Draws::meshSizes,
                                                   &Draws::attributeStrides,
                                                   &Draws::patches,
                                                   &Draws::pipelines,
                                                   &Draws::objectThreadgroupLengths,
                                                   &Draws::objectThreadgroupOffsets};

// Pairs the sections by their meaning and copies as many bytes as the shorter record has. From 64
// bytes into 48 go the first 48; from 48 into 64, the last 16 of the target keep what they held. A
// section absent on either side copies nothing.
template <class Header>
void copyRecords(const Command& to, const Source& from, Sections<Header> sections) {
    for (const auto section : sections) {
        const auto source = from.record(from.commands.header<Header>().*section);
        const auto target = to.record(to.commands.header<Header>().*section);
        std::copy_n(source.begin(), std::min(source.size(), target.size()), target.begin());
    }
}

/// Addresses of the command's own records follow it to its new place.
template <class Header>
std::uint64_t moved(std::uint64_t address, const Command& to, const Source& from,
                    Sections<Header> sections) {
    for (const auto section : sections) {
        const auto old = from.commands.header<Header>().*section;
        // Unsigned on purpose of the test below: an address before the record wraps to a huge
        // offset and fails it too. With an old record at 0x1000 and a stride of 0x40, 0x1010 gives
        // offset 0x10 and is moved, while 0x1040 belongs to the next command and stays.
        const auto offset = address - from.address(old);
        if (isThere(old) && offset < old.stride) {
            return to.address(to.commands.header<Header>().*section) + offset;
        }
    }
    // Whatever points outside the listed records, such as a buffer bound to the command, means the
    // same from the new place and is kept.
    return address;
}

template <class Header>
void moveTable(IndirectSection Header::*table, const Command& to, const Source& from,
               Sections<Header> sections) {
    // Works on the target's copy, so `copyRecords` must have run, but the words in it are still
    // compared with the source's addresses. The record is taken as a row of 64-bit words, and a
    // rest shorter than 8 bytes is not touched.
    const auto record = to.record(to.commands.header<Header>().*table);
    for (std::size_t at = 0; at + sizeof(std::uint64_t) <= record.size(); at += 8) {
        std::uint64_t word;
        std::memcpy(&word, &record[at], sizeof word);
        word = moved(word, to, from, sections);
        std::memcpy(&record[at], &word, sizeof word);
    }
}

/// Whoever has none may be left out by a link to the end of the old place.
bool hasPipeline(const Command& command, IndirectSection pipelines) {
    // A buffer without a section for pipelines cannot say that one is missing, so its commands
    // count as having one.
    return !isThere(pipelines) || command.at<std::uint64_t>(pipelines) != noPipeline;
}

/// The part of a state-load program that its pipeline has written.
void copyBranch(const Command& to, IndirectSection toPrograms, const Source& from,
                IndirectSection fromPrograms, std::uint32_t branch) {
    // The target's branch offset is applied to both programs, so the two must be laid out alike,
    // and the source's must be there and no longer than the target's. What stands before the
    // branch stays the target's own.
    if (!isThere(toPrograms) || branch == IndirectSection::absent) return;
    const auto source = from.record(fromPrograms).subspan(branch);
    std::copy(source.begin(), source.end(), to.record(toPrograms).begin() + branch);
}

// ---- Dispatches

void copyDispatch(const Command& to, const Source& from) {
    const auto& header = to.commands.header<Dispatches>();
    const auto& source = from.commands.header<Dispatches>();
    // The order matters: the records are copied first, then the addresses in them are corrected,
    // then the launch gets what depends on its new place.
    copyRecords<Dispatches>(to, from, dispatchRecords);
    moveTable<Dispatches>(&Dispatches::arguments, to, from, dispatchRecords);
    auto& launch = to.at<IndirectComputeSlot>(header.slots).launch;
    // If the source was executed without a pipeline, its launch has been overwritten by a jump to
    // the end of the old slot. A copy of that jump would lead out of this buffer's sequence, so a
    // blank header and program replace it.
    if (!hasPipeline(to, header.pipelines)) {
        launch.header = {};
        launch.program = LaunchProgram{}.set<LaunchProgram::IndirectCommand>();
    }
    // The slot was copied whole and its program still points at the source's state loads.
    launch.program.set<LaunchProgram::Address>(to.address(header.stateLoads));
    // The local memory words stand outside the part that `copyBranch` takes, so they are copied on
    // their own.
    to.at<LocalMemoryWords>(header.stateLoads) = from.at<LocalMemoryWords>(source.stateLoads);
    copyBranch(to, header.stateLoads, from, source.stateLoads, header.branchOffset);
}

void resetDispatch(const Command& command) {
    const auto& header = command.commands.header<Dispatches>();
    // Blank bytes are enough for these. The arguments and the slot hold addresses of the command's
    // own records and are built anew below.
    for (const auto section :
         {header.buffers, header.threadgroupMemory, header.pipelineWords, header.pipelines}) {
        const auto record = command.record(section);
        std::fill(record.begin(), record.end(), std::uint8_t(0));
    }
    // Three of the arguments lead back into the command itself: to its size record, to a field
    // within the arguments and to their own start. Clearing loses them, so they are computed again
    // from the command's number.
    const auto self = command.address(header.arguments), size = command.address(header.sizes);
    auto& arguments = command.at<IndirectDispatchArguments>(header.arguments);
    arguments = {};
    arguments.size = size;
    arguments.threadsPerThreadgroup = size + offsetof(IndirectDispatchSize, threadsPerThreadgroup);
    arguments.region = self + offsetof(IndirectDispatchArguments, stageInRegion);
    arguments.self = self;
    auto& slot = command.at<IndirectComputeSlot>(header.slots);
    // Clears the whole slot, its end included; the program's mark and address have to be set after
    // that.
    slot = {};
    slot.launch.program.set<LaunchProgram::IndirectCommand>().set<LaunchProgram::Address>(
        command.address(header.stateLoads));
}

// ---- Draws

bool isEmpty(const Command& command, IndirectSection streams, std::uint32_t offset) {
    // `resetDraw` fills streams with this barrier, so finding it at the offset means that nothing
    // has been encoded there.
    return read<std::uint32_t>(&command.record(streams)[offset]) == RenderBarrier().raw();
}

void copyDraw(const Command& to, const Source& from) {
    const auto& header = to.commands.header<Draws>();
    const auto& source = from.commands.header<Draws>();
    copyRecords<Draws>(to, from, drawRecords);
    // Each stage has its own table of arguments, and each may point into the command's records.
    for (const auto table : {&Draws::vertexArguments, &Draws::objectArguments,
                             &Draws::meshArguments, &Draws::fragmentArguments}) {
        moveTable<Draws>(table, to, from, drawRecords);
    }
    copyBranch(to, header.fragmentStateLoads, from, source.fragmentStateLoads,
               header.fragmentBranchOffset);
    copyBranch(to, header.vertexStateLoads, from, source.vertexStateLoads,
               header.vertexBranchOffset);

    const bool inherits = header.flags.get<IndirectBufferFlags::InheritsPipeline>();
    // The copied stream may begin with a jump to the end of the source's stream. Two barriers
    // remove it, and they also make `isEmpty` true for offset 0, so the pointer there and the
    // fragment program are passed over below.
    if (!inherits && !hasPipeline(to, header.pipelines)) {
        to.at<std::array<RenderBarrier, 2>>(header.streams) = {};
    }
    // Two state pointers may stand at the start of the stream, 8 bytes apart; one that is still a
    // barrier must not be read as an address.
    for (const std::uint32_t offset : {0u, 8u}) {
        if (isEmpty(to, header.streams, offset)) continue;
        to.change<PrimitiveStateAddress>(header.streams, offset, [&](auto& state) {
            // The word count is read before `state` is replaced and is handed on in bytes: 6 words
            // become 24. Only the address changes.
            const auto words = state.pointer.template get<StatePointer::Words>();
            const auto old = streamAddress(state.pointer.raw(), state.addressLow);
            state = PrimitiveStateAddress::of(moved<Draws>(old, to, from, drawRecords), 4 * words);
        });
    }
    // The fragment program lies at a different place in the state record, depending on whether the
    // buffer inherits its pipeline or the command carries its own.
    const auto programOffset = inherits ? offsetof(IndirectInheritedState, program)
                                        : offsetof(IndirectPipelineState, fragment) +
                                              offsetof(FragmentStateWords, program);
    // `moved` could not correct this address, since the state loads are not among `drawRecords`;
    // it is set outright.
    if (!isEmpty(to, header.streams, 0)) {
        to.change<FragmentStageProgram>(header.states, programOffset, [&](auto& program) {
            program.template set<FragmentStageProgram::Address>(
                to.address(header.fragmentStateLoads));
        });
    }
    // Still a barrier where the launch would be: no draw has been encoded, and there is no program
    // to point anywhere.
    if (isEmpty(to, header.streams, header.launchOffset)) return;
    const auto vertexProgram = to.address(header.vertexStateLoads);
    // With an inherited pipeline the vertex program stands alone, 4 bytes behind the launch
    // offset; otherwise it is a field of the launch that begins there.
    if (inherits) {
        to.change<VertexProgram>(header.streams, header.launchOffset + 4, [&](auto& program) {
            program.template set<VertexProgram::Address>(vertexProgram);
        });
    } else {
        to.change<IndirectVertexLaunch>(header.streams, header.launchOffset, [&](auto& launch) {
            launch.program.template set<VertexStageProgram::Address>(vertexProgram);
        });
    }
}

void resetDraw(const Command& command) {
    const auto& header = command.commands.header<Draws>();
    const auto stream = command.record(header.streams);
    constexpr RenderBarrier nothing;
    // Barriers instead of zeros, because `isEmpty` looks for them. The stride must be a multiple
    // of a barrier's size, or the last write would run past the record.
    for (std::size_t at = 0; at < stream.size(); at += sizeof nothing) {
        std::memcpy(&stream[at], &nothing, sizeof nothing);
    }
    for (const auto section : {header.fragmentBuffers, header.vertexBuffers, header.pipelines}) {
        const auto record = command.record(section);
        std::fill(record.begin(), record.end(), std::uint8_t(0));
    }
}

}  // namespace

void copyOrResetCommands(const Launch& launch, const IndirectBlitArguments& record,
                         std::uint64_t commandsAddress, std::uint64_t sourceAddress) {
    const IndirectCommands commands(launch, commandsAddress);
    if (record.operation == IndirectBlitArguments::reset) {
        // One thread stands for one command, so the size of the launch says how many are reset or
        // copied, counted from the first.
        for (std::uint64_t i = 0; i < launch.threads(); ++i) {
            (record.isCompute ? resetDispatch : resetDraw)({commands, record.first + i});
        }
        return;
    }
    const IndirectMemory<const std::uint8_t> source(launch, sourceAddress);
    for (std::uint64_t i = 0; i < launch.threads(); ++i) {
        (record.isCompute ? copyDispatch : copyDraw)({commands, record.first + i},
                                                     {source, record.sourceFirst + i});
    }
}

void blitIndirectCommands(Launch& launch) {
    using Slots = IndirectBlitSlots;
    const auto record = launch.buffer<const IndirectBlitArguments>(Slots::record)[0];
    const auto addressOf = [&](std::uint32_t slot) {
        return launch.buffer<const std::uint8_t>(slot).address();
    };
    const bool copies = record.operation == IndirectBlitArguments::copy;
    // The source slot is looked up for copies alone. A reset passes 0, which `copyOrResetCommands`
    // does not use because it returns before the source is opened.
    copyOrResetCommands(launch, record, addressOf(Slots::commands),
                        copies ? addressOf(Slots::source) : 0);
}

}  // namespace platform::gpu
