/// Functions that read and write a render target for programs that were compiled without knowing
/// it. The compiler makes a library of each. What the function is called follows from what it does,
/// so that whoever links it finds it there.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "driver/hardware/draw_buffer_state.h"
#include "driver/hardware/program_key_words.h"

namespace Zarn {

/// How a program accesses the target. Widths are one less than the number of components.
struct FramebufferAccessWord : Word<FramebufferAccessWord> {
    struct Bit0 : Constant<0, 1, 1> {};
    struct WriteMask : Field<1, 4> {};
    struct Discards : Flag<5> {};
    struct Reads : Flag<6> {};  ///< else it writes
    struct HasLogicOperation : Flag<7> {};
    struct LogicOperation : Field<8, 5> {};
    struct IsFloat : Flag<13> {};
    struct Has32Bits : Flag<14> {};
    struct Width : Field<15, 2> {};
    struct WritesAgain : Flag<17> {};  ///< with another type
    struct SecondIsFloat : Flag<18> {};
    struct SecondHas32Bits : Flag<19> {};
    struct SecondWidth : Field<20, 2> {};
    struct Undefined : Flag<22> {};
    struct IsGL : Flag<23> {};
    struct FastMath : Flag<24> {};
    struct Absent : Flag<25> {};  ///< there is no such target
    struct Rounding : Field<26, 2> {};
    struct FixedSampleCount : Flag<28> {};
    using Fields =
        FieldList<Bit0, WriteMask, Discards, Reads, HasLogicOperation, LogicOperation, IsFloat,
                  Has32Bits, Width, WritesAgain, SecondIsFloat, SecondHas32Bits, SecondWidth,
                  Undefined, IsGL, FastMath, Absent, Rounding, FixedSampleCount>;
};

/// All that the function depends on; part of the key under which it is compiled.
struct FramebufferFunction {
    std::uint32_t kind = 0x200, reserved = 0;
    CorvicDrawBuffer target;
    DrawBuffersInCommon common;
    BlendWord blend;
    FramebufferAccessWord access;

    friend bool operator==(const FramebufferFunction&, const FramebufferFunction&) = default;

    std::string name() const;

private:
    std::string targetName() const;
    template <class IsFloat, class Has32Bits, class Width>
    std::string typeName() const;
};
static_assert(sizeof(FramebufferFunction) == 24);

inline std::string FramebufferFunction::targetName() const {
    using T = CorvicDrawBuffer;
    using C = DrawBuffersInCommon;
    constexpr std::array<const char*, 32> formats = {
        "Invalid", "SRGBUnorm8", "Snorm8",  "Unorm8",           "Sint8",
        "Uint8",   "Snorm16",    "Unorm16", "Sint16",           "Uint16",
        "Sint32",  "Uint32",     "F16",     "F16SignedClamped", "F16UnsignedClamped",
        "XR10",    "XRF16",      "F32",     "Uint1010102",      "Unorm1010102",
        "F9e5",    "F111110",    "SRGBXR10"};
    constexpr std::array<const char*, 8> swizzles = {"RGBA", "BGRA", "RABG", "RAGB",
                                                     "GABR", "GBRA", "A000", ""};
    const auto* const format = formats[target.get<T::SourceFormat>()];
    auto text = std::string(format ? format : "") + '.' +
                std::to_string(target.get<T::Components>()) + '.' +
                swizzles[target.get<T::Swizzle>()];
    if (target.get<T::GammaCorrection>()) text += ".gammaCorrection";
    if (target.get<T::Packed>()) text += ".packed";
    const bool isInTile =
        target.get<T::KnownInTile>() || (common.get<C::SpillsKnown>() && !common.get<C::Spills>());
    return text + (isInTile ? ".vouchedNoLIBSpilling"
                            : ".LIBSpilling." +
                                  std::to_string(1u << common.get<C::ColorSampleCountLog2>()));
}

template <class IsFloat, class Has32Bits, class Width>
std::string FramebufferFunction::typeName() const {
    const auto width = access.get<Width>();
    return (width ? ".v" + std::to_string(width + 1) : ".") + (access.get<IsFloat>() ? 'f' : 'i') +
           (access.get<Has32Bits>() ? "32" : "16");
}

inline std::string FramebufferFunction::name() const {
    using A = FramebufferAccessWord;
    const auto call = [](const char* name, std::uint64_t argument) {
        return std::string(name) + '(' + std::to_string(argument) + ')';
    };
    auto text =
        (access.get<A::Reads>() ? "corvic.read_framebuffer." : "corvic.write_framebuffer.") +
        targetName();
    if (blend.get<BlendWord::Enabled>()) text += call(".blend", blend.raw());
    if (access.get<A::HasLogicOperation>()) {
        text += call(".logic_op", access.get<A::LogicOperation>());
    }
    text += call(".color_mask", access.get<A::WriteMask>());
    text += typeName<A::IsFloat, A::Has32Bits, A::Width>();
    if (access.get<A::WritesAgain>() && !access.get<A::Reads>()) {
        text += typeName<A::SecondIsFloat, A::SecondHas32Bits, A::SecondWidth>();
    }
    if (access.get<A::Discards>()) text += ".discard";
    if (access.get<A::Undefined>()) text += ".undef";
    if (access.get<A::IsGL>()) text += ".gl";
    if (access.get<A::FastMath>()) text += ".fast_math";
    if (access.get<A::Absent>()) text += ".null";
    text += call(".rtz", access.get<A::Rounding>());
    if (common.get<DrawBuffersInCommon::UsesSlabs>()) text += ".slabs";
    if (access.get<A::FixedSampleCount>()) {
        text +=
            call(".fixed_sample_count", 1u << common.get<DrawBuffersInCommon::SampleCountLog2>());
    }
    return text;
}

}  // namespace Zarn
