#include "driver/compute/threadgroup_batches.h"

#include <cstring>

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
    _place = reinterpret_cast<Place*>(buffers.reserveStream(poolComputeStream, sizeof(Place)).cpu);
    buffers.writeStream(poolComputeStream, Place{});
}

std::uint64_t ThreadgroupBatches::add(ThreadgroupRequest request) {
    if (_place && _count && *_count == mostRequests) _context.memoryBarrier();
    if (!_place || !_count) launch();
    const auto chosen =
        _context.common.buffers.allocate(poolArguments, 6 * sizeof(std::uint32_t), 16);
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
    const ComputeContext::DriverLaunch launch{
        _context.common.device.driverPipelines->threadgroupRequests(),
        {mostRequests, 1, 1},
        {32, 1, 1},
        {{Slots::requests, requests.gpu}, {Slots::count, count.gpu}}};
    if (!_place) {
        _context.writeDriverLaunch(launch, poolComputeStream);
        return _context.synchronise(synchronise::barrier);
    }
    // Launches are written at the end of a stream only, so this one comes from another.
    const auto* const written =
        _context.common.buffers.reserveStream(poolRecordedLaunches, sizeof(DirectLaunch)).cpu;
    _context.writeDriverLaunch(launch, poolRecordedLaunches);
    std::memcpy(&_place->launch, written, sizeof _place->launch);
    _place->barrier = synchronise::barrier;
}

}  // namespace Zarn
