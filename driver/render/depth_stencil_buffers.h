/// The words that tell a render command where depth and stencil are, and which of them it loads and
/// stores. A pass may resolve them too: at once, if the samples are not wanted, else in a command
/// of its own behind the pass.
#pragma once

#include <cstdint>

#include "driver/hardware/depth_stencil_buffer_words.h"
#include "driver/hardware/kernel_records.h"
#include "driver/render/framebuffer_driver_config.h"
#include "driver/render/store_actions.h"

namespace Zarn {

struct DepthStencilOperations : Word<DepthStencilOperations, std::uint16_t> {
    struct LoadDepth : Flag<0> {};
    struct StoreDepth : Flag<1> {};
    struct LoadStencil : Flag<2> {};
    struct StoreStencil : Flag<3> {};
    using Fields = FieldList<LoadDepth, StoreDepth, LoadStencil, StoreStencil>;
};

/// In the order of the record.
struct DepthStencilBuffers {
    DepthStencilControl control;
    DepthStencilSize size;
    DepthStencilSurface depthLoad{}, depthStore{}, stencilLoad{}, stencilStore{};

    void writeTo(Zarn3DCommandCommonRec& record) const;
};

struct DepthStencilPlan {
    DepthStencilPlan(const FramebufferDriverConfig& config, const StoreActions& actions);

    DepthStencilBuffers pass;     ///< for the commands that draw
    DepthStencilBuffers resolve;  ///< for the one that resolves what they stored

    DepthStencilOperations present;
    DepthStencilOperations resolved;  ///< by a command of its own; none: there is no such command
    // On top of what encoders ask for.
    DepthStencilOperations firstLoads, lastStores;
    DepthStencilOperations notLoaded, notStored;  ///< by the first and by the last command
};

}  // namespace Zarn
