/// Names for the fields of the tables that only programs of render passes have. Those called
/// `value` are handed on without a meaning of their own.
#pragma once

#include <cstdint>

namespace Zarn {

/// Tables in the roots of the metadata.
struct RenderTable {
    enum : unsigned {
        fragment = 2,  ///< beside the program

        // Beside what says how to load it.
        vertex = 1,
        targetMasks = 2,
        vertexVaryings = 4,
        fragmentLink = 5,
        tessellation = 6,
        mesh = 9,  ///< instead of `vertex`, behind mesh functions

        // In the root of what only this generation has.
        vertexArchitecture = 0,
        fragmentArchitecture = 1,
        tileArchitecture = 2,
    };
};

// ---- Fragment programs

struct FragmentField {
    enum : unsigned {
        outputValue = 0,
        passMode = 1,
        inputs = 2,
        readMasks = 5,  // of an image block with a layout of its own, in two halves
        writtenMasks = 6,
        readMasksHigh = 7,
        writtenMasksHigh = 8,
        value9 = 9,
    };
};
/// Of the second part that some fragment programs have; its inputs are where those of the first
/// are.
struct SecondFragmentField {
    enum : unsigned { temporaries = 0, outputValue = 1 };
};

/// An input of a fragment program.
struct FragmentInputField {
    enum : unsigned { kind = 0, varying = 1, components = 2, destination = 3, slotOffset = 4 };
};
/// Those without a name here are handled by number.
enum FragmentInputKind : std::int8_t {
    varyingInput = 1,
    firstSlotInput = 6,
    primitiveIdentifierInput = 7,
    pairInput = 8,  ///< two of them, told apart by `varying`
    varyingInput9 = 9,
    varyingInput10 = 10,
};

/// How a fragment program meets the vertex program and the render targets.
struct FragmentLinkField {
    enum : unsigned {
        varyings = 0,
        moreVaryings = 1,
        outputOfVarying = 2,
        outputs = 3,
        readsFirstSlot = 4,
        value5 = 5,
        value6 = 6,
        varyingFlag = 9,
        readsTargets = 11,

        // Functions that a program calls for targets that its compiler did not know.
        discarded = 12,
        written = 13,
        read = 14,
        writtenFloats = 15,
        written32Bits = 16,
        writtenWidths = 17,
        writtenAgain = 18,
        writtenAgainFloats = 19,
        writtenAgain32Bits = 20,
        writtenAgainWidths = 21,
        undefined = 22,
        isGL = 23,
        usesFastMath = 24,
        readFloats = 25,
        read32Bits = 26,
        readWidths = 27,
        rounding = 28,
        hasFixedSampleCount = 33,
    };
};

/// Four bits for each render target.
struct TargetMaskField {
    enum : unsigned { keepsTrianglesApart = 0, read = 1, written = 2, depthQualifier = 4 };
};

struct FragmentArchitectureField {
    enum : unsigned { selectsSampleMask = 0, imageBlockLayout = 2, sampleLength = 3 };
};
struct TileArchitectureField {
    enum : unsigned { setsValue9 = 0, sampleLength = 2, threads = 3, telemetry = 4 };
};

// ---- Vertex programs

/// Flags of outputs that not every program has, behind mesh functions. For vertex functions they
/// are the fields of the architecture's table, in order.
struct MeshOutputField {
    enum : unsigned {
        first = 16,
        second = 17,
        special = 19,
        special2 = 20,
        withFirstAndSecond = 21
    };
};

/// An output of a vertex program. The first ones are the same in all lists and have no varying.
struct VertexOutputField {
    static constexpr unsigned fixedOutputs = 6;
    enum : unsigned { isNotInterpolated = 0, location = 2, interpolation = 3, name = 4 };
};

}  // namespace Zarn
