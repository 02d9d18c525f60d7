/// The options of this process: what environment variables, the built-in list of applications and
/// the host's override ask the driver to do differently. Gathered once, before the first device.
#pragma once

#include <cstdint>
#include <string>

#include "driver/hardware/word.h"

namespace Zarn {

/// Kept by every device, and reported to the host as its creation flags.
struct DeviceOptions : Word<DeviceOptions, std::uint64_t> {
    struct Bit0 : Flag<0> {};  ///< only the host's override sets it; passed on to the kernel
    struct NoOutOfBoundsFault : Flag<1> {};
    struct ShaderBufferBounds : Flag<3> {};
    struct TrackedHeaps : Flag<4> {};
    struct ConsistentTileSize : Flag<5> {};
    struct SplitDispatches : Flag<6> {};
    struct FlatVaryingAnalysis : Flag<7> {};
    struct InvariantPositions : Flag<8> {};
    struct FoldMultiplyAdd : Flag<9> {};
    struct Discard : Flag<10> {};
    struct DepthStall : Flag<11> {};
    struct SerialDispatches : Flag<12> {};
    struct DepthSnapshot : Flag<13> {};
    struct SimdBarrier : Flag<14> {};
    struct NoConservativeDepth : Flag<15> {};
    /// Five flags as the framebuffer reads them; the driver sets two of those below.
    struct FramebufferActions : Field<16, 5> {};
    struct Compute21 : Flag<21> {};   ///< for compute program keys
    struct Vertex22 : Flag<22> {};    ///< for vertex program keys
    struct Fragment23 : Flag<23> {};  ///< for the binding of fragment buffers
    struct RelaxedStoreTimeout : Flag<24> {};
    struct Listed25 : Flag<25> {};  ///< only reported
    using Fields =
        FieldList<Bit0, NoOutOfBoundsFault, ShaderBufferBounds, TrackedHeaps, ConsistentTileSize,
                  SplitDispatches, FlatVaryingAnalysis, InvariantPositions, FoldMultiplyAdd,
                  Discard, DepthStall, SerialDispatches, DepthSnapshot, SimdBarrier,
                  NoConservativeDepth, FramebufferActions, Compute21, Vertex22, Fragment23,
                  RelaxedStoreTimeout, Listed25>;

    // Single flags of `FramebufferActions`.
    struct LoadAction : Flag<16> {};
    struct CompareNext : Flag<17> {};   ///< what the next pass draws to is stored
    struct KeepUnwanted : Flag<19> {};  ///< late decisions not to store
    struct StoreAction : Flag<20> {};
};

/// How shaders' accesses to buffers are checked.
struct ShaderBufferBounds : Word<ShaderBufferBounds> {
    struct Checked : Flag<0> {};
    struct Checked1 : Flag<1> {};  ///< 1, 2 and 5 act only with bit 0, 3 and 4 only without it
    struct Checked2 : Flag<2> {};
    struct Unchecked3 : Flag<3> {};
    struct Unchecked4 : Flag<4> {};
    struct Checked5 : Flag<5> {};
    struct Bit6 : Flag<6> {};
    struct Bit7 : Flag<7> {};
    struct Middle : Field<8, 16> {};
    struct High : Field<24, 8> {};
    using Fields = FieldList<Checked, Checked1, Checked2, Unchecked3, Unchecked4, Checked5, Bit6,
                             Bit7, Middle, High>;

    /// Drops the bits that have no effect beside the others of `word`.
    static ShaderBufferBounds fromSettings(std::uint32_t word);
};

struct KernelOptions : Word<KernelOptions, std::uint16_t> {
    struct UncheckedBounds : Flag<0> {};
    struct CheckedBounds : Flag<1> {};
    struct CheckedBounds5 : Flag<2> {};
    struct DeviceBit0 : Flag<3> {};
    struct NoOutOfBoundsFault : Flag<4> {};
    struct RelaxedStoreTimeout : Flag<5> {};
    using Fields = FieldList<UncheckedBounds, CheckedBounds, CheckedBounds5, DeviceBit0,
                             NoOutOfBoundsFault, RelaxedStoreTimeout>;
};

/// The same for every device of the process.
struct ProcessOptions {
    DeviceOptions device;
    KernelOptions kernel;
    ShaderBufferBounds bounds;
    /// "VENDOR …": what devices call themselves; empty: their own name.
    std::string compatibilityName;
};

/// Gathered when the first device is made.
const ProcessOptions& processOptions();
/// Reads everything anew. Only `processOptions` and tests call it.
ProcessOptions gatherDeviceOptions();

/// Reads an environment variable as a number, decimal or with "0x". Anything else is reported and
/// counts as unset: false, and a value of 0.
bool findEnvVarNum(const char* name, std::uint64_t& value);
/// The same for a switch, "0" or "1"; `fallback` when unset or reported.
void findEnvVarNum(const char* name, bool& value, bool fallback);

}  // namespace Zarn
