/// How large object and mesh functions may work: what they declare, what their pipeline asks for
/// and what the GPU can do have to agree.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "platform/tellan/tlq_pipeline_descriptors.h"

namespace Zarn {

class MeshProgramVariant;
class ObjectProgramVariant;

/// Zeros, before there is an agreement: nobody asks for anything.
struct MeshLimits {
    MeshLimits() = default;
    explicit MeshLimits(const TLQRenderPipelineDescriptor& descriptor);
    explicit MeshLimits(const TLQMeshRenderPipelineDescriptor& descriptor);

    std::array<std::uint64_t, 3> grid{};  ///< mesh threadgroups that an object threadgroup starts
    std::uint64_t payloadBytes = 0;       ///< that it hands to them
    std::uint64_t objectThreads = 0, meshThreads = 0;  ///< most of a threadgroup
    std::uint64_t threadgroupsOfGrid = 1024;           ///< in all; nobody but applications asks

    /// Before anything is compiled: compilers read these numbers with fewer bits. False, and why,
    /// when the GPU cannot do so much.
    bool validateDescription(std::uint64_t mostThreads, std::string& error) const;
    /// Takes in what the functions declare. `object` may be null, `views` are those of vertex
    /// amplification. False, and why, when they do not agree or ask for too much.
    bool validateMeshState(const ObjectProgramVariant* object, const MeshProgramVariant& mesh,
                           std::uint32_t views, std::uint64_t mostThreads, std::string& error);
};

}  // namespace Zarn
