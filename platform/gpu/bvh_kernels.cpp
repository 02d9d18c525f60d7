/// **The rule for chains.** Most kernels do nothing here, but those for sums and copies really run,
/// and the scratch memory of a build lies partly in the new structure. So a tree is written behind
/// the last sum of its chain.
#include "platform/gpu/bvh_kernels.h"

#include <algorithm>

#include "driver/hardware/driver_slots.h"
#include "driver/hardware/program_key_words.h"
#include "platform/gpu/bvh_copies.h"
#include "platform/gpu/bvh_data.h"
#include "platform/gpu/bvh_memory.h"
#include "platform/gpu/bvh_scene.h"
#include "platform/gpu/bvh_scratch.h"
#include "platform/gpu/bvh_structure.h"
#include "platform/gpu/format.h"
#include "platform/tellan/tlq_ray_tracing.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

/// Launches whose size lies there have nothing to do.
void clearSizes(const Launch& launch, std::uint64_t address, std::uint64_t count) {
    // With a count of 0 the address is not looked at, so it may be anything.
    if (count)
        std::memset(launch.bytes(address, count * sizeof(BVHLaunchSize)), 0,
                    count * sizeof(BVHLaunchSize));
}

// Works out how many threads a later launch needs. 1000 elements at 64 for each thread make 16
// portions, and with 32 threads for each portion that is 512.
void countThreads(Launch& launch) {
    enum : std::uint32_t { count, threads, size, elementsPerThread };
    // The rule and the size that follows from it share one record, so this buffer is both read and
    // written.
    const auto& rule = launch.buffer<const BVHThreadCount>(size)[0];
    const auto at = launch.buffer<const std::uint32_t>(count).address();
    // The narrow count is widened to 64 bits here, so the sum below does not wrap at 32.
    const auto elements = rule.countBytes == 8 ? valueAt<std::uint64_t>(launch, at)
                                               : valueAt<std::uint32_t>(launch, at);
    const auto perThread = rule.hasElementsPerThread
                               ? launch.buffer<const std::uint32_t>(elementsPerThread)[0]
                               : rule.elementsPerThread;
    // The max keeps a rule with 0 elements per thread from dividing by zero.
    const auto needed = (elements + perThread - 1) / std::max(perThread, 1u) *  //
                        rule.threadsPerElement;
    // Just the width is written, and the other two numbers of the grid stay as they were. Too few
    // threads rise to the rule's minimum, and too many stop at the largest 32-bit number.
    launch.buffer<BVHThreadCount>(size)[0].size.grid[0] =
        std::uint32_t(std::clamp<std::uint64_t>(needed, rule.fewestThreads, ~0u));
}

/// Here one call does the work of all threads. On a real GPU each does no more than its part.
void needThreads(const Launch& launch, std::uint64_t elements, std::uint64_t perThread = 1) {
    // More threads than needed are fine. 10 threads with 4 elements each will do for 40 elements,
    // but not for 41.
    if (launch.threads() * perThread < elements) {
        launch.fault(launch.code, formatted("\"%s\" has too few threads for %llu elements",
                                            std::string(launch.name).c_str(), wide(elements)));
    }
}
// Goes by the width alone, and a last group that isn't full does not count.
std::uint64_t threadgroupsOf(const Launch& launch) {
    return launch.grid.width / launch.threadsPerThreadgroup.width;
}

// ---- Builds

constexpr std::uint32_t structuresSlot = ComputeSlot::accelerationStructures;
constexpr std::uint32_t paramsSlot = 7;

/// Instances that the GPU counts can be fewer than the record says.
std::uint32_t instanceCount(const Launch& launch, std::uint64_t address, std::uint32_t most) {
    // Address 0 means that nobody counted, and then `most` is the number itself. A count from the
    // GPU can lower it but not raise it.
    return address ? std::min(valueAt<std::uint32_t>(launch, address), most) : most;
}

/// Descriptors name their children by the list, or, written by the GPU, by index.
std::uint64_t childAddresses(const Launch& launch, std::uint64_t list) {
    // List 0 means the table of addresses that is bound to the launch. Kernels that get here
    // therefore need that slot too.
    return list ? list : launch.buffer<const std::uint64_t>(structuresSlot).address();
}

/// `leafBytes`: what the driver tells its kernels. It reserves some more behind each leaf.
void build(const Launch& launch, const BVHScene& scene, BVHStructurePlan plan,
           std::uint32_t leafBytes) {
    // The scene's leaves may be up to four bytes larger than the driver's number: told 60, it can
    // hold leaves of 64.
    constexpr std::uint32_t behindLeaf = 4;
    if (scene.leafBytes() > leafBytes + behindLeaf) {
        launch.fault(plan.destination.address, "the leaves of a tree lie too close together");
    }
    // The plan takes the driver's number and not the scene's, because refit compares the number in
    // a tree's header with those that the driver tells it.
    plan.toldLeafBytes = leafBytes;
    buildStructure(launch, scene, plan);
}

/// By them real programs pack triangles into nodes. In front stands where each table begins.
void needNodeTables(const Launch& launch, std::uint64_t tables, BVHVersion version) {
    // The first table begins right behind the offsets, so the first offset gives away how many
    // there are: 34 of them make 136 bytes, 28 make 112. Tables of another generation are caught
    // by that.
    const std::uint32_t count = generationOf(version) < 5 ? 34 : 28;
    if (valueAt<std::uint32_t>(launch, tables) != count * sizeof(std::uint32_t)) {
        launch.fault(tables, "these are not the tables that nodes are packed by");
    }
}

/// By the number that records have for the layouts of instances that rest.
constexpr std::uint64_t restingTypes[] = {TLQInstanceDescriptorTypeDefault,
                                          TLQInstanceDescriptorTypeIndirect,
                                          TLQInstanceDescriptorTypeUserID};

// What the small and the medium kernels share. Scratch memory is filled before the tree is built,
// since it can overlap the new structure and would overwrite it. Launch sizes are cleared so that
// the kernels behind this one in the chain run over nothing.
void buildFromLeaves(const Launch& launch, const BVHSmallBuildParams& params) {
    if (params.flags.get<BVHBuildFlags::QtbEnabled>()) {
        needNodeTables(launch, params.qtbTablesAddress, params.version);
    }
    fillScratch(launch, params);
    BVHStructurePlan plan{params.destination, params.structureId, params.version};
    std::unique_ptr<BVHScene> scene;
    if (params.primitiveStructure) {
        constexpr std::uint32_t pairs = 2, boxes = 4;
        plan.geometries = params.resourceBufferAddress;
        plan.geometryCount = params.geometryCount;
        plan.dataBytes = params.primitiveDataSize;
        // Whatever isn't boxes is built as triangles. Pairs are triangles as well, and the scene
        // learns of them through its last argument.
        const auto kind =
            params.primitiveKind == boxes ? BVHLeafKind::boxes : BVHLeafKind::triangles;
        // The 1 is the number of keyframes, for nothing moves in these builds.
        scene = primitiveScene(
            launch, {plan.geometries, plan.geometryCount, kind, 1, params.primitiveKind == pairs});
    } else {
        // The layout in the record is an index into restingTypes, so instances that move cannot
        // come this way.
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
    build(launch, *scene, plan, params.leafSize);
    clearSizes(launch, params.launchSizes.address, params.launchSizes.count);
}

// Unlike buildSmall it tests no width of numbers, as a single kernel leads here.
void buildMedium(Launch& launch) {
    buildFromLeaves(launch, launch.buffer<const BVHSmallBuildParams>(paramsSlot)[0]);
}

/// There is a kernel for each width of numbers.
void buildSmall(const Launch& launch, std::uint64_t address) {
    constexpr std::uint32_t widths = 3;
    const auto params = valueAt<BVHSmallBuildParams>(launch, address);
    // Tells which of the kernels is running, since several share this function.
    const auto kernel = BvhBuilderWord::fromRaw(launch.keyState).get<BvhBuilderWord::Kernel>();
    // Single and grouped kernels each come in three widths, one number apart. The remainder fits
    // both, as long as the grouped ones begin a multiple of three behind buildSmall.
    if (params.indexWidthClass != (kernel - BuilderKernels::buildSmall) % widths) {
        launch.fault(address, "a small build runs in a kernel that counts in other numbers");
    }
    buildFromLeaves(launch, params);
}
// Here the bound buffer is the record itself; in buildGroup it leads to a list of addresses of
// records.
void buildOne(Launch& launch) {
    buildSmall(launch, launch.buffer<const std::uint8_t>(paramsSlot).address());
}

/// One in each threadgroup.
void buildGroup(Launch& launch) {
    const auto group = launch.buffer<const BVHGroupedBuild>(paramsSlot)[0];
    // Groups beyond the list have nothing to build, and records beyond the groups are left alone,
    // as no thread would have come to them.
    const auto count = std::min<std::uint64_t>(threadgroupsOf(launch), group.count);
    for (std::uint64_t i = 0; i < count; ++i) {
        buildSmall(launch, launch.at<const std::uint64_t>(group.params)[i]);
    }
}

void setUpBuild(Launch& launch) {
    constexpr std::uint64_t bytes = 24;
    fillScratch(launch, launch.buffer<std::uint8_t>(1).address(), bytes);
}

/// `bytes`: what it keeps of each.
template <std::uint64_t bytes>
void prepareInstances(Launch& launch) {
    constexpr std::uint32_t instanceSlot = 6;
    // One thread has to be there for each instance that there can be, even if the GPU counts
    // fewer. With 24 bytes kept of each, 1000 instances fill 24000 bytes. bvhKernels chooses
    // between 24 and 56.
    const auto params = launch.buffer<const TopDownInstanceParams>(instanceSlot)[0];
    needThreads(launch, params.mostInstances);
    fillScratch(launch, params.prepared, bytes * params.mostInstances);
}

void pairTriangles(Launch& launch) {
    constexpr std::uint32_t pairingSlot = 5, countSlot = 6;
    const auto params = launch.buffer<const TrianglePairingParams>(pairingSlot)[0];
    const auto triangles = launch.buffer<const std::uint32_t>(countSlot)[0];
    // The share of a thread is that of its group divided among the group's threads: 256 triangles
    // in a group of 32 threads make 8 for each.
    needThreads(launch, triangles, params.trianglesPerGroup / launch.threadsPerThreadgroup.width);
    fillScratch(launch, params, triangles);
}

/// The cuts that follow have nothing to do.
void skipCuts(Launch& launch) {
    // Scratch memory is filled before the sizes are cleared, so that zeros are what remains if the
    // two should share memory.
    const auto bindings = launch.buffer<const GBVHBindings>(0)[0];
    fillScratch(launch, bindings);
    clearSizes(launch, bindings.passSizes.address, bindings.passSizes.count);
    clearSizes(launch, bindings.finalSizes.address, 1);
}

// The lowest bit is dropped before the comparison, so both kinds of a pair of numbers give the
// same answer.
bool isPaired(std::uint32_t kind) { return BVHLeafKind(kind & ~1u) == BVHLeafKind::trianglePairs; }
/// Leaves hold single triangles all the same.
BVHLeafKind kindWithoutMotion(std::uint32_t kind) {
    const auto resting = BVHLeafKind(kind & ~1u);
    return isPaired(kind) ? BVHLeafKind::triangles : resting;
}

// A template because WideBuildParams and HardwareFormatParams are different records that name
// these fields alike.
template <class Params>
void planMotion(BVHStructurePlan& plan, const Params& params) {
    plan.keyframes = params.keyframes;
    plan.startTime = params.startTime;
    plan.endTime = params.endTime;
    plan.startBorderMode = params.startBorderMode;
    plan.endBorderMode = params.endBorderMode;
}

// Builds from the first kernel of its chain, for primitives or resting instances. The order is
// that of buildFromLeaves: scratch memory, then the tree, then the sizes of launches that no
// longer have work.
void buildWide(Launch& launch) {
    // The record tells of work and not of instances, and each instance counts twice there: a
    // maxWork of 2000 allows 1000 instances.
    constexpr std::uint32_t workOfInstance = 2;
    const auto params = launch.buffer<const WideBuildParams>(paramsSlot)[0];
    fillScratch(launch, params);
    BVHStructurePlan plan{params.destination, params.structureId, params.version};
    std::unique_ptr<BVHScene> scene;
    // The version that the new tree will carry decides what it is built over, so header and
    // contents agree.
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
    build(launch, *scene, plan, params.leafBytes);
    clearSizes(launch, params.launchSizes.address, params.launchSizes.count);
}

constexpr std::uint32_t settingsSlot = 1, formatSlot = 6, destinationSlot = 5, levelsSlot = 8;
// Used twice: skipLevels clears so many bytes, and buildHardwareFormat reserves as many in a tree
// that can be refitted. The two must stay the same.
constexpr std::uint64_t refitHeaderBytes = 272;

/// Nobody counts leaves, and there is no order for refits. Sums go over as many nodes as there can
/// be.
void skipLevels(Launch& launch) {
    // Eight counters of 32 bits, of which the last is set again below. The order matters, as
    // clearing them later would undo it.
    constexpr std::uint64_t counterBytes = 32;
    constexpr std::uint32_t ofNodes = 7;
    const auto params = launch.buffer<const HardwareFormatParams>(formatSlot)[0];
    std::memset(launch.bytes(params.counters, counterBytes), 0, counterBytes);
    // The largest possible number stands in for a real count, so the sums that follow cover any
    // number of nodes.
    launch.at<std::uint32_t>(params.counters)[ofNodes] =
        launch.buffer<const GBVHSettings>(settingsSlot)[0].maxInnerNodes;
    // Address 0 means that the tree keeps no such header.
    if (params.refitHeader) {
        std::memset(launch.bytes(params.refitHeader, refitHeaderBytes), 0, refitHeaderBytes);
    }
}

/// How instances are described, for those that move.
std::uint64_t movingType(std::uint8_t instanceLeaf) {
    constexpr std::uint8_t firstIndirect = 6;
    // Codes from 6 on are indirect. This goes by the leaf's code, as records for motion have no
    // layout to look up in restingTypes.
    return instanceLeaf >= firstIndirect ? TLQInstanceDescriptorTypeIndirectMotion
                                         : TLQInstanceDescriptorTypeMotion;
}

// Runs once for each level of a tree but builds in the last one. Before that, sums of the chain
// may still write to memory that the new structure shares.
void buildHardwareFormat(Launch& launch) {
    constexpr std::uint64_t matrixBytes = 48, componentBytes = 64;
    const auto level = launch.buffer<const std::uint32_t>(paramsSlot)[0];
    // With 4 levels, the launches for 0, 1 and 2 return here and that for 3 builds.
    if (level + 1 != launch.buffer<const std::uint32_t>(levelsSlot)[0]) return;
    const auto params = valueAt<HardwareFormatParams>(
        launch, launch.buffer<const std::uint8_t>(formatSlot).address());
    BVHStructurePlan plan{
        {launch.buffer<const std::uint8_t>(destinationSlot).address(), params.destinationBytes},
        params.structureId,
        params.version};
    // The room is planned only on demand, and it is as large as what skipLevels clears.
    if (params.refittable) plan.refitBytes = refitHeaderBytes;
    planMotion(plan, params);
    if (params.version.template get<BVHVersion::Instances>()) {
        // Counters in the record itself are for the work, not for the number of instances.
        const auto counter = params.instanceCounters[1];
        const auto record = launch.buffer<const std::uint8_t>(formatSlot).address();
        // A counter inside the record is not one of instances. The difference is unsigned, so an
        // address below the record wraps and counts as outside. That is also so for 0, which
        // instanceCount then takes as no counter.
        const bool isCountedByGPU = counter - record >= sizeof params;
        const auto count =
            instanceCount(launch, isCountedByGPU ? counter : 0, params.instanceCount);
        // Widened before the multiplication, which could overflow 32 bits. A matrix takes 48
        // bytes, twelve floats; type 1 takes 64.
        plan.motionTransformBytes =
            std::uint64_t(params.transformCount) *
            (params.motionTransformType == 1 ? componentBytes : matrixBytes);
        build(launch,
              *instanceScene(launch, {params.instanceDescriptors, params.instanceDescriptorStride,
                                      movingType(params.instanceLeaf), count, params.childIndices,
                                      childAddresses(launch, params.childAddresses),
                                      params.instanceMaskBits, bool(params.rowMajorTransforms),
                                      generationOf(params.version), params.motionTransforms,
                                      params.motionTransformStride, params.motionTransformType}),
              plan, params.leafBytes);
        return;
    }
    plan.geometries = params.geometries;
    plan.geometryCount = params.geometryCount;
    plan.dataBytes = params.primitiveDataSize;
    // The record gives bytes, and the plan wants points.
    plan.controlPointCount = std::uint32_t(params.controlPointBytes / sizeof(BVHControlPoint));
    build(launch,
          *primitiveScene(
              launch, {params.geometries, params.geometryCount, kindWithoutMotion(params.leafKind),
                       params.keyframes, isPaired(params.leafKind)}),
          plan, params.leafBytes);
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
    // A code that matches no type is handled as type 0.
    return 0;
}

// Updates a tree where it lies, from its header and the driver's record. The code of its leaves
// decides between primitives and instances: all codes below the first one of instances mean
// primitives.
void refit(const Launch& launch, const RefitParams& params) {
    const auto target = params.target.address;
    const auto header = valueAt<BVHHeader>(launch, target);
    // A tree with 0 there is not tested. Otherwise the driver's record may name two sizes, and one
    // of them has to be the size that the tree was built with.
    if (header.toldLeafBytes != 0 && header.toldLeafBytes != params.leafBytes &&
        header.toldLeafBytes != params.secondLeafBytes) {
        launch.fault(target, "a refit looks for the leaves of a tree where there are none");
    }
    if (params.qtbEnabled) needNodeTables(launch, params.qtbTables, header.version);
    if (params.leafCode < bvhInstanceLeafCodes[0]) {  // also without geometries
        // Without new vertex data there is nothing to do for primitives, and the tree stays as it
        // is.
        if (!params.refitsVertexData) return;
        PrimitiveInputs inputs{params.geometries};
        inputs.keyframes = params.keyframes;
        inputs.keepsHits = !params.updatesOpacity;
        return refitPrimitives(launch, inputs, target);
    }
    const auto type = typeOfCode(params.leafCode);
    InstanceInputs inputs{params.instanceDescriptors, params.instanceDescriptorStride, type};
    // A refit's record has no list of children, so the table bound to the launch is used.
    inputs.childAddresses = childAddresses(launch, 0);
    inputs.maskBits = params.instanceMaskBits;
    inputs.rowMajor = params.rowMajorTransforms;
    // Becomes 1 if the code differs from the table's entry for its type, which for types that move
    // is the lowest bit that typeOfCode ignored.
    inputs.motionTransformType = params.leafCode != bvhInstanceLeafCodes[type];
    inputs.keepsChildren = type < TLQInstanceDescriptorTypeIndirect;
    refitInstances(launch, inputs, target);
}

void refitOne(Launch& launch) { refit(launch, launch.buffer<const RefitParams>(paramsSlot)[0]); }

/// All is done at once, and launches for nodes and blocks have nothing to do.
void refitGrown(Launch& launch) {
    constexpr std::uint32_t sizesSlot = 9, sizes = 3;
    // One launch size each for three launches that would follow. They are cleared first, and then
    // the whole refit happens here.
    clearSizes(launch, launch.buffer<const std::uint8_t>(sizesSlot).address(), sizes);
    refitOne(launch);
}

// Each record holds the address of a launch size for one level. All of them are cleared, as the
// refit itself is done in another kernel.
void skipLevelsOfRefit(Launch& launch) {
    const auto count = launch.buffer<const std::uint32_t>(1)[0];
    const auto levels = launch.buffer<const RefitLevelSetup>(2);
    for (std::uint32_t i = 0; i < count; ++i) clearSizes(launch, levels[i].size, 1);
}
void skipLevelOfAll(Launch& launch) {
    const auto params = launch.buffer<const CoalescedRefitParams>(paramsSlot)[0];
    fillScratch(launch, params.scratch, params.scratchCount * sizeof(std::uint32_t));
}

/// The root comes last, and there all is done.
void refitLevel(Launch& launch) {
    constexpr std::uint32_t levelSlot = 10;
    if (launch.buffer<const std::uint32_t>(levelSlot)[0] == 0) refitOne(launch);
}
void refitLevelOfAll(Launch& launch) {
    const auto params = launch.buffer<const CoalescedRefitParams>(paramsSlot)[0];
    // The level is part of the loop's condition: at any level but 0 the loop ends before its first
    // round.
    for (std::uint32_t i = 0; params.level == 0 && i < params.count; ++i) {
        const auto address = launch.at<const std::uint64_t>(params.refits)[i];
        refit(launch, valueAt<RefitParams>(launch, address));
    }
}

// ---- Copies

constexpr std::uint32_t copySlot = 12;

// What the threads of the launch could have copied limits the source: 1000 threads with 16 bytes
// each reach 16000. If the tree is larger than that, copyStructure reports it, so a launch that is
// too small doesn't go unnoticed.
void copyOne(Launch& launch) {
    constexpr std::uint32_t bytesSlot = 16;
    // A copy of the record, because its count is lowered below and the driver's own must not
    // change.
    auto copy = launch.buffer<const CopyParams>(copySlot)[0];
    const auto bytes = launch.threads() * launch.buffer<const std::uint32_t>(bytesSlot)[0];
    copy.source.count = std::min(copy.source.count, bytes);
    copyStructure(launch, copy);
}

/// Each threadgroup copies a block of the structure that it falls to.
void copyAll(Launch& launch) {
    constexpr std::uint32_t bytesSlot = 9, firstBlocksSlot = 13, countSlot = 14;
    const auto firstBlocks = launch.buffer<const std::uint32_t>(firstBlocksSlot);
    const auto count = launch.buffer<const std::uint32_t>(countSlot)[0];
    const auto blockBytes =
        launch.threadsPerThreadgroup.width * launch.buffer<const std::uint32_t>(bytesSlot)[0];
    for (std::uint32_t i = 0; i < count; ++i) {
        auto copy = launch.buffer<const CopyParams>(copySlot)[i];
        // A structure's blocks end where those of the next begin, and the last one has all groups
        // that remain. With first blocks 0 and 5 and 12 groups, the two structures have 5 and 7.
        const auto end = i + 1 < count ? firstBlocks[i + 1] : threadgroupsOf(launch);
        // As in copyOne, too few blocks make the source shorter than the tree, and copyStructure
        // reports it.
        copy.source.count = std::min(copy.source.count, (end - firstBlocks[i]) * blockBytes);
        copyStructure(launch, copy);
    }
}

/// There are no gaps in a tree that could be left out.
void prepareCompaction(Launch& launch) {
    // One group of one thread, since copyCompacted does everything in a single call. A size of 0
    // would skip the copy.
    launch.buffer<CopyAndCompactParams>(copySlot)[0].copySize = {{1, 1, 1}, {1, 1, 1}};
}

void copyCompacted(Launch& launch) {
    copyStructure(launch, launch.buffer<const CopyAndCompactParams>(copySlot)[0].copy);
}

void writeCompactedSizes(Launch& launch) {
    const auto records = launch.buffer<const std::uint64_t>(0);
    // One record for each threadgroup, and the buffer holds addresses of records.
    for (std::uint64_t i = 0; i < threadgroupsOf(launch); ++i) {
        const auto params = valueAt<CompactedSizeParams>(launch, records[i]);
        const auto size = valueAt<BVHHeader>(launch, params.structure.address).usedSize;
        // Copies the first bytes of the number, which are its low ones on a little-endian host. A
        // width of 4 thus keeps the lower half; it must not exceed the size of the number.
        std::memcpy(launch.bytes(params.destination, params.width), &size, params.width);
    }
}

// ---- Serialized structures

constexpr std::uint32_t serializeSlot = 21;

void countInstances(Launch& launch) {
    // A reference and not a copy, for the answer goes into the driver's record.
    auto& params = launch.buffer<SerializeParams>(serializeSlot)[0];
    params.instanceCount = std::uint32_t(instancesOf(valueAt<BVHHeader>(launch, params.structure)));
}

// The function of bvh_copies.h has the same name and is hidden by this one. It is found all the
// same, through the namespace of its first argument; that holds for the other kernels here that
// share a name with what they call.
void writeSerializedHeader(Launch& launch) {
    writeSerializedHeader(launch, launch.buffer<const SerializeParams>(serializeSlot)[0]);
}

void nameChildrenByPlace(Launch& launch) {
    const auto params = launch.buffer<const SerializeParams>(serializeSlot)[0];
    const auto places = launch.at<const std::uint32_t>(params.places);
    // The number of threads is measured by the source tree, while the names are changed in the
    // copy behind the serialized header. That copy must be there already.
    needThreads(launch, instancesOf(valueAt<BVHHeader>(launch, params.structure)));
    nameChildrenByPlace(launch, params.destination + sizeof(SerializedHeader),
                        [&](std::uint32_t index) { return places[index]; });
}

void writeSerializedSize(Launch& launch) {
    // The bound buffer does not begin at the header but at its version field, so the offset of the
    // version is taken off. Were the version at 16 and the size at 40, it would lie 24 bytes
    // behind the binding.
    constexpr auto usedSize = offsetof(BVHHeader, usedSize) - offsetof(BVHHeader, version);
    const auto structure = launch.buffer<const std::uint8_t>(0).address();
    writeAt(launch, launch.buffer<const std::uint8_t>(1).address(),
            valueAt<std::uint64_t>(launch, structure + usedSize) + sizeof(SerializedHeader));
}

void writeDeserializedSize(Launch& launch) {
    const auto serialized = launch.buffer<const std::uint8_t>(0).address();
    // Believes what the serialized header says; the tree behind it is not looked at before
    // loadSerialized.
    writeAt(launch, launch.buffer<const std::uint8_t>(1).address(),
            valueAt<SerializedHeader>(launch, serialized).structureSize);
}

void writeSerializationData(Launch& launch) {
    const auto params = launch.buffer<const SerializeParams>(serializeSlot)[0];
    writeAt(launch, params.destination, BVHSerializationData{params.chip, params.format});
}

void writeTraversalDepth(Launch& launch) {
    // Unlike in writeSerializedSize, the buffer begins at the tree's header. The answer is as wide
    // as the field.
    writeAt(launch, launch.buffer<const std::uint8_t>(1).address(),
            valueAt<BVHHeader>(launch, launch.buffer<const std::uint8_t>(0).address()).depth);
}

constexpr std::uint32_t deserializeSlot = 15, instanceCountSlot = 19;

void loadSerialized(Launch& launch) {
    auto params = launch.buffer<const DeserializeParams>(deserializeSlot)[0];
    // Lowered in a local copy. If the tree needs more bytes than there are threads, loadSerialized
    // refuses it.
    params.serializedBytes = std::min(params.serializedBytes, launch.threads());  // one for each
    launch.buffer<std::uint32_t>(instanceCountSlot)[0] =
        loadSerialized(launch, launch.buffer<const std::uint8_t>(copySlot).address(),
                       launch.buffer<const std::uint8_t>(destinationSlot).address(), params);
}

void connectChildren(Launch& launch) {
    constexpr std::uint32_t indicesSlot = 17, addressesSlot = 18;
    const auto tree = launch.buffer<const std::uint8_t>(destinationSlot).address();
    // Goes by the header of the loaded tree, so loadSerialized must have run before.
    needThreads(launch, instancesOf(valueAt<BVHHeader>(launch, tree)));
    connectChildren(launch, tree,
                    {launch.buffer<const std::uint32_t>(indicesSlot).address(),
                     launch.buffer<const std::uint64_t>(addressesSlot).address(),
                     launch.buffer<const DeserializeParams>(deserializeSlot)[0].childCount});
}

// ---- Data of the application

void copyStrided(Launch& launch) {
    // The record holds mostly addresses: sizes, strides, offsets and the count are themselves in
    // memory and are read when the launch runs. Offsets and the count have 64 bits, the size of an
    // element and strides have 32.
    const auto params = launch.buffer<const StridedCopyParams>(copySlot)[0];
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
    needThreads(launch, count, params.elementsPerThread);
    // Elements of 0 bytes leave nothing to copy, so no address is resolved for them. The number of
    // threads has been tested before.
    if (size == 0) return;
    for (std::uint64_t i = 0; i < count; ++i) {
        std::memcpy(launch.bytes(to + i * word(params.destinationStride), size),
                    launch.bytes<const std::uint8_t>(from + i * word(params.sourceStride), size),
                    size);
    }
}

// Each geometry has a threadgroup of its own, so the number of groups is also the number of
// records.
void copyPrimitiveData(Launch& launch) {
    copyPrimitiveData(launch, launch.buffer<const std::uint8_t>(destinationSlot).address(),
                      launch.buffer<const BVHGeometryRecord>(copySlot).address(),
                      threadgroupsOf(launch));
}

constexpr std::uint32_t offsetSlot = 11;

void copyControlPoints(Launch& launch) {
    const auto params = launch.buffer<const ControlPointParams>(copySlot)[0];
    // Every keyframe has all points, and the product is formed in 64 bits because 32 could
    // overflow.
    needThreads(launch, std::uint64_t(params.controlPointCount) * params.keyframeCount);
    copyControlPoints(launch, launch.buffer<const std::uint8_t>(destinationSlot).address(),
                      launch.buffer<const std::uint64_t>(offsetSlot)[0], params);
}

// The width of the grid limits the transforms, one for each thread, in case the count in memory is
// larger.
void copyMotionTransforms(Launch& launch) {
    constexpr std::uint32_t transformsSlot = 16;
    copyMotionTransforms(launch, launch.buffer<const std::uint8_t>(destinationSlot).address(),
                         launch.buffer<const std::uint64_t>(offsetSlot)[0],
                         launch.buffer<const MotionTransformParams>(transformsSlot)[0],
                         launch.grid.width);
}

// ---- Sums of all words up to each, in blocks

constexpr std::uint32_t wordsSlot = 9, blockSumsSlot = 10, wordCountSlot = 11;
// All three kernels for sums must agree on this, since addBlockSums finds a word's total by its
// block.
constexpr std::uint32_t sumBlock = 4096;

// Replaces each word by the sum of its block up to and including it: 3, 1, 2 becomes 3, 4, 6. With
// 5000 words of 1, word 4095 becomes 4096, word 4096 starts again at 1, and the last one becomes
// 904.
void sumBlocks(Launch& launch, bool keepsTotals) {
    const auto words = launch.buffer<std::uint32_t>(wordsSlot);
    const auto count = launch.buffer<const std::uint32_t>(wordCountSlot)[0];
    std::uint32_t sum = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        if (i % sumBlock == 0) sum = 0;
        sum = words[i] += sum;
        // Written again for each word, so what stays is the sum of the block's last one, also when
        // the last block isn't full. The 5000 words above leave 4096 and 904.
        if (keepsTotals) launch.buffer<std::uint32_t>(blockSumsSlot)[i / sumBlock] = sum;
    }
}
void sumWords(Launch& launch) { sumBlocks(launch, false); }
void sumWordsOfBlocks(Launch& launch) { sumBlocks(launch, true); }

// Completes the sums across blocks. The totals must themselves have been summed before: 4096 and
// 904 become 4096 and 5000. The last of 5000 words then gets 4096 added to its 904.
void addBlockSums(Launch& launch) {
    const auto words = launch.buffer<std::uint32_t>(wordsSlot);
    const auto count = launch.buffer<const std::uint32_t>(wordCountSlot)[0];
    const auto sums = launch.buffer<const std::uint32_t>(blockSumsSlot);
    // Starts with the second block, as nothing lies before the first; so the index of the total is
    // never below 0.
    for (std::uint32_t i = sumBlock; i < count; ++i) words[i] += sums[i / sumBlock - 1];
}

// ---- Exports

/// What tools read has layouts of its own, which nobody has told this host.
void refuseExport(Launch& launch) {
    launch.fault(0, "this host knows no generic layout for trees");
}

// Ties numbers of kernels to their buffer slots and to the functions that do their work. Whoever
// lets a function read another slot has to keep its row in step. Several numbers can share a
// function, which then finds its differences in the record or in the key.
std::vector<BVHKernel> workingKernels() {
    using K = BuilderKernels;
    return {
        {K::countThreads, {0, 1, 2, 3}, countThreads},

        {K::setUpBuild, {1}, setUpBuild},
        {K::pairFewTriangles, {5, 6}, pairTriangles},
        {K::pairManyTriangles, {5, 6}, pairTriangles},

        {K::buildSmall, {paramsSlot, structuresSlot}, buildOne},
        {K::buildSmall + 1, {paramsSlot, structuresSlot}, buildOne},
        {K::buildSmall + 2, {paramsSlot, structuresSlot}, buildOne},
        {K::buildSmallGroup, {paramsSlot, structuresSlot}, buildGroup},
        {K::buildSmallGroup + 1, {paramsSlot, structuresSlot}, buildGroup},
        {K::buildSmallGroup + 2, {paramsSlot, structuresSlot}, buildGroup},
        {K::beginMediumBuild, {paramsSlot, structuresSlot}, buildMedium},
        {K::clearNodes, {0}, skipCuts},
        {K::beginWideBuild, {paramsSlot, structuresSlot}, buildWide},
        {K::beginOutput, {settingsSlot, formatSlot}, skipLevels},
        {K::beginOutputInMotion, {settingsSlot, formatSlot}, skipLevels},
        {K::endOutputLevel,
         {destinationSlot, formatSlot, paramsSlot, levelsSlot, structuresSlot},
         buildHardwareFormat},
        {K::endOutputLevelInMotion,
         {destinationSlot, formatSlot, paramsSlot, levelsSlot, structuresSlot},
         buildHardwareFormat},

        {K::measureRefit, {paramsSlot, 9, structuresSlot}, refitGrown},
        {K::measureLevels, {1, 2}, skipLevelsOfRefit},
        {K::measureLevelOfAll, {paramsSlot}, skipLevelOfAll},
        {K::refitWideLevel, {paramsSlot, 10, structuresSlot}, refitLevel},
        {K::refitWideLevelOfAll, {paramsSlot, structuresSlot}, refitLevelOfAll},

        {K::copyStructure, {copySlot, 16}, copyOne},
        {K::copyStructures, {9, copySlot, 13, 14}, copyAll},
        {K::prepareCompaction, {copySlot}, prepareCompaction},
        {K::copyCompacted, {copySlot}, copyCompacted},
        {K::writeCompactedSizes, {0}, writeCompactedSizes},

        {K::countInstances, {serializeSlot}, countInstances},
        {K::writeSerializedHeader, {serializeSlot}, writeSerializedHeader},
        {K::nameChildren, {serializeSlot}, nameChildrenByPlace},
        {K::writeSerializedSize, {0, 1}, writeSerializedSize},
        {K::writeDeserializedSize, {0, 1}, writeDeserializedSize},
        {K::writeSerializationData, {serializeSlot}, writeSerializationData},
        {K::writeTraversalDepth, {0, 1}, writeTraversalDepth},
        {K::loadSerialized,
         {destinationSlot, copySlot, deserializeSlot, instanceCountSlot},
         loadSerialized},
        {K::connectChildren, {destinationSlot, deserializeSlot, 17, 18}, connectChildren},

        {K::copyStrided, {copySlot}, copyStrided},
        {K::copyPrimitiveData, {destinationSlot, copySlot}, copyPrimitiveData},
        {K::copyControlPoints, {destinationSlot, offsetSlot, copySlot}, copyControlPoints},
        {K::copyMotionTransforms, {destinationSlot, offsetSlot, 16}, copyMotionTransforms},
        {K::sumWords, {9, 11}, sumWords},
        {K::sumWordsOfBlocks, {9, 10, 11}, sumWordsOfBlocks},
        {K::addBlockSums, {9, 10, 11}, addBlockSums},
    };
}

}  // namespace

// The list is made at the first call and not changed again, so the span stays valid for as long as
// the program runs.
std::span<const BVHKernel> bvhKernels() {
    static const auto kernels = [] {
        auto kernels = workingKernels();
        // Exports get rows of their own so that they fault, instead of passing for kernels that
        // have nothing to do. The end is not included.
        for (std::uint32_t number = BuilderKernels::beginExport;
             number < BuilderKernels::endOfExports; ++number) {
            kernels.push_back({number, {}, refuseExport});
        }
        for (std::uint32_t number = BuilderKernels::prepareInstances;
             number < BuilderKernels::endOfInstances; ++number) {
            // Numbers from prepareMovingInstances on keep 56 bytes of each instance, those before
            // it 24. The size is a template argument because a row holds a plain function without
            // further data.
            const bool isMoving = number >= BuilderKernels::prepareMovingInstances;
            kernels.push_back(
                {number, {6}, isMoving ? prepareInstances<56> : prepareInstances<24>});
        }
        return kernels;
    }();
    return kernels;
}

}  // namespace platform::gpu
