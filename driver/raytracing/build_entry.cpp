/*
 * Checks a request, measures and binds its scratch memory, prepares it for the builder that its
 * descriptor names, and appends the result to a batch. Each refusal is returned before the stream
 * or the batches are touched. The order matters: scratch is allocated to learn its size, then
 * compared with the buffer, and only then bound, and the prepare functions need the bound
 * addresses.
 */
#include "driver/raytracing/build_entry.h"

#include "driver/common/bits.h"
#include "driver/raytracing/bottom_up_builds.h"
#include "driver/raytracing/top_down_builds.h"
#include "platform/gpu/bvh_geometry.h"

namespace Zarn {

const char* addBuild(BuilderStream& stream, DeferredBatches& batches, const BuildRequest& request) {
    const auto& [destination, descriptor, scratch, scratchOffset] = request;
    if (!destination || !descriptor || !scratch) return "Something that is needed is missing";
    if (const auto* const reason = platform::gpu::whyNoTree(*descriptor)) return reason;
    const BVHDescriptor d(stream.generation, *descriptor, false);
    const auto size = calcRiaBvhSize(d);
    if (destination->size() < size.structure) return "The acceleration structure is too small";
    ScratchAllocator allocator(size.structure);
    const bool isTopDown = d.builderKind == BVHBuilderKind::topDown;
    const auto bottomUp = isTopDown ? PLOCScratchInfo() : allocatePLOCScratch(d, allocator);
    const auto topDown =
        isTopDown ? allocateTopDownScratch(d, allocator, size.body) : TopDownScratchInfo();
    // The offset is compared first so that the unsigned subtraction cannot wrap: an offset of 120
    // into 100 bytes stops here.
    if (scratchOffset > scratch->length() ||
        allocator.scratchSize() > scratch->length() - scratchOffset) {
        return "The scratch buffer is too small";
    }
    stream.use(destination->buffer(), BuilderStream::writes);
    stream.use(scratch, BuilderStream::writes);
    allocator.bind(destination->gpuAddress(), scratch->gpuAddress() + roundUp(scratchOffset, 64));

    BuildInputs inputs{d, *descriptor, *destination, allocator, {}, {}};
    if (d.isInstances() && d.instanceDescriptorType < TLQInstanceDescriptorTypeIndirect) {
        inputs.instances = newInstanceTables(stream, instancedStructures(*descriptor));
    }
    // A nonzero address here is what turns pairing on later: ScratchEntries::pairing answers
    // nothing without it, and the version word depends on it too.
    if (d.hasTrianglePairs() && d.geometryKind == BVHGeometryKind::triangles) {
        inputs.pairCounts =
            stream.BuilderBufferForPrivateAllocation(d.geometryCount * sizeof(std::uint32_t), true);
    }
    const bool isExtended = d.usage & TLQAccelerationStructureUsageExtendedLimits;
    // The last value packs three flags into bits 0 to 2; a refittable build with extended limits
    // gives 1 + 4 = 5.
    stream.trace(BuilderStream::Event::build, std::uint64_t(d.builderKind), d.primitiveCount,
                 !d.isInstances(), d.isRefittable() | d.isFastBuild() << 1 | isExtended << 2);
    auto& batch =
        batches.getBatchForCommand({nullptr,
                                    destination,
                                    {scratch->gpuAddress(), scratchOffset, allocator.scratchSize()},
                                    d.isInstances()});
    switch (d.builderKind) {
        case BVHBuilderKind::small:
            // Small builds are kept apart by reference class, since encodeBuildSmallBVHs takes a
            // single group for all the builds it is given.
            batch.smallBuilds[d.referenceClass(d.primitiveCount)].push_back(
                prepareSmallBuild(stream, inputs, bottomUp));
            break;
        case BVHBuilderKind::medium:
            batch.mediumBuilds.push_back(prepareMediumBuild(stream, inputs, bottomUp));
            break;
        case BVHBuilderKind::topDown:
            batch.topDownBuilds.push_back(prepareTopDownBuild(stream, inputs, topDown));
            break;
    }
    return nullptr;
}

}  // namespace Zarn
