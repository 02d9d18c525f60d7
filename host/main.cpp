/// The sample host: loads the driver's bundle as a graphics runtime would, and tells in a page what
/// came of it.
#include <cstdio>

#include "host/programs/texture_programs.h"
#include "host/tour.h"
#include "platform/runtime/bundle.h"

int main(int argc, char** argv) {
    host::describeTexturePrograms();
    const std::string bundle = argc > 1 ? argv[1] : host::bundleBesideProgram(argv[0]);
    const auto device = TLQCreateDevice(bundle);
    if (!device) {
        std::fprintf(stderr, "No device from %s\n", bundle.c_str());
        return 1;
    }
    host::showDevice(*device);
    host::showTextures(*device);
    host::showCommands(*device);
    host::showCompute(*device);
    host::showIndirectCommands(*device);
    host::showCopies(*device);
    host::showRendering(*device);
    host::showMeshes(*device);
    host::showSpecialization(*device);
    host::showSampling(*device);
    host::showCompression();
    host::showLayouts();
    host::showRayTracing(*device);
    return 0;
}
