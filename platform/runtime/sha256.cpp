#include "platform/runtime/sha256.h"

// The functions that stay by themselves. The newer ones set up all of their library and read its
// settings, which takes as long as all else that the first device needs.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/sha.h>

namespace platform {

struct Sha256::State {
    State() { SHA256_Init(&context); }

    SHA256_CTX context;
};

Sha256::Sha256() : _state(std::make_unique<State>()) {}
Sha256::~Sha256() = default;

void Sha256::update(const void* bytes, std::size_t size) {
    SHA256_Update(&_state->context, bytes, size);
}

Sha256::Digest Sha256::finish() {
    Digest digest;
    SHA256_Final(digest.data(), &_state->context);
    SHA256_Init(&_state->context);
    return digest;
}

}  // namespace platform
