/*
 * Checks how depth-stencil descriptors become usage flags and packed state words, and how a device
 * hands out the state objects made from them. The first test is a table in which each row edits a
 * fresh default descriptor and gives the usage and the two words that must follow. The others ask
 * a device for states: equal descriptors share one living object, the device does not keep that
 * object alive, and entries of dead objects do not pile up.
 */
#include "driver/resources/depth_stencil_state.h"

#include <gtest/gtest.h>

#include "platform/tellan/tlq_descriptors.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

TEST(DepthStencilStates, TellWhatTheyUseAndHowTheGPUTests) {
    using Descriptor = TLQDepthStencilDescriptor;
    struct Case {
        const char* what;
        void (*edit)(Descriptor&);
        // Bits of use: 1 reads depth, 2 writes it, 4 reads stencil, 8 writes it. Writing brings
        // reading with it here, hence 3 for depth writes and 12 for stencil writes.
        std::uint32_t usage;
        std::uint64_t depth, stencil;
    };
    // `off` has compare function 7 at bit 25 of both halves (7 << 25 is 0x0E000000), the front
    // face in the low half and the back face in the high one.
    constexpr std::uint64_t off = 0x0E000000'0E000000, noWrites = 1ull << 53, faces = 3 << 18;
    for (const auto& [what, edit, usage, depth, stencil] : {
             Case{"nothing", [](Descriptor&) {}, 0, noWrites | 7ull << 56, off},
             Case{"compares depth", [](Descriptor& d) { d.depthCompareFunction = 1; }, 1,
                  noWrites | 1ull << 56, off},
             Case{"writes depth", [](Descriptor& d) { d.isDepthWriteEnabled = true; }, 3,
                  7ull << 56, off},
             Case{"no write mask: the operations do not matter",
                  [](Descriptor& d) {
                      // Only the low eight bits of the mask count. 0xFF00 leaves none of them, so
                      // operation 5 has nothing to write and the face stays off.
                      d.frontFaceStencil.writeMask = 0xFF00;
                      d.frontFaceStencil.depthStencilPassOperation = 5;
                  },
                  0, noWrites | 7ull << 56, off},
             Case{"compares stencil in front",
                  [](Descriptor& d) {
                      d.frontFaceStencil.stencilCompareFunction = 2;
                      // Function 2 gives 2 << 25 = 0x04000000. The read mask lands in bits 8 to 15
                      // above a full write mask, which makes 0x04000FFF.
                      d.frontFaceStencil.readMask = 0x0F;
                  },
                  4, noWrites | 7ull << 56 | faces, 0x0E000000'04000FFF},
             Case{"writes stencil at the back",
                  [](Descriptor& d) {
                      // Three bits for each operation from bit 16 on: 3 for a pass, 2 << 3 for a
                      // depth failure and 1 << 6 for a stencil failure add up to 0x53.
                      d.backFaceStencil.stencilFailureOperation = 1;
                      d.backFaceStencil.depthFailureOperation = 2;
                      d.backFaceStencil.depthStencilPassOperation = 3;
                  },
                  12, noWrites | 7ull << 56 | faces, 0x0E53FFFF'0E000000},
             Case{"never passes: nothing is read",
                  [](Descriptor& d) { d.frontFaceStencil.stencilCompareFunction = 0; }, 0,
                  noWrites | 7ull << 56 | faces, 0x0E000000'0000FFFF},
         }) {
        const auto descriptor = platform::make<Descriptor>();
        edit(*descriptor);
        const DepthStencilStateDescriptorGen2 description(*descriptor);
        EXPECT_EQ(description.usage.raw(), usage) << what;
        EXPECT_EQ(depthWord(description.state).raw(), depth) << what;
        EXPECT_EQ(stencilWord(description.state).raw(), stencil) << what;
    }
}

TEST(DepthStencilStates, ADeviceMakesOneOfAKindAndDoesNotKeepIt) {
    auto device = newDevice();
    const auto descriptor = platform::make<TLQDepthStencilDescriptor>();
    auto state = device->newDepthStencilStateWithDescriptor(descriptor.get());
    EXPECT_EQ(state, device->newDepthStencilStateWithDescriptor(descriptor.get()));
    // The label is part of what makes two descriptors equal.
    descriptor->label = "another";
    EXPECT_NE(state, device->newDepthStencilStateWithDescriptor(descriptor.get()));

    const WeakRef<ZarnFenworDevice> watched(device);
    device = nullptr;
    // The state holds its device, so the device must not hold the state in turn, or neither would
    // ever go.
    EXPECT_TRUE(watched.lock());
    state = nullptr;
    EXPECT_FALSE(watched.lock());
}

TEST(DepthStencilStates, ComeAndGoAndLeaveNothingBehind) {
    const auto device = newDevice();
    const auto descriptor = platform::make<TLQDepthStencilDescriptor>();
    const auto living = device->newDepthStencilStateWithDescriptor(descriptor.get());
    for (int i = 0; i < 1000; ++i) {
        descriptor->label = std::to_string(i);
        EXPECT_TRUE(device->newDepthStencilStateWithDescriptor(descriptor.get()));
    }
    // Each state died at once, so its entry must have been swept along the way, not only when the
    // device goes.
    EXPECT_LT(device->impl()->depthStencilStates->states.size(), 50u);
    descriptor->label.clear();
    EXPECT_EQ(device->newDepthStencilStateWithDescriptor(descriptor.get()), living);
}

}  // namespace
}  // namespace Zarn
