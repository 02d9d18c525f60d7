/// Random work on memory that several encoders share, ordered by just what the application says:
/// fences, barriers and, in the classic API, the tracking of resources. The GPU does everything
/// else in any order that it likes, so where one of these is lost, the memory shows it.
///
/// `SEED` chooses other work than the usual one, `ROUNDS` how much there is.
#include <gtest/gtest.h>

#include <cstring>
#include <optional>
#include <random>
#include <sstream>

#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/blit_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/compute_encoder.h"
#include "platform/gantrel/render_encoder.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"
#include "tests/support/setting.h"

namespace Zarn {
namespace {

constexpr std::uint64_t side = 8, wordCount = side * side, byteCount = 4 * wordCount;
using Words = std::array<std::uint32_t, wordCount>;

/// A buffer or a texture of 64 words.
struct SharedMemory {
    Ref<GantrelTellanBuffer> buffer;
    Ref<GantrelTellanTexture> texture;
    bool isTracked;
    Words expected;
};

// ---- Programs

struct Arguments {
    std::uint64_t from, to;  ///< without the second, pixels are written
    std::uint32_t number;
};

constexpr std::uint32_t mixed(std::uint32_t old, std::uint32_t other, std::uint32_t number) {
    return old * 3 + other + number;
}

void runMixWords(platform::gpu::Launch& launch) {
    const auto arguments = launch.buffer<const Arguments>(0)[0];
    const auto from = launch.at<const std::uint32_t>(arguments.from);
    if (arguments.to != 0) {
        const auto to = launch.at<std::uint32_t>(arguments.to);
        for (std::size_t i = 0; i < wordCount; ++i) to[i] = mixed(to[i], from[i], arguments.number);
        return;
    }
    for (std::uint32_t i = 0; i < wordCount; ++i) {
        auto* const texel = launch.tiles->at(i % side, i / side);
        std::uint32_t old;
        std::memcpy(&old, texel, sizeof old);
        old = mixed(old, from[i], arguments.number);
        std::memcpy(texel, &old, sizeof old);
    }
}

// ---- Work

enum class Kind { mix, copy, fill, mixVertices, mixPixels, paint };

struct Work {
    Kind kind;
    std::size_t from, to;
    std::uint32_t number;
    /// The kernel learns of its buffers only that they are resident.
    bool isHidden = false;
    std::uint64_t stage() const {
        switch (kind) {
            case Kind::mix:
                return TLQ4StagesDispatch;
            case Kind::copy:
            case Kind::fill:
                return TLQ4StagesBlit;
            case Kind::mixVertices:
                return TLQRenderStagesVertex;
            case Kind::mixPixels:
            case Kind::paint:
                return TLQRenderStagesFragment;
        }
        return 0;
    }
};

struct Barrier {
    std::uint64_t after, before;
};
struct FenceUse {
    std::size_t fence;
    std::uint64_t stage;
};

/// An encoder, and what orders it.
struct Pass {
    enum Kind { blit, serial, concurrent, render } kind;
    bool inNewCommandBuffer;
    std::size_t target = 0;  ///< of a render pass
    std::vector<Work> work = {};

    std::vector<FenceUse> waits = {}, updates = {};
    std::vector<Barrier> barriersBefore = {}, barriersBehind = {};
    std::vector<std::vector<Barrier>> barriersInside = {};  ///< before each work
};

class OrderedApplication {
public:
    OrderedApplication(std::uint32_t seed, bool isNext);
    void run(std::uint32_t rounds);

private:
    std::uint64_t below(std::uint64_t end) { return _random() % end; }
    std::size_t anyBuffer() { return below(buffers); }
    std::size_t anyTexture() { return buffers + below(_memory.size() - buffers); }

    void plan();
    Pass anyPass();
    struct Access {
        std::size_t pass, work;
        std::uint64_t stage;
        bool isSeen;  ///< by the kernel, which keeps the order of tracked memory
    };
    void order(const Access& earlier, const Access& later, bool isTracked);
    void orderAll();
    void compute(const Work& work);

    Ref<GantrelTellanBuffer> argumentsOf(const Work& work);
    template <class Encoder>
    void copyOrFill(Encoder& encoder, const Work& work);
    void encode(GantrelTellanCommandBuffer& commands, const Pass& pass);
    void encode(GantrelTellan4CommandBuffer& commands, const Pass& pass);
    Ref<TLQRenderPassDescriptor> descriptorOf(const Pass& pass);
    void commit();
    void commitNext();
    void compare();

    static constexpr std::size_t buffers = 4;

    const bool _isNext;
    const Ref<ZarnFenworDevice> _device = newDevice();
    const Ref<GantrelTellanCommandQueue> _queue = _device->newCommandQueue();
    const Ref<GantrelTellan4CommandQueue> _queueNext = _device->newTLQ4CommandQueue();
    const Ref<GantrelTellanEvent> _done = _device->newSharedEvent();
    std::uint64_t _commits = 0;
    std::mt19937 _random;
    std::vector<SharedMemory> _memory;
    std::vector<Ref<GantrelTellanFence>> _fences;
    std::vector<Pass> _passes;
    const Ref<GantrelTellanResidencySet> _resident =
        _device->newResidencySetWithDescriptor(nullptr);
    const Ref<GantrelTellanBuffer> _arguments = _device->newBufferWithLength(1 << 14, 0);
    std::size_t _argumentBytes = 0;
    Ref<_TLQ4ArgumentTable> _table;
    Ref<_TLQComputePipelineState> _mix, _mixHidden;
    Ref<_TLQRenderPipelineState> _vertices, _pixels;
    std::ostringstream _steps;
};

OrderedApplication::OrderedApplication(std::uint32_t seed, bool isNext)
    : _isNext(isNext), _random(seed) {
    using Description = platform::FunctionDescription;
    const auto described = [](const char* name, std::uint64_t type) {
        return Description{.name = name,
                           .type = type,
                           .buffers = {0, 1, 2},
                           .readOnlyBuffers = {0, 1},
                           .runs = runMixWords};
    };
    auto hidden = described("hidden", TLQFunctionTypeKernel);
    hidden.buffers = hidden.readOnlyBuffers = {0};
    auto pixels = described("pixels", TLQFunctionTypeFragment);
    pixels.writesColor = true;
    const auto library =
        TLQLibrary::describe(_device, {described("mix", TLQFunctionTypeKernel),
                                       hidden,
                                       described("vertices", TLQFunctionTypeVertex),
                                       pixels,
                                       {.name = "place", .type = TLQFunctionTypeVertex},
                                       {.name = "leave",
                                        .type = TLQFunctionTypeFragment,
                                        .writesColor = true,
                                        .runs = [](platform::gpu::Launch&) {}}});
    const auto kernel = platform::make<TLQComputePipelineDescriptor>();
    kernel->computeFunction = library->newFunctionWithName("mix");
    _mix = _device->newComputePipelineStateWithDescriptor(kernel.get());
    kernel->computeFunction = library->newFunctionWithName("hidden");
    _mixHidden = _device->newComputePipelineStateWithDescriptor(kernel.get());
    constexpr std::uint64_t rgba8 = 70;
    const auto shapes = platform::make<TLQRenderPipelineDescriptor>();
    shapes->colorAttachments[0].pixelFormat = rgba8;
    shapes->vertexFunction = library->newFunctionWithName("vertices");
    shapes->fragmentFunction = library->newFunctionWithName("leave");
    _vertices = _device->newRenderPipelineStateWithDescriptor(shapes.get());
    shapes->vertexFunction = library->newFunctionWithName("place");
    shapes->fragmentFunction = library->newFunctionWithName("pixels");
    _pixels = _device->newRenderPipelineStateWithDescriptor(shapes.get());

    for (int i = 0; i < 4; ++i) _fences.push_back(_device->newFence());
    for (std::size_t i = 0; i < buffers + 3; ++i) {
        auto& memory = _memory.emplace_back();
        memory.isTracked = !isNext && i % 3 == 0;
        for (auto& word : memory.expected) word = std::uint32_t(_random());
        const auto options = TLQResourceOptionsWithHazardTrackingMode(
            0, memory.isTracked ? TLQHazardTrackingModeTracked : TLQHazardTrackingModeUntracked);
        if (i < buffers) {
            memory.buffer = _device->newBufferWithBytes(memory.expected.data(), byteCount, options);
            _resident->addAllocation(memory.buffer.get());
        } else {
            const auto texture = platform::make<TLQTextureDescriptor>();
            texture->pixelFormat = rgba8;
            texture->width = texture->height = side;
            texture->usage = TLQTextureUsageRenderTarget | TLQTextureUsageShaderRead;
            texture->resourceOptions = options;
            memory.texture = _device->newTextureWithDescriptor(texture.get());
            memory.texture->replaceRegion({{}, {side, side, 1}}, 0, 0, memory.expected.data(),
                                          4 * side, 0);
            _resident->addAllocation(memory.texture.get());
        }
    }
    _resident->addAllocation(_arguments.get());
    _resident->commit();
    _queueNext->addResidencySet(_resident.get());
    const auto table = platform::make<TLQ4ArgumentTableDescriptor>();
    table->maxBufferBindCount = 3;
    _table = _device->newArgumentTableWithDescriptor(table.get());
}

// ---- What is to be done

Pass OrderedApplication::anyPass() {
    Pass pass{Pass::Kind(below(4)), below(3) == 0};
    if (_isNext && pass.kind != Pass::render) pass.kind = Pass::concurrent;
    if (pass.kind == Pass::render) pass.target = anyTexture();
    for (auto count = 1 + below(3); count > 0; --count) {
        Work work{Kind::mix, anyBuffer(), anyBuffer(), std::uint32_t(_random())};
        const bool copies = pass.kind == Pass::blit || (_isNext && below(2));
        if (pass.kind == Pass::render) {
            constexpr Kind kinds[] = {Kind::mixVertices, Kind::mixPixels, Kind::paint};
            work.kind = kinds[below(3)];
            if (work.kind == Kind::paint) work.to = pass.target;
        } else if (copies) {
            work.kind = below(3) ? Kind::copy : Kind::fill;
            work.from = below(_memory.size());
            work.to = below(_memory.size());
            if (work.from == work.to) work.kind = Kind::fill;
        } else {
            work.isHidden = !_isNext && below(3) == 0;
        }
        pass.work.push_back(work);
    }
    pass.barriersInside.resize(pass.work.size());
    return pass;
}

void OrderedApplication::plan() {
    _passes.clear();
    for (auto count = 2 + below(5); count > 0; --count) _passes.push_back(anyPass());
    orderAll();
}

/// Says that the later one waits, in one of the ways that there are.
void OrderedApplication::order(const Access& earlier, const Access& later, bool isTracked) {
    auto &first = _passes[earlier.pass], &second = _passes[later.pass];
    const Barrier barrier{earlier.stage, later.stage};
    if (earlier.pass == later.pass) {
        if (first.kind == Pass::concurrent || first.kind == Pass::render) {
            second.barriersInside[later.work].push_back(barrier);
        }
        return;
    }
    if (isTracked && earlier.isSeen && later.isSeen) return;
    const auto way = below(_isNext ? 3 : 2);
    if (way == 0) {
        const auto fence = below(_fences.size());
        first.updates.push_back({fence, earlier.stage});
        second.waits.push_back({fence, later.stage});
    } else if (way == 1) {
        second.barriersBefore.push_back(barrier);
    } else {
        first.barriersBehind.push_back(barrier);
    }
    _steps << "  " << earlier.pass << " before " << later.pass << " by "
           << (way == 0   ? "a fence"
               : way == 1 ? "its barrier"
                          : "the earlier one's barrier")
           << '\n';
}

void OrderedApplication::orderAll() {
    struct Uses {
        std::optional<Access> write;
        std::vector<Access> reads;
    };
    std::vector<Uses> all(_memory.size());
    const auto read = [&](std::size_t memory, const Access& access) {
        auto& [write, reads] = all[memory];
        if (write) order(*write, access, _memory[memory].isTracked);
        reads.push_back(access);
    };
    const auto write = [&](std::size_t memory, const Access& access) {
        auto& uses = all[memory];
        for (const auto& earlier : uses.reads) order(earlier, access, _memory[memory].isTracked);
        if (uses.write && uses.reads.empty()) {
            order(*uses.write, access, _memory[memory].isTracked);
        }
        uses = {access, {}};
    };
    for (std::size_t i = 0; i < _passes.size(); ++i) {
        const auto& pass = _passes[i];
        if (pass.kind == Pass::render) {
            write(pass.target, {i, 0, TLQRenderStagesFragment, true});
        }
        for (std::size_t j = 0; j < pass.work.size(); ++j) {
            const auto& work = pass.work[j];
            const Access access{i, j, work.stage(), !work.isHidden};
            if (work.kind != Kind::fill && work.from != work.to) read(work.from, access);
            if (work.kind != Kind::paint) write(work.to, access);
        }
    }
}

void OrderedApplication::compute(const Work& work) {
    const auto from = _memory[work.from].expected;
    auto& to = _memory[work.to].expected;
    for (std::size_t i = 0; i < wordCount; ++i) {
        if (work.kind == Kind::fill) {
            to[i] = (work.number & 0xFF) * 0x01010101;
        } else {
            to[i] = work.kind == Kind::copy ? from[i] : mixed(to[i], from[i], work.number);
        }
    }
}

// ---- Encoding

template <class Encoder>
void OrderedApplication::copyOrFill(Encoder& encoder, const Work& work) {
    const auto &from = _memory[work.from], &to = _memory[work.to];
    constexpr TLQSize size{side, side, 1};
    constexpr std::uint64_t row = 4 * side;
    if (work.kind == Kind::fill) {
        const auto value = std::uint8_t(work.number);
        const std::uint8_t texel[] = {value, value, value, value};
        to.buffer ? encoder.fillBuffer(to.buffer.get(), {0, byteCount}, value)
                  : encoder.fillTexture(to.texture.get(), 0, 0, {{}, size}, texel, sizeof texel);
    } else if (from.buffer && to.buffer) {
        encoder.copyFromBuffer(from.buffer.get(), 0, to.buffer.get(), 0, byteCount);
    } else if (from.buffer) {
        encoder.copyFromBuffer(from.buffer.get(), 0, row, byteCount, size, to.texture.get(), 0, 0,
                               {});
    } else if (to.buffer) {
        encoder.copyFromTexture(from.texture.get(), 0, 0, {}, size, to.buffer.get(), 0, row,
                                byteCount);
    } else {
        encoder.copyFromTexture(from.texture.get(), 0, 0, {}, size, to.texture.get(), 0, 0, {});
    }
}

Ref<TLQRenderPassDescriptor> OrderedApplication::descriptorOf(const Pass& pass) {
    auto descriptor = platform::make<TLQRenderPassDescriptor>();
    auto& target = descriptor->colorAttachments[0];
    target.texture = _memory[pass.target].texture;
    target.loadAction = TLQLoadActionLoad;
    target.storeAction = TLQStoreActionStore;
    return descriptor;
}

Arguments argumentsFor(const std::vector<SharedMemory>& all, const Work& work) {
    const auto& to = all[work.to].buffer;
    return {all[work.from].buffer->gpuAddress(), to ? to->gpuAddress() : 0, work.number};
}

void OrderedApplication::encode(GantrelTellanCommandBuffer& commands, const Pass& pass) {
    const auto begin = [&](auto& encoder, auto... stage) {
        for (const auto& wait : pass.waits) {
            if constexpr (sizeof...(stage) != 0) {
                encoder.waitForFence(_fences[wait.fence].get(), wait.stage);
            } else {
                encoder.waitForFence(_fences[wait.fence].get());
            }
        }
        for (const auto& [after, before] : pass.barriersBefore) {
            encoder.barrierAfterQueueStages(after, before);
        }
    };
    if (pass.kind == Pass::blit) {
        const auto encoder = commands.blitCommandEncoder();
        begin(*encoder);
        for (const auto& work : pass.work) copyOrFill(*encoder, work);
        for (const auto& update : pass.updates) encoder->updateFence(_fences[update.fence].get());
        return encoder->endEncoding();
    }
    if (pass.kind == Pass::render) {
        const auto encoder = commands.renderCommandEncoderWithDescriptor(descriptorOf(pass).get());
        begin(*encoder, 0);
        for (std::size_t i = 0; i < pass.work.size(); ++i) {
            const auto& work = pass.work[i];
            for (const auto& [after, before] : pass.barriersInside[i]) {
                encoder->memoryBarrierWithScope(1, after, before);
            }
            const auto arguments = argumentsFor(_memory, work);
            auto *const from = _memory[work.from].buffer.get(), *const to =
                                                                    _memory[work.to].buffer.get();
            if (work.kind == Kind::mixVertices) {
                encoder->setRenderPipelineState(_vertices.get());
                encoder->setVertexBytes(&arguments, sizeof arguments, 0);
                encoder->setVertexBuffer(from, 0, 1);
                encoder->setVertexBuffer(to, 0, 2);
            } else {
                encoder->setRenderPipelineState(_pixels.get());
                encoder->setFragmentBytes(&arguments, sizeof arguments, 0);
                encoder->setFragmentBuffer(from, 0, 1);
                encoder->setFragmentBuffer(to, 0, 2);
            }
            encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        }
        for (const auto& update : pass.updates) {
            encoder->updateFence(_fences[update.fence].get(), update.stage);
        }
        return encoder->endEncoding();
    }
    const auto encoder = commands.computeCommandEncoderWithDispatchType(
        pass.kind == Pass::serial ? TLQDispatchTypeSerial : TLQDispatchTypeConcurrent);
    begin(*encoder);
    for (std::size_t i = 0; i < pass.work.size(); ++i) {
        const auto& work = pass.work[i];
        if (!pass.barriersInside[i].empty()) encoder->memoryBarrierWithScope(1);
        const auto arguments = argumentsFor(_memory, work);
        encoder->setComputePipelineState(work.isHidden ? _mixHidden.get() : _mix.get());
        encoder->setBytes(&arguments, sizeof arguments, 0);
        if (work.isHidden) {
            encoder->useResidencySet(_resident.get());
        } else {
            encoder->setBuffer(_memory[work.from].buffer.get(), 0, 1);
            encoder->setBuffer(_memory[work.to].buffer.get(), 0, 2);
        }
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    }
    for (const auto& update : pass.updates) encoder->updateFence(_fences[update.fence].get());
    encoder->endEncoding();
}

void OrderedApplication::encode(GantrelTellan4CommandBuffer& commands, const Pass& pass) {
    const auto anyOptions = [&] { return below(3); };
    const auto begin = [&](auto& encoder) {
        for (const auto& [fence, stage] : pass.waits) {
            encoder.waitForFence(_fences[fence].get(), stage);
        }
        for (const auto& [after, before] : pass.barriersBefore) {
            encoder.barrierAfterQueueStages(after, before, anyOptions());
        }
    };
    const auto end = [&](auto& encoder) {
        for (const auto& [fence, stage] : pass.updates) {
            encoder.updateFence(_fences[fence].get(), stage);
        }
        for (const auto& [after, before] : pass.barriersBehind) {
            encoder.barrierAfterStages(after, before, anyOptions());
        }
        encoder.endEncoding();
    };
    const auto bind = [&](const Work& work) {
        const auto arguments = argumentsFor(_memory, work);
        std::memcpy(static_cast<std::uint8_t*>(_arguments->contents()) + _argumentBytes, &arguments,
                    sizeof arguments);
        _table->setAddress(_arguments->gpuAddress() + _argumentBytes, 0);
        _argumentBytes += sizeof arguments;
    };
    const auto waitInside = [&](auto& encoder, std::size_t work) {
        for (const auto& [after, before] : pass.barriersInside[work]) {
            encoder.barrierAfterEncoderStages(after, before, anyOptions());
        }
    };
    if (pass.kind == Pass::render) {
        const auto encoder = commands.renderCommandEncoderWithDescriptor(descriptorOf(pass).get());
        begin(*encoder);
        encoder->setArgumentTable(_table.get(), TLQRenderStagesVertex | TLQRenderStagesFragment);
        for (std::size_t i = 0; i < pass.work.size(); ++i) {
            const auto& work = pass.work[i];
            waitInside(*encoder, i);
            bind(work);
            encoder->setRenderPipelineState(work.kind == Kind::mixVertices ? _vertices.get()
                                                                           : _pixels.get());
            encoder->drawPrimitives(TLQPrimitiveTypeTriangle, 0, 3);
        }
        return end(*encoder);
    }
    const auto encoder = commands.computeCommandEncoder();
    begin(*encoder);
    encoder->setArgumentTable(_table.get());
    for (std::size_t i = 0; i < pass.work.size(); ++i) {
        const auto& work = pass.work[i];
        waitInside(*encoder, i);
        if (work.kind != Kind::mix) {
            copyOrFill(*encoder, work);
            continue;
        }
        bind(work);
        encoder->setComputePipelineState(_mix.get());
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    }
    end(*encoder);
}

void OrderedApplication::commit() {
    std::vector buffers{_queue->commandBuffer()};
    for (const auto& pass : _passes) {
        if (pass.inNewCommandBuffer) {
            buffers.back()->commit();
            buffers.push_back(_queue->commandBuffer());
        }
        encode(*buffers.back(), pass);
    }
    buffers.back()->commit();
    buffers.back()->waitUntilCompleted();
    for (const auto& commands : buffers) {
        ASSERT_FALSE(commands->error()) << commands->error()->description;
    }
}

void OrderedApplication::commitNext() {
    _argumentBytes = 0;
    std::vector<Ref<GantrelTellan4CommandBuffer>> buffers;
    std::vector<GantrelTellan4CommandBuffer*> pointers;
    for (const auto& pass : _passes) {
        if (buffers.empty() || pass.inNewCommandBuffer) {
            pointers.push_back(buffers.emplace_back(_device->newCommandBuffer()).get());
            pointers.back()->beginCommandBufferWithAllocator(_device->newCommandAllocator().get());
        }
        encode(*buffers.back(), pass);
    }
    for (const auto& commands : buffers) commands->endCommandBuffer();
    _queueNext->commit(pointers.data(), pointers.size());
    _queueNext->signalEvent(_done.get(), ++_commits);
    ASSERT_TRUE(_done->waitUntilSignaledValue(_commits, 60000));
    for (const auto& commands : buffers) {
        ASSERT_FALSE(commands->error()) << commands->error()->description;
    }
}

void OrderedApplication::compare() {
    for (std::size_t i = 0; i < _memory.size(); ++i) {
        const auto& [buffer, texture, isTracked, expected] = _memory[i];
        Words found;
        if (buffer) {
            std::memcpy(found.data(), buffer->contents(), byteCount);
        } else {
            texture->getBytes(found.data(), 4 * side, 0, {{}, {side, side, 1}}, 0, 0);
        }
        ASSERT_EQ(found, expected) << "memory " << i;
    }
}

void OrderedApplication::run(std::uint32_t rounds) {
    constexpr const char* passes[] = {"blit", "serial", "concurrent", "render"};
    constexpr const char* kinds[] = {"mix", "copy", "fill", "mix vertices", "mix pixels", "paint"};
    for (; rounds > 0; --rounds) {
        _steps.str("");
        plan();
        for (std::size_t i = 0; i < _passes.size(); ++i) {
            const auto& pass = _passes[i];
            _steps << i << ": " << passes[pass.kind];
            if (pass.kind == Pass::render) _steps << " to " << pass.target;
            if (pass.inNewCommandBuffer) _steps << ", in a new command buffer";
            for (const auto& work : pass.work) {
                _steps << "\n     " << kinds[int(work.kind)] << ' ' << work.from << " to "
                       << work.to << (work.isHidden ? ", hidden" : "");
                compute(work);
            }
            _steps << '\n';
        }
        _isNext ? commitNext() : commit();
        if (!testing::Test::HasFatalFailure()) compare();
        ASSERT_FALSE(testing::Test::HasFatalFailure()) << _steps.str();
    }
}

class OrderOfWork : public testing::TestWithParam<std::uint32_t> {
protected:
    ~OrderOfWork() override { EXPECT_EQ(_reports.reports(), std::vector<std::string>{}); }

private:
    TLQReportCollector _reports;
};

TEST_P(OrderOfWork, IsWhatTheApplicationSays) {
    OrderedApplication(setting("SEED", GetParam()), false).run(setting("ROUNDS", 300));
}
TEST_P(OrderOfWork, IsWhatTheApplicationSaysInVersion4) {
    OrderedApplication(setting("SEED", GetParam()), true).run(setting("ROUNDS", 300));
}
INSTANTIATE_TEST_SUITE_P(Seeds, OrderOfWork, testing::Range(1u, 5u));

}  // namespace
}  // namespace Zarn
