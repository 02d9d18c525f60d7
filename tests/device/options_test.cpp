/*
 * Checks how the options of a device are gathered from environment variables, host settings and
 * the identity of the running program, and how the helpers for versions, numbers and bounds
 * settings treat odd input. These sources belong to the whole process, so the fixture puts them
 * back after each test. Within a test, settings pile up and gatherDeviceOptions() is called again
 * after each change.
 */
#include "driver/device/options.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "driver/device/application_list.h"
#include "platform/runtime/bundle.h"
#include "platform/runtime/settings.h"

namespace Zarn {
namespace {

/// Puts the environment, the settings and the program's name back.
struct Options : testing::Test {
    void set(const char* name, const char* value) {
        setenv(name, value, 1);
        // Keeps the pointer and not a copy, so names must outlive the fixture, as literals do. A
        // name set twice is harmless: unsetting it again has no effect.
        _names.push_back(name);
    }
    ~Options() override {
        for (const auto* name : _names) unsetenv(name);
        platform::settings() = {};
        platform::mainBundle().identifier.clear();
        platform::mainBundle().information.clear();
    }
    std::vector<const char*> _names;
};

TEST_F(Options, ComeFromTheEnvironmentTheApplicationAndTheHost) {
    EXPECT_EQ(gatherDeviceOptions().device.raw(), 2u);  // out-of-bounds accesses do not fault
    EXPECT_EQ(gatherDeviceOptions().kernel.raw(), 16u);

    set("TLQ_SHADER_PAGE_FAULT_REPORTING", "1");
    set("ZARN_ENABLE_FMA_FOLD", "1");
    set("TLQ_COMPAT_STORE_ACTION", "true");  // reported, and no effect
    // The 2 from the start is gone; the next variable brings it back, 0x200 | 2 = 0x202.
    EXPECT_EQ(gatherDeviceOptions().device.raw(), 0x200u);
    set("TLQ_COMPAT_NO_OOB_FAULT", "1");
    EXPECT_EQ(gatherDeviceOptions().device.raw(), 0x202u);

    platform::settings().deviceCreationFlags = 0xFF00000000000001;
    const auto options = gatherDeviceOptions();
    // The host's flags replace what the environment asked for: neither 0x200 nor 2 is left.
    EXPECT_EQ(options.device.raw(), 0xFF00000000000001);
    EXPECT_EQ(options.kernel.raw(), 8u);
}

TEST_F(Options, OldProgramsGetOldRulesAndListedOnesTheirWorkarounds) {
    platform::settings().minimumTargetAtLeast = false;
    EXPECT_EQ(gatherDeviceOptions().device.raw(), 0x1A502u);
    EXPECT_EQ(gatherDeviceOptions().compatibilityName, "");

    struct Case {
        const char *identifier, *version;
        std::uint64_t options;
        const char* name;
    };
    // The first case adds 8 to the 0x1A502 of old programs, the second just a name, the third
    // 0x2000000 without a name.
    for (const auto& [identifier, version, options, name] : {
             Case{"COM.example.Game.33", "7", 0x1A50A, "Orvane Compatibility Mode"},
             Case{"com.example.game.12.demo", "7", 0x1A502, "Tessary Compatibility Mode"},
             Case{"com.example.atlas.viewer", "7", 0x201A502, ""},
         }) {
        platform::mainBundle().identifier = identifier;
        platform::mainBundle().information["ShortVersion"] = version;
        EXPECT_EQ(gatherDeviceOptions().device.raw(), options) << identifier;
        EXPECT_EQ(gatherDeviceOptions().compatibilityName, name) << identifier;
    }
}

TEST_F(Options, ANameIsTakenOutOfTheEnvironment) {
    set("TLQ_COMPAT_DEVICE_NAME", "Fast GPU");
    // Gathering the options uses the name up: the variable remains, but empty.
    EXPECT_EQ(gatherDeviceOptions().compatibilityName, "Fast GPU");
    EXPECT_STREQ(std::getenv("TLQ_COMPAT_DEVICE_NAME"), "");
    set("TLQ_COMPAT_DEVICE_NAME", std::string(256, 'x').c_str());
    // A name of 256 characters is dropped, not shortened.
    EXPECT_EQ(gatherDeviceOptions().compatibilityName, "");
}

TEST_F(Options, VersionsCompareByTheirNumbers) {
    struct Case {
        const char *a, *b;
        int order;
    };
    // Missing parts count as zero, 10 is more than 9, and numbers after a letter compare as
    // numbers too.
    for (const auto& [a, b, order] :
         {Case{"1.2", "1.2.0", 0}, Case{"1.10", "1.9", 1}, Case{"1.2", "1.2.3", -1},
          Case{"0", "9999999999999", -1}, Case{"2", "10", -1}, Case{"1.2b3", "1.2b12", -1}}) {
        EXPECT_EQ(compareVersions(a, b), order) << a << ' ' << b;
        EXPECT_EQ(compareVersions(b, a), -order) << b << ' ' << a;
    }
}

TEST_F(Options, NumbersAreReadLeniently) {
    struct Case {
        const char* text;
        bool found;
        std::uint64_t value;
    };
    for (const auto& [text, found, value] :
         {Case{"0x10", true, 16}, Case{"10", true, 10}, Case{"12abc", true, 12},
          Case{"abc", false, 0}, Case{"", false, 0}}) {
        set("ZARN_TEST_NUMBER", text);
        // Starts at 99 to show that a failed read stores 0 and does not leave the old value.
        std::uint64_t number = 99;
        EXPECT_EQ(findEnvVarNum("ZARN_TEST_NUMBER", number), found) << text;
        EXPECT_EQ(number, value) << text;
    }
}

TEST_F(Options, BoundsSettingsDropBitsWithoutEffect) {
    // 0x2F loses its 8 and becomes 0x27, yet 0x18 keeps the same bit. In the third value the whole
    // low byte goes, and the upper bits stay.
    EXPECT_EQ(ShaderBufferBounds::fromSettings(0x2F).raw(), 0x27u);
    EXPECT_EQ(ShaderBufferBounds::fromSettings(0x18).raw(), 0x18u);
    EXPECT_EQ(ShaderBufferBounds::fromSettings(0x12345636).raw(), 0x12345600u);
}

}  // namespace
}  // namespace Zarn
