/// The words that tell a render command where depth and stencil are, and which of them it loads and
/// stores. A pass may resolve them too: at once, if the samples are not wanted, else in commands of
/// their own behind the pass.
#pragma once

#include <cstdint>
#include <vector>

#include "driver/hardware/depth_stencil_buffer_words.h"
#include "driver/hardware/kernel_records.h"
#include "driver/render/framebuffer_driver_config.h"
#include "driver/render/store_actions.h"
#include "driver/resources/buffer.h"

namespace Zarn {

struct DepthStencilOperations : Word<DepthStencilOperations, std::uint16_t> {
    struct LoadDepth : Flag<0> {};
    struct StoreDepth : Flag<1> {};
    struct LoadStencil : Flag<2> {};
    struct StoreStencil : Flag<3> {};
    using Fields = FieldList<LoadDepth, StoreDepth, LoadStencil, StoreStencil>;
};

/// In the order of the record.
struct DepthStencilBuffers {
    DepthStencilControl control;
    DepthStencilSize size;
    DepthStencilSurface depthLoad{}, depthStore{}, stencilLoad{}, stencilStore{};

    void enable(DepthStencilOperations operations);
    void writeTo(Zarn3DCommandCommonRec& record) const;
};

/// Where the depth of a pass lies. While programs read what the pass writes, the GPU works on a
/// copy.
struct DepthReadWriteWAState {
    enum Mode : std::uint32_t {
        none = 0,        ///< in its texture
        storesCopy = 2,  ///< the open record makes the copy
        usesCopy = 3,    ///< an earlier one has made it
    };
    Ref<ZarnBuffer> buffer;
    Mode mode = none;
};
/// How large the buffer must be.
std::uint64_t depthCopyBytes(const FramebufferDriverConfig& config);

/// Whoever closes a record makes its plan, once.
struct DepthStencilPlan {
    /// What the pass does behind the record. A record that is complete already knows of no copy.
    enum class Behind : std::uint8_t { nothing, record, completeRecord };
    DepthStencilPlan(const FramebufferDriverConfig& config, const StoreActions& actions,
                     const DepthReadWriteWAState& copy = {}, Behind behind = Behind::nothing);

    DepthStencilBuffers pass;  ///< for the command that draws
    DepthStencilOperations present;
    // On top of what encoders ask for.
    DepthStencilOperations firstLoads, lastStores;
    DepthStencilOperations notLoaded, notStored;  ///< by the first and by the last command
    bool isCopied = false, makesCopy = false;     ///< the copy of depth; this record makes it

    /// A command behind it, which works on one layer.
    struct FollowUp {
        DepthStencilBuffers buffers;  ///< with what it does
        bool resolves;                ///< else it puts the copy back
    };
    std::vector<FollowUp> followUps;
};

}  // namespace Zarn
