/*
 * Turns a program's binding lists into bit masks of the argument slots that it reads, writes or is
 * told about. The constructor walks textures, samplers, buffers and values, filling `bound` and
 * `valued`, adds what the program reaches by number, and last folds both masks into `used`.
 * Argument buffers that only lead to a resource go straight into `used`. Linked functions come in
 * later through `addGlobals`, which therefore updates `used` itself.
 */
#include "driver/programs/argument_uses.h"

#include <algorithm>
#include <iterator>

namespace Zarn {
namespace {

enum class ValueClass : std::uint8_t { none, texture, sampler, buffer, countedBuffer };

/// Values that tell something about a bound resource, and those that are a group of the driver's
/// own arguments, by kind.
struct ValueKind {
    std::uint8_t kind;
    ValueClass resource;
    std::uint8_t group;
};
// Group 0 is taken, by kind 27, so the mark for no group has to be a number that no group has.
constexpr std::uint8_t noGroup = 0xFF, kindTextureName = 93;
// A row has either a resource or a group, not both. Kinds may share a group: 60 and 61 both set
// flag 5.
constexpr ValueKind valueKinds[] = {
    {11, ValueClass::texture, noGroup},
    {12, ValueClass::texture, noGroup},
    {13, ValueClass::texture, noGroup},
    {16, ValueClass::texture, noGroup},
    {17, ValueClass::texture, noGroup},
    {24, ValueClass::none, 2},
    {25, ValueClass::none, 3},
    {27, ValueClass::none, 0},
    {28, ValueClass::none, 1},
    {59, ValueClass::none, 4},
    {60, ValueClass::none, 5},
    {61, ValueClass::none, 5},
    {62, ValueClass::texture, noGroup},
    {75, ValueClass::none, 6},
    {84, ValueClass::none, 7},
    {85, ValueClass::none, 7},
    {kindTextureName, ValueClass::texture, noGroup},
    {97, ValueClass::texture, noGroup},
    {98, ValueClass::sampler, noGroup},
    {108, ValueClass::none, 8},
    {109, ValueClass::buffer, noGroup},
    {110, ValueClass::buffer, noGroup},
    {111, ValueClass::none, 9},
    {112, ValueClass::none, 10},
    {113, ValueClass::sampler, noGroup},
    {118, ValueClass::none, 11},
    {119, ValueClass::none, 12},
    {120, ValueClass::none, 13},
    {139, ValueClass::countedBuffer, noGroup},
};

/// None for kinds that tell of no resource and belong to no group.
const ValueKind* find(std::uint32_t kind) {
    const auto* const found =
        std::ranges::find_if(valueKinds, [=](const auto& each) { return each.kind == kind; });
    return found == std::end(valueKinds) ? nullptr : found;
}

}  // namespace

bool describesBuffer(std::uint32_t valueKind) {
    const auto* const kind = find(valueKind);
    return kind &&
           (kind->resource == ValueClass::buffer || kind->resource == ValueClass::countedBuffer);
}

ArgumentUses::ArgumentUses(const ArgumentTableLayout& layout, const ProgramTables& tables,
                           const ProgramBindingsAndDMAList& bindings,
                           const ProgramBindingRemap& remap) {
    addTextures(layout, bindings);
    addSamplers(layout, bindings);
    addBuffers(layout, bindings);
    for (const auto& value : bindings.values) {
        addValue(value);
        if (value.kind == kindTextureName && value.isBound()) addNamedTextures(tables);
    }
    // What the program reaches by a number of its own choice.
    bound.textures |= remap.globalTextures;
    texturesWritten |= remap.writtenTextures;
    bound.samplers |= SlotMask{{remap.globalSamplers, 0}};
    // Has to come after everything that fills `bound` and `valued`: the masks are copied and do
    // not follow later additions.
    used |= bound;
    used |= valued;
}

void ArgumentUses::addTextures(const ArgumentTableLayout& layout,
                               const ProgramBindingsAndDMAList& bindings) {
    for (const auto& texture : bindings.textures) {
        // What is recorded is the buffer that leads to the texture, along with those that the
        // layout names for indirect textures.
        if (texture.isInArgumentBuffer()) {
            used.buffers.add(texture.buffer);
            used.buffers.words[0] |= layout.indirectTextureBufferBits;
        }
        if (!texture.isBound()) continue;
        bound.textures.add(texture.slot);
        if (texture.isWritten) texturesWritten.add(texture.slot);
    }
}

void ArgumentUses::addSamplers(const ArgumentTableLayout& layout,
                               const ProgramBindingsAndDMAList& bindings) {
    for (const auto& sampler : bindings.samplers) {
        if (sampler.isInArgumentBuffer()) {
            used.buffers.add(sampler.buffer);
            used.buffers.words[0] |= layout.indirectSamplerBufferBits;
        }
        if (sampler.isBound()) bound.samplers.add(sampler.slot);
    }
}

void ArgumentUses::addBuffers(const ArgumentTableLayout& layout,
                              const ProgramBindingsAndDMAList& bindings) {
    for (const auto& buffer : bindings.buffers) {
        if (buffer.isInArgumentBuffer()) used.buffers.add(buffer.buffer);
        // Slots that the layout marks as unrecorded enter neither `bound` nor `buffersWritten`;
        // with bit 3 set, slot 3 is skipped. The test against 64 comes first because a 64-bit mask
        // must not be shifted by 64 or more, so higher slots are recorded.
        if (!buffer.isBound() ||
            (buffer.slot < 64 && layout.unrecordedBufferSlots >> buffer.slot & 1)) {
            continue;
        }
        bound.buffers.add(buffer.slot);
        if (buffer.isWritten) buffersWritten.add(buffer.slot);
    }
    for (const auto& load : bindings.loads) {
        // A number with its top bit set stands for no buffer: 0xFFFFFFFF reads as -1 and is passed
        // over.
        const bool hasBuffer = std::int32_t(load.table) >= 0;
        if (load.kind == LoadOperation::fromBuffer && hasBuffer) used.buffers.add(load.table);
    }
}

void ArgumentUses::addValue(const ProgramBinding& value) {
    const auto* const kind = find(value.kind);
    if (!kind) return;
    if (kind->group != noGroup) valued.flags.add(kind->group);
    switch (kind->resource) {
        case ValueClass::texture:
            if (value.isInArgumentBuffer()) used.buffers.add(value.buffer);
            if (value.isBound()) valued.textures.add(value.slot);
            break;
        case ValueClass::sampler:
            if (value.isInArgumentBuffer()) used.buffers.add(value.buffer);
            if (value.isBound()) valued.samplers.add(value.slot);
            break;
        case ValueClass::buffer:
            valued.buffers.add(value.slot);
            break;
        case ValueClass::countedBuffer:
            // Counts as if the program had got the address, so it shows in `bound` and not in
            // `valued`.
            bound.buffers.add(value.slot);
            break;
        case ValueClass::none:
            break;
    }
}

/// A program that knows textures by name may write any of those that it can name.
void ArgumentUses::addNamedTextures(const ProgramTables& tables) {
    using L = LoadField;
    // Without texture writes nothing is added, not even to `used`.
    if (!MemoryWrites::of(tables.program).textures) return;
    // The 128 bits come in three pieces: 32 low, 32 middle and 64 high. Widening before the shift
    // keeps the middle ones, whose lowest bit names texture 32.
    const auto middle = std::uint64_t(tables.load.u32(L::reachableTexturesMiddle)) << 32;
    const SlotMask named{{middle | tables.load.u32(L::reachableTextures),
                          tables.load.u64(L::reachableTexturesHigh)}};
    used.textures |= named;
    texturesWritten |= named;
}

void ArgumentUses::addGlobals(const GlobalMasks& masks, const MemoryWrites& writes) {
    const ArgumentMask globals{
        {{masks.buffers, 0}}, {{masks.textures, masks.texturesHigh}}, {{masks.samplers, 0}}};
    bound |= globals;
    used |= globals;
    // One write of any sort marks all global buffers as written, but textures only if textures are
    // written.
    if (writes.any) buffersWritten |= globals.buffers;
    if (writes.textures) texturesWritten |= globals.textures;
}

}  // namespace Zarn
