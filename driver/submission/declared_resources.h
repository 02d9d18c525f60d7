/// What an application says its encoder uses, beside what it binds. Every record of the encoder
/// must know of it, so a new record is told again; the context keeps it until then.
#pragma once

#include <cstdint>
#include <vector>

#include "driver/submission/context_common.h"
#include "platform/gantrel/resource.h"

class GantrelTellanResidencySet;

namespace Zarn {

class DeclaredResources {
public:
    // Usages are those of `ContextCommon::useResourceCommon`.

    void use(ContextCommon& context, GantrelTellanResource& resource, std::uint32_t usage,
             std::uint32_t groupUsage);
    void useHeap(ContextCommon& context, _TLQAllocation& heap, std::uint32_t usage);
    void useResidencySet(ContextCommon& context, GantrelTellanResidencySet& set,
                         std::uint32_t usage);
    /// For a new record.
    void useAgain(ContextCommon& context) const;

    /// Calls `visit(resource, usage)` with each that is known one by one, also with those of heaps.
    template <class Visitor>
    void each(Visitor&& visit) const {
        for (const auto& [resource, usage, groupUsage] : _resources) visit(*resource, usage);
        for (const auto& heap : _heaps) {
            heap.object->enumResources(
                [&](GantrelTellanResource& resource) { visit(resource, heap.usage); });
        }
    }

    struct Resource {
        GantrelTellanResource* resource;
        std::uint32_t usage, groupUsage;
    };
    const std::vector<Resource>& resources() const { return _resources; }

private:
    template <class T>
    struct Use {
        T* object;
        std::uint32_t usage;
    };
    std::vector<Resource> _resources;
    std::vector<Use<_TLQAllocation>> _heaps;
    std::vector<Use<GantrelTellanResidencySet>> _residencySets;
};

}  // namespace Zarn
