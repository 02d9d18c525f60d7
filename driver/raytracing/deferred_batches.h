/// Builds, refits and copies wait until their encoder ends, or until a command that cannot wait.
/// Those that have nothing to do with each other share a batch and run side by side; batches run
/// one after the other.
#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "driver/raytracing/build_records.h"
#include "platform/gantrel/acceleration_structure.h"

namespace Zarn {

/// Bytes of a buffer.
struct BufferRange {
    std::uint64_t buffer = 0;  ///< its address
    std::uint64_t offset = 0, size = 0;

    static BufferRange of(const GantrelTellanAccelerationStructure& structure) {
        return {structure.buffer()->gpuAddress(), structure.bufferOffset(), structure.size()};
    }
};

/// The bytes that a set of commands reads or writes.
class AccessedRanges {
public:
    /// Also when the new range ends just where an old one begins.
    bool overlaps(const BufferRange& range) const;
    void insert(const BufferRange& range);

private:
    struct Interval {
        std::uint64_t start, end;
    };
    std::unordered_map<std::uint64_t, std::vector<Interval>> _intervals;  ///< by buffer
};

struct DeferredBatch {
    using Structure = Ref<GantrelTellanAccelerationStructure>;
    struct Copy {
        Structure source, destination;
    };

    std::vector<TopDownBuild> topDownBuilds;
    std::vector<MediumBuild> mediumBuilds;
    std::vector<SmallBuild> smallBuilds[3];  ///< by how widely they count
    std::vector<Refit> refits;
    std::vector<Copy> copies, compactingCopies;
    std::vector<std::uint64_t> compactedSizes;  ///< addresses of their records

    AccessedRanges reads, writes;
    bool closed = false;  ///< takes no further command
};

struct DeferredCommand {
    const GantrelTellanAccelerationStructure* source = nullptr;
    const GantrelTellanAccelerationStructure* destination = nullptr;
    BufferRange range = {};  ///< what it writes beside the destination
    /// Depends on structures that it only names, so it runs alone.
    bool isolated = false;
};

class DeferredBatches {
public:
    /// For the command to be added. Batches stay where they are.
    DeferredBatch& getBatchForCommand(const DeferredCommand& command);

    std::deque<DeferredBatch> take() { return std::exchange(_batches, {}); }

private:
    std::deque<DeferredBatch> _batches;
};

}  // namespace Zarn
