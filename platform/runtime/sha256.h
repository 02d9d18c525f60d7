/// SHA-256 of bytes that arrive in pieces.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform {

class Sha256 {
public:
    using Digest = std::array<std::uint8_t, 32>;

    Sha256();
    ~Sha256();

    void update(const void* bytes, std::size_t size);
    /// The digest of everything since the start or the last `finish`.
    Digest finish();

private:
    struct State;
    std::unique_ptr<State> _state;
};

}  // namespace platform
