/*
 * Checks visible function tables through the memory that the GPU reads: a header with buffer
 * slots, followed by one 32-bit value for each function. The fixture makes tables on one device
 * and enters them in a shared set. The tests then cover the initial contents, writes that reach
 * past the end, clones with replaced functions, resource indices chosen by the caller, and the
 * mapping from stage numbers to table types.
 */
#include "driver/resources/function_table.h"

#include <gtest/gtest.h>

#include "driver/resources/buffer.h"
#include "tests/device/new_device.h"

namespace Zarn {
namespace {

struct FunctionTables : testing::Test {
    using Table = ZarnFenworFamilyVisibleFunctionTable;

    const Ref<ZarnFenworDevice> device = newDevice();
    const std::shared_ptr<FunctionTableSet> set = std::make_shared<FunctionTableSet>();

    // Returns null where initialization fails. Index 0 lets the device choose the resource index,
    // any other value names it.
    Ref<Table> newTable(std::uint64_t functionCount, std::uint64_t index = 0,
                        std::uint64_t options = 0) const {
        auto table = platform::make<Table>();
        const bool initialized =
            table->initWithDevice(device.get(), functionCount, options, false, index,
                                  {nullptr, set}, FunctionTableType::fragment);
        return initialized ? table : nullptr;
    }
    Ref<ZarnFenworFamilyFunctionHandle> newHandle(std::uint64_t value) const {
        auto handle = platform::make<ZarnFenworFamilyFunctionHandle>();
        handle->initWithHandleType(2, "function", device, value);
        return handle;
    }
    static const FunctionTableHeader& header(const Ref<Table>& table) {
        return *static_cast<const FunctionTableHeader*>(table->contents());
    }
    static std::vector<std::uint32_t> functions(const Ref<Table>& table) {
        // The functions start right behind the header, so the header's size fixes where they lie.
        const auto* first = reinterpret_cast<const std::uint32_t*>(&header(table) + 1);
        return {first, first + header(table).functionCount};
    }
};

TEST_F(FunctionTables, BeginEmptyWhateverTheMemoryHeld) {
    for (const std::uint64_t count : {0, 3, 5000}) {
        auto table = newTable(count);
        ASSERT_TRUE(table);
        // Nonzero values, so that memory used again without clearing would show. With a count of 0
        // the range is empty and must be harmless.
        table->setValue(7, TLQRange{0, count});
        table = newTable(count, 0, TLQResourceOptionsStorageModePrivate);
        // 256 bytes of header and four for each function: 256 for none, 268 for 3, 20256 for 5000.
        EXPECT_EQ(table->length(), 256 + 4 * count);
        EXPECT_EQ(functions(table), std::vector<std::uint32_t>(count));
        // An empty buffer slot is not zero in memory, but it is reported as address 0.
        EXPECT_EQ(header(table).buffers[30], 0x1166BB00u);
        EXPECT_EQ(table->bufferAddressAtIndex(30), 0u);
        EXPECT_EQ(table->_res.lengthWord.get<GantrelResourceLength::Kind>(), 4u);
        // The pool entry at the table's resource index leads back to the table through its unique
        // identifier.
        EXPECT_EQ(device->impl()->pools->functionTables.read<std::uint64_t>(
                      std::uint32_t(table->resourceIndex())),
                  table->uniqueIdentifier());
    }
}

TEST_F(FunctionTables, TakeOnlyEntriesThatTheyHave) {
    const auto table = newTable(3), other = newTable(1);
    const auto handle = newHandle(0x1234);
    _TLQFunctionHandle* const handles[] = {handle.get(), nullptr, handle.get()};
    // The range asks for entries 1 to 3, but 2 is the last. Entry 1 gets 0x1234, the null handle
    // leaves 0 in entry 2, and the third handle is dropped.
    table->setFunctions(handles, {1, 3});
    table->setValue(9, 3);
    // The end of this range wraps around to 1, so a check of start plus length alone would let it
    // through.
    table->setValue(8, TLQRange{~0ull, 2});
    EXPECT_EQ(functions(table), (std::vector<std::uint32_t>{0, 0x1234, 0}));

    table->setVisibleFunctionTable(other.get(), 30);
    // Slot 30 is the last. A write to slot 31 must not spill into the functions behind the header.
    table->setVisibleFunctionTable(other.get(), 31);
    // A table in a buffer slot is stored by its resource index, not by an address.
    EXPECT_EQ(table->bufferAddressAtIndex(30), other->resourceIndex());
    EXPECT_EQ(table->bufferAddressAtIndex(31), 0u);
    EXPECT_EQ(functions(table)[0], 0u);

    const auto buffer = platform::make<ZarnFenworFamilyBuffer>();
    ASSERT_TRUE(buffer->initWithDevice(device.get(), 64, 1, 0, 0, false, {}));
    table->setBuffer(buffer.get(), 16, 0);
    EXPECT_EQ(table->bufferAddressAtIndex(0), buffer->gpuAddress() + 16);
    // Without a buffer the offset must not count, or the slot would hold address 16.
    table->setBuffer(nullptr, 16, 0);
    EXPECT_EQ(table->bufferAddressAtIndex(0), 0u);
}

TEST_F(FunctionTables, ACloneCallsTheNewFunctions) {
    const auto table = newTable(4);
    for (std::uint32_t i = 0; i < 4; ++i) table->setValue(10 * i, i);
    // The map goes from old value to new handle: 10 becomes 11, 20 has no handle and becomes 0,
    // while 0 and 30 are not in the map and stay.
    const auto clone = table->clone(device.get(), {{10, newHandle(11)}, {20, nullptr}});
    EXPECT_EQ(functions(clone), (std::vector<std::uint32_t>{0, 11, 0, 30}));
    // A clone takes no resource index and does not enter the set, which still holds just the
    // original.
    EXPECT_EQ(clone->resourceIndex(), 0u);
    EXPECT_EQ(set->tables().size(), 1u);
}

TEST_F(FunctionTables, NamedIndicesAreKeptForThoseWhoNameThem) {
    const std::uint64_t first[] = {1, 3}, second[] = {2};
    device->reserveResourceIndicesForResourceType(TLQResourceTypeVisibleFunctionTable, first, 2);
    device->reserveResourceIndicesForResourceType(TLQResourceTypeIntersectionFunctionTable, second,
                                                  1);
    // Both kinds of table draw on the same indices, so 1, 2 and 3 are taken and 4 is the first
    // free one.
    EXPECT_EQ(newTable(1)->resourceIndex(), 4u);
    EXPECT_EQ(newTable(1, 2)->resourceIndex(), 2u);

    auto table = newTable(1, 2);
    const auto successor = newTable(1, 2);
    // Two tables shared index 2. The end of the older one must not take its successor out of the
    // set.
    table = nullptr;
    EXPECT_EQ(set->tables(), std::vector{successor});
}

TEST_F(FunctionTables, BelongToOneStage) {
    EXPECT_EQ(functionTableType(0), FunctionTableType::compute);
    EXPECT_EQ(functionTableType(2), FunctionTableType::fragment);
    EXPECT_EQ(functionTableType(4), FunctionTableType::tile);
    EXPECT_FALSE(functionTableType(3));
    // Cut to 32 bits this would be 0 and pass for compute, so the whole value has to be compared.
    EXPECT_FALSE(functionTableType(1ull << 40));
}

}  // namespace
}  // namespace Zarn
