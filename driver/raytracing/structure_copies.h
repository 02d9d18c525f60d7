/// Finished structures are copied, compacted, serialized and asked about. Kernels find out how much
/// of a structure is in use; the CPU never looks into one.
#pragma once

#include <span>

#include "driver/raytracing/builder_stream.h"
#include "driver/raytracing/deferred_batches.h"

namespace Zarn {

// ---- Deferred

/// Whether the blocks of a copy can be counted.
bool isCopyable(const DeferredBatch::Copy& copy);
void encodeCopies(BuilderStream& stream, std::span<const DeferredBatch::Copy> copies);
void encodeCopyAndCompact(BuilderStream& stream, const DeferredBatch::Copy& copy);
/// Answers the address of the record. `bytes`: of the size.
std::uint64_t newCompactedSizeParams(BuilderStream& stream,
                                     const GantrelTellanAccelerationStructure& structure,
                                     std::uint64_t destination, std::uint32_t bytes);
void encodeWriteCompactedSizes(BuilderStream& stream, std::span<const std::uint64_t> records);

// ---- At once. Addresses are those of the application's buffers with their offsets.

void encodeSerializedSize(BuilderStream& stream,
                          const GantrelTellanAccelerationStructure& structure,
                          std::uint64_t destination);
void encodeDeserializedSize(BuilderStream& stream, std::uint64_t serialized,
                            std::uint64_t destination);
void encodeSerializationData(BuilderStream& stream,
                             const GantrelTellanAccelerationStructure& structure,
                             std::uint64_t destination);
void encodeTraversalDepth(BuilderStream& stream,
                          const GantrelTellanAccelerationStructure& structure,
                          std::uint64_t destination);

/// `children`: those that the structure's instances place; none for a structure of primitives.
/// `destination` and `serialized`: with as many bytes as are there, at least the header's.
void encodeSerialize(BuilderStream& stream, const GantrelTellanAccelerationStructure& structure,
                     const GantrelInstancedStructures* children, const BuilderBuffer& destination);
void encodeDeserialize(BuilderStream& stream, const GantrelTellanAccelerationStructure& structure,
                       const GantrelInstancedStructures* children, const BuilderBuffer& serialized);

}  // namespace Zarn
