#include "platform/runtime/object.h"

#include <array>
#include <thread>

#include "platform/runtime/mutex.h"
#include "platform/runtime/thread_share.h"

namespace platform {

// Counting apart. The object has as many references as `_references` and the shares count together;
// which of them counts a certain one does not matter. No share goes below 0, and while the shares
// are open `_references` stays above 0. So an object with open shares has references, and nobody
// needs to add up. Who would take the last one from `_references` closes the shares first and moves
// into it what they counted. From then on it alone counts, and its 0 is the end.

namespace {

/// In `_references`: the shares are open.
constexpr std::uint32_t spread = 1u << 31;
/// In a share: its references are counted in the object. The bits below count the calls since then.
constexpr std::uint32_t closed = 1u << 31;
/// So many calls of a thread pay for opening the shares again.
constexpr std::uint32_t patience = 64;
/// Added while counts move, so that threads which let go meanwhile do not find the last reference.
constexpr std::uint32_t manyMore = 1u << 30;

/// What a group of threads counts of an object that all threads use.
struct alignas(64) CountShare {
    std::atomic<std::uint32_t> references{closed};
};

}  // namespace

struct CountShares {
    std::atomic<std::uint32_t>& ofThread() { return each[threadShare()].references; }

    Mutex moving;  ///< held while counts move into the object or out of it
    std::array<CountShare, threadShareCount> each;
};

/// Outlives the object that it names, for as long as somebody watches it. Threads that ask for the
/// object never wait for each other; its end waits for them.
class WeakRecord {
public:
    explicit WeakRecord(const Object* object) : _object(object) {}
    ~WeakRecord() { delete shares.load(); }

    bool retain() noexcept {
        if (retainShared()) return true;
        ForkGate::enter();  // a child would wait for its parent's readers
        ++_readers;
        const auto* object = _object.load();
        const bool retained = object && object->retainIfAlive();
        --_readers;
        ForkGate::leave();
        return retained;
    }
    bool isGone() noexcept { return !_object.load(); }
    void forget() noexcept {
        _object = nullptr;
        while (_readers != 0) std::this_thread::yield();
    }

    std::atomic<CountShares*> shares{nullptr};  ///< only of an object that counts apart

private:
    /// A share that is open belongs to a living object, so there is no need to look at that.
    bool retainShared() noexcept {
        auto* const counted = shares.load(std::memory_order_acquire);
        if (!counted) return false;
        auto& share = counted->ofThread();
        return share.load(std::memory_order_relaxed) < closed &&
               share.fetch_add(1, std::memory_order_relaxed) < closed;
    }

    std::atomic<std::uint32_t> _readers{0};
    std::atomic<const Object*> _object;
};

Object::~Object() {
    if (auto* record = _weakRecord.load(std::memory_order_acquire)) {
        (*record)->forget();
        delete record;
    }
}

bool Object::retainHere() const noexcept {
    auto references = _references.load(std::memory_order_relaxed);
    while (references != 0) {
        if (_references.compare_exchange_weak(references, references + 1,
                                              std::memory_order_relaxed)) {
            return true;
        }
    }
    return false;
}

bool Object::retainIfAlive() const noexcept { return _countsApart ? retainApart() : retainHere(); }

std::shared_ptr<WeakRecord> Object::weakRecord() const {
    if (auto* record = _weakRecord.load(std::memory_order_acquire)) return *record;
    auto* made = new std::shared_ptr<WeakRecord>(std::make_shared<WeakRecord>(this));
    std::shared_ptr<WeakRecord>* present = nullptr;
    if (_weakRecord.compare_exchange_strong(present, made, std::memory_order_acq_rel)) return *made;
    delete made;
    return *present;
}

bool retainWatched(WeakRecord& record) noexcept { return record.retain(); }
bool isGone(WeakRecord& record) noexcept { return record.isGone(); }

// ---- Counting apart

CountShares* Object::countShares() const noexcept {
    const auto* const record = _weakRecord.load(std::memory_order_acquire);
    return record ? (*record)->shares.load(std::memory_order_acquire) : nullptr;
}

void Object::countApart() {
    if (!_countsApart) mayCountApart();
    if (countShares()) return;
    auto shares = std::make_unique<CountShares>();
    CountShares* present = nullptr;
    if (weakRecord()->shares.compare_exchange_strong(present, shares.get())) shares.release();
}

/// False when the last reference is gone already. That cannot happen while a share is open.
bool Object::retainApart() const noexcept {
    auto* const shares = countShares();
    if (!shares) return retainHere();
    auto& share = shares->ofThread();
    const auto before = share.fetch_add(1, std::memory_order_relaxed);
    if (before < closed) return true;
    if (!retainHere()) return false;
    if (before % patience == patience - 1) spreadCounts();
    return true;
}

void Object::releaseApart() const noexcept { release(threadShare()); }

void Object::release(std::size_t shareOfTaker) const noexcept {
    if (auto* const shares = countShares()) {
        auto& share = shares->each[shareOfTaker].references;
        auto counted = share.load(std::memory_order_relaxed);
        while (counted != 0 && counted < closed) {
            if (share.compare_exchange_weak(counted, counted - 1, std::memory_order_release,
                                            std::memory_order_relaxed)) {
                return;
            }
        }
    }
    auto references = _references.load(std::memory_order_relaxed);
    do {
        while (references == spread + 1) {
            gatherCounts();
            references = _references.load(std::memory_order_relaxed);
        }
    } while (!_references.compare_exchange_weak(
        references, references - 1, std::memory_order_acq_rel, std::memory_order_relaxed));
    if (references == 1) delete this;
}

void Object::gatherCounts() const noexcept {
    auto& shares = *record().shares;
    std::lock_guard lock(shares.moving);
    if (!(_references & spread)) return;
    _references += manyMore;
    closeShares(shares);
}

void Object::spreadCounts() const noexcept {
    auto& shares = *record().shares;
    std::unique_lock lock(shares.moving, std::try_to_lock);
    if (!lock || (_references & spread)) return;
    _references += manyMore + spread;
    for (auto& share : shares.each) share.references = 0;
    auto references = _references.load();
    while (references > manyMore + spread) {
        if (_references.compare_exchange_weak(references, references - manyMore)) return;
    }
    closeShares(shares);  // others took all from here and count in the shares
}

void Object::closeShares(CountShares& shares) const noexcept {
    std::uint32_t count = 0;
    for (auto& share : shares.each) count += share.references.exchange(closed);
    _references += count - manyMore - spread;
}

}  // namespace platform
