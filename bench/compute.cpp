// Compute encoding: what a dispatch costs the CPU, and what bindings or an encoder of its own add
// to it; for one thread and for eight that share everything.
#include <benchmark/benchmark.h>

#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"

namespace {

// Records a thousand dispatches into an encoder in each iteration and reports the time for each.
// Work::encode() sets up a pipeline and four buffers once, then calls a small function before each
// dispatch; what that function adds, compared with dispatchAlone, is the cost of the change. One
// Work serves all benchmarks and threads here, while each thread records into command buffers of
// its own. None of them is submitted.
constexpr std::uint32_t dispatches = 1000;

struct Work {
    Ref<ZarnFenworDevice> device = newDevice();
    Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    Ref<GantrelTellanBuffer> data[4];
    Ref<_TLQComputePipelineState> pipelines[2];

    Work() {
        for (auto& buffer : data) buffer = device->newBufferWithLength(1 << 16, 0);
        for (const auto* name : {"one", "other"}) {
            // Each name gets a library of its own, so the two pipelines are made of different
            // functions.
            const auto library = TLQLibrary::describe(
                device, {{.name = name, .buffers = {0, 1, 2, 3}, .values = {{.kind = 32}}}});
            const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
            descriptor->computeFunction = library->newFunctionWithName(name);
            // The second letter picks the place: "one" goes to 0 and "other" to 1.
            pipelines[name[1] == 't'] =
                device->newComputePipelineStateWithDescriptor(descriptor.get());
        }
    }

    /// Calls `change` before each dispatch of an encoder.
    template <class Change>
    void encode(benchmark::State& state, Change&& change) {
        for (auto _ : state) {
            const auto buffer = queue->commandBuffer();
            const auto encoder = buffer->computeCommandEncoderWithDispatchType(1);
            encoder->setComputePipelineState(pipelines[0].get());
            for (std::uint64_t i = 0; i < 4; ++i) encoder->setBuffer(data[i].get(), 0, i);
            for (std::uint32_t i = 0; i < dispatches; ++i) {
                change(*encoder, i);
                encoder->dispatchThreads({256, 1, 1}, {64, 1, 1});
            }
            encoder->endEncoding();
        }
        state.SetItemsProcessed(std::int64_t(state.iterations()) * dispatches);
    }
};

Work& sharedWork() {
    // Initialization of a local static is thread-safe, so the first of eight threads builds it and
    // the others wait. That happens before the timed loops.
    static Work work;
    return work;
}

// Continues the expression that BENCHMARK begins, hence the leading arrow. Real time makes the
// rates of eight threads comparable with that of one.
#define ONE_AND_EIGHT_THREADS ->Threads(1)->Threads(8)->UseRealTime()

void dispatchAlone(benchmark::State& state) {
    sharedWork().encode(state, [](auto&, std::uint32_t) {});
}
BENCHMARK(dispatchAlone) ONE_AND_EIGHT_THREADS;

void dispatchWithABuffer(benchmark::State& state) {
    auto& work = sharedWork();
    work.encode(state, [&](auto& encoder, std::uint32_t i) {
        // The first four calls keep each slot's buffer. From then on a slot gets the next one each
        // time: i = 4 puts data[1] into slot 0, where data[0] was, at offset 256.
        const auto other = (i + i / 4) % 4;  // than the one that stands there
        encoder.setBuffer(work.data[other].get(), 64 * (i % 16), i % 4);
    });
}
BENCHMARK(dispatchWithABuffer) ONE_AND_EIGHT_THREADS;

void dispatchWithAPipeline(benchmark::State& state) {
    auto& work = sharedWork();
    work.encode(state, [&](auto& encoder, std::uint32_t i) {
        encoder.setComputePipelineState(work.pipelines[i % 2].get());
    });
}
BENCHMARK(dispatchWithAPipeline) ONE_AND_EIGHT_THREADS;

/// Encoders go on in one pass until another kind comes in between.
void dispatchInAnEncoder(benchmark::State& state) {
    auto& work = sharedWork();
    const bool isJoined = state.range(0);
    constexpr std::uint32_t encoders = 100;
    for (auto _ : state) {
        const auto buffer = work.queue->commandBuffer();
        for (std::uint32_t i = 0; i < encoders; ++i) {
            // Ends the pass of the encoder before, so that the next one can't go on in it. With 1
            // as argument this is left out and the hundred encoders can join.
            if (!isJoined) buffer->commitEncoder();
            const auto encoder = buffer->computeCommandEncoderWithDispatchType(1);
            encoder->setComputePipelineState(work.pipelines[0].get());
            for (std::uint64_t slot = 0; slot < 4; ++slot) {
                encoder->setBuffer(work.data[slot].get(), 0, slot);
            }
            encoder->dispatchThreads({256, 1, 1}, {64, 1, 1});
            encoder->endEncoding();
        }
        // Closes the last pass inside the timed loop, so that both variants pay for it.
        buffer->commitEncoder();
    }
    state.SetItemsProcessed(std::int64_t(state.iterations()) * encoders);
}
BENCHMARK(dispatchInAnEncoder)->ArgName("joined")->Arg(0)->Arg(1) ONE_AND_EIGHT_THREADS;

void copyBuffers(benchmark::State& state) {
    auto& work = sharedWork();
    for (auto _ : state) {
        const auto buffer = work.queue->commandBuffer();
        const auto encoder = buffer->blitCommandEncoder();
        for (std::uint32_t i = 0; i < dispatches; ++i) {
            // Cycles through 512 places in the lower half of both buffers, so the copies stay
            // within their 65536 bytes.
            encoder->copyFromBuffer(work.data[0].get(), 64 * (i % 512), work.data[1].get(),
                                    64 * (i % 512), 64);
        }
        encoder->endEncoding();
    }
    state.SetItemsProcessed(std::int64_t(state.iterations()) * dispatches);
}
BENCHMARK(copyBuffers) ONE_AND_EIGHT_THREADS;

}  // namespace
