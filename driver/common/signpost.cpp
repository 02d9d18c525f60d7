#include "driver/common/signpost.h"

#include <array>
#include <atomic>
#include <vector>

#include "platform/runtime/log.h"
#include "platform/runtime/work_queue.h"

namespace Zarn {
namespace {

constexpr const char* categories[] = {
    "ShaderTimeline",       "ResourceBinds",    "ResourceAllocation", "UMACalculation",
    "CommandQueueLifetime", "BlitUsageLogging", "TellanResourceInfo"};

/// Names no single object or interval.
constexpr std::uint64_t exclusiveIdentifier = 0xEEEEB0B5B2B2EEEE;

/// Of the process. The callbacks are read and changed on the queue only.
class Signposts {
public:
    Signposts() {
        for (std::size_t i = 0; i < std::size(categories); ++i) {
            logs[i] = platform::SignpostLog::make("zarn", categories[i]);
        }
        const auto token = platform::notify::registerHandler(
            signpostNotification, *queue, [this](platform::notify::Token token) { update(token); });
        enabled = platform::notify::state(token).value != 0;
    }

    std::array<Ref<platform::SignpostLog>, std::size(categories)> logs;
    const Ref<platform::WorkQueue> queue =
        platform::WorkQueue::serial("signposts", platform::Quality::initiated);
    std::list<SignpostCallback> callbacks;
    std::atomic<bool> enabled{false};

private:
    void update(platform::notify::Token token) {
        const auto state = platform::notify::state(token);
        if (!state.ok) return;
        enabled = state.value != 0;
        // Whose last reference this is takes its callback out of the list: not before the end.
        std::vector<Ref<platform::Object>> owners;
        for (const auto& callback : callbacks) {
            owners.push_back(callback.owner.lock());
            if (owners.back()) callback.call(enabled);
        }
    }
};

Signposts& signposts() {
    static auto* const signposts = new Signposts;  // handlers may come until the process ends
    return *signposts;
}

}  // namespace

bool signpostsEnabled(SignpostCategory category) {
    return signposts().enabled && signposts().logs[std::size_t(category)]->enabled();
}

SignpostEvent& SignpostEvent::field(std::string_view name, std::string_view value) {
    if (!_text.empty()) {
        if (!_tight) _text += ' ';
        _text.append(_tabs, '\t');
        _text += "  ";
    }
    _tight = false;
    _text.append(name);
    _text += '=';
    _text.append(value);
    return *this;
}

void emitSignpost(SignpostCategory category, std::string_view name, std::string_view text) {
    signposts().logs[std::size_t(category)]->event(exclusiveIdentifier, name, text);
}

void SignpostEvent::emit() const { emitSignpost(_category, _name, _text); }

SignpostRegistration::SignpostRegistration(SignpostCallback callback) {
    signposts().queue->sync([&] {
        auto& callbacks = signposts().callbacks;
        _place = callbacks.insert(callbacks.end(), std::move(callback));
    });
}

SignpostRegistration::~SignpostRegistration() {
    signposts().queue->sync([&] { signposts().callbacks.erase(_place); });
}

}  // namespace Zarn
