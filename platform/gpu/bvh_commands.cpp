/*
 * Runs one command on ray tracing structures, read from a fixed buffer slot. Builds and refits
 * produce a tree at the destination and then copy application data into it, finding the places
 * through the tree's own header. Serializing writes a header followed by the tree, with children
 * named by their place in a list, and deserializing takes that layout apart again. The remaining
 * kinds are questions, whose answer is a single number written to the destination.
 */
#include "platform/gpu/bvh_commands.h"

#include <algorithm>
#include <unordered_map>

#include "driver/hardware/driver_slots.h"
#include "platform/gpu/bvh_data.h"
#include "platform/gpu/bvh_memory.h"
#include "platform/tellan/tlq_ray_tracing.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

// ---- Builds and refits

/// What the application keeps in its tree, as far as it has changed.
void copyData(const Launch& launch, const BVHCommand& command) {
    // The header is read from the destination, so the tree must already be there. That is why
    // build calls this after buildStructure, and refit after copyStructure.
    const auto tree = command.bytes.destination.address;
    const auto header = valueAt<BVHHeader>(launch, tree);
    const auto& [geometries, count, kind, keyframes, paired, keepsHits] = command.primitives;
    // A tree of instances has only motion transforms to keep and leaves here in either case. The
    // steps below are for primitives.
    if (command.hasInstances) {
        if (command.transformCount == 0) return;
        return copyMotionTransforms(launch, tree, header.data, command.transforms,
                                    command.transformCount);
    }
    if (kind == BVHLeafKind::curves &&
        command.refitOptions & TLQAccelerationStructureRefitOptionVertexData) {
        // The smaller number of keyframes counts: a command with 3 for a tree that holds 2 copies
        // 2.
        copyControlPoints(launch, tree, header.controlPoints,
                          {geometries, count, 0, std::min(keyframes, header.keyframes)});
    }
    if (command.plan.dataBytes != 0 &&
        command.refitOptions & TLQAccelerationStructureRefitOptionPerPrimitiveData) {
        copyPrimitiveData(launch, tree, geometries, count);
    }
}

InstanceInputs inputsOf(const Launch& launch, const BVHCommand& command) {
    auto inputs = command.instances;
    // Without an address of its own, the command uses the list bound to the launch.
    if (inputs.childAddresses == 0) {
        inputs.childAddresses =
            launch.buffer<const std::uint64_t>(ComputeSlot::accelerationStructures).address();
    }
    if (command.instanceCounter != 0) {
        // The counter lies in GPU memory, so its value is read only when the command runs. It can
        // lower the count but not raise it: 1000 counted against a limit of 64 gives 64.
        const auto counted = valueAt<std::uint32_t>(launch, command.instanceCounter);
        inputs.count = std::min(inputs.count, counted);
    }
    return inputs;
}

void build(const Launch& launch, const BVHCommand& command) {
    const auto scene = command.hasInstances ? instanceScene(launch, inputsOf(launch, command))
                                            : primitiveScene(launch, command.primitives);
    buildStructure(launch, *scene, command.plan);
    copyData(launch, command);
}

void refit(const Launch& launch, const BVHCommand& command) {
    const auto tree = command.bytes.destination.address;
    // A refit in place needs no copy. Otherwise the destination must hold the whole tree first,
    // because everything below works on it and leaves the source as it is.
    if (command.bytes.source.address != tree) copyStructure(launch, command.bytes);
    copyData(launch, command);
    // Instances are refitted whatever the options say, primitives only when their vertex data has
    // changed.
    if (command.hasInstances) {
        refitInstances(launch, inputsOf(launch, command), tree);
    } else if (command.refitOptions & TLQAccelerationStructureRefitOptionVertexData) {
        refitPrimitives(launch, command.primitives, tree);
    }
}

// ---- Files

void serialize(const Launch& launch, const BVHCommand& command) {
    const auto& [source, file, identifier] = command.bytes;
    const auto tree = file.address + sizeof(SerializedHeader);
    // Subtracting the smaller of the two keeps the unsigned result from wrapping: a file shorter
    // than its header leaves room 0.
    const auto room = file.count - std::min(file.count, sizeof(SerializedHeader));
    copyStructure(launch, {source, {tree, room}, identifier});
    SerializeParams params;
    params.structure = source.address;
    params.destination = file.address;
    params.chip = kBvhChipCodes[generationOf(command.plan.version)];
    writeSerializedHeader(launch, params);

    // Maps a child's index to its place in the command's list. Since emplace keeps the first
    // entry, the indices 7, 9, 7 give 7 the place 0 and 9 the place 1.
    std::unordered_map<std::uint32_t, std::uint32_t> places;
    for (std::uint32_t i = 0; i < command.children.count; ++i) {
        places.emplace(launch.at<const std::uint32_t>(command.children.indices)[i], i);
    }
    constexpr std::uint32_t none = ~0u;
    // Works on the copy in the file, so the source tree keeps its indices. A child that is not in
    // the list gets all ones.
    nameChildrenByPlace(launch, tree, [&](std::uint32_t index) {
        const auto known = places.find(index);
        return known == places.end() ? none : known->second;
    });
}

void deserialize(const Launch& launch, const BVHCommand& command) {
    const auto& [file, structure, identifier] = command.bytes;
    const auto size = file.count - std::min(file.count, sizeof(SerializedHeader));
    auto version = command.plan.version;
    // Changes a local copy of the version. It has to happen before raw() is taken below, so that
    // the loaded tree is marked as one with instances exactly when the command has children.
    version.set<BVHVersion::Instances>(command.hasChildren);
    loadSerialized(launch, file.address + sizeof(SerializedHeader), structure.address,
                   {identifier, size, structure.count, command.children.count, version.raw()});
    // Comes after loading, since it works on the structure at the destination.
    if (command.hasChildren) connectChildren(launch, structure.address, command.children);
}

// ---- Questions

std::uint64_t answerTo(const Launch& launch, const BVHCommand& command) {
    const auto source = command.bytes.source.address;
    // Read on demand, because the source does not have to be a tree: for writeDeserializedSize it
    // begins with a SerializedHeader instead.
    const auto header = [&] { return valueAt<BVHHeader>(launch, source); };
    const auto generation = generationOf(command.plan.version);
    switch (command.kind) {
        case BVHCommand::Kind::writeUsedSize:
            return header().usedSize;
        case BVHCommand::Kind::writeSerializedSize:
            return header().usedSize + sizeof(SerializedHeader);
        case BVHCommand::Kind::writeDeserializedSize:
            return valueAt<SerializedHeader>(launch, source).structureSize;
        case BVHCommand::Kind::writeSerializationData:
            // Two numbers in one answer: the chip code from bit 0, the version from bit 32. A code
            // of 5 and a version of 3 would give 0x300000005.
            return kBvhChipCodes[generation] | std::uint64_t{kBvhVersions[generation]} << 32;
        default:
            return header().depth;
    }
}

}  // namespace

void runBVHCommand(Launch& launch) {
    const auto command = launch.buffer<const BVHCommand>(bvhCommandSlot)[0];
    switch (command.kind) {
        case BVHCommand::Kind::build:
            return build(launch, command);
        case BVHCommand::Kind::refit:
            return refit(launch, command);
        case BVHCommand::Kind::copy:
            return copyStructure(launch, command.bytes);
        case BVHCommand::Kind::serialize:
            return serialize(launch, command);
        case BVHCommand::Kind::deserialize:
            return deserialize(launch, command);
        default: {
            const auto answer = answerTo(launch, command);
            const auto& [address, width] = command.bytes.destination;
            // The destination's width decides how much of the answer is stored. A width of 4 takes
            // the first four bytes, which on a little-endian machine are the low half, and a width
            // above 8 leaves the rest untouched.
            std::memcpy(launch.bytes(address, width), &answer, std::min(width, sizeof answer));
        }
    }
}

}  // namespace platform::gpu
