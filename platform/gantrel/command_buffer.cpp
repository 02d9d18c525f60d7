/*
 * Takes a command buffer from recording to its outcome, for the classic API and for version 4.
 * Commands gather in a storage; submit() wraps it in a submission with two closures, one that
 * settles status and error, one that runs handlers and lets go of what the work needed.
 * _outcomeLock guards status, error and the recording number; _inFlight is entered at submission
 * and left last, and waiters go by it. A classic buffer has its storage from the start and commits
 * itself; a version 4 buffer gets one from an allocator at each begin and drops it at reset.
 */
#include "platform/gantrel/command_buffer.h"

#include <algorithm>
#include <cstring>

#include "driver/hardware/resource_usage.h"
#include "platform/gantrel/command_encoder.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/device.h"
#include "platform/gantrel/resource.h"
#include "platform/gantrel/structure_encoder.h"
#include "platform/gpu/event.h"
#include "platform/tellan/tlq_descriptors.h"

// --- Both versions -----------------------------------------------------------------------------

namespace {

/// A closure that the kernel's thread releases.
template <class Function>
struct Completion : platform::RecycledMemory {
    explicit Completion(Function function) : function(std::move(function)) {}
    template <class... Arguments>
    void operator()(const Arguments&... arguments) {
        function(arguments...);
    }

    Function function;
};

/// Whatever leaves a residency set from now on, this work still finds it there.
std::vector<Ref<platform::Object>> keepMembers(const GantrelTellanCommandBufferStorage& storage,
                                               const platform::gpu::Submission& submission) {
    // Gathers from two places: the sets that the submission names, and sets that stand among the
    // resources of a segment. A set found in both gets two entries.
    std::vector<Ref<platform::Object>> members;
    const auto keep = [&](std::uint32_t set) {
        const auto group = platform::gpu::ResourceGroup::find(set);
        if (group) members.push_back(group->keepMembers());
    };
    std::ranges::for_each(submission.residencySets, keep);
    for (const auto& segment : storage.segments) {
        if (!segment.usesSets) continue;
        for (const auto& [resource, usage] : segment.resources) {
            // In a segment's resources the usage tells a set from a single resource; the handle is
            // then the number of the set.
            if (usage & Zarn::resourceUsageGroup) keep(resource);
        }
    }
    return members;
}

/// Counts the work of the command buffer that this thread completes. The application's handlers and
/// deallocators are part of that work, so they cannot wait for its end.
constinit thread_local const platform::WorkGroup* completing = nullptr;

}  // namespace

GantrelTellanCommandBufferBase::GantrelTellanCommandBufferBase() = default;

GantrelTellanCommandBufferBase::~GantrelTellanCommandBufferBase() = default;

bool GantrelTellanCommandBufferBase::initWithDevice(GantrelTellanDevice* device) {
    if (!device) return false;
    _device = device;
    _globalTraceObjectID = device->nextTraceObjectID();
    return true;
}

void GantrelTellanCommandBufferBase::keepDevice() { _keptDevice.keep(_device); }

void GantrelTellanCommandBufferBase::useResidencySet(GantrelTellanResidencySet* residencySet) {
    if (!residencySet || !_storage) return;
    // Records that began without any do not flush textures that only a set tells of.
    if (_storage->residencySets.empty()) commitEncoder();
    _storage->residencySets.emplace_back(residencySet);
}

void GantrelTellanCommandBufferBase::useResidencySets(
    GantrelTellanResidencySet* const* residencySets, std::uint64_t count) {
    std::for_each_n(residencySets, count, [this](auto* set) { useResidencySet(set); });
}

void GantrelTellanCommandBufferBase::growKernelCommandBuffer(std::uint64_t bytes) {
    GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(_storage.get(), bytes);
}

void GantrelTellanCommandBufferBase::writeEventCommand(
    std::uint32_t code, const GantrelKernelCommandSignalOrWaitEventArgs& event) {
    const Zarn::EventCommand command{{Zarn::KernelCommand(code), sizeof command}, event};
    // Room first, then the position: it is read after growing, so it belongs to memory that has
    // the room. The size includes the header, which names it as well.
    growKernelCommandBuffer(sizeof command);
    auto* start = _storage->kernelCommandPosition;
    GantrelTellanCommandBufferStorageBeginKernelCommands(_storage.get(), start);
    std::memcpy(start, &command, sizeof command);
    GantrelTellanCommandBufferStorageEndKernelCommands(_storage.get(), start + sizeof command);
}

void GantrelTellanCommandBufferBase::setError(const Ref<TLQError>& error) {
    std::lock_guard guard(_outcomeLock);
    // The first error stays and later ones are dropped, though fail() still reports them.
    if (!_error) _error = error;
}

void GantrelTellanCommandBufferBase::fail(const char* method, const char* reason) {
    TLQReportFailure(0, method, "%s", reason);
    // A missing event in encodeSignalEvent() thus gives the text "encodeSignalEvent: This event is
    // left out". Recording can go on, and the error decides the status in finish().
    setError(platform::make<TLQError>("GantrelEncoding", 1, std::string(method) + ": " + reason));
}

Ref<TLQError> GantrelTellanCommandBufferBase::error() const {
    std::lock_guard guard(_outcomeLock);
    return _error;
}

/// Whoever asks may go on asking until the work is done. In a forked process, what the parent had
/// under way counts as done.
TLQCommandBufferStatus GantrelTellanCommandBufferBase::status() const {
    std::unique_lock guard(_outcomeLock);
    if (_status != TLQCommandBufferStatusCommitted) return _status;
    // submit() enters the group under this lock, so committed together with an empty group means
    // that no work of this process is left to wait for.
    if (_inFlight->isEmpty()) return TLQCommandBufferStatusCompleted;
    const auto queue = _kernelQueue;
    // finish() needs this lock to settle the outcome, so the queue is not hurried while holding
    // it. The answer below may be out of date by the time the caller has it.
    guard.unlock();
    queue->hurry();
    return TLQCommandBufferStatusCommitted;
}

void GantrelTellanCommandBufferBase::endOpenEncoder(const char* where) {
    if (!_currentCommandEncoder) return;
    TLQReportFailure(0, where, "An encoder of this command buffer was not ended");
    // Ending may clear _currentCommandEncoder; the temporary reference keeps the encoder alive
    // until its method has returned.
    Ref(_currentCommandEncoder)->endEncoding();
}

// Refusals are reported but not recorded as an error of the buffer; a caller that wants one calls
// fail(), as prepareEventCommand() does.
bool GantrelTellanCommandBufferBase::takesCommands(const char* method, bool samplesPrograms) const {
    const auto refuse = [method](const char* reason) {
        TLQReportFailure(0, method, "%s", reason);
        return false;
    };
    if (!_storage) return refuse("This command buffer has not begun");
    if (status() != TLQCommandBufferStatusEncoding) {
        return refuse("This command buffer was committed before");
    }
    if (!_currentCommandEncoder) return true;
    return refuse(samplesPrograms ? "Already have uncommitted context"
                                  : "A command encoder is already encoding to this command buffer");
}

void GantrelTellanCommandBufferBase::resetOutcome() {
    std::lock_guard guard(_outcomeLock);
    // Tells a late finish() that its outcome is no longer wanted: a submission of recording 3
    // finds 4 here and leaves status and error alone.
    ++_recording;
    _status = TLQCommandBufferStatusEncoding;
    _error = nullptr;
}

// The lock is held to the end. finish() takes it too, so an outcome that arrives early waits until
// status and queue are set.
void GantrelTellanCommandBufferBase::submit(
    platform::gpu::KernelQueue& queue, const GantrelCommandQueueCommandBufferArgs& args,
    bool isVersion4, const std::vector<Ref<GantrelTellanResidencySet>>& residencySets,
    std::span<std::uint8_t> encoderStatuses) {
    // Whoever learns that it is committed hurries the queue, which must know it by then.
    std::lock_guard guard(_outcomeLock);
    _status = TLQCommandBufferStatusCommitted;
    _kernelQueue = &queue;
    auto submission = _storage->submission(args);
    submission.isVersion4 = isVersion4;
    submission.encoderStatuses = encoderStatuses;
    submission.isAwaited = hasCompletedHandlers();
    for (const auto& set : residencySets) {
        submission.residencySets.push_back(set->residencyInfo().resourceID);
    }
    // Before the queue has the work, so that the matching leave() cannot come first and a waiter
    // finds something to wait for.
    _inFlight->enter();
    // Captures plain pointers: the buffer and the storage are kept alive by the references in the
    // other closure. That one lets go of them when it runs, so this one has to run first.
    submission.over =
        Completion([this, recording = _recording, storage = _storage.get()](const auto& faults) {
            storage->finished();
            finish(recording, faults);
        });
    // keepMembers() reads submission.residencySets, so the loop above must have filled it before
    // this closure is made.
    submission.completed =
        Completion([self = Ref(this), storage = _storage, device = GantrelKeptDevice(_device),
                    sets = std::vector(residencySets), members = keepMembers(*_storage, submission),
                    inFlight = _inFlight]() mutable {
            completing = inFlight.get();
            self->completed();
            // Whoever waited may release the device next: everything else has to be gone by then.
            self = nullptr;
            storage = nullptr;
            members.clear();
            sets.clear();
            device = {};
            completing = nullptr;
            // Through a reference of the closure's own, because self is gone by now. Waiters wake
            // here, so handlers and releases are behind them.
            inFlight->leave();
        });
    queue.submit(std::move(submission));
}

/// The application may encode into it again already: that has an outcome of its own.
void GantrelTellanCommandBufferBase::finish(std::uint64_t recording,
                                            const std::vector<std::string>& faults) {
    for (const auto& fault : faults) {
        TLQReportFailure(0, "GantrelTellanCommandBuffer", "%s", fault.c_str());
    }
    // Outside the lock: the driver's code behind it may ask for status() or error(), which take
    // the lock themselves.
    readEncoderStates();
    std::lock_guard guard(_outcomeLock);
    if (recording != _recording) return;
    // An error from encoding comes before faults of execution. Of several faults each is reported
    // above, and the first becomes the error.
    if (!_error && !faults.empty()) {
        _error = platform::make<TLQError>("GantrelSubmission", 1, faults.front());
    }
    _status = _error ? TLQCommandBufferStatusError : TLQCommandBufferStatusCompleted;
}

// --- Classic API -------------------------------------------------------------------------------

GantrelTellanCommandBuffer::GantrelTellanCommandBuffer() = default;

GantrelTellanCommandBuffer::~GantrelTellanCommandBuffer() = default;

bool GantrelTellanCommandBuffer::initWithQueue(GantrelTellanCommandQueue* queue,
                                               bool retainedReferences) {
    if (!queue || !initWithDevice(queue->device())) return false;
    _queue = queue;
    _storage = platform::make<GantrelTellanCommandBufferStorage>(
        device()->hwResourcePools(), retainedReferences, device()->storageShelfOfThread());
    return true;
}

void GantrelTellanCommandBuffer::configWithCommandBufferDescriptor(
    TLQCommandBufferDescriptor* descriptor) {
    if (descriptor) setErrorOptions(descriptor->errorOptions);
}

void GantrelTellanCommandBuffer::setPrivateData(GantrelTellanBuffer* buffer, std::uint64_t offset) {
    _privateData = buffer;
    _privateDataOffset = offset;
}

void GantrelTellanCommandBuffer::allocDebugBuffer() {
    constexpr std::size_t size = 4096;
    // Just the first call has an effect: 4096 bytes. A buffer that has been grown since keeps its
    // size and contents.
    if (_debugBuffer.empty()) _debugBuffer.resize(size);
}

void GantrelTellanCommandBuffer::getDebugBufferPointerStart(std::uint8_t*& start,
                                                            std::uint8_t*& end) {
    start = _debugBuffer.empty() ? nullptr : _debugBuffer.data();
    end = _debugBuffer.empty() ? nullptr : start + _debugBuffer.size();
}

void GantrelTellanCommandBuffer::growDebugBuffer(std::uint32_t bytes) {
    // Growing may move the memory, so pointers from getDebugBufferPointerStart() have to be
    // fetched again, and it must not happen once commit() has handed a span of it to the
    // submission. 4096 grown by 512 ends at 4608.
    _debugBuffer.resize(_debugBuffer.size() + bytes);
}

Ref<GantrelTellanCommandBuffer> GantrelTellanParallelRenderCommandEncoder::newPartCommandBuffer()
    const {
    const auto& whole = static_cast<const GantrelTellanCommandBuffer&>(*_commandBuffer);
    auto& queue = *whole.commandQueue();
    const bool keepsReferences = whole.commandBufferStorage()->apiResourceLists[0];
    auto part =
        keepsReferences ? queue.commandBuffer() : queue.commandBufferWithUnretainedReferences();
    part->setOwnedByParallelEncoder(true);
    part->setProtectionOptions(whole.protectionOptions());
    part->setSkipRender(whole.skipRender());
    part->setPrivateData(whole.privateData(), whole.privateDataOffset());
    return part;
}

void GantrelTellanCommandBuffer::validate() { endOpenEncoder(__func__); }

void GantrelTellanCommandBuffer::commit() {
    if (status() != TLQCommandBufferStatusEncoding) {
        return TLQReportFailure(0, __func__, "This command buffer was committed before");
    }
    GantrelCommandQueueCommandBufferArgs args{};
    fillCommandBufferArgs(args, _queue.get());
    constexpr bool isVersion4 = false;
    // No sets are passed along: those of useResidencySet() are in the storage already. The debug
    // buffer goes as the memory for encoder statuses.
    submit(*_queue->_kernelQueue, args, isVersion4, {}, _debugBuffer);
}

void GantrelTellanCommandBuffer::fillCommandBufferArgs(GantrelCommandQueueCommandBufferArgs&,
                                                       GantrelTellanCommandQueue*) {}

void GantrelTellanCommandBuffer::commitWithDeadline(std::uint64_t) { commit(); }

std::uint64_t GantrelTellanCommandBuffer::getSupportedAndEnabledErrorOptions() {
    return _errorOptions;
}

void GantrelTellanCommandBuffer::getDriverEncoderInfoData(
    const std::vector<Ref<TLQCommandBufferEncoderInfo>>&) {}

bool GantrelTellanCommandBuffer::prepareEventCommand(const char* method,
                                                     GantrelTellanEvent* event) {
    const bool hasPlace = takesCommands(method);
    if (!event || !hasPlace) {
        // A buffer that has been committed keeps its outcome: only one that is still being
        // recorded gets the error.
        if (status() == TLQCommandBufferStatusEncoding) fail(method, "This event is left out");
        return false;
    }
    commitEncoder();
    TLQResourceListAddResource(_storage->apiResourceLists[0], event);
    return true;
}

void GantrelTellanCommandBuffer::encodeWaitForEvent(GantrelTellanEvent* event,
                                                    std::uint64_t value) {
    // The qualified name stays with this class's body even where a subclass overrides the longer
    // overload.
    GantrelTellanCommandBuffer::encodeWaitForEvent(event, value, platform::gpu::Event::noTimeout);
}

void GantrelTellanCommandBuffer::encodeWaitForEvent(GantrelTellanEvent* event, std::uint64_t value,
                                                    std::uint32_t timeout) {
    if (!prepareEventCommand(__func__, event)) return;
    GantrelKernelCommandSignalOrWaitEventArgs args{};
    // The event fills args and returns the code in the same call. writeEventCommand() takes args
    // by reference, so it sees them filled whatever the order of evaluation; by value it might get
    // zeros.
    writeEventCommand(event->_encodeGantrelKernelWaitEventCommandArgs(&args, value, timeout), args);
}

void GantrelTellanCommandBuffer::encodeSignalEvent(GantrelTellanEvent* event, std::uint64_t value) {
    if (!prepareEventCommand(__func__, event)) return;
    GantrelKernelCommandSignalOrWaitEventArgs args{};
    writeEventCommand(event->_encodeGantrelKernelSignalEventCommandArgs(&args, value), args);
}

void GantrelTellanCommandBuffer::encodeSignalEvent(GantrelTellanEvent* event, std::uint64_t value,
                                                   std::uint64_t agentMask) {
    if (!prepareEventCommand(__func__, event)) return;
    GantrelKernelCommandSignalOrWaitEventArgs args{};
    writeEventCommand(
        event->_encodeGantrelKernelSignalEventAgentCommandArgs(&args, value, agentMask), args);
}

Ref<_TLQAccelerationStructureCommandEncoder>
GantrelTellanCommandBuffer::accelerationStructureCommandEncoder() {
    return GantrelTellanCommandBuffer::accelerationStructureCommandEncoderWithDescriptor(nullptr);
}

Ref<_TLQAccelerationStructureCommandEncoder>
GantrelTellanCommandBuffer::accelerationStructureCommandEncoderWithDescriptor(
    TLQAccelerationStructurePassDescriptor* descriptor) {
    if (!takesCommands(__func__)) return nullptr;
    commitEncoder();
    auto encoder = platform::make<GantrelStructureEncoder>();
    return encoder->initWithCommandBuffer(this, descriptor) ? encoder : nullptr;
}

void GantrelTellanCommandBuffer::encoderEnded(const GantrelTellanCommandEncoder& encoder) {
    if (!(_errorOptions & TLQCommandBufferDescriptor::encoderExecutionStatus)) return;
    _encoderInfos.push_back(platform::make<TLQCommandBufferEncoderInfo>(
        encoder.globalTraceObjectID(), encoder.label()));
}

void GantrelTellanCommandBuffer::addCompletedHandler(
    std::function<void(GantrelTellanCommandBuffer*)> handler) {
    // From the commit on, another thread may walk the list without a lock, and submit() has
    // already told the queue whether there are handlers.
    if (status() != TLQCommandBufferStatusEncoding) {
        return TLQReportFailure(0, __func__, "A completion handler after the commit");
    }
    if (handler) _completedHandlers.push_back(std::move(handler));
}

void GantrelTellanCommandBuffer::readEncoderStates() {
    if (!_encoderInfos.empty()) getDriverEncoderInfoData(_encoderInfos);
}

void GantrelTellanCommandBuffer::completed() {
    if (!_completedHandlers.empty()) platform::gpu::KernelQueue::letOthersPlay();
    for (const auto& handler : _completedHandlers) handler(this);
    // Frees what the handlers captured, which may include a reference to this very buffer that
    // would keep it alive for good.
    _completedHandlers.clear();
    // After the handlers, so that they can still use the resources of the work.
    _storage->apiResources.clear();
}

void GantrelTellanCommandBuffer::waitUntilCompleted() {
    if (status() == TLQCommandBufferStatusEncoding) {
        return TLQReportFailure(0, __func__, "This command buffer was never committed");
    }
    // The group is left after the handlers have returned, so a handler that waited for it would
    // never end.
    if (completing == _inFlight.get() || _inFlight->isEmpty()) return;
    platform::gpu::KernelQueue::leaveToOthers();
    _inFlight->wait();
}

// --- Version 4 ---------------------------------------------------------------------------------

GantrelTellan4CommandBuffer::GantrelTellan4CommandBuffer() = default;

GantrelTellan4CommandBuffer::~GantrelTellan4CommandBuffer() = default;

bool GantrelTellan4CommandBuffer::initWithDevice(GantrelTellanDevice* device) {
    return GantrelTellanCommandBufferBase::initWithDevice(device);
}

void GantrelTellan4CommandBuffer::beginCommandBufferWithAllocator(
    GantrelTellan4CommandAllocator* allocator) {
    beginCommandBufferWithAllocator(allocator, nullptr);
}

void GantrelTellan4CommandBuffer::beginCommandBufferWithAllocator(
    GantrelTellan4CommandAllocator* allocator, platform::Object*) {
    // Reset first: it ends an open encoder and raises the recording number, so the new commands
    // start with an outcome of their own. The allocator is used at once and must not be null; the
    // second parameter has no effect.
    resetCommandBuffer();
    _allocator = allocator;
    _storage = allocator->newStorage();
}

void GantrelTellan4CommandBuffer::endCommandBuffer() { endOpenEncoder(__func__); }

void GantrelTellan4CommandBuffer::endCommandBufferInternal() { endCommandBuffer(); }

void GantrelTellan4CommandBuffer::resetCommandBuffer() {
    endOpenEncoder(__func__);
    // Ending an encoder may still write to the storage, hence the order. Work under way has its
    // own reference to the storage and goes on.
    _storage = nullptr;
    _allocator = nullptr;
    resetOutcome();
}

void GantrelTellan4CommandBuffer::fillCommandBufferArgs(GantrelCommandQueueCommandBufferArgs&) {}

// --- Allocator ---------------------------------------------------------------------------------

GantrelTellan4CommandAllocator::GantrelTellan4CommandAllocator() = default;

GantrelTellan4CommandAllocator::~GantrelTellan4CommandAllocator() = default;

bool GantrelTellan4CommandAllocator::initWithDevice(GantrelTellanDevice* device) {
    _device = device;
    return device != nullptr;
}

bool GantrelTellan4CommandAllocator::initWithDevice(GantrelTellanDevice* device,
                                                    platform::Object*) {
    return GantrelTellan4CommandAllocator::initWithDevice(device);
}

bool GantrelTellan4CommandAllocator::initWithDeviceAndAliasToDevicePools(
    GantrelTellanDevice* device) {
    if (!GantrelTellan4CommandAllocator::initWithDevice(device)) return false;
    setHwResourcePool(device->hwResourcePools(), Zarn::dataBufferPoolCount);
    return true;
}

void GantrelTellan4CommandAllocator::keepDevice() { _keptDevice.keep(_device); }

void GantrelTellan4CommandAllocator::setHwResourcePool(GantrelTellanResourcePool* const* pools,
                                                       std::uint64_t count) {
    _pools.assign(pools, pools + count);
    // Brings the list to the fixed count: missing pools become empty entries, surplus ones are cut
    // off. newStorage() relies on that, as it copies into an array of just this length.
    _pools.resize(Zarn::dataBufferPoolCount);
}

Ref<GantrelTellanCommandBufferStorage> GantrelTellan4CommandAllocator::newStorage() {
    std::vector<GantrelTellanResourcePool*> pools(Zarn::dataBufferPoolCount);
    std::transform(_pools.begin(), _pools.end(), pools.begin(),
                   [](const auto& pool) { return pool.get(); });
    auto storage = platform::make<GantrelTellanCommandBufferStorage>(pools.data(), false, _shelf);
    // The lock covers the list alone; the storage is made before it. Allocator and command buffer
    // each hold a reference afterwards.
    std::lock_guard lock(_lock);
    return _storages.emplace_back(std::move(storage));
}

void GantrelTellan4CommandAllocator::reset() {
    std::vector<Ref<GantrelTellanCommandBufferStorage>> before;  // released after the lock
    std::lock_guard lock(_lock);
    before.swap(_storages);
    // Storages of running work return to the list, the rest go with the old one. Of 5 with 2
    // executing, 2 stay, the allocator lets go of 3, and the report says 2.
    std::ranges::copy_if(before, std::back_inserter(_storages),
                         [](const auto& storage) { return storage->inFlight(); });
    if (!_storages.empty()) {
        TLQReportFailure(0, __func__, "%zu command buffers of this allocator are still executing",
                         _storages.size());
    }
}

// Bytes of the blocks on the shelf that newStorage() gives to each storage it makes.
std::uint64_t GantrelTellan4CommandAllocator::allocatedSize() { return _shelf->blockBytes(); }
