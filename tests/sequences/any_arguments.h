/// What applications pass to encoders, drawn at random: most of it sound, some of it missing, too
/// large, or just behind the end of something. Arrays are as long as their counts say.
#pragma once

#include <array>
#include <memory>
#include <random>
#include <span>
#include <tuple>
#include <vector>

#include "driver/device/device.h"
#include "driver/resources/counters.h"
#include "platform/gantrel/argument_table.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/indirect.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "platform/tellan/tlq_rasterization_rate_map.h"
#include "tests/device/new_device.h"

namespace Zarn {

/// The objects of a device. Threads may share them. Those that the GPU had no memory for are
/// missing.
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
    std::vector<Ref<_TLQHeap>> heaps;  ///< of all types
    Ref<GantrelTellanResidencySet> residencySet;
    Ref<TLQCounterSampleBuffer> samples;
    Ref<TLQCounterHeap> counters;
    Ref<GantrelTellanTensor> tensor;
    Ref<_TLQ4ArgumentTable> table;
    Ref<TLQLibrary> library;
    Ref<_TLQBinaryArchive> archive;
    Ref<GantrelTellanVisibleFunctionTable> functions;
    Ref<GantrelTellanIntersectionFunctionTable> intersections;
    Ref<_TLQTextureViewPool> views;
    Ref<_TLQRasterizationRateMap> rates;
    Ref<TLQResourceGroup> group;
    Ref<GantrelTellanIndirectArgumentEncoder> arguments;
    Ref<GantrelTellanBuffer> untouched;  ///< nobody names it

private:
    void makeMemory();
    void makeTrees();
    void makeSamplers();
    void makeKernels();
    void makeShapes();
    void makeCommands();
    void makeMeshesAndTiles();
    void makeResident();
    void makeTables();
};

class AnyArguments {
public:
    AnyArguments(Objects& objects, std::uint64_t seed) : objects(objects), _seed(seed) { begin(0); }

    /// From here on, all is drawn as it was the last time at this place, whatever came before.
    void begin(std::uint64_t place) {
        _place = place;
        _random.seed(_seed << 32 | place);
    }
    void beginNext() { begin(_place + 1); }
    /// Whatever `use` draws, the next draws are the same.
    template <class Use>
    void aside(Use use) {
        const auto seed = _random();
        const auto random = _random;
        _random.seed(seed);
        use();
        _random = random;
    }

    std::uint64_t below(std::uint64_t end) { return _random() % end; }
    bool once(std::uint64_t in) { return below(in) == 0; }
    /// Of slots, levels, enumerations; offsets and sizes.
    std::uint64_t number();
    /// Such that what is counted can be done in time.
    std::uint64_t little() { return once(8) ? number() : below(9); }
    float real() { return float(number()) - 2; }

    GantrelTellanBuffer* buffer() { return any(&Objects::buffers); }
    GantrelTellanTexture* texture() { return any(&Objects::textures); }
    /// That the pipelines draw to.
    GantrelTellanTexture* colorTarget();
    _TLQSamplerState* sampler() { return any(&Objects::samplers); }
    _TLQComputePipelineState* kernel() { return any(&Objects::kernels); }
    _TLQRenderPipelineState* shape() { return any(&Objects::shapes); }
    GantrelTellanIndirectCommandBuffer* commands() { return any(&Objects::commands); }
    GantrelTellanAccelerationStructure* structure() { return any(&Objects::structures); }
    TLQAccelerationStructureDescriptor* tree() { return any(&Objects::trees); }
    GantrelTellanResource* resource() {
        return once(2) ? static_cast<GantrelTellanResource*>(buffer()) : texture();
    }
    _TLQHeap* heap() { return any(&Objects::heaps); }
    GantrelTellanResidencySet* residencySet() { return perhaps(&Objects::residencySet); }
    GantrelTellanVisibleFunctionTable* functions() { return perhaps(&Objects::functions); }
    GantrelTellanIntersectionFunctionTable* intersections() {
        return perhaps(&Objects::intersections);
    }
    TLQResourceGroup* group() { return perhaps(&Objects::group); }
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
    std::uint64_t options() {
        return once(16) ? number() : below(4) << 4 | below(2) | below(3) << 8;
    }
    std::uint64_t format();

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
    const TLQRegion* regions() {
        for (auto& value : _regions) value = region();
        return _regions.data();
    }
    const TLQVertexAmplificationViewMapping* viewMappings() {
        return reinterpret_cast<const TLQVertexAmplificationViewMapping*>(numbers());
    }
    TLQColorAttachmentMap* attachmentMap() {
        _attachmentMap->setPhysicalIndex(number(), number());
        return _attachmentMap.get();
    }
    /// Any structures, some of them missing.
    GantrelInstancedStructures structures() { return {array(&AnyArguments::structure), below(9)}; }
    const void* bytes() const { return _bytes.data(); }
    std::uint32_t* word() { return once(4) ? nullptr : &_word; }
    std::uint64_t byteCount() { return once(8) ? below(_bytes.size()) : below(300); }

    /// Half of what calls get is of this thread alone. Between two calls it releases all that and
    /// makes it anew, also while encoders still use it.
    bool ownsSome = false;
    bool hasMemory = true;  ///< else nothing is made that cannot be without
    void beginCall() {
        if (!ownsSome || (_own && !once(300))) return;
        _own = std::make_unique<Objects>(objects.device);
        ++releases;
    }
    std::uint64_t releases = 0;
    Objects& someObjects() { return _own && once(2) ? *_own : objects; }
    /// Those that only this thread uses: for calls that one thread at a time may make.
    Objects& ownObjects() { return _own ? *_own : objects; }

    /// What a call has made takes a place among this thread's own objects, so that other calls get
    /// it; what was there is released.
    template <class Made>
    void keep(Ref<Made> made) {
        if (!made || !_own) return;
        if constexpr (std::is_base_of_v<GantrelTellanResource, Made>) {
            if (made->resourceSize() > largestKept) return;
        }
        std::apply([&](auto... places) { (put(made, places), ...); }, placesOfObjects);
    }
    template <class Answer>
    void keep(const Answer&) {}

    Objects& objects;

private:
    template <class T>
    T* any(std::vector<Ref<T>> Objects::*list) {
        const auto& objects = someObjects().*list;
        const auto index = below(objects.size() + 1);
        return index == objects.size() ? nullptr : objects[index].get();
    }

    static constexpr std::uint64_t largestKept = 4 << 20;  ///< calls work on all of an object
    static constexpr std::size_t mostKept = 20;
    static constexpr std::tuple placesOfObjects{
        &Objects::buffers,       &Objects::textures, &Objects::samplers,   &Objects::kernels,
        &Objects::shapes,        &Objects::commands, &Objects::structures, &Objects::depthStencil,
        &Objects::fence,         &Objects::event,    &Objects::heaps,      &Objects::residencySet,
        &Objects::samples,       &Objects::counters, &Objects::tensor,     &Objects::table,
        &Objects::library,       &Objects::archive,  &Objects::functions,  &Objects::views,
        &Objects::intersections, &Objects::rates,    &Objects::group,      &Objects::arguments};
    template <class Made, class Place>
    void put(Ref<Made>& made, Place place) {
        auto& there = (*_own).*place;
        if constexpr (std::is_same_v<Ref<Made>&, decltype(there)>) {
            there = made;
        } else if constexpr (std::is_same_v<std::vector<Ref<Made>>&, decltype(there)>) {
            if (there.size() < mostKept) return there.push_back(made);
            there[below(there.size())] = made;
        } else {
            return;
        }
        ++releases;
    }

    std::unique_ptr<Objects> _own;

    const std::uint64_t _seed;
    std::uint64_t _place = 0;
    std::mt19937_64 _random;
    std::array<std::uint64_t, most> _numbers;
    std::array<float, most> _reals;
    std::array<TLQRegion, most> _regions;
    std::uint32_t _word = 0;
    const Ref<TLQColorAttachmentMap> _attachmentMap = platform::make<TLQColorAttachmentMap>();
    std::vector<std::uint8_t> _bytes = std::vector<std::uint8_t>(100000, 7);
};

}  // namespace Zarn
