/// Descriptors as applications fill them in, drawn at random: most of them sound, some missing.
#pragma once

#include "platform/gantrel/compiler.h"
#include "platform/panesh/panesh.h"
#include "tests/sequences/any_arguments.h"

namespace Zarn {

// Numbers, also where no descriptor is around them. An index or a page size of 0 is the usual.

std::uint64_t resourceIndex(AnyArguments& a);
std::uint64_t length(AnyArguments& a);
std::uint64_t pageSize(AnyArguments& a);
std::uint64_t pipelineOptions(AnyArguments& a);
TLQTensorExtents anyExtents(AnyArguments& a);

// Resources and states

Ref<TLQTextureDescriptor> anyTexture(AnyArguments& a);
Ref<Panesh> anySurface(AnyArguments& a);
Ref<TLQTextureViewDescriptor> anyView(AnyArguments& a);
Ref<TLQBufferDescriptor> anyBuffer(AnyArguments& a);
Ref<TLQHeapDescriptor> anyHeap(AnyArguments& a);
Ref<TLQTensorDescriptor> anyTensor(AnyArguments& a);
Ref<TLQSamplerDescriptor> anySampler(AnyArguments& a);
Ref<TLQDepthStencilDescriptor> anyDepthStencil(AnyArguments& a);
Ref<TLQTextureViewPoolDescriptor> anyViewPool(AnyArguments& a);
Ref<TLQRasterizationRateMapDescriptor> anyRates(AnyArguments& a);
Ref<TLQVisibleFunctionTableDescriptor> anyFunctionTable(AnyArguments& a);
Ref<TLQIndirectCommandBufferDescriptor> anyCommands(AnyArguments& a);
Ref<TLQCounterSampleBufferDescriptor> anySamples(AnyArguments& a);
Ref<TLQCounterHeapDescriptor> anyCounterHeap(AnyArguments& a);
Ref<TLQ4ArgumentTableDescriptor> anyArgumentTable(AnyArguments& a);
Ref<TLQAccelerationStructureDescriptor> anyTree(AnyArguments& a);

// Pipelines, of the functions in a library

Ref<_TLQFunction> anyFunction(AnyArguments& a);
Ref<TLQComputePipelineDescriptor> anyKernel(AnyArguments& a);
Ref<TLQRenderPipelineDescriptor> anyShape(AnyArguments& a);
Ref<TLQMeshRenderPipelineDescriptor> anyMeshes(AnyArguments& a);
Ref<TLQTileRenderPipelineDescriptor> anyTile(AnyArguments& a);

// The same in version 4

Ref<TLQ4FunctionDescriptor> anyFunctionNext(AnyArguments& a);
Ref<TLQ4ComputePipelineDescriptor> anyKernelNext(AnyArguments& a);
Ref<TLQ4PipelineDescriptor> anyShapeNext(AnyArguments& a);
Ref<TLQ4BinaryFunctionDescriptor> anyBinaryFunction(AnyArguments& a);

}  // namespace Zarn
