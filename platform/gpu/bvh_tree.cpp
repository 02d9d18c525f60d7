/*
 * Grows a tree in two steps: `growTree` settles which boxes lie under which node, then
 * `encloseTree` writes boxes into the nodes. Growing goes level by level over one array of items,
 * which the cuts reorder in place, so groups are plain spans of it. `cut` weighs places by surface
 * area but cuts only behind multiples of 8 or 64, which keeps the count of nodes within
 * `mostNodes`. Enclosing runs up the tree for exact boxes, then down for rounded fractions.
 */
#include "platform/gpu/bvh_tree.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace platform::gpu {
namespace {

using Zarn::BVHBox;
using Zarn::BVHNode;

constexpr std::size_t width = BVHNode::width;

struct Item {
    BVHBox box;
    std::uint32_t number;

    // Halves are added, since the sum of two large floats could overflow. A box whose lower end
    // lies above its upper one counts as lying at 0.
    float middle(int axis) const {
        return box.lower[axis] <= box.upper[axis] ? box.lower[axis] / 2 + box.upper[axis] / 2 : 0;
    }
};
using Items = std::span<Item>;

double halfArea(const BVHBox& box) {
    double sides[3];
    for (int axis = 0; axis < 3; ++axis) {
        sides[axis] = std::max(double(box.upper[axis]) - box.lower[axis], 0.0);
    }
    return sides[0] * sides[1] + sides[1] * sides[2] + sides[2] * sides[0];
}

// ---- One cut

struct Cut {
    int axis = 0;
    std::size_t before = 0;  ///< items on the lower side
};

/// Tries some places on one axis: the cheapest halves are small and hold few items.
class Bins {
public:
    Bins(Items items, int axis) : _axis(axis) {
        auto start = std::numeric_limits<double>::max(), end = -start;
        for (const auto& item : items) {
            start = std::min<double>(start, item.middle(axis));
            end = std::max<double>(end, item.middle(axis));
        }
        const auto size = end - start;
        // No items, or one middle for all: the axis offers no cut, and the division below would be
        // by zero.
        if (!(size > 0)) return;
        for (const auto& item : items) {
            // With middles from 0 to 8, one at 4 gets 4 / 8 * 16 = bin 8. The greatest gets 16,
            // one past the end, and is moved into bin 15.
            const auto place = std::size_t((item.middle(axis) - start) / size * count);
            auto& bin = _bins[std::min(place, count - 1)];
            bin.box.add(item.box);
            ++bin.items;
        }
        _isFlat = false;
    }

    // Sums the costs from the top bin down, then walks up with the lower side and adds what lies
    // above each border. `best` and `cost` carry over from axis to axis, and a tie keeps the
    // earlier cut.
    void improve(Cut& best, double& cost) const {
        if (_isFlat) return;
        std::array<double, count> above{};  ///< costs of what lies from a bin on
        Bin sum;
        for (auto i = count; i-- > 0;) {
            sum.add(_bins[i]);
            above[i] = halfArea(sum.box) * double(sum.items);
        }
        sum = {};
        for (std::size_t i = 1; i < count; ++i) {
            sum.add(_bins[i - 1]);
            const auto whole = halfArea(sum.box) * double(sum.items) + above[i];
            if (whole >= cost) continue;
            cost = whole;
            best = {_axis, sum.items};
        }
    }

private:
    static constexpr std::size_t count = 16;
    struct Bin {
        BVHBox box;
        std::size_t items = 0;
        void add(const Bin& other) {
            box.add(other.box);
            items += other.items;
        }
    };

    int _axis;
    bool _isFlat = true;
    std::array<Bin, count> _bins;
};

/// Cuts behind a multiple of `unit`, neither side getting much less than a quarter.
std::size_t cut(Items items, std::size_t unit) {
    Cut best{0, items.size() / 2};
    auto cost = std::numeric_limits<double>::infinity();
    for (int axis = 0; axis < 3; ++axis) Bins(items, axis).improve(best, cost);

    const auto units = (items.size() - 1) / unit;  // more than these would leave nothing
    const auto wanted = std::clamp(best.before, items.size() / 4, items.size() - items.size() / 4);
    // 20 items in units of 8, best cut at 10: `units` is 19 / 8 = 2 and (10 + 4) / 8 = 1, so 8 go
    // below and 12 above. There must be more items than `unit`, or the bounds of this clamp would
    // cross.
    const auto before = std::clamp<std::size_t>((wanted + unit / 2) / unit, 1, units) * unit;
    std::nth_element(
        items.begin(), items.begin() + std::ptrdiff_t(before), items.end(),
        [&](const Item& a, const Item& b) { return a.middle(best.axis) < b.middle(best.axis); });
    return before;
}

/// The items of each child of a node.
std::vector<Items> groupsOf(Items items) {
    std::vector<Items> groups{items};
    if (items.size() <= width) {
        groups.clear();
        for (std::size_t i = 0; i < items.size(); ++i) groups.push_back(items.subspan(i, 1));
        return groups;
    }
    // 9 to 64 items end in at most 8 groups of at most 8, so the nodes below hold only leaves.
    // Larger sets are cut at multiples of 64, which leaves a remainder in one group at most.
    const auto unit = items.size() > width * width ? width * width : width;
    while (groups.size() < width) {
        auto largest = std::max_element(groups.begin(), groups.end(),
                                        [](Items a, Items b) { return a.size() < b.size(); });
        if (largest->size() <= unit) break;
        const auto before = cut(*largest, unit);
        // Taken before the span shrinks. The push comes last, since it can move the vector and
        // leave `largest` dangling.
        const auto rest = largest->subspan(before);
        *largest = largest->first(before);
        groups.push_back(rest);
    }
    return groups;
}

}  // namespace

BVHTopology growTree(std::span<const BVHBox> boxes) {
    std::vector<Item> items;
    items.reserve(boxes.size());
    for (const auto& box : boxes) items.push_back({box, std::uint32_t(items.size())});

    struct Work {
        Items items;
        std::uint32_t level;
    };
    std::vector<Work> below;  ///< what each node is made of
    if (!items.empty()) below.push_back({items, 1});
    BVHTopology tree;
    for (std::size_t i = 0; i < below.size(); ++i) {
        // Copied, since pushing children can move `below`.
        const auto [own, level] = below[i];
        BVHNode node{};
        // Nodes are appended in the order of `below`, so the children pushed next get the numbers
        // from here on without a gap.
        node.firstNode = std::uint32_t(below.size());
        node.firstLeaf = std::uint32_t(tree.leaves.size());
        for (const auto group : groupsOf(own)) {
            if (group.size() == 1) {
                tree.leaves.push_back(group[0].number);
                ++node.leafCount;
            } else {
                below.push_back({group, level + 1});
                ++node.nodeCount;
            }
        }
        tree.nodes.push_back(node);
        tree.depth = level;
    }
    return tree;
}

/// Groups of 64 have a node, and one for each 8 boxes. Above them every node has 8 children, or as
/// few as 2 groups: a tree with U groups has at most (4U - 1) / 7 of these.
std::uint64_t mostNodes(std::uint64_t boxes) {
    if (boxes <= width) return boxes != 0;
    // 100 boxes make 2 groups: 13 nodes over the boxes, 2 over the groups and (8 - 1) / 7 = 1
    // above, 16 in all.
    const auto groups = (boxes + width * width - 1) / (width * width);
    return (boxes + width - 1) / width + groups + (4 * groups - 1) / 7;
}

// ---- Boxes

namespace {

/// The narrowest fractions of `own` that hold the child.
void writeBox(BVHNode& node, std::size_t child, const BVHBox& own, const BVHBox& box) {
    for (int axis = 0; axis < 3; ++axis) {
        const auto start = own.lower[axis], end = own.upper[axis];
        const auto size = double(end) - start;
        const auto fraction = [&](float place) {
            return size > 0 ? std::clamp((double(place) - start) / size * 255, 0.0, 255.0) : 0.0;
        };
        // In a parent from 0 to 10, a child from 2.5 to 5 has the fractions 63.75 and 127.5,
        // stored as 63 and 128. The loops then widen these until the box as read back holds the
        // child, whatever rounding does there.
        auto lower = std::uint8_t(fraction(box.lower[axis]));
        while (lower > 0 && BVHNode::place(start, end, lower) > box.lower[axis]) --lower;
        auto upper = std::uint8_t(std::ceil(fraction(box.upper[axis])));
        while (upper < 255 && BVHNode::place(start, end, upper) < box.upper[axis]) ++upper;
        node.lower[child][axis] = lower;
        node.upper[child][axis] = upper;
    }
}

}  // namespace

BVHBox encloseTree(std::span<BVHNode> nodes, std::span<const BVHBox> leafBoxes) {
    const auto childBox = [&](const BVHNode& node, std::size_t child, const auto& nodeBoxes) {
        return child < node.nodeCount ? nodeBoxes[node.firstNode + child]
                                      : leafBoxes[node.firstLeaf + child - node.nodeCount];
    };
    std::vector<BVHBox> boxes(nodes.size());
    // Backwards, since children have higher numbers: their boxes are complete when the parent adds
    // them.
    for (auto i = nodes.size(); i-- > 0;) {
        const std::size_t children = nodes[i].nodeCount + nodes[i].leafCount;
        for (std::size_t child = 0; child < children; ++child) {
            boxes[i].add(childBox(nodes[i], child, boxes));
        }
    }
    const auto root = boxes.empty() ? BVHBox() : boxes.front();
    // A child's fractions count from its parent's box as that was rounded.
    for (std::size_t i = 0; i < nodes.size(); ++i) {
        auto& node = nodes[i];
        const auto own = boxes[i];
        const std::size_t children = node.nodeCount + node.leafCount;
        for (std::size_t child = 0; child < children; ++child) {
            writeBox(node, child, own, childBox(node, child, boxes));
            if (child < node.nodeCount) {
                // The loop reaches this child later and then measures from the box that its
                // parent's fractions give.
                boxes[node.firstNode + child] = node.boxOf(std::uint32_t(child), own);
            }
        }
    }
    return root;
}

}  // namespace platform::gpu
