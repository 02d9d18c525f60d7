#include "platform/gpu/depth_stencil_unit.h"

#include <utility>

#include "platform/runtime/mutex.h"

namespace platform::gpu {
namespace {

struct Held {
    Mutex lock;
    std::shared_ptr<const DepthStencilUnit> unit;
};

/// Never destroyed, since passes may still run at the end of the process.
Held& held() {
    static auto& held = *new Held;
    return held;
}

}  // namespace

void setDepthStencilUnit(DepthStencilUnit unit) {
    auto added = std::make_shared<const DepthStencilUnit>(std::move(unit));
    std::lock_guard guard(held().lock);
    std::swap(held().unit, added);
}

std::shared_ptr<const DepthStencilUnit> depthStencilUnit() {
    std::lock_guard guard(held().lock);
    return held().unit;
}

}  // namespace platform::gpu
