/// Dynamic libraries: binaries whose functions and variables pipelines link to their programs. The
/// code of a library is placed in GPU memory once for all pipelines that use it at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "driver/programs/dynamic_loader.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

class Device;
class DynamicLibrary;

/// The library's sections in GPU memory, linked to themselves. Whoever holds it keeps them there.
class DynamicLibraryCode {
public:
    DynamicLibraryCode(std::shared_ptr<const DynamicLibrary> library, HeapSet& heaps);

    const std::shared_ptr<const DynamicLibrary> library;
    DynamicLoader::ModuleInfo moduleInfo() const;
    /// What must be resident while pipelines use it.
    void enumResources(const std::function<void(GantrelTellanResource*)>& visit) const;

private:
    std::array<HeapBuffer, std::size_t(SectionGroup::dataCommon) + 1> _memory;
    mutable std::mutex _lock;  ///< while a pipeline writes addresses into the sections
};

class DynamicLibrary : public std::enable_shared_from_this<DynamicLibrary> {
public:
    /// None when the image is not one of the compiler's, or contradicts itself.
    static std::shared_ptr<DynamicLibrary> make(Device& device, Ref<platform::Data> image,
                                                std::string name);

    const std::uint64_t uniqueIdentifier;
    const DynamicLoader::LinkInfo& linkInfo() const { return _linkInfo; }
    std::uint32_t programIdentifier() const { return _linkInfo.programIdentifier; }
    const std::string& name() const { return _linkInfo.name; }

    /// The code that all pipelines share; placed when the first one asks.
    std::shared_ptr<const DynamicLibraryCode> allocateCodeHeap();

private:
    friend class DynamicLibraryCode;
    DynamicLibrary(Device& device, Ref<platform::Data> image);

    Device& _device;
    const Ref<platform::Data> _image;
    CorvicDeserializedReply _reply;
    DynamicLoader::LinkInfo _linkInfo;
    std::mutex _lock;
    std::weak_ptr<const DynamicLibraryCode> _code;
};

}  // namespace Zarn
