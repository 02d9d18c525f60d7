/// The implementation device: everything that the driver keeps for one GPU of one runtime device.
/// All other folders know the device through this header. What a folder keeps here is a struct of
/// its own, named below and defined, made and destroyed by that folder, so that this header stays
/// as it is.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "driver/device/options.h"
#include "driver/hardware/kernel_calls.h"
#include "platform/runtime/work_queue.h"

class GantrelDeviceRef;
class ZarnFenworFamilyDevice;

namespace Zarn {

// resources/
struct HeapSet;               ///< heap.h: the four driver heaps
struct IndexPools;            ///< mempool.h: the seven arrays of state words that the GPU indexes
struct RecycledBlocks;        ///< pooled_allocator.h: implementation blocks of encoders
class InternalSparseQueue;    ///< internal_sparse_queue.h: maps pages of the driver's own
struct SamplerStates;         ///< sampler.h: shared samplers and the constant samplers of programs
struct DepthStencilStates;    ///< depth_stencil_state.h
struct ResourceGroupNumbers;  ///< resource_group.h

// device/
struct DeferredState;       ///< deferred_setup.h: the default resource, the internal buffers
class MemoryDecay;          ///< memory_decay.h
class KernelNotifications;  ///< kernel_notifications.h
struct ShaderSampling;      ///< shader_sampling.h
struct Compiler;            ///< compiler_setup.h: compiler service, driver library, target

// submission/, programs/, render/, raytracing/
struct SubmissionState;
struct DriverProgramState;
struct RenderDeviceState;
struct RayTracingDeviceState;

class Device {
public:
    Device(ZarnFenworFamilyDevice& runtimeDevice, DeviceOptions options);
    ~Device();
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    /// Connects to the kernel driver. After a failure the device is only good for destruction.
    bool setupImmediate();

    // Fixed when the device is made.

    ZarnFenworFamilyDevice& runtimeDevice;  ///< owns this object
    const Ref<GantrelDeviceRef> deviceRef;
    const DeviceOptions options;
    const std::uint64_t globalTraceObjectID;

    /// Of the host and its settings, as they were when the device was made.
    struct HostFacts {
        bool mobileApplication, internalInstall;
        std::uint32_t programSDKVersion;
        bool mapPrivateTextures;  ///< private textures are mapped for the CPU
        bool suballocationDisabled;
        bool validateCompressedWrites;
        bool traceQueueLifetimes;
        bool skipResidencySetFlushes;
    };
    const HostFacts host;

    /// Ways of compiling that only the environment asks for.
    struct CompilerOverrides {
        std::uint32_t statelessPipelines;  ///< 0 off, 1 call, 2 partial call
        std::uint32_t renderTargetSwitch, renderTargetMode;
    };
    const CompilerOverrides compilerOverrides;

    // Fixed by `setupImmediate`.

    ZarnGPUCoreConfig coreConfiguration;
    std::uint32_t maximumCoresPerCluster = 0;
    std::uint32_t coreCount = 0;  ///< set bits of the core mask

    // What the folders keep.

    std::unique_ptr<HeapSet> heaps;
    std::unique_ptr<IndexPools> pools;
    std::unique_ptr<RecycledBlocks> blocks;
    std::unique_ptr<InternalSparseQueue> internalSparseQueue;
    std::unique_ptr<SamplerStates> samplers;
    std::unique_ptr<DepthStencilStates> depthStencilStates;
    std::unique_ptr<ResourceGroupNumbers> resourceGroups;

    std::unique_ptr<DeferredState> deferred;
    std::unique_ptr<MemoryDecay> decay;
    std::unique_ptr<KernelNotifications> notifications;
    std::unique_ptr<ShaderSampling> shaderSampling;
    std::unique_ptr<Compiler> compiler;

    std::unique_ptr<SubmissionState> submission;
    std::unique_ptr<DriverProgramState> programs;
    std::unique_ptr<RenderDeviceState> render;
    std::unique_ptr<RayTracingDeviceState> rayTracing;

    /// For compressed textures: whole macroblocks side by side, parts of one after the other.
    Ref<platform::WorkQueue> macroblockQueue, partialMacroblockQueue;

    std::atomic<std::uint64_t> nextProgramIdentifier{1};
    std::atomic<bool> shaderDebugInfoCaching{false};
};

}  // namespace Zarn
