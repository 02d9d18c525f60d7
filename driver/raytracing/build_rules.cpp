#include "driver/raytracing/build_rules.h"

#include <algorithm>

namespace Zarn {

std::uint16_t nodeMemoryLength(const BVHDescriptor& d) {
    constexpr std::uint32_t bytesOfPrimitive = 96;
    const bool isNew = d.riaGen >= 5, dedups = d.isVertDeduplicationOnPositionEnabled();
    const std::uint32_t blocks = dedups ? (isNew ? 8896 : 8128) : (isNew ? 5056 : 4288);
    auto bytes = d.maxPrimitivesPerInnerNode * bytesOfPrimitive;
    if (d.getPrimLeafEncodingMode() != PrimLeafEncodingMode::plain) bytes = std::max(bytes, blocks);
    if (d.isQTBEnabled()) {
        const bool isPlain = !isNew && (d.isRefittable() || d.isFastBuild()) && !dedups;
        bytes = std::max(bytes, isPlain ? 64 : (blocks + 124) & 0x7F00);
    }
    return std::uint16_t(bytes);
}

}  // namespace Zarn
