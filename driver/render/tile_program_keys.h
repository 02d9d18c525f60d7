/// Which programs load and store the tiles of a render pass, as the keys under which they are
/// compiled. Values only: the programs themselves are found or compiled by whoever starts the pass.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "driver/compiler/program_key.h"
#include "driver/hardware/pixel_back_end_words.h"
#include "driver/render/framebuffer_driver_config.h"

namespace Zarn {

/// Colour attachment i is stored by slot i and resolved by slot i + 8.
constexpr std::size_t storeSlotCount = 16;
using StoreSlotMask = std::uint16_t;
constexpr std::size_t resolveSlot(std::size_t attachment) {
    return attachment + colorAttachmentCount;
}
constexpr StoreSlotMask slotBit(std::size_t slot) { return StoreSlotMask(1u << slot); }
constexpr StoreSlotMask slotPair(std::size_t attachment) {
    return slotBit(attachment) | slotBit(resolveSlot(attachment));
}
using StoreStates = std::array<PixelBackEndState, storeSlotCount>;

/// `primitiveNumbering`: as the device tells the compiler.
BackgroundObjectProgramKey backgroundObjectKey(const FramebufferDriverConfig& config,
                                               const _CorvicDrawBufferState& drawBuffers,
                                               std::uint32_t primitiveNumbering = 0);
/// Loads everything that `pass` has in its tiles: for a pass that goes on after a split.
BackgroundObjectProgramKey resumeKey(const BackgroundObjectProgramKey& pass);

struct EndOfTilePrograms {
    EndOfTileProgramKey full;
    EndOfTileProgramKey split;  ///< keeps everything and resolves nothing: the pass will go on
    /// For what the pixel back end cannot store.
    std::optional<EndOfTileProgramKey> software;
    /// Slots that go to the software program if it is decided late that they are stored.
    StoreSlotMask lateToSoftware = 0;
};
EndOfTilePrograms endOfTilePrograms(const FramebufferDriverConfig& config,
                                    const TileMemoryLayout& layout, const StoreStates& stores);

}  // namespace Zarn
