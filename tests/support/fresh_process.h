/// Tests of what a process makes only once: they run in one of their own, whatever ran before.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

#define TEST_IN_FRESH_PROCESS(suite, name)                  \
    static void suite##_##name();                           \
    TEST(suite, name) {                                     \
        GTEST_FLAG_SET(death_test_style, "threadsafe");     \
        const auto run = [] {                               \
            suite##_##name();                               \
            std::fflush(nullptr);                           \
            std::_Exit(testing::Test::HasFailure());        \
        };                                                  \
        EXPECT_EXIT(run(), testing::ExitedWithCode(0), ""); \
    }                                                       \
    static void suite##_##name()
