/// What a sampled encoder tells tools of the programs that it runs. Samples of the GPU only say
/// which encoder and which address they are of; a list in the tool's own buffer and a table that
/// the encoder hands over in the end say whose code lies there.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_set>
#include <utility>

#include "driver/hardware/kernel_records.h"
#include "driver/hardware/shader_sample.h"
#include "driver/programs/state_loader_programs_tracker.h"
#include "driver/resources/heap.h"
#include "platform/gantrel/resource.h"

namespace Zarn {

class SampledPrograms {
public:
    /// `captures`: the encoder makes the table.
    SampledPrograms(Device& device, bool captures);

    /// Samples know the encoder by a number in its records: one of their own, or, without a sample
    /// buffer, what the records carry anyway.
    void nameEncoder(EncoderIdentification& record);

    // ---- The list

    /// The last `capacity` programs stay in the buffer; without one there is no list.
    void listIn(GantrelTellanBuffer* buffer, std::uint64_t capacity);
    void list(ProgramInfoKind kind, const HeapBuffer& code) { list(kind, code, _invocation); }
    void listOfPass(ProgramInfoKind kind, const HeapBuffer& code) {
        list(kind, code, ProgramInfo::wholePass);
    }
    /// What is listed afterwards ran later.
    void nextInvocation() { ++_invocation; }

    // ---- The table

    bool captures() const { return bool(_table); }
    /// Until its end, everything belongs to one command of the application. Those that run programs
    /// of the driver have a name. Commands in a command are part of it.
    void beginCommand(std::string name = {});
    void endCommand();
    const std::string& commandName() const { return _commandName; }

    /// Of the open command, or of the whole encoder.
    TLQProgramAddressTables& mappings();
    /// Each once.
    void addBinaries(const TLQPipelineBinaries& binaries);
    /// A program of the driver itself, by the name of its kind.
    void addProgram(const ProgramVariant& program, const std::string& name);
    /// What the tracker has seen since the last call. `name`: see there.
    void addStateLoads(StateLoaderProgramsTracker& tracker, const std::string& name = {});
    /// What there is by now. The encoder goes on filling it until its pass ends, which may be later
    /// than the encoder.
    Ref<_TLQProgramAddressTable> table() const;

private:
    void list(ProgramInfoKind kind, const HeapBuffer& code, std::uint32_t invocation);

    Device& _device;
    std::optional<std::uint32_t> _identifier;  ///< only while there is a sample buffer
    std::uint32_t _recordIdentifier = 0;

    Ref<GantrelTellanBuffer> _buffer;
    std::uint64_t _capacity = 0, _next = 0;  ///< in programs
    std::uint32_t _invocation = 0;

    Ref<_TLQProgramAddressTable> _table;
    std::unordered_set<std::uint64_t> _binaries;
    std::string _commandName;
    unsigned _openCommands = 0;
};

/// A command, as long as this exists.
class SampledCommand {
public:
    explicit SampledCommand(SampledPrograms& programs, std::string name = {})
        : _programs(programs) {
        _programs.beginCommand(std::move(name));
    }
    ~SampledCommand() { _programs.endCommand(); }
    SampledCommand(const SampledCommand&) = delete;
    SampledCommand& operator=(const SampledCommand&) = delete;

private:
    SampledPrograms& _programs;
};

}  // namespace Zarn
