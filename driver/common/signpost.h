/// Signposts: what the driver tells performance tools. They are switched for the whole process from
/// outside, while it runs. Whoever owns an object emits its events, and asks first whether anybody
/// listens.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <string>
#include <string_view>

#include "platform/runtime/object.h"

namespace Zarn {

enum class SignpostCategory : std::uint8_t {
    ShaderTimeline,
    ResourceBinds,
    ResourceAllocation,
    UMACalculation,
    CommandQueueLifetime,
    BlitUsageLogging,
    TellanResourceInfo,
};

/// The notification whose state switches signposts on and off.
inline constexpr const char* signpostNotification = "zarn.signposts";

/// Whether an event of the category would reach anybody.
bool signpostsEnabled(SignpostCategory category);

/// An event with a text of its own.
void emitSignpost(SignpostCategory category, std::string_view name, std::string_view text);

/// An event of the form "NAME=VALUE", field after field. Fields are apart as tools expect it: a
/// blank, a number of tabs and two blanks.
class SignpostEvent {
public:
    SignpostEvent(SignpostCategory category, std::string_view name, unsigned tabs)
        : _category(category), _name(name), _tabs(tabs) {}

    SignpostEvent& field(std::string_view name, std::uint64_t value) {
        return field(name, std::string_view(std::to_string(value)));
    }
    SignpostEvent& field(std::string_view name, std::string_view value);
    /// The next field follows without the blank before the tabs.
    SignpostEvent& tight() {
        _tight = true;
        return *this;
    }
    /// For events that end with one.
    SignpostEvent& blank() {
        _text += ' ';
        return *this;
    }
    void emit() const;

private:
    const SignpostCategory _category;
    const std::string _name;
    const unsigned _tabs;
    std::string _text;
    bool _tight = false;
};

/// What is called with the new state at every switch, on the signpost queue. Its owner lives as
/// long as the call, and some calls longer.
struct SignpostCallback {
    WeakRef<platform::Object> owner;
    std::function<void(bool enabled)> call;
};

/// Keeps a callback registered; a member of its owner. After its destruction the callback does not
/// run any more.
class SignpostRegistration {
public:
    explicit SignpostRegistration(SignpostCallback callback);
    ~SignpostRegistration();
    SignpostRegistration(const SignpostRegistration&) = delete;
    SignpostRegistration& operator=(const SignpostRegistration&) = delete;

private:
    std::list<SignpostCallback>::iterator _place;
};

}  // namespace Zarn
