/// Events as the kernel knows them: a value that only grows, under a number that travels in wait
/// and signal commands. Queues meet here; so do the event objects of the API, which hold one each.
#pragma once

#include <cstdint>

#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"

namespace platform::gpu {

class Event : public Object {
public:
    static constexpr std::uint32_t noTimeout = 0xFFFFFFFF;

    Event();

    /// Never 0, and nobody else's while the event lives.
    std::uint32_t name() const noexcept { return _name; }
    std::uint64_t value() const;
    /// Lower values change nothing.
    void signal(std::uint64_t value);
    /// A queue has work that will signal this value. In a child that is forked off before it does,
    /// nobody does that work, so it counts as done.
    void promise(std::uint64_t value);
    /// Whether the event has reached the value before the time, in milliseconds, is over.
    bool wait(std::uint64_t value, std::uint32_t timeoutMS = noTimeout);

    /// The living event of that name, or none.
    static Ref<Event> find(std::uint32_t name);

private:
    ~Event() override;

    /// In a child, with what was promised before the fork.
    std::uint64_t reached() const;

    const std::uint32_t _name;
    mutable Mutex _lock;
    Condition _changed;
    std::uint64_t _value = 0, _promised = 0;
    LastProcess _promisedIn;
};

}  // namespace platform::gpu
