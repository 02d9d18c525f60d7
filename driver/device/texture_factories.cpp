/// Textures, layouts and view pools as an application asks the device for them, and their sizes.
#include <algorithm>

#include "driver/common/bits.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "driver/resources/textures/texture_creation.h"
#include "driver/resources/textures/texture_layout_object.h"
#include "driver/resources/textures/texture_view_pool.h"
#include "driver/texture_access/tile_shape.h"
#include "platform/tellan/tlq_require.h"

using platform::make;

namespace {

// On surfaces that hold a texture in a layout of ours: how its maker had it compressed.
constexpr const char* compressionModeKey = "kZarnCompressionMode";
// The device writes both keys in copyPaneshSharedTextureProperties() and reads them when it makes
// a texture from a surface, so the two places must keep the same spelling and value types.
constexpr const char* compressionFootprintKey = "kZarnCompressionFootprint";

}  // namespace

// The page size in the descriptor picks the kind of texture: with none it gets ordinary storage,
// otherwise it is sparse and receives the tile size in bytes. Null is the answer when the
// initialization fails.
Ref<GantrelTellanTexture> ZarnFenworFamilyDevice::newTextureWithDescriptor(
    TLQTextureDescriptor* descriptor) {
    if (!TLQRequire(descriptor)) return nullptr;
    setupDeferred();
    auto texture = make<ZarnFenworFamilyTexture>();
    const auto page = descriptor->placementSparsePageSize;
    const bool made =
        page == TLQSparsePageSizeNone
            ? texture->initWithDevice(this, descriptor, _impl->host.suballocationDisabled)
            : texture->initSparseWithDevice(
                  this, descriptor, std::uint32_t(sparseTileSizeInBytesForSparsePageSize(page)));
    return made ? texture : nullptr;
}

// Without a slice, the first one is meant.
Ref<GantrelTellanTexture> ZarnFenworFamilyDevice::newTextureWithDescriptor(
    TLQTextureDescriptor* descriptor, Panesh* panesh, std::uint64_t plane) {
    return newTextureWithDescriptor(descriptor, panesh, plane, 0);
}

Ref<GantrelTellanTexture> ZarnFenworFamilyDevice::newTextureWithDescriptor(
    TLQTextureDescriptor* descriptor, Panesh* panesh, std::uint64_t plane, std::uint64_t slice) {
    if (!TLQRequire(descriptor) || !TLQRequire(panesh)) return nullptr;
    setupDeferred();
    auto texture = make<ZarnFenworFamilyTexture>();
    const auto properties = PaneshCopyValue(panesh, kPaneshCreationProperties);
    const auto mode = properties.find(compressionModeKey);
    // The mode key tells the two kinds of surface apart. Without it, the texture is made from the
    // surface as it stands; with it, the recorded compression is used, so that the texture gets
    // the layout that the surface's size was measured for.
    if (mode == properties.end()) {
        return texture->initWithPanesh(this, descriptor, panesh, plane, slice) ? texture : nullptr;
    }
    // The footprint may be absent although the mode is there; then the descriptor's own value
    // serves.
    const auto footprint = platform::get<std::uint64_t>(properties, compressionFootprintKey,
                                                        descriptor->compressionFootprint);
    return texture->initWithSharedTextureHandle(panesh, this, descriptor,
                                                mode->second.as<std::uint64_t>(), footprint)
               ? texture
               : nullptr;
}

Ref<GantrelTellanTexture> ZarnFenworFamilyDevice::newTextureWithBytesNoCopy(
    void* pointer, std::uint64_t length, TLQTextureDescriptor* descriptor,
    GantrelDeallocator deallocator) {
    // Other installations get the general implementation of the base class. Only one of the
    // branches runs, so the deallocator is moved just once.
    if (!_impl->host.internalInstall) {
        return GantrelTellanDevice::newTextureWithBytesNoCopy(pointer, length, descriptor,
                                                              std::move(deallocator));
    }
    setupDeferred();
    auto texture = make<ZarnFenworFamilyTexture>();
    return texture->initWithBytes(this, pointer, length, descriptor, std::move(deallocator))
               ? texture
               : nullptr;
}

// Works out a layout and creates no texture. The flag says whether the memory will come from a
// heap or a buffer, and is passed on to the layout.
Ref<GantrelTellanTextureLayout> ZarnFenworFamilyDevice::newTextureLayoutWithDescriptor(
    TLQTextureDescriptor* descriptor, bool isHeapOrBufferBacked) {
    if (!TLQRequire(descriptor)) return nullptr;
    const auto layout = make<ZarnTextureLayout>();
    return layout->initWithDevice(this, descriptor, isHeapOrBufferBacked) ? layout : nullptr;
}

// Gives the properties with which a surface can be created to hold such a texture: the size to
// allocate, and the compression that whoever opens it later has to follow. The work is done on a
// copy, so the caller's descriptor keeps its mode.
platform::Dictionary ZarnFenworFamilyDevice::copyPaneshSharedTextureProperties(
    TLQTextureDescriptor* descriptor) {
    if (!TLQRequire(descriptor)) return {};
    platform::Dictionary properties;
    const auto layout = make<ZarnTextureLayout>();
    const auto decided = descriptor->copy();
    bool isPossible = layout->initWithDevice(this, decided.get(), false, true);
    // Others may use the texture for something else. They must not decide anew.
    if (isPossible && !layout->isCompressed()) {
        // Recording the mode alone would not do: the layout is worked out again under it, so that
        // size and recorded mode belong to the same decision.
        decided->compressionMode = TLQTextureCompressionModeNever;
        isPossible = layout->initWithDevice(this, decided.get(), false, true);
    }
    // A size of 0 tells that no such layout exists; the two compression keys are written even
    // then.
    properties[kPaneshAllocSize] = isPossible ? layout->size() : 0;
    properties[compressionModeKey] = decided->compressionMode;
    properties[compressionFootprintKey] = decided->compressionFootprint;
    return properties;
}

// Has the same order as the other factories: the descriptor is required first, then the deferred
// setup runs, and a failed initialization gives null, with the error passed through to the pool.
Ref<_TLQTextureViewPool> ZarnFenworFamilyDevice::newTextureViewPoolWithDescriptor(
    TLQTextureViewPoolDescriptor* descriptor, Ref<TLQError>* error) {
    if (!TLQRequire(descriptor, error)) return nullptr;
    setupDeferred();
    auto pool = make<ZarnFenworFamilyTextureViewPool>();
    return pool->initWithDevice(this, descriptor, error) ? pool : nullptr;
}

// ---- Sizes

TLQSizeAndAlign ZarnFenworFamilyDevice::heapTextureSizeAndAlignWithDescriptor(
    TLQTextureDescriptor* descriptor) {
    if (!TLQRequire(descriptor)) return {};
    // Both this test and the one on the finished layout answer with zeros, so a caller has to look
    // for size 0 before it reserves room in a heap.
    if (!descriptor->validateWithDevice(this)) return {0, 0};
    auto params = Zarn::textureParams(*_impl, *descriptor);
    params.device = nullptr;  // it only lives to be measured
    params.tier1Sparse = false;
    // The parameters come from a descriptor that need not mention a heap, so the placement is set
    // by hand before the layout is worked out.
    params.heapOrBufferBacked = true;
    const Zarn::Texture texture(params);
    if (!texture.isValid()) return {0, 0};
    // The one row of a texture buffer can be longer than all those that the GPU makes of it.
    const auto size =
        std::max(texture.totalSize(Zarn::View::gpu), texture.totalSize(Zarn::View::backing));
    return {size, texture.getBaseAlignment()};
}

// The size in pixels of one sparse tile. The texture type has no influence, and the depth is
// always 1.
TLQSize ZarnFenworFamilyDevice::tileSizeWithSparsePageSize(std::uint64_t sparsePageSize,
                                                           std::uint64_t, std::uint64_t pixelFormat,
                                                           std::uint64_t sampleCount) {
    const auto& format = Zarn::Fenwo::TextureFormatTable::chooseTextureFormatOBJC(pixelFormat);
    // All samples of a pixel lie in the same tile, so they count as one larger element.
    const auto element = format.bytesPerElement() * sampleCount;
    const auto page = sparseTileSizeInBytesForSparsePageSize(sparsePageSize);
    // tileOfElements() takes the logarithm of the number of elements. A page of 16384 bytes holds
    // 4096 elements of 4 bytes, which gives 12; with 4 samples it holds 1024, which gives 10. An
    // element size of 0 must not reach the division and is passed on as 0.
    const auto tile = Zarn::tileOfElements(element ? Zarn::ceilLog2(page / element) : 0);
    // The tile is counted in blocks, so for a format with blocks of 4 by 4 pixels both sides grow
    // fourfold.
    return {std::uint64_t(format.blockWidth) * tile.width(),
            std::uint64_t(format.blockHeight) * tile.height(), 1};
}

// Callers that name no page size get TLQSparsePageSize16.
TLQSize ZarnFenworFamilyDevice::sparseTileSizeWithTextureType(std::uint64_t textureType,
                                                              std::uint64_t pixelFormat,
                                                              std::uint64_t sampleCount) {
    return tileSizeWithSparsePageSize(TLQSparsePageSize16, textureType, pixelFormat, sampleCount);
}

// The page size comes last here but first in the function that does the work; all of these are
// plain integers, so the compiler would not notice a mix-up.
TLQSize ZarnFenworFamilyDevice::sparseTileSizeWithTextureType(std::uint64_t textureType,
                                                              std::uint64_t pixelFormat,
                                                              std::uint64_t sampleCount,
                                                              std::uint64_t sparsePageSize) {
    return tileSizeWithSparsePageSize(sparsePageSize, textureType, pixelFormat, sampleCount);
}

// Texture buffers follow the same rule as linear textures, so a change to that alignment reaches
// both.
std::uint64_t ZarnFenworFamilyDevice::minimumTextureBufferAlignmentForPixelFormat(
    std::uint64_t pixelFormat) {
    return minimumLinearTextureAlignmentForPixelFormat(pixelFormat);
}
