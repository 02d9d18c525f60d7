/// What the driver tells the kernels that build trees for the GPU's own traversal and look after
/// them. The tree itself is in `bvh_records.h`. Kernels find these records in slots of theirs.
#pragma once

#include <cstddef>
#include <cstdint>

#include "driver/hardware/bvh_records.h"

namespace Zarn {

/// An array in scratch memory, or a single value. The count is in elements unless it says bytes.
struct Counted {
    std::uint64_t address = 0, count = 0;
};

/// Kernels by their number, see `BvhBuilderWord`. Those named here do all the work on this host;
/// the driver launches many more between them.
struct BuilderKernels {
    enum : std::uint32_t {
        countThreads = 131,  ///< for a launch whose size lies in memory

        // What later kernels find in scratch memory; of instances, one for each of their kinds.
        prepareInstances = 16,
        prepareMovingInstances = 19,
        endOfInstances = 23,
        setUpBuild = 129,
        pairFewTriangles = 137,
        pairManyTriangles = 138,

        // Three of each, by how widely they count.
        buildSmall = 69,
        buildSmallGroup = 72,

        beginMediumBuild = 77,
        clearNodes = 152,
        beginWideBuild = 60,
        beginOutput = 23,
        endOutputLevel = 27,
        beginOutputInMotion = 111,
        endOutputLevelInMotion = 114,

        measureRefit = 96,
        measureLevels = 132,
        measureLevelOfAll = 101,
        refitWideLevel = 116,
        refitWideLevelOfAll = 115,  ///< of all trees that are refitted at once

        copyStructure = 123,
        copyStructures = 124,
        prepareCompaction = 58,
        copyCompacted = 57,
        writeCompactedSizes = 59,

        countInstances = 174,
        writeSerializedHeader = 177,
        nameChildren = 122,
        writeSerializedSize = 175,
        writeDeserializedSize = 176,
        writeSerializationData = 178,
        writeTraversalDepth = 55,
        loadSerialized = 121,
        connectChildren = 28,

        copyStrided = 126,
        copyPrimitiveData = 128,
        copyControlPoints = 127,
        copyMotionTransforms = 56,
        sumWords = 179,
        sumWordsOfBlocks = 180,
        addBlockSums = 181,

        // One of each for every layout that tools read.
        beginExport = 30,
        writeExportSizes = 36,
        endOfExports = 42,
    };
};

// ---- Geometry
/// One for each geometry, in the order of the application's descriptor.
struct BVHGeometryRecord {
    std::uint64_t vertices{};  ///< of motion: of a slot for each keyframe
    std::uint64_t boxes{};     ///< the same; of instances: what was prepared of them
    std::uint64_t controlPoints{};
    std::uint64_t radii{};
    std::uint64_t indices{};
    std::uint64_t savedIndices{};
    std::uint64_t transform{};
    std::uint32_t vertexStride{};
    std::uint32_t boxStride{};
    std::uint16_t vertexFormat{};
    std::uint8_t rowMajorTransform{};
    std::uint8_t indexWidths{};  ///< in bytes: the high half; the low half before pairing
    std::uint32_t controlPointStride{};
    std::uint32_t radiusStride{};
    std::uint32_t controlPointFormat{};
    std::uint8_t radiusFormat{};
    std::uint8_t curveBasis{};
    std::uint8_t curveType{};
    std::uint8_t curveEndCaps{};
    std::uint32_t firstControlPoint{};
    std::uint32_t segmentControlPointCount{};
    std::uint32_t primitiveCount{};
    std::uint32_t intersectionFunctionTableOffset{};
    std::uint32_t flags{};       ///< 1: opaque, 2: in motion
    std::uint32_t dataStride{};  ///< of the tree's copy of the application's data
    std::uint32_t firstPrimitive{};
    std::uint64_t data{};
    std::uint64_t dataOffset{};  ///< in the tree's copy
    std::uint32_t sourceDataStride{};
    std::uint32_t dataElementSize{};
    std::uint32_t controlPointCount{};
    std::uint8_t gap08C[4]{};
};
static_assert(sizeof(BVHGeometryRecord) == 144);
static_assert(offsetof(BVHGeometryRecord, indices) == 0x20);
static_assert(offsetof(BVHGeometryRecord, transform) == 0x30);
static_assert(offsetof(BVHGeometryRecord, indexWidths) == 0x43);
static_assert(offsetof(BVHGeometryRecord, primitiveCount) == 0x5C);
static_assert(offsetof(BVHGeometryRecord, data) == 0x70);
static_assert(offsetof(BVHGeometryRecord, controlPointCount) == 0x88);

/// Of one keyframe, behind all records.
struct BVHKeyframeSlot {
    std::uint64_t address = 0, unused = 0;
};

// ---- Builds from the leaves up
struct BVHBuildFlags : Word<BVHBuildFlags, std::uint16_t> {
    struct QtbEnabled : Flag<0> {};
    struct QtbLeaves : Flag<1> {};
    struct SimpleSubtreeDivision : Flag<2> {};
    struct BinnedSAH : Flag<3> {};
    struct SortLeaves : Flag<4> {};
    struct RowMajorTransforms : Flag<5> {};
    struct Refittable : Flag<6> {};
    struct FastBuild : Flag<7> {};
    struct MediumCompaction : Flag<8> {};
    struct ExtendedLimitsLayout : Flag<9> {};
    struct LoadBVH2 : Flag<10> {};
    struct MultipleLeafsPerBox : Flag<11> {};
    struct NonIndexedFallback : Flag<12> {};
    struct DynamicMaxDepth : Flag<13> {};
    struct ForceFallback : Flag<14> {};
    using Fields = FieldList<QtbEnabled, QtbLeaves, SimpleSubtreeDivision, BinnedSAH, SortLeaves,
                             RowMajorTransforms, Refittable, FastBuild, MediumCompaction,
                             ExtendedLimitsLayout, LoadBVH2, MultipleLeafsPerBox,
                             NonIndexedFallback, DynamicMaxDepth, ForceFallback>;
};

/// Of small and medium builds; the arrays in scratch memory from `nodes` on are mostly the
/// latter's.
struct BVHSmallBuildParams {
    std::uint64_t structureId{};
    std::uint64_t primitiveDataSize{};
    BVHVersion version{};
    std::uint32_t primitiveCount{};
    std::uint32_t maxInnerNodeCount{};
    std::uint32_t qtbNodeBudget{};
    std::uint8_t gap020[8]{};
    std::uint32_t geometryCount{};  ///< 0 for instances
    std::uint8_t gap02C[4]{};
    std::uint16_t leafSize{};
    std::uint16_t threadgroupMemoryLength{};
    std::uint16_t searchRadius{};
    std::uint8_t gap036[2]{};
    std::uint32_t primitiveKind{};
    std::uint32_t primitiveStructure{};
    std::uint8_t scratchLayoutCode{};
    std::uint8_t batchIterationCount{};
    std::uint8_t leafSortingMode{};
    std::uint8_t builderKind{};
    std::uint32_t earlyOutStage{};
    std::uint8_t primLeafEncodingMode{};
    std::uint8_t gap049[3]{};
    std::uint32_t indexWidthClass{};
    std::uint32_t indexWidthBytes{};
    std::uint8_t gap054[4]{};
    std::uint64_t resourceBufferAddress{};
    Counted pairCounts{};           ///< bytes
    Counted pairScratch{};          ///< bytes
    Counted pairGeometryScratch{};  ///< bytes
    std::uint64_t qtbTablesAddress{};
    BVHBuildFlags flags{};
    std::uint8_t gap09A[2]{};
    std::uint8_t fastBuildReduction{};
    std::uint8_t vertexDeduplication{};
    std::uint8_t multiThreadgroupCommitSplit{};
    std::uint8_t gap09F[5]{};
    std::uint8_t compactionMetadata{};
    std::uint8_t geometryIndexInMortonCode{};
    std::uint8_t radixSort64Bits{};
    std::uint8_t matchLeafHeaders{};
    std::uint8_t gap0A8[8]{};
    std::uint8_t qtbEncoding{};
    std::uint8_t gap0B1[3]{};
    float sahLeafCost[3]{};
    std::uint64_t instanceDescriptorAddress{};
    std::uint64_t instanceIndicesAddress{};
    std::uint64_t instanceStructuresAddress{};
    std::uint32_t instanceDescriptorStride{};
    std::uint32_t instanceMaskBits{};
    std::uint64_t instanceCountAddress{};
    std::uint32_t instanceDescriptorLayout{};
    std::uint8_t gap0EC[4]{};
    Counted destination{};  ///< bytes
    Counted nodes{};
    Counted counters{};
    std::uint8_t gap120[56]{};
    std::uint32_t partitionCount{};
    std::uint8_t gap15C[36]{};
    Counted references{};
    Counted binnedNodes{};
    Counted bins{};
    std::uint8_t gap1B0[2]{};
    std::uint16_t minPrimitivesPerInnerNode{};
    std::uint8_t gap1B4[132]{};
    Counted partitionTree{};
    Counted blockCounts{};
    Counted blocks{};
    std::uint8_t gap268[12]{};
    std::uint16_t partitionSize{};
    std::uint16_t leavesPerPartition{};
    Counted blockBins{};
    Counted launchSizes{};
    Counted partitionOrder{};
    std::uint8_t gap2A8[8]{};
    Counted sortedReferences{};
    Counted partitionReferences{};
    Counted sortKeys{};
    Counted sortedKeys{};
    Counted digitCounts{};
    Counted digitSums{};
    Counted partitions{};
    Counted partitionRoots{};
    Counted partitionBoxes{};
    std::uint8_t gap340[32]{};
    Counted partitionSizes{};
};
static_assert(sizeof(BVHSmallBuildParams) == 880);
static_assert(offsetof(BVHSmallBuildParams, leafSize) == 0x30);
static_assert(offsetof(BVHSmallBuildParams, resourceBufferAddress) == 0x58);
static_assert(offsetof(BVHSmallBuildParams, flags) == 0x98);
static_assert(offsetof(BVHSmallBuildParams, instanceDescriptorAddress) == 0xC0);
static_assert(offsetof(BVHSmallBuildParams, destination) == 0xF0);
static_assert(offsetof(BVHSmallBuildParams, launchSizes) == 0x288);
static_assert(offsetof(BVHSmallBuildParams, partitions) == 0x310);

/// The one partition of a small build.
struct BVHPartitionRecord {
    std::uint8_t gap000[16]{};
    std::uint16_t primitiveCount{};
    std::uint8_t gap012[2]{};
    std::uint16_t unit{};
    std::uint8_t gap016[6]{};
    std::uint32_t maxInnerNodeCount{};
    std::uint32_t qtbNodeBudget{};
    std::uint8_t gap024[12]{};
    Counted destination{};  ///< bytes
    Counted candidates{};
    Counted nodes{};
    Counted wideNodes{};
    Counted references{};  ///< bytes
};
static_assert(sizeof(BVHPartitionRecord) == 128);

/// Of builds that run together.
struct BVHGroupedBuild {
    std::uint64_t params = 0;  ///< an address for each build
    std::uint32_t count = 0, unused = 0;
};
static_assert(sizeof(BVHGroupedBuild) == 16);

/// What a launch reads whose size lies in memory.
struct BVHLaunchSize {
    std::uint32_t grid[3]{}, threads[3]{};
};
static_assert(sizeof(BVHLaunchSize) == 24);

/// Makes the size of a launch out of a count in memory: so many elements for each thread, or
/// several threads for each element.
struct BVHThreadCount {
    BVHLaunchSize size;
    std::uint8_t hasElementsPerThread = 0;  ///< in a buffer of its own
    std::uint8_t countBytes = 0;            ///< 4 or 8
    std::uint8_t gap1A[2]{};
    std::uint32_t elementsPerThread = 1, fewestThreads = 0, threadsPerElement = 1;
};
static_assert(sizeof(BVHThreadCount) == 40);

// ---- Copies

struct CopyParams {
    Counted source{};            ///< bytes
    Counted destination{};       ///< bytes
    std::uint64_t identifier{};  ///< of the copy
};
static_assert(sizeof(CopyParams) == 40);

struct CopyAndCompactParams {
    CopyParams copy{};
    std::uint8_t gap028[32]{};
    BVHLaunchSize copySize{};  ///< of the kernel that copies
    std::uint8_t compacts{};
    std::uint8_t gap061[7]{};
};
static_assert(sizeof(CopyAndCompactParams) == 104);
static_assert(offsetof(CopyAndCompactParams, copySize) == 0x48);

struct CompactedSizeParams {
    Counted structure{};  ///< bytes
    std::uint64_t destination{};
    std::uint32_t width{};  ///< of the size: 4 or 8 bytes
    std::uint8_t gap01C[12]{};
    std::uint8_t compacts{};
    std::uint8_t gap029[7]{};
};
static_assert(sizeof(CompactedSizeParams) == 48);

// ---- Serialized structures

struct SerializeParams {
    std::uint64_t structure{};
    std::uint64_t destination{};
    std::uint64_t places{};         ///< by index of the child: its place in the list
    std::uint32_t instanceCount{};  ///< written on the GPU
    std::uint32_t chip{};
    std::uint32_t format{};
    std::uint8_t gap024[4]{};
};
static_assert(sizeof(SerializeParams) == 40);

/// How far the GPU may go with bytes that nobody has looked at.
struct DeserializeParams {
    std::uint64_t identifier = 0;  ///< of the structure
    std::uint64_t serializedBytes = 0, structureBytes = 0;
    std::uint32_t childCount = 0, version = 0;
};
static_assert(sizeof(DeserializeParams) == 32);

/// Which bytes a structure can be made of: the same ones everywhere.
struct BVHSerializationData {
    std::uint32_t chip = 0, format = 0;
};

// ---- Data of the application

struct StridedCopyParams {
    std::uint64_t destination{};
    std::uint64_t destinationOffset{};  ///< addresses, from here on
    std::uint64_t source{};
    std::uint64_t sourceOffset{};
    std::uint64_t count{};
    std::uint64_t elementBytes{};
    std::uint64_t destinationStride{};
    std::uint64_t sourceStride{};
    std::uint32_t elementsPerThread{};
    std::uint8_t gap044[4]{};
};
static_assert(sizeof(StridedCopyParams) == 72);

struct ControlPointParams {
    std::uint64_t geometries{};
    std::uint32_t geometryCount{};
    std::uint32_t controlPointCount{};
    std::uint32_t keyframeCount{};
    std::uint8_t gap014[4]{};
};
static_assert(sizeof(ControlPointParams) == 24);

struct MotionTransformParams {
    std::uint64_t transforms{};
    std::uint64_t count{};  ///< its address
    std::uint32_t stride{};
    std::uint32_t transformBytes{};
    std::uint8_t isMatrix{};
    std::uint8_t rowMajor{};
    std::uint8_t gap01A[6]{};
};
static_assert(sizeof(MotionTransformParams) == 32);

// ---- Triangles that share an edge

struct TrianglePairingParams {
    std::uint64_t indices{};
    std::uint64_t vertices{};
    std::uint64_t scratch[4]{};
    std::uint64_t pairCounts{};
    std::uint64_t transform{};
    std::uint8_t gap040[8]{};
    std::uint64_t edges{};
    std::uint64_t counter{};
    std::uint64_t order{};
    std::uint64_t firstPrimitive{};
    std::uint64_t outputOffset{};
    std::uint32_t geometry{};
    std::uint8_t gap074[4]{};
    std::uint32_t indexBytes{};
    std::uint32_t outputIndexBytes{};
    std::uint32_t vertexStride{};
    std::uint32_t trianglesPerGroup{};
    std::uint32_t vertexFormat{};
    std::uint8_t keepsOrder{};
    std::uint8_t keepsPlaces{};
    std::uint8_t rowMajorTransform{};
    std::uint8_t gap08F[1]{};
};
static_assert(sizeof(TrianglePairingParams) == 144);

// ---- Refits

struct RefitParams {
    Counted target{};  ///< bytes
    std::uint64_t geometries{};
    std::uint64_t instanceDescriptors{};
    std::uint64_t qtbTables{};
    std::uint64_t childIndices{};  ///< of instances that the GPU writes
    std::uint64_t childAddresses{};
    std::uint32_t keyframes{};
    std::uint32_t motionCode{};  ///< 64 with several keyframes
    float startTime{};
    float endTime{};
    std::uint32_t startBorderMode{};
    std::uint32_t endBorderMode{};
    std::uint32_t hasGeometries{};
    std::uint8_t gap054[4]{};
    std::uint32_t leafBytes{};
    std::uint32_t secondLeafBytes{};
    std::uint32_t isPrimitives{};
    std::uint8_t qtbEnabled{};
    std::uint8_t refitsVertexData{};
    std::uint8_t refitsPrimitiveData{};
    std::uint8_t fastBuild{};
    std::uint8_t rowMajorTransforms{};
    std::uint8_t qtbWithoutMotion{};
    std::uint8_t nonIndexedFallback{};
    std::uint8_t updatesOpacity{};
    std::uint8_t maxDepth{};
    std::uint8_t gap06D[3]{};
    std::uint32_t instanceDescriptorStride{};
    std::uint32_t instanceMaskBits{};
    std::uint16_t leafCode{};
    std::uint8_t leafMode{};
    std::uint8_t lastLevel{};
    std::uint32_t motionSegments{};
};
static_assert(sizeof(RefitParams) == 128);
static_assert(offsetof(RefitParams, childIndices) == 0x28);
static_assert(offsetof(RefitParams, startTime) == 0x40);
static_assert(offsetof(RefitParams, leafBytes) == 0x58);
static_assert(offsetof(RefitParams, qtbEnabled) == 0x64);
static_assert(offsetof(RefitParams, instanceDescriptorStride) == 0x70);
static_assert(offsetof(RefitParams, leafCode) == 0x78);

/// By type of the instances' descriptors; two of them are followed by the code for transforms in
/// components.
constexpr std::uint16_t bvhInstanceLeafCodes[] = {9, 10, 12, 11, 14};

struct RefitLevelSetup {
    std::uint64_t target{};
    std::uint64_t size{};    ///< where that of the level's launch lies
    std::uint64_t levels{};  ///< offset in the structure
    std::uint64_t level{};
    std::uint32_t threadsPerNode{};
    std::uint8_t gap024[4]{};
};
static_assert(sizeof(RefitLevelSetup) == 40);

/// Of refits that go through their trees together.
struct CoalescedRefitParams {
    std::uint64_t scratch{};  ///< a word for each tree
    std::uint16_t scratchCount{};
    std::uint8_t gap00A[6]{};
    std::uint64_t refits{};  ///< the addresses of their `RefitParams`
    std::uint16_t refitCount{};
    std::uint8_t gap01A[6]{};
    std::uint32_t count{};
    std::uint32_t level{};
};
static_assert(sizeof(CoalescedRefitParams) == 40);

struct CoalescedRefitLevel {
    enum Pass : std::uint32_t { nodes = 1, blocks = 2 };
    Pass pass;
    std::uint32_t level, firstWideLevel;
    std::uint32_t threads[2];  ///< of a threadgroup
};
static_assert(sizeof(CoalescedRefitLevel) == 20);

struct PLOCRefitSizes {
    std::uint16_t threads = 0, qtbThreadsPerNode = 0, qtbThreads = 0;
};
static_assert(sizeof(PLOCRefitSizes) == 6);

// ---- Builds from the top down

struct GBVHBuildFlags : Word<GBVHBuildFlags, std::uint8_t> {
    struct LimitsInnerNodes : Flag<0> {};
    struct MotionSegments : Flag<1> {};
    struct Batched : Flag<2> {};
    struct Always : Constant<3, 1, 1> {};
    struct Motion : Flag<4> {};
    struct MotionPrimitives : Flag<5> {};
    struct NoTemporalSplits : Flag<6> {};
    struct MovingInstances : Flag<7> {};
    using Fields = FieldList<LimitsInnerNodes, MotionSegments, Batched, Always, Motion,
                             MotionPrimitives, NoTemporalSplits, MovingInstances>;
};

struct GBVHSplitFlags : Word<GBVHSplitFlags, std::uint8_t> {
    struct TriangleLeafMode : Field<0, 2> {};
    struct SpatialSplits : Flag<2> {};
    struct OtherSplits : Flag<3> {};
    struct SeparatesTemporalSplits : Flag<4> {};
    struct FixedPrimitives : Flag<5> {};
    struct DeterministicWide : Flag<6> {};
    using Fields = FieldList<TriangleLeafMode, SpatialSplits, OtherSplits, SeparatesTemporalSplits,
                             FixedPrimitives, DeterministicWide>;
};

/// Slot 0 of all kernels of a build: its arrays in scratch memory.
struct GBVHBindings {
    std::uint8_t gap000[16]{};
    std::uint64_t counters{};
    Counted pairCounts{};  ///< or the count of instances
    Counted geometries{};
    Counted references{};
    Counted order{};
    Counted nextOrder{};
    Counted leafWork{};
    Counted batchWork{};
    Counted nextLeafWork{};
    Counted nextBatchWork{};
    Counted bins{};
    Counted motionBins{};
    Counted splits{};
    std::uint8_t gap0D8[16]{};
    Counted spatialSplits{};
    Counted leaves{};  ///< bytes
    Counted nodes{};   ///< bytes
    Counted parents{};
    Counted finalSizes{};
    Counted blockSums{};
    Counted sides{};
    Counted motionReferences{};
    Counted passSizes{};
    Counted levelStarts{};
    Counted levelEnds{};
    std::uint64_t work{};
    std::uint64_t nextWork{};
    std::uint64_t motionWork[5]{};
    Counted tree{};
    Counted leafReferences{};  ///< bytes
    Counted children{};        ///< bytes
};
static_assert(sizeof(GBVHBindings) == 512);
static_assert(offsetof(GBVHBindings, finalSizes) == 0x128);
static_assert(offsetof(GBVHBindings, passSizes) == 0x168);
static_assert(offsetof(GBVHBindings, tree) == 0x1D0);

struct GBVHSettings {
    std::uint32_t geometryCount{};
    std::uint32_t primitiveCount{};
    float minOverlap{};
    float traversalCost{};
    float primitiveCost{};
    float temporalSplitBias{};
    std::uint32_t maxInnerNodes{};
    std::uint32_t maxLeafNodes{};
    std::uint32_t maxReferences{};
    std::uint32_t maxTemporalReferences{};
    std::uint16_t branchingFactor{};
    std::uint16_t branchingFactorLog2{};
    std::uint8_t iterationCount{};
    GBVHBuildFlags buildFlags{};
    GBVHSplitFlags splitFlags{};
    std::uint8_t gap02F[1]{};
    std::uint32_t motionKeyframeCount{};
    float motionStartTime{};
    float motionEndTime{};
    std::uint32_t maxNodes{};
    std::uint16_t nodeIndexBytes{};
    std::uint8_t gap042[2]{};
    std::uint32_t sizeClass{};
    std::uint16_t splitMinPrimitives{};
    std::uint16_t splitMaxPrimitives{};
    std::uint16_t maxInnerNodePrimitives{};
    std::uint16_t instanceShift{};
    std::uint16_t minLeafPrimitives{};
    std::uint16_t maxLeafPrimitives{};
    std::uint16_t batchSize{};
    std::uint16_t singlePassThreadgroupSize{};
};
static_assert(sizeof(GBVHSettings) == 88);
static_assert(offsetof(GBVHSettings, buildFlags) == 0x2D);
static_assert(offsetof(GBVHSettings, nodeIndexBytes) == 0x40);

struct TopDownInstanceParams {
    std::uint64_t descriptors{};
    std::uint64_t childAddresses{};
    std::uint64_t childIndices{};
    std::uint64_t motionTransforms{};
    std::uint64_t prepared{};
    std::uint64_t count{};
    std::uint32_t mostInstances{};
    std::uint32_t descriptorStride{};
    std::uint32_t motionTransformStride{};
    std::uint8_t rowMajorTransforms{};
    std::uint8_t gap03D[3]{};
};
static_assert(sizeof(TopDownInstanceParams) == 64);

/// Encodes what a top-down build has found. Instances that the GPU counts do without the last 16
/// bytes.
struct HardwareFormatParams {
    std::uint64_t counters{};     ///< eight, from which launches take their size
    std::uint64_t refitHeader{};  ///< in scratch memory
    std::uint64_t structureId{};
    std::uint64_t destinationBytes{};
    std::uint32_t transformCount{};  ///< of motion
    std::uint8_t gap024[204]{};
    std::uint64_t geometries{};
    std::uint8_t gap0F8[16]{};
    std::uint64_t childIndices{};
    std::uint64_t instanceDescriptors{};
    std::uint64_t childAddresses{};
    std::uint64_t motionTransforms{};
    std::uint64_t preparedInstances{};
    std::uint32_t keyframes{};
    std::uint32_t motionCode{};  ///< 64 with several keyframes
    float startTime{};
    float endTime{};
    std::uint32_t startBorderMode{};
    std::uint32_t endBorderMode{};
    std::uint32_t one148{};
    std::uint32_t motionTransformType{};
    std::uint32_t leafBytes{};
    std::uint32_t leafKind{};
    std::uint32_t isPrimitives{};
    std::uint32_t one15C{};
    std::uint64_t primitiveDataSize{};
    std::uint64_t controlPointBytes{};
    std::uint64_t instanceCounters[2]{};
    std::uint32_t geometryCount{};
    std::uint32_t primitiveCount{};
    std::uint8_t qtbEncoding{};
    std::uint8_t qtbEnabled{};
    std::uint8_t vertexDeduplication{};
    std::uint8_t nonIndexedFallback{};
    std::uint8_t refittable{};
    std::uint8_t gap18D[2]{};
    std::uint8_t keepsOrder{};
    std::uint8_t isMovingForGood{};
    std::uint8_t gap191[1]{};
    std::uint8_t coarseCurves{};
    std::uint8_t primLeafEncodingMode{};
    std::uint8_t instanceLeaf{};
    std::uint8_t fastBuild{};
    std::uint8_t rowMajorTransforms{};
    std::uint8_t qtbWithoutMotion{};
    std::uint8_t gap198[24]{};
    BVHVersion version{};
    std::uint8_t gap1B4[24]{};
    std::uint32_t instanceDescriptorStride{};
    std::uint32_t instanceMaskBits{};
    std::uint32_t instanceCount{};
    std::uint32_t motionTransformStride{};
    std::uint8_t rowMajorInstances{};
    std::uint8_t gap1DD[1]{};
    std::uint16_t firstThreadgroupMemory{};
    std::uint16_t secondThreadgroupMemory{};
    std::uint8_t gap1E2[6]{};
    std::uint32_t transformCounter{};
    std::uint8_t gap1EC[4]{};
    std::uint32_t instanceCounter{};
    std::uint8_t gap1F4[4]{};
};
static_assert(sizeof(HardwareFormatParams) == 504);
static_assert(offsetof(HardwareFormatParams, geometries) == 0xF0);
static_assert(offsetof(HardwareFormatParams, keyframes) == 0x130);
static_assert(offsetof(HardwareFormatParams, leafBytes) == 0x150);
static_assert(offsetof(HardwareFormatParams, primitiveDataSize) == 0x160);
static_assert(offsetof(HardwareFormatParams, qtbEnabled) == 0x189);
static_assert(offsetof(HardwareFormatParams, instanceLeaf) == 0x194);
static_assert(offsetof(HardwareFormatParams, version) == 0x1B0);
static_assert(offsetof(HardwareFormatParams, instanceDescriptorStride) == 0x1CC);
static_assert(offsetof(HardwareFormatParams, secondThreadgroupMemory) == 0x1E0);
static_assert(offsetof(HardwareFormatParams, transformCounter) == 0x1E8);

/// Makes a wide tree of the two-way one that a top-down build has found.
struct WideBuildParams {
    Counted destination{};  ///< bytes
    std::uint64_t tree{};
    Counted nodes{};  ///< bytes
    Counted order{};
    Counted leafReferences{};  ///< bytes
    std::uint8_t gap048[8]{};
    std::uint32_t maxWork{};
    std::uint8_t gap054[4]{};
    std::uint64_t maxNodes{};
    std::uint32_t maxInnerNodes{};
    std::uint8_t gap064[12]{};
    std::uint64_t leafReferenceBytes{};
    std::uint8_t gap078[24]{};
    std::uint32_t blockCount{};
    std::uint8_t gap094[28]{};
    std::uint32_t offsetCount{};
    std::uint8_t gap0B4[20]{};
    std::uint64_t geometries{};
    Counted instanceTotal{};
    std::uint8_t gap0E0[40]{};
    std::uint64_t instanceDescriptors{};
    std::uint64_t childIndices{};
    std::uint64_t childAddresses{};
    std::uint32_t instanceDescriptorStride{};
    std::uint32_t instanceMaskBits{};
    std::uint64_t instanceCountAddress{};
    std::uint64_t instanceCount{};  ///< its address
    std::uint32_t instanceDescriptorLayout{};
    std::uint8_t gap13C[4]{};
    Counted levelStarts{};
    Counted levelEnds{};
    Counted levelCounts{};
    Counted launchSizes{};
    std::uint8_t gap180[24]{};
    std::uint64_t structureId{};
    std::uint64_t primitiveDataSize{};
    std::uint8_t gap1A8[64]{};
    BVHVersion version{};
    std::uint8_t gap1EC[12]{};
    std::uint32_t keyframes{};
    float startTime{};
    float endTime{};
    std::uint32_t startBorderMode{};
    std::uint32_t endBorderMode{};
    std::uint32_t motionCode{};
    std::uint8_t gap210[12]{};
    std::uint32_t geometryCount{};
    std::uint32_t leafBytes{};
    std::uint8_t gap224[4]{};
    std::uint32_t leafKind{};
    std::uint8_t gap22C[17]{};
    std::uint8_t buildsInManyGroups{};
    std::uint8_t gap23E[2]{};
    std::uint32_t allNodes{};
    std::uint32_t innerNodes{};
    float leafCost{};
    std::uint32_t maxDepth{};
    std::uint16_t maxPrimitivesPerLeaf{};
    std::uint16_t maxPrimitivesPerInnerNode{};
    std::uint8_t qtbEnabled{};
    std::uint8_t rowMajorTransforms{};
    std::uint8_t refittable{};
    std::uint8_t qtbEncoding{};
    std::uint8_t qtbLeaves{};
    std::uint8_t gap259[1]{};
    std::uint8_t vertexDeduplication{};
    std::uint8_t extendedLimitsLayout{};
    std::uint8_t spatialSplits{};
    std::uint8_t fastBuild{};
    std::uint8_t gap25E[2]{};
    std::uint8_t primLeafEncodingMode{};
    std::uint8_t scoresInManyGroups{};
    std::uint8_t compactionMetadata{};
    std::uint8_t matchLeafHeaders{};
    std::uint8_t gap264[8]{};
    std::uint16_t scoreThreshold{};
    std::uint16_t threadgroupMemoryLength{};
    std::uint8_t gap270[4]{};
    std::uint8_t leafSortingMode{};
    std::uint8_t gap275[3]{};
};
static_assert(sizeof(WideBuildParams) == 632);
static_assert(offsetof(WideBuildParams, geometries) == 0xC8);
static_assert(offsetof(WideBuildParams, instanceDescriptors) == 0x108);
static_assert(offsetof(WideBuildParams, structureId) == 0x198);
static_assert(offsetof(WideBuildParams, version) == 0x1E8);
static_assert(offsetof(WideBuildParams, leafBytes) == 0x220);
static_assert(offsetof(WideBuildParams, buildsInManyGroups) == 0x23D);
static_assert(offsetof(WideBuildParams, scoresInManyGroups) == 0x261);
static_assert(offsetof(WideBuildParams, threadgroupMemoryLength) == 0x26E);

}  // namespace Zarn
