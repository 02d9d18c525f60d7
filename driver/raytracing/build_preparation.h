/// Launches that several builders and refits need: triangles are paired, and what an application
/// keeps with its primitives is copied into the tree.
#pragma once

#include "driver/raytracing/build_records.h"

namespace Zarn {

/// Nothing for builds without pairs. Changes the geometries' records, so it runs once for a build.
void encodeTrianglePairingForBvh(BuilderStream& stream, const BVHDescriptor& descriptor,
                                 const BuilderBuffer& resources,
                                 const TrianglePairingAddresses& scratch);

/// Data of the application for each primitive.
void encodeCopyPPD(BuilderStream& stream, const BVHDescriptor& descriptor,
                   const BuilderBuffer& resources, const BuilderBuffer& destination);

/// Offsets lie in memory.
struct StridedCopy {
    std::uint64_t source, sourceOffset;
    std::uint32_t sourceStride;
    std::uint64_t count;
    std::uint32_t elementBytes;
    std::uint64_t destination, destinationOffset;
    std::uint32_t destinationStride;
};
void encodeStridedCopy(BuilderStream& stream, const StridedCopy& copy);
/// The count lies in memory too, 64 bits wide.
void encodeCountedStridedCopy(BuilderStream& stream, const StridedCopy& copy,
                              const BuilderStream::CountSource& count);

/// Of the first `count` words of `data`, or of as many as `countSource` says. `scratch`: a word for
/// each block of 4096, and for each block of those.
void encodePrefixSum(BuilderStream& stream, const BuilderBuffer& data, const BuilderBuffer& scratch,
                     const BuilderBuffer& countSource, std::uint32_t count);

void encodeCopyControlPoints(BuilderStream& stream, const BVHDescriptor& descriptor,
                             const BuilderBuffer& resources, const BuilderBuffer& destination);
void encodeCopyMotionTransforms(BuilderStream& stream, const BVHDescriptor& descriptor,
                                const BuilderBuffer& destination);

}  // namespace Zarn
