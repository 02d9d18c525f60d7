/// Random dispatches whose memory is bound, lies behind argument buffers and in heaps, or is known
/// to linked functions only. An application declares what it has not bound, and nothing else.
/// `SEED` and `ROUNDS` in the environment ask for others.
#include "driver/indirect/command_buffer.h"
#include "platform/gantrel/argument_table.h"
#include "platform/tellan/tlq_compiler.h"
#include "tests/compute/dispatch.h"
#include "tests/support/argument_ways.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

// Both the size of each indirect command buffer and the length of the range that is executed, so
// that no command is left unset or left out.
constexpr std::uint64_t commandCount = 4;

struct Kernel : WayProgram {
    Ref<_TLQComputePipelineState> pipeline;
};

// The pipelines are built once and serve all rounds. The choices of kernels, encoders and barriers
// are all drawn from `_memory`, which also gathers the text that describes a round when it fails.
class RandomArguments : public Dispatch {
protected:
    RandomArguments();
    void addKernel(Way data, Way values, bool forCommands);
    const Kernel& anyKernel() { return *_kernels[_memory.below(_kernels.size())]; }
    Ref<GantrelTellanIndirectCommandBuffer> commands();
    void encodePasses();
    void encodeNext();

    WayMemory _memory{device, std::uint32_t(setting("SEED", 1))};
    // Kernels for indirect commands are kept apart, because only their pipelines are built to
    // support them. The pointers keep each Kernel at one address while the vectors grow.
    std::vector<std::unique_ptr<Kernel>> _kernels, _commandKernels;
};

RandomArguments::RandomArguments() {
    // What programs keep now lies in other memory than what every record needs.
    const HeapBuffer first(device->impl()->heaps->generic, 8 << 20);
    // Three ways for data times four for values make 12 kernels in each of the two vectors.
    // `first` lives until the constructor ends, so all 24 are built while its 8 MiB are taken.
    for (const auto data : {Way::bound, Way::byAddress, Way::byFunction}) {
        for (const auto values : {Way::bound, Way::byAddress, Way::byFunction, Way::inArguments}) {
            for (const bool forCommands : {false, true}) addKernel(data, values, forCommands);
        }
    }
}

void RandomArguments::addKernel(Way data, Way values, bool forCommands) {
    auto& kernel = *(forCommands ? _commandKernels : _kernels)
                        .emplace_back(new Kernel{{.data = data,
                                                  .values = values,
                                                  .constant = std::uint32_t(_memory.random()),
                                                  .globalsSlot = ComputeSlot::globals},
                                                 nullptr});
    // The two ways form the digits of a number, so that names differ within each vector: 1 for
    // data and 2 for values give "dispatch 12".
    const auto name = std::string(forCommands ? "command " : "dispatch ") +
                      std::to_string(10 * int(data) + int(values));
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    descriptor->computeFunction =
        TLQLibrary::describe(device, {kernel.describe(name)})->newFunctionWithName(name);
    descriptor->supportIndirectCommandBuffers = forCommands;
    descriptor->linkedFunctions = kernel.linkedFunctions(*device, name + " calls");
    kernel.pipeline = device->newComputePipelineStateWithDescriptor(descriptor.get());
    // This leaves only addKernel(), but GoogleTest does not run a test's body after a fatal
    // failure in the constructor of its fixture.
    ASSERT_TRUE(kernel.pipeline);
    const auto& program = static_cast<ZarnFenworFamilyComputePipeline&>(*kernel.pipeline).impl();
    // The address exists only once the pipeline is compiled, so it is filled in last, before any
    // step can use the kernel.
    kernel.constantAddress = program.variant->code.textConst.gpuAddress();
}

Ref<GantrelTellanIndirectCommandBuffer> RandomArguments::commands() {
    const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
    descriptor->commandTypes = TLQIndirectCommandTypeDispatchThreads;
    descriptor->maxKernelBufferBindCount = WayProgram::slotCount;
    // Nothing is inherited from the encoder, so each command has to set its own pipeline and
    // buffers below. One buffer can thus mix different kernels.
    descriptor->inheritPipelineState = descriptor->inheritBuffers = false;
    auto commands =
        device->newIndirectCommandBufferWithDescriptor(descriptor.get(), commandCount, 0);
    for (std::uint64_t i = 0; i < commandCount; ++i) {
        const auto& kernel = *_commandKernels[_memory.below(_commandKernels.size())];
        const auto command = commands->indirectComputeCommandAtIndex(i);
        command->setComputePipelineState(kernel.pipeline.get());
        _memory.bind(_memory.step(kernel),
                     [&](std::uint32_t slot, const auto& buffer, std::uint64_t offset) {
                         command->setKernelBuffer(buffer.get(), offset, slot);
                     });
        // The commands dispatch concurrently, and a later one may use memory that an earlier one
        // wrote. The barrier makes them run in the order in which their steps were drawn.
        command->setBarrier();
        command->concurrentDispatchThreads({32, 1, 1}, {32, 1, 1});
    }
    return commands;
}

/// Encoders wait for each other where they must, also those that go on in one pass. Inside a
/// concurrent one the application says where.
void RandomArguments::encodePasses() {
    const auto commandBuffer = queue->commandBuffer();
    // Numbers from below(n) start at 0 and stay under n, so this gives one to six encoders, and
    // below one to three pieces of work in each.
    for (auto encoders = 1 + _memory.below(6); encoders > 0; --encoders) {
        // Three of four encoders are concurrent on average, since only a 0 chooses the serial
        // type.
        const auto type = _memory.below(4) ? TLQDispatchTypeConcurrent : TLQDispatchTypeSerial;
        const auto encoder = platform::cast<ZarnFenworFamilyComputeContext>(
            commandBuffer->computeCommandEncoderWithDispatchType(type));
        const auto use = [&](const auto& buffer, bool isWritten) {
            encoder->useResource(buffer.get(), isWritten
                                                   ? TLQResourceUsageRead | TLQResourceUsageWrite
                                                   : TLQResourceUsageRead);
        };
        _memory.text << "encoder " << type << '\n';
        for (auto count = 1 + _memory.below(3); count > 0; --count) {
            if (_memory.below(6) == 0) {
                // commands() draws its steps only in the next statement, so what they will use is
                // not known yet, and everything is declared.
                _memory.declareAll(use);
                encoder->executeCommandsInBuffer(commands().get(), {0, commandCount});
            } else {
                const auto& kernel = anyKernel();
                const auto step = _memory.step(kernel);
                // Only what this step reaches without a binding is declared, following the rule
                // that applications declare nothing else.
                _memory.declare(step, use, [&] { encoder->useHeap(_memory.heap.get()); });
                encoder->setComputePipelineState(kernel.pipeline.get());
                _memory.bind(step,
                             [&](std::uint32_t slot, const auto& buffer, std::uint64_t offset) {
                                 encoder->setBuffer(buffer.get(), offset, slot);
                             });
                encoder->dispatchThreads({32, 1, 1}, {32, 1, 1});
            }
            if (_memory.below(8) == 0) encoder->insertSplit();
            // Barriers stand between pieces of work only: with three, after the first and the
            // second. After the last one, the next encoder has to wait without being told.
            if (count > 1) encoder->memoryBarrierWithScope(1);
        }
        encoder->endEncoding();
    }
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();
    ASSERT_FALSE(commandBuffer->error()) << commandBuffer->error()->description;
}

/// Here applications order everything, and say once what is resident.
void RandomArguments::encodeNext() {
    _memory.text << "version 4\n";
    const auto size = platform::make<TLQ4ArgumentTableDescriptor>();
    size->maxBufferBindCount = WayProgram::slotCount;
    const auto table = device->newArgumentTableWithDescriptor(size.get());
    const auto commandBuffer = device->newCommandBuffer();
    commandBuffer->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
    const auto encoder = commandBuffer->computeCommandEncoder();
    encoder->setArgumentTable(table.get());
    // The references must last until run() has returned below. In encodePasses() they are dropped
    // right after encoding.
    std::vector<Ref<GantrelTellanIndirectCommandBuffer>> executed;  // nobody else keeps them
    for (auto count = 1 + _memory.below(6); count > 0; --count) {
        if (_memory.below(4) == 0) {
            executed.push_back(commands());
            encoder->executeCommandsInBuffer(executed.back().get(), {0, commandCount});
        } else {
            const auto& kernel = anyKernel();
            encoder->setComputePipelineState(kernel.pipeline.get());
            // One table serves all dispatches and is overwritten between them, so each dispatch
            // has to keep the addresses that were set when it was encoded.
            _memory.bind(_memory.step(kernel),
                         [&](std::uint32_t slot, const auto& buffer, std::uint64_t offset) {
                             // An argument table takes plain addresses without a separate offset,
                             // so the offset is added here.
                             table->setAddress(buffer->gpuAddress() + offset, slot);
                         });
            encoder->dispatchThreads({32, 1, 1}, {32, 1, 1});
        }
        // Every piece of work is followed by a barrier from dispatch to dispatch, whether it was a
        // single dispatch or an indirect command buffer.
        encoder->barrierAfterEncoderStages(TLQ4StagesDispatch, TLQ4StagesDispatch, 0);
    }
    encoder->endEncoding();
    commandBuffer->endCommandBuffer();

    ASSERT_TRUE(_memory.run(*device, *commandBuffer));
    ASSERT_FALSE(commandBuffer->error()) << commandBuffer->error()->description;
}

TEST_F(RandomArguments, LeadToTheSameMemory) {
    TLQReportCollector reports;
    for (auto rounds = setting("ROUNDS", 300); rounds > 0; --rounds) {
        _memory.beginRound();
        // Two of three rounds on average use the older encoders, the third uses version 4.
        _memory.below(3) ? encodePasses() : encodeNext();
        // Assertions in the encoding methods return only from those methods, so the round has to
        // be stopped here, with the text of what it encoded.
        ASSERT_FALSE(HasFatalFailure()) << _memory.text.str();
        ASSERT_TRUE(_memory.isEqual()) << _memory.text.str();
        // Correct memory is not enough: a round also fails if anything was reported while it ran.
        ASSERT_EQ(reports.reports(), std::vector<std::string>{}) << _memory.text.str();
    }
}

}  // namespace
}  // namespace Zarn
