/// Buffers, heaps, residency sets and resource groups as an application asks the device for them.
/// What a factory hands out keeps the device alive.
#include <algorithm>
#include <cstdint>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/buffer.h"
#include "driver/resources/residency_set.h"
#include "driver/resources/resource_group.h"
#include "driver/resources/resource_heap.h"
#include "platform/runtime/settings.h"
#include "platform/tellan/tlq_require.h"

using platform::make;
using Zarn::TelemetryCounter;
using Zarn::TelemetryFeature;

namespace {

// One call can touch three figures: the untracked feature, the counter of the storage mode and the
// counter the caller chose. The default suits memory that the driver allocates; buffers over the
// client's own memory pass another counter.
void countBuffer(ZarnATelemetry& telemetry, std::uint64_t options,
                 TelemetryCounter counter = TelemetryCounter::TellanAllocatedBufferCount) {
    // The order has to match the numbers that `TLQResourceOptionsStorageMode` returns, because the
    // mode is used as the index: 0 counts as shared, 1 as managed, 2 as private.
    constexpr TelemetryCounter storageModes[] = {TelemetryCounter::StorageModeSharedCount,
                                                 TelemetryCounter::StorageModeManagedCount,
                                                 TelemetryCounter::StorageModePrivateCount};
    if (options & TLQResourceOptionsHazardTrackingModeUntracked) {
        telemetry.use(TelemetryFeature::UntrackedResource);
    }
    const auto mode = TLQResourceOptionsStorageMode(options);
    // A mode of 3 or more has no counter in the table. It is left out here and still counted in
    // the total below.
    if (mode < std::size(storageModes)) telemetry.count(storageModes[mode]);
    telemetry.count(counter);
}

// The buffer is taken by value so that a caller may move its reference in, and it leaves as the
// base type the factories return.
Ref<GantrelTellanBuffer> handOut(Ref<ZarnFenworFamilyBuffer> buffer, bool initialized) {
    if (!initialized) return nullptr;
    buffer->keepDevice();
    return buffer;
}

/// The same buffer with a copy of the bytes; none when the CPU cannot reach its memory.
Ref<GantrelTellanBuffer> filled(Ref<GantrelTellanBuffer> buffer, const void* bytes) {
    // Null passes straight through, so the result of `handOut` can be given to this function
    // without a check in between.
    if (!buffer) return nullptr;
    if (!buffer->contents()) {
        TLQReportFailure(0, "newBuffer", "The CPU cannot copy anything to private memory");
        return nullptr;
    }
    // The amount copied is the length the buffer reports, so `bytes` must be readable for that
    // many bytes.
    std::copy_n(static_cast<const std::uint8_t*>(bytes), buffer->length(),
                static_cast<std::uint8_t*>(buffer->contents()));
    return buffer;
}

}  // namespace

// ---- Buffers

Ref<GantrelTellanBuffer> ZarnFenworFamilyDevice::newBufferWithLength(std::uint64_t length,
                                                                     std::uint64_t options) {
    // The request is counted before the buffer exists, so the count does not depend on the
    // outcome.
    countBuffer(_telemetry, options);
    auto buffer = make<ZarnFenworFamilyBuffer>();
    // Initialization needs its own statement. The order in which arguments are evaluated is not
    // fixed, so inside the call below `buffer` could already be moved from when the initializer
    // runs.
    const bool initialized =
        buffer->initWithDevice(this, length, 1, 0, options, _impl->host.suballocationDisabled, {});
    return handOut(std::move(buffer), initialized);
}

Ref<GantrelTellanBuffer> ZarnFenworFamilyDevice::newBufferWithLength(
    std::uint64_t length, std::uint64_t options, std::uint64_t placementSparsePageSize) {
    countBuffer(_telemetry, options);
    const auto buffer = make<ZarnFenworFamilyBuffer>();
    return handOut(buffer, buffer->initWithPlacementSparsePageSize(this, length, 1, options, 0, 0,
                                                                   placementSparsePageSize));
}

Ref<GantrelTellanBuffer> ZarnFenworFamilyDevice::newBufferWithBytes(const void* bytes,
                                                                    std::uint64_t length,
                                                                    std::uint64_t options) {
    // A null pointer is accepted only together with a length of 0, where there is nothing to copy.
    if (length != 0 && !TLQRequire(bytes)) return nullptr;
    const auto buffer = make<ZarnFenworFamilyBuffer>();
    // `buffer` is const and is copied into `handOut`, so it stays valid for the initializer
    // whichever argument is evaluated first.
    auto made =
        filled(handOut(buffer, buffer->initWithDevice(this, length, 1, 0, options,
                                                      _impl->host.suballocationDisabled, {})),
               bytes);
    // Here the count waits until the bytes are in place; a buffer that failed or could not be
    // filled is not counted.
    if (made) countBuffer(_telemetry, options);
    return made;
}

Ref<GantrelTellanBuffer> ZarnFenworFamilyDevice::newBufferWithBytesNoCopy(
    void* pointer, std::uint64_t length, std::uint64_t options, GantrelDeallocator deallocator) {
    if (!TLQRequire(pointer)) return nullptr;
    // The memory belongs to the caller, so the buffer goes to the client's counter instead of the
    // default one.
    countBuffer(_telemetry, options, TelemetryCounter::ClientAllocatedBufferCount);
    const auto buffer = make<ZarnFenworFamilyBuffer>();
    return handOut(buffer, buffer->initWithBytes(this, pointer, length, 1, 0, options,
                                                 std::move(deallocator), 0));
}

Ref<GantrelTellanBuffer> ZarnFenworFamilyDevice::newBufferWithPanesh(Panesh* panesh) {
    const auto buffer = make<ZarnFenworFamilyBuffer>();
    return handOut(buffer, buffer->initWithPanesh(this, panesh, 0));
}

Ref<GantrelTellanBuffer> ZarnFenworFamilyDevice::newBufferWithDescriptor(
    TLQBufferDescriptor* descriptor) {
    if (!TLQRequire(descriptor)) return nullptr;
    const auto& wanted = *descriptor;
    const auto options = wanted.resourceOptions;
    const auto buffer = make<ZarnFenworFamilyBuffer>();
    // The order of the tests decides when a descriptor asks for several things. A sparse page size
    // comes first, then a panesh without address ranges, then address ranges, then `noCopy`, and
    // last a plain allocation. A descriptor with both address ranges and `noCopy` is therefore
    // made from its ranges.
    if (wanted.placementSparsePageSize != TLQSparsePageSizeNone) {
        return handOut(buffer, buffer->initWithPlacementSparsePageSize(
                                   this, wanted.length, 1, options, wanted.pointerTag,
                                   wanted.pinnedGPUAddress, wanted.placementSparsePageSize));
    }
    if (!wanted.addressRanges && wanted.panesh) {
        return handOut(buffer,
                       buffer->initWithPanesh(this, wanted.panesh.get(), wanted.pinnedGPUAddress));
    }

    Ref<GantrelTellanBuffer> made;
    if (wanted.addressRanges) {
        made =
            handOut(buffer, buffer->initWithAddressRanges(
                                this, wanted.addressRanges->ranges(), wanted.addressRanges->count(),
                                wanted.length, options, wanted.pinnedGPUAddress));
    } else if (wanted.noCopy) {
        // Without a copy, `contents` is the buffer's memory itself, so it must be there; for a
        // plain allocation it is optional.
        if (!TLQRequire(wanted.contents)) return nullptr;
        made = handOut(buffer, buffer->initWithBytes(this, wanted.contents, wanted.length,
                                                     wanted.alignment, wanted.pointerTag, options,
                                                     wanted.deallocator, wanted.pinnedGPUAddress));
    } else {
        // The location goes to the initializer only when its address is not 0. A parent address
        // and size without a pinned address therefore have no effect.
        const ZarnPinnedGPULocation location{wanted.pinnedGPUAddress, wanted.parentGPUAddress,
                                             wanted.parentGPUSize};
        made = handOut(
            buffer, buffer->initWithDevice(this, wanted.length, wanted.alignment, wanted.pointerTag,
                                           options, _impl->host.suballocationDisabled, {},
                                           location.address ? &location : nullptr));
        // Initial contents need memory that the CPU can reach. For other memory `filled` reports
        // the failure and the whole request gives null.
        if (wanted.contents) made = filled(std::move(made), wanted.contents);
    }
    if (made) countBuffer(_telemetry, options);
    return made;
}

// ---- Heaps

Ref<_TLQHeap> ZarnFenworFamilyDevice::newHeapWithDescriptor(TLQHeapDescriptor* descriptor) {
    if (!TLQRequire(descriptor)) return nullptr;
    _telemetry.use(TelemetryFeature::Heaps);
    if (descriptor->hazardTrackingMode() == TLQHazardTrackingModeTracked) {
        _telemetry.use(TelemetryFeature::TrackedHeaps);
    }
    if (descriptor->type == TLQHeapTypePlacement) {
        _telemetry.use(TelemetryFeature::PlacementHeaps);
    }
    // Sparse heaps are a class of their own and return early, without the `keepDevice` call that
    // follows for the other types.
    if (descriptor->type == TLQHeapTypeSparse) {
        auto heap = make<ZarnFenworFamilySparseHeap>();
        return heap->initWithDevice(this, descriptor) ? heap : nullptr;
    }
    auto heap = make<ZarnFenworFamilyHeap>();
    if (!heap->initWithDevice(this, descriptor)) return nullptr;
    // The heap keeps the device alive through its inner resource. This comes after the check
    // above, so it is reached only when initialization succeeded.
    heap->_resource->keepDevice();
    return heap;
}

TLQSizeAndAlign ZarnFenworFamilyDevice::heapBufferSizeAndAlignWithLength(std::uint64_t length,
                                                                         std::uint64_t) {
    // The length is returned as it came, not rounded up, and the options are ignored. A length of
    // 1000 gives size 1000 and alignment 256, so whoever packs buffers must move the next offset
    // to 1024.
    constexpr std::uint64_t alignment = 256;
    return {length, alignment};
}

// ---- Sets of resources

Ref<GantrelTellanResidencySet> ZarnFenworFamilyDevice::allocResidencySet() {
    // The set is only constructed here; no initializer runs and the device is not passed to it.
    return make<ZarnFenworFamilyResidencySet>();
}

Ref<TLQResourceGroup> ZarnFenworFamilyDevice::newResourceGroupFromResources(
    GantrelTellanResource* const* resources, std::uint64_t count) {
    if (!TLQRequireAll(resources, count)) return nullptr;
    // With base 0, `strtol` accepts decimal, octal and hexadecimal text, so "1" and "0x1" both
    // switch groups off. Text that does not start with a number counts as 0 and leaves them on.
    // Callers must expect null even for valid resources.
    if (std::strtol(platform::bootArgument("disable_drop_hints").c_str(), nullptr, 0) == 1) {
        return nullptr;
    }
    auto group = make<ZarnFenworFamilyResourceGroup>();
    return group->initWithDevice(this, resources, count) ? group : nullptr;
}
