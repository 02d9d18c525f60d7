/*
 * Records acceleration structure work into a compute encoder that it opens on the command buffer.
 * Builds, refits, copies and compacted sizes are checked and filed into batches, which flush()
 * later encodes in order with a boundary between them. Other commands go through useNow(), which
 * flushes first so that they come after the work already waiting. finish() does the last flush,
 * called from the compute encoder's beforeEnd or from the destructor, and clears _commandBuffer so
 * that it is not repeated.
 */
#include "driver/raytracing/gpu_encoder.h"

#include <algorithm>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/raytracing/bottom_up_builds.h"
#include "driver/raytracing/build_entry.h"
#include "driver/raytracing/refits.h"
#include "driver/raytracing/structure_copies.h"
#include "driver/raytracing/structure_export.h"
#include "driver/raytracing/top_down_builds.h"
#include "platform/gpu/bvh_geometry.h"

using Encoder = ZarnFenworFamilyRayTracingGPUBuilder;
using Zarn::BuilderBuffer;
using Zarn::BuilderStream;
using Zarn::DeferredBatch;

namespace {

// Lets a missing structure travel on as a null buffer, which use() then reports, so callers need
// no check of their own.
GantrelTellanBuffer* memoryOf(const GantrelTellanAccelerationStructure* structure) {
    return structure ? structure->buffer() : nullptr;
}

/// From the offset on.
BuilderBuffer builderBufferOf(GantrelTellanBuffer* buffer, std::uint64_t offset) {
    // The length is what remains behind the offset. An offset past the end would wrap the unsigned
    // subtraction, so serialize() and deserialize() get here only after useNow() has accepted the
    // range.
    return {buffer->gpuAddress() + offset, nullptr, buffer->length() - offset, buffer};
}

}  // namespace

// ---- Its life

/// The command buffer's current encoder is the one for compute work, so that nobody else opens one.
bool Encoder::initWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                                    TLQAccelerationStructurePassDescriptor* descriptor) {
    const auto pass = descriptor ? descriptor->convertToComputePassDescriptor()
                                 : platform::make<TLQComputePassDescriptor>();
    // The number is kept because flush() and encodeBoundary() depend on how many substreams the
    // pass was opened with.
    _substreams = std::uint32_t(commandBuffer->device()->maximumComputeSubstreams());
    pass->substreamCount = _substreams;
    _encoder = platform::cast<ZarnFenworFamilyComputeContext>(
        commandBuffer->computeCommandEncoderWithDescriptor(pass.get()));
    // On failure nothing below is set. finish() needs _stream, and the destructor calls it only
    // when _commandBuffer is set.
    if (!_encoder) return false;
    _launcher = _encoder;
    _commandBuffer = commandBuffer;
    _device = commandBuffer->device();
    _stream.emplace(*_encoder);
    // Work that waits has to be encoded while the compute encoder still accepts it, whoever ends
    // it. The callback holds a bare pointer to this object, so the destructor must remove it.
    _encoder->beforeEnd = [this] { finish(); };
    return true;
}

Encoder::~ZarnFenworFamilyRayTracingGPUBuilder() {
    // Applications may forget to end it: what waits is encoded all the same.
    if (_commandBuffer) finish();
    // The compute encoder is held by reference count and may outlive this object, which its
    // callback points to.
    if (_encoder) _encoder->beforeEnd = nullptr;
    // The base class would otherwise take the command buffer's encoder for this one.
    _commandBuffer = nullptr;
}

// The order matters: flush() still needs the open encoder and the stream, and the error can be set
// only before _commandBuffer is dropped. Clearing that pointer also keeps the destructor from
// finishing a second time.
void Encoder::finish() {
    flush();
    // Asked after the flush, so that a failure while the last batches are encoded is reported too.
    if (_stream->hasFailed()) {
        _commandBuffer->setError(
            platform::make<TLQError>("ZarnSubmission", 1, "No memory for acceleration structures"));
    }
    // Passed on only now, so that a label the application sets after creating the encoder still
    // arrives.
    _encoder->setLabel(label());
    _device = nullptr;
    _commandBuffer = nullptr;
}

// finish() is not called here, because ending the compute encoder triggers it through beforeEnd.
// That way there is one path, also when the command buffer ends the encoder itself.
void Encoder::endEncoding() {
    if (isOpen()) _encoder->endEncoding();
}

// ---- Batches

namespace {

/// Each group of launches gets a virtual substream of its own, which begins at the hardware's
/// first.
class Groups {
public:
    explicit Groups(ZarnFenworFamilyComputeContext& encoder) : _encoder(encoder) {}
    // Closes the last group. A batch that opened none must not end a virtual substream that never
    // began.
    ~Groups() {
        if (_began) _encoder.endVirtualSubstream();
    }
    // The first call begins the virtual substreams and later ones move on to the next. The
    // hardware substream is chosen after the switch, so it applies to the new group.
    void next(std::uint32_t substream) {
        if (_began) {
            _encoder.nextVirtualSubstream();
        } else {
            _encoder.beginVirtualSubstream();
        }
        _began = true;
        _encoder.setSubstream(substream);
    }

private:
    ZarnFenworFamilyComputeContext& _encoder;
    bool _began = false;
};

// Hands out the commands in runs of at most the given number, which must not be zero or the loop
// would never advance. With 600 commands and 256 at most, the runs are 256, 256 and 88. An empty
// list makes no call, so no group is opened for it.
template <class T, class Encode>
void eachChunk(const std::vector<T>& commands, std::size_t most, Encode encode) {
    const std::span all(commands);
    for (std::size_t first = 0; first < all.size(); first += most) {
        encode(all.subspan(first, std::min(most, all.size() - first)));
    }
}

}  // namespace

// The kinds may be encoded in any order, whatever order the application asked in, because
// getBatchForCommand() has already put conflicting commands into different batches.
void Encoder::encodeBatch(DeferredBatch& batch) {
    constexpr std::size_t atOnce = 256;
    // Substreams that the groups are placed on. Refits, compacting copies and compacted sizes name
    // 0 directly.
    constexpr std::uint32_t forCopies = 1, forSmallBuilds = 0, forBuilds = 1;
    auto& stream = *_stream;
    Groups groups(*_encoder);
    for (const auto& refit : batch.refits) {
        groups.next(0);
        encodeRefit(stream, refit);
    }
    // Plain copies are handed over many at a time and share a group per run, while each compacting
    // copy below gets a call and a group of its own.
    eachChunk(batch.copies, atOnce, [&](std::span<const DeferredBatch::Copy> copies) {
        groups.next(forCopies);
        encodeCopies(stream, copies);
    });
    for (const auto& copy : batch.compactingCopies) {
        groups.next(0);
        encodeCopyAndCompact(stream, copy);
    }
    eachChunk(batch.compactedSizes, atOnce, [&](std::span<const std::uint64_t> records) {
        groups.next(0);
        encodeWriteCompactedSizes(stream, records);
    });
    // Checked over the three lists together, since they share one group and an empty one should
    // not be opened.
    const bool buildsSmall = std::any_of(std::begin(batch.smallBuilds), std::end(batch.smallBuilds),
                                         [](const auto& builds) { return !builds.empty(); });
    if (buildsSmall) groups.next(forSmallBuilds);
    // The index tells encodeBuildSmallBVHs() which of the lists the builds come from, so it must
    // match the one they were filed under.
    for (std::uint32_t group = 0; group < std::size(batch.smallBuilds); ++group) {
        eachChunk(batch.smallBuilds[group], atOnce, [&](std::span<const Zarn::SmallBuild> builds) {
            encodeBuildSmallBVHs(stream, builds, group);
        });
    }
    for (const auto& build : batch.topDownBuilds) {
        groups.next(forBuilds);
        encodeTopDownBuild(stream, build);
    }
    for (const auto& build : batch.mediumBuilds) {
        groups.next(forBuilds);
        encodeBuildMediumBVH(stream, build);
    }
}

// Signals a progress value and then makes each substream wait for it, so that none starts on the
// next batch early. The counter is a member and goes on across flushes, so each boundary has a
// value of its own: 0, then 1, and so on.
void Encoder::encodeBoundary() {
    const auto progress = _progress++;
    _encoder->signalProgress(progress);
    for (std::uint32_t substream = 0; substream < _substreams; ++substream) {
        _encoder->setSubstream(substream);
        _encoder->waitForProgress(progress);
    }
}

void Encoder::flush() {
    // Taking the batches leaves the member empty, so commands that come after this flush start
    // with new ones.
    auto batches = _batches.take();
    for (auto& batch : batches) {
        // The first batch gets no boundary, so three batches have two between them. With fewer
        // than two substreams none is encoded.
        if (&batch != &batches.front() && _substreams >= 2) encodeBoundary();
        encodeBatch(batch);
    }
    _stream->forgetUses();
}

// ---- Builds

void Encoder::buildAccelerationStructure(Structure* structure,
                                         TLQAccelerationStructureDescriptor* descriptor,
                                         GantrelTellanBuffer* scratchBuffer,
                                         std::uint64_t scratchBufferOffset) {
    if (!isOpen()) return;
    // Must come before addBuild(), which works on the same stream and batches: flush() ends by
    // forgetting the uses noted so far.
    if (_stream->usesMuch()) flush();
    // Gives back null when the build was accepted, or else the text of what is wrong with it.
    const auto* const reason = Zarn::addBuild(
        *_stream, _batches, {structure, descriptor, scratchBuffer, scratchBufferOffset});
    if (reason) fail(__func__, reason);
}

/// Needs no scratch memory of the application's.
void Encoder::refitAccelerationStructure(Structure* structure,
                                         TLQAccelerationStructureDescriptor* descriptor,
                                         Structure* destination, GantrelTellanBuffer*,
                                         std::uint64_t, std::uint64_t options) {
    if (!isOpen()) return;
    if (!descriptor) return fail(__func__, "Something that is needed is missing");
    const auto* const reason = platform::gpu::whyNoTree(*descriptor);
    if (reason) return fail(__func__, reason);
    // Without a destination the structure is refitted in place. It then counts as both read and
    // written, so the refit waits behind whatever else touches it.
    auto* const target = destination ? destination : structure;
    if (!use({memoryOf(structure)}, {memoryOf(target)}, __func__)) return;
    // Reads the target's size, so it has to follow use(), which has turned away a missing target.
    if (!platform::gpu::hasRoomForKeyframes(target->size(), *descriptor)) {
        return fail(__func__, "The acceleration structure has fewer keyframes");
    }
    auto refit = prepareRefit(*_stream, {structure, descriptor, target, options});
    // A refit of instances is isolated: it depends on structures that are not among the ranges
    // given here, so overlaps alone could not order it.
    auto& batch =
        _batches.getBatchForCommand({structure, target, {}, refit.descriptor.isInstances()});
    batch.refits.push_back(std::move(refit));
}

// ---- Copies

bool Encoder::use(const Bytes& read, const Bytes& written, const char* method) {
    if (!isOpen(method)) return false;
    if (!read.buffer || !written.buffer) {
        fail(method, "Something that is needed is missing");
        return false;
    }
    // Structures are passed with neither offset nor size, so for them this asks for no bytes
    // beyond the buffer itself. Buffers of the application's bring the range that the command is
    // sure to touch.
    for (const auto& bytes : {read, written}) {
        if (!reaches(bytes.buffer, bytes.offset, bytes.size, method)) return false;
    }
    // Flushing after the two calls below would also forget the buffers of this command, which has
    // yet to be encoded.
    if (_stream->usesMuch()) flush();
    _stream->use(read.buffer, BuilderStream::reads);
    _stream->use(written.buffer, BuilderStream::writes);
    return true;
}

void Encoder::addCopy(Structure* source, Structure* destination, bool compacts,
                      const char* method) {
    if (!use({memoryOf(source)}, {memoryOf(destination)}, method)) return;
    // Follows use(), so both structures are known to exist here and when their ranges are taken
    // below.
    if (!Zarn::isCopyable({source, destination})) {
        return fail(method, "An acceleration structure is too large to be copied");
    }
    // The source is only read, so two copies from one structure to separate destinations can share
    // a batch, while a copy of a structure whose build still waits goes behind that build.
    auto& batch = _batches.getBatchForCommand({source, destination});
    auto& copies = compacts ? batch.compactingCopies : batch.copies;
    copies.push_back({source, destination});
}

void Encoder::copyAccelerationStructure(Structure* source, Structure* destination) {
    // Named here and not in addCopy(), so that a failure is reported under the method that the
    // application called.
    addCopy(source, destination, false, __func__);
}

void Encoder::copyAndCompactAccelerationStructure(Structure* source, Structure* destination) {
    addCopy(source, destination, true, __func__);
}

void Encoder::writeCompactedAccelerationStructureSize(Structure* structure,
                                                      GantrelTellanBuffer* buffer,
                                                      std::uint64_t offset,
                                                      std::uint64_t sizeDataType) {
    // Any type other than TLQDataTypeULong gets four bytes. The same width is used for the range
    // check, for the overlaps and for the record.
    const std::uint32_t bytes = sizeDataType == TLQDataTypeULong ? 8 : 4;
    if (!use({memoryOf(structure)}, {buffer, offset, bytes}, __func__)) return;
    // There is no destination structure; the written range is the answer in the buffer. Reading
    // the structure puts this behind a waiting build, refit or copy that writes it.
    auto& batch =
        _batches.getBatchForCommand({structure, nullptr, {buffer->gpuAddress(), offset, bytes}});
    // The record is made now, and only its address waits in the batch until
    // encodeWriteCompactedSizes() gets it.
    batch.compactedSizes.push_back(
        newCompactedSizeParams(*_stream, *structure, buffer->gpuAddress() + offset, bytes));
}

// ---- Questions

void Encoder::writeSerializedAccelerationStructureSize(Structure* structure,
                                                       GantrelTellanBuffer* buffer,
                                                       std::uint64_t sizeBufferOffset) {
    const Bytes answer{buffer, sizeBufferOffset, sizeof(std::uint64_t)};
    // Flushing first puts a build of this structure that still waits ahead of the question about
    // it.
    if (!useNow({memoryOf(structure)}, answer, __func__)) return;
    encodeSerializedSize(*_stream, *structure, buffer->gpuAddress() + sizeBufferOffset);
}

void Encoder::writeDeserializedAccelerationStructureSize(GantrelTellanBuffer* serialized,
                                                         std::uint64_t serializedOffset,
                                                         GantrelTellanBuffer* buffer,
                                                         std::uint64_t sizeBufferOffset) {
    // Only the header has to lie within the serialized buffer, as it is the one part that is
    // declared as read.
    const Bytes header{serialized, serializedOffset, sizeof(Zarn::SerializedHeader)},
        answer{buffer, sizeBufferOffset, sizeof(std::uint64_t)};
    if (!useNow(header, answer, __func__)) return;
    encodeDeserializedSize(*_stream, serialized->gpuAddress() + serializedOffset,
                           buffer->gpuAddress() + sizeBufferOffset);
}

void Encoder::writeAccelerationStructureSerializationData(Structure* structure,
                                                          GantrelTellanBuffer* buffer,
                                                          std::uint64_t offset) {
    const Bytes answer{buffer, offset, sizeof(Zarn::BVHSerializationData)};
    if (!useNow({memoryOf(structure)}, answer, __func__)) return;
    encodeSerializationData(*_stream, *structure, buffer->gpuAddress() + offset);
}

void Encoder::writeAccelerationStructureTraversalDepth(Structure* structure,
                                                       GantrelTellanBuffer* buffer,
                                                       std::uint64_t offset) {
    const Bytes answer{buffer, offset, sizeof(std::uint32_t)};
    if (!useNow({memoryOf(structure)}, answer, __func__)) return;
    encodeTraversalDepth(*_stream, *structure, buffer->gpuAddress() + offset);
}

// ---- Serialized structures

void Encoder::serialize(Structure* structure, const Structures* children,
                        GantrelTellanBuffer* buffer, std::uint64_t offset, const char* method) {
    // How long the whole result gets is not known here, so only room for the header is required.
    // encodeSerialize() receives the remaining length of the buffer along with its address.
    const Bytes file{buffer, offset, sizeof(Zarn::SerializedHeader)};
    if (!useNow({memoryOf(structure)}, file, method)) return;
    encodeSerialize(*_stream, *structure, children, builderBufferOf(buffer, offset));
}

void Encoder::deserialize(Structure* structure, const Structures* children,
                          GantrelTellanBuffer* buffer, std::uint64_t offset, const char* method) {
    // The roles are swapped against serialize(): the buffer is read and the structure's memory is
    // written.
    const Bytes file{buffer, offset, sizeof(Zarn::SerializedHeader)};
    if (!useNow(file, {memoryOf(structure)}, method)) return;
    encodeDeserialize(*_stream, *structure, children, builderBufferOf(buffer, offset));
}

void Encoder::serializePrimitiveAccelerationStructure(Structure* structure,
                                                      GantrelTellanBuffer* buffer,
                                                      std::uint64_t serializedBufferOffset) {
    serialize(structure, nullptr, buffer, serializedBufferOffset, __func__);
}

void Encoder::serializeInstanceAccelerationStructure(Structure* structure,
                                                     Structures primitiveAccelerationStructures,
                                                     GantrelTellanBuffer* buffer,
                                                     std::uint64_t serializedBufferOffset) {
    // The pointer leads to this method's own parameter, so it is valid only until the call
    // returns. A null pointer marks the primitive case.
    serialize(structure, &primitiveAccelerationStructures, buffer, serializedBufferOffset,
              __func__);
}

void Encoder::deserializePrimitiveAccelerationStructure(Structure* structure,
                                                        GantrelTellanBuffer* buffer,
                                                        std::uint64_t serializedBufferOffset) {
    deserialize(structure, nullptr, buffer, serializedBufferOffset, __func__);
}

void Encoder::deserializeInstanceAccelerationStructure(Structure* structure,
                                                       Structures primitiveAccelerationStructures,
                                                       GantrelTellanBuffer* buffer,
                                                       std::uint64_t serializedBufferOffset) {
    deserialize(structure, &primitiveAccelerationStructures, buffer, serializedBufferOffset,
                __func__);
}

// ---- Exported trees

bool Encoder::writeGenericBVHStructureSizesOfAccelerationStructure(Structure* structure,
                                                                   TLQGenericBVHSizes* into) {
    // The structure is tested here because its buffer is fetched directly below, without
    // memoryOf().
    if (!isOpen() || !structure || !into || !Zarn::isGenericVersion(into->version)) {
        return false;
    }
    // The GPU writes the sizes into this buffer first, as they are not known until the commands
    // have run. Should it be null, useNow() turns it away.
    const auto sizes = _device->newBufferWithLength(sizeof into->sizes, 0);
    if (!useNow({structure->buffer()}, {sizes.get()}, __func__)) return false;
    encodeWriteGenericSizes(*_stream, *structure, into->version, sizes->gpuAddress());
    // The handler holds references to the buffer and to the caller's object, so both last until
    // completion. The caller must not read the sizes before the command buffer has completed, even
    // though this returns true at once.
    static_cast<GantrelTellanCommandBuffer&>(*_commandBuffer)
        .addCompletedHandler([sizes, result = Ref(into)](GantrelTellanCommandBuffer*) {
            std::memcpy(&result->sizes, sizes->contents(), sizeof result->sizes);
        });
    return true;
}

bool Encoder::writeGenericBVHStructureOfAccelerationStructure(Structure* structure,
                                                              TLQGenericBVHBuffers* into) {
    if (!isOpen() || !structure || !into || !Zarn::isGenericVersion(into->version)) {
        return false;
    }
    // The structure's buffer stands on both sides because use() refuses a missing one.
    if (!useNow({structure->buffer()}, {structure->buffer()}, __func__)) return false;
    encodeWriteGenericBVHStructures(*_stream, *structure, *into);
    return true;
}

// ---- Who makes them

namespace Zarn {

// Installs the function that makes these encoders. It returns null when no compute encoder could
// be opened, so a half-initialized object is never handed out.
void addAccelerationStructureEncoder(EncoderFactories& factories) {
    factories.accelerationStructure = [](ZarnFenworFamilyCommandBuffer& commandBuffer,
                                         TLQAccelerationStructurePassDescriptor* descriptor)
        -> Ref<_TLQAccelerationStructureCommandEncoder> {
        auto encoder = platform::make<ZarnFenworFamilyRayTracingGPUBuilder>();
        if (!encoder->initWithCommandBuffer(&commandBuffer, descriptor)) return nullptr;
        return encoder;
    };
}

}  // namespace Zarn
