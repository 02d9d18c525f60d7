/*
 * Packs a depth and stencil descriptor into one state word, derives from it what the tests read
 * and write, and translates it into the two words kept for the GPU. A new state starts in
 * newDepthStencilStateWithDescriptor, which builds the packed description and looks for an
 * existing object with the same packed state and label. Only when there is none does it create
 * one, whose initializer computes both words once. The two words have to agree about disabled
 * stencil faces, as the stencil test is switched for both faces together.
 */
#include "driver/resources/depth_stencil_state.h"

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "platform/tellan/tlq_descriptors.h"

namespace Zarn {
namespace {

using State = DepthStencilStateWord;
using Usage = DepthStencilUsage;

/// Whether the result depends on the value compared with.
bool looksAtValue(std::uint64_t compareFunction) {
    return compareFunction != TLQCompareFunctionNever &&
           compareFunction != TLQCompareFunctionAlways;
}

template <class Face>
void addFace(const TLQStencilDescriptor& face, State& state, Usage& usage) {
    // The fields are packed first and then read back, so Enabled and the usage bits describe what
    // is stored. Usage bits are only ever set here, so the second face adds to what the first one
    // found.
    state.set<typename Face::Compare>(face.stencilCompareFunction)
        .template set<typename Face::StencilFailure>(face.stencilFailureOperation)
        .template set<typename Face::DepthFailure>(face.depthFailureOperation)
        .template set<typename Face::Pass>(face.depthStencilPassOperation)
        .template set<typename Face::ReadMask>(face.readMask)
        .template set<typename Face::WriteMask>(face.writeMask);
    // Needs both a mask and an operation that changes something: a write mask of 0xFF with Keep
    // three times writes nothing, and neither does Replace with a mask of 0.
    const bool writes = state.get<typename Face::WriteMask>() != 0 &&
                        (state.get<typename Face::StencilFailure>() != TLQStencilOperationKeep ||
                         state.get<typename Face::DepthFailure>() != TLQStencilOperationKeep ||
                         state.get<typename Face::Pass>() != TLQStencilOperationKeep);
    const auto compare = state.get<typename Face::Compare>();
    // A face that compares with Always and writes nothing has no effect and counts as off. Never
    // stays enabled even without writes, because it rejects fragments.
    state.set<typename Face::Enabled>(writes || compare != TLQCompareFunctionAlways);
    if (writes) usage.set<Usage::WritesStencil>();
    // Writing counts as reading too. Without writes, a read mask of 0 hides the stored value from
    // the comparison, so its result cannot depend on the stencil contents.
    if (writes || (looksAtValue(compare) && state.get<typename Face::ReadMask>() != 0)) {
        usage.set<Usage::ReadsStencil>();
    }
}

template <class From, class To>
void addFace(State state, StencilWord& word) {
    // The other face may still turn the stencil test on for both. This one must then let
    // everything pass, hence Always.
    if (!state.get<typename From::Enabled>()) {
        word.set<typename To::Compare>(TLQCompareFunctionAlways);
        return;
    }
    word.set<typename To::Compare>(state.get<typename From::Compare>())
        .template set<typename To::StencilFailure>(state.get<typename From::StencilFailure>())
        .template set<typename To::DepthFailure>(state.get<typename From::DepthFailure>())
        .template set<typename To::Pass>(state.get<typename From::Pass>())
        .template set<typename To::ReadMask>(state.get<typename From::ReadMask>())
        .template set<typename To::WriteMask>(state.get<typename From::WriteMask>());
}

}  // namespace

DepthStencilStateDescriptorGen2::DepthStencilStateDescriptorGen2(
    const TLQDepthStencilDescriptor& descriptor) {
    const bool writes = descriptor.isDepthWriteEnabled;
    state.set<State::DepthCompare>(descriptor.depthCompareFunction).set<State::DepthWrite>(writes);
    // Always without depth writes gives neither bit; Always with writes gives both.
    usage.set<Usage::WritesDepth>(writes).set<Usage::ReadsDepth>(
        writes || looksAtValue(state.get<State::DepthCompare>()));
    addFace<State::Front>(descriptor.frontFaceStencil, state, usage);
    addFace<State::Back>(descriptor.backFaceStencil, state, usage);
}

DepthWord depthWord(DepthStencilStateWord state) {
    constexpr std::uint64_t bothFaces = 3;
    // One enabled face is enough to turn on both; stencilWord makes the disabled one pass.
    const bool stencil = state.get<State::Front::Enabled>() || state.get<State::Back::Enabled>();
    return DepthWord{}
        .set<DepthWord::StencilFaces>(stencil ? bothFaces : 0)
        .set<DepthWord::WriteDisabled>(!state.get<State::DepthWrite>())
        .set<DepthWord::Compare>(state.get<State::DepthCompare>());
}

StencilWord stencilWord(DepthStencilStateWord state) {
    StencilWord word;
    addFace<State::Front, StencilWord::Front>(state, word);
    addFace<State::Back, StencilWord::Back>(state, word);
    return word;
}

}  // namespace Zarn

bool ZarnFenworFamilyDepthStencilState::initWithDevice(
    ZarnFenworFamilyDevice* device, const TLQDepthStencilDescriptor* descriptor,
    const Zarn::DepthStencilStateDescriptorGen2& driverDescriptor) {
    // The words below derive from the packed state, so driverDescriptor has to be built from the
    // same descriptor that the base class receives.
    if (!_TLQDepthStencilState::initWithDevice(device, descriptor)) return false;
    _state = driverDescriptor.state;
    _usage = driverDescriptor.usage;
    _depthWord = Zarn::depthWord(_state);
    _stencilWord = Zarn::stencilWord(_state);
    return true;
}

Ref<_TLQDepthStencilState> ZarnFenworFamilyDevice::newDepthStencilStateWithDescriptor(
    TLQDepthStencilDescriptor* descriptor) {
    if (!descriptor) return nullptr;
    const Zarn::DepthStencilStateDescriptorGen2 description(*descriptor);
    auto& known = *_impl->depthStencilStates;
    // Usage can stay out of the key, since it follows entirely from the packed state. The label is
    // included, so equal states with different labels remain separate objects.
    const std::pair key(description.state.raw(), descriptor->label);
    if (auto state = known.remembered.find(key)) return state;
    std::lock_guard lock(known.lock);
    // Another thread may have added the state between the first lookup and the lock, so this
    // search comes before creating one. A failed initialization returns before either table is
    // touched.
    auto state = known.states.find(key);
    if (!state) {
        state = platform::make<ZarnFenworFamilyDepthStencilState>();
        if (!state->initWithDevice(this, descriptor, description)) return nullptr;
        known.states.add(key, state);
    }
    known.remembered.add(key, state);
    return state;
}
