#include "driver/blit/blit_operations.h"

#include <array>
#include <cstring>

#include "driver/blit/tensor_copy.h"
#include "driver/blit/uber_blit.h"
#include "driver/device/fenwor_device.h"
#include "driver/device/telemetry.h"
#include "driver/resources/tensor.h"
#include "driver/resources/textures/fenwor_texture.h"

namespace Zarn {
namespace {

BlitMemory memoryOf(GantrelTellanBuffer& buffer, std::uint64_t offset) {
    return {&buffer, buffer.gpuAddress() + offset};
}

BlitTexturePlace placeOf(GantrelTellanTexture& texture, std::uint64_t slice, std::uint64_t level,
                         const TLQOrigin& origin = {}) {
    return {static_cast<ZarnFenworFamilyTexture&>(texture), std::uint32_t(slice),
            std::uint32_t(level), origin};
}

/// The plane that the options ask for.
BlitTexturePlace placeOf(GantrelTellanTexture& texture, std::uint64_t slice, std::uint64_t level,
                         const TLQOrigin& origin, std::uint64_t options) {
    auto place = placeOf(texture, slice, level, origin);
    place.plane =
        (options & TLQBlitOptionsStencil) != 0 && place.texture.impl()->format.hasStencilPlane();
    return place;
}

}  // namespace

// ---- Copies

template <class Encoder>
void BlitOperations<Encoder>::copyFromBuffer(GantrelTellanBuffer* source,
                                             std::uint64_t sourceOffset,
                                             GantrelTellanBuffer* destination,
                                             std::uint64_t destinationOffset, std::uint64_t size) {
    if (!isOpen() || !source || !destination) return;
    BlitContext(commandsFor(nullptr))
        .copyBufferToBuffer(memoryOf(*destination, destinationOffset),
                            memoryOf(*source, sourceOffset), size);
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromBuffer(GantrelTellanBuffer* source,
                                             std::uint64_t sourceOffset, std::uint64_t bytesPerRow,
                                             std::uint64_t bytesPerImage, TLQSize size,
                                             GantrelTellanTexture* destination, std::uint64_t slice,
                                             std::uint64_t level, TLQOrigin origin,
                                             std::uint64_t options) {
    if (!isOpen() || !source || !destination) return;
    BlitContext(commandsFor(destination))
        .copyBufferToTexture(placeOf(*destination, slice, level, origin, options), size,
                             {memoryOf(*source, sourceOffset), bytesPerRow, bytesPerImage});
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromTexture(GantrelTellanTexture* source, std::uint64_t slice,
                                              std::uint64_t level, TLQOrigin origin, TLQSize size,
                                              GantrelTellanBuffer* destination,
                                              std::uint64_t destinationOffset,
                                              std::uint64_t bytesPerRow,
                                              std::uint64_t bytesPerImage, std::uint64_t options) {
    if (!isOpen() || !source || !destination) return;
    BlitContext(commandsFor(source))
        .copyTextureToBuffer(
            {memoryOf(*destination, destinationOffset), bytesPerRow, bytesPerImage},
            placeOf(*source, slice, level, origin, options), size);
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromTexture(GantrelTellanTexture* source,
                                              std::uint64_t sourceSlice, std::uint64_t sourceLevel,
                                              TLQOrigin sourceOrigin, TLQSize size,
                                              GantrelTellanTexture* destination,
                                              std::uint64_t destinationSlice,
                                              std::uint64_t destinationLevel,
                                              TLQOrigin destinationOrigin, std::uint64_t) {
    if (!isOpen() || !source || !destination) return;
    BlitContext(commandsFor(source, destination))
        .copyTextureRegion(
            placeOf(*destination, destinationSlice, destinationLevel, destinationOrigin),
            placeOf(*source, sourceSlice, sourceLevel, sourceOrigin), size);
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromTexture(GantrelTellanTexture* source,
                                              std::uint64_t sourceSlice, std::uint64_t sourceLevel,
                                              GantrelTellanTexture* destination,
                                              std::uint64_t destinationSlice,
                                              std::uint64_t destinationLevel,
                                              std::uint64_t sliceCount, std::uint64_t levelCount) {
    if (!isOpen() || !source || !destination) return;
    BlitContext(commandsFor(source, destination))
        .copyTextureToTexture(placeOf(*destination, destinationSlice, destinationLevel),
                              placeOf(*source, sourceSlice, sourceLevel), std::uint32_t(sliceCount),
                              std::uint32_t(levelCount));
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromTexture(GantrelTellanTexture* source,
                                              GantrelTellanTexture* destination) {
    if (!isOpen() || !source || !destination) return;
    BlitContext(commandsFor(source, destination))
        .copyTexture(static_cast<ZarnFenworFamilyTexture&>(*destination),
                     static_cast<ZarnFenworFamilyTexture&>(*source));
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromTensor(GantrelTellanTensor* source,
                                             TLQTensorSlice sourceSlice,
                                             GantrelTellanTensor* destination,
                                             TLQTensorSlice destinationSlice) {
    if (!isOpen() || !source || !destination) return;
    const auto& from = static_cast<ZarnFenworFamilyTensor&>(*source);
    const auto& to = static_cast<ZarnFenworFamilyTensor&>(*destination);
    const auto copy = planTensorCopy({to.impl(), destinationSlice}, {from.impl(), sourceSlice});
    if (!copy) return;
    kernels().copyTensor(memoryOf(*to.memory(), to.impl().byteOffset()),
                         memoryOf(*from.memory(), from.impl().byteOffset()), *copy);
}

// ---- Fills

template <class Encoder>
void BlitOperations<Encoder>::fill(GantrelTellanBuffer* buffer, TLQRange range,
                                   std::span<const std::uint8_t> pattern) {
    if (!buffer || range.length == 0) return;
    commandsFor(nullptr).fillBuffer(memoryOf(*buffer, range.location), range.length, pattern);
}

template <class Encoder>
void BlitOperations<Encoder>::fillBuffer(GantrelTellanBuffer* buffer, TLQRange range,
                                         std::uint8_t value) {
    if (isOpen()) fill(buffer, range, {&value, 1});
}

template <class Encoder>
void BlitOperations<Encoder>::fillBufferPattern4(GantrelTellanBuffer* buffer, TLQRange range,
                                                 std::uint32_t pattern) {
    if (!isOpen()) return;
    std::array<std::uint8_t, sizeof pattern> bytes;
    std::memcpy(bytes.data(), &pattern, sizeof pattern);
    fill(buffer, range, bytes);
}

template <class Encoder>
void BlitOperations<Encoder>::fillTexture(GantrelTellanTexture* texture, std::uint64_t level,
                                          std::uint64_t slice, TLQRegion region, const void* bytes,
                                          std::uint64_t length) {
    if (!isOpen() || !texture) return;
    BlitContext(commandsFor(texture))
        .fillTexture(placeOf(*texture, slice, level, region.origin), region.size,
                     {static_cast<const std::uint8_t*>(bytes), std::size_t(length)});
}

template <class Encoder>
void BlitOperations<Encoder>::generateMipmapsForTexture(GantrelTellanTexture* texture) {
    if (!isOpen() || !texture) return;
    static_cast<ZarnFenworFamilyDevice*>(this->device())
        ->telemetry()
        .use(TelemetryFeature::MipmapGen);
    BlitContext(commandsFor(texture))
        .generateMipmaps(static_cast<ZarnFenworFamilyTexture&>(*texture));
}

// ---- Compressed textures

template <class Encoder>
void BlitOperations<Encoder>::optimizeContentsForGPUAccess(GantrelTellanTexture* texture) {
    if (!isOpen() || !texture) return;
    BlitContext(commandsFor(texture))
        .eachLevel(static_cast<ZarnFenworFamilyTexture&>(*texture),
                   &BlitContext::optimizeContentsForCompressedAccess);
}

template <class Encoder>
void BlitOperations<Encoder>::optimizeContentsForGPUAccess(GantrelTellanTexture* texture,
                                                           std::uint64_t slice,
                                                           std::uint64_t level) {
    if (!isOpen() || !texture) return;
    BlitContext(commandsFor(texture))
        .optimizeContentsForCompressedAccess(placeOf(*texture, slice, level));
}

template <class Encoder>
void BlitOperations<Encoder>::optimizeContentsForCPUAccess(GantrelTellanTexture* texture) {
    if (!isOpen() || !texture) return;
    BlitContext(commandsFor(texture))
        .eachLevel(static_cast<ZarnFenworFamilyTexture&>(*texture),
                   &BlitContext::optimizeContentsForUncompressedAccess);
}

template <class Encoder>
void BlitOperations<Encoder>::optimizeContentsForCPUAccess(GantrelTellanTexture* texture,
                                                           std::uint64_t slice,
                                                           std::uint64_t level) {
    if (!isOpen() || !texture) return;
    BlitContext(commandsFor(texture))
        .optimizeContentsForUncompressedAccess(placeOf(*texture, slice, level));
}

template class BlitOperations<BlitEncoder>;
template class BlitOperations<ComputeEncoderNext>;

}  // namespace Zarn
