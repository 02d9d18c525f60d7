/// What a device answers about functions, libraries and pipelines when the driver does not.
#include <algorithm>
#include <filesystem>

#include "platform/gantrel/compiler.h"

// ---- Libraries

namespace {

// The default argument is evaluated where the call stands, so `method` is the name of the factory
// that called and not of this helper. Pass it only to report under another name.
void notAvailable(Ref<TLQError>* error, const char* method = __builtin_FUNCTION()) {
    constexpr char reason[] = "not available on this host, see TLQLibrary::describe";
    // Without a place for the error, the failure would go unnoticed, so it is reported instead. A
    // caller that gave one finds the reason there and decides for itself.
    if (!error) TLQReportFailure(0, method, reason);
    TLQSetError(error, TLQLibraryErrorDomain, 1, reason);
}

}  // namespace

// This factory has no error parameter, so the null pointer makes `notAvailable` report the
// failure.
Ref<TLQLibrary> GantrelTellanDevice::newDefaultLibrary() {
    notAvailable(nullptr);
    return nullptr;
}

Ref<TLQLibrary> GantrelTellanDevice::newLibraryWithData(const Ref<platform::Data>&,
                                                        Ref<TLQError>* error) {
    notAvailable(error);
    return nullptr;
}

Ref<TLQLibrary> GantrelTellanDevice::newLibraryWithFile(const std::string&, Ref<TLQError>* error) {
    notAvailable(error);
    return nullptr;
}

Ref<TLQLibrary> GantrelTellanDevice::newLibraryWithSource(const std::string&, platform::Object*,
                                                          Ref<TLQError>* error) {
    notAvailable(error);
    return nullptr;
}

// Nothing is compiled, so there is nothing to wait for: the handler runs on the calling thread,
// before this returns. It gets the same error that the form above would have stored. An empty
// handler is allowed, but then nobody sees the error.
void GantrelTellanDevice::newLibraryWithSource(
    const std::string&, platform::Object*,
    std::function<void(Ref<TLQLibrary>, Ref<TLQError>)> handler) {
    Ref<TLQError> error;
    notAvailable(&error);
    if (handler) handler(nullptr, error);
}

/// Here, because the device may have to compile the function.
Ref<_TLQFunction> TLQLibrary::newFunctionWithDescriptor(TLQFunctionDescriptor* descriptor,
                                                        _TLQBinaryArchive*,
                                                        Ref<TLQError>* error) const {
    // Cleared first, so that an error left from an earlier call is not taken for one of this call.
    if (error) *error = nullptr;
    auto function = descriptor ? newFunctionWithName(descriptor->name) : nullptr;
    // A missing descriptor ends here as well, with an empty name in the message. Everything below
    // may therefore use both `descriptor` and `function` without asking again.
    if (!function) {
        TLQSetError(error, TLQLibraryErrorDomain, 1,
                    "the library has no function \"" + (descriptor ? descriptor->name : "") + '"');
        return nullptr;
    }
    // Either a new name or constant values are enough to ask for a specialized function. It
    // replaces the general one before the type is read and the compiler is called, so that both
    // see the function that is handed out.
    if (!descriptor->specializedName.empty() || !descriptor->constantValues.empty()) {
        function = newSpecializedFunction(*function, *descriptor);
    }
    const auto type = function->functionType();
    const bool isCalled = type == TLQFunctionTypeVisible || type == TLQFunctionTypeIntersection;
    // Three conditions must hold: the library has a device, the function is of a kind that others
    // call, and the descriptor asks for a binary. In every other case the function is returned
    // without being compiled here.
    if (device() && isCalled && descriptor->options & TLQFunctionOptionCompileToBinary) {
        // Kept in a variable of its own, because the result depends on it even when the caller
        // passed no place for an error.
        Ref<TLQError> failure;
        device()->compileVisibleFunction(function.get(), descriptor, &failure);
        if (error) *error = failure;
        if (failure) return nullptr;
    }
    return function;
}

// Describes the library instead of generating code. The functions that may be called are summed up
// in one description, and each graph gets a copy of it under its own name. No graph is looked
// into, so each one counts every function of the descriptor, whether it calls it or not. Without
// graphs, the list handed to `describe` is empty.
Ref<TLQLibrary> GantrelTellanDevice::newLibraryWithStitchedDescriptor(
    TLQStitchedLibraryDescriptor* descriptor, _TLQBinaryArchive*, Ref<TLQError>* error) {
    if (error) *error = nullptr;
    if (!descriptor) {
        TLQSetError(error, TLQLibraryErrorDomain, 1, "stitched library descriptor is nil");
        return nullptr;
    }
    // A call needs the registers and the stack of whoever is called.
    platform::FunctionDescription stitched{.type = TLQFunctionTypeVisible};
    for (const auto& function : descriptor->functions) {
        // A missing entry fails the whole library; what was gathered before it is dropped. The
        // same holds for the graphs below.
        if (!function) {
            TLQSetError(error, TLQLibraryErrorDomain, 1, "function is nil");
            return nullptr;
        }
        const auto& called = function->description;
        // The hashes are kept in the order of the descriptor, so the same functions in another
        // order give another list.
        stitched.madeOf.push_back(function->bitCodeHash());
        // Registers are counted as the maximum, stack bytes as the sum. Two functions with 10
        // registers and 32 bytes, and with 24 registers and 16 bytes, give 24 registers and 48
        // bytes.
        stitched.registers = std::max(stitched.registers, called.registers);
        stitched.spillBytes += called.spillBytes;
    }
    std::vector<platform::FunctionDescription> functions;
    for (const auto& graph : descriptor->functionGraphs) {
        if (!graph) {
            TLQSetError(error, TLQLibraryErrorDomain, 1, "function graph is nil");
            return nullptr;
        }
        // Must come after the loop over the functions has ended, since it copies the totals. Only
        // the name differs between the copies.
        functions.push_back(stitched);
        functions.back().name = graph->functionName;
    }
    return TLQLibrary::describe(this, std::move(functions));
}

// Adds nothing of its own: the caller gets back the libraries that it wanted to insert, in their
// order. The function is not looked at and the error is not touched.
std::vector<Ref<_TLQDynamicLibrary>> GantrelTellanDevice::loadDynamicLibrariesForFunction(
    _TLQFunction*, const std::vector<Ref<_TLQDynamicLibrary>>& insertLibraries, Ref<TLQError>*) {
    return insertLibraries;
}

bool GantrelTellanDevice::validateDynamicLibraryDescriptor(TLQDynamicLibraryDescriptor* descriptor,
                                                           Ref<TLQError>* error) {
    if (!descriptor) {
        return TLQSetError(error, TLQLibraryErrorDomain, 1, "dynamic library descriptor is nil");
    }
    // A library in the descriptor is enough, and then the URL is not looked at. Only without one
    // must the URL lead to something that exists.
    return descriptor->library || validateDynamicLibraryURL(descriptor->url, error);
}

bool GantrelTellanDevice::validateDynamicLibrary(TLQLibrary* library, Ref<TLQError>* error) {
    return library || TLQSetError(error, TLQLibraryErrorDomain, 1, "library is nil");
}

bool GantrelTellanDevice::validateDynamicLibraryURL(const std::string& url, Ref<TLQError>* error) {
    // With an error code, `exists` does not throw. A path that cannot be examined, for example for
    // lack of permission, gives false and so counts as missing.
    std::error_code ignored;
    // The string is used as a path of the file system as it stands, and nothing is read from what
    // is there. The error code is 2 here, where a missing argument has 1.
    return std::filesystem::exists(url, ignored) ||
           TLQSetError(error, TLQLibraryErrorDomain, 2, "there is no file \"" + url + '"');
}

// ---- What only the driver can make

using Error = Ref<TLQError>*;

// In this section the descriptors are not looked at, and the error and reflection parameters have
// no names because nothing is written to them. `__func__` holds the bare name, so overloads of one
// method report alike.
Ref<_TLQComputePipelineState> GantrelTellanDevice::newComputePipelineStateWithDescriptor(
    TLQComputePipelineDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<_TLQComputePipelineState> GantrelTellanDevice::newComputePipelineStateWithDescriptor(
    TLQComputePipelineDescriptor*, std::uint64_t, Ref<TLQComputePipelineReflection>*, Error) {
    return notSupported(__func__);
}
// The forms with a handler have no result to return, so they report first and then call the
// handler with null for each thing it expects. This happens on the calling thread before they
// return, so the caller must not hold a lock that its handler takes.
void GantrelTellanDevice::newComputePipelineStateWithDescriptor(TLQComputePipelineDescriptor*,
                                                                TLQComputePipelineHandler handler) {
    notSupported(__func__);
    handler(nullptr, nullptr);
}
// The handler for reflected pipelines takes one argument more, which is null as well: there is no
// pipeline to reflect.
void GantrelTellanDevice::newComputePipelineStateWithDescriptor(
    TLQComputePipelineDescriptor*, std::uint64_t, TLQReflectedComputePipelineHandler handler) {
    notSupported(__func__);
    handler(nullptr, nullptr, nullptr);
}
Ref<_TLQRenderPipelineState> GantrelTellanDevice::newRenderPipelineStateWithDescriptor(
    TLQRenderPipelineDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<_TLQRenderPipelineState> GantrelTellanDevice::newRenderPipelineStateWithDescriptor(
    TLQRenderPipelineDescriptor*, std::uint64_t, Ref<TLQRenderPipelineReflection>*, Error) {
    return notSupported(__func__);
}
void GantrelTellanDevice::newRenderPipelineStateWithDescriptor(TLQRenderPipelineDescriptor*,
                                                               TLQRenderPipelineHandler handler) {
    notSupported(__func__);
    handler(nullptr, nullptr);
}
void GantrelTellanDevice::newRenderPipelineStateWithDescriptor(
    TLQRenderPipelineDescriptor*, std::uint64_t, TLQReflectedRenderPipelineHandler handler) {
    notSupported(__func__);
    handler(nullptr, nullptr, nullptr);
}
Ref<_TLQRenderPipelineState> GantrelTellanDevice::newRenderPipelineStateWithMeshDescriptor(
    TLQMeshRenderPipelineDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<_TLQRenderPipelineState> GantrelTellanDevice::newRenderPipelineStateWithMeshDescriptor(
    TLQMeshRenderPipelineDescriptor*, std::uint64_t, Ref<TLQRenderPipelineReflection>*, Error) {
    return notSupported(__func__);
}
void GantrelTellanDevice::newRenderPipelineStateWithMeshDescriptor(
    TLQMeshRenderPipelineDescriptor*, TLQRenderPipelineHandler handler) {
    notSupported(__func__);
    handler(nullptr, nullptr);
}
void GantrelTellanDevice::newRenderPipelineStateWithMeshDescriptor(
    TLQMeshRenderPipelineDescriptor*, std::uint64_t, TLQReflectedRenderPipelineHandler handler) {
    notSupported(__func__);
    handler(nullptr, nullptr, nullptr);
}
Ref<_TLQRenderPipelineState> GantrelTellanDevice::newRenderPipelineStateWithTileDescriptor(
    TLQTileRenderPipelineDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<_TLQRenderPipelineState> GantrelTellanDevice::newRenderPipelineStateWithTileDescriptor(
    TLQTileRenderPipelineDescriptor*, std::uint64_t, Ref<TLQRenderPipelineReflection>*, Error) {
    return notSupported(__func__);
}
void GantrelTellanDevice::newRenderPipelineStateWithTileDescriptor(
    TLQTileRenderPipelineDescriptor*, TLQRenderPipelineHandler handler) {
    notSupported(__func__);
    handler(nullptr, nullptr);
}
void GantrelTellanDevice::newRenderPipelineStateWithTileDescriptor(
    TLQTileRenderPipelineDescriptor*, std::uint64_t, TLQReflectedRenderPipelineHandler handler) {
    notSupported(__func__);
    handler(nullptr, nullptr, nullptr);
}
void GantrelTellanDevice::compileVisibleFunction(_TLQFunction*, TLQFunctionDescriptor*, Error) {
    notSupported(__func__);
}
void GantrelTellanDevice::compileVisibleFunction(_TLQFunction*, TLQFunctionDescriptor*,
                                                 std::function<void(Ref<TLQError>)> handler) {
    notSupported(__func__);
    if (handler) handler(nullptr);
}
void GantrelTellanDevice::compileVisibleFunction(_TLQFunction*, TLQFunctionDescriptor*,
                                                 _TLQBinaryArchive*, Error) {
    notSupported(__func__);
}
Ref<_TLQDynamicLibrary> GantrelTellanDevice::newDynamicLibrary(TLQLibrary*, Error) {
    return notSupported(__func__);
}
Ref<_TLQDynamicLibrary> GantrelTellanDevice::newDynamicLibrary(TLQLibrary*,
                                                               TLQComputePipelineDescriptor*,
                                                               Error) {
    return notSupported(__func__);
}
Ref<_TLQDynamicLibrary> GantrelTellanDevice::newDynamicLibraryWithDescriptor(
    TLQDynamicLibraryDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<_TLQDynamicLibrary> GantrelTellanDevice::newDynamicLibraryWithURL(const std::string&, Error) {
    return notSupported(__func__);
}
Ref<_TLQDynamicLibrary> GantrelTellanDevice::newDynamicLibraryWithURL(const std::string&,
                                                                      std::uint64_t, Error) {
    return notSupported(__func__);
}
Ref<_TLQBinaryArchive> GantrelTellanDevice::newBinaryArchiveWithDescriptor(
    TLQBinaryArchiveDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<_TLQ4Compiler> GantrelTellanDevice::newCompilerWithDescriptor(TLQ4CompilerDescriptor*, Error) {
    return notSupported(__func__);
}
Ref<_TLQ4Archive> GantrelTellanDevice::newArchiveWithURL(const std::string&, Error) {
    return notSupported(__func__);
}
// The dictionary belongs to the caller and keeps what it had; nothing is added to it.
void GantrelTellanDevice::deserializeCompileTimeStats(const Ref<platform::Data>&,
                                                      platform::Dictionary&) {
    notSupported(__func__);
}

// ---- Pipelines

Ref<TLQ4PipelineDescriptor> _TLQRenderPipelineState::newRenderPipelineDescriptorForSpecialization()
    const {
    // Asked of the pipeline and not of the device, so the report is that of the pipeline's own
    // `notSupported`.
    return notSupported(__func__);
}
