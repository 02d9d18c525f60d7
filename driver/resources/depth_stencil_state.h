/// Depth and stencil tests. Render encoders load the two words of a state; a device makes only one
/// state of a kind.
#pragma once

#include <string>
#include <utility>

#include "driver/common/living_objects.h"
#include "driver/hardware/depth_stencil_words.h"
#include "platform/runtime/mutex.h"
#include "platform/tellan/tlq_states.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

// The API descriptor in packed form, worked out in the constructor: one word for the tests, and
// beside it the flags that tell what the state reads and writes.
struct DepthStencilStateDescriptorGen2 {
    explicit DepthStencilStateDescriptorGen2(const TLQDepthStencilDescriptor& descriptor);

    DepthStencilStateWord state;
    DepthStencilUsage usage;
};

// Both functions take nothing but the packed state, so equal states give equal words.
DepthWord depthWord(DepthStencilStateWord state);
StencilWord stencilWord(DepthStencilStateWord state);

}  // namespace Zarn

/// What applications get.
class ZarnFenworFamilyDepthStencilState final : public _TLQDepthStencilState {
public:
    ZarnFenworFamilyDepthStencilState() { countApart(); }

    bool initWithDevice(ZarnFenworFamilyDevice* device, const TLQDepthStencilDescriptor* descriptor,
                        const Zarn::DepthStencilStateDescriptorGen2& driverDescriptor);

    std::uint64_t readsDepth() const override {
        return uses<Zarn::DepthStencilUsage::ReadsDepth>();
    }
    std::uint64_t writesDepth() const override {
        return uses<Zarn::DepthStencilUsage::WritesDepth>();
    }
    std::uint64_t readsStencil() const override {
        return uses<Zarn::DepthStencilUsage::ReadsStencil>();
    }
    std::uint64_t writesStencil() const override {
        return uses<Zarn::DepthStencilUsage::WritesStencil>();
    }

    Zarn::DepthStencilStateWord state() const { return _state; }
    Zarn::DepthWord depthWord() const { return _depthWord; }
    Zarn::StencilWord stencilWord() const { return _stencilWord; }

private:
    // The four getters above differ only in the flag they name here; the result widens to the
    // 64-bit integer that their signatures ask for.
    template <class Flag>
    std::uint64_t uses() const {
        return _usage.get<Flag>();
    }

    Zarn::DepthStencilStateWord _state;
    Zarn::DepthStencilUsage _usage;
    Zarn::DepthWord _depthWord;
    Zarn::StencilWord _stencilWord;
};

namespace Zarn {

/// The states of a device, by what they do and their labels.
struct DepthStencilStates {
    using Key = std::pair<std::uint64_t, std::string>;
    // The label is part of the key: two descriptors with the same tests but the labels "a" and "b"
    // have different keys and do not share an object.
    RememberedObjects<Key, WeakRef<ZarnFenworFamilyDepthStencilState>> remembered;
    platform::Mutex lock;
    // Weak references keep no state alive, so an entry has to be locked before use. As the last
    // member this is destroyed first, while the mutex and the remembered states still exist.
    LivingObjects<Key, WeakRef<ZarnFenworFamilyDepthStencilState>> states;
};

}  // namespace Zarn
