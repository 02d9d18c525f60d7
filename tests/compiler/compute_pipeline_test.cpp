#include "driver/compiler/compute_pipeline.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <future>
#include <map>
#include <random>
#include <set>
#include <thread>
#include <tuple>

#include "driver/programs/compute_variant.h"
#include "platform/gpu/arena.h"
#include "platform/tellan/described_image.h"
#include "tests/compiler/damaged_reply.h"
#include "tests/compiler/pipeline_test.h"

using platform::CompileRequest;
using platform::CompilerHook;
using platform::FunctionDescription;
using platform::ReplyImage;

namespace {

// Turns a description into a pipeline in two steps, so that a test can change the descriptor
// between them or use one descriptor several times. Calling `describe` again asks for a new
// function, which matters wherever a test must not meet results that were kept for an earlier one.
class ComputePipelines : public PipelineTest {
protected:
    Ref<TLQComputePipelineDescriptor> describe(FunctionDescription description) {
        auto descriptor = platform::make<TLQComputePipelineDescriptor>();
        descriptor->computeFunction = function(std::move(description));
        return descriptor;
    }
    Ref<ZarnFenworFamilyComputePipeline> make(const Ref<TLQComputePipelineDescriptor>& descriptor) {
        // Cleared first, so that a text from `failure()` after this call belongs to this call and
        // not to an earlier one.
        error = nullptr;
        return platform::cast<ZarnFenworFamilyComputePipeline>(
            device->newComputePipelineStateWithDescriptor(descriptor.get(), &error));
    }
    /// A variable of which each thread has its own.
    static void addThreadData(ReplyImage& image, const std::string& name) {
        // Declares 16 bytes with an alignment of 16 and an entry that carries the name. A
        // relocation can then name the variable as its target, as `GiveEachFunctionMemoryOfItsOwn`
        // does.
        constexpr unsigned bytes = 20, alignment = 21, data = 22;
        auto& load = image.metadata("__GPU_LD_MD").table(0);
        load.set(bytes, 16u).set(alignment, 16u);
        load.append(data).set(0, name).set(1, 0u);
    }
};

TEST_F(ComputePipelines, TellWhatTheirFunctionNeeds) {
    const auto descriptor = describe(
        {.name = "blur",
         .buffers = {0, 1},
         .registers = 64,
         .spillBytes = 512,
         .threadgroupBytes = 100,
         .more = [](ReplyImage& image) {
             // Fields 36 and 39 come back below as `maxLMSpillSize` and `maxSGPRLMSize`, with the
             // same 24 and 8.
             image.metadata("__GPU_METADATA").table(0).set(28, 100u).set(36, 24u).set(39, 8u);
             image.metadata("__GPU_ARCH_LD_MD").table(0).set(0, 5u);
         }});
    descriptor->label = "blurs";
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    EXPECT_EQ(pipeline->label(), "blurs");
    EXPECT_EQ(pipeline->maxTotalThreadsPerThreadgroup(), 832u);
    // The 100 bytes asked for are rounded up to a multiple of 16: seven times 16 is 112.
    EXPECT_EQ(pipeline->staticThreadgroupMemoryLength(), 112u);
    EXPECT_EQ(pipeline->imageblockMemoryLengthForDimensions({3, 1, 1}), 128u);
    // A dimension of zero gives no memory at all, not a rounded-up minimum.
    EXPECT_EQ(pipeline->imageblockMemoryLengthForDimensions({3, 0, 1}), 0u);
    EXPECT_EQ(pipeline->allocatedSize(), pipeline->impl().variant->allocatedBytes());
    EXPECT_TRUE(pipeline->impl().spill.spills());
    EXPECT_EQ(pipeline->impl().registers, 64u);
    // In the memory of a core, for each thread and for each SIMD group.
    EXPECT_EQ(pipeline->impl().linked.state.maxLMSpillSize, 24u);
    EXPECT_EQ(pipeline->impl().linked.state.maxSGPRLMSize, 8u);
    EXPECT_FALSE(pipeline->impl().linked.state.got);
    // The kernel itself has no handle; those are for functions linked to it.
    EXPECT_FALSE(pipeline->functionHandleWithName("blur"));

    const auto binaries = pipeline->pipelineBinaries();
    EXPECT_EQ(binaries.at("compute").size(), 1u);
    // `at` throws for a key that is absent, so the entry has to exist even when no library is
    // linked.
    EXPECT_TRUE(binaries.at("compute-dynamic-libraries").empty());
}

/// However few of them a threadgroup has: others run beside it.
TEST_F(ComputePipelines, HaveMemoryForAllSIMDGroupsOfACore) {
    const auto descriptor = describe({.name = "blur", .maxThreads = 64, .more = [](auto& image) {
                                          image.metadata("__GPU_METADATA").table(0).set(39, 64u);
                                      }});
    descriptor->supportIndirectCommandBuffers = true;
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    const auto& impl = pipeline->impl();
    // There are 3072 / 32 = 96 SIMD groups with 64 bytes each, which makes 6144. Counting only the
    // threadgroup's 64 threads would give two groups and 128 bytes, too little once other
    // threadgroups run on the same core. The record for indirect commands must state the same sum.
    EXPECT_EQ(impl.variant->simdGroupMemory(impl.linked.state), 3072u / 32 * 64);
    EXPECT_EQ(pipeline->indirect()->record<Zarn::IndirectPipelineRecord>().simdGroupBytes, 6144u);
}

TEST_F(ComputePipelines, ShareTheVariantOfAFunction) {
    std::atomic<int> compiles = 0;
    // An empty answer leaves the request to the usual compiler, so this hook counts compilations
    // without changing them. The counts below add up over the whole test: each expectation
    // includes the compilations before it.
    const CompilerHook hook([&](const CompileRequest&) -> Reply {
        ++compiles;
        return std::nullopt;
    });
    const auto descriptor = describe({.name = "blur"});
    const auto first = make(descriptor), second = make(descriptor);
    EXPECT_EQ(first->impl().variant, second->impl().variant);
    EXPECT_EQ(compiles, 1);
    // The limit on threads is part of what a variant is made for, so changing it costs a second
    // compilation although the function is the same.
    descriptor->maxTotalThreadsPerThreadgroup = 64;
    EXPECT_NE(make(descriptor)->impl().variant, first->impl().variant);
    EXPECT_EQ(compiles, 2);

    // Programs carry the label of their function.
    const auto library = TLQLibrary::describe(device, {{.name = "blur"}});
    // Fetches the function from the library anew each time and returns only the variant. The
    // variants are held by `plain` and `soft`, so the third call with an empty label finds the
    // first one again and the count rises by two, from 2 to 4.
    const auto makeLabelled = [&](const char* label) {
        descriptor->computeFunction = library->newFunctionWithName("blur");
        descriptor->computeFunction->label = label;
        return make(descriptor)->impl().variant;
    };
    const auto plain = makeLabelled(""), soft = makeLabelled("soft");
    EXPECT_EQ(makeLabelled(""), plain);
    // Joining both labels checks in one comparison that the plain program has none and that the
    // other carries its own.
    EXPECT_EQ(plain->about.label + soft->about.label, "soft");
    EXPECT_EQ(compiles, 4);

    // Only a pipeline keeps the function that was specialized for it.
    const auto special = platform::make<TLQFunctionDescriptor>();
    special->name = "blur";
    special->constantValues["radius"] = std::int64_t(5);
    const auto makeSpecial = [&] {
        // Lets go of the previous specialized function before asking for the next one. Otherwise
        // the descriptor would keep it alive, and the test would not show that the pipeline in
        // `known` is enough to do so.
        descriptor->computeFunction = nullptr;
        descriptor->computeFunction = library->newFunctionWithDescriptor(special.get());
        return make(descriptor);
    };
    const auto known = makeSpecial();
    EXPECT_EQ(makeSpecial()->impl().variant, known->impl().variant);
    EXPECT_EQ(compiles, 5);

    // A function may be older than its device, and live longer.
    const auto other = newDevice();
    const auto there = other->newComputePipelineStateWithDescriptor(descriptor.get());
    ASSERT_TRUE(there);
    // The variant made for the other device must belong to that device, even though the function
    // came from a library of the first one. That is why it is compiled once more, as the sixth.
    EXPECT_EQ(&platform::cast<ZarnFenworFamilyComputePipeline>(there)->impl().variant->device,
              other->impl());
    EXPECT_EQ(compiles, 6);
}

/// Devices may use libraries of each other, and go first: those that others use, and those that use
/// others.
TEST_F(ComputePipelines, KeepNoDeviceButTheirOwn) {
    // Makes a pipeline on one device from a library that may belong to another. The three calls
    // below cover a foreign library, the device's own, and the library of a device that goes away
    // first.
    const auto makeOn = [&](ZarnFenworDevice& user, const TLQLibrary& library) {
        const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
        descriptor->computeFunction = library.newFunctionWithName("blur");
        return user.newComputePipelineStateWithDescriptor(descriptor.get(), &error);
    };
    const auto library = TLQLibrary::describe(device, {{.name = "blur"}});
    Ref<_TLQComputePipelineState> pipeline;
    WeakRef<ZarnFenworDevice> watched;
    {
        const auto other = newDevice();
        // A weak reference shows when the device is gone without keeping it alive.
        watched = other;
        EXPECT_TRUE(makeOn(*other, *library));
        const auto itsLibrary = TLQLibrary::describe(other, {{.name = "blur"}});
        EXPECT_TRUE(makeOn(*other, *itsLibrary));
        pipeline = makeOn(*device, *itsLibrary);
    }
    EXPECT_TRUE(pipeline);
    // `library` and `pipeline` are both still alive here, and both had to do with the other
    // device. If either held a strong reference to it, directly or through a cached program, the
    // device would not have expired.
    EXPECT_TRUE(watched.expired());
}

/// Those whose contents are loaded before the program begins cost nothing more.
TEST_F(ComputePipelines, TellDevelopersHowBuffersAreRead) {
    const auto loadWord = [](platform::ReplyImage& image) {
        constexpr std::uint8_t fromBuffer = 5;
        auto& program = image.metadata("__GPU_METADATA").table(0);
        // Adds a load from a buffer to the program's metadata; field 1 names buffer 3. The
        // description itself lists only buffer 1, so the two buffers reach the statistics in
        // different ways.
        program.append(2).set(0, fromBuffer).set(1, 3u).set(2, 1u).set(3, 2u).set(4, 0u);
    };
    const auto descriptor = describe({.name = "blur", .buffers = {1}, .more = loadWord});
    Ref<TLQComputePipelineReflection> reflection;
    ASSERT_TRUE(device->newComputePipelineStateWithDescriptor(
        descriptor.get(), TLQPipelineOptionPerformanceStatistics, &reflection));
    ASSERT_TRUE(reflection);
    // The list has a place for each index up to the highest one used. Buffer 1 is read by the
    // code, buffer 3 is loaded ahead, and 0 and 2 fill the gaps, since the position in the list is
    // what tells which buffer is meant.
    EXPECT_EQ(reflection->performanceStatistics["ComputeBufferPrefetch"],
              platform::Value(
                  std::vector<platform::Value>{"unused", "not promoted", "unused", "promoted"}));
}

TEST_F(ComputePipelines, ReflectTheirFunctionWhenAsked) {
    const auto descriptor = describe({.name = "blur"});
    Ref<TLQComputePipelineReflection> reflection;
    ASSERT_TRUE(device->newComputePipelineStateWithDescriptor(
        descriptor.get(), TLQPipelineOptionPerformanceStatistics, &reflection));
    ASSERT_TRUE(reflection);
    // The reflection hands out the serialized function byte for byte, so what `serialized()` gives
    // is the whole expectation.
    const auto expected = descriptor->computeFunction->serialized();
    EXPECT_TRUE(std::ranges::equal(reflection->data->span(), expected->span()));
    EXPECT_TRUE(reflection->performanceStatistics.contains("Constant calculation phase present"));
    EXPECT_FALSE(reflection->performanceStatistics.contains("Remarks"));  // there are none

    // More is wanted of a variant that is there already.
    std::atomic<int> compiles = 0;
    const CompilerHook hook([&](const CompileRequest&) -> Reply {
        ++compiles;
        return std::nullopt;
    });
    // Reset, so that the object from the first request cannot satisfy the check after the second.
    reflection = nullptr;
    ASSERT_TRUE(device->newComputePipelineStateWithDescriptor(descriptor.get(), 1 << 16 | 1 << 18,
                                                              &reflection));
    EXPECT_TRUE(reflection);
    // The reflection for the further options must come from what the existing variant already
    // holds; compiling again for it would raise the count.
    EXPECT_EQ(compiles, 0);
}

TEST_F(ComputePipelines, SayWhyThereIsNone) {
    EXPECT_FALSE(make(nullptr));
    EXPECT_EQ(failure(), "2: pipeline descriptor is nil");
    // A descriptor without a function is refused with the same code as no descriptor.
    EXPECT_FALSE(make(platform::make<TLQComputePipelineDescriptor>()));
    EXPECT_EQ(error->code, 2);

    // The two sizes stand on either side of the limit: 65536 bytes still fit, one byte more does
    // not.
    EXPECT_TRUE(make(describe({.name = "fits", .spillBytes = 65536}))) << failure();
    const auto deep = describe({.name = "deep", .spillBytes = 65537});
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    EXPECT_FALSE(archive->addComputePipelineFunctionsWithDescriptor(deep.get()));
    deep->binaryArchives = {archive};
    // The lack of stack space has to be reported in both modes. In the second one a mere miss in
    // the archive would give another message and hide the cause.
    for (const bool asksOnlyArchives : {false, true}) {
        EXPECT_FALSE(device->newComputePipelineStateWithDescriptor(
            deep.get(), asksOnlyArchives ? +TLQPipelineOptionFailOnBinaryArchiveMiss : 0, nullptr,
            &error));
        EXPECT_EQ(failure(), "3: Compute function exceeds available stack space");
    }

    // A texture bound directly to the kernel rules out indirect command buffers, and the text says
    // so. Without the flag the same description would not meet this check.
    const auto direct = describe({.name = "direct", .textures = {0}});
    direct->supportIndirectCommandBuffers = true;
    EXPECT_FALSE(make(direct));
    EXPECT_EQ(failure(), "3: Compute function cannot be used with indirect command buffers");
    const auto unreachable = describe({.name = "self", .values = {{.kind = 64, .words = 2}}});
    unreachable->supportIndirectCommandBuffers = true;
    EXPECT_FALSE(make(unreachable));
    EXPECT_EQ(failure(), "3: Internal error during function compilation");

    struct {
        std::uint64_t status;
        std::int64_t code;
    } const codes[] = {{1, 2}, {2, 3}, {3, 4}, {4, 5}, {77, 5}};
    // For these statuses the code is one more, but at most 5: 2 becomes 3, 4 becomes 5, and the
    // unknown 77 becomes 5 as well. The compiler's text is passed on unchanged.
    for (const auto& [status, code] : codes) {
        const CompilerHook hook([status = status](const CompileRequest&) -> Reply {
            return platform::compilerFailure(status, "no such type");
        });
        // Described anew in each round, because a failure of the compiler is remembered for the
        // function, as the next test shows, and would answer in place of the next status.
        const auto descriptor = describe({.name = "bad"});
        EXPECT_FALSE(make(descriptor));
        EXPECT_EQ(failure(), std::to_string(code) + ": no such type");
    }
    // The hooks of the loop are gone by now, so this one alone answers. A reply that cannot be
    // read gives the general internal error and not details of the damage.
    const CompilerHook hook([](const CompileRequest&) { return damagedReply(); });
    EXPECT_FALSE(make(describe({.name = "damaged"})));
    EXPECT_EQ(failure(), "3: Internal error during function compilation");
}

TEST_F(ComputePipelines, RememberFailuresOfTheCompilerOnly) {
    const auto descriptor = describe({.name = "blur"});
    bool fails = true;
    // Reads `fails` by reference, so the compiler can be broken and mended while the hook stays in
    // place.
    const CompilerHook hook([&](const CompileRequest&) -> Reply {
        return fails ? Reply(platform::compilerFailure(2, "no such type")) : std::nullopt;
    });
    EXPECT_FALSE(make(descriptor));
    fails = false;
    // The compiler would succeed now, yet the pipeline is refused: the first answer was about the
    // function's own code and would not change, so nobody asks again.
    EXPECT_FALSE(make(descriptor));

    // Another time the cache may have it.
    const auto later = describe({.name = "blur"});
    later->pipelineLibrary = platform::make<TLQPipelineLibrary>();
    later->pipelineLibrary->pipelineCache = platform::make<_TLQPipelineCache>();
    // With this set, the request is limited to what the cache holds. A failure then says only that
    // the cache lacks the program, and so the same descriptor succeeds as soon as the answer
    // changes.
    later->pipelineLibrary->disableRunTimeCompilation = true;
    fails = true;
    EXPECT_FALSE(make(later));
    fails = false;
    EXPECT_TRUE(make(later)) << failure();

    // A crash or a timeout of the service says nothing of the function, nor does a damaged answer.
    for (const auto& reply : {platform::compilerFailure(TLQCompilerErrorFatal, "try again"),
                              platform::compilerFailure(TLQCompilerErrorTimeout, "try again"),
                              damagedReply(), TLQBinaryRequestReply()}) {
        // A new function for each reply keeps the cases apart. The hook lives only in the inner
        // block, so the second attempt reaches the working compiler and must succeed with the very
        // same descriptor.
        const auto unlucky = describe({.name = "blur"});
        {
            const CompilerHook breaksDown([&](const CompileRequest&) -> Reply { return reply; });
            EXPECT_FALSE(make(unlucky));
        }
        EXPECT_TRUE(make(unlucky)) << failure();
    }
}

// ---- Linking

TEST_F(ComputePipelines, LinkACopyOfTheProgram) {
    const auto descriptor = describe({.name = "blur", .spillBytes = 100});
    const auto alone = make(descriptor);
    const auto weigh = binaryFunction({.name = "weigh", .registers = 90, .spillBytes = 40});
    descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->linkedFunctions->binaryFunctions = {weigh};
    descriptor->maxCallStackDepth = 3;
    const auto linked = make(descriptor);
    ASSERT_TRUE(linked) << failure();
    // The program as compiled allows for 8 registers and its own spilling only. Linked with
    // `weigh` it needs more, so it becomes a copy, and the pipeline made alone keeps the original.
    EXPECT_NE(linked->impl().variant, alone->impl().variant);
    EXPECT_EQ(linked->impl().linked.libraries.size(), 1u);
    EXPECT_EQ(linked->impl().registers, 90u);
    // The kernel spills once, while linked functions may be nested three deep: 100 + 3 * 40 = 220
    // bytes. Registers are not added up but take the largest need, here the 90 of `weigh`.
    EXPECT_EQ(linked->impl().stackBytes, 100u + 3 * 40);
    EXPECT_EQ(alone->impl().registers, 8u);
    EXPECT_EQ(make(descriptor)->impl().variant, linked->impl().variant);  // which needs the same

    const auto handle = linked->functionHandleWithFunction(weigh.get());
    ASSERT_TRUE(handle);
    EXPECT_EQ(handle->functionType(), TLQFunctionTypeVisible);
    // Handles belong to pipelines that link the function; one made of the same kernel without it
    // has none to give.
    EXPECT_FALSE(alone->functionHandleWithFunction(weigh.get()));
    // Made before the pipeline is extended below, because the extended one is later asked for the
    // copies that come from this table.
    const auto table = linked->newVisibleFunctionTableWithDescriptor(
        platform::make<TLQVisibleFunctionTableDescriptor>().get());
    EXPECT_TRUE(table);

    // What is no code yet is compiled with the kernel.
    const auto blend = function({.name = "blend", .writtenTextures = {0}, .registers = 70},
                                TLQFunctionTypeVisible);
    const auto other = describe({.name = "blur"});
    other->linkedFunctions = platform::make<TLQLinkedFunctions>();
    other->linkedFunctions->functions = {blend};
    const auto compiled = make(other);
    ASSERT_TRUE(compiled) << failure();
    EXPECT_TRUE(compiled->functionHandleWithFunction(blend.get()));
    // The kernel was compiled together with `blend`, so its needs cover both: the 70 registers are
    // those of the linked function.
    EXPECT_EQ(compiled->impl().registers, 70u);
    EXPECT_TRUE(compiled->impl().linked.state.hasTextureStores);  // or compressed ones break

    // More functions make another pipeline.
    const auto sort = binaryFunction({.name = "sort"});
    const auto more = linked->newComputePipelineStateWithAdditionalBinaryFunctions({sort}, &error);
    ASSERT_TRUE(more) << failure();
    // Whichever of the two it was asked of, tables of both can hold it.
    EXPECT_EQ(more->functionHandleWithFunction(weigh.get()), handle);
    EXPECT_TRUE(more->functionHandleWithFunction(sort.get()));
    // Extending makes a new pipeline and leaves the old one as it was.
    EXPECT_FALSE(linked->functionHandleWithFunction(sort.get()));
    const auto extended = platform::cast<ZarnFenworFamilyComputePipeline>(more);
    EXPECT_TRUE(extended->impl().clone()->tableCopies);  // of the table that `linked` made

    // A function with other constants is other code, where its new handle leads.
    weigh->relocations = {platform::make<TLQConstantRelocation>()};
    const auto again = more->newComputePipelineStateWithAdditionalBinaryFunctions({weigh}, &error);
    ASSERT_TRUE(again) << failure();
    const auto addressIn = [&](const Ref<_TLQComputePipelineState>& pipeline) {
        return platform::cast<ZarnFenworFamilyFunctionHandle>(
                   pipeline->functionHandleWithFunction(weigh.get()))
            ->identifier();
    };
    EXPECT_NE(addressIn(again), addressIn(more));

    // This one is only described and not compiled to binary code, so it cannot be added to a
    // finished pipeline.
    const auto plain = function({.name = "plain", .type = TLQFunctionTypeVisible});
    EXPECT_FALSE(linked->newComputePipelineStateWithAdditionalBinaryFunctions({plain}, &error));
    EXPECT_EQ(failure(), "1: Failed to allocate a new pipeline");
}

/// Also in a pipeline that is made of another one.
TEST_F(ComputePipelines, GiveEachFunctionMemoryOfItsOwn) {
    // Gives each function a variable of 16 bytes under its own name and lets a relocation write
    // the variable's place into the code, two bytes past the entry. There the test can read it
    // back.
    const auto counts = [&](const std::string& name) {
        return binaryFunction({.name = name, .more = [=](ReplyImage& image) {
                                   addThreadData(image, name + "_count");
                                   image.relocate({.address = ReplyImage::entryOffset + 2,
                                                   .type = 6,
                                                   .target = name + "_count"});
                               }});
    };
    const auto first = counts("first"), second = counts("second");
    const auto descriptor = describe({.name = "blur"});
    descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->linkedFunctions->binaryFunctions = {first};
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    const auto extended =
        pipeline->newComputePipelineStateWithAdditionalBinaryFunctions({second}, &error);
    ASSERT_TRUE(extended) << failure();
    // Takes the handle from the extended pipeline, since the places depend on all functions linked
    // there. The identifier is the address of the function's entry, so adding 2 leads to the
    // relocated value, which `memcpy` reads whatever its alignment.
    const auto memoryOf = [&](const Ref<_TLQFunction>& function) {
        const auto handle = platform::cast<ZarnFenworFamilyFunctionHandle>(
            extended->functionHandleWithFunction(function.get()));
        std::int32_t place = 0;  // from the end of a thread's memory
        std::memcpy(&place, platform::gpu::arena().cpu(handle->identifier() + 2, sizeof place),
                    sizeof place);
        return place;
    };
    // The two variables take 32 bytes at the end of the thread's memory: the first from -32 to
    // -16, the second from -16 to 0. Equal numbers would mean that the functions overwrite each
    // other's counts.
    EXPECT_EQ(memoryOf(first), -32);
    EXPECT_EQ(memoryOf(second), -16);

    // It is part of the stack, as is what a function spills.
    EXPECT_TRUE(pipeline->impl().variant->usesMemory);
    // The previous function is replaced, so this pipeline has no thread data and its 16 bytes of
    // spill are the only reason to use memory.
    descriptor->linkedFunctions->binaryFunctions = {
        binaryFunction({.name = "spills", .spillBytes = 16})};
    EXPECT_TRUE(make(descriptor)->impl().variant->usesMemory);
}

/// Also when it writes memory, as most do.
TEST_F(ComputePipelines, LinkTheProgramItselfIfItCanStayAsItIs) {
    const auto descriptor = describe({.name = "blur", .writtenTextures = {0}});
    descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->linkedFunctions->binaryFunctions = {binaryFunction({.name = "weigh"})};
    // A reference to the live counter, while `before` is a copy of its value. The difference at
    // the end is the number of programs that got an identifier in between.
    const auto& programs = device->impl()->nextProgramIdentifier;
    const std::uint64_t before = programs;
    const auto linked = make(descriptor);
    ASSERT_TRUE(linked) << failure();
    EXPECT_EQ(linked->impl().linked.libraries.size(), 1u);
    EXPECT_EQ(programs, before + 1);  // and no copy
}

TEST_F(ComputePipelines, AlternateBetweenCopies) {
    const auto descriptor = describe({.name = "blur"});
    descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
    // Both have the same name and differ only in registers, so programs must be told apart by what
    // they need and not by the names of what they link.
    const Ref<_TLQFunction> functions[] = {binaryFunction({.name = "weigh", .registers = 40}),
                                           binaryFunction({.name = "weigh", .registers = 60})};
    const auto& programs = device->impl()->nextProgramIdentifier;
    const std::uint64_t before = programs;
    // Keeps all six pipelines alive. A copy that nobody holds could not be found again, and the
    // count at the end would then say nothing about sharing.
    std::vector<Ref<ZarnFenworFamilyComputePipeline>> living;
    for (int i = 0; i < 6; ++i) {
        descriptor->linkedFunctions->binaryFunctions = {functions[i % 2]};
        living.push_back(make(descriptor));
        ASSERT_TRUE(living.back()) << failure();
        EXPECT_EQ(living.back()->impl().registers, i % 2 ? 60u : 40u);
    }
    // Six pipelines use three identifiers: rounds 0, 2 and 4 run the copy for 40 registers, rounds
    // 1, 3 and 5 the one for 60.
    EXPECT_EQ(programs, before + 3);  // the program itself, and one for each function
}

/// Pipelines run the same copy of a program if they link it alike. Here each random one is made
/// twice: of functions that others link, too, and of functions that nobody else has.
TEST_F(ComputePipelines, ShareOnlyProgramsThatFitThem) {
    const auto binds = [](const char* name, unsigned field) {
        return [=](ReplyImage& image) {
            image.symbolMetadata(name).table(0).set(field, std::uint64_t(5));
        };
    };
    // The first asks for nothing special; each of the others adds one kind of need, such as
    // registers, texture writes, spill or thread data. Two of them together thus give a kernel
    // many different sets of demands. Fields 49, 50 and 52 are the bindings that
    // `SayWhatDoesNotLink` tells apart.
    const FunctionDescription callees[] = {
        {.name = "weigh"},
        {.name = "sort", .registers = 40},
        {.name = "store", .writtenTextures = {0}},
        {.name = "write",
         .more = [](ReplyImage& image) { image.symbolMetadata("write").table(0).set(16, true); }},
        {.name = "spill", .spillBytes = 16},
        {.name = "count", .more = [](ReplyImage& image) { addThreadData(image, "total"); }},
        {.name = "read", .more = binds("read", 49)},
        {.name = "fetch", .more = binds("fetch", 50)},
        {.name = "sample", .more = binds("sample", 52)}};
    const FunctionDescription kernels[] = {{.name = "blur"},
                                           {.name = "draw", .writtenTextures = {0}},
                                           {.name = "scan", .spillBytes = 16}};

    struct Functions {
        // Keeps functions by their index in the tables above. Pipelines made through the same
        // object use the same functions and can share programs; an empty object leads to functions
        // that nobody else has.
        std::map<unsigned, Ref<_TLQFunction>> main, called;
    };
    const auto makeOf = [&](Functions& functions, unsigned kernel, std::set<unsigned> called) {
        const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
        auto& main = functions.main[kernel];
        if (!main) main = function(kernels[kernel]);
        descriptor->computeFunction = main;
        descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
        // The callees arrive in a set, so two equal picks become one callee and the order of
        // linking does not depend on the order of the picks.
        for (const auto i : called) {
            auto& callee = functions.called[i];
            if (!callee) callee = binaryFunction(callees[i]);
            descriptor->linkedFunctions->binaryFunctions.push_back(callee);
        }
        return make(descriptor);
    };
    // Collects what a program was prepared for: its use of memory, its bindings and the header it
    // is launched with. Identity is left out on purpose, as the two pipelines compared run
    // different programs.
    const auto factsOf = [](const ZarnFenworFamilyComputePipeline& pipeline) {
        const auto& program = *pipeline.impl().variant;
        const auto& used = program.arguments.used;
        return std::tuple(program.usesMemory, program.writesMemory, program.loadState.needs(),
                          used.buffers, used.textures, used.samplers,
                          program.arguments.texturesWritten, program.launch.header.raw());
    };
    Functions shared;
    // A new pipeline replaces a random one of these 16, so programs lose their last user at
    // unpredictable moments and sharing is tried both with living and with vanished copies.
    std::array<Ref<ZarnFenworFamilyComputePipeline>, 16> living;
    std::minstd_rand random;
    const auto below = [&](std::size_t end) { return unsigned(random() % end); };
    for (int round = 0; round < 3000; ++round) {
        const auto kernel = below(std::size(kernels));
        const std::set called{below(std::size(callees)), below(std::size(callees))};
        // Lives for one round only, so the comparison pipeline cannot profit from an earlier one.
        Functions own;
        const auto alone = makeOf(own, kernel, called);
        auto& pipeline = living[below(living.size())];
        pipeline = makeOf(shared, kernel, called);
        ASSERT_TRUE(alone && pipeline) << failure();
        // Sharing may change neither way: a program prepared for too little would break its
        // callee, and one prepared for more would make this pipeline pay for the needs of another.
        ASSERT_EQ(factsOf(*pipeline), factsOf(*alone)) << round;
    }
}

/// What a pipeline's functions need does not count twice in pipelines that are made of it.
TEST_F(ComputePipelines, AreExtendedWithoutNeedingMore) {
    // Sets the same field to the same value in each function, so that linking a second one brings
    // no demand that the first has not made already.
    const auto needsAllRegisters = [&](const std::string& name) {
        return binaryFunction({.name = name, .more = [=](ReplyImage& image) {
                                   image.symbolMetadata(name).table(0).set(
                                       Zarn::ProgramField::interfaceRegisters, 3u);
                               }});
    };
    const auto descriptor = describe({.name = "blur"});
    descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->linkedFunctions->binaryFunctions = {needsAllRegisters("weigh")};
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    const auto more = platform::cast<ZarnFenworFamilyComputePipeline>(
        pipeline->newComputePipelineStateWithAdditionalBinaryFunctions({needsAllRegisters("sort")},
                                                                       &error));
    ASSERT_TRUE(more) << failure();
    // Same variant means that no new copy was made. Were the second function's need added to the
    // first one's, the program would no longer fit and would be replaced.
    EXPECT_EQ(more->impl().variant, pipeline->impl().variant);
}

/// A kernel and libraries that call each other directly.
class DirectCalls : public ComputePipelines {
protected:
    static std::function<void(ReplyImage&)> call(std::string callee) {
        // Leaves a relocation two bytes into the function's code. Once the callee is placed, the
        // low 32 bits of its entry's address stand there, which is what `check` compares.
        return [=](ReplyImage& image) {
            image.relocate({.address = place, .type = 6, .target = callee});
        };
    }
    // Makes a library with a single function that calls one in another library. The callee need
    // not exist yet; its name is resolved when a pipeline links them.
    Ref<_TLQDynamicLibrary> library(const std::string& name, const std::string& callee) {
        return device->newDynamicLibrary(
            TLQLibrary::describe(
                device, {{.name = name, .type = TLQFunctionTypeVisible, .more = call(callee)}})
                .get());
    }
    static std::uint64_t codeOf(const Zarn::DynamicLibraryCode& library) {
        return library.moduleInfo().sections[Zarn::SectionGroup::text].gpuAddress;
    }
    /// Whether each calls the next one, and the last one the one before.
    static void check(const Zarn::ComputePipeline& pipeline) {
        // The positions follow the order in `preloadedLibraries`, so callers have to list `weigh`
        // first and `sort` second.
        const auto& libraries = pipeline.linked.libraries;
        const std::uint64_t weigh = codeOf(*libraries[0]), sort = codeOf(*libraries[1]);
        const std::pair<std::uint64_t, std::uint64_t> calls[] = {
            {pipeline.variant->code.text.gpuAddress(), weigh}, {weigh, sort}, {sort, weigh}};
        for (const auto& [caller, callee] : calls) {
            std::uint32_t address = 0;
            std::memcpy(&address, platform::gpu::arena().cpu(caller + place, sizeof address),
                        sizeof address);
            EXPECT_EQ(address, std::uint32_t(callee + ReplyImage::entryOffset));
        }
    }

    static constexpr std::uint32_t place = ReplyImage::entryOffset + 2;
    // These members are built before the body of a test or any `SetUp` runs, so the device that
    // they use must exist once the base class is constructed.
    const Ref<TLQComputePipelineDescriptor> blur =
        describe({.name = "blur", .more = call("weigh")});
    // `weigh` and `sort` call each other, so neither can be placed in final form before the
    // address of the other is known. `otherSort` has the same content as `sort` but is a library
    // of its own, with its own address.
    const Ref<_TLQDynamicLibrary> weigh = library("weigh", "sort"), sort = library("sort", "weigh"),
                                  otherSort = library("sort", "weigh");
};

TEST_F(DirectCalls, ArePlacedOnceForAllThatCallTheSame) {
    // Links the kernel with `weigh` and one version of `sort` and checks the calls at once. The
    // pipeline is returned so that its code stays in use while others are made.
    const auto with = [&](const Ref<_TLQDynamicLibrary>& callee) {
        blur->preloadedLibraries = {weigh, callee};
        const auto pipeline = make(blur);
        EXPECT_TRUE(pipeline) << failure();
        check(pipeline->impl());
        return pipeline;
    };
    const auto first = with(sort), second = with(sort), other = with(otherSort);
    EXPECT_EQ(first->impl().linked.libraries, second->impl().linked.libraries);
    // Even `weigh`, the same library in both, must be placed twice: its code contains the address
    // of the callee, and one copy cannot lead to both `sort` and `otherSort`.
    EXPECT_NE(first->impl().linked.libraries[0], other->impl().linked.libraries[0]);
    // Checked again now that the other version is linked too, in case placing that one had
    // rewritten the calls of the first.
    check(first->impl());
    EXPECT_EQ(with(sort)->impl().linked.libraries, first->impl().linked.libraries);
    EXPECT_EQ(with(otherSort)->impl().linked.libraries, other->impl().linked.libraries);
    // Tools want code that nobody else runs.
    const auto copy = first->impl().clone();
    check(*copy);
    check(first->impl());
    EXPECT_NE(copy->linked.libraries[0], first->impl().linked.libraries[0]);
    // The copy must stay private in both directions: it does not reuse shared code, and a later
    // pipeline does not pick up the copy's code either.
    EXPECT_NE(copy->linked.libraries[0], with(sort)->impl().linked.libraries[0]);
}

using DirectCallsThreads = DirectCalls;

TEST_F(DirectCallsThreads, LeadToTheirOwnCallees) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&, i] {
            // Each thread changes `preloadedLibraries`, so it needs a descriptor of its own. The
            // libraries and the kernel stay common to all, which is where the threads meet.
            const auto descriptor = blur->copy();
            for (int round = 0; round < 20; ++round) {
                // One round in three takes `otherSort`, shifted by the number of the thread: in
                // round 0 threads 0 and 3 take it while 1 and 2 take `sort`. Both versions of the
                // calls are therefore asked for side by side.
                descriptor->preloadedLibraries = {weigh, (round + i) % 3 ? sort : otherSort};
                const auto pipeline =
                    device->newComputePipelineStateWithDescriptor(descriptor.get());
                ASSERT_TRUE(pipeline);
                check(platform::cast<ZarnFenworFamilyComputePipeline>(pipeline)->impl());
            }
        });
    }
}

/// Functions that call each other in a ring, in several versions, in pipelines that share what they
/// can and are made of each other.
TEST_F(DirectCalls, HoldInPipelinesOfAllKinds) {
    constexpr unsigned ring = 3, versions = 3;
    std::minstd_rand random(11);
    std::array<std::array<Ref<_TLQFunction>, versions>, ring> functions;
    // Wraps around, so the callee of `step2` is `step0` and the ring closes.
    const auto nameOf = [](unsigned number) { return "step" + std::to_string(number % ring); };
    for (unsigned i = 0; i < ring; ++i) {
        for (unsigned version = 0; version < versions; ++version) {
            // The versions need 8, 38 and 68 registers, and only the last one spills, 16 bytes.
            // The first two thus differ in registers alone.
            functions[i][version] = binaryFunction({.name = nameOf(i),
                                                    .registers = 8 + 30 * version,
                                                    .spillBytes = 16 * (version / 2),
                                                    .more = call(nameOf(i + 1))});
        }
    }
    const auto check = [&](const Zarn::ComputePipeline& pipeline) {
        const auto& libraries = pipeline.linked.libraries;
        // An extended pipeline may hold several versions of one name. A call leads to the first
        // library with that name, so this search must stop at the first match, too.
        const auto placeOf = [&](const std::string& name) {
            const auto found = std::ranges::find_if(
                libraries, [&](const auto& each) { return each->library->name() == name; });
            return codeOf(**found) + ReplyImage::entryOffset;
        };
        std::uint32_t registers = 8, spill = 0;
        for (std::size_t i = 0; i < libraries.size(); ++i) {
            // `linkage.libraries` says what was wanted and `linked.libraries` what was placed;
            // both have the same order, so one index serves for the two.
            const auto& wanted = pipeline.linkage.libraries[i].function;
            registers = std::max(registers, wanted->description.registers);
            spill = std::max(spill, wanted->description.spillBytes);
            const auto number = unsigned(wanted->name().back() - '0');
            std::uint32_t address = 0;
            std::memcpy(&address,
                        platform::gpu::arena().cpu(codeOf(*libraries[i]) + place, sizeof address),
                        sizeof address);
            ASSERT_EQ(address, std::uint32_t(placeOf(nameOf(number + 1))));
        }
        ASSERT_EQ(pipeline.registers, registers);
        // The kernel spills nothing and calls may be two deep, so one spilling function makes 2 *
        // 16 = 32 bytes, however many such functions are linked.
        ASSERT_EQ(pipeline.stackBytes, 2 * spill);
    };
    const auto descriptor = describe({.name = "blur"});
    descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->maxCallStackDepth = 2;
    std::vector<Ref<ZarnFenworFamilyComputePipeline>> living(8);
    for (int round = 0; round < 600; ++round) {
        const auto any = [&](unsigned i) { return functions[i][random() % versions]; };
        auto& pipeline = living[random() % living.size()];
        // An occupied slot is extended by one random function about half of the time; otherwise a
        // whole ring is linked afresh. Extending replaces the pipeline in its slot, so what it was
        // made of may lose its last user.
        if (pipeline && random() % 2) {
            pipeline = platform::cast<ZarnFenworFamilyComputePipeline>(
                pipeline->newComputePipelineStateWithAdditionalBinaryFunctions(
                    {any(random() % ring)}, &error));
        } else {
            descriptor->linkedFunctions->binaryFunctions = {any(0), any(1), any(2)};
            pipeline = make(descriptor);
        }
        ASSERT_TRUE(pipeline) << failure();
        if (random() % 4 == 0) check(*pipeline->impl().clone());
        // All living pipelines are checked after each step, not just the new one, because making
        // or dropping one must not disturb the code that others share with it.
        for (const auto& each : living) {
            if (each) check(each->impl());
            // A failed assertion inside `check` leaves only that lambda; without this the loop
            // would go on with broken state.
            if (HasFatalFailure()) return;
        }
        // Extending adds to the list of libraries, so a slot is emptied once it has more than 12.
        // This bounds the time for the checks and gives the slot a fresh start.
        if (pipeline->impl().linked.libraries.size() > 12) pipeline = nullptr;
    }
}

TEST_F(ComputePipelines, SayWhatDoesNotLink) {
    const auto declare = [](std::uint32_t threads) {
        return [=](ReplyImage& image) { image.metadata("__GPU_LD_MD").table(0).set(31, threads); };
    };
    const auto limited = binaryFunction({.name = "limited", .more = declare(512)});
    const auto descriptor = describe({.name = "blur"});
    descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
    descriptor->linkedFunctions->binaryFunctions = {limited};
    // The limit declared by the linked function applies to the whole pipeline when the descriptor
    // asks for nothing. Asking for more than that is an error and is not cut down silently.
    EXPECT_EQ(make(descriptor)->maxTotalThreadsPerThreadgroup(), 512u);
    descriptor->maxTotalThreadsPerThreadgroup = 1024;
    EXPECT_FALSE(make(descriptor));
    EXPECT_EQ(failure(),
              "2: maxTotalThreadsPerThreadgroup specified in the pipeline descriptor[1024] is "
              "larger than the values specified by the linked dynamic libraries[512]");

    // One call of 40000 bytes would fit into the 65536 that are allowed; the depth of 2 makes it
    // 80000.
    const auto deep = binaryFunction({.name = "deep", .spillBytes = 40000});
    descriptor->linkedFunctions->binaryFunctions = {deep};
    descriptor->maxCallStackDepth = 2;
    EXPECT_FALSE(make(descriptor));
    EXPECT_EQ(failure(), "2: Compute pipeline exceeds available stack space");
    descriptor->linkedFunctions = {};
    const auto shallow = make(descriptor);
    ASSERT_TRUE(shallow) << failure();
    // The finished pipeline still knows its call depth, so the same function is refused when it is
    // added later. The text is the same, but the code is 1 for extensions and not 2.
    EXPECT_FALSE(shallow->newComputePipelineStateWithAdditionalBinaryFunctions({deep}, &error));
    EXPECT_EQ(failure(), "1: Compute pipeline exceeds available stack space");

    // Indirect commands have the application's buffers for linked functions, and nothing else.
    struct {
        unsigned bindings;
        bool isPossible;
    } const cases[] = {{49, true}, {50, false}, {52, false}};
    for (const auto& [bindings, isPossible] : cases) {
        // The field's number decides the kind of binding: 49 is accepted for indirect commands, 50
        // and 52 are not.
        const auto binds = [field = bindings](ReplyImage& image) {
            image.symbolMetadata("binds").table(0).set(field, std::uint64_t(1));
        };
        const auto commands = describe({.name = "blur"});
        commands->supportIndirectCommandBuffers = true;
        commands->linkedFunctions = platform::make<TLQLinkedFunctions>();
        commands->linkedFunctions->binaryFunctions = {
            binaryFunction({.name = "binds", .more = binds})};
        EXPECT_EQ(bool(make(commands)), isPossible) << bindings;
        if (isPossible) continue;
        EXPECT_EQ(failure(), "2: Linked function cannot be used with indirect command buffers");
        // Without indirect commands the same functions link, which shows that the refusal came
        // from this flag alone.
        commands->supportIndirectCommandBuffers = false;
        EXPECT_TRUE(make(commands)) << failure();
    }

    // The text has to name both the missing symbol and the function that refers to it, as either
    // may be the one misspelled.
    const auto lost = describe({.name = "lost", .more = [](ReplyImage& image) {
                                    image.relocate({.address = 100, .type = 0, .target = "gone"});
                                }});
    EXPECT_FALSE(make(lost));
    EXPECT_EQ(failure(), "2: Undefined symbols:\n  gone, referenced from: lost\n");

    // Made before the hook exists, as the hook answers each request with the wrong code.
    const auto kernel = make(describe({.name = "sharpen"}));
    const CompilerHook confuses([&](const CompileRequest&) {
        TLQBinaryRequestReply reply;
        // The image is well formed but contains `deep` and not the function that is wanted. Its
        // presence must be noticed by name and not assumed from a successful reply.
        reply.image = platform::describedLibraryImage({deep});
        return reply;
    });
    const auto absent = binaryFunction({.name = "absent"});
    EXPECT_FALSE(kernel->newComputePipelineStateWithAdditionalBinaryFunctions({absent}, &error));
    EXPECT_EQ(failure(), "1: Failed to allocate a new pipeline");
}

// ---- Archives and libraries

TEST_F(ComputePipelines, ComeOutOfArchives) {
    const auto descriptor = describe({.name = "blur"}), other = describe({.name = "sharpen"});
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    EXPECT_FALSE(archive->addComputePipelineFunctionsWithDescriptor(nullptr, &error));
    EXPECT_EQ(failure(), "2: pipeline descriptor is nil");
    EXPECT_TRUE(archive->addComputePipelineFunctionsWithDescriptor(descriptor.get(), &error));
    EXPECT_FALSE(error);
    EXPECT_EQ(archive->pipelineDescriptors().size(), 2u);

    const auto weigh = function({.name = "weigh", .type = TLQFunctionTypeVisible});
    const auto sort = function({.name = "sort", .type = TLQFunctionTypeVisible});
    // These are compiled into the archive one by one, without a pipeline, to be fetched by
    // themselves below.
    for (const auto& visible : {weigh, sort}) {
        device->compileVisibleFunction(visible.get(), nullptr, archive.get(), &error);
        EXPECT_FALSE(error);
    }

    // From here on the compiler refuses everything, so whatever succeeds was found in an archive
    // or a cache.
    const CompilerHook nobody([](const CompileRequest&) -> Reply {
        return platform::compilerFailure(2, "not from an archive");
    });
    const auto fromArchive = [&](const Ref<TLQComputePipelineDescriptor>& wanted) {
        // Describes the function anew, since the original could be answered from what it has kept
        // itself. Only the archive can then supply the program.
        const auto fresh = describe(wanted->computeFunction->description);
        fresh->binaryArchives = {archive};
        error = nullptr;
        return device->newComputePipelineStateWithDescriptor(
            fresh.get(), TLQPipelineOptionFailOnBinaryArchiveMiss, nullptr, &error);
    };
    EXPECT_TRUE(fromArchive(descriptor)) << failure();
    EXPECT_FALSE(fromArchive(other));
    EXPECT_EQ(failure(), "5: no archive holds this program");
    // Functions that are compiled by themselves tell each other apart, too.
    const auto fromArchives = platform::make<TLQFunctionDescriptor>();
    // An empty entry in the list is passed over, and the search goes on to the archive behind it.
    fromArchives->binaryArchives = {nullptr, archive};
    for (const auto& visible : {weigh, sort}) {
        device->compileVisibleFunction(visible.get(), fromArchives.get(), &error);
        const auto library =
            platform::cast<ZarnFenworFamilyDynamicLibrary>(visible->vendorPrivate());
        ASSERT_TRUE(library) << failure();
        // The exported name proves that each function got its own code and not that of its
        // neighbour in the archive.
        EXPECT_TRUE(library->impl().linkInfo().exportedSymbols.contains(visible->name()));
    }
    // What went into the archive is in the function's cache too.
    EXPECT_TRUE(make(descriptor)) << failure();
}

/// Everything that went into a program counts when an archive is asked for it.
TEST_F(ComputePipelines, ComeOutOfArchivesAsTheyWentIn) {
    const auto add = function({.name = "add", .type = TLQFunctionTypeVisible});
    const auto subtract = function({.name = "subtract", .type = TLQFunctionTypeVisible});
    // Builds a new descriptor from the two things that vary; without a function the list of
    // private functions stays empty.
    const auto with = [&](const Ref<_TLQFunction>& linked, std::uint64_t threads) {
        auto descriptor = describe({.name = "blur"});
        descriptor->maxTotalThreadsPerThreadgroup = threads;
        descriptor->linkedFunctions = platform::make<TLQLinkedFunctions>();
        if (linked) descriptor->linkedFunctions->privateFunctions = {linked};
        return descriptor;
    };
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    ASSERT_TRUE(archive->addComputePipelineFunctionsWithDescriptor(with(add, 256).get(), &error));
    const struct {
        Ref<_TLQFunction> linked;
        std::uint64_t threads;
        // Only the first row repeats what was stored. Each of the others changes a single thing,
        // the linked function or the limit on threads, and a hit there would deliver a program
        // made for something else.
        bool isThere;
    } cases[] = {
        {add, 256, true}, {subtract, 256, false}, {nullptr, 256, false}, {add, 128, false}};
    for (const auto& [linked, threads, isThere] : cases) {
        const auto wanted = with(linked, threads);
        wanted->binaryArchives = {archive};
        EXPECT_EQ(
            device->newComputePipelineStateWithDescriptor(
                wanted.get(), TLQPipelineOptionFailOnBinaryArchiveMiss, nullptr, &error) != nullptr,
            isThere)
            << (linked ? linked->name() : "") << ' ' << threads;
    }
}

TEST_F(ComputePipelines, LinkPreloadedLibraries) {
    const auto library = TLQLibrary::describe(device, {{.name = "weigh"}});
    library->label = "weights";
    const auto weights = device->newDynamicLibrary(library.get(), &error);
    ASSERT_TRUE(weights) << failure();
    const auto descriptor = describe({.name = "blur"});
    // The same library is listed twice but must be linked once, and it counts once among the
    // binaries as well.
    descriptor->preloadedLibraries = {weights, weights};
    const auto pipeline = make(descriptor);
    ASSERT_TRUE(pipeline) << failure();
    EXPECT_EQ(pipeline->impl().linked.libraries.size(), 1u);
    EXPECT_EQ(pipeline->pipelineBinaries().at("compute-dynamic-libraries").size(), 1u);

    std::vector<Ref<_TLQProgramAddressTableMappedBinary>> addresses;
    pipeline->impl().appendProgramAddressTables(addresses);
    // The program comes first and the library after it. The checks below rely on this order and on
    // the library's own identifier to match addresses with code.
    ASSERT_EQ(addresses.size(), 2u);
    EXPECT_EQ(addresses[0]->mappedAddress, pipeline->impl().variant->code.text.gpuAddress());
    EXPECT_EQ(addresses[1]->type, "compute-dylib-resource");
    EXPECT_EQ(addresses[1]->binaryUniqueId, weights->binaryUniqueId());

    // The answer carries no image. A library, like a pipeline, then reports the internal error and
    // does not appear as an empty one.
    const CompilerHook hook([](const CompileRequest&) { return TLQBinaryRequestReply(); });
    EXPECT_FALSE(device->newDynamicLibrary(library.get(), &error));
    EXPECT_EQ(failure(), "3: Internal error during function compilation");
    EXPECT_FALSE(device->newDynamicLibrary(nullptr, &error));
}

/// Indirect commands have no textures for functions, but a library may have functions for others.
TEST_F(ComputePipelines, RunFromCommandsWithLibrariesThatBindTextures) {
    // `paint` is expected 64 bytes behind `weigh` in the library's code, so the relocations below
    // land in the function that they are meant for.
    constexpr std::uint32_t weigh = ReplyImage::entryOffset, paint = weigh + 64;
    // Notes a call or a reference in the code of the function that starts at the given offset, by
    // placing a relocation two bytes into it.
    const auto refersTo = [](std::uint32_t function, std::string symbol) {
        return [=](ReplyImage& image) {
            image.relocate({.address = function + 2, .type = 6, .target = symbol});
        };
    };
    const auto binds = [&](ReplyImage& image) {
        constexpr unsigned textures = 50;
        image.symbolMetadata("paint").table(0).set(textures, std::uint64_t(1));
        refersTo(paint, "corvic.global_texture.0")(image);
    };
    const struct {
        const char *called, *calledByWeigh;
        // What counts is what the kernel can reach. In the first row `weigh` calls only itself,
        // and `paint` lies unused beside it; in the second it is reached through `weigh`, in the
        // third directly, and both times its texture rules the commands out.
        bool isPossible;
    } cases[] = {{"weigh", "weigh", true}, {"weigh", "paint", false}, {"paint", "weigh", false}};
    for (const auto& [called, calledByWeigh, isPossible] : cases) {
        const auto library = TLQLibrary::describe(
            device, {{.name = "weigh",
                      .type = TLQFunctionTypeVisible,
                      .more = refersTo(weigh, calledByWeigh)},
                     {.name = "paint", .type = TLQFunctionTypeVisible, .more = binds}});
        const auto commands = describe({.name = "blur", .more = refersTo(weigh, called)});
        commands->supportIndirectCommandBuffers = true;
        commands->preloadedLibraries = {device->newDynamicLibrary(library.get(), &error)};
        EXPECT_EQ(bool(make(commands)), isPossible) << called << ' ' << failure();
    }
}

// ---- Threads

using ComputePipelinesThreads = ComputePipelines;

TEST_F(ComputePipelinesThreads, FunctionsCompileInTheBackground) {
    const auto weigh = function({.name = "weigh", .type = TLQFunctionTypeVisible});
    std::promise<Ref<TLQError>> answer;
    std::thread::id place;
    device->compileVisibleFunction(weigh.get(), nullptr, [&](Ref<TLQError> failure) {
        // Written before the promise is fulfilled. Waiting for the future therefore also makes
        // this value visible to the test's thread, and no lock is needed.
        place = std::this_thread::get_id();
        answer.set_value(failure);
    });
    EXPECT_FALSE(answer.get_future().get());
    EXPECT_NE(place, std::this_thread::get_id());
    EXPECT_TRUE(platform::cast<ZarnFenworFamilyDynamicLibrary>(weigh->vendorPrivate()));

    std::promise<std::string> refusal;
    // A wrong descriptor is reported through the callback, too, so a caller that waits for its
    // answer is not left hanging.
    device->newComputePipelineStateWithDescriptor(nullptr, [&](const auto&, const auto& failure) {
        refusal.set_value(failure->description);
    });
    EXPECT_EQ(refusal.get_future().get(), "pipeline descriptor is nil");
}

TEST_F(ComputePipelinesThreads, OneCompilesForAll) {
    std::atomic<int> compiles = 0;
    const CompilerHook hook([&](const CompileRequest& request) -> Reply {
        // Counts requests for the kernel only, so that others passing through the hook do not
        // disturb the result.
        compiles += request.name == "blur";
        // Stretches the compilation, so that other threads are likely to ask while it is still
        // going on.
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return std::nullopt;
    });
    const auto descriptor = describe({.name = "blur"});
    constexpr int asked = 32;
    std::mutex lock;
    std::condition_variable answered;
    std::vector<Ref<_TLQComputePipelineState>> pipelines;
    const auto keep = [&](const Ref<_TLQComputePipelineState>& pipeline) {
        std::lock_guard guard(lock);
        pipelines.push_back(pipeline);
        answered.notify_one();
    };
    {
        std::vector<std::jthread> threads;
        // Steps by two because each thread asks twice, once with a callback and once waiting: 16
        // threads make 32 requests.
        for (int i = 0; i < asked; i += 2) {
            threads.emplace_back([&] {
                device->newComputePipelineStateWithDescriptor(
                    descriptor.get(), [&](const auto& pipeline, const auto&) { keep(pipeline); });
                keep(device->newComputePipelineStateWithDescriptor(descriptor.get()));
            });
        }
    }
    std::unique_lock guard(lock);
    // The threads have ended by now, but answers to the callbacks may still be on their way, so
    // the number of pipelines is what shows that all are in.
    answered.wait(guard, [&] { return pipelines.size() == asked; });
    EXPECT_EQ(compiles, 1);
    const auto variantOf = [](const Ref<_TLQComputePipelineState>& pipeline) {
        return static_cast<ZarnFenworFamilyComputePipeline*>(pipeline.get())->impl().variant;
    };
    for (const auto& pipeline : pipelines) {
        EXPECT_EQ(variantOf(pipeline), variantOf(pipelines.front()));
    }
}

/// Not one after the other.
TEST_F(ComputePipelinesThreads, ShareTheTimeoutThatTheyWaitedFor) {
    std::promise<void> asked;
    std::atomic<int> compiles = 0;
    // Holds the compiler back until all three requests are made. The future is shared so that a
    // second compilation could wait on it too and would be counted instead of failing at the wait.
    const CompilerHook slow([&, all = asked.get_future().share()](const CompileRequest&) -> Reply {
        ++compiles;
        all.wait();
        return platform::compilerFailure(TLQCompilerErrorTimeout, "too slow");
    });
    const auto descriptor = describe({.name = "blur"});
    std::promise<std::string> answers[3];
    for (auto& answer : answers) {
        device->newComputePipelineStateWithDescriptor(
            descriptor.get(),
            [&](const auto&, const auto& failure) { answer.set_value(failure->description); });
    }
    asked.set_value();
    for (auto& answer : answers) EXPECT_EQ(answer.get_future().get(), "too slow");
    // One attempt answers all three. If each waiting request tried again for itself, the last
    // would sit through three timeouts, although a timeout is not remembered for later requests.
    EXPECT_EQ(compiles, 1);
}

/// Only who asks for no more than a store of programs does without what the store lacks.
TEST_F(ComputePipelinesThreads, CompileWhatAStoreOfOthersLacks) {
    std::promise<void> asked;
    const CompilerHook store(
        [answered = asked.get_future().share()](const CompileRequest& request) -> Reply {
            // Only requests that bring a cache are held and refused; the rest go to the usual
            // compiler.
            if (!request.request || !request.request->pipelineCache) return std::nullopt;
            answered.wait();
            return platform::compilerFailure(2, "not in the store");
        });
    const auto compiled = describe({.name = "blur"});
    const auto stored = compiled->copy();
    stored->pipelineLibrary = platform::make<TLQPipelineLibrary>();
    stored->pipelineLibrary->pipelineCache = platform::make<_TLQPipelineCache>();
    stored->pipelineLibrary->disableRunTimeCompilation = true;
    const auto request = [&](const Ref<TLQComputePipelineDescriptor>& descriptor) {
        // The callback may run after this lambda has returned, so it shares ownership of the
        // promise and does not refer to a local one.
        const auto answer = std::make_shared<std::promise<std::string>>();
        device->newComputePipelineStateWithDescriptor(
            descriptor.get(), [answer](const auto& pipeline, const auto& failure) {
                answer->set_value(pipeline ? "made" : failure->description);
            });
        return answer->get_future();
    };
    // Initialized from left to right: the request for the store comes first and is held there, so
    // the second arrives while the first is still unanswered.
    auto first = request(stored), second = request(compiled);
    asked.set_value();
    EXPECT_EQ(first.get(), "not in the store");
    // The second request may compile, so it must not take over the failure of the first one but
    // has to get a program of its own.
    EXPECT_EQ(second.get(), "made");
}

}  // namespace
