/// The copies and fills that blit encoders share with the compute encoders of version 4. They take
/// what the application says and leave the rest to `BlitContext`.
#pragma once

#include <cstdint>
#include <span>

#include "driver/blit/blit_context.h"
#include "driver/submission/encoder_interface.h"

namespace Zarn {

class QSLBlitDispatchContext;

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

protected:
    /// The way in which blits of these textures run; either may be none.
    virtual BlitCommands& commandsFor(const GantrelTellanTexture* texture,
                                      const GantrelTellanTexture* other = nullptr) = 0;
    virtual QSLBlitDispatchContext& kernels() = 0;

private:
    void fill(GantrelTellanBuffer* buffer, TLQRange range, std::span<const std::uint8_t> pattern);
};

extern template class BlitOperations<BlitEncoder>;
extern template class BlitOperations<ComputeEncoderNext>;

}  // namespace Zarn
