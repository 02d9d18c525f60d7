/*
 * Holds what encoders write for one command buffer: kernel commands, sideband bytes, and blocks of
 * data buffers from several pools. Each encoder's part is a segment, opened and closed by the
 * Begin and End functions, and submission() describes the result to the kernel. The memory comes
 * from a shelf if there is one, and the destructor gives it back there, noting how much was
 * written so that only this much is cleared before the next use. The byte buffers move when they
 * grow, so positions that must outlast a growth are kept as offsets.
 */
#include "platform/gantrel/command_storage.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

#include "platform/gantrel/resource.h"
#include "platform/runtime/fork_gate.h"
#include "platform/runtime/log.h"
#include "platform/tellan/tlq_error.h"

using Storage = GantrelTellanCommandBufferStorage;

namespace {

constexpr std::size_t firstKernelCommandSize = 16384, firstSidebandSize = 4096;

/// Room for `needed` more bytes behind the position, and the whole buffer at least doubled: whoever
/// asks again does so rarely.
void grow(std::vector<std::uint8_t>& bytes, std::size_t used, std::size_t needed,
          std::size_t first) {
    // A full buffer of 16384 bytes that needs 100 more becomes 32768 long; an empty one that needs
    // 20000 becomes 20000. The added bytes are zero.
    bytes.resize(std::max({first, 2 * bytes.size(), used + needed}));
}

std::unique_ptr<GantrelStorageMemory> memoryFrom(GantrelStorageShelf* shelf) {
    auto memory = shelf ? shelf->take() : nullptr;
    // An empty shelf is as good as none: the result is then new, empty memory, never null.
    return memory ? std::move(memory) : std::make_unique<GantrelStorageMemory>();
}

std::uint64_t bytesOf(std::span<const std::vector<GantrelStorageMemory::Block>> spares) {
    std::uint64_t bytes = 0;
    for (const auto& ofPool : spares) {
        for (const auto& spare : ofPool) bytes += spare.resource->resourceSize();
    }
    return bytes;
}

/// What a child process has not written to by itself shows what its parent does there.
void clear(const GantrelStorageMemory::Block& block) {
    const std::span whole(block.resource->_res.virtualAddress, block.resource->resourceSize());
    // Within the process that wrote the block, the range noted by leaveBlock is enough. In another
    // one that range says nothing, so the whole block is filled.
    std::ranges::fill(block.process.isThis() ? block.written : whole, 0);
}

}  // namespace

// --- Memory of storages that are gone -----------------------------------------------------------

std::unique_ptr<GantrelStorageMemory> GantrelStorageShelf::take() {
    std::lock_guard lock(_lock);
    if (_kept.empty()) return nullptr;
    // From the back, where giveBack puts complete memory; what lacked some waits at the front
    // until nothing else is left.
    auto memory = std::move(_kept.back());
    _kept.pop_back();
    return memory;
}

void GantrelStorageShelf::giveBack(std::unique_ptr<GantrelStorageMemory> memory, bool isComplete) {
    constexpr std::size_t mostCommandBytes = 1 << 20;
    const bool isLarge = memory->kernelCommands.size() > mostCommandBytes;
    // Memory whose commands grew beyond 1 MiB is not kept, so all its spare blocks move to the
    // shelf. Other memory keeps one block of each pool: of three, the first stays and two move.
    const std::size_t ownSpares = isLarge ? 0 : 1;
    std::lock_guard lock(_lock);
    for (std::size_t pool = 0; pool < std::size(_spares); ++pool) {
        auto& spares = memory->spares[pool];
        if (spares.size() <= ownSpares) continue;
        std::move(spares.begin() + ownSpares, spares.end(), std::back_inserter(_spares[pool]));
        spares.resize(ownSpares);
    }
    if (!isLarge) _kept.insert(isComplete ? _kept.end() : _kept.begin(), std::move(memory));
}

GantrelStorageMemory::Block GantrelStorageShelf::takeSpare(std::uint32_t pool) {
    std::lock_guard lock(_lock);
    auto& spares = _spares[pool];
    // The empty block has no resource, which is how takeBlock knows that there is none.
    if (spares.empty()) return {};
    auto spare = std::move(spares.back());
    spares.pop_back();
    return spare;
}

void GantrelStorageShelf::clear() {
    // Declared before the lock, so the memory is freed only after the lock is released.
    std::vector<std::unique_ptr<GantrelStorageMemory>> dropped;
    std::vector<GantrelStorageMemory::Block> droppedSpares[Zarn::dataBufferPoolCount];
    std::lock_guard lock(_lock);
    dropped.swap(_kept);
    std::swap(droppedSpares, _spares);
    // Only blocks on the shelf are subtracted; those in storages that are still in use remain
    // counted.
    _blockBytes -= bytesOf(droppedSpares);
    for (const auto& memory : dropped) _blockBytes -= bytesOf(memory->spares);
}

// The parameter is moved away first, so the memory is fetched through the member _shelf, and the
// references then bind into _memory. The members have to be declared in that order.
Storage::GantrelTellanCommandBufferStorage(GantrelTellanResourcePool* const* devicePools,
                                           bool retainedReferences, Ref<GantrelStorageShelf> shelf)
    : _shelf(std::move(shelf)),
      _memory(memoryFrom(_shelf.get())),
      resourceList(&_memory->recordResources),
      segments(_memory->segments),
      usedBlocks(_memory->usedBlocks),
      kernelCommands(_memory->kernelCommands),
      sidebandBytes(_memory->sidebandBytes),
      apiResources(_memory->apiResources) {
    // Where the memory came from it also goes: whoever ended the storage before left it as it was.
    std::fill_n(kernelCommands.begin(), _memory->writtenCommandBytes, 0);
    segments.clear();
    sidebandBytes.clear();
    resourceList->clear();
    // Writing may go on up to the size the buffer had before. With new memory both pointers are
    // equal, so there is no room until the first growth.
    kernelCommandPosition = kernelCommands.data();
    kernelCommandEnd = kernelCommandPosition + kernelCommands.size();
    if (devicePools) std::copy_n(devicePools, Zarn::dataBufferPoolCount, pools);
    if (retainedReferences) apiResourceLists[0] = &apiResources;
}

Storage::~GantrelTellanCommandBufferStorage() {
    if (!_shelf) return;
    bool foundMemory = true;
    for (auto& block : usedBlocks) {
        auto& last = blocks[block.pool];
        // Blocks that were replaced had their range noted at that time; only the current one of
        // each pool is still missing. This has to happen before the block is moved to the spares
        // below.
        if (last.resource == block.resource.get()) {
            // An encoder that was never ended did not say how far it came.
            if (segmentOpen) last.position = last.cpuEnd;
            leaveBlock(block.pool);
        }
        // Such a block is not kept for reuse; clearing usedBlocks lets it go, so it leaves the
        // count as well.
        if (block.resource->resourceID() == 0) {  // the next one may find some
            foundMemory = false;
            _shelf->_blockBytes -= block.resource->resourceSize();
        } else {
            _memory->spares[block.pool].push_back(std::move(block));
        }
    }
    usedBlocks.clear();
    // The constructor that gets this memory next zeroes just these bytes. Beyond the position the
    // buffer is expected to be zero still.
    _memory->writtenCommandBytes = std::size_t(kernelCommandPosition - kernelCommands.data());
    apiResources.clear();
    _shelf->giveBack(std::move(_memory), foundMemory);
}

Ref<GantrelTellanResource> Storage::takeBlock(std::uint32_t pool) {
    auto* const source = pools[pool];
    if (!source) return nullptr;
    auto& spares = _memory->spares[pool];
    // Tries the storage's own spares, then those of the shelf, then asks the pool for a new block.
    // A spare smaller than the pool's present block size is dropped and taken off the count, and
    // the search goes on.
    for (;;) {
        GantrelStorageMemory::Block spare;
        if (!spares.empty()) {
            spare = std::move(spares.back());
            spares.pop_back();
        } else if (_shelf) {
            spare = _shelf->takeSpare(pool);
        }
        if (!spare.resource) break;
        if (spare.resource->resourceSize() >= source->blockBytes()) {
            // Whoever gets a block may rely on zeroed memory, so a used one is cleared before it
            // is handed out.
            clear(spare);
            return std::move(spare.resource);
        }
        _shelf->_blockBytes -= spare.resource->resourceSize();
    }
    auto block = source->newBlock();
    if (_shelf) _shelf->_blockBytes += block->resourceSize();
    return block;
}

void Storage::leaveBlock(std::uint32_t pool) {
    const auto& block = blocks[pool];
    // Notes the range from the start of the block to the position, which is what clear() has to
    // fill later. A pool that has no block yet is skipped.
    if (block.resource) usedBlocks[block.number].written = {block.cpuBase, block.position};
}

platform::gpu::Submission Storage::submission(const GantrelCommandQueueCommandBufferArgs& args) {
    platform::gpu::Submission submission;
    // A view of the storage's own bytes: the storage must neither go nor grow while the submission
    // uses them.
    submission.commands = {kernelCommands.data(),
                           std::size_t(kernelCommandPosition - kernelCommands.data())};
    submission.sideband = sidebandBytes;
    submission.segmentOpen = segmentOpen;
    submission.arguments = args;
    submission.segments.reserve(segments.size());
    for (const auto& segment : segments) {
        submission.segments.push_back({segment.start, segment.size, segment.sidebandOffset,
                                       segment.resources, segment.scissorEnd, segment.depthBiasEnd,
                                       segment.encoder});
    }
    for (const auto& set : residencySets) {
        submission.residencySets.push_back(set->residencyInfo().resourceID);
    }
    // The count starts again at zero when takeOver says so, and this submission is then the first.
    if (_process.takeOver()) _submissions = 0;
    ++_submissions;
    return submission;
}

void GantrelTellanCommandBufferStorageGrowKernelCommandBuffer(Storage* storage,
                                                              std::uint64_t bytes) {
    auto& commands = storage->kernelCommands;
    // Taken as an offset before the buffer may move, and turned back into a pointer afterwards. If
    // there is room already, nothing grows and the pointers stay the same.
    const auto used = std::size_t(storage->kernelCommandPosition - commands.data());
    if (commands.size() - used < bytes) grow(commands, used, bytes, firstKernelCommandSize);
    storage->kernelCommandPosition = commands.data() + used;
    storage->kernelCommandEnd = commands.data() + commands.size();
}

void GantrelTellanCommandBufferStorageBeginSegment(Storage* storage, void* record) {
    if (storage->segmentOpen) {
        TLQReportFailure(0, __func__, "The record of the encoder before is still open");
    }
    storage->segmentOpen = true;
    storage->resourceList->clear();
    storage->sideband.copyOffset = 0;
    ++storage->encoderCount;
    // The start is an offset, since the commands may move before the segment ends. Its size and
    // the rest are filled in at the end.
    storage->segments.push_back(
        {std::size_t(static_cast<std::uint8_t*>(record) - storage->kernelCommands.data()),
         0,
         0,
         {}});
}

void GantrelTellanCommandBufferStorageEndSegment(Storage* storage) {
    if (!storage->segmentOpen) {
        return TLQReportFailure(0, __func__, "There is no open record");
    }
    storage->segmentOpen = false;
    auto& segment = storage->segments.back();
    // With a start of 256 and the position at 1024, the segment has 768 bytes. The position must
    // therefore already stand behind the last command.
    segment.size = storage->kernelCommandPosition - storage->kernelCommands.data() - segment.start;
    segment.sidebandOffset = storage->sideband.copyOffset;
    // Has to be read now: the next segment begins by clearing this list. The ends of the two pools
    // below are those of this moment, too, as later encoders move them on.
    segment.resources = storage->resourceList->entries();
    segment.usesSets = storage->resourceList->holdsSets();
    segment.scissorEnd = storage->blocks[Zarn::poolScissors].gpuPosition();
    segment.depthBiasEnd = storage->blocks[Zarn::poolDepthBias].gpuPosition();
}

// Only checks and reports; the commands are written all the same.
void GantrelTellanCommandBufferStorageBeginKernelCommands(Storage* storage, void*) {
    if (storage->segmentOpen) {
        TLQReportFailure(0, __func__, "A kernel command inside the open record of an encoder");
    }
}

void GantrelTellanCommandBufferStorageEndKernelCommands(Storage* storage, void* end) {
    // The caller has written up to here by itself, within the room that it asked for beforehand.
    storage->kernelCommandPosition = static_cast<std::uint8_t*>(end);
}

void GantrelTellanCommandBufferStorageAllocResourceAtIndex(Storage* storage, std::uint32_t pool) {
    auto resource = storage->takeBlock(pool);
    if (!resource) platform::fatal("No pool for a data buffer\n");
    // Must come before the new block is entered, because it reads the position of the old one from
    // the same place.
    storage->leaveBlock(pool);
    auto* const cpu = resource->_res.virtualAddress;
    // Holds a plain pointer; the reference goes to usedBlocks. The number is the index that the
    // block gets there, so with two blocks in use it is 2.
    storage->blocks[pool] = {
        resource->_res.baseAddress, cpu, cpu + resource->resourceSize(), cpu, resource.get(),
        storage->usedBlocks.size()};
    storage->usedBlocks.push_back({pool, std::move(resource), {}, {}});
}

void GantrelTellanCommandBufferStorageAllocSidebandBuffer(Storage* storage, std::uint32_t bytes,
                                                          std::uint32_t alignment,
                                                          Storage::Sideband* state) {
    // The alignment is added as room for padding: 100 bytes aligned to 16 ask for 116.
    GantrelTellanCommandBufferStorageGrowSidebandBuffer(storage, bytes + alignment, state->position,
                                                        state);
}

void GantrelTellanCommandBufferStorageGrowSidebandBuffer(Storage* storage, std::uint32_t shortfall,
                                                         std::uint8_t* position,
                                                         Storage::Sideband* state) {
    auto& bytes = storage->sidebandBytes;
    const auto used = position ? std::size_t(position - bytes.data()) : 0;
    // Counts from the whole size, not from the position, so the shortfall is added to what is
    // there: 4096 bytes that lack 100 become 8192. A null position means the start.
    grow(bytes, bytes.size(), shortfall, firstSidebandSize);
    state->base = bytes.data();
    state->position = bytes.data() + used;
    state->end = bytes.data() + bytes.size();
}

// --- Residency sets of a run of command buffers ------------------------------------------------

struct GantrelTellanResidencySetList {
    // References, so the sets live on even if the storage they came from is gone.
    std::vector<Ref<GantrelTellanResidencySet>> sets;
};

GantrelTellanResidencySetList* GantrelTellanResidencySetListCreate(Storage* storage) {
    // Starts with a copy of this storage's sets. The caller owns the list and has to pass it to
    // GantrelTellanResidencySetListDestroy.
    return new GantrelTellanResidencySetList{storage->residencySets};
}

void GantrelTellanResidencySetListDestroy(GantrelTellanResidencySetList* list) { delete list; }

bool GantrelTellanCommandBufferStorageMergeResidencySetList(GantrelTellanResidencySetList* list,
                                                            Storage* storage) {
    for (const auto& set : storage->residencySets) {
        // Keeps each set once, in the order of first appearance: A and B merged with B and C give
        // A, B and C.
        if (std::find(list->sets.begin(), list->sets.end(), set) == list->sets.end()) {
            list->sets.push_back(set);
        }
    }
    return true;
}

void GantrelTellanCommandBufferStorageFinalizeResidencySetList(
    Storage* storage, GantrelTellanResidencySetList* list) {
    // Replaces the storage's own sets, so merge them into the list first. submission() reads them
    // from here, so this has to come before it. The list stays with the caller and can serve
    // further storages.
    storage->residencySets = list->sets;
}
