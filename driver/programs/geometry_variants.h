/// Object and mesh functions, compiled and ready to be launched. The GPU has no stages for them:
/// both run as kernels inside a render command, and a vertex program that comes with the mesh
/// function draws what it wrote.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "driver/programs/compute_variant.h"
#include "driver/programs/vertex_variant.h"

namespace Zarn {

class ObjectProgramVariant final : public ComputeProgramVariant {
public:
    /// None when the image breaks its own structure. `original`: what to copy in place of an image.
    static std::unique_ptr<ObjectProgramVariant> make(Device& device, Ref<platform::Data> image,
                                                      const Request& request,
                                                      const UserProgramVariant* original = nullptr);
    std::unique_ptr<ObjectProgramVariant> clone() const;

    /// Threadgroups of mesh threads that one of its own may start; 0: the pipeline says it.
    std::array<std::uint32_t, 3> maximumChildren{};
    std::uint32_t payloadBytes = 0;  ///< that it hands to each of them

private:
    explicit ObjectProgramVariant(KernelParts& parts);
};

class MeshProgramVariant final : public ComputeProgramVariant {
public:
    struct Request {
        ProgramRequest program = {};
        /// The fragment program wants to know which primitive it shades.
        bool passesPrimitiveIdentifier = false;
    };
    static std::unique_ptr<MeshProgramVariant> make(Device& device, Ref<platform::Data> image,
                                                    const Request& request,
                                                    const UserProgramVariant* original = nullptr);
    std::unique_ptr<MeshProgramVariant> clone() const;
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) const override;

    /// Draws what the function wrote: the second program of its image. It calls nobody, so linking
    /// leaves it alone.
    const std::shared_ptr<const VertexProgramVariant> vertex;
    const std::uint64_t dirtyGroups;  ///< see dirty_arguments.h

    // ---- What a threadgroup writes

    std::uint32_t maximumVertices = 0, maximumPrimitives = 0;
    std::uint32_t topology = 0;  ///< as indices of a primitive less one; 3: triangles
    /// Numbers of each vertex or primitive: once, and once more for each view.
    struct Outputs {
        std::uint32_t common = 0, ofView = 0;
        std::uint64_t all(std::uint32_t views) const {
            return common + std::uint64_t{views} * ofView;
        }
    };
    Outputs vertexOutputs, primitiveOutputs;

    /// The compiler of the object function wants to know them.
    bool firstObjectFlag = false, secondObjectFlag = false;

private:
    MeshProgramVariant(KernelParts& parts, const Request& request);

    const Request _meshRequest;
};

/// Whether a vertex function's program can only run as that of a mesh function.
bool needsEmulation(const CorvicDeserializedReply& reply);

namespace Fenwo {
using ObjectProgramVariant = Zarn::ObjectProgramVariant;
using MeshProgramVariant = Zarn::MeshProgramVariant;
}  // namespace Fenwo

}  // namespace Zarn
