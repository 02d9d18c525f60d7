/// Small pieces of hardware state that several encoders write: viewports, blocks of primitives, and
/// what launches and draws say of their programs.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/compute_words.h"
#include "driver/hardware/primitive_state_words.h"
#include "driver/hardware/token_words.h"
#include "driver/programs/state_load_encoder.h"

namespace Zarn {

/// What a program takes of the hardware, in the codes of its launch words.
struct ProgramCodes {
    /// `uniformRegisters`: that the program itself uses. `customBorderColors`: so large are its
    /// samplers.
    ProgramCodes(const ESLStateLoadEncoderGen1& encoder, std::uint32_t uniformRegisters,
                 bool customBorderColors = false);
    std::uint64_t uniforms, images, samplers, constantPhase, length;
};

/// Fills in what the program of an indirect launch needs.
void patchPipelineParams(LaunchHeader& header, LaunchProgram& program,
                         const ESLStateLoadEncoderGen1& encoder, std::uint32_t uniformRegisters,
                         bool customBorderColors = false);
/// For a program whose samplers end at this register.
std::uint64_t samplerCode(std::uint32_t samplers, bool customBorderColors);

// ---- Viewports

struct ViewportImpl {
    double originX, originY, width, height, near, far;
};

namespace PPPEncoderGen5 {

class RasterToken {
public:
    static constexpr std::size_t mostViewports = 16;

    /// True when two of them overlap. More than there is room for do not count.
    bool setViewports(const ViewportImpl* viewports, std::uint32_t count);
    /// Writes 8 bytes and 32 for each viewport; answers the end.
    std::uint8_t* emit(std::uint8_t* destination) const;

    ViewportHeader header;
    std::array<ClipRegion, mostViewports> clips;  ///< filled by whoever knows the scissors

private:
    struct Transform {
        float offsetX, scaleX, offsetY, scaleY, offsetDepth, scaleDepth;
    };
    std::uint32_t count() const {
        return std::uint32_t(header.get<ViewportHeader::CountMinusOne>()) + 1;
    }

    ViewportFlags _flags;
    std::array<Transform, mostViewports> _transforms{};
};

}  // namespace PPPEncoderGen5

// ---- Primitives of the driver's own

namespace ISPPFEncoderGen2 {

struct PrimitiveBlock {
    /// Room for the values of each vertex, zeroed.
    struct VertexEncoder {
        std::uint32_t count = 0;
        std::uint8_t *destination = nullptr, *start = nullptr, *end = nullptr;
    };
    struct Control {
        PrimitiveBlockControl kind;
        PrimitiveBlockAddress address;
    };
    /// The vertices' own bytes stand in front; the caller writes them.
    Control emit(std::uint8_t* destination, std::uint64_t gpuAddress,
                 VertexEncoder& vertices) const;

    std::uint32_t programNeeds = 0, program = 0;  ///< see `PrimitiveBlockStart`
    std::uint32_t first = 0;
    PrimitiveBlockKinds kinds;
    std::array<std::uint32_t, 6> others{};  ///< the one after `kinds`, then the optional ones
    PrimitiveBlockLayout layout;
    PrimitiveBlockTail tail;
    std::uint32_t vertexCount = 1;
};

}  // namespace ISPPFEncoderGen2

// ---- Vertex programs

namespace Fenwo {

struct VsStateConfig {
    std::uint32_t uniformRegisters = 0, spillBytes = 0, special = 0;
    std::uint32_t firstOutputs = 0, outputMaskWidth = 0, secondOutputs = 0;
    /// Outputs beside the usual ones.
    struct OutputFlags : Word<OutputFlags> {
        struct First : Flag<0> {};
        struct Second : Flag<1> {};
        struct Special : Field<2, 3> {};
        struct Last : Flag<5> {};
        struct PrimitiveIdentifier : Flag<6> {};  ///< the fragment program reads it
        struct Separate : Flag<7> {};
        using Fields = FieldList<First, Second, Special, Last, PrimitiveIdentifier, Separate>;
    } outputFlags{};
};

}  // namespace Fenwo

namespace VDMEncoderGen4 {

struct VsStateToken {
    /// `provokingVertexMode` is 0 to 2.
    VsStateToken(const ESLStateLoadEncoderGen1& encoder, const Fenwo::VsStateConfig& config,
                 bool rasterizes, std::uint32_t provokingVertexMode, bool customBorderColors);

    VertexStageKind kind;
    VertexStageNeeds needs;
    VertexStageProgram program;
    VertexStageOutputs outputs;
    VertexStageMode mode;
    VertexStageAmplification amplification;
};
static_assert(sizeof(VsStateToken) == 24);

}  // namespace VDMEncoderGen4

// ---- Fragment programs

/// `code`: the compiler's. Draws add the addresses, and the program's owner its inputs.
FragmentStateWords fragmentStateWords(const ESLStateLoadEncoderGen1& encoder,
                                      std::uint32_t uniformRegisters, bool customBorderColors,
                                      std::uint8_t code);

}  // namespace Zarn
