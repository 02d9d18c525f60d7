/*
 * Settles for each attachment of a render pass whether its contents are stored, resolved or
 * dropped. Masks and actions start as copies from the framebuffer's configuration. Attachments in
 * the deferred mask can still change through set, and settle and finalize go through it too for
 * what was left open. For colours, setSlots keeps the two lists of late stores in step with the
 * masks. dropLoaded and finalize close what is settled, so changes to such attachments must come
 * before them.
 */
#include "driver/render/store_actions.h"

#include <algorithm>

#include "platform/gantrel/texture.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {
namespace {

template <class Mask>
void assign(Mask& mask, Mask bits, bool value) {
    mask = value ? mask | bits : mask & ~bits;
}

}  // namespace

StoreActions::StoreActions(const FramebufferDriverConfig& config, StoreSlotMask lateToSoftware,
                           bool spills, DeviceOptions options)
    : _resolvePresent(config.resolvePresent),
      _memoryless(config.memoryless),
      _lateToSoftware(lateToSoftware),
      _options(options),
      _spills(spills),
      _keepsUnwanted(options.get<DeviceOptions::KeepUnwanted>() && !config.exactActions),
      _masks(config.actions) {
    for (std::size_t i = 0; i < attachmentCount; ++i)
        _actions[i] = config.attachments[i].storeAction;
}

void StoreActions::set(std::size_t attachment, std::uint64_t action, bool force) {
    const auto bit = attachmentBit(attachment);
    if (!(_masks.deferred & bit)) return;
    // A memoryless attachment has nowhere to store to, so its action is replaced first, and it may
    // be dropped even without force.
    if (_memoryless & bit) action = storeActionWithoutMemory(action);
    const bool mayDrop = force || (_memoryless & bit);
    if (action == TLQStoreActionDontCare && !mayDrop && _keepsUnwanted)
        action = TLQStoreActionStore;
    // Remembered even where the switch returns early. A drop that is not allowed yet thus leaves
    // the masks alone, and settle still finds the attachment open.
    _actions[attachment] = action;

    bool stores = false, resolves = false;
    switch (action) {
        case TLQStoreActionDontCare:
            if (!mayDrop) return;
            break;
        case TLQStoreActionCustomSampleDepthStore:
            if (attachment != depthIndex) return;
            [[fallthrough]];
        case TLQStoreActionStore:
            stores = true;
            break;
        case TLQStoreActionStoreAndResolve:
            stores = true;
            [[fallthrough]];
        case TLQStoreActionResolve:
            resolves = true;
            break;
        default:
            return;
    }
    // All three are written, so a second call replaces the first for as long as the attachment is
    // deferred.
    assign(_masks.store, bit, stores);
    assign(_masks.resolve, bit, resolves);
    assign(_masks.dontCare, bit, !stores && !resolves);
    if (attachment < colorAttachmentCount) setSlots(attachment, stores, resolves);
}

void StoreActions::setSlots(std::size_t attachment, bool stores, bool resolves) {
    const StoreSlotMask wanted =
        (stores ? slotBit(attachment) : 0) | (resolves ? slotBit(resolveSlot(attachment)) : 0);
    // A resolve goes by the attachment's own bit, anything else by whether the programs spill. A
    // resolve in software is listed only in _lateSoftwareStores, one that is not only in
    // _lateStores.
    const bool inSoftware = resolves ? _lateToSoftware & slotBit(attachment) : _spills;
    _lateStores &= ~slotPair(attachment);
    _lateSoftwareStores &= ~slotPair(attachment);
    if (inSoftware) _lateSoftwareStores |= wanted;
    // A plain store is in both lists: the hardware's program leaves alone what lies elsewhere.
    if (!inSoftware || !resolves) _lateStores |= wanted;
}

bool StoreActions::isWanted(const FramebufferDriverConfig& config, std::size_t attachment,
                            const TLQRenderPassDescriptor* next) const {
    if (config.exactActions) return false;
    const bool compares =
        _options.get<DeviceOptions::CompareNext>() || _options.get<DeviceOptions::KeepUnwanted>();
    if (!next || !compares) return _options.get<DeviceOptions::StoreAction>();

    // Only the texture counts, not its slice or level. A colour attachment matches at any index of
    // the next pass, depth and stencil only their own kind.
    const auto* const texture = config.attachments[attachment].image.resource;
    const auto drawsTo = [texture](const TLQRenderPassAttachmentDescriptor& other) {
        return other.texture.get() == texture;
    };
    if (attachment == depthIndex) return drawsTo(next->depthAttachment);
    if (attachment == stencilIndex) return drawsTo(next->stencilAttachment);
    return std::ranges::any_of(next->colorAttachments, drawsTo);
}

void StoreActions::settle(const FramebufferDriverConfig& config,
                          const TLQRenderPassDescriptor* next) {
    const auto open = _masks.deferred & ~(_masks.store | _masks.resolve | _masks.dontCare);
    for (std::size_t i = 0; i < attachmentCount; ++i) {
        if (!(open & attachmentBit(i))) continue;
        set(i, isWanted(config, i, next) ? TLQStoreActionStore : TLQStoreActionDontCare, true);
    }
}

void StoreActions::addResolveTarget(std::size_t attachment, StoreSlotMask lateToSoftware) {
    const auto bit = attachmentBit(attachment);
    _resolvePresent |= bit;
    _lateToSoftware = lateToSoftware;
    // It may have been settled before there was a target.
    if (!(_masks.deferred & bit)) {
        assign(_masks.resolve, bit,
               _actions[attachment] == TLQStoreActionResolve ||
                   _actions[attachment] == TLQStoreActionStoreAndResolve);
    } else if (attachment < colorAttachmentCount && _masks.resolve & bit) {
        // The software bit may differ now, so the slots are sorted into the lists again.
        setSlots(attachment, (_masks.store & bit) != 0, true);
    }
}

void StoreActions::dropLoaded(std::size_t attachment) {
    _masks.load &= ~attachmentBit(attachment);
    closeSettled();
}

void StoreActions::finalize() {
    closeSettled();
    // Colours that are still open stay deferred, and written() goes on counting them.
    for (const auto i : {depthIndex, stencilIndex}) {
        const auto bit = attachmentBit(i);
        if (!(_masks.deferred & bit)) continue;
        set(i, _resolvePresent & bit ? TLQStoreActionStoreAndResolve : TLQStoreActionStore);
        // Neither set nor the earlier closeSettled has cleared this bit.
        _masks.deferred &= ~bit;
    }
    _isFinal = true;
}

}  // namespace Zarn
