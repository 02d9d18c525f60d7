/// The reflections of one function in one stage. A compile yields the reflection that it is asked
/// for, so the cache of variants and what applications want to know can disagree; this remembers
/// what was asked and what came, by the compiler options that it depends on.
#pragma once

#include <cstdint>
#include <map>

#include "platform/runtime/mutex.h"
#include "platform/runtime/value.h"
#include "platform/tellan/tlq_function.h"

namespace Zarn {

class ReflectionRecords {
public:
    /// `options` for a compile: with all reflection that anybody wanted, or with none when it was
    /// all produced before.
    std::uint64_t getOrCreateCompileOptions(std::uint64_t options, const TLQIdentifier& key);
    /// What came of it. After a failure the next request asks again.
    void signalPending(std::uint64_t options, Ref<platform::Data> reflection,
                       const TLQIdentifier& key, std::uint64_t status);
    /// None when nothing was produced.
    Ref<platform::Data> getReflectionData(const TLQIdentifier& key) const;

private:
    struct Record {
        std::uint64_t requested = 0, recorded = 0;  ///< bits of the pipeline options
        Ref<platform::Data> data;
    };
    mutable platform::Mutex _lock;
    std::map<TLQIdentifier, Record> _records;
};

}  // namespace Zarn
