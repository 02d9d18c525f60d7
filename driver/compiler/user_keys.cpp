/*
 * Compares the part that the keys of all stages have in common, and writes each stage's state as
 * tagged records for its compiler. The equality operators of the keys call canShare first and then
 * compare their own state. For fragment programs, legalizeStateForTargetOS rewrites the draw
 * buffers that both the comparison and the records read.
 */
#include "driver/compiler/user_keys.h"

#include <algorithm>

namespace Zarn {

// The bytes of descriptorData come last, so they are compared only when the short fields agree.
bool UserProgramKey::canShare(const UserProgramKey& other) const {
    return isCacheable() && other.isCacheable() && pipelineOptions == other.pipelineOptions &&
           compilerOptions == other.compilerOptions &&
           supportsIndirectCommandBuffers == other.supportsIndirectCommandBuffers &&
           descriptorData == other.descriptorData;
}

// ---- What compilers are told

namespace {

// Leaves out the flag of the varyings, although their equality counts it: keys can differ and
// still give the same records here.
void addVaryings(KeyStream& stream, const StageVaryings& varyings) {
    stream.addText(KeyToken::firstVaryings, varyings.first);
    stream.addText(KeyToken::secondVaryings, varyings.second);
}

}  // namespace

void VertexProgramKey::addRecords(KeyStream& stream) const {
    stream.add(KeyToken::vertexState, state);
    addVaryings(stream, fragmentVaryings);
}

// customBorderColors separates keys in the cache but adds no record.
void ObjectProgramKey::addRecords(KeyStream& stream) const {
    stream.add(KeyToken::objectState, state);
}

void MeshProgramKey::addRecords(KeyStream& stream) const {
    stream.add(KeyToken::meshState, state);
    addVaryings(stream, fragmentVaryings);
}

void FragmentProgramKey::addRecords(KeyStream& stream) const {
    stream.add(KeyToken::fragmentState, state);
    stream.add(KeyToken::drawBuffers, drawBuffers);
    addVaryings(stream, vertexVaryings);
}

// The state has the type that fragment programs use and goes under the same token; only `tile` has
// a token of its own.
void TileProgramKey::addRecords(KeyStream& stream) const {
    stream.add(KeyToken::fragmentState, state);
    stream.add(KeyToken::drawBuffers, drawBuffers);
    stream.add(KeyToken::tileState, tile);
}

void ComputeProgramKey::addRecords(KeyStream& stream) const {
    stream.add(KeyToken::computeState, state);
}

// A single open target, in its write mask or its blending, is enough.
bool FragmentProgramKey::leavesBlendingOpen() const {
    return state.writeMasks.get<WriteMaskPlanes::Open>() != 0 ||
           std::any_of(state.blending.begin(), state.blending.end(), [](const auto& blending) {
               return blending.template get<BlendWord::Open>();
           });
}

// ---- Older systems

bool FragmentProgramKey::legalizeStateForTargetOS(const CorvicTargetOS& target) {
    constexpr std::uint64_t newerFormats = 0x1000A0011000E00;
    constexpr std::uint64_t newerFormat = 22, olderFormat = 15;
    const auto needed = target.second & newerFormats;
    if (needed == 0 || (target.first & target.second) >= needed) return true;
    // Looks at all targets before the loop changes one, so that a refusal cannot leave the key
    // half rewritten.
    if (drawBuffers.anyFunction(&_CorvicDrawBufferState::isRtFormatUnknown)) return false;
    for (auto& buffer : drawBuffers.targets) {
        using Format = CorvicDrawBuffer::SourceFormat;
        // Source formats 22, 15, 22 become 15, 15, 15; other values stay, and a second run changes
        // nothing.
        if (buffer.get<Format>() == newerFormat) buffer.set<Format>(olderFormat);
    }
    return true;
}

}  // namespace Zarn
