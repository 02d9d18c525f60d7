/// Sparse textures whose pages are mapped as a buffer says: the program itself finds out which ones
/// are meant.
#include <algorithm>

#include "driver/hardware/blit_program_words.h"
#include "driver/hardware/sparse_pages.h"
#include "driver/texture_access/sparse_layout.h"
#include "host/programs/texture_programs.h"
#include "platform/gantrel/command_queue.h"
#include "platform/gpu/sparse_kernels.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/driver_programs.h"

namespace host {
namespace {

using namespace Zarn;

/// In the first level of the tail, all pages of the tail are meant.
void mapPagesFromBuffer(platform::gpu::Launch& launch) {
    using Slots = SparseProgramSlots;
    // The launch's first value is the size of the threadgroup memory that it was given.
    if (launch.value(0) < sparseWorkBytes) launch.fault(0, "there is no memory to work in");
    const auto& texture = launch.buffer<const SparseTextureRecord>(Slots::texture)[0];
    const auto& wanted = launch.buffer<const TLQSparseMappingArguments>(Slots::arguments)[0];
    // The request comes out of a buffer, so a level that does not exist maps nothing and is no
    // fault. The same goes for levels in the tail after its first.
    if (wanted.level > texture.firstLevelInTail || wanted.level >= texture.levelCount) return;
    const SparseTextureSize size{texture.pageBytes,
                                 texture.width,
                                 texture.height,
                                 texture.blockWidth,
                                 texture.blockHeight,
                                 texture.elementBytes,
                                 texture.levelCount,
                                 texture.firstLevelBelowPage,
                                 texture.powerOfTwoLevels != 0};
    const bool isTail = wanted.level == texture.firstLevelInTail;
    // With a tail from level 4, a first level below a page of 6 and 10 levels, this covers levels
    // 4 to 6; with 6 levels it ends at 5.
    const auto lastLevel =
        isTail ? std::min(texture.firstLevelBelowPage, texture.levelCount - 1) : wanted.level;
    for (auto level = wanted.level; level <= lastLevel; ++level) {
        const auto depth = std::max(texture.depth >> level, 1u);
        // The long 1 keeps the end of the range from wrapping to 0 for the highest slice number.
        // In the tail of a volume the request's z and depth are ignored, and the range is taken
        // anew for the depth of each level.
        const auto slices = !texture.isVolume ? SparseRange{wanted.slice, wanted.slice + 1ull}
                            : isTail          ? SparseRange{0, depth}
                                              : SparseRange::inside(depth, wanted.z, wanted.depth);
        for (auto slice = slices.begin; slice < slices.end; ++slice) {
            // Made anew for each slice, so nothing of the slice before remains in it.
            ZarnSparseTextureConstInputs request{};
            zarnCalcSparseInputs(size, texture.firstLevelInTail, std::uint32_t(slice), level,
                                 {wanted.x, wanted.y, wanted.width, wanted.height}, request);
            // A mode other than mapping counts as unmapping.
            request.maps = texture.mode == TLQSparseMappingModeMap;
            request.pageTable = texture.pageTable;
            request.freePages = texture.freePages;
            mapOrUnmapPages(launch, request);
        }
    }
}

}  // namespace

void describeSparseMappings() {
    // The order of values here is what value(0) in the program above relies on.
    platform::describeDriverProgram(_CorvicStreamToken::blitSparse,
                                    std::uint32_t(SparseProgram::fromBuffer),
                                    {.name = "sparse mapping from a buffer",
                                     .buffers = {0, 1, 2},
                                     .values = {{std::uint8_t(BlitValue::threadgroupMemory)}},
                                     .runs = mapPagesFromBuffer});
}

}  // namespace host
