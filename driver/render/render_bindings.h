/// What is bound to the stages of a render encoder.
#pragma once

#include "driver/hardware/resource_usage.h"
#include "driver/programs/program_writer.h"
#include "driver/programs/stage_bindings.h"
#include "driver/render/argument_tables.h"

namespace Zarn {

/// With the driver's table of the stage.
template <class DriverTable, const StageBindings::Stage& stage>
class RenderStageBindings final : public StageBindings {
public:
    RenderStageBindings(ShaderBufferBounds bounds, const NullTextureWords& nullTexture)
        : StageBindings(stage, {driver.buffers, driver.secondAddresses}, bounds, nullTexture, 0) {
        reset();
    }

    DriverTable driver;
    const StageTables tables = tablesOf(driver, sources());
};

// Tables that the driver binds are only read, and in no group of the application.
inline constexpr SlotMask renderDriverTables =
    SlotMask::of({47, 48, 51, 52, 54, 55, 56, 57, 59, 60, 61, 65, 66, 68, 69});
inline constexpr StageBindings::Stage vertexStage{
    ResourceGroupBindingType::vertexBuffers, ResourceGroupBindingType::vertexTextures,
    resourceUsageRead, resourceUsageWrite, renderDriverTables};
inline constexpr StageBindings::Stage fragmentStage{
    ResourceGroupBindingType::fragmentBuffers, ResourceGroupBindingType::fragmentTextures,
    resourceUsageFragmentRead, resourceUsageFragmentWrite, renderDriverTables};
inline constexpr StageBindings::Stage tileStage{
    ResourceGroupBindingType::tileBuffers, ResourceGroupBindingType::tileTextures,
    resourceUsageFragmentRead, resourceUsageFragmentWrite, renderDriverTables};

using VertexBindings = RenderStageBindings<VertexDriverArgumentTable, vertexStage>;
using FragmentBindings = RenderStageBindings<FragmentDriverArgumentTable, fragmentStage>;
using TileBindings = RenderStageBindings<TileDriverArgumentTable, tileStage>;

}  // namespace Zarn
