/// What version 4 of the API compiles with: compilers, the tasks that tell how far they are, and
/// archives of what was compiled before. The driver derives the classes that do the work.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/gantrel/device.h"
#include "platform/runtime/work_queue.h"
#include "platform/tellan/tlq4_pipeline_descriptors.h"

using TLQDynamicLibraryHandler =
    std::function<void(Ref<_TLQDynamicLibrary> library, Ref<TLQError> error)>;
using TLQ4BinaryFunctionHandler =
    std::function<void(Ref<_TLQ4BinaryFunction> function, Ref<TLQError> error)>;

/// Compiled pipelines and functions that an application has in a file.
class _TLQ4Archive : public platform::Object {
public:
    // Must succeed before the archive is used; there is no constructor that takes the device.
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device) {
        _device = std::move(device);
        // The member is asked, since the parameter has just been moved from. An empty handle gives
        // false.
        return bool(_device);
    }
    // Borrowed: the pointer is good while the archive holds its device, and null before a
    // successful init.
    GantrelTellanDevice* device() const { return _device.get(); }
    virtual bool loadFromURL(const std::string& url, Ref<TLQError>* error = nullptr) = 0;

    // None, and an error, for what the archive does not hold.

    Ref<_TLQComputePipelineState> newComputePipelineStateWithDescriptor(
        TLQ4ComputePipelineDescriptor* descriptor, Ref<TLQError>* error = nullptr) {
        // The extra null makes three arguments, which selects the virtual overload below. Both
        // forms thus end in one override, and null stands for no dynamic linking.
        return newComputePipelineStateWithDescriptor(descriptor, nullptr, error);
    }
    // A derived class that overrides this name hides the shorter form for calls through its own
    // type, unless it brings it back with a using-declaration. Calls through this base find both.
    virtual Ref<_TLQComputePipelineState> newComputePipelineStateWithDescriptor(
        TLQ4ComputePipelineDescriptor* descriptor,
        TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        Ref<TLQError>* error) = 0;
    /// Tile pipelines too.
    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        TLQ4PipelineDescriptor* descriptor, Ref<TLQError>* error = nullptr) {
        // Goes on to the virtual form with three arguments, as for compute pipelines.
        return newRenderPipelineStateWithDescriptor(descriptor, nullptr, error);
    }
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        TLQ4PipelineDescriptor* descriptor,
        TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        Ref<TLQError>* error) = 0;
    // Unlike the pipelines, functions have no form with a dynamic linking descriptor, so this one
    // is overridden directly.
    virtual Ref<_TLQ4BinaryFunction> newBinaryFunctionWithDescriptor(
        TLQ4BinaryFunctionDescriptor* descriptor, Ref<TLQError>* error = nullptr) = 0;

private:
    TLQHeld<GantrelTellanDevice> _device;
};

/// How far an asynchronous request is.
class _TLQ4CompilerTask final : public platform::Object {
public:
    // The group is entered before anyone can see the task, so a wait that starts early blocks
    // until `complete` leaves it. The member initializers run before this body, so `_work` exists
    // here.
    _TLQ4CompilerTask() { _work->enter(); }

    // Stays 0 until `complete` runs. It may turn complete while the handler is still running; to
    // know that the handler is done, wait or ask `completionHandlersPending`.
    std::uint64_t status() const { return _status; }
    bool completionHandlersPending() const { return _completionHandlersPending; }
    /// Returns after the handler.
    void waitUntilCompleted() const { _work->wait(); }

    /// For whoever does the work, once.
    void complete(const std::function<void()>& handler) {
        // Set before the handler runs, so a handler that asks its task finds it complete. Pollers
        // see 0 and pending, then complete and pending, then complete and not pending.
        _status = TLQ4CompilerTaskStatusComplete;
        // Runs on the thread that calls `complete`. It must not wait for this same task: the group
        // is left only after it returns, so the wait would never end.
        handler();
        // Cleared before the group is left, so whoever returns from the wait reads false here.
        _completionHandlersPending = false;
        // Balances the one enter of the constructor, which is why `complete` may run only once for
        // each task. A task that is never completed blocks its waiters forever.
        _work->leave();
    }

private:
    // Held by a constant reference, so the wait can be a const method and the group stays the same
    // for the life of the task.
    const Ref<platform::WorkGroup> _work = platform::make<platform::WorkGroup>();
    // Atomic, as is the flag below: the thread that completes the task writes them while others
    // may poll without a lock.
    std::atomic<std::uint64_t> _status = 0;
    std::atomic<bool> _completionHandlersPending = true;
};

/// Hears of all that a compiler is asked for. This host writes no such sets.
class TLQ4PipelineDataSetSerializer : public platform::Object {
public:
    // Both methods do nothing by default, so a derived class overrides just what it wants to hear
    // of.
    virtual void addPipelineWithDescriptor(TLQ4PipelineDescriptor* /*descriptor*/) {}
    virtual void addBinaryFunctionWithDescriptor(TLQ4BinaryFunctionDescriptor* /*descriptor*/) {}
};

class TLQ4CompilerDescriptor final : public platform::Object {
public:
    // May be empty; a compiler then has no archive to add to.
    Ref<_TLQBinaryArchive> destinationBinaryArchive;  ///< gets everything that is compiled
    Ref<TLQ4PipelineDataSetSerializer> pipelineDataSetSerializer;
};

class TLQ4CompilerTaskOptions final : public platform::Object {
public:
    // The references keep the archives alive as long as these options. A miss in an archive comes
    // back as none with an error, which need not mean that the request fails.
    std::vector<Ref<_TLQ4Archive>> lookupArchives;  ///< are asked first, in this order
};

/// Each request waits for what it makes or, with a handler, answers a task at once. Descriptors are
/// read before it returns. Any thread.
class _TLQ4Compiler : public platform::Object {
public:
    /// Without a descriptor, what is compiled goes nowhere else.
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device, TLQ4CompilerDescriptor* descriptor) {
        _device = std::move(device);
        // Only the two references are copied. Changing the descriptor's fields later does not
        // reach this compiler, though changes to the objects behind them do.
        if (descriptor) {
            _destinationBinaryArchive = descriptor->destinationBinaryArchive;
            _pipelineDataSetSerializer = descriptor->pipelineDataSetSerializer;
        }
        // Tells of the device alone: a missing archive or serializer is no failure.
        return bool(_device);
    }

    GantrelTellanDevice* device() const { return _device.get(); }
    // Refers to the member itself, without a new reference; copy it to keep the archive longer
    // than the compiler. Empty if none was given.
    const Ref<_TLQBinaryArchive>& destinationBinaryArchive() const {
        return _destinationBinaryArchive;
    }
    // Null if none was given, so check before reporting a request to it.
    TLQ4PipelineDataSetSerializer* pipelineDataSetSerializer() const {
        return _pipelineDataSetSerializer.get();
    }

    virtual Ref<_TLQDynamicLibrary> newDynamicLibrary(TLQLibrary* library,
                                                      Ref<TLQError>* error = nullptr) = 0;
    // The last argument chooses between the two forms: a callable gives a task, while an error
    // pointer, a plain `nullptr` or nothing gives the form that waits.
    virtual Ref<_TLQ4CompilerTask> newDynamicLibrary(TLQLibrary* library,
                                                     TLQDynamicLibraryHandler handler) = 0;

    Ref<_TLQComputePipelineState> newComputePipelineStateWithDescriptor(
        TLQ4ComputePipelineDescriptor* descriptor, TLQ4CompilerTaskOptions* compilerTaskOptions,
        Ref<TLQError>* error = nullptr) {
        // The type of `error` picks the waiting one of the two virtual forms with four arguments.
        return newComputePipelineStateWithDescriptor(descriptor, nullptr, compilerTaskOptions,
                                                     error);
    }
    Ref<_TLQ4CompilerTask> newComputePipelineStateWithDescriptor(
        TLQ4ComputePipelineDescriptor* descriptor, TLQ4CompilerTaskOptions* compilerTaskOptions,
        TLQComputePipelineHandler handler) {
        // The handler was taken by value and is moved on, which saves a copy. Its type picks the
        // form that answers a task.
        return newComputePipelineStateWithDescriptor(descriptor, nullptr, compilerTaskOptions,
                                                     std::move(handler));
    }
    virtual Ref<_TLQComputePipelineState> newComputePipelineStateWithDescriptor(
        TLQ4ComputePipelineDescriptor* descriptor,
        TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        TLQ4CompilerTaskOptions* compilerTaskOptions, Ref<TLQError>* error) = 0;
    // The driver has to complete the task it returns exactly once, also when compiling fails, or
    // `waitUntilCompleted` never returns.
    virtual Ref<_TLQ4CompilerTask> newComputePipelineStateWithDescriptor(
        TLQ4ComputePipelineDescriptor* descriptor,
        TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        TLQ4CompilerTaskOptions* compilerTaskOptions, TLQComputePipelineHandler handler) = 0;

    // The same for render pipelines and tile pipelines.

    Ref<_TLQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        TLQ4PipelineDescriptor* descriptor, TLQ4CompilerTaskOptions* compilerTaskOptions,
        Ref<TLQError>* error = nullptr) {
        // Null again stands for no dynamic linking, so a driver implements only the longer forms.
        return newRenderPipelineStateWithDescriptor(descriptor, nullptr, compilerTaskOptions,
                                                    error);
    }
    Ref<_TLQ4CompilerTask> newRenderPipelineStateWithDescriptor(
        TLQ4PipelineDescriptor* descriptor, TLQ4CompilerTaskOptions* compilerTaskOptions,
        TLQRenderPipelineHandler handler) {
        return newRenderPipelineStateWithDescriptor(descriptor, nullptr, compilerTaskOptions,
                                                    std::move(handler));
    }
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateWithDescriptor(
        TLQ4PipelineDescriptor* descriptor,
        TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        TLQ4CompilerTaskOptions* compilerTaskOptions, Ref<TLQError>* error) = 0;
    virtual Ref<_TLQ4CompilerTask> newRenderPipelineStateWithDescriptor(
        TLQ4PipelineDescriptor* descriptor,
        TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor,
        TLQ4CompilerTaskOptions* compilerTaskOptions, TLQRenderPipelineHandler handler) = 0;

    /// Closes what a pipeline has left open about its render targets.
    virtual Ref<_TLQRenderPipelineState> newRenderPipelineStateBySpecializationWithDescriptor(
        TLQ4PipelineDescriptor* descriptor, _TLQRenderPipelineState* pipeline,
        Ref<TLQError>* error = nullptr) = 0;
    // Takes no task options, so a caller cannot name lookup archives for a specialization.
    virtual Ref<_TLQ4CompilerTask> newRenderPipelineStateBySpecializationWithDescriptor(
        TLQ4PipelineDescriptor* descriptor, _TLQRenderPipelineState* pipeline,
        TLQRenderPipelineHandler handler) = 0;

    virtual Ref<_TLQ4BinaryFunction> newBinaryFunctionWithDescriptor(
        TLQ4BinaryFunctionDescriptor* descriptor, TLQ4CompilerTaskOptions* compilerTaskOptions,
        Ref<TLQError>* error = nullptr) = 0;
    virtual Ref<_TLQ4CompilerTask> newBinaryFunctionWithDescriptor(
        TLQ4BinaryFunctionDescriptor* descriptor, TLQ4CompilerTaskOptions* compilerTaskOptions,
        TLQ4BinaryFunctionHandler handler) = 0;

private:
    // Set by `initWithDevice`, as are the two references below, which stay empty without a
    // descriptor.
    TLQHeld<GantrelTellanDevice> _device;
    Ref<_TLQBinaryArchive> _destinationBinaryArchive;
    Ref<TLQ4PipelineDataSetSerializer> _pipelineDataSetSerializer;
};
