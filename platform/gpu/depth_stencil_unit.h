/// The part of the GPU that loads and stores depth and stencil of render passes. It is no program,
/// but takes the layouts of textures, which the platform does not know: whoever knows them does its
/// work here too.
#pragma once

#include <functional>
#include <memory>

#include "driver/hardware/kernel_records.h"
#include "platform/gpu/pass_tiles.h"
#include "platform/gpu/stand_in.h"

namespace platform::gpu {

struct DepthStencilUnit {
    using Work =
        std::function<void(const Launch&, const Zarn::Zarn3DCommandCommonRec&, PassTiles&)>;
    Work begin;  ///< fills the tiles with what was there, or with the clear values
    Work end;    ///< stores what the record says
};

/// Kept for the rest of the process.
void setDepthStencilUnit(DepthStencilUnit unit);
std::shared_ptr<const DepthStencilUnit> depthStencilUnit();

}  // namespace platform::gpu
