/// Programs that run over the pixels of a tile, compiled and ready to be drawn with: fragment
/// functions, and tile functions, which see the tile's memory as a whole.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "driver/hardware/draw_buffer_state.h"
#include "driver/hardware/primitive_state_words.h"
#include "driver/programs/shader_pass_information.h"
#include "driver/programs/user_variant.h"
#include "driver/programs/varying_table.h"

namespace Zarn {

/// What both have.
class PixelProgramVariant : public UserProgramVariant {
public:
    void updateWithRuntimeState(const DynamicLoader::RuntimeState& linked);
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) const override;

    /// A block of primitive state. Draws add the addresses of the state-load program and of the
    /// varying table.
    FragmentStateWords stateWords;
    FragmentStateWords executeIndirectWords;  ///< for draws of indirect command buffers
    const std::unique_ptr<const ProgramVaryingTable> varyingTable;
    const std::uint64_t dirtyGroups;  ///< see dirty_arguments.h
    const FragmentPassRules passRules;
    const std::uint32_t imageBlockSampleLength;

protected:
    /// `varyings`: there always is a table.
    PixelProgramVariant(ProgramParts& parts, const _CorvicDrawBufferState& drawBuffers,
                        std::unique_ptr<const ProgramVaryingTable> varyings);
    const ShaderPassInfo passInfo;  ///< for the render targets that it was compiled for

private:
    void patchLoadShaderHeader(const CompiledProgram& program);
    FragmentStateWords describe(const ESLStateLoadEncoderGen1& encoder, std::uint32_t registers,
                                const ProgramParts& parts) const;
};

// ---- Fragment functions

/// What a fragment program says of its inputs to the compiler of the vertex program.
struct FragmentProgramVaryings {
    std::string first, second;
    bool flag = false;
};

/// Programs that were compiled without knowing their render targets call functions to read and to
/// write them. This says which ones they need: a bit for each target, or two for widths, which are
/// one less than the number of components.
struct FramebufferAccess {
    struct Values {
        std::uint32_t targets = 0, areFloats = 0, have32Bits = 0, widths = 0;
    };
    Values read, written;
    Values writtenAgain;  ///< with another type
    std::uint32_t undefined = 0, discarded = 0, rounding = 0;
    bool isGL = false, usesFastMath = false, hasFixedSampleCount = false;
};

class FragmentProgramVariant final : public PixelProgramVariant {
public:
    struct Request {
        ProgramRequest program = {};
        _CorvicDrawBufferState drawBuffers = {};
        /// Blending or write masks of a target were not known, or the compiler cannot express them.
        bool leavesBlendingOpen = false;
    };
    /// None when the image breaks its own structure. `original`: what to copy in place of an image.
    static std::unique_ptr<FragmentProgramVariant> make(
        Device& device, Ref<platform::Data> image, const Request& request,
        const UserProgramVariant* original = nullptr);
    /// The same program once more, with memory of its own: for whoever wants to link it.
    std::unique_ptr<FragmentProgramVariant> clone() const;
    DylibBuiltinState::MainBuiltinPsoState builtinState() const override {
        return {.sampleCounts = {sampleCounts[0], sampleCounts[1]}};
    }

    FragmentProgramVaryings varyings;
    /// The vertex program must pass it on.
    bool readsPrimitiveIdentifier = false;
    FragmentOutputSelects outputSelects;

    // ---- Render targets

    /// Something about them was open, so functions for it must be linked.
    const bool statelessPSO, openRtPartitionOffsets;
    bool hasOpenTargets() const { return statelessPSO || openRtPartitionOffsets; }
    FramebufferAccess framebufferAccess;
    /// Nothing for a stateless program: its pipeline derives the words.
    FragmentPassRules::Words pass;
    std::uint32_t targetsRead = 0, targetsWritten = 0;  ///< four bits each
    std::uint8_t depthQualifier = 0;
    std::array<std::uint32_t, 2> sampleCounts;  ///< of the pass, and of its color targets

    // ---- What pipelines report

    std::uint32_t registers = 0;  ///< that count for spilling
    std::uint32_t outputValue = 0;
    std::array<bool, 4> reflection{};

private:
    FragmentProgramVariant(ProgramParts& parts, const Request& request,
                           std::unique_ptr<const ProgramVaryingTable> varyings);
    void readInputs(const ProgramTables& tables);
    void readTargets(const ProgramTables& tables);
    void readFigures(const CompiledProgram& program);
    std::uint32_t spillRegisters() const override { return registers; }

    const Request _request;
};

// ---- Tile functions

class TileProgramVariant final : public PixelProgramVariant {
public:
    struct Request {
        ProgramRequest program = {};
        std::uint32_t maxTotalThreadsPerThreadgroup = 0;  ///< 0: the function decides
        bool isEndOfTile = false;  ///< of the driver: it stores what a pass leaves in the tile
    };
    /// None when the image breaks its own structure. `original`: what to copy in place of an image.
    static std::unique_ptr<TileProgramVariant> make(Device& device, Ref<platform::Data> image,
                                                    const Request& request,
                                                    const UserProgramVariant* original = nullptr);
    std::unique_ptr<TileProgramVariant> clone() const;

    std::uint32_t declaredThreads = 0;  ///< of a threadgroup; 0: none are declared
    std::uint32_t maximumThreads = 0;   ///< in a rectangle of even sides
    bool telemetry = false;

private:
    TileProgramVariant(ProgramParts& parts, const Request& request,
                       std::unique_ptr<const ProgramVaryingTable> varyings);

    const Request _request;
};

namespace Fenwo {
using FragmentProgramVariant = Zarn::FragmentProgramVariant;
using TileProgramVariant = Zarn::TileProgramVariant;
}  // namespace Fenwo

}  // namespace Zarn
