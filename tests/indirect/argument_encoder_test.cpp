/*
 * Checks argument buffers from both ends: how a struct type becomes a table of offsets, and what
 * an encoder writes at those offsets. A layout is made from the type first, an encoder from the
 * layout, and the encoder writes after it was given a buffer and a start. The first two tests
 * compare offsets and raw words. The last two run kernels that reach a texture through such a
 * buffer, so there the same struct type has to be given to the library as well as to the layout.
 */
#include "driver/indirect/argument_encoder.h"

#include <gtest/gtest.h>

#include <cstring>

#include "driver/hardware/binding_word.h"
#include "platform/gpu/stand_in.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

using Type = Ref<TLQStructType>;

TLQArgument resource(std::uint64_t type) { return {.type = type}; }
TLQArgument constant(std::uint64_t size, std::uint64_t alignment) {
    return {.type = TLQArgumentTypeConstant,
            .indirectConstantDataSize = size,
            .indirectConstantAlignment = alignment};
}
Type structOf(std::vector<TLQStructMember> members) {
    return platform::make<TLQStructType>(std::move(members));
}
// The struct type matters for arrays whose elements are structs; for arrays of pointers or
// textures it stays null.
Ref<TLQArrayType> arrayOf(std::uint64_t length, std::uint64_t stride, std::uint64_t elements,
                          Type type = nullptr) {
    auto array = platform::make<TLQArrayType>();
    array->arrayLength = length;
    array->stride = stride;
    array->elementType = elements;
    array->elementStructType = std::move(type);
    return array;
}

class ArgumentBuffers : public testing::Test {
protected:
    Ref<_TLQIndirectArgumentBufferLayout> layout(const Type& type) {
        return device->newIndirectArgumentBufferLayoutWithStructType(type.get());
    }
    Ref<GantrelTellanTexture> newTexture() {
        const auto descriptor = platform::make<TLQTextureDescriptor>();
        descriptor->pixelFormat = TLQPixelFormatRGBA8;
        descriptor->width = 40;
        return device->newTextureWithDescriptor(descriptor.get());
    }
    // Copies the bytes instead of casting the pointer, so an offset needs no alignment.
    static std::uint64_t word(const Ref<GantrelTellanBuffer>& buffer, std::size_t offset) {
        std::uint64_t value;
        std::memcpy(&value, static_cast<std::uint8_t*>(buffer->contents()) + offset, sizeof value);
        return value;
    }

    // The test framework builds a new fixture for each test, so no device or resource index is
    // shared between tests.
    const Ref<ZarnFenworDevice> device = newDevice();
};

TEST_F(ArgumentBuffers, LieAsTheirStructSays) {
    const auto texture = resource(TLQArgumentTypeTexture);
    const auto pair = structOf({{.offset = 0, .indirectArgumentType = texture},
                                {.indirectArgumentIndex = 1, .offset = 8}});
    std::vector<TLQStructMember> many;
    for (std::uint32_t i = 0; i < 40; ++i) {
        // Numbers run against offsets here: member i has number 100 - i and offset 8 * i. Number
        // 61 is therefore member 39, at 8 * 39 = 312.
        many.push_back({.indirectArgumentIndex = 100 - i, .offset = 8 * i});
    }
    struct {
        const char* what;
        Type type;
        // A number that the struct does not have also yields 0. The array of textures starts at
        // number 3 and has 4 elements, so the entries for 2 and 7 are 0 and those between them are
        // 16, 24, 32 and 40.
        std::vector<std::uint64_t> offsets;  ///< of the arguments from `first` on
        // The length is the end of the member listed last, not of the one that lies furthest back:
        // with offsets 64 and then 8 it is 8 + 8 = 16. For an array it is the offset plus length
        // times stride, as in 16 + 4 * 8 = 48.
        std::uint64_t first, length, alignment;
    } const cases[] = {
        {"nothing", structOf({}), {0, 0}, 0, 0, 1},
        {"a buffer, a texture, a constant",
         structOf({{},
                   {.indirectArgumentIndex = 1, .offset = 8, .indirectArgumentType = texture},
                   {.indirectArgumentIndex = 2,
                    .offset = 16,
                    .indirectArgumentType = constant(16, 16)}}),
         {0, 8, 16, 0},
         0,
         32,
         16},
        {"an array of textures",
         structOf({{.indirectArgumentIndex = 3,
                    .offset = 16,
                    .dataType = TLQDataTypeArray,
                    .arrayType = arrayOf(4, 8, TLQDataTypeTexture)}}),
         {0, 16, 24, 32, 40, 0},
         2,
         48,
         8},
        {"an array of structs",
         structOf({{.indirectArgumentIndex = 7,
                    .dataType = TLQDataTypeArray,
                    .arrayType = arrayOf(2, 16, TLQDataTypeStruct, pair)}}),
         {0, 8, 16, 24},
         7,
         32,
         8},
        {"a last member in front of others",
         structOf({{.offset = 64}, {.indirectArgumentIndex = 1, .offset = 8}}),
         {64, 8},
         0,
         16,
         8},
        {"one number twice", structOf({{.offset = 8}, {.offset = 24}}), {24}, 0, 32, 8},
        {"numbers in any order", structOf(many), {312, 304, 296}, 61, 320, 8},
        {"what no argument buffer holds",
         structOf({{.offset = 8, .indirectArgumentType = resource(1)}}),
         {0},
         0,
         8,
         1},
    };
    for (const auto& [what, type, offsets, first, length, alignment] : cases) {
        // The variable hides the method of the same name from its own initialiser on, hence the
        // explicit this.
        const auto layout = this->layout(type);
        for (std::size_t i = 0; i < offsets.size(); ++i) {
            // Structs in an array go on counting from element to element: with two members each
            // and a first number of 7, numbers 7 and 8 lie at 0 and 8, and 9 and 10 at 16 and 24.
            // If two members share a number, the later one decides, which gives 24 and not 8.
            EXPECT_EQ(layout->constantOffsetAtIndex(first + i), offsets[i]) << what << ": " << i;
        }
        EXPECT_EQ(layout->encodedLength(), length) << what;
        // The alignment is the largest that a member asks for and starts at 1. A type that
        // argument buffers do not hold adds neither size nor alignment, so that case keeps 1 and
        // has its bare offset, 8, as length.
        EXPECT_EQ(layout->alignment(), alignment) << what;
    }
    EXPECT_FALSE(layout(nullptr));
}

TEST_F(ArgumentBuffers, HoldOneWordForEachArgument) {
    // Numbers 0 to 5 are the elements of the array, 8 bytes apart, so the constant follows as
    // number 6 at 6 * 8 = 48.
    const auto layout = this->layout(structOf(
        {{.dataType = TLQDataTypeArray, .arrayType = arrayOf(6, 8, TLQDataTypePointer)},
         {.indirectArgumentIndex = 6, .offset = 48, .indirectArgumentType = constant(4, 4)}}));
    const auto encoder = device->newArgumentEncoderWithLayout(layout.get());
    ASSERT_TRUE(encoder);
    const auto arguments = device->newBufferWithLength(256, 0),
               data = device->newBufferWithLength(256, 0);
    // Collects until the end of the test, so the last check also counts the report of the
    // setBuffer call that comes next.
    const TLQReportCollector reports;
    encoder->setBuffer(data.get(), 0, 0);  // there is nowhere to write yet
    EXPECT_EQ(encoder->constantDataAtIndex(6), nullptr);

    constexpr std::uint64_t start = 64, untouched = 0x5555555555555555;
    // The pattern tells a word that was written as zero from one that was not written. It has to
    // be laid down before the encoder gets the buffer and writes into it.
    std::memset(arguments->contents(), 0x55, 256);
    encoder->setArgumentBuffer(arguments.get(), start);
    const auto texture = newTexture();
    const auto sampling = platform::make<TLQSamplerDescriptor>();
    sampling->supportArgumentBuffers = true;
    const auto sampler = device->newSamplerStateWithDescriptor(sampling.get());

    encoder->setBuffer(data.get(), 24, 0);
    GantrelTellanTexture* const textures[] = {texture.get(), nullptr};
    // The range is a first number and a count, so argument 1 gets the texture and argument 2 the
    // null.
    encoder->setTextures(textures, {1, 2});
    encoder->setSamplerState(sampler.get(), 3);
    // Unlike a null texture, which clears its word, this leaves the word as it was; the check for
    // the untouched pattern at start + 32 depends on it.
    encoder->setDepthStencilState(nullptr, 4);
    const auto structure = device->newAccelerationStructureWithSize(1000);
    encoder->setAccelerationStructure(structure.get(), 5);
    EXPECT_EQ(word(arguments, start), data->gpuAddress() + 24);
    EXPECT_EQ(word(arguments, start + 8), texture->resourceIndex());
    EXPECT_EQ(word(arguments, start + 16), 0u);
    // The word of a sampler is its index plus 28, while textures and acceleration structures are
    // written as their plain index.
    EXPECT_EQ(word(arguments, start + 24), sampler->resourceIndex() + 28);
    EXPECT_EQ(word(arguments, start + 32), untouched);
    EXPECT_EQ(word(arguments, start + 40), structure->resourceIndex());
    // Constants are not written by the encoder. The caller gets a pointer to their place instead,
    // here byte 64 + 48 = 112 of the buffer.
    EXPECT_EQ(encoder->constantDataAtIndex(6),
              static_cast<std::uint8_t*>(arguments->contents()) + start + 48);

    // The way back: from the raw words alone the layout finds the address or the object again. It
    // knows nothing of the encoder, so it has to be told the same buffer and start.
    EXPECT_EQ(layout->virtualAddressForBufferAtIndex(0, arguments.get(), start),
              data->gpuAddress() + 24);
    EXPECT_EQ(layout->uniqueIdentifierForTextureAtIndex(1, arguments.get(), start),
              texture->uniqueIdentifier());
    EXPECT_EQ(layout->uniqueIdentifierForSamplerAtIndex(3, arguments.get(), start),
              sampler->uniqueIdentifier());
    EXPECT_EQ(layout->uniqueIdentifierForAccelerationStructureAtIndex(5, arguments.get(), start),
              structure->accelerationStructureUniqueIdentifier());
    // Without a buffer the offset is dropped as well: the word becomes 0, not 24.
    encoder->setBuffer(nullptr, 24, 0);
    EXPECT_EQ(word(arguments, start), 0u);

    // The buffer ends behind the first two arguments.
    encoder->setArgumentBuffer(arguments.get(), 240);
    // Argument 1 takes bytes 248 to 255 and just fits. Argument 2 would begin at 256, the end of
    // the buffer, so nothing is written and reading it back gives 0.
    encoder->setBuffer(data.get(), 0, 1);
    encoder->setBuffer(data.get(), 0, 2);
    EXPECT_EQ(word(arguments, 248), data->gpuAddress());
    EXPECT_EQ(layout->virtualAddressForBufferAtIndex(2, arguments.get(), 240), 0u);
    // The largest possible start makes a plain sum wrap: ~0ull + 8 is 7, which would look like a
    // valid place. The range check has to hold without relying on that sum.
    encoder->setArgumentBuffer(arguments.get(), ~0ull);
    encoder->setBuffer(data.get(), 0, 1);
    EXPECT_EQ(encoder->constantDataAtIndex(0), nullptr);
    // One report for each setBuffer call that found no room: the one before any argument buffer
    // was set, argument 2 behind start 240, and argument 1 behind start ~0ull. The null results of
    // constantDataAtIndex add none.
    EXPECT_EQ(reports.reports(),
              std::vector<std::string>(3, "setBuffer: The argument buffer has no room for it"));
}

/// A kernel gets the same image state whether a texture is bound directly or through the buffer,
/// and finds data behind the address beside it.
TEST_F(ArgumentBuffers, AreWhatProgramsRead) {
    constexpr std::uint32_t bindPoint = 2, textureArgument = 5, bufferArgument = 6;
    const auto type = structOf({{.indirectArgumentIndex = textureArgument,
                                 .offset = 24,
                                 .indirectArgumentType = resource(TLQArgumentTypeTexture)},
                                {.indirectArgumentIndex = bufferArgument, .offset = 32}});
    // Tells the kernel where its second texture comes from: not from a slot of the encoder but
    // from argument 5 of the argument buffer bound at 2.
    const auto throughBuffer = BindingWord{}
                                   .set<BindingWord::Indirect>()
                                   .set<BindingWord::Table>(bindPoint)
                                   .set<BindingWord::Slot>(textureArgument);
    const auto library = TLQLibrary::describe(
        device, {{.name = "compare",
                  .buffers = {bindPoint},
                  .textures = {0, throughBuffer.raw()},
                  .argumentBuffers = {{bindPoint, type}},
                  .runs = [](platform::gpu::Launch& launch) {
                      const auto arguments = launch.buffer<const std::uint64_t>(bindPoint);
                      // Argument 6 lies at byte 32, which is word 4 of the buffer, and holds the
                      // address of the result.
                      const auto result = launch.at<std::uint32_t>(arguments[32 / 8]);
                      result[0] = launch.imageStates[0] == launch.imageStates[1];
                      // Two empty states would be equal too, so the comparison proves something
                      // only together with this.
                      result[1] = launch.imageStates[0][0] != 0;
                  }}});
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    descriptor->computeFunction = library->newFunctionWithName("compare");
    const auto pipeline = device->newComputePipelineStateWithDescriptor(descriptor.get());
    ASSERT_TRUE(pipeline);

    const auto texture = newTexture(), other = newTexture();
    const auto arguments = device->newBufferWithLength(256, 0);
    const auto result = device->newBufferWithLength(256, 0);
    const auto encoder = device->newArgumentEncoderWithLayout(layout(type).get());
    encoder->setArgumentBuffer(arguments.get(), 0);
    encoder->setTexture(texture.get(), textureArgument);
    encoder->setBuffer(result.get(), 0, bufferArgument);

    const auto queue = device->newCommandQueue();
    // The argument buffer keeps naming the first texture in both rounds; only the directly bound
    // one changes. So the states agree in the first round and differ in the second.
    for (const auto& bound : {texture, other}) {
        const auto commands = queue->commandBuffer();
        const auto compute = platform::cast<GantrelTellanComputeCommandEncoder>(
            commands->computeCommandEncoderWithDispatchType(TLQDispatchTypeSerial));
        compute->setComputePipelineState(pipeline.get());
        compute->setTexture(bound.get(), 0);
        compute->setBuffer(arguments.get(), 0, bindPoint);
        // Neither resource is bound to a slot, both are reached through words in the argument
        // buffer, so the encoder has to be told of them.
        compute->useResource(texture.get(), 1);
        compute->useResource(result.get(), 2);
        compute->dispatchThreads({1, 1, 1}, {1, 1, 1});
        compute->endEncoding();
        commands->commit();
        commands->waitUntilCompleted();
        EXPECT_FALSE(commands->error());
        // The two 32-bit results are read as one 64-bit word: the low half says whether the states
        // are equal, the high half that they are not empty. The wait above has to come first,
        // since the kernel writes them.
        EXPECT_EQ(word(result, 0), bound == texture ? 0x100000001u : 0x100000000u);
    }
}

/// No slot of the encoder tells of them: the kernel has to say that it writes textures. Encoders
/// that follow each other share a record.
TEST_F(ArgumentBuffers, LeadToCompressedTexturesThatAreWritten) {
    constexpr std::uint32_t bindPoint = 0;
    // Slot is not set and stays 0, which is the number of the only argument in the struct below.
    const auto written =
        BindingWord{}.set<BindingWord::Indirect>().set<BindingWord::Table>(bindPoint);
    const auto type = structOf({{.indirectArgumentType = resource(TLQArgumentTypeTexture)}});
    const auto library = TLQLibrary::describe(
        device, {{.name = "rest", .runs = [](platform::gpu::Launch&) {}},
                 {.name = "paint",
                  .writtenTextures = {written.raw()},
                  .argumentBuffers = {{bindPoint, type}},
                  .runs = [](platform::gpu::Launch& launch) { launch.noteCompressedTexels(); }}});
    const auto pipelineOf = [&](const char* name) {
        // The library entry and the pipeline differ in the name alone, so both kernels run with
        // the same settings.
        TLQComputePipelineDescriptor kernel;
        kernel.computeFunction = library->newFunctionWithName(name);
        return device->newComputePipelineStateWithDescriptor(&kernel);
    };
    const auto rest = pipelineOf("rest"), paint = pipelineOf("paint");
    ASSERT_TRUE(rest && paint);

    TLQTextureDescriptor image;
    image.pixelFormat = TLQPixelFormatRGBA8;
    image.width = image.height = 64;
    image.usage = TLQTextureUsageShaderWrite;
    image.compressionMode = TLQTextureCompressionModeAlways;
    const auto texture = device->newTextureWithDescriptor(&image);
    // Exactly one word, enough for the single texture argument.
    const auto arguments = device->newBufferWithLength(8, 0);
    const auto encoder = device->newArgumentEncoderWithLayout(layout(type).get());
    encoder->setArgumentBuffer(arguments.get(), 0);
    encoder->setTexture(texture.get(), 0);
    const auto set = device->newResidencySetWithDescriptor(nullptr);
    set->addAllocation(texture.get());
    // The texture is added before the commit, and the set is used by a command buffer after it.
    set->commit();

    for (const bool isInSet : {false, true}) {
        const auto commands = device->newCommandQueue()->commandBuffer();
        for (const auto& pipeline : {rest, paint}) {
            // The set joins after the first encoder has ended, so it has to take effect in a
            // record that is already begun.
            if (isInSet && pipeline == paint) commands->useResidencySet(set.get());
            const auto compute = commands->computeCommandEncoder();
            compute->setComputePipelineState(pipeline.get());
            compute->setBuffer(arguments.get(), 0, bindPoint);
            if (!isInSet) compute->useResource(texture.get(), TLQResourceUsageWrite);
            compute->dispatchThreads({1, 1, 1}, {1, 1, 1});
            compute->endEncoding();
        }
        commands->commit();
        commands->waitUntilCompleted();
        // The kernel's note of compressed texels shows up here as an error of the command buffer
        // if the texture was not prepared for it.
        EXPECT_FALSE(commands->error()) << (isInSet ? "in a set" : "alone");
    }
}

}  // namespace
}  // namespace Zarn
