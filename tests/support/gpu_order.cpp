/// What the GPU may do in any order, it does in another one for each `ORDER` in the environment. A
/// test that fails tells which one it was.
#include <gtest/gtest.h>

#include <cstdio>

#include "platform/runtime/settings.h"
#include "tests/support/setting.h"

namespace {

class GPUOrder : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override {
        auto& order = platform::settings().gpuOrder;
        const auto wanted = Zarn::setting("ORDER", Zarn::setting("SEED", 1));
        // The GPU may still be at work for the test before, and looks here.
        if (order != wanted) order = wanted;
    }
    void OnTestEnd(const testing::TestInfo& test) override {
        if (!test.result()->Failed()) return;
        std::printf("The GPU's order was ORDER=%u\n", platform::settings().gpuOrder);
    }
};

[[maybe_unused]] const bool isChosen =
    (testing::UnitTest::GetInstance()->listeners().Append(new GPUOrder), true);

}  // namespace
