/// Code that pipelines link: whole libraries, and functions that are compiled by themselves.
#include "driver/compiler/compile_trace.h"
#include "driver/compiler/shader_factory.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/dynamic_library.h"

namespace Zarn {
namespace {

/// None if the reply has an image.
Ref<TLQError> errorOf(const TLQBinaryRequestReply& reply) {
    // Success needs both the absence of an error code and an image; a reply that lacks either
    // becomes an error, so callers may use the image whenever this returns null.
    if (reply.error == TLQCompilerErrorNoError && reply.image) return nullptr;
    // A reply that brings no code but no image either is reported as a failed compilation; a
    // nonzero code is passed on as it came, with the compiler's message.
    return compileError(reply.error ? reply.error : std::uint64_t{TLQCompilerErrorCompilation},
                        reply.message);
}

Ref<platform::Object> instrumentationOf(const TLQBinaryRequestReply& reply) {
    // Null stands for "no data", so the result can be assigned without a check by the caller.
    if (!reply.debugInstrumentationData) return nullptr;
    auto instrumentation = platform::make<TLQDebugInstrumentationData>();
    instrumentation->data = reply.debugInstrumentationData;
    return instrumentation;
}

constexpr std::uint32_t libraryCompiles = 0x200;  // in kernel traces

}  // namespace

// Sends the library to the compiler and turns the reply into a driver library. `handler` gets
// either the library or an error, with null for the other, on each path through the reply.
void UserCommonShaderFactory::createDynamicLibrary(TLQLibrary* library,
                                                   TLQComputePipelineDescriptor* computeDescriptor,
                                                   std::uint64_t options, bool async,
                                                   DynamicLibraryHandler handler,
                                                   const CompileClient& client) {
    const CompileTrace trace{libraryCompiles, client.traceIdentifier(_device), nullptr};
    // The reply may come after this method has returned, so the callback holds its own reference
    // to the device and its own copy of the library instead of the caller's pointers.
    const auto receive = [device = Ref<ZarnFenworFamilyDevice>(&_device), library = library->copy(),
                          trace, handler = std::move(handler)](const TLQBinaryRequestReply& reply) {
        trace.ends();
        if (const auto failure = errorOf(reply)) return handler(nullptr, failure);
        const auto result = platform::make<ZarnFenworFamilyDynamicLibrary>();
        if (!result->initWithLibrary(library.get(), reply.image, device.get())) {
            return handler(nullptr, compileError(TLQCompilerErrorCompilation));
        }
        // Counted after initialization has succeeded, so failed compiles don't show up in
        // telemetry.
        device->telemetry().use(TelemetryFeature::DynamicLibraryCompile);
        result->debugInstrumentationData = instrumentationOf(reply);
        handler(result, nullptr);
    };
    const auto key =
        UserProgramKeyFactory::CreateDynamicLibraryKey(*_device.impl(), computeDescriptor);
    // Has to precede the request: a synchronous one is answered during the call below, and the
    // reply ends the trace.
    trace.begins(async);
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
    bool async, std::function<void(const TLQBinaryRequestReply&, const Ref<TLQError>&)> done) {
    // The request is shared by the sending code and the retry below, which changes it in place.
    // Whatever is set here therefore also holds for a second attempt.
    const auto request =
        TLQCompileFunctionRequestData::newVisibleRequestWithFunction(function, descriptor);
    request->sync = !async;
    request->useYIRNTInterfaces = Compiler::shouldUseYIRNTInterfaces(client.isVersion4);
    request->destinationBinaryArchive = client.destinationArchive;
    request->vendorPluginFunctionId = TLQIdentifier{};
    request->driverKeyData =
        UserProgramKeyFactory::CreateDynamicLibraryKey(*_device.impl(), nullptr).serialize();
    // Counts once, with the archives that the caller gave; a retry, which has none, isn't counted
    // again.
    _device.impl()->compiler->countArchives(*request);
    const CompileTrace trace{libraryCompiles, client.traceIdentifier(_device), function};
    trace.begins(async);
    // Last step of either attempt: closes the trace and gives `done` the reply together with its
    // error, which is null on success. Since the trace ends here and not in the check of the first
    // reply, it spans a retry too.
    const auto receive = [device = Ref<ZarnFenworFamilyDevice>(&_device), trace,
                          done = std::move(done)](const TLQBinaryRequestReply& reply) {
        trace.ends();
        done(reply, errorOf(reply));
    };
    const auto send = [request, service = Ref(_device.compiler()),
                       task = client.compilerTask](TLQCompiler::Handler handler) {
        service->compileFunctionRequest(request.get(), task.get(), std::move(handler));
    };
    // The first reply is checked before it's handed on. An image that doesn't deserialize, from a
    // request that had archives, leads to a second compile without them. That one goes straight to
    // `receive`, so there is at most one retry. A reply without an image doesn't count as damaged;
    // it is passed on and becomes an error there.
    send([=](const TLQBinaryRequestReply& reply) {
        const bool isDamaged =
            reply.image && !CorvicDeserializedReply().deserialize(reply.image->span());
        if (!isDamaged || request->binaryArchives.empty()) return receive(reply);
        request->binaryArchives.clear();  // one of them may be the reason
        send(receive);
    });
}

void UserCommonShaderFactory::createDynamicLibraryForFunction(
    TLQFunctionDescriptor* descriptor, _TLQFunction* function, bool async,
    std::function<void(Ref<TLQError>)> handler, const CompileClient& client) {
    // The callback owns a reference to the function because the compile may outlast the caller. It
    // takes `error` by value, since a reply that arrived without an error can still fail when its
    // library is initialized.
    compileVisibleFunction(
        descriptor, function, client, async,
        [=, this, function = Ref<_TLQFunction>(function)](const auto& reply, auto error) {
            // Other threads may compile the same function: what belongs together comes at once.
            _TLQFunction::DriverData made{.debugInstrumentationData = instrumentationOf(reply)};
            if (!error) {
                auto library = platform::make<ZarnFenworFamilyDynamicLibrary>();
                if (library->initWithBinaryData(reply.image, function->name(), &_device)) {
                    _device.telemetry().use(TelemetryFeature::DynamicLibraryCompile);
                    // Filled in together with the library. After a failure both keep their
                    // defaults, and the function receives just the instrumentation data.
                    made.precompiledOutput = platform::Data::none();
                    made.vendorPrivate = std::move(library);
                } else {
                    error = compileError(TLQCompilerErrorCompilation);
                }
            }
            // Done after failures as well, and before the handler runs, so a handler that looks at
            // the function already finds its new data.
            if (function) function->setDriverData(std::move(made));
            if (handler) handler(error);
        });
}

void UserCommonShaderFactory::addVisibleFunctionToArchive(TLQFunctionDescriptor* descriptor,
                                                          _TLQFunction* function,
                                                          _TLQBinaryArchive* archive,
                                                          Ref<TLQError>* error) {
    // Synchronous, which the callback relies on: it captures `function` and `error` as plain
    // pointers, and they have to stay valid until it has run.
    compileVisibleFunction(
        descriptor, function, {.destinationArchive = archive}, false,
        [=](const auto& reply, const auto& failure) {
            if (function) {
                // No library is built on this path. The archive travels in the request as its
                // destination, and the function keeps nothing but the instrumentation data.
                function->setDriverData({.debugInstrumentationData = instrumentationOf(reply)});
            }
            keepIn(error)(failure);
        });
}

}  // namespace Zarn
