/// The framework's encoder of acceleration structures, for devices whose driver builds none. It
/// launches its program through a compute encoder of its own, one command after the other.
#pragma once

#include "platform/gantrel/command_queue.h"
#include "platform/gantrel/structure_builder.h"

class GantrelStructureEncoder final : public _TLQAccelerationStructureCommandEncoder,
                                      private GantrelStructureBuilder {
public:
    using Structure = GantrelTellanAccelerationStructure;
    using Structures = GantrelInstancedStructures;

    bool initWithCommandBuffer(GantrelTellanCommandBuffer* commandBuffer,
                               TLQAccelerationStructurePassDescriptor* descriptor);
    void endEncoding() override;
    /// Tools see its work under the name of the encoder that launches it.
    std::uint64_t globalTraceObjectID() const override { return _encoder->globalTraceObjectID(); }

    void buildAccelerationStructure(Structure* structure,
                                    TLQAccelerationStructureDescriptor* descriptor,
                                    GantrelTellanBuffer* scratchBuffer,
                                    std::uint64_t scratchBufferOffset) override;
    void refitAccelerationStructure(Structure* structure,
                                    TLQAccelerationStructureDescriptor* descriptor,
                                    Structure* destination, GantrelTellanBuffer* scratchBuffer,
                                    std::uint64_t scratchBufferOffset) override;
    void refitAccelerationStructure(Structure* structure,
                                    TLQAccelerationStructureDescriptor* descriptor,
                                    Structure* destination, GantrelTellanBuffer* scratchBuffer,
                                    std::uint64_t scratchBufferOffset,
                                    std::uint64_t options) override;
    void copyAccelerationStructure(Structure* source, Structure* destination) override;
    void copyAndCompactAccelerationStructure(Structure* source, Structure* destination) override;
    void writeCompactedAccelerationStructureSize(Structure* structure, GantrelTellanBuffer* buffer,
                                                 std::uint64_t offset) override;
    void writeCompactedAccelerationStructureSize(Structure* structure, GantrelTellanBuffer* buffer,
                                                 std::uint64_t offset,
                                                 std::uint64_t sizeDataType) override;

    // ---- Serialized structures. Descriptors tell nothing new.

    void writeSerializedAccelerationStructureSize(Structure* structure, GantrelTellanBuffer* buffer,
                                                  std::uint64_t sizeBufferOffset) override;
    void writeDeserializedAccelerationStructureSize(GantrelTellanBuffer* serialized,
                                                    std::uint64_t serializedOffset,
                                                    GantrelTellanBuffer* buffer,
                                                    std::uint64_t sizeBufferOffset) override;
    void serializePrimitiveAccelerationStructure(Structure* structure, GantrelTellanBuffer* buffer,
                                                 std::uint64_t serializedBufferOffset) override;
    void serializeInstanceAccelerationStructure(Structure* structure,
                                                Structures primitiveAccelerationStructures,
                                                GantrelTellanBuffer* buffer,
                                                std::uint64_t serializedBufferOffset) override;
    void deserializePrimitiveAccelerationStructure(Structure* structure,
                                                   GantrelTellanBuffer* buffer,
                                                   std::uint64_t serializedBufferOffset) override;
    void deserializePrimitiveAccelerationStructure(Structure* structure,
                                                   GantrelTellanBuffer* buffer,
                                                   std::uint64_t serializedBufferOffset,
                                                   TLQAccelerationStructureDescriptor*) override;
    void deserializeInstanceAccelerationStructure(Structure* structure,
                                                  Structures primitiveAccelerationStructures,
                                                  GantrelTellanBuffer* buffer,
                                                  std::uint64_t serializedBufferOffset) override;
    void deserializeInstanceAccelerationStructure(Structure* structure,
                                                  Structures primitiveAccelerationStructures,
                                                  GantrelTellanBuffer* buffer,
                                                  std::uint64_t serializedBufferOffset,
                                                  TLQAccelerationStructureDescriptor*) override;
    void writeAccelerationStructureSerializationData(Structure* structure,
                                                     GantrelTellanBuffer* buffer,
                                                     std::uint64_t offset) override;
    void writeAccelerationStructureTraversalDepth(Structure* structure, GantrelTellanBuffer* buffer,
                                                  std::uint64_t offset) override;

    // ---- For the compute encoder

    void useResource(GantrelTellanResource* resource, std::uint64_t usage) override;
    void useResources(GantrelTellanResource* const* resources, std::uint64_t count,
                      std::uint64_t usage) override;
    void useHeap(GantrelTellanHeap* heap) override;
    void useHeaps(GantrelTellanHeap* const* heaps, std::uint64_t count) override;
    void updateFence(GantrelTellanFence* fence) override;
    void waitForFence(GantrelTellanFence* fence) override;
    void barrierAfterQueueStages(std::uint64_t after, std::uint64_t before) override;
    void sampleCountersInBuffer(TLQCounterSampleBuffer* buffer, std::uint64_t sampleIndex,
                                bool barrier) override;

private:
    /// Also false when the command buffer has ended its encoder.
    bool takes(const char* method = __builtin_FUNCTION()) const {
        return isOpen(method) && _encoder->isOpen(method);
    }
    /// From the offset on, for the launch to come; at least `size` bytes, or nothing and a report.
    TLQ4BufferRange use(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t size,
                        bool writes, const char* method = __builtin_FUNCTION());
    void answer(Command::Kind question, Structure* structure, GantrelTellanBuffer* buffer,
                std::uint64_t offset, std::uint64_t size,
                const char* method = __builtin_FUNCTION());

    GantrelTellanDevice& builderDevice() const override { return *_device; }
    void useForBuilder(GantrelTellanResource& resource, bool writes) override;
    void launchBuilder(GantrelTellanBuffer& arguments) override;
    void refuse(const char* method, const char* reason) const override { fail(method, reason); }

    Ref<GantrelTellanComputeCommandEncoder> _encoder;
};
