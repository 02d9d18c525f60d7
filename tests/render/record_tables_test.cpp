/*
 * Fills the scissor and depth bias tables of a render record to their limits and checks what
 * happens when the memory at hand runs out. Each entry carries its own index, so that reading a
 * table back shows whether its entries survived a move. A table has to begin before entries are
 * added.
 */
#include "driver/render/record_tables.h"

#include "tests/render/open_pass.h"

namespace Zarn {
namespace {

using IPFEncoderGen4::ScissorBits, IPFEncoderGen4::DepthBiasBits;

class RecordTables : public OpenPass {
protected:
    /// Adds what one table holds; answers how much that was.
    template <class Table, class Entry>
    static std::uint32_t fill(Table& table, Entry entry, float Entry::*number) {
        while (!table.isFull()) {
            entry.*number = float(table.count());
            table.add(entry);
        }
        return table.count();
    }
    template <class Table, class Entry>
    static void expectNumbers(const Table& table, float Entry::*number) {
        for (std::uint32_t i = 0; i < table.count(); ++i) {
            ASSERT_EQ(atAddress<Entry>(table.address() + i * sizeof(Entry)).*number, float(i));
        }
    }
    ScissorTable scissors{context.buffers};
    DepthBiasTable depthBiases{context.buffers};
};

TEST_F(RecordTables, MoveWhenTheyOutgrowTheirMemory) {
    context.buffers.advance(poolScissors, 1600);  // of an earlier record
    ASSERT_TRUE(endRecord());
    beginRecord();
    scissors.begin();
    depthBiases.begin();
    const auto start = scissors.address();
    EXPECT_EQ(fill(scissors, ScissorBits{}, &ScissorBits::nearDepth), 65520u);
    EXPECT_EQ(fill(depthBiases, DepthBiasBits{}, &DepthBiasBits::clamp), 65535u);
    EXPECT_NE(scissors.address(), start);
    expectNumbers(scissors, &ScissorBits::nearDepth);
    expectNumbers(depthBiases, &DepthBiasBits::clamp);
    EXPECT_TRUE(endRecord());
}

TEST_F(RecordTables, StayInPlaceWhenOthersKnowTheirEntries) {
    context.buffers.advance(poolScissors, 1600);
    ASSERT_TRUE(endRecord());
    beginRecord();
    // With true the table must not move, so it is full as soon as the memory at its first address
    // is.
    scissors.begin(true);
    const auto start = scissors.address();
    fill(scissors, ScissorBits{}, &ScissorBits::nearDepth);
    EXPECT_EQ(scissors.address(), start);
}

TEST_F(RecordTables, WhatFindsNoRoomIsNotDrawn) {
    scissors.begin();
    // This is more than the 65520 entries a scissor table took above. The surplus finds no place,
    // and the record reports that when it ends.
    for (std::uint32_t i = 0; i < 70000; ++i) scissors.add({});
    EXPECT_FALSE(endRecord());
}

}  // namespace
}  // namespace Zarn
