#include "platform/runtime/sha256.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include "platform/runtime/log.h"

namespace platform {

namespace {

/// Programs may still be compiled in the background while the process ends, so the library must not
/// be taken down then.
EVP_MD_CTX* newContext() {
    [[maybe_unused]] static const int staysToTheEnd =
        OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    return EVP_MD_CTX_new();
}

}  // namespace

struct Sha256::State {
    State() { start(); }
    ~State() { EVP_MD_CTX_free(context); }

    void start() { check(EVP_DigestInit_ex(context, EVP_sha256(), nullptr)); }
    static void check(int success) {
        if (success != 1) fatal("SHA-256 is not available\n");
    }

    EVP_MD_CTX* const context = newContext();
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
