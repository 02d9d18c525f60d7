/// Program keys: which program a compiler is asked for, and the state that it builds into the code.
/// This header has what all keys share and the keys of the driver's own programs; those of the
/// application's functions are in user_keys.h.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <type_traits>
#include <vector>

#include "driver/hardware/program_key_words.h"
#include "platform/runtime/sha256.h"
#include "platform/runtime/value.h"

namespace Zarn {

/// Writes the stream of words that a compiler reads.
class KeyStream {
public:
    explicit KeyStream(_CorvicStreamToken program);

    template <class State>
    void add(_CorvicStreamToken record, const State& state) {
        static_assert(std::is_trivially_copyable_v<State>);
        add(record, &state, sizeof state);
    }
    /// Nothing for an empty text.
    void addText(_CorvicStreamToken record, std::string_view text);
    Ref<platform::Data> finish();

private:
    void add(_CorvicStreamToken record, const void* bytes, std::size_t size);

    std::vector<std::uint32_t> _words;
};

enum class DriverShaderCompilationMode : std::uint8_t {
    onDemand,
    inLibrary,  ///< the shader library of the driver has it
};

/// By itself the key of a program that needs no state.
class ProgramKey {
public:
    explicit ProgramKey(_CorvicStreamToken program,
                        DriverShaderCompilationMode mode = DriverShaderCompilationMode::inLibrary)
        : _program(program), _mode(mode) {}
    virtual ~ProgramKey() = default;

    _CorvicStreamToken program() const { return _program; }
    Ref<platform::Data> serialize() const;
    /// Feeds what distinguishes the program in archives. Those of the driver are in none.
    virtual void addToDigest(platform::Sha256&) const {}

    virtual bool isPrecompiledToPipelineCache() const {
        return _mode == DriverShaderCompilationMode::inLibrary;
    }
    virtual bool getSupportIndirectCommandBuffers() const { return false; }

private:
    virtual void addRecords(KeyStream&) const {}

    _CorvicStreamToken _program;
    DriverShaderCompilationMode _mode;
};

// ---- Programs of the driver that are configured by one word

template <_CorvicStreamToken Program, _CorvicStreamToken Record, DriverShaderCompilationMode Mode>
class ConfiguredProgramKey : public ProgramKey {
public:
    explicit ConfiguredProgramKey(std::uint32_t configuration = 0)
        : ProgramKey(Program, Mode), configuration(configuration) {}

    std::uint32_t configuration;

    friend bool operator==(const ConfiguredProgramKey& a, const ConfiguredProgramKey& b) {
        return a.configuration == b.configuration;
    }

protected:
    void addRecords(KeyStream& stream) const override { stream.add(Record, configuration); }
};

using KeyToken = _CorvicStreamToken;
template <KeyToken Program, KeyToken Record>
using OnDemandKey = ConfiguredProgramKey<Program, Record, DriverShaderCompilationMode::onDemand>;
template <KeyToken Program, KeyToken Record>
using LibraryKey = ConfiguredProgramKey<Program, Record, DriverShaderCompilationMode::inLibrary>;

using BlitVertexProgramKey = OnDemandKey<KeyToken::blitVertex, KeyToken::blitVertexConfiguration>;
using TensorBlitProgramKey = OnDemandKey<KeyToken::tensorBlit, KeyToken::tensorBlitConfiguration>;
using ComputeControlFlowPredicateProgramKey =
    OnDemandKey<KeyToken::controlFlowPredicate, KeyToken::predicateConfiguration>;
using UberBlitProgramKey = LibraryKey<KeyToken::uberBlit, KeyToken::uberBlitConfiguration>;
using BlitSparseProgramKey = LibraryKey<KeyToken::blitSparse, KeyToken::blitSparseConfiguration>;
using BlitFastClearProgramKey =
    LibraryKey<KeyToken::blitFastClear, KeyToken::fastClearConfiguration>;
using BlitVertexFastClearProgramKey =
    LibraryKey<KeyToken::blitVertexFastClear, KeyToken::fastClearConfiguration>;
using TileDispatchVertexProgramKey =
    LibraryKey<KeyToken::tileDispatchVertex, KeyToken::tileDispatchConfiguration>;

class BVHBuilderProgramKey final
    : public LibraryKey<KeyToken::bvhBuilder, KeyToken::bvhBuilderConfiguration> {
public:
    explicit BVHBuilderProgramKey(BvhBuilderWord word) : ConfiguredProgramKey(word.raw()) {}
    bool isPrecompiledToPipelineCache() const override {
        return !BvhBuilderWord::fromRaw(configuration).get<BvhBuilderWord::Verifies>();
    }
};

/// Stand in front of mesh programs, also of those that indirect command buffers draw.
template <KeyToken Program, KeyToken Record>
class DriverObjectProgramKey final : public LibraryKey<Program, Record> {
public:
    using LibraryKey<Program, Record>::LibraryKey;
    bool getSupportIndirectCommandBuffers() const override { return true; }
};
using PassthroughObjectProgramKey =
    DriverObjectProgramKey<KeyToken::passthroughObject, KeyToken::passthroughConfiguration>;
using TessellationObjectProgramKey =
    DriverObjectProgramKey<KeyToken::tessellationObject, KeyToken::tessellationConfiguration>;

// ---- Programs of the driver that know the render targets

class BlitFragmentProgramKey final
    : public OnDemandKey<KeyToken::blitFragment, KeyToken::blitFragmentConfiguration> {
public:
    using ConfiguredProgramKey::ConfiguredProgramKey;
    _CorvicDrawBufferState drawBuffers;

    friend bool operator==(const BlitFragmentProgramKey& a, const BlitFragmentProgramKey& b) {
        return a.configuration == b.configuration && a.drawBuffers == b.drawBuffers;
    }

private:
    void addRecords(KeyStream& stream) const override;
};

class BlitComputeProgramKey final
    : public OnDemandKey<KeyToken::blitCompute, KeyToken::blitComputeConfiguration> {
public:
    using ConfiguredProgramKey::ConfiguredProgramKey;
    _CorvicDrawBufferState drawBuffers;

    friend bool operator==(const BlitComputeProgramKey& a, const BlitComputeProgramKey& b) {
        return a.configuration == b.configuration && a.drawBuffers.looksLike(b.drawBuffers);
    }

private:
    void addRecords(KeyStream& stream) const override;
};

/// Runs before a render pass works on a tile.
class BackgroundObjectProgramKey final : public ProgramKey {
public:
    BackgroundObjectProgramKey()
        : ProgramKey(KeyToken::backgroundObject, DriverShaderCompilationMode::onDemand) {}
    _CorvicDrawBufferState drawBuffers;
    BackgroundObjectWord state;

    /// One of the few programs that can stand in for many others: for those that allow it.
    bool isGeneral() const { return *this == general(); }
    bool allowsGeneral() const;
    BackgroundObjectProgramKey general() const;
    bool isPrecompiledToPipelineCache() const override;

    friend bool operator==(const BackgroundObjectProgramKey& a,
                           const BackgroundObjectProgramKey& b) {
        return a.state == b.state && a.drawBuffers == b.drawBuffers;
    }

private:
    void addRecords(KeyStream& stream) const override;
};

/// Render targets, and below them what they are resolved to, a bit for each. Not compiled in, but
/// part of what distinguishes programs.
struct EndOfTileSlots {
    std::uint16_t stored = 0, skipped = 0;
    std::uint16_t deferred = 0;  ///< it is decided late whether they are stored
    bool operator==(const EndOfTileSlots&) const = default;
};

/// Runs after a render pass has worked on a tile.
class EndOfTileProgramKey final : public ProgramKey {
public:
    EndOfTileProgramKey()
        : ProgramKey(KeyToken::endOfTile, DriverShaderCompilationMode::onDemand) {}
    EndOfTileState state;
    EndOfTileSlots slots;

    bool isGeneral() const { return *this == general(); }
    bool allowsGeneral() const;
    EndOfTileProgramKey general() const;
    bool isPrecompiledToPipelineCache() const override;

    friend bool operator==(const EndOfTileProgramKey& a, const EndOfTileProgramKey& b) {
        return a.state == b.state && a.slots == b.slots;
    }

private:
    void addRecords(KeyStream& stream) const override;
};

// ---- Libraries

class DynamicLibraryKey final : public ProgramKey {
public:
    explicit DynamicLibraryKey(CompileOptions options)
        : ProgramKey(KeyToken::dynamicLibrary, DriverShaderCompilationMode::onDemand),
          options(options) {}
    CompileOptions options;

private:
    void addRecords(KeyStream& stream) const override;
};

/// Functions that access a render target, for programs compiled without knowing it.
class StatelessPSODynamicLibraryKey final : public ProgramKey {
public:
    using State = std::array<std::uint32_t, 6>;
    explicit StatelessPSODynamicLibraryKey(const State& state)
        : ProgramKey(KeyToken::statelessLibrary, DriverShaderCompilationMode::onDemand),
          state(state) {}
    State state;

    friend bool operator==(const StatelessPSODynamicLibraryKey& a,
                           const StatelessPSODynamicLibraryKey& b) {
        return a.state == b.state;
    }

private:
    void addRecords(KeyStream& stream) const override;
};

}  // namespace Zarn
