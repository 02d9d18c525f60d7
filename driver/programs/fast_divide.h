/// A table by which programs divide by small numbers.
#pragma once

#include "driver/resources/heap.h"

namespace Zarn {

/// Of the numbers from 1 on: a multiplier and a shift each.
HeapBuffer makeDivisionTable(Heap& heap);

}  // namespace Zarn
