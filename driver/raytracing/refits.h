/// A tree stays as it is while what it stands on moves: its boxes are made anew, from the leaves
/// up, in place or in a copy.
#pragma once

#include <span>

#include "driver/raytracing/build_records.h"

namespace Zarn {

struct RefitRequest {
    GantrelTellanAccelerationStructure* source;
    const TLQAccelerationStructureDescriptor* descriptor;
    GantrelTellanAccelerationStructure* destination;  ///< the source itself: in place
    std::uint64_t options;
};
Refit prepareRefit(BuilderStream& stream, const RefitRequest& request);
void encodeRefit(BuilderStream& stream, const Refit& refit);
/// Side by side, as far as they can be.
void encodeRefits(BuilderStream& stream, std::span<const Refit> refits);

// ---- Their parts

/// What moves with the primitives or instances is copied into the structure.
void encodeRefitData(BuilderStream& stream, const Refit& refit);
void encodeRefitPrimitiveData(BuilderStream& stream, const Refit& refit);
void encodeRefitBoxes(BuilderStream& stream, const Refit& refit);
/// Levels that lie higher have so few nodes that several threads work on each.
std::uint32_t firstWideRefitLevel(const BuilderStream& stream);
/// For trees that were cut from the root.
void setRefitMemory(BuilderStream& stream);

}  // namespace Zarn
