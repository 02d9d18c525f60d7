/*
 * Runs one calculation on the CPU in place of the GPU and keeps a second copy of what it should
 * leave in memory. WayProgram describes a program with its metadata and linked function, and run()
 * does its work at each launch. WayMemory picks pieces for a step, writes the arguments that run()
 * will load, and applies the same change to its expected numbers. Steps have to take effect in the
 * order of the step() calls, since each may read what an earlier one wrote.
 */
#include "tests/support/argument_ways.h"

namespace Zarn {

// ---- Programs

void WayProgram::run(platform::gpu::Launch& launch) const {
    Arguments arguments;
    // These registers were filled by the load operation that describe() puts into the metadata, so
    // both have to agree on firstRegister and the layout of Arguments.
    std::memcpy(&arguments, &launch.uniforms[firstRegister], sizeof arguments);
    const auto find = [&]<class Number>(Way way, std::uint32_t slot, std::uint64_t address) {
        if (way == Way::bound) return launch.buffer<Number>(slot);
        if (way == Way::byAddress) return launch.at<Number>(address);
        // One step more than by address: the table at globalsSlot holds an address for each slot.
        return launch.at<Number>(launch.buffer<const std::uint64_t>(globalsSlot)[slot]);
    };
    const auto value = values == Way::inArguments ? arguments.value
                                                  : find.operator()<const std::uint32_t>(
                                                        values, valuesSlot, arguments.values)[0];
    const auto added = value + launch.at<const std::uint32_t>(constantAddress)[0];
    const auto changed = find.operator()<std::uint32_t>(data, dataSlot, arguments.data);
    // Unsigned, so it wraps as in WayMemory::step(). With a value of 7 and a constant of 2, a 5
    // becomes 5 * 3 + 9 = 24.
    for (std::uint32_t i = 0; i < numbers; ++i) changed[i] = changed[i] * 3 + added;
}

platform::FunctionDescription WayProgram::describe(const std::string& name) const {
    platform::FunctionDescription description{.name = name};
    if (data == Way::bound) description.buffers.push_back(dataSlot);
    if (values == Way::bound) {
        description.buffers.push_back(valuesSlot);
        description.readOnlyBuffers.push_back(valuesSlot);
    }
    if (calls()) description.buffers.push_back(globalsSlot);
    description.more = [number = constant](platform::ReplyImage& image) {
        constexpr std::uint8_t fromBuffer = LoadOperation::fromBuffer;
        // 32 bytes are 8 words, which fill registers 64 to 71; uniformRegisters is therefore 72.
        constexpr std::uint32_t words = sizeof(Arguments) / 4;
        auto& program = image.metadata("__GPU_METADATA").table(0);
        program.set(ProgramField::uniformRegisters, firstRegister + words)
            .append(ProgramField::loadOperations)
            .set(0, fromBuffer)
            .set(1, argumentsSlot)
            .set(2, words)
            .set(3, firstRegister)
            .set(4, 0u);
        std::vector<std::uint8_t> bytes(sizeof number);
        std::memcpy(bytes.data(), &number, sizeof number);
        image.section({"__TEXT", "__const"}, bytes);
    };
    // Reads the program at launch, not now, so a constantAddress that is set after this call still
    // counts. The constant above is copied instead.
    description.runs = [this](platform::gpu::Launch& launch) { run(launch); };
    return description;
}

Ref<TLQLinkedFunctions> WayProgram::linkedFunctions(ZarnFenworDevice& device,
                                                    const std::string& name) const {
    if (!calls()) return nullptr;
    const bool writes = data == Way::byFunction, reads = values == Way::byFunction;
    // One bit for each slot: data alone gives 1, values alone 2, both 3.
    const auto bound = std::uint64_t(writes) << dataSlot | std::uint64_t(reads) << valuesSlot;
    const auto describe = [=](platform::ReplyImage& image) {
        image.symbolMetadata(name)
            .table(0)
            .set(ProgramField::globalBuffers, bound)
            .set(ProgramField::writesMemory18, writes);
    };
    const auto library = TLQLibrary::describe(
        &device, {{.name = name, .type = TLQFunctionTypeVisible, .more = describe}});
    const auto function = library->newFunctionWithName(name);
    device.compileVisibleFunction(function.get(), nullptr, nullptr);
    auto linked = platform::make<TLQLinkedFunctions>();
    linked->binaryFunctions = {function};
    return linked;
}

// ---- Memory

WayMemory::WayMemory(const Ref<ZarnFenworDevice>& device, std::uint32_t seed) : random(seed) {
    constexpr std::uint64_t ownMemory = 1 << 20;  // pieces so large share none
    TLQHeapDescriptor descriptor;
    descriptor.size = ownMemory;
    descriptor.resourceOptions = TLQResourceOptionsHazardTrackingModeTracked;
    heap = device->newHeapWithDescriptor(&descriptor);
    for (std::uint32_t i = 0; i < heapPieces + otherPieces; ++i) {
        // The index alone tells where a piece lies, and declare() relies on it: the heap's pieces
        // have to come first.
        pieces.push_back(i < heapPieces ? heap->newBufferWithLength(4 * WayProgram::numbers,
                                                                    descriptor.resourceOptions)
                                        : device->newBufferWithLength(ownMemory, 0));
        auto& expected = _expected.emplace_back();
        for (auto& number : expected) number = std::uint32_t(random());
        // Both copies start out equal. Only the first 256 bytes of a piece are filled, however
        // large it is.
        std::memcpy(pieces.back()->contents(), expected.data(), sizeof expected);
    }
    arguments = device->newBufferWithLength(ownMemory, 0);
}

WayMemory::Step WayMemory::step(const WayProgram& program) {
    const auto count = std::uint32_t(pieces.size());
    const auto data = std::uint32_t(below(count));
    // An offset of 1 to count - 1 never leads back to data. Of 6 pieces, with data 4 and a draw of
    // 3, it is 8 % 6 = 2.
    const auto values = std::uint32_t((data + 1 + below(count - 1)) % count);
    // Drawn even if the program does not use it, so that the later choices of a seed do not depend
    // on the ways.
    const auto value = std::uint32_t(random());
    const WayProgram::Arguments found{
        pieces[data]->gpuAddress(), pieces[values]->gpuAddress(), value, {}};
    // Each step has 32 bytes of its own, as the GPU may read them much later. The buffer has room
    // for 32768 steps in a round.
    const Step step{&program, data, values, sizeof found * _nextArguments++};
    std::memcpy(static_cast<std::uint8_t*>(arguments->contents()) + step.arguments, &found,
                sizeof found);
    text << "ways " << int(program.data) << ' ' << int(program.values) << ", pieces " << data << ' '
         << values << '\n';
    // Taken before the loop below, from what all earlier steps have left in the piece.
    const auto added =
        (program.values == Way::inArguments ? value : _expected[values][0]) + program.constant;
    for (auto& number : _expected[data]) number = number * 3 + added;
    return step;
}

void WayMemory::beginRound() {
    text.str("");
    // The next steps overwrite the arguments from the start. Pieces and expected numbers stay as
    // they are and carry over into the next round.
    _nextArguments = 0;
}

bool WayMemory::isEqual() const {
    // Looks at every piece, so a write to one that no step chose shows as well. The GPU has to be
    // done with them.
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        const auto& expected = _expected[i];
        if (std::memcmp(pieces[i]->contents(), expected.data(), sizeof expected) != 0) return false;
    }
    return true;
}

}  // namespace Zarn
