/// Random draws whose memory is bound, lies behind argument buffers and in heaps, or is known to
/// linked functions only. An application declares what it has not bound, and nothing else. `SEED`
/// and `ROUNDS` in the environment ask for others.
#include "driver/compiler/render_pipeline.h"
#include "driver/hardware/driver_slots.h"
#include "driver/indirect/command_buffer.h"
#include "driver/programs/fragment_variant.h"
#include "driver/programs/vertex_variant.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/indirect.h"
#include "platform/gantrel/render_encoder.h"
#include "tests/compiler/pipeline_test.h"
#include "tests/support/argument_ways.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

/// Pixels come behind the vertices of their draw.
struct Shapes {
    // Both are complete only once addShapes() has made the pipeline, because `constantAddress`
    // comes from the compiled variants.
    WayProgram vertex, fragment;
    Ref<_TLQRenderPipelineState> pipeline;
};

// Pipelines are made once in the constructor, and each round then picks among them. All random
// choices come from `_memory`, so the order of calls is part of what a seed means: one more draw
// of a number changes everything after it.
class RandomDrawArguments : public PipelineTest {
protected:
    RandomDrawArguments();
    void addShapes(bool forCommands);
    // The list must not be empty, which the constructor ensures for both. Each Shapes is allocated
    // on its own, so a reference to one stays valid when its list grows.
    const Shapes& anyOf(const std::vector<std::unique_ptr<Shapes>>& shapes) {
        return *shapes[_memory.below(shapes.size())];
    }
    Ref<GantrelTellanIndirectCommandBuffer> command();
    void encodePasses();
    void encodeNext();

    // The seed is cut to 32 bits, so values of `SEED` that differ only above them give the same
    // run.
    WayMemory _memory{device, std::uint32_t(setting("SEED", 1))};
    std::vector<std::unique_ptr<Shapes>> _shapes, _commandShapes;
    const Ref<GantrelTellanCommandQueue> _queue = device->newCommandQueue();
    const Ref<TLQRenderPassDescriptor> _pass = platform::make<TLQRenderPassDescriptor>();
};

RandomDrawArguments::RandomDrawArguments() {
    const auto image = platform::make<TLQTextureDescriptor>();
    image->pixelFormat = rgba8;
    image->width = image->height = 16;
    image->usage = TLQTextureUsageRenderTarget;
    _pass->colorAttachments[0].texture = device->newTextureWithDescriptor(image.get());
    _pass->colorAttachments[0].storeAction = TLQStoreActionStore;
    // What programs keep now lies in other memory than what every record needs.
    const HeapBuffer first(device->impl()->heaps->generic, 8 << 20);
    // `first` holds 8 MiB (8 << 20 bytes) of the generic heap until the constructor returns, so it
    // has to stay alive across both loops. Assertions sit in addShapes() because a constructor
    // cannot use ASSERT macros; a fatal failure there still keeps the test body from running.
    for (int i = 0; i < 12; ++i) addShapes(false);
    for (int i = 0; i < 6; ++i) addShapes(true);
}

void RandomDrawArguments::addShapes(bool forCommands) {
    // Picks among the first `ways` enumerators of Way, so their order matters: below, `data` gets
    // one of the first three, while `values` may also get the fourth.
    const auto anyWay = [&](std::uint64_t ways) { return Way(_memory.below(ways)); };
    const auto anyProgram = [&] {
        return WayProgram{.data = anyWay(3),
                          .values = anyWay(4),
                          .constant = std::uint32_t(_memory.random()),
                          .globalsSlot = RenderSlot::globals};
    };
    auto& list = forCommands ? _commandShapes : _shapes;
    // The size is read before the new entry is added, so names count from zero: "draw 0" to "draw
    // 11", and "command 0" to "command 5". With the verb put in front, every function has a name
    // of its own.
    const auto name = (forCommands ? "command " : "draw ") + std::to_string(list.size());
    // Braces evaluate their parts from left to right, so the vertex program takes its random
    // numbers before the fragment program. As arguments in parentheses the order would be open,
    // and a seed could mean different programs with another compiler.
    auto& shapes = *list.emplace_back(new Shapes{anyProgram(), anyProgram(), nullptr});
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->colorAttachments[0].pixelFormat = rgba8;
    descriptor->supportIndirectCommandBuffers = forCommands;
    descriptor->vertexFunction =
        function(shapes.vertex.describe("place " + name), TLQFunctionTypeVertex);
    auto fragment = shapes.fragment.describe("shade " + name);
    fragment.writesColor = true;
    descriptor->fragmentFunction = function(std::move(fragment), TLQFunctionTypeFragment);
    descriptor->vertex.linkedFunctions = shapes.vertex.linkedFunctions(*device, "move " + name);
    descriptor->fragment.linkedFunctions =
        shapes.fragment.linkedFunctions(*device, "light " + name);
    shapes.pipeline = device->newRenderPipelineStateWithDescriptor(descriptor.get(), &error);
    ASSERT_TRUE(shapes.pipeline) << failure();
    // The constants have an address only after compilation, and each stage has its own. They must
    // be stored before either program is first given to `_memory.step()`. The cast relies on this
    // device making pipelines of exactly this class.
    const auto& made = static_cast<ZarnFenworFamilyRenderPipeline&>(*shapes.pipeline).impl();
    shapes.vertex.constantAddress = made.vertex.variant->code.textConst.gpuAddress();
    shapes.fragment.constantAddress = made.fragment.variant->code.textConst.gpuAddress();
}

// Makes a buffer with a single draw at index 0, which callers execute as the range {0, 1}. The
// steps of both stages are taken from `_memory` here, while the command is being built.
Ref<GantrelTellanIndirectCommandBuffer> RandomDrawArguments::command() {
    const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
    descriptor->commandTypes = TLQIndirectCommandTypeDraw;
    descriptor->maxVertexBufferBindCount = descriptor->maxFragmentBufferBindCount =
        WayProgram::slotCount;
    // The command brings its own pipeline and buffers, so callers set neither on the encoder
    // before executing it.
    descriptor->inheritPipelineState = descriptor->inheritBuffers = false;
    auto commands = device->newIndirectCommandBufferWithDescriptor(descriptor.get(), 1, 0);
    const auto draw = commands->indirectRenderCommandAtIndex(0);
    const auto& shapes = anyOf(_commandShapes);
    draw->setRenderPipelineState(shapes.pipeline.get());
    _memory.bind(_memory.step(shapes.vertex),
                 [&](std::uint32_t slot, const auto& buffer, std::uint64_t offset) {
                     draw->setVertexBuffer(buffer.get(), offset, slot);
                 });
    _memory.bind(_memory.step(shapes.fragment),
                 [&](std::uint32_t slot, const auto& buffer, std::uint64_t offset) {
                     draw->setFragmentBuffer(buffer.get(), offset, slot);
                 });
    draw->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3, 1, 0);
    return commands;
}

/// A draw each: those of one pass may do anything at once.
void RandomDrawArguments::encodePasses() {
    const auto commandBuffer = _queue->commandBuffer();
    for (auto passes = 1 + _memory.below(5); passes > 0; --passes) {
        const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(_pass.get());
        // Fixes the stage first and returns the callback that declares one buffer. `stage` is
        // captured by value because the outer call has ended by the time the callback runs.
        const auto declare = [&](std::uint64_t stage) {
            return [&, stage](const auto& buffer, bool isWritten) {
                encoder->useResource(
                    buffer.get(),
                    isWritten ? TLQResourceUsageRead | TLQResourceUsageWrite : TLQResourceUsageRead,
                    stage);
            };
        };
        // About one pass in four executes a command. command() binds buffers without having an
        // encoder to declare them on, so everything is declared here for both stages.
        if (_memory.below(4) == 0) {
            _memory.declareAll(declare(TLQRenderStagesVertex | TLQRenderStagesFragment));
            encoder->executeCommandsInBuffer(command().get(), {0, 1});
        } else {
            const auto& shapes = anyOf(_shapes);
            encoder->setRenderPipelineState(shapes.pipeline.get());
            const auto bind = [&](const WayProgram& program, std::uint64_t stage, auto&& set) {
                // One step serves both calls, so what is declared and what is bound belong to the
                // same choice. A second call of step() would draw anew.
                const auto step = _memory.step(program);
                _memory.declare(step, declare(stage),
                                [&] { encoder->useHeap(_memory.heap.get(), stage); });
                _memory.bind(step, set);
            };
            bind(shapes.vertex, TLQRenderStagesVertex,
                 [&](std::uint32_t slot, const auto& buffer, std::uint64_t offset) {
                     encoder->setVertexBuffer(buffer.get(), offset, slot);
                 });
            bind(shapes.fragment, TLQRenderStagesFragment,
                 [&](std::uint32_t slot, const auto& buffer, std::uint64_t offset) {
                     encoder->setFragmentBuffer(buffer.get(), offset, slot);
                 });
            encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        }
        encoder->endEncoding();
    }
    commandBuffer->commit();
    // The test compares memory right after this returns, and the error is only final once the
    // commands have completed.
    commandBuffer->waitUntilCompleted();
    ASSERT_FALSE(commandBuffer->error()) << commandBuffer->error()->description;
}

/// Here applications order everything, and say once what is resident.
void RandomDrawArguments::encodeNext() {
    _memory.text << "version 4\n";
    constexpr auto stages = TLQRenderStagesVertex | TLQRenderStagesFragment;
    const auto size = platform::make<TLQ4ArgumentTableDescriptor>();
    size->maxBufferBindCount = WayProgram::slotCount;
    const auto commandBuffer = device->newCommandBuffer();
    commandBuffer->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
    std::vector<Ref<platform::Object>> used;  // nobody else keeps it
    for (auto passes = 1 + _memory.below(4); passes > 0; --passes) {
        const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(_pass.get());
        // Passes here may touch the same memory, so the vertex and fragment work of each waits for
        // that of the ones before it.
        encoder->barrierAfterQueueStages(stages, stages, 0);
        if (_memory.below(4) == 0) {
            const auto executed = command();
            // `used` lives until the function returns, so the commands and tables outlast run(). A
            // local would be released at the end of its pass, before anything had run.
            used.push_back(executed);
            encoder->executeCommandsInBuffer(executed.get(), {0, 1});
        } else {
            const auto& shapes = anyOf(_shapes);
            encoder->setRenderPipelineState(shapes.pipeline.get());
            const auto bind = [&](const WayProgram& program, std::uint64_t stage) {
                const auto table = device->newArgumentTableWithDescriptor(size.get());
                // The table is attached while still empty; its addresses must be in place before
                // drawPrimitives().
                encoder->setArgumentTable(table.get(), stage);
                _memory.bind(_memory.step(program),
                             [&](std::uint32_t slot, const auto& buffer, std::uint64_t offset) {
                                 // A table takes plain addresses, so the offset is added here: a
                                 // buffer at 0x1000 with offset 0x40 is set as 0x1040.
                                 table->setAddress(buffer->gpuAddress() + offset, slot);
                             });
                used.push_back(table);
            };
            bind(shapes.vertex, TLQRenderStagesVertex);
            bind(shapes.fragment, TLQRenderStagesFragment);
            encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        }
        encoder->endEncoding();
    }
    commandBuffer->endCommandBuffer();

    ASSERT_TRUE(_memory.run(*device, *commandBuffer));
    ASSERT_FALSE(commandBuffer->error()) << commandBuffer->error()->description;
}

TEST_F(RandomDrawArguments, LeadToTheSameMemory) {
    TLQReportCollector reports;
    for (auto rounds = setting("ROUNDS", 200); rounds > 0; --rounds) {
        _memory.beginRound();
        // Zero is one result of three, so about two rounds in three take encodePasses().
        _memory.below(3) ? encodePasses() : encodeNext();
        // A failed ASSERT only leaves the function it stands in. This check ends the test before
        // the memory of an unfinished round is compared, and prints the text of that round.
        ASSERT_FALSE(HasFatalFailure()) << _memory.text.str();
        ASSERT_TRUE(_memory.isEqual()) << _memory.text.str();
        // The collector spans all rounds, and this check after each one stops at the first round
        // that leaves a report.
        ASSERT_EQ(reports.reports(), std::vector<std::string>{}) << _memory.text.str();
    }
}

}  // namespace
}  // namespace Zarn
