/// The implementation device: everything that the driver keeps for one GPU of one runtime device.
/// All other folders know the device through this header. What a folder keeps here is a struct of
/// its own, declared forward and held by pointer, so that this header stays as it is.
#pragma once

#include <array>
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

struct Compiler;                   // compiler/compile_program.h
class CompiledVariants;            // programs/program_variant.h
struct DeferredState;              // deferred_setup.h
struct DepthStencilStates;         // resources/depth_stencil_state.h
class DriverPipelines;             // compiler/driver_pipelines.h
class DeviceSamplers;              // resources/sampler_state.h
class DeviceUSCStateLoader;        // programs/device_usc_state_loader.h
struct EncoderFactories;           // submission/encoder_interface.h
struct FunctionTableReservations;  // resources/function_table.h
struct HeapSet;                    // resources/heap.h
struct IndexPools;                 // resources/mempool.h
struct IndirectNeeds;              // submission/indirect_needs.h
class KernelNotifications;         // kernel_notifications.h
class MemoryDecay;                 // memory_decay.h
class NodeTables;                  // raytracing/node_tables.h
struct PerformanceState;           // performance_state.h
struct RecycledBlocks;             // resources/pooled_allocator.h
struct ResourceGroupIdentifiers;   // resources/resource_group.h
class ShaderSampling;              // shader_sampling.h
class SmallestTile;                // render/tile_size.h
class TilePrograms;                // render/tile_programs.h
class UserCommonShaderFactory;     // compiler/shader_factory.h

using CoreMask = std::array<std::uint64_t, 2>;
/// The cores that this GPU has.
CoreMask coreMask(const ZarnGPUCoreConfig& configuration);

class Device {
public:
    Device(ZarnFenworFamilyDevice& runtimeDevice, DeviceOptions options);
    ~Device();
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    /// Asks the kernel driver who it is and what the GPU has. After a failure the device is only
    /// good for destruction.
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
        bool exactTilePrograms;  ///< passes wait for programs of their own
        bool blitsWithKernels;   ///< blit encoders of the classic API run kernels, not commands
        /// The generation of traversal hardware for which the driver builds trees itself, up to 5;
        /// 0: for none, and programs traverse in software.
        std::uint32_t riaBvhGenOverride;
    };
    const HostFacts host;

    /// Ways of compiling that only the environment asks for.
    struct CompilerOverrides {
        std::uint32_t statelessPipelines;  ///< 0 off, 1 call, 2 partial call
        std::uint32_t lateBoundTargets;    ///< 1: only passes know where targets lie
        std::uint32_t primitiveNumbering;  ///< the way in which primitives get their identifiers
    };
    const CompilerOverrides compilerOverrides;

    // Fixed by `setupImmediate`.

    ZarnGPUCoreConfig coreConfiguration;
    std::uint32_t maximumCoresPerCluster = 0;
    std::uint32_t coreCount = 0;  ///< set bits of the core mask

    // What the folders keep: `std::unique_ptr` to a struct of their own, declared at the top. They
    // go in reverse order.

    const std::unique_ptr<HeapSet> heaps;
    const std::unique_ptr<IndexPools> pools;
    const std::unique_ptr<RecycledBlocks> blocks;
    const std::unique_ptr<ResourceGroupIdentifiers> resourceGroups;
    const std::unique_ptr<DeviceSamplers> samplers;
    const std::unique_ptr<DepthStencilStates> depthStencilStates;
    const std::unique_ptr<FunctionTableReservations> functionTableReservations;
    const std::unique_ptr<PerformanceState> performance;
    const std::unique_ptr<ShaderSampling> shaderSampling;
    const std::unique_ptr<SmallestTile> smallestTile;
    const std::unique_ptr<IndirectNeeds> indirectNeeds;
    const std::unique_ptr<CompiledVariants> compiledVariants;
    const std::unique_ptr<DeferredState> deferred;
    const std::unique_ptr<Compiler> compiler;
    const std::unique_ptr<DriverPipelines> driverPipelines;
    const std::unique_ptr<DeviceUSCStateLoader> uscStateLoader;
    const std::unique_ptr<TilePrograms> tilePrograms;
    const std::unique_ptr<NodeTables> nodeTables;
    const std::unique_ptr<UserCommonShaderFactory> shaderFactory;
    const std::unique_ptr<MemoryDecay> decay;  ///< stops before anything goes that it trims
    const std::unique_ptr<EncoderFactories> encoders;
    const std::unique_ptr<KernelNotifications> notifications;

    /// For compressed textures: whole macroblocks side by side, parts of one after the other.
    Ref<platform::WorkQueue> macroblockQueue, partialMacroblockQueue;

    std::atomic<std::uint64_t> nextProgramIdentifier{1};
    std::atomic<bool> shaderDebugInfoCaching{false};

private:
    bool readCoreConfiguration(std::uint32_t connection);
};

}  // namespace Zarn
