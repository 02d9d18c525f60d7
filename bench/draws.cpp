// Render encoding: what a draw costs the CPU, and what changed state adds to it; for one thread and
// for eight that share everything. What the machine itself gives to eight shows the first row.
#include <benchmark/benchmark.h>

#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/indirect.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "platform/tellan/tlq_rasterization_rate_map.h"
#include "tests/device/new_device.h"

namespace {

// Records render passes and reports the time for each draw, or for each pass where passes are the
// subject. Pass::encode() binds a pipeline and four vertex buffers once, then calls a function
// before each of a thousand draws, so a result minus that of drawAlone is the price of the changed
// state. Mesh draws, short passes and indirect draws have loops of their own, as they need other
// setups. All share one Pass, whose device, queue and pipelines are used by eight threads at a
// time, while command buffers belong to a single thread. Nothing is submitted.
constexpr std::uint32_t draws = 1000;

struct Pass {
    Ref<ZarnFenworDevice> device = newDevice();
    Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    Ref<GantrelTellanBuffer> data[4];
    Ref<_TLQRenderPipelineState> pipelines[2], again, meshes;
    Ref<TLQRenderPassDescriptor> targets = platform::make<TLQRenderPassDescriptor>();

    Pass() {
        for (auto& buffer : data) buffer = device->newBufferWithLength(1 << 16, 0);
        // Each turn describes a library anew, so the two pipelines have separate functions
        // although the names are the same.
        for (auto& pipeline : pipelines) {
            const auto library = TLQLibrary::describe(
                device, {{.name = "place", .type = TLQFunctionTypeVertex, .buffers = {0, 1, 2, 3}},
                         {.name = "shade", .type = TLQFunctionTypeFragment, .writesColor = true}});
            const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
            descriptor->vertexFunction = library->newFunctionWithName("place");
            descriptor->fragmentFunction = library->newFunctionWithName("shade");
            descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
            // newCommands() sets these pipelines in indirect commands, which requires this.
            descriptor->supportIndirectCommandBuffers = true;
            pipeline = device->newRenderPipelineStateWithDescriptor(descriptor.get());
            // Only the first turn gets here with `again` empty, so it is a second pipeline from
            // the very functions of pipelines[0].
            if (!again) again = device->newRenderPipelineStateWithDescriptor(descriptor.get());
        }
        const auto library =
            TLQLibrary::describe(device, {{.name = "grow", .type = TLQFunctionTypeObject},
                                          {.name = "tile", .type = TLQFunctionTypeMesh}});
        const auto descriptor = platform::make<TLQMeshRenderPipelineDescriptor>();
        descriptor->objectFunction = library->newFunctionWithName("grow");
        descriptor->meshFunction = library->newFunctionWithName("tile");
        descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
        meshes = device->newRenderPipelineStateWithMeshDescriptor(descriptor.get());

        const auto image = platform::make<TLQTextureDescriptor>();
        image->pixelFormat = TLQPixelFormatRGBA8;
        image->width = image->height = 1024;
        image->usage = TLQTextureUsageRenderTarget;
        targets->colorAttachments[0].texture = device->newTextureWithDescriptor(image.get());
        targets->colorAttachments[0].storeAction = TLQStoreActionStore;
    }

    /// So many draws that bring everything along, in one buffer.
    Ref<GantrelTellanIndirectCommandBuffer> newCommands(std::uint64_t count) {
        const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
        descriptor->commandTypes = TLQIndirectCommandTypeDraw;
        // Must cover the four slots that each command sets below.
        descriptor->maxVertexBufferBindCount = 4;
        auto commands = device->newIndirectCommandBufferWithDescriptor(descriptor.get(), count, 0);
        for (std::uint64_t i = 0; i < count; ++i) {
            const auto command = commands->indirectRenderCommandAtIndex(i);
            // Neighbouring commands alternate between the pipelines, so executing them changes
            // state from draw to draw.
            command->setRenderPipelineState(pipelines[i % 2].get());
            for (std::uint64_t slot = 0; slot < 4; ++slot) {
                command->setVertexBuffer(data[slot].get(), 0, slot);
            }
            command->drawPrimitives(TLQPrimitiveTypeTriangle, 3 * i, 3, 1, 0);
        }
        return commands;
    }

    /// Calls `change` before each draw of a pass.
    template <class Change>
    void encode(benchmark::State& state, Change&& change) {
        for (auto _ : state) {
            const auto buffer = queue->commandBuffer();
            const auto encoder = buffer->renderCommandEncoderWithDescriptor(targets.get());
            encoder->setRenderPipelineState(pipelines[0].get());
            // Bound once for the pass; whatever `change` sets later replaces these and stays for
            // the draws that follow.
            for (std::uint64_t i = 0; i < 4; ++i) encoder->setVertexBuffer(data[i].get(), 0, i);
            for (std::uint32_t i = 0; i < draws; ++i) {
                change(*encoder, i);
                encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 3 * i, 3);
            }
            encoder->endEncoding();
        }
        state.SetItemsProcessed(std::int64_t(state.iterations()) * draws);
    }
};

Pass& sharedPass() {
    // Built by the first thread that comes here, while others wait; later calls only return it.
    static Pass pass;
    return pass;
}

// Appended to a BENCHMARK line, whose expression it goes on with. Rates are taken from real time,
// so eight threads that don't hinder each other show up to eight times the items of one.
#define ONE_AND_EIGHT_THREADS ->Threads(1)->Threads(8)->UseRealTime()

// Touches nothing that threads share, so its gain from one thread to eight is the most the other
// rows can hope for.
void arithmetic(benchmark::State& state) {
    std::uint32_t value = 1;
    for (auto _ : state) {
        for (std::uint32_t i = 0; i < draws; ++i) {
            value = value * 1664525 + i;
            // Keeps the compiler from folding the loop into fewer steps.
            benchmark::DoNotOptimize(value);
        }
    }
    state.SetItemsProcessed(std::int64_t(state.iterations()) * draws);
}
BENCHMARK(arithmetic) ONE_AND_EIGHT_THREADS;

void drawAlone(benchmark::State& state) {
    sharedPass().encode(state, [](auto&, std::uint32_t) {});
}
BENCHMARK(drawAlone) ONE_AND_EIGHT_THREADS;

void drawWithABuffer(benchmark::State& state) {
    auto& pass = sharedPass();
    pass.encode(state, [&](auto& encoder, std::uint32_t i) {
        // After the first four calls, which keep each slot's buffer, every call puts another
        // buffer into its slot: i = 4 sets data[1] in slot 0 in place of data[0].
        const auto other = (i + i / 4) % 4;  // than the one that stands there
        encoder.setVertexBuffer(pass.data[other].get(), 64 * (i % 16), i % 4);
    });
}
BENCHMARK(drawWithABuffer) ONE_AND_EIGHT_THREADS;

void drawWithAnOffset(benchmark::State& state) {
    auto& pass = sharedPass();
    pass.encode(state, [&](auto& encoder, std::uint32_t i) {
        // Each slot keeps its buffer and only the offset moves: slot 0 gets 0, 256, 512 and 768
        // and then starts over. Compared with drawWithABuffer, this shows what a new buffer costs
        // beyond a new offset.
        encoder.setVertexBuffer(pass.data[i % 4].get(), 64 * (i % 16), i % 4);
    });
}
BENCHMARK(drawWithAnOffset) ONE_AND_EIGHT_THREADS;

void drawWithAPipeline(benchmark::State& state) {
    auto& pass = sharedPass();
    pass.encode(state, [&](auto& encoder, std::uint32_t i) {
        // The first call sets the pipeline that encode() has bound already; from then on each draw
        // switches to the other one.
        encoder.setRenderPipelineState(pass.pipelines[i % 2].get());
    });
}
BENCHMARK(drawWithAPipeline) ONE_AND_EIGHT_THREADS;

/// Pipelines that were made of the same functions.
void drawWithTheSamePrograms(benchmark::State& state) {
    auto& pass = sharedPass();
    pass.encode(state, [&](auto& encoder, std::uint32_t i) {
        // Starts with `again`, as encode() has bound pipelines[0]. So the pipeline object changes
        // for each draw while its functions don't.
        encoder.setRenderPipelineState((i % 2 ? pass.pipelines[0] : pass.again).get());
    });
}
BENCHMARK(drawWithTheSamePrograms) ONE_AND_EIGHT_THREADS;

/// Toolkits set everything for each draw, whether it is new or not.
void drawWithTheSameState(benchmark::State& state) {
    // All values are constant, so from the second draw on each call repeats what is already set.
    sharedPass().encode(state, [](auto& encoder, std::uint32_t) {
        encoder.setViewport({0, 0, 1024, 1024, 0, 1});
        encoder.setScissorRect({0, 0, 1024, 1024});
        encoder.setCullMode(1);
        encoder.setFrontFacingWinding(1);
        encoder.setDepthClipMode(TLQDepthClipModeClip);
        encoder.setTriangleFillMode(TLQTriangleFillModeFill);
        encoder.setDepthStencilState(nullptr);
        encoder.setBlendColorRed(0, 0, 0, 1);
    });
}
BENCHMARK(drawWithTheSameState) ONE_AND_EIGHT_THREADS;

void drawWithAScissor(benchmark::State& state) {
    sharedPass().encode(state, [](auto& encoder, std::uint32_t i) {
        // Each draw has another rectangle than the one before. The furthest starts at 750 and ends
        // at 850, within the 1024 pixels of the target.
        encoder.setScissorRect({50 * (i % 16), 10, 100, 100});
    });
}
BENCHMARK(drawWithAScissor) ONE_AND_EIGHT_THREADS;

/// Two dispatches and a call each.
void drawMeshes(benchmark::State& state) {
    auto& pass = sharedPass();
    for (auto _ : state) {
        const auto buffer = pass.queue->commandBuffer();
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.targets.get());
        // Pass::encode() doesn't fit here: it binds a vertex pipeline with its buffers and issues
        // plain draws. Mesh draws need the pipeline made of object and mesh functions.
        encoder->setRenderPipelineState(pass.meshes.get());
        for (std::uint32_t i = 0; i < draws; ++i) {
            encoder->drawMeshThreadgroups({1, 1, 1}, {32, 1, 1}, {32, 1, 1});
        }
        encoder->endEncoding();
    }
    state.SetItemsProcessed(std::int64_t(state.iterations()) * draws);
}
BENCHMARK(drawMeshes) ONE_AND_EIGHT_THREADS;

/// From begin to end, with nothing or a single draw in it.
void encodePasses(benchmark::State& state, std::uint64_t loadAction, bool isDrawn) {
    auto& pass = sharedPass();
    // The load action is changed on a copy, because other threads and benchmarks use the shared
    // descriptor.
    const auto targets = pass.targets->copy();
    targets->colorAttachments[0].loadAction = loadAction;
    constexpr std::uint32_t passes = 8;
    for (auto _ : state) {
        const auto buffer = pass.queue->commandBuffer();
        for (std::uint32_t i = 0; i < passes; ++i) {
            const auto encoder = buffer->renderCommandEncoderWithDescriptor(targets.get());
            if (isDrawn) {
                encoder->setRenderPipelineState(pass.pipelines[0].get());
                encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
            }
            encoder->endEncoding();
        }
        // Closes the last of the eight passes within the timed loop. The others are followed by a
        // new encoder of the same buffer.
        buffer->commitEncoder();
    }
    state.SetItemsProcessed(std::int64_t(state.iterations()) * passes);
}
void passWithADraw(benchmark::State& state) { encodePasses(state, TLQLoadActionLoad, true); }
// Has no draw, but clearing changes the target, so the pass still has an effect.
void passThatClears(benchmark::State& state) { encodePasses(state, TLQLoadActionClear, false); }
// Loads and stores the target unchanged, so nothing in the pass alters its contents.
void passWithoutWork(benchmark::State& state) { encodePasses(state, TLQLoadActionLoad, false); }
BENCHMARK(passWithADraw) ONE_AND_EIGHT_THREADS;
BENCHMARK(passThatClears) ONE_AND_EIGHT_THREADS;
BENCHMARK(passWithoutWork) ONE_AND_EIGHT_THREADS;

// ---- Draws of indirect command buffers

/// A pass that executes 10,000 of them at once, or in as many pieces as the argument says.
void executeDraws(benchmark::State& state) {
    constexpr std::uint64_t count = 10000;
    auto& pass = sharedPass();
    // Made once, before the timed loop, and used again for the other argument; recording the
    // 10,000 commands is not part of the result.
    static const auto commands = pass.newCommands(count);
    const auto pieces = std::uint64_t(state.range(0));
    for (auto _ : state) {
        const auto buffer = pass.queue->commandBuffer();
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass.targets.get());
        // The buffers are named only inside the indirect commands, so the pass has to be told that
        // it reads them.
        for (const auto& data : pass.data) encoder->useResource(data.get(), TLQResourceUsageRead);
        for (std::uint64_t i = 0; i < pieces; ++i) {
            // The number of pieces must divide 10,000, or the remainder would be left out. With
            // 1000 pieces each has 10 commands, and i = 3 executes those from 30 to 39.
            encoder->executeCommandsInBuffer(commands.get(), {i * count / pieces, count / pieces});
        }
        encoder->endEncoding();
    }
    // Items are draws, not calls, so both arguments can be compared directly: the difference is
    // the cost of more calls for the same draws.
    state.SetItemsProcessed(std::int64_t(state.iterations()) * std::int64_t(count));
}
BENCHMARK(executeDraws)->Arg(1)->Arg(1000);

}  // namespace
