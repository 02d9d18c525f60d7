#include "platform/runtime/sha256.h"

#include <openssl/evp.h>

#include "platform/runtime/log.h"

namespace platform {

struct Sha256::State {
    State() { start(); }
    ~State() { EVP_MD_CTX_free(context); }

    void start() { check(EVP_DigestInit_ex(context, EVP_sha256(), nullptr)); }
    static void check(int success) {
        if (success != 1) fatal("SHA-256 is not available\n");
    }

    EVP_MD_CTX* const context = EVP_MD_CTX_new();
};

Sha256::Sha256() : _state(std::make_unique<State>()) {}
Sha256::~Sha256() = default;

void Sha256::update(const void* bytes, std::size_t size) {
    State::check(EVP_DigestUpdate(_state->context, bytes, size));
}

Sha256::Digest Sha256::finish() {
    Digest digest;
    State::check(EVP_DigestFinal_ex(_state->context, digest.data(), nullptr));
    _state->start();
    return digest;
}

}  // namespace platform
