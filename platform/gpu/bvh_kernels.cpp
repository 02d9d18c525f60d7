/// **The rule for chains.** Scratch memory of a build lies partly in the new structure, and the
/// kernels for sums and copies really run. So a tree is written by the last kernel of its chain
/// that may use scratch memory, never earlier.
#include "platform/gpu/bvh_kernels.h"

#include <algorithm>
#include <cstring>

#include "platform/gpu/bvh_scene.h"
#include "platform/gpu/bvh_structure.h"
#include "platform/tellan/tlq_ray_tracing.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

template <class T>
T valueAt(const Launch& launch, std::uint64_t address) {
    T value;
    std::memcpy(&value, launch.bytes(address, sizeof value), sizeof value);
    return value;
}

template <class T>
void writeAt(const Launch& launch, std::uint64_t address, const T& value) {
    std::memcpy(launch.bytes(address, sizeof value), &value, sizeof value);
}

/// Launches whose size lies there have nothing to do.
void clearSizes(const Launch& launch, std::uint64_t address, std::uint64_t count) {
    if (count)
        std::memset(launch.bytes(address, count * sizeof(BVHLaunchSize)), 0,
                    count * sizeof(BVHLaunchSize));
}

void countThreads(Launch& launch) {
    enum : std::uint32_t { count, threads, size, elementsPerThread };
    const auto& rule = launch.buffer<BVHThreadCount>(size)[0];
    const auto at = launch.buffer<std::uint32_t>(count).address();
    const auto elements = rule.countBytes == 8 ? valueAt<std::uint64_t>(launch, at)
                                               : valueAt<std::uint32_t>(launch, at);
    const auto perThread = rule.hasElementsPerThread
                               ? launch.buffer<std::uint32_t>(elementsPerThread)[0]
                               : rule.elementsPerThread;
    const auto needed = (elements + perThread - 1) / std::max(perThread, 1u) *  //
                        rule.threadsPerElement;
    launch.buffer<BVHThreadCount>(size)[0].size.grid[0] =
        std::uint32_t(std::clamp<std::uint64_t>(needed, rule.fewestThreads, ~0u));
}

// ---- Builds

constexpr std::uint32_t structuresSlot = 59;  ///< addresses, by index
constexpr std::uint32_t paramsSlot = 7;

/// Instances that the GPU counts can be fewer than the record says.
std::uint32_t instanceCount(const Launch& launch, std::uint64_t address, std::uint32_t most) {
    return address ? std::min(valueAt<std::uint32_t>(launch, address), most) : most;
}

/// Descriptors name their children by the list, or, written by the GPU, by index.
std::uint64_t childAddresses(const Launch& launch, std::uint64_t list) {
    return list ? list : launch.buffer<std::uint64_t>(structuresSlot).address();
}

/// By the number that records have for the layouts of instances that rest.
constexpr std::uint64_t restingTypes[] = {TLQInstanceDescriptorTypeDefault,
                                          TLQInstanceDescriptorTypeIndirect,
                                          TLQInstanceDescriptorTypeUserID};

void buildFromLeaves(const Launch& launch, std::uint64_t address) {
    const auto params = valueAt<BVHSmallBuildParams>(launch, address);
    BVHStructurePlan plan{params.destination, params.structureId, params.version, params.leafSize};
    std::unique_ptr<BVHScene> scene;
    if (params.primitiveStructure) {
        constexpr std::uint32_t pairs = 2, boxes = 4;
        plan.geometries = params.resourceBufferAddress;
        plan.geometryCount = params.geometryCount;
        plan.dataBytes = params.primitiveDataSize;
        const auto kind =
            params.primitiveKind == boxes ? BVHLeafKind::boxes : BVHLeafKind::triangles;
        scene = primitiveScene(
            launch, {plan.geometries, plan.geometryCount, kind, 1, params.primitiveKind == pairs});
    } else {
        scene = instanceScene(
            launch,
            {params.instanceDescriptorAddress, params.instanceDescriptorStride,
             restingTypes[params.instanceDescriptorLayout],
             instanceCount(launch, params.instanceCountAddress, params.primitiveCount),
             params.instanceIndicesAddress,
             childAddresses(launch, params.instanceStructuresAddress), params.instanceMaskBits,
             bool(params.flags.get<BVHBuildFlags::RowMajorTransforms>()),
             generationOf(params.version)});
    }
    buildStructure(launch, *scene, plan);
    clearSizes(launch, params.launchSizes.address, params.launchSizes.count);
}

void buildOne(Launch& launch) {
    buildFromLeaves(launch, launch.buffer<std::uint8_t>(paramsSlot).address());
}

void buildGroup(Launch& launch) {
    const auto group = launch.buffer<BVHGroupedBuild>(paramsSlot)[0];
    for (std::uint32_t i = 0; i < group.count; ++i) {
        buildFromLeaves(launch, launch.at<std::uint64_t>(group.params)[i]);
    }
}

/// The cuts that follow have nothing to do.
void skipCuts(Launch& launch) {
    const auto bindings = launch.buffer<GBVHBindings>(0)[0];
    clearSizes(launch, bindings.passSizes.address, bindings.passSizes.count);
    clearSizes(launch, bindings.finalSizes.address, 1);
}

bool isPaired(std::uint32_t kind) { return BVHLeafKind(kind & ~1u) == BVHLeafKind::trianglePairs; }
/// Leaves hold single triangles all the same.
BVHLeafKind kindWithoutMotion(std::uint32_t kind) {
    const auto resting = BVHLeafKind(kind & ~1u);
    return isPaired(kind) ? BVHLeafKind::triangles : resting;
}

template <class Params>
void planMotion(BVHStructurePlan& plan, const Params& params) {
    plan.keyframes = params.keyframes;
    plan.startTime = params.startTime;
    plan.endTime = params.endTime;
    plan.startBorderMode = params.startBorderMode;
    plan.endBorderMode = params.endBorderMode;
}

void buildWide(Launch& launch) {
    constexpr std::uint32_t workOfInstance = 2;
    const auto params = launch.buffer<WideBuildParams>(paramsSlot)[0];
    BVHStructurePlan plan{params.destination, params.structureId, params.version, params.leafBytes};
    std::unique_ptr<BVHScene> scene;
    if (!params.version.template get<BVHVersion::Instances>()) {
        plan.geometries = params.geometries;
        plan.geometryCount = params.geometryCount;
        plan.dataBytes = params.primitiveDataSize;
        planMotion(plan, params);
        scene = primitiveScene(
            launch, {params.geometries, params.geometryCount, kindWithoutMotion(params.leafKind),
                     params.keyframes, isPaired(params.leafKind)});
    } else {
        scene = instanceScene(
            launch, {params.instanceDescriptors, params.instanceDescriptorStride,
                     restingTypes[params.instanceDescriptorLayout],
                     instanceCount(launch, params.instanceCount, params.maxWork / workOfInstance),
                     params.childIndices, childAddresses(launch, params.childAddresses),
                     params.instanceMaskBits, bool(params.rowMajorTransforms),
                     generationOf(params.version)});
    }
    buildStructure(launch, *scene, plan);
    clearSizes(launch, params.launchSizes.address, params.launchSizes.count);
}

constexpr std::uint32_t formatSlot = 6, destinationSlot = 5, levelsSlot = 8;

/// Nobody counts nodes or leaves, and there is no order for refits.
void skipLevels(Launch& launch) {
    constexpr std::uint64_t counterBytes = 32, refitHeaderBytes = 272;
    const auto params = launch.buffer<HardwareFormatParams>(formatSlot)[0];
    std::memset(launch.bytes(params.counters, counterBytes), 0, counterBytes);
    if (params.refitHeader) {
        std::memset(launch.bytes(params.refitHeader, refitHeaderBytes), 0, refitHeaderBytes);
    }
}

/// How instances are described, for those that move.
std::uint64_t movingType(std::uint8_t instanceLeaf) {
    constexpr std::uint8_t firstIndirect = 6;
    return instanceLeaf >= firstIndirect ? TLQInstanceDescriptorTypeIndirectMotion
                                         : TLQInstanceDescriptorTypeMotion;
}

void buildHardwareFormat(Launch& launch) {
    constexpr std::uint64_t refitHeaderBytes = 272, matrixBytes = 48, componentBytes = 64;
    const auto level = launch.buffer<std::uint32_t>(paramsSlot)[0];
    if (level + 1 != launch.buffer<std::uint32_t>(levelsSlot)[0]) return;
    const auto params =
        valueAt<HardwareFormatParams>(launch, launch.buffer<std::uint8_t>(formatSlot).address());
    BVHStructurePlan plan{
        {launch.buffer<std::uint8_t>(destinationSlot).address(), params.destinationBytes},
        params.structureId,
        params.version,
        params.leafBytes};
    if (params.refittable) plan.refitBytes = refitHeaderBytes;
    planMotion(plan, params);
    if (params.version.template get<BVHVersion::Instances>()) {
        // Counters in the record itself are for the work, not for the number of instances.
        const auto counter = params.instanceCounters[1];
        const auto record = launch.buffer<std::uint8_t>(formatSlot).address();
        const bool isCountedByGPU = counter - record >= sizeof params;
        const auto count =
            instanceCount(launch, isCountedByGPU ? counter : 0, params.instanceCount);
        plan.motionTransformBytes =
            std::uint64_t(params.transformCount) *
            (params.motionTransformType == 1 ? componentBytes : matrixBytes);
        buildStructure(
            launch,
            *instanceScene(launch, {params.instanceDescriptors, params.instanceDescriptorStride,
                                    movingType(params.instanceLeaf), count, params.childIndices,
                                    childAddresses(launch, params.childAddresses),
                                    params.instanceMaskBits, bool(params.rowMajorTransforms),
                                    generationOf(params.version), params.motionTransforms,
                                    params.motionTransformStride, params.motionTransformType}),
            plan);
        return;
    }
    plan.geometries = params.geometries;
    plan.geometryCount = params.geometryCount;
    plan.dataBytes = params.primitiveDataSize;
    plan.controlPointCount = std::uint32_t(params.controlPointBytes / sizeof(BVHControlPoint));
    buildStructure(launch,
                   *primitiveScene(launch, {params.geometries, params.geometryCount,
                                            kindWithoutMotion(params.leafKind), params.keyframes,
                                            isPaired(params.leafKind)}),
                   plan);
}

// ---- Refits

/// Of instances: how they are described.
std::uint64_t typeOfCode(std::uint16_t code) {
    constexpr std::uint16_t afterComponents = 1;
    std::uint64_t type = std::size(bvhInstanceLeafCodes);
    while (type-- > 0) {
        const bool moves = type == TLQInstanceDescriptorTypeMotion ||
                           type == TLQInstanceDescriptorTypeIndirectMotion;
        if ((moves ? code & ~afterComponents : code) == bvhInstanceLeafCodes[type]) return type;
    }
    return 0;
}

void refit(const Launch& launch, const RefitParams& params) {
    const auto target = params.target.address;
    const auto header = valueAt<BVHHeader>(launch, target);
    if (params.isPrimitives) {
        if (!params.refitsVertexData) return;
        // Where nothing moves, a tree has one keyframe, whatever the application tells of.
        const auto table = header.instancesEnd - header.contents - sizeof(BVHContents);
        refitStructure(
            launch,
            *primitiveScene(launch, {params.geometries, std::uint32_t(table / sizeof(BVHGeometry)),
                                     kindWithoutMotion(std::uint32_t(header.leafKind)),
                                     std::min(params.keyframes, header.keyframes), false,
                                     !params.updatesOpacity}),
            target);
        return;
    }
    if (!header.version.get<BVHVersion::Instances>()) return;
    const auto type = typeOfCode(params.leafCode);
    const bool components = params.leafCode != bvhInstanceLeafCodes[type];
    const bool isMoving = header.leafKind == BVHLeafKind::motionInstances;
    refitStructure(
        launch,
        *instanceScene(launch,
                       {params.instanceDescriptors, params.instanceDescriptorStride, type,
                        header.leafCount, 0, childAddresses(launch, 0), params.instanceMaskBits,
                        params.rowMajorTransforms && !isMoving, generationOf(header.version),
                        target + header.data, components ? 64u : 48u, components,
                        type < TLQInstanceDescriptorTypeIndirect}),
        target);
}

void refitOne(Launch& launch) { refit(launch, launch.buffer<RefitParams>(paramsSlot)[0]); }

/// The root comes last, and there all is done.
void refitLevel(Launch& launch) {
    constexpr std::uint32_t levelSlot = 10;
    if (launch.buffer<std::uint32_t>(levelSlot)[0] == 0) refitOne(launch);
}
void refitLevelOfAll(Launch& launch) {
    const auto params = launch.buffer<CoalescedRefitParams>(paramsSlot)[0];
    for (std::uint32_t i = 0; params.level == 0 && i < params.count; ++i) {
        const auto address = launch.at<std::uint64_t>(params.refits)[i];
        refit(launch, valueAt<RefitParams>(launch, address));
    }
}

// ---- Copies

constexpr std::uint32_t copySlot = 12;

/// Only the used bytes, and only as many as there is room for.
void copyStructure(const Launch& launch, const CopyParams& copy) {
    const auto used = valueAt<BVHHeader>(launch, copy.source.address).usedSize;
    if (used < sizeof(BVHHeader) || used > copy.source.count || used > copy.destination.count) {
        launch.fault(copy.source.address, "a structure does not fit where it is copied");
    }
    std::memmove(launch.bytes(copy.destination.address, used),
                 launch.bytes(copy.source.address, used), used);
    writeAt(launch, copy.destination.address + offsetof(BVHHeader, uniqueIdentifier),
            copy.identifier);
}

void copyOne(Launch& launch) { copyStructure(launch, launch.buffer<CopyParams>(copySlot)[0]); }

void copyAll(Launch& launch) {
    constexpr std::uint32_t countSlot = 14;
    const auto count = launch.buffer<std::uint32_t>(countSlot)[0];
    for (std::uint32_t i = 0; i < count; ++i) {
        copyStructure(launch, launch.buffer<CopyParams>(copySlot)[i]);
    }
}

/// There are no gaps in a tree that could be left out.
void prepareCompaction(Launch& launch) {
    launch.buffer<CopyAndCompactParams>(copySlot)[0].copySize = {{1, 1, 1}, {1, 1, 1}};
}

void copyCompacted(Launch& launch) {
    copyStructure(launch, launch.buffer<CopyAndCompactParams>(copySlot)[0].copy);
}

void writeCompactedSizes(Launch& launch) {
    const auto records = launch.buffer<std::uint64_t>(0);
    const auto count = launch.grid.width / launch.threadsPerThreadgroup.width;
    for (std::uint64_t i = 0; i < count; ++i) {
        const auto params = valueAt<CompactedSizeParams>(launch, records[i]);
        const auto size = valueAt<BVHHeader>(launch, params.structure.address).usedSize;
        std::memcpy(launch.bytes(params.destination, params.width), &size, params.width);
    }
}

// ---- Serialized structures

constexpr std::uint32_t serializeSlot = 21;

std::uint64_t instancesOf(const BVHHeader& header) {
    return header.version.get<BVHVersion::Instances>()
               ? (header.instancesEnd - header.instancesStart) / sizeof(BVHInstance)
               : 0;
}

void countInstances(Launch& launch) {
    auto& params = launch.buffer<SerializeParams>(serializeSlot)[0];
    params.instanceCount = std::uint32_t(instancesOf(valueAt<BVHHeader>(launch, params.structure)));
}

void writeSerializedHeader(Launch& launch) {
    const auto params = launch.buffer<SerializeParams>(serializeSlot)[0];
    const auto tree = valueAt<BVHHeader>(launch, params.structure);
    writeAt(launch, params.destination,
            SerializedHeader{params.chip, tree.version, tree.usedSize + sizeof(SerializedHeader),
                             tree.usedSize});
}

/// In a file, children are known by their place in the list.
void nameChildrenByPlace(Launch& launch) {
    const auto params = launch.buffer<SerializeParams>(serializeSlot)[0];
    const auto tree = params.destination + sizeof(SerializedHeader);
    const auto table = tree + valueAt<BVHHeader>(launch, tree).instancesStart;
    const auto places = launch.at<std::uint32_t>(params.places);
    for (std::uint32_t i = 0; i < params.instanceCount; ++i) {
        auto entry = valueAt<BVHInstance>(launch, table + i * sizeof(BVHInstance));
        entry.child = places[entry.child];
        writeAt(launch, table + i * sizeof entry, entry);
    }
}

void writeSerializedSize(Launch& launch) {
    constexpr auto usedSize = offsetof(BVHHeader, usedSize) - offsetof(BVHHeader, version);
    const auto structure = launch.buffer<std::uint8_t>(0).address();
    writeAt(launch, launch.buffer<std::uint8_t>(1).address(),
            valueAt<std::uint64_t>(launch, structure + usedSize) + sizeof(SerializedHeader));
}

void writeDeserializedSize(Launch& launch) {
    const auto serialized = launch.buffer<std::uint8_t>(0).address();
    writeAt(launch, launch.buffer<std::uint8_t>(1).address(),
            valueAt<SerializedHeader>(launch, serialized).structureSize);
}

void writeSerializationData(Launch& launch) {
    const auto params = launch.buffer<SerializeParams>(serializeSlot)[0];
    writeAt(launch, params.destination, BVHSerializationData{params.chip, params.format});
}

void writeTraversalDepth(Launch& launch) {
    writeAt(launch, launch.buffer<std::uint8_t>(1).address(),
            valueAt<BVHHeader>(launch, launch.buffer<std::uint8_t>(0).address()).depth);
}

constexpr std::uint32_t deserializeSlot = 15, instanceCountSlot = 19;

/// The bytes come from a file, and nobody has looked at them.
void loadSerialized(Launch& launch) {
    const auto params = launch.buffer<DeserializeParams>(deserializeSlot)[0];
    const auto from = launch.buffer<std::uint8_t>(copySlot).address(),
               to = launch.buffer<std::uint8_t>(destinationSlot).address();
    const auto header = valueAt<BVHHeader>(launch, from);
    const auto version = BVHVersion::fromRaw(params.version);
    const auto table = header.instancesEnd - header.instancesStart;
    const bool hasInstances = header.version.get<BVHVersion::Instances>();
    if (header.usedSize < sizeof header || header.usedSize > params.serializedBytes ||
        header.usedSize > params.structureBytes ||
        header.version.get<BVHVersion::Format>() != version.get<BVHVersion::Format>() ||
        hasInstances != bool(version.get<BVHVersion::Instances>()) ||
        (hasInstances &&
         (header.instancesStart < sizeof header || header.instancesStart > header.instancesEnd ||
          header.instancesEnd > header.usedSize || table % sizeof(BVHInstance) != 0))) {
        launch.fault(from, "these bytes are no structure that fits here");
    }
    std::memmove(launch.bytes(to, header.usedSize), launch.bytes(from, header.usedSize),
                 header.usedSize);
    writeAt(launch, to + offsetof(BVHHeader, uniqueIdentifier), params.identifier);
    launch.buffer<std::uint32_t>(instanceCountSlot)[0] = std::uint32_t(instancesOf(header));
}

void connectChildren(Launch& launch) {
    constexpr std::uint32_t indicesSlot = 17, addressesSlot = 18;
    const auto params = launch.buffer<DeserializeParams>(deserializeSlot)[0];
    const auto tree = launch.buffer<std::uint8_t>(destinationSlot).address();
    const auto header = valueAt<BVHHeader>(launch, tree);
    const bool isMoving = header.version.get<BVHVersion::Motion>();
    const auto fields = BVHInstanceRecord::of(generationOf(header.version), isMoving);
    const auto recordBytes = fields.address + sizeof(std::uint64_t);
    for (auto at = header.instancesStart; at < header.instancesEnd; at += sizeof(BVHInstance)) {
        auto entry = valueAt<BVHInstance>(launch, tree + at);
        if (entry.child >= params.childCount || header.usedSize < recordBytes ||
            entry.record < sizeof header || entry.record > header.usedSize - recordBytes) {
            launch.fault(tree + at, "a serialized structure names a child that nobody gave");
        }
        const auto place = entry.child;
        entry.child = launch.buffer<std::uint32_t>(indicesSlot)[place];
        writeAt(launch, tree + at, entry);
        writeAt(launch, tree + entry.record + fields.index, entry.child);
        if (isMoving) continue;
        writeAt(launch, tree + entry.record + fields.address,
                launch.buffer<std::uint64_t>(addressesSlot)[place]);
    }
}

// ---- Data of the application

void copyStrided(Launch& launch) {
    const auto params = launch.buffer<StridedCopyParams>(copySlot)[0];
    const auto wide = [&](std::uint64_t address) {
        return valueAt<std::uint64_t>(launch, address);
    };
    const auto word = [&](std::uint64_t address) {
        return valueAt<std::uint32_t>(launch, address);
    };
    const auto size = word(params.elementBytes);
    const auto to = params.destination + wide(params.destinationOffset),
               from = params.source + wide(params.sourceOffset);
    const auto count = wide(params.count);
    if (size == 0) return;
    for (std::uint64_t i = 0; i < count; ++i) {
        std::memcpy(launch.bytes(to + i * word(params.destinationStride), size),
                    launch.bytes(from + i * word(params.sourceStride), size), size);
    }
}

/// The descriptor of a refit may tell of more data than the structure was built with. They lie in
/// front of its contents. What a loaded structure says of itself may be wrong.
class DataRoom {
public:
    DataRoom(const Launch& launch, std::uint64_t tree, std::uint64_t offset)
        : _launch(launch), _tree(tree) {
        const auto header = valueAt<BVHHeader>(launch, tree);
        const auto end = std::min(header.contents, header.usedSize);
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

void copyPrimitiveData(Launch& launch) {
    const auto tree = launch.buffer<std::uint8_t>(destinationSlot).address();
    const auto header = valueAt<BVHHeader>(launch, tree);
    const DataRoom room(launch, tree, header.data);
    const auto geometries = launch.buffer<BVHGeometryRecord>(copySlot);
    const auto count = launch.grid.width / launch.threadsPerThreadgroup.width;
    for (std::uint64_t i = 0; i < count; ++i) {
        const auto& geometry = geometries[i];
        const std::uint64_t size = geometry.dataElementSize;
        if (geometry.primitiveCount == 0 || size == 0 || geometry.data == 0) continue;
        const auto last = geometry.primitiveCount - 1ull;
        room.check(geometry.dataOffset + last * geometry.dataStride + size);
        const auto* const from =
            launch.bytes(geometry.data, last * geometry.sourceDataStride + size);
        auto* const to = launch.bytes(tree + header.data + geometry.dataOffset,
                                      last * geometry.dataStride + size);
        for (std::uint64_t p = 0; p <= last; ++p) {
            std::memcpy(to + p * geometry.dataStride, from + p * geometry.sourceDataStride, size);
        }
    }
}

/// Positions and radii of all curves, one keyframe after the other.
void copyControlPoints(Launch& launch) {
    const auto params = launch.buffer<ControlPointParams>(copySlot)[0];
    const auto tree = launch.buffer<std::uint8_t>(destinationSlot).address();
    const auto offset = launch.buffer<std::uint64_t>(11)[0];
    const auto points = tree + offset;
    const DataRoom room(launch, tree, offset);
    for (std::uint32_t i = 0; i < params.geometryCount; ++i) {
        const auto geometry = launch.at<BVHGeometryRecord>(params.geometries)[i];
        eachControlPoint(launch, geometry, params.keyframeCount,
                         [&](std::uint64_t number, const BVHControlPoint& point) {
                             room.check((number + 1) * sizeof point);
                             writeAt(launch, points + number * sizeof point, point);
                         });
    }
}

TLQPackedMatrix columnsOf(const TLQPackedMatrix& rows) {
    TLQPackedMatrix columns;
    for (std::size_t i = 0; i < rows.size(); ++i) columns[i % 4 * 3 + i / 4] = rows[i];
    return columns;
}

void copyMotionTransforms(Launch& launch) {
    const auto params = launch.buffer<MotionTransformParams>(16)[0];
    const auto count =
        std::min<std::uint64_t>(valueAt<std::uint32_t>(launch, params.count), launch.grid.width);
    const auto tree = launch.buffer<std::uint8_t>(destinationSlot).address();
    const auto offset = launch.buffer<std::uint64_t>(11)[0];
    if (count != 0) DataRoom(launch, tree, offset).check(count * params.transformBytes);
    auto to = tree + offset;
    for (std::uint64_t i = 0; i < count; ++i, to += params.transformBytes) {
        const auto from = params.transforms + i * params.stride;
        if (params.isMatrix && params.rowMajor) {
            writeAt(launch, to, columnsOf(valueAt<TLQPackedMatrix>(launch, from)));
        } else {
            std::memcpy(launch.bytes(to, params.transformBytes),
                        launch.bytes(from, params.transformBytes), params.transformBytes);
        }
    }
}

// ---- Sums of all words up to each, in blocks

constexpr std::uint32_t wordsSlot = 9, blockSumsSlot = 10, wordCountSlot = 11;
constexpr std::uint32_t sumBlock = 4096;

void sumBlocks(Launch& launch, bool keepsTotals) {
    const auto words = launch.buffer<std::uint32_t>(wordsSlot);
    const auto count = launch.buffer<std::uint32_t>(wordCountSlot)[0];
    std::uint32_t sum = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        if (i % sumBlock == 0) sum = 0;
        sum = words[i] += sum;
        if (keepsTotals) launch.buffer<std::uint32_t>(blockSumsSlot)[i / sumBlock] = sum;
    }
}
void sumWords(Launch& launch) { sumBlocks(launch, false); }
void sumWordsOfBlocks(Launch& launch) { sumBlocks(launch, true); }

void addBlockSums(Launch& launch) {
    const auto words = launch.buffer<std::uint32_t>(wordsSlot);
    const auto count = launch.buffer<std::uint32_t>(wordCountSlot)[0];
    const auto sums = launch.buffer<std::uint32_t>(blockSumsSlot);
    for (std::uint32_t i = sumBlock; i < count; ++i) words[i] += sums[i / sumBlock - 1];
}

// ---- Exports

/// What tools read has layouts of its own, which nobody has told this host.
void refuseExport(Launch& launch) {
    launch.fault(0, "this host knows no generic layout for trees");
}

std::vector<BVHKernel> workingKernels() {
    return {
        {131, {0, 1, 2, 3}, countThreads},

        {69, {paramsSlot, structuresSlot}, buildOne},
        {70, {paramsSlot, structuresSlot}, buildOne},
        {71, {paramsSlot, structuresSlot}, buildOne},
        {72, {paramsSlot, structuresSlot}, buildGroup},
        {73, {paramsSlot, structuresSlot}, buildGroup},
        {74, {paramsSlot, structuresSlot}, buildGroup},
        {77, {paramsSlot, structuresSlot}, buildOne},
        {152, {0}, skipCuts},
        {60, {paramsSlot, structuresSlot}, buildWide},
        {23, {formatSlot}, skipLevels},
        {111, {formatSlot}, skipLevels},
        {27,
         {destinationSlot, formatSlot, paramsSlot, levelsSlot, structuresSlot},
         buildHardwareFormat},
        {114,
         {destinationSlot, formatSlot, paramsSlot, levelsSlot, structuresSlot},
         buildHardwareFormat},

        {96, {paramsSlot, structuresSlot}, refitOne},
        {116, {paramsSlot, 10, structuresSlot}, refitLevel},
        {115, {paramsSlot, structuresSlot}, refitLevelOfAll},

        {123, {copySlot}, copyOne},
        {124, {copySlot, 13, 14}, copyAll},
        {58, {copySlot}, prepareCompaction},
        {57, {copySlot}, copyCompacted},
        {59, {0}, writeCompactedSizes},

        {174, {serializeSlot}, countInstances},
        {177, {serializeSlot}, writeSerializedHeader},
        {122, {serializeSlot}, nameChildrenByPlace},
        {175, {0, 1}, writeSerializedSize},
        {176, {0, 1}, writeDeserializedSize},
        {178, {serializeSlot}, writeSerializationData},
        {55, {0, 1}, writeTraversalDepth},
        {121, {destinationSlot, copySlot, deserializeSlot, instanceCountSlot}, loadSerialized},
        {28, {destinationSlot, deserializeSlot, 17, 18}, connectChildren},

        {126, {copySlot}, copyStrided},
        {128, {destinationSlot, copySlot}, copyPrimitiveData},
        {127, {destinationSlot, 11, copySlot}, copyControlPoints},
        {56, {destinationSlot, 11, 16}, copyMotionTransforms},
        {179, {9, 11}, sumWords},
        {180, {9, 10, 11}, sumWordsOfBlocks},
        {181, {9, 10, 11}, addBlockSums},
    };
}

}  // namespace

std::span<const BVHKernel> bvhKernels() {
    static const auto kernels = [] {
        auto kernels = workingKernels();
        constexpr std::uint32_t firstExport = 30, lastExport = 41;
        for (auto number = firstExport; number <= lastExport; ++number) {
            kernels.push_back({number, {}, refuseExport});
        }
        return kernels;
    }();
    return kernels;
}

}  // namespace platform::gpu
