/// Indices by which programs know resources, when the application names them itself, and the
/// function handles that only pipelines make.
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/function_table.h"
#include "driver/resources/mempool.h"

std::uint64_t ZarnFenworFamilyDevice::resourcePatchingTypeForResourceType(std::uint64_t type) {
    // The type is the index. Types 2 and 3 give 0, the other types up to 9 give 1, and anything
    // from 10 on falls outside the table and gives 0 as well.
    constexpr std::uint8_t patchingTypes[] = {1, 1, 0, 0, 1, 1, 1, 1, 1, 1};
    return type < std::size(patchingTypes) ? patchingTypes[type] : 0;
}

void ZarnFenworFamilyDevice::reserveResourceIndicesForResourceType(std::uint64_t type,
                                                                   const std::uint64_t* indices,
                                                                   std::uint64_t indexCount) {
    // Each kind of resource has its own pool, so the same index can be reserved once for a texture
    // and once for a sampler without the two meeting in one pool.
    auto& pools = *_impl->pools;
    switch (type) {
        case TLQResourceTypeTexture:
            return pools.imageStates.reserve(indices, indexCount);
        case TLQResourceTypeSampler:
            return pools.samplerStates.reserve(indices, indexCount);
        case TLQResourceTypePipeline:
            return pools.pipelines.reserve(indices, indexCount);
        case TLQResourceTypeIndirectCommandBuffer:
            return pools.indirectCommandBuffers.reserve(indices, indexCount);
        // Both kinds of function table share one list of reservations, so their indices come from
        // a common range. They are added to that list and not reserved in a pool.
        case TLQResourceTypeVisibleFunctionTable:
        case TLQResourceTypeIntersectionFunctionTable:
            return _impl->functionTableReservations->add(indices, indexCount);
        case TLQResourceTypeAccelerationStructure:
            return pools.accelerationStructures.reserve(indices, indexCount);
        case TLQResourceTypeTensor:
            return pools.tensorStates.reserve(indices, indexCount);
        // A type without a pool is ignored, and the caller is not told.
        default:
            return;
    }
}

Ref<_TLQFunctionHandle> ZarnFenworFamilyDevice::functionHandleWithFunction(_TLQFunction*,
                                                                           std::uint64_t) {
    // Both arguments are ignored, so callers get null for every function.
    return nullptr;
}
