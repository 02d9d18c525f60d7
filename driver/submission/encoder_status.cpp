/*
 * Turns the kernel's debug buffer into an error state for each encoder. Before the commit,
 * `prepareDebugBuffer` makes room according to the number of encoders. Afterwards
 * `getDriverEncoderInfoData` has `encoderStatuses` read the words and correct them with the
 * progress markers, and then translates the result for the application.
 */
#include "driver/submission/encoder_status.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "driver/hardware/kernel_records.h"
#include "driver/submission/command_buffer.h"
#include "platform/gantrel/device.h"
#include "platform/runtime/log.h"
#include "platform/tellan/tlq_descriptors.h"

namespace {

// The debug buffer: a count, then one word for each status.
constexpr std::size_t debugBufferFront = 8;
// Room for two words for each encoder; where several name the same one, the reader keeps the
// highest status.
constexpr std::size_t debugBytesPerEncoder = 2 * sizeof(Zarn::EncoderStatus);

/// What the application learns, by the status of the kernel.
constexpr std::uint64_t errorStates[] = {3, 2, 2, 4};
// For encoders that have no entry after the correction.
constexpr std::uint64_t errorStateUnknown = 1;

}  // namespace

std::unordered_map<std::uint64_t, std::uint8_t> Zarn::encoderStatuses(
    std::span<const std::uint8_t> debugBuffer, const std::vector<ProgressMarker>& markers) {
    std::unordered_map<std::uint64_t, std::uint8_t> statuses;
    std::uint32_t count = 0;
    if (debugBuffer.size() >= debugBufferFront) {
        std::memcpy(&count, debugBuffer.data(), sizeof count);
        const auto room = (debugBuffer.size() - debugBufferFront) / sizeof(EncoderStatus);
        // A count that the buffer cannot hold discredits all of it: with room for 4 words, a count
        // of 5 gives no statuses rather than 4.
        if (count > room) count = 0;
    }
    for (std::size_t i = 0; i < count; ++i) {
        EncoderStatus word;
        std::memcpy(&word, debugBuffer.data() + debugBufferFront + i * sizeof word, sizeof word);
        auto& status = statuses[word.get<EncoderStatus::Identifier>()];
        // A new entry starts at 0, so the order of the words does not matter.
        status = std::max(status, std::uint8_t(word.get<EncoderStatus::Status>()));
    }

    // The record came in under its last encoder. When the GPU did not get that far, the status is
    // that of the encoder before, and those after it did not start.
    for (auto marker = markers.begin(); marker != markers.end();) {
        if (*marker->reached) {
            ++marker;
            continue;
        }
        const auto reporting = marker->reportingEncoder;
        const auto reported = statuses.find(reporting);
        const bool isReported = reported != statuses.end();
        // The reporting encoder did not start if a marker before it was not reached, so its status
        // is taken from it and 0 is left.
        std::uint8_t status = isReported ? std::exchange(reported->second, 0) : 0;
        for (; marker != markers.end() && marker->reportingEncoder == reporting; ++marker) {
            // Only the first marker not reached passes the status on. If encoder 3 reports 2 and
            // the markers after 1 and 2 were both not reached, 1 gets 2, while 2 and 3 get 0.
            // `emplace` leaves an encoder alone that has a status of its own.
            if (isReported && !*marker->reached) statuses.emplace(marker->earlierEncoder, status);
            status = 0;
        }
    }
    return statuses;
}

// --- For the command buffer --------------------------------------------------------------------

std::uint64_t ZarnFenworFamilyCommandBuffer::getSupportedAndEnabledErrorOptions() {
    return errorOptions() & device()->getSupportedCommandBufferErrorOptions();
}

bool ZarnFenworFamilyCommandBuffer::reportsEncoders() {
    return getSupportedAndEnabledErrorOptions() &
           TLQCommandBufferDescriptor::encoderExecutionStatus;
}

std::span<const std::uint8_t> ZarnFenworFamilyCommandBuffer::debugBuffer() {
    std::uint8_t *start, *end;
    getDebugBufferPointerStart(start, end);
    return {start, end};
}

void ZarnFenworFamilyCommandBuffer::prepareDebugBuffer() {
    allocDebugBuffer();
    const auto size = debugBuffer().size();
    const auto needed =
        debugBufferFront + debugBytesPerEncoder * commandBufferStorage()->encoderCount;
    // An empty buffer means that there is none to grow. That is no failure here.
    if (size == 0 || size >= needed) return;
    growDebugBuffer(std::uint32_t(needed - size));
    // Asked afresh, since growing changes the bounds and its success shows only in the size.
    if (debugBuffer().size() < needed) {
        platform::fatal("DebugBuffer Shmem's allocation (and grow) failed.\n");
    }
}

void ZarnFenworFamilyCommandBuffer::getDriverEncoderInfoData(
    const std::vector<Ref<TLQCommandBufferEncoderInfo>>& infos) {
    const auto statuses = Zarn::encoderStatuses(debugBuffer(), _impl.progressMarkers);
    for (const auto& info : infos) {
        const auto status = statuses.find(info->uniqueID());
        // The status is an index into the table: 0 becomes 3, and 3 becomes 4.
        info->setErrorState(status == statuses.end() ? errorStateUnknown
                                                     : errorStates[status->second]);
    }
}
