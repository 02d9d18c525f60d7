/*
 * Encodes the kernels that write a finished structure out in a generic layout, and the one that
 * works out the sizes. An export binds the structure, version, counters and parts once, walks the
 * tree level by level, copies the data that are stored ready-made and ends with a closing kernel.
 * The launches of the walk share one counter record in GPU memory, from which their thread counts
 * are taken.
 */
#include "driver/raytracing/structure_export.h"

#include "driver/raytracing/build_preparation.h"

namespace Zarn {
namespace {

constexpr std::uint32_t structureSlot = 7, versionSlot = 8, countersSlot = 9, firstPartSlot = 10;

// Picks one of a row of kernels, so the first version gives 0 and the next 1. Expects what
// isGenericVersion accepts: a lower version would wrap round to a huge kernel number.
std::uint32_t layoutOf(std::uint64_t version) {
    return std::uint32_t(version - TLQGenericBVHHeaderVersionFirst);
}

/// Level by level; the kernels count what is below the one they are at.
void encodeNodes(BuilderStream& stream, std::uint64_t version, const BuilderBuffer& counters) {
    constexpr std::uint32_t rounds = 31, writeLeaves = 46;
    // Byte offsets of 32-bit counts in the counter record; the last one fills bytes 44 to 47 of
    // its 48.
    enum Counter : std::uint32_t { ofNodes = 8, ofChildren = 16, ofLeaves = 20, ofInstances = 44 };
    const auto counted = [&](std::uint32_t kernel, Counter count) {
        stream.dispatchWithIndirectThreadCountExtended(
            kernel, {counters.gpuAddress + count, 4, counters.resource}, {}, {});
    };
    const auto endLevel = [&] {
        stream.runOnce(43);
        stream.runOnce(44);
    };
    stream.runOnce(BuilderKernels::beginExport + layoutOf(version));
    endLevel();
    // The CPU cannot see how deep the tree is, so all rounds are encoded, for a shallow tree too.
    for (std::uint32_t i = 0; i < rounds; ++i) {
        stream.bindValue(versionSlot, version);
        counted(45, ofNodes);
        stream.runOnce(42);
        counted(52, ofChildren);
        endLevel();
    }
    counted(writeLeaves + layoutOf(version), ofLeaves);
    counted(54, ofInstances);
}

/// Data that lie in the structure as they are written out: a count, and then as many elements.
struct StoredData {
    TLQGenericBVHPart part;
    std::uint64_t count;  ///< where it stands in the contents
    std::uint32_t countBytes;
    std::uint64_t place;  ///< of its offset in the header
    std::uint32_t elementBytes;
};
// The first count has 64 bits and counts words of 4 bytes; the second has 32 bits and counts
// elements of 16, so 10 control points make 160 bytes.
constexpr StoredData storedData[] = {
    {TLQGenericBVHPartPerPrimitiveData, offsetof(BVHContents, dataWords), 8,
     offsetof(BVHHeader, data), 4},
    {TLQGenericBVHPartControlPoints, offsetof(BVHContents, controlPointCount), 4,
     offsetof(BVHHeader, controlPoints), 16},
};

void encodeStoredData(BuilderStream& stream, std::uint64_t structure, const StoredData& data,
                      const TLQDataReference& into) {
    const auto zero = stream.copyOf(std::uint64_t(0)).gpuAddress;
    // The second copy reads 8 bytes here. A 32-bit count fills only the lower half, so the result
    // depends on the other half being zero.
    const auto count = stream.allocateInline(sizeof(std::uint64_t), true);
    // Where the contents begin is read from the header on the GPU, hence the address of an offset
    // and not a sum made here.
    encodeStridedCopy(
        stream, {structure + data.count, structure + offsetof(BVHHeader, contents), data.countBytes,
                 1, data.countBytes, count.gpuAddress, zero, data.countBytes});
    // The 0 stands where a fixed count would go; the number of elements comes from the cell filled
    // just before.
    encodeCountedStridedCopy(stream,
                             {structure, structure + data.place, data.elementBytes, 0,
                              data.elementBytes, GantrelDataAddress(into), zero, data.elementBytes},
                             {count.gpuAddress, 8, count.resource});
}

}  // namespace

void encodeWriteGenericSizes(BuilderStream& stream,
                             const GantrelTellanAccelerationStructure& structure,
                             std::uint64_t version, std::uint64_t destination) {
    stream.bindAddress(0, structure.gpuAddress());
    stream.bindAddress(1, destination);
    stream.runOnce(BuilderKernels::writeExportSizes + layoutOf(version));
}

void encodeWriteGenericBVHStructures(BuilderStream& stream,
                                     const GantrelTellanAccelerationStructure& structure,
                                     const TLQGenericBVHBuffers& into) {
    constexpr std::uint32_t counterBytes = 48, finish = 53;
    const auto counters = stream.allocateInline(counterBytes, true);
    stream.bindAddress(structureSlot, structure.gpuAddress());
    stream.bindValue(versionSlot, into.version);
    stream.bind(countersSlot, counters);
    for (std::uint32_t part = 0; part < into.buffers.size(); ++part) {
        const auto& data = into.buffers[part];
        stream.use(data.buffer.get(), BuilderStream::writes);
        // A part that the caller left out is bound as address 0, so each slot has a defined value.
        stream.bindAddress(firstPartSlot + part, data ? GantrelDataAddress(data) : 0);
    }
    encodeNodes(stream, into.version, counters);
    for (const auto& data : storedData) {
        if (into.buffers[data.part]) {
            encodeStoredData(stream, structure.gpuAddress(), data, into.buffers[data.part]);
        }
    }
    // Set anew, so that the last kernel finds the structure whatever the copies have bound.
    stream.bindAddress(structureSlot, structure.gpuAddress());
    stream.runOnce(finish);
}

}  // namespace Zarn
