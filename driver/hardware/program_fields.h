/// The fields of the two tables that a compiler writes into its images for each program.
#pragma once

namespace Zarn {

/// Fields of the table that says what the program needs. Those called `value` are handed on without
/// a meaning of their own.
struct ProgramField {
    enum : unsigned {
        temporaries = 0,
        uniformRegisters = 1,
        loadOperations = 2,
        bufferBytes = 3,  // sizes of the areas of the argument block, and what stands in them
        buffers = 4,
        textureBytes = 5,
        textures = 6,
        samplerBytes = 7,
        samplers = 8,
        valueBytes = 9,
        values = 10,
        samplerAreaBytes = 11,
        constantSamplers = 12,
        constants = 13,
        spillBytes = 14,
        writesMemory16 = 16,
        storesTextures = 17,
        writesMemory18 = 18,
        instructions = 20,
        branches = 24,
        constantPhase = 26,
        linkedBuffers = 27,
        threadgroupBytes = 28,
        specialRegisters = 29,
        invariantSpillBytes = 31,
        fragmentStateCode = 32,
        countsForBinary = 34,
        threadMemoryBytes = 36,  // kept in the memory of the threadgroup, by each thread
        value37 = 37,
        interfaceRegisters = 38,
        simdGroupMemoryBytes = 39,  // the same, by each SIMD group
        hasLoadValue41 = 40,
        threadDataBytes = 41,  // of its own, at the end of each thread's memory
        preloadFlag = 43,
        usesMemory = 45,
        globalBuffers = 49,
        globalTextures = 50,
        globalTexturesHigh = 51,
        globalSamplers = 52,
        globalValues = 53,
        writesMemory54 = 54,
    };
};

/// Fields of the table that says how to load it.
struct LoadField {
    enum : unsigned {
        programIdentifier = 1,
        typeName = 2,
        constantSamplers = 3,
        samplerMasks = 4,
        constantPhaseStarts = 5,
        entryOffset = 6,
        functionName = 7,
        tableTextures = 9,
        tableTexturesHigh = 10,
        writtenTextures = 11,
        writtenTexturesHigh = 12,
        samplers = 13,
        reachableTextures = 14,
        highWords = 15,
        taggedConstants = 16,
        taggedTwice = 17,
        announce = 18,
        moduleDataBytes = 20,  // what linked code keeps for each thread
        moduleDataAlignment = 21,
        moduleData = 22,
        largeStack = 23,
        samplerIdentifiers = 30,
        maximumThreads = 31,
        mainDataBytes = 34,
        reachableTexturesMiddle = 36,
        reachableTexturesHigh = 37,
        requestHash = 38,
        visibleFunctions = 40,
    };
};

}  // namespace Zarn
