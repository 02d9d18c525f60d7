/*
 * Answers size and alignment questions from a texture built out of the descriptor, and copies
 * pixels between linear bytes and memory of the application. The texture owns no such memory: the
 * calls that copy or initialize first bind it to the pointer they get. Initialization comes before
 * the copies, and finalization writes a watermark behind the contents.
 */
#include "driver/resources/textures/texture_layout_object.h"

#include <algorithm>

#include "driver/device/fenwor_device.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/texture_binding.h"
#include "driver/resources/textures/texture_creation.h"

// The other methods use `_impl` without a check, so they may be called only after this returned
// true. A texture that turns out invalid stays in `_impl`, yet the result is false.
bool ZarnTextureLayout::initWithDevice(GantrelTellanDevice* device,
                                       TLQTextureDescriptor* descriptor, bool isHeapOrBufferBacked,
                                       bool isShared) {
    if (!GantrelTellanTextureLayout::initWithDevice(device, descriptor) ||
        !descriptor->validateWithDevice(device)) {
        return false;
    }
    auto params =
        Zarn::textureParams(*static_cast<ZarnFenworFamilyDevice*>(device)->impl(), *descriptor);
    params.device = nullptr;  // no shader ever reads it
    params.tier1Sparse = false;
    params.allowBlockTiling = !isHeapOrBufferBacked;
    params.heapOrBufferBacked = isHeapOrBufferBacked;
    params.isShared = isShared;
    _impl = std::make_unique<Zarn::Texture>(params);
    return _impl->isValid();
}

// The 16 bytes at the end are for the watermark, which `finalizeTextureMemory` writes at the same
// offset.
std::uint64_t ZarnTextureLayout::size() const {
    return _impl->totalSize(Zarn::View::backing) + Zarn::twiddle_hash.size();
}

// Compressed textures are coded by whole macroblocks, so copies should keep to these; others can
// be copied block by block.
TLQSize ZarnTextureLayout::copyGranularity() const {
    if (const auto* metadata = _impl->compressionMetadata()) {
        const auto macroblock = metadata->plane(0).macroblock;
        return {macroblock.width, macroblock.height, 1};
    }
    return {_impl->format.blockWidth, _impl->format.blockHeight, 1};
}

std::array<std::uint8_t, 16> ZarnTextureLayout::watermark() const { return Zarn::twiddle_hash; }

/// The application made it as large as `size` said.
void ZarnTextureLayout::useMemory(void* pointer) {
    (void)Zarn::bindTexture(*_impl, {.cpu = static_cast<std::uint8_t*>(pointer), .size = size()});
}

void ZarnTextureLayout::initializeTextureMemory(void* pointer) {
    useMemory(pointer);
    // Binding has to come first, as the metadata lies in the same memory as the pixels.
    if (auto* metadata = _impl->compressionMetadata()) metadata->initializeMemory();
}

void ZarnTextureLayout::finalizeTextureMemory(void* pointer) {
    std::copy(Zarn::twiddle_hash.begin(), Zarn::twiddle_hash.end(),
              static_cast<std::uint8_t*>(pointer) + _impl->totalSize(Zarn::View::backing));
}

void ZarnTextureLayout::copyFromLinearBytes(const void* bytes, std::uint64_t offset,
                                            std::uint64_t bytesPerRow, std::uint64_t bytesPerImage,
                                            void* textureMemory, std::uint64_t slice,
                                            std::uint64_t level, TLQRegion region) {
    useMemory(textureMemory);
    _impl->writeRegion(Zarn::regionOf(region), Zarn::narrow(slice), Zarn::narrow(level),
                       Zarn::clientImage(static_cast<const std::uint8_t*>(bytes) + offset,
                                         bytesPerRow, bytesPerImage));
}

void ZarnTextureLayout::copyFromTextureMemory(const void* textureMemory, std::uint64_t slice,
                                              std::uint64_t level, TLQRegion region, void* bytes,
                                              std::uint64_t offset, std::uint64_t bytesPerRow,
                                              std::uint64_t bytesPerImage) {
    // Binding takes a pointer to mutable memory, but `readRegion` only reads through it.
    useMemory(const_cast<void*>(textureMemory));
    _impl->readRegion(Zarn::regionOf(region), Zarn::narrow(slice), Zarn::narrow(level),
                      {static_cast<std::uint8_t*>(bytes) + offset, bytesPerRow, bytesPerImage});
}
