/// Where programs find what the driver keeps for them: buffer slots behind those of applications.
/// Compilers ask for them by these numbers.
#pragma once

#include <cstdint>

namespace Zarn {

/// In places that programs are told: an offset in threadgroup memory, not an address.
inline constexpr std::uint32_t inThreadgroupMemory = 1u << 31;

/// Those before it are the application's.
inline constexpr std::uint32_t firstDriverSlot = 31;

/// Of kernels, object and mesh functions among them.
struct ComputeSlot {
    enum : std::uint32_t {
        dispatch = 35,
        threads = 36,
        divisionTable = 37,
        stageInRegion = 40,  ///< of a dispatch whose threads are vertices
        imageStates = 42,
        pixelBackEndStates = 43,
        readTextures = 44,  ///< in the program's own argument block, as the next one
        writtenTextures = 45,
        imageExtras = 46,
        samplerStates = 47,
        samplers = 48,  ///< in the program's own argument block
        passConstants = 49,
        intersectionFunctionTables = 50,
        visibleFunctionTables = 51,
        slice = 55,
        linkTable = 56,
        constructorTable = 58,
        accelerationStructures = 59,
        thirdLinkTable = 62,  ///< which no pipeline here has
        globals = 63,         ///< in the program's own argument block
        tensorStates = 64,
        wholeDispatch = 67,
        tools = 68,
        last = tools
    };
};

/// The same for all stages of a render pass.
struct RenderSlot {
    enum : std::uint32_t {
        tessellationFactors = 35,
        depthRanges = 35,  ///< of fragment programs
        patchIndices = 39,
        controlPointIndices = 41,
        firstVertex = 44,  ///< address of the number
        baseInstance = 45,
        baseInstanceValue = 46,
        imageStates = 47,
        pixelBackEndStates = 48,
        readTextures = 49,  ///< in the program's own argument block, as the next one
        writtenTextures = 50,
        imageExtras = 51,
        samplerStates = 52,
        samplers = 53,  ///< in the program's own argument block
        accelerationStructures = 54,
        intersectionFunctionTables = 55,
        passConstants = 56,
        visibleFunctionTables = 57,
        viewMappings = 58,
        linkTable = 59,
        constructorTable = 60,
        globals = 61,  ///< in the program's own argument block
        toolsIndirection = 62,
        statelessMetadata = 63,
        tensorStates = 66,
        toolsDispatch = 67,
    };
};

}  // namespace Zarn
