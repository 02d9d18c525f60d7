/// What the driver's kernels do that build trees for the GPU's own traversal, copy and serialize
/// them. The driver launches long chains of them; here one kernel of each chain does the work and
/// leaves the others nothing to do.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace platform::gpu {

struct Launch;

struct BVHKernel {
    std::uint32_t number;
    std::vector<std::uint32_t> buffers;
    void (*run)(Launch&);
};
constexpr std::uint32_t bvhKernelCount = 183;
/// Those that do anything.
std::span<const BVHKernel> bvhKernels();

}  // namespace platform::gpu
