#include "platform/runtime/object.h"

#include <thread>

namespace platform {

/// Outlives the object that it names, for as long as somebody watches it. Threads that ask for the
/// object never wait for each other; its end waits for them.
class WeakRecord {
public:
    explicit WeakRecord(const Object* object) : _object(object) {}

    bool retain() noexcept {
        ++_readers;
        const auto* object = _object.load();
        const bool retained = object && object->retainIfAlive();
        --_readers;
        return retained;
    }
    bool isGone() noexcept { return !_object.load(); }
    void forget() noexcept {
        _object = nullptr;
        while (_readers != 0) std::this_thread::yield();
    }

private:
    std::atomic<std::uint32_t> _readers{0};
    std::atomic<const Object*> _object;
};

Object::~Object() {
    if (auto* record = _weakRecord.load(std::memory_order_acquire)) {
        (*record)->forget();
        delete record;
    }
}

void Object::releaseCounted() const noexcept {
    auto references = _references.load(std::memory_order_acquire);
    for (;;) {
        if (references == 1) {
            gatherReferences();
            references = _references.load(std::memory_order_acquire);
        }
        if (_references.compare_exchange_weak(references, references - 1,
                                              std::memory_order_acq_rel)) {
            break;
        }
    }
    if (references == 1) delete this;
}

bool Object::retainIfAlive() const noexcept {
    auto references = _references.load(std::memory_order_relaxed);
    while (references != 0) {
        if (_references.compare_exchange_weak(references, references + 1,
                                              std::memory_order_relaxed)) {
            return true;
        }
    }
    return false;
}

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

}  // namespace platform
