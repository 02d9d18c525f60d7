/// The way of one request to a compute variant: out of the cache of its function, or compiled, with
/// the reflection that goes with it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "driver/compiler/shader_factory.h"
#include "platform/runtime/clock.h"

namespace Zarn {

/// Everything that an application has asked for, held until the last closure has run.
struct ComputeRequest {
    Ref<ZarnFenworFamilyDevice> device;
    Ref<TLQComputePipelineDescriptor> descriptor;
    Ref<ZarnFenworFamilyComputeOrFragmentOrTileProgram> program = {};  ///< of the function
    std::vector<Ref<_TLQDynamicLibrary>> libraries = {};
    std::uint64_t options = 0;
    bool async = false;
    Ref<_TLQBinaryArchive> destinationArchive = {};
    std::uint64_t start = platform::hostTicks();
};

class ComputeCompile : public std::enable_shared_from_this<ComputeCompile> {
public:
    using Variants = VariantCache<ComputeProgramKey, ComputeProgramVariant>;
    using Outcome = Variants::Outcome;
    /// Bits of the options that are asked for whenever a function is compiled.
    static constexpr std::uint64_t basicReflection = 3;

    explicit ComputeCompile(ComputeRequest request);

    /// Calls `done` when there is a variant and its reflection is known, or when there is none.
    void createComputeProgramVariant(Variants::Completion done);

    const ComputeRequest request;
    const ReflectionKey reflectionKey;
    platform::Dictionary statistics;  ///< empty when somebody else compiled the variant

private:
    const TLQComputePipelineDescriptor& descriptor() const { return *request.descriptor; }
    ReflectionRecords& reflections() const { return request.program->compute.reflections; }
    bool compilesAlone() const;
    void compile(std::function<void(Outcome)> done);
    Ref<TLQCompileFunctionRequestData> makeRequest(std::uint64_t compileOptions) const;
    Outcome takeReply(const CorvicDeserializedReply& reply,
                      const CompileFunctionReplyMetadata& metadata);
    Outcome build(const CorvicDeserializedReply& reply, const Ref<platform::Data>& image) const;
    void completeReflection(const Outcome& outcome, const Variants::Completion& done);

    const ComputeProgramKey _key;
};

}  // namespace Zarn
