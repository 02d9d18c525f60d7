/// Memory of an indirect command buffer. Applications, kernels on the GPU and the driver's own
/// programs all write and read it. A header says where the records of each kind lie; those of one
/// kind follow each other, one for each command.
#pragma once

#include <cstddef>
#include <cstdint>

#include "driver/hardware/compute_words.h"
#include "driver/hardware/dispatch_sizes.h"
#include "driver/hardware/state_load_words.h"

namespace Zarn {

struct IndirectSection {
    static constexpr std::uint32_t absent = 0xFFFFFFFF;
    std::uint32_t offset = absent;
    std::uint32_t stride = absent;  ///< bytes of a record
    friend bool operator==(const IndirectSection&, const IndirectSection&) = default;
};

/// For a buffer without one.
inline constexpr std::uint32_t noAttributeStride = 0xFFFFFFFF;

/// In place of a pipeline's identifier, until a command has one of its own. Whoever prepares it for
/// an execution leaves it out then: the GPU would go on with the programs of the command before.
inline constexpr std::uint64_t noPipeline = 0;

/// First word of the header.
struct IndirectBufferFlags : Word<IndirectBufferFlags> {
    struct Compute : Flag<0> {};  // else render
    struct InheritsPipeline : Flag<1> {};
    struct InheritsBuffers : Flag<2> {};
    struct AttributeStrides : Flag<3> {};
    using Fields = FieldList<Compute, InheritsPipeline, InheritsBuffers, AttributeStrides>;
};

// ---- Compute commands

struct IndirectComputeHeader {
    IndirectBufferFlags flags;
    std::uint32_t commandCount = 0, bufferCount = 0, commandTypes = 0;
    /// In the state-load program of a command: where it goes on in the program of its pipeline.
    std::uint32_t branchOffset = IndirectSection::absent;
    std::uint32_t readerValue = 36;  // for programs on the GPU
    IndirectSection slots, buffers, arguments, pipelineWords, stateLoads, threadgroupMemory,
        pipelines, sizes, kinds, attributeStrides;
};
static_assert(sizeof(IndirectComputeHeader) == 104);
static_assert(offsetof(IndirectComputeHeader, attributeStrides) == 0x60);

/// Called by the control stream of a pass; behind the last one stands a return word.
struct IndirectComputeSlot {
    Synchronise barrier;
    DirectLaunch launch;
    Synchronise end;
};
static_assert(sizeof(IndirectComputeSlot) == 40);

/// The driver's arguments of a dispatch.
struct IndirectDispatchArguments {
    static constexpr std::uint32_t threadgroupBuffers = 35;
    std::uint64_t tools = 0;
    std::uint64_t size = 0, threadsPerThreadgroup = 0;  ///< addresses in the size record
    std::uint64_t region = 0, self = 0;                 ///< addresses in this record
    std::uint64_t reserved0 = 0;
    std::uint32_t stageInRegion[6] = {};  ///< origin, then size
    DispatchSizes sizes = {};             ///< which the command has when it is executed
    std::uint64_t reserved1[2] = {};
    std::uint32_t threadgroupOffsets[threadgroupBuffers] = {};
    std::uint32_t reserved2 = 0;
};
static_assert(sizeof(IndirectDispatchArguments) == 280);
static_assert(offsetof(IndirectDispatchArguments, stageInRegion) == 0x30);
static_assert(offsetof(IndirectDispatchArguments, threadgroupOffsets) == 0x88);

struct IndirectThreadgroupMemory {
    std::uint32_t lengths[IndirectDispatchArguments::threadgroupBuffers] = {};
    std::uint32_t reserved = 0;
    std::uint32_t programBytes = 0;  ///< that the program takes for itself
    std::uint32_t sampleWords = 0;   ///< of its image block
};
static_assert(sizeof(IndirectThreadgroupMemory) == 152);
static_assert(offsetof(IndirectThreadgroupMemory, programBytes) == 0x90);

struct IndirectDispatchSize {
    std::uint32_t grid[3] = {};  ///< as the application gave it, in threads or threadgroups
    std::uint32_t threadsPerThreadgroup[3] = {};
    std::uint32_t imageBlock[2] = {};
};
static_assert(sizeof(IndirectDispatchSize) == 32);

struct IndirectPipelineWords {
    std::uint64_t words[3] = {};
};
static_assert(sizeof(IndirectPipelineWords) == 24);

/// One byte for each command.
struct IndirectDispatchKind : Word<IndirectDispatchKind, std::uint8_t> {
    struct Threads : Flag<0> {};  // the grid counts threads
    using Fields = FieldList<Threads>;
};

// ---- Pipelines

/// What a compute pipeline gives its commands, and kernels that encode commands on the GPU. They
/// find it through the pipeline's index.
struct IndirectPipelineRecord {
    BranchInstruction branch{0};  ///< to the program of the pipeline
    std::uint16_t reserved0 = 0;
    DirectLaunch launch;  ///< as far as the program decides it
    std::uint64_t reserved1[2] = {};
    std::uint32_t threadgroupBytes = 0, sampleWords = 0;
    std::uint32_t threadBytes = 0;     ///< of threadgroup memory, for each thread
    std::uint32_t simdGroupBytes = 0;  ///< for all SIMD groups together
    IndirectPipelineWords words;
};
static_assert(sizeof(IndirectPipelineRecord) == 96);
static_assert(offsetof(IndirectPipelineRecord, launch) == 8);
static_assert(offsetof(IndirectPipelineRecord, threadgroupBytes) == 56);
static_assert(offsetof(IndirectPipelineRecord, words) == 72);

// ---- State-load programs of commands

/// Hands the tables of a command to its program: addresses in pairs of temporary registers.
struct IndirectStateLoad {
    static constexpr std::size_t size = 128;

    // The first registers of the pairs.
    static constexpr std::uint32_t arguments = 2, pass = 4, buffers = 6, pipeline = 8,
                                   threadgroupOffsets = 12, attributeStrides = 14;

    // How it ends in front of a branch to the program of the command.
    static constexpr std::uint8_t branchEnd[] = {0x62, 0x81, 0,    0,    0,    0,    0,
                                                 0,    0x72, 0x29, 0x20, 0x00, 0x04, 0x14};
};

}  // namespace Zarn
