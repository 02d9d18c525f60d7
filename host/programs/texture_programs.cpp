/*
 * Runs the four describe functions in order, once per process even when several threads call it
 * together.
 */
#include "host/programs/texture_programs.h"

#include <mutex>

namespace host {

void describeTexturePrograms() {
    static std::once_flag described;
    std::call_once(described, [] {
        describeTextureBlits();
        describeSparseMappings();
        describeTilePrograms();
        describeDepthStencilUnit();
    });
}

}  // namespace host
