/// What the GPU may do in any order, it does in another one for each `ORDER` in the environment. A
/// test that fails tells which one it was.
#include <gtest/gtest.h>

#include <cstdio>

#include "platform/runtime/settings.h"
#include "tests/support/setting.h"

namespace {

class GPUOrder : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override {
        platform::settings().gpuOrder = Zarn::setting("ORDER", Zarn::setting("SEED", 1));
    }
    void OnTestEnd(const testing::TestInfo& test) override {
        if (!test.result()->Failed()) return;
        std::printf("The GPU's order was ORDER=%u\n", platform::settings().gpuOrder);
    }
};

[[maybe_unused]] const bool isChosen =
    (testing::UnitTest::GetInstance()->listeners().Append(new GPUOrder), true);

}  // namespace
