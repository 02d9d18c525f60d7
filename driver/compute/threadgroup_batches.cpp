/*
 * Collects dispatch sizes for a driver program that the GPU runs before the dispatches themselves.
 * `beginNext` may leave a gap in the control stream, which `launch` fills once `add` brings the
 * first request; without a gap, each request gets its own launch. The CPU writes requests and
 * count after encoding that launch, so both must be complete before the GPU runs it.
 */
#include "driver/compute/threadgroup_batches.h"

#include <bit>

#include "driver/compiler/driver_pipelines.h"
#include "driver/compute/compute_context.h"
#include "driver/device/device.h"

namespace Zarn {

void ThreadgroupBatches::beginNext() {
    _place = nullptr;
    _count = nullptr;
    const auto& substreams = _context.substreams;
    if (_onlyBlits || !_context.isConcurrent() || substreams.count() != 0 ||
        substreams.isRecording())
        return;
    auto& buffers = _context.common.buffers;
    _place = reinterpret_cast<Place*>(buffers.reserveStream(_context.stream, sizeof(Place)).cpu);
    buffers.writeStream(_context.stream, Place{});
}

std::uint64_t ThreadgroupBatches::add(ThreadgroupRequest request) {
    // Only a cleared `_count` opens a new batch below, which is what `beginNext` provides.
    if (_place && _count && *_count == mostRequests) _context.memoryBarrier();
    if (!_place || !_count) launch();
    const auto chosen =
        _context.common.allocateDataBuffer(poolArguments, 6 * sizeof(std::uint32_t));
    request.chosen = chosen.gpu;
    _requests[(*_count)++] = request;
    return chosen.gpu;
}

void ThreadgroupBatches::launch() {
    const auto requests =
        _context.allocateDataBuffer((_place ? mostRequests : 1) * sizeof(ThreadgroupRequest));
    const auto count = _context.allocateDataBuffer(sizeof *_count);
    _requests = reinterpret_cast<ThreadgroupRequest*>(requests.cpu);
    _count = reinterpret_cast<std::uint16_t*>(count.cpu);
    *_count = 0;

    using Slots = ThreadgroupRequestSlots;
    // All 96 threads are launched, since the final count is still unknown here.
    const ComputeContext::DriverLaunch launch{
        .kernel = _context.common.device.driverPipelines->threadgroupRequests(),
        .size = LaunchSize::ofThreads({mostRequests, 1, 1}, {32, 1, 1}),
        .driverBuffers = {{Slots::requests, requests.gpu}, {Slots::count, count.gpu}},
        .name = "driver-tg-opt"};
    if (!_place) return _context.launch(launch);
    _place->launch = std::bit_cast<decltype(Place::launch)>(_context.wordsOf(launch));
    _place->barrier = synchronise::barrier;
}

}  // namespace Zarn
