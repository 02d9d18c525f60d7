/*
 * Keeps the bundles and class factories of the process in one registry behind one mutex.
 * `loadBundle` finds a folder and opens its module, whose static initializers call
 * `registerClass`; after that `makeRegistered` can make objects by class name. As the initializers
 * take the registry's mutex while the module loads, loading must happen without it.
 */
#include "platform/runtime/bundle.h"

#include <dlfcn.h>

#include <algorithm>
#include <filesystem>
#include <map>

#include "platform/runtime/log.h"
#include "platform/runtime/mutex.h"

namespace platform {
namespace {

namespace fs = std::filesystem;

constexpr auto driverBundle = "ZarnTellan.bundle";

// Derives it all from the path and looks at no file: `/a/Some.bundle` gets the identifier `Some`
// and the resources in `/a/Some.bundle/resources`.
Ref<Bundle> bundleAt(const fs::path& folder) {
    auto bundle = make<Bundle>();
    bundle->identifier = folder.stem();
    bundle->path = folder;
    bundle->resourcePath = folder / "resources";
    return bundle;
}

fs::path programFolder() {
    std::error_code error;
    // Empty if the link cannot be read, and the search for a driver bundle then ends before it
    // starts.
    return fs::read_symlink("/proc/self/exe", error).parent_path();
}

/// What was loaded and registered; modules register while they are being loaded.
struct Registry {
    Registry() {
        const auto program = bundleAt(programFolder());
        program->identifier.clear();  // a plain program has none
        // Has to stay the first entry, because `mainBundle` takes the front.
        bundles.push_back(program);
    }

    Mutex mutex;
    std::vector<Ref<Bundle>> bundles;
    std::map<std::string, ClassFactory> classes;
};

Registry& registry() {
    static auto& registry = *new Registry;
    return registry;
}

fs::path nearestDriverBundle() {
    for (auto folder = programFolder(); !folder.empty(); folder = folder.parent_path()) {
        if (fs::is_directory(folder / driverBundle)) return folder / driverBundle;
        // The parent of the root is the root itself, so the loop would not end without this.
        if (folder == folder.root_path()) break;
    }
    return {};
}

/// The path of the one module in a bundle's folder.
fs::path moduleIn(const fs::path& folder) {
    std::error_code error;
    // A folder that cannot be read counts as empty. With several modules, the first in the order
    // of the directory is taken.
    for (const auto& entry : fs::directory_iterator(folder, error)) {
        if (entry.path().extension() == ".so") return entry.path();
    }
    return {};
}

bool loadModule(const fs::path& folder) {
    const auto module = moduleIn(folder);
    if (module.empty()) {
        systemLog(LogLevel::error, "No module in " + folder.string());
        return false;
    }
    static Mutex loading;  // a child finds all of a module, or nothing
    std::lock_guard lock(loading);
    // The handle is not kept and the module never closed, so its factories stay callable. Opening
    // it again does not run its initializers again.
    if (dlopen(module.c_str(), RTLD_NOW | RTLD_LOCAL)) return true;
    systemLog(LogLevel::error, dlerror());
    return false;
}

}  // namespace

std::string Bundle::resource(const std::string& name, const std::string& type) const {
    const auto file = fs::path(resourcePath) / (type.empty() ? name : name + '.' + type);
    return fs::exists(file) ? file.string() : std::string();
}

Bundle& mainBundle() {
    std::lock_guard lock(registry().mutex);
    return *registry().bundles.front();
}

std::vector<Ref<Bundle>> loadedBundles() {
    std::lock_guard lock(registry().mutex);
    return registry().bundles;
}

Ref<Bundle> loadBundle(const std::string& path) {
    std::error_code error;
    // Links and relative parts are resolved, so that two spellings of one folder find the same
    // bundle below.
    const auto folder = path.empty() ? nearestDriverBundle() : fs::canonical(path, error);
    if (folder.empty()) {
        systemLog(LogLevel::error, "No bundle " + (path.empty() ? driverBundle : path));
        return nullptr;
    }
    if (!path.empty() && !loadModule(folder)) return nullptr;
    std::lock_guard lock(registry().mutex);
    auto& bundles = registry().bundles;
    const auto known = std::find_if(bundles.begin(), bundles.end(),
                                    [&](auto& bundle) { return bundle->path == folder; });
    return known != bundles.end() ? *known : bundles.emplace_back(bundleAt(folder));
}

bool registerClass(const std::string& name, ClassFactory factory) {
    std::lock_guard lock(registry().mutex);
    registry().classes[name] = std::move(factory);
    return true;
}

Ref<Object> makeRegistered(const std::string& name, std::uint32_t port) {
    std::unique_lock lock(registry().mutex);
    const auto found = registry().classes.find(name);
    if (found == registry().classes.end()) return nullptr;
    // A copy, called without the lock: the factory may use the registry itself, and another thread
    // may replace the entry meanwhile.
    const auto factory = found->second;
    lock.unlock();
    return factory(port);
}

}  // namespace platform
