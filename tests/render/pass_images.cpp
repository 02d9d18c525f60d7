/*
 * Creates a random set of textures on the device and keeps a model of each in plain memory, where
 * every texel has bytes and a state that tells whether the bytes can be relied on. `make` replaces
 * the whole set: heaps first, then the textures, then the pages of the sparse ones; `changePages`
 * later alters one of them. Each page operation goes to the device and into the model together.
 * Depending on `isNext`, work takes one of two queues, and pages come from a sparse heap or from
 * one placement heap. Choices are drawn from the caller's generator, so adding or reordering a
 * draw changes all that follow.
 */
#include "tests/render/pass_images.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "driver/common/bits.h"

namespace Zarn {

// ---- What is in them

void PassPicture::fill(const std::uint8_t* texel) {
    for (std::size_t i = 0; i < bytes.size(); i += texelBytes) {
        std::memcpy(&bytes[i], texel, texelBytes);
    }
    // Missing texels become known too, so a caller who fills a picture without all its pages has
    // to account for them itself.
    std::ranges::fill(states, TexelState::known);
}

// Both pictures must have the same `texelBytes`, as this one's is used for both offsets. Each side
// steps by its own width: from 16 wide to 10 wide, row 2 is read at texel 32 and written at texel
// 20.
void PassPicture::take(const PassPicture& other) {
    const auto columns = std::min(width, other.width), rows = std::min(height, other.height);
    for (std::uint64_t y = 0; y < rows; ++y) {
        const auto from = y * other.width, to = y * width;
        std::memcpy(&bytes[to * texelBytes], &other.bytes[from * texelBytes], columns * texelBytes);
        for (std::uint64_t x = 0; x < columns; ++x) {
            // A write to an absent page leaves nothing, so the texel stays missing. The other way
            // round, a page is here but its new content came from nowhere, so it is only unclear.
            if (states[to + x] == TexelState::missing) continue;
            const auto state = other.states[from + x];
            states[to + x] = state == TexelState::missing ? TexelState::unclear : state;
        }
    }
}

// The rectangle starts at the first texel and is not clipped, so it must fit the picture. Missing
// texels stay missing, since losing the content does not bring a page.
void PassPicture::forget(std::uint64_t columns, std::uint64_t rows) {
    for (std::uint64_t y = 0; y < rows; ++y) {
        for (std::uint64_t x = 0; x < columns; ++x) {
            auto& state = states[y * width + x];
            if (state == TexelState::known) state = TexelState::unclear;
        }
    }
}

void PassPicture::forgetMissing(const PassPicture& target) {
    for (std::uint64_t texel = 0; texel < states.size(); ++texel) {
        // The index is split into row and column because the widths may differ: with 10 here and
        // 16 in the target, texel 23 is row 2, column 3, which is 35 there. The target must reach
        // at least as far as this picture.
        const auto there = texel / width * target.width + texel % width;
        if (target.states[there] == TexelState::missing) states[texel] = TexelState::unclear;
    }
}

void PassPicture::map(const TLQRegion& texels, bool maps) {
    const auto& [origin, size] = texels;
    // Whole pages may reach past the edge of the level, so the region is cut to the picture.
    // Texels that were known become unclear even if they are mapped again.
    for (auto y = origin.y; y < std::min(origin.y + size.height, height); ++y) {
        for (auto x = origin.x; x < std::min(origin.x + size.width, width); ++x) {
            states[y * width + x] = maps ? TexelState::unclear : TexelState::missing;
        }
    }
}

// ---- All of them

namespace {

// 256 MiB, both the size of each heap and the limit that `map` checks before it gives out pages.
constexpr std::uint64_t givenBytes = 256 << 20;

Ref<_TLQHeap> newPassHeap(GantrelTellanDevice& device, std::uint64_t type) {
    TLQHeapDescriptor descriptor;
    descriptor.size = givenBytes;
    descriptor.resourceOptions = TLQResourceOptionsStorageModePrivate;
    descriptor.type = type;
    // The page size must be the one that `pagesOf` and `map` ask tile sizes for, or the regions in
    // the model would not match those on the device.
    if (type != TLQHeapTypeAutomatic) {
        descriptor.sparsePageSize = descriptor.maxCompatiblePlacementSparsePageSize =
            TLQSparsePageSize16;
    }
    auto heap = device.newHeapWithDescriptor(&descriptor);
    EXPECT_TRUE(heap);
    return heap;
}

}  // namespace

// The queues are declared before `_device`, so they are made while `device` still holds the
// reference. What comes after the move has to use `_device`. The generator and the steps are kept
// as references and must outlive this object.
PassImages::PassImages(Ref<ZarnFenworDevice> device, std::mt19937& random,
                       std::ostringstream& steps)
    : queue(device->newCommandQueue()),
      queueNext(device->newTLQ4CommandQueue()),
      _device(std::move(device)),
      _random(random),
      _steps(steps),
      _givenPages(newPassHeap(*_device, TLQHeapTypePlacement)),
      _done(_device->newSharedEvent()) {}

void PassImages::makeHeaps() {
    _sparseHeap = isNext ? nullptr : newPassHeap(*_device, TLQHeapTypeSparse);
    heap = below(2) ? newPassHeap(*_device, TLQHeapTypeAutomatic) : nullptr;
    if (heap) _steps << "all in one heap\n";
    buffer = heap ? heap->newBufferWithLength(256, TLQResourceOptionsStorageModePrivate)
                  : _device->newBufferWithLength(256, 0);
    // The textures that held the earlier pages are gone by now, so pages are given out from the
    // start again.
    _nextPage = 0;
    if (!isNext) return;
    // The old set has to leave the queue before its reference is replaced. There is none the first
    // time.
    if (_resident) queueNext->removeResidencySet(_resident.get());
    _resident = _device->newResidencySetWithDescriptor(nullptr);
    _resident->addAllocation(_givenPages.get());
    // A heap brings `buffer` along, which was allocated from it; otherwise the buffer needs its
    // own entry.
    heap ? _resident->addAllocation(heap.get()) : _resident->addAllocation(buffer.get());
}

void PassImages::make(bool forNext) {
    constexpr PassFormat colors[] = {
        {10, 1, Numbers::normalized}, {13, 1, Numbers::integers},   {25, 2, Numbers::mixed},
        {30, 2, Numbers::normalized}, {40, 2, Numbers::mixed},      {53, 4, Numbers::integers},
        {55, 4, Numbers::floats},     {70, 4, Numbers::normalized}, {80, 4, Numbers::normalized},
        {90, 4, Numbers::mixed},      {104, 8, Numbers::integers},  {105, 8, Numbers::floats},
        {115, 8, Numbers::mixed},     {123, 16, Numbers::integers}, {125, 16, Numbers::floats}};
    all.clear();
    // Set before the heaps and images are made, since both choose their kind of memory by it.
    isNext = forNext;
    makeHeaps();
    _width = 1 + below(150), _height = 1 + below(100);
    // One sample comes twice and then takes every color format, so each has at least two such
    // images. With 2 or 4 samples a color format is left out half of the time.
    for (const std::uint64_t samples : {1, 1, 2, 4}) {
        for (const auto& format : colors) {
            if (samples == 1 || below(2) == 0) add(format, samples);
        }
        for (const auto& format : {depth16, depth32, stencil8, depthOfBoth}) add(format, samples);
        // The second plane of a texture is there even where pages of the first one are missing.
        auto stencil = all.back();
        // The copy shares the texture of the depth image just added but has pictures of its own.
        // With 4 samples a texel has 16 bytes of depth there and 4 bytes of stencil here.
        stencil.format = stencilOfBoth;
        stencil.pages = PagesOf::nobody;
        for (auto& picture : stencil.pictures) {
            picture = {picture.width, picture.height, stencilOfBoth.texelBytes * samples};
        }
        all.push_back(std::move(stencil));
    }
    // Additions to the set count only once committed, so this follows the last `add` and precedes
    // the first mapping.
    if (_resident) _resident->commit();
    if (isNext) queueNext->addResidencySet(_resident.get());
    for (auto& image : all) {
        if (!image.isSparse()) continue;
        const auto tail = image.texture->firstMipmapInTail();
        const bool isWhole = below(3) != 0;
        for (std::uint64_t layer = 0; layer < image.layers; ++layer) {
            // Pictures start out unclear, not missing, so levels without pages also have to go
            // through `map`. The loop ends at the tail, which is mapped as one: with 3 levels and
            // a tail from level 1, the call for level 1 covers level 2.
            for (std::uint64_t level = 0; level <= std::min(tail, image.levels - 1); ++level) {
                map(image, layer, level, {{}, pagesOf(image, level)}, isWhole || below(2));
            }
        }
    }
}

void PassImages::add(const PassFormat& format, std::uint64_t samples) {
    const bool isMemoryless = below(6) == 0;
    const bool isArray = !isMemoryless && below(3) == 0;
    const bool isVolume = samples == 1 && format.isColor() && !isMemoryless && below(5) == 0;
    PassImage image{.format = format,
                    .samples = samples,
                    .width = below(4) ? _width : 1 + below(150),
                    .height = below(4) ? _height : 1 + below(100),
                    .levels = 1,
                    .layers = isArray ? 1 + below(3) : 1,
                    .isVolume = isVolume,
                    .isMemoryless = isMemoryless};
    // The length of a full mipmap chain: 150 gives 8, 1 gives 1. At most 3 levels are used, so a
    // tiny image gets no more than its size allows.
    const std::uint64_t longest = std::bit_width(std::max(image.width, image.height));
    if (samples == 1 && !isVolume && !isMemoryless) {
        image.levels = 1 + below(std::min<std::uint64_t>(longest, 3));
    }
    if (!isMemoryless && !isVolume && below(4) == 0) {
        image.pages = !isNext                        ? PagesOf::heap
                      : format.isColor() && below(2) ? PagesOf::table
                                                     : PagesOf::kernel;
    }
    // No owner means that the device itself creates the texture. That holds for sparse ones in
    // version 4 too, whose pages are assigned later from `_givenPages`.
    auto* owner = isMemoryless ? nullptr : heap.get();
    if (image.pages == PagesOf::heap) owner = _sparseHeap.get();
    if (isNext && image.isSparse()) owner = nullptr;
    const auto descriptor = describe(image);
    // Captures `owner` by reference, so that the second call below uses the heap chosen after the
    // refusal.
    const auto create = [&] {
        return owner ? owner->newTextureWithDescriptor(descriptor.get())
                     : _device->newTextureWithDescriptor(descriptor.get());
    };
    image.texture = create();
    if (image.pages == PagesOf::heap && !format.isColor()) {
        // Commands cannot say that depth or stencil has a page table.
        ASSERT_FALSE(image.texture);
        image.pages = PagesOf::nobody;
        owner = heap.get();
        image.texture = create();
    }
    ASSERT_TRUE(image.texture) << format.pixelFormat << " with " << samples << " samples, "
                               << image.width << " x " << image.height << ", " << image.levels
                               << " levels, " << image.layers << " layers, pages "
                               << int(image.pages) << " mode " << descriptor->compressionMode;
    // Layer outside, level inside, as `PassImage::at` computes the index. Sizes are halved and
    // rounded down but never reach 0: a width of 5 gives 5, 2, 1.
    for (std::uint64_t layer = 0; layer < image.layers; ++layer) {
        for (std::uint64_t level = 0; level < image.levels; ++level) {
            image.pictures.emplace_back(std::max<std::uint64_t>(image.width >> level, 1),
                                        std::max<std::uint64_t>(image.height >> level, 1),
                                        format.texelBytes * samples);
        }
    }
    // A texture from a heap is resident with its heap, and a memoryless one has nothing to make
    // resident.
    if (isNext && !isMemoryless && !owner) _resident->addAllocation(image.texture.get());
    all.push_back(std::move(image));
}

Ref<TLQTextureDescriptor> PassImages::describe(const PassImage& image) {
    const auto& format = image.format;
    // Now and then a single layer is made as an array as well, to cover that texture type.
    const bool isArray = image.layers > 1 || below(8) == 0;
    auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType =
        image.samples > 1
            ? (isArray ? TLQTextureType2DMultisampleArray : TLQTextureType2DMultisample)
            : (isArray ? TLQTextureType2DArray : TLQTextureType2D);
    descriptor->pixelFormat = format.pixelFormat;
    descriptor->width = image.width;
    descriptor->height = image.height;
    descriptor->mipmapLevelCount = image.levels;
    descriptor->arrayLength = image.layers;
    descriptor->sampleCount = image.samples;
    descriptor->usage = TLQTextureUsageRenderTarget | TLQTextureUsageShaderRead;
    if (below(4) == 0) descriptor->compressionMode = TLQTextureCompressionModeNever;
    // Heaps here are private, and a texture must have the storage mode of its heap. Only a plain
    // color image on its own memory is left to chance.
    const bool isPrivate =
        image.samples > 1 || !format.isColor() || heap || image.isSparse() || below(2) == 0;
    if (isPrivate) descriptor->resourceOptions = TLQResourceOptionsStorageModePrivate;
    if (image.isMemoryless) {
        descriptor->resourceOptions = TLQResourceOptionsStorageModeMemoryless;
    }
    // Replaces the type and array length set above: the layers of the model become depth planes.
    if (image.isVolume) {
        descriptor->textureType = TLQTextureType3D;
        descriptor->depth = image.layers;
        descriptor->arrayLength = 1;
    }
    if (isNext && image.isSparse()) descriptor->placementSparsePageSize = TLQSparsePageSize16;
    if (image.pages == PagesOf::kernel) {
        descriptor->sparseTier1 = true;
        if (format.isColor()) {
            descriptor->usage |= TLQTextureUsageShaderWrite | TLQTextureUsageCompressedShaderWrite;
        }
    }
    return descriptor;
}

// ---- Pages

TLQSize PassImages::pagesOf(const PassImage& image, std::uint64_t level) const {
    // The levels of the tail share their pages, so these have no place in a grid and are counted
    // by bytes, as a single row.
    if (level == image.texture->firstMipmapInTail()) {
        return {image.texture->tailSizeInBytes() / platform::pageSize, 1, 1};
    }
    const auto page = _device->sparseTileSizeWithTextureType(
        image.texture->textureType(), image.format.pixelFormat, image.samples, TLQSparsePageSize16);
    const auto& picture = image.pictures[level];
    // A page that is only partly covered counts whole: 150 texels on pages 128 wide need 2.
    return {divideUp(picture.width, page.width), divideUp(picture.height, page.height), 1};
}

void PassImages::map(PassImage& image, std::uint64_t layer, std::uint64_t level,
                     const TLQRegion& pages, bool maps) {
    auto& texture = *image.texture;
    const auto mode = maps ? TLQSparseMappingModeMap : TLQSparseMappingModeUnmap;
    const auto& [origin, size] = pages;
    if (image.pages == PagesOf::heap) {
        run([&](auto& commands) {
            const auto encoder = commands.resourceStateCommandEncoder();
            encoder->updateTextureMapping(&texture, mode, pages, level, layer);
            encoder->endEncoding();
        });
    } else {
        // Each page is given once. Whoever is the last to come gets none.
        const auto count = size.width * size.height;
        // Refused before the picture is touched, so the states stay what they were. Unmapping does
        // not return pages to the count; only `makeHeaps` resets it.
        if (maps && (_nextPage + count) * platform::pageSize > givenBytes) return;
        const TLQ4TextureMappingOperation operation{mode, pages, level, layer, _nextPage};
        if (maps) _nextPage += count;
        queueNext->updateTextureMappings(&texture, _givenPages.get(), &operation, 1);
        waitForQueue();
    }
    // One mapping of the tail changes all levels from here to the last, so each of their pictures
    // has to follow.
    if (level == texture.firstMipmapInTail()) {
        for (; level < image.levels; ++level) {
            auto& picture = image.at(layer, level);
            picture.map({{}, {picture.width, picture.height, 1}}, maps);
        }
        return;
    }
    const auto page = _device->sparseTileSizeWithTextureType(
        texture.textureType(), image.format.pixelFormat, image.samples, TLQSparsePageSize16);
    // From pages to texels: origin 1 and width 2 on pages 128 wide cover texels 128 to 383, and
    // the picture cuts off what lies outside.
    image.at(layer, level)
        .map({{origin.x * page.width, origin.y * page.height, 0},
              {size.width * page.width, size.height * page.height, 1}},
             maps);
}

void PassImages::changePages() {
    std::vector<PassImage*> sparse;
    for (auto& image : all) {
        if (image.isSparse()) sparse.push_back(&image);
    }
    if (sparse.empty()) return;
    auto& image = *sparse[below(sparse.size())];
    const auto layer = below(image.layers);
    // Gives a level from 0 up to the first of the tail, or up to the last if the tail begins
    // beyond it. Later tail levels cannot be chosen on their own.
    const auto level = below(std::min(image.texture->firstMipmapInTail() + 1, image.levels));
    TLQRegion pages{{}, pagesOf(image, level)};
    if (level != image.texture->firstMipmapInTail()) {
        auto& [origin, size] = pages;
        // The origin is drawn first because it limits the size: of 4 pages with origin 1, the
        // width is 1 to 3, so the region is never empty and never leaves the level. A tail is
        // always taken whole.
        origin.x = below(size.width), origin.y = below(size.height);
        size.width = 1 + below(size.width - origin.x);
        size.height = 1 + below(size.height - origin.y);
    }
    const bool maps = below(3) != 0;
    _steps << (maps ? "map" : "unmap") << " pages of image " << &image - all.data() << " layer "
           << layer << " level " << level << " at " << pages.origin.x << ", " << pages.origin.y
           << ": " << pages.size.width << " x " << pages.size.height << '\n';
    map(image, layer, level, pages, maps);
}

// ---- Version 4

void PassImages::waitForQueue() {
    // The value grows with every wait, so a signal from an earlier one cannot satisfy this one.
    // The time limit turns a hang into a failure that shows the steps.
    queueNext->signalEvent(_done.get(), ++_commits);
    ASSERT_TRUE(_done->waitUntilSignaledValue(_commits, 60000)) << _steps.str();
}

Ref<GantrelTellan4CommandBuffer> PassImages::newCommandBuffer() {
    auto buffer = _device->newCommandBuffer();
    // Each buffer has an allocator of its own, so that several can be recorded before they are
    // committed together.
    buffer->beginCommandBufferWithAllocator(_device->newCommandAllocator().get());
    return buffer;
}

void PassImages::commit(const std::vector<Ref<GantrelTellan4CommandBuffer>>& buffers) {
    std::vector<GantrelTellan4CommandBuffer*> pointers;
    for (const auto& buffer : buffers) {
        // Buffers are ended here, so callers end their encoders but not the buffers.
        buffer->endCommandBuffer();
        pointers.push_back(buffer.get());
    }
    queueNext->commit(pointers.data(), pointers.size());
    // Errors are known only once the work is done, so the wait comes before they are read.
    waitForQueue();
    for (const auto& buffer : buffers) {
        ASSERT_FALSE(buffer->error()) << buffer->error()->description << '\n' << _steps.str();
    }
}

}  // namespace Zarn
