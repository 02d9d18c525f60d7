/*
 * Overwrites the working arrays that tree-building records point to with one fixed byte. Constant
 * tables pair a record's array members with their element sizes; fillArrays walks such a table and
 * hands each address and byte count to the plain fillScratch, which does the writing. Addresses
 * that come without a count get their sizes in the overload for their record. What a build still
 * has to read must therefore stay out of the tables.
 */
#include "platform/gpu/bvh_scratch.h"

#include "platform/gpu/bvh_memory.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

template <class Record>
struct Array {
    Counted Record::*place;
    // With 1 the record's count is taken as a number of bytes.
    std::uint64_t elementBytes = 1;
};

template <class Record, std::size_t size>
void fillArrays(const Launch& launch, const Record& record, const Array<Record> (&arrays)[size]) {
    for (const auto& [place, elementBytes] : arrays) {
        const auto& [address, count] = record.*place;
        // The product has 64 bits because elementBytes does. A count of 3 with 4 bytes each fills
        // 12 bytes.
        fillScratch(launch, address, count * elementBytes);
    }
}

// ---- From the leaves up

using Small = BVHSmallBuildParams;
// These are left alone when builderKind is 1, since `partitions` then holds a record that is read
// and not scratch.
constexpr Array<Small> partitionedArrays[] = {
    {&Small::nodes},
    {&Small::counters, 4},
    {&Small::references},
    {&Small::binnedNodes, 28},
    {&Small::bins, 2},
    {&Small::partitionTree, 36},
    {&Small::blockCounts, 4},
    {&Small::blocks, 96},
    {&Small::blockBins, 1440},
    {&Small::partitionOrder, 4},
    {&Small::sortedReferences},
    {&Small::partitionReferences},
    {&Small::sortKeys, 4},
    {&Small::sortedKeys, 4},
    {&Small::digitCounts, 4},
    {&Small::digitSums, 8},
    {&Small::partitions, sizeof(BVHPartitionRecord)},
    {&Small::partitionRoots, 4},
    {&Small::partitionBoxes, sizeof(BVHBox)},
    {&Small::partitionSizes, 4},
};
constexpr Array<Small> sharedArrays[] = {
    {&Small::pairScratch},
    {&Small::pairGeometryScratch},
    {&Small::launchSizes, sizeof(BVHLaunchSize)},
};

/// The driver describes the only partition of a small build, elsewhere.
constexpr Array<BVHPartitionRecord> partitionArrays[] = {
    {&BVHPartitionRecord::candidates, 24},
    {&BVHPartitionRecord::nodes, 24},
    {&BVHPartitionRecord::wideNodes, 16},
    {&BVHPartitionRecord::references},
};

// ---- From the root down

using Bindings = GBVHBindings;
// Only members with a count of their own can stand here; the bare addresses in the same record are
// filled one by one in its fillScratch.
constexpr Array<Bindings> cutArrays[] = {
    {&Bindings::references, 24},
    {&Bindings::order, 4},
    {&Bindings::nextOrder, 4},
    {&Bindings::leafWork, 16},
    {&Bindings::batchWork, 16},
    {&Bindings::nextLeafWork, 16},
    {&Bindings::nextBatchWork, 16},
    {&Bindings::bins, 1732},
    {&Bindings::motionBins, 1536},
    {&Bindings::splits, 200},
    {&Bindings::spatialSplits, 8},
    {&Bindings::leaves},
    {&Bindings::nodes},
    {&Bindings::parents, 4},
    {&Bindings::finalSizes, sizeof(BVHLaunchSize)},
    {&Bindings::blockSums, 4},
    {&Bindings::sides, 6},
    {&Bindings::motionReferences, 60},
    {&Bindings::passSizes, sizeof(BVHLaunchSize)},
    {&Bindings::levelStarts, 4},
    {&Bindings::levelEnds, 4},
    {&Bindings::tree, 16},
    {&Bindings::leafReferences},
    {&Bindings::children},
};

using Wide = WideBuildParams;
constexpr Array<Wide> wideArrays[] = {
    {&Wide::nodes},
    {&Wide::order, 4},
    {&Wide::leafReferences},
    {&Wide::levelStarts, 4},
    {&Wide::levelEnds, 4},
    {&Wide::levelCounts, 4},
    {&Wide::launchSizes, sizeof(BVHLaunchSize)},
};

}  // namespace

void fillScratch(const Launch& launch, std::uint64_t address, std::uint64_t bytes) {
    constexpr int anything = 0xB5;
    // A missing or empty array is skipped before any memory is asked for. The whole range is
    // requested before the first byte is written, so an array that is too long faults without
    // being filled in part.
    if (address && bytes) std::memset(launch.bytes(address, bytes), anything, bytes);
}

void fillScratch(const Launch& launch, const BVHSmallBuildParams& params) {
    constexpr std::uint8_t inOnePartition = 1;
    fillArrays(launch, params, sharedArrays);
    if (params.builderKind != inOnePartition) return fillArrays(launch, params, partitionedArrays);
    // The record is read after the shared arrays were filled, so it must not lie in one of them.
    // Its own arrays take the place of the partitioned ones.
    fillArrays(launch, valueAt<BVHPartitionRecord>(launch, params.partitions.address),
               partitionArrays);
}

void fillScratch(const Launch& launch, const GBVHBindings& bindings) {
    constexpr std::uint64_t counterBytes = 12, workBytes = 16;
    // Bytes for each address in motionWork, in the same order; the record needs at least as many
    // addresses as there are sizes here.
    constexpr std::uint64_t motionWorkBytes[] = {16, 16, 4, 4, 4};
    fillArrays(launch, bindings, cutArrays);
    fillScratch(launch, bindings.counters, counterBytes);
    fillScratch(launch, bindings.work, workBytes);
    fillScratch(launch, bindings.nextWork, workBytes);
    for (std::size_t i = 0; i < std::size(motionWorkBytes); ++i) {
        fillScratch(launch, bindings.motionWork[i], motionWorkBytes[i]);
    }
}

void fillScratch(const Launch& launch, const WideBuildParams& params) {
    fillArrays(launch, params, wideArrays);
}

void fillScratch(const Launch& launch, const TrianglePairingParams& params,
                 std::uint64_t triangles) {
    constexpr std::uint64_t indices = 4, word = 8;
    // The first three arrays start at their base whichever geometry it is, so they hold one
    // geometry at a time.
    fillScratch(launch, params.scratch[0], 16 * triangles);
    fillScratch(launch, params.edges, 36 * triangles);
    fillScratch(launch, params.order, 4 * triangles);
    // This array is shared by all geometries, and only the part of this one is filled: with
    // firstPrimitive 100 and 10 triangles, 80 bytes from byte 800 on.
    fillScratch(launch, params.scratch[1] + word * params.firstPrimitive, word * triangles);
    fillScratch(launch, params.scratch[2] + word * params.geometry, word);
    // Room for four indices per triangle: 10 triangles with 2-byte indices take 80 bytes behind
    // outputOffset.
    fillScratch(launch, params.scratch[3] + params.outputOffset,
                indices * params.outputIndexBytes * triangles);
}

}  // namespace platform::gpu
