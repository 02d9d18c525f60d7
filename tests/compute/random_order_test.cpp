/// Random compute passes whose dispatches run side by side wherever nothing orders them: in
/// concurrent encoders, in streams of the hardware and in virtual ones, behind conditions and in
/// loops, and with sizes that other dispatches of the pass write. An application orders what shares
/// memory, and nothing else; what it leaves is compared with the same steps one after the other.
/// `SEED`, `ROUNDS` and `STEPS` in the environment ask for others, more or shorter ones.
#include <algorithm>
#include <deque>
#include <functional>
#include <random>
#include <sstream>

#include "driver/compute/compute_encoder_next.h"
#include "platform/tellan/tlq_descriptors.h"
#include "tests/compute/dispatch.h"
#include "tests/support/commit_and_wait.h"
#include "tests/support/full_blocks.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

constexpr std::uint32_t hardwareStreams = 4;

/// What a dispatch does to one word, out of another one and its number of threads.
struct WordStep {
    enum Kind : std::uint32_t { mixes, choosesSize, countsDown };
    std::uint32_t kind, factor;

    void run(std::uint32_t source, std::uint32_t& target, std::uint64_t threads) const {
        constexpr std::uint32_t sizes = 5;  // 0 to 4
        if (threads == 0) return;
        target = kind == mixes         ? target * factor + source + std::uint32_t(threads)
                 : kind == choosesSize ? source % sizes
                                       : target - (target != 0);
    }
};

void runWordStep(platform::gpu::Launch& launch) {
    launch.buffer<const WordStep>(2)[0].run(launch.buffer<const std::uint32_t>(0)[0],
                                            launch.buffer<std::uint32_t>(1)[0], launch.threads());
}

// ---- What is ordered

/// A launch: streams are those of the hardware or virtual ones.
struct Use {
    std::size_t stream, number;
};
struct Stream {
    std::size_t launches = 0;
    std::vector<std::size_t> over{};  ///< so many launches of each stream, when its next one begins
    std::uint32_t number = 0;         ///< as the encoder calls it

    bool knows(const Use& use) const {
        return use.stream < over.size() && use.number < over[use.stream];
    }
    void wait(std::size_t stream, const Stream& other) {
        over.resize(std::max({over.size(), other.over.size(), stream + 1}));
        for (std::size_t i = 0; i < other.over.size(); ++i)
            over[i] = std::max(over[i], other.over[i]);
        over[stream] = other.launches;
    }
};

/// A word in memory.
struct Cell {
    std::string name;
    Ref<GantrelTellanBuffer> buffer;
    std::uint32_t expected = 0;
    std::vector<Use> reads{}, writes{};  ///< since everything was over for the last time
    bool isCounter = false;              ///< of an open loop
};

class RandomOrder : public Dispatch {
protected:
    RandomOrder();
    void play();

    std::uint64_t below(std::uint64_t end) { return _random() % end; }
    Cell& anyOf(std::deque<Cell>& cells) { return cells[below(cells.size())]; }
    void endAll();
    void note(Cell& cell, bool writes);
    void runCommands(std::uint64_t first, std::uint64_t count);
    static void fillRecord(ComputeContext& context);

    std::ostringstream _text;
    std::mt19937 _random{setting("SEED", 1)};
    std::deque<Cell> _numbers, _sizes;
    std::vector<Ref<_TLQComputePipelineState>> _pipelines;
    /// Of an indirect command buffer.
    struct Command {
        WordStep step;
        Cell &source, &target;
    };
    std::vector<Command> _commands;
    Ref<_TLQComputePipelineState> _commandProgram;
    Ref<GantrelTellanIndirectCommandBuffer> _commandBuffer;
    Ref<GantrelTellanBuffer> _steps;

private:
    using Encoder = ZarnFenworFamilyComputeContext;
    /// The same steps on the CPU, once it is known what conditions say.
    using Work = std::vector<std::function<void()>>;

    void encodeCommands();
    virtual void encodePass();
    void compare();
    void split(Encoder& encoder);
    Ref<Encoder> newEncoder(GantrelTellanCommandBuffer& commands);
    void encode(Encoder& encoder, std::uint64_t steps, unsigned depth);
    void dispatch(Encoder& encoder);
    void dispatch(Encoder& encoder, const WordStep& step, Cell& source, Cell& target);
    template <class Part>
    Work conditional(Part part);
    void execute(Encoder& encoder);
    void branch(Encoder& encoder, unsigned depth);
    void loop(Encoder& encoder, unsigned depth);
    void encodeRegion(Encoder& encoder);

    // Order
    Stream& stream() { return _streams[_current]; }
    void barrier(Encoder& encoder);
    std::uint32_t signal(Encoder& encoder, std::size_t number);
    void order(Encoder& encoder, const Use& use);
    void orderAll(Encoder& encoder, const Cell& cell, bool writes);

    Work* _work = nullptr;

    // Of the open encoder.
    bool _isConcurrent = false, _isVirtual = false;
    std::uint32_t _hardwareStreams = 0;
    struct Signal {
        std::size_t stream;
        Stream state;
    };
    std::vector<Signal> _signals;  ///< by value
    std::deque<Stream> _streams = std::deque<Stream>(1);
    std::size_t _current = 0;
};

RandomOrder::RandomOrder() {
    device->mapShaderSampleBufferWithBuffer(nullptr, 0, 0);
    for (const bool anyShape : {false, true}) {
        _pipelines.push_back(kernel({.name = "step",
                                     .buffers = {0, 1, 2},
                                     .readOnlyBuffers = {0, 2},
                                     .more = anyShape ? takesAnyShape : nullptr,
                                     .runs = runWordStep}));
    }
    // A dispatch can take its size from there: threadgroups, or threads and those of a threadgroup.
    constexpr std::uint32_t size[] = {3, 1, 1, 2, 1, 1};
    for (auto* const cells : {&_numbers, &_sizes}) {
        for (int i = 0; i < 5; ++i) {
            const auto name = (cells == &_sizes ? "size " : "number ") + std::to_string(i);
            cells->push_back({name, device->newBufferWithBytes(size, sizeof size, 0), size[0]});
        }
    }
    encodeCommands();
}

// ---- Order

/// Whatever comes next waits for everything so far.
void RandomOrder::endAll() {
    for (auto* const cells : {&_numbers, &_sizes}) {
        for (auto& cell : *cells) cell.reads.clear(), cell.writes.clear();
    }
}

void RandomOrder::barrier(Encoder& encoder) {
    const auto kind = below(6);
    _text << "barrier " << kind << '\n';
    kind == 0   ? encoder.dispatchFenceOnly()
    : kind == 1 ? encoder.insertCompressedTextureReinterpretationFlush()
                : encoder.memoryBarrierWithScope(1);
    stream().wait(_current, stream());
}

/// Answers its value.
std::uint32_t RandomOrder::signal(Encoder& encoder, std::size_t number) {
    const auto value = std::uint32_t(_signals.size());
    _text << "signal " << value << " of " << number << '\n';
    encoder.setSubstream(std::uint32_t(number));
    encoder.signalProgress(value);
    encoder.setSubstream(stream().number);
    _signals.push_back({number, _streams[number]});
    return value;
}

void RandomOrder::order(Encoder& encoder, const Use& use) {
    if (use.stream == _current) return barrier(encoder);
    auto& other = _streams[use.stream];
    if (_isVirtual) {
        _text << "wait for virtual " << other.number << '\n';
        encoder.waitForVirtualSubstream(other.number);
    } else {
        const auto found = std::ranges::find_if(_signals, [&](const Signal& signal) {
            return signal.stream == use.stream && signal.state.launches > use.number;
        });
        const auto value = found != _signals.end() ? std::uint32_t(found - _signals.begin())
                                                   : signal(encoder, use.stream);
        _text << "wait for " << value << '\n';
        encoder.waitForProgress(value);
        return stream().wait(use.stream, _signals[value].state);
    }
    stream().wait(use.stream, other);
}

void RandomOrder::orderAll(Encoder& encoder, const Cell& cell, bool writes) {
    const auto orderThese = [&](const std::vector<Use>& uses) {
        for (const auto& use : uses) {
            if (!stream().knows(use)) order(encoder, use);
        }
    };
    orderThese(cell.writes);
    if (writes) orderThese(cell.reads);
}

void RandomOrder::note(Cell& cell, bool writes) {
    (writes ? cell.writes : cell.reads).push_back({_current, stream().launches});
}

// ---- Steps

void RandomOrder::fillRecord(ComputeContext& context) {
    constexpr std::uint64_t leftByDispatches = 16;
    auto& list = *context.common.storage.resourceList;
    for (std::uint32_t other = 1 << 20; list.room() > leftByDispatches; ++other) list.add(other, 1);
}

/// Also when the driver has to: a record has room for so many resources only.
void RandomOrder::split(Encoder& encoder) {
    if (below(4) || !encoder.impl().hasDispatched()) {
        _text << "split\n";
        encoder.insertSplit();
        return endAll();
    }
    _text << "full\n";
    fillRecord(encoder.impl());
}

void RandomOrder::dispatch(Encoder& encoder, const WordStep& step, Cell& source, Cell& target) {
    auto& size = anyOf(_sizes);
    const auto form = step.kind == WordStep::countsDown ? 3 : below(4);
    const bool fromMemory = form < 2;
    orderAll(encoder, source, false);
    orderAll(encoder, target, true);
    if (fromMemory) orderAll(encoder, size, false);
    encoder.setComputePipelineState(_pipelines[below(_pipelines.size())].get());
    encoder.setBuffer(source.buffer.get(), 0, 0);
    encoder.setBuffer(target.buffer.get(), 0, 1);
    encoder.setBytes(&step, sizeof step, 2);
    const std::uint64_t groups = 1 + below(5), width = 1 + below(40);
    _text << "dispatch " << step.kind << ' ' << step.factor << " from " << source.name << " to "
          << target.name;
    if (form == 0) {
        encoder.dispatchThreadgroupsWithIndirectBuffer(size.buffer.get(), 0, {width, 1, 1});
    } else if (form == 1) {
        encoder.dispatchThreadsWithIndirectBuffer(size.buffer.get(), 0);
    } else if (form == 2) {
        encoder.dispatchThreadgroups({groups, 1, 1}, {width, 1, 1});
    } else {
        encoder.dispatchThreads({groups, 1, 1}, {width, 1, 1});
    }
    if (fromMemory) _text << " of size " << size.name;
    _text << " form " << form << '\n';
    _work->push_back([=, &size, &source, &target] {
        const auto count = fromMemory ? size.expected : groups;
        step.run(source.expected, target.expected, form % 2 ? count : count * width);
    });
    note(source, false);
    note(target, true);
    if (fromMemory) note(size, false);
    ++stream().launches;
    if (!_isConcurrent) stream().wait(_current, stream());
}

void RandomOrder::dispatch(Encoder& encoder) {
    const bool choosesSize = below(4) == 0;
    auto& target = anyOf(choosesSize ? _sizes : _numbers);
    auto& source = anyOf(below(4) ? _numbers : _sizes);
    if (target.isCounter || &source == &target) return;
    const auto kind = choosesSize ? WordStep::choosesSize : WordStep::mixes;
    dispatch(encoder, {kind, std::uint32_t(_random() | 1)}, source, target);
}

void RandomOrder::encodeCommands() {
    constexpr std::size_t count = 4;
    const auto library = TLQLibrary::describe(
        device, {{.name = "command", .buffers = {0, 1, 2}, .runs = runWordStep}});
    const auto pipeline = platform::make<TLQComputePipelineDescriptor>();
    pipeline->computeFunction = library->newFunctionWithName("command");
    pipeline->supportIndirectCommandBuffers = true;
    _commandProgram = device->newComputePipelineStateWithDescriptor(pipeline.get());
    const auto commands = platform::make<TLQIndirectCommandBufferDescriptor>();
    commands->commandTypes = TLQIndirectCommandTypeDispatchThreads;
    commands->maxKernelBufferBindCount = 3;
    _commandBuffer = device->newIndirectCommandBufferWithDescriptor(commands.get(), count, 0);
    _steps = device->newBufferWithLength(count * sizeof(WordStep), 0);
    for (std::size_t i = 0; i < count; ++i) {
        const Command command{
            {WordStep::mixes, std::uint32_t(_random() | 1)}, _numbers[i], _numbers[i + 1]};
        static_cast<WordStep*>(_steps->contents())[i] = command.step;
        const auto encoded = _commandBuffer->indirectComputeCommandAtIndex(i);
        encoded->setComputePipelineState(_commandProgram.get());
        encoded->setKernelBuffer(command.source.buffer.get(), 0, 0);
        encoded->setKernelBuffer(command.target.buffer.get(), 0, 1);
        encoded->setKernelBuffer(_steps.get(), i * sizeof(WordStep), 2);
        encoded->setBarrier();
        encoded->concurrentDispatchThreads({1, 1, 1}, {1, 1, 1});
        _commands.push_back(command);
    }
}

/// As far as there are any.
void RandomOrder::runCommands(std::uint64_t first, std::uint64_t count) {
    for (auto i = first; i < std::min<std::uint64_t>(first + count, _commands.size()); ++i) {
        const auto& [step, source, target] = _commands[i];
        step.run(source.expected, target.expected, 1);
    }
}

/// A size in memory can also say which command runs, if there is one.
void RandomOrder::execute(Encoder& encoder) {
    auto& range = anyOf(_sizes);
    const bool fromMemory = below(2);
    const auto first = below(_commands.size()), count = 1 + below(_commands.size() - first);
    if (fromMemory) orderAll(encoder, range, false);
    for (const auto& [step, source, target] : _commands) {
        orderAll(encoder, source, false);
        orderAll(encoder, target, true);
    }
    encoder.useResource(_steps.get(), TLQResourceUsageRead);
    for (const auto& cell : _numbers) {
        encoder.useResource(cell.buffer.get(), TLQResourceUsageRead | TLQResourceUsageWrite);
    }
    if (fromMemory) {
        _text << "execute what " << range.name << " says\n";
        encoder.executeCommandsInBuffer(_commandBuffer.get(), range.buffer.get(), 0);
        note(range, false);
    } else {
        _text << "execute " << count << " from " << first << '\n';
        encoder.executeCommandsInBuffer(_commandBuffer.get(), {first, count});
    }
    _work->push_back([=, this, &range] {
        fromMemory ? runCommands(range.expected, 1) : runCommands(first, count);
    });
    for (const auto& [step, source, target] : _commands) note(source, false), note(target, true);
    ++stream().launches;
    if (!_isConcurrent) stream().wait(_current, stream());
}

// ---- Conditions

/// What is ordered inside may not have happened. Streams of the hardware all wait for each other
/// in front of it and behind it.
template <class Part>
RandomOrder::Work RandomOrder::conditional(Part part) {
    Work work;
    const auto outside = std::exchange(_work, &work);
    if (_hardwareStreams != 0) endAll();
    std::vector<std::vector<std::size_t>> over;
    for (const auto& stream : _streams) over.push_back(stream.over);
    part();
    for (std::size_t i = 0; i < over.size(); ++i) _streams[i].over = over[i];
    if (_hardwareStreams != 0) endAll();
    _work = outside;
    return work;
}

void RandomOrder::branch(Encoder& encoder, unsigned depth) {
    auto& cell = anyOf(below(2) ? _numbers : _sizes);
    if (depth == 0) endAll();  // the outermost one waits for everything
    const auto comparison = below(8);
    const auto reference = std::uint32_t(below(2) ? _random() : below(5));
    _text << "if " << cell.name << ' ' << comparison << ' ' << reference << '\n';
    encoder.encodeStartIf(cell.buffer.get(), 0, comparison, reference);
    const bool isDecided =
        comparison == TLQCompareFunctionNever || comparison == TLQCompareFunctionAlways;
    if (!isDecided) stream().wait(_current, stream());
    const auto part = [&] { encode(encoder, below(4), depth + 1); };
    const auto whenTrue = conditional(part);
    Work whenFalse;
    if (below(2)) {
        _text << "else\n";
        encoder.encodeStartElse();
        whenFalse = conditional(part);
    }
    _text << "end\n";
    EXPECT_TRUE(encoder.encodeEndIf());
    _work->push_back([=, &cell] {
        // A bit for each of less, equal and greater.
        const auto order = (cell.expected >= reference) + (cell.expected > reference);
        for (const auto& step : comparison >> order & 1 ? whenTrue : whenFalse) step();
    });
}

/// Until a size is 0.
void RandomOrder::loop(Encoder& encoder, unsigned depth) {
    auto& counter = anyOf(_sizes);
    if (counter.isCounter) return;
    if (depth == 0) endAll();
    const bool asksFirst = below(2);
    _text << (asksFirst ? "while " : "do ") << counter.name << '\n';
    if (asksFirst) {
        encoder.encodeStartWhile(counter.buffer.get(), 0, TLQCompareFunctionGreater, 0);
        stream().wait(_current, stream());
    } else {
        encoder.encodeStartDoWhile();
    }
    counter.isCounter = true;
    const auto body = conditional([&] {
        encode(encoder, below(3), depth + 1);
        dispatch(encoder, {WordStep::countsDown, 0}, _numbers[0], counter);
        encode(encoder, below(3), depth + 1);
    });
    counter.isCounter = false;
    _text << "end\n";
    EXPECT_TRUE(asksFirst ? encoder.encodeEndWhile()
                          : encoder.encodeEndDoWhile(counter.buffer.get(), 0,
                                                     TLQCompareFunctionGreater, 0));
    _work->push_back([=, &counter] {
        if (asksFirst && counter.expected == 0) return;
        do {
            for (const auto& step : body) step();
        } while (counter.expected != 0);
    });
}

// ---- Virtual streams

void RandomOrder::encodeRegion(Encoder& encoder) {
    const auto outside = _current;
    const auto begin = [&](std::uint32_t number) {
        _text << "virtual " << number << '\n';
        _current = _streams.size();
        _streams.push_back({.number = number});
        if (_hardwareStreams != 0 && below(2)) encoder.setSubstream(std::uint32_t(below(4)));
    };
    endAll();
    encoder.beginVirtualSubstream();
    _isVirtual = true;
    begin(0);
    for (auto steps = below(16); steps > 0; --steps) {
        const auto kind = below(12);
        if (kind < 3) {
            begin(encoder.nextVirtualSubstream());
        } else if (kind == 3) {
            split(encoder);
        } else {
            kind == 4 ? execute(encoder) : dispatch(encoder);
        }
    }
    _text << "end\n";
    encoder.endVirtualSubstream();
    _isVirtual = false;
    _streams.resize(hardwareStreams);
    _current = outside;
    endAll();
}

// ---- All together

Ref<ZarnFenworFamilyComputeContext> RandomOrder::newEncoder(GantrelTellanCommandBuffer& commands) {
    const auto pass = platform::make<TLQComputePassDescriptor>();
    pass->dispatchType = below(3) ? TLQDispatchTypeConcurrent : TLQDispatchTypeSerial;
    pass->substreamCount = _hardwareStreams = below(3) ? 0 : hardwareStreams;
    _isConcurrent = pass->dispatchType == TLQDispatchTypeConcurrent;
    _streams.clear();
    for (std::uint32_t number = 0; number < hardwareStreams; ++number) {
        _streams.push_back({.number = number});
    }
    _current = 0;
    _signals.clear();
    endAll();
    const bool isSampled = below(6) == 0;
    _text << "encoder " << pass->dispatchType << " with " << _hardwareStreams << " streams"
          << (isSampled ? ", sampled\n" : "\n");
    return platform::cast<Encoder>(
        isSampled ? commands.sampledComputeCommandEncoderWithDescriptor(pass.get(), nullptr, 0)
                  : commands.computeCommandEncoderWithDescriptor(pass.get()));
}

void RandomOrder::encode(Encoder& encoder, std::uint64_t steps, unsigned depth) {
    constexpr unsigned deepest = 3;
    for (; steps > 0; --steps) {
        // Streams of the hardware have no links of their own.
        if (_hardwareStreams == 0) fillBlocks(encoder.impl().common.buffers, _random);
        const auto kind = below(16);
        if (kind == 0 && depth < deepest) {
            branch(encoder, depth);
        } else if (kind == 1 && depth < deepest) {
            loop(encoder, depth);
        } else if (kind == 2 && depth == 0) {
            encodeRegion(encoder);
        } else if (kind == 3 && depth == 0) {
            split(encoder);
        } else if (kind == 4) {
            execute(encoder);
        } else if (kind == 5) {
            _text << "flush\n";  // orders nothing
            encoder.dispatchFlushInvalidate();
        } else if (kind == 6 && _hardwareStreams != 0) {
            signal(encoder, below(hardwareStreams));
        } else if (kind < 9 && _hardwareStreams != 0) {
            _current = below(hardwareStreams);
            _text << "stream " << _current << '\n';
            encoder.setSubstream(std::uint32_t(_current));
        } else {
            dispatch(encoder);
        }
    }
}

void RandomOrder::encodePass() {
    const auto commands = queue->commandBuffer();
    if (below(4) == 0) commands->setErrorOptions(1);
    Work work;
    _work = &work;
    for (auto encoders = 1 + below(4); encoders > 0; --encoders) {
        const auto encoder = newEncoder(*commands);
        ASSERT_TRUE(encoder);
        encode(*encoder, below(setting("STEPS", 24)), 0);
        encoder->endEncoding();
    }
    commands->commit();
    for (const auto& step : work) step();
    commands->waitUntilCompleted();
    ASSERT_FALSE(commands->error()) << commands->error()->description;
}

void RandomOrder::compare() {
    for (const auto* const cells : {&_numbers, &_sizes}) {
        for (const auto& cell : *cells) {
            ASSERT_EQ(*static_cast<const std::uint32_t*>(cell.buffer->contents()), cell.expected)
                << cell.name;
        }
    }
}

void RandomOrder::play() {
    TLQReportCollector reports;
    for (auto rounds = setting("ROUNDS", 300); rounds > 0; --rounds) {
        _text.str("");
        encodePass();
        if (!HasFatalFailure()) compare();
        ASSERT_FALSE(HasFailure()) << _text.str();
        ASSERT_EQ(reports.reports(), std::vector<std::string>{}) << _text.str();
    }
}

TEST_F(RandomOrder, LeavesWhatOneAfterTheOtherLeaves) { play(); }

// ---- Version 4

/// Where everything runs side by side, copies and work on acceleration structures too.
class RandomOrderNext : public RandomOrder {
protected:
    RandomOrderNext();

private:
    using Encoder = ZarnFenworFamilyComputeContext_tlqnext;
    void encodePass() override;
    void order(Encoder& encoder, Cell& cell, bool writes);
    void dispatch(Encoder& encoder);
    void execute(Encoder& encoder);
    void copy(Encoder& encoder);
    void measure(Encoder& encoder);
    void split(Encoder& encoder);

    static constexpr std::uint64_t mostSteps = 64;
    const Ref<GantrelTellan4CommandQueue> _queue = device->newTLQ4CommandQueue();
    const Ref<GantrelTellanBuffer> _ownSteps =
        device->newBufferWithLength(mostSteps * sizeof(WordStep), 0);
    std::uint64_t _stepCount = 0;
    Ref<_TLQ4ArgumentTable> _table;
    Ref<GantrelTellanResidencySet> _resident;
    Ref<TLQCounterHeap> _samples;
    Ref<GantrelTellanAccelerationStructure> _structure;
    std::uint32_t _structureSize = 0;
};

RandomOrderNext::RandomOrderNext() {
    TLQ4ArgumentTableDescriptor table;
    table.maxBufferBindCount = 3;
    _table = device->newArgumentTableWithDescriptor(&table);
    TLQCounterHeapDescriptor samples;
    samples.entryCount = 1;
    _samples = device->newCounterHeapWithDescriptor(&samples);
    _resident = device->newResidencySetWithDescriptor(nullptr);
    for (const auto* const cells : {&_numbers, &_sizes}) {
        for (const auto& cell : *cells) _resident->addAllocation(cell.buffer.get());
    }
    for (const auto& steps : {_steps, _ownSteps}) _resident->addAllocation(steps.get());

    TLQPrimitiveAccelerationStructureDescriptor nothing;
    const auto sizes = device->accelerationStructureSizesWithDescriptor(&nothing);
    _structure = device->newAccelerationStructureWithSize(sizes.accelerationStructureSize);
    const auto commands = queue->commandBuffer();
    const auto encoder = commands->accelerationStructureCommandEncoder();
    encoder->buildAccelerationStructure(_structure.get(), &nothing, _ownSteps.get(), 0);
    encoder->writeCompactedAccelerationStructureSize(_structure.get(), _ownSteps.get(), 0);
    encoder->endEncoding();
    commands->commit();
    commands->waitUntilCompleted();
    _structureSize = *static_cast<const std::uint32_t*>(_ownSteps->contents());
    _resident->addAllocation(_structure->buffer());
    _resident->commit();
}

/// One barrier ends everything.
void RandomOrderNext::order(Encoder& encoder, Cell& cell, bool writes) {
    if (cell.writes.empty() && (!writes || cell.reads.empty())) return;
    _text << "barrier\n";
    encoder.barrierAfterEncoderStages(TLQ4StagesAll, TLQ4StagesAll, below(3));
    endAll();
}

void RandomOrderNext::dispatch(Encoder& encoder) {
    const bool choosesSize = below(4) == 0;
    auto &target = anyOf(choosesSize ? _sizes : _numbers), &size = anyOf(_sizes);
    auto& source = anyOf(below(4) ? _numbers : _sizes);
    if (&source == &target) return;
    const WordStep step{choosesSize ? WordStep::choosesSize : WordStep::mixes,
                        std::uint32_t(_random() | 1)};
    const auto form = below(4);
    const bool fromMemory = form < 2;
    order(encoder, source, false);
    order(encoder, target, true);
    if (fromMemory) order(encoder, size, false);
    const auto place = _stepCount++ * sizeof step;
    std::memcpy(static_cast<std::uint8_t*>(_ownSteps->contents()) + place, &step, sizeof step);
    _table->setAddress(source.buffer->gpuAddress(), 0);
    _table->setAddress(target.buffer->gpuAddress(), 1);
    _table->setAddress(_ownSteps->gpuAddress() + place, 2);
    encoder.setComputePipelineState(_pipelines[below(_pipelines.size())].get());
    const std::uint64_t groups = 1 + below(5), width = 1 + below(40);
    _text << "dispatch " << step.kind << " from " << source.name << " to " << target.name
          << " form " << form << " size " << size.name << '\n';
    if (form == 0) {
        encoder.dispatchThreadgroupsWithIndirectBuffer(size.buffer->gpuAddress(), {width, 1, 1});
    } else if (form == 1) {
        encoder.dispatchThreadsWithIndirectBuffer(size.buffer->gpuAddress());
    } else if (form == 2) {
        encoder.dispatchThreadgroups({groups, 1, 1}, {width, 1, 1});
    } else {
        encoder.dispatchThreads({groups, 1, 1}, {width, 1, 1});
    }
    const auto count = fromMemory ? size.expected : groups;
    step.run(source.expected, target.expected, form % 2 ? count : count * width);
    note(source, false);
    note(target, true);
    if (fromMemory) note(size, false);
}

void RandomOrderNext::execute(Encoder& encoder) {
    auto& range = anyOf(_sizes);
    const bool fromMemory = below(2);
    const auto first = below(_commands.size()), count = 1 + below(_commands.size() - first);
    if (fromMemory) order(encoder, range, false);
    for (const auto& command : _commands) {
        order(encoder, command.source, false);
        order(encoder, command.target, true);
    }
    if (fromMemory) {
        _text << "execute what " << range.name << " says\n";
        encoder.executeCommandsInBuffer(_commandBuffer.get(), range.buffer->gpuAddress());
        runCommands(range.expected, 1);
        note(range, false);
    } else {
        _text << "execute " << count << " from " << first << '\n';
        encoder.executeCommandsInBuffer(_commandBuffer.get(), {first, count});
        runCommands(first, count);
    }
    for (const auto& command : _commands) note(command.source, false), note(command.target, true);
}

void RandomOrderNext::copy(Encoder& encoder) {
    auto& cells = below(2) ? _numbers : _sizes;
    auto &from = anyOf(cells), &to = anyOf(cells);
    if (&from == &to) return;
    order(encoder, to, true);
    if (below(3) == 0) {
        const auto value = std::uint32_t(below(5));
        _text << "fill " << to.name << " with " << value << '\n';
        encoder.fillBufferPattern4(to.buffer.get(), {0, sizeof value}, value);
        to.expected = value;
    } else {
        order(encoder, from, false);
        _text << "copy " << from.name << " to " << to.name << '\n';
        encoder.copyFromBuffer(from.buffer.get(), 0, to.buffer.get(), 0, sizeof to.expected);
        to.expected = from.expected;
        note(from, false);
    }
    note(to, true);
}

/// Writes the size of a structure.
void RandomOrderNext::measure(Encoder& encoder) {
    auto& to = anyOf(_numbers);
    order(encoder, to, true);
    _text << "measure into " << to.name << '\n';
    encoder.writeCompactedAccelerationStructureSize(_structure.get(),
                                                    {to.buffer->gpuAddress(), sizeof to.expected});
    to.expected = _structureSize;
    note(to, true);
}

/// Records of an encoder are in order.
void RandomOrderNext::split(Encoder& encoder) {
    if (!encoder.impl().hasDispatched()) return;
    _text << "split\n";
    constexpr std::uint64_t precise = 1;
    if (below(2)) return fillRecord(encoder.impl());
    encoder.writeTimestampWithGranularity(precise, _samples.get(), 0);
    endAll();
}

void RandomOrderNext::encodePass() {
    const auto allocator = device->newCommandAllocator();
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(allocator.get());
    commands->useResidencySet(_resident.get());
    _stepCount = 0;
    for (auto encoders = 1 + below(3); encoders > 0; --encoders) {
        _text << "encoder\n";
        const auto encoder = platform::cast<Encoder>(commands->computeCommandEncoder());
        encoder->setArgumentTable(_table.get());
        encoder->barrierAfterQueueStages(TLQ4StagesAll, TLQ4StagesAll, below(3));
        endAll();
        for (auto steps = below(mostSteps / 3); steps > 0; --steps) {
            fillBlocks(encoder->impl().common.buffers, _random);
            const auto kind = below(12);
            kind == 0   ? split(*encoder)
            : kind == 1 ? execute(*encoder)
            : kind == 2 ? measure(*encoder)
            : kind < 5  ? copy(*encoder)
                        : dispatch(*encoder);
        }
        encoder->endEncoding();
    }
    commands->endCommandBuffer();
    ASSERT_TRUE(commitAndWait(*device, *_queue, *commands));
    ASSERT_FALSE(commands->error()) << commands->error()->description;
}

TEST_F(RandomOrderNext, LeavesWhatOneAfterTheOtherLeaves) { play(); }

}  // namespace
}  // namespace Zarn
