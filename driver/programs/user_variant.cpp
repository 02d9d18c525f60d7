/*
 * Turns a compiled image, or an existing variant, into a variant of an application's program and
 * adapts it to the code linked with it. `ProgramParts` reads everything first and must test true
 * before a variant is constructed from it; the constructor then applies the program's internal
 * relocations. For linking, `runtimeState` tells the loader what the program needs alone,
 * `isLinkedFor` tells whether the loader's result would change this variant, and `require` takes
 * that result over. Copies share one `ProgramOrigin`.
 */
#include "driver/programs/user_variant.h"

#include <algorithm>
#include <bit>

#include "driver/device/device.h"
#include "driver/programs/state_tokens.h"

namespace Zarn {
namespace {

/// Empty when the image is none of the compiler's.
CorvicDeserializedReply replyOf(const Ref<platform::Data>& image) {
    // A reply that fails to deserialize is replaced by an empty one, so nothing half read gets
    // out.
    CorvicDeserializedReply reply;
    if (!image || !reply.deserialize(image->span())) reply = {};
    return reply;
}

}  // namespace

// Members are initialized in the order of their declaration, and each step uses earlier ones:
// `image` is the member, already filled from `data`, `program` reads `reply`, and `originOf` needs
// all of them.
ProgramParts::ProgramParts(Device& owner, Ref<platform::Data> data,
                           const ProgramRequest& programRequest, const ProgramStage& programStage,
                           const UserProgramVariant* original, bool auxiliary)
    : device(owner),
      request(programRequest),
      stage(programStage),
      image(std::move(data)),
      reply(original ? original->reply() : replyOf(image)),
      program(CompiledProgram::read(reply, stage, {request.customBorderColors, &request.layouts},
                                    auxiliary)),
      arguments(program ? ProgramArguments::make(stage, *program) : std::nullopt),
      origin(originOf(original)) {}

// A copy takes over the origin of its original. Null, when there is no program or its link
// information cannot be read, makes the parts test false.
std::shared_ptr<const ProgramOrigin> ProgramParts::originOf(
    const UserProgramVariant* original) const {
    if (original) return original->_origin;
    if (!program) return nullptr;
    auto made =
        std::make_shared<ProgramOrigin>(reply, device.shaderDebugInfoCaching ? image : nullptr);
    const auto name = program->tables.load.string(LoadField::functionName);
    if (!made->linkInfo.initialize(reply, device, std::string(name), false)) return nullptr;
    return made;
}

// ---- Variants

namespace {

// Wider than writing: declared buffers and spilled registers count too, even if the program stores
// nothing.
bool usesMemory(const MetadataTable& program) {
    using P = ProgramField;
    return MemoryWrites::of(program).any || !program.vector<MetadataTable>(P::buffers).empty() ||
           program.u32(P::spillBytes) != 0 || program.u32(P::invariantSpillBytes) != 0 ||
           program.flag(P::usesMemory);
}

}  // namespace

// Dereferences the program and moves the arguments out, so the parts must have tested true and
// serve for one variant only.
UserProgramVariant::UserProgramVariant(ProgramParts& parts)
    : ProgramVariant(parts.device, parts.stage.layout, *parts.program, parts.request.label,
                     parts.request.forIndirectCommandBuffers),
      arguments(*std::move(parts.arguments)),
      runsFromIndirectCommandBuffers(parts.request.forIndirectCommandBuffers),
      canRunFromIndirectCommandBuffers(ProgramBindingRemap::isShaderExecuteIndirectCompatible(
          parts.program->tables, parts.program->bindings,
          parts.stage.type == ProgramType::compute)),
      writesMemory(MemoryWrites::of(parts.program->tables.program).any),
      usesMemory(Zarn::usesMemory(parts.program->tables.program)),
      threadDataBytes(parts.program->tables.program.u32(ProgramField::threadDataBytes)),
      _origin(parts.origin),
      _buffersOfTextureStores(
          isComputeLike(parts.stage.type) ? parts.program->bindings.linkedBuffers : SlotMask()),
      _customBorderColors(parts.request.customBorderColors),
      _allowsLargeStack(parts.program->tables.load.flag(LoadField::largeStack)),
      _samplerEnd(parts.program->remap.samplerExtent),
      _memoryPerThread(parts.program->tables.program.u32(ProgramField::threadMemoryBytes)),
      _memoryPerSIMDGroup(parts.program->tables.program.u32(ProgramField::simdGroupMemoryBytes)) {
    auto sections = moduleInfo().sections;
    // Only constants of the mesh function hold addresses, not those of the program behind it.
    if (parts.program->tables.isAuxiliary) sections[SectionGroup::data].cpuAddress = nullptr;
    // Done for each copy too: the link information is shared, but the addresses differ from copy
    // to copy.
    linkInfo().applyInternalRelocations(sections);
    visibleFunctions.populate(parts.program->tables.load, code.text.gpuAddress());
    // Texture stores count as provided for only if the buffers that they need are all in use
    // already. If they need slots 3 and 4 and the program uses just 3, slot 4 remains and this is
    // false. Outside compute the mask is empty, so the writes alone decide.
    _callsTextureStores = MemoryWrites::of(parts.program->tables.program).textures &&
                          !(_buffersOfTextureStores & ~arguments.used.buffers).any();
    // Being asked for is not enough: without compatible bindings the variant is still made, but
    // gets no such state-load program.
    if (runsFromIndirectCommandBuffers && canRunFromIndirectCommandBuffers) {
        const auto& [reply, tables, bindings, remap, uses] = *parts.program;
        loadState.setupExecuteIndirectESL(
            *parts.program,
            remap.executeIndirect(bindings, parts.stage.type,
                                  executeIndirectValues(bindings, parts.stage)),
            code.text.view());
    }
}

Ref<platform::Data> UserProgramVariant::binary() const {
    // With no image kept, `shownCode` gets null in place of a reply.
    const auto& image = _origin->image;
    const auto reply = replyOf(image);
    return shownCode(code.text, image ? &reply : nullptr);
}

std::vector<std::uint64_t> UserProgramVariant::constantSamplers() const {
    std::vector<std::uint64_t> samplers;
    const auto load = reply().metadata(SectionGroup::loadMetadata).table(0);
    for (const auto mask : load.vector<std::uint64_t>(LoadField::samplerMasks)) {
        samplers.push_back(mask);
    }
    return samplers;
}

// ---- Linking

DynamicLoader::ModuleInfo UserProgramVariant::moduleInfo() const {
    // Holds views of this variant's memory and a pointer to the shared link information, so it
    // must not outlive the variant.
    DynamicLoader::ModuleInfo module{&linkInfo(), {}};
    module.sections[SectionGroup::text] = code.text.view();
    module.sections[SectionGroup::textConst] = code.textConst.view();
    module.sections[SectionGroup::textCString] = code.textCString.view();
    module.sections[SectionGroup::data] = loadState.uniforms.data();
    module.sections[SectionGroup::dataCommon] = code.dataCommon.view();
    return module;
}

DynamicLoader::RuntimeState UserProgramVariant::runtimeState(
    std::uint32_t maxCallStackDepth) const {
    // The program's own needs, not those already raised by `require`, since the loader adds the
    // needs of callees itself.
    const auto& needs = loadState.ownNeeds();
    DynamicLoader::RuntimeState state;
    state.maxTemporaryRegisterCount = needs.temporaries;
    state.maxCallStackDepth = maxCallStackDepth;
    state.baseSpillBufferBytes = needs.spillBytes;
    state.baseIPRBufferBytes = needs.interfaceRegisters;
    state.maxLMSpillSize = _memoryPerThread;
    state.maxSGPRLMSize = _memoryPerSIMDGroup;
    state.hasSideEffects = linkInfo().needs.hasSideEffects;
    state.readsTGSRs = linkInfo().needs.readsTGSRs;
    state.hasTextureStores = linkInfo().needs.hasTextureStores;
    // Registers below this are the program's own; samplers of linked code follow.
    state.globalBindingTableLayout.samplerStateRegistersCount = _samplerEnd;
    return state;
}

namespace {

GlobalMasks bindingsOf(const DynamicLoader::RuntimeState& linked) {
    const auto& bindings = linked.globalBindingTableLayout.bindings;
    return {bindings.buffers, bindings.textures.words[0], bindings.textures.words[1],
            bindings.samplers, bindings.threadgroupBuffers};
}

// Spilled registers and thread-local data share one figure: 256 and 64 bytes make 320.
ProgramVariantESLState::Needs needsOf(const DynamicLoader::RuntimeState& linked) {
    return {linked.maxTemporaryRegisterCount,
            std::uint32_t(linked.totalSpillBufferBytes + linked.tlsAllocSize),
            std::uint32_t(linked.totalIPRBufferBytes)};
}

}  // namespace

// The first test asks whether adding the linked needs would change those held now. The others
// compare exactly, so a variant that writes memory does not match a result without side effects.
bool UserProgramVariant::isLinkedFor(const DynamicLoader::RuntimeState& linked) const {
    return loadState.needs() == loadState.needsWith(needsOf(linked)) &&
           _linkedBindings == bindingsOf(linked) && writesMemory == linked.hasSideEffects &&
           _callsTextureStores == linked.hasTextureStores;
}

// Bindings and texture stores are replaced, while the memory flags only ever go from false to
// true. `usesMemory` comes last because it reads the updated `writesMemory` and the spill bytes
// after `loadState.require`.
void UserProgramVariant::require(const DynamicLoader::RuntimeState& linked) {
    _linkedBindings = bindingsOf(linked);
    _callsTextureStores = linked.hasTextureStores;
    arguments.bindGlobally(_linkedBindings, {linked.hasSideEffects, _callsTextureStores});
    // Keeps the rule of the constructor: where texture stores are provided for, their buffers are
    // in use.
    if (_callsTextureStores) arguments.used.buffers |= _buffersOfTextureStores;
    writesMemory |= linked.hasSideEffects;
    loadState.require(needsOf(linked));
    usesMemory |= writesMemory || loadState.needs().spillBytes != 0;
}

/// Only for draws and dispatches of encoders. Indirect commands bind no samplers, so their
/// state-load programs have none for linked functions.
std::uint64_t UserProgramVariant::samplerCode(const DynamicLoader::RuntimeState& linked) const {
    std::uint32_t samplers = loadState.encoder.samplerRegisterEnd;
    if (const auto bound = linked.globalBindingTableLayout.bindings.samplers) {
        // Linked samplers are packed behind the program's own, so their number counts, not their
        // highest bit. With `_samplerEnd` 4 and mask 0b101 they take registers 4 and 5, and the
        // end is 6, unless the encoder's own end is higher.
        samplers = std::max(samplers, _samplerEnd + std::uint32_t(std::popcount(bound)));
    }
    return Zarn::samplerCode(samplers, _customBorderColors);
}

}  // namespace Zarn
