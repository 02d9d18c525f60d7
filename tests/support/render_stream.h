/// The control stream of a render command, as the GPU reads it.
#pragma once

#include <cstdint>
#include <cstring>
#include <vector>

#include "driver/hardware/render_words.h"
#include "platform/gpu/arena.h"

namespace Zarn {

using Words = std::vector<std::uint32_t>;

// Copies `count` words, not bytes, so the result stays as it is when the memory is written again.
inline Words wordsAt(std::uint64_t address, std::size_t count) {
    Words words(count);
    std::memcpy(words.data(), platform::gpu::arena().cpu(address, 4 * count), 4 * count);
    return words;
}

/// In the order in which the GPU comes to them.
struct RenderStream {
    // Draws are the items themselves, with their first word. States are the words that a pointer
    // in the stream leads to.
    std::vector<Words> draws, states;

    static RenderStream at(std::uint64_t address) {
        RenderStream stream;
        // Only an end item leaves the loop, so the stream has to be complete.
        for (;;) {
            // The first word alone tells how long the item is.
            const auto first = wordsAt(address, 1)[0];
            const auto size = renderItemBytes(first);
            const auto item = wordsAt(address, size / 4);
            // Goes on behind the item before the switch, so that a link can replace the address.
            address += size;
            switch (RenderItemWord::fromRaw(first).item()) {
                case RenderItem::end:
                    return stream;
                case RenderItem::link:
                    address = streamAddress(item[0], item[1]);
                    break;
                case RenderItem::statePointer:
                    // The first word also holds the number of state words.
                    stream.states.push_back(
                        wordsAt(streamAddress(item[0], item[1]),
                                StatePointer::fromRaw(first).get<StatePointer::Words>()));
                    break;
                case RenderItem::draw:
                    stream.draws.push_back(item);
                    break;
                default:
                    break;
            }
        }
    }
};

}  // namespace Zarn
