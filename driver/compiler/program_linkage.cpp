/*
 * Gathers what a pipeline stage is to be linked with, has the dynamic loader link the program and
 * its libraries, and makes handles to the functions in the result. Data goes from
 * `ProgramLinkage::make` through `LinkedCode::load` to `FunctionHandles`. All of them rely on one
 * order: entry i of the linkage's libraries belongs to entry i of the linked code's. Trouble while
 * gathering is only noted in `refusal`, which `load` later turns into its error. Earlier links are
 * offered for reuse only where the application binds nothing to the symbols and the linkage is not
 * a copy for tools.
 */
#include "driver/compiler/program_linkage.h"

#include <algorithm>

#include "driver/compiler/framebuffer_access.h"
#include "driver/compiler/specializable_state.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/fragment_variant.h"

namespace Zarn {
namespace {

/// The same values in objects of their own.
TLQRelocations copyOf(const TLQRelocations& relocations) {
    TLQRelocations copies;
    // Relocations of any kind but these two are left out of the result.
    for (const auto& relocation : relocations) {
        if (const auto buffer = platform::cast<TLQBufferRelocation>(relocation)) {
            const auto copy = platform::make<TLQBufferRelocation>();
            copy->symbolName = buffer->symbolName;
            copy->buffer = buffer->buffer;
            copy->offset = buffer->offset;
            copies.push_back(copy);
        } else if (const auto constant = platform::cast<TLQConstantRelocation>(relocation)) {
            const auto copy = platform::make<TLQConstantRelocation>();
            copy->symbolName = constant->symbolName;
            copy->data = constant->data;
            copies.push_back(copy);
        }
    }
    return copies;
}

/// What the function was compiled to, in the memory of the device: the one that has compiled it
/// last may be another. None when nobody has.
Ref<ZarnFenworFamilyDynamicLibrary> libraryOf(const Ref<_TLQFunction>& function,
                                              ZarnFenworFamilyDevice& device) {
    // A null function gives null here, so that the caller can refuse it with a message instead of
    // reading through it.
    if (!function) return nullptr;
    const auto latest = platform::cast<ZarnFenworFamilyDynamicLibrary>(function->vendorPrivate());
    // Covers two cases: null when there is no compiled library, and the library itself when it
    // already belongs to this device.
    if (!latest || latest->device() == &device) return latest;
    // For another device the library is built anew from the same binary, under the function's
    // name. The function's own library stays as it is.
    const auto library = platform::make<ZarnFenworFamilyDynamicLibrary>();
    const bool isReady =
        library->initWithBinaryData(latest->binaryData(), function->name(), &device);
    return isReady ? library : nullptr;
}

}  // namespace

ProgramLinkage ProgramLinkage::make(ZarnFenworFamilyDevice& device,
                                    const std::vector<Ref<_TLQDynamicLibrary>>& libraries,
                                    const TLQPipelineStage& stage,
                                    const TLQRelocations& relocations) {
    // The depth is clamped before it is narrowed to 32 bits: 4294967297 becomes 4294967295, where
    // a bare cast would make it 1.
    ProgramLinkage linkage{
        .relocations = copyOf(relocations),
        .maxCallStackDepth = std::uint32_t(std::min<std::uint64_t>(stage.maxCallStackDepth, ~0u))};
    for (const auto& library : libraries) {
        auto ours = platform::cast<ZarnFenworFamilyDynamicLibrary>(library);
        if (!ours) {
            // The libraries before this one stay in the list, but the linkage is of no use any
            // more: `load` looks at `refusal` first.
            linkage.refusal = "The library \"" + library->installName + "\" has no code";
            return linkage;
        }
        linkage.libraries.push_back({std::move(ours), copyOf(library->relocations)});
    }
    if (const auto& linked = stage.linkedFunctions) {
        linkage.functions = linked->functions;
        linkage.hasPrivateFunctions = !linked->privateFunctions.empty();
        // The result can be ignored, because a failure has also set `refusal`, and `load` reports
        // that.
        linkage.addBinaryFunctions(device, linked->binaryFunctions);
    }
    return linkage;
}

bool ProgramLinkage::addBinaryFunctions(ZarnFenworFamilyDevice& device,
                                        const std::vector<Ref<_TLQFunction>>& binaryFunctions) {
    for (const auto& function : binaryFunctions) {
        const auto library = libraryOf(function, device);
        if (!library) {
            // The function itself may be what is missing, so its name is only asked for when there
            // is one.
            refusal = "The binary function \"" + (function ? function->name() : "nil") +
                      "\" was never compiled";
            return false;
        }
        // The third member marks a library of one function. `load` does not flag such a library as
        // preloaded, and `FunctionHandles` makes a handle for it.
        libraries.push_back({library, copyOf(function->relocations), function});
    }
    return true;
}

bool ProgramLinkage::chooseTargets(const FragmentProgramVariant& program,
                                   const SpecializableRenderPipelineState& targets,
                                   std::string& error) {
    // With no open targets `framebuffer` stays null, and `load` then adds no framebuffer modules.
    if (!program.hasOpenTargets()) return true;
    // The defaults are filled into a copy, since the caller's targets may have to stay open.
    auto known = targets;
    known.unspecializedToDefault();
    framebuffer = FramebufferLinkage::make(program, known, error);
    return framebuffer != nullptr;
}

// A refusal counts as well: the program must go through `load` for the error to come out, even if
// nothing else asks for linking. A call stack depth alone does not make linking necessary.
bool ProgramLinkage::isNeededBy(const UserProgramVariant& program) const {
    return !libraries.empty() || !functions.empty() || hasPrivateFunctions || framebuffer ||
           !relocations.empty() || !refusal.empty() ||
           !program.linkInfo().externalReferences.empty();
}

namespace {

using DynamicLoader::ModuleInfo;

/// Lets a module run what `find` answers, which others run too. When that knows no more, it runs
/// what `make` makes.
template <class Code, class Find, class Make>
auto placing(Code& code, bool isShared, Find find, Make make) {
    // `tried` lives in the closure and is handed on by reference, so a repeated call can go on
    // after the candidates it has seen. `code` is the caller's own variable: it must stay where it
    // is for as long as the loader may call this.
    return [=, &code, tried = std::size_t(0)](ModuleInfo& module) mutable {
        code = isShared ? find(tried) : nullptr;
        // Set before `make` fills `code`, or new code would count as shared too.
        module.isShared = code != nullptr;
        if (!code) code = make();
        // Taken anew at each call, because another candidate lies at other addresses.
        module.sections = code->moduleInfo().sections;
    };
}

/// The program as it is, or as it was linked before, if linking may make the same of it; else none.
LinkedCode::Program findLinked(const LinkedCode::Program& program,
                               const DynamicLoader::RuntimeState& state, std::size_t& tried) {
    // The program itself is the cheapest answer, but only if its code holds no addresses of other
    // modules and it was built for this very state.
    if (!program->linkInfo().holdsForeignAddresses() && program->isLinkedFor(state)) return program;
    // Goes through the earlier links from where `tried` stands, passing over those for another
    // state. Null means that the list is used up, and `placing` then makes a copy.
    auto linked = program->lastLinked().next(tried);
    while (linked && !linked->isLinkedFor(state)) linked = program->lastLinked().next(tried);
    return linked;
}

/// For the next link, which may come out the same.
void keepLast(const LinkedCode::Program& program, const ProgramLinkage& linkage,
              const LinkedCode::Program& linked, const LinkedCode& code) {
    // The program itself needs no entry, since `findLinked` looks at it first. A copy with the
    // application's bindings is left out, because they would reach other pipelines through it.
    if (linked != program && linkage.isShared(linkage.relocations)) {
        program->lastLinked().add(linked);
    }
    for (std::size_t i = 0; i < linkage.libraries.size(); ++i) {
        const auto& [library, relocations, function] = linkage.libraries[i];
        // Each library is judged by its own bindings, so one with bindings does not keep the
        // others from being remembered.
        if (linkage.isShared(relocations)) library->impl().lastLinked.add(code.libraries[i]);
    }
}

}  // namespace

LinkedCode::Program LinkedCode::load(const Program& program, const ProgramLinkage& linkage,
                                     const Copy& copy, std::string& error) {
    // Checked before any member is written, so a refused linkage leaves this object as it was.
    if (!linkage.refusal.empty()) {
        error = linkage.refusal;
        return nullptr;
    }
    state = program->runtimeState(linkage.maxCallStackDepth);
    Program linked;
    // The program is module 0, followed by the libraries in the order of the linkage and then by
    // the framebuffer's.
    std::vector<ModuleInfo> modules{{.linkInfo = &program->linkInfo()}};
    modules[0].place = placing(
        linked, linkage.isShared(linkage.relocations),
        [&](std::size_t& tried) { return findLinked(program, state, tried); },
        [&] {
            // Runs only when the loader asks for a place and no earlier link fits, so the copy is
            // made for `state` as it is at that moment.
            auto own = copy(state);
            // Changes only the new copy. With relocations present `isShared` is false, so code
            // that others run does not get here.
            DynamicLoader::applySPIRelocations(own->moduleInfo(), linkage.relocations);
            return own;
        });
    // Sized before the loop, because each closure below keeps a reference to its element. Growing
    // the vector afterwards would leave those references dangling.
    libraries.resize(linkage.libraries.size());
    for (std::size_t i = 0; i < libraries.size(); ++i) {
        const auto& wanted = linkage.libraries[i];
        auto& library = wanted.library->impl();
        // Libraries that were loaded for the stage count as preloaded, those of a single binary
        // function do not.
        modules.push_back({.linkInfo = &library.linkInfo(), .isPreloaded = !wanted.function});
        modules.back().place = placing(
            libraries[i], linkage.isShared(wanted.relocations),
            [&library](std::size_t& tried) { return library.lastLinked.next(tried); },
            [&] { return library.allocateCodeHeap(wanted.relocations, linkage.isCopy); });
    }
    // A copy for this link: the framebuffer may change it, and the loader reads it through a
    // pointer, so it has to last until `load` returns.
    auto builtinState = program->builtinState();
    if (linkage.framebuffer) {
        if (!linkage.framebuffer->place(framebufferLibraries, builtinState, error)) return nullptr;
        // These modules come with their sections already placed, so they get no `place` function
        // here.
        for (const auto& code : framebufferLibraries) modules.push_back(code->moduleInfo());
        state.requiresBuiltinState = true;
    }
    const DynamicLoader::LinkOptions options{
        .programTLSBytes = program->threadDataBytes,
        .forIndirectCommandBuffers = program->runsFromIndirectCommandBuffers,
        .builtinState = &builtinState,
        .filter = &used};
    if (!DynamicLoader::load(program->device, modules, state, options, &error)) return nullptr;
    // Only after success, so that code from a failed link is not offered to the next one.
    keepLast(program, linkage, linked, *this);
    auto& telemetry = program->device.runtimeDevice.telemetry();
    if (state.usesDPG) telemetry.use(TelemetryFeature::MXU);
    if (state.rayIFBPayloadVariants != 0) {
        telemetry.use(TelemetryFeature::IntersectionFunctionBuffer);
    }
    // May be the very program that was passed in, an earlier copy or a new one. Callers must run
    // this one and not their original.
    return linked;
}

void LinkedCode::enumResources(const std::function<void(GantrelTellanResource&)>& visit) const {
    for (const auto* list : {&libraries, &framebufferLibraries}) {
        for (const auto& library : *list) library->enumResources(visit);
    }
    // Either table may be missing, and is then passed over.
    for (const auto* table : {state.got.get(), state.globalConstructors.get()}) {
        if (table) visit(*table->resource());
    }
}

// A table that does not exist is handed over as address 0.
IndirectPipelineWords LinkedCode::indirectWords() const {
    const auto addressOf = [](const std::shared_ptr<const HeapBuffer>& table) {
        return table ? table->gpuAddress() : 0;
    };
    return {{addressOf(state.got), addressOf(state.globalConstructors)}};
}

void LinkedCode::addBinaries(const UserProgramVariant& program, const std::string& stage,
                             TLQPipelineBinaries& binaries) const {
    const auto describe = [](Ref<platform::Data> binary, std::uint64_t uniqueIdentifier,
                             std::uint32_t identifier) {
        auto description = platform::make<_TLQPipelineStateBinary>();
        description->binary = std::move(binary);
        description->uniqueIdentifier = uniqueIdentifier;
        description->debugIdentifier = identifier;
        return description;
    };
    // The program's entry is replaced, while libraries are appended to theirs. The list of
    // libraries is created even when it stays empty.
    binaries[stage] = {describe(program.binary(), identifierOf(program), program.about.identifier)};
    auto& others = binaries[stage + "-dynamic-libraries"];
    for (const auto& code : libraries) {
        others.push_back(describe(code->binary(), code->library->uniqueIdentifier,
                                  code->library->linkInfo().programIdentifier));
    }
}

// Adds one entry for the program and one for each library. A stage "vertex" with two libraries
// gives three: one of type "vertex" and two of type "vertex-dylib-resource". Framebuffer libraries
// are not listed.
void LinkedCode::appendProgramAddressTables(const UserProgramVariant& program,
                                            const std::string& stage,
                                            TLQProgramAddressTables& tables) const {
    const auto add = [&](const BufferView& code, std::uint64_t identifier, std::string type) {
        const auto& table =
            tables.emplace_back(platform::make<_TLQProgramAddressTableMappedBinary>());
        table->mappedAddress = code.gpuAddress;
        table->mappedSize = code.size;
        table->binaryUniqueId = identifier;
        table->type = std::move(type);
    };
    add(program.code.text.view(), identifierOf(program), stage);
    for (const auto& library : libraries) {
        add(library->moduleInfo().sections[SectionGroup::text], library->library->uniqueIdentifier,
            stage + "-dylib-resource");
    }
}

// ---- Functions that are called through pointers

void EarlierFunctions::add(const std::shared_ptr<const UserProgramVariant>& program,
                           const ProgramLinkage& linkage, const LinkedCode& code) {
    const auto isFunction = [](const auto& library) { return bool(library.function); };
    // Private functions alone do not count here, and neither do plain libraries. Without this
    // exit, each derived pipeline would keep more old code resident for no table's sake.
    if (linkage.functions.empty() && std::ranges::none_of(linkage.libraries, isFunction)) return;
    const auto keep = [](auto& kept, const auto& piece) {
        // Compares pointers: code that several links share is kept once.
        if (std::ranges::find(kept, piece) == kept.end()) kept.push_back(piece);
    };
    keep(_programs, program);
    // All libraries of the link are kept, not just those of single functions.
    for (const auto& library : code.libraries) keep(_libraries, library);
}

void EarlierFunctions::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) const {
    for (const auto& program : _programs) program->enumResources(visit);
    for (const auto& library : _libraries) library->enumResources(visit);
}

FunctionHandles::FunctionHandles(const UserProgramVariant& program, const ProgramLinkage& linkage,
                                 const LinkedCode& code, const TLQHeld<GantrelTellanDevice>& device)
    : _functions(linkage.functions) {
    constexpr std::uint32_t intersectionHandle = 0, visibleHandle = 2;
    constexpr auto absent = ~std::uint64_t(0);
    const auto add = [&](const Ref<_TLQFunction>& function, std::uint64_t address) {
        // An address of all ones stands for a function without code here. It gets no handle, so
        // `find` answers null for it.
        if (address == absent) return;
        const bool isVisible = function->functionType() == TLQFunctionTypeVisible;
        auto handle = platform::make<ZarnFenworFamilyFunctionHandle>();
        handle->initWithHandleType(isVisible ? visibleHandle : intersectionHandle, function->name(),
                                   device, address);
        // Binary functions come second, so for a function that is in both lists the handle to its
        // separately compiled code wins.
        _handles.insert_or_assign(function, std::move(handle));  // it may have been added again
    };
    // If the program holds addresses of other modules, all functions inside it are bound to this
    // link, and `keep` must not replace their handles with earlier ones.
    if (program.linkInfo().holdsForeignAddresses()) _linkedAlone = linkage.functions;
    for (const auto& function : linkage.functions) {
        const auto type = function->functionType();
        // Other kinds of functions are not called through pointers, so they get no handle.
        if (type != TLQFunctionTypeVisible && type != TLQFunctionTypeIntersection) continue;
        add(function, program.visibleFunctions.getVisibleFunctionOffset(function->name()));
    }
    for (std::size_t i = 0; i < linkage.libraries.size(); ++i) {
        if (const auto& function = linkage.libraries[i].function) {
            const auto module = code.libraries[i]->moduleInfo();
            if (module.linkInfo->holdsForeignAddresses()) _linkedAlone.push_back(function);
            // The address is worked out from where this link has placed the library's text, so the
            // handle is right for this placement only.
            add(function, module.linkInfo->addressForSymbol(
                              function->name(), module.sections[SectionGroup::text].gpuAddress));
        }
    }
}

Ref<_TLQFunctionHandle> FunctionHandles::find(_TLQFunction* function) const {
    const auto found = _handles.find(function);
    return found == _handles.end() ? nullptr : found->second;
}

Ref<_TLQFunctionHandle> FunctionHandles::find(const std::string& name) const {
    for (const auto& function : _functions) {
        // The first function of that name decides: if it has no handle the answer is null, even if
        // another of the same name follows.
        if (function->name() == name) return find(function.get());
    }
    return nullptr;
}

// True for an empty list.
bool FunctionHandles::haveAll(const std::vector<Ref<_TLQFunction>>& functions) const {
    return std::ranges::all_of(functions,
                               [&](const auto& function) { return _handles.contains(function); });
}

void FunctionHandles::keep(const FunctionHandles& earlier,
                           const std::vector<Ref<_TLQFunction>>& added) {
    const auto isIn = [](const auto& list, const auto& function) {
        return std::ranges::find(list, function) != list.end();
    };
    for (const auto& [function, handle] : earlier._handles) {
        // Say the earlier pipeline has handles for A and B, and B is in `added`. A then gets the
        // earlier handle, which applications may already hold, and B keeps the one made here. A
        // function that this pipeline lacks is taken over as well.
        if (!isIn(added, function) && !isIn(_linkedAlone, function)) {
            _handles.insert_or_assign(function, handle);
        }
    }
}

ZarnFenworFamilyVisibleFunctionTable::HandleMap FunctionHandles::inPlaceOf(
    const FunctionHandles& original) const {
    ZarnFenworFamilyVisibleFunctionTable::HandleMap handles;
    for (const auto& [function, handle] : original._handles) {
        if (const auto ours = _handles.find(function); ours != _handles.end()) {
            // The key is the identifier of the original's handle, the value is the handle here.
            // Functions without a handle on this side are left out, so the map may be smaller than
            // the original's.
            handles.emplace(handle->identifier(), ours->second);
        }
    }
    return handles;
}

Ref<ZarnFenworFamilyVisibleFunctionTable> newVisibleFunctionTable(
    _TLQPipelineState& pipeline, std::shared_ptr<FunctionTableSet> tables,
    const TLQVisibleFunctionTableDescriptor* descriptor, std::uint64_t stage) {
    const auto type = functionTableType(stage);
    if (!type || !descriptor) return nullptr;
    // The cast is unchecked: the pipeline must come from a device of this family.
    auto* const device = static_cast<ZarnFenworFamilyDevice*>(pipeline.device());
    auto table = platform::make<ZarnFenworFamilyVisibleFunctionTable>();
    const bool isReady = table->initWithDevice(
        device, descriptor->functionCount, 0, device->impl()->host.suballocationDisabled,
        descriptor->resourceIndex, {&pipeline, std::move(tables)}, *type);
    return isReady ? table : nullptr;
}

Ref<GantrelTellanIntersectionFunctionTable> newIntersectionFunctionTable(
    const Ref<GantrelTellanVisibleFunctionTable>& functions) {
    auto table = platform::make<GantrelTellanIntersectionFunctionTable>();
    // Without functions the null check comes first, so a failed `newVisibleFunctionTable` can be
    // passed straight in.
    return functions && table->initWithVisibleFunctionTable(functions.get()) ? table : nullptr;
}

}  // namespace Zarn
