#include "driver/render/depth_stencil_buffers.h"

#include <algorithm>

#include "driver/render/attachment_access.h"
#include "driver/resources/textures/texture.h"

namespace Zarn {
namespace {

using Buffers = DepthStencilBuffers;
using Control = DepthStencilControl;
using Operations = DepthStencilOperations;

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
    static std::uint32_t plane(const Texture& texture) { return texture.format.planeCount - 1; }
};

template <class Aspect>
void setStore(Buffers& buffers, const DepthStencilSurface& surface) {
    buffers.*Aspect::store = surface;
    buffers.control.set<typename Aspect::StoreMetadata>(surface.metadata != 0);
}

/// The stencil may be that of the sample whose depth is chosen. When one of them keeps its samples,
/// a command behind the pass resolves it, and needs both.
bool resolvesTogether(const FramebufferDriverConfig& config, const StoreActions& actions) {
    constexpr std::uint32_t likeDepth = 2;
    constexpr auto both = attachmentBit(depthIndex) | attachmentBit(stencilIndex);
    const auto& masks = actions.masks();
    return actions.isFinal() && config.stencilFilter == likeDepth &&
           masks.resolve & attachmentBit(stencilIndex) && masks.store & both &&
           config.attachments[stencilIndex].resolve.texture &&
           config.attachments[depthIndex].image.texture && !(config.memoryless & both);
}

/// What a command resolves, it stores to the resolve target, by the pass's filter.
template <class Aspect>
void addResolve(const FramebufferDriverConfig& config, const StoreActions& actions,
                DepthStencilPlan& plan) {
    const auto bit = attachmentBit(Aspect::index);
    const auto& image = config.attachments[Aspect::index].resolve;
    const bool isDepth = Aspect::index == depthIndex;
    const auto filter = isDepth ? config.depthFilter : config.stencilFilter;
    if (!actions.isFinal() || !image.texture || !(actions.masks().resolve & bit) || !filter) return;

    const bool isStored = actions.masks().store & bit || resolvesTogether(config, actions);
    auto& buffers = isStored ? plan.resolve : plan.pass;
    setStore<Aspect>(buffers, depthStencilSurface(image, Aspect::plane(*image.texture)));
    // Depth that the same command stores with all its samples must have no filter.
    const bool keepsDepth = !isStored && actions.masks().store & attachmentBit(depthIndex);
    if (isDepth || !keepsDepth) {
        buffers.control.template set<Control::DepthFilter>(config.depthFilter);
    }
    if (!isDepth) buffers.control.template set<Control::StencilFilter>(config.stencilFilter);
    if (isStored) {
        plan.resolved.set<typename Aspect::Load>().template set<typename Aspect::Store>();
    } else {
        plan.lastStores.set<typename Aspect::Store>();
        plan.firstLoads.set<typename Aspect::Load>(!plan.notLoaded.get<typename Aspect::Load>());
    }
}

template <class Aspect>
void addAspect(const FramebufferDriverConfig& config, const StoreActions& actions,
               DepthStencilPlan& plan) {
    const auto& image = config.attachments[Aspect::index].image;
    if (!image.texture) return;
    const auto surface = depthStencilSurface(image, Aspect::plane(*image.texture));
    for (auto* buffers : {&plan.pass, &plan.resolve}) {
        buffers->*Aspect::load = surface;
        buffers->control.template set<typename Aspect::LoadMetadata>(surface.metadata != 0);
        setStore<Aspect>(*buffers, surface);
    }
    const auto bit = attachmentBit(Aspect::index);
    plan.present.set<typename Aspect::Load>().template set<typename Aspect::Store>();
    plan.notLoaded.set<typename Aspect::Load>(!(actions.masks().load & bit));
    plan.notStored.set<typename Aspect::Store>((actions.masks().dontCare & bit) != 0);
    addResolve<Aspect>(config, actions, plan);
}

DepthStencilSize sizeOf(const AttachmentImage& image) {
    const auto size = image.texture->levelSize(image.layoutLevel());
    return DepthStencilSize{}
        .set<DepthStencilSize::LastColumn>(std::max(size.width, 1u) - 1)
        .set<DepthStencilSize::LastRow>(std::max(size.height, 1u) - 1);
}

}  // namespace

DepthStencilPlan::DepthStencilPlan(const FramebufferDriverConfig& config,
                                   const StoreActions& actions) {
    const auto& depth = config.attachments[depthIndex].image;
    const auto& stencil = config.attachments[stencilIndex].image;
    if (!depth.texture && !stencil.texture) return;
    const bool isDepth16 =
        depth.texture && depth.texture->format.depthKind == TextureDepthKind::unorm16;
    for (auto* buffers : {&pass, &resolve}) {
        buffers->size = sizeOf(depth.texture ? depth : stencil);
        buffers->control.set<Control::Depth16>(isDepth16);
    }
    resolve.control.set<Control::HasDepth>(depth.texture != nullptr);
    addAspect<DepthAspect>(config, actions, *this);
    addAspect<StencilAspect>(config, actions, *this);
    if (resolvesTogether(config, actions)) {
        notStored = {};
        resolved.set<Operations::LoadDepth>();
    }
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
