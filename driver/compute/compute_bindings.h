/// What is bound to a compute encoder.
#pragma once

#include "driver/compute/argument_tables.h"
#include "driver/hardware/driver_slots.h"
#include "driver/hardware/resource_usage.h"
#include "driver/programs/program_writer.h"
#include "driver/programs/stage_bindings.h"

namespace Zarn {

class ComputeBindings final : public StageBindings {
public:
    ComputeBindings(ShaderBufferBounds bounds, const NullTextureWords& nullTexture,
                    std::uint64_t nullBuffer)
        : StageBindings(stage, {driver.buffers, driver.secondAddresses}, bounds, nullTexture,
                        nullBuffer) {
        // The base is built before `driver`, so the clearing waits for the body, where both exist.
        reset();
    }

    /// As if nothing had ever been bound.
    void reset() {
        driver = {};
        StageBindings::reset();
    }

    /// False for an argument that there is not, and for more than can be counted for all together.
    bool setThreadgroupMemoryLength(std::uint64_t length, std::uint64_t index) {
        // 35 lengths of 16777216 bytes add up to 587202560, which still fits the 32 bits of the
        // offsets that `placeThreadgroupArguments` writes. An index of 35 or more is refused
        // before the array is touched.
        constexpr std::uint64_t most = 1 << 24;
        if (index >= driver.threadgroupLengths.size() || length > most) return false;
        driver.threadgroupLengths[index] = std::uint32_t(length);
        return true;
    }

    ComputeDriverArgumentTable driver;
    // Built from `driver`, so it has to be declared after it: members are initialised in the order
    // of their declaration. `dispatch` hands it on for launches that use these bindings and no
    // other argument table.
    const StageTables tables = tablesOf(driver, sources());

private:
    static constexpr Stage stage{
        ResourceGroupBindingType::computeBuffers, ResourceGroupBindingType::computeTextures,
        resourceUsageRead, resourceUsageWrite,
        SlotMask::of({ComputeSlot::divisionTable, ComputeSlot::imageStates,
                      ComputeSlot::pixelBackEndStates, ComputeSlot::imageExtras,
                      ComputeSlot::samplerStates, ComputeSlot::passConstants,
                      ComputeSlot::intersectionFunctionTables, ComputeSlot::visibleFunctionTables,
                      ComputeSlot::linkTable, ComputeSlot::constructorTable,
                      ComputeSlot::accelerationStructures, ComputeSlot::thirdLinkTable,
                      ComputeSlot::globals, ComputeSlot::tensorStates, 65, 66})};
};

}  // namespace Zarn
