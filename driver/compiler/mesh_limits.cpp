/*
 * Settles the sizes of object and mesh threadgroups, their grid and their payload. The
 * constructors take over what a pipeline descriptor asks for, where zero means that nothing was
 * asked. validateDescription then checks those numbers before compilation, and validateMeshState,
 * once the functions are known, fills the gaps from their declarations and checks the outcome
 * against the limits. The checks are chained so that the first failure ends them and leaves its
 * text in `error`.
 */
#include "driver/compiler/mesh_limits.h"

#include <algorithm>

#include "driver/programs/geometry_variants.h"

namespace Zarn {
namespace {

using Grid = std::array<std::uint64_t, 3>;

constexpr std::uint64_t mostPayloadBytes = 16384, mostPrimitives = 512, mostVertices = 256;
constexpr std::uint64_t mostOutputWords = 0xFFFF;  ///< that the record of a draw can count
constexpr auto objectName = "maxTotalThreadsPerObjectThreadgroup",
               meshName = "maxTotalThreadsPerMeshThreadgroup";
constexpr Grid usualGrid{1024, 1, 1};

constexpr Grid gridOf(const TLQSize& size) { return {size.width, size.height, size.depth}; }

// One zero side makes the whole grid count as unspecified.
bool isComplete(const Grid& grid) {
    return std::ranges::all_of(grid, [](auto side) { return side != 0; });
}

// True means failure here, unlike in the validating functions. The limit itself is allowed: a
// payload of 16384 bytes passes, 16385 gives "Payload size > 16384".
bool exceeds(const char* name, std::uint64_t value, std::uint64_t most, std::string& error) {
    if (value > most) error = std::string(name) + " > " + std::to_string(most);
    return value > most;
}

bool differ(const char* name, std::string& error) {
    error = std::string(name) + " mismatch between shader and descriptor";
    return false;
}

// Zero on either side means no opinion. With `most` at 1024, declared 64 and threads 0 give 64,
// two zeros give 1024, and 64 against 32 is a mismatch. `threads` is updated in place.
bool agreeOnThreads(const char* name, std::uint64_t declared, std::uint64_t most,
                    std::uint64_t& threads, std::string& error) {
    if (declared != 0 && threads != 0 && declared != threads) return differ(name, error);
    if (threads == 0) threads = declared != 0 ? declared : most;
    return !exceeds(name, threads, most, error);
}

}  // namespace

MeshLimits::MeshLimits(const TLQRenderPipelineDescriptor& descriptor)
    : grid(gridOf(descriptor.maxPipelineChildren)),
      payloadBytes(descriptor.pipelineMemoryLength),
      objectThreads(descriptor.maxTotalThreadsPerObjectThreadgroup),
      meshThreads(descriptor.maxTotalThreadsPerMeshThreadgroup) {}

MeshLimits::MeshLimits(const TLQMeshRenderPipelineDescriptor& descriptor)
    : grid(gridOf(descriptor.maxThreadgroupsPerMeshGrid)),
      payloadBytes(descriptor.payloadMemoryLength),
      objectThreads(descriptor.maxTotalThreadsPerObjectThreadgroup),
      meshThreads(descriptor.maxTotalThreadsPerMeshThreadgroup) {
    // Zero would otherwise replace the default of 1024.
    if (descriptor.maxTotalThreadgroupsPerMeshGrid != 0) {
        threadgroupsOfGrid = descriptor.maxTotalThreadgroupsPerMeshGrid;
    }
}

bool MeshLimits::validateDescription(std::uint64_t mostThreads, std::string& error) const {
    return !exceeds("Payload size", payloadBytes, mostPayloadBytes, error) &&
           !exceeds(objectName, objectThreads, mostThreads, error) &&
           !exceeds(meshName, meshThreads, mostThreads, error);
}

// Changes the limits while it checks them, so after a false result they may be partly filled in.
bool MeshLimits::validateMeshState(const ObjectProgramVariant* object,
                                   const MeshProgramVariant& mesh, std::uint32_t views,
                                   std::uint64_t mostThreads, std::string& error) {
    // Stays zero without an object function and so counts as incomplete below.
    Grid declared{};
    if (object) std::ranges::copy(object->maximumChildren, declared.begin());
    // Compared side by side, not by product: 4x4x1 and 16x1x1 don't agree.
    if (isComplete(grid) && isComplete(declared) && grid != declared) {
        return differ(objectName, error);  // the grid has no text of its own
    }
    // Replaced as a whole: 8x0x1 from the descriptor gives way to the declared grid or to
    // 1024x1x1, and its 8 is lost.
    if (!isComplete(grid)) grid = isComplete(declared) ? declared : usualGrid;
    if (payloadBytes == 0 && object) payloadBytes = object->payloadBytes;

    // Checked again because the payload size may just have come from the object function. The
    // primitive count is checked before it's multiplied further down: 512 primitives of 127 words
    // make 65024 and pass, 128 words make 65536 and fail.
    return !exceeds("Payload size", payloadBytes, mostPayloadBytes, error) &&
           !exceeds("max_primitives", mesh.maximumPrimitives, mostPrimitives, error) &&
           !exceeds("max_vertices", mesh.maximumVertices, mostVertices, error) &&
           !exceeds("Words of a mesh's vertex", mesh.vertexOutputs.all(views), mostOutputWords,
                    error) &&
           !exceeds("Words of a mesh's primitives",
                    mesh.maximumPrimitives * mesh.primitiveOutputs.all(views), mostOutputWords,
                    error) &&
           agreeOnThreads(objectName, object ? object->declaredThreads : 0, mostThreads,
                          objectThreads, error) &&
           agreeOnThreads(meshName, mesh.declaredThreads, mostThreads, meshThreads, error);
}

}  // namespace Zarn
