/// The driver's buffers: those that an application gets, those in heaps, and those that the driver
/// makes for itself. An initializer decides where the memory comes from; the framework's buffer
/// class holds it.
#pragma once

#include <cstdint>

#include "platform/gantrel/resource.h"

/// Where an application wants a buffer: at an address, or inside a buffer that it already has.
struct ZarnPinnedGPULocation {
    std::uint64_t address = 0, parentAddress = 0, parentLength = 0;
};

/// What kind of buffer it is, for tools.
struct ZarnBufferResourceInfo : Zarn::Word<ZarnBufferResourceInfo> {
    struct Internal : Zarn::Flag<0> {};
    struct ClientMemory : Zarn::Flag<1> {};
    struct Surface : Zarn::Flag<2> {};
    struct Heap : Zarn::Flag<3> {};
    struct InternalType : Zarn::Field<4, 3> {};
    using Fields = Zarn::FieldList<Internal, ClientMemory, Surface, Heap, InternalType>;
};

namespace Zarn {

/// Gives a new buffer of any class its memory. Small buffers share some, unless
/// `isSuballocDisabled` or the location says otherwise.
bool initBufferMemory(GantrelTellanBuffer& buffer, GantrelTellanDevice* device,
                      std::uint64_t length, std::uint64_t alignment, std::uint64_t pointerTag,
                      std::uint64_t options, bool isSuballocDisabled,
                      const GantrelResourceArgs& resourceInArgs,
                      const ZarnPinnedGPULocation* pinnedGPULocation = nullptr);
/// For each page of a sparse buffer, behind its end: there lie the residency companions of textures
/// in the buffer.
inline constexpr std::uint64_t residencyBytesOfPage = 16;
/// The words that encoders read of a buffer that has its memory.
void fillBufferWords(GantrelTellanBuffer& buffer, GantrelResourceKind kind);

}  // namespace Zarn

class ZarnBuffer : public GantrelTellanBuffer {
public:
    /// With memory from `initBufferMemory`.
    bool initWithDevice(GantrelTellanDevice* device, std::uint64_t length, std::uint64_t alignment,
                        std::uint64_t pointerTag, std::uint64_t options, bool isSuballocDisabled,
                        const GantrelResourceArgs& resourceInArgs,
                        const ZarnPinnedGPULocation* pinnedGPULocation = nullptr);

    // The driver's own. `type` is one that tools know.
    static constexpr std::uint32_t indexPoolType = 3;
    bool initInternalBufferWithDevice(GantrelTellanDevice* device, std::uint64_t length,
                                      std::uint64_t options, std::uint32_t type = 0);
    bool initUntrackedInternalBufferWithDevice(GantrelTellanDevice* device, std::uint64_t length,
                                               std::uint64_t options, std::uint32_t type = 0);
    bool initCounterSampleBufferWithDevice(GantrelTellanDevice* device, std::uint64_t length,
                                           std::uint64_t options);
    /// Room that render passes work in.
    bool initPassBufferWithDevice(GantrelTellanDevice* device, std::uint64_t length);

    // Over memory that is already there, or that comes page by page.
    bool initWithBytes(GantrelTellanDevice* device, void* bytes, std::uint64_t length,
                       std::uint64_t alignment, std::uint64_t pointerTag, std::uint64_t options,
                       GantrelDeallocator deallocator, std::uint64_t pinnedGPUAddress);
    bool initWithPanesh(GantrelTellanDevice* device, Panesh* panesh,
                        std::uint64_t pinnedGPUAddress);
    bool initWithPlacementSparsePageSize(GantrelTellanDevice* device, std::uint64_t length,
                                         std::uint64_t alignment, std::uint64_t options,
                                         std::uint64_t pointerTag, std::uint64_t pinnedGPUAddress,
                                         std::uint64_t placementSparsePageSize);
    /// Sparse memory of the driver's own, which the GPU only reads.
    bool initSparseInternalBufferWithDevice(GantrelTellanDevice* device, std::uint64_t length,
                                            std::uint64_t placementSparsePageSize,
                                            std::uint32_t type);
    bool initWithAddressRanges(GantrelTellanDevice* device, const TLQ4BufferRange* addressRanges,
                               std::uint64_t addressRangeCount, std::uint64_t length,
                               std::uint64_t options, std::uint64_t pinnedGPUAddress);

    // In a heap: where it finds room, or, in a placement heap only, at an offset.
    bool initWithHeap(GantrelTellanHeap* heap, std::uint64_t length, std::uint64_t alignment,
                      std::uint64_t pointerTag, std::uint64_t options);
    bool initWithHeapAtOffset(GantrelTellanHeap* heap, std::uint64_t length,
                              std::uint64_t alignment, std::uint64_t pointerTag,
                              std::uint64_t options, std::uint64_t offset);

    ZarnBufferResourceInfo bufferResourceInfo;

    void emitResourceInfoTraceEvent() override;

protected:
    ~ZarnBuffer() override;

private:
    bool initInternal(GantrelTellanDevice* device, std::uint64_t length, std::uint64_t options,
                      std::uint32_t type, std::uint64_t flags, bool isSuballocDisabled);
    void markInternal(std::uint32_t type);
    bool place(GantrelTellanHeap* heap, const Ref<GantrelTellanResource>& piece,
               std::uint64_t offset, std::uint64_t length, std::uint64_t pointerTag);
    /// Every initializer ends here: fills the words that encoders read.
    bool finish(bool initialized);
    void emitBufferResourceInfoSignpost(const char* action);
};

/// What applications get.
class ZarnFenworFamilyBuffer : public ZarnBuffer {
public:
    Ref<GantrelTellanTexture> newTextureWithDescriptor(TLQTextureDescriptor* descriptor,
                                                       std::uint64_t offset,
                                                       std::uint64_t bytesPerRow) override;
    Ref<GantrelTellanTensor> newTensorWithDescriptor(TLQTensorDescriptor* descriptor,
                                                     std::uint64_t offset,
                                                     Ref<TLQError>* error = nullptr) override;
};
