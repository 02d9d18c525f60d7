/// Finished trees: copies of them, and their serialized form.
#pragma once

#include <cstdint>
#include <functional>

#include "driver/hardware/bvh_builder_records.h"

namespace platform::gpu {

struct Launch;

/// Only the used bytes, and only as many as there is room for.
void copyStructure(const Launch& launch, const Zarn::CopyParams& copy);

std::uint64_t instancesOf(const Zarn::BVHHeader& header);

// ---- Serialized structures. In a file, children are known by their place in a list.

void writeSerializedHeader(const Launch& launch, const Zarn::SerializeParams& params);
/// `placeOf`: of the structure with that index.
void nameChildrenByPlace(const Launch& launch, std::uint64_t tree,
                         const std::function<std::uint32_t(std::uint32_t index)>& placeOf);
/// The bytes come from a file, and nobody has looked at them. Answers the number of instances.
std::uint32_t loadSerialized(const Launch& launch, std::uint64_t from, std::uint64_t to,
                             const Zarn::DeserializeParams& params);
/// Tables by place: 32 and 64 bits wide.
struct BVHChildren {
    std::uint64_t indices = 0, addresses = 0;
    std::uint32_t count = 0;
};
void connectChildren(const Launch& launch, std::uint64_t tree, const BVHChildren& children);

}  // namespace platform::gpu
