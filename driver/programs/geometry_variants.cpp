#include "driver/programs/geometry_variants.h"

#include <algorithm>

#include "driver/programs/dirty_arguments.h"
#include "driver/programs/render_metadata.h"

namespace Zarn {
namespace {

constexpr unsigned objectTable = 8;  // beside what says how to load the program
struct ObjectField {
    enum : unsigned { maximumChildren = 1, payloadBytes = 2, declaredThreads = 4, telemetry = 5 };
};

struct MeshField {
    enum : unsigned {
        maximumVertices = 1,
        maximumPrimitives = 2,
        topology = 3,
        vertexOutputs = 4,
        vertexOutputsOfView = 5,
        primitiveOutputs = 8,
        primitiveOutputsOfView = 9,
        declaredThreads = 22,
        firstObjectFlag = 23,
        telemetry = 26,
        secondObjectFlag = 27,
        // Threadgroup memory, in bytes: a block, so many equal ones, and the rest.
        memory = 6,
        memoryOfEach = 7,
        memoryCount = 25,
        moreMemory = 28,
    };
};

MetadataTable meshOf(const ProgramParts& parts) {
    return parts.program->tables.loadRoot.table(RenderTable::mesh);
}

/// Outputs lie in threadgroup memory until they are written out.
std::uint32_t outputMemory(const MetadataTable& mesh) {
    using M = MeshField;
    constexpr std::uint64_t most = 1 << 24;  // no core has as much, so draws fail
    const auto bytes = std::uint64_t{mesh.u32(M::memory)} + mesh.u32(M::moreMemory) +
                       std::uint64_t{mesh.u32(M::memoryOfEach)} * mesh.u32(M::memoryCount);
    return std::uint32_t(std::min(bytes, most));
}

}  // namespace

bool needsEmulation(const CorvicDeserializedReply& reply) {
    return bool(reply.metadata(SectionGroup::loadMetadata).table(RenderTable::mesh));
}

// ---- Object functions

std::unique_ptr<ObjectProgramVariant> ObjectProgramVariant::make(
    Device& device, Ref<platform::Data> image, const Request& request,
    const UserProgramVariant* original) {
    KernelParts parts(device, std::move(image), request, original);
    if (!parts) return nullptr;
    return std::unique_ptr<ObjectProgramVariant>(new ObjectProgramVariant(parts));
}

std::unique_ptr<ObjectProgramVariant> ObjectProgramVariant::clone() const {
    return make(device, nullptr, _request, this);
}

ObjectProgramVariant::ObjectProgramVariant(KernelParts& parts) : ComputeProgramVariant(parts) {
    using O = ObjectField;
    const auto object = parts.program->tables.loadRoot.table(objectTable);
    const auto children = object.table(O::maximumChildren);
    for (unsigned side = 0; side < 3; ++side) maximumChildren[side] = children.u32(side);
    payloadBytes = object.u32(O::payloadBytes);
    limitThreads(object.u32(O::declaredThreads));
    reflection.telemetry = object.flag(O::telemetry);
}

// ---- Mesh functions

std::unique_ptr<MeshProgramVariant> MeshProgramVariant::make(Device& device,
                                                             Ref<platform::Data> image,
                                                             const Request& request,
                                                             const UserProgramVariant* original) {
    KernelParts parts(device, std::move(image), request.program, original);
    if (!parts) return nullptr;
    std::unique_ptr<MeshProgramVariant> program(new MeshProgramVariant(parts, request));
    return program->vertex ? std::move(program) : nullptr;
}

std::unique_ptr<MeshProgramVariant> MeshProgramVariant::clone() const {
    return make(device, nullptr, _meshRequest, this);
}

MeshProgramVariant::MeshProgramVariant(KernelParts& parts, const Request& request)
    : ComputeProgramVariant(parts, outputMemory(meshOf(parts))),
      vertex(VertexProgramVariant::make(
          device, nullptr, {request.program, request.passesPrimitiveIdentifier, true}, this)),
      dirtyGroups(
          getDirtyArguments(meshDirtyBits, arguments, !parts.program->bindings.loads.empty())),
      _meshRequest(request) {
    using M = MeshField;
    constexpr std::uint8_t points = 0, lines = 1, triangles = 3;
    const auto mesh = meshOf(parts);
    maximumVertices = mesh.u32(M::maximumVertices);
    maximumPrimitives = mesh.u32(M::maximumPrimitives);
    const auto kind = mesh.u8(M::topology);
    topology = kind == points || kind == lines ? kind : triangles;
    vertexOutputs = {mesh.u32(M::vertexOutputs), mesh.u32(M::vertexOutputsOfView)};
    primitiveOutputs = {mesh.u32(M::primitiveOutputs), mesh.u32(M::primitiveOutputsOfView)};
    firstObjectFlag = mesh.flag(M::firstObjectFlag);
    secondObjectFlag = mesh.flag(M::secondObjectFlag);
    limitThreads(mesh.u32(M::declaredThreads));
    reflection.telemetry = mesh.flag(M::telemetry);
}

void MeshProgramVariant::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) const {
    ComputeProgramVariant::enumResources(visit);
    vertex->enumResources(visit);
}

}  // namespace Zarn
