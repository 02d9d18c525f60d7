/// What textures have of the framework: the facts of their descriptor and the memory they lie in.
/// How a level is laid out there is the driver's business alone.
#pragma once

#include <array>
#include <cstdint>

#include "platform/gantrel/resource.h"

class GantrelTellanTexture : public GantrelTellanResource {
public:
    GantrelTellanTexture() { mayCountApart(); }

    bool initWithPrimaryBuffer(GantrelTellanBuffer* primary, std::uint16_t heapIndex,
                               std::uint16_t bufferIndex, std::uint64_t bufferOffset,
                               std::uint64_t length, TLQTextureDescriptor* descriptor,
                               std::uint64_t sysMemRowBytes, std::uint64_t vidMemSize,
                               std::uint64_t vidMemRowBytes, const GantrelResourceArgs& args);
    /// Memory of its own; a memoryless texture gets none.
    bool initWithDevice(GantrelTellanDevice* device, TLQTextureDescriptor* descriptor,
                        std::uint64_t sysMemSize, std::uint64_t sysMemRowBytes,
                        std::uint64_t vidMemSize, std::uint64_t vidMemRowBytes,
                        const GantrelResourceArgs& args);
    /// Addresses whose pages are mapped later. Metadata and residency begin at pages of their own,
    /// and have their memory.
    bool initWithDevicePlacementSparseBytes(GantrelTellanDevice* device,
                                            TLQTextureDescriptor* descriptor,
                                            std::uint64_t placementSparseBytes,
                                            std::uint64_t placementSparsePageSize,
                                            std::uint64_t placementSparseMetaDataBytes,
                                            std::uint64_t placementSparseResidencyBytes,
                                            const GantrelResourceArgs& args);
    bool initWithDevice(GantrelTellanDevice* device, TLQTextureDescriptor* descriptor,
                        Panesh* panesh, std::uint64_t plane, std::uint64_t field,
                        const GantrelResourceArgs& args);
    /// Memory of the application; refused when it is shorter than the texture.
    bool initWithDevice(GantrelTellanDevice* device, TLQTextureDescriptor* descriptor,
                        void* pointer, std::uint64_t sysMemSize, std::uint64_t sysMemLength,
                        std::uint64_t sysMemRowBytes, const GantrelResourceArgs& args,
                        GantrelDeallocator deallocator);
    /// `resource` is a piece of the heap; a memoryless texture has none.
    bool initWithHeap(GantrelTellanHeap* heap, GantrelTellanResource* resource,
                      std::uint64_t offset, std::uint64_t length, GantrelTellanDevice* device,
                      TLQTextureDescriptor* descriptor);
    bool initWithBuffer(GantrelTellanBuffer* buffer, TLQTextureDescriptor* descriptor,
                        std::uint64_t offset, std::uint64_t bytesPerRow);
    /// A view; refused when it reaches beyond the texture.
    bool initWithTexture(GantrelTellanTexture* texture, std::uint64_t pixelFormat,
                         std::uint64_t textureType, TLQRange levels, TLQRange slices,
                         TLQTextureSwizzleChannels swizzle = {});
    /// A view of one level of a block-compressed texture, a pixel for each block.
    bool initWithCompressedTexture(GantrelTellanTexture* texture, std::uint64_t pixelFormat,
                                   std::uint64_t textureType, std::uint64_t level,
                                   std::uint64_t slice);

    std::uint64_t textureType() const { return _textureType; }
    std::uint64_t pixelFormat() const { return _pixelFormat; }
    std::uint64_t width() const { return _width; }
    std::uint64_t height() const { return _height; }
    std::uint64_t depth() const { return _depth; }
    std::uint64_t mipmapLevelCount() const { return _mipmapLevelCount; }
    std::uint64_t arrayLength() const { return _arrayLength; }
    std::uint64_t sampleCount() const { return _sampleCount; }
    std::uint64_t usage() const { return _usage; }
    TLQTextureSwizzleChannels swizzle() const { return _swizzle; }
    GantrelTellanTexture* parentTexture() const { return _parentTexture.get(); }
    std::uint64_t parentRelativeLevel() const { return _parentLevel; }
    std::uint64_t parentRelativeSlice() const { return _parentSlice; }
    GantrelTellanBuffer* buffer() const { return _buffer.get(); }
    std::uint64_t bufferOffset() const { return _bufferOffset; }
    std::uint64_t bufferBytesPerRow() const { return _bufferBytesPerRow; }
    Panesh* panesh() const { return _panesh.get(); }
    std::uint64_t paneshPlane() const { return _paneshPlane; }

    // Each with a slot of its own where the application names one. The swizzle of a view replaces
    // that of its parent. For programs, a view can only have other channels than a texture whose
    // usage has `TLQTextureUsagePixelFormatView`: others may be compressed by their channels.
    virtual Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(std::uint64_t pixelFormat);
    virtual Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(std::uint64_t pixelFormat,
                                                                    std::uint64_t resourceIndex);
    virtual Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(std::uint64_t pixelFormat,
                                                                    std::uint64_t textureType,
                                                                    TLQRange levels,
                                                                    TLQRange slices);
    virtual Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(std::uint64_t pixelFormat,
                                                                    std::uint64_t textureType,
                                                                    TLQRange levels,
                                                                    TLQRange slices,
                                                                    std::uint64_t resourceIndex);
    virtual Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(
        std::uint64_t pixelFormat, std::uint64_t textureType, TLQRange levels, TLQRange slices,
        TLQTextureSwizzleChannels swizzle);
    virtual Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(
        std::uint64_t pixelFormat, std::uint64_t textureType, TLQRange levels, TLQRange slices,
        TLQTextureSwizzleChannels swizzle, std::uint64_t resourceIndex);
    /// Shows the blocks of an ASTC format as texels of format 123. Programs may find one more
    /// column or row of them than the view says.
    virtual Ref<GantrelTellanTexture> newCompressedTextureViewWithPixelFormat(
        std::uint64_t pixelFormat, std::uint64_t textureType, std::uint64_t level,
        std::uint64_t slice);
    virtual Ref<GantrelTellanTexture> newTextureViewWithDescriptor(
        TLQTextureViewDescriptor* descriptor);

    virtual bool isSparse() const { return false; }
    virtual bool isMemoryless() const { return storageMode() == TLQStorageModeMemoryless; }
    virtual std::uint64_t sparseTextureTier() const { return notSupported(__func__); }
    virtual std::uint32_t sparseSurfaceDefaultValue() const { return notSupported(__func__); }
    virtual std::uint64_t resourceIndex() const { return notSupported(__func__); }
    virtual std::uint64_t uniqueIdentifier() const { return notSupported(__func__); }
    virtual std::uint32_t writeAccessPattern() const { return notSupported(__func__); }
    virtual std::uint64_t compressionFootprint() const { return notSupported(__func__); }
    virtual std::uint64_t colorSpaceConversionMatrix() const { return notSupported(__func__); }
    // Levels with a short side share pages, the tail; that can be all of them. They are mapped by
    // the first of these levels, where regions count the tail's pages along x. Both sizes are in
    // bytes.
    virtual std::uint64_t tailSize() const { return notSupported(__func__); }
    virtual std::uint64_t tailSizeInBytes() const { return notSupported(__func__); }
    virtual std::uint64_t firstMipmapInTail() const { return notSupported(__func__); }
    virtual std::uint64_t compressionFeedback() const { return notSupported(__func__); }
    /// False for every texture, whatever the next function can do.
    virtual bool canGenerateMipmapLevels() const { return notSupported(__func__); }
    /// On the CPU, of formats with 8 bits a channel. Levels of others stay as they are.
    virtual void generateMipmapLevel(std::uint64_t level, std::uint64_t slice);

    virtual void getBytes(void* bytes, std::uint64_t bytesPerRow, std::uint64_t bytesPerImage,
                          TLQRegion region, std::uint64_t level, std::uint64_t slice);
    virtual void replaceRegion(TLQRegion region, std::uint64_t level, std::uint64_t slice,
                               const void* bytes, std::uint64_t bytesPerRow,
                               std::uint64_t bytesPerImage);

protected:
    ~GantrelTellanTexture() override;

    // The driver corrects some of these after an initializer; see its texture class.
    std::uint64_t _textureType = TLQTextureType2D, _pixelFormat = 0;
    std::uint64_t _width = 1, _height = 1, _depth = 1;
    std::uint64_t _mipmapLevelCount = 1, _arrayLength = 1, _sampleCount = 1, _numFaces = 1;
    std::uint64_t _usage = 0;
    TLQTextureSwizzleChannels _swizzle;
    bool _isCompressed = false;

    Ref<GantrelTellanBuffer> _buffer;
    std::uint64_t _bufferOffset = 0, _bufferBytesPerRow = 0;
    Ref<GantrelTellanTexture> _parentTexture;
    std::uint64_t _parentLevel = 0, _parentSlice = 0;
    Ref<Panesh> _panesh;
    std::uint64_t _paneshPlane = 0;

private:
    bool describe(const TLQTextureDescriptor* descriptor, const GantrelResourceArgs& args = {});
    bool viewOf(GantrelTellanTexture* texture, std::uint64_t pixelFormat, std::uint64_t textureType,
                TLQRange levels, TLQRange slices);
};

/// Lays out texture data in memory of the application, without a texture: initialize, copy,
/// finalize. What is laid out for a heap or a buffer goes there when the texture has been made, for
/// a new one begins with empty memory. The last 16 bytes of `size` are a mark; heaps have no room
/// for it. Only textures of block-compressed formats in buffers want to find it when they are made.
/// One thread at a time: those that work side by side need an object each, also for other memory.
class GantrelTellanTextureLayout : public platform::Object {
public:
    bool initWithDevice(GantrelTellanDevice* device, TLQTextureDescriptor* descriptor);
    GantrelTellanDevice* device() const { return _device.get(); }

    virtual std::uint64_t size() const { return notSupported(__func__); }
    virtual std::uint64_t alignment() const { return notSupported(__func__); }
    virtual TLQSize copyGranularity() const { return notSupported(__func__); }
    virtual std::array<std::uint8_t, 16> watermark() const { return notSupported(__func__); }
    virtual void initializeTextureMemory(void* pointer);
    virtual void finalizeTextureMemory(void* pointer);
    virtual void copyFromLinearBytes(const void* bytes, std::uint64_t offset,
                                     std::uint64_t bytesPerRow, std::uint64_t bytesPerImage,
                                     void* textureMemory, std::uint64_t slice, std::uint64_t level,
                                     TLQRegion region);
    virtual void copyFromTextureMemory(const void* textureMemory, std::uint64_t slice,
                                       std::uint64_t level, TLQRegion region, void* bytes,
                                       std::uint64_t offset, std::uint64_t bytesPerRow,
                                       std::uint64_t bytesPerImage);

private:
    TLQHeld<GantrelTellanDevice> _device;
};
