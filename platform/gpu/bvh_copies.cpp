/*
 * Copies finished trees and changes how their instances name their children. On the way to a file,
 * a serialized header is written and nameChildrenByPlace turns the indices in the tree's instance
 * table into places in a list. On the way back, loadSerialized tests the header and copies the
 * bytes, then connectChildren turns places into the indices and addresses of today. That order
 * matters: connectChildren tests single entries but relies on loadSerialized for the bounds of the
 * table itself.
 */
#include "platform/gpu/bvh_copies.h"

#include "platform/gpu/bvh_memory.h"

namespace platform::gpu {
namespace {

using namespace Zarn;

}  // namespace

void copyStructure(const Launch& launch, const CopyParams& copy) {
    // How much moves is what the tree says of itself, so that number is held against the header's
    // size and both ranges before a byte is copied.
    const auto used = valueAt<BVHHeader>(launch, copy.source.address).usedSize;
    if (used < sizeof(BVHHeader) || used > copy.source.count || used > copy.destination.count) {
        launch.fault(copy.source.address, "a structure does not fit where it is copied");
    }
    // Source and destination may overlap, which memcpy would not allow.
    std::memmove(launch.bytes(copy.destination.address, copy.destination.count),
                 launch.bytes<const std::uint8_t>(copy.source.address, copy.source.count), used);
    // The move brought the identifier of the source along. This has to come after it, or the copy
    // would go by the name of its original.
    writeAt(launch, copy.destination.address + offsetof(BVHHeader, uniqueIdentifier),
            copy.identifier);
}

// Without the flag in the version the answer is 0, whatever the two offsets hold.
std::uint64_t instancesOf(const BVHHeader& header) {
    return header.version.get<BVHVersion::Instances>()
               ? (header.instancesEnd - header.instancesStart) / sizeof(BVHInstance)
               : 0;
}

// ---- Serialized structures

void writeSerializedHeader(const Launch& launch, const SerializeParams& params) {
    const auto tree = valueAt<BVHHeader>(launch, params.structure);
    writeAt(launch, params.destination,
            SerializedHeader{params.chip, tree.version, tree.usedSize + sizeof(SerializedHeader),
                             tree.usedSize});
}

// Changes the table of instances in place, and there only `child`; the records that the entries
// point to keep what they had until connectChildren rewrites them.
void nameChildrenByPlace(const Launch& launch, std::uint64_t tree,
                         const std::function<std::uint32_t(std::uint32_t index)>& placeOf) {
    const auto header = valueAt<BVHHeader>(launch, tree);
    const auto count = instancesOf(header);
    for (std::uint64_t i = 0; i < count; ++i) {
        const auto at = tree + header.instancesStart + i * sizeof(BVHInstance);
        auto entry = valueAt<BVHInstance>(launch, at);
        entry.child = placeOf(entry.child);
        writeAt(launch, at, entry);
    }
}

std::uint32_t loadSerialized(const Launch& launch, std::uint64_t from, std::uint64_t to,
                             const DeserializeParams& params) {
    const auto header = valueAt<BVHHeader>(launch, from);
    const auto version = BVHVersion::fromRaw(params.version);
    // If the end lies before the start this wraps to a huge number. The condition below compares
    // the two before it looks at the remainder, so such a table is still refused.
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
    std::memmove(launch.bytes(to, header.usedSize),
                 launch.bytes<const std::uint8_t>(from, header.usedSize), header.usedSize);
    writeAt(launch, to + offsetof(BVHHeader, uniqueIdentifier), params.identifier);
    return std::uint32_t(instancesOf(header));
}

void connectChildren(const Launch& launch, std::uint64_t tree, const BVHChildren& children) {
    const auto header = valueAt<BVHHeader>(launch, tree);
    const bool isMoving = header.version.get<BVHVersion::Motion>();
    const auto fields = BVHInstanceRecord::of(generationOf(header.version), isMoving);
    // How far a record must reach for its 64-bit address to fit: with the address at offset 16,
    // that is 24 bytes.
    const auto recordBytes = fields.address + sizeof(std::uint64_t);
    for (auto at = header.instancesStart; at < header.instancesEnd; at += sizeof(BVHInstance)) {
        auto entry = valueAt<BVHInstance>(launch, tree + at);
        // The used size is compared with recordBytes first, because the subtraction at the end
        // would wrap for a smaller tree and let every offset pass.
        if (entry.child >= children.count || header.usedSize < recordBytes ||
            entry.record < sizeof header || entry.record > header.usedSize - recordBytes) {
            launch.fault(tree + at, "a serialized structure names a child that nobody gave");
        }
        // Kept because `child` is overwritten next, and the table of addresses is read by the same
        // place.
        const auto place = entry.child;
        entry.child = launch.at<const std::uint32_t>(children.indices)[place];
        writeAt(launch, tree + at, entry);
        writeAt(launch, tree + entry.record + fields.index, entry.child);
        // Records of moving instances get the index but no address, so the table of addresses is
        // not read for them.
        if (isMoving) continue;
        writeAt(launch, tree + entry.record + fields.address,
                launch.at<const std::uint64_t>(children.addresses)[place]);
    }
}

}  // namespace platform::gpu
