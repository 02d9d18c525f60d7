/*
 * Builds trees over primitives or instances into memory of the launch, and refits them there.
 * layOut decides where each part lies: header, nodes, leaves, optional control points and data,
 * then a contents record with a table of geometries or instances. A build grows the tree from the
 * boxes of its scene and writes the parts in that layout. A refit takes counts and offsets from
 * the stored header, checks them, and rewrites leaves and boxes in place without growing a new
 * tree. Offsets in the header count from the start of the structure.
 */
#include "platform/gpu/bvh_structure.h"

#include <algorithm>
#include <cstring>

#include "driver/hardware/bvh_records.h"
#include "platform/gpu/bvh_scene.h"
#include "platform/gpu/bvh_tree.h"
#include "platform/runtime/within.h"
#include "platform/tellan/tlq_ray_tracing.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

constexpr std::uint64_t roundUp(std::uint64_t size, std::uint64_t unit) {
    // Works for any unit but 0, not just powers of two: 100 with unit 16 gives 115 / 16 = 7, hence
    // 112.
    return (size + unit - 1) / unit * unit;
}

std::uint8_t* bytesOf(const Launch& launch, std::uint64_t address, std::uint64_t size) {
    const auto memory = launch.at<std::uint8_t>(address);
    // Touching the last byte is what checks the range. The size must not be 0, or the index wraps
    // around.
    memory[size - 1];
    return memory.data();
}

// Relies on the order of the enumerators: `instances` and whatever follows it count as instances.
bool hasInstances(const BVHHeader& header) { return header.leafKind >= BVHLeafKind::instances; }

/// Where everything lies.
BVHHeader layOut(const BVHStructurePlan& plan, BVHLeafKind kind, std::uint64_t nodes,
                 std::uint32_t leaves) {
    // Parts that the plan does without keep their initial offsets. Depth and box are not known
    // here; buildStructure and writeNodes fill them in.
    BVHHeader header{};
    header.nodeCount = std::uint32_t(nodes);
    header.leafCount = leaves;
    header.leafBytes = leafBytesOf(kind, generationOf(plan.version));
    header.leafKind = kind;
    header.keyframes = plan.keyframes;
    header.toldLeafBytes = plan.toldLeafBytes;
    header.version = plan.version;
    header.startTime = plan.startTime;
    header.endTime = plan.endTime;
    header.startBorderMode = plan.startBorderMode;
    header.endBorderMode = plan.endBorderMode;
    header.uniqueIdentifier = plan.identifier;

    // From here on `end` is the offset behind the last part placed, so the order of these steps is
    // the order in memory.
    auto end = sizeof header + nodes * sizeof(BVHNode);
    header.leaves = end;
    end += std::uint64_t(header.leafBytes) * leaves;
    if (plan.controlPointCount) {
        header.controlPoints = end = roundUp(end, 16);
        end += std::uint64_t(plan.controlPointCount) * sizeof(BVHControlPoint);
    }
    if (const auto data = plan.dataBytes + plan.motionTransformBytes) {
        // Data and motion transforms share one part, and refitInstances looks for the transforms
        // at its first byte. If `end` is 1000, the part starts at 1024 with data and at 1008 with
        // transforms alone.
        header.data = end = roundUp(end, plan.dataBytes ? 32 : 16);
        end += data;
    }
    header.contents = end = roundUp(end, 8);
    end += sizeof(BVHContents);
    if (hasInstances(header)) {
        header.instancesStart = end;
        end += std::uint64_t(leaves) * sizeof(BVHInstance);
    } else {
        // The table must follow the contents record directly and end at instancesEnd, because
        // refitPrimitives derives the number of geometries from that distance.
        end += std::uint64_t(plan.geometryCount) * sizeof(BVHGeometry);
    }
    header.instancesEnd = end;
    header.usedSize = end + plan.refitBytes;
    return header;
}

void writeTable(const Launch& launch, const BVHStructurePlan& plan, const BVHHeader& header,
                std::uint8_t* structure) {
    BVHContents contents{};
    contents.controlPointCount = plan.controlPointCount;
    contents.dataWords = plan.dataBytes / sizeof(std::uint32_t);
    std::memcpy(structure + header.contents, &contents, sizeof contents);
    auto* const table = structure + header.contents + sizeof contents;
    // A plan over instances needs a geometryCount of 0, as layOut reserves this place for the
    // instance table then. Without geometries their address is never looked at.
    for (std::uint32_t i = 0; i < plan.geometryCount; ++i) {
        const auto& record = launch.at<const BVHGeometryRecord>(plan.geometries)[i];
        const BVHGeometry entry{record.dataStride, record.firstPrimitive};
        std::memcpy(table + i * sizeof entry, &entry, sizeof entry);
    }
}

/// Leaves know which instance and which child they are.
void writeInstances(const BVHScene& scene, const BVHHeader& header, std::uint8_t* structure) {
    if (!hasInstances(header)) return;
    const bool isMoving = header.leafKind == BVHLeafKind::motionInstances;
    const auto index = BVHInstanceRecord::of(generationOf(header.version), isMoving).index;
    for (std::uint32_t i = 0; i < header.leafCount; ++i) {
        BVHInstance entry{header.leaves + std::uint64_t(i) * header.leafBytes, 0, 0};
        const auto* const leaf = structure + entry.record;
        std::memcpy(&entry.child, leaf + index, sizeof entry.child);
        // Entries are ordered by instance number, not by leaf: if leaf 0 stands for instance 5,
        // its offset goes into entry 5.
        std::memcpy(structure + header.instancesStart + scene.numberOf(leaf) * sizeof entry, &entry,
                    sizeof entry);
    }
}

void writeNodes(std::uint8_t* structure, std::span<const BVHBox> leafBoxes) {
    // The header must already be in the structure, since the node count is read from there and the
    // box is written there. Copies that callers hold do not get the box.
    auto& header = *reinterpret_cast<BVHHeader*>(structure);
    const std::span nodes(reinterpret_cast<BVHNode*>(structure + sizeof header), header.nodeCount);
    header.box = encloseTree(nodes, leafBoxes);
}

// ---- Structures that somebody else may have written over

/// Whether what a refit writes lies in the structure, one part behind the other.
bool hasRoom(const BVHHeader& header, std::uint32_t leafBytes) {
    const auto nodesEnd = sizeof header + std::uint64_t(header.nodeCount) * sizeof(BVHNode);
    const auto leaves = std::uint64_t(header.leafCount) * header.leafBytes;
    // Stored leaves may be larger than the scene's, as they are only the stride, but never
    // smaller, or writeLeaf would run into the next one.
    if (header.leafBytes < leafBytes || header.leaves < nodesEnd ||
        !platform::isWithin(header.leaves, leaves, header.usedSize)) {
        return false;
    }
    return !hasInstances(header) ||
           (header.instancesStart >= header.leaves + leaves &&
            platform::isWithin(header.instancesStart, header.leafCount * sizeof(BVHInstance),
                               header.usedSize));
}

bool isSound(const BVHHeader& header, std::span<const BVHNode> nodes) {
    for (std::size_t i = 0; i < nodes.size(); ++i) {
        const auto& node = nodes[i];
        // Children must come after their parent, which rules out cycles. Adding 0ull widens the
        // sums so that a huge first index cannot wrap: among 5 nodes, node 1 may have 3 children
        // from 2 on, but not 4.
        if (node.nodeCount + node.leafCount > int(BVHNode::width) ||
            (node.nodeCount &&
             (node.firstNode <= i || node.firstNode + 0ull + node.nodeCount > nodes.size())) ||
            node.firstLeaf + 0ull + node.leafCount > header.leafCount) {
            return false;
        }
    }
    return true;
}

void refitStructure(const Launch& launch, const BVHScene& scene, std::uint64_t address) {
    const auto header = launch.at<const BVHHeader>(address)[0];
    // At least the header is asked for, whatever size it claims; a claimed size of 0 would
    // otherwise wrap in bytesOf.
    auto* const structure = bytesOf(launch, address, std::max(header.usedSize, sizeof header));
    const std::span nodes(reinterpret_cast<const BVHNode*>(structure + sizeof header),
                          header.nodeCount);
    // hasRoom has to come before isSound, which reads the nodes and needs them to lie within the
    // used size. The writes below count on fault not returning.
    if (header.leafKind != scene.kind() || header.leafCount != scene.count() ||
        !hasRoom(header, scene.leafBytes()) || !isSound(header, nodes)) {
        launch.fault(address, "what is refitted is no tree over these primitives");
    }
    std::vector<BVHBox> boxes(header.leafCount);
    for (std::size_t i = 0; i < boxes.size(); ++i) {
        auto* const leaf = structure + header.leaves + i * header.leafBytes;
        // The number must be taken from the leaf before writeLeaf fills it anew. Leaves keep their
        // places, so boxes are collected in leaf order, as the nodes refer to them.
        const auto number = scene.numberOf(leaf);
        if (number >= scene.count()) launch.fault(address, "a leaf stands for nothing");
        boxes[i] = scene.writeLeaf(number, leaf);
    }
    writeNodes(structure, boxes);
    writeInstances(scene, header, structure);
}

}  // namespace

std::uint64_t structureBytes(const BVHStructurePlan& plan, BVHLeafKind kind, std::uint32_t leaves) {
    // No tree exists yet, so mostNodes stands in for its node count. It must not be less than what
    // growTree makes, or a destination of this size would be refused by buildStructure.
    return layOut(plan, kind, mostNodes(leaves), leaves).usedSize;
}

void buildStructure(const Launch& launch, const BVHScene& scene, const BVHStructurePlan& plan) {
    std::vector<BVHBox> boxes(scene.count());
    std::vector<std::uint8_t> leaf(scene.leafBytes());
    // The first pass is only for the boxes; each record overwrites the one before, because places
    // for leaves are known only once the tree has grown.
    for (std::uint32_t i = 0; i < scene.count(); ++i) boxes[i] = scene.writeLeaf(i, leaf.data());

    const auto tree = growTree(boxes);
    auto header = layOut(plan, scene.kind(), tree.nodes.size(), std::uint32_t(tree.leaves.size()));
    header.depth = tree.depth;
    // Checked before anything is written. The used size includes the header, so a destination of 0
    // bytes also ends here.
    if (header.usedSize > plan.destination.count) {
        launch.fault(plan.destination.address, "a tree does not fit into its structure");
    }
    auto* const structure = bytesOf(launch, plan.destination.address, plan.destination.count);
    // Clears gaps from alignment and the bytes kept for refits too. What the destination has
    // beyond the used size stays as it was.
    std::memset(structure, 0, header.usedSize);
    std::memcpy(structure, &header, sizeof header);
    std::copy_n(reinterpret_cast<const std::uint8_t*>(tree.nodes.data()),
                tree.nodes.size() * sizeof(BVHNode), structure + sizeof header);

    std::vector<BVHBox> leafBoxes(tree.leaves.size());
    for (std::size_t i = 0; i < leafBoxes.size(); ++i) {
        // Turns scene order into leaf order: with tree.leaves of 2, 0, 1 the first leaf gets the
        // box and record of number 2.
        leafBoxes[i] = boxes[tree.leaves[i]];
        scene.writeLeaf(tree.leaves[i], structure + header.leaves + i * header.leafBytes);
    }
    writeNodes(structure, leafBoxes);
    writeTable(launch, plan, header, structure);
    // Comes after the leaves are written, since it reads each child from its leaf.
    writeInstances(scene, header, structure);
}

void refitPrimitives(const Launch& launch, PrimitiveInputs inputs, std::uint64_t address) {
    constexpr std::uint32_t motion = 1;
    const auto header = launch.at<const BVHHeader>(address)[0];
    // What lies between the contents record and instancesEnd is the geometry table, so three
    // entries give a count of 3.
    const auto table = header.instancesEnd - header.contents - sizeof(BVHContents);
    inputs.geometryCount = std::uint32_t(table / sizeof(BVHGeometry));
    // Kinds with and without motion differ in the lowest bit, which is cleared here.
    // refitStructure still compares the scene's kind with the stored one.
    inputs.kind = BVHLeafKind(std::uint32_t(header.leafKind) & ~motion);
    // Where nothing moves there is one keyframe, whatever the application tells of.
    inputs.keyframes = std::min(inputs.keyframes, header.keyframes);
    refitStructure(launch, *primitiveScene(launch, inputs), address);
}

void refitInstances(const Launch& launch, InstanceInputs inputs, std::uint64_t address) {
    const auto header = launch.at<const BVHHeader>(address)[0];
    inputs.count = header.leafCount;
    inputs.generation = generationOf(header.version);
    if (header.leafKind == BVHLeafKind::motionInstances) {
        // Motion transforms come from the structure itself, so address, stride and order given by
        // the caller are replaced together.
        inputs.motionTransforms = address + header.data;
        inputs.motionTransformStride = sizeof(TLQPackedMatrix);
        inputs.rowMajor = false;
    }
    refitStructure(launch, *instanceScene(launch, inputs), address);
}

}  // namespace platform::gpu
