/// How a program that runs over the pixels of a tile uses the tile's memory: which units of it the
/// program writes, and whether the hardware can shade overlapping triangles in one pass. Compiled
/// programs say it for each render target; the hardware wants one mask for all of them.
#pragma once

#include <array>
#include <cstdint>

#include "driver/hardware/draw_buffer_state.h"
#include "driver/hardware/primitive_state_words.h"

namespace Zarn {

struct CompiledProgram;
struct ProgramTables;

struct ShaderPassInfo {
    std::uint32_t mask = 0;  ///< of written units
    /// Some units are read and written, or written only in part.
    bool needsSecondPass = false;
};

/// Bits of the mask. Programs that lay out the image block of a tile themselves use some of them
/// for that.
inline constexpr std::uint32_t passMaskBits = 17, imageBlockBits = 8;

/// `read`, `written`: four bits for each render target, one for each unit. The mask gets `limit`
/// bits; targets that do not fit have units put together. Open formats take no units.
ShaderPassInfo zarnsGetShaderPassInfo(std::uint32_t limit, const _CorvicDrawBufferState& state,
                                      std::uint64_t read, std::uint64_t written);

/// The whole mask of a program; empty while the format of any target is open. `reservedBits`: 0, or
/// `imageBlockBits`.
ShaderPassInfo getShaderPassInfo(const ProgramTables& tables, const _CorvicDrawBufferState& state,
                                 std::uint32_t reservedBits);

/// What a program says about its passes whatever the render targets are. Pipelines and encoders
/// derive the words again when targets become known late.
struct FragmentPassRules {
    static FragmentPassRules read(const CompiledProgram& program);

    std::uint32_t reservedBits = 0;  ///< of the mask, for a layout of its own
    std::int8_t mode = 0;            ///< 0: opaque; 1 and 2: it may discard or replace what it sees
    bool readsTargets = false;
    bool selectsSampleMask = false, isOpaqueInTwoPasses = false, keepsTrianglesApart = false;

    bool replacesDepth() const { return mode == 2; }
    bool mayDiscard() const { return mode == 1 || replacesDepth(); }

    struct Words {
        RasterControl control;
        TagFlush flush;
    };
    /// `keepsSecondPassApart`: its triangles are not merged where they meet.
    Words derive(const ShaderPassInfo& info, bool keepsSecondPassApart) const;
    /// For a program without a layout of its own. `read`, `written`: as above.
    Words derive(const _CorvicDrawBufferState& state, std::uint64_t read, std::uint64_t written,
                 bool keepsSecondPassApart) const;
    std::uint32_t passType(bool needsSecondPass) const;
};

// ---- Programs that begin a tile

enum class PassControlMaskType : std::uint8_t { whole, besideImageBlock, none };

/// The mask of a program that serves many passes: it depends on the targets that it fills in this
/// one, a bit for each.
std::uint32_t calculateBackgroundObjectBits(PassControlMaskType type,
                                            const _CorvicDrawBufferState& state,
                                            std::uint32_t filled);

}  // namespace Zarn
