/// An application's list of what must be resident whenever a command buffer runs that uses the
/// list. The framework keeps the list; this turns it into the identifiers that the kernel knows.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "platform/gantrel/resource.h"

class ZarnFenworFamilyResidencySet : public GantrelTellanResidencySet {
public:
    bool _commitAddedAllocations(_TLQAllocation* const* added, std::uint64_t addedCount,
                                 _TLQAllocation* const* removed,
                                 std::uint64_t removedCount) override;

private:
    /// How many members of the set use a resource: pipelines share code, and textures of a sparse
    /// heap its pages.
    using SubResourceRefCountMap = std::unordered_map<GantrelTellanResource*, std::uint32_t>;

    bool addsFirstUse(GantrelTellanResource& resource);
    bool removesLastUse(GantrelTellanResource& resource);

    SubResourceRefCountMap _subResourceRefCounts;
};
