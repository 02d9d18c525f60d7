/*
 * Turns a compiled program into one that encoders can use, and keeps a record of it for tools. The
 * constructor copies the sections into heaps, builds the load state on the placed text, then
 * describes the result and enters it in the device's list. Members initialise in the order of
 * their declaration, so `code` must stay before `loadState` and `about`, which read `code.text`.
 * The list holds addresses of records inside living variants, so the destructor has to take them
 * out.
 */
#include "driver/programs/program_variant.h"

#include <cstdio>
#include <cstring>

#include "driver/common/signpost.h"
#include "driver/device/device.h"

namespace Zarn {
namespace {

// Takes a new number from the device on each call, so a variant calls it just once; `identifier`
// by contrast comes from the compiler.
FunctionCompiledEventInfo describe(Device& device, const MetadataTable& load, std::string label,
                                   const HeapBuffer& code) {
    using L = LoadField;
    // Filled by position: the first four are all strings, so a changed order of the fields would
    // still compile and mix them up.
    return {std::string(load.string(L::functionName)),
            std::move(label),
            std::string(load.string(L::typeName)),
            std::string(load.string(L::requestHash)),
            load.u32(L::programIdentifier),
            device.nextProgramIdentifier++,
            code.gpuAddress(),
            code.size(),
            load.flag(L::announce)};
}

}  // namespace

// ---- Code

HeapBuffer placeSection(Heap& heap, const CorvicDeserializedReply::Section& section) {
    if (section.size == 0) return {};
    HeapBuffer buffer(heap, section.size);
    // The image may hold fewer bytes than the section has: with a size of 64 and 40 bytes, 40 are
    // copied and 24 cleared. `bytes` must not be longer than `size`, or the subtraction wraps.
    auto* const rest = std::ranges::copy(section.bytes, buffer.cpuAddress()).out;
    std::memset(rest, 0, section.size - section.bytes.size());
    return buffer;
}

Ref<platform::Data> shownCode(const HeapBuffer& code, const CorvicDeserializedReply* image) {
    if (!image) return platform::Data::copy(code.cpuAddress(), code.size());
    const auto bytes = image->image();
    std::vector<std::uint8_t> shown(bytes.begin(), bytes.end());
    // Section bytes refer to the image itself, so the difference of the pointers is the offset of
    // the text, and it holds in the copy too.
    const auto* const place = image->section(SectionGroup::text).bytes.data();
    std::memcpy(shown.data() + (place - bytes.data()), code.cpuAddress(), code.size());
    return platform::Data::copy(shown.data(), shown.size());
}

ProgramCode::ProgramCode(const CorvicDeserializedReply& reply, Heap& codeHeap, Heap& dataHeap)
    : text(placeSection(codeHeap, reply.section(SectionGroup::text))),
      textConst(placeSection(dataHeap, reply.section(SectionGroup::textConst))),
      textCString(placeSection(dataHeap, reply.section(SectionGroup::textCString))),
      dataCommon(placeSection(dataHeap, reply.section(SectionGroup::dataCommon))) {}

std::uint32_t ProgramCode::bytes() const {
    std::uint64_t bytes = 0;
    each([&](const HeapBuffer& section) { bytes += section.size(); });
    return std::uint32_t(bytes);
}

// ---- Variants

ProgramVariant::ProgramVariant(Device& owner, const ArgumentTableLayout& layout,
                               const CompiledProgram& program, std::string label,
                               bool executeIndirect)
    : device(owner),
      code(program.reply, executeIndirect ? owner.heaps->indirectCode : owner.heaps->code,
           executeIndirect ? owner.heaps->indirectGeneric : owner.heaps->generic),
      loadState(owner, layout, program, code.text.view(), executeIndirect),
      entryOffset(program.tables.entryOffset),
      uniformRegisters(program.tables.program.u32(ProgramField::uniformRegisters)),
      temporaryRegisters(program.tables.program.u32(ProgramField::temporaries)),
      about(describe(owner, program.tables.load, std::move(label), code.text)),
      statistics(program.reply, program.tables.program) {
    // Variants kept back here do not enter the list; the destructor copes, as erasing an absent
    // address does nothing.
    if (!about.isPublic && !device.host.internalInstall) return;
    if (signpostsEnabled(SignpostCategory::ShaderTimeline)) {
        SignpostEvent(SignpostCategory::ShaderTimeline, "FunctionCompiled", 8)
            .field("Name", about.name)
            .field("Label", about.label)
            .field("Type", about.typeName)
            .field("ID", about.identifier)
            .field("UniqueID", about.uniqueIdentifier)
            .field("RequestHash", about.requestHash)
            .field("Addr", about.address)
            .field("Size", about.size)
            .emit();
    }
    // Entered even while nobody listens, so that `replay` can tell of it later.
    device.compiledVariants->registerVariantEventInfo(about);
}

ProgramVariant::~ProgramVariant() { device.compiledVariants->unregisterVariantEventInfo(about); }

std::uint32_t ProgramVariant::allocatedBytes() const {
    const auto& indirect = loadState.executeIndirect;
    return code.bytes() + std::uint32_t(loadState.uniforms.memory().size() +
                                        (indirect ? indirect->memory().size() : 0));
}

// `spillRegisters` is virtual: a derived variant can give another count than `temporaryRegisters`,
// which leaves out linked functions.
SpillParamsCommon ProgramVariant::spill() const {
    const auto& needs = loadState.needs();
    return {needs.spillBytes, needs.invariantSpillBytes, spillRegisters()};
}

void ProgramVariant::enumResources(const std::function<void(GantrelTellanResource&)>& visit) const {
    code.each([&](const HeapBuffer& section) { visit(*section.resource()); });
    if (const auto& constants = loadState.uniforms.memory()) visit(*constants.resource());
    if (const auto& indirect = loadState.executeIndirect) visit(*indirect->memory().resource());
}

// ---- The list of all

void CompiledVariants::registerVariantEventInfo(const FunctionCompiledEventInfo& variant) {
    // Counts 80 bytes for each entry against a limit of 1048575: 13107 entries make 1048560 and
    // let one more in; 13108 make 1048640, and further ones are refused.
    constexpr std::size_t entryBytes = 80, mostBytes = 0xFFFFF;
    std::lock_guard lock(_lock);
    if (_variants.size() * entryBytes > mostBytes) {
        static std::once_flag once;
        std::call_once(
            once, [] { std::fputs("Zarn: exceeded compiled variants footprint limit\n", stderr); });
        return;
    }
    _variants.insert(&variant);
}

void CompiledVariants::unregisterVariantEventInfo(const FunctionCompiledEventInfo& variant) {
    std::lock_guard lock(_lock);
    _variants.erase(&variant);
}

void CompiledVariants::replay(bool internalInstall) {
    // Held throughout, so a variant destroyed meanwhile waits in its destructor until its record
    // has been read.
    std::lock_guard lock(_lock);
    for (const auto* info : _variants) {
        if (!info->isPublic && !internalInstall) continue;
        if (!signpostsEnabled(SignpostCategory::ShaderTimeline)) continue;
        SignpostEvent(SignpostCategory::ShaderTimeline, "FunctionCompiled", 11)
            .field("Name", info->name)
            .field("Label", info->label)
            .field("Type", info->typeName)
            .field("RequestHash", info->requestHash)
            .field("ID", info->identifier)
            .field("UniqueID", info->uniqueIdentifier)
            .field("Addr", info->address)
            .field("Size", info->size)
            .emit();
    }
}

}  // namespace Zarn
