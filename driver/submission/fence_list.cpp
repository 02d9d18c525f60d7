/*
 * Gathers fence indices as bits and writes them beside a record when it ends. `encodeFences`
 * counts the four lists, copies them one behind another into the sideband buffer, notes the place
 * in the record and leaves the lists empty. The count of a list must equal its set bits, because
 * the room for the copy is taken from it.
 */
#include "driver/submission/fence_list.h"

#include <bit>
#include <cstring>
#include <vector>

#include "driver/common/bits.h"
#include "driver/common/log.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn {

FenceList::Group& FenceList::groupAt(std::size_t number) {
    // Groups that are skipped stay null, and the other methods pass over them.
    if (number >= _groups.size()) _groups.resize(number + 1);
    auto& group = _groups[number];
    if (!group) group = std::make_unique<Group>();
    return *group;
}

void FenceList::insertFence(std::uint16_t index) {
    // Index 1100 lies in group 1, where it is number 76: word 1, bit 12.
    auto& word = groupAt(index / groupSize)[index % groupSize / 64];
    const auto bit = std::uint64_t(1) << index % 64;
    // Looks at the bit before it is set, so a fence inserted twice counts once.
    _count += !(word & bit);
    word |= bit;
}

void FenceList::merge(const FenceList& other) {
    for (std::size_t number = 0; number < other._groups.size(); ++number) {
        if (!other._groups[number]) continue;
        auto& group = groupAt(number);
        for (std::size_t i = 0; i < group.size(); ++i) {
            // Only the bits that are new here, so fences in both lists are not counted again.
            const auto added = (*other._groups[number])[i] & ~group[i];
            group[i] |= added;
            _count += std::uint32_t(std::popcount(added));
        }
    }
}

std::uint16_t* FenceList::copyFences(std::uint16_t* destination) const {
    for (std::size_t number = 0; number < _groups.size(); ++number) {
        if (!_groups[number]) continue;
        for (std::size_t i = 0; i < _groups[number]->size(); ++i) {
            // `rest & (rest - 1)` clears the lowest bit, the one just written. Group 1, word 1,
            // bit 12 gives 1024 + 64 + 12 = 1100 again. The destination needs room for `count()`
            // indices.
            for (auto rest = (*_groups[number])[i]; rest; rest &= rest - 1) {
                *destination++ =
                    std::uint16_t(number * groupSize + i * 64 + unsigned(std::countr_zero(rest)));
            }
        }
    }
    return destination;
}

void FenceList::clear() {
    if (_count == 0) return;
    for (auto& group : _groups) {
        // The groups stay allocated for the next record.
        if (group) group->fill(0);
    }
    _count = 0;
}

SidebandSpan allocateSideband(GantrelTellanCommandBufferStorage& storage, std::uint32_t size,
                              std::uint32_t alignment) {
    auto& sideband = storage.sideband;
    // Includes the most that alignment can waste, so the rounding below cannot pass the end.
    const auto needed = std::uint64_t(size) + alignment - 1;
    if (!sideband.base) {
        GantrelTellanCommandBufferStorageAllocSidebandBuffer(&storage, std::uint32_t(needed),
                                                             alignment, &sideband);
    }
    const auto room = [&] { return std::uint64_t(sideband.end - sideband.position); };
    if (room() < needed) {
        GantrelTellanCommandBufferStorageGrowSidebandBuffer(
            &storage, std::uint32_t(needed - room()), sideband.position, &sideband);
    }
    if (room() < needed) {
        logLine({"zarna_sideband_buffer", 69, "allocate"},
                "Unable to allocate space required in sideband buffer");
        std::abort();
    }
    // Aligned from the base, not by address. At position 13 with alignment 8, 16 bytes go to
    // offset 16 and the next position is 32.
    const auto offset = roundUp(std::uint64_t(sideband.position - sideband.base), alignment);
    sideband.position = sideband.base + offset + size;
    return {sideband.base + offset, std::uint32_t(offset)};
}

bool encodeFences(GantrelTellanCommandBufferStorage& storage, RecordFences& fences,
                  ZarnStreamHardwareCommandRec& record) {
    if (record.type == CommandType::fastRender) {
        for (auto* const halves : {fences.waits, fences.updates}) {
            // Such a record has all its fences on side 1. A fence that was on both sides is then
            // written once.
            halves[1].merge(halves[0]);
            halves[0].clear();
        }
    }
    FenceList* const lists[] = {&fences.waits[0], &fences.waits[1], &fences.updates[0],
                                &fences.updates[1]};
    std::uint32_t total = 0;
    for (const auto* list : lists) total += list->count();
    if (total == 0) {
        record.fenceBlockSize = record.fenceBlockOffset = 0;
        return false;
    }

    FenceBlock block;
    std::vector<std::uint16_t> indices(total);
    auto* end = indices.data();
    std::uint32_t* const counts[] = {&block.waits[0], &block.waits[1], &block.updates[0],
                                     &block.updates[1]};
    for (std::size_t i = 0; i < std::size(lists); ++i) {
        *counts[i] = lists[i]->count();
        // Waits come before updates and side 0 before side 1, with no gaps; the counts in the
        // block tell where each list ends.
        end = lists[i]->copyFences(end);
        lists[i]->clear();
    }
    const auto bytes = total * std::uint32_t(sizeof(std::uint16_t));
    // The block size covers the padding: three fences take 6 bytes and count as 8.
    const auto size = std::uint32_t(sizeof block) + roundUp(bytes, 8);
    const auto room = allocateSideband(storage, size);
    std::memcpy(room.cpu, &block, sizeof block);
    std::memcpy(room.cpu + sizeof block, indices.data(), bytes);
    record.fenceBlockSize = size;
    record.fenceBlockOffset = room.offset;
    return true;
}

}  // namespace Zarn
