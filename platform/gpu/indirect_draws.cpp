/*
 * Readies the draws of an indirect command buffer in two steps. `readDrawRanges` clips ranges
 * found in memory, stores how many draws each has and writes the jump that enters the buffer, or a
 * return for an empty range. `prepareIndirectDraws`, with one thread per draw, then chains the
 * draws through the word at the end of each stream, so its grid must be as wide as the range it
 * reads.
 */
#include "platform/gpu/indirect_draws.h"

#include "driver/hardware/indirect_draws.h"
#include "platform/gantrel/indirect.h"
#include "platform/gpu/indirect_kernels.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

/// The GPU would draw with the programs of the command before. Its first words are those that a
/// pipeline fills in: until there is one, they lead to its end.
void leaveOut(const IndirectCommands& commands, const IndirectRenderHeader& header,
              std::uint64_t command) {
    // The jump lands on the end word of the same stream, where `prepareIndirectDraws` has put a
    // barrier or the return, so the chain goes on even when the last draw is left out.
    const auto& [streams, stride] = header.streams;
    commands.at<RenderJump>({streams + header.statePointersOffset, stride}, command) =
        RenderJump::to(commands.addressOf(header.streams, command) + header.endOffset);
}

TLQIndirectCommandBufferExecutionRange rangeOf(const Launch& launch,
                                               const IndirectDrawExecution& execution,
                                               std::uint32_t commandCount) {
    // In memory, `range` is an address; otherwise the range itself is packed into it.
    if (execution.rangeKind == IndirectDrawExecution::inMemory) {
        return readRange(launch, execution.range, commandCount);
    }
    using Known = IndirectDrawExecution::KnownRange;
    const auto range = Known::fromRaw(execution.range);
    const auto first = std::uint32_t(range.get<Known::First>());
    // The last index is inclusive: first 2 and last 5 give a length of 4.
    return {first, std::uint32_t(range.get<Known::Last>()) + 1 - first};
}

}  // namespace

void readDrawRanges(Launch& launch) {
    const auto records = launch.buffer<const IndirectRangeRecord>(0);
    for (std::size_t i = 0; i < launch.grid.width; ++i) {
        const auto& record = records[i];
        const IndirectCommands commands(launch, record.commands);
        const auto& header = commands.header<IndirectRenderHeader>();
        const auto range = readRange(launch, record.range, header.commandCount);
        // Stored before the test, so that an empty range also leaves its 0 there.
        launch.at<std::uint32_t>(record.preparation)[0] = range.length;
        if (range.length == 0) {
            launch.at<RenderBarrier>(record.entry)[0] = renderBarriers::callEnd;
            continue;
        }
        launch.at<RenderJump>(record.entry)[0] =
            RenderJump::to(commands.addressOf(header.streams, range.location));
    }
}

void prepareIndirectDraws(Launch& launch) {
    const IndirectCommands commands(launch, launch.buffer<const std::uint8_t>(0).address());
    const auto execution = launch.buffer<const IndirectDrawExecution>(1)[0];
    const auto& header = commands.header<IndirectRenderHeader>();
    const auto [first, count] = rangeOf(launch, execution, header.commandCount);
    const IndirectSection ends{header.streams.offset + header.endOffset, header.streams.stride};
    const bool inheritsPipeline = header.flags.get<IndirectBufferFlags::InheritsPipeline>(),
               inheritsBuffers = header.flags.get<IndirectBufferFlags::InheritsBuffers>();
    // The pass made its choices in advance; where they disagree with the buffer's flags or the
    // range's length, the stream would be prepared wrongly.
    if (count != launch.grid.width || execution.inheritsBuffers != inheritsBuffers ||
        (execution.pipeline == IndirectDrawExecution::inherited) != inheritsPipeline) {
        launch.fault(commands.address, "a pass has prepared for other commands");
    }
    for (std::uint64_t i = 0; i < launch.grid.width; ++i) {
        const bool isLast = i + 1 == launch.grid.width;
        // Written for all draws of the range, since an earlier, shorter execution may have left
        // its return in the middle.
        commands.at<RenderBarrier>(ends, first + i) =
            isLast ? renderBarriers::callEnd : RenderBarrier{};
        if (!inheritsPipeline &&
            commands.at<std::uint64_t>(header.pipelines, first + i) == noPipeline) {
            leaveOut(commands, header, first + i);
        }
    }
}

}  // namespace platform::gpu
