/// Follows a control stream through memory as the GPU does: item by item, over links, into calls
/// and back, to its end. Whoever checks, prints or plays a stream looks at the items that come by.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "driver/hardware/stream_address.h"
#include "platform/gpu/read.h"

namespace platform::gpu {

enum class StreamKind : std::uint8_t { compute, render };

struct StreamItem {
    std::uint64_t address;
    std::size_t size;
    const std::uint8_t* bytes;

    /// A word or a whole item, by its declaration in `driver/hardware/`.
    template <class T>
    T as(std::size_t offset = 0) const {
        return read<T>(bytes + offset);
    }
    std::uint32_t word(std::size_t index = 0) const { return as<std::uint32_t>(4 * index); }
    /// The address that begins in that word.
    std::uint64_t target(std::size_t index = 0) const {
        return Zarn::streamAddress(word(index), word(index + 1));
    }
};

struct StreamVisitor {
    std::function<void(const StreamItem&)> item;
    /// The stream cannot be followed any further.
    std::function<void(std::uint64_t address, const std::string& text)> fault;
    /// `item` does what the stream says. Links may then change while it is followed, and what is
    /// repeated may still end.
    bool plays = false;
    /// Indirect commands belong to the application until they run: before, it may still write them.
    bool entersCommands = true;
};

/// Address of the end word, or 0 after a fault.
std::uint64_t followStream(StreamKind kind, std::uint64_t start, const StreamVisitor& visitor);

/// The item in a few words, for people.
std::string describe(StreamKind kind, const StreamItem& item);

}  // namespace platform::gpu
