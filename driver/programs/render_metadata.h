/// Names for the fields of the tables that only programs of render passes have. Those called
/// `value` are handed on without a meaning of their own.
#pragma once

namespace Zarn {

/// Tables in the roots of the metadata.
struct RenderTable {
    enum : unsigned {
        fragment = 2,  ///< beside the program: see `FragmentField`

        // Beside what says how to load it.
        vertex = 1,       ///< see `VertexField`
        targetMasks = 2,  ///< see `TargetMaskField`
        vertexVaryings = 4,
        fragmentLink = 5,  ///< see `FragmentLinkField`
        tessellation = 6,
        mesh = 9,  ///< instead of `vertex`, behind mesh programs

        // In the root of what only this generation has.
        vertexArchitecture = 0,
        fragmentArchitecture = 1,
        tileArchitecture = 2,
    };
};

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

/// An input of a fragment program.
struct FragmentInputField {
    enum : unsigned { kind = 0, varying = 1, components = 2, destination = 3, slotOffset = 4 };
};

/// How the inputs of a fragment program meet the outputs of the vertex program.
struct FragmentLinkField {
    enum : unsigned { outputOfVarying = 2, outputs = 3 };
};

/// An output of a vertex program. The first ones are the same in all lists and have no varying.
struct VertexOutputField {
    static constexpr unsigned fixedOutputs = 6;
    enum : unsigned { isNotInterpolated = 0, location = 2, interpolation = 3, name = 4 };
};

/// Four bits for each render target.
struct TargetMaskField {
    enum : unsigned { keepsTrianglesApart = 0, read = 1, written = 2, depthQualifier = 4 };
};

}  // namespace Zarn
