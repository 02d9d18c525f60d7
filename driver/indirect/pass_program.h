/// What commands of indirect command buffers take from the pass that runs them: copies of its
/// tables, and a state-load program that hands these over. The hardware runs it together with the
/// programs of the commands.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "driver/indirect/state_load_program.h"
#include "driver/programs/argument_gathering.h"
#include "driver/submission/data_buffers.h"

namespace Zarn {

class PassProgram {
public:
    using ABI = IndirectExecutionCommonGen4::ABI;

    /// `tables`: where the copies go.
    PassProgram(DataBufferAllocator& buffers, eZarnDataBufferPools tables)
        : _buffers(buffers), _tablePool(tables) {}

    /// What the driver tells the programs of a stage: its buffers, and its whole table.
    template <class DriverTable>
    void addStage(const DriverTable& driver) {
        constexpr std::size_t bytes = (DriverTable::slotCount - ofApplication) * 8;
        const auto room = _buffers.allocate(_tablePool, bytes + sizeof driver, 8);
        std::memcpy(room.cpu, &driver.buffers[ofApplication], bytes);
        std::memcpy(room.cpu + bytes, &driver, sizeof driver);
        _program.tables.pass = room.gpu;
    }
    /// For commands without buffers of their own.
    template <class DriverTable>
    void addBuffers(const ArgumentSources& user, const DriverTable& driver) {
        std::array<std::uint64_t, firstOfPass> addresses{};
        copy(addresses, user.arrays[DriverArgumentOffset::program]);
        std::copy_n(driver.buffers.begin(), ofApplication, addresses.end() - ofApplication);
        _program.tables.buffers = store(addresses);
    }
    void addAttributeStrides(const ArgumentSources& user) {
        std::array<std::uint32_t, firstOfPass - ofApplication> strides{};
        copy(strides, user.arrays[DriverArgumentOffset::attributeStrides]);
        _program.tables.attributeStrides = store(strides);
    }
    /// For commands without a pipeline of their own: the program of this one, and its tables.
    void goOnAt(std::uint64_t program, const IndirectPipelineWords& tables, ABI abi) {
        _program.tables.pipeline = store(tables);
        _program.branch = BranchInstruction(program);
        _program.abi = abi;
    }
    void setTileMemory(const LocalMemoryWords& memory) { _program.localMemory = memory; }

    /// Answers its address.
    std::uint64_t write(eZarnDataBufferPools pool) {
        constexpr std::size_t alignment = 64;
        const auto room = _buffers.allocate(pool, IndirectStateLoad::size, alignment);
        IndirectExecutionCommonGen4::emitABIStateLoadProgram(_program, room.cpu);
        return room.gpu;
    }

private:
    /// The driver's table begins with the last buffers of the application.
    static constexpr std::uint32_t firstOfPass = 35, ofApplication = 4;

    template <class Table>
    std::uint64_t store(const Table& table) {
        const auto room = _buffers.allocate(_tablePool, sizeof table, 8);
        std::memcpy(room.cpu, &table, sizeof table);
        return room.gpu;
    }
    /// Tables of version 4 can be shorter.
    template <class Word, std::size_t Count>
    static void copy(std::array<Word, Count>& destination, const ArgumentSources::Array& source) {
        const auto bytes = std::min<std::size_t>(source.bytes, sizeof destination);
        if (bytes != 0) std::memcpy(destination.data(), source.start, bytes);
    }

    DataBufferAllocator& _buffers;
    const eZarnDataBufferPools _tablePool;
    IndirectExecutionCommonGen4::CommandProgram _program{.abi = ABI::inheritedProgram,
                                                         .tables = {}};
};

}  // namespace Zarn
