/// Tables through which programs call functions that are only known when they run. A table belongs
/// to a stage of a pipeline, which makes it; programs find it by its index.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "driver/hardware/function_table_layout.h"
#include "driver/resources/mempool.h"
#include "platform/gantrel/resource.h"
#include "platform/runtime/mutex.h"
#include "platform/tellan/tlq_states.h"

class ZarnFenworFamilyDevice;
class ZarnFenworFamilyVisibleFunctionTable;

/// A function that a pipeline has linked.
class ZarnFenworFamilyFunctionHandle final : public _TLQFunctionHandle {
public:
    /// `handle` is what tables hold for the function.
    bool initWithHandleType(std::uint32_t type, std::string name,
                            TLQHeld<GantrelTellanDevice> device, std::uint64_t handle);

    std::uint32_t identifier() const { return std::uint32_t(_handle); }
    std::uint64_t gpuResourceID() const override;
    std::uint64_t resourceIndex() const override { return 0; }

private:
    std::uint32_t _type = 0;
    std::uint64_t _handle = 0;
};

namespace Zarn {

enum class FunctionTableType : std::uint8_t { compute, vertex, fragment, tile, object, mesh };
/// For a stage as the API names it; none for several stages at once.
std::optional<FunctionTableType> functionTableType(std::uint64_t stage);

/// The tables that were made from a pipeline. They keep the pipeline, not the other way round.
class FunctionTableSet {
public:
    using Table = ZarnFenworFamilyVisibleFunctionTable;

    void insert(std::uint32_t index, Table* table);
    /// Unless another table has taken over the index, which the application may name.
    void erase(std::uint32_t index, const Table* table);
    std::vector<Ref<Table>> tables() const;

private:
    mutable platform::Mutex _lock;
    std::unordered_map<std::uint32_t, WeakRef<Table>> _tables;
};

/// Indices that the application wants to name itself. They come in several portions, but a pool
/// reserves only once.
struct FunctionTableReservations {
    void add(const std::uint64_t* indices, std::uint64_t count);
    /// Before a table takes an index.
    void apply(Mempool& pool);

private:
    platform::Mutex _lock;
    std::vector<std::uint64_t> _indices;
};

}  // namespace Zarn

class ZarnFenworFamilyVisibleFunctionTable final : public GantrelTellanVisibleFunctionTable {
public:
    struct Owner {
        Ref<platform::Object> pipelineState;
        std::shared_ptr<Zarn::FunctionTableSet> tables;  ///< of the pipeline
    };
    bool initWithDevice(ZarnFenworFamilyDevice* device, std::uint64_t functionCount,
                        std::uint64_t options, bool isSuballocDisabled, std::uint64_t resourceIndex,
                        Owner owner, Zarn::FunctionTableType type);

    using HandleMap = std::map<std::uint32_t, Ref<ZarnFenworFamilyFunctionHandle>>;
    /// A copy for a pipeline that linked its functions anew: its entries are the handles that stand
    /// in the map for the old ones. It has no index. None without memory.
    Ref<ZarnFenworFamilyVisibleFunctionTable> clone(ZarnFenworFamilyDevice* device,
                                                    const HandleMap& cloneHandleMap) const;

    // An index outside the table changes nothing.
    void setFunction(_TLQFunctionHandle* handle, std::uint64_t index) override;
    void setFunctions(_TLQFunctionHandle* const* handles, TLQRange range) override;
    void setBuffer(GantrelTellanBuffer* buffer, std::uint64_t offset, std::uint64_t index) override;
    void setBuffers(GantrelTellanBuffer* const* buffers, const std::uint64_t* offsets,
                    TLQRange range) override;
    void setVisibleFunctionTable(GantrelTellanVisibleFunctionTable* table,
                                 std::uint64_t bufferIndex) override;
    void setVisibleFunctionTables(GantrelTellanVisibleFunctionTable* const* tables,
                                  TLQRange bufferRange) override;
    void setValue(std::uint32_t value, std::uint64_t index) override;
    void setValue(std::uint32_t value, TLQRange range) override;

    std::uint64_t bufferAddressAtIndex(std::uint64_t index) const override;
    Zarn::FunctionTableType type() const { return _type; }
    std::uint64_t resourceIndex() const override { return _slot.index(); }
    /// What argument buffers hold: programs know a table by its index.
    std::uint64_t gpuAddress() const override { return _slot.index(); }
    std::uint64_t uniqueIdentifier() const override { return _res.baseAddress; }

private:
    ~ZarnFenworFamilyVisibleFunctionTable() override;

    bool init(ZarnFenworFamilyDevice* device, std::uint64_t functionCount, std::uint64_t options,
              bool isSuballocDisabled, Zarn::FunctionTableType type);
    Zarn::FunctionTableHeader& header() const;
    std::uint64_t functionCount() const;
    std::uint32_t* functions() const;
    void setBufferEntry(std::uint64_t index, std::uint64_t entry);

    Owner _owner;
    Zarn::FunctionTableType _type{};
    Zarn::RangeAllocation _slot;
};
