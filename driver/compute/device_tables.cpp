/*
 * Gives compute programs the descriptor tables that the whole device shares. The memory of each
 * pool goes into the resource list and its address into a slot of the driver or into the record of
 * the pass. The pools carry a generation number, and the work is repeated only when it differs
 * from the one bound last.
 */
#include "driver/compute/device_tables.h"

#include "driver/compute/compute_context.h"
#include "driver/device/device.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn {
namespace {

/// Slots of the driver's buffers.
enum Slot : std::uint32_t {
    imageStatesSlot = 42,
    pixelBackEndStatesSlot = 43,
    imageExtrasSlot = 46,
    samplerStatesSlot = 47,
    passSlot = 49,
    pipelinesSlot = 50,
    functionTablesSlot = 51,
    accelerationStructuresSlot = 59,
    tensorsSlot = 64,
};

struct PassRecord {
    std::uint64_t indirectCommandBuffers, pipelines;
    std::uint64_t reserved[8];
    std::uint64_t privateData;
};
// Two addresses, eight reserved words and one more address are 11 times 8 bytes, which puts
// `privateData` at offset 80.
static_assert(sizeof(PassRecord) == 88);

/// Of a dispatch whose threads are vertices, when nobody has set one.
constexpr std::array<std::uint32_t, 6> noStageInRegion{};

}  // namespace

void DeviceTables::bind(ZarnComputeCommandRec& record) {
    const auto& common = _context.common;
    auto& pools = *common.device.pools;
    // Read once, before the tables. If the pools change during the work below, the next call sees
    // another number and binds again.
    const auto generation = pools.descriptorGeneration.load();
    if (_generation == generation) return;
    _generation = generation;
    // Besides entering the pool in the resource list, this fills in the addresses that are bound
    // below, so it has to run first.
    const auto use = [&](Mempool& pool, auto& addresses) {
        pool.addToResourceList(addresses.data(), common.storage.apiResourceLists[0], nullptr,
                               common.storage.resourceList);
    };
    use(pools.imageStates, _images);
    use(pools.samplerStates, _samplers);
    use(pools.pipelines, _pipelines);
    use(pools.functionTables, _functionTables);
    use(pools.accelerationStructures, _accelerationStructures);
    use(pools.tensorStates, _tensors);
    use(pools.indirectCommandBuffers, _indirectCommandBuffers);
    // The image pool has three parts with a slot each. Indirect command buffers have no slot here:
    // programs find them through the record of the pass, which names the pipelines a second time.
    const std::pair<Slot, std::uint64_t> bound[] = {
        {imageStatesSlot, _images[0].gpuAddress},
        {pixelBackEndStatesSlot, _images[1].gpuAddress},
        {imageExtrasSlot, _images[2].gpuAddress},
        {samplerStatesSlot, _samplers[0].gpuAddress},
        {pipelinesSlot, _pipelines[0].gpuAddress},
        {functionTablesSlot, _functionTables[0].gpuAddress},
        {accelerationStructuresSlot, _accelerationStructures[0].gpuAddress},
        {tensorsSlot, _tensors[0].gpuAddress},
    };
    for (const auto& [slot, address] : bound) _context.bindings.setAddress(slot, address, nullptr);
    const auto samplers = pools.samplerStates.highWaterMark();
    // A mark of 7 gives 8 entries, but a mark of 0 gives none instead of one.
    record.samplerPool = {_samplers[0].gpuAddress, samplers ? samplers + 1 : 0, generation};

    _context.bindRecord(
        passSlot,
        PassRecord{
            _indirectCommandBuffers[0].gpuAddress, _pipelines[0].gpuAddress, {}, usePrivateData()});
    constexpr auto stageInRegion = ComputeContext::stageInRegionSlot;
    // A region that is already bound stays. Otherwise six zeros are bound, so that the slot does
    // not hold address 0.
    if (_context.bindings.address(stageInRegion) == 0) {
        _context.bindRecord(stageInRegion, noStageInRegion);
    }
}

/// Address of what the runtime tells all programs of the command buffer; 0 when there is nothing.
std::uint64_t DeviceTables::usePrivateData() {
    const auto& common = _context.common;
    const auto* const commandBuffer = common.commandBuffer.commandBuffer;
    auto* const buffer = commandBuffer ? commandBuffer->privateData() : nullptr;
    if (!buffer) return 0;
    // Programs get a bare address, which does not tell that the buffer is in use, so it has to be
    // entered in the list here.
    GantrelResourceListAddResource(common.storage.resourceList, buffer->_res,
                                   resourceUsageDriverPrograms);
    return buffer->gpuAddress() + commandBuffer->privateDataOffset();
}

}  // namespace Zarn
