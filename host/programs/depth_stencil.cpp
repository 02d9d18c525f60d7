/// How render passes load, clear, store and resolve depth and stencil.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "driver/hardware/depth_stencil_buffer_words.h"
#include "host/programs/gpu_image.h"
#include "host/programs/texture_programs.h"
#include "platform/gpu/depth_stencil_unit.h"

namespace host {
namespace {

using namespace Zarn;
using platform::gpu::Launch;
using platform::gpu::PassTiles;
using Control = DepthStencilControl;
using Value = PassTiles::DepthStencil;

/// One unit is 0, as no distance is: then there is a single layer.
std::uint64_t layerDistance(std::uint64_t word) {
    // The field holds one less than the number of units: 0 means one unit, 3 means four. A flag in
    // the same word chooses whether such a unit is a page or the smaller step.
    const auto stride = DepthStencilStride::fromRaw(word);
    const auto unit = stride.get<DepthStencilStride::InPages>() ? DepthStencilStride::page
                                                                : DepthStencilStride::unit;
    return (stride.get<DepthStencilStride::Units>() + 1) * unit;
}
// The distance between the compression headers of two layers. It is stored less one, as in
// layerDistance, but has no flag for pages.
std::uint64_t headerDistance(std::uint64_t word) {
    const auto stride = DepthStencilMetadataStride::fromRaw(word);
    return (stride.get<DepthStencilMetadataStride::Units>() + 1) * DepthStencilStride::unit;
}

/// One of the two planes, and how its texels lie in memory.
struct Plane {
    // `isDepth16` counts only for depth: each method asks for stencil first.
    bool isStencil, isDepth16;

    // The result is used without a check for null, so all three formats must be known to
    // findFormat.
    const ImageFormat* format() const {
        return isStencil   ? findFormat(0, ComponentType::uint)
               : isDepth16 ? findFormat(9, ComponentType::unorm)
                           : findFormat(33, ComponentType::real);
    }
    // Sets only this plane's part of the value. Depth and stencil are loaded one after the other
    // into the same samples, and neither may wipe out the other.
    void read(const std::uint8_t* texel, Value& value) const {
        if (isStencil) {
            value.stencil = *texel;
        } else if (isDepth16) {
            std::uint16_t steps;
            // Copied as bytes, because a texel in a byte array need not be aligned for its type.
            std::memcpy(&steps, texel, sizeof steps);
            value.depth = float(steps) / 65535;
        } else {
            std::memcpy(&value.depth, texel, sizeof value.depth);
        }
    }
    void write(std::uint8_t* texel, const Value& value) const {
        if (isStencil) {
            *texel = value.stencil;
        } else if (isDepth16) {
            // Clamped first, as a depth outside 0 to 1 would not fit into 16 bits, then rounded to
            // the nearest step: 0.5 gives 32767.5 and is stored as 32768, and 1.5 is stored as
            // 65535.
            const auto steps =
                std::uint16_t(std::lround(std::clamp(value.depth, 0.f, 1.f) * 65535));
            std::memcpy(texel, &steps, sizeof steps);
        } else {
            std::memcpy(texel, &value.depth, sizeof value.depth);
        }
    }
};

/// Moves a plane between the tiles and memory. `visit` sees each pixel's texels, one for each
/// sample that the surface has.
template <class Visit>
void eachLayer(const Launch& launch, const Zarn3DCommandCommonRec& pass, PassTiles& tiles,
               const Plane& plane, const DepthStencilSurface& surface, std::uint32_t samples,
               CopyDirection direction, Visit&& visit) {
    const auto size = DepthStencilSize::fromRaw(pass.depthStencilSize);
    const auto* const format = plane.format();
    // Bytes of a whole pixel, with all samples side by side: 4 samples of 4 bytes make 16.
    const auto texelBytes = std::size_t{format->texelBytes} * samples;
    for (std::uint32_t layer = 0; layer < tiles.layers; ++layer) {
        // An address of 0 means that there are no headers. It has to stay 0 for every layer; with
        // the distance added, later layers would seem to have some.
        const auto metadata =
            surface.metadata ? surface.metadata + layer * headerDistance(surface.metadataStride)
                             : 0;
        // The image spans the whole surface, whose size is stored as its last column and row,
        // hence the + 1. The copy below touches only the tiles' rectangle in it.
        const auto image = GpuImage::surface(
            launch, {.address = surface.address + layer * layerDistance(surface.stride),
                     .metadata = metadata,
                     .width = std::uint32_t(size.get<DepthStencilSize::LastColumn>()) + 1,
                     .height = std::uint32_t(size.get<DepthStencilSize::LastRow>()) + 1,
                     .samples = samples,
                     .format = format});
        // Holds just the tiles' rectangle, row by row without gaps. For 32 x 32 pixels of 16 bytes
        // that is 16384 bytes.
        std::vector<std::uint8_t> texels(texelBytes * tiles.width * tiles.height);
        const auto move = [&] {
            image.copy(direction, {tiles.left, tiles.top, tiles.width, tiles.height}, 0,
                       texels.data(), texelBytes * tiles.width);
        };
        // Reading fills the texels before `visit` takes them; writing below stores them after
        // `visit` has filled them. Exactly one of the two moves happens for each layer.
        if (direction == CopyDirection::read) move();
        for (std::uint32_t y = 0; y < tiles.height; ++y) {
            for (std::uint32_t x = 0; x < tiles.width; ++x) {
                // Coordinates count from the corner of the tiles, not of the surface. In tiles 32
                // pixels wide, x = 3 and y = 2 lead to pixel 67.
                visit(x, y, layer, &texels[(std::size_t{y} * tiles.width + x) * texelBytes]);
            }
        }
        if (direction == CopyDirection::write) move();
    }
}

// Fills every sample of the tiles from memory. The surface is taken to have as many samples as the
// tiles, since nothing is spread from one sample to several.
void load(const Launch& launch, const Zarn3DCommandCommonRec& pass, PassTiles& tiles,
          const Plane& plane, const DepthStencilSurface& surface) {
    const auto bytes = plane.format()->texelBytes;
    eachLayer(launch, pass, tiles, plane, surface, tiles.samples, CopyDirection::read,
              [&](std::uint32_t x, std::uint32_t y, std::uint32_t layer, std::uint8_t* texels) {
                  for (std::uint32_t sample = 0; sample < tiles.samples; ++sample) {
                      plane.read(texels + sample * bytes,
                                 tiles.depthStencilAt(x, y, layer, sample));
                  }
              });
}

/// What the samples of a pixel become together: the first of them, the nearest or the farthest.
Value resolved(PassTiles& tiles, std::uint32_t x, std::uint32_t y, std::uint32_t layer,
               const Control& control) {
    // Values of the filter fields. 2 means the nearest for depth, but for stencil that it follows
    // the sample chosen by depth.
    constexpr std::uint64_t nearest = 2, farthest = 3, likeDepth = 2;
    const auto filter = control.get<Control::DepthFilter>();
    const auto first = tiles.depthStencilAt(x, y, layer);
    auto chosen = first;
    for (std::uint32_t sample = 1; sample < tiles.samples; ++sample) {
        const auto& next = tiles.depthStencilAt(x, y, layer, sample);
        // Strict comparisons keep the earlier sample on a tie. Any other filter makes both sides
        // false, so the first sample stays. With depths 0.7, 0.2 and 0.5, nearest ends at 0.2 and
        // farthest at 0.7.
        const bool isBetter = (filter == nearest && next.depth < chosen.depth) ||
                              (filter == farthest && next.depth > chosen.depth);
        if (isBetter) chosen = next;
    }
    // The loop copies whole values, so the stencil has come along with the depth. Unless it is
    // meant to, the first sample's stencil is put back.
    if (control.get<Control::StencilFilter>() != likeDepth) chosen.stencil = first.stencil;
    return chosen;
}

// Writes a plane out, either with all its samples or resolved to one. Each plane goes by its own
// filter, where 0 means no resolve, so depth may be resolved while stencil keeps its samples.
void store(const Launch& launch, const Zarn3DCommandCommonRec& pass, PassTiles& tiles,
           const Plane& plane, const DepthStencilSurface& surface) {
    const auto control = Control::fromRaw(pass.depthStencilControl);
    const bool resolves = plane.isStencil ? control.get<Control::StencilFilter>() != 0
                                          : control.get<Control::DepthFilter>() != 0;
    // Also sets the size of a pixel in memory: a resolved surface has one texel where the tiles
    // have several samples.
    const auto samples = resolves ? 1 : tiles.samples;
    const auto bytes = plane.format()->texelBytes;
    eachLayer(launch, pass, tiles, plane, surface, samples, CopyDirection::write,
              [&](std::uint32_t x, std::uint32_t y, std::uint32_t layer, std::uint8_t* texels) {
                  if (resolves) return plane.write(texels, resolved(tiles, x, y, layer, control));
                  for (std::uint32_t sample = 0; sample < samples; ++sample) {
                      plane.write(texels + sample * bytes,
                                  tiles.depthStencilAt(x, y, layer, sample));
                  }
              });
}

}  // namespace

// Installs what happens at the two ends of a render pass: `begin` fills the tiles from memory,
// `end` writes them back. Both decode the pass's control word anew and share no state but the
// tiles.
void describeDepthStencilUnit() {
    platform::gpu::setDepthStencilUnit(
        {.begin =
             [](const Launch& launch, const Zarn3DCommandCommonRec& pass, PassTiles& tiles) {
                 const auto control = Control::fromRaw(pass.depthStencilControl);
                 const bool isDepth16 = control.get<Control::Depth16>();
                 // Without the flag the tiles keep the values that they came with. Loads and
                 // stores have surfaces of their own in the pass, so a pass may read from one
                 // place and write to another.
                 if (control.get<Control::LoadDepth>()) {
                     load(launch, pass, tiles, {false, isDepth16}, pass.depthLoad);
                 }
                 if (control.get<Control::LoadStencil>()) {
                     // The second member is of no account for stencil.
                     load(launch, pass, tiles, {true, false}, pass.stencilLoad);
                 }
             },
         .end =
             [](const Launch& launch, const Zarn3DCommandCommonRec& pass, PassTiles& tiles) {
                 const auto control = Control::fromRaw(pass.depthStencilControl);
                 const bool isDepth16 = control.get<Control::Depth16>();
                 // A plane whose flag is not set is left out, and its memory stays as it was.
                 if (control.get<Control::StoreDepth>()) {
                     store(launch, pass, tiles, {false, isDepth16}, pass.depthStore);
                 }
                 if (control.get<Control::StoreStencil>()) {
                     store(launch, pass, tiles, {true, false}, pass.stencilStore);
                 }
             }});
}

}  // namespace host
