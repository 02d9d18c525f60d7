/// Where each argument lies in an argument buffer of the application. Argument encoders write by
/// it, and state-load programs read by it, so both agree.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

class TLQStructType;
class _TLQFunction;

namespace Zarn {

class IndirectArgumentLayoutGen2 {
public:
    explicit IndirectArgumentLayoutGen2(const TLQStructType& type);

    /// In bytes from the start of the struct. Number and place are any of 64 bits.
    std::uint64_t offset(std::uint64_t argument) const {
        // Most structs number their arguments without a gap.
        if (argument < _fields.size() && _fields[argument].argument == argument) {
            return _fields[argument].offset;
        }
        return searchedOffset(argument);
    }
    static constexpr std::uint64_t nowhere = ~0ull;  ///< for a number that no argument has
    std::uint64_t encodedLength() const { return _encodedLength; }
    std::uint64_t alignment() const { return _alignment; }

private:
    class Parser;
    struct Field {
        std::uint32_t argument;
        std::uint64_t offset;
    };
    std::uint64_t searchedOffset(std::uint64_t argument) const;

    std::vector<Field> _fields;  ///< by number
    std::uint64_t _encodedLength = 0, _alignment = 1;
};

namespace Fenwo {
using IndirectArgumentLayout = IndirectArgumentLayoutGen2;
}

/// By the bind point of the argument buffer; none where there is an ordinary buffer.
using ArgumentLayouts = std::vector<std::shared_ptr<const Fenwo::IndirectArgumentLayout>>;
ArgumentLayouts argumentLayouts(const _TLQFunction& function);

}  // namespace Zarn
