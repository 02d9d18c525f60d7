/// The copies and fills that blit encoders share with the compute encoders of version 4. They take
/// what the application says, check that it is there, and leave the rest to `BlitContext`. A blit
/// that is not possible is an error of the command buffer.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <utility>

#include "driver/blit/blit_context.h"
#include "driver/submission/context_common.h"
#include "driver/submission/encoder_interface.h"

namespace Zarn {

class QSLBlitDispatchContext;

/// The way in which a blit runs, for as long as it is encoded.
struct BlitWay {
    explicit BlitWay(BlitCommands& commands, std::function<void()> finish = {})
        : commands(commands), _finish(std::move(finish)) {}
    BlitWay(const BlitWay&) = delete;
    ~BlitWay() {
        if (_finish) _finish();
    }
    operator BlitCommands&() const { return commands; }

    BlitCommands& commands;

private:
    const std::function<void()> _finish;
};

template <class Encoder>
class BlitOperations : public Encoder {
public:
    using Encoder::isOpen;

    void copyFromBuffer(GantrelTellanBuffer* source, std::uint64_t sourceOffset,
                        GantrelTellanBuffer* destination, std::uint64_t destinationOffset,
                        std::uint64_t size) override;
    void copyFromBuffer(GantrelTellanBuffer* source, std::uint64_t sourceOffset,
                        std::uint64_t bytesPerRow, std::uint64_t bytesPerImage, TLQSize size,
                        GantrelTellanTexture* destination, std::uint64_t slice, std::uint64_t level,
                        TLQOrigin origin, std::uint64_t options) override;
    void copyFromTexture(GantrelTellanTexture* source, std::uint64_t slice, std::uint64_t level,
                         TLQOrigin origin, TLQSize size, GantrelTellanBuffer* destination,
                         std::uint64_t destinationOffset, std::uint64_t bytesPerRow,
                         std::uint64_t bytesPerImage, std::uint64_t options) override;
    void copyFromTexture(GantrelTellanTexture* source, std::uint64_t sourceSlice,
                         std::uint64_t sourceLevel, TLQOrigin sourceOrigin, TLQSize size,
                         GantrelTellanTexture* destination, std::uint64_t destinationSlice,
                         std::uint64_t destinationLevel, TLQOrigin destinationOrigin,
                         std::uint64_t options) override;
    void copyFromTexture(GantrelTellanTexture* source, std::uint64_t sourceSlice,
                         std::uint64_t sourceLevel, GantrelTellanTexture* destination,
                         std::uint64_t destinationSlice, std::uint64_t destinationLevel,
                         std::uint64_t sliceCount, std::uint64_t levelCount) override;
    void copyFromTexture(GantrelTellanTexture* source, GantrelTellanTexture* destination) override;
    void copyFromTensor(GantrelTellanTensor* source, TLQTensorSlice sourceSlice,
                        GantrelTellanTensor* destination, TLQTensorSlice destinationSlice) override;

    void fillBuffer(GantrelTellanBuffer* buffer, TLQRange range, std::uint8_t value) override;
    void fillBufferPattern4(GantrelTellanBuffer* buffer, TLQRange range,
                            std::uint32_t pattern) override;
    using Encoder::fillTexture;
    void fillTexture(GantrelTellanTexture* texture, std::uint64_t level, std::uint64_t slice,
                     TLQRegion region, const void* bytes, std::uint64_t length) override;
    void generateMipmapsForTexture(GantrelTellanTexture* texture) override;
    void optimizeContentsForGPUAccess(GantrelTellanTexture* texture) override;
    void optimizeContentsForGPUAccess(GantrelTellanTexture* texture, std::uint64_t slice,
                                      std::uint64_t level) override;
    void optimizeContentsForCPUAccess(GantrelTellanTexture* texture) override;
    void optimizeContentsForCPUAccess(GantrelTellanTexture* texture, std::uint64_t slice,
                                      std::uint64_t level) override;
    void resetCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                               TLQRange range) override;
    void copyIndirectCommandBuffer(GantrelTellanIndirectCommandBuffer* source, TLQRange range,
                                   GantrelTellanIndirectCommandBuffer* destination,
                                   std::uint64_t destinationIndex) override;
    /// Commands are as good as they get.
    void optimizeIndirectCommandBuffer(GantrelTellanIndirectCommandBuffer*, TLQRange) override {
        const UserCommand command(toldContext());
        takesBlits();
    }

protected:
    /// The application encodes one, perhaps without anything to do.
    virtual void noticeBlit() {}
    /// The way in which blits of these textures run; either may be none.
    virtual BlitWay commandsFor(const GantrelTellanTexture* texture,
                                const GantrelTellanTexture* other = nullptr) = 0;
    virtual QSLBlitDispatchContext& kernels() = 0;
    /// Where tools find the launches of the last operation; none when they ask for those of all.
    /// What only stores texels in another way is no operation to them.
    virtual ContextCommon* toldContext() { return nullptr; }
    /// The level of the slice, if the texture has it.
    std::optional<BlitTexturePlace> levelOf(GantrelTellanTexture* texture, std::uint64_t slice,
                                            std::uint64_t level,
                                            const char* method = __builtin_FUNCTION()) const;
    /// The same for whoever makes or stores anew what is there already: where a texture has no
    /// texels there is nothing to do, and no error.
    std::optional<BlitTexturePlace> storedLevelOf(GantrelTellanTexture* texture,
                                                  std::uint64_t slice, std::uint64_t level,
                                                  const char* method = __builtin_FUNCTION()) const;
    using LevelOperation = void (BlitContext::*)(std::span<const BlitTexturePlace>);
    void onAllLevels(GantrelTellanTexture* texture, LevelOperation operation,
                     const char* method = __builtin_FUNCTION());
    void onLevel(GantrelTellanTexture* texture, std::uint64_t slice, std::uint64_t level,
                 LevelOperation operation, const char* method = __builtin_FUNCTION());

private:
    bool takesBlits(const char* method = __builtin_FUNCTION()) {
        const bool takes = isOpen(method);
        if (takes) noticeBlit();
        return takes;
    }
    /// The same with an origin, if the region behind it lies in the level. None for an empty one.
    std::optional<BlitTexturePlace> regionOf(GantrelTellanTexture* texture, std::uint64_t slice,
                                             std::uint64_t level, const TLQOrigin& origin,
                                             const TLQSize& size, std::uint64_t options = 0,
                                             const char* method = __builtin_FUNCTION()) const;
    /// The region's texels in a buffer, if they have room there.
    std::optional<BlitBuffer> rowsIn(GantrelTellanBuffer* buffer, std::uint64_t offset,
                                     std::uint64_t bytesPerRow, std::uint64_t bytesPerImage,
                                     const BlitTexturePlace& region, const TLQSize& size,
                                     bool isWritten,
                                     const char* method = __builtin_FUNCTION()) const;
    /// Whether texels can go from one to the other.
    bool matches(const BlitTexturePlace& destination, const BlitTexturePlace& source,
                 const char* method = __builtin_FUNCTION()) const;
    void fill(GantrelTellanBuffer* buffer, TLQRange range, std::span<const std::uint8_t> pattern);
    bool hasCommands(const GantrelTellanIndirectCommandBuffer* commands, TLQRange range,
                     const char* method = __builtin_FUNCTION()) const;
};

extern template class BlitOperations<BlitEncoder>;
extern template class BlitOperations<ComputeEncoderNext>;

}  // namespace Zarn
