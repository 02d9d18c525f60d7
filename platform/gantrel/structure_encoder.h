/// The framework's encoder of acceleration structures, for devices whose driver builds none. It
/// launches its program through a compute encoder of its own, one command after the other.
#pragma once

#include <vector>

#include "platform/gantrel/command_buffer.h"
#include "platform/gantrel/launching_encoder.h"
#include "platform/gantrel/structure_builder.h"
#include "platform/gantrel/task_encoder.h"

// The builder is a private base: it knows how to build and asks this class for a device, for
// noting resources and for launches, while applications see only the encoder's methods. Overriding
// one overload hides the others of that name, so the `using` lines below bring back those of the
// base class.
class GantrelStructureEncoder final : public GantrelLaunchingStructureEncoder,
                                      private GantrelStructureBuilder {
public:
    using Structure = GantrelTellanAccelerationStructure;
    using Structures = GantrelInstancedStructures;

    // False when the program could not be made or the compute encoder takes no tasks; the object
    // must not be used then. Without a descriptor, a default compute pass is opened.
    bool initWithCommandBuffer(GantrelTellanCommandBuffer* commandBuffer,
                               TLQAccelerationStructurePassDescriptor* descriptor);
    // Also ends the compute encoder within, which was opened by `initWithCommandBuffer` and would
    // otherwise stay open.
    void endEncoding() override;

    using GantrelLaunchingStructureEncoder::deserializeInstanceAccelerationStructure;
    using GantrelLaunchingStructureEncoder::deserializePrimitiveAccelerationStructure;
    using GantrelLaunchingStructureEncoder::refitAccelerationStructure;
    using GantrelLaunchingStructureEncoder::writeCompactedAccelerationStructureSize;

    // The scratch range has to be large enough although the builder is not given it.
    void buildAccelerationStructure(Structure* structure,
                                    TLQAccelerationStructureDescriptor* descriptor,
                                    GantrelTellanBuffer* scratchBuffer,
                                    std::uint64_t scratchBufferOffset) override;
    // Neither the scratch buffer nor its offset is looked at, so any values will do.
    void refitAccelerationStructure(Structure* structure,
                                    TLQAccelerationStructureDescriptor* descriptor,
                                    Structure* destination, GantrelTellanBuffer* scratchBuffer,
                                    std::uint64_t scratchBufferOffset,
                                    std::uint64_t options) override;
    void copyAccelerationStructure(Structure* source, Structure* destination) override;
    // Does the same as a plain copy.
    void copyAndCompactAccelerationStructure(Structure* source, Structure* destination) override;
    // Writes 8 bytes for `TLQDataTypeULong` and 4 for every other type; the buffer needs that much
    // room behind the offset.
    void writeCompactedAccelerationStructureSize(Structure* structure, GantrelTellanBuffer* buffer,
                                                 std::uint64_t offset,
                                                 std::uint64_t sizeDataType) override;

    // ---- Serialized structures

    void writeSerializedAccelerationStructureSize(Structure* structure, GantrelTellanBuffer* buffer,
                                                  std::uint64_t sizeBufferOffset) override;
    // Needs at least a whole header behind `serializedOffset`. When either range falls short,
    // nothing is launched.
    void writeDeserializedAccelerationStructureSize(GantrelTellanBuffer* serialized,
                                                    std::uint64_t serializedOffset,
                                                    GantrelTellanBuffer* buffer,
                                                    std::uint64_t sizeBufferOffset) override;
    // The offset has to leave at least one byte in the buffer; the rest of the room is passed on
    // as the length of the range.
    void serializePrimitiveAccelerationStructure(Structure* structure, GantrelTellanBuffer* buffer,
                                                 std::uint64_t serializedBufferOffset) override;
    // The list is taken by value and passed to the builder by address, which sets this apart from
    // a primitive structure.
    void serializeInstanceAccelerationStructure(Structure* structure,
                                                Structures primitiveAccelerationStructures,
                                                GantrelTellanBuffer* buffer,
                                                std::uint64_t serializedBufferOffset) override;
    void deserializePrimitiveAccelerationStructure(Structure* structure,
                                                   GantrelTellanBuffer* buffer,
                                                   std::uint64_t serializedBufferOffset) override;
    // Takes the list in the same way as serializing, and notes the buffer as read only.
    void deserializeInstanceAccelerationStructure(Structure* structure,
                                                  Structures primitiveAccelerationStructures,
                                                  GantrelTellanBuffer* buffer,
                                                  std::uint64_t serializedBufferOffset) override;
    void writeAccelerationStructureSerializationData(Structure* structure,
                                                     GantrelTellanBuffer* buffer,
                                                     std::uint64_t offset) override;
    // The answer always has 4 bytes, unlike the sizes, which have 8 unless the application asks
    // for less.
    void writeAccelerationStructureTraversalDepth(Structure* structure, GantrelTellanBuffer* buffer,
                                                  std::uint64_t offset) override;

private:
    /// From the offset on, for the launch to come; at least `size` bytes, or nothing and a report.
    TLQ4BufferRange use(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t size,
                        bool writes, const char* method = __builtin_FUNCTION());
    // The shared path of the questions about one structure. `size` is both the room demanded in
    // the buffer and the length of the range to write. The default of `method` is evaluated where
    // the call stands, so it names the public method.
    void answer(Command::Kind question, Structure* structure, GantrelTellanBuffer* buffer,
                std::uint64_t offset, std::uint64_t size,
                const char* method = __builtin_FUNCTION());

    // Valid only after `initWithCommandBuffer`, which sets the device before anything else.
    GantrelTellanDevice& builderDevice() const override { return *_device; }
    // Notes a resource for the next launch only. It goes through the command buffer, which
    // `endEncoding` lets go, so commands have to ask `takes()` first.
    void useForBuilder(GantrelTellanResource& resource, bool writes) override;
    // Consumes what `useForBuilder` has collected; resources noted after it count for the launch
    // that follows.
    void launchBuilder(GantrelTellanBuffer& arguments) override;
    // Lets the builder's refusals take the same way as the encoder's own failures.
    void refuse(const char* method, const char* reason) const override { fail(method, reason); }

    // The same object as `_launcher` seen through its other interface, so it is valid only as long
    // as that is.
    GantrelTaskEncoder* _tasks = nullptr;        ///< the launcher
    std::vector<GantrelTaskEncoder::Use> _uses;  ///< of the next launch
};
