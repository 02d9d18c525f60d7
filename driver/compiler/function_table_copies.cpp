#include "driver/compiler/function_table_copies.h"

#include "driver/device/fenwor_device.h"
#include "driver/submission/context_common.h"
#include "platform/gantrel/command_storage.h"

namespace Zarn {

FunctionTableCopies::FunctionTableCopies(ZarnFenworFamilyDevice& device)
    : _pool(device, {.initialCount = 32, .growable = true, .entryBytes = {8}}, _generation) {}

std::shared_ptr<FunctionTableCopies> FunctionTableCopies::make(const FunctionTableSet& originals,
                                                               const HandleMap& handles) {
    const auto tables = originals.tables();
    if (tables.empty()) return nullptr;
    auto& device = *static_cast<ZarnFenworFamilyDevice*>(tables.front()->device());
    std::vector<std::uint64_t> indices;
    for (const auto& table : tables) indices.push_back(table->resourceIndex());
    std::shared_ptr<FunctionTableCopies> copies(new FunctionTableCopies(device));
    copies->_pool.prepare();
    copies->_pool.reserve(indices.data(), indices.size());
    for (const auto& table : tables) {
        auto copy =
            table->clone(&device, std::uint32_t(table->resourceIndex()), copies->_pool, handles);
        if (!copy) return nullptr;
        copies->_tables.push_back(std::move(copy));
    }
    return copies;
}

std::uint64_t FunctionTableCopies::use(ContextCommon& context) {
    std::array<Mempool::ChunkInfo, 3> arrays{};
    _pool.addToResourceList(arrays.data(), &context.storage.apiResources, nullptr,
                            context.storage.resourceList);
    for (const auto& table : _tables) context.useDriverMemory(*table);
    return arrays[0].gpuAddress;
}

}  // namespace Zarn
