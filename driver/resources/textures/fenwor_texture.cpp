/*
 * Creates textures over every kind of memory the driver accepts: an allocation of their own, a
 * piece of a shared buffer, heaps, buffers, surfaces, the application's bytes, and pages that are
 * mapped later. Each way takes the same path. initImpl settles the layout in `_impl`, the base
 * class obtains the memory and leaves its addresses in `_res`, bindTexture gives these to `_impl`,
 * and finalizeTextureCreation fills the record and tells the tools. The order matters, since each
 * step reads what the one before it left. Compression headers can be written only once the
 * addresses are bound.
 */
#include "driver/resources/textures/fenwor_texture.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "driver/common/bits.h"
#include "driver/common/signpost.h"
#include "driver/common/trace_event.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/buffer.h"
#include "driver/resources/resource_heap.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/texture_binding.h"
#include "driver/resources/textures/texture_creation.h"
#include "driver/texture_access/compressed_formats.h"
#include "platform/runtime/log.h"
#include "platform/runtime/settings.h"

using Zarn::View;
using Settings = Zarn::ZarnTextureCompressionSettings;

namespace {

/// Where memoryless textures claim to be. Nothing may be read or written there.
constexpr std::uint64_t memorylessAddress = 0xEEEE0000;

// The cast is not checked, so the device has to be one of this family.
Zarn::Device& implOf(GantrelTellanDevice* device) {
    return *static_cast<ZarnFenworFamilyDevice*>(device)->impl();
}

/// The same descriptor for memory that the driver must reach itself.
Ref<TLQTextureDescriptor> mappedForCPU(const TLQTextureDescriptor& descriptor) {
    // The bit goes into a copy, so that the caller's descriptor keeps the options it came with.
    auto copy = descriptor.copy();
    copy->resourceOptions |= TLQResourceOptionsMapForCPU;
    return copy;
}

bool isPrivate(const TLQTextureDescriptor& descriptor) {
    return descriptor.storageMode() == TLQStorageModePrivate;
}

bool isMemorylessDescriptor(const TLQTextureDescriptor& descriptor) {
    return descriptor.storageMode() == TLQStorageModeMemoryless;
}

// The result is always false, so that a creation can report and fail in one statement. Where a
// texture is only doubtful, finalizeTextureCreation calls TLQReportFailure itself and goes on.
bool refuse(const char* reason) {
    TLQReportFailure(0, "newTexture", "%s", reason);
    return false;
}

/// No word tells programs where the slices of such a texture lie. The CPU and blits find them.
bool hidesSlices(const Zarn::Texture& texture) {
    constexpr auto programs =
        TLQTextureUsageShaderRead | TLQTextureUsageShaderWrite | TLQTextureUsageShaderAtomic;
    // A usage of 0 names no use at all, so access by programs has to be reckoned with. A texture
    // used only as a render target is not held back.
    const auto usage = texture.params.usage;
    return texture.layout.order == Zarn::ZarnHardwareTextureMemoryOrder::linear &&
           texture.layout.dimension != Zarn::ZarnHardwareTextureDimension::d2 &&
           texture.sliceCount() > 1 && (usage == 0 || (usage & programs));
}

/// Programs and passes decode macroblocks as those of the view's own format. The CPU and blits know
/// the format in which they are stored.
bool hidesTexels(const Zarn::Texture& texture) {
    const auto& params = texture.params;
    constexpr auto onlyView = TLQTextureUsagePixelFormatView;
    // Compressed levels come first in a texture. A view that begins behind the last of them shows
    // none, so its format cannot be misread.
    if (texture.storedFormat() == params.pixelFormat || params.usage == onlyView ||
        params.baseLevel >= texture.compressedLevelCount()) {
        return false;
    }
    auto shown = texture.describe();
    // The coding of the stored texels has to be taken before the format is replaced. The two calls
    // then differ in nothing but the pixel format, and any difference in their results comes from
    // it.
    const auto stored = Zarn::macroblockCoding(shown);
    shown.pixelFormat = params.pixelFormat;
    return Zarn::macroblockCoding(shown) != stored;
}

std::uint8_t* surfaceData(const Panesh* surface, std::uint64_t slice, std::uint64_t plane) {
    return static_cast<std::uint8_t*>(
        PaneshGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(surface, slice, plane));
}

std::uint8_t* surfaceHeaders(const Panesh* surface, std::uint64_t slice, std::uint64_t plane) {
    return static_cast<std::uint8_t*>(
        PaneshGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(surface, slice, plane));
}

}  // namespace

// Touches no memory. It has to succeed before anything else is done, because the calls that follow
// dereference `_impl`. Several ways of creation differ only in the Backing they pass: a field left
// out keeps its default, and a page size of 0 means that the texture is not sparse.
bool ZarnFenworFamilyTexture::initImpl(GantrelTellanDevice* device,
                                       TLQTextureDescriptor* descriptor, const Backing& backing) {
    if (!descriptor || !descriptor->validateWithDevice(device)) return false;
    auto& impl = implOf(device);
    auto params = Zarn::textureParams(impl, *descriptor);
    if (backing.surface &&
        !Zarn::matchSurfaceCompression(impl, *descriptor, backing.surface, backing.plane,
                                       backing.isCompressedSurface, params.compression)) {
        return refuse("The surface is compressed in another way");
    }
    // Its maker decided whether it is compressed, whatever it is used for here.
    if (backing.isShared) params.compression.set<Settings::WheneverPossible>();
    using Order = Zarn::ZarnHardwareTextureMemoryOrder;
    params.memoryOrder = backing.sparsePageBytes ? Order::twiddled : Order::tiled;
    params.bytesPerRow = backing.bytesPerRow;
    params.sparsePageBytes = backing.sparsePageBytes;
    if (backing.sparsePageBytes) {
        params.sparseDefaultValue = descriptor->sparseSurfaceDefaultValue;
    }
    params.surface = backing.surface;
    params.surfacePlane = backing.plane;
    params.surfaceSlice = backing.slice;
    params.secondSurface = backing.buffer ? backing.buffer->panesh() : nullptr;
    params.allowBlockTiling = backing.allowBlockTiling;
    params.isShared = backing.isShared;
    params.heapOrBufferBacked = backing.isHeapBacked || backing.buffer;
    const auto& format =
        Zarn::Fenwo::TextureFormatTable::chooseTextureFormatOBJC(descriptor->pixelFormat);
    // Blocks in foreign memory have to keep the order in which they already lie. The same flag
    // later makes validateBufferTextureWithSize look for the mark behind them.
    params.forceMemoryOrder = (backing.surface || backing.buffer) && format.isBlockCompressed();

    _impl = std::make_unique<Zarn::Texture>(params);
    if (!_impl->isValid()) return refuse("The GPU has no texture of this format in this form");
    const bool isCompressed = _impl->compressedLevelCount() != 0;
    // The test before the layout compared only what was asked for. Here the layout is known, and
    // it may have ended up with no compressed level although the surface has headers, or the other
    // way round. Texels and headers would then be looked for in the wrong places.
    if (backing.surface && isCompressed != backing.isCompressedSurface) {
        return refuse("The surface is compressed in another way");
    }

    _sampleCount = _impl->params.sampleCount;
    // All three conditions have to hold. A private texture on a host that does not map private
    // textures gets false, and initWithDevice then leaves its headers alone; a texture that is not
    // private does not depend on the host.
    _hasCPUMapping = descriptor->protectionOptions == 0 &&
                     !(descriptor->resourceOptions & TLQResourceOptionsNoCPUMapping) &&
                     (impl.host.mapPrivateTextures || !isPrivate(*descriptor));
    Zarn::countTexture(static_cast<ZarnFenworFamilyDevice*>(device)->telemetry(), *descriptor,
                       *_impl);
    return true;
}

// ---- Memory of its own

bool ZarnFenworFamilyTexture::initInPrimaryBuffer(GantrelTellanDevice* device,
                                                  TLQTextureDescriptor* descriptor,
                                                  std::uint64_t alignment, std::uint64_t options) {
    const auto size = getCPUSizeBytes();
    // False is no error here, only a sign that the texture needs an allocation of its own. A size
    // of exactly one page is already too large. The callers try this first and fall back on the
    // base class.
    if (size >= platform::pageSize) return false;
    std::uint16_t heapIndex = 0, bufferIndex = 0;
    std::uint64_t offset = 0;
    // The two indices and the offset are filled in by the call and name the piece that was given
    // out. They go on to initWithPrimaryBuffer unchanged.
    const auto primary = device->allocBufferSubDataWithLength(size, options, alignment, heapIndex,
                                                              bufferIndex, offset);
    return primary &&
           initWithPrimaryBuffer(primary.get(), heapIndex, bufferIndex, offset, size, descriptor,
                                 getBytesPerRow(), 0, 0, Zarn::newTextureData(*_impl));
}

bool ZarnFenworFamilyTexture::initWithDevice(GantrelTellanDevice* device,
                                             TLQTextureDescriptor* descriptor,
                                             bool isSuballocDisabled) {
    if (!initImpl(device, descriptor, {.allowBlockTiling = true})) return false;
    const bool isMemoryless = isMemorylessDescriptor(*descriptor);
    // Private textures need a CPU address as well: their compression headers start out here.
    const bool map = isPrivate(*descriptor) && _hasCPUMapping;
    const auto described = map ? mappedForCPU(*descriptor) : Ref<TLQTextureDescriptor>(descriptor);
    // Memoryless textures have nothing to place, and protected or block-tiled ones must not lie in
    // a buffer beside others.
    const bool mayShare = !isSuballocDisabled && !isMemoryless && !_impl->isBlockTiled() &&
                          descriptor->protectionOptions == 0;
    // A shared buffer for private textures is asked for with a CPU mapping even where `map` is
    // false, so these options are worked out apart from those in `described`.
    const auto options = isPrivate(*descriptor)
                             ? descriptor->resourceOptions | TLQResourceOptionsMapForCPU
                             : descriptor->resourceOptions;
    // The second call runs only if sharing is ruled out or did not work. Creation fails when both
    // have failed.
    if (!(mayShare && initInPrimaryBuffer(device, described.get(), getAlignment(), options)) &&
        !GantrelTellanTexture::initWithDevice(device, described.get(), getCPUSizeBytes(),
                                              getBytesPerRow(), 0, 0,
                                              Zarn::newTextureData(*_impl))) {
        return false;
    }
    // This has to come before the headers are initialized, since there is no memory to write them
    // to. bindNoMemory also finalizes the texture, so nothing may follow it.
    if (isMemoryless) return bindNoMemory();
    if (!bindOwnMemory()) return false;
    // Without a CPU mapping the driver has no address through which it could write the headers.
    if (_hasCPUMapping) initializeMetadata();
    return finalizeTextureCreation();
}

bool ZarnFenworFamilyTexture::bindOwnMemory() {
    return Zarn::bindTexture(
        *_impl, {.cpu = _res.virtualAddress, .gpu = _res.baseAddress, .size = resourceSize()});
}

bool ZarnFenworFamilyTexture::bindNoMemory() {
    // No CPU address is given. The GPU address is a placeholder but not 0, so the destructor still
    // counts the texture as bound and reports its end.
    return Zarn::bindTexture(*_impl, {.gpu = memorylessAddress, .size = getCPUSizeBytes()}) &&
           finalizeTextureCreation();
}

// ---- Pages that come later

bool ZarnFenworFamilyTexture::initSparseWithDevice(GantrelTellanDevice* device,
                                                   TLQTextureDescriptor* descriptor,
                                                   std::uint32_t sparsePageBytes) {
    if (isMemorylessDescriptor(*descriptor)) return refuse("Without memory, it has no pages");
    if (!initImpl(device, descriptor, {.sparsePageBytes = sparsePageBytes})) return false;
    // With a page table, the texture allocates only the table and pages are entered there.
    // Otherwise the base class reserves a range of addresses, with memory at once only for the
    // headers.
    if (_impl->sparseTier == Zarn::SparseTier::pageTable) {
        // Even where the CPU has no business in the pages, their table is the driver's.
        const auto described = mappedForCPU(*descriptor);
        // initWithPageTable clears the table through its CPU address, which this option would
        // deny. `_hasCPUMapping` was already set from the original descriptor, so it still tells
        // what the application asked for.
        described->resourceOptions &= ~std::uint64_t{TLQResourceOptionsNoCPUMapping};
        return initWithPageTable(device, described.get());
    }
    if (descriptor->placementSparsePageSize == TLQSparsePageSizeNone) return false;

    // The headers lie at the end of the GPU size and are passed separately. Of 69632 bytes with
    // 4096 for headers, 65536 are left for the texels. The residency data are a third size, not
    // contained in the first two.
    const auto metadata = getGPUMetadataSizeBytes();
    if (!initWithDevicePlacementSparseBytes(device, mappedForCPU(*descriptor).get(),
                                            getGPUSizeBytes() - metadata, TLQSparsePageSize16,
                                            metadata, getGPUResidencySizeBytes(),
                                            Zarn::newTextureData(*_impl)) ||
        !Zarn::bindTexture(*_impl, {.cpu = _res.virtualAddress,
                                    .gpu = _res.baseAddress,
                                    .size = resourceSize(),
                                    .cpuMetadata = _res.placementMetadata})) {
        return false;
    }
    // Only the headers have memory by now, and only if the base class returned an address for
    // them. The texels have no pages yet and must not be touched.
    if (_res.placementMetadata) initializeMetadata();
    return finalizeTextureCreation();
}

/// The texture's own memory is just the table.
bool ZarnFenworFamilyTexture::initWithPageTable(GantrelTellanDevice* device,
                                                TLQTextureDescriptor* descriptor) {
    constexpr std::uint64_t tableAlignment = 1024;
    const auto size = getCPUSizeBytes();
    if (!initInPrimaryBuffer(device, descriptor, tableAlignment, descriptor->resourceOptions) &&
        !GantrelTellanTexture::initWithDevice(device, descriptor, size, getBytesPerRow(), 0, 0,
                                              Zarn::newTextureData(*_impl))) {
        return false;
    }
    // The memory may be a piece of a shared buffer with old contents. Left there, they would pass
    // for entries of the table, and the destructor hands the whole table to the heap.
    std::memset(_res.virtualAddress, 0, size);
    if (!bindOwnMemory()) return false;
    initializeMetadata();
    return finalizeTextureCreation();
}

bool ZarnFenworFamilyTexture::initWithSparseHeap(ZarnFenworFamilySparseHeap* heap,
                                                 TLQTextureDescriptor* descriptor) {
    // The heap is set only after everything has succeeded. A texture that failed therefore has no
    // heap, and its destructor gives no pages back.
    if (!initSparseWithDevice(heap->device(), descriptor, heap->sparsePageSize())) return false;
    setSparseHeap(heap);
    return true;
}

void ZarnFenworFamilyTexture::setSparseHeap(ZarnFenworFamilySparseHeap* heap) {
    _sparseHeap = heap;
    _impl->sparsePageQueueAddress = heap->sparsePageQueueAddress();
}

// ---- Memory from elsewhere

bool ZarnFenworFamilyTexture::initInHeap(GantrelTellanHeap* heap,
                                         const Ref<GantrelTellanResource>& piece,
                                         std::uint64_t offset, TLQTextureDescriptor* descriptor) {
    const auto size = getCPUSizeBytes();
    // Both callers pass on what the heap gave them without looking at it, so a heap without room
    // is noticed here. The piece is tested first because the next call dereferences nothing but
    // trusts the pointer it gets.
    return piece &&
           GantrelTellanTexture::initWithHeap(heap, piece.get(), offset, size, heap->device(),
                                              descriptor) &&
           Zarn::bindTexture(*_impl,
                             {.cpu = _res.virtualAddress, .gpu = _res.baseAddress, .size = size}) &&
           finalizeTextureCreation();
}

bool ZarnFenworFamilyTexture::initWithHeapMemoryless(GantrelTellanHeap* heap,
                                                     TLQTextureDescriptor* descriptor) {
    // The base class learns the heap and the size but gets no piece, so the heap loses no room to
    // this texture.
    return GantrelTellanTexture::initWithHeap(heap, nullptr, 0, getCPUSizeBytes(), heap->device(),
                                              descriptor) &&
           bindNoMemory();
}

bool ZarnFenworFamilyTexture::initWithHeap(GantrelTellanHeap* heap,
                                           TLQTextureDescriptor* descriptor) {
    if (!heap->requireType(TLQHeapTypeAutomatic) ||
        !initImpl(heap->device(), descriptor, {.isHeapBacked = true})) {
        return false;
    }
    if (isMemorylessDescriptor(*descriptor)) return initWithHeapMemoryless(heap, descriptor);
    std::uint64_t offset = 0;
    // An automatic heap picks the place itself and returns it in `offset`.
    const auto piece = heap->newSubResourceWithLength(getCPUSizeBytes(), getAlignment(),
                                                      descriptor->resourceOptions, offset);
    return initInHeap(heap, piece, offset, descriptor);
}

bool ZarnFenworFamilyTexture::initWithHeapAtOffset(GantrelTellanHeap* heap,
                                                   TLQTextureDescriptor* descriptor,
                                                   std::uint64_t offset) {
    if (!heap->requireType(TLQHeapTypePlacement) ||
        !initImpl(heap->device(), descriptor, {.isHeapBacked = true})) {
        return false;
    }
    // An offset given for a memoryless texture is not used, since nothing is placed in the heap.
    if (isMemorylessDescriptor(*descriptor)) return initWithHeapMemoryless(heap, descriptor);
    const auto piece = heap->newSubResourceAtOffset(offset, getCPUSizeBytes(), getAlignment(),
                                                    descriptor->resourceOptions);
    return initInHeap(heap, piece, offset, descriptor);
}

bool ZarnFenworFamilyTexture::initWithBuffer(GantrelTellanBuffer* buffer,
                                             TLQTextureDescriptor* descriptor, std::uint64_t offset,
                                             std::uint64_t bytesPerRow) {
    const auto pageSize = buffer->placementSparsePageSize();
    const auto pageBytes = pageSize == TLQSparsePageSizeNone
                               ? 0
                               : buffer->device()->sparseTileSizeInBytesForSparsePageSize(pageSize);
    // The sizes have to agree even when one side has no pages: a plain texture cannot lie over a
    // sparse buffer, nor a sparse one over a plain buffer.
    if (descriptor->placementSparsePageSize != pageSize) {
        return refuse("The buffer has pages of another size");
    }
    if (!initImpl(buffer->device(), descriptor,
                  {.buffer = buffer,
                   .bytesPerRow = bytesPerRow,
                   .sparsePageBytes = std::uint32_t(pageBytes)})) {
        return false;
    }
    // Only a buffer with an allocation of its own has something behind its end.
    const bool isAlone = buffer->parentGPUAddress() == 0 && buffer->_res.heapPlacement == 0;
    // The allocation may be larger than the length asked for, and the texture may use the rest if
    // nobody else lies there. A buffer of 1000 bytes in an allocation of 16384 gives 16384 if it
    // is alone and 1000 if it is a piece of something larger.
    const auto room =
        isAlone ? std::max(buffer->length(), buffer->resourceSize()) : buffer->length();
    if (!GantrelTellanTexture::initWithBuffer(buffer, descriptor, offset, bytesPerRow)) {
        return refuse("The buffer ends before the texture");
    }

    Zarn::TextureMemory memory{
        .cpu = _res.virtualAddress, .gpu = _res.baseAddress, .size = room - offset};
    if (pageBytes != 0 && bytesPerRow != 0) {
        // The residency data start behind the buffer's length, rounded up to whole pages, with one
        // entry for each page. With pages of 16384 bytes and a length of 40000 they start at
        // 49152, and a texture at offset 32768 begins two entries further on.
        memory.gpuResidency = buffer->gpuAddress() + Zarn::roundUp(buffer->length(), pageBytes) +
                              offset / pageBytes * Zarn::residencyBytesOfPage;
    }
    if (!Zarn::bindTexture(*_impl, memory)) return false;
    initializeMetadata();
    return finalizeTextureCreation() && validateBufferTextureWithSize(room - offset);
}

bool ZarnFenworFamilyTexture::initWithSharedTextureHandle(Panesh* handle,
                                                          GantrelTellanDevice* device,
                                                          const TLQTextureDescriptor* descriptor,
                                                          std::uint64_t compressionMode,
                                                          std::uint64_t compressionFootprint) {
    // The layout has to come out exactly as the maker's did, since the texels already lie in it.
    // So the maker's compression mode and footprint replace those of the descriptor, in a copy
    // because the original is const.
    const auto asMade = descriptor->copy();
    asMade->compressionMode = compressionMode;
    asMade->compressionFootprint = compressionFootprint;
    asMade->allowGPUOptimizedContents = true;
    if (!initImpl(device, asMade.get(), {.isShared = true, .allowBlockTiling = true}) ||
        !GantrelTellanTexture::initWithDevice(device, asMade.get(), handle, 0, 0,
                                              Zarn::newTextureData(*_impl))) {
        return false;
    }
    auto* data = static_cast<std::uint8_t*>(PaneshGetBaseAddressOfPlane(handle, 0));
    // The headers are not initialized on this path. They describe texels that the maker may have
    // written already, and resetting them would declare compressed macroblocks uncompressed.
    return Zarn::bindTexture(
               *_impl, {.cpu = data, .gpu = _res.baseAddress, .size = handle->memory().size}) &&
           finalizeTextureCreation();
}

bool ZarnFenworFamilyTexture::initWithPanesh(GantrelTellanDevice* device,
                                             TLQTextureDescriptor* descriptor, Panesh* panesh,
                                             std::uint64_t plane, std::uint64_t slice) {
    const auto compression = PaneshGetCompressionTypeOfPlane(panesh, plane);
    constexpr std::uint32_t none = 0, firstKnown = 2, lastKnown = 4;
    const bool isCompressed = compression != none;
    // Compression types 0 and 2 to 4 are accepted, while 1 and anything above 4 are refused. Plane
    // and slice count from 0, so a value equal to the count is already outside.
    if ((isCompressed && (compression < firstKnown || compression > lastKnown)) ||
        PaneshIsTiled(panesh) || plane >= panesh->description().planes.size() ||
        slice >= PaneshGetSliceCount(panesh)) {
        return refuse("The surface has no such plane or slice");
    }
    if (!initImpl(device, descriptor,
                  {.surface = panesh,
                   .plane = std::uint32_t(plane),
                   .slice = std::uint32_t(slice),
                   .isCompressedSurface = isCompressed,
                   .bytesPerRow = PaneshGetBytesPerRowOfPlane(panesh, plane),
                   .allowBlockTiling = true}) ||
        !GantrelTellanTexture::initWithDevice(device, descriptor, panesh, plane, 0,
                                              Zarn::newTextureData(*_impl))) {
        return false;
    }
    auto* data = surfaceData(panesh, slice, plane);
    // `_res.baseAddress` belongs to slice 0 of the plane. The distance between the slices is the
    // same for CPU and GPU, so it is measured on the CPU addresses: with slices 65536 bytes apart,
    // slice 2 starts at the base plus 131072. As with shared handles, existing headers stay as
    // they are.
    return Zarn::bindTexture(
               *_impl,
               {.cpu = data,
                .gpu = _res.baseAddress + (data - surfaceData(panesh, 0, plane)),
                .cpuMetadata = isCompressed ? surfaceHeaders(panesh, slice, plane) : nullptr}) &&
           finalizeTextureCreation() &&
           validateBufferTextureWithSize(
               _res.info.allocation.get<GantrelAllocationLength::Length>());
}

bool ZarnFenworFamilyTexture::initWithBytes(GantrelTellanDevice* device, void* bytes,
                                            std::uint64_t length, TLQTextureDescriptor* descriptor,
                                            GantrelDeallocator deallocator) {
    // The memory of a refused texture stays the application's.
    const auto isTaken = std::make_shared<bool>(false);
    // The base class keeps this function beyond the call, so the flag is shared and not a local
    // variable. It turns true only when the last check has passed. If a later step fails after the
    // base class has taken the bytes, releasing them does not reach the application's deallocator.
    auto release = [isTaken, deallocator = std::move(deallocator)](void* memory,
                                                                   std::uint64_t size) {
        if (*isTaken && deallocator) deallocator(memory, size);
    };
    *isTaken =
        initImpl(device, descriptor, {.allowBlockTiling = true}) &&
        GantrelTellanTexture::initWithDevice(device, descriptor, bytes, getCPUSizeBytes(), length,
                                             getBytesPerRow(), Zarn::newTextureData(*_impl),
                                             std::move(release)) &&
        Zarn::bindTexture(
            *_impl,
            {.cpu = static_cast<std::uint8_t*>(bytes), .gpu = _res.baseAddress, .size = length}) &&
        finalizeTextureCreation() && validateBufferTextureWithSize(length);
    return *isTaken;
}

void ZarnFenworFamilyTexture::initializeMetadata() {
    // An uncompressed texture has no metadata object, and nothing happens. For the others the
    // addresses must be bound, because the headers are written through them.
    if (auto* metadata = _impl->compressionMetadata()) metadata->initializeMemory();
}

// `size` is the room the texture may use. The check concerns only block-compressed textures on a
// surface or buffer; the others pass at once.
bool ZarnFenworFamilyTexture::validateBufferTextureWithSize(std::uint64_t size) const {
    if (!_impl->params.forceMemoryOrder) return true;
    const auto end = getCPUSizeBytes();
    constexpr auto markSize = Zarn::twiddle_hash.size();
    // The mark has to fit between the end of the texture and the end of the room. The first
    // comparison keeps the unsigned subtraction from wrapping. With a mark of 16 bytes and a room
    // of 4096, the texture may take up to 4080.
    const bool hasRoom = size >= markSize && end <= size - markSize;
    const auto* data = _impl->cpuAddress();
    // Without a CPU address the mark cannot be read, and enough room has to suffice.
    return (hasRoom &&
            (!data || std::memcmp(data + end, Zarn::twiddle_hash.data(), markSize) == 0)) ||
           refuse("Blocks have to lie there as a texture layout puts them");
}

// ---- The finished texture

bool ZarnFenworFamilyTexture::finalizeTextureCreation() {
    // A view of a texture that already hides its slices is not reported a second time. Both
    // reports here are warnings: the texture is finished all the same, and the result is always
    // true.
    const auto* const parent = static_cast<const ZarnFenworFamilyTexture*>(parentTexture());
    if (hidesSlices(*_impl) && !(parent && hidesSlices(*parent->_impl))) {
        TLQReportFailure(0, "newTexture",
                         "In rows, programs find only the first slice of a cube or 1D array: each "
                         "of the others needs a view of its own");
    }
    if (hidesTexels(*_impl)) {
        TLQReportFailure(0, "newTextureView",
                         "Programs misread the view: its texture is compressed as another format, "
                         "and would have to be made without compression");
    }
    // This speaks of the first level the texture shows. With three compressed levels, a view from
    // level 2 counts as compressed and a view from level 3 does not.
    _isCompressed = _impl->params.baseLevel < _impl->compressedLevelCount();
    fillRecord();
    emitTextureInfoTraceEvent();
    emitTextureResourceInfoSignpost("Create");
    announce();
    return true;
}

void ZarnFenworFamilyTexture::fillRecord() {
    keepDevice();
    _impl->kernelResourceIdentifier = _res.info.resourceID;
    auto* backing = backingResource();
    const bool isAlias = backing != this;
    // A texture in the memory of another resource points to the record of that resource, and one
    // with its own memory has none to point to. The address and length that follow are still those
    // of this texture, not of its backing.
    _res.driverWord = isAlias ? &backing->_res : nullptr;
    _res.gpuAddress = _impl->gpuAddress();
    _res.lengthWord.set<GantrelResourceLength::Length>(getCPUSizeBytes())
        .set<GantrelResourceLength::Alias>(isAlias)
        .set<GantrelResourceLength::Kind>(GantrelResourceKindTexture);
}

ZarnFenworFamilyTexture::~ZarnFenworFamilyTexture() {
    // `_impl` is null if creation failed before the layout was made, and the address is 0 if no
    // memory was bound.
    if (_impl && _impl->gpuAddress() != 0) emitTextureResourceInfoSignpost("Destroy");
    // Only the texture that owns the table gives its pages back; a view would return them a second
    // time. This happens before the base class is destroyed, while the table can still be read.
    // Its size is passed in words of 4 bytes, so 1024 bytes are 256 entries.
    if (_sparseHeap && !_parentTexture) {
        const auto bytes = _impl->getPlaneSize(View::backing, 0, false);
        _sparseHeap->takeBack({reinterpret_cast<const std::uint32_t*>(_impl->cpuAddress()),
                               bytes / sizeof(std::uint32_t)});
    }
}

GantrelTellanResource* ZarnFenworFamilyTexture::backingResource() {
    // The search climbs from view to parent until it meets a buffer or a texture without a parent.
    // A view of a buffer's texture thus leads to the buffer.
    if (_buffer) return _buffer.get();
    return _parentTexture ? _parentTexture->backingResource() : this;
}

_TLQHeap* ZarnFenworFamilyTexture::heap() const {
    // The heap of a sparse texture is held for its pages, and is shown to the application only if
    // `_namesHeap` says so.
    if (isSparse()) return _namesHeap ? _sparseHeap.get() : nullptr;
    return GantrelTellanTexture::heap();
}

std::uint32_t ZarnFenworFamilyTexture::writeAccessPattern() const {
    return std::uint32_t(_impl->params.compression.get<Settings::WriteAccessPattern>());
}

std::uint64_t ZarnFenworFamilyTexture::compressionFootprint() const {
    return std::uint64_t(_impl->footprint());
}

std::uint64_t ZarnFenworFamilyTexture::colorSpaceConversionMatrix() const {
    return Zarn::colorSpaceMatrixOf(_impl->colorSpaceConversion);
}

std::uint64_t ZarnFenworFamilyTexture::tailSize() const { return _impl->tailSize(true, false); }

// ---- Sizes

std::uint64_t ZarnFenworFamilyTexture::getGPUMetadataSizeBytes() const {
    // The headers reach from their offset to the end of the texture. A view reports 0, since they
    // belong to its parent and would be counted twice.
    return _parentTexture ? 0 : getGPUSizeBytes() - _impl->metadataOffset(View::gpu);
}

std::uint64_t ZarnFenworFamilyTexture::getGPUResidencySizeBytes() const {
    const auto* companion = _parentTexture ? nullptr : _impl->residencyCompanion();
    return companion ? companion->totalSize(View::gpu) : 0;
}

// ---- For tools

void ZarnFenworFamilyTexture::emitTextureInfoTraceEvent() const {
    constexpr std::uint32_t textureInfo = 0x60;
    // The page is read on each call, before anything is assembled, so an idle trace costs just
    // this test.
    if (*platform::globalGPUCommPage == 0) return;
    const auto [identifier, size, kind, memory] =
        _impl->assembleTextureInfoEmission(_res.globalID, _parentTexture != nullptr, false);
    Zarn::traceDriverEvent(textureInfo, identifier, size, kind, memory);
}

void ZarnFenworFamilyTexture::emitTextureResourceInfoSignpost(const char* action) const {
    constexpr auto category = Zarn::SignpostCategory::TellanResourceInfo;
    if (!Zarn::signpostsEnabled(category)) return;
    // The packed words are the same as in the trace event, so that both kinds of record can be
    // matched by the identifier.
    const auto [identifier, size, kind, memory] =
        _impl->assembleTextureInfoEmission(_res.globalID, _parentTexture != nullptr, false);
    Zarn::SignpostEvent(category, "Tellan Texture Resource", 7)
        .field("GlobalID", identifier)
        .field("Label", copyOfLabel())
        .field("Dimension", size)
        .field("TexInfoPacked1", kind)
        .field("TexInfoPacked2", memory)
        .field("ObjectPtr", reinterpret_cast<std::uintptr_t>(this))
        .field("Action", action)
        .field("GPUVA", _res.baseAddress)
        .emit();
}

void ZarnFenworFamilyTexture::emitResourceInfoTraceEvent() {
    // Describes a living texture once more, for tools that were not listening when it was created.
    // The action tells this apart from a real creation.
    emitTextureResourceInfoSignpost("Echo");
    GantrelTellanTexture::emitResourceInfoTraceEvent();
}
