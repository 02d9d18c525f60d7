/// Code that pipelines link: whole libraries, and functions that are compiled by themselves.
#include "driver/common/trace_event.h"
#include "driver/compiler/shader_factory.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/dynamic_library.h"

namespace Zarn {
namespace {

/// None if the reply has an image.
Ref<TLQError> errorOf(const TLQBinaryRequestReply& reply) {
    if (reply.error == TLQCompilerErrorNoError && reply.image) return nullptr;
    return compileError(reply.error ? reply.error : std::uint64_t{TLQCompilerErrorCompilation},
                        reply.message.empty() ? internalCompileError : reply.message);
}

Ref<platform::Object> instrumentationOf(const TLQBinaryRequestReply& reply) {
    if (!reply.debugInstrumentationData) return nullptr;
    auto instrumentation = platform::make<TLQDebugInstrumentationData>();
    instrumentation->data = reply.debugInstrumentationData;
    return instrumentation;
}

/// Telemetry tells of it, though its reports have no name for it.
constexpr auto madeDynamicLibrary = TelemetryFeature(43);

/// Kernel traces see when such a compile begins and when it ends.
enum class LibraryEvent : std::uint32_t { begins = 0x200, ends = 0x201 };
void trace(ZarnFenworFamilyDevice& device, LibraryEvent event, bool async) {
    traceDriverEvent(&device, std::uint32_t(event), device.globalTraceObjectID(), async);
}

}  // namespace

void UserCommonShaderFactory::createDynamicLibrary(TLQLibrary* library,
                                                   TLQComputePipelineDescriptor* computeDescriptor,
                                                   std::uint64_t options, bool async,
                                                   DynamicLibraryHandler handler,
                                                   const CompileClient& client) {
    const auto receive = [device = Ref<ZarnFenworFamilyDevice>(&_device),
                          library = Ref<TLQLibrary>(library), async,
                          handler = std::move(handler)](const TLQBinaryRequestReply& reply) {
        trace(*device, LibraryEvent::ends, async);
        if (const auto failure = errorOf(reply)) return handler(nullptr, failure);
        const auto result = platform::make<ZarnFenworFamilyDynamicLibrary>();
        if (!result->initWithLibrary(library.get(), reply.image, device.get())) {
            return handler(nullptr,
                           compileError(TLQCompilerErrorCompilation, internalCompileError));
        }
        device->telemetry().use(madeDynamicLibrary);
        result->debugInstrumentationData = instrumentationOf(reply);
        handler(result, nullptr);
    };
    const auto key =
        UserProgramKeyFactory::CreateDynamicLibraryKey(*_device.impl(), computeDescriptor);
    trace(_device, LibraryEvent::begins, async);
    _device.compiler()->compileLibraryRequest(
        {.sync = !async,
         .library = library,
         .options = options,
         .keyData = key.serialize(),
         .useYIRNTInterfaces = Compiler::shouldUseYIRNTInterfaces(client.isVersion4)},
        client.compilerTask.get(), receive);
}

// ---- Functions by themselves

void UserCommonShaderFactory::compileVisibleFunction(
    TLQFunctionDescriptor* descriptor, _TLQFunction* function, const CompileClient& client,
    bool async, std::function<void(const Ref<platform::Data>&, const Ref<TLQError>&)> done) {
    const auto request =
        TLQCompileFunctionRequestData::newVisibleRequestWithFunction(function, descriptor);
    request->sync = !async;
    request->useYIRNTInterfaces = Compiler::shouldUseYIRNTInterfaces(client.isVersion4);
    request->destinationBinaryArchive = client.destinationArchive;
    request->vendorPluginFunctionId = TLQIdentifier{};
    request->driverKeyData =
        UserProgramKeyFactory::CreateDynamicLibraryKey(*_device.impl(), nullptr).serialize();
    trace(_device, LibraryEvent::begins, async);
    _device.compiler()->compileFunctionRequest(
        request.get(), client.compilerTask.get(),
        [device = Ref<ZarnFenworFamilyDevice>(&_device), function = Ref<_TLQFunction>(function),
         async, done = std::move(done)](const TLQBinaryRequestReply& reply) {
            trace(*device, LibraryEvent::ends, async);
            if (auto instrumentation = instrumentationOf(reply)) {
                function->debugInstrumentationData = std::move(instrumentation);
            }
            done(reply.image, errorOf(reply));
        });
}

void UserCommonShaderFactory::createDynamicLibraryForFunction(
    TLQFunctionDescriptor* descriptor, _TLQFunction* function, bool async,
    std::function<void(Ref<TLQError>)> handler, const CompileClient& client) {
    compileVisibleFunction(
        descriptor, function, client, async,
        [=, this, function = Ref<_TLQFunction>(function)](const auto& image, auto error) {
            if (!error) {
                auto library = platform::make<ZarnFenworFamilyDynamicLibrary>();
                if (library->initWithBinaryData(image, function->name(), &_device, &error)) {
                    _device.telemetry().use(madeDynamicLibrary);
                    function->precompiledOutput = platform::Data::none();
                    function->setVendorPrivate(std::move(library));
                }
            }
            if (handler) handler(error);
        });
}

void UserCommonShaderFactory::addVisibleFunctionToArchive(TLQFunctionDescriptor* descriptor,
                                                          _TLQFunction* function,
                                                          _TLQBinaryArchive* archive,
                                                          Ref<TLQError>* error) {
    compileVisibleFunction(descriptor, function, {.destinationArchive = archive}, false,
                           [=](const auto&, const auto& failure) {
                               if (error) *error = failure;
                           });
}

}  // namespace Zarn
