/*
 * Checks a serialized tree on the CPU and copies it into the memory of a structure. Sizes and
 * versions in both headers are compared first, then the table of instances is walked, and the copy
 * begins only when everything agrees. The copy leaves out the serialized header, gets a new
 * identifier, and has its instances pointed at the children that the caller supplies. Checking and
 * patching share one loop over the table, so the second pass visits just the offsets that the
 * first has checked.
 */
#include "platform/gantrel/serialized_structure.h"

#include <cstring>

#include "driver/hardware/bvh_records.h"
#include "platform/runtime/within.h"

using Zarn::BVHHeader;
using Zarn::BVHInstance;
using Zarn::BVHInstanceRecord;
using Zarn::BVHVersion;
using Zarn::SerializedHeader;

namespace {

// Offsets in a file promise no alignment, so records are copied out instead of being cast in
// place. Bounds are up to the caller, here and in `write`.
template <class Record>
Record read(std::span<const std::uint8_t> bytes, std::uint64_t offset) {
    Record record;
    std::memcpy(&record, bytes.data() + offset, sizeof record);
    return record;
}

template <class Record>
void write(void* memory, std::uint64_t offset, const Record& record) {
    std::memcpy(static_cast<std::uint8_t*>(memory) + offset, &record, sizeof record);
}

/// Calls `visit` with the place of each instance in the table and its entry, until one is refused.
template <class Visit>
bool eachInstance(std::span<const std::uint8_t> tree, Visit visit) {
    const auto header = read<BVHHeader>(tree, 0);
    for (auto at = header.instancesStart; at < header.instancesEnd; at += sizeof(BVHInstance)) {
        if (!visit(at, read<BVHInstance>(tree, at))) return false;
    }
    return true;
}

bool instancesAreSound(std::span<const std::uint8_t> tree, GantrelInstancedStructures children,
                       const BVHInstanceRecord& fields) {
    const auto header = read<BVHHeader>(tree, 0);
    // Wraps around when the start lies behind the end, but that order is tested before the length
    // is used.
    const auto length = header.instancesEnd - header.instancesStart;
    if (header.instancesStart < sizeof header || header.instancesStart > header.instancesEnd ||
        length % sizeof(BVHInstance) != 0 ||
        !platform::isWithin(header.instancesStart, length, tree.size())) {
        return false;
    }
    const auto recordBytes = fields.address + sizeof(std::uint64_t);
    return eachInstance(tree, [&](std::uint64_t, const BVHInstance& instance) {
        return instance.record >= sizeof header &&
               platform::isWithin(instance.record, recordBytes, tree.size()) &&
               instance.child < children.size() && children[instance.child];
    });
}

}  // namespace

std::uint64_t GantrelSerializedStructure::structureSize() const {
    if (bytes.size() < sizeof(SerializedHeader) + sizeof(BVHHeader)) return 0;
    const auto header = read<SerializedHeader>(bytes, 0);
    const auto size = header.structureSize;
    // The length check above keeps this subtraction from wrapping. Bytes behind the tree are
    // tolerated, but the serialized size must be exactly tree plus header.
    if (size < sizeof(BVHHeader) || size > bytes.size() - sizeof header ||
        header.serializedSize != size + sizeof header) {
        return 0;
    }
    const auto tree = bytes.subspan(sizeof header, size);
    const auto version = read<BVHHeader>(tree, 0).version;
    const auto expected = BVHVersion::fromRaw(Zarn::kBvhVersions[generation]);
    // Children given for a tree of primitives are refused just like children missing for a tree of
    // instances.
    if (version != header.version || read<BVHHeader>(tree, 0).usedSize != size ||
        version.get<BVHVersion::Format>() != expected.get<BVHVersion::Format>() ||
        version.get<BVHVersion::Instances>() != children.has_value()) {
        return 0;
    }
    const auto fields = BVHInstanceRecord::of(generation, version.get<BVHVersion::Motion>());
    return !children || instancesAreSound(tree, *children, fields) ? size : 0;
}

bool GantrelSerializedStructure::copyTo(std::span<std::uint8_t> structure,
                                        std::uint64_t identifier) const {
    const auto size = structureSize();
    if (size == 0 || size > structure.size()) return false;
    auto* const memory = structure.data();
    const auto tree = bytes.subspan(sizeof(SerializedHeader), size);
    std::memcpy(memory, tree.data(), size);
    write(memory, offsetof(BVHHeader, uniqueIdentifier), identifier);
    if (!children) return true;

    const bool motion = read<BVHHeader>(tree, 0).version.get<BVHVersion::Motion>();
    const auto fields = BVHInstanceRecord::of(generation, motion);
    // Reads come from the serialized tree and writes go to the copy, so patching one record can't
    // change where a later one is found. The child's index is stored twice, its address only
    // without motion.
    return eachInstance(tree, [&](std::uint64_t at, BVHInstance instance) {
        const auto& child = *(*children)[instance.child];
        instance.child = child.resourceIndex();
        write(memory, at, instance);
        write(memory, instance.record + fields.index, child.resourceIndex());
        if (!motion) write(memory, instance.record + fields.address, child.gpuAddress());
        return true;
    });
}
