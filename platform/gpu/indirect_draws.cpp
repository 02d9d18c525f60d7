#include "platform/gpu/indirect_draws.h"

#include "driver/hardware/indirect_draws.h"
#include "platform/gantrel/indirect.h"
#include "platform/gpu/indirect_kernels.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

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
            RenderJump::to(record.commands + header.streams.offset +
                           std::uint64_t(header.streams.stride) * range.location);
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
    for (std::uint64_t i = 0; i < launch.grid.width; ++i) {
        const bool isLast = i + 1 == launch.grid.width;
        commands.at<RenderBarrier>(ends, first + i) =
            isLast ? renderBarriers::callEnd : RenderBarrier{};
    }
}

}  // namespace platform::gpu
