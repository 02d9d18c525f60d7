/// Records that end without having done anything, and what every record must bring along.
#include <gtest/gtest.h>

#include <cstring>
#include <map>

#include "driver/compiler/driver_pipelines.h"
#include "driver/device/deferred_setup.h"
#include "driver/resources/heap.h"
#include "platform/runtime/log.h"
#include "tests/compute/dispatch.h"

namespace Zarn {
namespace {

class RecordLife : public Dispatch {
protected:
    /// What the kernel got, in order; a record that it passes over has its type alone.
    struct Record {
        ZarnStreamHardwareCommandRec header;
        std::map<std::uint32_t, std::uint32_t> usages;  ///< by resource
        bool holds(const GantrelTellanResource& resource) const {
            return usages.contains(resource.resourceID());
        }
    };
    std::vector<Record> records() {
        buffer->commitEncoder();
        const auto submission = buffer->commandBufferStorage()->submission({});
        std::vector<Record> result;
        for (const auto& segment : submission.segments) {
            auto& record = result.emplace_back();
            std::memcpy(&record.header,
                        submission.commands.data() + segment.start + sizeof(KernelCommandHeader),
                        sizeof record.header);
            for (const auto& use : segment.resources) record.usages[use.resource] = use.usage;
        }
        return result;
    }
};

/// What comes behind encoders that had nothing to do is the first record of the command buffer.
TEST_F(RecordLife, EncodersWithoutWorkLeaveTheFirstPlaceToOthers) {
    const auto from = device->newBufferWithLength(64, 0), to = device->newBufferWithLength(64, 0);
    std::memset(from->contents(), 7, 64);
    const auto empty = encoder();
    empty->insertSplit();
    empty->endEncoding();
    const auto blit = buffer->blitCommandEncoder();
    blit->copyFromBuffer(from.get(), 0, to.get(), 0, 64);
    blit->endEncoding();
    run();
    EXPECT_EQ(std::memcmp(from->contents(), to->contents(), 64), 0);
}

/// Pipelines can share a program and still call other functions.
TEST_F(RecordLife, PipelinesBringTheirFunctions) {
    const auto library =
        TLQLibrary::describe(device, {{.name = "sort", .type = TLQFunctionTypeVisible}});
    const auto sort = library->newFunctionWithName("sort");
    device->compileVisibleFunction(sort.get(), nullptr, nullptr);
    const Ref<_TLQComputePipelineState> blur = kernel({.name = "blur"});
    const auto more = blur->newComputePipelineStateWithAdditionalBinaryFunctions({sort});
    ASSERT_TRUE(more);
    const auto encoder = this->encoder();
    for (const auto& pipeline : {blur, more}) {
        encoder->setComputePipelineState(pipeline.get());
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    }
    encoder->endEncoding();
    const auto record = records().at(0);
    platform::cast<ZarnFenworFamilyComputePipeline>(more)->enumResources(
        [&](GantrelTellanResource& part) { EXPECT_TRUE(record.holds(part)); });
}

/// Programs can read slots in which there is nothing, whether something was there before or not.
TEST_F(RecordLife, UnboundSlotsAreReadable) {
    std::vector<std::uint32_t> seen;
    const auto look =
        kernel({.name = "look", .buffers = {0, 1}, .runs = [&](platform::gpu::Launch& launch) {
                    for (const std::uint32_t slot : {0, 1}) {
                        seen.push_back(launch.buffer<const std::uint32_t>(slot)[0]);
                    }
                }});
    const auto encoder = this->encoder();
    encoder->setComputePipelineState(look.get());
    encoder->setBuffer(device->newBufferWithLength(64, 0).get(), 0, 1);
    encoder->setBuffer(nullptr, 0, 1);
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    encoder->endEncoding();
    run();
    EXPECT_EQ(seen, (std::vector<std::uint32_t>{0, 0}));
}

/// The region of the stage input is written once for an encoder, which has many records.
TEST_F(RecordLife, LaterRecordsFindTheWholeDispatch) {
    constexpr std::uint32_t whole = 67;
    std::vector<std::uint32_t> widths;
    const auto curious =
        kernel({.name = "curious", .buffers = {whole}, .runs = [&](platform::gpu::Launch& launch) {
                    const auto region = launch.buffer<const std::uint64_t>(whole)[3];
                    widths.push_back(launch.at<const std::uint32_t>(region)[3]);
                }});
    const auto other = kernel({.name = "blur", .runs = [](platform::gpu::Launch&) {}});
    const auto encoder = this->encoder();
    encoder->setStageInRegion({{}, {7, 1, 1}});
    for (int i = 0; i < 2; ++i) {
        encoder->setComputePipelineState(curious.get());
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->setComputePipelineState(other.get());
        for (int j = 0; j < 3000; ++j) encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->insertSplit();  // the next record has a block of memory of its own by now
    }
    encoder->endEncoding();
    run();
    EXPECT_EQ(widths, (std::vector<std::uint32_t>{7, 7}));
}

/// The kernel orders records by what they write and read. One pass can take several that share
/// nothing else, not even the memory of their control streams. Between them may be some without
/// work, for which nobody waits.
TEST_F(RecordLife, PartsOfAPassStayInOrder) {
    constexpr std::size_t partCount = 12, dispatches = 100;
    const auto encoder = this->encoder();
    encoder->setComputePipelineState(kernel({.name = "blur"}).get());
    for (std::size_t i = 0; i < partCount * dispatches; ++i) {
        for (int split = 0; i != 0 && i % dispatches == 0 && split < 2; ++split) {
            encoder->insertSplit();
        }
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    }
    encoder->endEncoding();
    auto parts = records();
    std::erase_if(parts, [](const Record& record) { return record.header.skip != 0; });
    ASSERT_EQ(parts.size(), partCount);
    constexpr std::uint32_t written = 2, read = 1;
    for (std::size_t i = 1; i < partCount; ++i) {
        const auto &before = parts[i - 1].usages, &after = parts[i].usages;
        const bool isOrdered = std::any_of(before.begin(), before.end(), [&](const auto& use) {
            const auto later = after.find(use.first);
            return use.second & written && later != after.end() && later->second & read;
        });
        EXPECT_TRUE(isOrdered) << i;
    }
}

/// It is that of the first record which runs, if only to wait.
TEST_F(RecordLife, TheBeginningIsSampledOnce) {
    const auto samples = device->newCounterSampleBufferWithLength(16, "samples");
    const auto fence = device->newFence();
    for (const bool waits : {false, true}) {
        const auto commands = queue->commandBuffer();
        const auto encoder = commands->computeCommandEncoder();
        encoder->setTLQCounterSampleLocationWithBuffer(samples.get(), 0, 1);
        if (waits) encoder->waitForFence(fence.get());
        encoder->insertSplit();
        encoder->setComputePipelineState(kernel({.name = "blur"}).get());
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
        commands->commitEncoder();
        const auto& storage = *commands->commandBufferStorage();
        ASSERT_EQ(storage.segments.size(), 2u);
        ZarnComputeCommandRec second;
        std::memcpy(&second,
                    storage.kernelCommands.data() + storage.segments[1].start + encoderRecordFront,
                    sizeof second);
        EXPECT_EQ(second.counterSample.start, waits ? CounterSample::none : 0u);
        EXPECT_EQ(second.counterSample.end, 1u);
    }
}

/// Barriers look for what builds acceleration structures, also where it shares a record.
TEST_F(RecordLife, JoinedEncodersKeepTheirPurpose) {
    const auto builds = platform::make<TLQComputePassDescriptor>();
    builds->usedForRaytracingEmulation = true;
    const auto other = platform::make<TLQComputePassDescriptor>();
    for (auto* const pass : {other.get(), builds.get()}) {
        const auto encoder = buffer->computeCommandEncoderWithDescriptor(pass);
        encoder->setComputePipelineState(kernel({.name = "blur"}).get());
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
    }
    const auto parts = records();
    ASSERT_EQ(parts.size(), 1u);
    EXPECT_TRUE(parts[0].header.workKindA & std::uint32_t(WorkStage::accelerationStructure));
}

/// Indirect command buffers name programs that no encoder has seen.
TEST_F(RecordLife, ProgramsOfIndirectCommandBuffersAreAlwaysThere) {
    const auto blur = kernel({.name = "blur"});
    auto& heap = device->impl()->heaps->indirectCode;
    const HeapBuffer before(heap, 64);
    const auto encoder = this->encoder();
    encoder->setComputePipelineState(blur.get());
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    const HeapBuffer later(heap, 8 << 20);
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    encoder->endEncoding();
    const HeapBuffer last(heap, 8 << 20);
    const auto& resident = *device->impl()->heaps->resident->_groupRef.group;
    EXPECT_TRUE(records().at(0).usages.contains(resident.resourceID()));
    for (const auto* const piece : {&before, &later, &last}) {
        EXPECT_TRUE(resident.holds(piece->resource()->resourceID()));
    }
}

/// Programs name samplers by index, also those that are made after their pass.
TEST_F(RecordLife, NewSamplersAreWithinReach) {
    const auto blur = kernel({.name = "blur", .runs = [](platform::gpu::Launch&) {}});
    const auto encoder = this->encoder();
    encoder->setComputePipelineState(blur.get());
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    encoder->endEncoding();
    const auto descriptor = platform::make<TLQSamplerDescriptor>();
    descriptor->supportArgumentBuffers = true;
    const auto sampler = device->newSamplerStateWithDescriptor(descriptor.get());
    run();
    const auto& storage = *buffer->commandBufferStorage();
    ZarnComputeCommandRec body;
    std::memcpy(&body,
                storage.kernelCommands.data() + storage.segments[0].start + encoderRecordFront,
                sizeof body);
    EXPECT_GT(body.samplerPool.count, sampler->resourceIndex());
    EXPECT_EQ(body.samplerPool.generation, device->impl()->pools->samplerGeneration);
}

/// The command buffer says so when work is lost, whatever kind of encoder it came from. What the
/// encoder does next waits for the queue all the same.
TEST_F(RecordLife, WorkThatTheGPUCannotReachIsAnError) {
    const auto encoder = this->encoder();
    encoder->setComputePipelineState(kernel({.name = "blur"}).get());
    encoder->barrierAfterQueueStages(TLQ4StagesBlit, TLQ4StagesDispatch);
    auto& list = *buffer->commandBufferStorage()->resourceList;
    for (std::uint32_t other = 1 << 20; !list.refused(); ++other) list.add(other, 1);
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    encoder->insertSplit();
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    encoder->endEncoding();
    const auto parts = records();
    ASSERT_EQ(parts.size(), 2u);
    EXPECT_EQ(parts[0].header.skip, 1u);
    EXPECT_EQ(parts[1].header.skip, 0u);
    EXPECT_EQ(parts[1].header.backFacingAfterStages, std::uint32_t(WorkStage::blit));
    ASSERT_TRUE(buffer->error());
    EXPECT_EQ(buffer->error()->description, "The GPU cannot reach all resources");
}

/// Kernel traces show when an encoder begins and ends, and each new record in between.
TEST_F(RecordLife, TracesShowEncoders) {
    std::string events;
    platform::setTraceSink([&](const platform::TraceEvent& event) {
        if (event.words[0] == buffer->globalTraceObjectID()) {
            events += std::to_string(event.code) + ' ';
        }
    });
    for (int i = 0; i < 2; ++i) {
        const auto encoder = this->encoder();
        encoder->setComputePipelineState(kernel({.name = "blur", .spillBytes = 64}).get());
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        if (i == 0) encoder->insertSplit();
        encoder->endEncoding();
    }
    platform::setTraceSink(nullptr);
    EXPECT_EQ(events, "64 259 65 66 64 65 64 259 65 ");
}

/// Several contexts can put their work into one record that is somebody else's.
TEST_F(RecordLife, ContextsShareARecord) {
    auto& state = static_cast<ZarnFenworFamilyCommandBuffer&>(*buffer).impl();
    EncoderComputeContext owner(*device->impl(), state, {});
    owner.beginComputePass();
    ZarnComputeCommandRec bodies[2];
    ComputeContext first(
        owner.common,
        {.concurrent = true, .guestBody = &bodies[0], .stream = poolComputePatchStream});
    ComputeContext second(
        owner.common,
        {.concurrent = true, .guestBody = &bodies[1], .stream = poolComputeRangeStream});
    const auto& kernel = device->impl()->driverPipelines->progressMarker();
    constexpr ComputeSize one{1, 1, 1};
    for (auto* const context : {&first, &second}) {
        context->beginComputePass();
        context->launch({.kernel = kernel, .size = LaunchSize::ofThreads(one, one)});
    }
    auto& list = *owner.common.storage.resourceList;
    for (std::uint32_t other = 1 << 20; list.room() != 0; ++other) list.add(other, 1);
    EXPECT_TRUE(first.makeRoom(0));
    EXPECT_FALSE(second.makeRoom(1));
    EXPECT_FALSE(first.lacksRoom());
    EXPECT_TRUE(second.lacksRoom());
    for (auto* const context : {&first, &second}) context->endComputePass({});
    owner.endComputePass({});
    EXPECT_EQ(records().size(), 1u);
    for (const auto& body : bodies) {  // nobody wrote in between
        EXPECT_EQ(body.streamEnd - body.controlStream,
                  9 * sizeof(Synchronise) + sizeof(DirectLaunch));
    }
}

}  // namespace
}  // namespace Zarn
