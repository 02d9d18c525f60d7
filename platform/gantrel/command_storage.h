/// What a command buffer is written into: the kernel commands, the sideband buffer beside them, a
/// block of GPU memory for each data-buffer pool, and the lists of what has to be resident.
/// Encoders write through cached positions and **store a position back before they call anything
/// here**.
///
/// Memory that is handed out is zero, and lives until the GPU is done and the command buffer is
/// gone. No operation can fail: when the GPU has no memory left, a pool goes on in a block that the
/// GPU does not reach, and the record is lost.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "driver/hardware/data_buffer_pools.h"
#include "platform/gantrel/resource_list.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"
#include "platform/runtime/recycled_memory.h"
#include "platform/tellan/tlq_resource_list.h"

class GantrelTellanResidencySet;
class GantrelTellanResource;
class GantrelTellanResourcePool;
struct GantrelTellanCommandBufferStorage;

/// What a storage writes into, and leaves to the next one.
struct GantrelStorageMemory {
    /// One encoder record: where it lies in the kernel commands, and its residency.
    struct Segment {
        std::size_t start, size;
        std::uint64_t sidebandOffset;
        std::vector<platform::gpu::ResourceUse> resources;
        std::uint64_t scissorEnd = 0, depthBiasEnd = 0;  ///< behind the last entries written
        std::uint64_t encoder = 0;  ///< of render passes, whose records do not name it
        /// The driver's word to itself: programs come from indirect commands, which may change.
        bool choosesPrograms = false;
        bool usesSets = false;  ///< residency sets are among the resources
    };
    struct Block {
        std::uint32_t pool = 0;
        Ref<GantrelTellanResource> resource;
        /// Elsewhere it is zero. Known when the storage has left the block.
        std::span<std::uint8_t> written;
        platform::LastProcess process;  ///< others have to clear all of it
    };

    std::vector<std::uint8_t> kernelCommands, sidebandBytes;
    std::size_t writtenCommandBytes = 0;  ///< by the storage before
    std::vector<Segment> segments;
    std::vector<Block> usedBlocks;
    GantrelResourceList recordResources;
    TLQResourceList apiResources;
    std::vector<Block> spares[Zarn::dataBufferPoolCount];  ///< by pool; nobody uses them
};

/// Keeps the memory of storages that are gone: one shelf for each group of threads of a device, and
/// one for each command allocator. Storages end on other threads than they began.
class GantrelStorageShelf : public platform::Object {
public:
    std::unique_ptr<GantrelStorageMemory> take();
    /// What lacks blocks, since there was no memory for them, is taken last. Small command buffers
    /// do not get to hold what a large one needed: of each pool, the memory keeps one block, the
    /// others are for whoever needs many, and a long list of commands is not kept at all.
    void giveBack(std::unique_ptr<GantrelStorageMemory> memory, bool isComplete);
    /// One of those others, or none.
    GantrelStorageMemory::Block takeSpare(std::uint32_t pool);
    void clear();

    /// Of all blocks that lie here, or will when their storage is gone.
    std::uint64_t blockBytes() const { return _blockBytes; }

private:
    friend GantrelTellanCommandBufferStorage;

    std::atomic<std::uint64_t> _blockBytes{0};  ///< storages count what they make and drop
    platform::Mutex _lock;
    std::vector<std::unique_ptr<GantrelStorageMemory>> _kept;
    std::vector<GantrelStorageMemory::Block> _spares[Zarn::dataBufferPoolCount];  ///< by pool
};

struct GantrelTellanCommandBufferStorage : platform::Object, platform::RecycledMemory {
    /// The memory that a pool writes into now. The next encoder continues at `position`.
    struct Block {
        std::uint64_t gpuBase = 0;
        /// Whoever moves the end takes the room behind it for what a GPU saves when it is
        /// interrupted. The one here never is, so nobody clears that.
        std::uint8_t *cpuBase = nullptr, *cpuEnd = nullptr, *position = nullptr;
        GantrelTellanResource* resource = nullptr;  ///< none until the pool's first use
        std::size_t number = 0;                     ///< of the used blocks

        std::uint64_t gpuPosition() const { return gpuBase + (position - cpuBase); }
    };
    using Segment = GantrelStorageMemory::Segment;
    struct Sideband {
        std::uint64_t copyOffset = 0;
        std::uint8_t *base = nullptr, *position = nullptr, *end = nullptr;
    };

private:
    const Ref<GantrelStorageShelf> _shelf;
    std::unique_ptr<GantrelStorageMemory> _memory;

public:
    /// One pool for each number, each as long-lived as the storage. Without references, the API
    /// objects that the commands use are not kept alive. Memory comes from the shelf, if any.
    GantrelTellanCommandBufferStorage(GantrelTellanResourcePool* const* pools,
                                      bool retainedReferences,
                                      Ref<GantrelStorageShelf> shelf = nullptr);

    std::uint8_t *kernelCommandPosition = nullptr, *kernelCommandEnd = nullptr;
    Block blocks[Zarn::dataBufferPoolCount];
    GantrelTellanResourcePool* pools[Zarn::dataBufferPoolCount] = {};
    Sideband sideband;
    GantrelResourceList* resourceList;          ///< of the open or the last record
    TLQResourceList* apiResourceLists[2] = {};  ///< the second is never there
    std::vector<Segment>& segments;
    std::uint32_t encoderCount = 0;  ///< records opened; sizes the debug buffer

    /// Everything written so far, as the kernel gets it; from now on the GPU works on it.
    platform::gpu::Submission submission(const GantrelCommandQueueCommandBufferArgs& args);
    void finished() { --_submissions; }
    /// In a forked process, nothing that the parent has submitted is.
    bool inFlight() const { return _submissions != 0 && _process.isThis(); }

    // Only the functions below and the classes of command buffers use the rest.

    /// A block for the pool: one that was used before and is zero again, or a new one.
    Ref<GantrelTellanResource> takeBlock(std::uint32_t pool);

    /// Nothing more is written to the pool's block.
    void leaveBlock(std::uint32_t pool);

    std::vector<GantrelStorageMemory::Block>& usedBlocks;
    std::vector<std::uint8_t>&kernelCommands, &sidebandBytes;
    TLQResourceList& apiResources;
    /// Resident for every record.
    std::vector<Ref<GantrelTellanResidencySet>> residencySets;
    bool segmentOpen = false;

private:
    ~GantrelTellanCommandBufferStorage() override;

    std::atomic<std::uint32_t> _submissions{0};
    platform::LastProcess _process;  ///< that submitted
};

// Kernel commands. Afterwards at least `bytes` are free behind the position. The buffer may move,
// in one piece: an open record lies at the new position minus the bytes written.
void GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(
    GantrelTellanCommandBufferStorage* storage, std::uint64_t bytes);

// These two bracket one encoder record. Begin empties the residency list; End closes the record at
// the stored position. The list keeps its entries until the next Begin, since merges read it.
void GantrelTellanCommandBufferStorageBeginSegment(GantrelTellanCommandBufferStorage* storage,
                                                   void* record);
void GantrelTellanCommandBufferStorageEndSegment(GantrelTellanCommandBufferStorage* storage);

// These two bracket small commands outside records, often after they were written.
void GantrelTellanCommandBufferStorageBeginKernelCommands(
    GantrelTellanCommandBufferStorage* storage, void* start);
void GantrelTellanCommandBufferStorageEndKernelCommands(GantrelTellanCommandBufferStorage* storage,
                                                        void* end);

/// Puts a fresh block into `blocks[pool]`, its position at the base. The old one stays alive.
void GantrelTellanCommandBufferStorageAllocResourceAtIndex(
    GantrelTellanCommandBufferStorage* storage, std::uint32_t pool);

// The sideband buffer may move: records hold offsets from its base.
void GantrelTellanCommandBufferStorageAllocSidebandBuffer(
    GantrelTellanCommandBufferStorage* storage, std::uint32_t bytes, std::uint32_t alignment,
    GantrelTellanCommandBufferStorage::Sideband* state);
void GantrelTellanCommandBufferStorageGrowSidebandBuffer(
    GantrelTellanCommandBufferStorage* storage, std::uint32_t shortfall, std::uint8_t* position,
    GantrelTellanCommandBufferStorage::Sideband* state);

/// The residency sets of a run of command buffers, collected for the first of them.
struct GantrelTellanResidencySetList;
GantrelTellanResidencySetList* GantrelTellanResidencySetListCreate(
    GantrelTellanCommandBufferStorage* storage);
void GantrelTellanResidencySetListDestroy(GantrelTellanResidencySetList* list);
/// Adds the storage's sets; false when they cannot join.
bool GantrelTellanCommandBufferStorageMergeResidencySetList(
    GantrelTellanResidencySetList* list, GantrelTellanCommandBufferStorage* storage);
void GantrelTellanCommandBufferStorageFinalizeResidencySetList(
    GantrelTellanCommandBufferStorage* storage, GantrelTellanResidencySetList* list);
