/*
 * Checks that a dispatched kernel finds the right image states in its registers. The first test
 * puts random programs into the metadata of a kernel, which take a texture from a slot, from an
 * argument buffer or from nowhere for each place, and compares the states that the launch saw with
 * those of the textures. The second reads one texel through the state of a texture made over a
 * buffer. In both, the body of the kernel is a host lambda that writes to a local variable, so the
 * result may be looked at only after waitUntilCompleted.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <random>

#include "driver/hardware/binding_word.h"
#include "driver/resources/textures/fenwor_texture.h"
#include "host/programs/gpu_image.h"
#include "platform/tellan/reply_image.h"
#include "platform/tellan/tlq_struct_type.h"
#include "tests/compute/dispatch.h"

namespace Zarn {
namespace {

/// Textures come from the application's slots and out of an argument buffer, near its beginning and
/// far behind; and compilers leave places between them empty.
TEST_F(Dispatch, TexturesReachTheirRegisters) {
    constexpr std::uint32_t bindPoint = 2, places = 9, textureCount = 5;
    // Indices of 8-byte words in the argument buffer. 32767 and 32768 lie on either side of 2^15,
    // and 70001 begins at byte 560008, which is why the buffer has room for 70002 words.
    constexpr std::uint32_t words[textureCount] = {0, 3, 32767, 32768, 70001};
    std::vector<Ref<GantrelTellanTexture>> textures;
    std::vector<TLQStructMember> members;
    const auto arguments = device->newBufferWithLength(8 * 70002, 0);
    for (std::uint32_t i = 0; i < textureCount; ++i) {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = TLQPixelFormatRGBA8;
        descriptor->width = 8 * (i + 1);
        textures.push_back(device->newTextureWithDescriptor(descriptor.get()));
        static_cast<std::uint64_t*>(arguments->contents())[words[i]] =
            textures[i]->uniqueIdentifier();
        // The index is the number by which a program names the texture, the offset is where its
        // identifier lies: index 3 leads to word 32768, at byte 262144.
        members.push_back({.indirectArgumentIndex = i, .offset = 8 * words[i]});
    }
    const auto type = platform::make<TLQStructType>(members);

    // The fixed seed makes a failing round come back under the same number.
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        // At most register 7 comes first, so nine places reach up to register 15.
        const std::uint32_t firstRegister = random() % 8;
        std::map<std::uint32_t, std::uint32_t> expected;  // texture of each register
        const auto fill = [&](platform::ReplyImage& image) {
            auto& program = image.metadata("__GPU_METADATA").table(0).set(5, 24 * places);
            for (std::uint32_t place = 0; place < places; ++place) {
                const auto texture = std::uint32_t(random() % textureCount);
                const auto source = random() % 3;
                // An empty place gets no entry in expected, so nothing is claimed about its
                // register.
                if (source == 0) continue;
                const auto word = BindingWord{}.set<BindingWord::Slot>(texture);
                // The same number as in word, but looked up in the argument buffer at bind point 2
                // instead of among the application's slots.
                const auto inBuffer =
                    BindingWord(word).set<BindingWord::Indirect>().set<BindingWord::Table>(
                        bindPoint);
                const std::uint8_t isRead = 5;
                program.append(6)
                    .set(0, isRead)
                    .set(1, source == 1 ? word.raw() : inBuffer.raw())
                    .set(2, place)
                    .set(3, true);
                expected[firstRegister + place] = texture;
            }
            const std::uint8_t images = 1;
            // One run covers all nine places, the empty ones included. Place p belongs to register
            // firstRegister + p: if the first is 5, place 8 goes to register 13.
            program.append(2).set(0, images).set(2, places).set(3, firstRegister);
        };
        std::array<std::array<std::uint64_t, 3>, platform::gpu::Launch::registers> found{};
        const auto look =
            kernel({.name = "look",
                    .buffers = {bindPoint},
                    .argumentBuffers = {{bindPoint, type}},
                    .more = fill,
                    .runs = [&](platform::gpu::Launch& launch) { found = launch.imageStates; }});
        const auto commands = queue->commandBuffer();
        const auto encoder = platform::cast<ZarnFenworFamilyComputeContext>(
            commands->computeCommandEncoderWithDispatchType(TLQDispatchTypeSerial));
        encoder->setComputePipelineState(look.get());
        encoder->setBuffer(arguments.get(), 0, bindPoint);
        for (std::uint32_t i = 0; i < textureCount; ++i) {
            encoder->setTexture(textures[i].get(), i);
            encoder->useResource(textures[i].get(), 1);
        }
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
        commands->commit();
        commands->waitUntilCompleted();
        ASSERT_FALSE(commands->error()) << commands->error()->description;
        for (const auto& [number, texture] : expected) {
            const auto& state =
                static_cast<ZarnFenworFamilyTexture&>(*textures[texture]).impl()->imageState();
            // The state is compared byte by byte, so it must not be larger than the three 64-bit
            // words kept for a register.
            ASSERT_EQ(std::memcmp(&found[number], &state, sizeof state), 0)
                << round << ' ' << number << ' ' << texture;
        }
    }
}

/// The GPU takes it for rows, of which the last one ends with the buffer.
TEST_F(Dispatch, TextureBuffersAreReadToTheirEnd) {
    // Together 20000 texels: one full row of 16384 and a second one of 3616. The last texel,
    // number 19999, thus lies in row 1 at column 3615.
    constexpr std::uint32_t row = 16384, rest = 3616;
    const auto texels = device->newBufferWithLength(4 * (row + rest), 0);
    static_cast<std::uint32_t*>(texels->contents())[row + rest - 1] = 7;
    const auto descriptor = platform::make<TLQTextureDescriptor>();
    descriptor->textureType = TLQTextureTypeTextureBuffer;
    descriptor->pixelFormat = TLQPixelFormatR32UI;
    descriptor->width = row + rest;
    const auto texture = texels->newTextureWithDescriptor(descriptor.get(), 0, texels->length());
    std::uint32_t last = 0;
    const auto look = kernel(
        {.name = "look at the end", .textures = {0}, .runs = [&](platform::gpu::Launch& launch) {
             const auto image = host::GpuImage::read(launch, launch.imageStates[0]);
             // One texel at x 3615 and y 1. If the rows had another length, the 7 would lie
             // elsewhere and last would not get it.
             image.copy(CopyDirection::read, {rest - 1, 1, 1, 1}, 0,
                        reinterpret_cast<std::uint8_t*>(&last), sizeof last);
         }});
    const auto commands = queue->commandBuffer();
    const auto encoder = commands->computeCommandEncoder();
    encoder->setComputePipelineState(look.get());
    encoder->setTexture(texture.get(), 0);
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    encoder->endEncoding();
    commands->commit();
    commands->waitUntilCompleted();
    ASSERT_FALSE(commands->error()) << commands->error()->description;
    EXPECT_EQ(last, 7u);
}

}  // namespace
}  // namespace Zarn
