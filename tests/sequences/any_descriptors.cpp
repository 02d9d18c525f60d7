/*
 * Fills descriptors for textures, buffers, heaps, pipelines, acceleration structures and the like
 * with random values, all drawn from one AnyArguments that is passed along by reference. Most
 * builders hand a lambda to perhaps, which either returns null or makes the descriptor and lets
 * the lambda set its fields. Pipeline builders take their functions from anyFunction, and anyTree
 * assembles geometries or instances from the helpers above it. Draws happen in the order of the
 * statements, so moving a line changes which value reaches which field. Some fields must also be
 * set early because later lines read them, such as the texture type, the buffer length and the
 * heap type.
 */
#include "tests/sequences/any_descriptors.h"

namespace Zarn {
namespace {

// Returns null when a.once(16) hits; fill then never runs and takes no draws. Otherwise fill gets
// a fresh descriptor by reference, and a field that it leaves alone keeps its default. Callers
// must expect null from each builder that goes through here.
template <class Descriptor, class Fill>
Ref<Descriptor> perhaps(AnyArguments& a, Fill fill) {
    if (a.once(16)) return nullptr;
    auto descriptor = platform::make<Descriptor>();
    fill(*descriptor);
    return descriptor;
}

// Sets what render and mesh pipelines have in common, so it compiles only for descriptors with all
// of these fields. The callers add the functions of the earlier stages.
template <class Descriptor>
void describeShading(AnyArguments& a, Descriptor& d) {
    const auto& library = a.someObjects().library;
    // A drawn function can be null; the other branch looks one up by a fixed name.
    d.fragmentFunction = a.once(8) ? anyFunction(a) : library->newFunctionWithName("shade");
    // The bool serves as an index: 1 when a.once(8) hits, else 0. Since C++17 the right side of an
    // assignment is evaluated first, so the format is drawn before the index.
    d.colorAttachments[a.once(8)].pixelFormat = a.once(8) ? a.format() : 70;
    // The drawn counts are 0 to 4, so they include 0 and 3 and not just powers of two.
    d.rasterSampleCount = a.once(4) ? a.below(5) : 1;
    d.supportIndirectCommandBuffers = a.once(4);
    if (a.once(8)) d.binaryArchives = {a.someObjects().archive};
}

// The member pointer names the field for the first stage and also fixes Descriptor by deduction.
// That field must be declared in the class itself: a pointer to an inherited member has the base's
// type, and perhaps would then make a base object.
template <class Descriptor>
Ref<TLQ4PipelineDescriptor> shadingNext(AnyArguments& a,
                                        Ref<TLQ4FunctionDescriptor> Descriptor::*first) {
    return perhaps<Descriptor>(a, [&](auto& d) {
        d.*first = anyFunctionNext(a);
        if (!a.once(4)) d.fragmentFunctionDescriptor = anyFunctionNext(a);
        d.colorAttachments[0].pixelFormat =
            a.once(2) ? 70 : std::uint64_t(TLQPixelFormatUnspecialized);
    });
}

}  // namespace

std::uint64_t resourceIndex(AnyArguments& a) { return a.once(16) ? a.number() : 0; }
// The common branch yields 0 to 19999, so an empty length can occur.
std::uint64_t length(AnyArguments& a) { return a.once(4) ? a.number() : a.below(20000); }
// Either 0 or one of the five values from 100 to 104.
std::uint64_t pageSize(AnyArguments& a) { return a.once(4) ? 100 + a.below(5) : 0; }

Ref<TLQTextureDescriptor> anyTexture(AnyArguments& a) {
    return perhaps<TLQTextureDescriptor>(a, [&](auto& d) {
        // The common branch yields 1 to 70: below(70) ends at 69, and the added 1 keeps zero out.
        const auto side = [&] { return a.once(16) ? a.number() : 1 + a.below(70); };
        d.textureType = a.once(2) ? TLQTextureType2D : a.below(11);
        d.pixelFormat = a.format();
        d.width = side();
        d.height = side();
        // Reads the type chosen above, so it has to come after it. Other types keep the default
        // depth and take no draw.
        if (d.textureType == TLQTextureType3D) d.depth = side();
        if (a.once(3)) d.arrayLength = a.little();
        d.mipmapLevelCount = a.once(2) ? 1 : a.little();
        if (a.once(4)) d.sampleCount = a.below(9);
        // 1 + below(0x40) runs from 1 to 64, so this branch never leaves the usage empty.
        d.usage = a.once(8) ? a.number() : 1 + a.below(0x40);
        d.resourceOptions = a.options();
        // The cast keeps the low 32 bits of the number.
        if (a.once(8)) d.swizzle = std::uint32_t(a.number());
        d.rotation = a.once(8) ? a.little() : 0;
        d.compressionMode = a.below(4);
        d.compressionFootprint = a.once(4) ? a.below(5) : 0;
        d.allowGPUOptimizedContents = !a.once(4);
        d.writeAccessPattern = std::uint32_t(a.below(4));
        d.sparseTier1 = a.once(8);
        d.resourceIndex = resourceIndex(a);
        d.placementSparsePageSize = pageSize(a);
    });
}

Ref<TLQTextureViewDescriptor> anyView(AnyArguments& a) {
    return perhaps<TLQTextureViewDescriptor>(a, [&](auto& d) {
        d.pixelFormat = a.format();
        d.textureType = a.below(11);
        d.levels = a.range();
        d.slices = a.range();
        d.resourceIndex = resourceIndex(a);
    });
}

Ref<TLQBufferDescriptor> anyBuffer(AnyArguments& a) {
    return perhaps<TLQBufferDescriptor>(a, [&](auto& d) {
        d.length = length(a);
        d.resourceOptions = a.options();
        if (a.once(4)) d.alignment = a.number();
        if (a.once(16)) d.pinnedGPUAddress = a.address();
        // The comma puts both assignments under one condition, so that a parent address comes with
        // a size.
        if (a.once(8)) d.parentGPUAddress = a.address(), d.parentGPUSize = a.number();
        d.placementSparsePageSize = pageSize(a);
        if (a.once(8)) {
            // The braces make a vector of exactly two ranges, drawn from left to right.
            d.addressRanges = platform::make<TLQAddressRanges>(std::vector{a.memory(), a.memory()});
        }
        // Contents points at the bytes of a, with no copy made here. The check needs the length
        // from above: without it, whoever reads length bytes could run past the end of them. A
        // length of 0 passes as well.
        if (d.length <= a.byteCount()) d.contents = const_cast<void*>(a.bytes());
    });
}

Ref<TLQHeapDescriptor> anyHeap(AnyArguments& a) {
    return perhaps<TLQHeapDescriptor>(a, [&](auto& d) {
        d.size = a.once(4) ? a.number() : 1 << 18;
        d.type = a.below(4);
        d.resourceOptions = a.options();
        // The type must be set before this line. A sparse heap gets a fixed page size and takes no
        // draw; the others get 0 or 100 to 104 from pageSize.
        d.sparsePageSize = d.type == TLQHeapTypeSparse ? TLQSparsePageSize16 : pageSize(a);
        d.maxCompatiblePlacementSparsePageSize = pageSize(a);
        if (a.once(16)) d.pinnedGPUAddress = a.address();
    });
}

TLQTensorExtents anyExtents(AnyArguments& a) { return {a.little(), a.little()}; }

Ref<TLQTensorDescriptor> anyTensor(AnyArguments& a) {
    return perhaps<TLQTensorDescriptor>(a, [&](auto& d) {
        d.dimensions = anyExtents(a);
        if (a.once(2)) d.strides = anyExtents(a);
        if (a.once(2)) d.dataType = a.below(150);
        d.usage = a.below(8);
        d.resourceOptions = a.options();
        d.resourceIndex = resourceIndex(a);
    });
}

Ref<TLQSamplerDescriptor> anySampler(AnyArguments& a) {
    return perhaps<TLQSamplerDescriptor>(a, [&](auto& d) {
        d.minFilter = a.below(3);
        d.mipFilter = a.below(4);
        d.maxAnisotropy = a.little();
        d.sAddressMode = a.below(8);
        // The two clamps are drawn independently, so the minimum can lie above the maximum.
        d.lodMinClamp = a.real();
        d.lodMaxClamp = a.real();
        d.compareFunction = a.below(9);
        d.supportArgumentBuffers = a.once(2);
        d.borderColor = a.below(6);
        d.pixelFormat = a.once(8) ? a.format() : 0;
        d.resourceIndex = resourceIndex(a);
    });
}

Ref<TLQDepthStencilDescriptor> anyDepthStencil(AnyArguments& a) {
    return perhaps<TLQDepthStencilDescriptor>(a, [&](auto& d) {
        d.depthCompareFunction = a.below(9);
        d.isDepthWriteEnabled = a.once(2);
        // One field is drawn for each face, a different one for front and back; the rest keep
        // their defaults.
        d.frontFaceStencil.depthStencilPassOperation = a.below(9);
        d.backFaceStencil.stencilCompareFunction = a.below(9);
    });
}

Ref<TLQTextureViewPoolDescriptor> anyViewPool(AnyArguments& a) {
    return perhaps<TLQTextureViewPoolDescriptor>(a, [&](auto& d) {
        d.resourceViewCount = a.little();
        d.forceBaseResourceID = a.once(8);
        // Set whether or not the flag above is, so a number can be present without being forced.
        d.baseResourceID = a.number();
    });
}

Ref<TLQRasterizationRateMapDescriptor> anyRates(AnyArguments& a) {
    return perhaps<TLQRasterizationRateMapDescriptor>(a, [&](auto& d) {
        d.screenSize = {a.once(8) ? a.number() : 1 + a.below(99), 1 + a.below(99), 0};
        for (auto layers = a.below(3); layers > 0; --layers) {
            // The usual 2 is the length of each of the two lists that follow in the layer.
            const auto count = [&] { return a.once(16) ? a.little() : 2; };
            d.layers.push_back({{count(), count(), 1}, {1, 0.5f}, {a.real(), a.real()}});
        }
        d.mutability = a.once(4);
    });
}

Ref<TLQVisibleFunctionTableDescriptor> anyFunctionTable(AnyArguments& a) {
    return perhaps<TLQVisibleFunctionTableDescriptor>(a, [&](auto& d) {
        // The inner draw picks the bound first: counts are 0 to 8, or 0 to 69999 when a.once(8)
        // hits.
        d.functionCount = a.below(a.once(8) ? 70000 : 9);  // all are written
        d.forceResourceIndex = a.once(8);
        d.resourceIndex = a.number();
    });
}

Ref<TLQIndirectCommandBufferDescriptor> anyCommands(AnyArguments& a) {
    return perhaps<TLQIndirectCommandBufferDescriptor>(a, [&](auto& d) {
        // The shift sets exactly one bit, giving a power of two from 1 to 512.
        d.commandTypes = a.once(8) ? a.number() : 1ull << a.below(10);
        d.inheritPipelineState = a.once(2);
        d.inheritBuffers = a.once(2);
        d.supportDynamicAttributeStride = a.once(4);
        // One draw serves both fields, so kernel and vertex counts agree; the next line does the
        // same for fragment and mesh.
        d.maxKernelBufferBindCount = d.maxVertexBufferBindCount = a.once(8) ? a.number() : 5;
        d.maxFragmentBufferBindCount = d.maxMeshBufferBindCount = a.below(32);
        d.resourceIndex = resourceIndex(a);
    });
}

Ref<TLQCounterSampleBufferDescriptor> anySamples(AnyArguments& a) {
    return perhaps<TLQCounterSampleBufferDescriptor>(a, [&](auto& d) {
        const auto sets = a.objects.device->counterSets();
        // The check for empty comes first, because an empty list has no element to index. It also
        // skips the draw of a.once(8), so a device without counter sets shifts the draws that
        // follow.
        if (!sets.empty() && !a.once(8)) d.counterSet = sets[a.below(sets.size())];
        d.sampleCount = a.little();
        d.storageMode = a.below(4);
    });
}

Ref<TLQCounterHeapDescriptor> anyCounterHeap(AnyArguments& a) {
    return perhaps<TLQCounterHeapDescriptor>(a, [&](auto& d) {
        d.type = a.below(3);
        d.entryCount = a.little();
    });
}

Ref<TLQ4ArgumentTableDescriptor> anyArgumentTable(AnyArguments& a) {
    return perhaps<TLQ4ArgumentTableDescriptor>(a, [&](auto& d) {
        d.maxBufferBindCount = a.little();
        d.maxTextureBindCount = a.little();
        d.maxSamplerStateBindCount = a.little();
        d.supportAttributeStrides = a.once(2);
        d.initializeBindings = a.once(2);
    });
}

/// Few different ones: each is compiled.
Ref<_TLQFunction> anyFunction(AnyArguments& a) {
    const auto& library = a.someObjects().library;
    const auto& functions = library->functions();
    // One more than the number of functions: with 3 of them the index is 0 to 3, and 3 stands for
    // null. An empty library gives below(1), which is 0, and so null too.
    const auto index = a.below(functions.size() + 1);
    return index == functions.size() ? nullptr : functions[index];
}

Ref<TLQComputePipelineDescriptor> anyKernel(AnyArguments& a) {
    return perhaps<TLQComputePipelineDescriptor>(a, [&](auto& d) {
        d.computeFunction = anyFunction(a);
        d.supportIndirectCommandBuffers = a.once(2);
        if (a.once(8)) d.maxTotalThreadsPerThreadgroup = a.number();
        if (a.once(8)) d.binaryArchives = {a.someObjects().archive};
        d.supportAddingBinaryFunctions = a.once(4);
    });
}
Ref<TLQRenderPipelineDescriptor> anyShape(AnyArguments& a) {
    return perhaps<TLQRenderPipelineDescriptor>(a, [&](auto& d) {
        describeShading(a, d);
        d.vertexFunction = anyFunction(a);
    });
}
Ref<TLQMeshRenderPipelineDescriptor> anyMeshes(AnyArguments& a) {
    return perhaps<TLQMeshRenderPipelineDescriptor>(a, [&](auto& d) {
        describeShading(a, d);
        d.meshFunction = anyFunction(a);
        // Half of the outcomes of a.once(2) leave the object function at its default; even when
        // drawn it may be null.
        if (a.once(2)) d.objectFunction = anyFunction(a);
    });
}
Ref<TLQTileRenderPipelineDescriptor> anyTile(AnyArguments& a) {
    return perhaps<TLQTileRenderPipelineDescriptor>(a, [&](auto& d) {
        d.tileFunction = anyFunction(a);
        d.colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
        d.threadgroupSizeMatchesTileSize = a.once(2);
    });
}
// Either no option or a single bit from 0 to 34. The ull is needed, as shifting a 32-bit 1 by 32
// or more is undefined.
std::uint64_t pipelineOptions(AnyArguments& a) { return a.once(2) ? 0 : 1ull << a.below(35); }

// ---- Version 4 describes functions, too

Ref<TLQ4FunctionDescriptor> anyFunctionNext(AnyArguments& a) {
    // Drawn outside the lambda, so it takes its draw even when perhaps returns null.
    const auto function = anyFunction(a);
    return perhaps<TLQ4LibraryFunctionDescriptor>(a, [&](auto& d) {
        // The library comes from its own call of someObjects(), apart from the one in anyFunction
        // that supplied the name.
        if (!a.once(16)) d.library = a.someObjects().library;
        // A null function has no name to ask for, so a fixed one stands in.
        d.name = function ? function->name() : "none";
    });
}
Ref<TLQ4ComputePipelineDescriptor> anyKernelNext(AnyArguments& a) {
    // Null can occur at two levels: the pipeline itself, or the function descriptor inside it.
    return perhaps<TLQ4ComputePipelineDescriptor>(
        a, [&](auto& d) { d.computeFunctionDescriptor = anyFunctionNext(a); });
}
Ref<TLQ4PipelineDescriptor> anyShapeNext(AnyArguments& a) {
    // below(3) yields 0 to 2, so default handles exactly the value 2, the tile pipeline.
    switch (a.below(3)) {
        case 0:
            return shadingNext(a, &TLQ4RenderPipelineDescriptor::vertexFunctionDescriptor);
        case 1:
            return shadingNext(a, &TLQ4MeshRenderPipelineDescriptor::meshFunctionDescriptor);
        default:
            return perhaps<TLQ4TileRenderPipelineDescriptor>(
                a, [&](auto& d) { d.tileFunctionDescriptor = anyFunctionNext(a); });
    }
}
Ref<TLQ4BinaryFunctionDescriptor> anyBinaryFunction(AnyArguments& a) {
    return perhaps<TLQ4BinaryFunctionDescriptor>(
        a, [&](auto& d) { d.functionDescriptor = anyFunctionNext(a); });
}

// ---- Shared surfaces

Ref<Panesh> anySurface(AnyArguments& a) {
    // The row size is a multiple of 64 from 64 to 1280 and is drawn independently of the width.
    const PaneshPlane linear{
        .width = 1 + a.below(70), .height = 1 + a.below(70), .bytesPerRow = 64 * (1 + a.below(20))};
    // A tile of 16 by 16 has 256 elements, so 1024 bytes give each of them 4 bytes.
    const PaneshPlane compressed{.width = 1 + a.below(70),
                                 .height = 1 + a.below(70),
                                 .addressFormat = PaneshAddressFormatInterchange,
                                 .compressionType = std::uint32_t(a.below(5)),
                                 .compressionFootprint = std::uint32_t(a.below(4)),
                                 .compressedTileWidth = 16,
                                 .compressedTileHeight = 16,
                                 .bytesPerTile = 1024};
    // Both planes are drawn above even if no surface results. Only the first plane can be
    // compressed; the second is linear in either case.
    return a.once(16) ? nullptr
                      : Panesh::make({.pixelFormat = std::uint32_t(a.format()),
                                      .sliceCount = 1 + a.below(3),
                                      .planes = {a.once(2) ? linear : compressed, linear}});
}

// ---- Trees

namespace {

// Refers to memory in the way the chosen version does: by address and length when isNext is set,
// else by buffer and offset. The other pair keeps its defaults.
TLQDataReference anyData(AnyArguments& a, bool isNext) {
    TLQDataReference data;
    // Drawn for both versions, though only the buffer branch uses it. The common values are
    // multiples of 16 from 0 to 240.
    const auto offset = a.once(8) ? a.number() : 16 * a.below(16);
    if (isNext) {
        data.range = {a.once(8) ? 0 : a.address(), a.once(8) ? a.number() : 4096};
    } else {
        data.buffer = Ref(a.buffer());
        data.offset = offset;
    }
    return data;
}

TLQKeyframeData anyKeyframes(AnyArguments& a, bool isNext) {
    TLQKeyframeData data;
    // One buffer is the usual; otherwise there are 0 to 4, so the list can be empty.
    for (auto count = a.once(3) ? a.below(5) : 1; count > 0; --count) {
        data.push_back(anyData(a, isNext));
    }
    return data;
}

// The common strides are multiples of 4 from 0 to 76.
std::uint64_t anyStride(AnyArguments& a) { return a.once(8) ? a.number() : 4 * a.below(20); }
// The end is exclusive: anyKind(a, 2) gives 0 or 1, unless a.once(16) hits and an arbitrary number
// tests values outside the enumeration.
std::uint64_t anyKind(AnyArguments& a, std::uint64_t end) {
    return a.once(16) ? a.number() : a.below(end);
}

/// In either version of the API, at rest or in motion.
template <class Geometry>
Ref<Geometry> newGeometry(bool isNext, bool moves) {
    // Version and motion are separate wrappers around the same geometry, so four types are
    // possible. They all come back as Ref<Geometry>, which lets the caller fill them with the same
    // code.
    if (isNext && moves) return platform::make<TLQ4Form<TLQMotionForm<Geometry>>>();
    if (isNext) return platform::make<TLQ4Form<Geometry>>();
    if (moves) return platform::make<TLQMotionForm<Geometry>>();
    return platform::make<Geometry>();
}

Ref<TLQAccelerationStructureGeometryDescriptor> anyGeometry(AnyArguments& a, std::uint64_t kind,
                                                            bool isNext, bool moves) {
    // Kind 0 is triangles, 1 is boxes, and whatever else arrives becomes curves. The caller draws
    // kinds below 3.
    if (kind == 0) {
        const auto triangles =
            newGeometry<TLQAccelerationStructureTriangleGeometryDescriptor>(isNext, moves);
        triangles->triangleCount = a.little();
        triangles->vertexBuffers = anyKeyframes(a, isNext);
        triangles->vertexFormat = anyKind(a, 9);
        triangles->vertexStride = anyStride(a);
        if (a.once(2)) triangles->indexBuffer = anyData(a, isNext);
        triangles->indexType = anyKind(a, 2);
        if (a.once(4)) triangles->transformationMatrixBuffer = anyData(a, isNext);
        triangles->transformationMatrixLayout = anyKind(a, 2);
        return triangles;
    }
    if (kind == 1) {
        const auto boxes =
            newGeometry<TLQAccelerationStructureBoundingBoxGeometryDescriptor>(isNext, moves);
        boxes->boundingBoxCount = a.little();
        boxes->boundingBoxStride = anyStride(a);
        boxes->boundingBoxBuffers = anyKeyframes(a, isNext);
        return boxes;
    }
    const auto curves = newGeometry<TLQAccelerationStructureCurveGeometryDescriptor>(isNext, moves);
    curves->segmentCount = a.little();
    curves->segmentControlPointCount = anyKind(a, 5);
    curves->controlPointCount = a.little();
    curves->controlPointBuffers = anyKeyframes(a, isNext);
    curves->radiusBuffers = anyKeyframes(a, isNext);
    curves->controlPointFormat = anyKind(a, 9);
    curves->controlPointStride = anyStride(a);
    curves->radiusFormat = anyKind(a, 9);
    curves->radiusStride = anyStride(a);
    curves->indexBuffer = anyData(a, isNext);
    curves->indexType = anyKind(a, 2);
    curves->curveBasis = anyKind(a, 4);
    return curves;
}

template <class Descriptor>
Ref<Descriptor> newTree(bool isNext) {
    if (isNext) return platform::make<TLQ4Form<Descriptor>>();
    return platform::make<Descriptor>();
}

Ref<TLQAccelerationStructureDescriptor> anyInstances(AnyArguments& a, bool isNext) {
    using Counted = TLQIndirectInstanceAccelerationStructureDescriptor;
    Ref<TLQInstanceAccelerationStructureDescriptor> instances;
    // The counted form has two more buffers, so they are set through its own type before it is
    // stored as the plain instance descriptor. The fields below are then filled for both forms.
    if (a.once(2)) {
        const auto counted = newTree<Counted>(isNext);
        if (!a.once(4)) counted->instanceCountBuffer = anyData(a, isNext);
        if (!a.once(4)) counted->motionTransformCountBuffer = anyData(a, isNext);
        instances = counted;
    } else {
        instances = newTree<TLQInstanceAccelerationStructureDescriptor>(isNext);
    }
    instances->instanceCount = a.little();
    instances->instanceDescriptorBuffer = anyData(a, isNext);
    instances->instanceDescriptorStride = anyStride(a);
    instances->instanceDescriptorType = anyKind(a, 5);
    instances->instanceTransformationMatrixLayout = anyKind(a, 2);
    for (auto* const child : a.structures()) {
        instances->instancedAccelerationStructures.push_back(Ref(child));
    }
    instances->motionTransformBuffer = anyData(a, isNext);
    instances->motionTransformCount = a.little();
    instances->motionTransformStride = anyStride(a);
    instances->motionTransformType = anyKind(a, 2);
    return instances;
}

}  // namespace

Ref<TLQAccelerationStructureDescriptor> anyTree(AnyArguments& a) {
    // Takes an existing tree unchanged, so none of the fields below are touched.
    if (a.once(8)) return Ref(a.tree());
    // Drawn once for the whole tree, so that its geometries and data references all belong to the
    // same version. Only the primitive branch uses moves.
    const bool isNext = a.once(2), moves = a.once(3);
    Ref<TLQAccelerationStructureDescriptor> tree;
    if (a.once(3)) {
        tree = anyInstances(a, isNext);
    } else {
        const auto primitives = newTree<TLQPrimitiveAccelerationStructureDescriptor>(isNext);
        // The geometries share this kind unless a.once(16) hits for one of them, which mixes kinds
        // in a tree.
        const auto kind = a.below(3);
        // 0 to 3 geometries, so a tree can be empty.
        for (auto count = a.below(4); count > 0; --count) {
            primitives->geometryDescriptors.push_back(
                anyGeometry(a, a.once(16) ? a.below(3) : kind, isNext, moves));
            // The reference holds only until the next push_back, which may move the elements; it
            // must not outlive this round.
            auto& geometry = *primitives->geometryDescriptors.back();
            geometry.opaque = a.once(2);
            geometry.intersectionFunctionTableOffset = a.number();
            // Without a hit, the three fields for primitive data keep their defaults.
            if (!a.once(3)) continue;
            geometry.primitiveDataElementSize = a.little();
            geometry.primitiveDataStride = anyStride(a);
            geometry.primitiveDataBuffer = anyData(a, isNext);
        }
        // Reads as moves ? little : (once(16) ? number : 1). The count is not tied to the number
        // of buffers that anyKeyframes put into a geometry.
        primitives->motionKeyframeCount = moves ? a.little() : a.once(16) ? a.number() : 1;
        primitives->motionStartTime = a.real();
        primitives->motionEndTime = a.real();
        tree = primitives;
    }
    // These fields belong to the common base, so they are set after either branch.
    tree->usage = std::uint32_t(a.below(64));
    tree->storageMode = anyKind(a, 4);
    tree->resourceIndex = a.number();
    tree->forceResourceIndex = a.once(8);
    return tree;
}

}  // namespace Zarn
