#include "platform/gantrel/command_storage.h"

#include <algorithm>

#include "platform/gantrel/resource.h"
#include "platform/runtime/log.h"
#include "platform/tellan/tlq_error.h"

using Storage = GantrelTellanCommandBufferStorage;

namespace {

constexpr std::size_t firstKernelCommandSize = 16384, firstSidebandSize = 4096;

/// Room for `needed` more bytes behind the position, and the whole buffer at least doubled: whoever
/// asks again does so rarely.
void grow(std::vector<std::uint8_t>& bytes, std::size_t used, std::size_t needed,
          std::size_t first) {
    bytes.resize(std::max({first, 2 * bytes.size(), used + needed}));
}

}  // namespace

Storage::GantrelTellanCommandBufferStorage(GantrelTellanResourcePool* const* devicePools,
                                           bool retainedReferences) {
    if (devicePools) std::copy_n(devicePools, Zarn::dataBufferPoolCount, pools);
    if (retainedReferences) apiResourceLists[0] = &apiResources;
}

/// The blocks go back to their pools. Of the last one of a pool, only the part before the position
/// was written, unless an encoder was never ended.
Storage::~GantrelTellanCommandBufferStorage() {
    for (auto& used : usedBlocks) {
        const auto* const last = std::find_if(
            std::begin(blocks), std::end(blocks),
            [&](const Block& candidate) { return candidate.resource == used.resource.get(); });
        const bool isWhole = segmentOpen || last == std::end(blocks);
        used.pool->giveBack(std::move(used.resource),
                            isWhole ? ~0ull : last->position - last->cpuBase);
    }
}

platform::gpu::Submission Storage::submission(const GantrelCommandQueueCommandBufferArgs& args) {
    platform::gpu::Submission submission;
    submission.commands = {kernelCommands.data(),
                           std::size_t(kernelCommandPosition - kernelCommands.data())};
    submission.sideband = sidebandBytes;
    submission.segmentOpen = segmentOpen;
    submission.arguments = args;
    for (const auto& segment : segments) {
        submission.segments.push_back({segment.start, segment.size, segment.sidebandOffset,
                                       segment.resources.entries(), segment.scissorEnd,
                                       segment.depthBiasEnd});
    }
    for (const auto& set : residencySets) {
        submission.residencySets.push_back(set->residencyInfo().resourceID);
    }
    ++_submissions;
    return submission;
}

void GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(Storage* storage,
                                                              std::uint64_t bytes) {
    auto& commands = storage->kernelCommands;
    const auto used = storage->kernelCommandPosition
                          ? std::size_t(storage->kernelCommandPosition - commands.data())
                          : 0;
    if (commands.size() - used < bytes) grow(commands, used, bytes, firstKernelCommandSize);
    storage->kernelCommandPosition = commands.data() + used;
    storage->kernelCommandEnd = commands.data() + commands.size();
}

void GantrelTellanCommandBufferStorageBeginSegment(Storage* storage, void* record) {
    if (storage->segmentOpen) {
        TLQReportFailure(0, __func__, "The record of the encoder before is still open");
    }
    storage->segmentOpen = true;
    storage->resourceList->clear();
    storage->sideband.copyOffset = 0;
    ++storage->encoderCount;
    storage->segments.push_back(
        {std::size_t(static_cast<std::uint8_t*>(record) - storage->kernelCommands.data()),
         0,
         0,
         {}});
}

void GantrelTellanCommandBufferStorageEndSegment(Storage* storage) {
    if (!storage->segmentOpen) {
        return TLQReportFailure(0, __func__, "There is no open record");
    }
    storage->segmentOpen = false;
    auto& segment = storage->segments.back();
    segment.size = storage->kernelCommandPosition - storage->kernelCommands.data() - segment.start;
    segment.sidebandOffset = storage->sideband.copyOffset;
    segment.resources = *storage->resourceList;
    segment.scissorEnd = storage->blocks[Zarn::poolScissors].gpuPosition();
    segment.depthBiasEnd = storage->blocks[Zarn::poolDepthBias].gpuPosition();
}

void GantrelTellanCommandBufferStorageBeginKernelCommands(Storage* storage, void*) {
    if (storage->segmentOpen) {
        TLQReportFailure(0, __func__, "A kernel command inside the open record of an encoder");
    }
}

void GantrelTellanCommandBufferStorageEndKernelCommands(Storage* storage, void* end) {
    storage->kernelCommandPosition = static_cast<std::uint8_t*>(end);
}

void GantrelTellanCommandBufferStorageAllocResourceAtIndex(Storage* storage, std::uint32_t pool) {
    auto* const source = storage->pools[pool];
    auto resource = source ? source->takeBlock() : nullptr;
    if (!resource) platform::fatal("No memory for a data buffer\n");
    auto* const cpu = resource->_res.virtualAddress;
    storage->blocks[pool] = {resource->_res.baseAddress, cpu, cpu + resource->resourceSize(), cpu,
                             resource.get()};
    storage->usedBlocks.push_back({source, std::move(resource)});
}

void GantrelTellanCommandBufferStorageAllocSidebandBuffer(Storage* storage, std::uint32_t bytes,
                                                          std::uint32_t alignment,
                                                          Storage::Sideband* state) {
    GantrelTellanCommandBufferStorageGrowSidebandBuffer(storage, bytes + alignment, state->position,
                                                        state);
}

void GantrelTellanCommandBufferStorageGrowSidebandBuffer(Storage* storage, std::uint32_t shortfall,
                                                         std::uint8_t* position,
                                                         Storage::Sideband* state) {
    auto& bytes = storage->sidebandBytes;
    const auto used = position ? std::size_t(position - bytes.data()) : 0;
    grow(bytes, bytes.size(), shortfall, firstSidebandSize);
    state->base = bytes.data();
    state->position = bytes.data() + used;
    state->end = bytes.data() + bytes.size();
}

// --- Residency sets of a run of command buffers ------------------------------------------------

struct GantrelTellanResidencySetList {
    std::vector<Ref<GantrelTellanResidencySet>> sets;
};

GantrelTellanResidencySetList* GantrelTellanResidencySetListCreate(Storage* storage) {
    return new GantrelTellanResidencySetList{storage->residencySets};
}

void GantrelTellanResidencySetListDestroy(GantrelTellanResidencySetList* list) { delete list; }

bool GantrelTellanCommandBufferStorageMergeResidencySetList(GantrelTellanResidencySetList* list,
                                                            Storage* storage) {
    for (const auto& set : storage->residencySets) {
        if (std::find(list->sets.begin(), list->sets.end(), set) == list->sets.end()) {
            list->sets.push_back(set);
        }
    }
    return true;
}

void GantrelTellanCommandBufferStorageFinalizeResidencySetList(
    Storage* storage, GantrelTellanResidencySetList* list) {
    storage->residencySets = list->sets;
}
