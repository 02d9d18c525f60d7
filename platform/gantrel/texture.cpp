/*
 * Sets up textures for each source of memory: an allocation, reserved addresses, a surface, memory
 * of the application, a heap, a buffer or another texture. The initializers first copy the
 * descriptor's facts with `describe`, then adopt or share memory, and most end with `noteLosses`,
 * which registers textures with lossy compression by their address until the destructor removes
 * them. Views go through `viewOf` instead, which derives their facts from the parent and the
 * ranges. What depends on the layout of texels is left to the driver's class and only reports here
 * that it is not supported.
 */
#include "platform/gantrel/texture.h"

#include <algorithm>

#include "platform/gantrel/device.h"
#include "platform/gpu/lossy_memory.h"

namespace {

// The number of slices that one array element takes up: a cube array of length 2 has 12 slices.
std::uint64_t facesOf(std::uint64_t textureType) {
    const bool cube = textureType == TLQTextureTypeCube || textureType == TLQTextureTypeCubeArray;
    return cube ? 6 : 1;
}

/// The last step of an initializer that gives a texture memory.
bool noteLosses(const GantrelTellanTexture& texture, const TLQTextureDescriptor& descriptor,
                std::uint64_t size) {
    // Footprints 1 to 3 are noted; 0 and anything above 3 leave the texture unregistered.
    constexpr std::uint64_t smallest = 3;  // others mean that nothing may be lost
    const auto footprint = descriptor.compressionFootprint;
    if (footprint != 0 && footprint <= smallest) {
        // Runs after the memory has been adopted or shared, for `baseAddress` is read here. The
        // images are counted over all dimensions: a cube array of length 2 with depth 1 gives 2 *
        // 6 * 1 = 12, a volume of depth 16 gives 16.
        platform::gpu::noteLossyMemory(
            &texture, {texture._res.baseAddress, size, descriptor.width, descriptor.height,
                       descriptor.arrayLength * facesOf(descriptor.textureType) * descriptor.depth,
                       std::uint32_t(footprint)});
    }
    // True in every case, so that initializers can end their chain of `&&` with this call.
    return true;
}

}  // namespace

// Entries are keyed by the object's address. One left behind could be taken for that of a later
// texture at the same address.
GantrelTellanTexture::~GantrelTellanTexture() { platform::gpu::forgetLossyMemory(this); }

bool GantrelTellanTexture::describe(const TLQTextureDescriptor* descriptor,
                                    const GantrelResourceArgs& args) {
    // Refuses before any field is written. Initializers call this before they ask for memory, so a
    // refused descriptor costs no allocation.
    if (!descriptor || !GantrelAcceptMarks(args)) return false;
    _textureType = descriptor->textureType;
    _pixelFormat = descriptor->pixelFormat;
    _width = descriptor->width;
    _height = descriptor->height;
    _depth = descriptor->depth;
    _mipmapLevelCount = descriptor->mipmapLevelCount;
    _arrayLength = descriptor->arrayLength;
    _sampleCount = descriptor->sampleCount;
    _usage = descriptor->usage;
    _swizzle = TLQTextureSwizzleKeyToChannels(descriptor->swizzle);
    // Taken from the type, not the descriptor: `_arrayLength` counts whole cubes, and only its
    // product with this counts slices.
    _numFaces = facesOf(_textureType);
    return true;
}

bool GantrelTellanTexture::initWithPrimaryBuffer(GantrelTellanBuffer* primary, std::uint16_t,
                                                 std::uint16_t, std::uint64_t bufferOffset,
                                                 std::uint64_t length,
                                                 TLQTextureDescriptor* descriptor, std::uint64_t,
                                                 std::uint64_t, std::uint64_t,
                                                 const GantrelResourceArgs& args) {
    // The order matters: `&&` stops at the first failure, so a piece of the primary buffer is
    // taken only for an accepted descriptor, and losses are noted only once there is memory.
    return describe(descriptor, args) &&
           adoptMemory(primary->device(), primary->ownPiece(bufferOffset, length),
                       primary->resourceOptions()) &&
           noteLosses(*this, *descriptor, length);
}

bool GantrelTellanTexture::initWithDevice(GantrelTellanDevice* device,
                                          TLQTextureDescriptor* descriptor,
                                          std::uint64_t sysMemSize, std::uint64_t,
                                          std::uint64_t vidMemSize, std::uint64_t,
                                          const GantrelResourceArgs& args) {
    // One allocation serves both, so it takes the larger size: 65536 and 81920 give 81920. Only if
    // both are 0 is the texture refused, and that goes for memoryless ones too.
    const auto size = std::max(sysMemSize, vidMemSize);
    if (size == 0 || !describe(descriptor, args)) return false;
    const auto options = descriptor->resourceOptions;
    // Ends here without noting losses, since there is no memory that could hold compressed data.
    if (descriptor->storageMode() == TLQStorageModeMemoryless) {
        adoptNothing(device, options);
        return true;
    }
    return adoptMemory(device, GantrelAllocate(size, platform::gpu::Zone::general), options) &&
           noteLosses(*this, *descriptor, size);
}

bool GantrelTellanTexture::initWithDevicePlacementSparseBytes(
    GantrelTellanDevice* device, TLQTextureDescriptor* descriptor,
    std::uint64_t placementSparseBytes, std::uint64_t, std::uint64_t placementSparseMetaDataBytes,
    std::uint64_t placementSparseResidencyBytes, const GantrelResourceArgs& args) {
    // Rounds up to whole pages. If a page had 16384 bytes, 20000 would become 32768, 16384 would
    // stay and 0 would stay 0.
    const auto inPages = [](std::uint64_t bytes) {
        return (bytes + platform::pageSize - 1) / platform::pageSize * platform::pageSize;
    };
    // The metadata is rounded so that the residency behind it begins at a page; the residency's
    // own length stays as it is.
    const auto behindPages = inPages(placementSparseMetaDataBytes) + placementSparseResidencyBytes;
    if (!describe(descriptor, args) ||
        !adoptMemory(device, GantrelReserve(inPages(placementSparseBytes), behindPages),
                     descriptor->resourceOptions)) {
        return false;
    }
    if (args.metadataBytes) _res.placementMetadata = _memory->cpu + placementSparseBytes;
    return true;
}

bool GantrelTellanTexture::initWithDevice(GantrelTellanDevice* device,
                                          TLQTextureDescriptor* descriptor, Panesh* panesh,
                                          std::uint64_t plane, std::uint64_t field,
                                          const GantrelResourceArgs& args) {
    // A missing surface or a refused descriptor fails without a report from here, while block
    // tiling is reported, being a limit of this host.
    if (!panesh || !describe(descriptor, args)) return false;
    // This host shows the GPU a surface as it lies.
    if (args.flags & GantrelResourceArgs::blockTiled) {
        TLQReportFailure(0, "newTexture",
                         "On surfaces in Morton order, the sides have to be powers of two");
        return false;
    }
    _panesh = panesh;
    _paneshPlane = plane;
    // The surface and its plane identify the memory here, so the allocation field carries the
    // number of the plane.
    _res.info.surface = panesh;
    _res.info.allocation.set<GantrelAllocationLength::SurfacePlane>(plane);
    // The start of this one plane in this field, which becomes the texture's base rather than the
    // start of the whole surface.
    const auto start = panesh->place(field, plane).data;
    // Losses are noted with size 0, as this initializer is given no size in bytes.
    return adoptMemory(device, GantrelSurfaceMemory(panesh, start), descriptor->resourceOptions) &&
           noteLosses(*this, *descriptor, 0);
}

bool GantrelTellanTexture::initWithDevice(GantrelTellanDevice* device,
                                          TLQTextureDescriptor* descriptor, void* pointer,
                                          std::uint64_t sysMemSize, std::uint64_t sysMemLength,
                                          std::uint64_t, const GantrelResourceArgs& args,
                                          GantrelDeallocator deallocator) {
    // Every refusal comes before `GantrelAdopt`, while the deallocator has not yet been moved
    // from.
    if (!pointer || sysMemLength < sysMemSize || !describe(descriptor, args)) return false;
    // All of the application's memory is adopted, but only the texture's part is noted: with a
    // size of 4096 and a length of 16384, the losses cover 4096 bytes.
    return adoptMemory(device, GantrelAdopt(pointer, sysMemLength, std::move(deallocator)),
                       descriptor->resourceOptions) &&
           noteLosses(*this, *descriptor, sysMemSize);
}

bool GantrelTellanTexture::initWithHeap(GantrelTellanHeap* heap, GantrelTellanResource* resource,
                                        std::uint64_t offset, std::uint64_t length,
                                        GantrelTellanDevice* device,
                                        TLQTextureDescriptor* descriptor) {
    // The length has to be positive even for a memoryless texture, which goes on to use none of
    // it.
    if (length == 0 || !describe(descriptor)) return false;
    _heap = heap;
    if (descriptor->storageMode() == TLQStorageModeMemoryless) {
        // Without a piece of the heap, the heap itself takes the place of the keeper; otherwise
        // the piece does.
        _keeper = heap;
        adoptNothing(device, descriptor->resourceOptions);
        return true;
    }
    // The offset is 0 because `resource` is already the piece; `offset` tells only where that lies
    // in the heap.
    if (!shareMemory(resource, 0, length)) return false;
    _keeper = resource;
    // One more than the offset, so that a piece at the heap's start gives 1 and does not read as
    // zero. Whoever wants the offset has to subtract it again.
    _res.heapPlacement = offset + 1;
    return noteLosses(*this, *descriptor, length);
}

bool GantrelTellanTexture::initWithBuffer(GantrelTellanBuffer* buffer,
                                          TLQTextureDescriptor* descriptor, std::uint64_t offset,
                                          std::uint64_t bytesPerRow) {
    // The check on the offset also protects the subtraction below, which would wrap around for an
    // offset beyond the end.
    if (!buffer || offset > buffer->length() || !describe(descriptor)) return false;
    _buffer = buffer;
    _bufferOffset = offset;
    _bufferBytesPerRow = bytesPerRow;
    // The texture shares everything from its offset to the buffer's end: 3072 bytes at offset 1024
    // of 4096. `bytesPerRow` is only stored and not checked against that room.
    return shareMemory(buffer, offset, buffer->length() - offset) &&
           noteLosses(*this, *descriptor, 0);
}

bool GantrelTellanTexture::viewOf(GantrelTellanTexture* texture, std::uint64_t pixelFormat,
                                  std::uint64_t textureType, TLQRange levels, TLQRange slices) {
    if (!texture) return false;
    // Ranges count faces as slices, so the limit for a cube array of length 2 is 12.
    const auto allSlices = texture->_arrayLength * texture->_numFaces;
    // Subtracts instead of adding location and length, whose sum could overflow. Of 12 slices,
    // location 6 with length 6 passes and length 7 does not; an empty range is refused.
    const auto inside = [](TLQRange range, std::uint64_t count) {
        return range.length != 0 && range.location < count &&
               range.length <= count - range.location;
    };
    if (!inside(levels, texture->_mipmapLevelCount) || !inside(slices, allSlices)) return false;

    texture->countApart();  // threads make views side by side, and each keeps it
    // The direct parent, even if that is a view itself; the level and slice below are therefore
    // relative to it and not to the first texture of the chain.
    _parentTexture = texture;
    _parentLevel = levels.location;
    _parentSlice = slices.location;
    _pixelFormat = pixelFormat;
    _textureType = textureType;
    // Each level halves the sides, but none falls below 1: at level 3, a width of 100 becomes 12
    // and a height of 4 becomes 1.
    const auto atLevel = [&](std::uint64_t size) {
        return std::max<std::uint64_t>(size >> levels.location, 1);
    };
    _width = atLevel(texture->_width);
    _height = atLevel(texture->_height);
    _depth = atLevel(texture->_depth);
    _mipmapLevelCount = levels.length;
    // The faces follow the view's type, which may differ from the parent's: 12 slices of a 2D
    // array seen as a cube array become 2 elements.
    _numFaces = facesOf(textureType);
    // Cubes need whole sets of six, so 8 slices are refused. Some fields have been changed by now,
    // and the object is of no use after that.
    if (slices.length % _numFaces) return false;
    _arrayLength = slices.length / _numFaces;
    _sampleCount = texture->_sampleCount;
    _usage = texture->_usage;
    _heap = texture->_heap;
    _res.heapPlacement = texture->_res.heapPlacement;
    // The offset is 0 whatever level or slice the view begins with, for only the driver knows
    // where those lie. A parent without memory, such as a memoryless one, gives a view without
    // memory.
    if (texture->_memory) return shareMemory(texture, 0, 0);
    adoptNothing(texture->device(), texture->resourceOptions());
    return true;
}

bool GantrelTellanTexture::initWithTexture(GantrelTellanTexture* texture, std::uint64_t pixelFormat,
                                           std::uint64_t textureType, TLQRange levels,
                                           TLQRange slices, TLQTextureSwizzleChannels swizzle) {
    // `viewOf` leaves the swizzle alone, so this one stands by itself and is not combined with the
    // parent's.
    _swizzle = swizzle;
    return viewOf(texture, pixelFormat, textureType, levels, slices);
}

bool GantrelTellanTexture::initWithCompressedTexture(GantrelTellanTexture* texture,
                                                     std::uint64_t pixelFormat,
                                                     std::uint64_t textureType, std::uint64_t level,
                                                     std::uint64_t slice) {
    // The swizzle keeps its default. With a single slice, `viewOf` refuses the cube types, since 1
    // is no multiple of 6.
    return viewOf(texture, pixelFormat, textureType, {level, 1}, {slice, 1});
}

// The overloads from here on all report the same name, because `__func__` has no parameter types.
// What `notSupported` returns becomes the `Ref`, so callers have to expect an empty one.
Ref<GantrelTellanTexture> GantrelTellanTexture::newTextureViewWithPixelFormat(std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> GantrelTellanTexture::newTextureViewWithPixelFormat(std::uint64_t,
                                                                              std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> GantrelTellanTexture::newTextureViewWithPixelFormat(std::uint64_t,
                                                                              std::uint64_t,
                                                                              TLQRange, TLQRange) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> GantrelTellanTexture::newTextureViewWithPixelFormat(std::uint64_t,
                                                                              std::uint64_t,
                                                                              TLQRange, TLQRange,
                                                                              std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> GantrelTellanTexture::newTextureViewWithPixelFormat(
    std::uint64_t, std::uint64_t, TLQRange, TLQRange, TLQTextureSwizzleChannels) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> GantrelTellanTexture::newTextureViewWithPixelFormat(
    std::uint64_t, std::uint64_t, TLQRange, TLQRange, TLQTextureSwizzleChannels, std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> GantrelTellanTexture::newCompressedTextureViewWithPixelFormat(
    std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) {
    return notSupported(__func__);
}
Ref<GantrelTellanTexture> GantrelTellanTexture::newTextureViewWithDescriptor(
    TLQTextureViewDescriptor*) {
    return notSupported(__func__);
}
void GantrelTellanTexture::generateMipmapLevel(std::uint64_t, std::uint64_t) {
    notSupported(__func__);
}
// The caller's memory is not written, so its contents must not be taken for texels after this.
void GantrelTellanTexture::getBytes(void*, std::uint64_t, std::uint64_t, TLQRegion, std::uint64_t,
                                    std::uint64_t) {
    notSupported(__func__);
}
void GantrelTellanTexture::replaceRegion(TLQRegion, std::uint64_t, std::uint64_t, const void*,
                                         std::uint64_t, std::uint64_t) {
    notSupported(__func__);
}

bool GantrelTellanTextureLayout::initWithDevice(GantrelTellanDevice* device,
                                                TLQTextureDescriptor* descriptor) {
    // The descriptor is only checked for null and not kept; a derived class that needs its facts
    // has to read them in its own initializer.
    _device = device;
    return device && descriptor;
}
// Initializing, copying and finalizing all end in a report here, so this base class alone never
// changes the memory it is given.
void GantrelTellanTextureLayout::initializeTextureMemory(void*) { notSupported(__func__); }
void GantrelTellanTextureLayout::finalizeTextureMemory(void*) { notSupported(__func__); }
void GantrelTellanTextureLayout::copyFromLinearBytes(const void*, std::uint64_t, std::uint64_t,
                                                     std::uint64_t, void*, std::uint64_t,
                                                     std::uint64_t, TLQRegion) {
    notSupported(__func__);
}
void GantrelTellanTextureLayout::copyFromTextureMemory(const void*, std::uint64_t, std::uint64_t,
                                                       TLQRegion, void*, std::uint64_t,
                                                       std::uint64_t, std::uint64_t) {
    notSupported(__func__);
}
