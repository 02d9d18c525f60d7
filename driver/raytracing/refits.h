/// A tree stays as it is while what it stands on moves: its boxes are made anew, from the leaves
/// up, in place or in a copy.
#pragma once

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

}  // namespace Zarn
