/*
 * Copies data of the application into the part of a tree between its header and its contents. The
 * three functions work alike: they take a start in the tree, let a DataRoom measure what is left
 * from there, and write after its check. The room comes from the tree's own header, so that must
 * be in place before any of them runs.
 */
#include "platform/gpu/bvh_data.h"

#include <algorithm>

#include "platform/gpu/bvh_memory.h"
#include "platform/gpu/bvh_scene.h"
#include "platform/tellan/tlq_ray_tracing.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

// The bytes from an offset to where the contents or the used part of the tree end, whichever comes
// first. With contents at 4096, 3000 bytes used and an offset of 1000 behind the header, there is
// room for 2000.
class DataRoom {
public:
    DataRoom(const Launch& launch, std::uint64_t tree, std::uint64_t offset)
        : _launch(launch), _tree(tree) {
        const auto header = valueAt<BVHHeader>(launch, tree);
        const auto end = std::min(header.contents, header.usedSize);
        // An offset inside the header or at the end leaves the room at 0, so that check refuses
        // anything but an end of 0. It also keeps the subtraction from wrapping.
        if (offset >= sizeof header && offset < end) _size = end - offset;
    }
    void check(std::uint64_t end) const {
        if (end > _size) _launch.fault(_tree, "a structure has no room for the data of its refit");
    }

private:
    const Launch& _launch;
    const std::uint64_t _tree;
    std::uint64_t _size = 0;
};

// Number i stands in row i / 4 and column i % 4, and columns have three numbers. So number 6, of
// row 1 and column 2, goes to 2 * 3 + 1 = 7.
TLQPackedMatrix columnsOf(const TLQPackedMatrix& rows) {
    TLQPackedMatrix columns;
    for (std::size_t i = 0; i < rows.size(); ++i) columns[i % 4 * 3 + i / 4] = rows[i];
    return columns;
}

}  // namespace

void copyPrimitiveData(const Launch& launch, std::uint64_t tree, std::uint64_t geometries,
                       std::uint64_t count) {
    const auto header = valueAt<BVHHeader>(launch, tree);
    const DataRoom room(launch, tree, header.data);
    for (std::uint64_t i = 0; i < count; ++i) {
        const auto& geometry = launch.at<const BVHGeometryRecord>(geometries)[i];
        const std::uint64_t size = geometry.dataElementSize;
        // A count of 0 must not get further, since the next line subtracts one from it.
        if (geometry.primitiveCount == 0 || size == 0 || geometry.data == 0) continue;
        const auto last = geometry.primitiveCount - 1ull;
        // The last element needs its size but no padding: three of 20 bytes with a stride of 32
        // end at 2 * 32 + 20 = 84.
        room.check(geometry.dataOffset + last * geometry.dataStride + size);
        const auto* const from = launch.bytes<const std::uint8_t>(
            geometry.data, last * geometry.sourceDataStride + size);
        auto* const to = launch.bytes(tree + header.data + geometry.dataOffset,
                                      last * geometry.dataStride + size);
        for (std::uint64_t p = 0; p <= last; ++p) {
            std::memcpy(to + p * geometry.dataStride, from + p * geometry.sourceDataStride, size);
        }
    }
}

void copyControlPoints(const Launch& launch, std::uint64_t tree, std::uint64_t offset,
                       const ControlPointParams& params) {
    const auto points = tree + offset;
    const DataRoom room(launch, tree, offset);
    for (std::uint32_t i = 0; i < params.geometryCount; ++i) {
        const auto geometry = launch.at<const BVHGeometryRecord>(params.geometries)[i];
        eachControlPoint(launch, geometry, params.keyframeCount,
                         [&](std::uint64_t number, const BVHControlPoint& point) {
                             // Tested point by point, before each write, as the numbers come from
                             // eachControlPoint. Point 0 needs the room of one point.
                             room.check((number + 1) * sizeof point);
                             writeAt(launch, points + number * sizeof point, point);
                         });
    }
}

void copyMotionTransforms(const Launch& launch, std::uint64_t tree, std::uint64_t offset,
                          const MotionTransformParams& params, std::uint64_t most) {
    // The count is read from memory when this runs, and `most` limits it.
    const auto count = std::min<std::uint64_t>(valueAt<std::uint32_t>(launch, params.count), most);
    if (count != 0) DataRoom(launch, tree, offset).check(count * params.transformBytes);
    auto to = tree + offset;
    for (std::uint64_t i = 0; i < count; ++i, to += params.transformBytes) {
        const auto from = params.transforms + i * params.stride;
        // Matrices given by rows are rearranged, since the tree gets them by columns. Everything
        // else is copied byte for byte.
        if (params.isMatrix && params.rowMajor) {
            writeAt(launch, to, columnsOf(valueAt<TLQPackedMatrix>(launch, from)));
        } else {
            std::memcpy(launch.bytes(to, params.transformBytes),
                        launch.bytes<const std::uint8_t>(from, params.transformBytes),
                        params.transformBytes);
        }
    }
}

}  // namespace platform::gpu
