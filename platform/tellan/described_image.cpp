#include "platform/tellan/described_image.h"

#include <algorithm>
#include <array>
#include <bit>

#include "driver/hardware/framebuffer_access.h"
#include "driver/hardware/mesh_draws.h"
#include "driver/hardware/program_fields.h"
#include "platform/gpu/mesh_kernels.h"
#include "platform/tellan/reply_image.h"

namespace platform {

// The fields of metadata tables have numbers only. Registers and slots are words of 32 bits, of
// which an address takes two.
namespace {

using Table = ReplyImage::Table;
using Zarn::LoadField, Zarn::ProgramField;

std::uint32_t count(const auto& list) { return std::uint32_t(list.size()); }

enum BindingKind : std::uint8_t { ordinary = 0, readTexture = 5, writtenTexture = 6 };

/// Binds resources of one kind to consecutive places, `step` apart.
void bindResources(Table& program, unsigned field, BindingKind kind,
                   const std::vector<std::uint32_t>& points, std::uint32_t place,
                   std::uint32_t step, const std::vector<std::uint32_t>& readOnly = {}) {
    program.list(field);
    for (const auto point : points) {
        const bool isWritten = std::find(readOnly.begin(), readOnly.end(), point) == readOnly.end();
        program.append(field).set(0, kind).set(1, point).set(2, place).set(3, isWritten);
        place += step;
    }
}

enum LoadKind : std::uint8_t { loadWords = 0, loadTextures = 1, loadSamplers = 2, loadBuffers = 3 };

/// What is fetched into registers before the code starts.
void load(Table& program, LoadKind kind, std::uint32_t size, std::uint32_t firstRegister = 0) {
    if (size == 0) return;
    program.append(ProgramField::loadOperations)
        .set(0, kind)
        .set(2, size)
        .set(3, firstRegister)
        .set(4, 0u);
}

void describeProgram(const FunctionDescription& function, Table& program) {
    using Field = ProgramField;
    const auto buffers = count(function.buffers), samplers = count(function.samplers);
    const auto read = count(function.textures), textures = read + count(function.writtenTextures);
    std::uint32_t words = 0;
    program.list(Field::values);
    for (const auto& value : function.values) {
        program.append(Field::values).set(0, value.kind).set(1, value.value).set(2, words);
        words += value.words;
    }

    program.set(Field::temporaries, function.registers)
        .set(Field::uniformRegisters, 2 * buffers + words)
        .set(Field::spillBytes, function.spillBytes)
        .set(Field::invariantSpillBytes, function.spillBytes)
        .set(Field::threadMemoryBytes, function.threadBytes)
        .set(Field::simdGroupMemoryBytes, function.simdGroupBytes);
    program.list(Field::loadOperations);
    load(program, loadBuffers, 2 * buffers);
    load(program, loadWords, words, 2 * buffers);
    load(program, loadTextures, textures);
    load(program, loadSamplers, samplers);

    program.set(Field::bufferBytes, 8 * buffers)
        .set(Field::textureBytes, 24 * textures)
        .set(Field::samplerBytes, 8 * samplers)
        .set(Field::valueBytes, 4 * words);
    bindResources(program, Field::buffers, ordinary, function.buffers, 0, 2,
                  function.readOnlyBuffers);
    bindResources(program, Field::textures, readTexture, function.textures, 0, 1,
                  function.textures);
    bindResources(program, Field::textures, writtenTexture, function.writtenTextures, read, 1);
    bindResources(program, Field::samplers, ordinary, function.samplers, 0, 1);
    program.list(Field::constants);
    if (!function.writtenTextures.empty()) program.set(Field::storesTextures, true);
}

std::string hexText(const TLQIdentifier& identifier) {
    constexpr const char* digits = "0123456789abcdef";
    std::string text;
    for (const auto byte : identifier) {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

void describeExtent(const std::array<std::uint32_t, 3>& extent, Table& table) {
    for (unsigned side = 0; side < extent.size(); ++side) table.set(side, extent[side]);
}

/// They have a position, and some functions more behind it: vertices of one are none of another.
void describeVertices(const FunctionDescription& function, Table& loading) {
    constexpr unsigned vertices = 1, numbers = 3;
    constexpr std::uint32_t position = 4;
    loading.table(vertices).set(numbers, position + count(function.buffers));
}

void describeObject(const FunctionDescription& function, std::uint32_t threads, ReplyImage& image) {
    auto& object = image.metadata("__GPU_LD_MD").table(8);
    describeExtent(function.geometry.threads, object.table(0));
    describeExtent(function.geometry.maxChildren, object.table(1));
    object.set(2, function.geometry.payloadBytes).set(4, threads);
}

/// The pass-through program that draws the output of a mesh function, and the limits of the mesh.
/// While the function runs, what it writes lies in threadgroup memory.
void describeMesh(const FunctionDescription& function, std::uint32_t threads, ReplyImage& image) {
    const auto& mesh = function.geometry;
    static const auto& drawing = *new Ref<_TLQFunction>(make<_TLQFunction>(
        FunctionDescription{.name = "draw a mesh",
                            .type = TLQFunctionTypeVertex,
                            .values = {{Zarn::meshDrawValue, 0, 2}, {Zarn::meshStateValue, 0, 2}},
                            .runs = gpu::drawMesh}));
    describeProgram(drawing->description,
                    image.metadata("__GPU_METADATA", "__passthrough").table(0));
    image.symbol("corvic.main.aux.passthrough_vertex", image.addProgram(drawing->standInNumber()));
    auto& table = image.metadata("__GPU_LD_MD").table(9);
    describeExtent(mesh.threads, table.table(0));
    table.set(1, mesh.maxVertices)
        .set(2, mesh.maxPrimitives)
        .set(3, mesh.cornersLessOne)
        .set(4, mesh.vertexWords)
        .set(6, mesh.maxVertices * mesh.vertexWords * 4)
        .set(8, mesh.primitiveWords)
        .set(22, threads)
        .set(28, mesh.maxPrimitives * mesh.primitiveWords * 4);
}

/// What the program writes when it calls a function for that: four floats to target 0.
void describeTargetAccess(Table& link) {
    constexpr unsigned written = 13, writtenFloats = 15, writtenWidths = 17;
    link.set(written, 1u).set(writtenFloats, 1u).set(writtenWidths, 3u);
}

/// What whoever calls the function must have for it.
void describeNeeds(const FunctionDescription& function, ReplyImage& image) {
    auto& metadata = image.symbolMetadata(function.name);
    // Nobody sees calls through pointers, so whoever links the function counts with them.
    const bool isCalledByPointer = function.type == TLQFunctionTypeVisible;
    const bool writesTextures = !function.writtenTextures.empty();
    metadata.table(0)
        .set(ProgramField::temporaries, function.registers)
        .set(ProgramField::spillBytes, function.spillBytes)
        .set(ProgramField::storesTextures, writesTextures)
        .set(ProgramField::countsForBinary, isCalledByPointer)
        .set(ProgramField::threadMemoryBytes, function.threadBytes)
        .set(ProgramField::simdGroupMemoryBytes, function.simdGroupBytes);
    metadata.table(4).set(0, function.registers).set(1, function.spillBytes).set(4, writesTextures);
}

}  // namespace

Ref<Data> describedProgramImage(const _TLQFunction& function, std::uint32_t threadLimit,
                                const std::vector<Ref<_TLQFunction>>& callable,
                                std::uint32_t keyState) {
    const auto& description = function.description;
    const auto threads = description.maxThreads ? description.maxThreads : threadLimit;
    ReplyImage image;
    image.standIn(function.standInNumber(), keyState);
    image.symbol("corvic.main", ReplyImage::entryOffset);

    auto& program = image.metadata("__GPU_METADATA");
    describeProgram(description, program.table(0));
    program.table(2).list(2);
    program.table(3).set(2, (description.threadgroupBytes + 3) / 4);

    auto& loading = image.metadata("__GPU_LD_MD");
    loading.table(0)
        .set(LoadField::entryOffset, std::uint32_t(ReplyImage::entryOffset))
        .set(LoadField::functionName, description.name)
        .set(LoadField::requestHash, hexText(function.bitCodeHash()));
    for (const auto& each : callable) {
        loading.table(0)
            .append(LoadField::visibleFunctions)
            .set(0, each->name())
            .set(1, image.addProgram());
        describeNeeds(each->description, image);
    }
    loading.table(2).set(2, std::uint64_t(description.writesColor ? 0xF : 0));
    if (description.writesColor) describeTargetAccess(loading.table(5));
    loading.table(3).set(4, threads);

    image.metadata("__GPU_ARCH_LD_MD").table(0).set(0, 0u);
    if (description.type == TLQFunctionTypeVertex) describeVertices(description, loading);
    if (description.type == TLQFunctionTypeObject) describeObject(description, threads, image);
    if (description.type == TLQFunctionTypeMesh || description.geometry.runsAsMesh) {
        describeMesh(description, threads, image);
    }
    if (description.more) description.more(image);
    return image.build();
}

Ref<Data> describedLibraryImage(const std::vector<Ref<_TLQFunction>>& functions) {
    constexpr std::uint64_t distance = 64;  // between two functions
    ReplyImage image;
    image.code(
        std::vector<std::uint8_t>(ReplyImage::entryOffset + distance * functions.size() + 1));
    image.metadata("__GPU_METADATA")
        .table(0)
        .set(ProgramField::temporaries, 0u)
        .list(ProgramField::loadOperations);
    image.metadata("__GPU_LD_MD")
        .table(0)
        .set(LoadField::entryOffset, std::uint32_t(ReplyImage::entryOffset));

    auto place = ReplyImage::entryOffset;
    for (const auto& function : functions) {
        const auto& description = function->description;
        image.symbol(description.name, place);
        describeNeeds(description, image);
        place += distance;
    }
    for (const auto& function : functions) {
        if (function->description.more) function->description.more(image);
    }
    return image.build();
}

Ref<Data> framebufferLibraryImage(std::span<const std::uint32_t> key) {
    using Access = Zarn::FramebufferAccessWord;
    constexpr std::size_t recordStart = 2;  // behind the words that begin the key and the record
    std::array<std::uint32_t, sizeof(Zarn::FramebufferFunction) / 4> words;
    if (key.size() < recordStart + words.size()) return nullptr;
    std::copy_n(&key[recordStart], words.size(), words.begin());
    const auto wanted = std::bit_cast<Zarn::FramebufferFunction>(words);
    // Whoever blends has to see what is there.
    const bool reads = wanted.access.get<Access::Reads>();
    const bool sees = reads || wanted.blend.get<Zarn::BlendWord::Enabled>();
    const auto units =
        std::uint8_t((1u << wanted.target.get<Zarn::CorvicDrawBuffer::Components>()) - 1);
    const auto function = make<_TLQFunction>(
        FunctionDescription{.name = wanted.name(),
                            .type = TLQFunctionTypeVisible,
                            .registers = 8,
                            .more = [=](ReplyImage& image) {
                                image.metadata("__GPU_ARCH_LD_MD").table(0).set(0, 0u);
                                image.metadata("__GPU_LD_MD")
                                    .table(11)
                                    .append(1)
                                    .set(0, std::uint8_t(sees ? units : 0))
                                    .set(1, std::uint8_t(reads ? 0 : units));
                            }});
    return describedLibraryImage({function});
}

}  // namespace platform
