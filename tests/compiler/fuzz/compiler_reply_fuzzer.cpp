/// Compilers answer with images that ask for anything, and with damaged ones: of a kernel, or of
/// the functions of a render pipeline.
#include <optional>

#include "platform/tellan/described_image.h"
#include "platform/tellan/reply_image.h"
#include "platform/tellan/tlq_compiler.h"
#include "platform/tellan/tlq_struct_type.h"
#include "tests/compiler/fuzz/compiled_functions.h"
#include "tests/support/fuzz_input.h"

namespace {

using platform::ReplyImage;

/// A bind point, or a place in an argument buffer.
std::uint32_t bindValue(FuzzInput& input) {
    // Drawn before the choice, so that its place in the input is the same for both forms. The
    // first form sets bit 31, puts a value up to 71 at bit 20 and keeps the low 20 bits: 5 and
    // 0x123456 give 0x80523456. The second passes the number on unchanged, so it may have bit 31
    // set as well.
    const auto number = input.number();
    return input.below(3) == 0 ? 1u << 31 | input.below(72) << 20 | number % (1 << 20) : number;
}

// Changes fields and adds rows through the image's own tables, so the requests become arbitrary
// without bytes being overwritten. Damage to the bytes themselves is left to the compiler hook
// below.
void askForAnything(ReplyImage& image, FuzzInput& input) {
    auto& program = image.metadata("__GPU_METADATA").table(0);
    constexpr std::uint8_t areas[] = {3, 5, 7, 9, 11}, bindings[] = {4, 6, 8, 10},
                           numbers[] = {0, 1, 14, 31, 36, 39, 41};
    // Threadgroup memory, threads and the samples of an image.
    if (input.below(8) == 0) image.metadata("__GPU_METADATA").table(3).set(2, input.number());
    if (input.below(8) == 0) image.metadata("__GPU_LD_MD").table(3).set(4, input.number());
    if (input.below(8) == 0) image.metadata("__GPU_ARCH_LD_MD").table(0).set(0, input.number());
    // Up to 15 changes, or none. A field set twice keeps its last value, while appended rows add
    // up.
    for (auto count = input.below(16); count > 0; --count) {
        switch (input.below(4)) {
            case 0:
                program.set(areas[input.below(std::size(areas))], input.number());
                break;
            case 1:
                program.set(numbers[input.below(std::size(numbers))], input.number());
                break;
            case 2:
                program.append(bindings[input.below(std::size(bindings))])
                    .set(0, std::uint8_t(input.below(144)))
                    .set(1, bindValue(input))
                    .set(2, input.number())
                    .set(3, input.below(2) == 0);
                break;
            default:
                program.append(2)
                    .set(0, std::uint8_t(input.below(12)))
                    .set(1, input.number())
                    .set(2, input.number())
                    .set(3, input.number())
                    .set(4, input.number());
        }
    }
}

// Without an input the image keeps what the description says. With one, the callback holds only a
// pointer to it, so the input must outlive each call of the callback.
Ref<_TLQFunction> newFunction(CompiledFunctions& functions, const char* name, std::uint64_t type,
                              FuzzInput* input) {
    static const auto arguments = platform::make<TLQStructType>(
        std::vector<TLQStructMember>{{.indirectArgumentIndex = 1, .offset = 16}});
    return functions.function({.name = name,
                               .type = type,
                               .buffers = {0, 3},
                               .textures = {3},
                               .writtenTextures = {4},
                               .samplers = {2},
                               .argumentBuffers = {{0, arguments}},
                               .values = {{.kind = 43, .value = 1}, {.kind = 11, .words = 4}},
                               .more = [=](ReplyImage& image) {
                                   if (input) askForAnything(image, *input);
                               }});
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    static auto& functions = *new CompiledFunctions;
    FuzzInput input(bytes, size);
    // Picks the one function that is damaged: 0 the kernel, 1 vertex, 2 fragment, 3 object, 4
    // mesh. The others of the same pipeline stay whole, so that a pipeline can get past them to
    // the damaged one.
    const auto stage = input.below(5);
    const bool runsFromCommandBuffers = input.below(4) == 0;

    // Has to exist before the pipelines are made and stay until they are. It refers to the input,
    // from which the requests in the image are drawn too.
    const platform::CompilerHook damage(
        [&](const platform::CompileRequest& request) -> std::optional<TLQBinaryRequestReply> {
            // The name is all that tells the functions apart here; for the whole ones the hook
            // gives no answer of its own.
            if (request.name != "damaged") return std::nullopt;
            const auto whole = platform::describedProgramImage(*request.request->function);
            // A copy, because damage() works in place and the described image is only lent out as
            // bytes.
            std::vector<std::uint8_t> image(whole->bytes(), whole->bytes() + whole->size());
            input.damage(image);
            TLQBinaryRequestReply reply;
            reply.image = platform::Data::copy(image.data(), image.size());
            return reply;
        });
    // Both lambdas compare with the same stage, so the function named "damaged" is also the one
    // that asks for anything. A call must pass the same number to both: with stage 4, only the
    // mesh function gets the name and the input.
    const auto name = [&](unsigned number) { return stage == number ? "damaged" : "whole"; };
    const auto changes = [&](unsigned number) { return stage == number ? &input : nullptr; };
    if (stage == 0) {
        const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
        descriptor->computeFunction =
            newFunction(functions, name(0), TLQFunctionTypeKernel, changes(0));
        descriptor->supportIndirectCommandBuffers = runsFromCommandBuffers;
        functions.dispatch(descriptor);
        return 0;
    }
    // Mesh pipelines are only made, not run: the result is dropped, and draw() takes none that
    // have mesh threads.
    if (stage > 2) {
        const auto descriptor = platform::make<TLQMeshRenderPipelineDescriptor>();
        descriptor->objectFunction =
            newFunction(functions, name(3), TLQFunctionTypeObject, changes(3));
        descriptor->meshFunction = newFunction(functions, name(4), TLQFunctionTypeMesh, changes(4));
        descriptor->supportIndirectCommandBuffers = runsFromCommandBuffers;
        functions.device->newRenderPipelineStateWithMeshDescriptor(descriptor.get());
        return 0;
    }
    const auto descriptor = platform::make<TLQRenderPipelineDescriptor>();
    descriptor->vertexFunction = newFunction(functions, name(1), TLQFunctionTypeVertex, changes(1));
    descriptor->fragmentFunction =
        newFunction(functions, name(2), TLQFunctionTypeFragment, changes(2));
    // The same format as the texture that draw() renders into.
    descriptor->colorAttachments[0].pixelFormat = TLQPixelFormatRGBA8;
    descriptor->supportIndirectCommandBuffers = runsFromCommandBuffers;
    functions.draw(descriptor);
    return 0;
}
