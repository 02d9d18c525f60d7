/// The 44 pools from which an encoder's streams, programs, tables and argument blocks take their
/// memory. A command-buffer storage keeps one block for each, the device one resource pool.
#pragma once

#include <cstdint>

namespace Zarn {

enum eZarnDataBufferPools : std::uint32_t {
    poolRenderStream = 0,
    poolRenderPatchStream = 1,  ///< render side stream: patches indirect command buffers
    poolRenderRangeStream = 2,  ///< render side stream: prepares indirect ranges
    poolRecords = 3,            ///< dispatch records, draw parameters, tables of the vertex side
    poolFragmentTables = 4,     ///< tables of the background-object and end-of-tile programs
    poolPrograms = 5,           ///< state-load programs of the vertex side and of compute launches
    poolFragmentPrograms = 6,
    poolDepthBias = 7,
    poolScissors = 8,
    poolScissorIndices = 9,
    poolArguments = 10,  ///< of the vertex side and of compute; also their context-switch areas
    poolFragmentArguments = 11,
    poolVisibilityClears = 12,
    pool13 = 13,  ///< pools without a name: nobody takes memory from them
    poolFastRenderStream = 14,
    pool15 = 15,
    pool16 = 16,
    poolRangeRecords = 17,
    poolBounceBuffer = 18,
    poolProxyResource = 19,
    poolProgressMarkers = 20,
    poolRateMapPatches = 21,
    poolComputeStream = 22,
    poolObjectStream =
        23,  ///< compute streams of emulated mesh draws: object, mesh and set-up work
    poolMeshStream = 24,
    poolSetupStream = 25,
    poolComputePatchStream = 26,  ///< the compute counterparts of pools 1 and 2
    poolComputeRangeStream = 27,
    poolMeshDraws = 28,
    poolGeometryState = 29,
    poolPrimitiveState = 30,
    pool31 = 31,
    poolSparseBindings = 32,
    poolRecordedLaunches = 33,  ///< CPU memory: its storage block stays empty
    poolSubstreamStream = 34,

    /// Used in place of pools 10, 11 and 31 in core modes 1, 3 and 7.
    poolArgumentsMode1 = 35,
    poolFragmentArgumentsMode1 = 36,
    pool31Mode1 = 37,
    poolArgumentsMode3 = 38,
    poolFragmentArgumentsMode3 = 39,
    pool31Mode3 = 40,
    poolArgumentsMode7 = 41,
    poolFragmentArgumentsMode7 = 42,
    pool31Mode7 = 43,

    dataBufferPoolCount = 44
};

}  // namespace Zarn
