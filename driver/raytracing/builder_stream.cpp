#include "driver/raytracing/builder_stream.h"

#include <algorithm>

#include "driver/common/trace_event.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "platform/gantrel/acceleration_structure.h"

namespace Zarn {
namespace {

std::uint32_t side(std::uint64_t count) {
    return std::uint32_t(std::min<std::uint64_t>(count, ~0u));
}

}  // namespace

BuilderBuffer builderBufferOf(const GantrelTellanAccelerationStructure& structure) {
    return {structure.gpuAddress(), nullptr, structure.size(), structure.buffer()};
}

BuilderStream::BuilderStream(ZarnFenworFamilyComputeContext& encoder)
    : encoder(encoder),
      device(encoder.impl().common.device),
      generation(device.host.riaBvhGenOverride) {
    context().markTreeBuilder();
}

// ---- Memory

BuilderBuffer BuilderStream::allocateInline(std::uint64_t size, bool writable) {
    const auto pool = writable ? poolArguments : poolRecords;
    const auto room = context().common.allocateDataBuffer(pool, size);
    std::memset(room.cpu, 0, size);
    auto* const block = context().common.resourceOf(pool);
    // Launches in later records may follow addresses to it.
    if (block != std::exchange(_knownBlocks[writable], block)) use(block, writes);
    return {room.gpu, room.cpu, size, block};
}

BuilderBuffer BuilderStream::BuilderBufferForPrivateAllocation(std::uint64_t size, bool writable) {
    constexpr std::uint64_t mostInline = 4096;
    if (size < mostInline) return allocateInline(size, writable);
    const auto buffer = device.runtimeDevice.newBufferWithLength(size, 0);
    if (!buffer) {
        _hasFailed = true;
        // Something that can be written to, while nothing will run.
        return {0, _unused.emplace_back(size).data(), size};
    }
    context().common.storage.apiResources.add(buffer.get());  // until the GPU is done
    use(buffer.get(), writable ? writes : reads);
    return {buffer->gpuAddress(), static_cast<std::uint8_t*>(buffer->contents()), size,
            buffer.get()};
}

void BuilderStream::use(GantrelTellanResource* resource, Usage usage) {
    if (!resource) return;
    context().common.keep(resource);
    context().useForTask(*resource, usage);
}

void BuilderStream::forgetUses() {
    context().beginTask();
    std::fill(std::begin(_knownBlocks), std::end(_knownBlocks), nullptr);
}

// ---- Launches

void BuilderStream::bind(std::uint32_t slot, const BuilderBuffer& buffer) {
    context().bindings.setAddress(slot, buffer.gpuAddress, buffer.resource);
}

const ComputePipeline& BuilderStream::pipelineOf(Kernel kernel) const {
    return device.driverPipelines->bvhBuilder(kernel.number, kernel.forInstances);
}

std::uint32_t BuilderStream::maximumThreads(Kernel kernel) const {
    return pipelineOf(kernel).maximumThreads;
}

bool BuilderStream::select(Kernel kernel) {
    if (!_hasFailed) context().setPipeline(pipelineOf(kernel));
    return !_hasFailed;
}

void BuilderStream::runThreadgroups(Kernel kernel, std::uint64_t threadgroups,
                                    std::uint32_t threads) {
    if (!select(kernel)) return;
    context().dispatchThreadgroups({side(threadgroups), 1, 1}, {threads, 1, 1});
}

void BuilderStream::runThreads(Kernel kernel, const ComputeSize& grid, std::uint32_t threads) {
    if (select(kernel)) context().dispatchThreads(grid, {threads, 1, 1});
}

void BuilderStream::runThreads(Kernel kernel, std::uint64_t count, std::uint32_t threads) {
    runThreads(kernel, ComputeSize{side(count), 1, 1}, threads);
}

void BuilderStream::runFromMemory(Kernel kernel, std::uint64_t size) {
    if (select(kernel)) context().dispatchThreadsFromMemory(size, nullptr);
}

void BuilderStream::trace(Event event, std::uint64_t first, std::uint64_t second,
                          std::uint64_t third, std::uint64_t fourth) const {
    traceDriverEvent(std::uint32_t(event), first, second, third, fourth);
}

void BuilderStream::dispatchWithIndirectThreadCountExtended(Kernel kernel, const CountSource& count,
                                                            const BuilderBuffer& elementsPerThread,
                                                            const ThreadRule& rule) {
    BVHThreadCount record;
    record.size = {{0, 1, 1}, {32, 1, 1}};
    record.hasElementsPerThread = elementsPerThread.gpuAddress != 0;
    record.countBytes = count.bytes;
    record.elementsPerThread = rule.elementsPerThread;
    record.fewestThreads = rule.fewestThreads;
    record.threadsPerElement = rule.threadsPerElement;
    const auto size = copyOf(record, true);
    bind(0, {count.address, nullptr, count.bytes, count.resource});
    bind(3, elementsPerThread);
    bind(1, size.from(offsetof(BVHThreadCount, hasElementsPerThread)));
    bind(2, size);
    runOnce(BuilderKernels::countThreads);
    runFromMemory(kernel, size.gpuAddress);
}

}  // namespace Zarn
