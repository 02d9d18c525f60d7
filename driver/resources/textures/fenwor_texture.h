/// Textures as applications hold them, in memory of every kind, and their views. The framework's
/// half knows the descriptor and the memory; the driver's own `Zarn::Texture` knows what lies where
/// in it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "driver/resources/resource_heap.h"
#include "driver/resources/textures/texture_views.h"
#include "platform/gantrel/texture.h"

class ZarnFenworFamilyTexture final : public GantrelTellanTexture {
public:
    // A new texture. After `false` the object is only good for release; the reason is logged where
    // the application can mend it.

    bool initWithDevice(GantrelTellanDevice* device, TLQTextureDescriptor* descriptor,
                        bool isSuballocDisabled);
    /// Its pages come later: from the application, or from a heap.
    bool initSparseWithDevice(GantrelTellanDevice* device, TLQTextureDescriptor* descriptor,
                              std::uint32_t sparsePageBytes);
    bool initWithSparseHeap(ZarnFenworFamilySparseHeap* heap, TLQTextureDescriptor* descriptor);
    bool initWithHeap(GantrelTellanHeap* heap, TLQTextureDescriptor* descriptor);
    bool initWithHeapAtOffset(GantrelTellanHeap* heap, TLQTextureDescriptor* descriptor,
                              std::uint64_t offset);
    bool initWithBuffer(GantrelTellanBuffer* buffer, TLQTextureDescriptor* descriptor,
                        std::uint64_t offset, std::uint64_t bytesPerRow);
    /// The surface is plain memory, laid out by the driver. How it is compressed, its maker
    /// decided.
    bool initWithSharedTextureHandle(Panesh* handle, GantrelTellanDevice* device,
                                     const TLQTextureDescriptor* descriptor,
                                     std::uint64_t compressionMode,
                                     std::uint64_t compressionFootprint);
    /// In the surface's own layout.
    bool initWithPanesh(GantrelTellanDevice* device, TLQTextureDescriptor* descriptor,
                        Panesh* panesh, std::uint64_t plane, std::uint64_t slice);
    bool initWithBytes(GantrelTellanDevice* device, void* bytes, std::uint64_t length,
                       TLQTextureDescriptor* descriptor, GantrelDeallocator deallocator);

    // ---- fenwor_texture_views.cpp

    Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(std::uint64_t pixelFormat) override;
    Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(std::uint64_t pixelFormat,
                                                            std::uint64_t resourceIndex) override;
    Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(std::uint64_t pixelFormat,
                                                            std::uint64_t textureType,
                                                            TLQRange levels,
                                                            TLQRange slices) override;
    Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(std::uint64_t pixelFormat,
                                                            std::uint64_t textureType,
                                                            TLQRange levels, TLQRange slices,
                                                            std::uint64_t resourceIndex) override;
    Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(
        std::uint64_t pixelFormat, std::uint64_t textureType, TLQRange levels, TLQRange slices,
        TLQTextureSwizzleChannels swizzle) override;
    Ref<GantrelTellanTexture> newTextureViewWithPixelFormat(std::uint64_t pixelFormat,
                                                            std::uint64_t textureType,
                                                            TLQRange levels, TLQRange slices,
                                                            TLQTextureSwizzleChannels swizzle,
                                                            std::uint64_t resourceIndex) override;
    Ref<GantrelTellanTexture> newTextureViewWithDescriptor(
        TLQTextureViewDescriptor* descriptor) override;
    /// One level of a block-compressed texture, a pixel for each block.
    Ref<GantrelTellanTexture> newCompressedTextureViewWithPixelFormat(std::uint64_t pixelFormat,
                                                                      std::uint64_t textureType,
                                                                      std::uint64_t level,
                                                                      std::uint64_t slice) override;

    // ---- fenwor_texture_contents.cpp

    void getBytes(void* bytes, std::uint64_t bytesPerRow, std::uint64_t bytesPerImage,
                  TLQRegion region, std::uint64_t level, std::uint64_t slice) override;
    void replaceRegion(TLQRegion region, std::uint64_t level, std::uint64_t slice,
                       const void* bytes, std::uint64_t bytesPerRow,
                       std::uint64_t bytesPerImage) override;
    /// The GPU does it faster, so nobody is told that the CPU can.
    bool canGenerateMipmapLevels() const override { return false; }
    void generateMipmapLevel(std::uint64_t level, std::uint64_t slice) override;

    // ---- fenwor_texture.cpp

    Zarn::Texture* impl() const { return _impl.get(); }
    _TLQHeap* heap() const override;

    bool isSparse() const override { return _impl->isSparse(); }
    std::uint64_t sparseTextureTier() const override { return std::uint64_t(_impl->sparseTier); }
    std::uint32_t sparseSurfaceDefaultValue() const override {
        return _impl->params.sparseDefaultValue;
    }
    std::uint64_t resourceIndex() const override { return _impl->textureID(); }
    std::uint64_t uniqueIdentifier() const override { return _impl->textureID(); }
    std::uint32_t writeAccessPattern() const override;
    std::uint64_t compressionFootprint() const override;
    std::uint64_t colorSpaceConversionMatrix() const override;
    std::uint64_t tailSize() const override;
    std::uint64_t tailSizeInBytes() const override { return tailSize(); }
    std::uint64_t firstMipmapInTail() const override { return _impl->firstMipInTail(true); }
    std::uint64_t compressionFeedback() const override { return _impl->compressionFeedback(); }

    std::uint64_t getAlignment() const { return _impl->getBaseAlignment(); }
    std::uint64_t getCPUSizeBytes() const { return _impl->totalSize(Zarn::View::backing); }
    std::uint64_t getGPUSizeBytes() const { return _impl->totalSize(Zarn::View::gpu); }
    std::uint64_t getGPUMetadataSizeBytes() const;   ///< all that follows the data; 0 for views
    std::uint64_t getGPUResidencySizeBytes() const;  ///< 0 for views
    std::uint64_t getBytesPerRow() const {
        return _impl->getStride(Zarn::View::backing, Zarn::Units::bytes);
    }

    GantrelTellanResource* backingResource() override;
    /// Where a sparse texture gets its pages; none when the application gives them.
    ZarnFenworFamilySparseHeap* sparseHeap() const { return _sparseHeap.get(); }
    /// A sparse texture comes with the pages of its heap.
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) override {
        if (_sparseHeap) _sparseHeap->enumResources(visit);
        visit(*this);
    }
    void emitResourceInfoTraceEvent() override;

private:
    ~ZarnFenworFamilyTexture() override;

    /// Memory from outside that a new texture is made over.
    struct Backing {
        Panesh* surface = nullptr;
        std::uint32_t plane = 0, slice = 0;
        bool isCompressedSurface = false;
        GantrelTellanBuffer* buffer = nullptr;
        std::uint64_t bytesPerRow = 0;
        std::uint32_t sparsePageBytes = 0;
        bool isShared = false;  ///< with other processes, in a layout of the driver
        bool allowBlockTiling = false;
        bool isHeapBacked = false;
    };
    bool initImpl(GantrelTellanDevice* device, TLQTextureDescriptor* descriptor,
                  const Backing& backing);
    bool initInPrimaryBuffer(GantrelTellanDevice* device, TLQTextureDescriptor* descriptor,
                             std::uint64_t alignment, std::uint64_t options);
    bool initWithPageTable(GantrelTellanDevice* device, TLQTextureDescriptor* descriptor);
    bool bindOwnMemory();
    bool bindNoMemory();
    bool initWithHeapMemoryless(GantrelTellanHeap* heap, TLQTextureDescriptor* descriptor);
    bool initInHeap(GantrelTellanHeap* heap, const Ref<GantrelTellanResource>& piece,
                    std::uint64_t offset, TLQTextureDescriptor* descriptor);
    void initializeMetadata();
    /// Where memory from outside is said to hold a layout of ours, it must end with our mark.
    bool validateBufferTextureWithSize(std::uint64_t size) const;
    /// Every initializer ends here.
    bool finalizeTextureCreation();
    void fillRecord();  ///< the words that encoders read

    Zarn::TextureViewRange wholeRange(std::uint64_t pixelFormat) const;
    Ref<ZarnFenworFamilyTexture> newView(const Zarn::TextureViewRange& range,
                                         TLQTextureSwizzleChannels swizzle,
                                         std::uint64_t resourceIndex,
                                         std::optional<std::uint32_t> writeAccessPattern = {});
    void setSparseHeap(ZarnFenworFamilySparseHeap* heap);

    void emitTextureInfoTraceEvent() const;
    void emitTextureResourceInfoSignpost(const char* action) const;

    std::unique_ptr<Zarn::Texture> _impl;
    Ref<ZarnFenworFamilySparseHeap> _sparseHeap;
    bool _namesHeap = true;  ///< views with a swizzle or a descriptor do not
    bool _hasCPUMapping = false;
};

using ZarnTexture = ZarnFenworFamilyTexture;
