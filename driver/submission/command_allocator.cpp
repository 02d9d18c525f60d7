/*
 * Lends command buffers their memory: GPU pools, its own or the device's, and host blocks for
 * encoders. It also tells the device when work with this allocator begins and ends. One atomic
 * flag pairs these messages, so many command buffers between two resets count as one activity.
 * `reset` and the destructor both end it.
 */
#include "driver/submission/command_allocator.h"

#include "driver/device/deferred_setup.h"
#include "driver/device/fenwor_device.h"

ZarnFenworFamilyCommandAllocator_tlqnext::ZarnFenworFamilyCommandAllocator_tlqnext() {
    // Taking a block and giving it back leaves it in the list for reuse, so a new allocator
    // already has its first compute context and framebuffer. Suspended contexts are left out and
    // come on demand.
    const auto keepOne = [](Zarn::PooledAllocator& blocks) { blocks.giveBack(blocks.take()); };
    keepOne(encoderBlocks.computeContexts);
    keepOne(encoderBlocks.framebuffers);
}

ZarnFenworFamilyCommandAllocator_tlqnext::~ZarnFenworFamilyCommandAllocator_tlqnext() {
    // Covers an allocator that is dropped without a last `reset`; after one, the flag is already
    // clear and nothing is sent.
    alertCommandBufferActivityComplete();
}

bool ZarnFenworFamilyCommandAllocator_tlqnext::initWithDevice(ZarnFenworFamilyDevice* device,
                                                              platform::Object* descriptor) {
    if (!GantrelTellan4CommandAllocator::initWithDevice(device, descriptor)) return false;
    const auto pools = Zarn::setupHWResourcePools(*device);
    // The base class wants an array of plain pointers. `pools` holds the references until the call
    // has returned.
    std::vector<GantrelTellanResourcePool*> pointers;
    for (const auto& pool : pools) pointers.push_back(pool.get());
    setHwResourcePool(pointers.data(), pointers.size());
    return true;
}

bool ZarnFenworFamilyCommandAllocator_tlqnext::initWithDeviceAndAliasToDevicePools(
    ZarnFenworFamilyDevice* device) {
    return GantrelTellan4CommandAllocator::initWithDeviceAndAliasToDevicePools(device);
}

ZarnFenworFamilyDevice& ZarnFenworFamilyCommandAllocator_tlqnext::fenworDevice() const {
    return static_cast<ZarnFenworFamilyDevice&>(*device());
}

void ZarnFenworFamilyCommandAllocator_tlqnext::alertCommandBufferActivityStart() {
    // Later command buffers leave here, without a call to the device.
    if (_commandBufferActivity) return;
    // If two threads both get this far, the device hears two starts. The one that finds the flag
    // already set takes its own back, which leaves one.
    fenworDevice().alertCommandBufferActivityStart();
    // Only now, so that the device hears of no end before its start. Another thread may have been
    // faster: then this start was one too many.
    if (_commandBufferActivity.exchange(true)) fenworDevice().alertCommandBufferActivityComplete();
}

void ZarnFenworFamilyCommandAllocator_tlqnext::alertCommandBufferActivityComplete() {
    // The exchange lets just one caller see true, so an end is reported once per start, even if
    // calls coincide.
    if (!_commandBufferActivity.exchange(false)) return;
    fenworDevice().alertCommandBufferActivityComplete();
}

void ZarnFenworFamilyCommandAllocator_tlqnext::reset() {
    alertCommandBufferActivityComplete();
    GantrelTellan4CommandAllocator::reset();
}

std::uint64_t ZarnFenworFamilyCommandAllocator_tlqnext::allocatedSize() {
    // Names are bound by position and must follow the order of the members in `EncoderBlocks`. A
    // new member has to be added here and to the sum.
    const auto& [computeContexts, framebuffers, suspendedContexts] = encoderBlocks;
    return GantrelTellan4CommandAllocator::allocatedSize() + computeContexts.allocatedBytes() +
           framebuffers.allocatedBytes() + suspendedContexts.allocatedBytes();
}
