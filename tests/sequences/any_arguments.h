/// What applications pass to encoders, drawn at random: most of it sound, some of it missing, too
/// large, or just behind the end of something. Arrays are as long as their counts say.
#pragma once

#include <array>
#include <memory>
#include <random>
#include <vector>

#include "driver/device/device.h"
#include "driver/resources/counters.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/indirect.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"

namespace Zarn {

/// The objects of a device. Threads may share them.
struct Objects {
    explicit Objects(Ref<ZarnFenworDevice> device = newDevice());

    const Ref<ZarnFenworDevice> device;
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellan4CommandQueue> queueNext = device->newTLQ4CommandQueue();
    std::vector<Ref<GantrelTellanBuffer>> buffers;
    std::vector<Ref<GantrelTellanTexture>> textures;
    std::vector<Ref<_TLQSamplerState>> samplers;
    std::vector<Ref<_TLQComputePipelineState>> kernels;
    std::vector<Ref<_TLQRenderPipelineState>> shapes;
    std::vector<Ref<GantrelTellanIndirectCommandBuffer>> commands;
    std::vector<Ref<GantrelTellanAccelerationStructure>> structures;
    std::vector<Ref<TLQAccelerationStructureDescriptor>> trees;  ///< some without their data
    Ref<_TLQDepthStencilState> depthStencil;
    Ref<GantrelTellanFence> fence = device->newFence();
    Ref<GantrelTellanEvent> event = device->newSharedEvent();
    Ref<GantrelTellanHeap> heap;
    Ref<GantrelTellanResidencySet> residencySet;
    Ref<TLQCounterSampleBuffer> samples;
    Ref<TLQCounterHeap> counters;
    Ref<GantrelTellanTensor> tensor;
    Ref<_TLQ4ArgumentTable> table;
    Ref<GantrelTellanBuffer> untouched;  ///< nobody names it
};

class AnyArguments {
public:
    AnyArguments(Objects& objects, std::uint64_t seed) : objects(objects), _random(seed) {}

    std::uint64_t below(std::uint64_t end) { return _random() % end; }
    bool once(std::uint64_t in) { return below(in) == 0; }
    /// Of slots, levels, enumerations; offsets and sizes.
    std::uint64_t number();
    /// Such that what is counted can be done in time.
    std::uint64_t little() { return once(8) ? number() : below(9); }
    float real() { return float(number()) - 2; }

    GantrelTellanBuffer* buffer() { return any(&Objects::buffers); }
    GantrelTellanTexture* texture() { return any(&Objects::textures); }
    _TLQSamplerState* sampler() { return any(&Objects::samplers); }
    _TLQComputePipelineState* kernel() { return any(&Objects::kernels); }
    _TLQRenderPipelineState* shape() { return any(&Objects::shapes); }
    GantrelTellanIndirectCommandBuffer* commands() { return any(&Objects::commands); }
    GantrelTellanAccelerationStructure* structure() { return any(&Objects::structures); }
    TLQAccelerationStructureDescriptor* tree() { return any(&Objects::trees); }
    GantrelTellanResource* resource() {
        return once(2) ? static_cast<GantrelTellanResource*>(buffer()) : texture();
    }
    template <class T>
    T* perhaps(Ref<T> Objects::*object) {
        return once(8) ? nullptr : (someObjects().*object).get();
    }
    std::uint64_t address() { return objects.buffers[0]->gpuAddress() + 4 * below(4096); }

    TLQ4BufferRange memory() { return {address(), number()}; }

    TLQSize size() { return {little(), little(), little()}; }
    TLQSize threads() { return {1 + below(8), 1 + below(4), once(8) ? number() : 1}; }
    TLQOrigin origin() { return {little(), little(), once(4) ? little() : 0}; }
    TLQRegion region() { return {origin(), size()}; }
    TLQRange range() { return {number(), little()}; }
    TLQTensorSlice slice() { return {{below(3), below(3)}, {little(), little()}}; }

    static constexpr std::size_t most = 200;
    /// As many as any range that is not refused.
    template <class T>
    T* const* array(T* (AnyArguments::*draw)()) {
        static thread_local std::array<T*, most> objects;
        for (auto& object : objects) object = (this->*draw)();
        return objects.data();
    }
    const std::uint64_t* numbers() {
        for (auto& value : _numbers) value = number();
        return _numbers.data();
    }
    const float* reals() {
        for (auto& value : _reals) value = real();
        return _reals.data();
    }
    const void* bytes() const { return _bytes.data(); }
    std::uint64_t byteCount() { return once(8) ? below(_bytes.size()) : below(300); }

    /// Half of what calls get is of this thread alone. Between two calls it releases all that and
    /// makes it anew, also while encoders still use it.
    bool ownsSome = false;
    void beginCall() {
        if (!ownsSome || (_own && !once(100))) return;
        _own = std::make_unique<Objects>(objects.device);
        ++releases;
    }
    std::uint64_t releases = 0;
    Objects& someObjects() { return _own && once(2) ? *_own : objects; }

    Objects& objects;

private:
    template <class T>
    T* any(std::vector<Ref<T>> Objects::*list) {
        const auto& objects = someObjects().*list;
        const auto index = below(objects.size() + 1);
        return index == objects.size() ? nullptr : objects[index].get();
    }

    std::unique_ptr<Objects> _own;

    std::mt19937_64 _random;
    std::array<std::uint64_t, most> _numbers;
    std::array<float, most> _reals;
    std::vector<std::uint8_t> _bytes = std::vector<std::uint8_t>(100000, 7);
};

}  // namespace Zarn
