#include "platform/gpu/event.h"

#include <algorithm>
#include <chrono>
#include <utility>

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
    events().remove(_name);
    arena().giveBackResourceID(_name);
}

Ref<Event> Event::find(std::uint32_t name) { return events().find(name); }

void Event::forgetParent() const {
    if (std::exchange(_process, ForkGate::process()) == ForkGate::process()) return;
    _value = std::max(_value, _promised);
}

void Event::promise(std::uint64_t value) {
    std::lock_guard guard(_lock);
    forgetParent();
    _promised = std::max(_promised, value);
}

std::uint64_t Event::value() const {
    std::lock_guard guard(_lock);
    forgetParent();
    return _value;
}

void Event::signal(std::uint64_t value) {
    {
        std::lock_guard guard(_lock);
        forgetParent();
        _value = std::max(_value, value);
    }
    _changed.notify_all();
}

bool Event::wait(std::uint64_t value, std::uint32_t timeoutMS) {
    std::unique_lock guard(_lock);
    forgetParent();
    const auto reached = [&] { return _value >= value; };
    if (timeoutMS != noTimeout) {
        return _changed.wait_for(guard, std::chrono::milliseconds(timeoutMS), reached);
    }
    _changed.wait(guard, reached);
    return true;
}

}  // namespace platform::gpu
