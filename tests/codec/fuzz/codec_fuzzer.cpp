/// Feeds any headers, payloads and pixels to every codec. Decoders agree with the literal model on
/// whatever they are given; what encoders store comes back as it was.
#include <cstdlib>
#include <memory>

#include "tests/codec/combinations.h"

using namespace Zarn::HalvaneCompressionGen2;

namespace {

void require(bool condition) {
    if (!condition) std::abort();
}

/// The input, piece by piece; zeros when it is used up.
class Input {
public:
    Input(const std::uint8_t* bytes, std::size_t size) : _bytes(bytes), _left(size) {}
    /// In memory of its own size, whose ends the address sanitizer guards.
    std::unique_ptr<std::uint8_t[]> take(std::size_t size) {
        auto taken = std::make_unique<std::uint8_t[]>(size);
        const std::size_t there = std::min(size, _left);
        std::copy_n(_bytes, there, taken.get());
        _bytes += there;
        _left -= there;
        return taken;
    }
    unsigned below(unsigned end) { return take(1)[0] % end; }

private:
    const std::uint8_t* _bytes;
    std::size_t _left;
};

void decodeAnything(const Combination& combination, Input input) {
    const reference::ReferenceCodec model = combination.reference();
    const std::size_t row = model.rowBytes(), size = row * model.macroblock().y;
    const auto headers = input.take(model.subblocks());
    const auto payload = input.take(model.subblocks() * model.budget());
    const auto pixels = std::make_unique<std::uint8_t[]>(size);
    const auto expected = std::make_unique<std::uint8_t[]>(size);
    combination.codec()->decompressMacroblock(pixels.get(), row, payload.get(), headers.get());
    model.decompressMacroblock(expected.get(), payload.get(), headers.get());
    require(std::equal(pixels.get(), pixels.get() + size, expected.get()));
}

void storeAnything(const Combination& combination, Input input) {
    const Codec& codec = *combination.codec();
    const reference::ReferenceCodec model = combination.reference();
    const auto [fullWidth, fullHeight] = model.macroblock();
    const unsigned width = 1 + input.below(fullWidth), height = 1 + input.below(fullHeight);
    const std::size_t row = model.rowBytes(), used = width * model.pixelBytes();
    const std::size_t size = (height - 1) * row + used;
    const auto pixels = input.take(size);
    for (std::size_t i = 0; combination.traits().wordCode() && i < size; i += 2) {
        pixels[i] &= 0xFF << combination.traits().channel[0].lo;  // the rest is not stored
    }

    const auto headers = std::make_unique<std::uint8_t[]>(model.subblocks());
    const auto payload = std::make_unique<std::uint8_t[]>(model.subblocks() * model.budget());
    const auto back = std::make_unique<std::uint8_t[]>(row * fullHeight);
    codec.compressMacroblock(pixels.get(), row, payload.get(), headers.get(), width, height);
    codec.decompressMacroblock(back.get(), row, payload.get(), headers.get());
    for (unsigned k = 0; k < model.subblocks(); ++k) {
        if (codec.isOverBudget(headers[k])) return;
    }
    for (std::size_t at = 0; at < size; at += row) {
        require(std::equal(&pixels[at], &pixels[at] + used, &back[at]));
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    static const std::vector<Combination> combinations = allCombinations();
    Input input(bytes, size);
    const Combination& combination = combinations[input.below(unsigned(combinations.size()))];
    decodeAnything(combination, input);
    storeAnything(combination, input);
    return 0;
}
