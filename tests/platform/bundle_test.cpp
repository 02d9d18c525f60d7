/*
 * Checks how bundles are loaded, searched and listed, and how a device is made from a class name.
 * A load that fails gives an empty reference. Device creation needs both a bundle that loads and a
 * class registered before the call.
 */
#include "platform/runtime/bundle.h"

#include <gtest/gtest.h>

#include "platform/gantrel/device.h"

namespace platform {
namespace {

TEST(Bundle, ALinkedDriverFindsItsResources) {
    const auto bundle = loadBundle("");
    ASSERT_TRUE(bundle);
    EXPECT_EQ(bundle->identifier, "ZarnTellan");
    EXPECT_NE(bundle->resource("tellan_rt", "tellanlib"), "");
    EXPECT_NE(bundle->resource("zarna_compiler_hash"), "");
    EXPECT_EQ(bundle->resource("tellan_rt", "other"), "");
}

TEST(Bundle, IsListedOnceHoweverOftenItIsLoaded) {
    const auto path = loadBundle("")->path;
    const auto module = loadBundle(path);
    ASSERT_TRUE(module);
    // The detour through the parent directory names the same place, so it must give the same
    // module and no second entry in the list below.
    EXPECT_EQ(loadBundle(path + "/../ZarnTellan.bundle"), module);
    EXPECT_EQ(loadedBundles(), (std::vector{Ref(&mainBundle()), module}));
}

TEST(Bundle, MissingModulesAndClassesAreNone) {
    EXPECT_FALSE(loadBundle("/no/such.bundle"));
    EXPECT_FALSE(loadBundle(mainBundle().path));
    EXPECT_FALSE(makeRegistered("NoSuchDevice", 1));
}

TEST(Bundle, ADeviceIsMadeByTheNameOfItsClass) {
    registerClass("TestDevice", [](std::uint32_t port) -> Ref<Object> {
        const auto device = make<GantrelTellanDevice>();
        return device->initWithAcceleratorPort(port, 0) ? device : nullptr;
    });
    // This factory does return an object, but not a device, so creation must fail.
    registerClass("NoDevice", [](std::uint32_t) { return Data::none(); });
    EXPECT_TRUE(TLQCreateDevice("", "TestDevice"));
    EXPECT_FALSE(TLQCreateDevice("", "NoDevice"));
    EXPECT_FALSE(TLQCreateDevice("", "Unknown"));
    EXPECT_FALSE(TLQCreateDevice("/no/such.bundle", "TestDevice"));
}

}  // namespace
}  // namespace platform
