/// What a command buffer is written into: the kernel commands, the sideband buffer beside them, a
/// block of GPU memory for each data-buffer pool, and the lists of what has to be resident.
/// Encoders write through cached positions and **store a position back before they call anything
/// here**.
///
/// Memory that is handed out is zero, and lives until the GPU is done and the command buffer is
/// gone. No operation can fail: without memory the process ends.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "driver/hardware/data_buffer_pools.h"
#include "platform/gantrel/resource_list.h"
#include "platform/runtime/object.h"
#include "platform/tellan/tlq_resource_list.h"

class GantrelTellanResidencySet;
class GantrelTellanResource;
class GantrelTellanResourcePool;

struct GantrelTellanCommandBufferStorage : platform::Object {
    /// The memory that a pool writes into now. The next encoder continues at `position`.
    struct Block {
        std::uint64_t gpuBase = 0;
        std::uint8_t *cpuBase = nullptr, *cpuEnd = nullptr, *position = nullptr;
        GantrelTellanResource* resource = nullptr;  ///< none until the pool's first use

        std::uint64_t gpuPosition() const { return gpuBase + (position - cpuBase); }
    };
    /// One encoder record: where it lies in the kernel commands, and its residency.
    struct Segment {
        std::size_t start, size;
        std::uint64_t sidebandOffset;
        GantrelResourceList resources;
        std::uint64_t scissorEnd = 0, depthBiasEnd = 0;  ///< behind the last entries written
    };
    struct Sideband {
        std::uint64_t copyOffset = 0;
        std::uint8_t *base = nullptr, *position = nullptr, *end = nullptr;
    };

    /// One pool for each number, each as long-lived as the storage. Without references, the API
    /// objects that the commands use are not kept alive.
    GantrelTellanCommandBufferStorage(GantrelTellanResourcePool* const* pools,
                                      bool retainedReferences);

    std::uint8_t *kernelCommandPosition = nullptr, *kernelCommandEnd = nullptr;
    Block blocks[Zarn::dataBufferPoolCount];
    GantrelTellanResourcePool* pools[Zarn::dataBufferPoolCount] = {};
    Sideband sideband;
    GantrelResourceList* resourceList = &recordResources;  ///< of the open or the last record
    TLQResourceList* apiResourceLists[2] = {};             ///< the second is never there
    std::vector<Segment> segments;
    std::uint32_t encoderCount = 0;  ///< records opened; sizes the debug buffer
    std::uint8_t encoderWords[16] = {};

    /// Everything written so far, as the kernel gets it; from now on the GPU works on it.
    platform::gpu::Submission submission(const GantrelCommandQueueCommandBufferArgs& args);
    void finished() { --_submissions; }
    bool inFlight() const { return _submissions != 0; }

    // Only the functions below and the classes of command buffers use the rest.

    struct UsedBlock {
        Ref<GantrelTellanResourcePool> pool;
        Ref<GantrelTellanResource> resource;
    };
    std::vector<std::uint8_t> kernelCommands, sidebandBytes;
    std::vector<UsedBlock> usedBlocks;
    GantrelResourceList recordResources;
    TLQResourceList apiResources;
    /// Resident for every record.
    std::vector<Ref<GantrelTellanResidencySet>> residencySets;
    bool segmentOpen = false;

private:
    ~GantrelTellanCommandBufferStorage() override;

    std::atomic<std::uint32_t> _submissions{0};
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
