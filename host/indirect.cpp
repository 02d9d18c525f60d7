/*
 * Lets one kernel encode dispatches of another into an indirect command buffer, and runs a part of
 * them in the same compute pass. The CPU writes a plan with the handles that the encoding kernel
 * needs. That kernel gives command i exactly i threads, and the kernel it dispatches stores its
 * thread count in element i of `numbers`. The CPU can therefore tell from the numbers which
 * commands ran, and with what size.
 */
#include <cstdio>

#include "host/tour.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gantrel/indirect.h"
#include "platform/gpu/indirect_kernels.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

namespace host {
namespace {

constexpr std::uint32_t commandCount = 100;

/// What the kernel that encodes finds in its argument buffer.
struct Plan {
    // The first two are resource indices, the last is a GPU address. The member order matters, as
    // showIndirectCommands fills them by position.
    std::uint64_t commands, pipeline, numbers;
};

/// Command i has i threads and a place of its own for what it finds.
void encodeCommands(platform::gpu::Launch& launch) {
    const auto plan = launch.buffer<const Plan>(0)[0];
    for (std::uint32_t i = 0; i < launch.threads(); ++i) {
        platform::gpu::EncodedDispatch command(launch, plan.commands, i);
        command.setPipeline(plan.pipeline);
        // Offsets are in bytes: command 40 gets the address 160 bytes into `numbers`, so no two
        // commands write to the same element.
        command.setBuffer(plan.numbers + 4 * i, 0);
        // Command 0 has no threads at all; its element would be 0 whether it ran or not.
        command.dispatchThreads({i, 1, 1}, {32, 1, 1});
    }
}

// Runs once for a whole dispatch, so it stores the total once instead of counting up thread by
// thread.
void countThreads(platform::gpu::Launch& launch) {
    launch.buffer<std::uint32_t>(0)[0] = std::uint32_t(launch.threads());
}

Ref<_TLQComputePipelineState> pipelineOf(GantrelTellanDevice& device, const TLQLibrary& library,
                                         const char* function, bool forIndirectCommands) {
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    descriptor->computeFunction = library.newFunctionWithName(function);
    // Asked for only by the pipeline that encoded commands name, not by the one that encodes them.
    descriptor->supportIndirectCommandBuffers = forIndirectCommands;
    return device.newComputePipelineStateWithDescriptor(descriptor.get());
}

}  // namespace

void showIndirectCommands(GantrelTellanDevice& device) {
    const auto library =
        TLQLibrary::describe(&device, {{.name = "encode",
                                        .buffers = {0, platform::gpu::EncodedDispatch::passSlot},
                                        .runs = encodeCommands},
                                       {.name = "count", .buffers = {0}, .runs = countThreads}});
    const auto encode = pipelineOf(device, *library, "encode", false);
    const auto count = pipelineOf(device, *library, "count", true);
    const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
    descriptor->commandTypes = TLQIndirectCommandTypeDispatchThreads;
    // One binding is enough, as encodeCommands sets only buffer 0.
    descriptor->maxKernelBufferBindCount = 1;
    const auto commands =
        device.newIndirectCommandBufferWithDescriptor(descriptor.get(), commandCount, 0);
    if (!encode || !count || !commands) return;

    const auto numbers = device.newBufferWithLength(4 * commandCount, 0);
    const auto plan = device.newBufferWithLength(sizeof(Plan), 0);
    *static_cast<Plan*>(plan->contents()) = {commands->resourceIndex(), count->resourceIndex(),
                                             numbers->gpuAddress()};

    const auto queue = device.newCommandQueue();
    const auto buffer = queue->commandBuffer();
    const auto compute = buffer->computeCommandEncoder();
    // The kernels reach these two only through the handles in the plan, never through a binding of
    // this encoder, so the pass has to be told that it uses them.
    compute->useResource(commands.get(), TLQResourceUsageWrite);
    compute->useResource(numbers.get(), TLQResourceUsageWrite);
    compute->setComputePipelineState(encode.get());
    compute->setBuffer(plan.get(), 0, 0);
    // One thread for each command: thread i encodes command i. All hundred are encoded, though
    // fewer are run.
    compute->dispatchThreads({commandCount, 1, 1}, {32, 1, 1});
    constexpr std::uint32_t first = 40, length = 20;
    // Has to follow the dispatch that encodes the commands. The range is a start and a length, so
    // commands 40 to 59 run.
    compute->executeCommandsInBuffer(commands.get(), {first, length});
    compute->endEncoding();
    buffer->commit();
    buffer->waitUntilCompleted();

    const auto* const result = static_cast<const std::uint32_t*>(numbers->contents());
    bool isRight = !buffer->error();
    for (std::uint32_t i = 0; i < commandCount; ++i) {
        // Elements 40 to 59 must hold their own index and all others 0, which shows that no
        // command outside the range ran. This counts on a new buffer being zeroed.
        isRight &= result[i] == (i >= first && i < first + length ? i : 0);
    }
    std::printf("\nA kernel encoded %u dispatches, and the pass ran %u of them:", commandCount,
                length);
    for (std::uint32_t i = first; i < first + length; ++i) std::printf(" %u", result[i]);
    std::printf("\n  %s\n", isRight ? "as it should be" : "but not what they should do");
    if (buffer->error()) std::printf("  fault: %s\n", buffer->error()->description.c_str());
}

}  // namespace host
