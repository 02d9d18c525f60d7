/// Encoders of acceleration structures, by what those of both versions of the API have in common.
#pragma once

#include <vector>

#include "platform/gantrel/compute_encoder.h"
#include "tests/raytracing/built_scene.h"
#include "tests/support/commit_and_wait.h"

namespace Zarn {

// A step written against this class runs with either version of the API. The calls only encode:
// sizes, files and structures are there once the command buffer has completed, not when a method
// returns.
class StructureEncoder {
public:
    using Structure = GantrelTellanAccelerationStructure;
    using Descriptor = TLQAccelerationStructureDescriptor;
    /// Of instances, in the order of their descriptor; null for a structure of primitives.
    using Children = std::vector<Structure*>;
    /// A buffer from there on.
    struct Place {
        // The buffer is not owned and has to live until the commands have run.
        GantrelTellanBuffer* buffer;
        std::uint64_t offset = 0;
    };

    virtual ~StructureEncoder() = default;
    virtual void build(Structure& to, Descriptor& descriptor, Place scratch) = 0;
    // Default arguments follow the type of the expression, not that of the object, and the
    // overriders declare none. A call through ClassicEncoder or NextEncoder itself therefore has
    // to name the options; through this class it need not.
    virtual void refit(Structure& from, Descriptor& descriptor, Structure& to,
                       std::uint64_t options = ~0ull) = 0;
    virtual void copy(Structure& from, Structure& to) = 0;
    virtual void compact(Structure& from, Structure& to) = 0;
    // A null pointer selects the call for primitives; an empty list still counts as instances.
    virtual void serialize(Structure& from, const Children* children, Place to) = 0;
    virtual void deserialize(Structure& to, const Children* children, Place from) = 0;

    // ---- Sizes of 64 bits

    virtual void writeCompactedSize(Structure& of, Place to) = 0;
    virtual void writeSerializedSize(Structure& of, Place to) = 0;
    virtual void writeDeserializedSize(Place of, Place to) = 0;
};

/// What both versions call in the same way.
template <class Encoder>
class StructureEncoderOf : public StructureEncoder {
public:
    // The encoder is only borrowed: whoever made it keeps it alive and ends it.
    explicit StructureEncoderOf(Encoder& encoder) : _encoder(encoder) {}

    void copy(Structure& from, Structure& to) override {
        _encoder.copyAccelerationStructure(&from, &to);
    }
    void compact(Structure& from, Structure& to) override {
        _encoder.copyAndCompactAccelerationStructure(&from, &to);
    }

protected:
    Encoder& _encoder;
};

// Hands each Place on as a buffer and an offset, so these commands name the buffers they read and
// write.
class ClassicEncoder final : public StructureEncoderOf<_TLQAccelerationStructureCommandEncoder> {
public:
    using StructureEncoderOf::StructureEncoderOf;

    void build(Structure& to, Descriptor& descriptor, Place scratch) override {
        _encoder.buildAccelerationStructure(&to, &descriptor, scratch.buffer, scratch.offset);
    }
    void refit(Structure& from, Descriptor& descriptor, Structure& to,
               std::uint64_t options) override {
        // The shared refit takes no scratch, so none is passed on: a null buffer at offset 0.
        _encoder.refitAccelerationStructure(&from, &descriptor, &to, nullptr, 0, options);
    }
    void serialize(Structure& from, const Children* children, Place to) override {
        if (children) {
            _encoder.serializeInstanceAccelerationStructure(&from, *children, to.buffer, to.offset);
        } else {
            _encoder.serializePrimitiveAccelerationStructure(&from, to.buffer, to.offset);
        }
    }
    void deserialize(Structure& to, const Children* children, Place from) override {
        if (children) {
            _encoder.deserializeInstanceAccelerationStructure(&to, *children, from.buffer,
                                                              from.offset);
        } else {
            _encoder.deserializePrimitiveAccelerationStructure(&to, from.buffer, from.offset);
        }
    }
    void writeCompactedSize(Structure& of, Place to) override {
        // This call takes the type of the number to write. It has to be the 64-bit one, as readers
        // fetch a whole std::uint64_t from there.
        _encoder.writeCompactedAccelerationStructureSize(&of, to.buffer, to.offset,
                                                         TLQDataTypeULong);
    }
    void writeSerializedSize(Structure& of, Place to) override {
        _encoder.writeSerializedAccelerationStructureSize(&of, to.buffer, to.offset);
    }
    void writeDeserializedSize(Place of, Place to) override {
        _encoder.writeDeserializedAccelerationStructureSize(of.buffer, of.offset, to.buffer,
                                                            to.offset);
    }
};

// Turns each Place into a range of addresses. The commands then name no buffer, so whatever they
// use has to be made resident separately, as StructureMaker::runNext does.
class NextEncoder final : public StructureEncoderOf<GantrelTellan4ComputeCommandEncoder> {
public:
    using StructureEncoderOf::StructureEncoderOf;

    void build(Structure& to, Descriptor& descriptor, Place scratch) override {
        _encoder.buildAccelerationStructure(&to, &descriptor, rangeOf(scratch));
    }
    void refit(Structure& from, Descriptor& descriptor, Structure& to,
               std::uint64_t options) override {
        // The empty range takes the place of the scratch that the shared refit does not have.
        _encoder.refitAccelerationStructure(&from, &descriptor, &to, {}, options);
    }
    void serialize(Structure& from, const Children* children, Place to) override {
        if (children) {
            _encoder.serializeInstanceAccelerationStructure(&from, *children, rangeOf(to));
        } else {
            _encoder.serializePrimitiveAccelerationStructure(&from, rangeOf(to));
        }
    }
    void deserialize(Structure& to, const Children* children, Place from) override {
        if (children) {
            _encoder.deserializeInstanceAccelerationStructure(&to, *children, rangeOf(from));
        } else {
            _encoder.deserializePrimitiveAccelerationStructure(&to, rangeOf(from));
        }
    }
    void writeCompactedSize(Structure& of, Place to) override {
        _encoder.writeCompactedAccelerationStructureSize(&of, rangeOf(to));
    }
    void writeSerializedSize(Structure& of, Place to) override {
        _encoder.writeSerializedAccelerationStructureSize(&of, rangeOf(to));
    }
    void writeDeserializedSize(Place of, Place to) override {
        _encoder.writeDeserializedAccelerationStructureSize(rangeOf(of), rangeOf(to));
    }

private:
    static TLQ4BufferRange rangeOf(const Place& place) {
        // The range reaches to the end of the buffer: a place at 16 in a buffer of 4096 bytes
        // gives a length of 4080. The offset must not exceed the length, or the unsigned
        // difference wraps round to a huge one.
        return {place.buffer->gpuAddress() + place.offset, place.buffer->length() - place.offset};
    }
};

/// A device whose driver builds trees for a generation of the GPU's traversal. For 0 the host does.
struct StructureMaker {
    explicit StructureMaker(std::uint32_t generation)
        : device(generation ? deviceThatBuildsFor(generation) : newDevice()) {}

    /// In version 4, and waits.
    template <class Encode>
    void runNext(const std::vector<Ref<GantrelTellanBuffer>>& resident, Encode encode) const {
        // Allocator, command buffer and residency set are held until this method ends, and so
        // beyond the wait, because the GPU works with them until then.
        const auto allocator = device->newCommandAllocator();
        const auto buffer = device->newCommandBuffer();
        const auto set = device->newResidencySetWithDescriptor(nullptr);
        // The set is filled and committed before the command buffer uses it. A buffer missing from
        // the caller's list stays out of the set, and nothing else here adds it.
        for (const auto& used : resident) set->addAllocation(used.get());
        set->commit();
        buffer->beginCommandBufferWithAllocator(allocator.get());
        buffer->useResidencySet(set.get());
        const auto encoder = buffer->computeCommandEncoder();
        NextEncoder commands(*encoder);
        encode(commands);
        encoder->endEncoding();
        buffer->endCommandBuffer();
        // A failure returns from this method only; the caller goes on and has to look at
        // HasFailure. After success the CPU may read what the commands wrote.
        ASSERT_TRUE(commitAndWait(*device, *queueNext, *buffer));
        if (buffer->error()) ADD_FAILURE() << buffer->error()->description;
    }

    // Has to stay declared before the queues, since members are initialized in order of
    // declaration and both queues are made from it.
    const Ref<ZarnFenworDevice> device;
    const Ref<GantrelTellanCommandQueue> queue = device->newCommandQueue();
    const Ref<GantrelTellan4CommandQueue> queueNext = device->newTLQ4CommandQueue();
};

}  // namespace Zarn
