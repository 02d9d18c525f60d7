/// What the CPU reads and writes in a texture. `Zarn::Texture` finds the place, and
/// `driver/texture_access/` copies.
#include <vector>

#include "driver/resources/textures/fenwor_texture.h"
#include "driver/resources/textures/texture_binding.h"

namespace {

/// Formats whose channels have one byte each.
bool hasByteChannels(std::uint64_t pixelFormat) {
    // The ranges are closed at both ends: 10 and 14 pass, 15 does not. For a format outside the
    // list generateMipmapLevel() returns without touching the texture.
    const auto isIn = [&](std::uint64_t first, std::uint64_t last) {
        return pixelFormat >= first && pixelFormat <= last;
    };
    return pixelFormat == 1 || isIn(10, 14) || isIn(30, 34) || isIn(70, 74) || isIn(80, 81) ||
           isIn(84, 85);
}

/// Rows of pixels with `channels` bytes each.
struct Picture {
    Picture(std::uint32_t width, std::uint32_t height, std::uint32_t channels)
        : width(width),
          height(height),
          channels(channels),
          bytes(std::size_t(width) * height * channels) {}
    // Rows follow each other without padding: at 16 pixels of 4 channels, row 3 begins at byte
    // 192. The pointer is good only while the picture lives.
    std::uint8_t* row(std::uint32_t y) { return bytes.data() + std::size_t(y) * rowBytes(); }
    std::uint32_t rowBytes() const { return width * channels; }
    Zarn::TextureRegion region() const { return {0, 0, 0, width, height, 1}; }

    std::uint32_t width, height, channels;
    std::vector<std::uint8_t> bytes;
};

/// Each pixel is the mean of four; of two where the source is a single row or column.
void zarnsDownsample(Picture& to, Picture& from) {
    // With a single column the right neighbour is the pixel itself, counted twice, so the sum
    // still has four terms. `below` does the same for a single row.
    const auto right = from.width > 1 ? from.channels : 0;
    for (std::uint32_t y = 0; y < to.height; ++y) {
        const auto* above = from.row(from.height > 1 ? 2 * y : y);
        const auto* below = from.height > 1 ? above + from.rowBytes() : above;
        auto* target = to.row(y);
        for (std::uint32_t x = 0; x < to.width; ++x) {
            for (std::uint32_t channel = 0; channel < to.channels; ++channel) {
                // Going from a width of 5 to 2, target pixel 1 reads columns 2 and 3, and column 4
                // goes unread.
                const auto at = (right ? 2 * x : x) * from.channels + channel;
                // The sum is at most 1020, so it must be wider than a byte. The division drops the
                // remainder: 10, 11, 11 and 11 give 10.
                const unsigned sum = above[at] + above[at + right] + below[at] + below[at + right];
                *target++ = std::uint8_t(sum / 4);
            }
        }
    }
}

/// What a heap has for the GPU alone, and what has no memory, cannot be read or written here.
bool isWithinReach(const Zarn::Texture& texture, const char* method) {
    if (texture.cpuAddress()) return true;
    TLQReportFailure(0, method, "the CPU cannot reach the texture");
    return false;
}

}  // namespace

void ZarnFenworFamilyTexture::getBytes(void* bytes, std::uint64_t bytesPerRow,
                                       std::uint64_t bytesPerImage, TLQRegion region,
                                       std::uint64_t level, std::uint64_t slice) {
    // On failure the caller's bytes stay as they were.
    if (!isWithinReach(*_impl, __func__)) return;
    _impl->readRegion(Zarn::regionOf(region), Zarn::narrow(slice), Zarn::narrow(level),
                      Zarn::clientImage(bytes, bytesPerRow, bytesPerImage));
}

void ZarnFenworFamilyTexture::replaceRegion(TLQRegion region, std::uint64_t level,
                                            std::uint64_t slice, const void* bytes,
                                            std::uint64_t bytesPerRow,
                                            std::uint64_t bytesPerImage) {
    if (!isWithinReach(*_impl, __func__)) return;
    _impl->writeRegion(Zarn::regionOf(region), Zarn::narrow(slice), Zarn::narrow(level),
                       Zarn::clientImage(bytes, bytesPerRow, bytesPerImage));
}

void ZarnFenworFamilyTexture::generateMipmapLevel(std::uint64_t level, std::uint64_t slice) {
    // Unlike the two methods above, this one gives up without a report. Level 0 has no larger
    // level to be made from, and `level - 1` would wrap.
    if (level == 0 || !hasByteChannels(_impl->params.pixelFormat) || !_impl->cpuAddress()) return;
    if (level >= mipmapLevelCount() || slice >= _impl->sliceCount()) return;
    const auto pictureOf = [&](std::uint64_t number) {
        // levelSize() counts from the first level in memory, readRegion() and writeRegion() from
        // the first of the view. With a base level of 2, level 1 has the size of level 3.
        const auto size = _impl->levelSize(_impl->params.baseLevel + std::uint32_t(number));
        return Picture(size.width, size.height, _impl->format.bytesPerElement());
    };
    auto from = pictureOf(level - 1), to = pictureOf(level);
    // The larger level must already hold its pixels, so a chain has to be built from level 1
    // upwards.
    _impl->readRegion(from.region(), std::uint32_t(slice), std::uint32_t(level - 1),
                      {from.bytes.data(), from.rowBytes()});
    zarnsDownsample(to, from);
    _impl->writeRegion(to.region(), Zarn::narrow(slice), Zarn::narrow(level),
                       {to.bytes.data(), to.rowBytes()});
}
