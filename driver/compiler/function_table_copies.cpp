/*
 * Clones each table of a set with other handles and records the address of each clone in one
 * array, which use makes resident together with the clones.
 */
#include "driver/compiler/function_table_copies.h"

#include <algorithm>

#include "driver/device/fenwor_device.h"
#include "driver/submission/context_common.h"

namespace Zarn {

std::shared_ptr<FunctionTableCopies> FunctionTableCopies::make(const FunctionTableSet& originals,
                                                               const HandleMap& handles) {
    const auto tables = originals.tables();
    if (tables.empty()) return nullptr;
    auto& device = *static_cast<ZarnFenworFamilyDevice*>(tables.front()->device());
    // The array is indexed by resource index, so the highest one sets its size, not the number of
    // tables. Tables at 2 and 5 need 6 entries, or 48 bytes.
    std::uint64_t last = 0;
    for (const auto& table : tables) last = std::max(last, table->resourceIndex());
    std::shared_ptr<FunctionTableCopies> copies(new FunctionTableCopies);
    copies->_array = platform::make<ZarnBuffer>();
    if (!copies->_array->initUntrackedInternalBufferWithDevice(
            &device, (last + 1) * sizeof(std::uint64_t), 0, ZarnBuffer::indexPoolType)) {
        return nullptr;
    }
    auto* const entries = static_cast<std::uint64_t*>(copies->_array->contents());
    for (const auto& table : tables) {
        auto copy = table->clone(&device, handles);
        // One failed clone gives up the whole set, so no caller gets an array that lacks a table.
        if (!copy) return nullptr;
        entries[table->resourceIndex()] = copy->_res.baseAddress;
        copies->_tables.push_back(std::move(copy));
    }
    return copies;
}

std::uint64_t FunctionTableCopies::use(ContextCommon& context) {
    context.useDriverMemory(*_array);
    for (const auto& table : _tables) context.useDriverMemory(*table);
    return _array->gpuAddress();
}

}  // namespace Zarn
