/*
 * Records the acceleration structure commands of an encoder. Each command makes a short-lived
 * `Builder`, which opens the command buffer, and does nothing more if the encoder has ended. The
 * shared base class checks the request and fills in the arguments, then calls back to fetch the
 * program, keep what the launch needs alive and hand it to the encoder. A refused request fails
 * the command buffer instead of returning an error.
 */
#include "platform/gantrel/structure_commands.h"

#include <algorithm>

#include "platform/gantrel/device.h"
#include "platform/gantrel/structure_builder.h"

using Commands = GantrelTellan4StructureCommands;
using Kind = GantrelStructureBuilder::Command::Kind;

/// For one command. What an application names is resident through its sets.
class Commands::Builder final : public GantrelStructureBuilder {
public:
    // `method` is kept because `launchBuilder` isn't told which call it serves, but may have to
    // refuse it.
    Builder(Commands& encoder, const char* method)
        : _encoder(encoder), _commandBuffer(encoder.openCommandBuffer(method)), _method(method) {}
    /// False when the encoder has ended.
    explicit operator bool() const { return _commandBuffer; }

    using GantrelStructureBuilder::build, GantrelStructureBuilder::copy;
    using GantrelStructureBuilder::deserialize, GantrelStructureBuilder::refit;
    using GantrelStructureBuilder::serialize, GantrelStructureBuilder::write;
    void refuse(const char* method, const char* reason) const override {
        _commandBuffer->fail(method, reason);
    }

private:
    GantrelTellanDevice& builderDevice() const override { return *_commandBuffer->device(); }
    void useForBuilder(GantrelTellanResource&, bool) override {}
    // The argument buffer and the program are held only by locals of the calls that lead here.
    // Adding both to the storage of the command buffer keeps them alive after those calls return.
    void launchBuilder(GantrelTellanBuffer& arguments) override {
        const auto program =
            _commandBuffer->allocator()->structureProgram.pipeline(builderDevice());
        if (!program) return refuse(_method, "There is no program for acceleration structures");
        auto& kept = _commandBuffer->commandBufferStorage()->apiResources;
        kept.add(program.get());
        kept.add(&arguments);
        _encoder.launchStructureProgram(*program, arguments);
    }

    Commands& _encoder;
    GantrelTellan4CommandBuffer* const _commandBuffer;
    const char* const _method;
};

namespace {

// Narrows a range to the size of the answer and never widens it: for an answer of 8 bytes, a range
// of 256 becomes 8 and one of 4 stays 4.
TLQ4BufferRange atMost(std::uint64_t bytes, const TLQ4BufferRange& range) {
    return {range.address, std::min(range.length, bytes)};
}

}  // namespace

// ---- Builds and copies

void Commands::buildAccelerationStructure(Structure* structure,
                                          TLQAccelerationStructureDescriptor* descriptor,
                                          TLQ4BufferRange scratchBuffer) {
    Builder builder(*this, __func__);
    if (!builder) return;
    // The scratch memory isn't passed on, but a range that is missing or too short is still
    // refused. The builder is opened first because a refusal needs its command buffer.
    if (!scratchBuffer.address || scratchBuffer.length < Builder::scratchBytes) {
        return builder.refuse(__func__, "The scratch buffer is too small");
    }
    // The method's name comes from the default argument, which takes the function that contains
    // the call. Moving this call into a helper would report the helper's name.
    builder.build(structure, descriptor);
}

void Commands::refitAccelerationStructure(Structure* structure,
                                          TLQAccelerationStructureDescriptor* descriptor,
                                          Structure* destination, TLQ4BufferRange,
                                          std::uint64_t options) {
    // The scratch range is ignored here, unlike in a build. `destination` may be null, which
    // refits in place.
    if (Builder builder{*this, __func__}) {
        builder.refit(structure, descriptor, destination, options);
    }
}

void Commands::copyAccelerationStructure(Structure* source, Structure* destination) {
    if (Builder builder{*this, __func__}) builder.copy(source, destination);
}

void Commands::copyAndCompactAccelerationStructure(Structure* source, Structure* destination) {
    // Launches the same command as a plain copy, so a change to `copy` affects both.
    if (Builder builder{*this, __func__}) builder.copy(source, destination);
}

void Commands::writeCompactedAccelerationStructureSize(Structure* structure,
                                                       TLQ4BufferRange buffer) {
    if (Builder builder{*this, __func__}) {
        builder.write(Kind::writeUsedSize, structure, atMost(sizeof(std::uint64_t), buffer));
    }
}

// ---- Serialized structures

void Commands::serializePrimitiveAccelerationStructure(Structure* structure,
                                                       TLQ4BufferRange buffer) {
    if (Builder builder{*this, __func__}) builder.serialize(structure, nullptr, buffer);
}

void Commands::serializeInstanceAccelerationStructure(
    Structure* structure, const Structures& referencedAccelerationStructures,
    TLQ4BufferRange buffer) {
    // Passed by pointer, so it has to live until `serialize` returns; the list is copied into the
    // arguments before that.
    const GantrelInstancedStructures children(referencedAccelerationStructures);
    if (Builder builder{*this, __func__}) builder.serialize(structure, &children, buffer);
}

void Commands::deserializePrimitiveAccelerationStructure(Structure* structure,
                                                         TLQ4BufferRange buffer) {
    if (Builder builder{*this, __func__}) builder.deserialize(structure, nullptr, buffer);
}

void Commands::deserializeInstanceAccelerationStructure(
    Structure* structure, const Structures& referencedAccelerationStructures,
    TLQ4BufferRange buffer) {
    // Passing the list, even an empty one, is what marks the file as a tree of instances.
    const GantrelInstancedStructures children(referencedAccelerationStructures);
    if (Builder builder{*this, __func__}) builder.deserialize(structure, &children, buffer);
}

void Commands::writeSerializedAccelerationStructureSize(Structure* structure,
                                                        TLQ4BufferRange buffer) {
    if (Builder builder{*this, __func__}) {
        builder.write(Kind::writeSerializedSize, structure, atMost(sizeof(std::uint64_t), buffer));
    }
}

void Commands::writeDeserializedAccelerationStructureSize(TLQ4BufferRange serialized,
                                                          TLQ4BufferRange buffer) {
    if (Builder builder{*this, __func__}) {
        // The first range is the file itself, which selects the overload that takes no structure.
        builder.write(Kind::writeDeserializedSize, serialized,
                      atMost(sizeof(std::uint64_t), buffer));
    }
}

void Commands::writeAccelerationStructureSerializationData(Structure* structure,
                                                           TLQ4BufferRange buffer) {
    if (Builder builder{*this, __func__}) {
        builder.write(Kind::writeSerializationData, structure,
                      atMost(sizeof(Zarn::BVHSerializationData), buffer));
    }
}

void Commands::writeAccelerationStructureTraversalDepth(Structure* structure,
                                                        TLQ4BufferRange buffer) {
    if (Builder builder{*this, __func__}) {
        // The depth is a 32-bit answer, so 4 bytes are enough where the sizes above take 8.
        builder.write(Kind::writeDepth, structure, atMost(sizeof(std::uint32_t), buffer));
    }
}
