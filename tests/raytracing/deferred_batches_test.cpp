/*
 * Checks the sorting of deferred commands into batches against a simple model of which commands
 * depend on each other. Random commands go both to DeferredBatches and, as plain ranges of bytes,
 * to a list. Afterwards each pair in the list that must keep its order has to lie in different
 * batches, the earlier one first.
 */
#include "driver/raytracing/deferred_batches.h"

#include <gtest/gtest.h>

#include <random>

#include "tests/device/new_device.h"

namespace Zarn {
namespace {

struct Range {
    std::uint64_t start, end;
    // The end is not part of a range, so 0 to 504 and 504 to 1000 do not meet.
    bool meets(const Range& other) const { return start < other.end && other.start < end; }
};

struct Command {
    std::vector<Range> reads, writes;
    bool isolated;

    // Two commands that only read the same bytes are free to run together. An isolated command
    // shares its batch with nothing, whichever of the two it is.
    bool mustWaitFor(const Command& earlier) const {
        const auto meet = [](const std::vector<Range>& some, const std::vector<Range>& others) {
            return std::any_of(some.begin(), some.end(), [&](const Range& range) {
                return std::any_of(others.begin(), others.end(),
                                   [&](const Range& other) { return range.meets(other); });
            });
        };
        return isolated || earlier.isolated || meet(reads, earlier.writes) ||
               meet(writes, earlier.reads) || meet(writes, earlier.writes);
    }
};

TEST(DeferredBatches, WhatMeetsKeepsItsOrder) {
    const auto device = newDevice();
    std::vector<Ref<GantrelTellanBuffer>> buffers;
    std::vector<Ref<GantrelTellanAccelerationStructure>> structures;
    for (std::uint64_t i = 0; i < 12; ++i) {
        if (i % 2 == 0) buffers.push_back(device->newBufferWithLength(1000, 0));
        // Every other one lies in the end of its neighbour.
        structures.push_back(
            device->newAccelerationStructureWithBuffer(buffers.back().get(), i % 2 * 504));
    }
    const auto bytesOf = [](const BufferRange& range) {
        const auto start = range.buffer + range.offset;
        return Range{start, start + range.size};
    };

    // The fixed seed gives the same commands on each run, so a failure can be repeated.
    std::mt19937 random(1);
    std::size_t together = 0;
    for (int round = 0; round < 200; ++round) {
        DeferredBatches batches;
        std::vector<Command> commands;
        for (std::uint64_t number = 0; number < 20; ++number) {
            // Types 3 and 4 have no name and act like a copy, with both a source and a
            // destination.
            enum { build, writeCompactedSize, copy, others = 5 };
            const auto type = random() % others;
            const auto pick = [&] { return structures[random() % structures.size()].get(); };
            DeferredCommand command;
            if (type != build) command.source = pick();
            if (type != writeCompactedSize) command.destination = pick();
            if (type == build || type == writeCompactedSize) {
                // The offset is at most 899 and the size at most 100, so the range ends within the
                // 1000 bytes of its buffer.
                const std::uint64_t offset = random() % 900;
                command.range = {buffers[random() % buffers.size()]->gpuAddress(), offset,
                                 1 + random() % 100};
            }
            command.isolated = random() % 10 == 0;
            // The number serves as a label here, by which the command is found again in the
            // batches taken.
            batches.getBatchForCommand(command).compactedSizes.push_back(number);

            auto& plain = commands.emplace_back();
            plain.isolated = command.isolated;
            if (command.source) plain.reads.push_back(bytesOf(BufferRange::of(*command.source)));
            if (command.destination) {
                plain.writes.push_back(bytesOf(BufferRange::of(*command.destination)));
            }
            if (command.range.size) plain.writes.push_back(bytesOf(command.range));
        }
        std::vector<std::size_t> places(commands.size());
        const auto taken = batches.take();
        for (std::size_t batch = 0; batch < taken.size(); ++batch) {
            for (const auto number : taken[batch].compactedSizes) places[number] = batch;
            // Counts the commands beyond the first in each batch. No batch is empty, since each
            // got a number as soon as it was handed out; otherwise the subtraction would wrap.
            together += taken[batch].compactedSizes.size() - 1;
        }
        for (std::size_t later = 0; later < commands.size(); ++later) {
            for (std::size_t earlier = 0; earlier < later; ++earlier) {
                if (commands[later].mustWaitFor(commands[earlier])) {
                    // The same batch is not enough, since its commands have no order among
                    // themselves.
                    ASSERT_LT(places[earlier], places[later]);
                }
            }
        }
    }
    // One batch per command would pass the checks above. Of the 4000 commands, over 1000 have to
    // join another.
    EXPECT_GT(together, 1000u);
}

}  // namespace
}  // namespace Zarn
