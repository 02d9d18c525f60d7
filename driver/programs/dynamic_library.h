/// Dynamic libraries: binaries whose functions and variables pipelines link to their programs. The
/// API object keeps the compiler's image; pipelines ask it for code in GPU memory.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "driver/compiler/compiler_reply.h"
#include "driver/programs/dynamic_loader.h"
#include "driver/programs/link_info.h"
#include "platform/runtime/mutex.h"
#include "platform/tellan/tlq_function.h"

class ZarnFenworFamilyDevice;

namespace Zarn {

class Device;
class DynamicLibrary;

/// The library's sections in GPU memory, linked to themselves. They stay while anybody holds this.
class DynamicLibraryCode {
public:
    explicit DynamicLibraryCode(std::shared_ptr<const DynamicLibrary> library);

    const std::shared_ptr<const DynamicLibrary> library;
    /// For the loader.
    DynamicLoader::ModuleInfo moduleInfo() const;
    /// What must be resident while a pipeline uses it.
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) const;
    /// What tools show: the code as it runs, in the compiler's image if the library keeps that.
    Ref<platform::Data> binary() const;

private:
    std::array<HeapBuffer, std::size_t(SectionGroup::dataCommon) + 1> _sections;
};

class DynamicLibrary : public std::enable_shared_from_this<DynamicLibrary> {
public:
    /// None when the image is not one of the compiler's, or contradicts itself.
    static std::shared_ptr<DynamicLibrary> make(Device& device, Ref<platform::Data> image,
                                                std::string name);
    /// For code without an image around it: it exports nothing.
    static std::shared_ptr<DynamicLibrary> makeOfCode(Device& device, Ref<platform::Data> code,
                                                      std::string name,
                                                      std::uint32_t programIdentifier);

    /// The library's code for one pipeline. Pipelines share it, unless it has to hold something of
    /// theirs: addresses of other binaries, or what `relocations` bind. So a pipeline asks once,
    /// and takes the addresses of functions from what it got. `isAlone`: nobody shares it.
    std::shared_ptr<const DynamicLibraryCode> allocateCodeHeap(
        const TLQRelocations& relocations = {}, bool isAlone = false);
    /// With addresses of other binaries, which may be the same in the next pipeline.
    DynamicLoader::LastLinked<DynamicLibraryCode> lastLinked;

    const std::uint64_t uniqueIdentifier;
    const DynamicLoader::LinkInfo& linkInfo() const { return _linkInfo; }
    const std::string& name() const { return _linkInfo.name; }

private:
    friend class DynamicLibraryCode;
    DynamicLibrary(Device& device, Ref<platform::Data> image);
    std::shared_ptr<const DynamicLibraryCode> place() const;
    const CorvicDeserializedReply::Section& section(SectionGroup group) const {
        return _code && group == SectionGroup::text ? _code : _reply.section(group);
    }

    Device& _device;
    const Ref<platform::Data> _image;
    const bool _showsImage;  ///< to tools
    CorvicDeserializedReply _reply;
    CorvicDeserializedReply::Section _code;  ///< instead of those of an image
    DynamicLoader::LinkInfo _linkInfo;

    platform::Mutex _lock;
    std::weak_ptr<const DynamicLibraryCode> _sharedCode;
};

}  // namespace Zarn

/// What applications get. Each initializer is false, and says why, when the library is none.
class ZarnFenworFamilyDynamicLibrary final : public _TLQDynamicLibrary {
public:
    bool initWithLibrary(TLQLibrary* library, Ref<platform::Data> binaryData,
                         ZarnFenworFamilyDevice* device, Ref<TLQError>* error = nullptr);
    bool initWithURL(const std::string& url, ZarnFenworFamilyDevice* device,
                     std::uint64_t options = 0, Ref<TLQError>* error = nullptr);
    /// For a library of one function.
    bool initWithBinaryData(Ref<platform::Data> binaryData, const std::string& name,
                            ZarnFenworFamilyDevice* device, Ref<TLQError>* error = nullptr);

    std::uint64_t binaryUniqueId() const override { return _impl->uniqueIdentifier; }

    Zarn::DynamicLibrary& impl() const { return *_impl; }

private:
    std::shared_ptr<Zarn::DynamicLibrary> _impl;
};
