/// Builds acceleration structures where the driver doesn't: turns what applications ask of their
/// encoders into launches of one program. Encoders of both versions of the API derive from this and
/// say how a launch gets to the GPU.
#pragma once

#include "platform/gantrel/acceleration_structure.h"
#include "platform/gpu/bvh_commands.h"

class GantrelStructureBuilder {
public:
    using Structure = GantrelTellanAccelerationStructure;
    using Structures = GantrelInstancedStructures;
    using Descriptor = TLQAccelerationStructureDescriptor;
    using Command = platform::gpu::BVHCommand;

    /// Builds need none, but applications make a buffer of what they are told, and other builders
    /// miss it.
    static constexpr std::uint64_t scratchBytes = 16;
    /// 0 for more than a tree can hold.
    static std::uint64_t structureSize(const Descriptor& descriptor);

protected:
    ~GantrelStructureBuilder() = default;

    // `method`: of the application's call. Memory that it names by range is resident already.

    void build(Structure* structure, const Descriptor* descriptor,
               const char* method = __builtin_FUNCTION());
    /// `options`: see `TLQAccelerationStructureRefitOptions`.
    void refit(Structure* structure, const Descriptor* descriptor, Structure* destination,
               std::uint64_t options, const char* method = __builtin_FUNCTION());
    void copy(Structure* source, Structure* destination, const char* method = __builtin_FUNCTION());
    /// `children`: of a structure of instances.
    void serialize(Structure* structure, const Structures* children, TLQ4BufferRange file,
                   const char* method = __builtin_FUNCTION());
    void deserialize(Structure* structure, const Structures* children, TLQ4BufferRange file,
                     const char* method = __builtin_FUNCTION());
    /// Answers a question about a structure, or about a file.
    void write(Command::Kind answer, Structure* structure, TLQ4BufferRange to,
               const char* method = __builtin_FUNCTION());
    void write(Command::Kind answer, TLQ4BufferRange file, TLQ4BufferRange to,
               const char* method = __builtin_FUNCTION());

    // ---- Of the encoder

    virtual GantrelTellanDevice& builderDevice() const = 0;
    /// For the launch to come, which keeps it alive.
    virtual void useForBuilder(GantrelTellanResource& resource, bool writes) = 0;
    /// Behind everything that was launched before, and in front of what follows.
    virtual void launchBuilder(GantrelTellanBuffer& arguments) = 0;
    virtual void refuse(const char* method, const char* reason) const = 0;

private:
    class Arguments;

    /// Where it lies.
    Zarn::Counted use(Structure& structure, bool writes);
    std::uint64_t use(const TLQDataReference& data);
    /// Of structures, by their place.
    platform::gpu::BVHChildren list(Arguments& arguments, Structures children);
    void describe(Arguments& arguments, const Descriptor& descriptor);
    void describePrimitives(Arguments& arguments,
                            const TLQPrimitiveAccelerationStructureDescriptor& descriptor);
    void describeInstances(Arguments& arguments,
                           const TLQInstanceAccelerationStructureDescriptor& descriptor);
    void describeMotion(Arguments& arguments,
                        const TLQInstanceAccelerationStructureDescriptor& descriptor);
    void launch(const Arguments& arguments, const char* method);
};
