/// Runs commands of indirect command buffers in a compute pass. They stay where they are: the pass
/// calls them. Before that, programs of the driver prepare them. Those of all executions between
/// two barriers run together, at the first of these executions: there the control stream makes a
/// detour through streams of their own.
#pragma once

#include <cstdint>

#include "driver/common/address_set.h"
#include "driver/hardware/indirect_command_buffer.h"
#include "driver/hardware/indirect_execution.h"
#include "driver/indirect/indirect_range.h"
#include "driver/programs/argument_gathering.h"
#include "driver/submission/data_buffers.h"

class GantrelTellanResource;
class ZarnFenworFamilyIndirectCommandBuffer;

namespace Zarn {

class ComputeContext;

/// What the pass has for commands that do not bring it along.
struct InheritedState {
    ArgumentSources application;    ///< its tables
    std::uint64_t program = 0;      ///< address; 0 for commands with programs of their own
    std::uint32_t localMemory = 0;  ///< that threadgroups must ask for; 0: as they like
};

class ComputeIndirectExecutionContextGen4 {
public:
    explicit ComputeIndirectExecutionContextGen4(ComputeContext& context) : _context(context) {}

    /// `commands`: dispatches that may be executed. `pipeline`: the one that is set, as commands
    /// name it; they may inherit it.
    void execute(ZarnFenworFamilyIndirectCommandBuffer& commands, std::uint64_t pipeline,
                 const IndirectRange& range);

    /// In front of a barrier, and at the end of the pass: what comes later is prepared later.
    void close();
    /// Where the stream may go on elsewhere, or something else than a barrier orders the work.
    void finish();

private:
    void encode(ZarnFenworFamilyIndirectCommandBuffer& commands, std::uint64_t pipeline,
                const IndirectRange& range);
    /// Makes resident and counts what such commands need of the pass.
    InheritedState inherit(IndirectBufferFlags commands);
    void open();
    DataBufferSpan prepare(std::uint64_t commands, IndirectExecutionRecord record,
                           const IndirectRange& range);
    std::uint64_t passProgram(IndirectBufferFlags flags, const InheritedState& inherited);
    void endStream(eZarnDataBufferPools stream, Synchronise barrier, const DataBufferSpan& next);

    ComputeContext& _context;
    std::uint8_t* _link = nullptr;  ///< in the control stream, while there is something to prepare
    DataBufferSpan _behindLink, _commandsStream, _rangeStream;  ///< where they begin
    AddressSet _prepared;                                       ///< slots of commands
};

}  // namespace Zarn
