// Indirect command buffers: what it costs the CPU to encode a dispatch, and to let a pass execute
// 10,000 of them; and how long they take until they are done, which is mostly the stand-in GPU.
#include <benchmark/benchmark.h>

#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gantrel/indirect.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"

namespace {

// Builds one set of 10,000 indirect dispatches and times three uses of it: rewriting a single
// command, encoding a pass that executes them all, and running that pass to its end. The
// benchmarks share one Work, whose constructor fills every command, so a pass can execute the
// whole range whichever benchmark comes first. Only the last benchmark commits what it encodes.
constexpr std::uint64_t commandCount = 10000;

// The device comes first because the initializers of queue and data use it; members are destroyed
// in reverse, so its reference goes last.
struct Work {
    Ref<ZarnFenworDevice> device = newDevice();
    Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    Ref<GantrelTellanBuffer> data = device->newBufferWithLength(1 << 16, 0);
    Ref<_TLQComputePipelineState> pipeline;
    Ref<GantrelTellanIndirectCommandBuffer> commands;

    Work() {
        // The kernel body is empty, so the time measured goes to dispatching. It declares buffer
        // 0, the index that encode binds.
        const auto library = TLQLibrary::describe(
            device, {{.name = "idle", .buffers = {0}, .runs = [](platform::gpu::Launch&) {}}});
        const auto kernel = platform::make<TLQComputePipelineDescriptor>();
        kernel->computeFunction = library->newFunctionWithName("idle");
        kernel->supportIndirectCommandBuffers = true;
        pipeline = device->newComputePipelineStateWithDescriptor(kernel.get());
        const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
        descriptor->commandTypes = TLQIndirectCommandTypeDispatchThreads;
        descriptor->maxKernelBufferBindCount = 1;
        commands =
            device->newIndirectCommandBufferWithDescriptor(descriptor.get(), commandCount, 0);
        for (std::uint64_t i = 0; i < commandCount; ++i) encode(i);
    }
    // The index must be below commandCount. Each command asks for 256 threads in groups of 64,
    // thus 4 groups, or 40,000 for the whole range.
    void encode(std::uint64_t index) {
        const auto command = commands->indirectComputeCommandAtIndex(index);
        command->setComputePipelineState(pipeline.get());
        command->setKernelBuffer(data.get(), 0, 0);
        command->concurrentDispatchThreads({256, 1, 1}, {64, 1, 1});
    }
    Ref<GantrelTellanCommandBuffer> execute() {
        auto buffer = queue->commandBuffer();
        const auto encoder = buffer->computeCommandEncoder();
        // The pass names the buffer itself, because only the indirect commands bind it.
        encoder->useResource(data.get(), TLQResourceUsageRead);
        encoder->executeCommandsInBuffer(commands.get(), {0, commandCount});
        encoder->endEncoding();
        return buffer;
    }
};

Work& sharedWork() {
    static Work work;
    return work;
}

void encodeCommand(benchmark::State& state) {
    auto& work = sharedWork();
    std::uint64_t index = 0;
    // The index wraps from 9999 to 0. Commands are rewritten with the same contents, so the other
    // benchmarks still execute the same work.
    for (auto _ : state) work.encode(index++ % commandCount);
}
BENCHMARK(encodeCommand);

void encodeExecution(benchmark::State& state) {
    auto& work = sharedWork();
    // The returned buffer is dropped without a commit, so its creation and release are timed too.
    for (auto _ : state) work.execute();
}
BENCHMARK(encodeExecution);

void runCommands(benchmark::State& state) {
    auto& work = sharedWork();
    for (auto _ : state) {
        const auto buffer = work.execute();
        buffer->commit();
        buffer->waitUntilCompleted();
        if (buffer->error()) state.SkipWithError(buffer->error()->description.c_str());
    }
    state.SetItemsProcessed(std::int64_t(state.iterations() * commandCount));
}
BENCHMARK(runCommands)->UseRealTime();

}  // namespace
