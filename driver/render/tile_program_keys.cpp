/*
 * Derives the keys of the programs that load and store tiles from the attachments and actions of a
 * pass. The background key packs a few bits for each attachment, and the key for going on after a
 * split is made from it. For the end of a tile, StorePlan first gathers masks of slots from each
 * attachment present and then forms the keys from them. All attachments must be added before the
 * keys are formed, since a single one outside of tile memory moves the stores of the others to
 * software.
 */
#include "driver/render/tile_program_keys.h"

#include <iterator>

#include "driver/resources/textures/texture.h"

namespace Zarn {
namespace {

using Buffer = CorvicDrawBuffer;
using Store = EndOfTileStore;

/// How programs address the attachment.
std::uint32_t dimensionCode(const Texture& texture) {
    // Cubes and 2D arrays fall under 2 as well. The codes have to fit in two bits, and 0 stays
    // free for an attachment that is absent.
    switch (texture.params.textureType) {
        case TLQTextureType1D:
        case TLQTextureType1DArray:
            return 1;
        case TLQTextureType3D:
            return 3;
        default:
            return 2;
    }
}

// A cube counts even if it is no array, because its faces are addressed like layers.
bool isLayered(const Texture& texture) {
    return texture.layout.isArray() ||
           texture.layout.dimension == ZarnHardwareTextureDimension::cube;
}

}  // namespace

BackgroundObjectProgramKey backgroundObjectKey(const FramebufferDriverConfig& config,
                                               const _CorvicDrawBufferState& drawBuffers,
                                               std::uint32_t primitiveNumbering) {
    using Word = BackgroundObjectWord;
    // Numberings 0 to 3 and those past the end of the table give the same code, as do 6 and 7, so
    // such keys do not differ in it.
    constexpr std::uint8_t modeCodes[] = {0, 0, 0, 0, 4, 5, 6, 6};
    BackgroundObjectProgramKey key;
    key.drawBuffers = drawBuffers;
    std::uint32_t dimensions = 0, layered = 0;
    for (std::size_t i = 0; i < colorAttachmentCount; ++i) {
        const auto* texture = config.attachments[i].image.texture;
        if (!texture) continue;
        // Two bits for each attachment: 2D in attachment 0 and 3D in attachment 2 give 2 | 3 << 4,
        // which is 50.
        dimensions |= dimensionCode(*texture) << 2 * i;
        layered |= std::uint32_t(isLayered(*texture)) << i;
    }
    key.state.set<Word::Dimensions>(dimensions)
        .set<Word::Layered>(layered)
        .set<Word::Clears>(config.actions.clear)
        .set<Word::Loads>(config.actions.load)
        .set<Word::RenderTargetMode>(
            primitiveNumbering < std::size(modeCodes) ? modeCodes[primitiveNumbering] : 0);
    return key;
}

// With attachments 0 and 1 enabled and only 0 loaded, the mask leaves bit 1, so both are loaded
// and nothing is cleared. If the pass loads everything enabled already, the key comes back
// unchanged, and findPair can use one program for both.
BackgroundObjectProgramKey resumeKey(const BackgroundObjectProgramKey& pass) {
    using Word = BackgroundObjectWord;
    const auto inTile = pass.drawBuffers.common.get<DrawBuffersInCommon::Enabled>();
    BackgroundObjectProgramKey key = pass;
    if ((inTile & ~pass.state.get<Word::Loads>()) != 0) {
        key.state.set<Word::Clears>(0).set<Word::Loads>(inTile);
    }
    return key;
}

// ---- End of tile

namespace {

/// What a pass stores in the end, as far as it is known when it begins.
class StorePlan {
public:
    // Keeps references, so the configuration and the layout must outlive the plan.
    StorePlan(const FramebufferDriverConfig& config, const TileMemoryLayout& layout)
        : _config(config), _layout(layout) {}

    void addAttachment(std::size_t index, const StoreStates& states) {
        const auto& actions = _config.actions;
        const auto bit = attachmentBit(index);
        const bool stores = actions.store & bit, resolves = actions.resolve & bit;
        const bool dontCare = actions.dontCare & bit, isOpen = actions.deferred & bit;

        // A slot that is skipped is still added, because the split program stores it nevertheless.
        // An attachment that is resolved but not stored skips its own slot; one that is stored but
        // not resolved skips the resolve slot.
        addSlot(index, index, states, dontCare || (resolves && !stores), isOpen);
        const bool hasTarget = _config.resolvePresent & bit;
        const bool isMultisampled = _config.compilerConfig.colorSampleCount > 1;
        if (hasTarget || (isMultisampled && _config.exactActions)) {
            addSlot(resolveSlot(index), index, states, dontCare || (stores && !resolves), isOpen);
            if (isMultisampled) resolveInSoftware(index, isOpen);
        }
        // Reads the masks that the calls above have set, so it must come last. With 16 bytes per
        // sample, an offset of 16 lies outside and an offset of 8 does not. An attachment with
        // both slots skipped causes no spill.
        const auto offset = _layout.state.targets[index].get<Buffer::PartitionOffset>();
        _spills |= offset >= _layout.bytesPerSample &&
                   (skippedByHardware() & slotPair(index)) != slotPair(index);
    }

    EndOfTilePrograms programs() const {
        EndOfTilePrograms programs;
        // As soon as something lies outside of tile memory, the software program stores everything.
        const StoreSlotMask skipped = _spills ? ~0 : skippedByHardware();
        const StoreSlotMask deferred = _spills ? 0 : _deferred;
        const StoreSlotMask software =
            _spills ? _software | (_stored & ~skippedByHardware()) : _software;
        // After a spill, slots whose action is still open also go to software once they are
        // decided, since the full program then has every slot skipped.
        programs.lateToSoftware = _spills ? _lateToSoftware | _deferred : _lateToSoftware;

        programs.full = key({_stored, skipped, deferred});
        // Nothing is skipped here: an attachment 0 that the pass does not care about is missing
        // from what the full program stores, yet stored by this one. The mask drops the resolve
        // slots.
        programs.split = key({StoreSlotMask(_stored & colorAttachments), 0, 0});
        if (software) {
            programs.software = key({software, StoreSlotMask(software & _skipped),
                                     StoreSlotMask(programs.lateToSoftware & software)});
            programs.software->state.pass.set<EndOfTilePass::Software>();
        }
        return programs;
    }

private:
    void addSlot(std::size_t slot, std::size_t index, const StoreStates& states, bool isSkipped,
                 bool isDeferred) {
        constexpr auto plain = std::uint64_t(ImageKind::d2);
        const auto& buffer = _layout.state.targets[index];
        const auto* texture = _config.attachments[index].image.texture;
        const bool isResolve = slot != index;
        // A resolve without a texture of its own has no state to take the kind from, so it counts
        // as plain 2D.
        const bool inPlace = isResolve && !_config.attachments[index].resolve.texture;
        const bool isMultisampled = _config.compilerConfig.colorSampleCount > 1;
        _slots[slot] =
            Store{}
                .set<Store::Block>(buffer.get<Buffer::PartitionOffset>() / _layout.bytesPerSample)
                .set<Store::SourceFormat>(buffer.get<Buffer::SourceFormat>())
                .set<Store::Kind>(
                    inPlace ? plain : StoreShape::fromRaw(states[slot][0]).get<StoreShape::Kind>())
                .set<Store::GammaCorrection>(isResolve && isMultisampled &&
                                             buffer.get<Buffer::GammaCorrection>())
                .set<Store::HasCompanion>(texture->sparseTier == SparseTier::residencyCompanion)
                .set<Store::Components>(buffer.get<Buffer::Components>());
        _stored |= slotBit(slot);
        if (isSkipped) _skipped |= slotBit(slot);
        if (isDeferred) _deferred |= slotBit(slot);
    }

    /// The hardware does not average floats of 32 bits.
    void resolveInSoftware(std::size_t index, bool isOpen) {
        // Needs the resolve slot to be added already, as it reads its format and whether it is
        // skipped. The store goes to software along with the resolve, hence the pair.
        auto& store = _slots[resolveSlot(index)];
        if (store.get<Store::SourceFormat>() != std::uint64_t(RenderPixelType::f32)) return;
        if (_skipped & slotBit(resolveSlot(index))) return;
        store.set<Store::InSoftware>();
        _software |= slotPair(index);
        if (isOpen) _lateToSoftware |= slotPair(index);
    }

    // Slots bound for software leave the hardware program at once, except those still open, which
    // stay in its key until they are decided.
    StoreSlotMask skippedByHardware() const { return _skipped | (_software & ~_lateToSoftware); }

    EndOfTileProgramKey key(EndOfTileSlots slots) const {
        EndOfTileProgramKey key;
        key.slots = slots;
        key.state.stores = _slots;
        // Stored 0b0111, skipped 0b0010 and deferred 0b0100 give 0b0101 for Now and 0b0100 for
        // Open: an open slot is in both unless it is skipped.
        key.state.now.set<EndOfTileStoredSlots::Now>(slots.stored & ~slots.skipped)
            .set<EndOfTileStoredSlots::Open>(slots.stored & slots.deferred);
        key.state.pass.set<EndOfTilePass::HasStores>()
            .set<EndOfTilePass::Samples>(_config.compilerConfig.colorSampleCount)
            .set<EndOfTilePass::BytesPerSample>(_layout.bytesPerSample);
        return key;
    }

    const FramebufferDriverConfig& _config;
    const TileMemoryLayout& _layout;
    std::array<Store, storeSlotCount> _slots{};
    StoreSlotMask _stored = 0, _skipped = 0, _deferred = 0;
    StoreSlotMask _software = 0, _lateToSoftware = 0;
    bool _spills = false;
};

}  // namespace

EndOfTilePrograms endOfTilePrograms(const FramebufferDriverConfig& config,
                                    const TileMemoryLayout& layout, const StoreStates& stores) {
    // Without colour attachments the keys stay as they are by default, without even HasStores. For
    // each one present, addSlot needs a texture.
    if (!(config.present & colorAttachments)) return {};
    StorePlan plan(config, layout);
    for (std::size_t i = 0; i < colorAttachmentCount; ++i) {
        if (config.present & attachmentBit(i)) plan.addAttachment(i, stores);
    }
    return plan.programs();
}

}  // namespace Zarn
