/// Words of the compute control stream. The first word of every item says in its three highest bits
/// what the item is.
#pragma once

#include <cstdint>

#include "driver/hardware/stream_address.h"

namespace Zarn {

enum class ComputeItem : std::uint32_t { launch, link, end, synchronise, returns, substream };

/// Any first word.
struct ComputeItemWord : Word<ComputeItemWord> {
    struct Item : Field<29, 3> {};
    using Fields = FieldList<Item>;

    constexpr ComputeItem item() const { return ComputeItem(get<Item>()); }
};

template <ComputeItem item>
struct ComputeItemMark : Constant<29, 3, std::uint64_t(item)> {};

// --- Launches --------------------------------------------------------------------------------

/// The codes count what the program takes, in the units of the hardware.
struct LaunchHeader : Word<LaunchHeader> {
    struct Item : ComputeItemMark<ComputeItem::launch> {};
    struct UniformRegisterCode : Field<1, 3> {};  // blocks of 32, modulo 8
    struct ImageCode : Field<4, 5> {};
    struct SamplerCode : Field<9, 3> {};
    /// From this sampler code on, samplers have border colours of their own: three words each.
    static constexpr std::uint64_t customBorderColors = 6;
    struct ConstantPhaseCode : Field<12, 4> {};
    struct StartsCommands : Flag<16> {};  ///< no launch, but what indirect commands begin with
    struct IndirectThreadgroups : Flag<27> {};
    struct FromMemory : Flag<28> {};
    using Fields = FieldList<Item, UniformRegisterCode, ImageCode, SamplerCode, ConstantPhaseCode,
                             StartsCommands, IndirectThreadgroups, FromMemory>;
};

/// Where the state-load program lies: below 4 GiB, at a multiple of 64.
struct LaunchProgram : Word<LaunchProgram> {
    struct LengthCode : Field<0, 2> {};  // length in blocks of 64 bytes; 0 from 256 bytes on
    struct IndirectCommand : Flag<2> {};
    struct Address : Field<6, 26, 6> {};
    using Fields = FieldList<LengthCode, IndirectCommand, Address>;
};

struct ThreadsPerThreadgroup : Word<ThreadsPerThreadgroup> {
    struct Threads : Field<0, 11> {};
    using Fields = FieldList<Threads>;
};

struct DirectLaunch {
    LaunchHeader header;
    LaunchProgram program;
    std::uint32_t grid[3] = {};  ///< in threads
    ThreadsPerThreadgroup threadsPerThreadgroup[3];
};
static_assert(sizeof(DirectLaunch) == 32);

/// Reads three u32 threadgroup counts at the address.
struct IndirectLaunch {
    LaunchHeader header;
    LaunchProgram program;
    AddressHigh argumentsHigh;
    std::uint32_t argumentsLow = 0;
    ThreadsPerThreadgroup threadsPerThreadgroup[3];
};
static_assert(sizeof(IndirectLaunch) == 28);

/// Reads six u32 at the address: grid in threads, threads per threadgroup.
struct LaunchFromMemory {
    LaunchHeader header;
    LaunchProgram program;
    AddressHigh argumentsHigh;
    std::uint32_t argumentsLow = 0;
};
static_assert(sizeof(LaunchFromMemory) == 16);

// --- Control ---------------------------------------------------------------------------------

/// Goes on at the address; a call comes back at the return word.
struct ComputeLink : Word<ComputeLink> {
    struct Item : ComputeItemMark<ComputeItem::link> {};
    struct Call : Flag<28> {};
    using Fields = FieldList<Item, Call, AddressHighBits>;
};

/// The whole item.
struct ComputeJump {
    ComputeLink link;
    std::uint32_t low = 0;

    static constexpr ComputeJump to(std::uint64_t address) {
        return {ComputeLink{}.set<AddressHighBits>(address), std::uint32_t(address)};
    }
    static constexpr ComputeJump call(std::uint64_t address) {
        auto jump = to(address);
        jump.link.set<ComputeLink::Call>();
        return jump;
    }
};
static_assert(sizeof(ComputeJump) == 8);

/// Where links lead whose target is not known yet. A program of the GPU may still write it.
inline constexpr std::uint64_t undecidedTarget = 0xDE'ADE1'7D00;

struct ComputeEnd : Word<ComputeEnd> {
    struct Item : ComputeItemMark<ComputeItem::end> {};
    using Fields = FieldList<Item>;
};

struct ComputeReturn : Word<ComputeReturn> {
    struct Item : ComputeItemMark<ComputeItem::returns> {};
    using Fields = FieldList<Item>;
};

/// What follows belongs to that hardware substream.
struct SubstreamSelect : Word<SubstreamSelect> {
    struct Item : ComputeItemMark<ComputeItem::substream> {};
    struct Substream : Field<0, 3> {};  // number + 1; 0 is the common stream
    using Fields = FieldList<Item, Substream>;
};

/// Order between launches. A word without any field does nothing.
struct Synchronise : Word<Synchronise> {
    struct Item : ComputeItemMark<ComputeItem::synchronise> {};
    struct Stages : Field<1, 4> {};
    struct Invalidate : Flag<5> {};
    struct Flush : Flag<6> {};
    struct WaitForFlush : Flag<7> {};
    struct Fence : Flag<8> {};
    struct WaitForProgress : Flag<9> {};  // with `Fence`: reset all progress
    struct CacheFlush : Field<10, 3> {};
    struct Reinterpretation : Flag<13> {};
    struct SparseMappings : Field<14, 2> {};
    struct Substream : Field<18, 3> {};  // whose progress is waited for, + 1
    struct Progress : Field<21, 8> {};   // counter of the substream: set, or waited for
    using Fields = FieldList<Item, Stages, Invalidate, Flush, WaitForFlush, Fence, WaitForProgress,
                             CacheFlush, Reinterpretation, SparseMappings, Substream, Progress>;
};

namespace synchronise {

constexpr auto nothing = Synchronise{};
constexpr auto invalidateOnly = Synchronise{}.set<Synchronise::Invalidate>();
constexpr auto flushOnly = Synchronise{}.set<Synchronise::Flush>();
constexpr auto waitFlush = Synchronise{}.set<Synchronise::WaitForFlush>();
constexpr auto fenceOnly = Synchronise{}.set<Synchronise::Fence>();
constexpr auto flushInvalidate = Synchronise{}
                                     .set<Synchronise::Invalidate>()
                                     .set<Synchronise::Flush>()
                                     .set<Synchronise::Progress>(1);

/// After every launch of a serial pass, and for explicit barriers.
constexpr auto barrier = Synchronise{}
                             .set<Synchronise::Invalidate>()
                             .set<Synchronise::Flush>()
                             .set<Synchronise::Fence>();
/// The same when a launch left something in the caches.
constexpr auto barrierWithCacheFlush = Synchronise{barrier}.set<Synchronise::CacheFlush>(5);
/// In front of the link into the streams of an indirect command buffer.
constexpr auto barrierBeforeIndirect = Synchronise{barrier}.set<Synchronise::CacheFlush>(2);
constexpr auto barrierAllStages =
    Synchronise{barrier}.set<Synchronise::Stages>(15).set<Synchronise::WaitForFlush>();
constexpr auto barrierAllStagesWithCacheFlush =
    Synchronise{barrierAllStages}.set<Synchronise::CacheFlush>(5);
constexpr auto reinterpretationFlush =
    Synchronise{barrier}.set<Synchronise::Stages>(14).set<Synchronise::Reinterpretation>();

/// Around work with sparse textures, and where their page tables have been written.
constexpr auto sparseTextures = Synchronise{}
                                    .set<Synchronise::Stages>(1)
                                    .set<Synchronise::Fence>()
                                    .set<Synchronise::SparseMappings>(2);
constexpr auto sparseTexturesMapped =
    Synchronise{sparseTextures}.set<Synchronise::SparseMappings>(3);

constexpr auto progressReset =
    Synchronise{}.set<Synchronise::Fence>().set<Synchronise::WaitForProgress>();

}  // namespace synchronise

}  // namespace Zarn
