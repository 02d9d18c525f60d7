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
    const auto& [streams, stride] = header.streams;
    commands.at<RenderJump>({streams + header.statePointersOffset, stride}, command) =
        RenderJump::to(commands.addressOf(header.streams, command) + header.endOffset);
}

}  // namespace

void readDrawRanges(Launch& launch) {
    const auto records = launch.buffer<const IndirectRangeRecord>(0);
    for (std::size_t i = 0; i < launch.grid.width; ++i) {
        const auto& record = records[i];
        const IndirectCommands commands(launch, record.commands);
        const auto& header = commands.header<IndirectRenderHeader>();
        const auto range = readRange(launch, record.range, header.commandCount);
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
    using Known = IndirectDrawExecution::KnownRange;
    const IndirectCommands commands(launch, launch.buffer<const std::uint8_t>(0).address());
    const auto execution = launch.buffer<const IndirectDrawExecution>(1)[0];
    const auto& header = commands.header<IndirectRenderHeader>();
    const auto first = execution.rangeKind == IndirectDrawExecution::inMemory
                           ? readRange(launch, execution.range, header.commandCount).location
                           : std::uint32_t(Known::fromRaw(execution.range).get<Known::First>());
    const IndirectSection ends{header.streams.offset + header.endOffset, header.streams.stride};
    const bool inheritsPipeline = header.flags.get<IndirectBufferFlags::InheritsPipeline>();
    for (std::uint64_t i = 0; i < launch.grid.width; ++i) {
        const bool isLast = i + 1 == launch.grid.width;
        commands.at<RenderBarrier>(ends, first + i) =
            isLast ? renderBarriers::callEnd : RenderBarrier{};
        if (!inheritsPipeline &&
            commands.at<std::uint64_t>(header.pipelines, first + i) == noPipeline) {
            leaveOut(commands, header, first + i);
        }
    }
}

}  // namespace platform::gpu
