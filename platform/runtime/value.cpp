/*
 * Holds the out-of-line members of `Value`, the creation of `Data` and the content hash. `Hasher`
 * walks a value recursively: lists and dictionaries lead back to `add(const Value&)`, and all
 * content ends up in `addByte`. Stored keys contain the result, so the order of alternatives in
 * `ValueContent`, the widths and the byte order must stay as they are.
 */
#include "platform/runtime/value.h"

#include <bit>
#include <cstring>

namespace platform {
namespace {

/// 64-bit FNV-1a over a description of the content in which nothing is ambiguous: each value starts
/// with its kind, each text and container with its length.
class Hasher {
public:
    std::uint64_t result() const noexcept { return _hash; }

    void add(const Value& value) {
        // Signed 1 and unsigned 1 hash differently: their kinds are 2 and 3.
        add(std::uint64_t{value.index()});
        std::visit([this](const auto& content) { add(content); },
                   static_cast<const ValueContent&>(value));
    }

private:
    void add(std::monostate) {}
    void add(bool value) { add(std::uint64_t{value}); }
    void add(std::int64_t value) { add(std::uint64_t(value)); }
    // By bit pattern, so 0.0 and -0.0 differ here although they compare equal.
    void add(double value) { add(std::bit_cast<std::uint64_t>(value)); }
    void add(std::uint64_t value) {
        // Lowest byte first on any machine: 0x0102 gives 02, 01 and six zeros.
        for (int byte = 0; byte < 8; ++byte) addByte(std::uint8_t(value >> 8 * byte));
    }
    void add(std::span<const std::uint8_t> bytes) {
        add(std::uint64_t{bytes.size()});
        for (const auto byte : bytes) addByte(byte);
    }
    void add(const std::string& text) {
        add(std::span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size()));
    }
    void add(const Ref<Object>& object) {
        // Other objects, and null, add nothing beyond their kind; an address would change from run
        // to run.
        if (const auto* data = dynamic_cast<const Data*>(object.get())) add(data->span());
    }
    void add(const std::vector<Value>& list) {
        add(std::uint64_t{list.size()});
        for (const auto& value : list) add(value);
    }
    void add(const Dictionary& dictionary) {
        add(std::uint64_t{dictionary.size()});
        // The map iterates in key order, so the order of insertion has no influence.
        for (const auto& [key, value] : dictionary) {
            add(key);
            add(value);
        }
    }

    void addByte(std::uint8_t byte) { _hash = (_hash ^ byte) * 0x100'0000'01B3; }

    std::uint64_t _hash = 0xCBF2'9CE4'8422'2325;
};

}  // namespace

Value::Value() = default;
Value::Value(const Value& other) = default;
Value::Value(Value&& other) noexcept = default;
Value& Value::operator=(const Value& other) = default;
Value& Value::operator=(Value&& other) noexcept = default;
Value::~Value() = default;
Value::Value(std::vector<Value> list) : ValueContent(std::move(list)) {}
Value::Value(Dictionary dictionary) : ValueContent(std::move(dictionary)) {}

Data::Data(const void* bytes, std::size_t size)
    : _bytes(std::make_unique_for_overwrite<std::uint8_t[]>(size)), _size(size) {
    // `none` passes a null pointer with size 0, which `memcpy` must not get.
    if (size > 0) std::memcpy(_bytes.get(), bytes, size);
}

Ref<Data> Data::copy(const void* bytes, std::size_t size) {
    // The count already starts at 1; a plain `Ref` would retain once more and leak the object.
    return Ref<Data>::adopt(new Data(bytes, size));
}

const Ref<Data>& Data::none() {
    static const auto& empty = *new Ref<Data>(copy(nullptr, 0));
    return empty;
}

std::uint64_t valueHash(const Value& value) {
    Hasher hasher;
    hasher.add(value);
    return hasher.result();
}

}  // namespace platform
