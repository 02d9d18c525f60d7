/// The second half of a device's creation: the compiler service for its GPU, the driver's shader
/// library, and the programs that every command may need.
#pragma once

#include "platform/runtime/bundle.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

struct Compiler;
class Heap;

/// False, and a line in the log, when the device cannot compile.
bool setupCompiler(ZarnFenworFamilyDevice& device, Compiler& compiler, Heap& codeHeap);

/// The bundle that this driver was loaded from; none in a program without one.
Ref<platform::Bundle> getBundle();

}  // namespace Zarn
