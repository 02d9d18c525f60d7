/// Spreads the commands of an encoder for acceleration structures over the hardware's substreams,
/// so that each waits for just those that touch the same memory. An encoder that groups its
/// commands into batches, as the driver's own does, needs none: so far, only tests have such an
/// encoder.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "platform/gantrel/acceleration_structure.h"
#include "platform/gantrel/compute_encoder.h"

namespace Zarn {

/// The size of a build. Primitives that move count once for each keyframe.
std::uint64_t ProgressBinsGetPrimitiveCountFromDescriptor(
    const TLQAccelerationStructureDescriptor& descriptor);

class ADSCommandProgressBins {
public:
    /// Of a command, in any unit; for builds they count for each primitive.
    struct Costs {
        float fixed, perUnit, fixedBuild, perPrimitive;
    };
    /// `slotCount`: buffers are told apart by that many numbers. `hasVirtualSubstreams`: the
    /// encoder opens one for each command, and ranges of buffers count.
    ADSCommandProgressBins(GantrelTellanComputeCommandEncoder& encoder, const Costs& costs,
                           std::uint16_t substreamCount, std::uint32_t slotCount,
                           bool hasVirtualSubstreams);

    enum class Work { other, build };
    /// Chooses the substream with the least to do. `size`: bytes or entries; of a build see above.
    void begin(Work work, std::uint64_t size);
    void end();

    // ---- In between, for all that the command touches

    enum class Access : std::uint64_t { read, write };
    void synchronize(const GantrelTellanBuffer* buffer, Access access);
    void synchronize(const GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t length,
                     Access access);
    void synchronize(GantrelInstancedStructures structures, Access access);
    /// The structures that a build of instances reads; all work when only the GPU knows them.
    void synchronize(const TLQAccelerationStructureDescriptor& descriptor, Access access);

private:
    struct Range {
        std::uint64_t start = 0, end = ~0ull;
    };
    struct BufferUsage {
        Access access;
        Range range;
        std::uint32_t progress, substream;
    };

    void synchronize(const GantrelTellanBuffer& buffer, Access access, const Range& range);
    void wait(std::uint32_t progress, std::uint32_t substream);
    void waitForAll();

    GantrelTellanComputeCommandEncoder& _encoder;
    const Costs _costs;
    const bool _hasVirtualSubstreams;
    std::vector<float> _loads;  ///< by substream
    std::uint32_t _substream = 0;
    float _pendingCost = 0;
    std::uint32_t _progress = 0;  ///< the next value

    // With virtual substreams.
    std::multimap<const GantrelTellanBuffer*, BufferUsage> _pending, _recorded;
    // Without.
    std::vector<std::optional<std::uint32_t>> _slots;  ///< the last values that were signalled
    std::set<std::uint32_t> _touched;
};

}  // namespace Zarn
