#include "platform/runtime/bundle.h"

#include <gtest/gtest.h>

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
    EXPECT_EQ(loadBundle(path + "/../ZarnTellan.bundle"), module);
    EXPECT_EQ(loadedBundles(), (std::vector{Ref(&mainBundle()), module}));
}

TEST(Bundle, MissingModulesAndClassesAreNone) {
    EXPECT_FALSE(loadBundle("/no/such.bundle"));
    EXPECT_FALSE(loadBundle(mainBundle().path));
    EXPECT_FALSE(makeRegistered("NoSuchDevice", 1));
}

TEST(Bundle, ARegisteredClassGetsThePort) {
    std::uint32_t asked = 0;
    registerClass("Device", [&](std::uint32_t port) -> Ref<Object> {
        asked = port;
        return Data::none();
    });
    EXPECT_EQ(makeRegistered("Device", 7), Data::none());
    EXPECT_EQ(asked, 7u);
}

}  // namespace
}  // namespace platform
