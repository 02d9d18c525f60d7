/*
 * Turns commands for acceleration structures into launches of the framework's own compute program,
 * through a compute encoder opened on the same command buffer. A public method first asks
 * `takes()`, checks buffers with `reaches()` or `use()`, and then hands the work to the inherited
 * builder. The builder comes back through two hooks: `useForBuilder` collects the resources of one
 * launch in `_uses`, and `launchBuilder` passes them on, empties the list and dispatches.
 * `initWithCommandBuffer` has to succeed before the first command, and `endEncoding` closes the
 * compute encoder along with this one.
 */
#include "platform/gantrel/structure_encoder.h"

#include "platform/gantrel/device.h"
#include "platform/tellan/tlq_descriptors.h"

using Encoder = GantrelStructureEncoder;

// ---- Its life

/// The command buffer's current encoder is the one for compute work, so that nobody else opens one.
bool Encoder::initWithCommandBuffer(GantrelTellanCommandBuffer* commandBuffer,
                                    TLQAccelerationStructurePassDescriptor* descriptor) {
    _device = commandBuffer->device();
    const auto program = commandBuffer->commandQueue()->structureProgram.pipeline(*_device);
    // Checked before the compute encoder is opened, so that a missing program leaves the command
    // buffer without a new encoder.
    if (!program) return false;
    const auto pass = descriptor ? descriptor->convertToComputePassDescriptor()
                                 : platform::make<TLQComputePassDescriptor>();
    pass->usedForRaytracingEmulation = true;
    _launcher = commandBuffer->computeCommandEncoderWithDescriptor(pass.get());
    // A cast across to another interface of the same object. It gives null when no encoder was
    // opened as well as when the opened one takes no tasks, so one check covers both.
    _tasks = dynamic_cast<GantrelTaskEncoder*>(_launcher.get());
    if (!_tasks) return false;
    commandBuffer->commandBufferStorage()->apiResources.add(program.get());
    // Set once for the encoder's whole life; the launches change only the buffer with their
    // arguments.
    _launcher->setComputePipelineState(program.get());
    _commandBuffer = commandBuffer;
    return true;
}

void Encoder::endEncoding() {
    if (!takes()) return;
    // Handed over only now, so that a label set in the middle of encoding still reaches the
    // compute encoder.
    _launcher->setLabel(label());
    _launcher->endEncoding();
    _commandBuffer = nullptr;
}

// ---- Launches

void Encoder::useForBuilder(GantrelTellanResource& resource, bool writes) {
    // A resource that is written counts as read too: 3 includes the bit of `usageRead`.
    constexpr std::uint64_t usageRead = 1, usageAll = 3;
    _commandBuffer->commandBufferStorage()->apiResources.add(&resource);
    _uses.push_back({&resource, writes ? usageAll : usageRead});
}

void Encoder::launchBuilder(GantrelTellanBuffer& arguments) {
    // The task has to begin before the dispatch, since its uses hold for the dispatches that
    // follow it. The list is emptied afterwards, so that the next launch names only its own
    // resources.
    _tasks->beginTask(_uses);
    _uses.clear();
    _launcher->setBuffer(&arguments, 0, platform::gpu::bvhCommandSlot);
    // One group of one thread: the program is launched once for each call.
    _launcher->dispatchThreads({1, 1, 1}, {1, 1, 1});
}

TLQ4BufferRange Encoder::use(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t size,
                             bool writes, const char* method) {
    // An empty range has address 0, and that is how callers recognize a refusal. Nothing has been
    // added to `_uses` by then.
    if (!reaches(buffer, offset, size, method)) return {};
    useForBuilder(*buffer, writes);
    // The range runs to the end of the buffer, not just over the `size` bytes asked for: offset 64
    // in a buffer of 256 bytes gives 192.
    return {buffer->gpuAddress() + offset, buffer->length() - offset};
}

// ---- Builds and copies

void Encoder::buildAccelerationStructure(Structure* structure,
                                         TLQAccelerationStructureDescriptor* descriptor,
                                         GantrelTellanBuffer* scratchBuffer,
                                         std::uint64_t scratchBufferOffset) {
    // The scratch buffer is only checked for room and never reaches `build`. A build whose scratch
    // range is too short is still turned down.
    if (takes() && reaches(scratchBuffer, scratchBufferOffset, scratchBytes)) {
        build(structure, descriptor);
    }
}

void Encoder::refitAccelerationStructure(Structure* structure,
                                         TLQAccelerationStructureDescriptor* descriptor,
                                         Structure* destination, GantrelTellanBuffer*,
                                         std::uint64_t, std::uint64_t options) {
    // The scratch buffer is ignored here, without even the check that a build makes.
    if (takes()) refit(structure, descriptor, destination, options);
}

void Encoder::copyAccelerationStructure(Structure* source, Structure* destination) {
    if (takes()) copy(source, destination);
}

/// There are no gaps in a tree that could be left out.
void Encoder::copyAndCompactAccelerationStructure(Structure* source, Structure* destination) {
    if (takes()) copy(source, destination);
}

// ---- Questions

void Encoder::answer(Command::Kind question, Structure* structure, GantrelTellanBuffer* buffer,
                     std::uint64_t offset, std::uint64_t size, const char* method) {
    // `method` is handed on by name to each call. Left to its default, it would be `answer` in
    // reports instead of the method that the application called.
    if (!takes(method)) return;
    const auto place = use(buffer, offset, size, true, method);
    // Cuts the range from `use` down to the answer itself, so that its length tells the width to
    // write: 8 or 4 bytes for a size, whatever room follows in the buffer.
    if (place.address) write(question, structure, {place.address, size}, method);
}

void Encoder::writeCompactedAccelerationStructureSize(Structure* structure,
                                                      GantrelTellanBuffer* buffer,
                                                      std::uint64_t offset,
                                                      std::uint64_t sizeDataType) {
    // Any type but `TLQDataTypeULong` gets 4 bytes. With 4 bytes left behind the offset, a 64-bit
    // answer is therefore refused and a 32-bit one accepted.
    answer(Command::Kind::writeUsedSize, structure, buffer, offset,
           sizeDataType == TLQDataTypeULong ? sizeof(std::uint64_t) : sizeof(std::uint32_t));
}

void Encoder::writeSerializedAccelerationStructureSize(Structure* structure,
                                                       GantrelTellanBuffer* buffer,
                                                       std::uint64_t sizeBufferOffset) {
    answer(Command::Kind::writeSerializedSize, structure, buffer, sizeBufferOffset,
           sizeof(std::uint64_t));
}

void Encoder::writeDeserializedAccelerationStructureSize(GantrelTellanBuffer* serialized,
                                                         std::uint64_t serializedOffset,
                                                         GantrelTellanBuffer* buffer,
                                                         std::uint64_t sizeBufferOffset) {
    if (!takes()) return;
    // This question is about a serialized file, not a structure, so `answer` does not fit. Both
    // ranges belong to the same launch: the header is read, the place written.
    const auto file = use(serialized, serializedOffset, sizeof(Zarn::SerializedHeader), false),
               place = use(buffer, sizeBufferOffset, sizeof(std::uint64_t), true);
    if (!file.address || !place.address) return;
    write(Command::Kind::writeDeserializedSize, file, {place.address, sizeof(std::uint64_t)});
}

void Encoder::writeAccelerationStructureSerializationData(Structure* structure,
                                                          GantrelTellanBuffer* buffer,
                                                          std::uint64_t offset) {
    answer(Command::Kind::writeSerializationData, structure, buffer, offset,
           sizeof(Zarn::BVHSerializationData));
}

void Encoder::writeAccelerationStructureTraversalDepth(Structure* structure,
                                                       GantrelTellanBuffer* buffer,
                                                       std::uint64_t offset) {
    answer(Command::Kind::writeDepth, structure, buffer, offset, sizeof(std::uint32_t));
}

// ---- Serialized structures

void Encoder::serializePrimitiveAccelerationStructure(Structure* structure,
                                                      GantrelTellanBuffer* buffer,
                                                      std::uint64_t serializedBufferOffset) {
    // The null pointer marks a primitive structure, which has no list of others. One byte is the
    // least that `use` can ask for; the range handed on still carries the real room up to the
    // buffer's end.
    if (takes()) serialize(structure, nullptr, use(buffer, serializedBufferOffset, 1, true));
}

void Encoder::serializeInstanceAccelerationStructure(Structure* structure,
                                                     Structures primitiveAccelerationStructures,
                                                     GantrelTellanBuffer* buffer,
                                                     std::uint64_t serializedBufferOffset) {
    if (!takes()) return;
    // The address of a parameter: the list lives only until this method returns, so nothing may
    // keep the pointer.
    serialize(structure, &primitiveAccelerationStructures,
              use(buffer, serializedBufferOffset, 1, true));
}

void Encoder::deserializePrimitiveAccelerationStructure(Structure* structure,
                                                        GantrelTellanBuffer* buffer,
                                                        std::uint64_t serializedBufferOffset) {
    // The mirror of serializing: here the buffer is only read, so its use is noted without
    // writing.
    if (takes()) deserialize(structure, nullptr, use(buffer, serializedBufferOffset, 1, false));
}

void Encoder::deserializeInstanceAccelerationStructure(Structure* structure,
                                                       Structures primitiveAccelerationStructures,
                                                       GantrelTellanBuffer* buffer,
                                                       std::uint64_t serializedBufferOffset) {
    if (!takes()) return;
    // As in `serializeInstanceAccelerationStructure`, the pointer to the list is good for this
    // call only.
    deserialize(structure, &primitiveAccelerationStructures,
                use(buffer, serializedBufferOffset, 1, false));
}
