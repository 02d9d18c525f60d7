/*
 * Tests how the Compiler turns a request and a program key into one answer, and how the driver's
 * own programs are made. A CompilerHook sits in front of the compile for as long as it lives: it
 * may return a reply of its own, or nullopt to let the compile go on as usual. The tests check the
 * text section, error and message handed to the callback, what is written back into the request,
 * and the thread the answer arrives on. For a program of the driver, a failed compile ends the
 * process, which the death tests look at.
 */
#include "driver/compiler/compile_program.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "driver/compiler/driver_pipelines.h"
#include "driver/compiler/key_digest.h"
#include "driver/compiler/user_keys.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

using platform::CompileRequest;
using platform::CompilerHook;

// Expected whenever a failure brings no words of its own, and also when an image turns out
// damaged.
constexpr const char* internalError = "Internal error during function compilation";

// The compiler gets its service here, and the library is described without a device, so most tests
// need none.
struct CompileProgram : testing::Test {
    CompileProgram() { compiler.service = platform::make<TLQCompiler>(); }

    Ref<TLQCompileFunctionRequestData> request(bool sync = true) {
        auto request = platform::make<TLQCompileFunctionRequestData>();
        request->function = library->newFunctionWithName("add");
        request->sync = sync;
        return request;
    }
    // Works only with a synchronous request: the callback has to run before compileProgram
    // returns, or value() throws. The callback also checks that a text section comes exactly when
    // there is no error, and that no second answer follows the first.
    CompileFunctionReplyMetadata compileNow(TLQCompileFunctionRequestData* request) {
        std::optional<CompileFunctionReplyMetadata> result;
        compiler.compileProgram(ComputeProgramKey(), request, nullptr,
                                [&](const auto& reply, const auto& answer) {
                                    EXPECT_EQ(bool(reply.section(SectionGroup::text)),
                                              answer.error == TLQCompilerErrorNoError);
                                    EXPECT_FALSE(result);
                                    result = answer;
                                });
        return result.value();
    }

    Compiler compiler;
    Ref<TLQLibrary> library = TLQLibrary::describe(nullptr, {{.name = "add", .buffers = {0}}});
};

TEST_F(CompileProgram, EveryWayToFailHasAMessage) {
    struct Case {
        const char* what;
        TLQBinaryRequestReply reply;
        std::uint64_t error;
        const char* message;
    };
    // None of these three carries an error code, yet each lacks a usable image and so ends as
    // error 2. "told" keeps its own message; "damaged" loses its "done", which would make no sense
    // as a reason.
    TLQBinaryRequestReply damaged, empty, told;
    damaged.image = platform::Data::copy("no image", 8);
    damaged.message = "done";
    told.message = "out of registers";
    for (const auto& [what, reply, error, message] :
         {Case{"refused", platform::compilerFailure(3, "too slow"), 3, "too slow"},
          Case{"without a word", platform::compilerFailure(1, ""), 1, internalError},
          Case{"no image", empty, 2, internalError}, Case{"no image", told, 2, "out of registers"},
          Case{"damaged image", damaged, 2, internalError}}) {
        // Lives for one round, so each case meets only its own hook.
        CompilerHook hook([&reply = reply](const CompileRequest&) { return reply; });
        const auto answer = compileNow(request().get());
        EXPECT_EQ(answer.error, error) << what;
        EXPECT_EQ(refusalText(answer.message), message) << what;
    }
    // With the hooks gone the same function compiles, so the failures above have left nothing
    // behind.
    EXPECT_EQ(compileNow(request().get()).error, TLQCompilerErrorNoError);
}

TEST_F(CompileProgram, TheRequestCarriesTheKey) {
    _CorvicStreamToken kind{};
    CompilerHook hook([&](const CompileRequest& compile) {
        kind = compile.kind;
        return std::nullopt;
    });
    const auto plain = request();
    EXPECT_TRUE(compileNow(plain.get()).reflection);
    EXPECT_EQ(kind, _CorvicStreamToken::computeProgram);
    EXPECT_FALSE(plain->vendorPluginFunctionId);

    const auto scripted = request();
    // The length is passed because the bytes are zeros, which a C string would take for its end.
    scripted->yirScript = platform::Data::copy("\0\0\0\0", 4);
    compileNow(scripted.get());
    // The id is written into the request during the compile, and only when there is a script: the
    // plain request above still has none.
    EXPECT_EQ(scripted->vendorPluginFunctionId, vendorPluginFunctionId(ComputeProgramKey(), {}));
}

TEST_F(CompileProgram, ProgramsOfTheDriver) {
    int answers = 0;
    // This overload takes a key of the driver and no request. The count is read right after the
    // call, so the callback has to have run by then, exactly once.
    compiler.compileProgram(BlitVertexProgramKey(3), false, [&](const auto& reply, const auto& it) {
        EXPECT_EQ(it.error, TLQCompilerErrorNoError);
        EXPECT_TRUE(reply.section(SectionGroup::text));
        EXPECT_FALSE(it.reflection);
        ++answers;
    });
    EXPECT_EQ(answers, 1);
}

/// The last words tell which program it was, by its whole key.
TEST_F(CompileProgram, NoProcessGoesOnWithoutAProgramOfTheDriver) {
    // In this style each death test starts the test program anew and runs this test up to its own
    // EXPECT_DEATH, so the device and the hook are set up again in the child.
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // devices have threads
    const auto device = newDevice();
    const CompilerHook hook(
        [](const CompileRequest&) { return platform::compilerFailure(3, "too slow"); });
    auto& pipelines = *device->impl()->driverPipelines;
    // The pattern fixes both the first and the last digits of the key, with the line end right
    // behind them, so a key cut short would not match. The other two check only how the key
    // begins.
    EXPECT_DEATH(pipelines.progressMarker(),
                 "^too slow \\(TLQCompilerErrorTimeout\\)\\. 29010000[0-9a-f]*60000000\n");
    EXPECT_DEATH(pipelines.hardwareBlit(BlitComputeProgramKey()), "Timeout\\)\\. 10010000");
    EXPECT_DEATH(pipelines.blitDraw(BlitFragmentProgramKey()), "Timeout\\)\\. 0e010000");
}

using CompileProgramThreads = CompileProgram;

TEST_F(CompileProgramThreads, AsynchronousAnswersComeLater) {
    std::promise<void> returned;
    // A shared future can be copied along with the lambda, which a plain one cannot.
    CompilerHook delay([gate = returned.get_future().share()](const CompileRequest&) {
        gate.wait();  // would never end on the sender's stack
        return std::nullopt;
    });
    std::promise<std::thread::id> answered;
    // The caller's reference to the request ends with this statement, while the hook still holds
    // the compile back.
    compiler.compileProgram(ComputeProgramKey(), request(false).get(), nullptr,
                            [&](const auto& reply, const auto&) {
                                EXPECT_TRUE(reply.section(SectionGroup::text));
                                answered.set_value(std::this_thread::get_id());
                            });
    returned.set_value();
    // get() also keeps the promise alive until the callback has set it, as the callback holds it
    // by reference.
    EXPECT_NE(answered.get_future().get(), std::this_thread::get_id());
}

}  // namespace
}  // namespace Zarn
