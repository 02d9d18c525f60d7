/*
 * Works out where a render command loads and stores depth and stencil, and which commands must run
 * behind the pass. The constructor of the plan drives it: resolvesOf decides what is resolved
 * within the pass and what afterwards, buffersOf fills in the surfaces, and addOperations turns
 * the actions into loads and stores. If depth lives in a copy, the surfaces of the pass are
 * pointed there, and follow-ups bring it back layer by layer before resolves read it. Templates
 * over two aspect types keep depth and stencil on one path.
 */
#include "driver/render/depth_stencil_buffers.h"

#include <algorithm>

#include "driver/render/attachment_access.h"
#include "driver/resources/textures/compression_metadata.h"
#include "driver/resources/textures/texture.h"
#include "platform/gantrel/resource.h"

namespace Zarn {
namespace {

using Buffers = DepthStencilBuffers;
using Control = DepthStencilControl;
using Operations = DepthStencilOperations;

constexpr auto depthBit = attachmentBit(depthIndex), stencilBit = attachmentBit(stencilIndex);

struct DepthAspect {
    static constexpr auto index = depthIndex;
    static constexpr auto load = &Buffers::depthLoad, store = &Buffers::depthStore;
    using LoadMetadata = Control::DepthLoadMetadata;
    using StoreMetadata = Control::DepthStoreMetadata;
    using Load = Operations::LoadDepth;
    using Store = Operations::StoreDepth;
    static std::uint32_t plane(const Texture&) { return 0; }
};

struct StencilAspect {
    static constexpr auto index = stencilIndex;
    static constexpr auto load = &Buffers::stencilLoad, store = &Buffers::stencilStore;
    using LoadMetadata = Control::StencilLoadMetadata;
    using StoreMetadata = Control::StencilStoreMetadata;
    using Load = Operations::LoadStencil;
    using Store = Operations::StoreStencil;
    // Stencil is the last plane: plane 0 of a texture with one plane, plane 1 of one with two.
    static std::uint32_t plane(const Texture& texture) { return texture.format.planeCount - 1; }
};

// ---- Where a command finds them

template <class Aspect>
void setLoad(Buffers& buffers, const DepthStencilSurface& surface) {
    buffers.*Aspect::load = surface;
    // Metadata of zero means no compression headers. The flag must follow the surface, so replace
    // surfaces through these setters.
    buffers.control.set<typename Aspect::LoadMetadata>(surface.metadata != 0);
}

template <class Aspect>
void setStore(Buffers& buffers, const DepthStencilSurface& surface) {
    buffers.*Aspect::store = surface;
    buffers.control.set<typename Aspect::StoreMetadata>(surface.metadata != 0);
}

/// `layer`: of the pass.
template <class Aspect>
DepthStencilSurface surfaceOf(AttachmentImage image, std::uint32_t layer) {
    image.slice += layer;
    return depthStencilSurface(image, Aspect::plane(*image.texture));
}

// A resolved aspect still loads its samples from the attachment, but stores to the resolve
// texture. That one must exist; resolvesOf checks it before it sets a bit.
template <class Aspect>
void addAspect(const FramebufferDriverConfig& config, AttachmentMask resolved, std::uint32_t layer,
               Buffers& buffers) {
    const auto& attachment = config.attachments[Aspect::index];
    if (!attachment.image.texture) return;
    const auto surface = surfaceOf<Aspect>(attachment.image, layer);
    setLoad<Aspect>(buffers, surface);
    const bool isResolved = resolved & attachmentBit(Aspect::index);
    setStore<Aspect>(buffers, isResolved ? surfaceOf<Aspect>(attachment.resolve, layer) : surface);
}

// The words hold the last column and row: 1920 by 1080 becomes 1919 and 1079. A size of zero
// counts as one, since the subtraction would otherwise wrap around.
DepthStencilSize sizeOf(const AttachmentImage& image) {
    const auto size = image.texture->levelSize(image.layoutLevel());
    return DepthStencilSize{}
        .set<DepthStencilSize::LastColumn>(std::max(size.width, 1u) - 1)
        .set<DepthStencilSize::LastRow>(std::max(size.height, 1u) - 1);
}

/// `resolved`: what the command stores to its resolve target.
Buffers buffersOf(const FramebufferDriverConfig& config, AttachmentMask resolved,
                  std::uint32_t layer = 0) {
    const auto& depth = config.attachments[depthIndex].image;
    const auto& stencil = config.attachments[stencilIndex].image;
    Buffers buffers;
    // Depth decides the size if both are there. One of them must be, as sizeOf reads the texture;
    // the plan returns early if the pass has neither.
    buffers.size = sizeOf(depth.texture ? depth : stencil);
    buffers.control.set<Control::Depth16>(depth.texture && depth.texture->format.depthKind ==
                                                               TextureDepthKind::unorm16);
    addAspect<DepthAspect>(config, resolved, layer, buffers);
    addAspect<StencilAspect>(config, resolved, layer, buffers);
    return buffers;
}

// ---- The copy of depth: all layers as they lie in the texture, then their compression headers

/// Of a layer, without compression headers.
std::uint64_t levelBytes(const AttachmentImage& image) {
    using Order = ZarnHardwareTextureMemoryOrder;
    const auto& texture = *image.texture;
    const auto order = texture.layout.order;
    if (order == Order::linear || order == Order::interchange) {
        return texture.getPlaneSize(View::gpu, 0, false);
    }
    // A level ends where the next begins, the last one where the chain of levels ends. With
    // offsets 0, 4096 and 5120, level 1 takes 1024 bytes.
    const auto level = texture.params.baseLevel + image.level;
    const auto end = level + 1 < texture.levelCount ? texture.getLevelOffset(View::gpu, level + 1)
                                                    : texture.getMipmapSize(View::gpu);
    return end - texture.getLevelOffset(View::gpu, level);
}

// The last layer needs room for its level only, not for the whole distance to a next one. Three
// layers 64 KiB apart with a level of 16 KiB take 2 * 64 + 16 = 144 KiB. The layer count must be
// at least 1.
std::uint64_t texelBytes(const FramebufferDriverConfig& config) {
    const auto& image = config.attachments[depthIndex].image;
    return layerDistance(*image.texture, 0) * (config.layerCount - 1) + levelBytes(image);
}

/// `surface`: of the texture.
DepthStencilSurface inCopy(const GantrelTellanResource& buffer,
                           const FramebufferDriverConfig& config, std::uint32_t layer,
                           DepthStencilSurface surface) {
    const auto& texture = *config.attachments[depthIndex].image.texture;
    surface.address = buffer.gpuAddress() + layer * layerDistance(texture, 0);
    if (surface.metadata) {
        const auto& headers = texture.compressionMetadata()->plane(0).texture;
        // Headers start behind the texels of all layers and have a distance of their own. With 144
        // KiB of texels and headers 1 KiB apart, those of layer 2 lie at 146 KiB.
        surface.metadata =
            buffer.gpuAddress() + texelBytes(config) + layer * layerDistance(headers, 0);
    }
    return surface;
}

// ---- Resolves

/// What is resolved, and when.
struct Resolves {
    AttachmentMask atOnce = 0, behind = 0;
    /// The stencil is that of the sample whose depth is chosen, and one of them keeps its samples:
    /// then a command behind the pass needs both.
    bool areTogether = false;
};

/// `stored`: with all samples.
Resolves resolvesOf(const FramebufferDriverConfig& config, AttachmentMask wanted,
                    AttachmentMask stored) {
    constexpr std::uint32_t likeDepth = 2;
    Resolves resolves;
    // A filter of zero means no resolve, even if one is wanted and has a target.
    const auto isResolved = [&](std::size_t index, std::uint32_t filter) {
        return wanted & attachmentBit(index) && config.attachments[index].resolve.texture && filter;
    };
    const bool depth = isResolved(depthIndex, config.depthFilter),
               stencil = isResolved(stencilIndex, config.stencilFilter);
    // Depth picks the sample, so a later command has to load both aspects from memory. That rules
    // out memoryless attachments and passes without depth. If no samples are stored, the pass can
    // resolve at once.
    resolves.areTogether = stencil && config.stencilFilter == likeDepth &&
                           stored & (depthBit | stencilBit) &&
                           config.attachments[depthIndex].image.texture &&
                           !(config.memoryless & (depthBit | stencilBit));
    // A command has one store surface per aspect, so it cannot store all samples and the resolved
    // ones too. If only depth is stored and the filters are independent, depth goes behind and
    // stencil is done at once; if stencil follows depth, both go behind.
    const auto add = [&](AttachmentMask bit) {
        (stored & bit || resolves.areTogether ? resolves.behind : resolves.atOnce) |= bit;
    };
    if (depth) add(depthBit);
    if (stencil) add(stencilBit);
    return resolves;
}

/// `keepsDepth`: the same command stores it with all its samples. Then it must have no filter.
void setFilters(const FramebufferDriverConfig& config, AttachmentMask resolved, bool keepsDepth,
                Control& control) {
    // A stencil resolve gets the depth filter even if depth itself is not resolved, because the
    // stencil may depend on the sample that depth chooses.
    if (resolved & depthBit || (resolved && !keepsDepth)) {
        control.set<Control::DepthFilter>(config.depthFilter);
    }
    if (resolved & stencilBit) control.set<Control::StencilFilter>(config.stencilFilter);
}

template <class Aspect>
void addOperations(const FramebufferDriverConfig& config, const AttachmentActions& masks,
                   const Resolves& resolves, DepthStencilPlan& plan) {
    using Load = typename Aspect::Load;
    using Store = typename Aspect::Store;
    const auto bit = attachmentBit(Aspect::index);
    if (!config.attachments[Aspect::index].image.texture) return;
    plan.present.set<Load>().template set<Store>();
    plan.notLoaded.set<Load>(!(masks.load & bit));
    // Samples that are not wanted must still reach memory if the resolve behind the pass reads
    // both aspects.
    plan.notStored.set<Store>(masks.dontCare & bit && !resolves.areTogether);
    if (!(resolves.atOnce & bit)) return;
    plan.lastStores.set<Store>();
    // Encoders may not use this aspect at all. The last command stores it nevertheless, so
    // contents that are to be kept must be loaded by the first.
    plan.firstLoads.set<Load>((masks.load & bit) != 0);
}

DepthStencilPlan::FollowUp copyBack(const FramebufferDriverConfig& config,
                                    const GantrelTellanResource& buffer, std::uint32_t layer) {
    auto buffers = buffersOf(config, 0, layer);
    // Only the load moves to the copy; the store stays on the texture. Stencil surfaces are filled
    // in too, but their operations stay off.
    setLoad<DepthAspect>(buffers, inCopy(buffer, config, layer, buffers.depthLoad));
    buffers.enable(Operations{}.set<Operations::LoadDepth>().set<Operations::StoreDepth>());
    return {buffers, false};
}

DepthStencilPlan::FollowUp resolve(const FramebufferDriverConfig& config, const Resolves& resolves,
                                   std::uint32_t layer) {
    const bool depth = resolves.behind & depthBit, stencil = resolves.behind & stencilBit;
    auto buffers = buffersOf(config, resolves.behind, layer);
    buffers.control.set<Control::HasDepth>(config.attachments[depthIndex].image.texture != nullptr);
    setFilters(config, resolves.behind, false, buffers.control);
    // Depth may be loaded without being stored: if only stencil is resolved and follows the sample
    // of depth, the command reads both and writes stencil alone.
    buffers.enable(Operations{}
                       .set<Operations::LoadDepth>(depth || resolves.areTogether)
                       .set<Operations::StoreDepth>(depth)
                       .set<Operations::LoadStencil>(stencil)
                       .set<Operations::StoreStencil>(stencil));
    return {buffers, true};
}

}  // namespace

// ---- The plan

std::uint64_t depthCopyBytes(const FramebufferDriverConfig& config) {
    const auto* const texture = config.attachments[depthIndex].image.texture;
    if (!texture) return 0;
    const auto* const headers = texture->compressionMetadata();
    return texelBytes(config) + (headers ? headers->plane(0).texture.totalSize(View::gpu) : 0);
}

DepthStencilPlan::DepthStencilPlan(const FramebufferDriverConfig& config,
                                   const StoreActions& actions, const DepthReadWriteWAState& copy,
                                   Behind behind) {
    if (!(config.present & (depthBit | stencilBit))) return;
    const auto& masks = actions.masks();
    isCopied = copy.mode != DepthReadWriteWAState::none;
    // The copy receives all samples, so depth counts as stored whatever its action says, and its
    // resolve has to wait until it is back in its texture.
    const auto stored = masks.store | (isCopied ? depthBit : 0);
    const bool isLast = behind == Behind::nothing && actions.isFinal();
    const auto resolves = isLast ? resolvesOf(config, masks.resolve, stored) : Resolves();
    pass = buffersOf(config, resolves.atOnce);
    setFilters(config, resolves.atOnce, stored & depthBit, pass.control);
    addOperations<DepthAspect>(config, masks, resolves, *this);
    addOperations<StencilAspect>(config, masks, resolves, *this);
    if (isCopied) {
        makesCopy = copy.mode == DepthReadWriteWAState::storesCopy;
        const auto surface = inCopy(*copy.buffer, config, 0, pass.depthLoad);
        // The record that makes the copy still loads from the texture, later ones from the copy.
        // Both store to the copy.
        if (!makesCopy) setLoad<DepthAspect>(pass, surface);
        setStore<DepthAspect>(pass, surface);
        // The last record puts depth back unless its store is left out, which addOperations has
        // settled above. A complete record behind this one uses the texture, so depth must return
        // before it; an open one can go on with the copy.
        const bool goesBack =
            isLast ? !notStored.get<Operations::StoreDepth>() : behind == Behind::completeRecord;
        for (std::uint32_t layer = 0; goesBack && layer < config.layerCount; ++layer) {
            followUps.push_back(copyBack(config, *copy.buffer, layer));
        }
    }
    // These come after the copies back, since they load depth from the texture.
    for (std::uint32_t layer = 0; resolves.behind && layer < config.layerCount; ++layer) {
        followUps.push_back(resolve(config, resolves, layer));
    }
}

void DepthStencilBuffers::enable(Operations operations) {
    // Flags missing from `operations` are switched off. The plan calls this for follow-ups only,
    // as the operations of the pass also depend on its encoders.
    control.set<Control::LoadDepth>(operations.get<Operations::LoadDepth>())
        .set<Control::StoreDepth>(operations.get<Operations::StoreDepth>())
        .set<Control::LoadStencil>(operations.get<Operations::LoadStencil>())
        .set<Control::StoreStencil>(operations.get<Operations::StoreStencil>());
}

void DepthStencilBuffers::writeTo(Zarn3DCommandCommonRec& record) const {
    record.depthStencilControl = control.raw();
    record.depthStencilSize = size.raw();
    record.depthLoad = depthLoad;
    record.depthStore = depthStore;
    record.stencilLoad = stencilLoad;
    record.stencilStore = stencilStore;
}

}  // namespace Zarn
