/// The connection to the kernel's GPU driver: calls by selector, and notifications from there.
/// This host has no such driver, so `drivix.cpp` answers in its place; a test can replace an
/// answer. The records of the calls are declared in `driver/hardware/kernel_calls.h`.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "platform/runtime/object.h"
#include "platform/runtime/overrides.h"
#include "platform/runtime/work_queue.h"

/// 0 for success. `outputSize` holds the room of the output, then the size of the answer.
std::int32_t DrivixCallStructMethod(std::uint32_t connection, std::uint32_t selector,
                                    const void* input, std::size_t inputSize, void* output,
                                    std::size_t* outputSize);

/// Called with the object of the reference, on the queue of the port.
using DrivixAsyncCallback = void (*)(void* object, std::int32_t result, std::uint32_t type,
                                     std::uint64_t value);

/// `reference` has three words: one reserved, the `DrivixAsyncCallback`, and its object.
std::int32_t DrivixCallAsyncScalarMethod(std::uint32_t connection, std::uint32_t selector,
                                         std::uint32_t wakePort, const std::uint64_t* reference,
                                         std::uint32_t referenceCount, const std::uint64_t* scalars,
                                         std::uint32_t scalarCount);

std::string DrivixErrorText(std::int32_t code);

/// Where the answers of asynchronous calls arrive.
class DrivixNotificationPort final : public platform::Object {
public:
    static Ref<DrivixNotificationPort> make();

    /// Callbacks run there; without a queue, nothing arrives.
    void setQueue(platform::WorkQueue* queue);
    std::uint32_t wakePort() const { return _wakePort; }
    /// After it returned, no callback runs any more. A callback may call it.
    void destroy();

private:
    struct State;
    friend struct DrivixPorts;
    DrivixNotificationPort();
    ~DrivixNotificationPort() override;

    const std::shared_ptr<State> _state;
    const std::uint32_t _wakePort;
};

namespace platform::drivix {

/// A call as its answer sees it.
struct Call {
    std::uint32_t connection, selector;
    std::span<const std::uint8_t> input;
    std::span<std::uint8_t> output;
    std::size_t& outputSize;

    /// The input as a record; what a shorter input leaves out keeps its default.
    template <class Record>
    Record read() const {
        Record record;
        std::memcpy(&record, input.data(), std::min(input.size(), sizeof record));
        return record;
    }
    /// Answers as much of the record as the caller has room for.
    template <class Record>
    void write(const Record& record) const {
        outputSize = std::min(output.size(), sizeof record);
        std::memcpy(output.data(), &record, outputSize);
    }
};

/// Returns the result code of the call.
using Answer = std::function<std::uint32_t(const Call&)>;

using Replacements = Overrides<Call, std::uint32_t>;
Replacements& replacements();

/// The one way to make calls fail in a test: replaces an answer while the result lives. Of several
/// for a selector, the latest counts.
[[nodiscard]] inline Replacements::Installed replaceAnswer(std::uint32_t selector, Answer answer) {
    return {replacements(), [=](const Call& call) -> std::optional<std::uint32_t> {
                if (call.selector != selector) return std::nullopt;
                return answer(call);
            }};
}

/// Sends a notification to every port that asked for them. Type 0 overrides the quality of
/// service with the low 32 bits of the value; type 1 is ignored.
void postNotification(std::uint32_t type, std::uint64_t value);

}  // namespace platform::drivix
