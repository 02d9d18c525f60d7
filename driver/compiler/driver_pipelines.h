/// Compute programs that the driver runs for itself, and a table that programs of all kinds read.
/// Each program is compiled when somebody first needs it and lives as long as the device;
/// afterwards, finding it costs one load. A program that does not compile ends the process: there
/// is no driver without it. Only object programs are parts of an application's pipelines.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>

#include "driver/compiler/program_key.h"
#include "driver/compiler/variant_cache.h"
#include "driver/hardware/fast_clear_arguments.h"
#include "driver/hardware/sparse_pages.h"
#include "driver/hardware/uber_blit_arguments.h"
#include "driver/resources/heap.h"

namespace Zarn {

class BlitFragmentProgramVariant;
class ComputePipeline;
class Device;
class ObjectProgramVariant;

class DriverPipelines {
public:
    explicit DriverPipelines(Device& device);
    ~DriverPipelines();

    // Any thread.
    const ComputePipeline& uberBlit(UberBlit kind);
    /// The headers' program does not depend on the texel size.
    const ComputePipeline& fastClear(FastClearWord program);
    const ComputePipeline& tensorBlit(std::uint32_t kind);
    /// `comparison`: five bits of what a control-flow condition asks.
    const ComputePipeline& controlFlowPredicate(std::uint32_t comparison);
    /// Says how far the GPU has come.
    const ComputePipeline& progressMarker();
    /// Chooses threadgroups for dispatches whose size lies in memory.
    const ComputePipeline& threadgroupRequests();
    // They prepare commands of indirect command buffers.
    const ComputePipeline& indirectRange();
    const ComputePipeline& indirectCommands();
    /// Builds trees for the GPU's own traversal, and looks after them. `forInstances`: the form for
    /// trees over instances, which only some kernels have.
    const ComputePipeline& bvhBuilder(std::uint32_t kernel, bool forInstances = false);
    // What connects object functions, mesh functions and the render pass.
    const ComputePipeline& meshSetUp();
    const ComputePipeline& postObject();
    const ComputePipeline& preMesh();
    /// Which programs divide by.
    const HeapBuffer& divisionTable();

    // The same for hardware blits, whose launches have other argument tables.
    const ComputePipeline& hardwareBlit(const BlitComputeProgramKey& key);
    const BlitFragmentProgramVariant& blitDraw(const BlitFragmentProgramKey& key);
    const ComputePipeline& hardwareFastClear(FastClearWord program);
    const ComputePipeline& copyHeaders();
    const ComputePipeline& sparseTextures(SparseProgram program);

    // Object programs that stand in front of mesh programs. Pipelines share them, or learn why
    // there is none. The flags are those of the mesh program.
    using ObjectOutcome = CompileOutcome<ObjectProgramVariant>;
    ObjectOutcome passthroughObject(bool firstMeshFlag, bool secondMeshFlag);
    ObjectOutcome tessellationObject(bool flag);

private:
    template <std::size_t Count>
    struct Family {
        VariantCache<std::uint32_t, ComputePipeline> pipelines;
        std::array<std::atomic<const ComputePipeline*>, Count> places{};  ///< in there, by number
    };
    enum class Use : std::uint8_t { dispatch, hardwareBlit };
    template <std::size_t Count>
    const ComputePipeline& find(Family<Count>& family, std::uint32_t number, const ProgramKey& key,
                                Use use = Use::dispatch);
    std::unique_ptr<const ComputePipeline> compile(const ProgramKey& key, Use use);
    /// For each key the first who asks compiles.
    template <class Key, class Program, class Compile>
    const Program& find(VariantCache<Key, Program>& programs, const Key& key, Compile&& compile);

    Device& _device;
    Family<7> _uberBlits;
    Family<256> _fastClears, _hardwareFastClears;  ///< by texel size, which is never 0
    Family<1> _headerCopies;
    Family<5> _sparseTextures;
    Family<17> _tensorBlits;
    Family<366> _bvhBuilders;
    Family<32> _predicates;
    Family<1> _progressMarker, _threadgroupRequests, _meshSetUp, _postObject, _preMesh,
        _indirectRange, _indirectCommands;
    std::once_flag _divisionTableMade;
    HeapBuffer _divisionTable;

    template <class Key>
    using Objects = VariantCache<Key, ObjectProgramVariant>;
    template <class Key>
    ObjectOutcome find(Objects<Key>& objects, const Key& key, const char* label);
    Objects<PassthroughObjectProgramKey> _passthroughObjects;
    Objects<TessellationObjectProgramKey> _tessellationObjects;

    VariantCache<BlitComputeProgramKey, ComputePipeline> _hardwareBlits;
    VariantCache<BlitFragmentProgramKey, BlitFragmentProgramVariant> _blitDraws;
};

}  // namespace Zarn
