/// The compiled variants of one function in one stage. Whoever first asks for a key compiles it;
/// everybody else waits for that compile and shares what came of it.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <functional>
#include <iterator>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/runtime/mutex.h"
#include "platform/runtime/value.h"
#include "platform/runtime/work_queue.h"
#include "platform/tellan/tlq_types.h"

namespace Zarn {

class MeshProgramVariant;

/// What came of a compile: a variant, or why there is none.
template <class Variant>
struct CompileOutcome {
    std::shared_ptr<const Variant> variant = {};
    std::uint64_t status = TLQCompilerErrorNoError;
    std::string message = {};  ///< none for a damaged answer
    /// A store of programs has failed, and no compiler: also those who waited have to ask it.
    bool mayTryAgain = false;
    Ref<platform::Object> archiverId = {};       ///< for the compile of the next stage
    Ref<platform::Object> instrumentation = {};  ///< what tools need to read instrumented code
    /// In place of a variant, for vertex functions that the GPU can only run as mesh functions.
    std::shared_ptr<const MeshProgramVariant> emulation = {};

    explicit operator bool() const { return variant || emulation; }
    bool isDamaged() const { return !*this && message.empty(); }
    /// Nothing was found out about the program: whoever asks later may have more luck.
    bool isOpen() const {
        const bool serviceFailed =
            status == TLQCompilerErrorFatal || status == TLQCompilerErrorTimeout;
        return mayTryAgain || serviceFailed || isDamaged();
    }
};

template <class Key, class Variant>
class VariantCache {
public:
    using Outcome = CompileOutcome<Variant>;
    using Completion = std::function<void(const Outcome&)>;
    /// Compiles, and hands the outcome to the closure exactly once.
    using Compile = std::function<void(std::function<void(Outcome)>)>;

    /// Calls `done` before it returns or, with `async`, on the global queue; `compile`, if at all,
    /// before that. Any thread.
    void request(const Key& key, bool async, const Compile& compile, Completion done) {
        bool isOwn = false;
        auto entry = prepare(key, compile, isOwn);
        // A store of programs that only somebody else has asked may have failed.
        const auto isFinal = [isOwn](const Outcome& outcome) {
            return isOwn || !outcome.mayTryAgain;
        };
        if (async) {
            entry->group->notify(
                platform::WorkQueue::global(), [=, this, done = std::move(done)]() mutable {
                    isFinal(entry->outcome) ? done(entry->outcome)
                                            : request(key, true, compile, std::move(done));
                    entry = nullptr;  // `done` may keep the variant's device
                });
        } else {
            entry->group->wait();
            isFinal(entry->outcome) ? done(entry->outcome)
                                    : request(key, false, compile, std::move(done));
        }
    }

    /// What there is now: none also while it is being compiled. Any thread, and nobody waits.
    std::shared_ptr<const Variant> find(const Key& key) {
        const auto entry = findFilled(key);
        return entry ? entry->outcome.variant : nullptr;
    }
    /// The same, but somebody compiles it from now on. Only once: who can do without a program does
    /// not ask a service that failed for it again and again.
    std::shared_ptr<const Variant> findOrCompile(const Key& key, const Compile& compile) {
        if (const auto known = findFilled(key)) return known->outcome.variant;
        bool isOwn = false;
        const auto entry = prepare(key, compile, isOwn);
        return entry->isFilled ? entry->outcome.variant : nullptr;
    }

    /// Forgets what came of the compiles of such keys. Whoever holds a variant keeps it.
    template <class Predicate>
    void prune(Predicate&& isUnwanted) {
        Entries pruned;  // released after the lock
        std::lock_guard lock(_lock);
        const auto kept = std::partition(_entries.begin(), _entries.end(), [&](const auto& entry) {
            return !entry.second->isFilled || !isUnwanted(entry.first);
        });
        pruned.assign(std::make_move_iterator(kept), std::make_move_iterator(_entries.end()));
        _entries.erase(kept, _entries.end());
    }

    /// Takes in the program that was compiled for one request alone, unless the cache has one of
    /// that key. Answers the one to use.
    Outcome consolidate(const Key& key, Outcome outcome) {
        std::lock_guard lock(_lock);
        auto& entry = entryOf(key);
        if (entry && !entry->isFilled) return outcome;
        if (!entry || !entry->outcome) {
            entry = std::make_shared<Entry>();
            entry->fill(std::move(outcome));
        }
        return entry->outcome;
    }

private:
    struct Entry {
        Entry() { group->enter(); }
        void fill(Outcome result) {
            outcome = std::move(result);
            isFilled = true;
            group->leave();
        }

        const Ref<platform::WorkGroup> group = platform::make<platform::WorkGroup>();
        Outcome outcome;  ///< does not change once it is filled
        std::atomic<bool> isFilled{false};
    };

    using Entries = std::vector<std::pair<Key, std::shared_ptr<Entry>>>;

    typename Entries::iterator lookUp(const Key& key) {
        return std::find_if(_entries.begin(), _entries.end(),
                            [&](const auto& entry) { return entry.first == key; });
    }
    std::shared_ptr<Entry> findFilled(const Key& key) {
        std::lock_guard lock(_lock);
        const auto found = lookUp(key);
        return found != _entries.end() && found->second->isFilled ? found->second : nullptr;
    }
    std::shared_ptr<Entry>& entryOf(const Key& key) {
        const auto found = lookUp(key);
        return found == _entries.end() ? _entries.emplace_back(key, nullptr).second : found->second;
    }

    std::shared_ptr<Entry> prepare(const Key& key, const Compile& compile, bool& isNew) {
        auto entry = getOrCreateVariantEntry(key, isNew);
        if (isNew) compile([entry](Outcome outcome) { entry->fill(std::move(outcome)); });
        return entry;
    }

    std::shared_ptr<Entry> getOrCreateVariantEntry(const Key& key, bool& isNew) {
        std::lock_guard lock(_lock);
        auto& entry = entryOf(key);
        isNew = !entry || (entry->isFilled ? entry->outcome.isOpen() : entry->group->isOfParent());
        if (isNew) entry = std::make_shared<Entry>();
        return entry;
    }

    platform::Mutex _lock;
    Entries _entries;  ///< few
};

}  // namespace Zarn
