/// What the compiler said of a program. The code itself lies in GPU memory, so its answer can go:
/// whoever needs a copy of the program makes it of these two.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "driver/compiler/compiler_reply.h"

namespace Zarn {

struct ProgramCode;

class ProgramDescription {
public:
    explicit ProgramDescription(const CorvicDeserializedReply& reply);
    /// The answer, but for its symbols and relocations, with the code as it is now. Refers to both.
    CorvicDeserializedReply replyWith(const ProgramCode& code) const;

private:
    template <class Reply, class Visit>
    static void eachSection(Reply& reply, Visit&& visit);

    std::vector<std::uint8_t> _bytes;  ///< of the sections, one behind the other
    std::array<std::uint32_t, 9> _ends{};
    std::optional<std::uint32_t> _auxiliaryEntry;
};

}  // namespace Zarn
