/// What the driver's programs do that map the pages of sparse textures.
#pragma once

namespace Zarn {
struct ZarnSparseTextureConstInputs;
}

namespace platform::gpu {

struct Launch;

/// One request, between a page table and the free pages of a heap.
void mapOrUnmapPages(const Launch& launch, const Zarn::ZarnSparseTextureConstInputs& request);

void mapSparsePages(Launch& launch);
void countSparsePages(Launch& launch);
void mapSparsePagesToHeap(Launch& launch);

}  // namespace platform::gpu
