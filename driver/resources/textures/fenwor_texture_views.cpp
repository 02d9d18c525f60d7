/// Views of a texture as an application asks it for them.
#include "driver/common/bits.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/resource_heap.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/tellan/tlq_require.h"

using Settings = Zarn::ZarnTextureCompressionSettings;
using Zarn::TelemetryFeature;

namespace {

// A plain null converts to either kind of Ref that the methods here return.
std::nullptr_t refuseView() {
    TLQReportFailure(0, "newTextureView", "The texture has no such view");
    return nullptr;
}

}  // namespace

Zarn::TextureViewRange ZarnFenworFamilyTexture::wholeRange(std::uint64_t pixelFormat) const {
    // Slices count faces, not array elements: 2 elements of 6 faces make 12 slices.
    return {pixelFormat, textureType(), {0, mipmapLevelCount()}, {0, arrayLength() * _numFaces}};
}

// The swizzle, descriptor and plain pixel format views all come through here. First the
// framework's half is set up, then the driver's texture is made from the parent's parameters, and
// last it is placed in the parent's memory. A refusal at any of these steps drops the half-made
// view and returns null.
Ref<ZarnFenworFamilyTexture> ZarnFenworFamilyTexture::newView(
    const Zarn::TextureViewRange& range, TLQTextureSwizzleChannels swizzle,
    std::uint64_t resourceIndex, std::optional<std::uint32_t> writeAccessPattern) {
    auto view = platform::make<ZarnFenworFamilyTexture>();
    // The framework refuses ranges that reach beyond this texture.
    if (isMemoryless() || !view->initWithTexture(this, range.pixelFormat, range.textureType,
                                                 range.levels, range.slices, swizzle)) {
        return refuseView();
    }
    auto params = Zarn::viewParams(*_impl, range);
    // The swizzle given replaces the one in the parameters, so a caller that wants to keep this
    // texture's own must pass it.
    params.swizzle = swizzle;
    params.resourceIndex = resourceIndex;
    // Without a pattern the view keeps the compression settings that viewParams() gave it.
    if (writeAccessPattern) {
        params.compression.set<Settings::WriteAccessPattern>(*writeAccessPattern);
    }
    view->_impl = std::make_unique<Zarn::Texture>(params);
    if (!view->_impl->isValid()) return refuseView();
    view->_sampleCount = view->_impl->params.sampleCount;
    // Only the first slice is handed over here; the range as a whole went into viewParams().
    if (!Zarn::placeView(*view->_impl, *_impl, std::uint32_t(range.slices.location))) {
        return refuseView();
    }
    // The view holds the heap too. Without this its enumResources() would leave out the pages of
    // the heap.
    if (_sparseHeap) view->setSparseHeap(_sparseHeap.get());
    view->_namesHeap = false;
    view->finalizeTextureCreation();
    return view;
}

Ref<GantrelTellanTexture> ZarnFenworFamilyTexture::newTextureViewWithPixelFormat(
    std::uint64_t pixelFormat) {
    return newTextureViewWithPixelFormat(pixelFormat, 0);
}

Ref<GantrelTellanTexture> ZarnFenworFamilyTexture::newTextureViewWithPixelFormat(
    std::uint64_t pixelFormat, std::uint64_t resourceIndex) {
    // The whole range keeps the texture's type, levels and slices, so only the format changes.
    const auto all = wholeRange(pixelFormat);
    return newTextureViewWithPixelFormat(pixelFormat, all.textureType, all.levels, all.slices,
                                         resourceIndex);
}

Ref<GantrelTellanTexture> ZarnFenworFamilyTexture::newTextureViewWithPixelFormat(
    std::uint64_t pixelFormat, std::uint64_t textureType, TLQRange levels, TLQRange slices) {
    return newTextureViewWithPixelFormat(pixelFormat, textureType, levels, slices, 0);
}

Ref<GantrelTellanTexture> ZarnFenworFamilyTexture::newTextureViewWithPixelFormat(
    std::uint64_t pixelFormat, std::uint64_t textureType, TLQRange levels, TLQRange slices,
    std::uint64_t resourceIndex) {
    // No swizzle was asked for, so the view inherits this texture's.
    auto view =
        newView({pixelFormat, textureType, levels, slices}, _impl->params.swizzle, resourceIndex);
    if (!view) return nullptr;
    // newView() has cleared the flag for all views; the ones without a swizzle of their own set it
    // again.
    view->_namesHeap = true;
    auto& telemetry = static_cast<ZarnFenworFamilyDevice*>(device())->telemetry();
    telemetry.use(TelemetryFeature::TextureViews);
    // Only a change in the number of components counts as a cast, such as four to one. Between two
    // formats of four components just the view is counted.
    if (view->_impl->format.componentCount != _impl->format.componentCount) {
        telemetry.use(TelemetryFeature::PixelFormatCast);
    }
    return view;
}

Ref<GantrelTellanTexture> ZarnFenworFamilyTexture::newTextureViewWithPixelFormat(
    std::uint64_t pixelFormat, std::uint64_t textureType, TLQRange levels, TLQRange slices,
    TLQTextureSwizzleChannels swizzle) {
    // Goes straight to newView(), so the view is not counted in telemetry and `_namesHeap` stays
    // false.
    return newView({pixelFormat, textureType, levels, slices}, swizzle, 0);
}

Ref<GantrelTellanTexture> ZarnFenworFamilyTexture::newTextureViewWithPixelFormat(
    std::uint64_t pixelFormat, std::uint64_t textureType, TLQRange levels, TLQRange slices,
    TLQTextureSwizzleChannels swizzle, std::uint64_t resourceIndex) {
    return newView({pixelFormat, textureType, levels, slices}, swizzle, resourceIndex);
}

Ref<GantrelTellanTexture> ZarnFenworFamilyTexture::newTextureViewWithDescriptor(
    TLQTextureViewDescriptor* descriptor) {
    if (!TLQRequire(descriptor)) return nullptr;
    return newView(
        {descriptor->pixelFormat, descriptor->textureType, descriptor->levels, descriptor->slices},
        descriptor->swizzle, descriptor->resourceIndex, descriptor->writeAccessPattern);
}

// Makes a 2D texture of one level and one slice, where each pixel is the raw content of one ASTC
// block. It does not use newView(): the size changes with the format, and the address is set
// directly to the level within the parent.
Ref<GantrelTellanTexture> ZarnFenworFamilyTexture::newCompressedTextureViewWithPixelFormat(
    std::uint64_t pixelFormat, std::uint64_t textureType, std::uint64_t level,
    std::uint64_t slice) {
    constexpr std::uint64_t fourWords = TLQPixelFormatRGBA32UI;  // as many bytes as a block
    const auto& format = _impl->format;
    auto view = platform::make<ZarnFenworFamilyTexture>();
    if (textureType != TLQTextureType2D || pixelFormat != fourWords || !format.isASTC() ||
        !view->initWithCompressedTexture(this, pixelFormat, textureType, level, slice)) {
        return refuseView();
    }
    // `level` counts from the first level of this view, while the driver's sizes and addresses
    // count from that of the memory: level 1 over a base level of 2 is level 3.
    const auto absolute = std::uint32_t(level) + _impl->params.baseLevel;
    // A page table begins with the first level.
    if (isMemoryless() || (_impl->hasPageTable() && absolute != 0)) return refuseView();
    const auto pixels = _impl->levelSize(absolute);
    // Blocks at the edge may be partly filled but still need a pixel: 100 pixels in blocks 8 wide
    // give 13.
    view->_width = Zarn::divideUp(pixels.width, format.blockWidth);
    view->_height = Zarn::divideUp(pixels.height, format.blockHeight);
    view->_depth = view->_sampleCount = 1;

    auto params = _impl->viewParams();
    params.textureType = textureType;
    params.pixelFormat = pixelFormat;
    // The pixels are blocks to be read as they lie, so the view itself must not ask for
    // compression.
    params.compression = Settings{}.set<Settings::Off>();
    auto size = _impl->sizeInElements(absolute);
    // Both sizes must round up to the same power of two before one may stand in for the other: 7
    // and 6 both give 8, but 9 and 7 give 16 and 8. Otherwise the driver keeps its own size, and
    // only the framework's half reports the number of blocks.
    const auto width = std::uint32_t(view->_width), height = std::uint32_t(view->_height);
    // Programs learn the size of the level, unless they would look for its blocks elsewhere.
    if (!_impl->isLevelTiled(absolute) &&
        Zarn::nextPowerOfTwo(width) == Zarn::nextPowerOfTwo(size.width) &&
        Zarn::nextPowerOfTwo(height) == Zarn::nextPowerOfTwo(size.height)) {
        size = {width, height, 1};
    }
    params.width = size.width;
    params.height = size.height;
    params.depth = params.mipmapLevelCount = params.sampleCount = params.arrayLength = 1;
    // The address below already points at the level, so the view must start at level 0, or the way
    // to the level would be counted twice.
    params.baseLevel = 0;
    params.viewLevelCount = 1;
    params.surface = params.secondSurface = nullptr;
    view->_impl = std::make_unique<Zarn::Texture>(params);

    constexpr std::uint64_t alignment = 128;
    const auto address = _impl->getGPUVirtualAddress(std::uint32_t(slice), absolute, 0);
    // A level or slice that does not begin at a multiple of 128 bytes cannot be the start of a
    // texture: an offset of 4096 will do, 4160 will not.
    if (!view->_impl->isValid() || address % alignment != 0) return refuseView();
    // setAddresses() encodes the hardware state at once, so whatever shapes the layout has to be
    // in place before it.
    view->_impl->takeTilesOf(*_impl);
    if (_sparseHeap) view->setSparseHeap(_sparseHeap.get());
    view->_impl->setAddresses(address, _impl->getCPUPtr(std::uint32_t(slice), absolute));
    // This view does not pass through finalizeTextureCreation(), so the record is filled here,
    // after the addresses are known.
    view->fillRecord();
    view->announce();
    return view;
}
