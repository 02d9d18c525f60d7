/// Programs that the driver itself draws with in a render pass. Nothing of an application is bound
/// to them and nothing is linked; the driver's table for each of them is small.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "driver/hardware/blit_program_words.h"
#include "driver/programs/argument_gathering.h"
#include "driver/programs/program_variant.h"
#include "driver/programs/shader_pass_information.h"
#include "driver/programs/state_tokens.h"
#include "driver/programs/varying_table.h"
#include "driver/programs/vertex_outputs.h"

namespace Zarn {

// ---- Argument tables. `values` is the address of the program's copy of such words.

namespace Fenwo {

struct PassthroughVertexArgumentTable {
    std::uint64_t vertices = 0;  ///< address; three numbers each
    std::uint64_t gap08 = 0, gap10 = 0;
    std::uint64_t values = 0;
};
/// The dummy fragment program has the same.
struct ClearVisibilityArgumentTable {
    std::uint64_t results = 0;  ///< address of the pass's visibility results
    std::uint64_t gap08 = 0;
    std::uint64_t values = 0;
};

struct BlitFastClearVertexArgumentTable {
    std::uint64_t arguments = 0;  ///< address of a `FastClearArguments`
    std::uint64_t memory = 0;     ///< what is cleared: headers or texels of a level
    std::uint64_t values = 0;
};

/// Of points that blit.
struct BlitVertexArgumentTable {
    std::array<std::uint64_t, 6> gap00{};
    std::uint64_t readTextures = 0, samplers = 0;  ///< in the argument block
};
static_assert(sizeof(BlitVertexArgumentTable) == 8 * 8);

}  // namespace Fenwo

/// What they tell their program, see `BlitValue`.
struct BlitVertexDriverTable {
    std::uint64_t sourceAddress = 0, destinationAddress = 0;
    std::uint64_t values = 0;  ///< address of the program's copy of these words
    TexelPair sourceOrigin = {};
    std::uint32_t rowSamples = 0;
    std::uint32_t sourceSlice = 0;
    std::uint32_t firstSourceCommand = 0, firstCommand = 0;
    std::uint32_t gap2C = 0;
};
static_assert(sizeof(BlitVertexDriverTable) == 48);

/// What a blit that is drawn tells its program, see `BlitDrawValue`.
struct BlitFragmentDriverTable {
    TexelPair sourceOrigin;
    std::uint32_t width = 0, height = 0;
    std::uint32_t rowTexels = 0, rowSamples = 0;
    std::uint32_t sourceSlice = 0;
    std::array<std::uint32_t, 8> gap18{};
    std::uint64_t values = 0;  ///< address of the program's copy of these words
};
static_assert(sizeof(BlitFragmentDriverTable) == 64);
/// What mipmaps that are drawn have in its place, see `MipmapDrawValue`.
struct MipmapDriverTable {
    std::uint32_t baseLevel = 0, level = 0;
    std::uint32_t width = 0, height = 0;
    std::uint32_t levelCount = 0;
    std::uint32_t gap14 = 0;
    std::uint32_t sliceCount = 0;
    std::array<std::uint32_t, 7> gap1C{};
    std::uint64_t values = 0;
};
static_assert(sizeof(MipmapDriverTable) == sizeof(BlitFragmentDriverTable));
namespace Fenwo {
struct BlitFragmentArgumentTable {
    std::array<std::uint64_t, 7> gap00{};
    std::array<std::uint64_t, 4> buffers{};
    std::uint64_t readTextures = 0, writtenTextures = 0, samplers = 0;  ///< in the argument block
    std::array<std::uint64_t, 17> gap70{};
};
static_assert(sizeof(BlitFragmentArgumentTable) == 31 * 8);
}  // namespace Fenwo

/// Rectangles over tiles: in each of up to two regions, one for all of its tiles or one a tile.
struct TileDispatchVertexArgumentTable {
    template <class T>
    using Regions = std::array<T, 2>;

    float tileWidth = 0, tileHeight = 0;
    Regions<float> extentX{}, extentY{};  ///< of a rectangle, in pixels
    Regions<std::uint32_t> tilesAcross{}, tilesDown{}, firstTileX{}, firstTileY{};
    std::uint32_t layer = 0;
    std::uint32_t gap3C = 0;
    std::uint64_t values = 0;
};
static_assert(sizeof(TileDispatchVertexArgumentTable) == 18 * 4);

// ---- Vertex programs

class DriverVertexProgramVariant final : public ProgramVariant, public VertexOutputState {
public:
    /// What differs between them.
    struct Kind {
        const ArgumentTableLayout& layout;
        const ArgumentStage& arguments;
        /// What the compiler may ask for. Nothing: its first argument, whatever it is, is the
        /// address at the start of the table.
        std::span<const ValueSource> values;
        bool rasterizes;
        bool hasVaryings;  ///< else nobody reads its outputs
    };
    static const Kind passthrough, clearVisibility, tileDispatch, fastClear, blit;

    /// None when the image breaks its own structure.
    static std::unique_ptr<const DriverVertexProgramVariant> make(
        Device& device, const CorvicDeserializedReply& reply, const Kind& kind);
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) const override;

    const ProgramArguments arguments;
    const VDMEncoderGen4::VsStateToken token;

private:
    DriverVertexProgramVariant(Device& device, const CompiledProgram& program, const Kind& kind,
                               ProgramArguments arguments, const VertexOutputs& outputs);
};

// ---- Fragment programs

/// Shades nothing, but the pixels are seen.
class DummyFeedbackFragmentProgramVariant final : public ProgramVariant {
public:
    /// None when the image breaks its own structure.
    static std::unique_ptr<const DummyFeedbackFragmentProgramVariant> make(
        Device& device, const CorvicDeserializedReply& reply);

    const ProgramArguments arguments;
    FragmentStateWords stateWords;
    FragmentPassRules::Words pass;
    FragmentOutputSelects outputSelects;

private:
    DummyFeedbackFragmentProgramVariant(Device& device, const CompiledProgram& program,
                                        ProgramArguments arguments);
};

/// Draws blits: each pixel that it shades is a copied texel, or a part of one.
class BlitFragmentProgramVariant final : public ProgramVariant {
public:
    /// None when the image breaks its own structure.
    static std::unique_ptr<const BlitFragmentProgramVariant> make(
        Device& device, const CorvicDeserializedReply& reply,
        const _CorvicDrawBufferState& drawBuffers);
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) const override;

    const ProgramArguments arguments;
    FragmentStateWords stateWords;
    FragmentPassRules::Words pass;

private:
    BlitFragmentProgramVariant(Device& device, const CompiledProgram& program,
                               ProgramArguments arguments,
                               std::unique_ptr<const ProgramVaryingTable> varyings,
                               const _CorvicDrawBufferState& drawBuffers);

    const std::unique_ptr<const ProgramVaryingTable> _varyings;
};

namespace Fenwo {
using BlitFragmentProgramVariant = Zarn::BlitFragmentProgramVariant;
using BlitVertexProgramVariant = DriverVertexProgramVariant;
using PassthroughVertexProgramVariant = DriverVertexProgramVariant;
using ClearVisibilityVertexProgramVariant = DriverVertexProgramVariant;
using DummyFeedbackFragmentProgramVariant = Zarn::DummyFeedbackFragmentProgramVariant;
}  // namespace Fenwo

}  // namespace Zarn
