#include "driver/submission/context_common.h"

#include <algorithm>
#include <cstring>

#include "driver/common/bits.h"
#include "driver/common/log.h"
#include "driver/device/compiler_setup.h"
#include "driver/device/device.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/resource.h"

namespace Zarn {

// ---- Save areas

namespace {

constexpr std::uint64_t tilingSaveOffset = 640;

}  // namespace

ContextSwitcherGen3::ContextSwitcherGen3(const ZarnGPUCoreConfig& cores) {
    constexpr std::uint64_t line = 128;
    const std::uint64_t clusters = cores.clusterCount, coresOfCluster = cores.coreCount / clusters;
    const auto renderingOfCluster = (coresOfCluster * 96 + 367) / 32 * 32;
    rendering = roundUp(renderingOfCluster, line) * clusters + line;
    compute = ((coresOfCluster * 3584 + 1664) * clusters + 2431) / line * line;
    tiling = std::uint64_t(cores.tilingSaveBlocks) * 256 + 320 + tilingSaveOffset;
}

void ContextSwitcherGen3::setupComputeCommand(ZarnComputeCommandRec& body,
                                              DataBufferAllocator& buffers) const {
    body.contextSwitchArea = buffers.allocate(poolArguments, compute, 128).gpu;
}

void ContextSwitcherGen3::setupRenderCommand(ZarnRenderCommandRec& body,
                                             DataBufferAllocator& buffers) const {
    const auto area = buffers.allocate(poolArguments, tiling, 32).gpu;
    body.tiling.contextSwitchAreas[0] = area + tilingSaveOffset;
    body.tiling.contextSwitchAreas[1] = area;
    body.rendering.common.contextSwitchArea =
        buffers.allocate(poolFragmentArguments, rendering, 128).gpu;
}

void ContextSwitcherGen3::setupFastRenderCommand(ZarnFastRenderCommandRec& body,
                                                 DataBufferAllocator& buffers) const {
    body.common.contextSwitchArea = buffers.allocate(poolFragmentArguments, rendering, 128).gpu;
}

// ---- Records

ContextCommon::ContextCommon(Device& device, CommandBuffer& commandBuffer,
                             GantrelTellanCommandBufferStorage& storage,
                             const DataBufferConfigurations& configurations, std::uint32_t coreMode)
    : device(device),
      commandBuffer(commandBuffer),
      storage(storage),
      buffers(configurations, storage, coreMode),
      contextSwitcher(device.coreConfiguration) {}

std::uint8_t* ContextCommon::start() const { return storage.kernelCommandPosition - _size; }

ZarnStreamHardwareCommandRec& ContextCommon::record() const {
    return *reinterpret_cast<ZarnStreamHardwareCommandRec*>(start() + sizeof(KernelCommandHeader));
}

std::uint8_t* ContextCommon::newCommand(CommandType type, std::size_t bodySize) {
    const auto size = encoderRecordFront + bodySize;
    GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(&storage, size);
    auto* const place = storage.kernelCommandPosition;
    GantrelTellanCommandBufferStorageBeginSegment(&storage, place);
    const KernelCommandHeader header{KernelCommand::encoder, std::uint32_t(size)};
    std::memcpy(place, &header, sizeof header);
    storage.kernelCommandPosition += size;
    _size = size;

    auto& record = this->record();
    record.type = type;
    record.bodySize = std::uint32_t(bodySize);
    // The pieces of a parallel render pass are not the first thing that their command buffer does.
    // In version 4, where command buffers can be joined, every record counts as the first.
    const auto* const classic = commandBuffer.commandBuffer;
    if (!classic || (commandBuffer.firstCommand && !classic->ownedByParallelEncoder())) {
        commandBuffer.firstCommand = false;
        record.flags = ZarnStreamHardwareCommandRec::firstCommand;
    }
    writesCompressed = false;
    compressionModes = 0;
    buffers.beginCommand();
    GantrelResourceListAddResource(storage.resourceList,
                                   device.compiler->utilityPrograms.resource->_res,
                                   resourceUsageDriverPrograms);
    return place + encoderRecordFront;
}

void ContextCommon::appendResourceGroups(const ResourceGroupUsage::Summary& groups) {
    std::vector<std::uint16_t> identifiers;
    groups.groups.eachFromHighest([&](std::uint8_t group) { identifiers.push_back(group); });
    const auto groupBytes = identifiers.size() * sizeof identifiers[0];
    const auto rangeBytes = groups.ranges.size() * sizeof(WriteRange);
    const auto appended = roundUp(sizeof(ResourceGroupTail) + groupBytes + rangeBytes, 8);

    GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(&storage, appended);
    auto* place = storage.kernelCommandPosition;
    const ResourceGroupTail tail{std::uint32_t(identifiers.size()),
                                 std::uint32_t(groups.ranges.size()),
                                 groups.passiveWrites,
                                 {}};
    std::memcpy(place, &tail, sizeof tail);
    std::copy_n(reinterpret_cast<const std::uint8_t*>(identifiers.data()), groupBytes,
                place + sizeof tail);
    std::copy_n(reinterpret_cast<const std::uint8_t*>(groups.ranges.data()), rangeBytes,
                place + sizeof tail + groupBytes);
    storage.kernelCommandPosition += appended;
    _size += appended;
    record().groupListBytes = std::uint32_t(groupBytes + rangeBytes);
    const auto size = std::uint32_t(_size);
    std::memcpy(start() + offsetof(KernelCommandHeader, size), &size, sizeof size);
}

bool ContextCommon::hasOrder() const {
    return fences.waits[0].count() + fences.updates[0].count() != 0 || barriers.backFacing.any() ||
           barriers.frontFacing.any() || barriers.immediateBackFacing.any() ||
           barriers.immediateFrontFacing.any();
}

bool ContextCommon::endCommand(const std::string& label, bool isLast) {
    FenceList later[2];
    if (!isLast) std::swap(later, fences.updates);
    encodeFences(storage, fences, record());
    if (!isLast) std::swap(later, fences.updates);
    barriers.encode(record());
    if (const auto groups = commandBuffer.groupUsage->getUsedResourceGroupsAndWriteRanges();
        groups.any()) {
        appendResourceGroups(groups);
    }
    commandBuffer.groupUsage->reset();
    auto& text = record().label;
    std::copy_n(label.c_str(), std::min(label.size(), sizeof text - 1), text);
    buffers.endCommand();
    const bool complete = !buffers.isLost() && !storage.resourceList->refused();
    if (!complete) {
        record().skip = 1;
        logText("Zarn: Dropped a command: the GPU cannot reach all of its resources\n");
    }
    GantrelTellanCommandBufferStorageEndSegment(&storage);
    _size = 0;
    return complete;
}

// ---- Small data

DataBufferSpan ContextCommon::allocateDataBuffer(eZarnDataBufferPools pool, std::uint64_t size) {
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
    if (usage & resourceUsageShaderWrites && texture.compressedLevelCount() != 0) {
        using Settings = ZarnTextureCompressionSettings;
        writesCompressed = true;
        compressionModes |=
            std::uint8_t(texture.params.compression.get<Settings::WriteAccessPattern>());
    }
    resource.enumResources([&](GantrelTellanResource& needed) { add(needed); });
}

void ContextCommon::useResourceCommon(GantrelTellanResource& resource, std::uint32_t usage,
                                      std::uint32_t groupUsage) {
    eachResource(resource, groupUsage, [&](GantrelTellanResource& needed) {
        TLQResourceListAddResource(storage.apiResourceLists[0], &needed);
        commandBuffer.groupUsage->setAndBindResource(needed._res, groupUsage);
        GantrelResourceListAddResource(storage.resourceList, needed._res, usage);
    });
}

void ContextCommon::useBoundResource(GantrelTellanResource& resource, ResourceGroupBindingType type,
                                     std::uint32_t slot, std::uint32_t usage) {
    eachResource(resource, usage, [&](GantrelTellanResource& needed) {
        commandBuffer.groupUsage->bindResource(needed._res, type, slot, usage);
        GantrelResourceListAddResource(storage.resourceList, needed._res, usage);
    });
}

void ContextCommon::useHeap(_TLQAllocation& heap, std::uint32_t usage) {
    TLQResourceListAddResource(storage.apiResourceLists[0], &heap);
    heap.enumResources([&](GantrelTellanResource& resource) {
        GantrelResourceListAddResource(storage.resourceList, resource._res, usage);
    });
}

void ContextCommon::encodeTimestampLists(const TimestampList* const (&lists)[4]) {
    TimestampBlock block{};
    std::vector<TimestampSample> samples;
    for (std::size_t i = 0; i < std::size(lists); ++i) {
        if (!lists[i]) continue;
        block.counts[i] = std::uint32_t(lists[i]->size());
        for (const auto& entry : *lists[i]) {
            TLQResourceListAddResource(storage.apiResourceLists[0], entry.sampleBuffer);
            GantrelResourceListAddResource(storage.resourceList, entry.resource->_res,
                                           resourceUsageTimestamps);
            samples.push_back({entry.resource->resourceID(), entry.index});
        }
    }
    const auto bytes = samples.size() * sizeof(TimestampSample);
    const auto room = allocateSideband(storage, std::uint32_t(sizeof block + bytes));
    std::memcpy(room.cpu, &block, sizeof block);
    std::copy_n(reinterpret_cast<const std::uint8_t*>(samples.data()), bytes,
                room.cpu + sizeof block);
    record().timestampBlockSize = std::uint32_t(sizeof block + bytes);
    record().timestampBlockOffset = room.offset;
}

}  // namespace Zarn
