/*
 * Reads sizes from finished trees and copies or serializes them directly in mapped memory. Each
 * working method takes the same path: treeOf() finds the header of a tree, bytesOf() checks the
 * range to be read or written, and only then are bytes moved. If either helper returns null, it
 * has already reported the method by name, and the method ends without writing. The usedSize in a
 * tree's header decides how much is reported or copied. No state is kept between calls, so they
 * need no particular order. The methods at the end only throw.
 */
#include "driver/raytracing/cpu_builder.h"

#include <algorithm>
#include <cstring>

#include "driver/hardware/bvh_records.h"

using Builder = ZarnFenworFamilyRayTracingCPUBuilder;
using Zarn::BVHHeader;
using Zarn::SerializedHeader;

namespace {

/// Null, and a report, when the structure's memory is not there or not mapped, or holds no tree.
BVHHeader* treeOf(const GantrelTellanAccelerationStructure* structure, const char* method) {
    // notSupported() makes the report, and its result serves as the null pointer that callers test
    // for.
    if (!structure || !structure->buffer()) return notSupported(method);
    auto* const tree = static_cast<BVHHeader*>(structure->buffer()->contents());
    // The order matters: usedSize lies in the header itself, so it may be read only once the
    // memory is known to be there and large enough for a header. A tree that claims more bytes
    // than its structure has is refused, which lets callers copy usedSize bytes without another
    // check of the source.
    if (!tree || structure->size() < sizeof *tree || tree->usedSize > structure->size()) {
        return notSupported(method);
    }
    return tree;
}

/// The same for bytes of the application's buffer.
std::uint8_t* bytesOf(const GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t size,
                      const char* method) {
    // A missing buffer counts as one of length 0, so any request for at least one byte is refused
    // before contents() is called. Callers here always ask for more than zero bytes.
    const auto length = buffer ? buffer->length() : 0;
    // Written without offset + size, which could wrap around. With a length of 100, an offset of
    // 90 and a size of 16, 16 is more than the 10 bytes left and the request is refused. The first
    // test keeps the subtraction from wrapping.
    if (offset > length || size > length - offset) return notSupported(method);
    return static_cast<std::uint8_t*>(buffer->contents()) + offset;
}

// Writes 8 bytes, or none if they do not fit. The bytes are copied because the application's
// offset need not be aligned for a 64-bit store.
void writeSize(const GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t size,
               const char* method) {
    if (auto* const place = bytesOf(buffer, offset, sizeof size, method)) {
        std::memcpy(place, &size, sizeof size);
    }
}

}  // namespace

void Builder::writeCompactedAccelerationStructureSize(Structure* structure,
                                                      GantrelTellanBuffer* buffer,
                                                      std::uint64_t offset) {
    const auto* const tree = treeOf(structure, __func__);
    // The same number of bytes that copyAndCompactAccelerationStructure() moves.
    if (tree) writeSize(buffer, offset, tree->usedSize, __func__);
}

void Builder::copyAndCompactAccelerationStructure(Structure* source, Structure* destination) {
    const auto* const from = treeOf(source, __func__);
    // Asks for room for a whole header even if usedSize is smaller, because the identifier is
    // written into the header after the copy. A missing source or destination ends up as null
    // here, like a range that does not fit.
    auto* const to = from && destination
                         ? bytesOf(destination->buffer(), destination->bufferOffset(),
                                   std::max(from->usedSize, sizeof *from), __func__)
                         : nullptr;
    if (!to) return;
    // Source and destination may lie in the same buffer and overlap, which memcpy would not allow.
    std::memmove(to, from, from->usedSize);
    // The copied header still carries the identifier of the source. It has to be replaced after
    // the move, which would otherwise overwrite it again.
    reinterpret_cast<BVHHeader*>(to)->uniqueIdentifier =
        destination->accelerationStructureUniqueIdentifier();
}

void Builder::writeSerializedAccelerationStructureSize(Structure* structure,
                                                       GantrelTellanBuffer* buffer,
                                                       std::uint64_t sizeBufferOffset) {
    const auto* const tree = treeOf(structure, __func__);
    if (tree) {
        // The tree and the header in front of it: 1000 used bytes give 1000 +
        // sizeof(SerializedHeader). serializePrimitiveAccelerationStructure() needs the same sum
        // as room.
        writeSize(buffer, sizeBufferOffset, tree->usedSize + sizeof(SerializedHeader), __func__);
    }
}

void Builder::writeDeserializedAccelerationStructureSize(GantrelTellanBuffer* serialized,
                                                         std::uint64_t serializedOffset,
                                                         GantrelTellanBuffer* buffer,
                                                         std::uint64_t sizeBufferOffset) {
    SerializedHeader header;
    // Only the header has to lie within the buffer; the tree behind it is not looked at.
    const auto* const place = bytesOf(serialized, serializedOffset, sizeof header, __func__);
    if (!place) return;
    // Copied into a local header, since the application's offset may not suit the alignment of its
    // fields.
    std::memcpy(&header, place, sizeof header);
    writeSize(buffer, sizeBufferOffset, header.structureSize, __func__);
}

void Builder::serializePrimitiveAccelerationStructure(Structure* structure,
                                                      GantrelTellanBuffer* buffer,
                                                      std::uint64_t serializedBufferOffset) {
    const auto* const tree = treeOf(structure, __func__);
    if (!tree) return;
    // `sizeof header` may stand in the header's own initializer because it needs only the type,
    // not the value. Both sizes are stored: that of header and tree together, and that of the tree
    // alone.
    const SerializedHeader header{0, tree->version, tree->usedSize + sizeof header, tree->usedSize};
    // Header and tree are checked as one range, so a buffer that has room for the header alone
    // stays untouched.
    auto* const place = bytesOf(buffer, serializedBufferOffset, header.serializedSize, __func__);
    if (!place) return;
    std::memcpy(place, &header, sizeof header);
    // The tree follows the header without a gap. Unlike in copyAndCompactAccelerationStructure(),
    // the two ranges must not overlap, as memcpy requires.
    std::memcpy(place + sizeof header, tree, tree->usedSize);
}

// ---- What it does not have

#define UNRECOGNIZED(method, parameters, selector) \
    void Builder::method parameters { throw TLQException::unrecognizedSelector(selector); }

// The parameter lists stand in parentheses so that their commas, even the one inside
// std::span<..., 7>, do not split the macro's arguments. Overloads such as the two
// deserializeAccelerationStructure() differ only in that list, which therefore has to match the
// declaration in the class exactly.
UNRECOGNIZED(refitAccelerationStructure,
             (Structure*, TLQAccelerationStructureDescriptor*, Structure*, GantrelTellanBuffer*,
              std::uint64_t),
             "refitAccelerationStructure:descriptor:destination:scratchBuffer:scratchBufferOffset:")
UNRECOGNIZED(copyAccelerationStructure, (Structure*, Structure*),
             "copyAccelerationStructure:toAccelerationStructure:")
UNRECOGNIZED(writeCompactedAccelerationStructureSize,
             (Structure*, GantrelTellanBuffer*, std::uint64_t, std::uint64_t),
             "writeCompactedAccelerationStructureSize:toBuffer:offset:sizeDataType:")
UNRECOGNIZED(writeDeserializedPrimitiveAccelerationStructureSizes,
             (GantrelTellanBuffer*, std::uint64_t, GantrelTellanBuffer*, std::uint64_t),
             "writeDeserializedPrimitiveAccelerationStructureSizes:serializedOffset:toBuffer:"
             "sizesBufferOffset:")
UNRECOGNIZED(serializeInstanceAccelerationStructure,
             (Structure*, Structures, GantrelTellanBuffer*, std::uint64_t),
             "serializeInstanceAccelerationStructure:primitiveAccelerationStructures:toBuffer:"
             "serializedBufferOffset:")
UNRECOGNIZED(serializeAccelerationStructure, (Structure*, GantrelTellanBuffer*, std::uint64_t),
             "serializeAccelerationStructure:toBuffer:serializedBufferOffset:")
UNRECOGNIZED(deserializePrimitiveAccelerationStructure,
             (Structure*, GantrelTellanBuffer*, std::uint64_t),
             "deserializePrimitiveAccelerationStructure:fromBuffer:serializedBufferOffset:")
UNRECOGNIZED(deserializeInstanceAccelerationStructure,
             (Structure*, Structures, GantrelTellanBuffer*, std::uint64_t),
             "deserializeInstanceAccelerationStructure:primitiveAccelerationStructures:fromBuffer:"
             "serializedBufferOffset:")
UNRECOGNIZED(deserializeAccelerationStructure, (Structure*, GantrelTellanBuffer*, std::uint64_t),
             "deserializeAccelerationStructure:fromBuffer:serializedBufferOffset:")
UNRECOGNIZED(deserializeAccelerationStructure,
             (Structure*, Structures, GantrelTellanBuffer*, std::uint64_t),
             "deserializeAccelerationStructure:primitiveAccelerationStructures:fromBuffer:"
             "serializedBufferOffset:")
UNRECOGNIZED(writeGeometrySizeOfAccelerationStructure,
             (Structure*, GantrelTellanBuffer*, std::uint64_t),
             "writeGeometrySizeOfAccelerationStructure:toBuffer:sizeBufferOffset:")
UNRECOGNIZED(writeGeometryOfAccelerationStructure,
             (Structure*, GantrelTellanBuffer*, std::uint64_t),
             "writeGeometryOfAccelerationStructure:toBuffer:geometryBufferOffset:")
UNRECOGNIZED(writeGenericBVHStructureSizesOfAccelerationStructure,
             (Structure*, GantrelTellanBuffer*, std::uint64_t),
             "writeGenericBVHStructureSizesOfAccelerationStructure:toBuffer:sizesBufferOffset:")
UNRECOGNIZED(writeGenericBVHStructureOfAccelerationStructure,
             (Structure*, std::span<const TLQDataReference, 7>),
             "writeGenericBVHStructureOfAccelerationStructure:headerBuffer:headerBufferOffset:"
             "innerNodeBuffer:innerNodeBufferOffset:leafNodeBuffer:leafNodeBufferOffset:"
             "primitiveBuffer:primitiveBufferOffset:geometryBuffer:geometryOffset:"
             "instanceTransformBuffer:instanceTransformOffset:controlPointBuffer:"
             "controlPointBufferOffset:")
#undef UNRECOGNIZED
