#include "driver/compute/compute_context.h"

#include <algorithm>
#include <optional>

#include "driver/common/bits.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/compute/threadgroup_shape.h"
#include "driver/device/compiler_setup.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/compute_variant.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/resource.h"

namespace Zarn {
namespace {

/// Slots of the driver's buffers.
enum Slot : std::uint32_t {
    dispatchSlot = 35,
    threadsSlot = 36,
    divisionTableSlot = 37,
    imageStatesSlot = 42,
    pixelBackEndStatesSlot = 43,
    imageExtrasSlot = 46,
    samplerStatesSlot = 47,
    passSlot = 49,
    pipelinesSlot = 50,
    functionTablesSlot = 51,
    sliceSlot = 55,
    linkTableSlot = 56,
    constructorTableSlot = 58,
    accelerationStructuresSlot = 59,
    tensorsSlot = 64,
    wholeDispatchSlot = 67,
    toolsSlot = 68,
};

constexpr std::uint32_t usageRead = 1;

/// Which part of the application's dispatch a launch is. All 0: the whole.
struct DispatchSlice {
    ComputeSize firstThreadgroup, threadgroups;  ///< `threadgroups` and `grid`: of the whole
    ComputeSize firstThread, grid;
    std::uint32_t isSlice;
};
static_assert(sizeof(DispatchSlice) == 52);

/// Of a dispatch whose threads are vertices, when nobody has set one.
constexpr std::array<std::uint32_t, 6> noStageInRegion{};

constexpr ComputeSize gridOf(const ComputeSize& threadgroups, const ComputeSize& threads) {
    return {threadgroups.x * threads.x, threadgroups.y * threads.y, threadgroups.z * threads.z};
}

/// Threadgroups that a core takes at once. Command buffers that others may overtake take fewer.
constexpr std::uint32_t fullBudget = 96, smallBudget = 16;
std::uint32_t threadgroupBudget(const CommandBuffer& commandBuffer) {
    const auto priority = commandBuffer.priority;
    return priority == 1 || priority == 2 ? smallBudget : fullBudget;
}

const DataBufferConfigurations& poolConfigurations(const Device& device) {
    static const auto configurations = dataBufferConfigs(device.coreConfiguration);
    return configurations;
}

}  // namespace

ComputeContext::ComputeContext(Device& device, const Configuration& configuration)
    : bindings(processOptions().bounds, device.deferred->nullTexture,
               device.deferred->defaultResource->gpuAddress()),
      common(device, configuration.commandBuffer, configuration.storage, poolConfigurations(device),
             configuration.coreMode),
      loader(common.buffers, configuration.coreMode == 0 ? poolArguments : poolRecords),
      substreams(common.buffers, configuration.substreamCount),
      controlFlow(*this),
      threadgroupBatches(*this, configuration.onlyBlits),
      _concurrent(configuration.concurrent),
      _encoderIdentifier(configuration.encoderIdentifier) {
    auto& telemetry = device.runtimeDevice.telemetry();
    if (configuration.onlyBlits) {
        telemetry.use(TelemetryFeature::Blit);
        return;
    }
    telemetry.use(TelemetryFeature::Compute);
    telemetry.use(_concurrent ? TelemetryFeature::ConcurrentCompute
                              : TelemetryFeature::SequentialCompute);
}

// ---- The pass

void finishComputeCommand(ContextCommon& common, ZarnComputeCommandRec& body,
                          std::uint64_t encoderIdentifier,
                          const TLQSampleBufferAttachment& samples) {
    body.streamEnd = common.buffers.reserveStream(poolComputeStream, sizeof(ComputeEnd)).gpu;
    common.buffers.writeStream(poolComputeStream, ComputeEnd{});
    body.identification.identifier[0] = std::uint32_t(encoderIdentifier);
    body.identification.identifier[1] = std::uint32_t(encoderIdentifier >> 32);
    constexpr auto none = CounterSample::none;
    body.counterSample = {none, none, none};
    if (const auto* buffer = static_cast<ZarnTLQCounterSampleBuffer*>(samples.sampleBuffer.get())) {
        GantrelResourceListAddResource(common.storage.resourceList, buffer->buffer()->_res,
                                       resourceUsageTimestamps);
        TLQResourceListAddResource(common.storage.apiResourceLists[0], samples.sampleBuffer.get());
        body.counterSample = {buffer->buffer()->resourceID(), samples.startOfEncoderSampleIndex,
                              samples.endOfEncoderSampleIndex};
    }
    common.spill.encode(body.spill, common.device.compiler->utilityPrograms.utility);
}

void ComputeContext::beginComputePass() {
    constexpr std::uint32_t kickClustered = 28;
    _body = &common.newCommand<ZarnComputeCommandRec>(CommandType::compute);
    _body->kickControl = kickClustered;
    _body->hardwareSubstreams = substreams.count() != 0;
    _body->preemptionAllowed = !common.commandBuffer.finePreemptionDisabled;
    _body->boundsBit5 = processOptions().bounds.get<ShaderBufferBounds::Checked5>();
    common.spill = SpillInfoGen2();
    common.contextSwitcher.setupComputeCommand(*_body, common.buffers);
    for (auto& slot : _body->slots) slot = common.buffers.allocate(poolArguments, 8, 8).gpu;
    _body->slotsValid = 1;
    _body->controlStream = common.buffers.reserveStream(poolComputeStream, sizeof(ComputeEnd)).gpu;

    _dispatched = _cacheFlush = _programIsResident = false;
    _tracker.clear();
    substreams.beginPass();
    threadgroupBatches.beginNext();
    _deviceTables.forget();
    bindings.forgetResidency();
}

bool ComputeContext::endComputePass(const std::string& label,
                                    const TLQSampleBufferAttachment& samples, bool skip,
                                    bool isLast) {
    substreams.endRegion();
    const bool measures = std::any_of(_timestamps.begin(), _timestamps.end(),
                                      [](const TimestampList& list) { return !list.empty(); });
    if (skip || controlFlow.hasFailed() || (!_dispatched && !common.hasOrder() && !measures)) {
        common.record().skip = 1;
    } else if (!_dispatched) {
        encodeBarrier();
    }
    if (substreams.count() != 0) substreams.write(SubstreamSelect{});
    finishComputeCommand(common, *_body, _encoderIdentifier, samples);
    if (measures) {
        common.encodeTimestampLists({&_timestamps[0], &_timestamps[1], &_timestamps[2], nullptr});
        for (auto& list : _timestamps) list.clear();
    }
    common.device.runtimeDevice.telemetry().raise(
        TelemetryMaximum::MaxConcurrentComputeDispatchCount, std::max(_launches, _mostLaunches));
    _launches = _mostLaunches = 0;
    _body = nullptr;
    const bool complete = common.endCommand(label, isLast);
    // Whoever ended a construct that failed knows already.
    _isComplete &= controlFlow.hasFailed() ? !controlFlow.isOpen() : complete;
    return _isComplete;
}

void ComputeContext::restartComputePass(const TLQSampleBufferAttachment& samples) {
    std::optional<ComputeSubstreams::Continuation> recording;
    if (substreams.isRecording()) recording = substreams.continuation();
    // What earlier dispatches read of the pass's memory stays alive with its storage.
    endComputePass({}, samples, false, false);
    beginComputePass();
    if (recording) {
        beginVirtualSubstreams();
        substreams.continueRegion(*recording);
    }
    _declared.useAgain(common);
    if (!_concurrent) return;
    for (const auto& [resource, usage, groupUsage] : _declared.resources()) {
        _tracker.addResource(resource->resourceID(), usage);
    }
}

// ---- State

void ComputeContext::setPipeline(const ComputePipeline& pipeline) {
    _programIsResident = _programIsResident && _pipeline->variant == pipeline.variant;
    _pipeline = &pipeline;
    const auto bindTable = [&](Slot slot, const HeapBuffer* table) {
        if (table)
            bindings.setAddress(slot, table->gpuAddress(), table->resource());
        else
            bindings.setAddress(slot, 0, nullptr);
    };
    if (pipeline.variant->usesLinkTables()) {
        bindTable(linkTableSlot, pipeline.linked.state.got.get());
        bindTable(constructorTableSlot, pipeline.linked.state.globalConstructors.get());
    }
    if (pipeline.variant->usesFastIntegerDivide()) {
        bindTable(divisionTableSlot, &common.device.driverPipelines->divisionTable());
    }
}

void ComputeContext::countBatches(std::uint32_t first, std::uint32_t last) {
    _body->identification.firstBatch = first;
    _body->identification.lastBatch = last;
}

// ---- Dispatches

/// A list that is full drops the whole record, so the pass goes on in a new one before.
void ComputeContext::makeRoom(std::uint64_t resources) {
    if (!_dispatched || common.storage.resourceList->room() >= resources) return;
    if (controlFlow.isOpen()) return controlFlow.fail();
    restartComputePass();
}

bool ComputeContext::canDispatch(const ComputeSize& threads) const {
    return _pipeline && threads.count() != 0 && threads.count() <= _pipeline->maximumThreads;
}

void ComputeContext::prepareLaunch() {
    constexpr std::uint64_t others = 32;  // pools, programs, data buffers
    const auto& arguments = _pipeline->variant->arguments;
    makeRoom(arguments.usedBuffers.count() + 3 * arguments.usedTextures.count() + others);
}

/// For what is dispatched as a whole.
bool ComputeContext::prepareDispatch(const ComputeSize& threads) {
    if (!canDispatch(threads)) return false;
    prepareLaunch();
    if (slicesDispatches()) bindRecord(sliceSlot, DispatchSlice{});
    return true;
}

void ComputeContext::describeDispatch(const ComputeSize& threadgroups, const ComputeSize& threads,
                                      const ComputeSize& grid) {
    auto& table = bindings.driver;
    table.threadgroups = threadgroups;
    table.threadsPerThreadgroup = threads;
    table.threads = std::uint16_t(threads.count());
    table.rowThreads = std::uint16_t(threads.x * threads.y);
    table.byRowThreads = FastDivide<std::uint16_t>::by(table.rowThreads);
    table.byWidth = FastDivide<std::uint16_t>::by(threads.x);
    table.grid = grid;
}

/// Large dispatches are cut, so that others get their turn in between, unless the program looks at
/// them as a whole.
bool ComputeContext::slicesDispatches() const {
    return common.device.options.get<DeviceOptions::SplitDispatches>() &&
           _workStage == WorkStage::dispatch && !_pipeline->variant->readsWholeDispatch();
}

void ComputeContext::dispatchThreadgroups(const ComputeSize& threadgroups,
                                          const ComputeSize& threads) {
    if (!canDispatch(threads)) return;
    if (!slicesDispatches()) return launchThreadgroups(threadgroups, threads);
    constexpr std::uint32_t rows = 64;
    auto slice = threadgroups;
    for (std::uint32_t row = 0; row < threadgroups.y; row += slice.y) {
        slice.y = std::min(rows, threadgroups.y - row);
        bindRecord(sliceSlot, DispatchSlice{{0, row, 0},
                                            threadgroups,
                                            {0, row * threads.y, 0},
                                            gridOf(threadgroups, threads),
                                            1});
        launchThreadgroups(slice, threads);
    }
}

void ComputeContext::launchThreadgroups(const ComputeSize& threadgroups,
                                        const ComputeSize& threads) {
    prepareLaunch();
    const ComputeSize record[] = {threadgroups, threads};
    const auto address = bindRecord(dispatchSlot, record);
    bindings.setAddress(threadsSlot, address + sizeof(ComputeSize), recordsResource());
    describeDispatch(threadgroups, threads, gridOf(threadgroups, threads));
    performEnqueueKernel(LaunchForm::direct, 0);
}

void ComputeContext::dispatchThreads(const ComputeSize& grid, const ComputeSize& threads) {
    if (!prepareDispatch(threads)) return;
    const ComputeSize record[] = {grid, {1, 1, 1}};
    const auto address = bindRecord(dispatchSlot, record);
    bindings.setAddress(threadsSlot, address + sizeof(ComputeSize), recordsResource());
    describeDispatch({}, threads, grid);
    performEnqueueKernel(LaunchForm::direct, 0);
}

void ComputeContext::dispatchThreadgroupsFromMemory(std::uint64_t address,
                                                    GantrelTellanResource* resource,
                                                    const ComputeSize& threads) {
    if (!prepareDispatch(threads)) return;
    if (resource) useResource(*resource, usageRead);
    if (choosesShapeOnGPU()) return launchWithChosenShape(address, threads, false);
    bindings.setAddress(dispatchSlot, address, resource);
    bindRecord(threadsSlot, threads);
    describeDispatch({}, threads, {});
    performEnqueueKernel(LaunchForm::threadgroupsFromMemory, address);
}

void ComputeContext::dispatchThreadsFromMemory(std::uint64_t address,
                                               GantrelTellanResource* resource) {
    if (!prepareDispatch({1, 1, 1})) return;
    if (resource) useResource(*resource, usageRead);
    if (choosesShapeOnGPU()) return launchWithChosenShape(address, {}, true);
    launchAllFromMemory(address, resource);
}

/// Links of conditions may leave out the place where the program runs, or come by more often.
bool ComputeContext::choosesShapeOnGPU() const {
    return allowsOtherShapes() && !controlFlow.isOpen() && !substreams.isRecording() &&
           !(_concurrent && substreams.count() != 0);
}

void ComputeContext::launchWithChosenShape(std::uint64_t size, const ComputeSize& threads,
                                           bool sizeInThreads) {
    const auto& variant = *_pipeline->variant;
    const auto threadgroups = threadgroupBudget(common.commandBuffer);
    ThreadgroupRequest request;
    request.size = size;
    request.threads[0] = std::uint16_t(threads.x);
    request.threads[1] = std::uint16_t(threads.y);
    request.threads[2] = std::uint16_t(threads.z);
    request.maximumThreads = std::uint16_t(variant.maximumThreads);
    request.residentThreads = std::uint16_t(variant.residentThreads);
    request.coreThreadgroups = std::uint16_t(threadgroups);
    request.allThreadgroups =
        std::uint16_t(threadgroups * common.device.coreConfiguration.coreCount);
    request.sizeInThreads = sizeInThreads;
    launchAllFromMemory(threadgroupBatches.add(request), nullptr);
}

void ComputeContext::launchAllFromMemory(std::uint64_t address, GantrelTellanResource* resource) {
    constexpr ComputeSize one{1, 1, 1};
    bindings.setAddress(dispatchSlot, address, resource);
    bindRecord(threadsSlot, one);
    describeDispatch({}, one, {});
    performEnqueueKernel(LaunchForm::allFromMemory, address);
}

void ComputeContext::executeKernelThreads(const ComputePipeline& kernel,
                                          const BoundArguments& arguments, const ComputeSize& grid,
                                          const ComputeSize& threads) {
    const auto* const application = _pipeline;
    const auto table = std::exchange(_table, arguments);
    _workStage = WorkStage::blit;
    setPipeline(kernel);
    dispatchThreads(grid, threads);
    if (application) {
        setPipeline(*application);
    } else {
        _pipeline = nullptr;
        _programIsResident = false;
    }
    _table = table;
    _workStage = WorkStage::dispatch;
}

void ComputeContext::writeDriverLaunch(const DriverLaunch& launch, eZarnDataBufferPools stream) {
    const auto use = [&](GantrelTellanResource& resource) {
        GantrelResourceListAddResource(common.storage.resourceList, resource._res,
                                       resourceUsageDriverPrograms);
    };
    launch.kernel.enumResources(use);
    ComputeDriverArgumentTable table{};
    table.threadsPerThreadgroup = launch.threads;
    table.grid = launch.grid;
    const auto bind = [&](std::uint32_t slot, std::uint64_t address) {
        table.buffers[slot - ComputeDriverArgumentTable::firstSlot] = address;
    };
    if (launch.kernel.variant->usesFastIntegerDivide()) {
        const auto& divisors = common.device.driverPipelines->divisionTable();
        use(*divisors.resource());
        bind(divisionTableSlot, divisors.gpuAddress());
    }
    // Some programs have an argument of their own in that slot.
    for (const auto& [slot, address] : launch.buffers) bind(slot, address);
    loader.emitComputeProgramVariantAndArguments(*launch.kernel.variant, table, {},
                                                 {.stream = stream, .link = substreams.link()});
}

// ---- The launch

/// The program takes any size of threadgroup, and nothing in its memory depends on it.
bool ComputeContext::allowsOtherShapes() const {
    const auto& variant = *_pipeline->variant;
    return !_pipeline->linked.state.readsTGSRs && variant.allowsThreadgroupShapes &&
           variant.threadgroupMemory == 0 && variant.threadgroupArguments.empty();
}

void ComputeContext::reshapeThreadgroup() {
    const auto& variant = *_pipeline->variant;
    auto& table = bindings.driver;
    table.threadsPerThreadgroup =
        directTGSizeOptimization(table.threadsPerThreadgroup, table.grid,
                                 {_pipeline->maximumThreads, variant.residentThreads,
                                  threadgroupBudget(common.commandBuffer)});
}

/// Arguments in threadgroup memory lie behind what the program takes for itself.
std::uint32_t ComputeContext::layOutThreadgroupMemory() {
    constexpr std::uint32_t isThreadgroupMemory = 1u << 31;
    auto& table = bindings.driver;
    auto total = _pipeline->variant->threadgroupMemory;
    for (const auto argument : _pipeline->variant->threadgroupArguments) {
        table.threadgroupOffsets[argument] = total | isThreadgroupMemory;
        total += table.threadgroupLengths[argument];
    }
    // What functions that were linked to the program keep there.
    constexpr std::uint32_t simdGroupThreads = 32;
    const auto& linked = _pipeline->linked.state;
    const auto simdGroups = _pipeline->variant->maximumThreads / simdGroupThreads;
    const auto threads = table.threadsPerThreadgroup.count();
    return total +
           std::uint32_t(simdGroups * linked.maxSGPRLMSize + threads * linked.maxLMSpillSize);
}

/// Tells the kernel what the dispatch needs when it is put aside. More memory than a threadgroup
/// needs keeps others off its core; answers how much to ask for.
std::uint32_t ComputeContext::limitThreadgroups(std::uint32_t threadgroupMemory) {
    constexpr std::uint32_t limitingMemory = 4096;
    constexpr std::uint32_t lowestPriority = 2;
    const auto& table = bindings.driver;
    const auto image = loader.imageBlockMemory(*_pipeline->variant);
    const auto priority = common.commandBuffer.priority;
    const bool limits = priority == lowestPriority || (priority == 1 && allowsOtherShapes());
    auto memory = threadgroupMemory + image;
    if (limits) memory = std::max(memory, limitingMemory);

    const auto threads =
        table.grid.count() ? std::uint32_t(table.threadsPerThreadgroup.count()) : 0;
    common.spill.checkSpillParamsForCompute(_pipeline->spill, threads);
    const SpillInfoGen2::Dispatch dispatch{
        _pipeline->registers, memory, threads,
        std::uint32_t(std::min<std::uint64_t>(table.grid.count(), ~0u)), !_concurrent};
    if (priority == lowestPriority && !common.commandBuffer.finePreemptionDisabled) {
        memory = std::max(memory, common.spill.checkPreemptionAndLimitThreadgroups(dispatch));
    } else {
        common.spill.checkPreemption(dispatch);
    }
    return memory - image;
}

void ComputeContext::bindDeviceTables() {
    const auto tables = _deviceTables.use(common, _body->samplerPool);
    if (!tables) return;
    const std::pair<Slot, std::uint64_t> bound[] = {
        {imageStatesSlot, tables->imageStates},
        {pixelBackEndStatesSlot, tables->pixelBackEndStates},
        {imageExtrasSlot, tables->imageExtras},
        {samplerStatesSlot, tables->samplerStates},
        {pipelinesSlot, tables->pipelines},
        {functionTablesSlot, tables->functionTables},
        {accelerationStructuresSlot, tables->accelerationStructures},
        {tensorsSlot, tables->tensorStates},
    };
    for (const auto& [slot, address] : bound) bindings.setAddress(slot, address, nullptr);
    bindRecord(passSlot, PassConstants{.indirectCommandBuffers = tables->indirectCommandBuffers,
                                       .pipelines = tables->pipelines,
                                       .privateData = usePrivateData(common)});
    if (bindings.address(stageInRegionSlot) == 0) bindRecord(stageInRegionSlot, noStageInRegion);
}

void ComputeContext::bindWholeDispatch() {
    const std::uint64_t record[] = {bindings.address(toolsSlot), bindings.address(dispatchSlot),
                                    bindings.address(threadsSlot),
                                    bindings.address(stageInRegionSlot)};
    bindRecord(wholeDispatchSlot, record);
}

void ComputeContext::makeProgramResident() {
    if (_programIsResident) return;
    _programIsResident = true;
    _pipeline->enumResources([&](GantrelTellanResource& resource) {
        GantrelResourceListAddResource(common.storage.resourceList, resource._res,
                                       resourceUsageDriverPrograms);
    });
}

ArgumentSources ComputeContext::userSources() {
    return hasTable() ? _completeTable.of(_table.sources) : bindings.sources();
}

bool ComputeContext::writesCompressedTextures() const {
    const auto& bound = hasTable() ? *_table.compressedTextures : bindings.compressedTextures();
    return (bound & _pipeline->variant->arguments.texturesWritten).any();
}

void ComputeContext::performEnqueueKernel(LaunchForm form, std::uint64_t sizeAddress) {
    const auto& variant = *_pipeline->variant;
    const auto& arguments = variant.arguments;
    bindDeviceTables();
    if (variant.readsWholeDispatch()) bindWholeDispatch();
    makeProgramResident();
    const auto memory = layOutThreadgroupMemory();
    if (form == LaunchForm::direct && allowsOtherShapes()) reshapeThreadgroup();
    const auto grantedMemory = limitThreadgroups(memory);
    ComputeBindings::Visitor track;
    if (_concurrent) {
        track = [this](const GantrelTellanResource& resource, std::uint32_t usage) {
            _tracker.addResource(resource.resourceID(), usage);
        };
    }
    bindings.use(common, arguments, !hasTable(), track);
    if (writesCompressedTextures() || _pipeline->linked.state.hasTextureStores) {
        _cacheFlush = true;
        _body->cacheFlush = 1;
    }
    writeLaunch(form, sizeAddress, grantedMemory);
    common.barriers.workKindA |= std::uint32_t(_workStage);
    _dispatched = true;
    ++_launches;
    if (!_concurrent) {
        encodeBarrier();
        _cacheFlush = false;
    }
}

void ComputeContext::writeLaunch(LaunchForm form, std::uint64_t sizeAddress,
                                 std::uint32_t threadgroupMemory) {
    const auto write = [&](eZarnDataBufferPools stream) {
        loader.emitComputeProgramVariantAndArguments(
            *_pipeline->variant, bindings.driver, userSources(),
            {stream, form, sizeAddress, threadgroupMemory, substreams.link()});
    };
    if (!substreams.isRecording()) return write(poolComputeStream);
    constexpr auto recorded = poolRecordedLaunches;
    const auto* const start = common.buffers.reserveStream(recorded, sizeof(DirectLaunch)).cpu;
    write(recorded);
    const auto* const end = common.buffers.reserveStream(recorded, 0).cpu;
    substreams.addLaunch({start, end}, _cacheFlush);
}

// ---- Order

void ComputeContext::beginVirtualSubstreams() {
    using namespace Zarn::synchronise;
    substreams.beginRegion(_cacheFlush ? barrierWithCacheFlush : barrier, _concurrent);
    _cacheFlush = false;
}

void ComputeContext::endVirtualSubstreams() {
    substreams.endRegion();
    threadgroupBatches.beginNext();
}

void ComputeContext::encodeBarrier(bool allStages) {
    if (substreams.isRecording()) return substreams.addBarrier();
    using namespace Zarn::synchronise;
    synchronise(allStages     ? _cacheFlush ? barrierAllStagesWithCacheFlush : barrierAllStages
                : _cacheFlush ? barrierWithCacheFlush
                              : barrier);
    _mostLaunches = std::max(_mostLaunches, _launches);
    _launches = 0;
}

void ComputeContext::memoryBarrier(bool allStages) {
    encodeBarrier(allStages);
    _cacheFlush = false;
    threadgroupBatches.beginNext();
}

void ComputeContext::synchronise(Synchronise word) { substreams.write(word); }

void ComputeContext::updateFence(GantrelTellanFence& fence) {
    TLQResourceListAddResource(common.storage.apiResourceLists[0], &fence);
    common.fences.updates[0].insertFence(fence._fenceIndex);
}

void ComputeContext::waitForFence(GantrelTellanFence& fence) {
    TLQResourceListAddResource(common.storage.apiResourceLists[0], &fence);
    common.fences.waits[0].insertFence(fence._fenceIndex);
}

void ComputeContext::addTimestamp(TimestampPlace place, const ZarnTimestampEntry& entry) {
    _timestamps[std::size_t(place)].push_back(entry);
    if (place == TimestampPlace::commandBuffer) _body->commandBufferTimestamp = 1;
}

// ---- Encoders one behind the other

void ComputeContext::endEncoder() {
    // Without its end, a construct has links that lead nowhere.
    if (controlFlow.isOpen()) controlFlow.fail();
    substreams.endRegion();
    _tracker.removeBarrierUnlessNeeded();
}

void ComputeContext::beginNextEncoder(bool concurrent, std::uint64_t encoderIdentifier) {
    if (_dispatched && substreams.count() != 0) {
        substreams.join(_cacheFlush ? synchronise::barrierWithCacheFlush : synchronise::barrier);
        substreams.select(0);
        _tracker.merge(nullptr);
        _cacheFlush = false;
    } else if (_dispatched && _concurrent) {  // serial dispatches have their barriers already
        encodeBarrier();
        auto* const end = common.buffers.reserve(poolComputeStream, 0).cpu;
        auto* const barrier = reinterpret_cast<Synchronise*>(end) - 1;
        const bool mayRunOn = concurrent && !_cacheFlush;
        _tracker.merge(mayRunOn ? barrier : nullptr);
        _cacheFlush = false;
    }
    _concurrent = concurrent;
    threadgroupBatches.beginNext();
    _encoderIdentifier = encoderIdentifier;
    _pipeline = nullptr;
    _declared = {};
    _programIsResident = false;
    _deviceTables.forget();
    bindings.reset();
}

void ComputeContext::markEndOfEncoder(std::uint64_t nextEncoder) {
    auto& markers = common.commandBuffer.progressMarkers;
    // The record reports under the name of its last encoder.
    for (auto& marker : markers) {
        if (marker.reportingEncoder == _encoderIdentifier) marker.reportingEncoder = nextEncoder;
    }
    const auto reached = common.buffers.allocate(poolProgressMarkers, 1, 1);
    *reached.cpu = 0;
    markers.push_back({reached.cpu, _encoderIdentifier, nextEncoder});

    constexpr ComputeSize one{1, 1, 1};
    if (_concurrent || substreams.count() != 0) substreams.join(synchronise::barrier);
    writeDriverLaunch({common.device.driverPipelines->progressMarker(),
                       one,
                       one,
                       {{progressMarkerSlot, reached.gpu}}},
                      poolComputeStream);
    synchronise(synchronise::barrier);
}

// ---- Residency

void ComputeContext::useResource(GantrelTellanResource& resource, std::uint32_t usage) {
    common.useResourceCommon(resource, usage, usage);
    if (_concurrent) _tracker.addResource(resource.resourceID(), usage);
}

void ComputeContext::declareResource(GantrelTellanResource& resource, std::uint32_t usage) {
    _declared.use(common, resource, usage, usage);
    if (_concurrent) _tracker.addResource(resource.resourceID(), usage);
}

void ComputeContext::declareHeap(_TLQAllocation& heap) {
    _declared.useHeap(common, heap, usageRead);
}

void ComputeContext::declareResidencySet(GantrelTellanResidencySet& set) {
    _declared.useResidencySet(common, set, usageRead);
}

}  // namespace Zarn
