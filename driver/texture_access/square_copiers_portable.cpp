/*
 * Names the copiers that copy_squares.h yields here as the portable table.
 */
#include "driver/texture_access/copy_squares.h"

namespace Zarn {
const SquareCopiers kPortableSquareCopiers = kSquareCopiers;
}
