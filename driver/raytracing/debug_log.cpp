/*
 * Turns the log of a failed check into text. bvhPrintDebugBufferContents() first finds out whether
 * any check failed, then writes the failure, its place, the context values and the records of that
 * place, and closes with the failure once more. All text leaves through write(), short lines by
 * way of writeLine(), which formats them first. The log itself is only read.
 */
#include "driver/raytracing/debug_log.h"

#include <algorithm>
#include <bit>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>

#include "driver/raytracing/debug_log_entries.h"
#include "platform/runtime/log.h"

namespace Zarn {
namespace {

// The system log gets the text once for each of the two levels that is enabled, so it may show up
// there twice.
void write(const std::string& text) {
    std::fputs(text.c_str(), stderr);
    for (const auto level : {platform::LogLevel::error, platform::LogLevel::info}) {
        if (platform::logEnabled(level)) platform::systemLog(level, "Zarn: " + text);
    }
}

// Cuts a line after 1023 characters, and its line break with it. Records go to write() directly,
// since they can be longer: 32 cells of 25 characters make 800, and the heading adds up to 255.
// The attribute lets the compiler check the values against the format.
[[gnu::format(printf, 1, 2)]] void writeLine(const char* format, ...) {
    char text[1024];
    std::va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    write(text);
}

std::string recordText(const BVHDebugLog::Record& record, const DebugLogEntryMetadata& entry,
                       std::uint32_t slot) {
    constexpr std::size_t cellWidth = 23, lanesOfRow = 8;
    const auto& [dispatch, threadgroup] = record.place;
    char heading[256];
    std::snprintf(heading, sizeof heading,
                  "%s, logID 0x%08x, logSlot %d, Dispatch[%u], TG[%u,%u,%u], Wave%u, Mask%#010x\n",
                  entry.label, record.entry, int(slot), dispatch, unsigned(threadgroup[0]),
                  unsigned(threadgroup[1]), unsigned(threadgroup[2]), record.wave, record.lanes);
    std::string text = heading;
    for (std::size_t lane = 0; lane < std::size(record.values); ++lane) {
        // Bit n of the mask belongs to lane n: with 0x5, lanes 0 and 2 show their values. The
        // others get an empty cell, so that the columns stay aligned.
        const auto cell = record.lanes >> lane & 1 ? entry.format(record.values[lane]) : "";
        // Pads on the left to 23 characters. The minimum keeps the unsigned difference from
        // wrapping when a cell is longer; such a cell is written whole.
        text.append(cellWidth - std::min(cellWidth, cell.size()), ' ');
        text += cell + "; ";
        // Breaks after lanes 7, 15, 23 and 31, which makes four rows of eight.
        if (lane % lanesOfRow == lanesOfRow - 1) text += '\n';
    }
    return text + '\n';
}

void writeContext(const BVHDebugLog& log) {
    for (std::size_t i = 0; i < std::size(log.context); ++i) {
        const auto value = log.context[i];
        // Nothing tells the type of a value, so it is shown as hexadecimal, unsigned, signed, and
        // with its low 32 bits as a float: 0x3f800000 ends in 1.000000. Adding 0ull gives the type
        // that the format expects.
        writeLine("ctx %d: 0x%16llx, %llu, %lld, %f\n", int(i), 0ull + value, 0ull + value,
                  static_cast<long long>(value),
                  double(std::bit_cast<float>(std::uint32_t(value))));
    }
}

/// Of the threadgroup whose check failed.
void writeRecords(const BVHDebugLog& log) {
    constexpr std::uint32_t silent = 1, stillWritten = 4;
    // Takes the larger counter, and 4 slots more if the two differ: 10 and 12 give 16 slots, 12
    // and 12 give 12. The sum has 64 bits so that it cannot wrap, and the loop stops at the
    // capacity in any case.
    auto count = std::uint64_t(std::max(log.count, log.nonTemporalCount));
    if (log.count != log.nonTemporalCount) count += stillWritten;
    std::uint32_t unlabeled = 0;
    for (std::uint32_t slot = 0; slot < std::min<std::uint64_t>(count, log.capacity); ++slot) {
        const auto& record = log.records[slot];
        if (record.place.dispatch != log.place.dispatch ||
            record.place.threadgroup[0] != log.place.threadgroup[0] || record.entry == silent) {
            continue;
        }
        // A binary search, so debugLogEntries has to stay sorted by ascending id; otherwise known
        // entries may be counted as unlabeled.
        const auto* const entry = std::lower_bound(
            std::begin(debugLogEntries), std::end(debugLogEntries), record.entry,
            [](const DebugLogEntryMetadata& known, std::uint32_t id) { return known.id < id; });
        // lower_bound() returns the first id that is not smaller, which may belong to another
        // entry, hence the second test.
        if (entry == std::end(debugLogEntries) || entry->id != record.entry) {
            ++unlabeled;
        } else {
            write(recordText(record, *entry, slot));
        }
    }
    if (unlabeled) writeLine("**** %d UNLABELED LOG MESSAGES SKIPPED \n", int(unlabeled));
}

}  // namespace

void bvhPrintDebugBufferContents(const BVHDebugLog* log, const char* label) {
    if (!log) return write("*** BVH Build Debug Log == nil ***\n");
    const auto first = log->lines[0], second = log->lines[1];
    // A missing log gets a message, one without a failed check gets none. One line number is
    // enough to go on; the other is then printed as -1.
    if (first == BVHDebugLog::noLine && second == BVHDebugLog::noLine) return;
    // The name may fill all 256 bytes without a terminating zero, so its length is bounded.
    const std::string file(log->file, strnlen(log->file, sizeof log->file));
    const auto writeFailure = [&](const std::string& what) {
        writeLine("**** BVH ASSERTION FAILED%s ON FILE %s LINE %d or %d *** \n", what.c_str(),
                  file.c_str(), first, second);
    };
    writeFailure(label ? " FOR \"" + std::string(label) + '"' : "");
    const auto& group = log->place.threadgroup;
    const auto& thread = log->thread;
    writeLine("Dispatch %d, TG {%d, %d, %d}, Thread In TG {%d, %d, %d}, Simd In TG %d\n",
              int(log->place.dispatch), group[0], group[1], group[2], thread[0], thread[1],
              thread[2], log->simdGroup);
    writeContext(*log);
    write("*** Debug Log ***\n");
    writeLine("%d entries (%d nontemporal)\n", int(log->count), int(log->nonTemporalCount));
    writeRecords(*log);
    writeFailure("");
}

}  // namespace Zarn
