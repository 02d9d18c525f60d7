/// Words of the render control stream. The first word of every item gives its kind and its length;
/// `renderItemBytes` steps from one to the next.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>

#include "driver/hardware/stream_address.h"

namespace Zarn {

enum class RenderItem : std::uint32_t {
    statePointer,
    barrier,
    stateUpdate,
    draw,
    link,
    patches,
    end,
};

/// Any first word.
struct RenderItemWord : Word<RenderItemWord> {
    struct Item : Field<29, 3> {};
    using Fields = FieldList<Item>;

    constexpr RenderItem item() const { return RenderItem(get<Item>()); }
};

template <RenderItem item>
struct RenderItemMark : Constant<29, 3, std::uint64_t(item)> {};

/// Points at a block of primitive state.
struct StatePointer : Word<StatePointer> {
    struct Item : RenderItemMark<RenderItem::statePointer> {};
    struct Words : Field<8, 8> {};
    using Fields = FieldList<Item, AddressHighBits, Words>;
};

/// With the rest of the address.
struct PrimitiveStateAddress {
    static constexpr PrimitiveStateAddress of(std::uint64_t address, std::uint64_t bytes) {
        return {StatePointer{}.set<AddressHighBits>(address).set<StatePointer::Words>(bytes / 4),
                std::uint32_t(address)};
    }
    StatePointer pointer;
    std::uint32_t addressLow = 0;  ///< a multiple of 4
};

/// First word of a block of primitive state: one flag for each kind of word that follows.
struct PrimitiveStateKinds : Word<PrimitiveStateKinds> {
    struct BeforeTableIndices : Field<0, 8> {};
    struct TableIndices : Flag<8> {};
    struct Viewports : Field<9, 9> {};
    struct Varyings : Field<18, 2> {};  ///< two words
    struct Primitives : Field<20, 3> {};
    struct FragmentProgram : Flag<23> {};  ///< four words
    struct Outputs : Field<24, 4> {};
    struct AmplifiedVaryings : Flag<28> {};  ///< two words
    struct Control : Field<29, 3> {};
    using Fields = FieldList<BeforeTableIndices, TableIndices, Viewports, Varyings, Primitives,
                             FragmentProgram, Outputs, AmplifiedVaryings, Control>;

    // Single flags of these fields: for the words that encoders fill,
    struct DrawRasterControl : Flag<0> {};
    struct DrawFrontFace : Flag<2> {};
    struct DrawFrontStencil : Flag<4> {};
    struct DrawBackFace : Flag<5> {};
    struct DrawBackStencil : Flag<7> {};
    struct DrawPrimitiveControl : Flag<21> {};
    struct DrawTagFlush : Flag<24> {};
    struct OutputSelects : Flag<17> {};
    struct Amplification : Flag<26> {};
    struct OutputSize : Flag<27> {};
    // and for those that pipelines fix.
    struct PipelineRasterControl : Flag<1> {};
    struct PipelineFrontFace : Flag<3> {};
    struct PipelineBackFace : Flag<6> {};
    struct DepthClamp : Flag<16> {};
    struct PipelinePrimitiveControl : Flag<22> {};
    struct PipelineTagFlush : Flag<25> {};
};

/// The draw's first entries in the scissor table and in the depth-bias table of the command.
struct TableIndices : Word<TableIndices> {
    struct Scissor : Field<0, 16> {};
    struct DepthBias : Field<16, 16> {};
    using Fields = FieldList<Scissor, DepthBias>;
};

/// Order between draws; without any other bit it does nothing. `Return` ends what a call began.
struct RenderBarrier : Word<RenderBarrier> {
    struct Item : RenderItemMark<RenderItem::barrier> {};
    struct Effects : Field<0, 27> {};
    struct Return : Flag<27> {};
    using Fields = FieldList<Item, Effects, Return>;
};
namespace renderBarriers {
inline constexpr auto betweenVertices = RenderBarrier{}.set<RenderBarrier::Effects>(0x1000960);
/// The same for what must be visible at once: of earlier draws, and of earlier encoders.
inline constexpr auto visibleVertices = RenderBarrier{}.set<RenderBarrier::Effects>(0x100097E);
inline constexpr auto visibleEncoders = RenderBarrier{}.set<RenderBarrier::Effects>(0x100017E);
/// Goes back behind the call that led here.
inline constexpr auto callEnd = RenderBarrier{}.set<RenderBarrier::Return>();
}  // namespace renderBarriers

/// New values for the vertex stage; they follow in the order of the flags.
struct StateUpdate : Word<StateUpdate> {
    struct Item : RenderItemMark<RenderItem::stateUpdate> {};
    struct RestartIndex : Flag<0> {};
    struct ProgramNeeds : Flag<1> {};
    struct Program : Flag<2> {};
    struct Outputs : Flag<3> {};  // two words
    struct Tessellator : Flag<4> {};
    struct Amplification : Flag<5> {};
    struct ProgramOnly : Flag<6> {};
    struct TessellationScale : Flag<7> {};
    using Fields = FieldList<Item, RestartIndex, ProgramNeeds, Program, Outputs, Tessellator,
                             Amplification, ProgramOnly, TessellationScale>;
};

/// Draws of primitives, with the address of the indices, and of patches, with that of the factors.
struct DrawWord : Word<DrawWord> {
    struct Primitive : Field<8, 8> {};
    struct Restart : Flag<16> {};
    struct IndexCode : Field<17, 2> {};  ///< 1: 16 bits; 2: 32 bits, or no indices
    struct Bounded : Flag<20> {};        ///< the last word says where the indices end
    struct Indexed : Flag<21> {};
    struct Direct : Field<22, 3> {};  ///< all set when the numbers follow
    struct Indirect : Flag<26> {};
    struct Item : Field<29, 3> {};
    using Fields = FieldList<AddressHighBits, Primitive, Restart, IndexCode, Bounded, Indexed,
                             Direct, Indirect, Item>;

    /// By the primitive type of the API.
    static constexpr std::uint8_t primitives[] = {0, 1, 3, 6, 9};
    static constexpr DrawWord direct(std::uint64_t primitiveType) {
        return DrawWord{}
            .set<Item>(std::uint64_t(RenderItem::draw))
            .set<Direct>(7)
            .set<IndexCode>(2)
            .set<Primitive>(primitives[primitiveType]);
    }
    /// Three vertices each.
    static constexpr DrawWord rectangles() { return direct(0).set<Primitive>(13); }
    static constexpr DrawWord fromMemory(std::uint64_t primitiveType) {
        return direct(primitiveType).set<Direct>(0).set<Indirect>();
    }
    static constexpr DrawWord indexedFromMemory(std::uint64_t primitiveType,
                                                std::uint64_t indexType) {
        return directIndexed(primitiveType, indexType).set<Direct>(0).set<Indirect>();
    }
    static constexpr DrawWord directIndexed(std::uint64_t primitiveType, std::uint64_t indexType) {
        return direct(primitiveType).set<Indexed>().set<Bounded>().set<IndexCode>(indexType + 1);
    }
    constexpr std::uint64_t primitiveType() const {
        for (std::uint64_t type = 0; type < std::size(primitives); ++type) {
            if (primitives[type] == get<Primitive>()) return type;
        }
        return 0;
    }
};

struct PrimitiveDraw {
    DrawWord word;
    std::uint32_t vertexCount = 0, instanceCount = 0, firstVertex = 0;
};
static_assert(sizeof(PrimitiveDraw) == 16);

struct IndexedDraw {
    DrawWord word;
    std::uint32_t addressLow = 0;
    std::uint32_t indexCount = 0, instanceCount = 0;
    std::int32_t baseVertex = 0;
    std::uint32_t lastWord = 0;  ///< behind which no index is read
};
static_assert(sizeof(IndexedDraw) == 24);

/// The numbers of these lie in memory, as the API has them.
struct PrimitiveDrawFromMemory {
    DrawWord word;
    AddressHigh numbersHigh;
    std::uint32_t numbersLow = 0;
};
static_assert(sizeof(PrimitiveDrawFromMemory) == 12);

struct IndexedDrawFromMemory {
    DrawWord word;
    std::uint32_t addressLow = 0;
    AddressHigh numbersHigh;
    std::uint32_t numbersLow = 0;
    std::uint32_t lastWord = 0;
};
static_assert(sizeof(IndexedDrawFromMemory) == 20);

/// In front of indexed draws.
struct RestartIndexUpdate {
    StateUpdate update = StateUpdate{}.set<StateUpdate::RestartIndex>();
    std::uint32_t index = 0xFFFFFFFF;
};
static_assert(sizeof(RestartIndexUpdate) == 8);

/// A draw of patches, with the address of their factors.
struct PatchWord : Word<PatchWord> {
    struct Primitive : Constant<8, 8, 12> {};
    struct Direct : Constant<20, 9, 0x12F> {};
    struct Item : RenderItemMark<RenderItem::patches> {};
    using Fields = FieldList<AddressHighBits, Primitive, Direct, Item>;
};
struct FactorStride : Word<FactorStride> {
    struct Bytes : Field<0, 19, 2> {};  ///< from instance to instance
    using Fields = FieldList<Bytes>;
};
struct PatchDraw {
    PatchWord word;
    std::uint32_t addressLow = 0;
    std::uint32_t patchCount = 0, instanceCount = 0, firstPatch = 0, baseInstance = 0;
    FactorStride stride;
    std::uint32_t lastWord = 0;
};
static_assert(sizeof(PatchDraw) == 32);

/// Goes on at the address; a call comes back at the return word.
struct RenderLink : Word<RenderLink> {
    struct Item : RenderItemMark<RenderItem::link> {};
    struct Call : Flag<28> {};
    using Fields = FieldList<Item, Call, AddressHighBits>;
};

/// The whole item.
struct RenderJump {
    RenderLink link;
    std::uint32_t low = 0;

    static constexpr RenderJump to(std::uint64_t address) {
        return {RenderLink{}.set<AddressHighBits>(address), std::uint32_t(address)};
    }
};
static_assert(sizeof(RenderJump) == 8);

/// Word of a state update that names the vertex program: below 4 GiB, at a multiple of 64.
struct VertexProgram : Word<VertexProgram> {
    struct Needs : Field<0, 6> {};
    struct Address : Field<6, 26, 6> {};
    using Fields = FieldList<Needs, Address>;
};

struct RenderEnd : Word<RenderEnd> {
    struct Item : RenderItemMark<RenderItem::end> {};
    using Fields = FieldList<Item>;
};

/// Bytes of the item that starts with this word, itself included; 0 when no item does.
constexpr std::size_t renderItemBytes(std::uint32_t first) {
    switch (RenderItemWord::fromRaw(first).item()) {
        case RenderItem::statePointer:
        case RenderItem::link:
            return 8;
        case RenderItem::barrier:
        case RenderItem::end:
            return 4;
        case RenderItem::stateUpdate: {
            const auto update = StateUpdate::fromRaw(first);
            std::size_t words = 1 + update.get<StateUpdate::Outputs>();
            StateUpdate::Fields::each([&]<class Value>() {
                if (!Value::isConstant) words += update.get<Value>();
            });
            return 4 * words;
        }
        case RenderItem::draw: {
            const auto draw = DrawWord::fromRaw(first);
            const bool indexed = draw.get<DrawWord::Indexed>();
            if (draw.get<DrawWord::Indirect>()) return indexed ? 20 : 12;
            return indexed ? 24 : 16;
        }
        case RenderItem::patches:
            return DrawWord::fromRaw(first).get<DrawWord::Indirect>() ? 24 : 32;
    }
    return 0;
}

}  // namespace Zarn
