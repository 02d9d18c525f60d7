/// The driver's programs that begin and end the tiles of render passes. Passes with the same key
/// share one, and whoever holds a program keeps it. While the program of a pass is being compiled
/// for the first time, a general one does its work: nobody waits for a compile but for those few,
/// which the shader library has. General programs go again soon after their last use.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "driver/compiler/program_key.h"
#include "driver/compiler/variant_cache.h"
#include "driver/hardware/blit_program_words.h"
#include "driver/hardware/fast_clear_arguments.h"
#include "driver/programs/driver_variants.h"
#include "driver/programs/fragment_variant.h"
#include "driver/programs/tile_variants.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/thread_share.h"

namespace Zarn {

class Device;
class UberVariantUses;

class TilePrograms {
public:
    explicit TilePrograms(Device& device);
    ~TilePrograms();

    /// The program of a whole pass, and that for a pass that is split: to go on, or to stop there.
    template <class Variant>
    struct Pair {
        std::shared_ptr<const Variant> whole, split;
    };
    using BackgroundObjects = Pair<BackgroundObjectProgramVariant>;
    using EndsOfTile = Pair<EndOfTileProgramVariant>;

    // Any thread. A program that does not compile ends the process: there is no driver without it.
    // `pass` is for kernel traces. Empty keys are those of a pass without attachments.
    BackgroundObjects find(const BackgroundObjectProgramKey& whole,
                           const BackgroundObjectProgramKey& split, std::uint64_t pass = 0);
    EndsOfTile find(const EndOfTileProgramKey& whole, const EndOfTileProgramKey& split,
                    std::uint64_t pass = 0);
    /// For what the pixel back end cannot store: it runs like a tile function of an application.
    std::shared_ptr<const TileProgramVariant> findSoftware(const EndOfTileProgramKey& key,
                                                           std::uint64_t pass = 0);
    /// Draws the rectangles over which programs run on tiles. Kept as long as the device.
    const DriverVertexProgramVariant& findDispatch(TileDispatchWord configuration);
    /// Clear attachments without tiles; kept just as long.
    const DriverVertexProgramVariant& findFastClear(FastClearWord program);
    /// Blits as points; kept just as long.
    const DriverVertexProgramVariant& findBlit(BlitVertexWord program);

    // Forget the general programs, so that they go with their last user.
    void pruneBackgroundObjects();
    void pruneEndsOfTile();

private:
    template <class Key, class Variant>
    struct Kind {
        Pair<Variant> findPair(const Key& whole, const Key& split, UberVariantUses& uses);
        /// What the cache has of a key that is not general: it stays there.
        std::shared_ptr<const Variant> findExact(const Key& key);
        /// None while the program is being compiled, and when it does not compile.
        std::shared_ptr<const Variant> tryFind(const Key& key);
        std::shared_ptr<const Variant> findOrWait(const Key& key);
        /// Of a key that is not general.
        std::shared_ptr<const Variant> findExactOrWait(const Key& key);
        typename VariantCache<Key, Variant>::Compile compile(const Key& key, bool async);
        void pruneGeneral();

        Device& device;
        std::uint32_t traceCode;  ///< of a compile
        VariantCache<Key, Variant> cache = {};
        /// All passes of all threads ask, and count who uses a program: each group of threads does
        /// so on its own.
        struct alignas(64) Share {
            platform::Mutex lock;
            std::vector<std::pair<Key, std::shared_ptr<const Variant>>> programs;
        };
        std::array<Share, platform::threadShareCount> shares = {};
    };

    Device& _device;
    Kind<BackgroundObjectProgramKey, BackgroundObjectProgramVariant> _backgroundObjects;
    Kind<EndOfTileProgramKey, EndOfTileProgramVariant> _endsOfTile;
    Kind<EndOfTileProgramKey, TileProgramVariant> _softwareEndsOfTile;
    Kind<TileDispatchVertexProgramKey, DriverVertexProgramVariant> _dispatches;
    Kind<BlitVertexFastClearProgramKey, DriverVertexProgramVariant> _fastClears;
    Kind<BlitVertexProgramKey, DriverVertexProgramVariant> _blits;
};

}  // namespace Zarn
