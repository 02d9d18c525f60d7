/// Compute encoders for tools that sample running programs. They do what plain ones do, and tell
/// which programs ran, and where; they never share a record with plain ones.
#pragma once

#include "driver/compute/compute_encoder.h"
#include "driver/compute/compute_encoder_next.h"

/// A method that is one command to tools. Those that run programs of the driver have a name.
#define COMMAND(name, method, parameters, arguments)         \
    void method parameters override {                        \
        const Zarn::SampledCommand command(*_sampled, name); \
        Plain::method arguments;                             \
    }

// The methods made by COMMAND dereference _sampled, which is inherited and not declared here. So
// an object of this class must go through its own initWithCommandBuffer before anything is
// dispatched. Plain has to name the direct base, since the macro and the source file call the base
// through it.
class ZarnFenworFamilySampledComputeContext final : public ZarnFenworFamilyComputeContext {
public:
    // This is no override: it has one parameter more than the plain form and hides it. A call with
    // two arguments on this class therefore does not compile, which keeps callers from skipping
    // the step that creates _sampled. Sampling is a reference here, as there has to be a buffer to
    // list programs in.
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                               const Zarn::Fenwo::EncoderComputeServiceConfigA& config,
                               const Zarn::ProgramSampling& sampling);
    // Here sampling is a pointer and may be null, unlike at the first initialisation. The plain
    // encoder is set up again before the buffer is listed, and _sampled must exist already, as it
    // is not created here.
    void reInitWithCommandBuffer(ZarnFenworFamilyCommandBuffer* commandBuffer,
                                 const Zarn::Fenwo::EncoderComputeServiceConfigA& config,
                                 const Zarn::ProgramSampling* sampling) override;
    /// Empty unless the command buffer was made for it.
    Ref<_TLQProgramAddressTable> endEncodingAndRetrieveProgramAddressTable() override;

    using Plain = ZarnFenworFamilyComputeContext;
    // Each line becomes an override that makes a SampledCommand, calls the plain method and then
    // lets the SampledCommand go. It is a named local so that it lives until the plain method has
    // returned; a temporary would be gone before the call. The call is qualified with Plain, or
    // the override would call itself without end. Parameters and arguments stand in parentheses of
    // their own, so their commas do not split the macro's arguments: the second line ends in
    // Plain::dispatchThreads(grid, threads).
    COMMAND("", dispatchThreadgroups, (TLQSize threadgroups, TLQSize threads),
            (threadgroups, threads))
    COMMAND("", dispatchThreads, (TLQSize grid, TLQSize threads), (grid, threads))
    COMMAND("", dispatchThreadgroupsWithIndirectBuffer,
            (GantrelTellanBuffer * buffer, std::uint64_t offset, TLQSize threads),
            (buffer, offset, threads))
    COMMAND("", dispatchThreadsWithIndirectBuffer,
            (GantrelTellanBuffer * buffer, std::uint64_t offset), (buffer, offset))
    COMMAND("", executeCommandsInBuffer,
            (GantrelTellanIndirectCommandBuffer * commands, TLQRange range), (commands, range))
    COMMAND("", executeCommandsInBuffer,
            (GantrelTellanIndirectCommandBuffer * commands, GantrelTellanBuffer* ranges,
             std::uint64_t offset),
            (commands, ranges, offset))
};

// The same wrapping for the encoder of the next command buffer. The list is longer because this
// encoder also copies, fills and generates mipmaps, and those commands are sampled too. A method
// added to the base that runs programs needs a line here, or it runs without a SampledCommand from
// this class.
class ZarnFenworFamilySampledComputeContext_tlqnext final
    : public ZarnFenworFamilyComputeContext_tlqnext {
public:
    // Takes no sampling parameters, so it has the same signature as the plain form it calls. It
    // creates _sampled, which the methods below need.
    bool initWithCommandBuffer(ZarnFenworFamilyCommandBuffer_tlqnext* commandBuffer);
    // Ends the encoder itself, so the caller asks for the table instead of calling endEncoding,
    // and encodes nothing afterwards.
    Ref<_TLQProgramAddressTable> endEncodingAndRetrieveProgramAddressTable() override;

    using Plain = ZarnFenworFamilyComputeContext_tlqnext;
    // Overloads need a line each, since an override covers just one signature and hides the others
    // of its name. copyFromTexture has four: one writes to a buffer, and three write to a texture
    // and share one name for tools. copyFromBuffer has two with different names, because tools are
    // told the kind of destination and not the method. The macro is undefined after this class, so
    // it does not reach files that include this header.
    COMMAND("", dispatchThreadgroups, (TLQSize threadgroups, TLQSize threads),
            (threadgroups, threads))
    COMMAND("", dispatchThreads, (TLQSize grid, TLQSize threads), (grid, threads))
    COMMAND("", dispatchThreadgroupsWithIndirectBuffer, (std::uint64_t address, TLQSize threads),
            (address, threads))
    COMMAND("", dispatchThreadsWithIndirectBuffer, (std::uint64_t address), (address))
    COMMAND("", executeCommandsInBuffer,
            (GantrelTellanIndirectCommandBuffer * commands, TLQRange range), (commands, range))
    COMMAND("", executeCommandsInBuffer,
            (GantrelTellanIndirectCommandBuffer * commands, std::uint64_t range), (commands, range))

    COMMAND("driver-copy-from-buffer-to-buffer", copyFromBuffer,
            (GantrelTellanBuffer * source, std::uint64_t sourceOffset,
             GantrelTellanBuffer* destination, std::uint64_t destinationOffset, std::uint64_t size),
            (source, sourceOffset, destination, destinationOffset, size))
    COMMAND("driver-copy-from-buffer-to-texture", copyFromBuffer,
            (GantrelTellanBuffer * source, std::uint64_t offset, std::uint64_t bytesPerRow,
             std::uint64_t bytesPerImage, TLQSize size, GantrelTellanTexture* destination,
             std::uint64_t slice, std::uint64_t level, TLQOrigin origin, std::uint64_t options),
            (source, offset, bytesPerRow, bytesPerImage, size, destination, slice, level, origin,
             options))
    COMMAND("driver-copy-from-texture-to-buffer", copyFromTexture,
            (GantrelTellanTexture * source, std::uint64_t slice, std::uint64_t level,
             TLQOrigin origin, TLQSize size, GantrelTellanBuffer* destination, std::uint64_t offset,
             std::uint64_t bytesPerRow, std::uint64_t bytesPerImage, std::uint64_t options),
            (source, slice, level, origin, size, destination, offset, bytesPerRow, bytesPerImage,
             options))
    COMMAND("driver-copy-from-texture-to-texture", copyFromTexture,
            (GantrelTellanTexture * source, std::uint64_t sourceSlice, std::uint64_t sourceLevel,
             TLQOrigin sourceOrigin, TLQSize size, GantrelTellanTexture* destination,
             std::uint64_t slice, std::uint64_t level, TLQOrigin origin, std::uint64_t options),
            (source, sourceSlice, sourceLevel, sourceOrigin, size, destination, slice, level,
             origin, options))
    COMMAND("driver-copy-from-texture-to-texture", copyFromTexture,
            (GantrelTellanTexture * source, std::uint64_t sourceSlice, std::uint64_t sourceLevel,
             GantrelTellanTexture* destination, std::uint64_t slice, std::uint64_t level,
             std::uint64_t sliceCount, std::uint64_t levelCount),
            (source, sourceSlice, sourceLevel, destination, slice, level, sliceCount, levelCount))
    COMMAND("driver-copy-from-texture-to-texture", copyFromTexture,
            (GantrelTellanTexture * source, GantrelTellanTexture* destination),
            (source, destination))
    COMMAND("driver-copy-from-tensor", copyFromTensor,
            (GantrelTellanTensor * source, TLQTensorSlice sourceSlice,
             GantrelTellanTensor* destination, TLQTensorSlice slice),
            (source, sourceSlice, destination, slice))
    COMMAND("driver-fill-buffer", fillBuffer,
            (GantrelTellanBuffer * buffer, TLQRange range, std::uint8_t value),
            (buffer, range, value))
    COMMAND("driver-fill-buffer", fillBufferPattern4,
            (GantrelTellanBuffer * buffer, TLQRange range, std::uint32_t pattern),
            (buffer, range, pattern))
    COMMAND("driver-fill-texture", fillTexture,
            (GantrelTellanTexture * texture, std::uint64_t level, std::uint64_t slice,
             TLQRegion region, const void* bytes, std::uint64_t length),
            (texture, level, slice, region, bytes, length))
    COMMAND("driver-fill-texture", fillTexture,
            (GantrelTellanTexture * texture, std::uint64_t level, std::uint64_t slice,
             TLQRegion region, const TLQClearColor& color, std::uint64_t pixelFormat),
            (texture, level, slice, region, color, pixelFormat))
    COMMAND("driver-generate-mipmaps-for-texture", generateMipmapsForTexture,
            (GantrelTellanTexture * texture), (texture))
    COMMAND("driver-optimize-contents-for-gpu-access", optimizeContentsForGPUAccess,
            (GantrelTellanTexture * texture), (texture))
    COMMAND("driver-optimize-contents-for-gpu-access", optimizeContentsForGPUAccess,
            (GantrelTellanTexture * texture, std::uint64_t slice, std::uint64_t level),
            (texture, slice, level))
    COMMAND("driver-optimize-contents-for-cpu-access", optimizeContentsForCPUAccess,
            (GantrelTellanTexture * texture), (texture))
    COMMAND("driver-optimize-contents-for-cpu-access", optimizeContentsForCPUAccess,
            (GantrelTellanTexture * texture, std::uint64_t slice, std::uint64_t level),
            (texture, slice, level))
    COMMAND("driver-reset-commands-in-buffer", resetCommandsInBuffer,
            (GantrelTellanIndirectCommandBuffer * commands, TLQRange range), (commands, range))
    COMMAND("driver-copy-indirect-command-buffer", copyIndirectCommandBuffer,
            (GantrelTellanIndirectCommandBuffer * source, TLQRange range,
             GantrelTellanIndirectCommandBuffer* destination, std::uint64_t first),
            (source, range, destination, first))
    COMMAND("driver-optimize-indirect-command-buffer", optimizeIndirectCommandBuffer,
            (GantrelTellanIndirectCommandBuffer * commands, TLQRange range), (commands, range))
};

#undef COMMAND

namespace Zarn {

// Answers null when the encoder cannot be initialised, so the result has to be checked before use.
// Callers see just the general encoder type; the sampling happens through its virtual methods.
Ref<ComputeEncoder> newSampledComputeEncoder(ZarnFenworFamilyCommandBuffer& commandBuffer,
                                             const Fenwo::EncoderComputeServiceConfigA& config,
                                             const ProgramSampling& sampling);
// The type of the command buffer picks between the two functions. This one needs no configuration
// or sampling buffer: what was sampled is fetched at the end with
// endEncodingAndRetrieveProgramAddressTable. It can answer null as well.
Ref<ComputeEncoderNext> newSampledComputeEncoder(
    ZarnFenworFamilyCommandBuffer_tlqnext& commandBuffer);

}  // namespace Zarn
