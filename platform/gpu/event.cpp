/*
 * Keeps a growing value per event and lets threads wait for it. Events register under their name
 * when made, so that `find` reaches them. All values are read and changed under the lock, and
 * `reached` expects it held.
 */
#include "platform/gpu/event.h"

#include <algorithm>
#include <chrono>

#include "platform/gpu/arena.h"
#include "platform/gpu/registry.h"

namespace platform::gpu {
namespace {

Registry<Event>& events() {
    static auto& events = *new Registry<Event>;
    return events;
}

}  // namespace

Event::Event() : _name(arena().takeResourceID()) { events().add(_name, this); }

Event::~Event() {
    // Unregistered before the name is given back, or a new event could get it while the old entry
    // stands.
    events().remove(_name);
    arena().giveBackResourceID(_name);
}

Ref<Event> Event::find(std::uint32_t name) { return events().find(name); }

std::uint64_t Event::reached() const {
    return _promisedIn.isThis() ? _value : std::max(_value, _promised);
}

void Event::promise(std::uint64_t value) {
    std::lock_guard guard(_lock);
    // Settles inherited promises before this process takes over, after which `reached` would no
    // longer count them.
    _value = reached();
    _promised = std::max(_promised, value);
    _promisedIn.takeOver();
}

std::uint64_t Event::value() const {
    std::lock_guard guard(_lock);
    return reached();
}

void Event::signal(std::uint64_t value) {
    {
        std::lock_guard guard(_lock);
        _value = std::max(_value, value);
    }
    _changed.notify_all();
}

bool Event::wait(std::uint64_t value, std::uint32_t timeoutMS) {
    std::unique_lock guard(_lock);
    const auto isReached = [&] { return reached() >= value; };
    if (timeoutMS != noTimeout) {
        return _changed.wait_for(guard, std::chrono::milliseconds(timeoutMS), isReached);
    }
    _changed.wait(guard, isReached);
    return true;
}

}  // namespace platform::gpu
