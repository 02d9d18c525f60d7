/// Closures that answer in place of a service for as long as an object lives: how a test makes a
/// call fail, wait or answer differently. The service asks them before it answers by itself.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <vector>

#include "platform/runtime/mutex.h"

namespace platform {

template <class Question, class Answer>
class Overrides {
    struct Entry {
        std::shared_mutex running;  ///< shared by the threads that are inside the function
        std::function<std::optional<Answer>(const Question&)> function;
    };

public:
    using Function = decltype(Entry::function);

    class Installed {
    public:
        Installed(Overrides& overrides, Function function)
            : _overrides(overrides), _entry(std::make_shared<Entry>()) {
            _entry->function = std::move(function);
            std::lock_guard lock(_overrides._mutex);
            _overrides._entries.insert(_overrides._entries.begin(), _entry);
        }
        /// Afterwards no thread is in the function any more.
        ~Installed() {
            {
                std::lock_guard lock(_overrides._mutex);
                std::erase(_overrides._entries, _entry);
            }
            std::lock_guard finished(_entry->running);
            _entry->function = nullptr;
        }
        Installed(const Installed&) = delete;
        Installed& operator=(const Installed&) = delete;

    private:
        Overrides& _overrides;
        const std::shared_ptr<Entry> _entry;
    };

    /// The answer of the latest closure that gives one.
    std::optional<Answer> ask(const Question& question) {
        std::vector<std::shared_ptr<Entry>> entries;
        {
            std::lock_guard lock(_mutex);
            entries = _entries;
        }
        for (const auto& entry : entries) {
            std::shared_lock running(entry->running);
            if (!entry->function) continue;
            if (auto answer = entry->function(question)) return answer;
        }
        return std::nullopt;
    }

private:
    Mutex _mutex;
    std::vector<std::shared_ptr<Entry>> _entries;  ///< the latest first
};

}  // namespace platform
