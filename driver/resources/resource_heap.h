/// Heaps of the API: memory in which an application places buffers and textures itself. The
/// framework runs the ordinary ones. Those of sparse textures are the driver's own: pages, and a
/// ring of free page numbers from which the textures take them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "driver/resources/buffer.h"

class ZarnFenworFamilyDevice;

class ZarnFenworFamilyHeap : public GantrelTellanHeap {
public:
    bool initWithDevice(ZarnFenworFamilyDevice* device, TLQHeapDescriptor* descriptor);

    Ref<GantrelTellanBuffer> newBufferWithLength(std::uint64_t length,
                                                 std::uint64_t options) override;
    Ref<GantrelTellanBuffer> newBufferWithLength(std::uint64_t length, std::uint64_t options,
                                                 std::uint64_t offset) override;
    Ref<GantrelTellanBuffer> newBufferWithDescriptor(TLQBufferDescriptor* descriptor) override;
    Ref<GantrelTellanBuffer> newBufferWithDescriptor(TLQBufferDescriptor* descriptor,
                                                     std::uint64_t offset) override;
    Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor) override;
    Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor,
                                                       std::uint64_t offset) override;

    // Acceleration structures need private memory; the others get none.
    Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithSize(
        std::uint64_t size, std::uint64_t resourceIndex = 0) override;
    Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithSizeOffset(
        std::uint64_t size, std::uint64_t offset, std::uint64_t resourceIndex = 0) override;
    Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithDescriptor(
        TLQAccelerationStructureDescriptor* descriptor) override;
    Ref<GantrelTellanAccelerationStructure> newAccelerationStructureWithDescriptor(
        TLQAccelerationStructureDescriptor* descriptor, std::uint64_t offset) override;

    void emitResourceInfoTraceEvent() override { emitHeapResourceInfoSignpost("Echo"); }

protected:
    ~ZarnFenworFamilyHeap() override;

private:
    Ref<GantrelTellanAccelerationStructure> newAccelerationStructure(
        std::uint64_t size, std::optional<std::uint64_t> offset, std::uint64_t resourceIndex);
    void emitHeapResourceInfoSignpost(const char* action) const;
};

/// Its textures keep it, since their pages are its memory.
class ZarnFenworFamilySparseHeap : public _TLQHeap {
public:
    bool initWithDevice(ZarnFenworFamilyDevice* device, TLQHeapDescriptor* descriptor);

    ZarnFenworFamilyBuffer* sparsePagesResource() const { return _sparse_pages_buffer.get(); }
    ZarnFenworFamilyBuffer* sparseQueueResource() const { return _sparse_queue_buffer.get(); }
    /// The pages of a texture that comes to its end.
    void takeBack(std::span<const std::uint32_t> pageTable);
    /// For when the GPU is done, which leaves pages unmapped that it finds no memory for.
    void reportMissingPages();
    /// Where the ring of free pages lies for the GPU.
    std::uint64_t sparsePageQueueAddress() const { return _sparse_queue_buffer->gpuAddress(); }
    std::uint32_t sparsePageSize() const { return _sparsePageSize; }

    Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor) override;

    GantrelTellanDevice* device() const override { return _device.get(); }
    std::uint64_t size() const override { return _size; }
    std::uint64_t usedSize() const override;
    std::uint64_t currentAllocatedSize() const override;
    std::uint64_t maxAvailableSizeWithAlignment(std::uint64_t) const override { return _size; }
    std::uint64_t setPurgeableState(std::uint64_t state) override;
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) override;

private:
    bool makePages(std::uint64_t options);
    bool makeQueue(std::uint64_t options);

    TLQHeld<GantrelTellanDevice> _device;
    Ref<ZarnFenworFamilyBuffer> _sparse_pages_buffer, _sparse_queue_buffer;
    std::uint64_t _size = 0;
    std::uint32_t _sparsePageSize = 0;
    std::uint32_t _alignmentPadding = 0;  ///< of the pages' buffer, so that the pages are aligned
};
