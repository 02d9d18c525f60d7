/*
 * Writes compute work into records for the kernel, each with a control stream of launches and
 * barriers. A dispatch first makes sure of room, which may end the record and begin another, then
 * describes its size in the driver's table, reports programs and bindings, settles its threadgroup
 * memory and writes the launch. The driver's own programs take a copy of that table and join the
 * same path at `performEnqueueKernel`, so the application's bindings survive them. Pipeline and
 * bindings outlive a record, but what was reported to it does not, so `beginComputePass` resets
 * all such knowledge. Work can be added only between the begin and the end of a pass.
 */
#include "driver/compute/compute_context.h"

#include <algorithm>
#include <optional>
#include <tuple>

#include "driver/compiler/compile_program.h"
#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/compute/threadgroup_shape.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/hardware/pass_constants.h"
#include "driver/programs/compute_variant.h"
#include "driver/programs/sampled_programs.h"
#include "driver/submission/pool_configurations.h"
#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/resource.h"
#include "platform/tellan/tlq_error.h"

namespace Zarn {
namespace {

/// Pools, programs and data buffers: what work may need beside its bindings.
constexpr std::uint64_t otherResources = 32;

constexpr std::uint32_t normalPriority = 1, lowestPriority = 2;

/// The program takes any size of threadgroup, and nothing in its memory depends on it.
bool allowsOtherShapes(const ComputePipeline& pipeline) {
    const auto& variant = *pipeline.variant;
    const auto& linked = pipeline.linked.state;
    // All five have to hold, because `prepareThreadgroups` changes the shape only after it has
    // placed the arguments and counted the memory.
    return !linked.readsTGSRs && linked.maxLMSpillSize == 0 && variant.allowsThreadgroupShapes &&
           variant.threadgroupMemory == 0 && variant.threadgroupArguments.empty();
}

/// What functions that are linked to the program look up. Its pipeline uses their memory.
void bindLinkTables(const ComputePipeline& pipeline, ComputeDriverArgumentTable& table) {
    if (!pipeline.variant->usesLinkTables()) return;
    const auto linked = pipeline.linked.indirectWords();
    // The table's array starts at the driver's first slot, hence the subtraction. These writes go
    // past `setAddress`, so no resource is noted for `use` to report.
    table.buffers[ComputeSlot::linkTable - firstDriverSlot] = linked.words[0];
    table.buffers[ComputeSlot::constructorTable - firstDriverSlot] = linked.words[1];
}

constexpr std::uint64_t mostMemory = 255 * 256;  // that a launch can ask for

/// Arguments in threadgroup memory lie behind what the program takes for itself. Answers where they
/// end.
std::uint64_t placeThreadgroupArguments(const ComputeProgramVariant& program,
                                        ComputeDriverArgumentTable& table) {
    // A program with 64 bytes of its own and arguments of 32 and 16 bytes gets the offsets 64 and
    // 96 and the end 112. The sum has 64 bits, so that `prepareThreadgroups` can still refuse what
    // is too large.
    std::uint64_t end = program.threadgroupMemory;
    for (const auto argument : program.threadgroupArguments) {
        table.threadgroupOffsets[argument] = std::uint32_t(end) | inThreadgroupMemory;
        end += table.threadgroupLengths[argument];
    }
    return end;
}

// Shared by all contexts. With `constinit` it is ready before any dynamic initialisation runs.
constinit PoolConfigurations poolConfigurations(dataBufferConfigs);

}  // namespace

ComputeContext::ComputeContext(ContextCommon& common, const Configuration& configuration)
    : common(common),
      stream(configuration.stream),
      bindings(processOptions().bounds, common.device.deferred->nullTexture,
               common.device.deferred->defaultResource->gpuAddress()),
      loader(common.buffers, common.buffers.coreMode == 0 ? poolArguments : poolRecords),
      substreams(common.buffers, stream, configuration.substreamCount),
      controlFlow(*this),
      threadgroupBatches(*this, configuration.onlyBlits),
      indirectExecution(*this),
      _concurrent(configuration.concurrent),
      _canBeJoined(configuration.canBeJoined),
      _encoderIdentifier(configuration.encoderIdentifier),
      _sampled(configuration.sampled),
      _samples(configuration.samples),
      _guestBody(configuration.guestBody),
      _stage(configuration.stage),
      _priority(_guestBody ? normalPriority : common.commandBuffer.priority) {
    // Stands before the return below, because passes in a guest body are captured too.
    loader.tracker.isEnabled = _sampled && _sampled->captures();
    // A guest body is part of somebody else's record, which has its own name, telemetry and trace.
    if (_guestBody) return;
    nameEncoder(_encoderIdentifier);
    auto& telemetry = common.device.runtimeDevice.telemetry();
    if (configuration.onlyBlits) {
        telemetry.use(TelemetryFeature::Blit);
        return;
    }
    telemetry.use(TelemetryFeature::Compute);
    telemetry.use(_concurrent ? TelemetryFeature::ConcurrentCompute
                              : TelemetryFeature::SequentialCompute);
    trace(EncoderEvent::begins);
}

// `ground` has to exist before the context that is built on it, so it sits in a base of its own.
EncoderComputeContext::EncoderComputeContext(Device& device, CommandBuffer& commandBuffer,
                                             const Configuration& configuration)
    : EncoderGround{{device, commandBuffer, *commandBuffer.owner->commandBufferStorage(),
                     poolConfigurations.of(device.coreConfiguration),
                     commandBuffer.owner->protectionOptions()}},
      ComputeContext(ground, configuration) {}

void ComputeContext::nameEncoder(std::uint64_t identifier) {
    _encoderIdentifier = identifier;
    // The low half comes first: 0x100000002 becomes 2 and 1.
    common.identification.identifier[0] = std::uint32_t(identifier);
    common.identification.identifier[1] = std::uint32_t(identifier >> 32);
    if (_sampled) _sampled->nameEncoder(common.identification);
}

// ---- The pass

CounterSample takeCounterSample(ContextCommon& common, TLQSampleBufferAttachment& samples) {
    constexpr auto none = CounterSample::none;
    if (!isSampled(samples)) return {none, none, none};
    auto* const buffer = static_cast<ZarnTLQCounterSampleBuffer*>(samples.sampleBuffer.get());
    GantrelResourceListAddResource(common.storage.resourceList, buffer->buffer()->_res,
                                   resourceUsageTimestamps);
    common.keep(buffer);
    const CounterSample taken{buffer->buffer()->resourceID(), samples.startOfEncoderSampleIndex,
                              samples.endOfEncoderSampleIndex};
    // An encoder may be spread over several records, and only the first that really runs may take
    // the start sample. A skipped record takes none, so it leaves the index for the next. The end
    // index stays for all of them.
    if (!common.record.header().skip) samples.startOfEncoderSampleIndex = TLQCounterDontSample;
    return taken;
}

void finishComputeCommand(ContextCommon& common, ZarnComputeCommandRec& body,
                          eZarnDataBufferPools stream, SpillInfoGen2& spill,
                          TLQSampleBufferAttachment& samples) {
    // Reserving does not move the stream on, so this is the address of the end word that the next
    // line writes.
    body.streamEnd = common.buffers.reserveStream(stream, sizeof(ComputeEnd)).gpu;
    common.buffers.writeStream(stream, ComputeEnd{});
    body.identification = common.identification;
    body.counterSample = takeCounterSample(common, samples);
    // Comes last, since each launch of the pass may have raised what the spill memory must hold.
    spill.encode(body.spill, common.device.compiler->utilityPrograms.utility);
}

void ComputeContext::beginComputePass() {
    if (_guestBody) {
        _body = _guestBody;
        *_body = {};
    } else {
        _body = &common.record.newCommand<ZarnComputeCommandRec>(CommandType::compute);
    }
    _body->kickControl = kickClustered;
    _body->hardwareSubstreams = substreams.count() != 0;
    _body->preemptionAllowed = !common.commandBuffer.finePreemptionDisabled;
    _body->boundsBit5 = processOptions().bounds.get<ShaderBufferBounds::Checked5>();
    // `_buildsTrees` is not reset with the other flags: once set, it marks each later record of
    // the encoder as well.
    _body->sparseKernels = _body->buildsTrees = _buildsTrees;
    _spill = SpillInfoGen2();
    common.contextSwitcher.setupComputeCommand(*_body, common.buffers);
    for (auto& slot : _body->slots) slot = common.buffers.allocate(poolArguments, 8, 8).gpu;
    _body->slotsValid = 1;
    // A pass without launches may hold nothing but its end word, so the start address needs room
    // for that much.
    _body->controlStream = common.buffers.reserveStream(stream, sizeof(ComputeEnd)).gpu;

    _firstMarker = std::uint32_t(common.commandBuffer.progressMarkers.size());
    // All of this speaks of one record. `_pipeline` and the bindings stay, so the next dispatch
    // has to report the program, the device tables and the bound resources again.
    _dispatched = _takesPart = _cacheFlush = _programIsResident = _lacksRoom = false;
    _tracker.clear();
    substreams.beginPass();
    threadgroupBatches.beginNext();
    _knowsDeviceTables = false;
    bindings.forgetResidency();
}

void ComputeContext::markTreeBuilder() {
    // The flag is for records to come, the body's bits for the present one, so a pass must be
    // open.
    _buildsTrees = true;
    _stage = WorkStage::accelerationStructure;
    common.barriers.countedAs = std::uint32_t(_stage);
    _body->sparseKernels = _body->buildsTrees = 1;
}

void ComputeContext::endComputePass(const std::string& label, bool isLast) {
    TLQSampleBufferAttachment none;
    auto& samples = _samples ? *_samples : none;
    if (_guestBody && !isLast) traceEnd();
    // Open regions and indirect work are closed first, since they may still write to the stream
    // that ends below.
    substreams.endRegion();
    indirectExecution.close();
    const bool hasTimestamps = std::any_of(_timestamps.begin(), _timestamps.end(),
                                           [](const TimestampList& list) { return !list.empty(); });
    // Must be settled before `finishComputeCommand`, which looks at whether the record is skipped
    // when it takes the samples. Samples and timestamps need a record even without work. Whether a
    // guest's record is skipped is for its owner to say.
    if (!_guestBody) skipUnlessNeeded(hasTimestamps || (isLast && isSampled(samples)));
    if (substreams.count() != 0) substreams.write(SubstreamSelect{});
    finishComputeCommand(common, *_body, stream, _spill, samples);
    if (hasTimestamps) {
        common.encodeTimestampLists({&_timestamps[0], &_timestamps[1], &_timestamps[2], nullptr});
        for (auto& list : _timestamps) list.clear();
    }
    // `_mostLaunches` learns of a group of launches only at the barrier behind it, so the last
    // group is compared here. Three launches, a barrier and five launches give 5.
    common.device.runtimeDevice.telemetry().raise(
        TelemetryMaximum::MaxConcurrentComputeDispatchCount, std::max(_launches, _mostLaunches));
    _launches = _mostLaunches = 0;
    _body = nullptr;
    if (!_guestBody) common.record.endCommand(label, isLast);
}

/// What has nothing to do but to keep others in order does that with a barrier.
void ComputeContext::skipUnlessNeeded(bool measures) {
    // A construct still open at the end is an error that nobody has reported yet, so it is told
    // apart from a failure that was closed.
    if (controlFlow.hasFailed() && controlFlow.isOpen()) {
        common.record.drop("A condition of a compute encoder has no end");
    } else if (controlFlow.hasFailed() || common.commandBuffer.owner->skipRender() ||
               (!_dispatched && !_takesPart && !common.hasOrder() && !measures)) {
        common.record.skip();  // whoever ended a construct that failed knows already
    } else if (!_dispatched) {
        encodeBarrier();
    }
}

/// The kernel orders records by what they write and read. Resources that it does not track say
/// nothing of that, so the proxy does, which hardware blits use between the two. It is the same for
/// all records: nobody waits for one without work, nor for others through it.
void ComputeContext::suspendComputePass() {
    // Has to be asked for before `endComputePass`, which ends the region.
    if (substreams.isRecording()) _suspendedRegion = substreams.continuation();
    // Written here and read in `resumeComputePass`, so that the kernel runs the next record after
    // this one.
    common.bindTrackedProxyResource(resourceUsageReadWrite);
    traceEnd();
    endComputePass({}, false);
}

void ComputeContext::resumeComputePass() {
    trace(EncoderEvent::passRestarts);
    trace(EncoderEvent::begins);
    beginComputePass();
    common.bindTrackedProxyResource(resourceUsageRead);
    // The exchange empties the member, so a region is continued once and not again by a later
    // restart.
    if (const auto region = std::exchange(_suspendedRegion, std::nullopt)) {
        beginVirtualSubstreams();
        substreams.continueRegion(*region);
    }
    // The application declares these once for the whole encoder, so they are repeated for the new
    // record, and for the tracker, which `beginComputePass` has cleared. Bound resources need no
    // such step: their marks are set again and the next dispatch reports them.
    for (const auto* const used : {&_declared, &_task}) {
        used->useAgain(common);
        used->each([this](auto& resource, std::uint32_t usage) { track(resource, usage); });
    }
}

// ---- State

void ComputeContext::setPipeline(const ComputePipeline& pipeline) {
    // Setting the same pipeline again costs no second report. Another one has to be reported by
    // the next dispatch.
    _programIsResident = _programIsResident && _pipeline == &pipeline;
    _pipeline = &pipeline;
    bindLinkTables(pipeline, bindings.driver);
    if (pipeline.variant->usesFastIntegerDivide()) bindDivisionTable();
}

void ComputeContext::bindDivisionTable() {
    const auto& table = common.device.driverPipelines->divisionTable();
    // `dispatch` does not do this itself, so the table stays bound from here on, also across
    // restarts.
    bindings.setAddress(ComputeSlot::divisionTable, table.gpuAddress(), table.resource());
}

// ---- Dispatches

/// A list that is full drops the whole record, so the pass goes on in a new one before.
bool ComputeContext::makeRoom(std::uint64_t resources) {
    if (common.storage.resourceList->room() >= resources) return true;
    // A record that belongs to somebody else cannot be ended here. The flag keeps the reason after
    // the dispatch has been refused.
    if (_guestBody) {
        _lacksRoom = true;
        return false;
    }
    if (!_dispatched) return true;  // a new record has no more
    // A restart would leave the begin of the condition in one record and its end in another. The
    // dispatch goes on, but `skipUnlessNeeded` lets the record not run.
    if (controlFlow.isOpen()) {
        controlFlow.fail();
    } else {
        restartComputePass();
    }
    return true;
}

/// False for a launch of nothing, and for one that cannot be, which is an error.
bool ComputeContext::isPossible(const ComputePipeline& pipeline, const ComputeSize& threads) const {
    // 0 threads pass this comparison, so they give false without an error.
    if (threads.count() <= pipeline.maximumThreads) return threads.count() != 0;
    common.commandBuffer.owner->fail("dispatch",
                                     "The program takes fewer threads in a threadgroup");
    return false;
}

bool ComputeContext::prepareDispatch(const ComputeSize& threads) {
    if (!_pipeline) return false;
    if (threads.count() == 0) TLQReportFailure(0, "dispatch", "A threadgroup has no threads");
    if (!isPossible(*_pipeline, threads)) return false;
    // An upper estimate, made before anything is bound or written: `makeRoom` may start a new
    // record, and what had been reported by then would be in the old one.
    auto others = otherResources;
    if (_sampled) others += _pipeline->functionTables->tables().size();  // that it copies
    return makeRoom(_pipeline->mostResources + others);
}

/// Large dispatches are cut, so that others get their turn in between, unless the program looks at
/// them as a whole. Object and mesh functions know nothing of slices.
bool ComputeContext::slicesDispatches() const {
    return common.device.options.get<DeviceOptions::SplitDispatches>() && !_guestBody &&
           !_pipeline->variant->readsWholeDispatch();
}

void ComputeContext::dispatchThreadgroups(const ComputeSize& threadgroups,
                                          const ComputeSize& threads) {
    const auto whole = LaunchSize::ofThreadgroups(threadgroups, threads);
    if (_sampled) return dispatchWhole(whole);  // tools count dispatches
    if (!prepareDispatch(threads)) return;
    // Slices cost more launches, so programs that cannot be cut, or need not be, take the whole
    // size in one.
    if (!slicesDispatches()) return dispatch(whole);
    constexpr std::uint32_t rows = 64;
    auto slice = threadgroups;
    // 150 rows become slices of 64, 64 and 22 that start at rows 0, 64 and 128. Only y is cut; x
    // and z stay whole. With no rows nothing is launched.
    for (std::uint32_t row = 0; row < threadgroups.y; row += slice.y) {
        // The first slice was prepared above. Each later one asks again, since the slices before
        // it may have filled the list.
        if (row != 0 && !prepareDispatch(threads)) return;
        slice.y = std::min(rows, threadgroups.y - row);
        // Tells the program where its slice lies in the whole. With 8 threads to a threadgroup in
        // y, the second slice starts at thread row 512.
        bindRecord(
            ComputeSlot::slice,
            DispatchSlice{{0, row, 0}, threadgroups, {0, row * threads.y, 0}, whole.grid, 1});
        dispatch(LaunchSize::ofThreadgroups(slice, threads));
    }
}

/// Of a size that is not cut.
void ComputeContext::dispatchWhole(const LaunchSize& size) {
    if (!prepareDispatch(size.threads)) return;
    // A dispatch that was cut may have left its last slice in the slot, so an empty one takes its
    // place.
    if (slicesDispatches()) bindRecord(ComputeSlot::slice, DispatchSlice{});
    // Stands behind `prepareDispatch`, which may begin a new record. The memory with the size has
    // to be listed in the record that reads it.
    if (size.resource) useResource(*size.resource, resourceUsageRead);
    const bool isKnown = size.form == LaunchForm::direct;
    // When the size is in memory, only the GPU can weigh it. Known sizes get their shape in
    // `prepareThreadgroups`.
    if (!isKnown && choosesShapeOnGPU()) return dispatch(withChosenShape(size));
    dispatch(size);
}

/// Links of conditions may leave out the place where the program runs, or come by more often.
bool ComputeContext::choosesShapeOnGPU() const {
    return allowsOtherShapes(*_pipeline) && !controlFlow.isOpen() && !isInSubstreams();
}

/// Of a core that others may want, a launch takes a smaller part.
ThreadgroupLimits ComputeContext::limitsOf(const ComputePipeline& pipeline) const {
    constexpr std::uint32_t wholeCore = 96, partOfCore = 16;  // in threadgroups
    const bool mayBeOvertaken = _priority == normalPriority || _priority == lowestPriority;
    return {pipeline.maximumThreads, pipeline.variant->residentThreads,
            mayBeOvertaken ? partOfCore : wholeCore};
}

LaunchSize ComputeContext::withChosenShape(const LaunchSize& size) {
    const auto limits = limitsOf(*_pipeline);
    const bool inThreads = size.form == LaunchForm::allFromMemory;
    ThreadgroupRequest request;
    request.size = size.address;
    // With `allFromMemory` the threadgroup's size is not known here either, so `threads` keeps its
    // initial value.
    if (!inThreads) {
        request.threads[0] = std::uint16_t(size.threads.x);
        request.threads[1] = std::uint16_t(size.threads.y);
        request.threads[2] = std::uint16_t(size.threads.z);
    }
    request.maximumThreads = std::uint16_t(limits.maximumThreads);
    request.residentThreads = std::uint16_t(limits.residentThreads);
    request.coreThreadgroups = std::uint16_t(limits.threadgroups);
    // The limit of one core times their number: 16 threadgroups on each of 5 cores give 80.
    request.allThreadgroups =
        std::uint16_t(limits.threadgroups * common.device.coreConfiguration.coreCount);
    request.sizeInThreads = inThreads;
    // The launch reads its size from what the batch answers and no longer from the application's
    // memory. Without a resource of its own, `dispatch` names that of the records.
    return LaunchSize::at(threadgroupBatches.add(request), nullptr);
}

/// Also learns what this encoder uses, for encoders that go on in the same pass.
void ComputeContext::useBindings(const ArgumentUses& arguments) {
    // With an argument table set, the application's slots come from there. `use` then leaves out
    // those of `bindings`, and their marks wait until they are used again.
    const bool hasTable = _table.compressedTextures != nullptr;
    bindings.use(common, arguments, !hasTable,
                 [this](auto& resource, std::uint32_t usage) { track(resource, usage); });
}

void ComputeContext::dispatch(const LaunchSize& size) {
    const auto& variant = *_pipeline->variant;
    // Writes into `bindings.driver`, which the launch copies later, so it comes before all that
    // reads the table.
    const auto places = describe(bindings.driver, size);
    bindings.setAddress(ComputeSlot::dispatch, places.dispatch,
                        size.resource ? size.resource : recordsResource());
    bindings.setAddress(ComputeSlot::threads, places.threads, recordsResource());
    // Must come before `describeWhole`, which copies the addresses of the slots as they stand,
    // among them the stage-in region that may be bound here.
    bindDeviceTables();
    if (variant.readsWholeDispatch()) {
        bindings.setAddress(ComputeSlot::wholeDispatch, describeWhole(bindings.driver),
                            recordsResource());
    }
    if (!_programIsResident) common.useProgram(*_pipeline);
    _programIsResident = true;
    useBindings(variant.arguments);
    if (_table.compressedTextures) {
        const auto tables = tablesOf(bindings.driver, _completeTable.of(_table.sources));
        performEnqueueKernel(
            {*_pipeline, bindings.driver, tables, _table.compressedTextures, _stage}, size);
    } else {
        performEnqueueKernel(
            {*_pipeline, bindings.driver, bindings.tables, &bindings.compressedTextures(), _stage},
            size);
    }
}

// ---- Programs of the driver

ComputeDriverArgumentTable ComputeContext::tableOf(const DriverLaunch& launch) {
    common.useProgram(launch.kernel);
    // Goes before the copy, because it writes to `bindings.driver` and the copy has to contain
    // these addresses.
    bindDeviceTables();
    auto table = bindings.driver;
    const auto bind = [&](std::uint32_t slot, std::uint64_t address) {
        table.buffers[slot - firstDriverSlot] = address;
    };
    const auto places = describe(table, launch.size);
    bind(ComputeSlot::dispatch, places.dispatch);
    bind(ComputeSlot::threads, places.threads);
    if (launch.kernel.variant->usesFastIntegerDivide()) {
        const auto& divisors = common.device.driverPipelines->divisionTable();
        // Addresses are written straight into the copy, so `use` never sees this memory and it has
        // to be reported by hand.
        common.useDriverMemory(*divisors.resource());
        bind(ComputeSlot::divisionTable, divisors.gpuAddress());
    }
    bindLinkTables(launch.kernel, table);
    if (launch.kernel.variant->readsWholeDispatch()) {
        bind(ComputeSlot::wholeDispatch, describeWhole(table));
    }
    // Some programs have an argument of their own in that slot.
    for (const auto& [slot, address] : launch.driverBuffers) bind(slot, address);
    return table;
}

void ComputeContext::launch(const DriverLaunch& launch) {
    if (!isPossible(launch.kernel, launch.size.threads)) return;
    auto table = tableOf(launch);
    const std::pair image(loader.imageWidth, loader.imageHeight);
    // `prepareThreadgroups` and the writing of the launch take the image's size from the loader,
    // so it is lent to this launch and put back behind it.
    std::tie(loader.imageWidth, loader.imageHeight) = std::tie(launch.image.x, launch.image.y);
    performEnqueueKernel(
        {launch.kernel, table, tablesOf(table, _completeTable.of(launch.arguments.sources)),
         launch.arguments.compressedTextures, launch.stage, launch.name},
        launch.size);
    std::tie(loader.imageWidth, loader.imageHeight) = image;
    // An encoder that is not concurrent has its barrier from `finishWork` already.
    if (launch.barrier && _concurrent) memoryBarrier();
}

// Writes the words of a launch and no more: it does not count it, set a barrier or mark the pass
// as having work, which `finishWork` does for others.
void ComputeContext::writeDriverLaunch(const DriverLaunch& launch, eZarnDataBufferPools target) {
    auto table = tableOf(launch);
    const auto tables = tablesOf(table, {});
    const auto memory = prepareThreadgroups({launch.kernel, table, tables, nullptr, launch.stage},
                                            launch.size.form);
    if (!memory) return;
    loader.emitComputeProgramVariantAndArguments(
        *launch.kernel.variant, table, tables,
        {target, launch.size.form, launch.size.address, *memory});
    if (_sampled) captureProgram(launch.kernel, launch.name);
}

/// Launches are written at the end of a stream only, so this one comes from another.
DirectLaunch ComputeContext::wordsOf(const DriverLaunch& launch) {
    // The place is taken before the launch is written, which then begins exactly there.
    const auto* const written =
        common.buffers.reserveStream(poolRecordedLaunches, sizeof(DirectLaunch)).cpu;
    writeDriverLaunch(launch, poolRecordedLaunches);
    DirectLaunch words;
    std::memcpy(&words, written, sizeof words);
    return words;
}

// ---- The launch

SizeAddresses ComputeContext::describe(ComputeDriverArgumentTable& table, const LaunchSize& size) {
    const auto& threads = size.threads;
    table.threadgroups = size.threadgroups;
    table.threadsPerThreadgroup = threads;
    // A threadgroup of 8 by 4 by 2 has 64 threads, 32 to a layer. With the two dividers a program
    // can turn index 45 into a position: 45 / 32 gives z 1, the rest of 13 / 8 gives y 1, and 5 is
    // x.
    table.threads = std::uint16_t(threads.count());
    table.rowThreads = std::uint16_t(threads.x * threads.y);
    table.byRowThreads = FastDivide<std::uint16_t>::by(table.rowThreads);
    table.byWidth = FastDivide<std::uint16_t>::by(threads.x);
    table.grid = size.grid;

    constexpr ComputeSize one{1, 1, 1};
    const bool inThreadgroups = size.threadgroups.count() != 0;
    const bool isKnown = size.form == LaunchForm::direct;
    const auto& first = inThreadgroups ? size.threadgroups : size.grid;
    // For a known size the product of both is the grid in threads. 4 threadgroups of 8 by 8 are
    // written as {4, 1, 1} and {8, 8, 1}, a grid of 30 threads as {30, 1, 1} and {1, 1, 1}.
    const auto& second = isKnown && !inThreadgroups ? one : threads;
    const auto room =
        common.buffers.allocate(poolRecords, 2 * sizeof(ComputeSize), alignof(ComputeSize));
    std::memcpy(room.cpu, &first, sizeof first);
    std::memcpy(room.cpu + sizeof first, &second, sizeof second);
    // A size in memory stays where it is, and only the second address leads into the new record.
    return {isKnown ? room.gpu : size.address, room.gpu + sizeof(ComputeSize)};
}

/// Finds their best shape. Answers how much memory to ask for beside that of their image: at least
/// what they take. None: no core has as much.
std::optional<std::uint32_t> ComputeContext::prepareThreadgroups(const Work& work,
                                                                 LaunchForm form) {
    const auto& pipeline = work.pipeline;
    auto& table = work.driver;
    const auto image = loader.imageBlockMemory(*pipeline.variant);
    // Writes the offsets of the arguments into the table as well, so it has to run before the
    // launch copies that.
    const auto fixed = placeThreadgroupArguments(*pipeline.variant, table) + image;
    auto memory = fixed + pipeline.memoryOfThreads(table.threadsPerThreadgroup.count());
    if (form == LaunchForm::allFromMemory) {  // there may be as many threads as a core has room for
        const auto most = fixed + pipeline.memoryOfThreads(pipeline.maximumThreads);
        // The guess for the largest threadgroup is cut to what can be asked for, so that it cannot
        // fail by itself. What the threads in the table need is not cut and can.
        memory = std::max(memory, std::min(most, mostMemory));
    }
    if (memory > mostMemory) {
        common.commandBuffer.owner->fail("dispatch", "A core has less threadgroup memory");
        return std::nullopt;
    }
    // Needs the true grid, so it is left to launches whose size is known.
    if (form == LaunchForm::direct && allowsOtherShapes(pipeline)) {
        table.threadsPerThreadgroup =
            directTGSizeOptimization(table.threadsPerThreadgroup, table.grid, limitsOf(pipeline));
    }
    // `limitThreadgroups` answers no less than it is given, and that contains the image's share,
    // so the difference cannot fall below 0.
    return limitThreadgroups(work, std::uint32_t(memory)) - std::uint32_t(image);
}

/// Tells the kernel what the dispatch needs when it is put aside. More memory than a threadgroup
/// needs keeps others off its core; answers how much to ask for.
std::uint32_t ComputeContext::limitThreadgroups(const Work& work, std::uint32_t memory) {
    constexpr std::uint32_t limitingMemory = 4096;
    const auto& table = work.driver;
    const auto& pipeline = work.pipeline;
    // The lowest priority is limited whatever the program. At normal priority a program of 512
    // bytes that takes other shapes asks for 4096, but not in substreams when its grid is unknown.
    const bool limits = _priority == lowestPriority ||
                        (_priority == normalPriority && allowsOtherShapes(pipeline) &&
                         (table.grid.count() != 0 || !isInSubstreams()));
    if (limits) memory = std::max(memory, limitingMemory);

    // 0 stands for a grid that only the memory knows, and is handed on as such for spills and
    // preemption.
    const auto threads =
        table.grid.count() ? std::uint32_t(table.threadsPerThreadgroup.count()) : 0;
    provideForSpills(pipeline, threads);
    const SpillInfoGen2::Dispatch dispatch{
        pipeline.registers, memory, threads,
        std::uint32_t(std::min<std::uint64_t>(table.grid.count(), ~0u)), !_concurrent};
    return std::max(memory, savePreempted(dispatch));
}

void ComputeContext::provideForSpills(const ComputePipeline& pipeline, std::uint32_t threads) {
    _spill.checkSpillParamsForCompute(pipeline.spill, threads);
    if (pipeline.spill.bytes != 0) trace(EncoderEvent::programSpills, pipeline.spill.bytes);
}

/// Answers how much local memory to ask for at least.
std::uint32_t ComputeContext::savePreempted(const SpillInfoGen2::Dispatch& dispatch) {
    // Only here may saving the state call for more memory, to keep the number of threadgroups
    // down. Otherwise the need is just noted, and the 0 changes nothing in the maximum that the
    // caller takes.
    if (_priority == lowestPriority && !common.commandBuffer.finePreemptionDisabled) {
        return _spill.checkPreemptionAndLimitThreadgroups(dispatch);
    }
    _spill.checkPreemption(dispatch);
    return 0;
}

void ComputeContext::bindDeviceTables() {
    // Once for each pass: `beginComputePass` clears the flag, and the exchange sets it on the
    // first call.
    if (std::exchange(_knowsDeviceTables, true)) return;
    const auto tables = common.device.pools->tables();
    const std::pair<std::uint32_t, std::uint64_t> bound[] = {
        {ComputeSlot::imageStates, tables.imageStates},
        {ComputeSlot::pixelBackEndStates, tables.pixelBackEndStates},
        {ComputeSlot::imageExtras, tables.imageExtras},
        {ComputeSlot::samplerStates, tables.samplerStates},
        {ComputeSlot::intersectionFunctionTables, tables.functionTables},
        {ComputeSlot::visibleFunctionTables, tables.functionTables},
        {ComputeSlot::accelerationStructures, tables.accelerationStructures},
        {ComputeSlot::tensorStates, tables.tensorStates},
    };
    // Without a resource nothing is reported for these slots from here.
    for (const auto& [slot, address] : bound) bindings.setAddress(slot, address, nullptr);
    bindRecord(ComputeSlot::passConstants,
               PassConstants{.indirectCommandBuffers = tables.indirectCommandBuffers,
                             .pipelines = tables.pipelines,
                             .privateData = common.usePrivateData()});
    // An address that is already there is kept: somebody else has said where the region lies.
    // Otherwise the words of the driver's table serve as the record.
    if (bindings.address(ComputeSlot::stageInRegion) == 0)
        bindRecord(ComputeSlot::stageInRegion, bindings.driver.stageInRegion);
}

/// Answers the address of a record of all that the table says of its dispatch.
std::uint64_t ComputeContext::describeWhole(const ComputeDriverArgumentTable& table) {
    const auto at = [&](std::uint32_t slot) { return table.buffers[slot - firstDriverSlot]; };
    const std::uint64_t record[] = {at(ComputeSlot::tools), at(ComputeSlot::dispatch),
                                    at(ComputeSlot::threads), at(ComputeSlot::stageInRegion)};
    const auto room = allocateDataBuffer(sizeof record);
    std::memcpy(room.cpu, record, sizeof record);
    return room.gpu;
}

void ComputeContext::performEnqueueKernel(const Work& work, const LaunchSize& size) {
    _sampled ? enqueueSampledKernel(work, size) : enqueueKernel(work, size);
}

/// Tools tell launches apart by where their code lies, so each runs a copy.
void ComputeContext::enqueueSampledKernel(const Work& work, const LaunchSize& size) {
    const auto* pipeline = &work.pipeline;
    std::shared_ptr<const ComputePipeline> copy;
    // There may be no copy, and then the program itself runs.
    if (_sampled->captures()) copy = pipeline->clone();
    if (copy) {
        pipeline = copy.get();
        // The GPU runs the copy long after this function has returned, so the command buffer keeps
        // it alive.
        common.commandBuffer.sharedPrograms.push_back(copy);
        common.useProgram(*copy);
        // The copy has link tables of its own. They go into a second table, so that the caller's
        // still fits the original program.
        auto table = work.driver;
        bindLinkTables(*copy, table);
        // Function tables have to lead to the functions of the copy too, so its own set takes the
        // place of the device's.
        if (copy->tableCopies) {
            table.buffers[ComputeSlot::visibleFunctionTables - firstDriverSlot] =
                copy->tableCopies->use(common);
        }
        enqueueKernel({*copy, table, tablesOf(table, work.tables.sources), work.compressedTextures,
                       work.stage},
                      size);
    } else {
        enqueueKernel(work, size);
    }
    // Only the application's pipeline counts as an invocation. Programs of the driver are
    // captured, but do not move the count on.
    if (&work.pipeline == _pipeline) {
        _sampled->list(ProgramInfoKind::kernel, pipeline->variant->code.text);
        _sampled->nextInvocation();
    }
    captureProgram(*pipeline, work.name);
}

void ComputeContext::captureProgram(const ComputePipeline& pipeline, const char* ownName) {
    if (!_sampled->captures()) return;
    const auto name = ownName ? ownName : _sampled->commandName();
    // A command named blur gives blur and blur-sl. Without a name the program is called compute,
    // and the name of its state loads stays empty.
    const std::string stage = name.empty() ? "compute" : name;
    TLQPipelineBinaries binaries;
    pipeline.linked.addBinaries(*pipeline.variant, stage, binaries);
    _sampled->addBinaries(binaries);
    pipeline.appendProgramAddressTables(_sampled->mappings(), stage);
    _sampled->addStateLoads(loader.tracker, name.empty() ? name : name + "-sl");
}

void ComputeContext::enqueueKernel(const Work& work, const LaunchSize& size) {
    const auto& pipeline = work.pipeline;
    const auto& variant = *pipeline.variant;
    // Comes before the launch is written, because it puts the offsets of the arguments and the
    // final shape into the table. If it fails, nothing has been written.
    const auto memory = prepareThreadgroups(work, size.form);
    if (!memory) return;
    // A flush is needed only where both sets meet: a compressed texture that the program just
    // reads asks for none.
    const bool writesCompressed =
        work.compressedTextures &&
        (*work.compressedTextures & variant.arguments.texturesWritten).any();
    // Textures that it does not bind itself are told by the encoder.
    const bool storesOthers = pipeline.linked.state.hasTextureStores && common.writesCompressed;
    // Before `writeLaunch`, which hands the flag to substreams, and before the barrier in
    // `finishWork`, which chooses its word by it.
    if (writesCompressed || storesOthers) flushCaches();
    writeLaunch(work, size, *memory);
    finishWork(work.stage);
}

/// With the next barrier.
void ComputeContext::flushCaches() {
    _cacheFlush = true;
    _body->cacheFlush = 1;
}

void ComputeContext::finishWork(WorkStage stage) {
    common.barriers.workKindA |= std::uint32_t(stage);
    _dispatched = true;
    ++_launches;
    if (!_guestBody) ++common.batches;  // whose batches are draws
    // Here the order of the encoder's dispatches is made: each is followed by a barrier.
    // `encodeBarrier` leaves the flush flag alone, so it is cleared beside it.
    if (!_concurrent) {
        encodeBarrier();
        _cacheFlush = false;
    }
}

void ComputeContext::writeLaunch(const Work& work, const LaunchSize& size,
                                 std::uint32_t threadgroupMemory) {
    const auto write = [&](eZarnDataBufferPools pool) {
        loader.emitComputeProgramVariantAndArguments(
            *work.pipeline.variant, work.driver, work.tables,
            {pool, size.form, size.address, threadgroupMemory, substreams.link()});
    };
    if (!substreams.isRecording()) return write(stream);
    constexpr auto recorded = poolRecordedLaunches;
    // Room for a whole launch is reserved first, so that the launch begins at `start`.
    const auto* const start = common.buffers.reserveStream(recorded, sizeof(DirectLaunch)).cpu;
    write(recorded);
    // Reserving 0 bytes just tells where the stream has got to, which is the end of the launch.
    const auto* const end = common.buffers.reserveStream(recorded, 0).cpu;
    substreams.addLaunch({start, end}, _cacheFlush);
}

// ---- Order

void ComputeContext::beginVirtualSubstreams() {
    using namespace Zarn::synchronise;
    // Asked for before the region begins, so that a restart for want of room falls in front of it
    // and not inside.
    makeRoom(otherResources);
    indirectExecution.finish();
    // The region starts with a barrier, which also does a flush that is due, so the flag can go.
    substreams.beginRegion(_cacheFlush ? barrierWithCacheFlush : barrier, _concurrent);
    _cacheFlush = false;
}

void ComputeContext::endVirtualSubstreams() {
    substreams.endRegion();
    // Shapes that are chosen on the GPU are worked out together. A new batch keeps later requests
    // from joining one that lies in front of the region, whose sizes might be read before they are
    // written.
    threadgroupBatches.beginNext();
}

void ComputeContext::encodeBarrier(bool allStages) {
    if (substreams.isRecording()) return substreams.addBarrier();
    indirectExecution.close();
    using namespace Zarn::synchronise;
    // Does not clear `_cacheFlush`. Callers that go on with the pass do that, or each later
    // barrier would flush again.
    substreams.write(allStages     ? _cacheFlush ? barrierAllStagesWithCacheFlush : barrierAllStages
                     : _cacheFlush ? barrierWithCacheFlush
                                   : barrier);
    // Launches between two barriers may run at the same time. The largest such group is what
    // `endComputePass` reports.
    _mostLaunches = std::max(_mostLaunches, _launches);
    _launches = 0;
}

void ComputeContext::memoryBarrier(bool allStages) {
    encodeBarrier(allStages);
    _cacheFlush = false;
    // Sizes in memory may come from dispatches in front of the barrier, so requests behind it need
    // a batch of their own.
    threadgroupBatches.beginNext();
}

/// What the GPU has to look at first, commands and sizes in memory, may be the work of dispatches
/// in front of the word. Those of virtual streams only have barriers.
void ComputeContext::synchronise(Synchronise word) {
    if (substreams.isRecording()) return substreams.addBarrier();
    indirectExecution.finish();
    substreams.synchronise(word);
    // Other words do not make later work wait for earlier dispatches to this degree, so requests
    // may go on in the open batch.
    if (word.get<Synchronise::Fence>()) threadgroupBatches.beginNext();
}

void ComputeContext::waitForProgress(std::uint32_t value) {
    indirectExecution.finish();
    substreams.waitForProgress(value);
    threadgroupBatches.beginNext();
}

void ComputeContext::takePartAs(WorkStage stage) {
    // Has to look before the next line adds the stage, or it would find it there each time. The
    // flag keeps a record without dispatches from being skipped.
    _takesPart |= !(common.barriers.workKindA & std::uint32_t(stage));
    common.barriers.workKindA |= std::uint32_t(stage);
}

void ComputeContext::updateFence(GantrelTellanFence& fence) {
    // The record holds just the fence's index, so the object is kept for as long as the command
    // buffer needs it.
    common.keep(&fence);
    common.fences.updates[0].insertFence(fence._fenceIndex);
}

void ComputeContext::waitForFence(GantrelTellanFence& fence) {
    common.keep(&fence);
    common.fences.waits[0].insertFence(fence._fenceIndex);
}

void ComputeContext::addTimestamp(TimestampPlace place, const ZarnTimestampEntry& entry) {
    common.keep(entry.sampleBuffer);
    _timestamps[std::size_t(place)].push_back(entry);
    // The list is written at the end of the pass, but the body needs its bit now, so a pass must
    // be open.
    if (place == TimestampPlace::commandBuffer) _body->commandBufferTimestamp = 1;
}

// ---- Residency

/// Who uses a heap uses all of it, so textures count with the pages that they have of one.
void ComputeContext::track(GantrelTellanResource& resource, std::uint32_t usage) {
    // Only concurrent encoders that may be joined look at what others use, so the rest save the
    // work.
    if (!_concurrent || !_canBeJoined) return;
    const auto add = [&](const GantrelTellanResource& needed) {
        _tracker.addResource(needed.resourceID(), usage);
    };
    // To ask a buffer what it stands for would take longer than to add it.
    const auto kind = resource._res.lengthWord.get<GantrelResourceLength::Kind>();
    kind == GantrelResourceKindTexture ? resource.enumResources(add) : add(resource);
}

void ComputeContext::useResource(GantrelTellanResource& resource, std::uint32_t usage) {
    // For the present record only. Unlike declared resources, it is not repeated after a restart.
    common.useResourceCommon(resource, usage, usage);
    track(resource, usage);
}

void ComputeContext::declareResource(GantrelTellanResource& resource, std::uint32_t usage) {
    // Room comes first: if this begins a new record, the resource goes into that one, and
    // `_declared` repeats it in those that follow.
    makeRoom(ContextCommon::partsOfAResource);
    _declared.use(common, resource, usage, usage);
    track(resource, usage);
}

void ComputeContext::declareHeap(_TLQAllocation& heap) {
    makeRoom(ContextCommon::partsOfAResource);
    _declared.useHeap(common, heap, resourceUsageRead);
    // The kernel is told of the heap as a whole, but the tracker compares single resources, so it
    // gets the members.
    heap.enumResources([this](auto& resource) { track(resource, resourceUsageRead); });
}

/// Its members are resident, and no more: the kernel does not order records by them either, so that
/// is up to the application, whether encoders are joined or not.
void ComputeContext::declareResidencySet(GantrelTellanResidencySet& set) {
    makeRoom(ContextCommon::partsOfAResource);
    _declared.useResidencySet(common, set, resourceUsageRead);
}

void ComputeContext::useForTask(GantrelTellanResource& resource, std::uint32_t usage) {
    makeRoom(ContextCommon::partsOfAResource);
    // Kept apart from `_declared`, though `resumeComputePass` repeats both lists.
    _task.use(common, resource, usage, usage);
    track(resource, usage);
}

bool ComputeContext::usesMuchForTask() const {
    // These resources take their place in each new record again. With a capacity of 1000, 250 of
    // them count as much.
    return _task.resources().size() >= common.storage.resourceList->capacity() / 4;
}

}  // namespace Zarn
