/// A compute pass: the record that the kernel gets, the control stream behind it, and the
/// dispatches in it. Encoder objects tell it what is bound and what to launch.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

#include "driver/compute/compute_bindings.h"
#include "driver/compute/control_flow.h"
#include "driver/compute/joined_encoders.h"
#include "driver/compute/state_loader.h"
#include "driver/compute/substreams.h"
#include "driver/compute/threadgroup_batches.h"
#include "driver/hardware/compute_words.h"
#include "driver/resources/counters.h"
#include "driver/submission/context_common.h"
#include "driver/submission/declared_resources.h"
#include "driver/submission/device_tables.h"

class GantrelTellanFence;
class GantrelTellanResidencySet;

namespace Zarn {

class ComputePipeline;

/// Ends the stream of a compute record and enters whom it belongs to and what it needs. `samples`:
/// of its beginning and end.
void finishComputeCommand(ContextCommon& common, ZarnComputeCommandRec& body,
                          std::uint64_t encoderIdentifier,
                          const TLQSampleBufferAttachment& samples);

class ComputeContext {
public:
    struct Configuration {
        CommandBuffer& commandBuffer;
        GantrelTellanCommandBufferStorage& storage;
        std::uint32_t coreMode = 0;
        bool concurrent = false;  ///< dispatches may run side by side
        std::uint32_t substreamCount = 0;
        std::uint64_t encoderIdentifier = 0;
        bool onlyBlits = false;
    };
    ComputeContext(Device& device, const Configuration& configuration);

    // ---- The pass

    void beginComputePass();
    /// `samples`: of the pass's beginning and end. `isLast`: the encoder does not go on in another
    /// record. False when a record of the pass cannot run.
    bool endComputePass(const std::string& label, const TLQSampleBufferAttachment& samples,
                        bool skip, bool isLast = true);
    /// Goes on in a new record, which cannot run out of resources so soon. `samples`: of the first.
    void restartComputePass(const TLQSampleBufferAttachment& samples = {});

    // ---- Its parts

    /// Of the driver's buffers: the region of a dispatch whose threads are vertices.
    static constexpr std::uint32_t stageInRegionSlot = 40;
    ComputeBindings bindings;
    ContextCommon common;
    ComputeUSCStateLoader loader;
    ComputeSubstreams substreams;
    ComputeControlFlow controlFlow;         ///< what the GPU decides
    ThreadgroupBatches threadgroupBatches;  ///< of dispatches whose size lies in memory

    // ---- State

    void setArgumentTable(const BoundArguments& table) { _table = table; }

    /// For later dispatches. It must live until the command buffer is done.
    void setPipeline(const ComputePipeline& pipeline);

    /// Counters count only these command batches of the pass.
    void countBatches(std::uint32_t first, std::uint32_t last);

    /// Memory of the pass for small data.
    DataBufferSpan allocateDataBuffer(std::uint64_t size) {
        return common.allocateDataBuffer(poolRecords, size);
    }
    GantrelTellanResource* recordsResource() const { return common.resourceOf(poolRecords); }
    /// Binds a copy of `value` to one of the driver's slots.
    template <class T>
    std::uint64_t bindRecord(std::uint32_t slot, const T& value) {
        const auto room = common.buffers.allocate(poolRecords, sizeof value, alignof(T));
        std::memcpy(room.cpu, &value, sizeof value);
        bindings.setAddress(slot, room.gpu, recordsResource());
        return room.gpu;
    }

    // ---- Dispatches. Those that ask for too many threads do nothing.

    void dispatchThreadgroups(const ComputeSize& threadgroups, const ComputeSize& threads);
    void dispatchThreads(const ComputeSize& grid, const ComputeSize& threads);
    /// The size lies in memory: the number of threadgroups, or grid and threads. `resource`: holds
    /// it; none when it is resident anyway.
    void dispatchThreadgroupsFromMemory(std::uint64_t address, GantrelTellanResource* resource,
                                        const ComputeSize& threads);
    void dispatchThreadsFromMemory(std::uint64_t address, GantrelTellanResource* resource);

    /// Runs a program of the driver in between; what the application has set stays as it is.
    void executeKernelThreads(const ComputePipeline& kernel, const BoundArguments& arguments,
                              const ComputeSize& grid, const ComputeSize& threads);
    /// The same without any state of the encoder, wherever it is needed in a stream.
    struct DriverLaunch {
        const ComputePipeline& kernel;
        ComputeSize grid, threads;
        std::initializer_list<std::pair<std::uint32_t, std::uint64_t>> buffers;  ///< by slot
    };
    void writeDriverLaunch(const DriverLaunch& launch, eZarnDataBufferPools stream);
    /// Whoever uses resources for a dispatch that is still to come asks for room first: afterwards
    /// the dispatch stays in the same record.
    void makeRoom(std::uint64_t resources);

    // ---- Order

    bool isConcurrent() const { return _concurrent; }
    /// In between, dispatches are recorded; see `substreams`.
    void beginVirtualSubstreams();
    void endVirtualSubstreams();
    /// Later dispatches wait for earlier ones; with `allStages`, all later work for all earlier.
    void encodeBarrier(bool allStages = false);
    /// The same between dispatches of a concurrent pass, for what the application does to memory.
    void memoryBarrier(bool allStages = false);
    /// One word of the control stream.
    void synchronise(Synchronise word);
    void updateFence(GantrelTellanFence& fence);
    void waitForFence(GantrelTellanFence& fence);

    // ---- Timestamps

    enum class TimestampPlace : std::uint8_t { beforeDispatches, behindDispatches, commandBuffer };
    void addTimestamp(TimestampPlace place, const ZarnTimestampEntry& entry);
    bool hasDispatched() const { return _dispatched; }
    /// The record reads samples that earlier ones have taken.
    void markCounterHeapResolve() { _body->counterHeapResolve = 1; }

    // ---- Encoders that go on in the same pass

    void endEncoder();
    /// Nothing is bound any more. `concurrent`: how the next encoder dispatches.
    void beginNextEncoder(bool concurrent, std::uint64_t encoderIdentifier);
    /// The command buffer can find out later which encoders of the record were done.
    void markEndOfEncoder(std::uint64_t nextEncoder);

    // ---- Residency

    /// For the next dispatch.
    void useResource(GantrelTellanResource& resource, std::uint32_t usage);
    // What the application says of resources apart from slots holds until its encoder ends.
    void declareResource(GantrelTellanResource& resource, std::uint32_t usage);
    void declareHeap(_TLQAllocation& heap);
    void declareResidencySet(GantrelTellanResidencySet& set);

private:
    bool hasTable() const { return _table.compressedTextures != nullptr; }
    ArgumentSources userSources();
    bool writesCompressedTextures() const;
    void bindDeviceTables();
    /// False when there is nothing to dispatch, or nothing that can be.
    bool canDispatch(const ComputeSize& threads) const;
    bool prepareDispatch(const ComputeSize& threads);
    bool slicesDispatches() const;
    void prepareLaunch();
    void launchThreadgroups(const ComputeSize& threadgroups, const ComputeSize& threads);
    /// Tells the program how large the dispatch is; what is not known yet is 0.
    void describeDispatch(const ComputeSize& threadgroups, const ComputeSize& threads,
                          const ComputeSize& grid);
    bool choosesShapeOnGPU() const;
    void launchWithChosenShape(std::uint64_t size, const ComputeSize& threads, bool sizeInThreads);
    void launchAllFromMemory(std::uint64_t address, GantrelTellanResource* resource);
    void performEnqueueKernel(LaunchForm form, std::uint64_t sizeAddress);
    void writeLaunch(LaunchForm form, std::uint64_t sizeAddress, std::uint32_t threadgroupMemory);
    void bindWholeDispatch();
    void makeProgramResident();
    std::uint32_t layOutThreadgroupMemory();
    void reshapeThreadgroup();
    std::uint32_t limitThreadgroups(std::uint32_t threadgroupMemory);
    bool allowsOtherShapes() const;

    bool _concurrent;
    std::uint64_t _encoderIdentifier;
    DeviceTables _deviceTables;

    ZarnComputeCommandRec* _body = nullptr;  ///< of the open record
    BoundArguments _table;                   ///< without sources when the application binds here
    CompleteSources _completeTable;
    WorkStage _workStage = WorkStage::dispatch;
    std::array<TimestampList, 3> _timestamps;  ///< by `TimestampPlace`
    const ComputePipeline* _pipeline = nullptr;
    DeclaredResources _declared;
    bool _programIsResident = false;
    bool _dispatched = false;                        ///< in the open record
    bool _isComplete = true;                         ///< all records can run
    bool _cacheFlush = false;                        ///< the next barrier also flushes
    ComputeCoalescingResourceTracker _tracker;       ///< of concurrent dispatches
    std::uint32_t _launches = 0, _mostLaunches = 0;  ///< between barriers
};

}  // namespace Zarn
