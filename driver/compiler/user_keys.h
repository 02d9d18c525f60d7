/// Keys of the application's functions, one class a stage. A function keeps its compiled variants
/// under these; equal keys share one. key_factories.h fills them from the descriptors of pipelines.
#pragma once

#include <string>
#include <vector>

#include "driver/compiler/program_key.h"

namespace Zarn {

/// What programs of two stages that follow each other tell each other's compiler, in its own
/// language.
struct StageVaryings {
    std::string first, second;
    bool flag = false;  ///< only fragment programs have one
    bool operator==(const StageVaryings&) const = default;
};

class UserProgramKey : public ProgramKey {
public:
    std::vector<std::uint8_t> descriptorData;  ///< the pipeline's descriptor, as the runtime has it
    std::uint64_t pipelineOptions = 0;         ///< those that make a difference to the program
    platform::Sha256::Digest compilerOptions{};  ///< a digest of the application's own
    bool supportsIndirectCommandBuffers = false;
    /// With libraries or functions that its pipeline names.
    bool isLinked = false;

    /// Linked programs belong to their pipeline: their keys equal no other, nor themselves.
    bool isCacheable() const { return !isLinked; }
    bool getSupportIndirectCommandBuffers() const final { return supportsIndirectCommandBuffers; }

protected:
    explicit UserProgramKey(_CorvicStreamToken program)
        : ProgramKey(program, DriverShaderCompilationMode::onDemand) {}
    bool canShare(const UserProgramKey& other) const;
};

class VertexProgramKey final : public UserProgramKey {
public:
    VertexProgramKey() : UserProgramKey(KeyToken::vertexProgram) {}
    _CorvicVertexContextStateOVX state;
    StageVaryings fragmentVaryings;
    bool fragmentFlag = false;  ///< a fact about the fragment program

    void addToDigest(platform::Sha256& digest) const override;
    friend bool operator==(const VertexProgramKey& a, const VertexProgramKey& b) {
        return a.canShare(b) && a.state == b.state && a.fragmentVaryings == b.fragmentVaryings &&
               a.fragmentFlag == b.fragmentFlag;
    }

private:
    void addRecords(KeyStream& stream) const override;
};

class ObjectProgramKey final : public UserProgramKey {
public:
    ObjectProgramKey() : UserProgramKey(KeyToken::objectProgram) {}
    _CorvicObjectContextStateOVX state;
    bool customBorderColors = false;  ///< unlike those of other stages, its compiler need not know

    void addToDigest(platform::Sha256& digest) const override;
    friend bool operator==(const ObjectProgramKey& a, const ObjectProgramKey& b) {
        return a.canShare(b) && a.state == b.state && a.customBorderColors == b.customBorderColors;
    }

private:
    void addRecords(KeyStream& stream) const override;
};

class MeshProgramKey final : public UserProgramKey {
public:
    MeshProgramKey() : UserProgramKey(KeyToken::meshProgram) {}
    _CorvicMeshContextStateOVX state;
    StageVaryings fragmentVaryings;
    bool fragmentFlag = false;

    void addToDigest(platform::Sha256& digest) const override;
    friend bool operator==(const MeshProgramKey& a, const MeshProgramKey& b) {
        return a.canShare(b) && a.state == b.state && a.fragmentVaryings == b.fragmentVaryings &&
               a.fragmentFlag == b.fragmentFlag;
    }

private:
    void addRecords(KeyStream& stream) const override;
};

/// Features of the system that a program is compiled for.
struct CorvicTargetOS {
    std::uint64_t first = 0, second = 0;
};

class FragmentProgramKey final : public UserProgramKey {
public:
    FragmentProgramKey() : UserProgramKey(KeyToken::fragmentProgram) {}
    FragmentContextState state;
    _CorvicDrawBufferState drawBuffers;
    StageVaryings vertexVaryings;

    /// Blending or write masks of a target are not known, or no compiler can express them.
    bool leavesBlendingOpen() const;
    /// Replaces formats that the target does not know. False, and no change, when one has no
    /// replacement.
    bool legalizeStateForTargetOS(const CorvicTargetOS& target);

    void addToDigest(platform::Sha256& digest) const override;
    friend bool operator==(const FragmentProgramKey& a, const FragmentProgramKey& b) {
        return a.canShare(b) && a.state == b.state && a.drawBuffers.looksLike(b.drawBuffers) &&
               a.vertexVaryings == b.vertexVaryings;
    }

private:
    void addRecords(KeyStream& stream) const override;
};

class TileProgramKey final : public UserProgramKey {
public:
    TileProgramKey() : UserProgramKey(KeyToken::tileProgram) {}
    FragmentContextState state;
    _CorvicDrawBufferState drawBuffers;
    TileState tile;

    void addToDigest(platform::Sha256& digest) const override;
    friend bool operator==(const TileProgramKey& a, const TileProgramKey& b) {
        return a.canShare(b) && a.state == b.state && a.drawBuffers.looksLike(b.drawBuffers) &&
               a.tile == b.tile;
    }

private:
    void addRecords(KeyStream& stream) const override;
};

class ComputeProgramKey final : public UserProgramKey {
public:
    ComputeProgramKey() : UserProgramKey(KeyToken::computeProgram) {}
    ComputeContextState state;

    void addToDigest(platform::Sha256& digest) const override;
    friend bool operator==(const ComputeProgramKey& a, const ComputeProgramKey& b) {
        return a.canShare(b) && a.state == b.state;
    }

private:
    void addRecords(KeyStream& stream) const override;
};

}  // namespace Zarn
