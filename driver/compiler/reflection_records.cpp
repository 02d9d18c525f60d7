/*
 * Keeps, for each key, which reflection bits were asked of compiles and which came back, with the
 * data. Callers ask for options before a compile and report its outcome afterwards; one lock
 * guards the records.
 */
#include "driver/compiler/reflection_records.h"

#include <utility>

#include "platform/tellan/tlq_types.h"

namespace Zarn {

std::uint64_t ReflectionRecords::getOrCreateCompileOptions(std::uint64_t options,
                                                           const TLQIdentifier& key) {
    const auto wanted = options & TLQPipelineOptionReflection;
    if (wanted == 0) return options;
    std::lock_guard lock(_lock);
    auto& record = _records[key];
    options &= ~std::uint64_t{TLQPipelineOptionReflection};
    if ((wanted & ~record.recorded) == 0) return options;
    record.requested |= wanted;
    // Asks for earlier wishes too: after bit 1, a request for bit 2 compiles with 3.
    return options | record.requested;
}

void ReflectionRecords::signalPending(std::uint64_t options, Ref<platform::Data> reflection,
                                      const TLQIdentifier& key, std::uint64_t status) {
    const auto wanted = options & TLQPipelineOptionReflection;
    if (wanted == 0) return;
    std::lock_guard lock(_lock);
    auto& record = _records[key];
    if (status != TLQCompilerErrorNoError) {
        record.requested = record.recorded;
    } else if (wanted & ~record.recorded) {
        // Replaces the old bits, as the new data does: the options from above already hold all
        // that was requested.
        record.recorded = wanted;
        std::swap(record.data, reflection);
    }
}

Ref<platform::Data> ReflectionRecords::getReflectionData(const TLQIdentifier& key) const {
    std::lock_guard lock(_lock);
    const auto record = _records.find(key);
    return record == _records.end() ? nullptr : record->second.data;
}

}  // namespace Zarn
