/*
 * Encodes copies of acceleration structures, questions about them, and serialization both ways.
 * Kernels do the work; the CPU fills parameter records and often leaves the launch size to the
 * GPU, which takes it from a header or from a record that an earlier kernel filled. So the order
 * matters wherever one launch reads what another wrote. Single copies and serialization share one
 * launch, sized by what the source uses. Structures that instances refer to are named by their
 * place in the caller's list, and loading turns that place back into an index and an address.
 */
#include "driver/raytracing/structure_copies.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/resources/mempool.h"

namespace Zarn {
namespace {

constexpr std::uint32_t copySlot = 12, serializeSlot = 21;
constexpr std::uint32_t numBytesPerThread = 16;
constexpr std::uint32_t threadsPerBlock = 32;
constexpr std::uint64_t mostBlocks = ~0u;

// Counts blocks of 16 * 32 = 512 bytes, including a last one that is partly filled. The smaller
// buffer decides: 5000 and 1300 bytes give 3 blocks. Whole buffers are measured, not the
// structures in them.
std::uint64_t blocksOf(const DeferredBatch::Copy& copy) {
    return divideUp<std::uint64_t>(
        std::min(copy.source->buffer()->length(), copy.destination->buffer()->length()),
        numBytesPerThread * threadsPerBlock);
}

Counted bytesOf(const GantrelTellanAccelerationStructure& structure) {
    return {structure.gpuAddress(), structure.size()};
}

// The identifier is the destination's, because a copy is a structure of its own.
CopyParams paramsOf(const DeferredBatch::Copy& copy) {
    return {bytesOf(*copy.source), bytesOf(*copy.destination),
            copy.destination->accelerationStructureUniqueIdentifier()};
}

void traceCopy(const BuilderStream& stream, const DeferredBatch::Copy& copy) {
    stream.trace(BuilderStream::Event::copy, std::uint32_t(copy.source->buffer()->length()),
                 std::uint32_t(copy.destination->buffer()->length()));
}

/// Launches as many threads as the structure's used bytes need.
void runCopy(BuilderStream& stream, const CopyParams& params) {
    // The thread count is derived on the GPU from the 8 bytes of usedSize in the source's header:
    // 4096 used bytes at 16 for each thread take 256 threads. The header must therefore be
    // complete when the launch runs.
    const auto perThread = stream.copyOf(numBytesPerThread, true);
    stream.bindValue(copySlot, params);
    stream.bind(16, perThread);
    stream.dispatchWithIndirectThreadCountExtended(
        BuilderKernels::copyStructure, {params.source.address + offsetof(BVHHeader, usedSize), 8},
        perThread, {numBytesPerThread, 0, 1});
}

}  // namespace

// ---- Copies

bool isCopyable(const DeferredBatch::Copy& copy) { return blocksOf(copy) < mostBlocks; }

/// Many are copied in blocks by one launch, as far as their blocks can be counted.
void encodeCopies(BuilderStream& stream, std::span<const DeferredBatch::Copy> copies) {
    // A single copy is sized by the bytes that its source uses. Several are sized by their
    // buffers, whose lengths the CPU knows, so that one launch can cover them.
    if (copies.size() == 1) {
        traceCopy(stream, copies.front());
        return runCopy(stream, paramsOf(copies.front()));
    }
    const auto params =
        stream.BuilderBufferForPrivateAllocation(copies.size() * sizeof(CopyParams), false);
    const auto firstBlocks =
        stream.BuilderBufferForPrivateAllocation(copies.size() * sizeof(std::uint32_t), false);
    // Each turn launches as many copies as fit. Copies of 3, 2 and 5 blocks start at 0, 3 and 5
    // and run as 10 groups. An empty list launches nothing.
    for (std::size_t first = 0; first < copies.size();) {
        auto next = first;
        std::uint64_t blocks = 0;
        for (; next < copies.size(); ++next) {
            const auto& copy = copies[next];
            const auto more = blocksOf(copy);
            // Starts are 32 bits wide, so a batch closes before its sum reaches 4294967295: copies
            // of 3 and 2 billion blocks take two launches. The first copy of a batch is taken
            // whatever its size, or the loop would never get past it; isCopyable tells callers
            // which ones are too large.
            if (next != first && blocks + more >= mostBlocks) break;
            const auto start = std::uint32_t(blocks);
            const auto record = paramsOf(copy);
            std::memcpy(params.cpuAddress + next * sizeof record, &record, sizeof record);
            std::memcpy(firstBlocks.cpuAddress + next * sizeof start, &start, sizeof start);
            blocks += more;
        }
        stream.bindValue(9, numBytesPerThread);
        // Records lie at their place in the whole list, while starts count from 0 in each batch.
        // Binding both tables from the batch's first entry lets the kernel count copies from 0 as
        // well.
        stream.bind(copySlot, params.from(first * sizeof(CopyParams)));
        stream.bind(13, firstBlocks.from(first * sizeof(std::uint32_t)));
        stream.bindValue(14, std::uint32_t(next - first));
        stream.runThreadgroups(BuilderKernels::copyStructures, blocks, threadsPerBlock);
        first = next;
    }
}

void encodeCopyAndCompact(BuilderStream& stream, const DeferredBatch::Copy& copy) {
    traceCopy(stream, copy);
    CopyAndCompactParams params;
    params.copy = paramsOf(copy);
    params.compacts = 1;
    // Both kernels work on this one record: the first leaves the size of the second launch in
    // copySize, so they cannot change places.
    const auto record = stream.copyOf(params, true);
    stream.bind(copySlot, record);
    stream.runThreadgroups(BuilderKernels::prepareCompaction, 1, 256);
    stream.runFromMemory(BuilderKernels::copyCompacted,
                         record.gpuAddress + offsetof(CopyAndCompactParams, copySize));
}

// Fills a record and returns its address, but launches nothing. Callers gather the addresses and
// hand them to encodeWriteCompactedSizes, so many questions share one launch.
std::uint64_t newCompactedSizeParams(BuilderStream& stream,
                                     const GantrelTellanAccelerationStructure& structure,
                                     std::uint64_t destination, std::uint32_t bytes) {
    CompactedSizeParams params;
    params.structure = bytesOf(structure);
    params.destination = destination;
    params.width = bytes;
    params.compacts = 1;
    return stream.copyOf(params, true).gpuAddress;
}

void encodeWriteCompactedSizes(BuilderStream& stream, std::span<const std::uint64_t> records) {
    if (records.empty()) return;
    // The table holds addresses of records, 8 bytes each, so 3 records take 24. Each record gets a
    // threadgroup of its own.
    const auto table = stream.BuilderBufferForPrivateAllocation(records.size_bytes(), false);
    std::memcpy(table.cpuAddress, records.data(), records.size_bytes());
    stream.bind(0, table);
    stream.runThreadgroups(BuilderKernels::writeCompactedSizes, records.size(),
                           stream.generation == 1 ? 64 : 1);
}

// ---- Questions

namespace {

// The generation picks the chip code and the format from tables, so it has to be a valid index for
// both.
SerializeParams serializeParams(const BuilderStream& stream,
                                const GantrelTellanAccelerationStructure& structure,
                                std::uint64_t destination) {
    SerializeParams params;
    params.structure = structure.gpuAddress();
    params.destination = destination;
    params.chip = kBvhChipCodes[stream.generation];
    params.format = std::uint32_t(
        BVHVersion::fromRaw(kBvhVersions[stream.generation]).get<BVHVersion::Format>());
    return params;
}

// A single thread answers. The address of the subject goes to slot 0, the place for the answer to
// slot 1.
void ask(BuilderStream& stream, std::uint32_t kernel, std::uint64_t subject,
         std::uint64_t destination) {
    stream.bindAddress(0, subject);
    stream.bindAddress(1, destination);
    stream.runThreads(kernel, 1, 1);
}

}  // namespace

void encodeSerializedSize(BuilderStream& stream,
                          const GantrelTellanAccelerationStructure& structure,
                          std::uint64_t destination) {
    // This kernel starts from the version inside the header, not from the beginning of the
    // structure.
    ask(stream, BuilderKernels::writeSerializedSize,
        structure.gpuAddress() + offsetof(BVHHeader, version), destination);
}

void encodeDeserializedSize(BuilderStream& stream, std::uint64_t serialized,
                            std::uint64_t destination) {
    ask(stream, BuilderKernels::writeDeserializedSize, serialized, destination);
}

void encodeTraversalDepth(BuilderStream& stream,
                          const GantrelTellanAccelerationStructure& structure,
                          std::uint64_t destination) {
    ask(stream, BuilderKernels::writeTraversalDepth, structure.gpuAddress(), destination);
}

void encodeSerializationData(BuilderStream& stream,
                             const GantrelTellanAccelerationStructure& structure,
                             std::uint64_t destination) {
    // Passed by value, as no later launch depends on these parameters; encodeSerialize needs a
    // buffer for that reason.
    stream.bindValue(serializeSlot, serializeParams(stream, structure, destination));
    stream.runThreads(BuilderKernels::writeSerializationData, 1, 1);
}

// ---- Serialized structures

namespace {

/// By index of a structure: its place in the list. Others have none.
BuilderBuffer newPlaces(BuilderStream& stream, const GantrelInstancedStructures& children) {
    const auto& indices = stream.device.pools->accelerationStructures;
    // One entry for each index up to and including the highest. The 1ull makes the sum 64 bits
    // wide, so it cannot wrap around.
    const std::uint64_t count = indices.highWaterMark() + 1ull;
    const auto places =
        stream.BuilderBufferForPrivateAllocation(count * sizeof(std::uint32_t), false);
    // All bits set mean no place. Children with the indices 7 and 2 at places 0 and 2 set entry 7
    // to 0 and entry 2 to 2. A structure listed twice keeps its last place.
    std::memset(places.cpuAddress, 0xFF, places.length);
    for (std::uint32_t place = 0; place < children.size(); ++place) {
        const auto* const child = children[place];
        if (!child) continue;
        std::memcpy(places.cpuAddress + child->resourceIndex() * sizeof place, &place,
                    sizeof place);
    }
    return places;
}

}  // namespace

void encodeSerialize(BuilderStream& stream, const GantrelTellanAccelerationStructure& structure,
                     const GantrelInstancedStructures* children, const BuilderBuffer& destination) {
    // A buffer and not a value, because countInstances leaves the instance count in it, by which
    // nameChildren is launched further down.
    const auto record =
        stream.copyOf(serializeParams(stream, structure, destination.gpuAddress), true);
    stream.bind(serializeSlot, record);
    stream.runThreads(BuilderKernels::countInstances, 1, 1);
    // The structure goes behind the room for the header, which a kernel of its own writes after
    // the copy.
    const auto body = destination.from(sizeof(SerializedHeader));
    runCopy(stream, {bytesOf(structure), {body.gpuAddress, body.length}, 0});
    stream.bind(serializeSlot, record);
    stream.runThreads(BuilderKernels::writeSerializedHeader, 1, 1);
    if (!children) return;
    const auto places = newPlaces(stream, *children).gpuAddress;
    // Launches refer to the record by address, so the CPU can still add the table here without
    // making a new record.
    std::memcpy(record.cpuAddress + offsetof(SerializeParams, places), &places, sizeof places);
    stream.dispatchWithIndirectThreadCountExtended(
        BuilderKernels::nameChildren,
        {record.gpuAddress + offsetof(SerializeParams, instanceCount), 4, record.resource}, {}, {});
}

void encodeDeserialize(BuilderStream& stream, const GantrelTellanAccelerationStructure& structure,
                       const GantrelInstancedStructures* children,
                       const BuilderBuffer& serialized) {
    constexpr std::uint32_t destinationSlot = 5, paramsSlot = 15, countSlot = 19;
    DeserializeParams params;
    params.identifier = structure.accelerationStructureUniqueIdentifier();
    // The buffer must hold at least the header, or this difference wraps around to a huge number.
    params.serializedBytes = serialized.length - sizeof(SerializedHeader);
    params.structureBytes = structure.size();
    params.childCount = children ? std::uint32_t(children->size()) : 0;
    // Whether there is a list decides which kind is expected, not how long it is: an empty list
    // still asks for a structure of instances.
    params.version = std::uint32_t(BVHVersion::fromRaw(kBvhVersions[stream.generation])
                                       .set<BVHVersion::Instances>(children != nullptr)
                                       .raw());
    // loadSerialized fills this count, and connectChildren then runs with that many threads, so
    // the two launches must keep their order.
    const auto count = stream.allocateInline(sizeof(std::uint32_t), true);
    stream.bind(copySlot, serialized.from(sizeof(SerializedHeader)));
    stream.bindAddress(destinationSlot, structure.gpuAddress());
    stream.bindValue(paramsSlot, params);
    stream.bind(countSlot, count);
    stream.dispatchWithIndirectThreadCountExtended(
        BuilderKernels::loadSerialized,
        {serialized.gpuAddress + offsetof(SerializedHeader, structureSize), 8, serialized.resource},
        {}, {1, 1, 1});  // also for a size of 0, which is found to be wrong
    if (!children) return;

    // An empty list still gets tables with one entry, so that neither buffer has a length of 0.
    const auto most = std::max<std::size_t>(children->size(), 1);
    const auto indices =
                   stream.BuilderBufferForPrivateAllocation(most * sizeof(std::uint32_t), false),
               addresses =
                   stream.BuilderBufferForPrivateAllocation(most * sizeof(std::uint64_t), false);
    // Entry i of both tables belongs to place i, the number that newPlaces gave when the tree was
    // serialized, so the list must have the same order as then. Null entries are skipped but keep
    // their place, and later ones do not shift.
    for (std::size_t i = 0; i < children->size(); ++i) {
        const auto* const child = (*children)[i];
        if (!child) continue;
        const std::uint32_t index = child->resourceIndex();
        const std::uint64_t address = child->gpuAddress();
        std::memcpy(indices.cpuAddress + i * sizeof index, &index, sizeof index);
        std::memcpy(addresses.cpuAddress + i * sizeof address, &address, sizeof address);
    }
    stream.bind(17, indices);
    stream.bind(18, addresses);
    stream.bindAddress(destinationSlot, structure.gpuAddress());
    stream.dispatchWithIndirectThreadCountExtended(BuilderKernels::connectChildren,
                                                   {count.gpuAddress, 4, count.resource}, {}, {});
}

}  // namespace Zarn
