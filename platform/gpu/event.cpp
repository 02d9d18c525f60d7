#include "platform/gpu/event.h"

#include <algorithm>
#include <atomic>
#include <chrono>

#include "platform/gpu/registry.h"

namespace platform::gpu {
namespace {

Registry<Event>& events() {
    static auto& events = *new Registry<Event>;
    return events;
}

std::uint32_t newName() {
    static std::atomic<std::uint32_t> last{0};
    return ++last;
}

}  // namespace

Event::Event() : _name(newName()) { events().add(_name, this); }

Event::~Event() { events().remove(_name); }

Ref<Event> Event::find(std::uint32_t name) { return events().find(name); }

std::uint64_t Event::value() const {
    std::lock_guard guard(_lock);
    return _value;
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
    const auto reached = [&] { return _value >= value; };
    if (timeoutMS != noTimeout) {
        return _changed.wait_for(guard, std::chrono::milliseconds(timeoutMS), reached);
    }
    _changed.wait(guard, reached);
    return true;
}

}  // namespace platform::gpu
