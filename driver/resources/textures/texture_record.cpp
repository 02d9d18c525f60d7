/*
 * Decodes the hardware words of an image state into the plain numbers that programs query, and
 * stores the states themselves next to them. Nothing else is consulted, so a record describes just
 * what the GPU was told, including a view's base level.
 */
#include "driver/resources/textures/texture_record.h"

#include <algorithm>

#include "driver/hardware/texture_layout.h"

namespace Zarn {

TextureRecord describeTexture(std::uint64_t identifier, const ImageState& image,
                              const PixelBackEndState& pixelBackEnd) {
    using Order = ZarnHardwareTextureMemoryOrder;
    const auto shape = ImageShape::fromRaw(image[0]);
    const auto memory = ImageMemory::fromRaw(image[1]);
    const auto kind = ImageKind(shape.get<ImageShape::Kind>());
    const auto order = Order(shape.get<ImageShape::MemoryOrder>());

    TextureRecord record{};
    record.baseLevel = std::uint32_t(shape.get<ImageShape::FirstLevel>());
    record.levelCount = std::uint32_t(shape.get<ImageShape::LastLevel>()) - record.baseLevel + 1;
    // The words hold the last index at level 0, and the record holds sizes at the base level: a
    // last column of 255 and base level 2 give 256 >> 2 = 64. No side falls below 1.
    const auto side = [&](std::uint64_t last) {
        return std::max(std::uint32_t(last + 1) >> record.baseLevel, 1u);
    };
    record.width = side(shape.get<ImageShape::LastColumn>());
    record.height = side(shape.get<ImageShape::LastRow>());
    record.depth = record.layerCount = 1;
    // Where these have their layers or depth slices, the others have their stride.
    if (order == Order::twiddled || order == Order::tiled) {
        // One field serves both layers and depth, and both are filled in whatever the kind. Only
        // depth shrinks with the base level: 7 at base level 1 gives 8 layers and a depth of 4.
        const auto extent = memory.get<ImageMemory::Extent>();
        record.layerCount = std::uint32_t(extent) + 1;
        record.depth = side(extent);
    } else if (order == Order::linear && kind == ImageKind::d2Array) {
        const auto layers = LinearLayers::fromRaw(image[2]);
        record.layerCount = std::uint32_t(layers.get<LinearLayers::LastLayer>()) + 1;
    }
    record.lastLayer = record.layerCount - 1;
    const bool isMultisample =
        kind == ImageKind::d2Multisample || kind == ImageKind::d2MultisampleArray;
    // A multisample kind reports at least 2 samples, even if the field holds less.
    record.sampleCount =
        isMultisample ? std::max(std::uint32_t(memory.get<ImageMemory::Samples>()), 2u) : 1;

    constexpr std::uint64_t halfFormats[] = {9, 35, 50}, real = 4, one = 4;
    const auto format = shape.get<ImageShape::Format>();
    record.flags
        .set<TextureRecord::Flags::HalfFloat>(
            std::count(std::begin(halfFormats), std::end(halfFormats), format) != 0 &&
            shape.get<ImageShape::ComponentType>() == real)
        .set<TextureRecord::Flags::Opaque>(shape.get<ImageShape::Alpha>() == one);
    // The slot is the low half of the identifier.
    record.slot = std::uint32_t(identifier);
    record.identifier = identifier;
    record.image = image;
    record.pixelBackEnd = pixelBackEnd;
    return record;
}

}  // namespace Zarn
