#include "driver/render/rate_spans.h"

#include <algorithm>
#include <cmath>

namespace Zarn {
namespace {

constexpr float lowestRate = 0.01f;

using Samples = std::span<const float>;

float rateOfPixel(Samples samples, std::uint32_t pixel) {
    return std::min(std::max(lowestRate, samples[pixel]), 1.0f);
}

/// The highest rate on the line between the samples, from one edge of the pixel to the other.
float interpolatedRate(Samples samples, std::uint32_t pixel, std::uint32_t screenExtent) {
    const auto sample = [&](float index) {
        constexpr float margin = 1.0f / 256;
        const float rate = samples[std::size_t(index)];
        return std::isnan(rate) ? 1.0f : std::clamp(rate + margin, lowestRate, 1.0f);
    };
    const auto onLine = [&](float place) {
        const float before = std::floor(place), low = sample(before);
        return low + (sample(std::ceil(place)) - low) * (place - before);
    };
    const auto last = float(samples.size() - 1), extent = float(screenExtent);
    const float left = float(pixel) / extent * last, right = float(pixel + 1) / extent * last;
    float rate = std::max(onLine(left), onLine(right));
    for (float between = std::ceil(left); between < std::floor(right); ++between) {
        rate = std::max(rate, sample(between));
    }
    return rate;
}

/// The last tile may be narrower than the others. Between two points of a line, factors that are
/// exact in binary are preferred.
std::uint32_t lastTileSize(RateSampling sampling, float highestRate, std::uint32_t screenPixels) {
    const auto needed = std::uint32_t(std::ceil(highestRate * float(screenPixels)));
    if (sampling == RateSampling::perPixel) return needed;
    const auto most = std::min(rateMapTileSize, screenPixels);
    std::uint32_t best = most;
    for (auto size = needed; size < most; ++size) {
        const float factor = tilePixels * float(screenPixels) / float(size);
        if (factor == std::trunc(factor)) best = size;
    }
    return best;
}

/// A tile takes pixels of the screen for as long as the highest rate among them lets it.
template <class Rate>
RateSpans greedySpans(RateSampling sampling, std::uint32_t screenExtent, Rate&& rateAt) {
    RateSpans spans;
    std::uint32_t start = 0;
    float highest = lowestRate;
    for (std::uint32_t pixel = 0; pixel < screenExtent; ++pixel) {
        const float rate = rateAt(pixel), together = std::max(rate, highest);
        if (float(pixel - start + 1) * together > tilePixels) {
            spans.factors[spans.count++] = float(pixel - start) / tilePixels;
            start = pixel;
            highest = rate;
        } else {
            highest = together;
        }
    }
    const auto rest = screenExtent - start, size = lastTileSize(sampling, highest, rest);
    spans.physicalExtent = spans.count * rateMapTileSize + size;
    spans.factors[spans.count++] = float(rest) / float(size);
    return spans;
}

/// A sample that is no rate repeats the tile before it. The last tile ends where the screen does.
RateSpans spansOfTiles(std::uint32_t screenExtent, std::span<const Samples> layers) {
    RateSpans spans;
    spans.count = std::uint32_t(layers[0].size());
    spans.physicalExtent = spans.count * rateMapTileSize;
    float size = 1, sum = 0;
    for (std::uint32_t tile = 0; tile < spans.count; ++tile) {
        float rate = 0;
        for (const auto& samples : layers) {
            if (tile < samples.size()) rate = std::max(rate, samples[tile]);
        }
        if (rate > lowestRate) size = std::ceil(tilePixels / rate);
        spans.factors[tile] = size / tilePixels;
        sum += size;
    }
    spans.factors[spans.count - 1] = (float(screenExtent) - sum + size) / tilePixels;
    return spans;
}

}  // namespace

RateSpans rateSpans(RateSampling sampling, std::uint32_t screenExtent,
                    std::span<const Samples> layers) {
    if (sampling == RateSampling::perTile) return spansOfTiles(screenExtent, layers);
    return greedySpans(sampling, screenExtent, [&](std::uint32_t pixel) {
        float rate = lowestRate;
        for (const auto& samples : layers) {
            rate = std::max(rate, sampling == RateSampling::perPixel
                                      ? rateOfPixel(samples, pixel)
                                      : interpolatedRate(samples, pixel, screenExtent));
        }
        return rate;
    });
}

}  // namespace Zarn
