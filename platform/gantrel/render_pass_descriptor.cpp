/// The checks of a whole render pass. What passes them can be drawn without leaving the memory of
/// its textures. They are here because textures are: the descriptor only names them.
#include <algorithm>
#include <array>
#include <span>

#include "platform/gantrel/device.h"
#include "platform/gantrel/texture.h"
#include "platform/tellan/tlq_error.h"

namespace {

using Attachment = TLQRenderPassAttachmentDescriptor;

// A combined depth-stencil texture can be the depth and the stencil attachment at once. The aspect
// beside the texture lets overlap() tell these two uses apart.
enum class Aspect { color, depth, stencil };

/// What is drawn to, or resolved to.
struct Image {
    Aspect aspect = Aspect::color;
    const GantrelTellanTexture* texture = nullptr;
    std::uint64_t level = 0, slice = 0, depthPlane = 0;

    // The methods below follow the pointer without a check, so an image has to pass this test
    // first.
    explicit operator bool() const { return texture != nullptr; }
    // Each level halves a size, rounded down, but not below 1: a width of 5 is 2 at level 1, and 1
    // at level 3, where the shift alone would give 0.
    std::uint64_t atLevel(std::uint64_t size) const {
        return std::max<std::uint64_t>(size >> level, 1);
    }
    std::uint64_t width() const { return atLevel(texture->width()); }
    std::uint64_t height() const { return atLevel(texture->height()); }
    bool isVolume() const { return texture->textureType() == TLQTextureType3D; }

    /// With so many layers behind it.
    bool exists(std::uint64_t layers) const {
        const auto type = texture->textureType();
        const bool isCube = type == TLQTextureTypeCube || type == TLQTextureTypeCubeArray;
        // Each face of a cube is a slice of its own: an array of two cubes has 12, so slice 11 is
        // the last.
        const auto slices = texture->arrayLength() * (isCube ? 6 : 1);
        // This comes before atLevel(), since a shift by 64 or more is undefined. An accepted level
        // is one the texture has.
        if (level >= texture->mipmapLevelCount() || slice >= slices) return false;
        // A volume loses planes with its levels: of 8 planes, level 2 keeps 2.
        const auto planes = atLevel(texture->depth());
        if (depthPlane >= planes) return false;
        // The checks above keep both subtractions from wrapping. From slice 4 of 6, a pass of 2
        // layers fits and one of 3 does not.
        return layers <= (isVolume() ? planes - depthPlane : slices - slice);
    }
};

Image imageOf(Aspect aspect, const Attachment& attachment) {
    return {aspect, attachment.texture.get(), attachment.level, attachment.slice,
            attachment.depthPlane};
}
Image resolveOf(Aspect aspect, const Attachment& attachment) {
    return {aspect, attachment.resolveTexture.get(), attachment.resolveLevel,
            attachment.resolveSlice, attachment.resolveDepthPlane};
}

// Combined formats serve depth and stencil alike, while the two view formats show stencil alone. A
// format that is not listed counts as colour, so a new depth or stencil format has to be added
// here.
bool hasAspect(std::uint64_t format, Aspect aspect) {
    switch (format) {
        case TLQPixelFormatDepth16:
        case TLQPixelFormatDepth32:
            return aspect == Aspect::depth;
        case TLQPixelFormatStencil8:
        case TLQPixelFormatDepth32Stencil8View:
        case TLQPixelFormatDepth24Stencil8View:
            return aspect == Aspect::stencil;
        case TLQPixelFormatDepth24Stencil8:
        case TLQPixelFormatDepth32Stencil8:
            return aspect != Aspect::color;
        default:
            return aspect == Aspect::color;
    }
}

/// Without any, nobody knows what the texture is for.
bool isRenderTarget(const GantrelTellanTexture& texture) {
    return texture.usage() == 0 || texture.usage() & TLQTextureUsageRenderTarget;
}

/// The GPU takes the table for the image.
bool hasPageTable(const GantrelTellanTexture& texture) {
    constexpr std::uint64_t tier = 2;
    return texture.isSparse() && texture.sparseTextureTier() == tier;
}

// ---- Whether two images lie in the same place

struct Place {
    // With views followed to their root, comparing pointers is enough to know the same texture.
    const GantrelTellanTexture* texture;  ///< never a view
    Aspect aspect;
    std::uint64_t level, firstLayer, layers;
};

Place placeOf(const Image& image, std::uint64_t layers) {
    // The layers of a volume are its depth planes, those of other textures their slices. Both go
    // into firstLayer, so overlap() needs no cases.
    Place place{image.texture, image.aspect, image.level,
                image.isVolume() ? image.depthPlane : image.slice, layers};
    // A view may be made from another view, so the offsets add up on the way to the root. Level 1,
    // slice 3 of a view that starts at level 1, slice 2 is level 2, layer 5 of its parent.
    while (const auto* const parent = place.texture->parentTexture()) {
        place.level += place.texture->parentRelativeLevel();
        place.firstLayer += place.texture->parentRelativeSlice();
        place.texture = parent;
    }
    return place;
}

// Layer ranges exclude their end: 0 to 1 and 2 to 3 only touch, because 2 < 0 + 2 is false. Depth
// and stencil of one texture do not collide.
bool overlap(const Place& a, const Place& b) {
    return a.texture == b.texture && a.aspect == b.aspect && a.level == b.level &&
           a.firstLayer < b.firstLayer + b.layers && b.firstLayer < a.firstLayer + a.layers;
}

// Compares each image with those before it, so each pair is seen once; with 20 images that is 190
// pairs. An empty list has no pairs and passes.
bool isAnyTwice(std::span<const Image> images, std::uint64_t layers) {
    for (std::size_t i = 1; i < images.size(); ++i) {
        const auto place = placeOf(images[i], layers);
        const auto isThere = [&](const Image& other) {
            return overlap(place, placeOf(other, layers));
        };
        if (std::ranges::any_of(images.first(i), isThere)) return true;
    }
    return false;
}

// ---- Each attachment, and all together

class PassCheck {
public:
    // Keeps a reference to the pass, which has to outlive the check. Call fault() once, before
    // width() and height(): it fills the list and the sizes they read, and does not clear them
    // first.
    PassCheck(const TLQRenderPassDescriptor& pass, GantrelTellanDevice* device)
        : _pass(pass), _device(device) {}

    /// Why the pass cannot be; none when it can.
    const char* fault();
    // What all attachments have in common.
    std::uint64_t width() const { return _count == 0 ? _pass.renderTargetWidth : _width; }
    // With attachments, the smallest one decides: heights of 1080 and 720 give 720. The size in
    // the descriptor counts only when there are none.
    std::uint64_t height() const { return _count == 0 ? _pass.renderTargetHeight : _height; }

private:
    const char* faultOfNumbers() const;
    const char* faultOf(const Image& image);
    const char* faultOf(Aspect aspect, const Attachment& attachment);
    const char* faultOfResolve(const Image& image, const Image& resolve) const;
    const char* faultOfSamples() const;
    const char* faultOfSize() const;

    // Entries past _count have no texture, so nothing may walk the whole array.
    std::span<const Image> images() const { return std::span(_images).first(_count); }
    // A length of 0 stands for a pass without layers, which still draws to one.
    std::uint64_t layers() const {
        return std::max<std::uint64_t>(_pass.renderTargetArrayLength, 1);
    }

    const TLQRenderPassDescriptor& _pass;
    GantrelTellanDevice* const _device;
    // An attachment adds up to two entries, so 20 are enough for ten attachments: depth, stencil
    // and eight colours. More colours need a larger array.
    std::array<Image, 20> _images;  ///< everything that is drawn to, and resolved to
    std::size_t _count = 0;
    // Starts at the largest value so that the first attachment replaces it in std::min.
    std::uint64_t _width = ~0ull, _height = ~0ull;
};

const char* PassCheck::faultOfNumbers() const {
    // Zero means that the descriptor leaves the number open, so the device is not asked.
    const auto isSupported = [&](std::uint64_t sampleCount) {
        return sampleCount == 0 || TLQSupportsSampleCount(_device, sampleCount);
    };
    if (!isSupported(_pass.defaultRasterSampleCount) ||
        !isSupported(_pass.defaultColorSampleCount)) {
        return "The device has no such number of samples";
    }
    if (_pass.threadgroupMemoryLength > _device->maxThreadgroupMemoryLength()) {
        return "The tiles have no room for so much memory";
    }
    return nullptr;
}

// The order matters: exists() has to accept the level before anyone measures the image, and the
// image joins the list last, so later checks see only images that passed.
const char* PassCheck::faultOf(const Image& image) {
    const auto& texture = *image.texture;
    if (texture.device() != _device) return "A texture belongs to another device";
    if (!image.exists(layers())) return "A texture has no such level or layers";
    if (!isRenderTarget(texture)) return "A texture may not be drawn to";
    if (!hasAspect(texture.pixelFormat(), image.aspect)) {
        return "A texture has the wrong kind of format for its attachment";
    }
    if (image.aspect != Aspect::color && hasPageTable(texture)) {
        return "Depth and stencil cannot lie in pages";
    }
    _images[_count++] = image;
    return nullptr;
}

const char* PassCheck::faultOfResolve(const Image& image, const Image& resolve) const {
    const auto& texture = *resolve.texture;
    if (texture.sampleCount() != 1) return "A texture with several samples cannot be resolved to";
    if (texture.pixelFormat() != image.texture->pixelFormat()) {
        return "An attachment is resolved to another format";
    }
    // A larger target is fine for colours: 1920 by 1080 may go into 2048 by 2048. For depth and
    // stencil, faultOfSize() asks for equal sizes later.
    if (resolve.width() < image.width() || resolve.height() < image.height()) {
        return "An attachment is resolved to a smaller texture";
    }
    return nullptr;
}

const char* PassCheck::faultOf(Aspect aspect, const Attachment& attachment) {
    const auto image = imageOf(aspect, attachment), resolve = resolveOf(aspect, attachment);
    // An attachment without a texture is simply not used, and its actions and filter are not
    // looked at. Only a resolve texture without a source is a mistake.
    if (!image) return resolve ? "Nothing is resolved to a texture" : nullptr;
    if (attachment.loadAction > TLQLoadActionClear ||
        attachment.storeAction > TLQStoreActionCustomSampleDepthStore) {
        return "There is no such load or store action";
    }
    constexpr std::uint64_t farthestSample = 2;
    if (attachment.resolveFilter > farthestSample) return "There is no such resolve filter";
    if (const auto* const fault = faultOf(image)) return fault;
    // Measured only after faultOf() has accepted the level. The resolve texture does not take
    // part, as it may not be smaller than the image anyway.
    _width = std::min(_width, image.width());
    _height = std::min(_height, image.height());
    if (!resolve) return nullptr;
    // The target goes through the same checks as the image and joins the list, so resolving onto
    // an attachment of the same pass is found as an overlap.
    const auto* const fault = faultOf(resolve);
    return fault ? fault : faultOfResolve(image, resolve);
}

/// Colours may keep fewer samples than the pass rasterizes, which depth and stencil say.
const char* PassCheck::faultOfSamples() const {
    std::uint64_t colors = 0, others = 0;
    // Zero in `all` means that no attachment has been seen yet, so the first one sets the number
    // and the others have to match it.
    const auto agrees = [](std::uint64_t& all, const Attachment& attachment) {
        if (!attachment.texture) return true;
        const auto own = attachment.texture->sampleCount();
        if (all == 0) all = own;
        return all == own;
    };
    for (const auto& attachment : _pass.colorAttachments) {
        if (!agrees(colors, attachment)) return "Colours have different numbers of samples";
    }
    if (!agrees(others, _pass.depthAttachment) || !agrees(others, _pass.stencilAttachment)) {
        return "Depth and stencil have different numbers of samples";
    }
    // Attachments win over the defaults. Colours with 2 samples pass beside depth with 4, and the
    // reverse fails. If nothing says how many are rasterized, there is nothing to compare.
    const auto kept = colors ? colors : _pass.defaultColorSampleCount,
               rasterized = others ? others : _pass.defaultRasterSampleCount;
    return rasterized != 0 && kept > rasterized ? "Colours have more samples than are drawn"
                                                : nullptr;
}

/// The GPU is told one size for depth and stencil, and for what they are resolved to.
const char* PassCheck::faultOfSize() const {
    constexpr std::uint64_t largest = 16384, mostLayers = 2048;
    const Image* first = nullptr;
    for (const auto& image : images()) {
        if (image.aspect == Aspect::color) continue;
        if (!first) first = &image;
        if (image.width() != first->width() || image.height() != first->height()) {
            return "Depth, stencil and what they are resolved to have different sizes";
        }
    }
    // Attachments measure at least 1 each way, so a zero can only come from the descriptor of a
    // pass without any.
    if (width() == 0 || height() == 0) return "The pass has no attachments, and no size either";
    const bool isTooLarge = width() > largest || height() > largest || layers() > mostLayers;
    return isTooLarge ? "The pass is too large" : nullptr;
}

// Attachments come before size and overlap, because those two read the list that faultOf() fills.
// The first fault found is the one reported.
const char* PassCheck::fault() {
    if (const auto* const fault = faultOfNumbers()) return fault;
    for (const auto& attachment : _pass.colorAttachments) {
        if (const auto* const fault = faultOf(Aspect::color, attachment)) return fault;
    }
    if (const auto* const fault = faultOf(Aspect::depth, _pass.depthAttachment)) return fault;
    if (const auto* const fault = faultOf(Aspect::stencil, _pass.stencilAttachment)) return fault;
    if (const auto* const fault = faultOfSamples()) return fault;
    if (const auto* const fault = faultOfSize()) return fault;
    return isAnyTwice(images(), layers()) ? "Two attachments lie in the same place" : nullptr;
}

}  // namespace

// Writes the size only on success; after a failure, the caller's variables are as they were.
bool TLQRenderPassDescriptor::validate(GantrelTellanDevice* device, std::uint64_t* width,
                                       std::uint64_t* height) const {
    PassCheck check(*this, device);
    if (const auto* const fault = check.fault()) {
        TLQReportFailure(0, "TLQRenderPassDescriptor", "%s", fault);
        return false;
    }
    *width = check.width();
    *height = check.height();
    return true;
}
