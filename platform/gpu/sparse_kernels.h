/// What the driver's programs do that map the pages of sparse textures.
#pragma once

namespace platform::gpu {

struct Launch;

void mapSparsePages(Launch& launch);
void countSparsePages(Launch& launch);
void mapSparsePagesToHeap(Launch& launch);

}  // namespace platform::gpu
