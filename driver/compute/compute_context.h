/// A compute pass: what the kernel gets to know of it, the control stream behind that, and the
/// dispatches in it. Encoder objects tell it what is bound and what to launch.
///
/// Encoders of compute work open a record for each pass (`EncoderComputeContext`). Others put
/// compute work into a record that is theirs: several contexts then share one `ContextCommon`, and
/// each has a stream and a body of its own.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <utility>

#include "driver/compute/compute_bindings.h"
#include "driver/compute/control_flow.h"
#include "driver/compute/indirect_execution.h"
#include "driver/compute/joined_encoders.h"
#include "driver/compute/launch_size.h"
#include "driver/compute/state_loader.h"
#include "driver/compute/substreams.h"
#include "driver/compute/threadgroup_batches.h"
#include "driver/hardware/compute_words.h"
#include "driver/resources/counters.h"
#include "driver/submission/context_common.h"
#include "driver/submission/declared_resources.h"
#include "driver/submission/encoder_trace.h"
#include "driver/submission/spill_info.h"

class GantrelTellanFence;
class GantrelTellanResidencySet;

namespace Zarn {

class ComputePipeline;
class SampledPrograms;
struct ThreadgroupLimits;

/// What the open record samples, where the application wants it. The beginning of an encoder is
/// that of its first record which runs.
CounterSample takeCounterSample(ContextCommon& common, TLQSampleBufferAttachment& samples);
/// Ends the stream of a compute record and enters whom it belongs to and what it needs. `samples`:
/// of its beginning and end.
void finishComputeCommand(ContextCommon& common, ZarnComputeCommandRec& body,
                          eZarnDataBufferPools stream, SpillInfoGen2& spill,
                          TLQSampleBufferAttachment& samples);

class ComputeContext {
public:
    struct Configuration {
        std::uint64_t encoderIdentifier = 0;
        bool concurrent = false;   ///< dispatches may run side by side
        bool canBeJoined = false;  ///< other encoders may go on in the same pass
        std::uint32_t substreamCount = 0;
        bool onlyBlits = false;
        /// Of a record that somebody else opens and ends, for the time of each pass; none: each
        /// pass has a record of its own, and goes on in a new one when that is full.
        ZarnComputeCommandRec* guestBody = nullptr;
        eZarnDataBufferPools stream = poolComputeStream;
        SampledPrograms* sampled = nullptr;  ///< for tools; it outlives the context
        /// What the encoder samples, if anything; it outlives the context, too. All records sample
        /// their end, so that of the last one stays, and only the first samples its beginning.
        TLQSampleBufferAttachment* samples = nullptr;
        WorkStage stage = WorkStage::dispatch;  ///< that dispatches are part of
    };
    ComputeContext(ContextCommon& common, const Configuration& configuration);

    // ---- The pass

    void beginComputePass();
    /// `isLast`: the encoder does not go on in another record.
    void endComputePass(const std::string& label, bool isLast = true);
    /// Goes on in a new record, which cannot run out of resources so soon.
    void restartComputePass() {
        suspendComputePass();
        resumeComputePass();
    }
    // The two halves of it, for whoever has records of his own in between.
    void suspendComputePass();
    void resumeComputePass();

    // ---- Its parts

    ContextCommon& common;
    const eZarnDataBufferPools stream;  ///< the control stream
    ComputeBindings bindings;
    ComputeUSCStateLoader loader;
    ComputeSubstreams substreams;
    ComputeControlFlow controlFlow;         ///< what the GPU decides
    ThreadgroupBatches threadgroupBatches;  ///< of dispatches whose size lies in memory
    ComputeIndirectExecutionContextGen4 indirectExecution;

    // ---- State

    void setArgumentTable(const BoundArguments& table) { _table = table; }

    /// For later dispatches. It must live until the command buffer is done.
    void setPipeline(const ComputePipeline& pipeline);

    /// Memory of the pass for small data.
    DataBufferSpan allocateDataBuffer(std::uint64_t size) {
        return common.allocateDataBuffer(poolRecords, size);
    }
    GantrelTellanResource* recordsResource() const { return common.resourceOf(poolRecords); }
    /// Binds a copy of `value` to one of the driver's slots.
    template <class T>
    std::uint64_t bindRecord(std::uint32_t slot, const T& value) {
        const auto room = allocateDataBuffer(sizeof value);
        std::memcpy(room.cpu, &value, sizeof value);
        bindings.setAddress(slot, room.gpu, recordsResource());
        return room.gpu;
    }

    // ---- Dispatches. Those that ask for too many threads are errors of the command buffer.

    void dispatchThreadgroups(const ComputeSize& threadgroups, const ComputeSize& threads);
    void dispatchThreads(const ComputeSize& grid, const ComputeSize& threads) {
        dispatchWhole(LaunchSize::ofThreads(grid, threads));
    }
    /// The size lies in memory: the number of threadgroups, or grid and threads. `resource`: holds
    /// it; none when it is resident anyway.
    void dispatchThreadgroupsFromMemory(std::uint64_t address, GantrelTellanResource* resource,
                                        const ComputeSize& threads) {
        dispatchWhole(LaunchSize::ofThreadgroupsAt(address, resource, threads));
    }
    void dispatchThreadsFromMemory(std::uint64_t address, GantrelTellanResource* resource) {
        dispatchWhole(LaunchSize::at(address, resource));
    }

    /// Whoever uses resources for a dispatch that is still to come asks for room first: afterwards
    /// the dispatch stays in the same record. False when there is none, and none can be made: the
    /// owner of the record has to begin another.
    bool makeRoom(std::uint64_t resources);
    /// Dispatches of the pass were left out, since there was no room.
    bool lacksRoom() const { return _lacksRoom; }

    // ---- Programs of the driver, in between. What the application has set stays as it is.

    struct DriverLaunch {
        const ComputePipeline& kernel;
        LaunchSize size;
        /// By slot, behind those of the application.
        std::initializer_list<std::pair<std::uint32_t, std::uint64_t>> driverBuffers{};
        /// In place of what the application has bound.
        BoundArguments arguments{};
        ComputeSize image{};  ///< that threadgroups keep in their memory
        WorkStage stage = WorkStage::dispatch;
        /// Later dispatches wait for it, also in a concurrent pass.
        bool barrier = false;
        const char* name = nullptr;  ///< for tools; none: that of the command
    };
    /// Resources must be in use already.
    void launch(const DriverLaunch& launch);
    /// The words alone, for a place in the stream that was left free. Nothing is ordered.
    DirectLaunch wordsOf(const DriverLaunch& launch);
    /// The same into another stream than that of the pass.
    void writeDriverLaunch(const DriverLaunch& launch, eZarnDataBufferPools target);

    /// Something was written to the stream that does work. In a serial pass, a barrier follows.
    void finishWork(WorkStage stage);

    // ---- Order

    bool isConcurrent() const { return _concurrent; }
    /// In between, dispatches are recorded; see `substreams`.
    void beginVirtualSubstreams();
    void endVirtualSubstreams();
    /// Later dispatches wait for earlier ones; with `allStages`, all later work for all earlier.
    void encodeBarrier(bool allStages = false);
    /// The same between dispatches of a concurrent pass, for what the application does to memory.
    void memoryBarrier(bool allStages = false);
    // Words of the control stream by which the application orders dispatches itself.
    void synchronise(Synchronise word);
    void waitForProgress(std::uint32_t value);
    /// The open record counts as such work for barriers, even if it has none.
    void takePartAs(WorkStage stage);
    void updateFence(GantrelTellanFence& fence);
    void waitForFence(GantrelTellanFence& fence);

    // ---- Timestamps

    enum class TimestampPlace : std::uint8_t { beforeDispatches, behindDispatches, commandBuffer };
    void addTimestamp(TimestampPlace place, const ZarnTimestampEntry& entry);
    bool hasDispatched() const { return _dispatched; }
    /// The record reads samples that earlier ones have taken.
    void markCounterHeapResolve() { _body->counterHeapResolve = 1; }
    /// All records do from now on, and are no dispatches for barriers.
    void markTreeBuilder();

    /// Tells kernel traces of something that happens to the encoder.
    void trace(EncoderEvent event, std::uint64_t first = 0, std::uint64_t second = 0) const {
        traceEncoder(common, _encoderIdentifier, event, first, second);
    }

    // ---- Encoders that go on in the same pass (joined_encoders.cpp)

    void endEncoder();
    /// Nothing is bound any more. `concurrent`: how the next encoder dispatches.
    void beginNextEncoder(bool concurrent, std::uint64_t encoderIdentifier);
    /// Earlier work of the queue may be in the same pass.
    void waitForQueue(std::uint64_t afterStages, std::uint64_t beforeStages);
    /// The command buffer can find out later which encoders of the record were done.
    void markEndOfEncoder(std::uint64_t nextEncoder);
    /// A launch that only leaves a marker of itself, for two encoders or for none.
    void markProgress(std::uint64_t earlierEncoder = 0, std::uint64_t reportingEncoder = 0);

    // ---- Residency

    /// For the next dispatch.
    void useResource(GantrelTellanResource& resource, std::uint32_t usage);
    // What the application says of resources apart from slots holds until its encoder ends.
    void declareResource(GantrelTellanResource& resource, std::uint32_t usage);
    void declareHeap(_TLQAllocation& heap);
    void declareResidencySet(GantrelTellanResidencySet& set);
    /// For what the framework or the driver does with programs of its own: holds until the next
    /// `beginTask`, so that an encoder takes any number of tasks.
    void useForTask(GantrelTellanResource& resource, std::uint32_t usage);
    void beginTask() { _task = {}; }
    /// A record that also has to know much else could not hold many more.
    bool usesMuchForTask() const;

private:
    friend ComputeIndirectExecutionContextGen4;

    /// A program, and where it finds its arguments.
    struct Work {
        const ComputePipeline& pipeline;
        ComputeDriverArgumentTable& driver;  ///< one of the tables
        const StageTables& tables;
        const SlotMask* compressedTextures;  ///< among those that are bound; may be none
        WorkStage stage;
        const char* name = nullptr;  ///< of `DriverLaunch`
    };

    void nameEncoder(std::uint64_t identifier);
    void skipUnlessNeeded(bool measures);
    void bindDeviceTables();
    void bindDivisionTable();
    bool isPossible(const ComputePipeline& pipeline, const ComputeSize& threads) const;
    bool prepareDispatch(const ComputeSize& threads);
    bool slicesDispatches() const;
    void dispatchWhole(const LaunchSize& size);
    void dispatch(const LaunchSize& size);
    bool isInSubstreams() const {
        return substreams.isRecording() || (_concurrent && substreams.count() != 0);
    }
    bool choosesShapeOnGPU() const;
    LaunchSize withChosenShape(const LaunchSize& size);
    void performEnqueueKernel(const Work& work, const LaunchSize& size);
    void enqueueSampledKernel(const Work& work, const LaunchSize& size);
    void captureProgram(const ComputePipeline& pipeline, const char* ownName);
    void enqueueKernel(const Work& work, const LaunchSize& size);
    void writeLaunch(const Work& work, const LaunchSize& size, std::uint32_t threadgroupMemory);
    void flushCaches();
    std::uint32_t savePreempted(const SpillInfoGen2::Dispatch& dispatch);
    ThreadgroupLimits limitsOf(const ComputePipeline& pipeline) const;
    std::optional<std::uint32_t> prepareThreadgroups(const Work& work, LaunchForm form);
    std::uint32_t limitThreadgroups(const Work& work, std::uint32_t memory);
    /// Tells the program how large the launch is.
    SizeAddresses describe(ComputeDriverArgumentTable& table, const LaunchSize& size);
    std::uint64_t describeWhole(const ComputeDriverArgumentTable& table);
    ComputeDriverArgumentTable tableOf(const DriverLaunch& launch);
    void useBindings(const ArgumentUses& arguments);
    void provideForSpills(const ComputePipeline& pipeline, std::uint32_t threads);
    /// Encoders that go on in the same pass wait for each other where that is needed.
    void track(GantrelTellanResource& resource, std::uint32_t usage);
    void traceEnd() const {
        const auto& list = *common.storage.resourceList;
        trace(EncoderEvent::ends, list.entries().size(), list.room());
    }

    bool _concurrent;
    const bool _canBeJoined;
    std::uint64_t _encoderIdentifier;
    bool _knowsDeviceTables = false;  ///< the record, or the encoder that goes on in it

    SampledPrograms* const _sampled;
    TLQSampleBufferAttachment* const _samples;
    ZarnComputeCommandRec* const _guestBody;
    WorkStage _stage;
    const std::uint32_t _priority;           ///< normal for a guest, else the command buffer's
    std::uint32_t _firstMarker = 0;          ///< of the open record, in the command buffer's list
    ZarnComputeCommandRec* _body = nullptr;  ///< of the open record
    SpillInfoGen2 _spill;
    BoundArguments _table;  ///< without sources when the application binds here
    CompleteSources _completeTable;
    std::array<TimestampList, 3> _timestamps;  ///< by `TimestampPlace`
    const ComputePipeline* _pipeline = nullptr;
    DeclaredResources _declared, _task;
    std::optional<ComputeSubstreams::Continuation> _suspendedRegion;
    bool _programIsResident = false;
    bool _dispatched = false;  ///< in the open record
    bool _takesPart = false;   ///< in the order of a stage of which it has no work
    bool _buildsTrees = false;
    bool _lacksRoom = false;                         ///< in the open record
    bool _cacheFlush = false;                        ///< the next barrier also flushes
    ComputeCoalescingResourceTracker _tracker;       ///< of concurrent dispatches
    std::uint32_t _launches = 0, _mostLaunches = 0;  ///< between barriers
};

/// What `EncoderComputeContext` has to have before it is a context.
struct EncoderGround {
    ContextCommon ground;
};

/// The context of an encoder, with a record for each pass.
class EncoderComputeContext final : EncoderGround, public ComputeContext {
public:
    EncoderComputeContext(Device& device, CommandBuffer& commandBuffer,
                          const Configuration& configuration);
};

}  // namespace Zarn
