/// Functions and the libraries that hold them. There is no shader compiler on this host, so a
/// function is described instead of written: what it binds and needs, and, for kernels, a closure
/// that does its work. The compiler service builds the program's image from the description.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "platform/runtime/mutex.h"
#include "platform/runtime/object.h"
#include "platform/runtime/value.h"
#include "platform/tellan/descriptor.h"
#include "platform/tellan/held.h"
#include "platform/tellan/tlq_error.h"
#include "platform/tellan/tlq_struct_type.h"
#include "platform/tellan/tlq_types.h"

class GantrelTellanBuffer;
class GantrelTellanDevice;
class TLQComputePipelineDescriptor;
class TLQMeshRenderPipelineDescriptor;
class TLQRenderPipelineDescriptor;
class TLQTileRenderPipelineDescriptor;
class _TLQBinaryArchive;

/// A SHA-256 digest; identifies functions, libraries and archived programs.
using TLQIdentifier = std::array<std::uint8_t, 32>;

namespace platform {

namespace gpu {
struct Launch;
}
class ReplyImage;

struct FunctionDescription {
    /// A word that the driver supplies with each launch, such as a size of the grid.
    struct Value {
        std::uint8_t kind = 0;
        std::uint32_t value = 0;
        std::uint32_t words = 1;

        template <class V>
        void visit(V&& v) const {
            v(kind, value, words);
        }
    };

    /// A buffer whose bytes are arguments of the function.
    struct ArgumentBuffer {
        std::uint32_t bindPoint = 0;
        Ref<TLQStructType> type = {};

        template <class V>
        void visit(V&& v) const {
            v(bindPoint, type);
        }
    };

    /// How the threadgroups of object and mesh functions work together. Zeros: the pipeline says
    /// it.
    struct Geometry {
        std::array<std::uint32_t, 3> threads{};  ///< of a threadgroup

        // Of an object function
        std::array<std::uint32_t, 3>
            maxChildren{};               ///< mesh threadgroups that one of its own starts
        std::uint32_t payloadBytes = 0;  ///< that it hands to them; closures use a buffer

        // Of a mesh function: what a threadgroup writes
        std::uint32_t maxVertices = 256, maxPrimitives = 512;
        std::uint32_t vertexWords = 4, primitiveWords = 0;  ///< of one; vertices have a position
        std::uint8_t cornersLessOne = 2;                    ///< of a primitive

        /// Of a vertex function: there is no other way for the GPU to run it.
        bool runsAsMesh = false;

        template <class V>
        void visit(V&& v) const {
            v(threads, maxChildren, payloadBytes, maxVertices, maxPrimitives, vertexWords,
              primitiveWords, cornersLessOne, runsAsMesh);
        }
    };

    std::string name = {};
    std::uint64_t type = TLQFunctionTypeKernel;
    /// Bind points. A texture can be an argument of an argument buffer, see `Zarn::BindingWord`.
    /// Vertex functions find the first vertex, or what is added to indices, in buffer 44, and the
    /// first instance in buffer 45.
    std::vector<std::uint32_t> buffers = {}, textures = {}, writtenTextures = {}, samplers = {};
    /// Those of `buffers` that it never writes. The others count as written, even if `setBytes`
    /// filled them: encoders share that memory, so they run in order also where a fence is missing.
    std::vector<std::uint32_t> readOnlyBuffers = {};
    std::vector<ArgumentBuffer> argumentBuffers = {};
    /// Of object and mesh functions, first `Zarn::meshDrawValue`: see platform/gpu/mesh_kernels.h.
    std::vector<Value> values = {};
    std::uint32_t registers = 8, spillBytes = 0;
    std::uint32_t maxThreads = 0;  ///< declared limit; 0: the registers decide
    std::uint32_t threadgroupBytes = 0;
    std::uint32_t threadBytes = 0, simdGroupBytes = 0;  ///< more of them, for each
    Geometry geometry = {};
    bool writesColor = false;  ///< of a fragment function: target 0
    /// What else tells it apart: the functions that it is stitched together from, or its constants.
    std::vector<TLQIdentifier> madeOf = {};
    /// Adds any further field to the image. Those of vertex functions for patches stand in
    /// tests/render/tessellation_test.cpp.
    std::function<void(ReplyImage&)> more = {};
    /// Does the work of one launch on the CPU. Functions that are the same but for this closure
    /// share the latest, which is kept for the rest of the process: pipelines and archives have
    /// the program for longer than anybody has the function. So plug-ins whose functions have
    /// closures must stay loaded.
    std::function<void(gpu::Launch&)> runs = {};

    /// Everything but the closures: the identity of the function.
    template <class V>
    void visit(V&& v) const {
        v(name, type, buffers, textures, writtenTextures, samplers, readOnlyBuffers,
          argumentBuffers, values, registers, spillBytes, maxThreads, threadgroupBytes, threadBytes,
          simdGroupBytes, geometry, writesColor, madeOf);
    }
};

}  // namespace platform

// ---- Functions

/// Binds a symbol of a program to GPU memory, or to constant bytes.
class TLQBufferRelocation final : public platform::Object {
public:
    std::string symbolName;
    TLQHeld<GantrelTellanBuffer> buffer;
    std::uint64_t offset = 0;
};
class TLQConstantRelocation final : public platform::Object {
public:
    std::string symbolName;
    Ref<platform::Data> data;
};
using TLQRelocations = std::vector<Ref<platform::Object>>;

/// Functions are keys of maps: two of them with the same content are two functions.
class _TLQFunction : public platform::Object {
public:
    /// `owner`: of its library, if it has one.
    explicit _TLQFunction(platform::FunctionDescription description,
                          const GantrelTellanDevice* owner = nullptr);
    /// Another one with the content of an original.
    explicit _TLQFunction(Ref<_TLQFunction> original);

    /// Applications have names, labels and relocations of their own for each function. What is
    /// compiled of its content alone belongs to the original, which only its library knows. There
    /// is none for other devices than the library's: either may go first.
    _TLQFunction* original(const GantrelTellanDevice& user) const {
        return _original && _original->_owner == &user ? _original.get() : nullptr;
    }

    const platform::FunctionDescription description;
    const std::string& name() const { return description.name; }
    std::uint64_t functionType() const { return description.type; }
    const TLQIdentifier& bitCodeHash() const { return _bitCodeHash; }
    /// Under which the interpreter finds what the function does; 0 when it cannot be played.
    std::uint32_t standInNumber() const;

    /// The description as bytes; what a reflection is made of.
    Ref<platform::Data> serialized() const;

    std::string label;
    TLQRelocations relocations;

    /// What the driver keeps with the function. Any thread.
    struct DriverData {
        Ref<platform::Object> vendorPrivate = {};  ///< one object for whatever it needs
        // Of a function that was compiled by itself.
        Ref<platform::Object> precompiledOutput = {}, debugInstrumentationData = {};
    };
    DriverData driverData() const;
    Ref<platform::Object> vendorPrivate() const { return driverData().vendorPrivate; }
    /// All at once; what is empty stays as it was.
    void setDriverData(DriverData data);

private:
    const Ref<_TLQFunction> _original;                  ///< none for itself
    const GantrelTellanDevice* const _owner = nullptr;  ///< only to compare: it may be gone
    const TLQIdentifier _bitCodeHash;
    mutable platform::Mutex _mutex;
    DriverData _driverData;
};

class TLQFunctionDescriptor final : public platform::Object {
public:
    std::string name;
    platform::Dictionary constantValues;
    std::string specializedName;  ///< empty: the name stays
    std::uint64_t options = 0;    ///< see `TLQFunctionOption`
    std::uint64_t pipelineOptions = 0;
    std::vector<Ref<_TLQBinaryArchive>> binaryArchives;
};

class TLQFunctionStitchingGraph final : public platform::Object {
public:
    std::string functionName;
};

/// Functions to make of others.
class TLQStitchedLibraryDescriptor final : public platform::Object {
public:
    std::vector<Ref<TLQFunctionStitchingGraph>> functionGraphs;
    std::vector<Ref<_TLQFunction>> functions;
    std::vector<Ref<_TLQBinaryArchive>> binaryArchives;
    std::uint64_t options = 0;  ///< 1: fail when no archive has the library
};

class TLQLinkedFunctions final : public platform::Object {
public:
    std::vector<Ref<_TLQFunction>> functions, binaryFunctions, privateFunctions;
    std::map<std::string, std::vector<Ref<_TLQFunction>>> groups;

    Ref<TLQLinkedFunctions> copy() const;
};

// ---- Libraries

class TLQLibrary final : public platform::Object {
public:
    static Ref<TLQLibrary> describe(TLQHeld<GantrelTellanDevice> device,
                                    std::vector<platform::FunctionDescription> descriptions);

    /// The same library under the names that it has now.
    Ref<TLQLibrary> copy() const;

    GantrelTellanDevice* device() const { return _device.get(); }
    const std::vector<Ref<_TLQFunction>>& functions() const { return _functions; }
    const TLQIdentifier& libraryUUID() const { return _libraryUUID; }

    /// Each call makes a function of its own; none for an unknown name.
    Ref<_TLQFunction> newFunctionWithName(const std::string& name) const;
    /// A specialized function differs from the one that it is made of in name and identity only.
    Ref<_TLQFunction> newFunctionWithDescriptor(TLQFunctionDescriptor* descriptor,
                                                _TLQBinaryArchive* destinationArchive = nullptr,
                                                Ref<TLQError>* error = nullptr) const;

    std::string label;
    std::string installName;  ///< under which programs know it when it is linked dynamically

private:
    TLQLibrary() = default;
    Ref<_TLQFunction> newSpecializedFunction(const _TLQFunction& general,
                                             const TLQFunctionDescriptor& descriptor) const;

    TLQHeld<GantrelTellanDevice> _device;
    std::vector<Ref<_TLQFunction>> _functions;
    TLQIdentifier _libraryUUID{};
    mutable platform::Mutex _mutex;
    /// Originals of specialized functions, by their hashes. There is no end to constants, so they
    /// live only as long as something is made of them.
    mutable std::map<TLQIdentifier, WeakRef<_TLQFunction>> _specialized;
};

/// A compiled library whose functions pipelines link to their own. It can be kept in a file.
class _TLQDynamicLibrary : public platform::Object {
public:
    bool initWithLibrary(TLQLibrary* library, Ref<platform::Data> binaryData,
                         TLQHeld<GantrelTellanDevice> device, Ref<TLQError>* error = nullptr);
    bool initWithURL(const std::string& url, TLQHeld<GantrelTellanDevice> device,
                     std::uint64_t options, Ref<TLQError>* error = nullptr);
    /// Readers find the old file or the new one. A process that is killed meanwhile leaves another
    /// file beside it; archives do the same.
    bool serializeToURL(const std::string& url, Ref<TLQError>* error = nullptr) const;

    GantrelTellanDevice* device() const { return _device.get(); }
    const Ref<platform::Data>& binaryData() const { return _binaryData; }
    virtual std::uint64_t binaryUniqueId() const { return notSupported(__func__); }

    std::string installName, label;
    TLQRelocations relocations;
    Ref<platform::Object> debugInstrumentationData;

private:
    TLQHeld<GantrelTellanDevice> _device;
    Ref<platform::Data> _binaryData;
};

/// A library to compile, or the path of a stored one.
class TLQDynamicLibraryDescriptor final : public platform::Object {
public:
    Ref<TLQLibrary> library;
    std::string url;
    std::uint64_t options = 0;
};

// ---- Archives

class TLQBinaryArchiveDescriptor final : public platform::Object {
public:
    std::string url;  ///< path of a stored archive; empty: a new one
};

/// What an archive answers for a function of a pipeline.
struct TLQArchiveReply {
    bool isError = false;
    std::string errorMessage = {};
    std::uint64_t type = 0;
    Ref<platform::Data> binary = {}, reflectionBlock = {};
};

/// Compiled programs, found by the identifier of their function. The compiler service puts them in;
/// any thread may look them up.
class _TLQBinaryArchive : public platform::Object {
public:
    bool initWithDevice(TLQHeld<GantrelTellanDevice> device, TLQBinaryArchiveDescriptor* descriptor,
                        Ref<TLQError>* error = nullptr);

    GantrelTellanDevice* device() const { return _device.get(); }
    /// `functionDescriptor`: what the compiler would be asked for the function. Without one, the
    /// identifier has to say everything.
    TLQArchiveReply newArchiveReplyForPipelineFunctionWithDescriptor(
        platform::Object* functionDescriptor, std::uint64_t functionType,
        const TLQIdentifier& functionID) const;
    void store(const TLQIdentifier& functionID, std::uint64_t functionType,
               Ref<platform::Data> image, Ref<platform::Data> reflection);

    bool serializeToURL(const std::string& url, Ref<TLQError>* error = nullptr) const;

    /// What was asked of the archive, whatever came of it; null too. It keeps a copy that names no
    /// archives, since this one may be among them.
    void storePipelineDescriptor(const platform::Object* descriptor);
    std::vector<Ref<platform::Object>> pipelineDescriptors() const;

    /// False, and an error, when the functions could not be compiled into the archive.
    virtual bool addComputePipelineFunctionsWithDescriptor(
        TLQComputePipelineDescriptor* /*descriptor*/, std::uint64_t /*options*/,
        Ref<TLQError>* /*error*/ = nullptr) {
        return notSupported(__func__);
    }
    bool addComputePipelineFunctionsWithDescriptor(TLQComputePipelineDescriptor* descriptor,
                                                   Ref<TLQError>* error = nullptr) {
        return addComputePipelineFunctionsWithDescriptor(descriptor, 0, error);
    }
    virtual bool addRenderPipelineFunctionsWithDescriptor(
        TLQRenderPipelineDescriptor* /*descriptor*/, std::uint64_t /*options*/,
        Ref<TLQError>* /*error*/ = nullptr) {
        return notSupported(__func__);
    }
    bool addRenderPipelineFunctionsWithDescriptor(TLQRenderPipelineDescriptor* descriptor,
                                                  Ref<TLQError>* error = nullptr) {
        return addRenderPipelineFunctionsWithDescriptor(descriptor, 0, error);
    }
    virtual bool addMeshRenderPipelineFunctionsWithDescriptor(
        TLQMeshRenderPipelineDescriptor* /*descriptor*/, std::uint64_t /*options*/,
        Ref<TLQError>* /*error*/ = nullptr) {
        return notSupported(__func__);
    }
    virtual bool addTileRenderPipelineFunctionsWithDescriptor(
        TLQTileRenderPipelineDescriptor* /*descriptor*/, std::uint64_t /*options*/,
        Ref<TLQError>* /*error*/ = nullptr) {
        return notSupported(__func__);
    }

private:
    struct Entry {
        std::uint64_t type = 0;
        Ref<platform::Data> image, reflection;
    };
    bool load(std::span<const std::uint8_t> file);

    TLQHeld<GantrelTellanDevice> _device;
    mutable platform::Mutex _mutex;
    std::map<TLQIdentifier, Entry> _entries;
    std::vector<Ref<platform::Object>> _pipelineDescriptors;
};
