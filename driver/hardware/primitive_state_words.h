/// Words of primitive state that programs decide: what they hand from the vertices to the pixels,
/// and how their pixels are shaded. Pipelines and encoders put them together with their own.
#pragma once

#include <cstdint>

#include "driver/hardware/word.h"

namespace Zarn {

// ---- From vertices to pixels

/// In front of a list of inputs.
struct VaryingHeader : Word<VaryingHeader> {
    struct SlotEnd : Field<0, 7> {};  ///< one past the slots that are interpolated
    struct Components : Field<8, 7> {};
    using Fields = FieldList<SlotEnd, Components>;
};
/// An input of a program that shades pixels: up to four numbers, from the output of its vertices or
/// from the rasterizer.
struct VaryingEntry : Word<VaryingEntry> {
    struct ComponentsMinusOne : Field<0, 2> {};
    struct Interpolated : Flag<2> {};
    struct Mode : Field<3, 2> {};  ///< how it is interpolated; else which vertex gives the value
    struct Source : Field<5, 3> {};
    struct Slot : Field<8, 7> {};  ///< of the vertex program's outputs
    struct Destination : Field<16, 7> {};
    using Fields = FieldList<ComponentsMinusOne, Interpolated, Mode, Source, Slot, Destination>;
};

// ---- Shading

struct RasterControl : Word<RasterControl> {
    struct TagWriteDisable : Flag<21> {};
    struct TwoPassOpaque : Flag<22> {};
    struct SampleMaskSelect : Flag<25> {};
    struct TriangleMergeDisable : Flag<26> {};
    struct PassType : Field<29, 3> {};
    using Fields =
        FieldList<TagWriteDisable, TwoPassOpaque, SampleMaskSelect, TriangleMergeDisable, PassType>;
};

struct TagFlush : Word<TagFlush> {
    struct Data : Field<0, 17> {};  ///< units of tile memory that are written
    struct VisibilityIndex : Field<17, 15> {};
    using Fields = FieldList<Data, VisibilityIndex>;
};

// ---- Programs that begin a tile

struct BackgroundObjectNeeds : Word<BackgroundObjectNeeds, std::uint64_t> {
    struct Codes : Field<0, 15> {};
    struct PassMask : Field<15, 17> {};
    using Fields = FieldList<Codes, PassMask>;
};
struct BackgroundObjectProgram : Word<BackgroundObjectProgram, std::uint64_t> {
    struct Codes : Field<0, 6> {};
    struct Address : Field<6, 58, 6> {};
    using Fields = FieldList<Codes, Address>;
};

}  // namespace Zarn
