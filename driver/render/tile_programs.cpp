/*
 * Finds the driver's own programs for tiles, clears and blits, and compiles those that are not
 * there yet. A search goes from the share of the calling thread to the cache of its kind, and from
 * there to the compiler, whose answer becomes a variant in build. Loads and stores of tiles are
 * looked up in pairs, for the whole pass and for a split; while their exact programs compile, a
 * general one can stand in. The other kinds wait for the exact program. Uses of general programs
 * are counted for as long as somebody holds them.
 */
#include "driver/render/tile_programs.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "driver/compiler/compile_program.h"
#include "driver/compiler/compile_trace.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/device/memory_decay.h"
#include "platform/runtime/log.h"

namespace Zarn {
namespace {

/// Kernel traces see how long a pass has to look for its programs.
enum class Search : std::uint32_t { backgroundObjects = 548, endsOfTile = 550 };
// The end is reported under the next number, 549 after 548, so the codes of Search must lie two
// apart.
template <class Find>
auto traced(Search search, std::uint64_t pass, Find&& find) {
    traceDriverEvent(std::uint32_t(search), pass);
    auto found = find();
    traceDriverEvent(std::uint32_t(search) + 1, pass);
    return found;
}

/// A general program in somebody's hands.
template <class Variant>
class GeneralUse {
public:
    // Counts one use from construction to destruction. Copies are forbidden because a copy would
    // be removed without having been added.
    GeneralUse(std::shared_ptr<const Variant> program, UberVariantUses& uses)
        : program(std::move(program)), _uses(uses) {
        _uses.add();
    }
    ~GeneralUse() { _uses.remove(1); }
    GeneralUse(const GeneralUse&) = delete;
    GeneralUse& operator=(const GeneralUse&) = delete;

    const std::shared_ptr<const Variant> program;

private:
    UberVariantUses& _uses;
};

// ---- From the compiler's answer

template <class Variant, class Key>
std::unique_ptr<const Variant> build(Device& device, const CorvicDeserializedReply& reply,
                                     const CompileFunctionReplyMetadata& answer, const Key& key) {
    if constexpr (std::is_same_v<Variant, TileProgramVariant>) {
        return Variant::make(device, answer.image, {.isEndOfTile = true});
    } else if constexpr (std::is_same_v<Variant, DriverVertexProgramVariant>) {
        // The vertex programs share one variant type, so the key type tells them apart. Any key
        // that is neither for tiles nor for blits is taken for a fast clear, which a new kind of
        // key would have to change.
        constexpr bool drawsTiles = std::is_same_v<Key, TileDispatchVertexProgramKey>;
        constexpr bool blits = std::is_same_v<Key, BlitVertexProgramKey>;
        return Variant::make(device, reply,
                             drawsTiles ? Variant::tileDispatch
                             : blits    ? Variant::blit
                                        : Variant::fastClear);
    } else {
        return Variant::make(device, reply, key);
    }
}

}  // namespace

// The function returned refers to the caller's key, so it must be called while that key lives.
// What has to last until the compiler answers is copied into the job.
template <class Key, class Variant>
typename VariantCache<Key, Variant>::Compile TilePrograms::Kind<Key, Variant>::compile(
    const Key& key, bool async) {
    using Outcome = CompileOutcome<Variant>;
    /// What a compile needs until it is done. Programs go before their device.
    struct Job {
        // Members are destroyed in reverse order, so the device, declared first, is released last.
        Ref<ZarnFenworFamilyDevice> device;
        Key key;
        std::function<void(Outcome)> done;
    };
    return [this, &key, async](std::function<void(Outcome)> done) {
        const auto job =
            std::make_shared<const Job>(Job{Ref(&device.runtimeDevice), key, std::move(done)});
        // The address of the job ties the beginning and the end of a trace together; finish holds
        // the job, so it stays valid in between.
        const CompileTrace trace{traceCode, device.globalTraceObjectID, job.get()};
        trace.begins(async, std::is_same_v<Variant, TileProgramVariant>);
        const auto finish = [job, trace](const auto& reply, const auto& answer) {
            // Taken from the job, which keeps the device alive, rather than through this.
            auto& owner = *job->device->impl();
            Outcome outcome{nullptr, answer.error, answer.message};
            if (answer.error == TLQCompilerErrorNoError) {
                outcome.variant = build<Variant>(owner, reply, answer, job->key);
                // The compiler may succeed and the variant still not come about. That becomes a
                // compile error too, so that both failures get a text and a log entry below.
                if (!outcome.variant) outcome = {nullptr, TLQCompilerErrorCompilation};
            }
            if (!outcome.variant) {
                outcome.message =
                    compileErrorText(job->key, {outcome.status, std::move(outcome.message)});
                platform::systemLog(platform::LogLevel::fault, "Zarn: " + outcome.message);
            }
            trace.ends(0, reply.section(SectionGroup::text).size);
            // Called on failure as well, with a null variant, so that whoever waits learns of it.
            job->done(std::move(outcome));
        };
        device.compiler->compileProgram(key, async, finish);
    };
}

// ---- Searching

template <class Key, class Variant>
std::shared_ptr<const Variant> TilePrograms::Kind<Key, Variant>::findExact(const Key& key) {
    // Threads with different shares do not contend for one lock. A miss in the cache is not
    // remembered, so a later search finds the program once it is compiled.
    auto& share = shares[platform::threadShare()];
    std::lock_guard lock(share.lock);
    const auto known = std::find_if(share.programs.begin(), share.programs.end(),
                                    [&](const auto& entry) { return entry.first == key; });
    if (known != share.programs.end()) return known->second;
    const auto program = cache.find(key);
    if (!program) return nullptr;
    // Counted apart from the one in the cache, which it holds.
    const auto own = std::make_shared<const std::shared_ptr<const Variant>>(program);
    // This pointer leads to the variant but counts its holders in own, so handing it out leaves
    // the count of the cache's pointer alone. The entry keeps the program alive even if the cache
    // drops it.
    return share.programs.emplace_back(key, std::shared_ptr<const Variant>(own, own->get())).second;
}

template <class Key, class Variant>
std::shared_ptr<const Variant> TilePrograms::Kind<Key, Variant>::tryFind(const Key& key) {
    // Null means that the exact program is not ready. The compile runs in the background unless
    // the key is precompiled to the pipeline cache; then the caller waits for it.
    if (auto program = findExact(key)) return program;
    return cache.findOrCompile(key, compile(key, !key.isPrecompiledToPipelineCache()));
}

template <class Key, class Variant>
std::shared_ptr<const Variant> TilePrograms::Kind<Key, Variant>::findOrWait(const Key& key) {
    auto program = cache.find(key);
    if (program) return program;
    // The callback writes into a local variable, so it has to run before request returns. A failed
    // compile ends the process, which is why callers use the result without a check for null.
    cache.request(key, false, compile(key, false), [&](const auto& outcome) {
        if (!outcome.variant) platform::fatal((outcome.message + "\n").c_str());
        program = outcome.variant;
    });
    return program;
}

template <class Key, class Variant>
std::shared_ptr<const Variant> TilePrograms::Kind<Key, Variant>::findExactOrWait(const Key& key) {
    auto program = findExact(key);
    return program ? program : findOrWait(key);
}

template <class Key, class Variant>
TilePrograms::Pair<Variant> TilePrograms::Kind<Key, Variant>::findPair(const Key& whole,
                                                                       const Key& split,
                                                                       UberVariantUses& uses) {
    const auto find = [&](const Key& key) -> std::shared_ptr<const Variant> {
        // General programs stay out of the shares, whose entries would keep them alive after
        // pruning.
        if (!key.isGeneral()) return findExactOrWait(key);
        // The lock spans both search and count, so nobody who holds it can see a general program
        // that was found but not yet counted.
        std::lock_guard lock(uses.lock);
        const auto use = std::make_shared<GeneralUse<Variant>>(findOrWait(key), uses);
        // Points to the program but owns the use, so the count drops when the last holder lets go.
        return {use, use->program.get()};
    };
    Pair<Variant> programs;
    const bool mayBeGeneral =
        !device.host.exactTilePrograms && whole.allowsGeneral() && !whole.isGeneral();
    if (mayBeGeneral) {
        // Both exact programs are requested before any general one is fetched, so the split's
        // compile has begun by the time this waits.
        programs.whole = tryFind(whole);
        if (!(split == whole)) programs.split = tryFind(split);
    }
    if (!programs.whole) programs.whole = find(mayBeGeneral ? whole.general() : whole);
    if (split == whole) programs.split = programs.whole;
    // The general form of the whole key serves the split too. If the whole program is ready and
    // the split one is not, the pair holds one exact and one general program.
    if (!programs.split) programs.split = find(mayBeGeneral ? whole.general() : split);
    return programs;
}

template <class Key, class Variant>
void TilePrograms::Kind<Key, Variant>::pruneGeneral() {
    // Exact programs stay. A general one still in use lives on through the pointer in its
    // GeneralUse.
    cache.prune([](const Key& key) { return key.isGeneral(); });
}

// ---- The kinds

TilePrograms::TilePrograms(Device& device)
    : _device(device),
      _backgroundObjects{device, 544},
      _endsOfTile{device, 546},
      _softwareEndsOfTile{device, 546},
      _dispatches{device, CompileTrace::untraced},
      _fastClears{device, CompileTrace::untraced},
      _blits{device, CompileTrace::untraced} {}
TilePrograms::~TilePrograms() = default;

TilePrograms::BackgroundObjects TilePrograms::find(const BackgroundObjectProgramKey& whole,
                                                   const BackgroundObjectProgramKey& split,
                                                   std::uint64_t pass) {
    return traced(Search::backgroundObjects, pass, [&] {
        return _backgroundObjects.findPair(whole, split, _device.decay->backgroundObjects);
    });
}

TilePrograms::EndsOfTile TilePrograms::find(const EndOfTileProgramKey& whole,
                                            const EndOfTileProgramKey& split, std::uint64_t pass) {
    return traced(Search::endsOfTile, pass,
                  [&] { return _endsOfTile.findPair(whole, split, _device.decay->endOfTiles); });
}

std::shared_ptr<const TileProgramVariant> TilePrograms::findSoftware(const EndOfTileProgramKey& key,
                                                                     std::uint64_t pass) {
    // Goes past findPair, so no general program stands in and the caller waits for the exact one.
    return traced(Search::endsOfTile, pass,
                  [&] { return _softwareEndsOfTile.findExactOrWait(key); });
}

const DriverVertexProgramVariant& TilePrograms::findDispatch(TileDispatchWord configuration) {
    // The shared pointer ends with this statement, but the cache still holds the program, and this
    // kind is not pruned here, so the reference stays good. The same goes for fast clears and
    // blits.
    return *_dispatches.findExactOrWait(TileDispatchVertexProgramKey(configuration.raw()));
}

const DriverVertexProgramVariant& TilePrograms::findFastClear(FastClearWord program) {
    return *_fastClears.findExactOrWait(BlitVertexFastClearProgramKey(program.raw()));
}

const DriverVertexProgramVariant& TilePrograms::findBlit(BlitVertexWord program) {
    return *_blits.findExactOrWait(BlitVertexProgramKey(program.raw()));
}

void TilePrograms::pruneBackgroundObjects() { _backgroundObjects.pruneGeneral(); }
void TilePrograms::pruneEndsOfTile() { _endsOfTile.pruneGeneral(); }

}  // namespace Zarn
