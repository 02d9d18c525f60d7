/// Trees of eight children a node over any boxes: which boxes lie under which node, and what the
/// nodes say of them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "driver/hardware/bvh_records.h"

namespace platform::gpu {

/// Children have higher numbers than their parents. Over nothing there are no nodes.
struct BVHTopology {
    std::vector<Zarn::BVHNode> nodes;   ///< without boxes
    std::vector<std::uint32_t> leaves;  ///< the number of the box that each stands for
    std::uint32_t depth = 0;
};
/// One more node for eight boxes, and for eight of those, and above them hardly more than there
/// must be, so that a tree never outgrows what drivers reserve for it.
BVHTopology growTree(std::span<const Zarn::BVHBox> boxes);

/// Of a tree over so many boxes.
std::uint64_t mostNodes(std::uint64_t boxes);

/// Writes the boxes of all nodes and answers that of the root. `leafBoxes`: in the order of the
/// leaves.
Zarn::BVHBox encloseTree(std::span<Zarn::BVHNode> nodes, std::span<const Zarn::BVHBox> leafBoxes);

}  // namespace platform::gpu
