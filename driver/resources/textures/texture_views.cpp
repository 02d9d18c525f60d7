/*
 * Derives the parameters of a view from its parent and places the view in the parent's memory.
 * `viewParams` works on numbers alone; `placeView` then takes a view that already has its
 * parameters and gives it addresses, with those of its compression metadata and residency
 * companion. Both use `shownPlane` to find out whether the view shows the stencil behind a depth
 * texture.
 */
#include "driver/resources/textures/texture_views.h"

#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/texture_fit.h"

namespace Zarn {
namespace {

bool isStencilView(std::uint64_t pixelFormat) {
    return pixelFormat == TLQPixelFormatDepth32Stencil8View ||
           pixelFormat == TLQPixelFormatDepth24Stencil8View;
}

/// The stencil of a depth texture is its second plane, and the view's only one.
std::uint32_t shownPlane(std::uint64_t viewFormat, const Texture& parent) {
    // The truth value serves as plane number. It is 1 for a stencil view of a depth texture, but 0
    // if the parent is such a view itself, because the parent's first plane is then already the
    // stencil.
    return isStencilView(viewFormat) && !isStencilView(parent.params.pixelFormat);
}

}  // namespace

TextureParams viewParams(const Texture& parent, const TextureViewRange& range) {
    auto params = parent.viewParams();
    params.pixelFormat = range.pixelFormat;
    if (const auto plane = shownPlane(range.pixelFormat, parent)) {
        params.storedFormat = 0;
        // Added rather than assigned, because the parent may itself begin at a later plane of the
        // surface.
        if (params.surface) params.surfacePlane += plane;
    }
    params.textureType = range.textureType;
    // Levels count from the parent's first one: a parent that begins at level 2 and a range that
    // begins at 1 give level 3.
    params.baseLevel += std::uint32_t(range.levels.location);
    params.viewLevelCount = std::uint32_t(range.levels.length);
    const bool isCube =
        range.textureType == TLQTextureTypeCube || range.textureType == TLQTextureTypeCubeArray;
    // Cubes are counted whole: 12 slices make an array length of 2 for a cube array, but 12 for a
    // plain array.
    params.arrayLength = std::uint32_t(isCube ? range.slices.length / 6 : range.slices.length);
    return params;
}

bool placeView(Texture& view, const Texture& parent, std::uint32_t firstSlice) {
    const auto plane = shownPlane(view.params.pixelFormat, parent);
    // Both refusals come before any address is set, so a false result leaves the view unplaced.
    if (plane != 0 && !parent.format.hasStencilPlane()) return false;
    if (!fitsTexture(view, parent, plane)) return false;
    // Planes follow each other after all slices of the first texture, not of the view.
    const bool hasPlanes = view.format.planeCount > 1;

    if (view.compressedLevelCount() != 0 && parent.compressionMetadata()) {
        auto& own = *view.compressionMetadata();
        const auto& theirs = *parent.compressionMetadata();
        const auto gpuOf = [&](std::uint32_t i) {
            return theirs.plane(i).texture.getGPUVirtualAddress(firstSlice, 0, 0);
        };
        const auto cpuOf = [&](std::uint32_t i) {
            return theirs.plane(i).texture.getCPUPtr(firstSlice, 0);
        };
        if (hasPlanes) {
            // The distance is measured in the parent, as the view knows only its own slices. For 2
            // slices out of 8, the second plane lies 8 slices further on, not 2.
            own.planeStep = {gpuOf(1) - gpuOf(0), std::uint64_t(cpuOf(1) - cpuOf(0))};
        }
        own.setAddresses(gpuOf(plane), cpuOf(plane));
    }
    if (view.residencyCompanion() && parent.residencyCompanion()) {
        // The companion gets a GPU address only; it has no CPU pointer here.
        view.residencyCompanion()->setAddresses(
            parent.residencyCompanion()->getGPUVirtualAddress(firstSlice, 0, 0, plane), nullptr);
    }
    if (hasPlanes) {
        view.setSecondPlaneOffset(View::gpu, parent.getGPUVirtualAddress(firstSlice, 0, 0, 1) -
                                                 parent.getGPUVirtualAddress(firstSlice, 0, 0, 0));
        view.setSecondPlaneOffset(
            View::backing, parent.getCPUPtr(firstSlice, 0, 1) - parent.getCPUPtr(firstSlice, 0, 0));
    }
    // A stencil view begins at the parent's second plane, so its own plane 0 is the stencil.
    view.setAddresses(parent.getGPUVirtualAddress(firstSlice, 0, 0, plane),
                      parent.getCPUPtr(firstSlice, 0, plane));
    return true;
}

}  // namespace Zarn
