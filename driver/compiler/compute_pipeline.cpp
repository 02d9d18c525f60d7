/*
 * Joins a program variant with its linked code and puts the result behind the platform's interface
 * for compute pipelines. ComputePipeline holds the limits, memory and functions that follow from
 * the two; it is made from a variant alone or by link, and clone and extend build new ones on the
 * same ways instead of changing their source. ZarnFenworFamilyComputePipeline owns one such
 * implementation and answers from it. Its initWithDevice has to succeed first, since methods such
 * as enumResources follow `_impl` without a check.
 */
#include "driver/compiler/compute_pipeline.h"

#include <algorithm>

#include "driver/common/bits.h"
#include "driver/common/signpost.h"
#include "driver/compiler/binary_function.h"
#include "driver/compiler/descriptor_conversion.h"
#include "driver/device/device.h"
#include "driver/device/fenwor_device.h"
#include "driver/programs/compute_variant.h"
#include "driver/submission/indirect_needs.h"

namespace Zarn {

// The parameter is empty after the move, so all later values are read through `variant`, which
// must therefore be initialized first.
ComputePipeline::ComputePipeline(std::shared_ptr<const ComputeProgramVariant> program)
    : variant(std::move(program)),
      maximumThreads(variant->maximumThreads),
      registers(variant->loadState.needs().temporaries),
      stackBytes(variant->loadState.needs().spillBytes),
      spill(variant->spill()),
      mostResources(variant->arguments.mostResources()) {
    // The state is filled even with nothing linked, so memoryOfThreads can read it for either kind
    // of pipeline.
    linked.state = variant->runtimeState(1);
    _memory.add(*variant);
}

// Starts as an unlinked pipeline and then takes the stricter value of each limit. A program for
// 1024 threads with libraries for 512 gets 512; a spill of 256 bytes with 640 bytes of linked
// stack gives 640.
ComputePipeline::ComputePipeline(std::shared_ptr<const ComputeProgramVariant> program,
                                 LinkedCode code)
    : ComputePipeline(std::move(program)) {
    maximumThreads = std::min(maximumThreads, code.state.maxTPTGFromDylibs);
    stackBytes = std::max(stackBytes, code.stackBytes());
    // `code` is given away here, so the limits above have to be read before.
    linked = std::move(code);
    _memory.add(linked);
}

std::unique_ptr<ComputePipeline> ComputePipeline::link(
    const std::shared_ptr<const ComputeProgramVariant>& program, const ProgramLinkage& linkage,
    std::string& error) {
    LinkedCode code;
    auto linked = linkProgram(program, linkage, code, error);
    if (!linked) return nullptr;
    // Checked against the limit of the program that linkProgram returned, before a pipeline is
    // built on it.
    if (!code.hasRoom(linked->stackLimit())) {
        error = "Compute pipeline exceeds available stack space";
        return nullptr;
    }
    auto pipeline = std::make_unique<ComputePipeline>(std::move(linked), std::move(code));
    pipeline->linkage = linkage;
    // Made last and from the pipeline's own members, because the local `linked` and `code` have
    // been moved into it.
    pipeline->functions = {*pipeline->variant, linkage, pipeline->linked,
                           &program->device.runtimeDevice};
    return pipeline;
}

// Repeats the way on which this pipeline was made: it links again if the linkage is needed and
// otherwise clones the variant. Null means failure; a reason given by link stays in the local
// string.
std::unique_ptr<ComputePipeline> ComputePipeline::clone() const {
    std::string error;
    auto wanted = linkage;
    wanted.isCopy = true;
    std::unique_ptr<ComputePipeline> copy;
    if (linkage.isNeededBy(*variant)) {
        copy = link(variant, wanted, error);
    } else if (auto program = variant->clone()) {
        copy = std::make_unique<ComputePipeline>(std::move(program));
    }
    if (!copy) return nullptr;
    // From here on the copy is tied to its source: it records the earlier code and the identifier
    // of the source's variant, and gets table copies with its own functions in place of the
    // source's.
    copy->comeFrom(*this);
    copy->linked.copied = linked.identifierOf(*variant);
    copy->tableCopies =
        FunctionTableCopies::make(*functionTables, copy->functions.inPlaceOf(functions));
    return copy;
}

// Links the same variant anew with a longer copy of the linkage. Successful linking is not enough:
// the result must also have all the functions that were asked for.
std::unique_ptr<ComputePipeline> ComputePipeline::extend(
    const std::vector<Ref<_TLQFunction>>& binaryFunctions, std::string& error) const {
    auto wanted = linkage;
    if (!wanted.addBinaryFunctions(variant->device.runtimeDevice, binaryFunctions)) return nullptr;
    auto extended = link(variant, wanted, error);
    if (!extended || !extended->functions.haveAll(binaryFunctions)) return nullptr;
    extended->comeFrom(*this);
    extended->functions.keep(functions, binaryFunctions);
    // The new pipeline refers to the same tables, unlike a clone, which gets copies.
    extended->functionTables = functionTables;
    return extended;
}

// One part is independent of the thread count, the other grows with it: 4096 bytes for the group
// and 32 for each of 64 threads make 4096 + 64 * 32 = 6144.
std::uint64_t ComputePipeline::memoryOfThreads(std::uint64_t threads) const {
    return variant->simdGroupMemory(linked.state) + threads * linked.state.maxLMSpillSize;
}

// Takes over the source's history and then adds the source itself, so that in a chain A, B, C the
// last knows both A and B. The assignment has to come first, as it would wipe out an entry added
// before it.
void ComputePipeline::comeFrom(const ComputePipeline& source) {
    _earlier = source._earlier;
    _earlier.add(source.variant, source.linkage, source.linked);
    _memory.add(_earlier);
}

void ComputePipeline::appendProgramAddressTables(TLQProgramAddressTables& tables,
                                                 const std::string& type) const {
    linked.appendProgramAddressTables(*variant, type, tables);
}

}  // namespace Zarn

// `_impl` is set before the steps that may fail, since the indirect part reads it. After a false
// return the object is to be dropped, as both callers here do.
bool ZarnFenworFamilyComputePipeline::initWithDevice(
    TLQHeld<GantrelTellanDevice> device, std::string label,
    std::unique_ptr<const Zarn::ComputePipeline> implementation, std::uint64_t resourceIndex) {
    _impl = std::move(implementation);
    if (!_TLQComputePipelineState::initWithDevice(std::move(device), std::move(label)))
        return false;
    if (_impl->variant->runsFromIndirectCommandBuffers) {
        auto& owner = _impl->variant->device;
        _indirect =
            Zarn::IndirectPipeline::make(owner, Zarn::indirectRecord(*_impl), resourceIndex);
        if (!_indirect) return false;
        // The spill is added to the device's needs only once the indirect record exists.
        owner.indirectNeeds->compute.add(_impl->spill);
    }
    return true;
}

void ZarnFenworFamilyComputePipeline::enumResources(
    const std::function<void(GantrelTellanResource&)>& visit) {
    _impl->enumResources(visit);
    // The indirect record belongs to this object and not to `_impl`, so it needs a visit of its
    // own.
    if (_indirect) visit(*_indirect->resource());
}

void ZarnFenworFamilyComputePipeline::emitLabel(bool isAgain) const {
    using namespace Zarn;
    if (!signpostsEnabled(SignpostCategory::ShaderTimeline)) return;
    const auto& program = _impl->variant->about;
    // A new one goes by the name of its function, if that has one.
    const std::string name = isAgain || program.label.empty() ? label() : program.label;
    if (name.empty()) return;
    SignpostEvent(SignpostCategory::ShaderTimeline, "ComputePipelineLabel", isAgain ? 12 : 1)
        .field("Label", name)
        .field("ID", program.identifier)
        .field("UniqueID", program.uniqueIdentifier)
        .field("RequestHash", program.requestHash)
        .emit();
}

// ---- What applications ask

std::uint64_t ZarnFenworFamilyComputePipeline::staticThreadgroupMemoryLength() const {
    return _impl->variant->staticThreadgroupMemory;
}

// Sample size is rounded up to 8 bytes, each side to a power of two and the number of samples to
// 16. For samples of 12 bytes and 20 by 10 this gives 16 * (32 * 16) = 8192 bytes. Without
// samples, or with an empty side, it is 0.
std::uint64_t ZarnFenworFamilyComputePipeline::imageblockMemoryLengthForDimensions(
    TLQSize dimensions) const {
    constexpr std::uint64_t mostSamples = 16384;  // of a side; nothing on this GPU is larger
    const std::uint64_t sampleBytes = _impl->variant->imageBlockSampleSize;
    if (sampleBytes == 0 || dimensions.width == 0 || dimensions.height == 0) return 0;
    const auto side = [=](std::uint64_t samples) {
        // The cap comes before the rounding and keeps the product of two huge sides from
        // overflowing.
        return Zarn::nextPowerOfTwo(std::min(samples, mostSamples));
    };
    return Zarn::roundUp(sampleBytes, 8) *
           Zarn::roundUp(side(dimensions.width) * side(dimensions.height), 16);
}

std::uint64_t ZarnFenworFamilyComputePipeline::getComputeKernelTelemetryID() const {
    return _impl->variant->about.identifier;
}

// Without an indirect record this is an address in host memory, unique only as long as the
// implementation lives.
std::uint64_t ZarnFenworFamilyComputePipeline::uniqueIdentifier() const {
    return _indirect ? _indirect->gpuAddress() : reinterpret_cast<std::uintptr_t>(_impl.get());
}

std::uint64_t ZarnFenworFamilyComputePipeline::allocatedSize() const {
    return _impl->variant->allocatedBytes() +
           (_indirect ? sizeof(Zarn::IndirectPipelineRecord) : 0);
}

Ref<TLQFunctionReflection>
ZarnFenworFamilyComputePipeline::functionReflectionWithFunctionDescriptor(
    TLQFunctionDescriptor* descriptor) const {
    return newFunctionReflectionWithFunctionDescriptor(descriptor, device(),
                                                       reports.reflectionData);
}

TLQPipelineBinaries ZarnFenworFamilyComputePipeline::pipelineBinaries() const {
    TLQPipelineBinaries binaries;
    _impl->linked.addBinaries(*_impl->variant, "compute", binaries);
    return binaries;
}

// ---- Functions that are called through pointers

Ref<_TLQFunctionHandle> ZarnFenworFamilyComputePipeline::functionHandleWithFunction(
    _TLQFunction* function) const {
    return _impl->functions.find(function);
}

Ref<_TLQFunctionHandle> ZarnFenworFamilyComputePipeline::functionHandleWithName(
    const std::string& name) const {
    return _impl->functions.find(name);
}

Ref<GantrelTellanVisibleFunctionTable>
ZarnFenworFamilyComputePipeline::newVisibleFunctionTableWithDescriptor(
    TLQVisibleFunctionTableDescriptor* descriptor) {
    return Zarn::newVisibleFunctionTable(*this, _impl->functionTables, descriptor, 0);
}

Ref<GantrelTellanIntersectionFunctionTable>
ZarnFenworFamilyComputePipeline::newIntersectionFunctionTableWithDescriptor(
    TLQIntersectionFunctionTableDescriptor* descriptor) {
    // An intersection table is built upon a visible function table of this same pipeline.
    return Zarn::newIntersectionFunctionTable(newVisibleFunctionTableWithDescriptor(descriptor));
}

Ref<_TLQComputePipelineState>
ZarnFenworFamilyComputePipeline::newComputePipelineStateWithAdditionalBinaryFunctions(
    const std::vector<Ref<_TLQFunction>>& functions, Ref<TLQError>* error) {
    Zarn::keepIn(error)(nullptr);
    // Stands whenever extend fails without giving a reason, as when the linkage does not accept
    // the functions.
    std::string reason = "Failed to allocate a new pipeline";
    auto extended = _impl->extend(functions, reason);
    auto pipeline = platform::make<ZarnFenworFamilyComputePipeline>();
    // Points to the first of a chain, not to the one before: if A is extended to B and B to C, the
    // base of C is A.
    pipeline->_basePipeline = _basePipeline ? _basePipeline : this;
    // The test of `extended` must come first, so that initWithDevice never gets a null
    // implementation.
    if (!extended || !pipeline->initWithDevice(device(), label(), std::move(extended))) {
        TLQSetError(error, "Quenroth", 1, reason);
        return nullptr;
    }
    return pipeline;
}

Ref<_TLQFunctionHandle> ZarnFenworFamilyComputePipeline::functionHandleWithBinaryFunction(
    _TLQ4BinaryFunction* function) const {
    // The cast gives null for a null pointer as well as for a function of another class, and both
    // lead to a null handle.
    const auto* const ours = dynamic_cast<const ZarnFenworFamilyBinaryFunction*>(function);
    return ours ? functionHandleWithFunction(ours->function().get()) : nullptr;
}

Ref<_TLQComputePipelineState>
ZarnFenworFamilyComputePipeline::newComputePipelineStateWithBinaryFunctions(
    const std::vector<Ref<_TLQ4BinaryFunction>>& functions, Ref<TLQError>* error) {
    return newComputePipelineStateWithAdditionalBinaryFunctions(
        Zarn::Tellan4To3ConversionUtility::getBinaryFunctions(functions), error);
}
