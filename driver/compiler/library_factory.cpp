/// Code that pipelines link: whole libraries, and functions that are compiled by themselves.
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

}  // namespace

Ref<_TLQDynamicLibrary> UserCommonShaderFactory::createDynamicLibrary(
    TLQLibrary* library, TLQComputePipelineDescriptor* computeDescriptor, std::uint64_t options,
    Ref<TLQError>* error) {
    if (error) *error = nullptr;
    Ref<ZarnFenworFamilyDynamicLibrary> result;
    const auto receive = [&](const TLQBinaryRequestReply& reply) {
        auto failure = errorOf(reply);
        if (!failure) {
            result = platform::make<ZarnFenworFamilyDynamicLibrary>();
            if (!result->initWithLibrary(library, reply.image, &_device)) {
                failure = compileError(TLQCompilerErrorCompilation, internalCompileError);
                result = nullptr;
            }
        }
        if (error) *error = failure;
        if (result) result->debugInstrumentationData = instrumentationOf(reply);
    };
    const auto key =
        UserProgramKeyFactory::CreateDynamicLibraryKey(*_device.impl(), computeDescriptor);
    _device.compiler()->compileLibraryRequest(
        {.sync = true,
         .library = library,
         .options = options,
         .keyData = key.serialize(),
         .useYIRNTInterfaces = Compiler::shouldUseYIRNTInterfaces(false)},
        nullptr, receive);
    return result;
}

// ---- Functions by themselves

void UserCommonShaderFactory::compileVisibleFunction(
    TLQFunctionDescriptor* descriptor, _TLQFunction* function, _TLQBinaryArchive* archive,
    bool async, std::function<void(const Ref<platform::Data>&, const Ref<TLQError>&)> done) {
    const auto request =
        TLQCompileFunctionRequestData::newVisibleRequestWithFunction(function, descriptor);
    request->sync = !async;
    request->useYIRNTInterfaces = Compiler::shouldUseYIRNTInterfaces(false);
    request->destinationBinaryArchive = archive;
    request->vendorPluginFunctionId = TLQIdentifier{};
    request->driverKeyData =
        UserProgramKeyFactory::CreateDynamicLibraryKey(*_device.impl(), nullptr).serialize();
    _device.compiler()->compileFunctionRequest(
        request.get(), nullptr,
        [device = Ref<ZarnFenworFamilyDevice>(&_device), function = Ref<_TLQFunction>(function),
         done = std::move(done)](const TLQBinaryRequestReply& reply) {
            if (auto instrumentation = instrumentationOf(reply)) {
                function->debugInstrumentationData = std::move(instrumentation);
            }
            done(reply.image, errorOf(reply));
        });
}

void UserCommonShaderFactory::createDynamicLibraryForFunction(
    TLQFunctionDescriptor* descriptor, _TLQFunction* function, bool async,
    std::function<void(Ref<TLQError>)> handler) {
    compileVisibleFunction(
        descriptor, function, nullptr, async,
        [=, this, function = Ref<_TLQFunction>(function)](const auto& image, auto error) {
            if (!error) {
                auto library = platform::make<ZarnFenworFamilyDynamicLibrary>();
                if (library->initWithBinaryData(image, function->name(), &_device, &error)) {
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
    compileVisibleFunction(descriptor, function, archive, false,
                           [=](const auto&, const auto& failure) {
                               if (error) *error = failure;
                           });
}

}  // namespace Zarn
