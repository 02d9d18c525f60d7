/*
 * Turns the read and written masks that a program has for each target into the single unit mask
 * and the pass type of the hardware words. zarnsGetShaderPassInfo packs the units of the targets
 * one after another, merging neighbours until they fit, and getShaderPassInfo puts the units of an
 * image block layout below them. FragmentPassRules keeps what does not depend on the targets; its
 * derive methods join that with a mask. calculateBackgroundObjectBits uses the same packing for
 * programs that fill whole targets.
 */
#include "driver/programs/shader_pass_information.h"

#include <algorithm>

#include "driver/programs/compiled_program.h"
#include "driver/programs/program_metadata.h"
#include "driver/programs/render_metadata.h"

namespace Zarn {
namespace {

constexpr auto mostUnits = CorvicDrawBuffer::mostUnits;

// `count` has to stay below 32, as a shift by the full width is undefined; lowBits(3) is 0b111.
constexpr std::uint32_t lowBits(std::uint32_t count) { return (1u << count) - 1; }

/// One way to save bits: in targets of enough units, some neighbours share one.
struct Merging {
    std::uint32_t leastUnits, first, last;

    std::uint32_t lastOf(std::uint32_t units) const { return std::min(last, units - 1); }
    bool appliesTo(std::uint32_t units) const { return units >= leastUnits; }
    // `lastOf` ends the group early in small targets: with {2, 0, 2}, targets of 2 and 3 units
    // shrink to 1 and one of 4 units to 2.
    std::uint32_t unitsAfter(std::uint32_t units) const {
        return appliesTo(units) ? units - (lastOf(units) - first) : units;
    }
    std::uint32_t group(std::uint32_t units) const {
        return lowBits(lastOf(units) + 1) & ~lowBits(first);
    }
    // The shared bit is set if any bit of the group is, and the bits above the group move down to
    // follow it. With {4, 1, 2} and 4 units the group is 0b0110, and 0b1010 becomes 0b110.
    std::uint32_t merge(std::uint32_t bits, std::uint32_t units) const {
        if (!appliesTo(units)) return bits;
        const std::uint32_t shared = (bits & group(units)) != 0;
        return (bits & lowBits(first)) | shared << first |
               bits >> (lastOf(units) + 1) << (first + 1);
    }
    // True when only some units behind a shared bit are touched: for the group 0b0110, 0b0010 is
    // cut and 0b0110 is not. The merged mask then claims more than the program writes, which is
    // why the caller asks for a second pass.
    bool cuts(std::uint32_t bits, std::uint32_t units) const {
        const auto inside = bits & group(units);
        return appliesTo(units) && inside != 0 && inside != group(units);
    }
};
/// From the mildest to one that always suffices.
constexpr Merging mergings[] = {{mostUnits + 1, 0, 0}, {4, 1, 2}, {3, 1, 2}, {2, 0, 2}, {1, 0, 3}};

// The result 0 makes callers skip the target. The upper limit keeps a target from reaching into
// the mask bits of the next one.
std::uint32_t unitsOf(const _CorvicDrawBufferState& state, unsigned target) {
    if (!state.isEnabled(target) || state.isRtFormatUnknown(target)) return 0;
    const auto units = state.targets[target].get<CorvicDrawBuffer::Components>();
    return std::uint32_t(std::min<std::uint64_t>(units, mostUnits));
}

std::uint32_t bitsOf(std::uint64_t masks, unsigned target, std::uint32_t units) {
    return std::uint32_t(masks >> mostUnits * target) & lowBits(units);
}

}  // namespace

ShaderPassInfo zarnsGetShaderPassInfo(std::uint32_t limit, const _CorvicDrawBufferState& state,
                                      std::uint64_t read, std::uint64_t written) {
    const auto* merging = std::begin(mergings);
    // Takes the first merging whose total fits; the last entry is used untested, as there is
    // nothing stronger. Four targets of 4 units under a limit of 9 come to 16, 12, 12 and then 8
    // units, so {2, 0, 2} is chosen.
    for (; merging != std::end(mergings) - 1; ++merging) {
        std::uint32_t total = 0;
        for (unsigned target = 0; target < state.targets.size(); ++target) {
            if (const auto units = unitsOf(state, target)) total += merging->unitsAfter(units);
        }
        if (total <= limit) break;
    }

    ShaderPassInfo info;
    std::uint32_t readMask = 0, place = 0;
    for (unsigned target = 0; target < state.targets.size(); ++target) {
        const auto units = unitsOf(state, target);
        if (units == 0) continue;
        const auto bits = bitsOf(written, target, units);
        info.needsSecondPass |= merging->cuts(bits, units);
        info.mask |= merging->merge(bits, units) << place;
        readMask |= merging->merge(bitsOf(read, target, units), units) << place;
        // Counts units after merging, so both masks stay aligned and skipped targets leave no gap.
        place += merging->unitsAfter(units);
    }
    // Compared after merging, so reading one unit and writing its neighbour counts too when both
    // share a bit.
    info.needsSecondPass |= (readMask & info.mask) != 0;
    // The rest of the mask continues the last unit.
    if (place != 0 && info.mask >> (place - 1) & 1) info.mask |= lowBits(limit) & ~lowBits(place);
    return info;
}

// ---- Programs with a layout of the image block

namespace {

/// The units of such a layout are fixed by masks over all that a program can read and write.
void getShaderPassInfoExplicitLIB(const MetadataTable& layout, const MetadataTable& fragment,
                                  ShaderPassInfo& info) {
    using F = FragmentField;
    if (!fragment.has(F::readMasks)) return;
    const auto low = layout.vector<std::uint64_t>(0), high = layout.vector<std::uint64_t>(1);
    // The shortest of the two halves and the bits set aside for the layout bounds the loop, so no
    // unit reaches the bits of the targets.
    const auto units = std::min({low.size(), high.size(), std::size_t(imageBlockBits)});
    const auto touches = [&](unsigned field, unsigned highField, std::size_t unit) {
        return (fragment.u64(field) & low[unit]) != 0 ||
               (fragment.u64(highField) & high[unit]) != 0;
    };
    std::uint32_t read = 0, written = 0;
    bool isPartial = false;
    for (std::size_t unit = 0; unit < units; ++unit) {
        read |= std::uint32_t(touches(F::readMasks, F::readMasksHigh, unit)) << unit;
        if (!touches(F::writtenMasks, F::writtenMasksHigh, unit)) continue;
        written |= 1u << unit;
        // A written unit is partial if either half of it has bits that the program does not write.
        isPartial |= (low[unit] & ~fragment.u64(F::writtenMasks)) != 0 ||
                     (high[unit] & ~fragment.u64(F::writtenMasksHigh)) != 0;
    }
    // Goes into the low bits, which the shift in getShaderPassInfo has left free.
    info.mask |= written;
    info.needsSecondPass |= isPartial || (read & written) != 0;
}

}  // namespace

ShaderPassInfo getShaderPassInfo(const ProgramTables& tables, const _CorvicDrawBufferState& state,
                                 std::uint32_t reservedBits) {
    if (state.anyFunction(&_CorvicDrawBufferState::isRtFormatUnknown)) return {};
    using M = TargetMaskField;
    const auto masks = tables.loadRoot.table(RenderTable::targetMasks);
    auto info = zarnsGetShaderPassInfo(passMaskBits - reservedBits, state, masks.u64(M::read),
                                       masks.u64(M::written));
    // The limit was lowered by the same amount, so nothing leaves the mask: with 8 bits reserved,
    // the 9 others move to bits 8 to 16.
    info.mask <<= reservedBits;
    const auto layout = tables.architectureRoot.table(RenderTable::fragmentArchitecture)
                            .table(FragmentArchitectureField::imageBlockLayout);
    if (layout) {
        getShaderPassInfoExplicitLIB(layout, tables.root.table(RenderTable::fragment), info);
    }
    return info;
}

// ---- Passes

FragmentPassRules FragmentPassRules::read(const CompiledProgram& program) {
    using A = FragmentArchitectureField;
    // Matches no mode, so a program without these tables counts as neither opaque nor discarding,
    // and passType gives 0.
    constexpr std::int8_t unknown = -1;
    const auto& tables = program.tables;
    const auto architecture = tables.architectureRoot.table(RenderTable::fragmentArchitecture);
    const auto masks = tables.loadRoot.table(RenderTable::targetMasks);
    const auto fragment = tables.root.table(RenderTable::fragment);
    return {
        .reservedBits = architecture.has(A::imageBlockLayout) ? imageBlockBits : 0,
        .mode = masks && fragment ? fragment.get<std::int8_t>(FragmentField::passMode) : unknown,
        .readsTargets =
            tables.loadRoot.table(RenderTable::fragmentLink).flag(FragmentLinkField::readsTargets),
        .selectsSampleMask = architecture.flag(A::selectsSampleMask),
        .isOpaqueInTwoPasses = program.reply.metadata(SectionGroup::metadata2).has(0),
        .keepsTrianglesApart = masks.flag(TargetMaskField::keepsTrianglesApart),
    };
}

// Opaque programs get 0 or 1 and those that may discard 2 or 3, the odd one meaning a second pass.
// Reading targets raises the type only for the latter; an opaque program needs `needsSecondPass`
// for it.
std::uint32_t FragmentPassRules::passType(bool needsSecondPass) const {
    if (mayDiscard()) return 2 + (readsTargets || needsSecondPass);
    return mode == 0 && needsSecondPass;
}

FragmentPassRules::Words FragmentPassRules::derive(const ShaderPassInfo& info,
                                                   bool keepsSecondPassApart) const {
    const auto type = passType(info.needsSecondPass);
    // Type 2 keeps triangles from merging in any case, type 3 only if the caller asks for it, and
    // the program's own flag does so for every type.
    return {RasterControl{}
                .set<RasterControl::PassType>(type)
                .set<RasterControl::TriangleMergeDisable>(
                    type == 2 || (type == 3 && keepsSecondPassApart) || keepsTrianglesApart)
                .set<RasterControl::SampleMaskSelect>(selectsSampleMask)
                .set<RasterControl::TwoPassOpaque>(isOpaqueInTwoPasses),
            TagFlush{}.set<TagFlush::Data>(info.mask)};
}

// Leaves targets of open format out of the mask, where getShaderPassInfo would return an empty
// one.
FragmentPassRules::Words FragmentPassRules::derive(const _CorvicDrawBufferState& state,
                                                   std::uint64_t read, std::uint64_t written,
                                                   bool keepsSecondPassApart) const {
    auto info = zarnsGetShaderPassInfo(passMaskBits - reservedBits, state, read, written);
    info.mask <<= reservedBits;
    return derive(info, keepsSecondPassApart);
}

// ---- Programs that begin a tile

std::uint32_t calculateBackgroundObjectBits(PassControlMaskType type,
                                            const _CorvicDrawBufferState& state,
                                            std::uint32_t filled) {
    if (type == PassControlMaskType::none) return 0;
    const auto reserved = type == PassControlMaskType::besideImageBlock ? imageBlockBits : 0;
    std::uint64_t written = 0;
    for (unsigned target = 0; target < state.targets.size(); ++target) {
        // Marks all four bits of a filled target, so `filled` 0b101 gives 0xF0F; bitsOf later
        // trims them to the units that the format has. As whole targets are written, no merged
        // group is ever cut.
        if (filled >> target & 1)
            written |= std::uint64_t(lowBits(mostUnits)) << mostUnits * target;
    }
    return zarnsGetShaderPassInfo(passMaskBits - reserved, state, 0, written).mask << reserved;
}

}  // namespace Zarn
