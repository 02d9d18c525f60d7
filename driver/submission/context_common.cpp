/*
 * Works out how much memory the GPU needs to save an interrupted command, and gathers what a
 * record depends on: small data, resources and timestamp samples. Resources named by encoders pass
 * through eachResource, which hands on the parts they consist of, and the callers enter these in
 * the residency list and the group usage. Both of those belong to the command buffer, whereas
 * fences, barriers, batch counts and the compressed flag are the context's own until merge adds
 * them to another context. Save areas are cut from the same pools that hold arguments, so they
 * need the context's allocator.
 */
#include "driver/submission/context_common.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "driver/common/bits.h"
#include "driver/common/log.h"
#include "driver/device/device.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/resource.h"

namespace Zarn {

// ---- Save areas

namespace {

constexpr std::uint64_t tilingSaveOffset = 640;

}  // namespace

ContextSwitcherGen3::ContextSwitcherGen3(const ZarnGPUCoreConfig& cores) {
    constexpr std::uint64_t line = 128;
    // Clusters count as equally large: a remainder of the division is dropped, and the cluster
    // count must not be 0.
    const std::uint64_t clusters = cores.clusterCount, coresOfCluster = cores.coreCount / clusters;
    // Rounds 96 bytes per core plus 336 up to a multiple of 32. With 10 cores in 2 clusters, 5 *
    // 96 + 367 = 847 becomes 832; the next line rounds that to 896 and gets 2 * 896 + 128 = 1920.
    const auto renderingOfCluster = (coresOfCluster * 96 + 367) / 32 * 32;
    rendering = roundUp(renderingOfCluster, line) * clusters + line;
    // Of the 2431, 127 serve to round up and 2304 are added once for the whole GPU. The same 10
    // cores need (5 * 3584 + 1664) * 2 = 39168, which makes 41472 with the 2304, already a
    // multiple of 128.
    compute = ((coresOfCluster * 3584 + 1664) * clusters + 2431) / line * line;
    tiling = std::uint64_t(cores.tilingSaveBlocks) * 256 + 320 + tilingSaveOffset;
}

void ContextSwitcherGen3::setupComputeCommand(ZarnComputeCommandRec& body,
                                              DataBufferAllocator& buffers) const {
    body.contextSwitchArea = buffers.allocateSaveArea(poolArguments, compute, 128);
}

void ContextSwitcherGen3::setupRenderCommand(ZarnRenderCommandRec& body,
                                             DataBufferAllocator& buffers) const {
    const auto area = buffers.allocateSaveArea(poolArguments, tiling, 32);
    // Both entries share one allocation: the second has its first 640 bytes, the first has what
    // follows. As 640 is a multiple of 32, both keep the alignment that was asked for.
    body.tiling.contextSwitchAreas[0] = area + tilingSaveOffset;
    body.tiling.contextSwitchAreas[1] = area;
    body.rendering.common.contextSwitchArea =
        buffers.allocateSaveArea(poolFragmentArguments, rendering, 128);
}

void ContextSwitcherGen3::setupFastRenderCommand(ZarnFastRenderCommandRec& body,
                                                 DataBufferAllocator& buffers) const {
    body.common.contextSwitchArea = buffers.allocateSaveArea(poolFragmentArguments, rendering, 128);
}

// ---- The context

ContextCommon::ContextCommon(Device& device, CommandBuffer& commandBuffer,
                             GantrelTellanCommandBufferStorage& storage,
                             const DataBufferConfigurations& configurations, std::uint32_t coreMode)
    : device(device),
      commandBuffer(commandBuffer),
      storage(storage),
      buffers(configurations, storage, coreMode),
      contextSwitcher(device.coreConfiguration),
      record(*this) {}

bool ContextCommon::hasOrder() const {
    return fences.waits[0].count() + fences.updates[0].count() != 0 || barriers.backFacing.any() ||
           barriers.frontFacing.any() || barriers.immediateBackFacing.any() ||
           barriers.immediateFrontFacing.any();
}

bool ContextCommon::userDrawTokenIndex(std::uint32_t* minimum, std::uint32_t* maximum) {
    if (!minimum || !maximum) {
        logLine({"zarna_context_template", 206, "userDrawTokenIndex"},
                "Invalid parameters! (tokenIndexMin = 0x%p, tokenIndexMax = 0x%p)",
                static_cast<void*>(minimum), static_cast<void*>(maximum));
        return false;
    }
    // If batches went from 5 to 8 during the command, the answer is 5 and 7. The exchange then
    // moves the start to the end, so asking again gives false until another command has added
    // batches.
    if (_firstTold >= _endTold) return false;
    *minimum = std::exchange(_firstTold, _endTold);
    *maximum = _endTold - 1;
    return true;
}

void ContextCommon::merge(const ContextCommon& other) {
    fences.merge(other.fences);
    barriers.merge(other.barriers);
    commandBuffer.groupUsage->merge(*other.commandBuffer.groupUsage);
    batches += other.batches;
    writesCompressed |= other.writesCompressed;
    // Both share one record, so memory missing in either must keep it from running.
    if (other.buffers.isLost()) buffers.lose();
}

// ---- Small data

DataBufferSpan ContextCommon::allocateDataBuffer(eZarnDataBufferPools pool, std::uint64_t size) {
    // Start and size are both rounded: 300 bytes take 512 when bounds are checked and 304 when
    // they are not.
    const std::size_t alignment =
        processOptions().bounds.get<ShaderBufferBounds::Checked>() ? 256 : 16;
    return buffers.allocate(pool, alignUp(size, alignment), alignment);
}

GantrelTellanResource* ContextCommon::resourceOf(eZarnDataBufferPools pool) const {
    return storage.blocks[pool].resource;
}

// ---- Resources

/// Writes to compressed textures are told to the kernel.
template <class Visitor>
void ContextCommon::eachResource(GantrelTellanResource& resource, std::uint32_t usage,
                                 Visitor&& add) {
    const auto kind = resource._res.lengthWord.get<GantrelResourceLength::Kind>();
    if (kind != GantrelResourceKindTexture) return add(resource);

    const auto& texture = *static_cast<ZarnFenworFamilyTexture&>(resource).impl();
    // The flag is only set here, not cleared, so one such texture marks the record. From
    // useResourceCommon it is groupUsage that gets tested, not the usage for the residency list.
    if (usage & resourceUsageShaderWrites && texture.compressedLevelCount() != 0) {
        writesCompressed = true;
    }
    resource.enumResources([&](GantrelTellanResource& needed) { add(needed); });
}

void ContextCommon::useResourceCommon(GantrelTellanResource& resource, std::uint32_t usage,
                                      std::uint32_t groupUsage) {
    eachResource(resource, groupUsage, [&](GantrelTellanResource& needed) {
        keep(&needed);
        commandBuffer.groupUsage->setAndBindResource(needed._res, groupUsage);
        GantrelResourceListAddResource(storage.resourceList, needed._res, usage);
    });
}

// The slot learns of the resource itself first, then its parts are bound under the same type and
// slot. Unlike useResourceCommon this does not call keep, so the lifetime is up to the caller.
void ContextCommon::useBoundResource(GantrelTellanResource& resource, ResourceGroupBindingType type,
                                     std::uint32_t slot, std::uint32_t usage) {
    commandBuffer.groupUsage->setResource(&resource._res, type, slot);
    eachResource(resource, usage, [&](GantrelTellanResource& needed) {
        commandBuffer.groupUsage->bindResource(needed._res, type, slot, usage);
        GantrelResourceListAddResource(storage.resourceList, needed._res, usage);
    });
}

void ContextCommon::bindTrackedProxyResource(std::uint32_t usage) {
    constexpr std::size_t any = 16;
    // This pool gets its block on demand, so without the reservation there might be no resource to
    // name. The position is not advanced, as nobody writes to these bytes.
    buffers.reserve(poolProxyResource, any);
    GantrelResourceListAddResource(storage.resourceList, resourceOf(poolProxyResource)->_res,
                                   usage);
}

void ContextCommon::useDriverMemory(GantrelTellanResource& resource) {
    GantrelResourceListAddResource(storage.resourceList, resource._res,
                                   resourceUsageDriverPrograms);
}

std::uint64_t ContextCommon::usePrivateData() {
    const auto* const classic = commandBuffer.commandBuffer;
    auto* const buffer = classic ? classic->privateData() : nullptr;
    if (!buffer) return 0;
    storage.apiResources.add(buffer);  // the command buffer may get another one
    useDriverMemory(*buffer);
    return buffer->gpuAddress() + classic->privateDataOffset();
}

void ContextCommon::useHeap(_TLQAllocation& heap, std::uint32_t usage) {
    keep(&heap);
    heap.enumResources([&](GantrelTellanResource& resource) {
        GantrelResourceListAddResource(storage.resourceList, resource._res, usage);
    });
}

void ContextCommon::encodeTimestampLists(const TimestampList* const (&lists)[4]) {
    TimestampBlock block{};
    std::vector<TimestampSample> samples;
    for (std::size_t i = 0; i < std::size(lists); ++i) {
        if (!lists[i]) continue;
        // The samples of the lists follow one another without gaps, and these counts tell them
        // apart. Lists of 2, none, 1 and none give the counts 2, 0, 1, 0 and three samples.
        block.counts[i] = std::uint32_t(lists[i]->size());
        for (const auto& entry : *lists[i]) {
            GantrelResourceListAddResource(storage.resourceList, entry.resource->_res,
                                           resourceUsageTimestamps);
            samples.push_back({entry.resource->resourceID(), entry.index});
        }
    }
    const auto bytes = samples.size() * sizeof(TimestampSample);
    // One allocation for both, because the samples have to lie directly behind the counts. Without
    // samples it holds the counts alone.
    const auto room = allocateSideband(storage, std::uint32_t(sizeof block + bytes));
    std::memcpy(room.cpu, &block, sizeof block);
    std::copy_n(reinterpret_cast<const std::uint8_t*>(samples.data()), bytes,
                room.cpu + sizeof block);
    record.header().timestampBlockSize = std::uint32_t(sizeof block + bytes);
    record.header().timestampBlockOffset = room.offset;
}

}  // namespace Zarn
