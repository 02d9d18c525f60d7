/*
 * Makes the device's arrays resident for a record and answers their addresses, but only when
 * something changed. The generation that was last seen decides: while it equals that of the pools,
 * the record already knows the arrays and at most the samplers are told again. `forget` clears it,
 * so the next `use` gathers everything.
 */
#include "driver/submission/device_tables.h"

#include "driver/device/device.h"
#include "driver/submission/context_common.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn {

std::optional<DeviceTables::Addresses> DeviceTables::use(ContextCommon& context,
                                                         SamplerPool& samplers) {
    context.record.useIndirectPrograms();
    auto& pools = *context.device.pools;
    // Both generations are read before the arrays. If one moves on in between, the older number is
    // remembered and the next call gathers again; read afterwards, the change would be missed.
    const auto generation = pools.descriptorGeneration.load();
    const auto samplerGeneration = pools.samplerGeneration.load();
    const auto tellOfSamplers = [&] {
        _samplerGeneration = samplerGeneration;
        const auto highest = pools.samplerStates.highWaterMark();
        // A count, not an index: a highest mark of 7 gives 8, and a mark of 0 gives 0.
        samplers = {_samplers[0].gpuAddress, highest ? highest + 1 : 0, samplerGeneration};
    };
    if (_generation == generation) {
        // New samplers alone leave the addresses as they were, so the caller still gets none and
        // has nothing to tell its programs.
        if (_samplerGeneration != samplerGeneration) tellOfSamplers();
        return std::nullopt;
    }
    _generation = generation;
    // Pools let go of arrays that they replace: each command buffer keeps those that it uses.
    const auto use = [&](Mempool& pool, auto& addresses) {
        pool.addToResourceList(addresses.data(), &context.storage.apiResources, nullptr,
                               context.storage.resourceList);
    };
    use(pools.imageStates, _images);
    use(pools.samplerStates, _samplers);
    use(pools.pipelines, _pipelines);
    use(pools.functionTables, _functionTables);
    use(pools.accelerationStructures, _accelerationStructures);
    use(pools.tensorStates, _tensors);
    use(pools.indirectCommandBuffers, _indirectCommandBuffers);
    tellOfSamplers();
    return Addresses{.imageStates = _images[0].gpuAddress,
                     .pixelBackEndStates = _images[1].gpuAddress,
                     .imageExtras = _images[2].gpuAddress,
                     .samplerStates = _samplers[0].gpuAddress,
                     .pipelines = _pipelines[0].gpuAddress,
                     .functionTables = _functionTables[0].gpuAddress,
                     .accelerationStructures = _accelerationStructures[0].gpuAddress,
                     .tensorStates = _tensors[0].gpuAddress,
                     .indirectCommandBuffers = _indirectCommandBuffers[0].gpuAddress};
}

std::uint64_t usePrivateData(ContextCommon& context) {
    // Null in version 4, which therefore answers 0 here.
    const auto* const commandBuffer = context.commandBuffer.commandBuffer;
    auto* const buffer = commandBuffer ? commandBuffer->privateData() : nullptr;
    if (!buffer) return 0;
    context.useDriverMemory(*buffer);
    return buffer->gpuAddress() + commandBuffer->privateDataOffset();
}

}  // namespace Zarn
