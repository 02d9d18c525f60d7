/*
 * Encodes ifs, elses and loops around small kernels and checks which kernels run and in what
 * order. Each dispatch makes a kernel that appends its letter to one string and adds its step to
 * the word at byte 4 of a shared buffer. The conditions compare that same word, so what ran
 * earlier steers what runs later. The last test runs nothing and compares the text of the control
 * stream instead.
 */
#include "tests/compute/dispatch.h"

namespace Zarn {
namespace {

/// Kernels write down that they ran, and change the word on which conditions depend.
class ControlFlow : public Dispatch {
protected:
    using Encoder = Ref<ZarnFenworFamilyComputeContext>;

    // Index 1 of the 32-bit words is byte 4, the offset that the conditions name. The step is
    // added without sign, so -1u counts down by one.
    void dispatch(const Encoder& encoder, char name, std::uint32_t step = 0) {
        kernels.push_back(kernel({.name = std::string{name},
                                  .buffers = {0},
                                  .runs = [this, name, step](platform::gpu::Launch& launch) {
                                      ran += name;
                                      launch.buffer<std::uint32_t>(0)[1] += step;
                                  }}));
        encoder->setComputePipelineState(kernels.back().get());
        encoder->setBuffer(data.get(), 0, 0);
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    }
    std::uint32_t& word() { return static_cast<std::uint32_t*>(data->contents())[1]; }

    const Ref<GantrelTellanBuffer> data = device->newBufferWithLength(4096, 0);
    // Holds a reference to each pipeline until the fixture goes, as the encoder is handed a plain
    // pointer.
    std::vector<Ref<_TLQComputePipelineState>> kernels;
    std::string ran;
};

TEST_F(ControlFlow, TakesTheBranchThatTheComparisonSays) {
    struct {
        std::uint64_t comparison;
        const char* taken;  ///< for 4, 5 and 6 against 5
    } const cases[] = {
        {TLQCompareFunctionLess, "yes no no "},
        {TLQCompareFunctionEqual, "no yes no "},
        {TLQCompareFunctionLessEqual, "yes yes no "},
        {TLQCompareFunctionGreater, "no no yes "},
        {TLQCompareFunctionNotEqual, "yes no yes "},
        {TLQCompareFunctionGreaterEqual, "no yes yes "},
        {TLQCompareFunctionNever, "no no no "},
        {TLQCompareFunctionAlways, "yes yes yes "},
    };
    const auto encoder = this->encoder();
    std::string expected;
    word() = 4;
    // The CPU writes 4 once, before anything runs. The '+' kernel behind each round of eight
    // comparisons raises the word on the GPU, so the rounds see 4, 5 and 6.
    for (std::uint32_t value = 4; value <= 6; ++value) {
        for (const auto& [comparison, taken] : cases) {
            encoder->encodeStartIf(data.get(), 4, comparison, 5);
            dispatch(encoder, 'y');
            encoder->encodeStartElse();
            dispatch(encoder, 'n');
            EXPECT_TRUE(encoder->encodeEndIf());
            std::istringstream words(taken);
            std::string word;
            // Reads value - 3 words and keeps the last: for 5 and "no yes no " that is "yes". Its
            // first letter is the name of the kernel that should run.
            for (auto i = value; i >= 4; --i) words >> word;
            expected += word[0];
        }
        dispatch(encoder, '+', 1);
        expected += '+';
    }
    encoder->endEncoding();
    run();
    EXPECT_EQ(ran, expected);
}

TEST_F(ControlFlow, LoopsEndWhenTheirConditionDoes) {
    const auto encoder = this->encoder();
    word() = 3;
    // From 3 the loop runs w (2), i, w (1), w (0) and ends. The next one runs d (1) and, as 1 is
    // less than 2, d again (2). The last runs o once, though its condition is false from the
    // start: "wiwwddo".
    encoder->encodeStartWhile(data.get(), 4, TLQCompareFunctionGreater, 0);
    encoder->encodeStartIf(data.get(), 4, TLQCompareFunctionEqual, 2);
    dispatch(encoder, 'i');
    EXPECT_TRUE(encoder->encodeEndIf());
    dispatch(encoder, 'w', -1u);
    EXPECT_TRUE(encoder->encodeEndWhile());
    encoder->encodeStartDoWhile();
    dispatch(encoder, 'd', 1);
    EXPECT_TRUE(encoder->encodeEndDoWhile(data.get(), 4, TLQCompareFunctionLess, 2));
    encoder->encodeStartDoWhile();
    dispatch(encoder, 'o');
    EXPECT_TRUE(encoder->encodeEndDoWhile(data.get(), 4, TLQCompareFunctionNotEqual, 2));
    encoder->endEncoding();
    run();
    EXPECT_EQ(ran, "wiwwddo");
}

/// Only what stands inside is lost, and the application hears of it.
TEST_F(ControlFlow, AFailedConstructDoesNotRun) {
    const auto encoder = this->encoder();
    EXPECT_FALSE(encoder->encodeEndIf());
    dispatch(encoder, 'a');
    encoder->encodeStartIf(data.get(), 4, TLQCompareFunctionEqual, 0);
    dispatch(encoder, 'x');
    // A loop without a buffer fails, and the if around it fails with it. With the word at 0 that
    // if would have run x, so the comparison does not explain why x is missing.
    encoder->encodeStartWhile(nullptr, 0, TLQCompareFunctionEqual, 0);
    EXPECT_FALSE(encoder->encodeEndWhile());
    EXPECT_FALSE(encoder->encodeEndIf());
    dispatch(encoder, 'b');
    encoder->endEncoding();
    run();
    EXPECT_EQ(ran, "ab");
}

TEST_F(ControlFlow, AConstructWithoutEndIsAnError) {
    const auto encoder = this->encoder();
    dispatch(encoder, 'a');
    encoder->encodeStartIf(data.get(), 4, TLQCompareFunctionEqual, 0);
    encoder->encodeStartElse();
    dispatch(encoder, 'x');
    encoder->endEncoding();
    // Not run(), which asserts that there is no error.
    buffer->commit();
    buffer->waitUntilCompleted();
    EXPECT_TRUE(buffer->error());
    EXPECT_EQ(ran, "a");
}

/// Streams of the hardware wait for each other wherever the way parts or comes together.
TEST_F(ControlFlow, StandsInTheCommonStream) {
    const auto encoder = platform::cast<ZarnFenworFamilyComputeContext>(
        buffer->computeCommandEncoderWithDispatchType(TLQDispatchTypeConcurrent, 4));
    // Substreams count from 0 here and from 1 in the text, so this one shows as Substream 3.
    encoder->setSubstream(2);
    encoder->encodeStartIf(data.get(), 4, TLQCompareFunctionEqual, 0);
    dispatch(encoder, 'a');
    EXPECT_TRUE(encoder->encodeEndIf());
    encoder->endEncoding();
    const std::string third = "SubstreamSelect{Substream 3}\n";
    // Each of the four substreams gets a barrier before the common stream waits for them. This
    // stands once in front of the condition and once behind the branch.
    const std::string join =
        "SubstreamSelect{Substream 1}\nbarrier\nSubstreamSelect{Substream 2}\n"
        "barrier\n" +
        third +
        "barrier\nSubstreamSelect{Substream 4}\n"
        "barrier\nSubstreamSelect{}\n"
        "Synchronise{Fence 1, WaitForProgress 1}\n";
    const std::string launch = "launch grid 1x1x1 group 1x1x1\n";
    EXPECT_EQ(stream(), "SubstreamSelect{Substream 1}\n" + third + join + "barrier\n" + launch +
                            "barrier\ncall\nreturn\nlink\nlink deade17d00\n" + third + launch +
                            join + third + "SubstreamSelect{}\nend\n");
}

}  // namespace
}  // namespace Zarn
