/// Factories of pipelines, functions and libraries. The shader factory does the work; the device
/// counts what is used and remembers pipelines with a label, for traces that start late.
#include <array>
#include <cstring>

#include "driver/compiler/archive_next.h"
#include "driver/compiler/binary_archive.h"
#include "driver/compiler/compiler_next.h"
#include "driver/compiler/shader_factory.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/dynamic_library.h"

using Zarn::keepIn;
using Zarn::TelemetryFeature;

namespace {

/// For callers who do not want the reflection.
template <class Handler>
auto withoutReflection(Handler handler) {
    // The wrapper is itself a handler that is not empty, even around an empty one. storingFirst
    // will therefore call it, and the check for an empty handler has to be made in here.
    return [handler = std::move(handler)](const auto& pipeline, const auto&, const auto& error) {
        if (handler) handler(pipeline, error);
    };
}

}  // namespace

/// For a pipeline that is made in the background. Without a handler, nobody wants more of it than
/// its programs.
template <class Handler>
auto ZarnFenworFamilyDevice::storingFirst(Handler handler) {
    // The captured reference keeps the device alive until the background work has called back,
    // even if the application has dropped the device by then.
    return [device = Ref<ZarnFenworFamilyDevice>(this), handler = std::move(handler)](
               const auto& pipeline, const auto& reflection, const auto& error) {
        // Comes before the handler, so the pipeline is already remembered when the application
        // first sees it. After a failure the pipeline is null, which _storePipelineState ignores.
        device->_storePipelineState(pipeline.get());
        if (handler) handler(pipeline, reflection, error);
    };
}

// ---- Compute pipelines

Ref<_TLQComputePipelineState> ZarnFenworFamilyDevice::newComputePipelineStateWithDescriptor(
    TLQComputePipelineDescriptor* descriptor, Ref<TLQError>* error) {
    // The short form asks for no options and no reflection; the longer overload does the work and
    // stores the pipeline.
    return newComputePipelineStateWithDescriptor(descriptor, 0, nullptr, error);
}

Ref<_TLQComputePipelineState> ZarnFenworFamilyDevice::newComputePipelineStateWithDescriptor(
    TLQComputePipelineDescriptor* descriptor, std::uint64_t options,
    Ref<TLQComputePipelineReflection>* reflection, Ref<TLQError>* error) {
    Ref<_TLQComputePipelineState> result;
    // With false the factory finishes before it returns, and keepIn has then filled the local
    // result that the next lines use. A background call would write to it after this function had
    // ended.
    _impl->shaderFactory->createComputePipeline(descriptor, options, false,
                                                keepIn(&result, reflection, error));
    _storePipelineState(result.get());
    return result;
}

void ZarnFenworFamilyDevice::newComputePipelineStateWithDescriptor(
    TLQComputePipelineDescriptor* descriptor, TLQComputePipelineHandler handler) {
    // Goes on to the overload with reflection, so that both forms pass through storingFirst in one
    // place.
    newComputePipelineStateWithDescriptor(descriptor, 0, withoutReflection(std::move(handler)));
}

void ZarnFenworFamilyDevice::newComputePipelineStateWithDescriptor(
    TLQComputePipelineDescriptor* descriptor, std::uint64_t options,
    TLQReflectedComputePipelineHandler handler) {
    // True lets the factory finish later. Storing therefore can't follow the call as in the
    // synchronous overload and moves into the handler.
    _impl->shaderFactory->createComputePipeline(descriptor, options, true,
                                                storingFirst(std::move(handler)));
}

// ---- Render pipelines

namespace {

void countPipeline(ZarnATelemetry& telemetry, const TLQRenderPipelineSettings* descriptor) {
    // A null descriptor is let through here and just not counted. A count of 1 is ordinary
    // drawing, so the feature counts as used from 2 on.
    if (descriptor && descriptor->maxVertexAmplificationCount > 1) {
        telemetry.use(TelemetryFeature::VertexAmplification);
    }
}

}  // namespace

// One body for render and mesh descriptors: countPipeline takes the settings that both share, and
// the type of the descriptor selects the matching createRenderPipeline. The count is made before
// the factory runs, so a pipeline that fails to build is counted as well.
template <class Descriptor>
Ref<_TLQRenderPipelineState> ZarnFenworFamilyDevice::newShadingPipeline(
    Descriptor* descriptor, std::uint64_t options, Ref<TLQRenderPipelineReflection>* reflection,
    Ref<TLQError>* error) {
    countPipeline(_telemetry, descriptor);
    Ref<_TLQRenderPipelineState> result;
    // Works synchronously, as for compute pipelines: result must be filled when the call returns,
    // because it is stored and returned right after.
    _impl->shaderFactory->createRenderPipeline(descriptor, options, false,
                                               keepIn(&result, reflection, error));
    _storePipelineState(result.get());
    return result;
}

template <class Descriptor>
void ZarnFenworFamilyDevice::newShadingPipeline(Descriptor* descriptor, std::uint64_t options,
                                                TLQReflectedRenderPipelineHandler handler) {
    // Counted on the caller's thread at the time of the request, not when the pipeline is
    // finished.
    countPipeline(_telemetry, descriptor);
    _impl->shaderFactory->createRenderPipeline(descriptor, options, true,
                                               storingFirst(std::move(handler)));
}

Ref<_TLQRenderPipelineState> ZarnFenworFamilyDevice::newRenderPipelineStateWithDescriptor(
    TLQRenderPipelineDescriptor* descriptor, Ref<TLQError>* error) {
    // The null reflection also selects the synchronous template, the one that takes four
    // arguments.
    return newShadingPipeline(descriptor, 0, nullptr, error);
}

Ref<_TLQRenderPipelineState> ZarnFenworFamilyDevice::newRenderPipelineStateWithDescriptor(
    TLQRenderPipelineDescriptor* descriptor, std::uint64_t options,
    Ref<TLQRenderPipelineReflection>* reflection, Ref<TLQError>* error) {
    return newShadingPipeline(descriptor, options, reflection, error);
}

void ZarnFenworFamilyDevice::newRenderPipelineStateWithDescriptor(
    TLQRenderPipelineDescriptor* descriptor, TLQRenderPipelineHandler handler) {
    // Even when the application passes no handler, the factory gets one, so a labelled pipeline is
    // still stored.
    newShadingPipeline(descriptor, 0, withoutReflection(std::move(handler)));
}

void ZarnFenworFamilyDevice::newRenderPipelineStateWithDescriptor(
    TLQRenderPipelineDescriptor* descriptor, std::uint64_t options,
    TLQReflectedRenderPipelineHandler handler) {
    // The handler may be empty; storingFirst checks that before it calls it.
    newShadingPipeline(descriptor, options, std::move(handler));
}

Ref<_TLQRenderPipelineState> ZarnFenworFamilyDevice::newRenderPipelineStateWithMeshDescriptor(
    TLQMeshRenderPipelineDescriptor* descriptor, Ref<TLQError>* error) {
    // Mesh pipelines differ from here on by nothing but the type of their descriptor, which the
    // template carries on to the factory.
    return newShadingPipeline(descriptor, 0, nullptr, error);
}

Ref<_TLQRenderPipelineState> ZarnFenworFamilyDevice::newRenderPipelineStateWithMeshDescriptor(
    TLQMeshRenderPipelineDescriptor* descriptor, std::uint64_t options,
    Ref<TLQRenderPipelineReflection>* reflection, Ref<TLQError>* error) {
    return newShadingPipeline(descriptor, options, reflection, error);
}

void ZarnFenworFamilyDevice::newRenderPipelineStateWithMeshDescriptor(
    TLQMeshRenderPipelineDescriptor* descriptor, TLQRenderPipelineHandler handler) {
    // Handled as for render descriptors: the wrapper drops the reflection that the factory
    // reports.
    newShadingPipeline(descriptor, 0, withoutReflection(std::move(handler)));
}

void ZarnFenworFamilyDevice::newRenderPipelineStateWithMeshDescriptor(
    TLQMeshRenderPipelineDescriptor* descriptor, std::uint64_t options,
    TLQReflectedRenderPipelineHandler handler) {
    newShadingPipeline(descriptor, options, std::move(handler));
}

// ---- Tile pipelines

Ref<_TLQRenderPipelineState> ZarnFenworFamilyDevice::newRenderPipelineStateWithTileDescriptor(
    TLQTileRenderPipelineDescriptor* descriptor, Ref<TLQError>* error) {
    return newRenderPipelineStateWithTileDescriptor(descriptor, 0, nullptr, error);
}

Ref<_TLQRenderPipelineState> ZarnFenworFamilyDevice::newRenderPipelineStateWithTileDescriptor(
    TLQTileRenderPipelineDescriptor* descriptor, std::uint64_t options,
    Ref<TLQRenderPipelineReflection>* reflection, Ref<TLQError>* error) {
    Ref<_TLQRenderPipelineState> result;
    // Tile pipelines have a factory method of their own and bypass newShadingPipeline, so they
    // don't take part in the count of vertex amplification.
    _impl->shaderFactory->createTileRenderPipeline(descriptor, options, false,
                                                   keepIn(&result, reflection, error));
    _storePipelineState(result.get());
    return result;
}

void ZarnFenworFamilyDevice::newRenderPipelineStateWithTileDescriptor(
    TLQTileRenderPipelineDescriptor* descriptor, TLQRenderPipelineHandler handler) {
    // The three arguments select the overload below, which adds the storing.
    newRenderPipelineStateWithTileDescriptor(descriptor, 0, withoutReflection(std::move(handler)));
}

void ZarnFenworFamilyDevice::newRenderPipelineStateWithTileDescriptor(
    TLQTileRenderPipelineDescriptor* descriptor, std::uint64_t options,
    TLQReflectedRenderPipelineHandler handler) {
    // Runs in the background like the other overloads with a handler, and the pipeline is stored
    // before that handler is called.
    _impl->shaderFactory->createTileRenderPipeline(descriptor, options, true,
                                                   storingFirst(std::move(handler)));
}

// ---- Pipelines with a label

void ZarnFenworFamilyDevice::_storePipelineState(_TLQPipelineState* pipeline) {
    // Bounds the list, since entries leave it only in emitPipelineLabels. Until such a sweep,
    // entries of dead pipelines take up room too, and once 32768 are reached further pipelines are
    // not remembered.
    constexpr std::size_t mostPipelines = 32768;
    // These tests need no lock, so the common case of a pipeline without a label costs no waiting.
    // A null pipeline is what a failed creation leaves.
    if (!_impl->host.internalInstall || !pipeline || pipeline->label().empty()) return;
    std::lock_guard lock(_pipelineStatesLock);
    // The entries are weak: being remembered here does not keep a pipeline alive.
    if (_pipelineStates.size() < mostPipelines) _pipelineStates.emplace_back(pipeline);
}

// Works in two steps. Under the lock it turns the weak entries into strong references and removes
// the dead ones; after that it emits the labels without the lock, so that pipelines can be stored
// meanwhile.
void ZarnFenworFamilyDevice::emitPipelineLabels() {
    std::vector<Ref<_TLQPipelineState>> living;
    {
        std::lock_guard lock(_pipelineStatesLock);
        std::erase_if(_pipelineStates, [&](const auto& entry) {
            // Locking the entry is both the test and the way to keep the pipeline. Asking first
            // and locking later would leave a gap in which it could die. If nothing comes back,
            // the empty reference is popped again and the entry is erased.
            living.push_back(entry.lock());
            if (living.back()) return false;
            living.pop_back();
            return true;
        });
    }
    // The strong references in living keep each pipeline in existence until its label is out, even
    // if the application releases it during the loop.
    for (const auto& pipeline : living) pipeline->emitLabel(true);
}

// ---- Functions that pipelines link

void ZarnFenworFamilyDevice::compileVisibleFunction(_TLQFunction* function,
                                                    TLQFunctionDescriptor* descriptor,
                                                    Ref<TLQError>* error) {
    // The synchronous form: the caller's error is written through keepIn before the call returns.
    _impl->shaderFactory->createDynamicLibraryForFunction(descriptor, function, false,
                                                          keepIn(error));
}

void ZarnFenworFamilyDevice::compileVisibleFunction(_TLQFunction* function,
                                                    TLQFunctionDescriptor* descriptor,
                                                    std::function<void(Ref<TLQError>)> handler) {
    const bool async = bool(handler);  // asked here: among the arguments it may be moved away first
    // An empty handler makes the compilation synchronous, and its outcome is then reported to
    // nobody.
    _impl->shaderFactory->createDynamicLibraryForFunction(descriptor, function, async,
                                                          std::move(handler));
}

void ZarnFenworFamilyDevice::compileVisibleFunction(_TLQFunction* function,
                                                    TLQFunctionDescriptor* descriptor,
                                                    _TLQBinaryArchive* destinationBinaryArchive,
                                                    Ref<TLQError>* error) {
    // Here the result goes into the given archive, and the factory gets the error pointer itself
    // instead of a handler.
    _impl->shaderFactory->addVisibleFunctionToArchive(descriptor, function,
                                                      destinationBinaryArchive, error);
}

// ---- Dynamic libraries and archives

Ref<_TLQDynamicLibrary> ZarnFenworFamilyDevice::newDynamicLibrary(TLQLibrary* library,
                                                                  Ref<TLQError>* error) {
    // Without a compute descriptor; the overload below accepts null for it and passes it on.
    return newDynamicLibrary(library, nullptr, error);
}

Ref<_TLQDynamicLibrary> ZarnFenworFamilyDevice::newDynamicLibrary(
    TLQLibrary* library, TLQComputePipelineDescriptor* computeDescriptor, Ref<TLQError>* error) {
    // Validation comes first and puts its reason in the error, so the factory sees only libraries
    // that passed.
    if (!validateDynamicLibrary(library, error)) return nullptr;
    return createDynamicLibrary(library, computeDescriptor, 0, error);
}

// Does no validation of its own. Its two callers in this group check the library or the descriptor
// beforehand, and a new caller has to do the same.
Ref<_TLQDynamicLibrary> ZarnFenworFamilyDevice::createDynamicLibrary(
    TLQLibrary* library, TLQComputePipelineDescriptor* computeDescriptor, std::uint64_t options,
    Ref<TLQError>* error) {
    Ref<_TLQDynamicLibrary> result;
    // Synchronous, so that keepIn has set result by the time it is returned. It stays null if the
    // factory delivers no library.
    _impl->shaderFactory->createDynamicLibrary(library, computeDescriptor, options, false,
                                               keepIn(&result, error));
    return result;
}

Ref<_TLQDynamicLibrary> ZarnFenworFamilyDevice::newDynamicLibraryWithDescriptor(
    TLQDynamicLibraryDescriptor* descriptor, Ref<TLQError>* error) {
    if (!validateDynamicLibraryDescriptor(descriptor, error)) return nullptr;
    // A library in the descriptor takes precedence, and the URL is then not looked at. Without
    // one, the URL goes through the overload that also validates it and loads the finished library
    // from there.
    if (descriptor->library) {
        return createDynamicLibrary(descriptor->library.get(), nullptr, descriptor->options, error);
    }
    return newDynamicLibraryWithURL(descriptor->url, descriptor->options, error);
}

Ref<_TLQDynamicLibrary> ZarnFenworFamilyDevice::newDynamicLibraryWithURL(const std::string& url,
                                                                         Ref<TLQError>* error) {
    return newDynamicLibraryWithURL(url, 0, error);
}

Ref<_TLQDynamicLibrary> ZarnFenworFamilyDevice::newDynamicLibraryWithURL(const std::string& url,
                                                                         std::uint64_t options,
                                                                         Ref<TLQError>* error) {
    // Clears what an earlier call may have left in the caller's error, so that after a success no
    // old error remains.
    keepIn(error)(nullptr);
    if (!validateDynamicLibraryURL(url, error)) return nullptr;
    auto library = platform::make<ZarnFenworFamilyDynamicLibrary>();
    // initWithURL reports its own reason in the error; the half-made library is released when null
    // is returned.
    return library->initWithURL(url, this, options, error) ? library : nullptr;
}

Ref<_TLQBinaryArchive> ZarnFenworFamilyDevice::newBinaryArchiveWithDescriptor(
    TLQBinaryArchiveDescriptor* descriptor, Ref<TLQError>* error) {
    keepIn(error)(nullptr);
    auto archive = platform::make<ZarnFenworFamilyBinaryArchive>();
    // The archive is handed out only after initWithDevice has accepted the descriptor. Otherwise
    // the error tells why and the new object is dropped.
    return archive->initWithDevice(this, descriptor, error) ? archive : nullptr;
}

Ref<_TLQ4Compiler> ZarnFenworFamilyDevice::newCompilerWithDescriptor(
    TLQ4CompilerDescriptor* descriptor, Ref<TLQError>* error) {
    if (error) *error = nullptr;
    auto compiler = platform::make<ZarnFenworFamilyCompiler>();
    // This initWithDevice takes no error, so a refusal shows in the null result alone, with the
    // error cleared above.
    return compiler->initWithDevice(this, descriptor) ? compiler : nullptr;
}

Ref<_TLQ4Archive> ZarnFenworFamilyDevice::newArchiveWithURL(const std::string& url,
                                                            Ref<TLQError>* error) {
    keepIn(error)(nullptr);
    auto archive = platform::make<ZarnFenworFamilyArchive_tlqnext>();
    // The order matters: the archive is loaded only once it has its device. Only the second step
    // can set the error, so a failure of the first returns null without one.
    return archive->initWithDevice(this) && archive->loadFromURL(url, error) ? archive : nullptr;
}

// ---- Libraries of the application

Ref<TLQLibrary> ZarnFenworFamilyDevice::newDefaultLibrary() {
    // Counted before the base class does the work, so a request that finds no library is counted
    // too.
    _telemetry.use(TelemetryFeature::OfflineCompile);
    return GantrelTellanDevice::newDefaultLibrary();
}

Ref<TLQLibrary> ZarnFenworFamilyDevice::newLibraryWithData(const Ref<platform::Data>& data,
                                                           Ref<TLQError>* error) {
    // Data counts as compiled beforehand, like the default library, and the base class does the
    // loading.
    _telemetry.use(TelemetryFeature::OfflineCompile);
    return GantrelTellanDevice::newLibraryWithData(data, error);
}

Ref<TLQLibrary> ZarnFenworFamilyDevice::newLibraryWithFile(const std::string& path,
                                                           Ref<TLQError>* error) {
    _telemetry.use(TelemetryFeature::SourceCompile);
    return GantrelTellanDevice::newLibraryWithFile(path, error);
}

Ref<TLQLibrary> ZarnFenworFamilyDevice::newLibraryWithSource(const std::string& source,
                                                             platform::Object* options,
                                                             Ref<TLQError>* error) {
    _telemetry.use(TelemetryFeature::SourceCompile);
    return GantrelTellanDevice::newLibraryWithSource(source, options, error);
}

void ZarnFenworFamilyDevice::newLibraryWithSource(
    const std::string& source, platform::Object* options,
    std::function<void(Ref<TLQLibrary>, Ref<TLQError>)> handler) {
    // Counted when the request is made, not when the handler runs. The base class takes over the
    // handler and calls it with the outcome.
    _telemetry.use(TelemetryFeature::SourceCompile);
    GantrelTellanDevice::newLibraryWithSource(source, options, std::move(handler));
}

void ZarnFenworFamilyDevice::deserializeCompileTimeStats(const Ref<platform::Data>& data,
                                                         platform::Dictionary& dictionary) {
    std::array<std::uint64_t, 4> times;
    // Four 64-bit times take 32 bytes. With no data or fewer bytes the dictionary stays as it is;
    // bytes beyond the 32 are ignored.
    if (!data || data->size() < sizeof times) return;
    // Copied instead of read in place, because the bytes need not be aligned for 64-bit numbers.
    std::memcpy(times.data(), data->bytes(), sizeof times);
    Zarn::addCompileTimes(dictionary, times);
}
