/*
 * Reserves a run of consecutive entries in the device's image-state pool and fills them with the
 * words of textures, so that shaders reach a view by its number. The setters all end in `write`,
 * which accepts a null texture and then stores the null texture's words.
 * `copyResourceViewsFromPool` bypasses `write` and copies finished entries. `_residencySlots` runs
 * parallel to the entries and keeps alive the extra pool entries that some of them name, so both
 * must change together. `initWithDevice` has to succeed first, because the other methods rely on
 * the range and the device that it sets.
 */
#include "driver/resources/textures/texture_view_pool.h"

#include <algorithm>

#include "driver/device/deferred_setup.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/runtime/within.h"

namespace {

// The three values that the pool stores under one index.
struct Entry {
    Zarn::ImageState image;
    Zarn::PixelBackEndState pixelBackEnd;
    std::uint64_t extra = 0;
};

void writeEntry(Zarn::Mempool& pool, std::uint32_t index, const Entry& entry) {
    pool.writeAll(index, entry.image, entry.pixelBackEnd, entry.extra);
}

// Null passes through, so a view that could not be made ends as a null entry in `write`.
Zarn::Texture* implOf(GantrelTellanTexture* texture) {
    return texture ? static_cast<ZarnFenworFamilyTexture*>(texture)->impl() : nullptr;
}

/// For an object that lives only until its words are copied.
template <class Descriptor>
Ref<Descriptor> withoutResourceIndex(const Descriptor& descriptor) {
    // The index is cleared on a copy, so the application's own descriptor keeps the one it asked
    // for.
    auto copy = descriptor.copy();
    copy->resourceIndex = 0;
    return copy;
}

}  // namespace

bool ZarnFenworFamilyTextureViewPool::initWithDevice(ZarnFenworFamilyDevice* device,
                                                     TLQTextureViewPoolDescriptor* descriptor,
                                                     Ref<TLQError>* error) {
    auto& pool = device->impl()->pools->imageStates;
    const auto count = descriptor->resourceViewCount;
    const auto base = descriptor->forceBaseResourceID ? descriptor->baseResourceID : 0;
    const std::uint64_t most = pool.getMaxSparseElementCount();
    // Subtracting avoids the wrap that `base + count` could have with a huge base, and `count <=
    // most` is tested first so that the difference cannot wrap either. With room for 1000 and a
    // count of 10, base 990 passes and 991 does not.
    const bool fits = count != 0 && count <= most && base <= most - count;
    if (fits && _TLQTextureViewPool::initWithDevice(device, descriptor)) {
        _range = pool.allocate(std::uint32_t(count), std::uint32_t(base));
    }
    // The range is still empty if the numbers did not fit, the base class refused or the pool had
    // no room, so one test covers all three.
    if (!_range) {
        return TLQSetError(error, TLQQuenrothErrorDomain, 1, "Could not create texture view pool");
    }
    _fenworDevice = device;
    _residencySlots.resize(count);
    // `write` reads the device, the range and the slot vector, so this comes after they are set.
    // It makes entry 0 the pattern for the others.
    write(nullptr, 0);
    // Each round copies what is already filled, which doubles it. For 10 entries the copies are 1,
    // 2, 4 and then the remaining 2.
    for (std::uint32_t done = 1; done < count; done *= 2) {
        pool.copy(_range.index(), _range.index() + done, std::min(done, _range.count() - done));
    }
    return true;
}

ZarnFenworFamilyTextureViewPool::ResidencySlot ZarnFenworFamilyTextureViewPool::residencySlot(
    const Zarn::Texture& companion) {
    auto& pool = *_range.pool();
    // This entry comes from the same pool but lies outside `_range`. The shared pointer keeps it
    // for as long as a view entry or a copy of one names it.
    auto slot = std::make_shared<const Zarn::RangeAllocation>(pool.allocate());
    if (!*slot) return nullptr;
    writeEntry(pool, slot->index(),
               {companion.imageState(), _fenworDevice->impl()->deferred->nullTexture.pixelBackEnd,
                companion.getExtraTextureMetadata()});
    return slot;
}

std::uint64_t ZarnFenworFamilyTextureViewPool::write(const Zarn::Texture* texture,
                                                     std::uint64_t index) {
    // An index past the end changes nothing, and 0 tells the caller so.
    if (index >= _range.count()) return 0;
    const auto& null = _fenworDevice->impl()->deferred->nullTexture;
    // Starts as the null entry with `extra` 0, which is what gets stored if there is no texture.
    Entry entry{null.image, null.pixelBackEnd};
    ResidencySlot slot;
    if (texture) {
        entry = {texture->imageState(), texture->pixelBackEndState(),
                 texture->getExtraTextureMetadata()};
        if (const auto* companion = texture->residencyCompanion()) {
            slot = residencySlot(*companion);
            // Without a slot the texture cannot be described in full, so the entry becomes null
            // instead. The recursion ends after one step, since a null texture has no companion.
            // The caller still gets the entry's identifier.
            if (!slot) return write(nullptr, index);
            entry.extra = Zarn::ExtraTextureMetadata::fromRaw(entry.extra)
                              .set<Zarn::ExtraTextureMetadata::ResidencySlot>(slot->index())
                              .raw();
        }
    }
    // The new words are written before the old slot is let go, so the entry does not go on naming
    // a slot that has lost its owner. For a null texture `slot` is empty, which just drops the old
    // one.
    writeEntry(*_range.pool(), _range.index() + std::uint32_t(index), entry);
    _residencySlots[index] = std::move(slot);
    // The identifier is the place in the whole device pool: index 3 of a range that begins at 100
    // gives 103.
    return _range.index() + index;
}

std::uint64_t ZarnFenworFamilyTextureViewPool::setTextureView(GantrelTellanTexture* texture,
                                                              std::uint64_t index) {
    return write(implOf(texture), index);
}

std::uint64_t ZarnFenworFamilyTextureViewPool::setTextureView(GantrelTellanTexture* texture,
                                                              TLQTextureViewDescriptor* descriptor,
                                                              std::uint64_t index) {
    if (!texture || !descriptor) return write(nullptr, index);
    // The view only has to last until `write` has taken its words; the reference goes away on
    // return.
    const auto view =
        texture->newTextureViewWithDescriptor(withoutResourceIndex(*descriptor).get());
    return write(implOf(view.get()), index);
}

std::uint64_t ZarnFenworFamilyTextureViewPool::setTextureViewFromBuffer(
    GantrelTellanBuffer* buffer, TLQTextureDescriptor* descriptor, std::uint64_t offset,
    std::uint64_t bytesPerRow, std::uint64_t index) {
    if (!buffer || !descriptor) return write(nullptr, index);
    const auto texture = buffer->newTextureWithDescriptor(withoutResourceIndex(*descriptor).get(),
                                                          offset, bytesPerRow);
    return write(implOf(texture.get()), index);
}

std::uint64_t ZarnFenworFamilyTextureViewPool::copyResourceViewsFromPool(
    _TLQTextureViewPool* pool, TLQRange sourceRange, std::uint64_t destinationIndex) {
    const auto* source = static_cast<const ZarnFenworFamilyTextureViewPool*>(pool);
    const auto location = sourceRange.location, length = sourceRange.length;
    const auto inside = [&](std::uint64_t start, std::uint64_t count) {
        return platform::isWithin(start, length, count);
    };
    // The copy runs inside a single pool, so both ranges must belong to the same one. All checks
    // come before the first write, so a refused copy leaves the destination as it was.
    if (!source || source->_range.pool() != _range.pool() ||
        !inside(location, source->_range.count()) || !inside(destinationIndex, _range.count())) {
        return 0;
    }
    _range.pool()->copy(source->_range.index() + std::uint32_t(location),
                        _range.index() + std::uint32_t(destinationIndex), std::uint32_t(length));
    // The ranges may overlap.
    const std::vector<ResidencySlot> slots(
        source->_residencySlots.begin() + std::ptrdiff_t(location),
        source->_residencySlots.begin() + std::ptrdiff_t(location + length));
    // The copied words still name the source's residency slots, so the destination must share
    // their ownership. Otherwise a later change in the source could free a slot that is still in
    // use here.
    std::copy(slots.begin(), slots.end(),
              _residencySlots.begin() + std::ptrdiff_t(destinationIndex));
    return _range.index() + destinationIndex;
}
