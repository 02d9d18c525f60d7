/*
 * Sends compile requests to the compiler service and checks its replies. A request is either a
 * bare key, whose kind decides what is built, or a function request, which adds a function from a
 * library and may name binary archives. Hooks see the compiles that reach the service and can
 * answer in its place for as long as they live. Archives are asked before the service, which the
 * tests prove by counting hook calls.
 */
#include "platform/tellan/tlq_compiler.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <future>
#include <thread>

#include "platform/tellan/reply_image.h"

namespace {

using platform::CompileRequest;
using platform::CompilerHook;
using platform::Data;

// Builds a key of two words with the kind in the low bits of the first: kind 33, or 0x21, gives
// 0x121. With 7 in place of 96 as the second word the key is refused, as a test below shows.
Ref<Data> keyOf(std::uint32_t kind) {
    const std::uint32_t words[] = {0x100 | kind, 96};
    return Data::copy(words, sizeof words);
}

struct Compiler : testing::Test {
    // The callback writes to locals of this function, so it has to run before compileRequest
    // returns. The count also catches a second answer.
    TLQBinaryRequestReply compileNow(const Ref<Data>& key) {
        TLQBinaryRequestReply reply;
        int calls = 0;
        compiler->compileRequest(key, nullptr, true, [&](const auto& answer) {
            reply = answer;
            ++calls;
        });
        EXPECT_EQ(calls, 1);
        return reply;
    }
    // Sets sync on the caller's own request, which stays that way afterwards. Without an answer
    // the reply keeps its default values.
    TLQBinaryRequestReply compileNow(TLQCompileFunctionRequestData* request) {
        TLQBinaryRequestReply reply;
        request->sync = true;
        compiler->compileFunctionRequest(request, nullptr,
                                         [&](const auto& answer) { reply = answer; });
        return reply;
    }
    Ref<TLQCompileFunctionRequestData> requestFor(const char* name) {
        auto request = platform::make<TLQCompileFunctionRequestData>();
        request->function = library->newFunctionWithName(name);
        request->driverKeyData = keyOf(6);
        return request;
    }

    Ref<TLQCompiler> compiler = platform::make<TLQCompiler>();
    Ref<TLQLibrary> library =
        TLQLibrary::describe(nullptr, {{.name = "add", .buffers = {0, 1}}, {.name = "scale"}});
};

// Kinds 26, 94 and 104 get an image of their own size, the other three one of exactly 1054 bytes;
// comparing the two booleans checks both directions. Bad keys, among them none at all and one
// shorter than a word, must come back as an error in the reply.
TEST_F(Compiler, TheKindOfAKeyDecides) {
    for (const std::uint32_t kind : {26, 33, 34, 49, 94, 104}) {
        const auto reply = compileNow(keyOf(kind));
        const bool isDescribed = kind == 26 || kind == 94 || kind == 104;
        ASSERT_EQ(reply.error, TLQCompilerErrorNoError) << kind;
        EXPECT_EQ(reply.image->size() != 1054, isDescribed) << kind;
        EXPECT_FALSE(reply.reflectionBlock) << kind;
    }
    EXPECT_EQ(compileNow(keyOf(12)).message, "unknown program kind");
    EXPECT_EQ(compileNow(keyOf(6)).error, TLQCompilerErrorCompilation);  // without a function
    const std::uint32_t unfinished[] = {0x100 | 33, 7};
    for (const auto& bad : {Ref<Data>(), Data::copy("abc", 3), Data::copy(unfinished, 8)}) {
        EXPECT_EQ(compileNow(bad).error, TLQCompilerErrorCompilation);
    }
}

TEST_F(Compiler, AsynchronousAnswersComeFromAnotherThread) {
    std::promise<std::thread::id> answered;
    std::promise<void> returned;
    // The hook holds the compile until compileRequest has returned to the test. share() makes the
    // captured future copyable, which a plain std::future is not.
    CompilerHook delay([&, gate = returned.get_future().share()](const CompileRequest&) {
        gate.wait();  // would never end on the sender's stack
        return std::nullopt;
    });
    compiler->compileRequest(keyOf(33), nullptr, false, [&](const TLQBinaryRequestReply& reply) {
        EXPECT_TRUE(reply.image);
        answered.set_value(std::this_thread::get_id());
    });
    returned.set_value();
    // get() also keeps the test from leaving while the callback may still use its locals.
    EXPECT_NE(answered.get_future().get(), std::this_thread::get_id());
}

TEST_F(Compiler, AHookFailsOneFunctionAndLeavesTheOthers) {
    const auto add = requestFor("add"), scale = requestFor("scale");
    {
        // Answers only for the compute program of "add"; nullopt lets a request go on to the
        // ordinary compile. The braces end the hook's life, after which the very same request must
        // succeed, so a failure is not remembered.
        CompilerHook hook(
            [](const CompileRequest& request) -> std::optional<TLQBinaryRequestReply> {
                if (request.name != "add" ||
                    request.kind != Zarn::_CorvicStreamToken::computeProgram)
                    return std::nullopt;
                return platform::compilerFailure(TLQCompilerErrorCompilation, "no such type");
            });
        EXPECT_EQ(compileNow(add.get()).message, "no such type");
        EXPECT_EQ(compileNow(scale.get()).error, TLQCompilerErrorNoError);
    }
    const auto reply = compileNow(add.get());
    EXPECT_EQ(reply.error, TLQCompilerErrorNoError);
    EXPECT_TRUE(reply.reflectionBlock);
}

TEST_F(Compiler, ArchivesAnswerBeforeTheService) {
    const auto archive = platform::make<_TLQBinaryArchive>();
    ASSERT_TRUE(archive->initWithDevice(nullptr, nullptr));
    const auto request = requestFor("add");
    // Results are filed under this identifier. Changing it alone, further down, makes the lookup
    // miss although the function is the same.
    request->vendorPluginFunctionId = TLQIdentifier{1, 2, 3};
    request->destinationBinaryArchive = archive;
    const auto compiled = compileNow(request.get());

    // The process ID keeps test processes that run at the same time from writing to one file.
    const auto path = testing::TempDir() + "archive" + std::to_string(getpid());
    ASSERT_TRUE(archive->serializeToURL(path));
    const auto descriptor = platform::make<TLQBinaryArchiveDescriptor>();
    descriptor->url = path;
    const auto stored = platform::make<_TLQBinaryArchive>();
    ASSERT_TRUE(stored->initWithDevice(nullptr, descriptor.get()));

    int compiles = 0;
    CompilerHook count([&](const CompileRequest&) {
        ++compiles;
        return std::nullopt;
    });
    request->destinationBinaryArchive = nullptr;
    request->binaryArchives = {stored};
    // Turns a miss into TLQCompilerErrorArchiveLookup instead of a compile, so the counter must
    // stay at 0 for the hit and for the miss.
    request->pipelineOptions = TLQPipelineOptionFailOnBinaryArchiveMiss;
    const auto found = compileNow(request.get());
    ASSERT_TRUE(found.image);
    EXPECT_TRUE(std::ranges::equal(found.image->span(), compiled.image->span()));

    request->vendorPluginFunctionId = TLQIdentifier{9};
    EXPECT_EQ(compileNow(request.get()).error, TLQCompilerErrorArchiveLookup);
    EXPECT_EQ(compiles, 0);

    // A file that was cut off is refused as a whole.
    ASSERT_EQ(truncate(path.c_str(), 100), 0);
    Ref<TLQError> error;
    EXPECT_FALSE(
        platform::make<_TLQBinaryArchive>()->initWithDevice(nullptr, descriptor.get(), &error));
    EXPECT_TRUE(error);
    std::remove(path.c_str());

    descriptor->url = testing::TempDir();  // a folder
    EXPECT_FALSE(platform::make<_TLQBinaryArchive>()->initWithDevice(nullptr, descriptor.get()));
}

// The hash follows a function's description and not its library: "add" with buffers 0 and 1 hashes
// alike in a library of two functions and in one of its own. Using textures instead changes it,
// and so does a specialized name. Library UUIDs differ even so.
TEST_F(Compiler, FunctionsAreIdentifiedByTheirContent) {
    const auto again = TLQLibrary::describe(nullptr, {{.name = "add", .buffers = {0, 1}}});
    const auto other = TLQLibrary::describe(nullptr, {{.name = "add", .textures = {0, 1}}});
    const auto add = library->newFunctionWithName("add");
    EXPECT_EQ(add->bitCodeHash(), again->newFunctionWithName("add")->bitCodeHash());
    EXPECT_NE(add->bitCodeHash(), other->newFunctionWithName("add")->bitCodeHash());
    EXPECT_NE(library->libraryUUID(), again->libraryUUID());
    EXPECT_FALSE(library->newFunctionWithName("missing"));

    const auto descriptor = platform::make<TLQFunctionDescriptor>();
    descriptor->name = "add";
    descriptor->specializedName = "addFast";
    const auto special = library->newFunctionWithDescriptor(descriptor.get());
    EXPECT_EQ(special->name(), "addFast");
    EXPECT_NE(special->bitCodeHash(), add->bitCodeHash());
}

}  // namespace
