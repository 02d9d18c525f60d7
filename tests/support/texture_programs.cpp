/// Every test program knows what the driver's programs for textures do, so that its passes and
/// copies leave what they should.
#include "host/programs/texture_programs.h"

namespace {

[[maybe_unused]] const bool areDescribed = (host::describeTexturePrograms(), true);

}  // namespace
