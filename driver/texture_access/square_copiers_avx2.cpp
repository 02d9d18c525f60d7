/*
 * Names the copiers that copy_squares.h yields here as the AVX2 table.
 */
#ifdef __x86_64__
#include "driver/texture_access/copy_squares.h"

namespace Zarn {
const SquareCopiers kAvx2SquareCopiers = kSquareCopiers;
}
#endif
