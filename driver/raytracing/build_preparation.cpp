/*
 * Encodes the launches that surround a build: pairing triangles, copying the application's data,
 * control points and motion transforms into the tree, and summing words. Pairing and the data copy
 * read geometry records that the CPU can reach, and pairing rewrites them, so whatever should see
 * the paired indices has to read the records afterwards. The copies locate their target through
 * fields of the tree's header, given as GPU addresses. Sums of more than one block recurse over
 * the sums of their blocks.
 */
#include "driver/raytracing/build_preparation.h"

#include <algorithm>

#include "driver/common/bits.h"

namespace Zarn {
namespace {

constexpr std::uint32_t destinationSlot = 5, recordSlot = 12;

// Answers a copy, so a change has to be written back to the same place, as the pairing below does.
BVHGeometryRecord readGeometry(const BuilderBuffer& resources, std::uint32_t number) {
    BVHGeometryRecord record;
    std::memcpy(&record, resources.cpuAddress + number * sizeof record, sizeof record);
    return record;
}

/// In which all corners of the triangles can be counted.
std::uint32_t widthOfCorners(std::uint32_t triangles) {
    // Widened to 64 bits before multiplying, as three times a large 32-bit count would wrap.
    // Corners are numbered from zero, so 256 of them still fit a byte: 85 triangles have 255
    // corners and need 1 byte, 86 have 258 and need 2.
    const auto corners = 3ull * triangles;
    return corners <= 1 << 8 ? 1 : corners <= 1 << 16 ? 2 : corners <= 1 << 24 ? 3 : 4;
}

}  // namespace

// ---- Pairs of triangles

void encodeTrianglePairingForBvh(BuilderStream& stream, const BVHDescriptor& d,
                                 const BuilderBuffer& resources,
                                 const TrianglePairingAddresses& scratch) {
    constexpr std::uint32_t findEdges = 135;
    constexpr std::uint32_t many = 8192, indicesOfTriangle = 4;
    constexpr std::uint32_t countSlot = 6;
    if (d.geometryCount == 0 || d.geometryKind != BVHGeometryKind::triangles ||
        !d.hasTrianglePairs()) {
        return;
    }
    std::uint64_t firstPrimitive = 0, outputOffset = 0;
    for (std::uint32_t number = 0; number < d.geometryCount; ++number) {
        auto geometry = readGeometry(resources, number);
        const auto count = geometry.primitiveCount;
        // An empty geometry keeps its record as it is and takes no room in the output, so neither
        // running total moves.
        if (count == 0) continue;
        // The upper four bits hold the width that builders read. Zero means there are no indices,
        // and the output then gets a width that can number every corner.
        const std::uint32_t indexBytes = geometry.indexWidths >> 4;
        const auto outputBytes = indexBytes ? indexBytes : widthOfCorners(count);
        const bool keeps = d.isMotion() || d.isRefittable();
        TrianglePairingParams params;
        params.indices = geometry.indices;
        params.vertices = geometry.vertices;
        // The numbers follow the order in which ScratchEntries::pairing lists its addresses: 0 is
        // the pair counts, 1, 2 and 6 are reused for each geometry, and 3 to 5 are shared by all
        // geometries. Changing one side means changing the other.
        params.scratch[0] = scratch[1];
        std::copy_n(&scratch[3], 3, &params.scratch[1]);
        params.pairCounts = scratch[0];
        params.transform = geometry.transform;
        params.edges = scratch[2];
        params.counter = stream.allocateInline(sizeof(std::uint32_t), true).gpuAddress;
        params.order = scratch[6];
        params.firstPrimitive = firstPrimitive;
        params.outputOffset = outputOffset;
        params.geometry = number;
        params.indexBytes = indexBytes;
        params.outputIndexBytes = outputBytes;
        params.vertexStride = geometry.vertexStride;
        // The same limit chooses the kernel further down, so the two must stay together. From 8192
        // triangles on, a group takes 1024 of them, which makes 8 groups at the limit; below it,
        // each thread of a group has one triangle.
        params.trianglesPerGroup = count >= many ? 1024 : simdGroup;
        params.vertexFormat = geometry.vertexFormat;
        params.keepsOrder = params.keepsPlaces = keeps;
        params.rowMajorTransform = geometry.rowMajorTransform;
        stream.bindValue(destinationSlot, params);
        stream.bindValue(countSlot, std::array<std::uint32_t, 2>{count, 0});
        stream.runThreads(findEdges, roundUp(count, simdGroup), stream.maximumThreads(findEdges));
        stream.runThreads(
            count < many ? BuilderKernels::pairFewTriangles : BuilderKernels::pairManyTriangles,
            std::uint64_t(divideUp(count, params.trianglesPerGroup)) * simdGroup, simdGroup);

        // Builders read the triangles in the new order.
        geometry.savedIndices = geometry.indices;
        // The place must equal the one given to the kernel: the shared output array plus the
        // offset before it is advanced.
        geometry.indices = scratch[5] + outputOffset;
        // Output width above, original width below: 2-byte indices give 0x22, and triangles
        // without indices whose corners need 3 bytes give 0x30.
        geometry.indexWidths = std::uint8_t(outputBytes << 4 | indexBytes);
        std::memcpy(resources.cpuAddress + number * sizeof geometry, &geometry, sizeof geometry);
        // Reserves four indices for each triangle, rounded up to 32 bytes: 10 triangles with
        // 2-byte indices take 80 bytes and advance the offset by 96.
        outputOffset += roundUp(std::uint64_t(outputBytes) * count * indicesOfTriangle, 32);
        firstPrimitive += count;
    }
}

// ---- Data of the application

void encodeCopyPPD(BuilderStream& stream, const BVHDescriptor& d, const BuilderBuffer& resources,
                   const BuilderBuffer& destination) {
    constexpr std::uint32_t mostThreads = 1024;
    constexpr std::uint64_t largeElement = 257;
    constexpr std::uint32_t fewGeometries = 16;
    const auto noOffset = stream.allocateInline(sizeof(std::uint64_t), false).gpuAddress;
    if (d.primitiveDataSize == 0) return;
    // Elements of 257 bytes or more in at most 16 geometries get a copy launch for each geometry,
    // unless the build is fast or refittable. All other data goes through the one kernel below,
    // which gets a threadgroup for each geometry.
    if (d.maxPrimitiveDataElementSize >= largeElement && d.geometryCount <= fewGeometries &&
        !d.isFastBuild() && !d.isRefittable()) {
        for (std::uint32_t number = 0; number < d.geometryCount; ++number) {
            const auto geometry = readGeometry(resources, number);
            if (geometry.primitiveCount == 0 || geometry.data == 0) continue;
            // The destination is only a base. The address of the header's `data` field is passed
            // as its offset, so that part is read from the tree when the copy runs.
            encodeStridedCopy(
                stream,
                {geometry.data, noOffset, geometry.sourceDataStride, geometry.primitiveCount,
                 geometry.dataElementSize, destination.gpuAddress + geometry.dataOffset,
                 destination.gpuAddress + offsetof(BVHHeader, data), geometry.dataStride});
        }
        return;
    }
    stream.bind(destinationSlot, destination);
    stream.bind(recordSlot, resources);
    // The group is sized for the largest geometry but stays between one SIMD group and 1024
    // threads, so a geometry of 5000 primitives shares 1024 threads.
    const auto threads =
        std::clamp(roundUp(d.maxGeometryPrimitiveCount, simdGroup), simdGroup, mostThreads);
    stream.runThreadgroups(BuilderKernels::copyPrimitiveData, d.geometryCount, threads);
}

namespace {

void bindStridedCopy(BuilderStream& stream, const StridedCopy& copy, std::uint64_t count,
                     std::uint32_t elementsPerThread) {
    // The kernel expects these values behind addresses, so each goes into the stream's memory
    // first.
    const auto word = [&](std::uint32_t value) { return stream.copyOf(value).gpuAddress; };
    StridedCopyParams params;
    params.destination = copy.destination;
    params.destinationOffset = copy.destinationOffset;
    params.source = copy.source;
    params.sourceOffset = copy.sourceOffset;
    params.count = count;
    params.elementBytes = word(copy.elementBytes);
    params.destinationStride = word(copy.destinationStride);
    params.sourceStride = word(copy.sourceStride);
    params.elementsPerThread = elementsPerThread;
    stream.bindValue(recordSlot, params);
}

}  // namespace

// The thread count has to fit 32 bits. Up to 2^32 - 1 elements each get a thread; one more makes
// it 2 elements per thread and 2^31 threads. An empty copy must return early, or the second
// division would be by zero.
void encodeStridedCopy(BuilderStream& stream, const StridedCopy& copy) {
    constexpr std::uint64_t mostThreads = ~0u;
    if (copy.count == 0) return;
    const auto perThread = divideUp(copy.count, mostThreads);
    bindStridedCopy(stream, copy, stream.copyOf(copy.count).gpuAddress, std::uint32_t(perThread));
    stream.runThreads(BuilderKernels::copyStrided, divideUp(copy.count, perThread), simdGroup);
}

// The CPU does not know this count, so it cannot spread elements over threads as encodeStridedCopy
// does: each thread takes one, and the count in memory also sizes the launch.
void encodeCountedStridedCopy(BuilderStream& stream, const StridedCopy& copy,
                              const BuilderStream::CountSource& count) {
    constexpr std::uint32_t one = 1;
    bindStridedCopy(stream, copy, count.address, one);
    stream.dispatchWithIndirectThreadCountExtended(BuilderKernels::copyStrided, count,
                                                   stream.copyOf(one, true), {});
}

// ---- Sums

namespace {

constexpr std::uint32_t sumBlock = 4096, sumThreads = 1024;

void bindSum(BuilderStream& stream, const BuilderBuffer& data, const BuilderBuffer& blockSums,
             const BuilderBuffer& countSource, std::uint32_t count) {
    stream.bind(9, data);
    // Without block sums the data itself fills this slot, so that it is never left with an earlier
    // binding.
    stream.bind(10, blockSums.gpuAddress ? blockSums : data);
    stream.bind(11, countSource.gpuAddress ? countSource : stream.copyOf(count));
}

// Each thread covers 4 words, so a group of 1024 threads covers exactly one block of 4096. For
// 10000 words, 2500 threads are rounded up to 3072, or 3 groups.
std::uint64_t threadsOfSum(std::uint32_t count) {
    return roundUp(divideUp<std::uint64_t>(count, 4), sumThreads);
}

void encodeSubPrefixSum(BuilderStream& stream, const BuilderBuffer& data,
                        const BuilderBuffer& blockSums, const BuilderBuffer& countSource,
                        std::uint32_t count) {
    bindSum(stream, data, blockSums, countSource, count);
    stream.runThreads(
        blockSums.gpuAddress ? BuilderKernels::sumWordsOfBlocks : BuilderKernels::sumWords,
        threadsOfSum(count), sumThreads);
}

}  // namespace

// Sums each block by itself, sums the block totals by recursion, then adds those to the blocks.
// For 10,000,000 words there are 2442 blocks, whose totals fit one block and end the recursion.
// Each level puts its totals right behind those of the level above.
void encodePrefixSum(BuilderStream& stream, const BuilderBuffer& data, const BuilderBuffer& scratch,
                     const BuilderBuffer& countSource, std::uint32_t count) {
    if (count == 0) return;
    if (count <= sumBlock) return encodeSubPrefixSum(stream, data, {}, countSource, count);
    encodeSubPrefixSum(stream, data, scratch, countSource, count);
    const auto blocks = divideUp(count, sumBlock);
    encodePrefixSum(stream, scratch, scratch.from(blocks * sizeof(std::uint32_t)), {}, blocks);
    // The recursion has put its own buffers into the same slots, so they are bound again.
    bindSum(stream, data, scratch, countSource, count);
    // One group fewer than for the sums, because nothing precedes the first block: 10000 words
    // need 2 groups here.
    stream.runThreads(BuilderKernels::addBlockSums, threadsOfSum(count) - sumThreads, sumThreads);
}

// ---- Curves and instances in motion

void encodeCopyControlPoints(BuilderStream& stream, const BVHDescriptor& d,
                             const BuilderBuffer& resources, const BuilderBuffer& destination) {
    constexpr std::uint32_t headerSlot = 11;
    // Without motion there is a single keyframe. The launch is a grid of points by keyframes, so
    // 100 points with 3 keyframes run 300 threads.
    const auto keyframes = d.isMotion() ? d.motionKeyframeCount : 1;
    if (d.controlPointCount == 0) return;
    stream.bind(destinationSlot, destination);
    stream.bind(headerSlot, destination.from(offsetof(BVHHeader, controlPoints)));
    ControlPointParams params;
    params.geometries = resources.gpuAddress;
    params.geometryCount = d.geometryCount;
    params.controlPointCount = d.controlPointCount;
    params.keyframeCount = keyframes;
    stream.bindValue(recordSlot, params);
    stream.runThreads(BuilderKernels::copyControlPoints,
                      ComputeSize{d.controlPointCount, keyframes, 1}, simdGroup);
}

void encodeCopyMotionTransforms(BuilderStream& stream, const BVHDescriptor& d,
                                const BuilderBuffer& destination) {
    constexpr std::uint32_t headerSlot = 11, paramsSlot = 16;
    constexpr std::uint32_t matrixBytes = 48, componentBytes = 64;
    if (!d.isInstances() || !d.isMotion() || d.motionTransformCount == 0) return;
    MotionTransformParams params;
    params.transforms = d.motionTransformAddress;
    // A count in GPU memory is preferred for the kernel, but the launch below is still sized by
    // the descriptor's count, which therefore has to be nonzero and large enough for both.
    params.count = d.motionTransformCountAddress ? d.motionTransformCountAddress
                                                 : stream.copyOf(d.motionTransformCount).gpuAddress;
    params.stride = std::uint32_t(d.motionTransformStride);
    params.transformBytes = d.motionTransformType == 1 ? componentBytes : matrixBytes;
    params.isMatrix = d.motionTransformType == 0;
    params.rowMajor = d.instanceTransformationMatrixLayout == 1;
    stream.bind(destinationSlot, destination);
    stream.bind(headerSlot, destination.from(offsetof(BVHHeader, data)));
    stream.bindValue(paramsSlot, params);
    stream.runThreads(BuilderKernels::copyMotionTransforms, d.motionTransformCount, simdGroup);
}

}  // namespace Zarn
