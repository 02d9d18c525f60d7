/// Dispatches whose size only the GPU knows get well-shaped threadgroups too: a program of the
/// driver looks at the size first. In a serial pass it runs before each of them. In a concurrent
/// one it runs once behind each barrier, for all dispatches up to the next; its place in the
/// control stream stays empty until there is one.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/compute_words.h"
#include "driver/hardware/threadgroup_requests.h"

namespace Zarn {

class ComputeContext;

class ThreadgroupBatches {
public:
    /// `onlyBlits`: all sizes are known, so the program needs no place.
    ThreadgroupBatches(ComputeContext& context, bool onlyBlits)
        : _context(context), _onlyBlits(onlyBlits) {}

    /// What comes next cannot be in the same batch as what came before.
    void beginNext();
    /// Answers where the dispatch finds its size.
    std::uint64_t add(ThreadgroupRequest request);

private:
    static constexpr std::uint32_t mostRequests = 96;
    /// In the control stream. Words of 0 fields do nothing.
    struct Place {
        std::array<Synchronise, sizeof(DirectLaunch) / sizeof(Synchronise)> launch;
        Synchronise barrier;
    };

    void launch();

    ComputeContext& _context;
    const bool _onlyBlits;
    Place* _place = nullptr;  ///< only in concurrent passes
    ThreadgroupRequest* _requests = nullptr;
    std::uint16_t* _count = nullptr;  ///< of the open batch
};

}  // namespace Zarn
