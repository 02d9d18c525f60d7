/*
 * Weighs each command, puts it on the least loaded substream and makes it wait for earlier
 * commands that touched the same buffers. The calls for one command go begin, then synchronize for
 * what it touches, then end, which records those uses for later commands. Two ways of keeping
 * track share this flow: with virtual substreams, uses are kept with their address range and
 * access; without them, a buffer is just a hashed slot that holds a progress value. Both take
 * their numbers from one counter.
 */
#include "driver/raytracing/progress_bins.h"

#include <algorithm>

namespace Zarn {
namespace {

/// Close addresses get numbers far apart.
std::uint64_t hashOf(std::uint64_t address) {
    constexpr std::uint64_t factor = 0x45D9F3B;
    address = (address >> 16 ^ address) * factor;
    address = (address >> 16 ^ address) * factor;
    return address >> 16 ^ address;
}

// Geometry that moves has one buffer for each keyframe, so the length of that list is the count;
// any other counts once. 100 moving triangles with 4 vertex buffers add 400 to the sum below.
std::uint64_t keyframesOf(const TLQAccelerationStructureGeometryDescriptor& geometry) {
    if (const auto* triangles =
            dynamic_cast<const TLQAccelerationStructureMotionTriangleGeometryDescriptor*>(
                &geometry)) {
        return triangles->vertexBuffers.size();
    }
    if (const auto* boxes =
            dynamic_cast<const TLQAccelerationStructureMotionBoundingBoxGeometryDescriptor*>(
                &geometry)) {
        return boxes->boundingBoxBuffers.size();
    }
    if (const auto* curves =
            dynamic_cast<const TLQAccelerationStructureMotionCurveGeometryDescriptor*>(&geometry)) {
        return curves->controlPointBuffers.size();
    }
    return 1;
}

}  // namespace

std::uint64_t ProgressBinsGetPrimitiveCountFromDescriptor(
    const TLQAccelerationStructureDescriptor& descriptor) {
    const auto* const primitives =
        dynamic_cast<const TLQPrimitiveAccelerationStructureDescriptor*>(&descriptor);
    if (!primitives) return descriptor.primitiveCount();
    std::uint64_t count = 0;
    for (const auto& geometry : primitives->geometryDescriptors) {
        count += geometry->primitiveCount() * keyframesOf(*geometry);
    }
    return count;
}

// Both counts must be at least 1: begin() indexes the smallest load, and a slot is a remainder by
// the slot count.
ADSCommandProgressBins::ADSCommandProgressBins(GantrelTellanComputeCommandEncoder& encoder,
                                               const Costs& costs, std::uint16_t substreamCount,
                                               std::uint32_t slotCount, bool hasVirtualSubstreams)
    : _encoder(encoder),
      _costs(costs),
      _hasVirtualSubstreams(hasVirtualSubstreams),
      _loads(substreamCount),
      _slots(slotCount) {}

// ---- Commands

void ADSCommandProgressBins::begin(Work work, std::uint64_t size) {
    _pendingCost = work == Work::build ? _costs.perPrimitive * float(size) + _costs.fixedBuild
                                       : _costs.perUnit * float(size) + _costs.fixed;
    // Among equal loads the first wins, so loads of 5, 2 and 2 choose substream 1. The cost is
    // added in end(), because synchronize may still move the command elsewhere.
    _substream = std::uint32_t(std::min_element(_loads.begin(), _loads.end()) - _loads.begin());
    _encoder.setSubstream(_substream);
}

void ADSCommandProgressBins::end() {
    _loads[_substream] += std::exchange(_pendingCost, 0.0f);
    if (_hasVirtualSubstreams) {
        // Only now is it settled which substream the command ended on, so its uses get their
        // number and substream here. The merge leaves _pending empty for the next command.
        for (auto& [buffer, usage] : _pending) {
            usage.progress = _progress;
            usage.substream = _substream;
        }
        _recorded.merge(_pending);
        ++_progress;
    } else if (!_touched.empty()) {
        // A command that touched nothing signals nothing and uses up no value.
        for (const auto slot : _touched) _slots[slot] = _progress;
        _touched.clear();
        _encoder.signalProgress(_progress++);
    }
}

// ---- What they touch

void ADSCommandProgressBins::synchronize(const GantrelTellanBuffer* buffer, Access access) {
    if (buffer) synchronize(*buffer, access, {});
}

void ADSCommandProgressBins::synchronize(const GantrelTellanBuffer* buffer, std::uint64_t offset,
                                         std::uint64_t length, Access access) {
    if (!buffer) return;
    const auto start = buffer->gpuAddress() + offset;
    synchronize(*buffer, access, {start, start + length});
}

void ADSCommandProgressBins::synchronize(GantrelInstancedStructures structures, Access access) {
    for (const auto* const structure : structures) {
        synchronize(structure->buffer(), structure->bufferOffset(), structure->size(), access);
    }
}

void ADSCommandProgressBins::synchronize(const TLQAccelerationStructureDescriptor& descriptor,
                                         Access access) {
    const auto* const instances =
        dynamic_cast<const TLQInstanceAccelerationStructureDescriptor*>(&descriptor);
    if (!instances) return;
    if (dynamic_cast<const TLQIndirectInstanceAccelerationStructureDescriptor*>(instances) ||
        instances->instanceDescriptorType >= TLQInstanceDescriptorTypeIndirect) {
        return waitForAll();
    }
    for (const auto& structure : instances->instancedAccelerationStructures) {
        GantrelTellanAccelerationStructure* const one[] = {structure.get()};
        synchronize(one, access);
    }
}

void ADSCommandProgressBins::synchronize(const GantrelTellanBuffer& buffer, Access access,
                                         const Range& range) {
    if (!_hasVirtualSubstreams) {
        const auto slot = std::uint32_t(hashOf(buffer.gpuAddress()) % _slots.size());
        // Slots ignore access and range, so a read waits for a read as well, and buffers whose
        // hashes meet cost a needless wait but miss none. Each slot is waited for once in a
        // command. An empty one was never signalled; 0 is a real value.
        if (_touched.insert(slot).second && _slots[slot]) wait(*_slots[slot], _substream);
        return;
    }
    const auto [first, last] = _recorded.equal_range(&buffer);
    for (auto earlier = first; earlier != last; ++earlier) {
        const auto& usage = earlier->second;
        if (access == Access::read && usage.access == Access::read) continue;
        // Ranges hold absolute addresses: a use of 0x1000 to 0x2000 does not hold back one that
        // starts at 0x2000. The default range spans all addresses and stands for the whole buffer.
        if (range.start >= usage.range.end || range.end < usage.range.start) continue;
        // The command moves to the substream of the earlier use; with several conflicts the last
        // one found stays.
        _substream = usage.substream;
        wait(usage.progress, usage.substream);
    }
    // Kept apart from _recorded until end(), so that a command does not wait for itself. The last
    // two values are placeholders till then.
    _pending.emplace(&buffer, BufferUsage{access, range, ~0u, ~0u});
}

void ADSCommandProgressBins::wait(std::uint32_t progress, std::uint32_t substream) {
    if (!_hasVirtualSubstreams) return _encoder.waitForProgress(progress);
    _encoder.setSubstream(substream);
    _encoder.waitForVirtualSubstream(progress);
}

void ADSCommandProgressBins::waitForAll() {
    if (_hasVirtualSubstreams) {
        _encoder.endVirtualSubstream();
        _encoder.beginVirtualSubstream();
        return;
    }
    const auto progress = _progress++;
    _encoder.signalProgress(progress);
    for (std::uint32_t substream = 0; substream < _loads.size(); ++substream) {
        _encoder.setSubstream(substream);
        _encoder.waitForProgress(progress);
    }
    // The loop has left the encoder on the last substream; the command goes on in its own.
    _encoder.setSubstream(_substream);
    _touched.clear();
}

}  // namespace Zarn
