/*
 * Puts libraries into GPU memory and hands the placed code to pipelines. An image is parsed once
 * into a reply and its link information, and each placement takes its sections from there.
 * Pipelines share one placed copy where they can, found through a weak pointer under a lock. A
 * placed copy owns its library while the library holds the shared copy weakly, so the two form no
 * cycle. The runtime's initializers run the base class first and then make the library from the
 * binary data.
 */
#include "driver/programs/dynamic_library.h"

#include "driver/common/signpost.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/program_metadata.h"
#include "driver/programs/program_variant.h"

namespace Zarn {

// ---- Code

DynamicLibraryCode::DynamicLibraryCode(std::shared_ptr<const DynamicLibrary> owner)
    : library(std::move(owner)) {
    // Programs of any pipeline call it, so it lies where all of them reach it.
    auto& heaps = *library->_device.heaps;
    // The index is the number of the section group, and moduleInfo() and binary() count on that.
    for (std::size_t i = 0; i < _sections.size(); ++i) {
        const auto group = SectionGroup(i);
        _sections[i] =
            placeSection(group == SectionGroup::text ? heaps.indirectCode : heaps.indirectGeneric,
                         library->section(group));
    }
    // A relocation may need the address of any section, so this waits until the loop has placed
    // them all.
    library->linkInfo().applyInternalRelocations(moduleInfo().sections);
}

// The result borrows from this object and its library, so it must not outlive them.
DynamicLoader::ModuleInfo DynamicLibraryCode::moduleInfo() const {
    DynamicLoader::ModuleInfo module{&library->linkInfo(), {}};
    for (std::size_t i = 0; i < _sections.size(); ++i) {
        module.sections[SectionGroup(i)] = _sections[i].view();
    }
    return module;
}

void DynamicLibraryCode::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) const {
    for (const auto& section : _sections) {
        if (section) visit(*section.resource());
    }
}

// Code from makeOfCode() never had a reply deserialized, so none is handed on for it, even when
// tools may see images.
Ref<platform::Data> DynamicLibraryCode::binary() const {
    return shownCode(_sections[std::size_t(SectionGroup::text)],
                     library->_showsImage && !library->_code ? &library->_reply : nullptr);
}

// ---- Libraries

DynamicLibrary::DynamicLibrary(Device& device, Ref<platform::Data> image)
    : uniqueIdentifier(device.nextProgramIdentifier++),
      _device(device),
      _image(std::move(image)),
      _showsImage(device.shaderDebugInfoCaching) {}

std::shared_ptr<DynamicLibrary> DynamicLibrary::make(Device& device, Ref<platform::Data> image,
                                                     std::string name) {
    if (!image) return nullptr;
    // The constructor is private, which rules out make_shared. A shared pointer must own the
    // library from the start because place() calls shared_from_this().
    const std::shared_ptr<DynamicLibrary> library(new DynamicLibrary(device, std::move(image)));
    // The link information is read from the reply, so it comes second and is left out when
    // deserializing fails.
    const bool isWhole =
        library->_reply.deserialize(library->_image->span()) &&
        library->_linkInfo.initialize(library->_reply, device, std::move(name), true);
    return isWhole ? library : nullptr;
}

// Parses nothing: all of the data counts as the text section, which section() then prefers to that
// of the empty reply. The bytes are borrowed from `_image`, which keeps them alive as long as the
// library. `code` must not be null.
std::shared_ptr<DynamicLibrary> DynamicLibrary::makeOfCode(Device& device, Ref<platform::Data> code,
                                                           std::string name,
                                                           std::uint32_t programIdentifier) {
    const std::shared_ptr<DynamicLibrary> library(new DynamicLibrary(device, std::move(code)));
    library->_code.bytes = library->_image->span();
    library->_code.size = library->_image->size();
    library->_linkInfo.name = std::move(name);
    library->_linkInfo.programIdentifier = programIdentifier;
    return library;
}

std::shared_ptr<const DynamicLibraryCode> DynamicLibrary::allocateCodeHeap(
    const TLQRelocations& relocations, bool isAlone) {
    if (isAlone || _linkInfo.holdsForeignAddresses() || !relocations.empty()) {
        auto code = place();
        // Writing needs no lock here, as nobody else has this copy yet.
        DynamicLoader::applySPIRelocations(code->moduleInfo(), relocations);
        return code;
    }
    // The lock spans both the look and the placing, so two pipelines that ask at once get the same
    // copy.
    std::lock_guard lock(_lock);
    auto code = _sharedCode.lock();
    // The copy goes when its last user does, and the next request places a new one.
    if (!code) _sharedCode = code = place();
    return code;
}

std::shared_ptr<const DynamicLibraryCode> DynamicLibrary::place() const {
    auto code = std::make_shared<const DynamicLibraryCode>(shared_from_this());
    // The metadata is looked up only while the category is enabled, so placing costs nothing extra
    // otherwise.
    if (signpostsEnabled(SignpostCategory::ShaderTimeline)) {
        const auto load = _reply.metadata(SectionGroup::loadMetadata).table(0);
        const auto text = code->moduleInfo().sections[SectionGroup::text];
        SignpostEvent(SignpostCategory::ShaderTimeline, "FunctionCompiled", 7)
            .field("Name", name())
            .field("Type", load.string(LoadField::typeName))
            .field("ID", _linkInfo.programIdentifier)
            .field("UniqueID", std::uint32_t(uniqueIdentifier))
            .field("RequestHash", load.string(LoadField::requestHash))
            .field("Addr", text.gpuAddress)
            .field("Size", text.size)
            .emit();
    }
    return code;
}

}  // namespace Zarn

// ---- The runtime's side

namespace {

std::shared_ptr<Zarn::DynamicLibrary> makeLibrary(ZarnFenworFamilyDevice* device,
                                                  Ref<platform::Data> image,
                                                  const std::string& name, Ref<TLQError>* error) {
    // The name is copied rather than moved because the message below still needs it.
    auto library = Zarn::DynamicLibrary::make(*device->impl(), std::move(image), name);
    if (!library) {
        TLQSetError(error, TLQLibraryErrorDomain, 2, '"' + name + "\" is no dynamic library");
    }
    return library;
}

}  // namespace

bool ZarnFenworFamilyDynamicLibrary::initWithLibrary(TLQLibrary* library,
                                                     Ref<platform::Data> binaryData,
                                                     ZarnFenworFamilyDevice* device,
                                                     Ref<TLQError>* error) {
    if (!_TLQDynamicLibrary::initWithLibrary(library, binaryData, device, error)) return false;
    // The names are read after the base has been initialized. The label stands in when there is no
    // install name.
    _impl = makeLibrary(device, binaryData, installName.empty() ? label : installName, error);
    return _impl != nullptr;
}

bool ZarnFenworFamilyDynamicLibrary::initWithURL(const std::string& url,
                                                 ZarnFenworFamilyDevice* device,
                                                 std::uint64_t options, Ref<TLQError>* error) {
    if (!_TLQDynamicLibrary::initWithURL(url, device, options, error)) return false;
    // The data comes from the base here, so its initializer must have succeeded first.
    _impl =
        makeLibrary(device, this->binaryData(), installName.empty() ? label : installName, error);
    return _impl != nullptr;
}

bool ZarnFenworFamilyDynamicLibrary::initWithBinaryData(Ref<platform::Data> binaryData,
                                                        const std::string& name,
                                                        ZarnFenworFamilyDevice* device,
                                                        Ref<TLQError>* error) {
    // The base gets no library, and the name is the caller's own instead of an install name. The
    // data is moved only at its last use, below.
    if (!_TLQDynamicLibrary::initWithLibrary(nullptr, binaryData, device, error)) return false;
    _impl = makeLibrary(device, std::move(binaryData), name, error);
    return _impl != nullptr;
}
