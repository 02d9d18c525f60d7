/// What an application hands over with a request is read before the call returns, and what came of
/// a request is found again. For pipelines of all kinds.
#include <sys/resource.h>
#include <unistd.h>

#include <chrono>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <random>
#include <sstream>
#include <thread>

#include "driver/compiler/compute_pipeline.h"
#include "driver/compiler/render_pipeline.h"
#include "driver/programs/compute_variant.h"
#include "platform/gantrel/compiler.h"
#include "platform/tellan/described_image.h"
#include "tests/compiler/damaged_reply.h"
#include "tests/compiler/pipeline_test.h"

using platform::CompileRequest;
using platform::CompilerHook;
using platform::FunctionDescription;
using platform::ReplyImage;
using Zarn::SectionGroup;

namespace {

/// A constant that pipelines bind.
void declareNumber(ReplyImage& image) {
    // declareNumber and numberIn have to agree on this section: the symbol sits at offset 0 and
    // the section holds eight zero bytes, just the size of the std::uint64_t that numberIn copies
    // out. Until a relocation gives the symbol a value, the number therefore reads as 0.
    const ReplyImage::SectionName constants{"__TEXT", "__const"};
    image.symbol("number", 0, false, constants);
    image.section(constants, std::vector<std::uint8_t>(8));
}

// Returns 0 for a module whose constant section is shorter than eight bytes, so a program without
// the constant looks the same as one whose constant was left at zero. The bytes are copied with
// memcpy because the address is not known to be aligned for a 64-bit read.
std::uint64_t numberIn(const Zarn::DynamicLoader::ModuleInfo& module) {
    std::uint64_t number = 0;
    const auto& constants = module.sections[SectionGroup::textConst];
    if (constants.size >= sizeof number) {
        std::memcpy(&number, constants.cpuAddress, sizeof number);
    }
    return number;
}

// ---- What there is to see of a pipeline

void describe(std::ostream& text, const Zarn::UserProgramVariant& program,
              const Zarn::LinkedCode& linked) {
    // Puts into one line what a request can influence: name, label, bound number and stack size of
    // the program, then name and number of each linked library in the order of linking. Two
    // pipelines made from the same values must give the same text, so nothing that differs from
    // one object to the next, such as an address, may be added.
    text << ' ' << program.about.name << " \"" << program.about.label << "\" "
         << numberIn(program.moduleInfo()) << " stack " << linked.stackBytes() << " calls";
    for (const auto& library : linked.libraries) {
        text << ' ' << library->library->name() << ' ' << numberIn(library->moduleInfo());
    }
}

// Gives "none" for a pipeline that was not made, as for one of a foreign class. The tests compare
// these strings, so a failed request shows up as a text and not as a crash.
std::string describe(const Ref<_TLQComputePipelineState>& pipeline) {
    const auto ours = platform::cast<ZarnFenworFamilyComputePipeline>(pipeline);
    if (!ours) return "none";
    std::ostringstream text;
    text << ours->label() << ' ' << ours->maxTotalThreadsPerThreadgroup();
    describe(text, *ours->impl().variant, ours->impl().linked);
    return text.str();
}

std::string describe(const Ref<_TLQDynamicLibrary>& library) {
    return library ? library->installName + ' ' + library->label : "none";
}

std::string describe(const Ref<_TLQRenderPipelineState>& pipeline) {
    const auto ours = platform::cast<ZarnFenworFamilyRenderPipeline>(pipeline);
    if (!ours) return "none";
    const auto& impl = ours->impl();
    std::ostringstream text;
    // Formats and sample counts come first because they belong to the pipeline and not to a stage.
    // The sample count is taken from two places, the pipeline itself and its targets, so that a
    // difference between them shows as well.
    text << ours->label() << ' ' << impl.targets.colorAttachments[0].pixelFormat << ' '
         << impl.sampleCount << ' ' << impl.targets.rasterSampleCount << ' '
         << impl.hasAnyUnspecialized();
    // The name of the stage goes in front of its program, so programs that end up in the wrong
    // stage give another text.
    impl.eachStage([&](const char* name, const auto& stage) {
        text << ' ' << name;
        describe(text, *stage.variant, stage.linked);
    });
    return text.str();
}

// ---- An application that uses its objects again and again

class Application {
public:
    // The seed settles the whole series of values that change() draws, so a failing application
    // can be repeated. The descriptors and _functions are already there when the body runs, since
    // their initializers stand in the class.
    Application(const Ref<ZarnFenworDevice>& device, std::uint32_t seed)
        : _device(device), _compiler(device->newCompilerWithDescriptor(nullptr)), _random(seed) {
        compute->computeFunction = _functions->newFunctionWithName("sum");
        // The same name as for compute, but a function object of its own, so change() has to set
        // relocations and label on both.
        tile->tileFunction = _functions->newFunctionWithName("sum");
        render->vertexFunction = _functions->newFunctionWithName("place");
        render->fragmentFunction = _functions->newFunctionWithName("shade");
        bent->vertexFunction = _functions->newFunctionWithName("bend");
        // bent and mesh share the fragment function object of render. That is why change() lists
        // render->fragmentFunction once and still reaches three descriptors. Giving them functions
        // of their own would mean adding those to the list there.
        bent->fragmentFunction = render->fragmentFunction;
        mesh->meshFunction = _functions->newFunctionWithName("grow");
        mesh->objectFunction = _functions->newFunctionWithName("cull");
        mesh->fragmentFunction = render->fragmentFunction;
        // Binary functions have to be compiled before a pipeline may link them, otherwise the
        // pipeline is refused. The order matters too: "weigh" becomes _called[0] and "sort"
        // becomes _called[1], and change() picks between them by index.
        for (const char* name : {"weigh", "sort"}) {
            _called.push_back(_functions->newFunctionWithName(name));
            device->compileVisibleFunction(_called.back().get(), nullptr);
        }
        // The newer descriptors name a function by library and name and do not hold a function
        // object. Relocations for this kernel therefore go through the binary function in
        // _linkingNext, while its own function gets none.
        const auto next = platform::make<TLQ4LibraryFunctionDescriptor>();
        next->library = _functions;
        next->name = "sum";
        computeNext->computeFunctionDescriptor = next;
        _binary =
            _compiler->newBinaryFunctionWithDescriptor(binaryDescriptor("weigh").get(), nullptr);
        _linkingNext->binaryLinkedFunctions = {_binary};
        _linked->binaryFunctions = _called;
        // The pipeline that kind 4 specializes is made once, from a copy, so that the
        // unspecialized format does not get into render. Its four samples are fixed here and stay,
        // while change() only varies the format in targets.
        const auto open = render->copy();
        open->colorAttachments[0].pixelFormat = TLQPixelFormatUnspecialized;
        open->rasterSampleCount = 4;
        _open = device->newRenderPipelineStateWithDescriptor(open.get(), &error);
    }

    /// Other values in every object that requests name.
    void change() {
        // One random number decides everything: the remainder by 10000 is the value, and the bits
        // from 16 to 24 are switches. Shifts bind tighter than &, so number & 1 << 16 tests bit
        // 16. minstd_rand stays below 2^31, so bits above 30 could not serve as further switches.
        const auto number = _random();
        const std::uint64_t value = number % 10000;
        // The relocation object is altered in place, and requests made earlier may still be on
        // their way with the same object. Only what they took from it before they returned can
        // still be right, which is what the tests check.
        _number->data = platform::Data::copy(&value, sizeof value);
        // declareNumber defines no symbol called "other", so about half of the relocations name
        // something that these functions do not have.
        _number->symbolName = number & 1 << 16 ? "number" : "other";
        // Without the bit the list is empty, which also has to replace the relocations of the
        // round before.
        const TLQRelocations relocations =
            number & 1 << 17 ? TLQRelocations{_number} : TLQRelocations{};
        const auto label = "label " + std::to_string(value);
        for (const auto& function :
             {_called[0], _called[1], render->vertexFunction, render->fragmentFunction,
              bent->vertexFunction, mesh->meshFunction, mesh->objectFunction, tile->tileFunction,
              compute->computeFunction}) {
            function->relocations = relocations;
            function->label = label;
        }
        _binary->setRelocations(relocations);
        _functions->installName = _functions->label = label;
        // Bit 18 chooses the first function and bit 19 adds the other one. With bit 18 set the
        // list is {sort}, with both set it is {sort, weigh}; with only bit 19 it is {weigh, sort}.
        // The inverted number picks the one not yet taken, so no function is listed twice. The
        // list is never empty.
        _linked->binaryFunctions = {_called[number >> 18 & 1]};
        if (number & 1 << 19) _linked->binaryFunctions.push_back(_called[~number >> 18 & 1]);
        _library->disableRunTimeCompilation = number & 1 << 20;
        // The descriptors have no common type here that both members are set through, so this is
        // generic. The pipeline library is the same object each time; only its flag changes.
        const auto set = [&](auto& descriptor) {
            descriptor.label = label;
            descriptor.pipelineLibrary = _library;
        };
        // Compute and tile descriptors are passed as stages themselves, while render and mesh
        // descriptors contain one for each of their stages. All of them get the same _linked
        // object, so one change to it reaches every pipeline kind that links.
        const auto link = [&](TLQPipelineStage& stage) {
            stage.linkedFunctions = _linked;
            // Gives a depth from 1 to 4: with bit 21 clear and bit 22 set it is 1 + 2 = 3. As
            // "weigh" spills 40 bytes, depth and choice of functions can show in the stack size
            // that describe() prints.
            stage.maxCallStackDepth = 1 + (number >> 21 & 3);
        };
        set(*compute), set(*tile), set(*render), set(*bent), set(*mesh);
        link(*compute), link(*tile), link(render->vertex), link(render->fragment),
            link(bent->vertex), link(bent->fragment);
        link(mesh->object), link(mesh->mesh), link(mesh->fragment);
        compute->relocations = relocations;
        const auto format = number & 1 << 23 ? rgba8 : rgba16Float;
        // The casts give the three descriptors one pointer type, without which the braces would
        // not form a list to loop over.
        for (auto* settings : {static_cast<TLQRenderPipelineSettings*>(render.get()),
                               static_cast<TLQRenderPipelineSettings*>(bent.get()),
                               static_cast<TLQRenderPipelineSettings*>(mesh.get())}) {
            settings->colorAttachments[0].pixelFormat = format;
            settings->rasterSampleCount = number & 1 << 24 ? 4 : 1;
        }
        // targets gets the format that _open left unspecialized. No sample count is set with it,
        // because that of _open was settled in the constructor.
        targets->colorAttachments[0].pixelFormat = format;
        tile->colorAttachments[0].pixelFormat = format;
        computeNext->label = label;
        _linkingNext->maxCallStackDepth = 1 + (number >> 21 & 3);
    }

    // Kinds run from 0 to 7, and 7 is the default branch in both now() and later(). A new kind has
    // to go into both switches under the same number, since the tests compare the one with the
    // other.
    static constexpr int kinds = 8;
    /// What a pipeline of the kind, or a library, looks like when somebody waits for it.
    std::string now(int kind) {
        // Reads the descriptors as they are at this moment and describes the finished pipeline, or
        // gives "none" if there is none. It serves as the expected answer for later() with the
        // same kind, so both must be called without a change() in between.
        switch (kind) {
            case 0:
                return describe(_device->newComputePipelineStateWithDescriptor(compute.get()));
            case 1:
                return describe(_device->newRenderPipelineStateWithDescriptor(render.get()));
            case 2:
                return describe(_device->newRenderPipelineStateWithMeshDescriptor(mesh.get()));
            case 3:
                return describe(_device->newRenderPipelineStateWithTileDescriptor(tile.get()));
            case 4:
                return describe(_compiler->newRenderPipelineStateBySpecializationWithDescriptor(
                    targets.get(), _open.get()));
            case 5:
                return describe(_device->newRenderPipelineStateWithDescriptor(bent.get()));
            case 6:
                return describe(_compiler->newDynamicLibrary(_functions.get()));
            default:
                return describe(_compiler->newComputePipelineStateWithDescriptor(
                    computeNext.get(), _linkingNext.get(), nullptr, &error));
        }
    }
    /// The same of one that is made in the background.
    std::future<std::string> later(int kind) {
        // The promise has to outlive this call, since the handler may run long after it. It is
        // shared because a promise cannot be copied, and a lambda that held it directly could not
        // be copied either.
        const auto answer = std::make_shared<std::promise<std::string>>();
        // Takes any pair of result and error, so the one handler fits compute and render pipelines
        // as well as libraries, and the overloads of describe() do the rest. The error is not
        // looked at: a failure arrives as "none". A second call would throw, because a promise
        // takes only one value.
        const auto tell = [answer](const auto& pipeline, const auto&) {
            answer->set_value(describe(pipeline));
        };
        switch (kind) {
            case 0:
                _device->newComputePipelineStateWithDescriptor(compute.get(), tell);
                break;
            case 1:
                _device->newRenderPipelineStateWithDescriptor(render.get(), tell);
                break;
            case 2:
                _device->newRenderPipelineStateWithMeshDescriptor(mesh.get(), tell);
                break;
            case 3:
                _device->newRenderPipelineStateWithTileDescriptor(tile.get(), tell);
                break;
            case 4:
                _compiler->newRenderPipelineStateBySpecializationWithDescriptor(targets.get(),
                                                                                _open.get(), tell);
                break;
            case 5:
                _device->newRenderPipelineStateWithDescriptor(bent.get(), tell);
                break;
            case 6:
                _compiler->newDynamicLibrary(_functions.get(), tell);
                break;
            default:
                _compiler->newComputePipelineStateWithDescriptor(computeNext.get(),
                                                                 _linkingNext.get(), nullptr, tell);
        }
        // This also works when the handler has already run, since the future then finds its value
        // waiting.
        return answer->get_future();
    }

    const Ref<TLQComputePipelineDescriptor> compute =
        platform::make<TLQComputePipelineDescriptor>();
    const Ref<TLQTileRenderPipelineDescriptor> tile =
        platform::make<TLQTileRenderPipelineDescriptor>();
    const Ref<TLQRenderPipelineDescriptor> render = platform::make<TLQRenderPipelineDescriptor>();
    /// Its vertex function can only run as a mesh function.
    const Ref<TLQRenderPipelineDescriptor> bent = platform::make<TLQRenderPipelineDescriptor>();
    const Ref<TLQMeshRenderPipelineDescriptor> mesh =
        platform::make<TLQMeshRenderPipelineDescriptor>();
    const Ref<TLQ4RenderPipelineDescriptor> targets =
        platform::make<TLQ4RenderPipelineDescriptor>();
    const Ref<TLQ4ComputePipelineDescriptor> computeNext =
        platform::make<TLQ4ComputePipelineDescriptor>();
    Ref<TLQError> error;

private:
    // The constructor calls this, and it may, because _functions is complete before the body of
    // the constructor begins.
    Ref<TLQ4BinaryFunctionDescriptor> binaryDescriptor(const char* name) const {
        const auto function = platform::make<TLQ4LibraryFunctionDescriptor>();
        function->library = _functions;
        function->name = name;
        auto descriptor = platform::make<TLQ4BinaryFunctionDescriptor>();
        descriptor->functionDescriptor = function;
        return descriptor;
    }

    // Must stay declared before _functions, whose initializer uses it; members are initialized in
    // the order of their declaration.
    const Ref<ZarnFenworDevice> _device;
    const Ref<_TLQ4Compiler> _compiler;
    std::minstd_rand _random;
    // Every function gets the constant, so relocations can be seen in each stage. The spill sizes
    // differ, 8 bytes for "sum" and 40 for "weigh", and "bend" is the vertex function that has to
    // run as a mesh function.
    const Ref<TLQLibrary> _functions = TLQLibrary::describe(
        _device,
        {{.name = "sum", .spillBytes = 8, .more = declareNumber},
         {.name = "place", .type = TLQFunctionTypeVertex, .more = declareNumber},
         {.name = "bend",
          .type = TLQFunctionTypeVertex,
          .geometry = {.runsAsMesh = true},
          .more = declareNumber},
         {.name = "shade",
          .type = TLQFunctionTypeFragment,
          .writesColor = true,
          .more = declareNumber},
         {.name = "grow", .type = TLQFunctionTypeMesh, .more = declareNumber},
         {.name = "cull", .type = TLQFunctionTypeObject, .more = declareNumber},
         {.name = "weigh", .type = TLQFunctionTypeVisible, .spillBytes = 40, .more = declareNumber},
         {.name = "sort", .type = TLQFunctionTypeVisible, .more = declareNumber}});
    std::vector<Ref<_TLQFunction>> _called;
    Ref<_TLQ4BinaryFunction> _binary;
    Ref<_TLQRenderPipelineState> _open;
    const Ref<TLQConstantRelocation> _number = platform::make<TLQConstantRelocation>();
    const Ref<TLQLinkedFunctions> _linked = platform::make<TLQLinkedFunctions>();
    const Ref<TLQPipelineLibrary> _library = platform::make<TLQPipelineLibrary>();
    const Ref<TLQ4PipelineStageDynamicLinkingDescriptor> _linkingNext =
        platform::make<TLQ4PipelineStageDynamicLinkingDescriptor>();
};

// Each thread asks for the same pipeline twice, once in the background and once waiting, and
// changes all objects before it looks at the background answer. If the driver read a descriptor,
// function or relocation after the call had returned, the two texts would differ.
TEST(PipelineRequestsThreads, AreCompleteWhenTheyArrive) {
    // Twelve threads share two devices, six on each, so requests of different applications also
    // meet within one device. The 64 rounds go through all eight kinds eight times.
    constexpr std::uint32_t applications = 12;
    constexpr int rounds = 8 * Application::kinds;
    const Ref<ZarnFenworDevice> devices[] = {newDevice(), newDevice()};
    std::vector<std::jthread> threads;
    for (std::uint32_t i = 0; i < applications; ++i) {
        // The threads refer to the devices, which are declared before the vector and so outlive
        // the joins in its destructor. The index is copied because the loop goes on. Seeds start
        // at 1, since minstd_rand turns a seed of 0 into 1 and two applications would then draw
        // the same series.
        threads.emplace_back([&device = devices[i % 2], i] {
            Application application(device, i + 1);
            std::vector<std::pair<std::string, std::future<std::string>>> answers;
            for (int round = 0; round < rounds; ++round) {
                // The kind changes with every round, and who asks first changes after every eight.
                // Round 19 has kind 3, and 19 / 8 = 2 is even, so there the background request
                // goes first.
                const int kind = round % Application::kinds;
                application.change();
                // The first of them has to compile, the other finds the programs.
                const bool isFirst = round / Application::kinds % 2 == 0;
                // Either order lies between two calls of change(), so both requests see the same
                // values. In the first order the waiting request also competes with one that is
                // still being compiled.
                auto answer = isFirst ? application.later(kind) : std::future<std::string>();
                auto expected = application.now(kind);
                // Two failures would give "none" twice and compare as equal, so this makes sure
                // that there is something to compare.
                EXPECT_NE(expected, "none") << kind;
                if (!isFirst) answer = application.later(kind);
                // This must come after both requests and before anyone waits for the answer. It
                // overwrites every object while the background request may still be running.
                application.change();
                answers.emplace_back(std::move(expected), std::move(answer));
            }
            // The answers are collected only after the last round, so requests pile up and the
            // waiting does not smooth over any overlap.
            for (auto& [expected, answer] : answers) EXPECT_EQ(answer.get(), expected);
        });
    }
}

/// Applications ask for their functions again for each pipeline, or specialize them again.
TEST(PipelineRequestsThreads, CompileAFunctionOnce) {
    const auto device = newDevice();
    device->setupDeferred();  // what the driver compiles for itself does not count
    const auto compiler = device->newCompilerWithDescriptor(nullptr);
    const auto library =
        TLQLibrary::describe(device, {{.name = "sum"},
                                      {.name = "place", .type = TLQFunctionTypeVertex},
                                      {.name = "shade", .type = TLQFunctionTypeFragment},
                                      {.name = "cull", .type = TLQFunctionTypeObject},
                                      {.name = "grow", .type = TLQFunctionTypeMesh}});
    using Pipelines = std::vector<Ref<platform::Object>>;
    // Makes five pipelines and gets new function objects for every stage that has one, so nothing
    // can be shared through the objects. "sum" is needed by three pipelines and "shade" by two,
    // and still each should be compiled once for each set of constants.
    const auto makeOneOfEachKind = [&](const platform::Dictionary& constants) -> Pipelines {
        const auto function = [&](const char* name) {
            const auto wanted = platform::make<TLQFunctionDescriptor>();
            wanted->name = name;
            wanted->constantValues = constants;
            return library->newFunctionWithDescriptor(wanted.get());
        };
        const auto compute = platform::make<TLQComputePipelineDescriptor>();
        compute->computeFunction = function("sum");
        // The handler refers to this local, so the lambda must not return before it has been
        // answered. The get() in the list of results sees to that.
        std::promise<Ref<platform::Object>> inBackground;
        device->newComputePipelineStateWithDescriptor(
            compute.get(),
            [&](const auto& pipeline, const auto&) { inBackground.set_value(pipeline); });
        const auto render = platform::make<TLQRenderPipelineDescriptor>();
        render->vertexFunction = function("place");
        render->fragmentFunction = function("shade");
        const auto mesh = platform::make<TLQMeshRenderPipelineDescriptor>();
        mesh->objectFunction = function("cull");
        mesh->meshFunction = function("grow");
        mesh->fragmentFunction = function("shade");
        const auto tile = platform::make<TLQTileRenderPipelineDescriptor>();
        tile->tileFunction = function("sum");
        const auto named = platform::make<TLQ4LibraryFunctionDescriptor>();
        named->library = library;
        named->name = "sum";
        // The newer interface wraps the named function in a description of its constants, where
        // the older one takes them when the function is created. Both ways have to lead to the
        // same program.
        const auto specialized = platform::make<TLQ4SpecializedFunctionDescriptor>();
        specialized->functionDescriptor = named;
        specialized->constantValues = constants;
        const auto next = platform::make<TLQ4ComputePipelineDescriptor>();
        next->computeFunctionDescriptor = specialized;
        return {device->newRenderPipelineStateWithDescriptor(render.get()),
                device->newRenderPipelineStateWithMeshDescriptor(mesh.get()),
                device->newRenderPipelineStateWithTileDescriptor(tile.get()),
                compiler->newComputePipelineStateWithDescriptor(next.get(), nullptr),
                inBackground.get_future().get()};
    };
    // Atomic, because the hook is called from whichever threads compile.
    std::atomic<int> compiles = 0;
    // An empty optional leaves the request to the compiler, so this hook counts and changes
    // nothing.
    const CompilerHook counts([&](const CompileRequest&) {
        ++compiles;
        return std::optional<TLQBinaryRequestReply>();
    });
    // Finds out how many compiles one set takes, so that no number has to be written down here.
    // The pipelines are kept to the end, and with them the programs that the first turn of the
    // loop expects to find.
    const auto first = makeOneOfEachKind({});
    const int needed = compiles;
    // Other constants make another program.
    for (const platform::Dictionary& constants :
         {platform::Dictionary(), {{"size", 1}}, {{"size", 2}}}) {
        // Reset while no thread is running, so that the count covers just the four sets made in
        // this turn.
        compiles = 0;
        // Declared outside the inner block, whose end joins the threads. Each thread writes an
        // element of its own, and they are read only after the join, so no lock is needed.
        std::array<Pipelines, 4> made;
        {
            std::vector<std::jthread> threads;
            for (auto& pipelines : made) {
                threads.emplace_back([&] { pipelines = makeOneOfEachKind(constants); });
            }
        }
        for (const auto& pipelines : made) EXPECT_EQ(std::ranges::count(pipelines, nullptr), 0);
        // The first turn uses the constants of the pipelines made before the loop and must not
        // compile at all. Each other turn asks for four sets at the same time and still may
        // compile only as much as a single one.
        EXPECT_EQ(compiles, constants.empty() ? 0 : needed);
    }
}

/// Compilers fail in every way, and applications drop all that they have while they are asked.
TEST(PipelineRequestsThreads, AreAnsweredAndKeepNothing) {
    constexpr std::uint32_t applications = 8;
    // Atomic, since many threads ask at once. When it overflows it starts at 0 again, and as 2^32
    // is a multiple of 8 the series of failures goes on without a break.
    std::atomic<unsigned> asked = 0;
    const CompilerHook fails(
        [&](const CompileRequest& request) -> std::optional<TLQBinaryRequestReply> {
            if (request.name.empty()) return std::nullopt;  // there is no driver without its own
            // Of eight requests with a name, one times out, one gets a damaged reply, one an empty
            // reply, and five are compiled as usual. Which pipeline is hit depends on the threads,
            // so nothing below may expect a certain result.
            switch (asked++ % 8) {
                case 0:
                    return platform::compilerFailure(TLQCompilerErrorTimeout, "too slow");
                case 1:
                    return damagedReply();
                case 2:
                    return TLQBinaryRequestReply();
                default:
                    return std::nullopt;
            }
        });
    auto device = newDevice();
    const WeakRef<ZarnFenworDevice> watched(device);
    std::vector<std::jthread> threads;
    for (std::uint32_t i = 0; i < applications; ++i) {
        // Each thread holds a reference to the device of its own, so the one in the test can be
        // dropped while they still work.
        threads.emplace_back([device, i] {
            std::vector<std::future<std::string>> answers;
            for (int round = 0; round < 8; ++round) {
                // The application ends with each round, and with it its descriptors and functions,
                // while its eight requests may still be on their way. The futures live outside, as
                // the promise belongs to the handler.
                Application application(device, i * applications + round + 1);
                for (int kind = 0; kind < Application::kinds; ++kind) {
                    answers.push_back(application.later(kind));
                }
            }
            // The text does not matter here, and "none" is fine. What counts is that each handler
            // is called: one that was thrown away uncalled would take its promise with it, and
            // get() would then throw.
            for (auto& answer : answers) answer.get();
        });
    }
    // Gives up the reference of the test before the threads are joined, so that the last one is
    // gone wherever the work ends. clear() waits for all of them, because a jthread joins in its
    // destructor.
    device = nullptr;
    threads.clear();
    // Whoever has answered last lets go of it a moment later.
    for (int i = 0; i < 1000 && !watched.expired(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_TRUE(watched.expired());
}

// ---- Archives

/// Makes a pipeline of each kind, or puts what it needs into an archive.
class Archived {
public:
    // Each use gets a new function object, even for the same name. Compute, render and mesh also
    // link "weigh" privately, and so have a linkedFunctions object that tests may write to; bent
    // and tile are given none.
    explicit Archived(const Ref<ZarnFenworDevice>& device) : _device(device) {
        compute->computeFunction = function("sum");
        render->vertexFunction = function("place");
        render->fragmentFunction = function("shade");
        bent->vertexFunction = function("bend");
        bent->fragmentFunction = function("shade");
        mesh->objectFunction = function("cull");
        mesh->meshFunction = function("grow");
        mesh->fragmentFunction = function("shade");
        tile->tileFunction = function("sum");
        for (auto* linked : {&compute->linkedFunctions, &render->vertex.linkedFunctions,
                             &mesh->mesh.linkedFunctions}) {
            *linked = platform::make<TLQLinkedFunctions>();
            (*linked)->privateFunctions = {function("weigh")};
        }
    }

    /// How many kinds of pipelines the archive has taken.
    int addPipelinesTo(_TLQBinaryArchive& archive) {
        // Adds up the results and does not join them with &&, so a kind that is refused does not
        // keep the following ones from being tried. 5 means that all were taken.
        return archive.addComputePipelineFunctionsWithDescriptor(compute.get()) +
               archive.addRenderPipelineFunctionsWithDescriptor(render.get()) +
               archive.addRenderPipelineFunctionsWithDescriptor(bent.get()) +
               archive.addMeshRenderPipelineFunctionsWithDescriptor(mesh.get(), 0) +
               archive.addTileRenderPipelineFunctionsWithDescriptor(tile.get(), 0);
    }
    // "sort" belongs to no pipeline; it goes in as a function by itself, and missingIn() looks for
    // it in the same way.
    void addTo(_TLQBinaryArchive& archive) {
        EXPECT_EQ(addPipelinesTo(archive), 5);
        const auto sort = function("sort");
        Ref<TLQError> error;
        _device->compileVisibleFunction(sort.get(), nullptr, &archive, &error);
        EXPECT_FALSE(error);
    }
    /// The kinds that the device cannot make of what the archive has.
    std::vector<std::string> missingIn(const Ref<_TLQBinaryArchive>& archive) {
        // This stays after the call: the descriptors go on naming the archive. Tests that add the
        // same kinds again rely on it, since the programs may then come from the archive named
        // here.
        for (auto* settings : {static_cast<TLQPipelineSettings*>(compute.get()),
                               static_cast<TLQPipelineSettings*>(render.get()),
                               static_cast<TLQPipelineSettings*>(bent.get()),
                               static_cast<TLQPipelineSettings*>(mesh.get()),
                               static_cast<TLQPipelineSettings*>(tile.get())}) {
            settings->binaryArchives = {archive};
        }
        // With this option a pipeline is not made if the archive lacks a program for it. Without
        // it the device would compile what is missing, and nothing would be noticed.
        constexpr std::uint64_t options = TLQPipelineOptionFailOnBinaryArchiveMiss;
        std::vector<std::string> missing;
        // The pipeline is an argument, so it has been requested by the time the body reads error.
        // The text goes into the list, so a failed comparison shows which kind is missing and why.
        const auto check = [&](const char* kind, const auto& pipeline) {
            if (!pipeline) missing.push_back(std::string(kind) + ": " + error->description);
        };
        auto& device = *_device;
        check("compute", device.newComputePipelineStateWithDescriptor(compute.get(), options,
                                                                      nullptr, &error));
        check("render",
              device.newRenderPipelineStateWithDescriptor(render.get(), options, nullptr, &error));
        check("bent",
              device.newRenderPipelineStateWithDescriptor(bent.get(), options, nullptr, &error));
        check("mesh", device.newRenderPipelineStateWithMeshDescriptor(mesh.get(), options, nullptr,
                                                                      &error));
        check("tile", device.newRenderPipelineStateWithTileDescriptor(tile.get(), options, nullptr,
                                                                      &error));
        // A new function object, so any code that it has afterwards comes from this call. The
        // descriptor only names the archive and does not forbid compiling; for "sort" a miss shows
        // where a hook keeps the compiler from answering.
        const auto sort = function("sort");
        const auto lookup = platform::make<TLQFunctionDescriptor>();
        lookup->binaryArchives = {archive};
        device.compileVisibleFunction(sort.get(), lookup.get(), &error);
        check("function", sort->vendorPrivate());
        return missing;
    }

    const Ref<TLQComputePipelineDescriptor> compute =
        platform::make<TLQComputePipelineDescriptor>();
    const Ref<TLQTileRenderPipelineDescriptor> tile =
        platform::make<TLQTileRenderPipelineDescriptor>();
    const Ref<TLQRenderPipelineDescriptor> render = platform::make<TLQRenderPipelineDescriptor>(),
                                           bent = platform::make<TLQRenderPipelineDescriptor>();
    const Ref<TLQMeshRenderPipelineDescriptor> mesh =
        platform::make<TLQMeshRenderPipelineDescriptor>();
    Ref<TLQError> error;

private:
    // Gives another object for each call, so code compiled for one use cannot be seen through
    // another.
    Ref<_TLQFunction> function(const char* name) const {
        return _functions->newFunctionWithName(name);
    }

    // Has to be declared before _functions, which is created from it.
    const Ref<ZarnFenworDevice> _device;
    const Ref<TLQLibrary> _functions = TLQLibrary::describe(
        _device, {{.name = "sum"},
                  {.name = "place", .type = TLQFunctionTypeVertex},
                  {.name = "bend", .type = TLQFunctionTypeVertex, .geometry = {.runsAsMesh = true}},
                  {.name = "shade", .type = TLQFunctionTypeFragment, .writesColor = true},
                  {.name = "cull", .type = TLQFunctionTypeObject},
                  {.name = "grow", .type = TLQFunctionTypeMesh},
                  {.name = "weigh", .type = TLQFunctionTypeVisible},
                  {.name = "sort", .type = TLQFunctionTypeVisible}});
};

/// Programs of the driver are not, nor what vertex functions put out.
bool isArchived(const CompileRequest& request) {
    // The request can be null, so it is looked at first. Hooks use this to let the programs of the
    // driver and the first of two compiles of a vertex function go through untouched.
    return request.request && request.request->vendorPluginFunctionId;
}

/// Also where vertex functions are compiled twice, to learn first what they put out.
TEST(Archives, HoldAllThatPipelinesNeed) {
    setenv("ZARN_FLAT_VARYING_ANALYSIS", "1", 1);  // read with the first device of a process
    // The second device has compiled nothing, so what it finds can only come from the file. The
    // process id in the name keeps test processes that run side by side from sharing it.
    const auto first = newDevice(), second = newDevice();
    const auto path = testing::TempDir() + "archive" + std::to_string(getpid());
    const auto filled = first->newBinaryArchiveWithDescriptor(nullptr);
    int programs = 0;
    {
        const CompilerHook hook([&](const CompileRequest& request) {
            // Counts the compiles of "place" whose code is meant for the archive. The preceding
            // one, which only learns what the function puts out, is not counted, so 1 is right
            // even when the function is compiled twice.
            programs += isArchived(request) && request.name == "place";
            return std::optional<TLQBinaryRequestReply>();
        });
        Archived(first).addTo(*filled);
    }
    EXPECT_EQ(programs, 1);
    ASSERT_TRUE(filled->serializeToURL(path));

    const auto stored = platform::make<TLQBinaryArchiveDescriptor>();
    stored->url = path;
    const auto archive = second->newBinaryArchiveWithDescriptor(stored.get());
    // The file goes as soon as the archive is open, so the archive must get along without its path
    // from here on. It also stands before the assertion, which would otherwise leave the file
    // behind when it fails.
    std::remove(path.c_str());
    ASSERT_TRUE(archive);
    // Fails every compile that belongs into an archive and lets the others through. A program that
    // was not stored then cannot be made up for in silence.
    const CompilerHook nobody([](const CompileRequest& request) {
        return isArchived(request) ? std::optional(platform::compilerFailure(
                                         TLQCompilerErrorCompilation, "there is no compiler"))
                                   : std::nullopt;
    });
    EXPECT_EQ(Archived(second).missingIn(archive), std::vector<std::string>{});
}

/// Code that relies on something only goes to pipelines that promise it.
TEST(Archives, TellPipelinesApartByAllThatCompilersKnow) {
    const auto device = newDevice();
    // Each change is a lambda without captures, which turns into a plain function pointer.
    const struct {
        const char* what;
        void (*change)(TLQComputePipelineDescriptor&);
    } cases[] = {
        {"whole SIMD groups",
         [](auto& kernel) { kernel.threadGroupSizeIsMultipleOfThreadExecutionWidth = true; }},
        {"64 threads",
         [](auto& kernel) {
             kernel.requiredThreadsPerThreadgroup = {64, 1, 1};
         }},
        {"checks", [](auto& kernel) { kernel.gpuCompilerSPIOptions["enable-bounds-checking"]; }},
    };
    // Names the archive in the descriptor and forbids compiling, so the result tells whether the
    // archive has code that fits exactly these settings.
    const auto make = [&](const Archived& kinds, const Ref<_TLQBinaryArchive>& archive) {
        kinds.compute->binaryArchives = {archive};
        return device->newComputePipelineStateWithDescriptor(
            kinds.compute.get(), TLQPipelineOptionFailOnBinaryArchiveMiss, nullptr, nullptr);
    };
    // A new archive for each case, so only the code of the promising kernel is in it. The promise
    // is made before the functions are added; the other kernel differs in nothing else and must
    // not find that code.
    for (const auto& [what, change] : cases) {
        const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
        const Archived promising(device), other(device);
        change(*promising.compute);
        ASSERT_TRUE(archive->addComputePipelineFunctionsWithDescriptor(promising.compute.get()));
        EXPECT_TRUE(make(promising, archive)) << what;
        EXPECT_FALSE(make(other, archive)) << what;
    }
    // What pipelines link, and where they are found, is no part of the code.
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    const Archived kinds(device);
    // Set before the functions are added, unlike the settings that follow further down. It is
    // there when the code is stored as well as when it is looked up.
    kinds.compute->supportAddingBinaryFunctions = true;
    ASSERT_TRUE(archive->addComputePipelineFunctionsWithDescriptor(kinds.compute.get()));
    const auto called = TLQLibrary::describe(device, {{.name = "called", .type = 5}});
    const auto function = called->newFunctionWithName("called");
    device->compileVisibleFunction(function.get(), nullptr);
    // Changed only after the archive has been filled. The lookup must still succeed, so these
    // three settings may not become part of what programs are found by.
    kinds.compute->linkedFunctions->binaryFunctions = {function};
    kinds.compute->maxCallStackDepth = 3;
    kinds.compute->resourceIndex = 7;
    EXPECT_TRUE(make(kinds, archive));
}

/// Code that reports to tools is another program.
TEST(Archives, TellInstrumentedProgramsApart) {
    const auto device = newDevice();
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    constexpr std::uint64_t reports = TLQPipelineOptionResourceUsageInstrumentation,
                            checks = TLQPipelineOptionShaderValidation,
                            mustBeThere = TLQPipelineOptionFailOnBinaryArchiveMiss;
    const Archived kinds(device);
    ASSERT_TRUE(archive->addComputePipelineFunctionsWithDescriptor(kinds.compute.get(), reports));
    kinds.compute->binaryArchives = {archive};
    // The archive has only the program made with reports. The first turn asks for the same and
    // finds it; the second asks with option 0 and must get nothing, because code with reports may
    // not stand in for code without.
    for (const auto options : {reports, std::uint64_t(0)}) {
        EXPECT_EQ(bool(device->newComputePipelineStateWithDescriptor(
                      kinds.compute.get(), options | mustBeThere, nullptr, nullptr)),
                  options == reports);
    }

    const auto library = TLQLibrary::describe(device, {{.name = "weigh", .type = 5}});
    const auto wishes = platform::make<TLQFunctionDescriptor>();
    wishes->pipelineOptions = checks;
    // The descriptor names no archive yet, so this only adds the function, compiled with checks.
    // Archive and option for the lookup are set afterwards.
    device->compileVisibleFunction(library->newFunctionWithName("weigh").get(), wishes.get(),
                                   archive.get(), nullptr);
    wishes->binaryArchives = {archive};
    wishes->options = TLQFunctionOptionFailOnBinaryArchiveMiss;
    for (const auto options : {checks, std::uint64_t(0)}) {
        wishes->pipelineOptions = options;
        // A new object for each turn, because the code is kept in the function. With one object
        // for both, the second turn could see what the first had found.
        const auto weigh = library->newFunctionWithName("weigh");
        device->compileVisibleFunction(weigh.get(), wishes.get());
        EXPECT_EQ(bool(weigh->vendorPrivate()), options == checks);
    }
}

/// Whoever collects programs has them all, also those that an older archive had.
TEST(Archives, TakeProgramsFromEachOther) {
    const auto device = newDevice();
    const auto older = device->newBinaryArchiveWithDescriptor(nullptr),
               newer = device->newBinaryArchiveWithDescriptor(nullptr);
    Archived(device).addTo(*older);
    Archived kinds(device);
    EXPECT_EQ(kinds.missingIn(older), std::vector<std::string>{});  // and name it now
    // The descriptors name the older archive now, so the programs can be taken from there without
    // compiling. They still have to be put into the newer one, which the next line checks with
    // descriptors that know nothing of the older.
    kinds.addTo(*newer);
    EXPECT_EQ(Archived(device).missingIn(newer), std::vector<std::string>{});
}

/// Applications get their pipelines all the same, and whoever adds them again mends the archive.
TEST(Archives, SpoilNoFunctionWhenTheyAreDamaged) {
    const auto device = newDevice();
    for (const std::string name : {"sum", "place", "bend", "shade", "cull", "grow"}) {
        const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
        Archived kinds(device);
        {
            const CompilerHook damages(
                [&](const CompileRequest& request) -> std::optional<TLQBinaryRequestReply> {
                    // Only the function of this turn is spoiled, and the rest compiles as usual.
                    // Which pipelines suffer depends on the name: "bend" is used by one of them,
                    // "sum" by two and "shade" by three.
                    if (request.name != name) return std::nullopt;
                    return damagedReply();
                });
            // At least one kind must be refused, so whoever fills the archive hears of the damage.
            EXPECT_LT(kinds.addPipelinesTo(*archive), 5) << name;
        }
        EXPECT_FALSE(kinds.missingIn(archive).empty()) << name;  // and name it now
        // The hook is gone by now and nothing forbids compiling, so the device has to get past
        // what the archive lacks and compile it.
        EXPECT_TRUE(device->newComputePipelineStateWithDescriptor(kinds.compute.get())) << name;
        EXPECT_TRUE(device->newRenderPipelineStateWithDescriptor(kinds.render.get())) << name;
        // Here the archive is both named as a source and filled. What is bad in it must be
        // replaced and not taken for present.
        kinds.addTo(*archive);
        EXPECT_EQ(kinds.missingIn(archive), std::vector<std::string>{}) << name;
    }
}

/// While it lives, files take a kilobyte and no more.
class FullDisk {
public:
    FullDisk() {
        // Only the soft limit is lowered. The hard limit is kept, because a process without
        // privileges could not raise it again. The limit holds for the whole process, so an object
        // of this class should live no longer than the one write it is meant for.
        getrlimit(RLIMIT_FSIZE, &_before);
        const rlimit limit{1000, _before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() {
        // In the reverse order of the setup: the signal stays ignored until files may grow again.
        setrlimit(RLIMIT_FSIZE, &_before);
        std::signal(SIGXFSZ, _handler);
    }
    // A copy would restore limit and handler a second time, perhaps while the other object still
    // counts on them.
    FullDisk(const FullDisk&) = delete;

private:
    rlimit _before;
    // A write beyond the limit raises SIGXFSZ, which ends the process by default. When it is
    // ignored, the write fails with an error instead. As a member initializer this runs before the
    // constructor lowers the limit.
    void (*const _handler)(int) = std::signal(SIGXFSZ, SIG_IGN);
};

/// What is in the file stays there as long as there is nothing better.
TEST(Archives, StayInTheirFilesWhenNewOnesFindNoRoom) {
    const auto device = newDevice();
    const auto folder =
        std::filesystem::path(testing::TempDir()) / ("archives" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const auto stored = platform::make<TLQBinaryArchiveDescriptor>();
    stored->url = folder / "archive";
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    Archived(device).addTo(*archive);
    const auto link = folder / "link";
    // The target is relative to the folder of the link, so it means the file next to it.
    std::filesystem::create_symlink("archive", link);
    // The second write goes through the link. It must reach the file behind it, and the link must
    // not be replaced by a file, as renaming something onto its path would do.
    ASSERT_TRUE(archive->serializeToURL(stored->url) && archive->serializeToURL(link));
    EXPECT_TRUE(std::filesystem::is_symlink(link));

    Ref<TLQError> error;
    {
        // The block keeps the limit to this one write. It fails because the archive is larger than
        // the 1000 bytes that a file may have.
        const FullDisk disk;
        EXPECT_FALSE(archive->serializeToURL(stored->url, &error));
    }
    EXPECT_TRUE(error);
    // Opened from the file after the failed write. As it still has everything, the earlier content
    // was neither cut off nor partly overwritten.
    const auto old = device->newBinaryArchiveWithDescriptor(stored.get());
    ASSERT_TRUE(old);
    EXPECT_EQ(Archived(device).missingIn(old), std::vector<std::string>{});
    // Counts the folder, the archive and the link; links are not followed. A temporary file left
    // by the failed write would make it 4.
    EXPECT_EQ(std::filesystem::remove_all(folder), 3u);  // with nothing else in it
}

/// As other programs write over a file: it keeps its place and its rights.
TEST(Archives, AreWrittenOverFiles) {
    const auto device = newDevice();
    const auto empty = device->newBinaryArchiveWithDescriptor(nullptr),
               full = device->newBinaryArchiveWithDescriptor(nullptr);
    Archived(device).addTo(*full);
    const auto folder =
        std::filesystem::path(testing::TempDir()) / ("rights" + std::to_string(getpid()));
    const auto file = folder / "archive", link = folder / "link";
    std::filesystem::create_directory(folder);
    std::filesystem::create_symlink("archive", link);  // there is no such file yet
    ASSERT_TRUE(full->serializeToURL(link));
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    // Rights that a new file hardly gets by itself: with the usual mask of 022 it would have 0644.
    // If they are still 0620 after the next write, they were kept and not given anew.
    constexpr auto rights = std::filesystem::perms(0620);
    std::filesystem::permissions(file, rights);
    ASSERT_TRUE(full->serializeToURL(file));
    EXPECT_EQ(std::filesystem::status(file).permissions(), rights);

    // There is no longer name for a file beside this one.
    const auto longest = folder / std::string(NAME_MAX, 'a');
    EXPECT_TRUE(full->serializeToURL(longest));
    // Removed at once, so that it does not count at the end of the test.
    EXPECT_TRUE(std::filesystem::remove(longest));

    // Root may do everything, so it becomes somebody else.
    constexpr uid_t nobody = 65534;
    const auto user = geteuid();
    if (user == 0) {
        // From here on the file may be written but the folder takes no new ones. For root, the
        // file is given to the other user while the folder stays with root, closed to others under
        // the usual mask. An ordinary user keeps the file and takes the right to write from the
        // folder.
        ASSERT_EQ(chown(file.c_str(), nobody, nobody), 0);
        ASSERT_EQ(seteuid(nobody), 0);
    } else {
        std::filesystem::permissions(folder, std::filesystem::perms(0500));
    }
    // Shows that the folder is really closed. Without that the following writes could go by way of
    // a new file and would prove nothing.
    EXPECT_FALSE(full->serializeToURL(folder / "new"));
    // The stream is a temporary, so the three bytes are written and the file is closed at the end
    // of this line.
    std::ofstream(file) << "old";
    {
        const FullDisk disk;
        // There can be no new file beside the old one, and in place there is no room for the whole
        // archive. The write has to fail before it harms the old content, which is why the size is
        // still 3 afterwards.
        EXPECT_FALSE(full->serializeToURL(file));
    }
    EXPECT_EQ(std::filesystem::file_size(file), 3u);
    // An archive without programs needs no room, so it can be written over the file in place, even
    // though the folder is closed.
    EXPECT_TRUE(empty->serializeToURL(file));
    // Back to the first user before cleaning up, since the other one may not remove anything here.
    // For an ordinary user this changes nothing. The checks since the switch do not end the test,
    // so a failure there still gets to this line.
    ASSERT_EQ(seteuid(user), 0);
    std::filesystem::permissions(folder, std::filesystem::perms(0700));
    EXPECT_EQ(std::filesystem::file_size(file), 0u);
    EXPECT_EQ(std::filesystem::remove_all(folder), 3u);  // with nothing else in it
}

// Descriptors name an archive, and the archive belongs to a device. Should any of them hold each
// other in a circle, the device would survive its last user.
TEST(Archives, GoWithTheirDevice) {
    auto device = newDevice();
    const WeakRef<ZarnFenworDevice> watched(device);
    {
        // The block ends descriptors and archive before the device is given up. Nothing was
        // requested in the background, so the device must be gone at once, without any waiting.
        Archived kinds(device);
        const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
        kinds.addTo(*archive);
        EXPECT_EQ(kinds.missingIn(archive), std::vector<std::string>{});  // and name it now
    }
    device = nullptr;
    EXPECT_TRUE(watched.expired());
}

TEST(Archives, KeepWhatToolsNeedOfAProgram) {
    const auto device = newDevice();
    const auto instrumentation = platform::make<TLQFunctionDescriptor>();
    // Answers for "sum" alone, with a usable image and an object that serves as a mark. What the
    // object contains does not matter, only that the same one comes out again.
    const CompilerHook instruments(
        [&](const CompileRequest& request) -> std::optional<TLQBinaryRequestReply> {
            if (request.name != "sum") return std::nullopt;
            TLQBinaryRequestReply reply;
            reply.image = platform::describedProgramImage(*request.request->function);
            reply.debugInstrumentationData = instrumentation;
            return reply;
        });
    const Archived kinds(device);
    // Takes away the private function, so the pipeline consists of the one program that the hook
    // answers for.
    kinds.compute->linkedFunctions = {};
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    constexpr std::uint64_t options = TLQPipelineOptionShaderValidation;
    // The same options are used for adding and for creating, as programs with different
    // instrumentation are kept apart.
    ASSERT_TRUE(archive->addComputePipelineFunctionsWithDescriptor(kinds.compute.get(), options));
    const auto pipeline = platform::cast<ZarnFenworFamilyComputePipeline>(
        device->newComputePipelineStateWithDescriptor(kinds.compute.get(), options, nullptr,
                                                      nullptr));
    ASSERT_TRUE(pipeline && pipeline->reports.debugInstrumentationData);
    EXPECT_EQ(pipeline->reports.debugInstrumentationData->data, instrumentation);
}

// ---- Answers

/// Nobody takes an earlier error for that of a call that went well.
TEST(Answers, ReplaceWhatWasThere) {
    const auto device = newDevice();
    const auto compiler = device->newCompilerWithDescriptor(nullptr);
    const Archived kinds(device);
    const auto library = TLQLibrary::describe(device, {{.name = "weigh", .type = 5}});
    library->installName = "weights";
    const auto path = testing::TempDir() + "library" + std::to_string(getpid());
    // Written beforehand, because the "stored library" call reads this file. The "file" call
    // writes it again to the same path, so it is removed only after the loop.
    ASSERT_TRUE(device->newDynamicLibrary(library.get())->serializeToURL(path));
    const auto open = platform::make<TLQ4RenderPipelineDescriptor>();
    const auto weigh = platform::make<TLQFunctionDescriptor>();
    weigh->name = "weigh";
    // Each entry makes one call that is bound to succeed and tells whether it did. The calls refer
    // to the locals above and so must stay within this test.
    const std::pair<const char*, std::function<bool(Ref<TLQError>*)>> calls[] = {
        {"compute",
         [&](auto* error) {
             return bool(device->newComputePipelineStateWithDescriptor(kinds.compute.get(), error));
         }},
        {"render",
         [&](auto* error) {
             return bool(device->newRenderPipelineStateWithDescriptor(kinds.render.get(), error));
         }},
        {"mesh",
         [&](auto* error) {
             return bool(device->newRenderPipelineStateWithMeshDescriptor(kinds.mesh.get(), error));
         }},
        {"tile",
         [&](auto* error) {
             return bool(device->newRenderPipelineStateWithTileDescriptor(kinds.tile.get(), error));
         }},
        {"library",
         [&](auto* error) { return bool(device->newDynamicLibrary(library.get(), error)); }},
        {"stored library",
         [&](auto* error) { return bool(device->newDynamicLibraryWithURL(path, error)); }},
        {"archive",
         [&](auto* error) { return bool(device->newBinaryArchiveWithDescriptor(nullptr, error)); }},
        {"library of version 4",
         [&](auto* error) { return bool(compiler->newDynamicLibrary(library.get(), error)); }},
        {"specialization",
         [&](auto* error) {
             // This pipeline is made without the error, so that only the specialization can have
             // cleared it.
             const auto pipeline = device->newRenderPipelineStateWithDescriptor(kinds.render.get());
             return bool(compiler->newRenderPipelineStateBySpecializationWithDescriptor(
                 open.get(), pipeline.get(), error));
         }},
        {"specialization by the pipeline itself",
         [&](auto* error) {
             const auto pipeline = device->newRenderPipelineStateWithDescriptor(kinds.render.get());
             return bool(pipeline->newRenderPipelineStateBySpecializationWithDescriptor(
                 open.get(), pipeline.get(), error));
         }},
        {"compiler",
         [&](auto* error) { return bool(device->newCompilerWithDescriptor(nullptr, error)); }},
        {"function",
         [&](auto* error) {
             return bool(library->newFunctionWithDescriptor(weigh.get(), nullptr, error));
         }},
        {"stitched library",
         [&](auto* error) {
             const auto nothing = platform::make<TLQStitchedLibraryDescriptor>();
             return bool(device->newLibraryWithStitchedDescriptor(nothing.get(), nullptr, error));
         }},
        {"file",
         [&](auto* error) {
             return device->newDynamicLibrary(library.get())->serializeToURL(path, error);
         }},
        {"queue of version 4",
         [&](auto* error) {
             return bool(device->newTLQ4CommandQueueWithDescriptor(nullptr, error));
         }},
        {"residency set",
         [&](auto* error) { return bool(device->newResidencySetWithDescriptor(nullptr, error)); }},
        {"more functions for a kernel",
         [&](auto* error) {
             const auto kernel = device->newComputePipelineStateWithDescriptor(kinds.compute.get());
             return bool(kernel->newComputePipelineStateWithBinaryFunctions({}, error));
         }},
        {"more functions for shaders",
         [&](auto* error) {
             const auto pipeline = device->newRenderPipelineStateWithDescriptor(kinds.render.get());
             return bool(pipeline->newRenderPipelineStateWithBinaryFunctions(nullptr, error));
         }},
    };
    for (const auto& [what, call] : calls) {
        // Each call starts with an old error in place. On success it must be taken away, otherwise
        // an application that looks only at the error would see a failure that never was.
        auto error = platform::make<TLQError>("Quenroth", 1, "of an earlier call");
        EXPECT_TRUE(call(&error)) << what;
        EXPECT_FALSE(error) << what;
    }
    std::remove(path.c_str());
}

/// Nobody measures what is made while the application does something else.
TEST(Answers, TellThoseWhoWaitHowLongATilePipelineTook) {
    const auto device = newDevice();
    const CompilerHook measures(
        [](const CompileRequest& request) -> std::optional<TLQBinaryRequestReply> {
            // Requests without a description of a function are left to the compiler, since the
            // reply below is built from that description.
            if (!request.request) return std::nullopt;
            TLQBinaryRequestReply reply;
            reply.image = platform::describedProgramImage(*request.request->function);
            reply.reflectionBlock = request.request->function->serialized();
            reply.compileTimes = {1, 2, 3, 4};
            return reply;
        });
    constexpr std::uint64_t options =
        TLQPipelineOptionPerformanceStatistics | TLQPipelineOptionCompileTimeStatistics;
    // The total is nested: it is an entry of the compile time statistics, which in turn are an
    // entry of the performance statistics.
    const auto hasTotal = [](const Ref<TLQRenderPipelineReflection>& reflection) {
        return platform::get<platform::Dictionary>(
                   reflection->performanceStatistics,
                   std::string(TLQPipelinePerformanceKeyCompileTimeStatistics))
            .contains(std::string(TLQCompileTimeStatisticsKeyPipelineTotal));
    };
    Ref<TLQRenderPipelineReflection> reflection;
    ASSERT_TRUE(device->newRenderPipelineStateWithTileDescriptor(Archived(device).tile.get(),
                                                                 options, &reflection, nullptr));
    ASSERT_TRUE(reflection);
    EXPECT_TRUE(hasTotal(reflection));
    std::promise<bool> answer;
    // The descriptors are a temporary that is gone when this call returns, so the request cannot
    // come back to them later. The handler refers to answer, for which the test waits before it
    // ends.
    device->newRenderPipelineStateWithTileDescriptor(
        Archived(device).tile.get(), options, [&](const auto&, const auto& reflected, const auto&) {
            answer.set_value(hasTotal(reflected));
        });
    EXPECT_FALSE(answer.get_future().get());
}

// Each mistake in a descriptor has a reason of its own, and a nil is not reported like an object
// of the wrong type or device. Calls that get nil altogether have to answer as well and must not
// crash.
TEST(Answers, TellNilAndWrongFunctionsApart) {
    const auto device = newDevice(), other = newDevice();
    const auto library = TLQLibrary::describe(other, {{.name = "weigh", .type = 5}});
    const auto foreign = other->newDynamicLibrary(library.get(), nullptr);
    ASSERT_TRUE(foreign);
    // Each change gets the kernel to spoil, the other descriptors to borrow a function from, and a
    // library of another device. Most use only the first.
    const struct {
        void (*change)(TLQComputePipelineDescriptor&, const Archived&,
                       const Ref<_TLQDynamicLibrary>&);
        const char* reason;
    } cases[] = {
        {[](auto& kernel, auto&, auto&) { kernel.linkedFunctions->functions = {nullptr}; },
         "linkedFunctions must not hold nil"},
        {[](auto& kernel, auto&, auto&) { kernel.linkedFunctions->binaryFunctions = {nullptr}; },
         "linkedFunctions must not hold nil"},
        {[](auto& kernel, auto&, auto&) { kernel.linkedFunctions->groups["all"] = {nullptr}; },
         "linkedFunctions must not hold nil"},
        {[](auto& kernel, auto&, auto&) { kernel.preloadedLibraries = {nullptr}; },
         "preloadedLibraries must not hold nil"},
        {[](auto& kernel, auto&, auto& library) { kernel.preloadedLibraries = {library}; },
         "preloadedLibraries belong to another device"},
        {[](auto& kernel, auto&, auto&) { kernel.binaryArchives = {nullptr}; },
         "binaryArchives must not hold nil"},
        {[](auto& kernel, auto& kinds, auto&) {
             kernel.computeFunction = kinds.render->vertexFunction;
         },
         "computeFunction has the wrong type"},
    };
    for (const auto& [change, reason] : cases) {
        // New descriptors in every turn, because a change leaves its mistake behind and the next
        // case would report the wrong one.
        const Archived kinds(device);
        change(*kinds.compute, kinds, foreign);
        Ref<TLQError> error;
        EXPECT_FALSE(device->newComputePipelineStateWithDescriptor(kinds.compute.get(), &error));
        ASSERT_TRUE(error) << reason;
        EXPECT_EQ(error->description, reason);
    }
    Ref<TLQError> error;
    device->compileVisibleFunction(nullptr, nullptr, &error);
    EXPECT_TRUE(error);
    // Cleared, so that the check below cannot be satisfied by the error of the call before.
    error = nullptr;
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    device->compileVisibleFunction(nullptr, nullptr, archive.get(), &error);
    EXPECT_TRUE(error);
    const Archived kinds(device);
    const auto kernel = device->newComputePipelineStateWithDescriptor(kinds.compute.get());
    EXPECT_FALSE(kernel->newVisibleFunctionTableWithDescriptor(nullptr));
    EXPECT_FALSE(kernel->newIntersectionFunctionTableWithDescriptor(nullptr));
    const auto shapes = device->newRenderPipelineStateWithDescriptor(kinds.render.get());
    EXPECT_FALSE(shapes->newVisibleFunctionTableWithDescriptor(nullptr, TLQRenderStagesVertex));
    // Nobody wants these, but they are made.
    device->newComputePipelineStateWithDescriptor(kinds.compute.get(), TLQComputePipelineHandler());
    device->newRenderPipelineStateWithDescriptor(kinds.render.get(), TLQRenderPipelineHandler());
    // Neither descriptor nor handler: the failure has nobody to go to, and the call still has to
    // come back.
    device->newRenderPipelineStateWithTileDescriptor(nullptr, 0,
                                                     TLQReflectedRenderPipelineHandler());
    device->newCompilerWithDescriptor(nullptr)
        ->newDynamicLibrary(nullptr, TLQDynamicLibraryHandler())
        ->waitUntilCompleted();
}

// ---- Functions by themselves

/// Each device links code of its own, whoever compiled the function last.
TEST(FunctionsByThemselves, WorkOnEveryDevice) {
    // One function object is compiled for both devices, the second one last. When the first device
    // then builds its pipeline, it must find its own code and not that of the last compile.
    const Ref<ZarnFenworDevice> devices[] = {newDevice(), newDevice()};
    const auto library = TLQLibrary::describe(nullptr, {{.name = "weigh", .type = 5}});
    const auto weigh = library->newFunctionWithName("weigh");
    for (const auto& device : devices) device->compileVisibleFunction(weigh.get(), nullptr);
    for (const auto& device : devices) {
        const Archived kinds(device);
        kinds.compute->linkedFunctions->binaryFunctions = {weigh};
        const auto pipeline = platform::cast<ZarnFenworFamilyComputePipeline>(
            device->newComputePipelineStateWithDescriptor(kinds.compute.get()));
        // The handle shows that the function was really linked. Only then is it worth asking the
        // first library which device its memory belongs to.
        ASSERT_TRUE(pipeline && pipeline->functionHandleWithFunction(weigh.get()));
        pipeline->impl().linked.libraries.at(0)->enumResources(
            [&](auto& memory) { EXPECT_EQ(memory.device(), device.get()); });
    }
}

/// As for whole libraries, the compiler's answer was no good.
TEST(FunctionsByThemselves, SayWhyThereIsNone) {
    const auto device = newDevice();
    const CompilerHook damages([](const CompileRequest&) { return damagedReply(); });
    const auto library = TLQLibrary::describe(device, {{.name = "weigh", .type = 5}});
    // One error comes from a function compiled by itself, the other from a whole library. Both
    // paths have to report the same domain, code and text.
    Ref<TLQError> ofFunction, ofLibrary;
    device->compileVisibleFunction(library->newFunctionWithName("weigh").get(), nullptr,
                                   &ofFunction);
    device->newDynamicLibrary(library.get(), &ofLibrary);
    for (const auto& error : {ofFunction, ofLibrary}) {
        ASSERT_TRUE(error);
        EXPECT_EQ(error->domain, "Quenroth");
        EXPECT_EQ(error->code, 3);
        EXPECT_EQ(error->description, "Internal error during function compilation");
    }
}

// Goes through the life of a bad entry: stored, passed over, replaced, and at last found.
TEST(FunctionsByThemselves, MendDamagedArchivesThatTheyAreAddedTo) {
    const auto device = newDevice();
    const auto library = TLQLibrary::describe(device, {{.name = "weigh", .type = 5}});
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    const auto wishes = platform::make<TLQFunctionDescriptor>();
    // Tells whether the call went without an error, with the archive as destination or, for
    // nullptr, without one. wishes is captured by reference, so what is set on it between the
    // calls counts for the next. The function is new each time and brings no code along.
    const auto compile = [&](_TLQBinaryArchive* destination) {
        const auto weigh = library->newFunctionWithName("weigh");
        Ref<TLQError> error;
        destination ? device->compileVisibleFunction(weigh.get(), wishes.get(), destination, &error)
                    : device->compileVisibleFunction(weigh.get(), wishes.get(), &error);
        return !error;
    };
    {
        const CompilerHook damages([](const CompileRequest&) { return damagedReply(); });
        // The result is of no interest; this call only gives the archive the chance to keep the
        // damaged reply.
        compile(archive.get());
    }
    wishes->binaryArchives = {archive};
    // The archive is named but compiling is allowed, so a bad entry must not stand in the way. The
    // next call adds the function again, with the archive as source and destination.
    EXPECT_TRUE(compile(nullptr));
    EXPECT_TRUE(compile(archive.get()));
    // Now compiling is forbidden, so success means that the archive really has good code.
    wishes->options = TLQFunctionOptionFailOnBinaryArchiveMiss;
    EXPECT_TRUE(compile(nullptr));
}

/// Applications ask for it when they get the function, or later.
TEST(FunctionsByThemselves, HaveToBeCompiledForPipelines) {
    const auto device = newDevice();
    const auto library = TLQLibrary::describe(device, {{.name = "weigh", .type = 5}});
    const auto wanted = platform::make<TLQFunctionDescriptor>();
    wanted->name = "weigh";
    for (const bool isCompiled : {false, true}) {
        // Set in the second turn and never taken back. The last part of the test relies on it:
        // there, merely getting the function has to compile it.
        if (isCompiled) wanted->options = TLQFunctionOptionCompileToBinary;
        const Archived kinds(device);
        kinds.compute->linkedFunctions->binaryFunctions = {
            library->newFunctionWithDescriptor(wanted.get())};
        Ref<TLQError> error;
        EXPECT_EQ(bool(device->newComputePipelineStateWithDescriptor(kinds.compute.get(), &error)),
                  isCompiled);
        EXPECT_EQ(error ? error->description : "",
                  isCompiled ? "" : "The binary function \"weigh\" was never compiled");
    }
    // Installed after the loop, whose second turn needs a working compiler. As the function is
    // compiled while it is fetched, the compiler's message has to come out of that very call, with
    // no pipeline involved.
    const CompilerHook fails([](const CompileRequest&) {
        return platform::compilerFailure(TLQCompilerErrorCompilation, "no such type");
    });
    Ref<TLQError> error;
    EXPECT_FALSE(library->newFunctionWithDescriptor(wanted.get(), nullptr, &error));
    ASSERT_TRUE(error);
    EXPECT_EQ(error->description, "no such type");
}

TEST(FunctionsByThemselves, AreSeenToUseArchives) {
    const auto device = newDevice();
    const auto library = TLQLibrary::describe(device, {{.name = "weigh", .type = 5}});
    const auto archive = device->newBinaryArchiveWithDescriptor(nullptr);
    device->compileVisibleFunction(library->newFunctionWithName("weigh").get(), nullptr,
                                   archive.get(), nullptr);
    platform::Dictionary report;
    // The flag is set only after the function was added, so the write has to be in the report
    // although it happened earlier.
    device->telemetry().clientFlags |= 1;
    device->telemetry().collectAndReset(report);
    EXPECT_TRUE(report.contains("BinaryArchiveWrite"));
}

// Eight threads compile the same function object fifty times each, so results are replaced while
// others read them. Nobody may see the code of a compile without the data that came with it.
TEST(FunctionsByThemselvesThreads, GetAllOfOneCompile) {
    const auto device = newDevice();
    const auto library = TLQLibrary::describe(device, {{.name = "weigh", .type = 5}});
    const auto weigh = library->newFunctionWithName("weigh");
    const CompilerHook instruments(
        [&](const CompileRequest&) -> std::optional<TLQBinaryRequestReply> {
            TLQBinaryRequestReply reply;
            reply.image = platform::describedLibraryImage({weigh});
            // A new object for every reply, so each compile has instrumentation data of its own.
            reply.debugInstrumentationData = platform::make<TLQFunctionDescriptor>();
            return reply;
        });
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i) {
            threads.emplace_back([&] {
                for (int round = 0; round < 50; ++round) {
                    device->compileVisibleFunction(weigh.get(), nullptr);
                    // Fetched once and then examined, so that the three parts belong to one
                    // moment. Asking the function for each part separately could mix the results
                    // of two compiles.
                    const auto data = weigh->driverData();
                    EXPECT_TRUE(data.vendorPrivate && data.precompiledOutput &&
                                data.debugInstrumentationData);
                }
            });
        }
    }
}

}  // namespace
