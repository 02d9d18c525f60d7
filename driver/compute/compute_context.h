/// A compute pass: the record that the kernel gets, the control stream behind it, and the
/// dispatches in it. Encoder objects tell it what is bound and what to launch.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "driver/compute/compute_bindings.h"
#include "driver/compute/joined_encoders.h"
#include "driver/compute/state_loader.h"
#include "driver/hardware/compute_words.h"
#include "driver/resources/counters.h"
#include "driver/resources/mempool.h"
#include "driver/submission/context_common.h"

class ZarnFenworFamilyArgumentTable_tlqnext;

namespace Zarn {

class ComputePipeline;

class ComputeContext {
public:
    struct Configuration {
        CommandBuffer& commandBuffer;
        GantrelTellanCommandBufferStorage& storage;
        std::uint32_t coreMode = 0;
        bool concurrent = false;  ///< dispatches may run side by side
        std::uint32_t substreamCount = 0;
        std::uint64_t encoderIdentifier = 0;
    };
    ComputeContext(Device& device, const Configuration& configuration);

    // ---- The pass

    void beginComputePass();
    /// `samples`: of the pass's beginning and end. False when the record cannot run.
    bool endComputePass(const std::string& label, const TLQSampleBufferAttachment& samples,
                        bool skip);
    /// Goes on in a new record, which cannot run out of resources so soon.
    void restartComputePass();

    // ---- State

    ComputeBindings bindings;
    ContextCommon common;
    ComputeUSCStateLoader loader;

    /// Version 4: takes the place of everything that the application could bind here.
    void setArgumentTable(const ZarnFenworFamilyArgumentTable_tlqnext* table) { _table = table; }

    /// For later dispatches. It must live until the command buffer is done.
    void setPipeline(const ComputePipeline& pipeline);

    /// Counters count only these command batches of the pass.
    void countBatches(std::uint32_t first, std::uint32_t last);

    /// Memory of the pass for small data. Bytes that programs check the bounds of are aligned.
    DataBufferSpan allocateDataBuffer(std::uint64_t size);
    GantrelTellanResource* recordsResource() const;  ///< holds it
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
    /// The buffer holds the number of threadgroups, or grid and threads.
    void dispatchThreadgroupsFromMemory(GantrelTellanBuffer& buffer, std::uint64_t offset,
                                        const ComputeSize& threads);
    void dispatchThreadsFromMemory(GantrelTellanBuffer& buffer, std::uint64_t offset);
    // The same by address, for memory that is resident anyway.
    void dispatchThreadgroupsFromMemory(std::uint64_t address, const ComputeSize& threads);
    void dispatchThreadsFromMemory(std::uint64_t address);

    // ---- Order

    bool isConcurrent() const { return _concurrent; }
    /// Later dispatches wait for earlier ones; with `allStages`, all later work for all earlier.
    void encodeBarrier(bool allStages = false);
    /// One word of the control stream.
    void synchronise(Synchronise word);

    // ---- Timestamps

    enum class TimestampPlace : std::uint8_t { beforeDispatches, behindDispatches, commandBuffer };
    void addTimestamp(TimestampPlace place, const ZarnTimestampEntry& entry);
    bool hasDispatched() const { return _dispatched; }

    // ---- Encoders that go on in the same pass

    void endEncoder();
    /// Nothing is bound any more. `concurrent`: how the next encoder dispatches.
    void beginNextEncoder(bool concurrent, std::uint64_t encoderIdentifier);

    /// What an encoder says of resources apart from slots.
    void useResource(GantrelTellanResource& resource, std::uint32_t usage);

private:
    ArgumentSources userSources();
    bool writesCompressedTextures() const;
    bool accepts(const ComputeSize& threads) const;
    /// Tells the program how large the dispatch is; what is not known yet is 0.
    void describeDispatch(const ComputeSize& threadgroups, const ComputeSize& threads,
                          const ComputeSize& grid);
    void performEnqueueKernel(LaunchForm form, std::uint64_t sizeAddress);
    void bindDevicePools();
    void makeProgramResident();
    std::uint32_t layOutThreadgroupMemory();
    void reshapeThreadgroup();
    std::uint32_t limitThreadgroups(std::uint32_t threadgroupMemory);
    bool allowsOtherShapes() const;

    bool _concurrent;
    const std::uint32_t _substreamCount;
    std::uint64_t _encoderIdentifier;

    ZarnComputeCommandRec* _body = nullptr;  ///< of the open record
    const ZarnFenworFamilyArgumentTable_tlqnext* _table = nullptr;
    std::array<TimestampList, 3> _timestamps;  ///< by `TimestampPlace`
    const ComputePipeline* _pipeline = nullptr;
    bool _programIsResident = false;
    bool _dispatched = false;                        ///< in the open record
    bool _cacheFlush = false;                        ///< the next barrier also flushes
    ComputeCoalescingResourceTracker _tracker;       ///< of concurrent dispatches
    std::uint32_t _launches = 0, _mostLaunches = 0;  ///< between barriers
    std::optional<std::uint32_t> _poolGeneration;    ///< that the open record knows
    struct PoolAddresses {
        std::array<Mempool::ChunkInfo, 3> images{}, samplers{}, pipelines{}, functionTables{},
            accelerationStructures{}, tensors{}, indirectCommandBuffers{};
    } _pools;
};

}  // namespace Zarn
