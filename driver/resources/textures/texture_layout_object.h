/// Lays out the contents of a texture before there is one: in memory of the application that later
/// becomes a texture, or that is sent elsewhere.
#pragma once

#include <memory>

#include "driver/resources/textures/texture.h"
#include "platform/gantrel/texture.h"

class ZarnTextureLayout final : public GantrelTellanTextureLayout {
public:
    bool initWithDevice(GantrelTellanDevice* device, TLQTextureDescriptor* descriptor,
                        bool isHeapOrBufferBacked, bool isShared = false);

    bool isCompressed() const { return _impl->compressedLevelCount() != 0; }
    std::uint64_t size() const override;
    std::uint64_t alignment() const override { return _impl->getBaseAlignment(); }
    TLQSize copyGranularity() const override;
    std::array<std::uint8_t, 16> watermark() const override;

    // On one layout object, one call after the other: each moves the texture to its memory.
    void initializeTextureMemory(void* pointer) override;
    void finalizeTextureMemory(void* pointer) override;
    void copyFromLinearBytes(const void* bytes, std::uint64_t offset, std::uint64_t bytesPerRow,
                             std::uint64_t bytesPerImage, void* textureMemory, std::uint64_t slice,
                             std::uint64_t level, TLQRegion region) override;
    void copyFromTextureMemory(const void* textureMemory, std::uint64_t slice, std::uint64_t level,
                               TLQRegion region, void* bytes, std::uint64_t offset,
                               std::uint64_t bytesPerRow, std::uint64_t bytesPerImage) override;

private:
    void useMemory(void* pointer);

    std::unique_ptr<Zarn::Texture> _impl;
};
