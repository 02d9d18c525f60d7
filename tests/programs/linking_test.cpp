/*
 * Checks the dynamic linker, from relocations inside one binary to pipelines whose kernel and
 * libraries call each other. Tests build reply images with symbols and relocations, place them as
 * a Program or a DynamicLibrary, pass their ModuleInfo to load, and read the patched code and the
 * slot table (got) back from memory. A RuntimeState receives what linking adds up, such as the
 * table, constructors, registers and spill memory. Relocations within a binary are applied when it
 * is placed, those between binaries by load, so the first kind can be checked without linking.
 * Damaged images, files and parallel linking follow at the end.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <random>
#include <thread>

#include "driver/programs/dynamic_library.h"
#include "driver/programs/program_metadata.h"
#include "platform/tellan/reply_image.h"
#include "tests/device/new_device.h"

namespace Zarn::DynamicLoader {
namespace {

using platform::ReplyImage;
using SectionName = ReplyImage::SectionName;

const SectionName constSection{"__TEXT", "__const"}, cstringSection{"__TEXT", "__cstring"},
    dataSection{"__DATA", "__data"};

// Copies the bytes out, because the places read here, such as 2 or 10, are not aligned for the
// type.
template <class T>
T at(const BufferView& section, std::size_t offset) {
    T value;
    EXPECT_LE(offset + sizeof value, section.size);
    std::memcpy(&value, section.cpuAddress + offset, sizeof value);
    return value;
}

/// The least that is an image.
ReplyImage emptyImage(std::size_t codeBytes = 256) {
    ReplyImage image;
    image.code(std::vector<std::uint8_t>(codeBytes));
    image.symbol("corvic.main", 0);
    image.metadata("__GPU_METADATA").table(0).set(0, 4u);
    return image;
}

/// A program as a pipeline has it: with sections of its own. Its data are its constants.
struct Program {
    Program(ZarnFenworDevice& device, const ReplyImage& content) : image(content.build()) {
        auto& heaps = *device.impl()->heaps;
        // The name given here is the one that link errors print after "referenced from". When
        // either step fails, the constructor stops before it allocates anything, and isWhole stays
        // false.
        isWhole = reply.deserialize(image->span()) &&
                  info.initialize(reply, *device.impl(), "kernel", false);
        if (!isWhole) return;
        module.linkInfo = &info;
        // The constants are in the metadata, not in a section of their own, and are copied into
        // the place of the data section below.
        const auto constants = reply.metadata(SectionGroup::metadata)
                                   .table(0)
                                   .vector<std::uint8_t>(ProgramField::constants);
        for (std::size_t i = 0; i < memory.size(); ++i) {
            const auto group = SectionGroup(i);
            const auto bytes = reply.section(group).bytes;
            const auto size = group == SectionGroup::data ? constants.size() : bytes.size();
            // A section without bytes gets no buffer, and its view stays empty.
            if (size == 0) continue;
            memory[i] = HeapBuffer(heaps.code, size);
            module.sections[group] = memory[i].view();
            if (group != SectionGroup::data) {
                std::memcpy(memory[i].cpuAddress(), bytes.data(), size);
                continue;
            }
            for (std::size_t j = 0; j < size; ++j) memory[i].cpuAddress()[j] = constants[j];
        }
        // Has to come after the copying: it adds addresses to the bytes already in place, and
        // copying later would overwrite them.
        info.applyInternalRelocations(module.sections);
    }

    const BufferView& code() const { return module.sections[SectionGroup::text]; }

    // The image comes first among the members so that it is destroyed last; the reply is read from
    // its bytes.
    const Ref<platform::Data> image;
    CorvicDeserializedReply reply;
    LinkInfo info;
    std::array<HeapBuffer, 5> memory;
    ModuleInfo module;
    bool isWhole = false;
};

class Linking : public testing::Test {
protected:
    std::shared_ptr<DynamicLibrary> library(const ReplyImage& image, std::string name = "library") {
        return DynamicLibrary::make(*device->impl(), image.build(), std::move(name));
    }
    /// The text of the failure; empty when it links.
    std::string link(std::vector<ModuleInfo> modules, RuntimeState& state,
                     const LinkOptions& options = {}) {
        std::string error;
        const bool linked = load(*device->impl(), modules, state, options, &error);
        EXPECT_EQ(linked, error.empty());
        return error;
    }

    const Ref<ZarnFenworDevice> device = newDevice();
};

// Places hold -16 before, and the base is 2^32 + 16. Type 6 adds the low words: 0x10 + 0xFFFFFFF0
// leaves 0. Type 7 against code adds just the high word, giving 0xFFFFFFF1; against the other
// sections it takes the high word of the full sum, 0x200000000, which is 2. Rows that still hold
// the old value are combinations that are left alone.
TEST_F(Linking, SectionsReferToThemselves) {
    constexpr std::uint64_t base = 0x100000010;
    constexpr std::uint32_t before = 0xFFFFFFF0;
    struct {
        SectionName target;
        std::uint8_t type;
        std::uint32_t after;
    } const cases[] = {
        {ReplyImage::codeSection, 6, 0},
        {ReplyImage::codeSection, 7, 0xFFFFFFF1},
        {ReplyImage::codeSection, 0, 0},
        {ReplyImage::codeSection, 8, before},
        {constSection, 6, 0},
        {constSection, 7, 2},
        {constSection, 0, before},
        {cstringSection, 6, 0},
        {cstringSection, 7, 2},
        {dataSection, 6, 0},
        {dataSection, 7, 2},
        {ReplyImage::commonSection, 6, 0},
        {ReplyImage::commonSection, 7, 2},
        {{"__GPU_METADATA", "__metadata"}, 6, before},
    };
    auto image = emptyImage();
    // Filled with 0xFF so that a write beyond the four bytes of a place shows in the bytes right
    // before and after it.
    std::vector<std::uint8_t> code(256, 0xFF);
    for (const auto& name : {constSection, cstringSection, dataSection}) {
        image.section(name, std::vector<std::uint8_t>(16));
    }
    image.commonData(32);
    // Each place is 2 bytes into a step of 8, which leaves untouched bytes between neighbours.
    std::uint32_t place = 2;
    for (const auto& each : cases) {
        std::memcpy(&code[place], &before, sizeof before);
        image.relocate({.address = place, .type = each.type, .target = each.target});
        place += 8;
    }
    // Of neighbours at one place the first counts; later ones count again.
    const std::uint32_t twice = place;
    // The place at twice starts at 0. The first entry adds 0x10, the second is skipped as its
    // direct neighbour, and the fourth counts because another place came in between: 0x10 + 0x10 =
    // 0x20.
    image.relocate({.address = twice, .type = 6, .target = constSection});
    image.relocate({.address = twice, .type = 7, .target = constSection});
    image.relocate({.address = twice + 8, .type = 6, .target = constSection});
    image.relocate({.address = twice, .type = 6, .target = constSection});
    std::memset(&code[twice], 0, 16);
    image.code(code);

    const auto data = image.build();
    CorvicDeserializedReply reply;
    ASSERT_TRUE(reply.deserialize(data->span()));
    EXPECT_EQ(reply.section(SectionGroup::dataCommon).size, 32u);
    LinkInfo info;
    ASSERT_TRUE(info.initialize(reply, *device->impl(), "library", true));
    PlacedSections sections;
    for (std::size_t i = 0; i < 5; ++i) {
        // All five sections get the same base and bytes, so the expected values do not depend on
        // which group a name ends up in.
        sections[SectionGroup(i)] = {base, code.data(), code.size()};
    }
    info.applyInternalRelocations(sections);
    place = 2;
    for (const auto& each : cases) {
        EXPECT_EQ(at<std::uint32_t>(sections[SectionGroup::text], place), each.after)
            << each.target.section << ' ' << int(each.type);
        EXPECT_EQ(code[place - 1], 0xFF);
        EXPECT_EQ(code[place + 4], 0xFF);
        place += 8;
    }
    EXPECT_EQ(at<std::uint32_t>(sections[SectionGroup::text], twice), 0x20u);
}

// Types 8, 9 and 10 store the index of a table slot instead of an address. Type 8 takes 8 bytes
// and type 9 takes 4, both counted in units of 4, and type 10 takes 2 in units of 2. So a sits at
// 0, b is aligned to 8, c follows at 16, and 18 bytes are used. The second use of a finds the same
// slot.
TEST_F(Linking, BinariesHaveTheirOwnPartOfTheTable) {
    auto image = emptyImage();
    struct {
        const char* symbol;
        std::uint8_t type;
        std::uint32_t slot, unit;
    } const cases[] = {{"a", 9, 0, 4}, {"b", 8, 8, 4}, {"c", 10, 16, 2}, {"a", 8, 0, 4}};
    for (std::uint32_t i = 0; const auto& each : cases) {
        image.relocate({.address = 2 + 8 * i++, .type = each.type, .target = each.symbol});
    }
    std::optional<Program> first(std::in_place, *device, image);
    ASSERT_TRUE(first->isWhole);
    const auto base = first->info.table.base();
    // The first 152 bytes of the table are reserved, so no binary's part begins before them.
    EXPECT_GE(base, 152u);
    EXPECT_EQ(first->info.table.bytes(), 18u);
    for (std::uint32_t i = 0; const auto& each : cases) {
        EXPECT_EQ(at<std::uint32_t>(first->code(), 2 + 8 * i++), (base + each.slot) / each.unit);
    }

    const Program second(*device, image);
    // 18 bytes are rounded up to 24 before the next part can begin.
    EXPECT_GE(second.info.table.base(), base + 24);
    // Ending the first program gives its part back, while the second is still holding the one
    // behind it.
    first.reset();
    EXPECT_EQ(Program(*device, image).info.table.base(), base) << "a part that went back";
    EXPECT_EQ(Program(*device, emptyImage()).info.table.base(), 152u);

    // A later use with a wider slot neither widens the first one nor writes beyond it.
    auto narrow = emptyImage();
    narrow.symbol("here", 0);
    narrow.symbol("there", 16);
    // Both slots are 4 bytes wide, from type 9, and lie next to each other. Type 8 then asks for 8
    // bytes of the first. Had it written them, the upper half of the address would have landed in
    // the slot of "there".
    narrow.relocate({.address = 2, .type = 9, .target = "here"});
    narrow.relocate({.address = 10, .type = 9, .target = "there"});
    narrow.relocate({.address = 18, .type = 8, .target = "here"});
    const Program program(*device, narrow);
    RuntimeState state;
    ASSERT_EQ(link({program.module}, state), "");
    const auto code = std::uint32_t(program.code().gpuAddress);
    const auto part = program.info.table.base();
    EXPECT_EQ(at<std::uint32_t>(state.got->view(), part), code);
    EXPECT_EQ(at<std::uint32_t>(state.got->view(), part + 4), code + 16);
}

/// A kernel and two libraries that all call each other.
struct Callers {
    static constexpr std::uint64_t callback = 64, one = 32, two = 96, numbers = 8;

    // Uses each way to refer to something outside: a relative branch, the low and high word of an
    // address, an 8 byte slot and a 4 byte slot.
    static ReplyImage kernel() {
        auto image = emptyImage();
        image.symbol("callback", callback);
        image.relocate({.address = 10, .type = 0, .target = "one", .pcRelative = true});
        image.relocate({.address = 18, .type = 6, .target = "numbers"});
        image.relocate({.address = 26, .type = 7, .target = "numbers"});
        // The suffix asks for a reference to the function; the slot is expected to hold the
        // address of "two" itself.
        image.relocate({.address = 34, .type = 8, .target = "two.TLQ_VISIBLE_FN_REF"});
        image.relocate({.address = 42, .type = 9, .target = "one"});
        return image;
    }
    static ReplyImage libraryOne() {
        auto image = emptyImage();
        image.symbol("one", one);
        // Filled with ones, so that the test can see that the 8 bytes at offset 8 are replaced and
        // not added to, and that the bytes from 16 on stay as they are.
        image.section(dataSection, std::vector<std::uint8_t>(24, 1));
        image.relocate({.address = 10, .type = 0, .target = "two", .pcRelative = true});
        // The library calls back into the kernel. Its code therefore depends on the pipeline it is
        // linked into, and each pipeline needs a copy.
        image.relocate({.address = 18, .type = 0, .target = "callback", .pcRelative = true});
        image.relocate({.address = 8, .type = 0, .target = "two", .section = dataSection});
        return image;
    }
    static ReplyImage libraryTwo() {
        auto image = emptyImage();
        image.symbol("two", two);
        image.section(constSection, std::vector<std::uint8_t>(16, 7));
        image.symbol("numbers", numbers, true, constSection);
        image.relocate({.address = 10, .type = 6, .target = "one"});
        image.commonData(8);
        return image;
    }
};

// Two pipelines use the same two libraries. Both are linked before either is checked, so the
// second link would be seen if it changed code of the first, and the second is checked once more
// after the first is gone.
TEST_F(Linking, EveryPipelineFindsItsOwnCallees) {
    const auto one = library(Callers::libraryOne()), two = library(Callers::libraryTwo());
    ASSERT_TRUE(one && two);

    struct Pipeline {
        // In the initializers the names in parentheses are the parameters, the libraries, and
        // those outside are the members, the code allocated from them.
        Pipeline(ZarnFenworDevice& device, DynamicLibrary& one, DynamicLibrary& two)
            : kernel(device, Callers::kernel()),
              one(one.allocateCodeHeap()),
              two(two.allocateCodeHeap()) {}
        Program kernel;
        std::shared_ptr<const DynamicLibraryCode> one, two;
        RuntimeState state;
    };
    const auto check = [](const Pipeline& pipeline) {
        const auto text = [](const ModuleInfo& module) {
            return module.sections[SectionGroup::text];
        };
        const auto& kernel = pipeline.kernel.module;
        const auto first = pipeline.one->moduleInfo(), second = pipeline.two->moduleInfo();
        const auto one = text(first).gpuAddress + Callers::one;
        const auto two = text(second).gpuAddress + Callers::two;
        const auto callback = text(kernel).gpuAddress + Callers::callback;
        const auto numbers = second.sections[SectionGroup::textConst].gpuAddress + Callers::numbers;

        // A 32-bit read equals the full address, so code has to lie in the lowest 4 GiB. The
        // constants behind "numbers" may lie higher, which is why they are checked as two words.
        EXPECT_EQ(at<std::uint32_t>(text(kernel), 10), one);
        // Besides the four bytes at 10, linking changes the start of the instruction at 8, which
        // was 0.
        EXPECT_EQ(text(kernel).cpuAddress[8], 0x80) << "a branch to an address";
        EXPECT_EQ(at<std::uint32_t>(text(kernel), 18), std::uint32_t(numbers));
        EXPECT_EQ(at<std::uint32_t>(text(kernel), 26), numbers >> 32);
        const auto slots = pipeline.state.got->view();
        // The code holds an index in units of 4 bytes, so it is multiplied by 4 to reach the slot.
        // This slot is read as 8 bytes, the next one as 4.
        EXPECT_EQ(at<std::uint64_t>(slots, 4 * at<std::uint32_t>(text(kernel), 34)), two);
        EXPECT_EQ(at<std::uint32_t>(slots, 4 * at<std::uint32_t>(text(kernel), 42)), one);

        EXPECT_EQ(at<std::uint32_t>(text(first), 10), two);
        EXPECT_EQ(at<std::uint32_t>(text(first), 18), callback);
        EXPECT_EQ(at<std::uint64_t>(first.sections[SectionGroup::data], 8), two);
        EXPECT_EQ(at<std::uint64_t>(first.sections[SectionGroup::data], 16), 0x0101010101010101);
        EXPECT_EQ(at<std::uint32_t>(text(second), 10), one);
    };

    std::optional<Pipeline> first(std::in_place, *device, *one, *two);
    Pipeline second(*device, *one, *two);
    for (auto* pipeline : {&*first, &second}) {
        // Built from copies of the module infos. The sections they view belong to the pipeline,
        // which outlives the link.
        const std::vector modules{pipeline->kernel.module, pipeline->one->moduleInfo(),
                                  pipeline->two->moduleInfo()};
        ASSERT_EQ(link(modules, pipeline->state), "");
    }
    check(*first);
    first.reset();
    check(second);
}

// Code whose outside references all go through the table has nothing that differs between
// pipelines, so allocations return the same object. Constant relocations give the pipeline a copy
// of its own.
TEST_F(Linking, PipelinesShareCodeThatHoldsNothingOfTheirs) {
    auto image = emptyImage();
    image.symbol("shared", 16);
    // With false as third argument the symbol is not offered to others: addressForSymbol answers
    // ~0 for it at the end, while "shared" gives 0x100 + 16.
    image.symbol("bound", 0, false, constSection);
    image.section(constSection, std::vector<std::uint8_t>(12));
    image.relocate({.address = 2, .type = 8, .target = "elsewhere"});  // through the table
    const auto shared = library(image);
    ASSERT_TRUE(shared);
    EXPECT_EQ(shared->allocateCodeHeap(), shared->allocateCodeHeap());

    const auto value = platform::make<TLQConstantRelocation>();
    value->symbolName = "bound";
    const std::uint64_t bytes = 0x1122334455667788;
    value->data = platform::Data::copy(&bytes, sizeof bytes);
    // 13 bytes do not fit into the section of 12, so this relocation must be left out. It follows
    // the valid one and would overwrite its bytes with ones if it were applied.
    const auto tooLong = platform::make<TLQConstantRelocation>();
    tooLong->symbolName = "bound";
    tooLong->data = platform::Data::copy(std::vector<char>(13, 1).data(), 13);
    const auto common = shared->allocateCodeHeap(),
               own = shared->allocateCodeHeap({value, tooLong});
    EXPECT_NE(common, own);
    const auto constants = [](const auto& code) {
        return at<std::uint64_t>(code->moduleInfo().sections[SectionGroup::textConst], 0);
    };
    EXPECT_EQ(constants(own), bytes);
    // The shared code keeps its zeros, so the value went into the copy alone.
    EXPECT_EQ(constants(common), 0u);
    EXPECT_EQ(shared->linkInfo().addressForSymbol("shared", 0x100), 0x110u);
    EXPECT_EQ(shared->linkInfo().addressForSymbol("bound", 0x100), ~0ull);
}

// Relocations aimed at the constants inside the metadata have to take effect in the data section,
// where the program's copy of them lies.
TEST_F(Linking, ConstantsOfAProgramHoldAddresses) {
    auto image = emptyImage();
    image.metadata("__GPU_METADATA")
        .table(0)
        .set(ProgramField::constants, std::vector<std::uint8_t>(16, 0));
    const SectionName metadata{"__GPU_METADATA", "__metadata"};
    CorvicDeserializedReply reply;
    // Built once just to learn where the constants lie in the metadata. The relocations below use
    // that position, so adding them and the symbol must not move the vector.
    const auto plain = image.build();
    ASSERT_TRUE(reply.deserialize(plain->span()));
    const auto position = std::uint32_t(reply.metadata(SectionGroup::metadata)
                                            .table(0)
                                            .vector<std::uint8_t>(ProgramField::constants)
                                            .position());
    image.symbol("callback", 40);
    image.relocate({.address = position, .target = ReplyImage::codeSection, .section = metadata});
    // The 16 bytes of constants hold two addresses of 8 bytes, at 0 and at 8.
    image.relocate({.address = position + 8, .target = "callback", .section = metadata});
    const Program program(*device, image);
    ASSERT_TRUE(program.isWhole);
    RuntimeState state;
    ASSERT_EQ(link({program.module}, state), "");
    const auto& constants = program.module.sections[SectionGroup::data];
    EXPECT_EQ(at<std::uint64_t>(constants, 0), program.code().gpuAddress);
    EXPECT_EQ(at<std::uint64_t>(constants, 8), program.code().gpuAddress + 40);

    // An address at 9 would end at 17, one byte past the 16 constants, and makes the whole program
    // unusable.
    image.relocate({.address = position + 9, .target = "callback", .section = metadata});
    EXPECT_FALSE(Program(*device, image).isWhole) << "beyond the constants";
}

// The masks determine the layout. Buffers are placed by index, so bit 5 needs 6 × 8 = 48 bytes.
// Textures are packed: 1, 3 and 64 lie at 48, 56 and 64. One sampler entry follows at 72, and the
// local buffers 3 and 4 take 4 bytes each from 80, which puts the last one at 84.
TEST_F(Linking, LinkedCodeFindsTheResourcesOfACommand) {
    auto image = emptyImage();
    image.metadata("__GPU_METADATA")
        .table(0)
        .set(ProgramField::globalBuffers, std::uint64_t{0x21})
        .set(ProgramField::globalTextures, std::uint64_t{0xA})
        .set(ProgramField::globalTexturesHigh, std::uint64_t{1})
        .set(ProgramField::globalSamplers, std::uint64_t{4})
        .set(ProgramField::globalValues, std::uint64_t{0x18});
    struct {
        const char* symbol;
        std::uint32_t offset;
    } const cases[] = {
        {"corvic.global_buffer_pointers.5", 40},
        {"corvic.global_texture.3", 56},
        {"corvic.global_texture.64", 64},
        {"corvic.global_sampler.2", 28},
        {"corvic.local_buffer_pointers.4", 84},
        {"corvic.global_sampler_unique_id_table", 48u + 24 - 8 * 28},
    };
    for (std::uint32_t i = 0; const auto& each : cases) {
        image.relocate({.address = 2 + 8 * i++, .type = 6, .target = each.symbol});
    }
    const Program program(*device, image);
    ASSERT_TRUE(program.isWhole);
    RuntimeState state;
    // The first 28 samplers have registers, so the one sampler in the mask gets number 28. It has
    // to be set before linking.
    state.globalBindingTableLayout.samplerStateRegistersCount = 28;
    ASSERT_EQ(link({program.module}, state), "");
    for (std::uint32_t i = 0; const auto& each : cases) {
        EXPECT_EQ(at<std::uint32_t>(program.code(), 2 + 8 * i++), each.offset) << each.symbol;
    }
}

// Modules get their data one after the other. The first takes bytes 0 to 10, the second is aligned
// to 8 and starts at 16, and the end at 24 is rounded up to 32. With the 100 bytes of the program
// that makes 132, and code reaches the data by negative offsets from that end.
TEST_F(Linking, ModulesShareTheMemoryOfAThread) {
    const auto module = [](std::uint32_t bytes, std::uint32_t alignment, const char* data) {
        auto image = emptyImage();
        auto& load = image.metadata("__GPU_LD_MD").table(0);
        load.set(LoadField::moduleDataBytes, bytes).set(LoadField::moduleDataAlignment, alignment);
        // The named datum lies 4 bytes into the data of its module, which is the 4 in the offsets
        // expected below.
        load.append(LoadField::moduleData).set(0, data).set(1, 4u);
        // Not offered by name, and yet the linker has to find it in each module.
        image.symbol("corvic.global_constructor", 48, false);
        return image;
    };
    auto kernelImage = emptyImage();
    kernelImage.relocate({.address = 2, .type = 6, .target = "first data"});
    kernelImage.relocate({.address = 10, .type = 6, .target = "second data"});
    const Program kernel(*device, kernelImage);
    // The handle of the library ends with this statement, so the code has to keep alive what its
    // module info refers to.
    const auto first = library(module(10, 4, "first data"))->allocateCodeHeap();
    const auto second = library(module(8, 8, "second data"))->allocateCodeHeap();
    // Constructs nothing that is kept.
    auto plain = emptyImage();
    plain.symbol("corvic.global_constructor", 56, false);
    const auto third = library(plain)->allocateCodeHeap();

    RuntimeState state;
    ASSERT_EQ(link({kernel.module, first->moduleInfo(), second->moduleInfo(), third->moduleInfo()},
                   state, {.programTLSBytes = 100}),
              "");
    EXPECT_EQ(state.tlsAllocSize, 32u);
    EXPECT_EQ(state.totalTLSSize, 132u);
    // 4 - 132 is -128, hence the signed read; the second datum is at 16 + 4 - 132 = -112.
    EXPECT_EQ(at<std::int32_t>(kernel.code(), 2), 4 - 132);
    EXPECT_EQ(at<std::int32_t>(kernel.code(), 10), 16 + 4 - 132);
    const auto code = [](const auto& library) {
        return library->moduleInfo().sections[SectionGroup::text].gpuAddress;
    };
    const auto constructors = state.globalConstructors->view();
    // The list starts with the word 8, goes on with the constructors in the order of the modules
    // and ends with 0. The third library has no module data, but its constructor is called as
    // well.
    const std::uint64_t words[] = {8, code(first) + 48, code(second) + 48, code(third) + 56, 0};
    for (std::size_t i = 0; i < std::size(words); ++i) {
        EXPECT_EQ(at<std::uint64_t>(constructors, 8 * i), words[i]) << i;
    }
}

// Each level of the call stack may need the function's spill bytes and interface registers. At
// depth 3 that gives 40 + 3 × 16 = 88 bytes and 3 × 1 = 3 registers. A product of 2 × 2 = 4 is
// already refused, while 4 registers at depth 0 add up to nothing and pass.
TEST_F(Linking, SumsUpWhatCallsNeed) {
    struct {
        std::uint32_t registers, interfaceRegisters, depth;
        const char* error;
        std::uint32_t spill, total;
    } const cases[] = {
        {128, 1, 3, "", 40 + 3 * 16, 3},
        {129, 1, 3, "Exceeds maximum temporary register allocation", 0, 0},
        {8, 2, 2, "Exceeds maximum interface register allocation", 0, 0},
        {8, 4, 0, "", 40, 0},
    };
    for (const auto& each : cases) {
        auto image = emptyImage();
        image.symbol("function", 64);
        // Metadata of the one function, not of the whole image, since calls reach single
        // functions.
        image.symbolMetadata("function")
            .table(0)
            .set(ProgramField::temporaries, each.registers)
            .set(ProgramField::spillBytes, 16u)
            .set(ProgramField::storesTextures, true)
            .set(ProgramField::interfaceRegisters, each.interfaceRegisters);
        auto kernelImage = emptyImage();
        kernelImage.relocate({.address = 2, .type = 8, .target = "function"});
        const Program kernel(*device, kernelImage);
        const auto code = library(image)->allocateCodeHeap();

        RuntimeState state;
        // The state is input as well as output: these two are read by the link, and the totals are
        // written next to them.
        state.baseSpillBufferBytes = 40;
        state.maxCallStackDepth = each.depth;
        ASSERT_EQ(link({kernel.module, code->moduleInfo()}, state), each.error);
        // The sums are compared just for links that succeed.
        if (*each.error) continue;
        EXPECT_EQ(state.maxTemporaryRegisterCount, each.registers);
        EXPECT_EQ(state.totalSpillBufferBytes, each.spill);
        EXPECT_EQ(state.totalIPRBufferBytes, each.total);
        EXPECT_TRUE(state.hasSideEffects && state.hasTextureStores && !state.readsTGSRs);
    }
}

/// Also of functions that nobody calls by name.
TEST_F(Linking, ThreadsHaveNoMoreRegistersThanThereAre) {
    // 256 passes and 257 fails, whereas the called function above was refused from 129 on.
    for (const std::uint32_t registers : {256, 257}) {
        auto image = emptyImage();
        image.symbol("function", 64);
        image.symbolMetadata("function")
            .table(0)
            .set(ProgramField::temporaries, registers)
            .set(ProgramField::countsForBinary, true);
        const auto code = library(image)->allocateCodeHeap();
        RuntimeState state;
        // The temporary program lives until the end of the whole expression, and so through the
        // link.
        EXPECT_EQ(link({Program(*device, emptyImage()).module, code->moduleInfo()}, state),
                  registers == 256 ? "" : "Exceeds maximum temporary register allocation");
    }
}

// Errors list one line per reference, in the order of the references and without removing repeats,
// so "gone" is there twice.
TEST_F(Linking, NamesWhatIsMissing) {
    auto image = emptyImage();
    for (std::uint32_t i = 0; const auto* name : {"gone", "here", "round", "gone"}) {
        image.relocate({.address = 2 + 8 * i++, .type = 6, .target = name});
    }
    // Defined after it was referenced, in the same image. It must not be listed, since symbols are
    // looked up when linking.
    image.symbol("here", 0);
    const Program kernel(*device, image);
    const std::string gone = "  gone, referenced from: kernel\n";
    const std::string round = "  round, referenced from: kernel\n";
    RuntimeState state;
    EXPECT_EQ(link({kernel.module}, state), "Undefined symbols:\n" + gone + round + gone);
}

// The mark in the metadata of "output" asks for the state of the pipeline at the start of the
// table. The last draw buffer offset takes bytes 150 and 151, which end the reserved 152.
TEST_F(Linking, TellsFragmentCodeOfItsPipeline) {
    auto image = emptyImage();
    image.symbol("output", 0);
    image.symbolMetadata("output").table(4).set(18, true);
    const auto code = library(image)->allocateCodeHeap();
    auto kernelImage = emptyImage();
    // Type 6 needs no slot, so the table is there for the built-in state alone, and its size is
    // exactly 152.
    kernelImage.relocate({.address = 2, .type = 6, .target = "output"});
    const Program kernel(*device, kernelImage);
    DylibBuiltinState::MainBuiltinPsoState builtin;
    builtin.drawBufferOffsets[7] = 0xABCD;
    RuntimeState state;
    ASSERT_EQ(link({kernel.module, code->moduleInfo()}, state, {.builtinState = &builtin}), "");
    ASSERT_EQ(state.got->size(), 152u);
    EXPECT_EQ(at<std::uint16_t>(state.got->view(), 150), 0xABCD);
    // Nothing reads the state here, so neither a table nor a list of constructors is made,
    // although the state was passed.
    RuntimeState alone;
    ASSERT_EQ(link({Program(*device, emptyImage()).module}, alone, {.builtinState = &builtin}), "");
    EXPECT_FALSE(alone.got || alone.globalConstructors);
}

// The hash in field 12 becomes the name under which others find the sampler, written as 16
// hexadecimal digits. What the symbol stands for is an index and not an address.
TEST_F(Linking, LibrariesOfferTheirConstantSamplers) {
    auto image = emptyImage();
    image.metadata("__GPU_LD_MD")
        .table(0)
        .append(LoadField::constantSamplers)
        .set(12, std::uint64_t{0xAB})
        .set(14, std::uint64_t{0xCD});
    const auto owner = library(image);
    ASSERT_TRUE(owner);
    const auto identifier =
        owner->linkInfo().addressForSymbol("_zarn_const_ss.00000000000000ab", 0);
    // Below 28 are the samplers with registers; ~0 would mean that the symbol is not known.
    EXPECT_GE(identifier, 28u);
    EXPECT_NE(identifier, ~0ull);
    auto user = emptyImage();
    // The user names both hashes, and the linker has to bring this name together with the one that
    // the library offers.
    const auto* name = "corvic.const_sampler_heap_index_00000000000000ab_00000000000000cd";
    user.relocate({.address = 2, .type = 10, .target = name});
    const Program kernel(*device, user);
    RuntimeState state;
    ASSERT_EQ(link({kernel.module, owner->allocateCodeHeap()->moduleInfo()}, state), "");
    // Type 10 counts in units of 2 bytes and has a slot of 2 bytes, which holds the sampler's
    // index.
    const auto slot = 2 * at<std::uint32_t>(kernel.code(), 2);
    EXPECT_EQ(at<std::uint16_t>(state.got->view(), slot), identifier);
}

// Feeds 3 × 700 images with up to three changed bytes through loading and linking. Either outcome
// is fine; what counts is that nothing crashes, so the results of load are not looked at.
TEST_F(Linking, DamagedImagesLinkOrAreRefused) {
    // A fixed seed gives the same damage in each run, so a failure can be repeated.
    std::mt19937 random(7);
    testing::internal::CaptureStderr();  // unknown sections are dumped there
    unsigned whole = 0;
    for (const auto& content : {Callers::kernel(), Callers::libraryOne(), Callers::libraryTwo()}) {
        const auto image = content.build();
        const std::vector<std::uint8_t> bytes(image->bytes(), image->bytes() + image->size());
        for (int round = 0; round < 700; ++round) {
            auto damaged = bytes;
            // Since C++17 the right side of an assignment is evaluated first, so the new byte is
            // drawn before its position and the sequence does not depend on the compiler.
            for (int i = 0; i < 3; ++i) damaged[random() % damaged.size()] = std::uint8_t(random());
            const auto data = platform::Data::copy(damaged.data(), damaged.size());
            const auto library = DynamicLibrary::make(*device->impl(), data, "damaged");
            if (!library) continue;
            ++whole;
            const auto code = library->allocateCodeHeap();
            RuntimeState state;
            std::vector<ModuleInfo> modules{code->moduleInfo()};
            // Alone, the library usually lacks its callees, which exercises the path that reports
            // missing symbols.
            load(*device->impl(), modules, state);
            // With whatever it asks for.
            auto others = emptyImage();
            for (const auto& each : library->linkInfo().externalReferences) {
                // Defines all symbols the damaged library asks for, so that the second link gets
                // past the lookup to the patching. Empty names are skipped.
                if (!each.symbol.empty()) others.symbol(each.symbol, 0);
            }
            const auto rest = DynamicLibrary::make(*device->impl(), others.build(), "rest");
            // Damaged names may make the helper library fail too; then the module is linked with
            // itself a second time.
            const auto restCode = rest ? rest->allocateCodeHeap() : code;
            modules.push_back(restCode->moduleInfo());
            // The state of the first attempt is used again on purpose of covering a link into a
            // state that is already filled.
            load(*device->impl(), modules, state);
        }
    }
    testing::internal::GetCapturedStderr();
    // Guards the test itself: if nearly all images were refused on loading, the linking part would
    // hardly run.
    EXPECT_GT(whole, 100u);
}

// A library goes through a file and back. Its name and symbols have to survive, but the one that
// was read is a new binary with an identifier of its own.
TEST_F(Linking, LibrariesAreKeptInFiles) {
    // The process number in the name keeps test runs at the same time from using the same file.
    const auto path = (std::filesystem::temp_directory_path() /
                       ("quenroth-library-" + std::to_string(::getpid())))
                          .string();
    const auto source = TLQLibrary::describe(device, {{.name = "function"}});
    source->installName = "libfunction";
    const auto image = Callers::libraryTwo().build();
    const auto made = platform::make<ZarnFenworFamilyDynamicLibrary>();
    Ref<TLQError> error;
    ASSERT_TRUE(made->initWithLibrary(source.get(), image, device.get(), &error));
    ASSERT_TRUE(made->serializeToURL(path, &error));

    const auto read = platform::make<ZarnFenworFamilyDynamicLibrary>();
    ASSERT_TRUE(read->initWithURL(path, device.get(), 0, &error));
    EXPECT_EQ(read->impl().name(), "libfunction");
    EXPECT_NE(read->binaryUniqueId(), made->binaryUniqueId());
    EXPECT_NE(read->impl().linkInfo().addressForSymbol("two", 0), ~0ull);

    DynamicLibraryFilter filter;
    filter.add(read->impl().linkInfo());
    // The filter was given the library that was read, so the one it was made from is dropped,
    // although both have the same content.
    EXPECT_EQ(filter.newFilteredLinkedDynamicLibraries({made, read}),
              std::vector<Ref<_TLQDynamicLibrary>>{read});

    const auto size = std::filesystem::file_size(path);
    // The sizes go down, since resize_file fills up with zeros when the new size is larger. They
    // cut off the last byte, then nearly everything, then the whole file.
    for (const auto cut : {size - 1, std::uintmax_t{20}, std::uintmax_t{4}, std::uintmax_t{0}}) {
        std::filesystem::resize_file(path, cut);
        // Cleared in each round, so that an error left over from the round before cannot satisfy
        // the check.
        error = nullptr;
        const auto damaged = platform::make<ZarnFenworFamilyDynamicLibrary>();
        EXPECT_FALSE(damaged->initWithURL(path, device.get(), 0, &error)) << cut;
        EXPECT_TRUE(error) << cut;
    }
    std::filesystem::remove(path);
    error = nullptr;
    const auto without = platform::make<ZarnFenworFamilyDynamicLibrary>();
    EXPECT_FALSE(without->initWithBinaryData(nullptr, "nothing", device.get(), &error));
    EXPECT_TRUE(error);
}

// Four threads link 50 pipelines each against one library, with kernels and states of their own.
// The library and the device, with its heaps and its slot table, are what they share.
TEST(LinkingThreads, PipelinesLinkOneLibraryAtATime) {
    const auto device = newDevice();
    auto image = emptyImage();
    image.symbol("function", 64);
    // The library refers to its own code, so its text holds an address, but none of a pipeline's.
    // Type 6 adds to what is there, and applying it twice would show as twice the address.
    image.relocate({.address = 2, .type = 6, .target = ReplyImage::codeSection});
    const auto library = DynamicLibrary::make(*device->impl(), image.build(), "library");
    auto kernelImage = emptyImage();
    kernelImage.relocate({.address = 2, .type = 8, .target = "function"});

    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 50; ++round) {
                const Program kernel(*device, kernelImage);
                const auto code = library->allocateCodeHeap();
                const std::vector modules{kernel.module, code->moduleInfo()};
                RuntimeState state;
                EXPECT_TRUE(load(*device->impl(), modules, state));
                const auto text = modules[1].sections[SectionGroup::text];
                EXPECT_EQ(at<std::uint32_t>(text, 2), text.gpuAddress);
                // Index times 4 gives the byte offset, and the 8 bytes there are the address of
                // the function, 64 bytes into the library.
                const auto slot = 4 * at<std::uint32_t>(kernel.code(), 2);
                EXPECT_EQ(at<std::uint64_t>(state.got->view(), slot), text.gpuAddress + 64);
            }
        });
    }
    // The threads use the locals above by reference, so they have to end before this function
    // does.
    for (auto& thread : threads) thread.join();
}

}  // namespace
}  // namespace Zarn::DynamicLoader
