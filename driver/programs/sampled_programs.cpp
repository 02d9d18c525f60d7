/*
 * Records which programs a sampled encoder ran, in two places: fixed-size records that circle
 * through the tool's buffer and, when capturing, a table of address ranges with the binaries
 * behind them. The records carry the same encoder number that nameEncoder settles, so without a
 * sample buffer it has to run before anything is listed. beginCommand and endCommand decide
 * whether new address ranges belong to the open command or to the whole encoder.
 */
#include "driver/programs/sampled_programs.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "driver/device/device.h"
#include "driver/device/shader_sampling.h"
#include "driver/programs/program_variant.h"

namespace Zarn {

SampledPrograms::SampledPrograms(Device& device, bool captures) : _device(device) {
    auto& sampling = *device.shaderSampling;
    if (sampling.isMapped()) _identifier = sampling.takeEncoderIdentifier();
    if (captures) _table = platform::make<_TLQProgramAddressTable>();
}

void SampledPrograms::nameEncoder(EncoderIdentification& record) {
    _recordIdentifier = record.identifier[0];
    if (!_identifier) return;
    record.identifier[0] = *_identifier;
    record.identifier[1] = 1;  // it has one
}

// ---- The list

void SampledPrograms::listIn(GantrelTellanBuffer* buffer, std::uint64_t capacity) {
    _buffer = buffer && buffer->contents() ? buffer : nullptr;
    // Rounds down to whole records, so that a write at `_next` stays within the buffer.
    _capacity = _buffer ? std::min(capacity, buffer->length() / sizeof(ProgramInfo)) : 0;
    _next = 0;
}

// The two numbers change places: with an identifier of its own, the encoder's number goes into the
// first word and the invocation behind it; without one, the invocation goes first and the record's
// number behind it.
void SampledPrograms::list(ProgramInfoKind kind, const HeapBuffer& code, std::uint32_t invocation) {
    if (_capacity == 0) return;
    const auto encoder = _identifier.value_or(_recordIdentifier);
    const ProgramInfo info{ProgramInfoWord{}
                               .set<ProgramInfoWord::Kind>(std::uint8_t(kind))
                               .set<ProgramInfoWord::Number>(_identifier ? encoder : invocation),
                           _identifier ? invocation : encoder, code.gpuAddress(),
                           code.gpuAddress() + code.size()};
    auto* const first = static_cast<std::uint8_t*>(_buffer->contents());
    std::memcpy(first + _next * sizeof info, &info, sizeof info);
    // Wraps onto the oldest record: with a capacity of 3, the fourth program lands at 0 again.
    _next = (_next + 1) % _capacity;
}

// ---- The table

void SampledPrograms::beginCommand(std::string name) {
    // Without a table the count stays 0, which makes endCommand do nothing as well. A nested
    // command only raises the count, so its name is dropped and its programs join the outer group.
    if (!_table || _openCommands++ != 0) return;
    _table->perInvocationMappings.emplace_back();
    _commandName = std::move(name);
}

void SampledPrograms::endCommand() {
    if (_openCommands != 0 && --_openCommands == 0) _commandName.clear();
}

TLQProgramAddressTables& SampledPrograms::mappings() {
    return _openCommands != 0 ? _table->perInvocationMappings.back() : _table->encoderMappings;
}

// One set of identifiers serves all names, so a binary filed under one name is not filed again
// under another.
void SampledPrograms::addBinaries(const TLQPipelineBinaries& binaries) {
    for (const auto& [name, list] : binaries) {
        auto& known = _table->internalMappings[name];
        for (const auto& binary : list) {
            if (_binaries.insert(binary->uniqueIdentifier).second) known.push_back(binary);
        }
    }
}

void SampledPrograms::addProgram(const ProgramVariant& program, const std::string& name) {
    const auto& code = program.code.text;
    const auto& place =
        mappings().emplace_back(platform::make<_TLQProgramAddressTableMappedBinary>());
    place->mappedAddress = code.gpuAddress();
    place->mappedSize = code.size();
    place->binaryUniqueId = program.about.uniqueIdentifier;
    place->type = name;

    auto binary = platform::make<_TLQPipelineStateBinary>();
    binary->binary = shownCode(code, nullptr);
    binary->uniqueIdentifier = program.about.uniqueIdentifier;
    binary->debugIdentifier = program.about.identifier;
    addBinaries({{name, {std::move(binary)}}});
}

void SampledPrograms::addStateLoads(StateLoaderProgramsTracker& tracker, const std::string& name) {
    tracker.appendProgramAddressTables(_device, mappings(), _table->internalMappings, name);
}

Ref<_TLQProgramAddressTable> SampledPrograms::table() const {
    return _table ? _table : platform::make<_TLQProgramAddressTable>();
}

}  // namespace Zarn
