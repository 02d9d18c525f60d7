#include "driver/programs/fast_divide.h"

#include <cstring>

#include "driver/hardware/dispatch_sizes.h"

namespace Zarn {

HeapBuffer makeDivisionTable(Heap& heap) {
    constexpr std::uint32_t divisors = 1024;
    struct Entry {
        std::uint32_t multiplier, shift;
    };
    HeapBuffer table(heap, divisors * sizeof(Entry));
    auto* place = table.cpuAddress();
    for (std::uint32_t divisor = 1; divisor <= divisors; ++divisor) {
        const auto divide = FastDivide<std::uint32_t>::by(divisor);
        const Entry entry{divide.multiplier, divide.shift};
        std::memcpy(place, &entry, sizeof entry);
        place += sizeof entry;
    }
    return table;
}

}  // namespace Zarn
