/*
 * Checks what applications ask of a blit encoder and passes it on to BlitContext, to the commands
 * or to the kernels. Textures go through levelOf, storedLevelOf or regionOf, and the rows of
 * buffers through rowsIn, which needs a checked region first. These return nothing if the command
 * must not run, and report a failure unless there is simply nothing to do. The checks come before
 * commandsFor, so a command that they refuse never asks for it.
 */
#include "driver/blit/blit_operations.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>
#include <vector>

#include "driver/blit/tensor_copy.h"
#include "driver/blit/uber_blit.h"
#include "driver/common/bits.h"
#include "driver/device/fenwor_device.h"
#include "driver/device/telemetry.h"
#include "driver/indirect/command_buffer.h"
#include "driver/resources/tensor.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "platform/runtime/within.h"

namespace Zarn {
namespace {

// The offset is added without a check, so it has to lie in the buffer already. Callers with an
// offset from the application ask reaches first.
BlitMemory memoryOf(GantrelTellanBuffer& buffer, std::uint64_t offset) {
    return {&buffer, buffer.gpuAddress() + offset};
}

/// Textures may have no memory, and planes of video no texels that a copy could count. In tiles,
/// there are texels that no program knows.
bool hasKnownTexels(const BlitTexturePlace& place, std::uint32_t planes) {
    // The number of planes must not exceed the entries of planeBytesPerElement, as first does not
    // check it. One plane is enough to copy a level; work on the stored contents asks for all of
    // them. A kernel code of 0 means that no program knows the size.
    const auto& texture = place.impl();
    const auto sizes = std::span(texture.format.planeBytesPerElement).first(planes);
    return texture.params.storageMode != TLQStorageModeMemoryless &&
           std::ranges::count(sizes, 0) == 0 &&
           formatOf(place, aliasOf(place, BlitFormatAliasType::size)).kernelCode != 0;
}

}  // namespace

// ---- What the application names

template <class Encoder>
std::optional<BlitTexturePlace> BlitOperations<Encoder>::levelOf(GantrelTellanTexture* texture,
                                                                 std::uint64_t slice,
                                                                 std::uint64_t level,
                                                                 const char* method) const {
    const char* reason = "There is no texture";
    if (texture) {
        auto& known = static_cast<ZarnFenworFamilyTexture&>(*texture);
        // The place holds 32 bits of each index, but the next line compares the full 64. A slice
        // of 2^32 would be cut to 0 here and is still refused, so a shortened index never gets
        // out.
        const BlitTexturePlace place{known, std::uint32_t(slice), std::uint32_t(level)};
        if (slice >= known.impl()->sliceCount() || level >= texture->mipmapLevelCount()) {
            reason = "The texture has no such level or slice";
        } else if (hasKnownTexels(place, 1)) {
            return place;
        } else {
            reason = "The texture has no texels that can be copied";
        }
    }
    this->fail(method, reason);
    return {};
}

// Stricter than levelOf, as every plane must have known texels, but quieter: a texture that fails
// this, such as a memoryless one, is skipped without a failure. A missing texture or a wrong slice
// or level still gets its report from levelOf.
template <class Encoder>
std::optional<BlitTexturePlace> BlitOperations<Encoder>::storedLevelOf(
    GantrelTellanTexture* texture, std::uint64_t slice, std::uint64_t level,
    const char* method) const {
    if (texture) {
        auto& known = static_cast<ZarnFenworFamilyTexture&>(*texture);
        if (!hasKnownTexels({known}, known.impl()->format.planeCount)) return {};
    }
    return levelOf(texture, slice, level, method);
}

template <class Encoder>
std::optional<BlitTexturePlace> BlitOperations<Encoder>::regionOf(
    GantrelTellanTexture* texture, std::uint64_t slice, std::uint64_t level,
    const TLQOrigin& origin, const TLQSize& wanted, std::uint64_t options,
    const char* method) const {
    auto place = levelOf(texture, slice, level, method);
    if (!place) return {};
    const auto size = sizeInside(place->impl(), wanted);
    // An empty region is no failure. This comes before the check of the origin, so an empty region
    // outside the texture is passed over quietly too.
    if (size.width == 0 || size.height == 0 || size.depth == 0) return {};
    // The last blocks of a level may be larger than what is left of it.
    const auto [width, height, depth] = place->levelSize();
    const auto& format = place->impl().format;
    using platform::isWithin;
    // A level 10 texels wide with blocks of 4 counts as 12, so 4 texels from x = 8 are accepted
    // although only 2 are left. Depth has no blocks and is compared as it is.
    if (!isWithin(origin.x, size.width, roundUp(width, format.blockWidth)) ||
        !isWithin(origin.y, size.height, roundUp(height, format.blockHeight)) ||
        !isWithin(origin.z, size.depth, depth)) {
        this->fail(method, "The region leaves the texture");
        return {};
    }
    place->origin = origin;
    // The condition becomes the plane number: 1 for stencil, 0 for everything else. The option has
    // no effect on formats without a stencil plane.
    place->plane = (options & TLQBlitOptionsStencil) != 0 && format.hasStencilPlane();
    return place;
}

template <class Encoder>
std::optional<BlitBuffer> BlitOperations<Encoder>::rowsIn(
    GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t bytesPerRow,
    std::uint64_t bytesPerImage, const BlitTexturePlace& region, const TLQSize& wanted,
    bool isWritten, const char* method) const {
    const auto size = sizeInside(region.impl(), wanted);
    // The qualifier is needed, because the member function of the same name hides the free one.
    // From here on, width and height count elements of the format, which can be blocks, so rows
    // are measured in what is really stored.
    const auto elements = Zarn::regionOf(region.impl(), size);
    const auto rowBytes = std::uint64_t(elements.width) * region.texelBytes();
    constexpr std::uint64_t mostRowBytes = ~0u;  // programs count them with 32 bits
    // A single row or image has no distance to the next, whatever is said of it.
    if (elements.height == 1 && (bytesPerRow < rowBytes || bytesPerRow > mostRowBytes)) {
        bytesPerRow = rowBytes;
    }
    if (bytesPerRow < rowBytes) {
        this->fail(method, "The rows overlap");
        return {};
    }
    if (elements.height > 1 && bytesPerRow > mostRowBytes) {
        this->fail(method, "The rows lie too far apart");
        return {};
    }
    std::uint64_t bytes = 0, images = 0;
    // The bytes from the first to the end of the last row, without the gap behind it. With 4 rows
    // of 64 bytes that lie 256 apart, and 2 images 1024 apart, this is 768 + 1024 + 64 = 1856. The
    // application chooses the distances, so each step can overflow; the largest number then stands
    // for the length, and reaches refuses it.
    const bool isTooLong =
        __builtin_mul_overflow(bytesPerRow, std::uint64_t(elements.height - 1), &bytes) ||
        __builtin_mul_overflow(bytesPerImage, size.depth - 1, &images) ||
        __builtin_add_overflow(bytes, images, &bytes) ||
        __builtin_add_overflow(bytes, rowBytes, &bytes);
    if (!this->reaches(buffer, offset, isTooLong ? ~std::uint64_t(0) : bytes, method)) return {};
    // Several slices may be filled from one image. Written ones lie behind each other, or the rows
    // of all between two of one.
    const bool areApart = bytesPerImage >= bytesPerRow * (elements.height - 1) + rowBytes ||
                          (bytesPerImage >= rowBytes && bytesPerRow >= images + rowBytes);
    // Only written images must be apart, as threads would otherwise write the same bytes in no
    // certain order. Reading one image for several slices, with a distance of 0, is allowed.
    if (isWritten && size.depth > 1 && !areApart) {
        this->fail(method, "The images overlap");
        return {};
    }
    return BlitBuffer{memoryOf(*buffer, offset), bytesPerRow, bytesPerImage};
}

template <class Encoder>
bool BlitOperations<Encoder>::matches(const BlitTexturePlace& destination,
                                      const BlitTexturePlace& source, const char* method) const {
    if (haveEqualTexels(destination.impl(), source.impl())) return true;
    // This only chooses the message; the copy is refused in either case.
    const bool hasPlanes = source.impl().format.video && source.impl().format.planeCount > 1;
    this->fail(method, hasPlanes ? "Planes of video are copied one by one, as textures of their own"
                                 : "The texels of the textures have no common size");
    return false;
}

template <class Encoder>
void BlitOperations<Encoder>::onAllLevels(GantrelTellanTexture* texture, LevelOperation operation,
                                          const char* method) {
    // One check stands for all levels, because whether texels are known is asked of the texture as
    // a whole. The operation then gets the complete list in one call, slice by slice: 2 slices
    // with 3 levels make 6 places.
    const auto first = storedLevelOf(texture, 0, 0, method);
    if (!first) return;
    std::vector<BlitTexturePlace> levels;
    for (std::uint32_t slice = 0; slice < first->impl().sliceCount(); ++slice) {
        for (std::uint32_t level = 0; level < texture->mipmapLevelCount(); ++level) {
            levels.push_back({first->texture, slice, level});
        }
    }
    (BlitContext(commandsFor(texture)).*operation)(levels);
}

template <class Encoder>
void BlitOperations<Encoder>::onLevel(GantrelTellanTexture* texture, std::uint64_t slice,
                                      std::uint64_t level, LevelOperation operation,
                                      const char* method) {
    const auto place = storedLevelOf(texture, slice, level, method);
    // The list of one points into the local optional, so the operation can use it only until it
    // returns.
    if (place) (BlitContext(commandsFor(texture)).*operation)({&*place, 1});
}

// ---- Copies

template <class Encoder>
void BlitOperations<Encoder>::copyFromBuffer(GantrelTellanBuffer* source,
                                             std::uint64_t sourceOffset,
                                             GantrelTellanBuffer* destination,
                                             std::uint64_t destinationOffset, std::uint64_t size) {
    const UserCommand command(toldContext());
    // The order counts: an encoder that takes no blits is sorted out before either range is looked
    // at, and the second buffer is not checked once the first has failed.
    if (!takesBlits() || !this->reaches(source, sourceOffset, size) ||
        !this->reaches(destination, destinationOffset, size)) {
        return;
    }
    BlitContext(commandsFor(nullptr))
        .copyBufferToBuffer(memoryOf(*destination, destinationOffset),
                            memoryOf(*source, sourceOffset), size);
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromBuffer(GantrelTellanBuffer* source,
                                             std::uint64_t sourceOffset, std::uint64_t bytesPerRow,
                                             std::uint64_t bytesPerImage, TLQSize size,
                                             GantrelTellanTexture* destination, std::uint64_t slice,
                                             std::uint64_t level, TLQOrigin origin,
                                             std::uint64_t options) {
    const UserCommand command(toldContext());
    if (!takesBlits()) return;
    const auto to = regionOf(destination, slice, level, origin, size, options);
    if (!to) return;
    // The region comes first because rowsIn takes the size of texels and blocks from it. The
    // buffer is only read, so its images may overlap.
    const auto from = rowsIn(source, sourceOffset, bytesPerRow, bytesPerImage, *to, size, false);
    if (from) BlitContext(commandsFor(destination)).copyBufferToTexture(*to, size, *from);
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromTexture(GantrelTellanTexture* source, std::uint64_t slice,
                                              std::uint64_t level, TLQOrigin origin, TLQSize size,
                                              GantrelTellanBuffer* destination,
                                              std::uint64_t destinationOffset,
                                              std::uint64_t bytesPerRow,
                                              std::uint64_t bytesPerImage, std::uint64_t options) {
    const UserCommand command(toldContext());
    if (!takesBlits()) return;
    const auto from = regionOf(source, slice, level, origin, size, options);
    if (!from) return;
    // The same check as in the other direction, but the buffer is written now, so overlapping
    // images are refused.
    const auto to =
        rowsIn(destination, destinationOffset, bytesPerRow, bytesPerImage, *from, size, true);
    if (to) BlitContext(commandsFor(source)).copyTextureToBuffer(*to, *from, size);
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromTexture(GantrelTellanTexture* source,
                                              std::uint64_t sourceSlice, std::uint64_t sourceLevel,
                                              TLQOrigin sourceOrigin, TLQSize size,
                                              GantrelTellanTexture* destination,
                                              std::uint64_t destinationSlice,
                                              std::uint64_t destinationLevel,
                                              TLQOrigin destinationOrigin, std::uint64_t) {
    const UserCommand command(toldContext());
    if (!takesBlits()) return;
    const auto from = regionOf(source, sourceSlice, sourceLevel, sourceOrigin, size);
    if (!from) return;
    // The same size is checked against each texture by itself, since their levels and blocks can
    // differ. Only when both regions are valid are the texels compared.
    const auto to =
        regionOf(destination, destinationSlice, destinationLevel, destinationOrigin, size);
    if (!to || !matches(*to, *from)) return;
    BlitContext(commandsFor(source, destination)).copyTextureRegion(*to, *from, size);
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromTexture(GantrelTellanTexture* source,
                                              std::uint64_t sourceSlice, std::uint64_t sourceLevel,
                                              GantrelTellanTexture* destination,
                                              std::uint64_t destinationSlice,
                                              std::uint64_t destinationLevel,
                                              std::uint64_t sliceCount, std::uint64_t levelCount) {
    const UserCommand command(toldContext());
    if (!takesBlits() || sliceCount == 0 || levelCount == 0) return;
    const auto from = levelOf(source, sourceSlice, sourceLevel);
    if (!from) return;
    const auto to = levelOf(destination, destinationSlice, destinationLevel);
    if (!to || !matches(*to, *from)) return;
    // Both textures must hold the whole run of slices and levels, not just the first that levelOf
    // has checked. Beginning at slice 2 of 5, a count of 3 fits and 4 does not. This also bounds
    // the counts before they are cut to 32 bits below.
    const auto has = [&](const BlitTexturePlace& first) {
        return platform::isWithin(first.slice, sliceCount, first.impl().sliceCount()) &&
               platform::isWithin(first.level, levelCount, first.texture.mipmapLevelCount());
    };
    if (!has(*from) || !has(*to)) {
        return this->fail(__func__, "The texture has no such level or slice");
    }
    BlitContext(commandsFor(source, destination))
        .copyTextureToTexture(*to, *from, std::uint32_t(sliceCount), std::uint32_t(levelCount));
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromTexture(GantrelTellanTexture* source,
                                              GantrelTellanTexture* destination) {
    const UserCommand command(toldContext());
    if (!takesBlits()) return;
    const auto from = levelOf(source, 0, 0);
    if (!from) return;
    const auto to = levelOf(destination, 0, 0);
    if (!to || !matches(*to, *from)) return;
    // Which levels have equal sizes is found out by copyTexture itself, so this failure is
    // reported after the commands were asked for, unlike those above.
    if (!BlitContext(commandsFor(source, destination)).copyTexture(to->texture, from->texture)) {
        this->fail(__func__, "The textures have no level of the same size");
    }
}

template <class Encoder>
void BlitOperations<Encoder>::copyFromTensor(GantrelTellanTensor* source,
                                             TLQTensorSlice sourceSlice,
                                             GantrelTellanTensor* destination,
                                             TLQTensorSlice destinationSlice) {
    const UserCommand command(toldContext());
    if (!takesBlits()) return;
    if (!source || !destination) return this->fail(__func__, "There is no tensor");
    const auto& from = static_cast<ZarnFenworFamilyTensor&>(*source);
    const auto& to = static_cast<ZarnFenworFamilyTensor&>(*destination);
    // The places are made only once both tensors are known to exist. An empty slice on either side
    // ends the command without a failure, before the shapes are compared.
    const TensorPlace read{from.impl(), sourceSlice}, written{to.impl(), destinationSlice};
    if (read.isEmpty() || written.isEmpty()) return;
    const auto copy = planTensorCopy(written, read);
    if (!copy) return this->fail(__func__, "The slices differ, or are no whole bytes of a tensor");
    constexpr std::uint64_t mostThreads = ~0u;
    // A launch has 32 bits for its threads. Without this check a plan of 2^32 threads would be cut
    // to 0 and copy nothing.
    if (copy->threads > mostThreads) {
        return this->fail(__func__, "More elements than the GPU can count");
    }
    // Only the offset of each tensor in its memory is added here. Where the slices begin is not
    // part of these addresses and has to come from the plan.
    kernels().copyTensor(memoryOf(*to.memory(), to.impl().byteOffset()),
                         memoryOf(*from.memory(), from.impl().byteOffset()), *copy);
}

// ---- Fills

template <class Encoder>
void BlitOperations<Encoder>::fill(GantrelTellanBuffer* buffer, TLQRange range,
                                   std::span<const std::uint8_t> pattern) {
    // The range is checked before its length is looked at, so an empty range does not hide a
    // failure that reaches finds. An empty range that passes ends here without any command.
    if (!this->reaches(buffer, range.location, range.length) || range.length == 0) return;
    commandsFor(nullptr).commands.fillBuffer(memoryOf(*buffer, range.location), range.length,
                                             pattern);
}

template <class Encoder>
void BlitOperations<Encoder>::fillBuffer(GantrelTellanBuffer* buffer, TLQRange range,
                                         std::uint8_t value) {
    const UserCommand command(toldContext());
    // The pattern points to the parameter, which lives until fill returns. A single byte is simply
    // the shortest pattern.
    if (takesBlits()) fill(buffer, range, {&value, 1});
}

template <class Encoder>
void BlitOperations<Encoder>::fillBufferPattern4(GantrelTellanBuffer* buffer, TLQRange range,
                                                 std::uint32_t pattern) {
    const UserCommand command(toldContext());
    if (!takesBlits()) return;
    std::array<std::uint8_t, sizeof pattern> bytes;
    // The bytes are taken in the order in which memory holds them, so that the filled buffer reads
    // back as the same number: on a little-endian processor 0x11223344 becomes 44, 33, 22, 11.
    std::memcpy(bytes.data(), &pattern, sizeof pattern);
    fill(buffer, range, bytes);
}

template <class Encoder>
void BlitOperations<Encoder>::fillTexture(GantrelTellanTexture* texture, std::uint64_t level,
                                          std::uint64_t slice, TLQRegion region, const void* bytes,
                                          std::uint64_t length) {
    const UserCommand command(toldContext());
    if (!takesBlits()) return;
    // This method takes the level before the slice, and regionOf the slice before the level. Both
    // are plain 64-bit numbers, so the compiler would not notice if they were exchanged.
    const auto place = regionOf(texture, slice, level, region.origin, region.size);
    if (!place) return;
    // Tested after the region, so a fill of an empty region needs no texel and is no failure.
    if (!bytes || length == 0) return this->fail(__func__, "There is no texel to fill with");
    // Version 4 does not interrupt its pass without need.
    const bool staysInPass =
        std::is_same_v<Encoder, ComputeEncoderNext> && canFillWithKernels(*place, region.size);
    // Where kernels can do the fill, no texture is named to commandsFor, and the compute pass goes
    // on. The other encoder always names it, whatever canFillWithKernels would say.
    BlitContext(commandsFor(staysInPass ? nullptr : texture))
        .fillTexture(*place, region.size,
                     {static_cast<const std::uint8_t*>(bytes), std::size_t(length)});
}

template <class Encoder>
void BlitOperations<Encoder>::generateMipmapsForTexture(GantrelTellanTexture* texture) {
    const UserCommand command(toldContext());
    // The place itself is not needed. The call makes sure that the texture exists before it is
    // dereferenced below, and leaves out textures whose stored texels no program knows.
    if (!takesBlits() || !storedLevelOf(texture, 0, 0)) return;
    // Counted only after the checks, so refused requests do not appear as use of the feature.
    static_cast<ZarnFenworFamilyDevice*>(this->device())
        ->telemetry()
        .use(TelemetryFeature::MipmapGen);
    BlitContext(commandsFor(texture))
        .generateMipmaps(static_cast<ZarnFenworFamilyTexture&>(*texture));
}

// ---- Compressed textures

template <class Encoder>
void BlitOperations<Encoder>::optimizeContentsForGPUAccess(GantrelTellanTexture* texture) {
    // Both directions share onAllLevels and onLevel and differ only in the BlitContext method that
    // they pass. New work on levels can be added the same way and gets the same checks.
    if (takesBlits()) onAllLevels(texture, &BlitContext::optimizeContentsForCompressedAccess);
}

template <class Encoder>
void BlitOperations<Encoder>::optimizeContentsForGPUAccess(GantrelTellanTexture* texture,
                                                           std::uint64_t slice,
                                                           std::uint64_t level) {
    // Here the application names slice and level, so onLevel checks these two instead of the first
    // level.
    if (!takesBlits()) return;
    onLevel(texture, slice, level, &BlitContext::optimizeContentsForCompressedAccess);
}

template <class Encoder>
void BlitOperations<Encoder>::optimizeContentsForCPUAccess(GantrelTellanTexture* texture) {
    if (takesBlits()) onAllLevels(texture, &BlitContext::optimizeContentsForUncompressedAccess);
}

template <class Encoder>
void BlitOperations<Encoder>::optimizeContentsForCPUAccess(GantrelTellanTexture* texture,
                                                           std::uint64_t slice,
                                                           std::uint64_t level) {
    if (!takesBlits()) return;
    onLevel(texture, slice, level, &BlitContext::optimizeContentsForUncompressedAccess);
}

// ---- Indirect command buffers

template <class Encoder>
bool BlitOperations<Encoder>::hasCommands(const GantrelTellanIndirectCommandBuffer* commands,
                                          TLQRange range, const char* method) const {
    // Existence is tested first, as size is asked of the buffer. The location counts even if the
    // range is empty, because callers look at the length only afterwards.
    if (commands && platform::isWithin(range.location, range.length, commands->size())) return true;
    this->fail(method, commands ? "The buffer has no such commands"
                                : "There is no indirect command buffer");
    return false;
}

template <class Encoder>
void BlitOperations<Encoder>::resetCommandsInBuffer(GantrelTellanIndirectCommandBuffer* commands,
                                                    TLQRange range) {
    const UserCommand command(toldContext());
    if (!takesBlits() || !hasCommands(commands, range) || range.length == 0) return;
    const auto& known = static_cast<ZarnFenworFamilyIndirectCommandBuffer&>(*commands);
    // A reset has no source, so that memory stays empty. The range becomes the first command and a
    // count.
    commandsFor(nullptr).commands.blitICBCommon({commands, known.gpuAddress()}, {},
                                                {.first = std::uint32_t(range.location),
                                                 .isCompute = known.computeCommands() != nullptr,
                                                 .operation = IndirectBlitArguments::reset},
                                                std::uint32_t(range.length));
}

template <class Encoder>
void BlitOperations<Encoder>::copyIndirectCommandBuffer(
    GantrelTellanIndirectCommandBuffer* source, TLQRange range,
    GantrelTellanIndirectCommandBuffer* destination, std::uint64_t destinationIndex) {
    const UserCommand command(toldContext());
    // Source and destination are checked with the same length, each from its own first command. A
    // length of 0 is dropped only after both have passed.
    if (!takesBlits() || !hasCommands(source, range) ||
        !hasCommands(destination, {destinationIndex, range.length}) || range.length == 0) {
        return;
    }
    const auto& from = static_cast<ZarnFenworFamilyIndirectCommandBuffer&>(*source);
    const auto& to = static_cast<ZarnFenworFamilyIndirectCommandBuffer&>(*destination);
    if (!to.takesCommandsOf(from)) {
        return this->fail(__func__, "The buffers were made for other commands");
    }
    // A thread copies each command, and nobody knows which comes first.
    const auto distance =
        std::max(range.location, destinationIndex) - std::min(range.location, destinationIndex);
    // A copy of 8 commands from 4 to 10 has a distance of 6 and is refused, since commands 10 and
    // 11 would be both read and written. To 12 the distance is 8, and nothing is shared. A
    // distance of 0 is allowed, as each thread then writes back the command that it has read.
    if (source == destination && distance != 0 && distance < range.length) {
        return this->fail(__func__, "The commands overlap");
    }
    // The destination comes first, and so do its fields: first is the index written to,
    // sourceFirst the one read from. Exchanging them would copy the wrong way without any failure.
    commandsFor(nullptr).commands.blitICBCommon({destination, to.gpuAddress()},
                                                {source, from.gpuAddress()},
                                                {.first = std::uint32_t(destinationIndex),
                                                 .sourceFirst = std::uint32_t(range.location),
                                                 .isCompute = from.computeCommands() != nullptr,
                                                 .operation = IndirectBlitArguments::copy},
                                                std::uint32_t(range.length));
}

// The bodies of the templates are in this source file, so they exist only for the encoders named
// here. Another encoder type needs its own line, or its calls will not link.
template class BlitOperations<BlitEncoder>;
template class BlitOperations<ComputeEncoderNext>;

}  // namespace Zarn
