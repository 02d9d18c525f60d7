/*
 * Checks how program keys turn into word streams, compare, adapt to a target system and are
 * digested, and how a vertex format is read out of a compiled reply. The stream tests compare with
 * literal words, which pins the layout itself. `wordsOf` and `digestOf` reduce a key to something
 * comparable, `DigestInput` rebuilds the hashed bytes by hand, and `Script` builds the reply image
 * from which the vertex format is taken.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "driver/compiler/compiler_reply.h"
#include "driver/compiler/key_digest.h"
#include "driver/compiler/user_keys.h"
#include "platform/tellan/reply_image.h"

namespace Zarn {
namespace {

using Words = std::vector<std::uint32_t>;

// The stream must be a whole number of words: the vector has room for size / 4 of them, while the
// copy takes every byte.
Words wordsOf(const ProgramKey& key) {
    const auto data = key.serialize();
    Words words(data->size() / 4);
    std::memcpy(words.data(), data->bytes(), data->size());
    return words;
}

// ---- Streams

TEST(ProgramKeys, StreamsOfSmallKeys) {
    ComputeProgramKey compute;
    compute.state.immutableBuffers = 0x700000005;
    compute.state.maximumThreads = 256;
    compute.state.options.set<CompileOptions::WholeProgram>();
    compute.state.stage.set<ComputeStageWord::CustomBorderColors>();
    // In a header word the bits from 8 up give the index of the word where the next record starts:
    // 0x106 leads to word 1, and 0x94E there to word 9, the closing 0x60. The 64-bit mask follows
    // its header low word first, as 5 and 7.
    EXPECT_EQ(wordsOf(compute), (Words{0x106, 0x94E, 5, 7, 256, 0x100, 2, 0, 0, 0x60}));
    EXPECT_EQ(wordsOf(compute).size(), 10u);  // again: nothing is left of the first time

    EXPECT_EQ(wordsOf(ProgramKey(KeyToken::utility)), (Words{0x131, 0x60}));
    EXPECT_EQ(wordsOf(BlitVertexFastClearProgramKey(6)), (Words{0x15F, 0x34A, 6, 0x60}));
    EXPECT_EQ(wordsOf(DynamicLibraryKey(CompileOptions::fromRaw(0x300))),
              (Words{0x108, 0x54F, 0x300, 0, 0, 0x60}));
    EXPECT_EQ(wordsOf(StatelessPSODynamicLibraryKey({1, 2, 3, 4, 5, 6})),
              (Words{0x162, 0x963, 1, 2, 3, 4, 5, 6, 0, 0x60}));
}

TEST(ProgramKeys, RecordsSayWhereTheyEnd) {
    FragmentProgramKey fragment;
    fragment.vertexVaryings.first = "abcde";
    const auto words = wordsOf(fragment);
    // The headers form a chain through the 38 words: 0x153F at word 1 leads to 0x15 = 21, 0x2142
    // there to 0x21 = 33, and 0x254B there to 0x25 = 37, the closing word. A field added to one
    // record moves the later headers and changes these numbers.
    ASSERT_EQ(words.size(), 38u);
    EXPECT_EQ(words[0], 0x104u);
    EXPECT_EQ(words[1], 0x153Fu);
    EXPECT_EQ(words[18], 0x76543210u);
    EXPECT_EQ(words[21], 0x2142u);
    EXPECT_EQ(Words(words.begin() + 33, words.end()), (Words{0x254B, 0x64636261, 0x65, 0, 0x60}));
    fragment.vertexVaryings.first = "abcd";  // fits beside its header
    EXPECT_EQ(wordsOf(fragment).size(), 36u);

    const auto tile = wordsOf(TileProgramKey());
    ASSERT_EQ(tile.size(), 38u);
    EXPECT_EQ((Words{tile[1], tile[21], tile[33], tile[37]}),
              (Words{0x153F, 0x2142, 0x2543, 0x60}));

    BackgroundObjectProgramKey background;
    background.state.set<BackgroundObjectWord::General>();
    const auto before = wordsOf(background);
    EXPECT_EQ(Words(before.begin(), before.begin() + 6),
              (Words{0x10D, 0x544, 0, 0x100, 0, 0x1142}));
    EXPECT_EQ(wordsOf(EndOfTileProgramKey()).size(), 24u);
}

TEST(ProgramKeys, WhatTheShaderLibraryHas) {
    EndOfTileProgramKey after;
    EXPECT_TRUE(after.isPrecompiledToPipelineCache());
    after.state.pass.set<EndOfTilePass::General>();
    after.state.stores[0] = EndOfTileStore::fromRaw(0x2000001);
    EXPECT_TRUE(after.isPrecompiledToPipelineCache());
    // One skipped slot is enough to rule out a key that was found a line earlier.
    after.slots.skipped = 1;
    EXPECT_FALSE(after.isPrecompiledToPipelineCache());

    BackgroundObjectProgramKey before;
    before.state.set<BackgroundObjectWord::General>();
    EXPECT_FALSE(before.isPrecompiledToPipelineCache());
    // The same General key changes its answer twice while nothing but this word is replaced, so
    // the kind of pass alone does not decide.
    before.drawBuffers.common = DrawBuffersInCommon::fromRaw(0x10400C00);
    EXPECT_TRUE(before.isPrecompiledToPipelineCache());
    before.drawBuffers.common = DrawBuffersInCommon::fromRaw(0x400001);
    EXPECT_FALSE(before.isPrecompiledToPipelineCache());

    EXPECT_TRUE(BVHBuilderProgramKey(BvhBuilderWord::fromRaw(5)).isPrecompiledToPipelineCache());
    EXPECT_FALSE(BVHBuilderProgramKey(BvhBuilderWord{}.set<BvhBuilderWord::Verifies>())
                     .isPrecompiledToPipelineCache());
    EXPECT_TRUE(UberBlitProgramKey().isPrecompiledToPipelineCache());
    EXPECT_FALSE(TensorBlitProgramKey().isPrecompiledToPipelineCache());
    EXPECT_TRUE(PassthroughObjectProgramKey(3).getSupportIndirectCommandBuffers());
    EXPECT_FALSE(TileProgramKey().getSupportIndirectCommandBuffers());
}

// ---- Equality

template <class Key>
struct Change {
    const char* what;
    // A plain function pointer, so the lambdas given here must not capture anything.
    void (*apply)(Key&);
    // True for a change that equality has to overlook, so that both keys still share one program.
    bool isStillEqual = false;
};

template <class Key>
void expectEquality(std::initializer_list<Change<Key>> changes) {
    // Without this, a comparison that is false for everything would pass for the changes that are
    // expected to differ.
    EXPECT_EQ(Key(), Key());
    for (const auto& [what, apply, isStillEqual] : changes) {
        // A fresh key for each change keeps the changes from adding up, so a failure belongs to
        // the one named by `what`.
        Key changed;
        apply(changed);
        EXPECT_EQ(changed == Key(), isStillEqual) << what;
    }
}

TEST(ProgramKeys, EqualKeysShareAProgram) {
    expectEquality<FragmentProgramKey>({
        {"format of a disabled target",
         [](auto& key) { key.drawBuffers.targets[2] = CorvicDrawBuffer::fromRaw(3); }, true},
        {"enabled targets",
         [](auto& key) { key.drawBuffers.common.template set<DrawBuffersInCommon::Enabled>(4); }},
        {"reserved word", [](auto& key) { key.state.reserved.value = 1; }, true},
        {"blending", [](auto& key) { key.state.blending[7] = BlendWord::fromRaw(1); }},
        {"varyings", [](auto& key) { key.vertexVaryings.second = "x"; }},
        {"descriptor", [](auto& key) { key.descriptorData = {1}; }},
        {"pipeline options", [](auto& key) { key.pipelineOptions = 0x40000; }},
    });
    expectEquality<MeshProgramKey>({
        {"reserved word", [](auto& key) { key.state.last.value = 1; }, true},
        {"payload", [](auto& key) { key.state.payloadBytes = 16; }},
        {"second varyings", [](auto& key) { key.fragmentVaryings.second = "x"; }},
        {"fragment program", [](auto& key) { key.fragmentFlag = true; }},
    });
    // Bit 32 lies in the upper half of the 64-bit mask; a comparison cut to 32 bits would miss it.
    expectEquality<VertexProgramKey>({
        {"buffers above the 31st", [](auto& key) { key.state.immutableBuffers = 1ull << 32; }},
        {"second varyings", [](auto& key) { key.fragmentVaryings.second = "x"; }},
        {"vertices are dumped", [](auto& key) { key.pipelineOptions = 0x80000; }},
    });
    expectEquality<ComputeProgramKey>({
        {"last word", [](auto& key) { key.state.last.value = 1; }, true},
        {"indirect", [](auto& key) { key.supportsIndirectCommandBuffers = true; }},
        {"linked", [](auto& key) { key.isLinked = true; }},
    });
    FragmentProgramKey one;
    // With target 0 enabled its format counts, the counterpart of the disabled target above.
    one.drawBuffers.common.set<DrawBuffersInCommon::Enabled>(1);
    auto other = one;
    EXPECT_EQ(one, other);
    other.drawBuffers.targets[0] = CorvicDrawBuffer::fromRaw(3);
    EXPECT_FALSE(one == other);

    ComputeProgramKey linked;
    linked.isLinked = true;
    // A linked key is unequal even to its own copy, so looking one up by equality finds no earlier
    // program.
    EXPECT_FALSE(linked == ComputeProgramKey(linked));
}

TEST(ProgramKeys, OlderSystemsGetOlderFormats) {
    const auto withFormat = [](std::uint32_t format) {
        FragmentProgramKey key;
        // The bits above the format are set as well, so that a conversion which disturbs them is
        // noticed.
        key.drawBuffers.targets[3] = CorvicDrawBuffer::fromRaw(0xFF000 | format);
        return key;
    };
    constexpr CorvicTargetOS older{0, 0x200}, newer{0x200, 0x200};
    struct Case {
        std::uint32_t format;
        CorvicTargetOS target;
        bool isLegal;
        std::uint32_t result;
    };
    // On the older target 22 has a substitute and becomes 15 with a true answer, while 23 has
    // none: the call returns false and leaves the word as it was. The newer target takes both
    // unchanged.
    for (const auto& [format, target, isLegal, result] :
         {Case{22, older, true, 15}, Case{21, older, true, 21}, Case{22, newer, true, 22},
          Case{23, older, false, 23}, Case{23, newer, true, 23}}) {
        auto key = withFormat(format);
        EXPECT_EQ(key.legalizeStateForTargetOS(target), isLegal) << format;
        EXPECT_EQ(key.drawBuffers.targets[3].raw(), 0xFF000 | result) << format;
    }
}

// ---- Digests

class DigestInput {
public:
    // Hashes the field number in two bytes, then the first `bytes` bytes of the value, which are
    // its low ones on a little-endian machine. `bytes` must not exceed 8.
    DigestInput& add(std::uint16_t field, std::uint64_t value, std::size_t bytes) {
        return add(&field, 2).add(&value, bytes);
    }
    DigestInput& add(const void* bytes, std::size_t size) {
        _digest.update(bytes, size);
        return *this;
    }
    auto finish() { return _digest.finish(); }

private:
    platform::Sha256 _digest;
};

auto digestOf(const ProgramKey& key) { return vendorPluginFunctionId(key, {}); }

TEST(ProgramKeys, DigestsNameWhatDiffersFromAnEmptyDescriptor) {
    ComputeProgramKey compute;
    EXPECT_EQ(digestOf(compute), DigestInput().finish());
    compute.state.immutableBuffers = 5;
    compute.supportsIndirectCommandBuffers = true;
    compute.state.stage.set<ComputeStageWord::BinaryFunctions>();
    // The fields come in rising order, with values of 8, 1 and 4 bytes. Order and width both
    // count, because the hash runs over one continuous stream.
    EXPECT_EQ(digestOf(compute), DigestInput().add(12, 5, 8).add(14, 1, 1).add(16, 1, 4).finish());

    VertexProgramKey vertex;
    vertex.state.stage.set<VertexStageWord::AmplificationCount>(1);
    vertex.fragmentVaryings = {"in", "out"};
    EXPECT_EQ(digestOf(vertex), DigestInput().add("inout", 5).finish());

    FragmentProgramKey fragment;
    fragment.state.blending[0] = BlendWord::fromRaw(0x11);
    fragment.state.blending[2] = BlendWord::fromRaw(0x22);
    fragment.drawBuffers.common.set<DrawBuffersInCommon::Enabled>(5)
        .set<DrawBuffersInCommon::SampleCountLog2>(2);
    DigestInput input;
    // Blend entries go in as pairs of index and word, and the untouched ones are left out: 0 with
    // 0x11, then 2 with 0x22.
    input.add(22, 0, 4).add(22, 0x11, 4).add(22, 2, 4).add(22, 0x22, 4);
    input.add(38, 0, 4).add(42, 0, 4).add(18, 0, 4);
    const std::uint16_t targets = 22;
    const std::uint32_t noFormats[8] = {};
    // The formats go in as one block of 8 * 4 = 32 bytes even though none is set, followed by the
    // mask 5. The sample count is hashed itself, 1 << 2 = 4, and not its logarithm.
    input.add(&targets, 2).add(noFormats, 32).add(22, 5, 1).add(12, 4, 1).add(14, 1, 1);
    EXPECT_EQ(digestOf(fragment), input.finish());

    EXPECT_EQ(digestOf(TileProgramKey()), DigestInput().add(12, 1, 1).finish());

    ObjectProgramKey object;
    object.state.stage.set<ObjectStageWord::AmplificationCount>(1)
        .set<ObjectStageWord::FirstMeshFlag>();
    EXPECT_EQ(digestOf(object), DigestInput().finish());
    // The first flag alone added nothing; once the second is set too, both fields follow.
    object.state.stage.set<ObjectStageWord::SecondMeshFlag>();
    EXPECT_EQ(digestOf(object), DigestInput().add(0x8000, 1, 4).add(0x8001, 1, 4).finish());
}

/// The script of a render pipeline.
class Script {
public:
    explicit Script(std::uint8_t kind = 1) {
        _image.symbol("corvic.main", platform::ReplyImage::entryOffset);
        auto& root = _image.metadata("__GPU_METADATA").set(2, kind);
        _pipeline = &root.table(3);
    }
    Script& attribute(std::uint8_t format, std::uint32_t buffer, std::uint64_t offset = 0) {
        _pipeline->table(2).append(0).set(0, format).set(1, offset).set(2, buffer);
        return *this;
    }
    Script& layout(std::uint64_t stride, std::uint8_t stepFunction = 1) {
        // A layout belongs to the buffer whose index is its place in the order of these calls,
        // counted from 0.
        _pipeline->table(2).append(1).set(0, stepFunction).set(2, stride);
        return *this;
    }
    Script& extra(std::uint8_t value) {
        _pipeline->set(7, value);
        return *this;
    }

    std::vector<std::uint8_t> format() const {
        const auto image = _image.build();
        CorvicDeserializedReply reply;
        // EXPECT and not ASSERT, which cannot be used in a function that returns a value.
        EXPECT_TRUE(reply.deserialize(image->span()));
        return GetSerializedVertexFormat(reply.section(SectionGroup::metadata).bytes);
    }

private:
    platform::ReplyImage _image;
    // Points into the metadata of `_image`; a copied Script would still write through the first
    // one's pointer.
    platform::ReplyImage::Table* _pipeline;
};

TEST(ProgramKeys, VertexFormatsNameWhatIsFetched) {
    const auto format = Script()
                            .attribute(29, 1, 8)
                            .attribute(0, 0)    // not used
                            .attribute(30, 2)   // its layout has no stride
                            .attribute(31, 40)  // no such buffer
                            .layout(16)
                            .layout(32, 4)
                            .layout(0)
                            .extra(9)
                            .format();
    Words words(format.size() / 4);
    std::memcpy(words.data(), format.data(), words.size() * 4);
    // One attribute of four is left: index 0, format 29, buffer 1 and offset 8 in two words. Then
    // comes layout 1 with stride 32 in two words and step function 4. Layout 0 is missing despite
    // its stride, since the attribute that names it is not used.
    EXPECT_EQ(words, (Words{0, 29, 1, 8, 0, 1, 32, 0, 4, 1, 0}));
    EXPECT_EQ(format.size(), 46u);
    EXPECT_EQ(format[44], 9);

    EXPECT_TRUE(Script().attribute(0, 0).layout(16).format().empty());
    EXPECT_TRUE(Script(3).attribute(29, 0).layout(16).format().empty());
    Script large;
    large.attribute(29, 0);
    // The attribute is fine by itself, but 32 layouts make the whole format empty instead of being
    // cut short.
    for (int i = 0; i < 32; ++i) large.layout(16);
    EXPECT_TRUE(large.format().empty());
    EXPECT_TRUE(GetSerializedVertexFormat({}).empty());
}

}  // namespace
}  // namespace Zarn
