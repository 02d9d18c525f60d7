/// What a framebuffer writes into the records of its pass, and the resources that these need.
#include <bit>
#include <cstring>

#include "driver/common/saturated.h"
#include "driver/common/trace_event.h"
#include "driver/render/attachment_access.h"
#include "driver/render/framebuffer.h"
#include "driver/render/warp_function.h"
#include "driver/submission/data_buffers.h"
#include "driver/submission/resource_group_usage.h"
#include "platform/gantrel/resource_list.h"
#include "platform/runtime/log.h"
#include "platform/tellan/tlq_resource_list.h"

namespace Zarn {
namespace {

using Control = DepthStencilControl;
using Operations = DepthStencilOperations;

// Copies the item byte for byte into memory that the GPU reads and answers its GPU address, which
// is what a record stores. Only types that survive a plain memcpy may be given.
template <class Item>
std::uint64_t place(DataBufferAllocator& buffers, eZarnDataBufferPools pool, const Item& item) {
    constexpr std::size_t alignment = 256;
    const auto room = buffers.allocate(pool, sizeof item, alignment);
    std::memcpy(room.cpu, &item, sizeof item);
    return room.gpu;
}

// Sets one bit for each layer, starting at the lowest bit of the first word. With 70 layers, word
// 0 is full and word 1 has 70 - 64 = 6 layers left, so it becomes 0x3f. Words behind the last
// layer stay zero. The count must not need more words than LayerMask has.
LayerMask maskOfLayers(std::uint32_t layerCount) {
    constexpr std::uint32_t bits = 64;
    LayerMask mask{};
    for (std::uint32_t word = 0; word * bits < layerCount; ++word) {
        const auto layers = layerCount - word * bits;
        // A full word is taken separately because shifting a 64-bit value by 64 is undefined.
        mask[word] = layers < bits ? (1ull << layers) - 1 : ~0ull;
    }
    return mask;
}

constexpr std::uint16_t depthOperations =
    Operations::LoadDepth::mask | Operations::StoreDepth::mask;
constexpr std::uint16_t stencilOperations =
    Operations::LoadStencil::mask | Operations::StoreStencil::mask;
constexpr std::uint16_t loads = Operations::LoadDepth::mask | Operations::LoadStencil::mask;
constexpr std::uint16_t stores = Operations::StoreDepth::mask | Operations::StoreStencil::mask;
constexpr std::uint32_t drawsOnContents = 2;

}  // namespace

// ---- Records

void Framebuffer::assignRenderRegisters(ZarnRenderCommandRec& record, Piece piece,
                                        const DepthStencilPlan& depthStencil,
                                        DataBufferAllocator& buffers) const {
    auto& common = record.rendering.common;
    const auto& words = depthStencil.pass;
    words.writeTo(common);
    // After a copy the depth that counts lies where the pass stores it, so the separate address
    // list follows the store side. Stencil has no such case and is taken from its load side.
    const auto& current = depthStencil.isCopied ? words.depthStore : words.depthLoad;
    const std::uint64_t addresses[] = {current.address, current.metadata, words.stencilLoad.address,
                                       words.stencilLoad.metadata};
    // The order is depth, its metadata, stencil, its metadata. assignCommandFields clears entries
    // by these positions, so both must change together.
    std::memcpy(record.rendering.depthStencilAddresses, addresses, sizeof addresses);

    writeClears(common, piece.isFirst);
    writeRateMap(record, buffers);
    // Only the last piece resolves, and a single layer needs no mask. In the other cases the
    // address is written as zero, and no memory is spent.
    common.layerMask = piece.isLast && config.layerCount > 1 && storeActions.hasResolveWork()
                           ? place(buffers, poolFragmentTables, maskOfLayers(config.layerCount))
                           : 0;
}

// The word has the form of the depth format. With 16 bits, a clear to 1.0 becomes 65535; otherwise
// the bits of the float are kept, so 1.0 is 0x3f800000. Without a depth texture the value is 1.0,
// whatever the clear words hold.
std::uint32_t Framebuffer::depthClearWord() const {
    const auto& depth = config.attachments[depthIndex];
    const float value = depth.image.texture ? std::bit_cast<float>(depth.clearWords[0]) : 1.0f;
    return hasDepth16() ? saturated<std::uint32_t>(value * 65535)
                        : std::bit_cast<std::uint32_t>(value);
}

std::uint32_t Framebuffer::stencilClearWord(bool startsPass) const {
    // True for the first piece of a pass that neither loads nor clears. Bit9 is left out only
    // then, and only if _skipsStencilClears is set as well; later pieces have it in both cases.
    const bool startsWithNothing =
        startsPass && !storeActions.masks().load && !config.actions.clear;
    return StencilClear{}
        .set<StencilClear::Value>(config.attachments[stencilIndex].clearWords[0])
        .set<StencilClear::Bit8>()
        .set<StencilClear::Bit9>(!startsWithNothing || !_skipsStencilClears)
        .raw();
}

void Framebuffer::writeClears(Zarn3DCommandCommonRec& record, bool startsPass) const {
    record.depth16 = hasDepth16();
    record.depthClear = depthClearWord();
    record.stencilClear = stencilClearWord(startsPass);
}

void Framebuffer::writeRateMap(ZarnRenderCommandRec& record, DataBufferAllocator& buffers) const {
    // Without a usable map the fields keep what the record already held. addGPUResources tests the
    // same condition, so the map's memory is listed exactly when its addresses are written here.
    if (!config.rateMap || !config.rateMap->screenWidth()) return;
    const auto tables = config.rateMap->tableAddresses(geometry.tileWidth, geometry.tileHeight);
    RateMapFlags flags;
    flags.first.set<RateMapFlags::First::HasLayers>(config.rateMap->layerCount() > 1);
    auto& tiling = record.tiling;
    auto& rendering = record.rendering;
    // Tiling and rendering share the functions for width and height, but only tiling is given the
    // tables of tiles, which depend on the tile size asked for above.
    tiling.rateMapWords[0] = rendering.rateMapWords[0] = tables.widthFunctions;
    tiling.rateMapWords[1] = rendering.rateMapWords[1] = tables.heightFunctions;
    tiling.rateMapTables[0] = tables.widthTiles;
    tiling.rateMapTables[1] = tables.heightTiles;
    tiling.rateMapByte = config.rateMap->rateBound();
    // The flags are the same for both halves of the record, but each half gets its own copy from
    // its own pool.
    tiling.rateMapFlags = place(buffers, poolPrimitiveState, flags);
    rendering.rateMapFlags = place(buffers, poolFragmentTables, flags);
    rendering.rateMapLayout[0] = config.rateMap->screenWidth();
    rendering.rateMapLayout[1] = config.rateMap->screenHeight();
    rendering.hasRateMap = 1;
}

/// Whether what is stored in the end depends on more than the pass's own draws.
bool Framebuffer::contentsMatter() const {
    // A clear counts if its attachment is written or resolved, while a load counts only together
    // with a resolve. With clearsNotResolved set, clears drop out of both tests. For example, an
    // attachment that is cleared and written answers true even if nothing is drawn.
    const auto& masks = storeActions.masks();
    const auto cleared = config.clearsNotResolved ? 0 : config.actions.clear;
    return (cleared & storeActions.written()) || ((masks.load | cleared) & masks.resolve) ||
           (masks.deferred & config.resolvePresent);
}

// This decides the HasDepth bit in assignCommandFields, so a depth texture alone is not enough for
// it. One colour attachment, pixels that write memory or a sample length for the imageblock turn
// it off, and so does any later piece.
bool Framebuffer::endsWithDepthAlone(Piece piece, bool pixelsWriteMemory) const {
    return piece.isLast && !pixelsWriteMemory && !config.imageblockSampleLength &&
           config.attachments[depthIndex].image.texture && !(config.present & colorAttachments);
}

// Must run after assignRenderRegisters, which writes the addresses that are zeroed here. In the
// other order they would come back.
void Framebuffer::assignCommandFields(ZarnRenderCommandRec& record, Piece piece,
                                      const DepthStencilPlan& plan, Drawn drawn) const {
    auto& rendering = record.rendering;
    const bool clears = config.actions.clear != 0, hasResolveWork = storeActions.hasResolveWork();
    rendering.clears = piece.isFirst && clears;
    rendering.resolveWork = piece.isLast && hasResolveWork;
    // A copy sets this whatever the piece. Otherwise a pass in one piece asks contentsMatter, the
    // first of several pieces asks for clears, and the last for resolve work. A middle piece gets
    // zero, because resolveWork is set for last pieces only.
    rendering.endControl[0] = plan.makesCopy || (piece.isFirst && piece.isLast ? contentsMatter()
                                                 : piece.isFirst               ? clears
                                                                 : rendering.resolveWork != 0);

    // What the draws asked for, without the parts for which the pass has no attachment.
    const std::uint16_t wanted = drawn.operations.raw() & plan.present.raw();
    std::uint16_t operations = wanted;
    // The removal comes after the addition, so notLoaded wins over firstLoads and even over a load
    // that a draw asked for. The last piece treats its stores in the same way.
    if (piece.isFirst) operations = (operations | plan.firstLoads.raw()) & ~plan.notLoaded.raw();
    if (piece.isLast) {
        operations = (operations | plan.lastStores.raw()) & ~plan.notStored.raw();
        // What earlier pieces have drawn is resolved too, also when nothing here has looked at it.
        const auto resolved = plan.lastStores;
        // A piece that is also the first has no earlier piece whose depth it could load, so it is
        // left out.
        if (!piece.isFirst && resolved.get<Operations::StoreDepth>()) {
            operations |= Operations::LoadDepth::mask;
        }
        if (!piece.isFirst && resolved.get<Operations::StoreStencil>()) {
            operations |= Operations::LoadStencil::mask;
        }
    }

    // The loads of the first piece and the stores of the last count in each piece, whichever this
    // is. A middle piece whose draws touch no depth therefore keeps the addresses as long as an
    // end of the pass uses them.
    const auto possible = wanted | plan.firstLoads.raw() | plan.lastStores.raw();
    auto& common = rendering.common;
    auto& addresses = rendering.depthStencilAddresses;
    if (!(possible & depthOperations)) {
        common.depthLoad.address = common.depthLoad.metadata = addresses[0] = addresses[1] = 0;
    }
    if (!(possible & stencilOperations)) {
        common.stencilLoad.address = common.stencilLoad.metadata = addresses[2] = addresses[3] = 0;
    }
    // Works on a copy, because the plan serves all pieces while the control bits differ between
    // them.
    auto words = plan.pass;
    words.control.set<Control::HasDepth>(endsWithDepthAlone(piece, drawn.pixelsWriteMemory));
    words.enable(Operations::fromRaw(operations));
    common.depthStencilControl = words.control.raw();
    // A load is enough by itself; a store needs contents that matter too. Otherwise drawState
    // keeps its value.
    if (operations & loads || (operations & stores && contentsMatter())) {
        common.drawState = drawsOnContents;
    }
    common.partOfPass = !(piece.isFirst && piece.isLast);
}

// For a command that follows in the same pass: something has been drawn by then, so drawState is
// set without a test, and the stencil clear word is made as for a later piece.
void Framebuffer::assignFollowUpRegisters(Zarn3DCommandCommonRec& record,
                                          const DepthStencilBuffers& buffers) const {
    buffers.writeTo(record);
    record.drawState = drawsOnContents;
    writeClears(record, false);
}

void Framebuffer::traceFramebufferEvents(std::uint64_t first, std::uint64_t second) const {
    constexpr std::uint32_t packedTargets = 322, colors = 323, depthAndStencil = 324;
    // With tracing off, nothing below is worked out.
    if (!*platform::globalGPUCommPage) return;
    const auto& masks = storeActions.masks();
    const auto trace = [&](std::uint32_t code, std::uint64_t a, std::uint64_t b = 0) {
        // Events whose two values are both zero are left out, so a framebuffer without loads,
        // stores and packed targets sends none.
        if (a | b) traceDriverEvent(code, first, second, a, b);
    };
    trace(colors, masks.load & colorAttachments, masks.store & colorAttachments);
    const auto does = [](AttachmentMask mask, std::size_t index) {
        return (mask & attachmentBit(index)) != 0;
    };
    trace(depthAndStencil, Operations{}
                               .set<Operations::LoadDepth>(does(masks.load, depthIndex))
                               .set<Operations::StoreDepth>(does(masks.store, depthIndex))
                               .set<Operations::LoadStencil>(does(masks.load, stencilIndex))
                               .set<Operations::StoreStencil>(does(masks.store, stencilIndex))
                               .raw());
    trace(packedTargets, layout.packedTargets);
}

// ---- Resources

void Framebuffer::updateResourceGroupUsage(ResourceGroupUsage& usage) const {
    // Each attachment may bring two images, its own and the one it resolves into. Both are bound
    // by slice, level and depth plane, and those without a texture are passed over.
    for (const auto& attachment : config.attachments) {
        for (const auto& image : {attachment.image, attachment.resolve}) {
            if (!image.texture) continue;
            usage.setAndBindRenderTarget(*image.texture, image.resource->_res, image.slice,
                                         image.level, image.depthPlane);
        }
    }
}

// Takes the attachments as they are configured, memoryless ones included, whereas addGPUResources
// filters them.
void Framebuffer::addAPIResources(TLQResourceList* list) const {
    for (const auto& attachment : config.attachments) {
        TLQResourceListAddResource(list, attachment.image.resource);
        TLQResourceListAddResource(list, attachment.resolve.resource);
    }
    TLQResourceListAddResource(list, config.visibilityResults);
    TLQResourceListAddResource(list, _spilledBuffer.get());
}

// The mask chooses which kinds of attachment are added, so that a caller can list only some of
// them.
void Framebuffer::addGPUResources(GantrelResourceList& list, ResourceGroupUsage& usage,
                                  std::uint32_t mask) const {
    const auto add = [&](const AttachmentImage& image) {
        if (!image.resource) return;
        image.resource->enumResources([&](GantrelTellanResource& needed) {
            // The enumeration can name further resources behind an image. Only the image's own is
            // a render target; the others are entered as read by fragments.
            GantrelResourceListAddResource(
                &list, needed._res,
                &needed == image.resource ? resourceUsageRenderTarget : resourceUsageFragmentRead);
        });
    };
    for (std::size_t i = 0; i < attachmentCount; ++i) {
        const std::uint32_t own = i == depthIndex     ? resourcesOfDepth
                                  : i == stencilIndex ? resourcesOfStencil
                                                      : resourcesOfColors;
        // The bit for a resolve image stands directly above that of its attachment, so the
        // resource constants must keep every second bit free for it.
        const auto resolve = own << 1;
        // A memoryless attachment has no contents in memory to list. What it resolves into is
        // still added below.
        if (mask & own && !(config.memoryless & attachmentBit(i))) add(config.attachments[i].image);
        if (mask & resolve) add(config.attachments[i].resolve);
    }
    // This is a comparison and not a test of one bit, so higher bits in the mask let the
    // visibility results in too.
    if (mask >= resourcesOfVisibility && config.visibilityResults) {
        const auto& results = config.visibilityResults->_res;
        usage.setAndBindResource(results, resourceUsagePassReadWrite);
        GantrelResourceListAddResource(&list, results, resourceUsagePassReadWrite);
    }
    // The spilled buffer and the rate map do not depend on the mask: they are added whenever they
    // exist.
    if (_spilledBuffer) {
        GantrelResourceListAddResource(&list, _spilledBuffer->_res, resourceUsageFragmentRead);
    }
    if (config.rateMap && config.rateMap->screenWidth()) {
        GantrelResourceListAddResource(&list, config.rateMap->backingResource()->_res,
                                       resourceUsageDriverPrograms);
    }
}

}  // namespace Zarn
