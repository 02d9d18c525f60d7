/*
 * Builds and fills the tables that programs call functions through. A table is a buffer with a
 * header, which holds buffer slots, followed by one 32-bit entry per function. Initialisation
 * makes the memory, takes an index from the device's pool, writes the table's address there and
 * enters the table in its pipeline's set; the destructor takes it out again. The setters write
 * straight into the mapped memory and take no lock, while the set and the reservations each have
 * their own.
 */
#include "driver/resources/function_table.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>

#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/resources/buffer.h"

// ---- Function handles

bool ZarnFenworFamilyFunctionHandle::initWithHandleType(std::uint32_t type, std::string name,
                                                        TLQHeld<GantrelTellanDevice> device,
                                                        std::uint64_t handle) {
    // Indexed by the handle type, so 0 to 3 are valid; a larger type is refused before anything is
    // stored.
    constexpr std::uint64_t functionTypes[] = {6, 6, TLQFunctionTypeVisible, 0};
    if (type >= std::size(functionTypes)) return false;
    _type = type;
    _handle = handle;
    return initWithFunctionType(functionTypes[type], std::move(name), std::move(device));
}

// Only handles of type 1 give their value out as a resource ID; the others report 0.
std::uint64_t ZarnFenworFamilyFunctionHandle::gpuResourceID() const {
    constexpr std::uint32_t resource = 1;
    return _type == resource ? _handle : 0;
}

namespace Zarn {

// Stage bit n becomes type n + 1, as compute has no bit and comes first: 1 gives vertex, 2
// fragment, 16 mesh. 32 would be type 6, past mesh, and 3 has two bits, so both give none.
std::optional<FunctionTableType> functionTableType(std::uint64_t stage) {
    if (stage == 0) return FunctionTableType::compute;
    const auto type = std::countr_zero(stage) + 1;
    if (!std::has_single_bit(stage) || type > int(FunctionTableType::mesh)) return std::nullopt;
    return FunctionTableType(type);
}

// A table already entered at this index is replaced, not kept beside the new one.
void FunctionTableSet::insert(std::uint32_t index, Table* table) {
    std::lock_guard lock(_lock);
    _tables[index] = table;
}

// If table A and then table B were entered at index 5, the entry watches B, and the end of A
// leaves it alone.
void FunctionTableSet::erase(std::uint32_t index, const Table* table) {
    std::lock_guard lock(_lock);
    const auto entry = _tables.find(index);
    if (entry != _tables.end() && entry->second.watches(table)) _tables.erase(entry);
}

// Returns strong references, so the tables stay alive while the caller works without the lock.
// They are moved out and not dropped here, since a table that died under the lock would call
// erase, which takes it too.
std::vector<Ref<FunctionTableSet::Table>> FunctionTableSet::tables() const {
    std::lock_guard lock(_lock);
    std::vector<Ref<Table>> living;
    for (const auto& [index, entry] : _tables) {
        if (auto table = entry.lock()) living.push_back(std::move(table));
    }
    return living;
}

void FunctionTableReservations::add(const std::uint64_t* indices, std::uint64_t count) {
    std::lock_guard lock(_lock);
    _indices.insert(_indices.end(), indices, indices + count);
}

// Portions added before the first table reach the pool in one call; later tables find the list
// empty. The lock is held during the reservation, so a table made at the same time waits and
// cannot take an index too early.
void FunctionTableReservations::apply(Mempool& pool) {
    std::lock_guard lock(_lock);
    if (_indices.empty()) return;
    pool.reserve(_indices.data(), _indices.size());
    _indices.clear();
}

}  // namespace Zarn

// ---- The table

using Zarn::FunctionTableHeader;

bool ZarnFenworFamilyVisibleFunctionTable::initWithDevice(ZarnFenworFamilyDevice* device,
                                                          std::uint64_t functionCount,
                                                          std::uint64_t options,
                                                          bool isSuballocDisabled,
                                                          std::uint64_t resourceIndex, Owner owner,
                                                          Zarn::FunctionTableType type) {
    auto& pool = device->impl()->pools->functionTables;
    // The reservations have to be in the pool before allocate, or this table could be given an
    // index that the application wants to name.
    device->impl()->functionTableReservations->apply(pool);
    if (!init(device, functionCount, options, isSuballocDisabled, type)) return false;
    _slot = pool.allocate(1, resourceIndex);
    if (!_slot) return false;
    // Programs know only the index, so the pool's entry has to lead to the memory.
    pool.write(_slot.index(), _res.baseAddress);
    // Set only after everything that can fail: the destructor reads the index and leaves the set
    // only if there is an owner.
    _owner = std::move(owner);
    if (_owner.tables) _owner.tables->insert(_slot.index(), this);
    return true;
}

// The part that initWithDevice and clone share: memory and an empty table, without index or owner.
bool ZarnFenworFamilyVisibleFunctionTable::init(ZarnFenworFamilyDevice* device,
                                                std::uint64_t functionCount, std::uint64_t options,
                                                bool isSuballocDisabled,
                                                Zarn::FunctionTableType type) {
    constexpr std::uint64_t alignment = 256;
    // The header stores the count in 32 bits. The limit also keeps the length below from
    // overflowing, as four bytes times the largest count fit easily into 64 bits.
    if (functionCount > std::numeric_limits<std::uint32_t>::max()) return false;
    const auto length = sizeof(FunctionTableHeader) + functionCount * sizeof(std::uint32_t);
    // The CPU writes the entries, whatever the storage mode.
    if (!Zarn::initBufferMemory(*this, device, length, alignment, 0,
                                options | TLQResourceOptionsMapForCPU, isSuballocDisabled, {})) {
        return false;
    }
    Zarn::fillBufferWords(*this, GantrelResourceKindFunctionTable);
    // An entry of 0 stands for no function, the same as setFunction writes for a null handle.
    std::memset(_res.virtualAddress, 0, length);
    header().functionCount = std::uint32_t(functionCount);
    // Empty buffer slots have a marker of their own, which has to be written after the memset.
    std::fill(std::begin(header().buffers), std::end(header().buffers),
              FunctionTableHeader::nullBuffer);

    _type = type;
    return true;
}

ZarnFenworFamilyVisibleFunctionTable::~ZarnFenworFamilyVisibleFunctionTable() {
    // Members are destroyed after this body, so the index and the set are still there. A clone has
    // no owner and skips this.
    if (_owner.tables) _owner.tables->erase(_slot.index(), this);
}

Ref<ZarnFenworFamilyVisibleFunctionTable> ZarnFenworFamilyVisibleFunctionTable::clone(
    ZarnFenworFamilyDevice* device, const HandleMap& cloneHandleMap) const {
    auto copy = platform::make<ZarnFenworFamilyVisibleFunctionTable>();
    const auto count = functionCount();
    if (!copy->init(device, count, 0, device->impl()->host.suballocationDisabled, _type)) {
        return nullptr;
    }
    // Takes over the header with its buffer slots and all old entries. Both tables have the same
    // count and therefore the same length.
    std::memcpy(copy->_res.virtualAddress, _res.virtualAddress, length());
    for (auto* entry = copy->functions(); entry != copy->functions() + count; ++entry) {
        // Entries of 0 and those missing from the map stay as they are; a null handle in the map
        // clears the entry. If the map turns 7 into 9 and 8 into null, the entries 7, 8, 0, 5
        // become 9, 0, 0, 5.
        const auto found = *entry ? cloneHandleMap.find(*entry) : cloneHandleMap.end();
        if (found == cloneHandleMap.end()) continue;
        *entry = found->second ? found->second->identifier() : 0;
    }
    return copy;
}

FunctionTableHeader& ZarnFenworFamilyVisibleFunctionTable::header() const {
    return *reinterpret_cast<FunctionTableHeader*>(_res.virtualAddress);
}

/// Not what the header says: programs could write there.
std::uint64_t ZarnFenworFamilyVisibleFunctionTable::functionCount() const {
    // Reverses the length computed in init: three functions add 12 bytes to the header, and 12 / 4
    // gives 3 again.
    return (length() - sizeof(FunctionTableHeader)) / sizeof(std::uint32_t);
}

std::uint32_t* ZarnFenworFamilyVisibleFunctionTable::functions() const {
    return reinterpret_cast<std::uint32_t*>(&header() + 1);
}

// ---- Entries

namespace {

/// Calls `set` with the position in the range and the index of each entry that exists.
template <class Set>
void eachIndex(TLQRange range, std::uint64_t count, Set set) {
    // Checked first so that the subtraction below cannot wrap. With 10 entries, a range of 5 from
    // 8 is cut to 2 and calls set(0, 8) and set(1, 9).
    if (range.location >= count) return;
    const auto length = std::min(range.length, count - range.location);
    for (std::uint64_t i = 0; i < length; ++i) set(i, range.location + i);
}

}  // namespace

void ZarnFenworFamilyVisibleFunctionTable::setValue(std::uint32_t value, std::uint64_t index) {
    if (index < functionCount()) functions()[index] = value;
}

void ZarnFenworFamilyVisibleFunctionTable::setValue(std::uint32_t value, TLQRange range) {
    eachIndex(range, functionCount(),
              [&](std::uint64_t, std::uint64_t index) { setValue(value, index); });
}

void ZarnFenworFamilyVisibleFunctionTable::setFunction(_TLQFunctionHandle* handle,
                                                       std::uint64_t index) {
    // The cast is unchecked: handles have to come from this driver.
    const auto* ours = static_cast<ZarnFenworFamilyFunctionHandle*>(handle);
    setValue(ours ? ours->identifier() : 0, index);
}

void ZarnFenworFamilyVisibleFunctionTable::setFunctions(_TLQFunctionHandle* const* handles,
                                                        TLQRange range) {
    // The caller's array is indexed from 0, whatever the range's location, and is not read beyond
    // the part that fits.
    eachIndex(range, functionCount(),
              [&](std::uint64_t i, std::uint64_t index) { setFunction(handles[i], index); });
}

void ZarnFenworFamilyVisibleFunctionTable::setBufferEntry(std::uint64_t index,
                                                          std::uint64_t entry) {
    if (index < FunctionTableHeader::bufferCount) header().buffers[index] = entry;
}

void ZarnFenworFamilyVisibleFunctionTable::setBuffer(GantrelTellanBuffer* buffer,
                                                     std::uint64_t offset, std::uint64_t index) {
    // Without a buffer the offset is ignored and the slot is marked empty.
    setBufferEntry(index, buffer ? buffer->gpuAddress() + offset : FunctionTableHeader::nullBuffer);
}

void ZarnFenworFamilyVisibleFunctionTable::setBuffers(GantrelTellanBuffer* const* buffers,
                                                      const std::uint64_t* offsets,
                                                      TLQRange range) {
    eachIndex(range, FunctionTableHeader::bufferCount, [&](std::uint64_t i, std::uint64_t index) {
        setBuffer(buffers[i], offsets[i], index);
    });
}

void ZarnFenworFamilyVisibleFunctionTable::setVisibleFunctionTable(
    GantrelTellanVisibleFunctionTable* table, std::uint64_t bufferIndex) {
    // A slot holds another table's index where a buffer would have its address, because programs
    // find tables by index.
    setBufferEntry(bufferIndex, table ? table->resourceIndex() : FunctionTableHeader::nullBuffer);
}

void ZarnFenworFamilyVisibleFunctionTable::setVisibleFunctionTables(
    GantrelTellanVisibleFunctionTable* const* tables, TLQRange bufferRange) {
    eachIndex(
        bufferRange, FunctionTableHeader::bufferCount,
        [&](std::uint64_t i, std::uint64_t index) { setVisibleFunctionTable(tables[i], index); });
}

std::uint64_t ZarnFenworFamilyVisibleFunctionTable::bufferAddressAtIndex(
    std::uint64_t index) const {
    // An index out of range and an empty slot both give 0, so the marker never gets out to
    // callers. A slot set to a table returns that table's index.
    if (index >= FunctionTableHeader::bufferCount) return 0;
    const auto entry = header().buffers[index];
    return entry == FunctionTableHeader::nullBuffer ? 0 : entry;
}
