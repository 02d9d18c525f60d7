/*
 * Checks descriptors of textures, tensors, heaps and rate maps against fixed limits and, for
 * textures, against what the device supports. Each method strings its conditions on a
 * `Validation`, which keeps the first failure and passes it on as an error or a report.
 * `validateWithLength` and `validateSamples` run the matching `validateWithDevice` first, with a
 * null device, and build on the ranges it has established.
 */
#include "platform/tellan/tlq_descriptors.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "driver/hardware/tensor_state.h"

namespace {

constexpr std::string_view validationDomain = "TLQValidation";

/// The first check that fails becomes the error.
class Validation {
public:
    // Both pointers are borrowed and must outlive the object. `error` may be null; a failure is
    // then reported instead.
    Validation(const char* descriptor, Ref<TLQError>* error)
        : _descriptor(descriptor), _error(error) {}

    // Only the message of the first failure counts, but a chain does not stop evaluating: the
    // arguments of later calls are computed even after a failure. Every condition must therefore
    // be harmless for values that an earlier check has refused.
    Validation& require(bool condition, const char* otherwise) {
        if (_valid && !condition) {
            // Most factories have no error to give, and would answer nothing without a word.
            if (!_error) TLQReportFailure(0, _descriptor, "%s", otherwise);
            // The result of `TLQSetError` becomes the new state, so it has to be false for the
            // failure to stick.
            _valid = TLQSetError(_error, validationDomain, 1, otherwise);
        }
        return *this;
    }
    // Being explicit, it does not convert in a return statement, which is why the methods wrap
    // their chains in `bool(...)`.
    explicit operator bool() const { return _valid; }

private:
    const char* _descriptor;
    Ref<TLQError>* _error;
    bool _valid = true;
};

// Both ends are included. If `highest` lies below `lowest`, no value passes.
constexpr bool between(std::uint64_t value, std::uint64_t lowest, std::uint64_t highest) {
    return lowest <= value && value <= highest;
}

constexpr std::uint64_t maxTextureSize = 16384;
/// Nothing that the GPU reaches can be larger; what the driver computes from such sizes fits into
/// 64 bits.
constexpr std::uint64_t addressSpace = 1ull << 40;

// Largest values for one texture type; the smallest is 1 throughout. Without `mipmaps` there is
// exactly one level. The table below is indexed by the number of the type, so its rows must keep
// that order.
struct TextureTypeLimits {
    std::uint64_t maxWidth, maxHeight, maxDepth, maxArrayLength, maxSampleCount;
    bool mipmaps;
};

// By texture type. The driver keeps the width of a texture buffer in 32 bits.
constexpr TextureTypeLimits textureTypeLimits[] = {
    {maxTextureSize, 1, 1, 1, 1, true},                             // 1D
    {maxTextureSize, 1, 1, maxTextureSize, 1, true},                // 1D array
    {maxTextureSize, maxTextureSize, 1, 1, 1, true},                // 2D
    {maxTextureSize, maxTextureSize, 1, maxTextureSize, 1, true},   // 2D array
    {maxTextureSize, maxTextureSize, 1, 1, 8, false},               // 2D multisample
    {maxTextureSize, maxTextureSize, 1, 1, 1, true},                // cube
    {maxTextureSize, maxTextureSize, 1, maxTextureSize, 1, true},   // cube array
    {maxTextureSize, maxTextureSize, maxTextureSize, 1, 1, true},   // 3D
    {maxTextureSize, maxTextureSize, 1, maxTextureSize, 8, false},  // 2D multisample array
    {0xFFFFFFFF, 1, 1, 1, 1, false},                                // texture buffer
};

// The numbers 630 to 642 are a gap: 629 and 643 pass, 630 does not, and neither does 0.
constexpr bool isPixelFormat(std::uint64_t format) {
    return between(format, 1, 629) || between(format, 643, TLQPixelFormatLast);
}

constexpr bool isSwizzle(std::uint32_t key) {
    // The largest channel stands for all four, so a single one beyond alpha is enough to refuse
    // the key.
    const auto channels = TLQTextureSwizzleKeyToChannels(key);
    return std::max({channels.red, channels.green, channels.blue, channels.alpha}) <=
           TLQTextureSwizzleAlpha;
}

/// 0 for a type that tensors do not hold.
constexpr std::uint64_t tensorElementBits(std::uint64_t dataType) {
    // Elements may be smaller than a byte, so sizes are counted in bits. Callers must rule out 0
    // before they divide by the result.
    switch (dataType) {
        case TLQDataTypeFloat:
        case TLQDataTypeInt:
        case TLQDataTypeUInt:
            return 32;
        case TLQDataTypeHalf:
        case TLQDataTypeBFloat:
        case TLQDataTypeShort:
        case TLQDataTypeUShort:
            return 16;
        case TLQDataTypeChar:
        case TLQDataTypeUChar:
            return 8;
        case TLQDataTypeInt4:
        case TLQDataTypeUInt4:
            return 4;
        default:
            return 0;
    }
}

/// Elements from the first one to the end of the last one; none for more than there can be.
std::optional<std::uint64_t> tensorSpan(const TLQTensorExtents& dimensions,
                                        const TLQTensorExtents& strides) {
    // The span begins with the first element, and each dimension adds its size less one, times its
    // stride. For 4 by 3 elements, strides of 1 and 8 give 1 + 3 + 16 = 20; without strides they
    // are 1 and 4, and the result is 1 + 3 + 8 = 12.
    std::uint64_t span = 1, packed = 1;
    for (std::uint64_t d = 0; d < dimensions.rank(); ++d) {
        const auto stride = strides.rank() ? strides[d] : packed;
        std::uint64_t distance;
        // Each size must be at least 1, or the subtraction wraps around to a huge number. The
        // built-ins return true on overflow, which ends the computation without a result.
        if (__builtin_mul_overflow(dimensions[d] - 1, stride, &distance) ||
            __builtin_add_overflow(span, distance, &span) ||
            __builtin_mul_overflow(packed, dimensions[d], &packed)) {
            return std::nullopt;
        }
    }
    // The number of elements is limited as well as the span, because strides of 0 hide it: 2^21 by
    // 2^21 elements with such strides span 1 element but number 2^42, and are refused.
    return span <= addressSpace && packed <= addressSpace ? std::optional(span) : std::nullopt;
}

}  // namespace

bool TLQTextureDescriptor::validateWithDevice(GantrelTellanDevice* device,
                                              Ref<TLQError>* error) const {
    Validation check("TLQTextureDescriptor", error);
    // Returns at once instead of joining the chain below, since the type is the index into the
    // table of limits.
    if (!check.require(textureType < std::size(textureTypeLimits), "unknown texture type")) {
        return false;
    }
    const auto& limits = textureTypeLimits[textureType];
    const bool cube = textureType == TLQTextureTypeCube || textureType == TLQTextureTypeCubeArray;
    // One level for each halving of the longest side down to 1: 1024 gives 11 levels, 1000 gives
    // 10, and the largest size, 16384, gives 15.
    const auto fullChain = std::bit_width(std::max({width, height, depth}));
    // If several things are wrong, the order of the chain decides which one is reported. The
    // sample count must be a power of two, so for multisampled types 1, 2, 4 and 8 pass this
    // table, and the device then has its say.
    return bool(check.require(isPixelFormat(pixelFormat), "unknown pixel format")
                    .require(TLQSupportsPixelFormat(device, pixelFormat),
                             "the device does not support the pixel format")
                    .require(between(width, 1, limits.maxWidth), "the width is out of range")
                    .require(between(height, 1, limits.maxHeight), "the height is out of range")
                    .require(between(depth, 1, limits.maxDepth), "the depth is out of range")
                    .require(!cube || width == height, "the faces of a cube must be square")
                    .require(between(arrayLength, 1, limits.maxArrayLength),
                             "the array length is out of range for this texture type")
                    .require(between(sampleCount, 1, limits.maxSampleCount) &&
                                 std::has_single_bit(sampleCount),
                             "the sample count does not go with this texture type")
                    .require(TLQSupportsSampleCount(device, sampleCount),
                             "the device does not support so many samples")
                    .require(between(mipmapLevelCount, 1, limits.mipmaps ? fullChain : 1),
                             "the texture has not that many mipmap levels")
                    .require(storageMode() <= TLQStorageModeMemoryless, "unknown storage mode")
                    .require(isSwizzle(swizzle), "unknown swizzle"));
}

bool TLQTensorDescriptor::validateWithDevice(GantrelTellanDevice*, Ref<TLQError>* error) const {
    Validation check("TLQTensorDescriptor", error);
    bool sized = dimensions.rank() > 0;
    for (std::uint64_t d = 0; d < dimensions.rank(); ++d) sized = sized && dimensions[d] > 0;
    // `sized` is tested again in the last condition because that argument is evaluated even if the
    // earlier check failed, and `tensorSpan` must not see a size of 0.
    return bool(
        check.require(tensorElementBits(dataType) != 0, "tensors do not hold this data type")
            .require(sized, "a tensor needs dimensions, and each of them a size")
            .require(dimensions.rank() <= Zarn::TensorState::maximumRank,
                     "the GPU knows no tensors with so many dimensions")
            .require(strides.rank() == 0 || strides.rank() == dimensions.rank(),
                     "there must be as many strides as dimensions")
            .require(sized && tensorSpan(dimensions, strides), "the tensor is too large"));
}

bool TLQTensorDescriptor::validateWithLength(std::uint64_t bufferLength, std::uint64_t offset,
                                             Ref<TLQError>* error) const {
    // The checks of the tensor itself do not use the device, so null will do. Once they pass,
    // `bits` is not 0 and `tensorSpan` has a result, on which the division and the dereference
    // below depend.
    if (!validateWithDevice(nullptr, error)) return false;
    // Room in elements: a product in bits could overflow.
    const auto bits = tensorElementBits(dataType);
    // Every `bits` bytes hold 8 elements, and the remaining bytes are converted on their own. 100
    // bytes of 32-bit elements give 3 * 8 + 4 * 8 / 32 = 25; 3 bytes of 4-bit elements give 6. An
    // offset at or behind the end leaves no room, and since a span is at least 1, the tensor is
    // refused.
    const auto room = offset < bufferLength ? (bufferLength - offset) / bits * 8 +
                                                  (bufferLength - offset) % bits * 8 / bits
                                            : 0;
    // For 32-bit elements an offset of 6 leaves 48 % 32 = 16 and fails, while 8 passes. The
    // product may wrap around at 64 bits without changing the remainder, as `bits` is a power of
    // two.
    return bool(Validation("TLQTensorDescriptor", error)
                    .require(offset * 8 % bits == 0, "the offset is not that of an element")
                    .require(*tensorSpan(dimensions, strides) <= room,
                             "the tensor does not fit into the buffer"));
}

bool TLQHeapDescriptor::validateWithDevice(GantrelTellanDevice*, Ref<TLQError>* error) const {
    // The type is unsigned, so an upper bound is all it needs.
    return bool(Validation("TLQHeapDescriptor", error)
                    .require(between(size, 1, addressSpace), "the size of the heap is out of range")
                    .require(type <= TLQHeapTypeSparse, "unknown heap type"));
}

bool TLQRasterizationRateMapDescriptor::validateWithDevice(GantrelTellanDevice*,
                                                           Ref<TLQError>* error) const {
    constexpr std::uint64_t maxLayerCount = 2;
    // These are upper limits only. `validateSamples` relies on the one for the screen: a sample
    // for each pixel then never takes more than the largest count allowed there.
    return bool(
        Validation("TLQRasterizationRateMapDescriptor", error)
            .require(layers.size() <= maxLayerCount, "a rate map has one or two layers")
            .require(screenSize.width <= maxTextureSize && screenSize.height <= maxTextureSize,
                     "the screen is too large for a rate map"));
}

bool TLQRasterizationRateMapDescriptor::validateSamples(Ref<TLQError>* error) const {
    if (!validateWithDevice(nullptr, error)) return false;
    constexpr std::uint64_t maxTileCount = 512;
    const bool perTile = skipSampleValidationAndApplySampleAtTileGranularity;
    // If both flags are set, samples for tiles take precedence.
    const bool perPixel = !perTile && skipSampleValidationAndInterpolation;
    const auto suffice = [&](std::uint64_t count, const std::vector<float>& samples,
                             std::uint64_t screenExtent) {
        // Samples for pixels must number at least the screen's extent: 1920 pixels across need a
        // count of 1920 or more. Otherwise 1 is enough, up to 512 for tiles and 16384 without
        // flags. The storage may hold more samples than the count, but not fewer.
        return between(count, perPixel ? screenExtent : 1,
                       perTile ? maxTileCount : maxTextureSize) &&
               count <= samples.size();
    };
    Validation check("TLQRasterizationRateMapDescriptor", error);
    check.require(!perTile || !layers.empty(), "samples for tiles need a layer");
    // The loop runs on after a failure, but `check` keeps only the first, so one bad layer is
    // reported once.
    for (const auto& layer : layers) {
        check.require(
            suffice(layer.sampleCount.width, layer.horizontalSampleStorage, screenSize.width) &&
                suffice(layer.sampleCount.height, layer.verticalSampleStorage, screenSize.height),
            "the number of samples does not go with the rate map");
    }
    return bool(check);
}
