/// Folders of code and resources, and the way from a driver's bundle to its device: loading the
/// bundle's module registers its principal classes here, and the host finds them by name.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/runtime/value.h"

class GantrelTellanDevice;

namespace platform {

struct Bundle : Object {
    std::string identifier;
    std::string path;
    std::string resourcePath;
    Dictionary information;

    /// Path of the resource file `name.type`, or of `name` without a type; empty when there is
    /// none.
    std::string resource(const std::string& name, const std::string& type = {}) const;
};

/// The program itself. A host or a test fills in what its information should say.
Bundle& mainBundle();
/// In the order in which they were loaded, the program's own first.
std::vector<Ref<Bundle>> loadedBundles();

/// Loads the module in the bundle's folder, unless it is loaded already. With an empty path the
/// module is linked into the program, and only the resources come from the nearest driver bundle
/// beside or above it. None, and a line in the log, when that fails.
Ref<Bundle> loadBundle(const std::string& path);

using ClassFactory = std::function<Ref<Object>(std::uint32_t port)>;

/// Called by a static initializer of the module that holds the class; answers true, so that the
/// initializer has something to keep. The latest registration of a name counts.
bool registerClass(const std::string& name, ClassFactory factory);
/// None for a name that nobody registered, or when the factory refuses.
Ref<Object> makeRegistered(const std::string& name, std::uint32_t port);

}  // namespace platform

/// Loads the bundle's module and has the class make a device on port 1; none when either fails. An
/// empty path stands for a driver that is linked into the program. A program whose GPU is to clear,
/// copy or draw anything calls `host::describeTexturePrograms` before (host/programs).
Ref<GantrelTellanDevice> TLQCreateDevice(const std::string& bundlePath,
                                         const std::string& className = "ZarnFenworDevice");
