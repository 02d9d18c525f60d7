/*
 * Writes jumps into the control stream of a compute pass so that the GPU skips or repeats work.
 * Open constructs form a stack: a start pushes where the construct begins and which place must
 * still learn where it ends, and the matching end fills in that place and pops it. Conditions that
 * are always or never true need plain jumps at most; for others a predicate kernel picks the
 * target while the GPU runs. A failure anywhere is remembered until the outermost construct
 * closes, and then the pass is restarted.
 */
#include "driver/compute/control_flow.h"

#include "driver/common/unaligned.h"
#include "driver/compiler/driver_pipelines.h"
#include "driver/compute/compute_context.h"
#include "driver/device/device.h"
#include "platform/gantrel/command_storage.h"
#include "platform/gantrel/resource.h"

namespace Zarn {
namespace {

/// Whatever is no comparison counts as the last of them.
PredicateComparison comparisonOf(std::uint64_t comparison) {
    using enum PredicateComparison;
    // Callers sort out Never and Always first with isDecided(), so neither reaches the default
    // case from here.
    switch (comparison) {
        case TLQCompareFunctionLess:
            return less;
        case TLQCompareFunctionEqual:
            return equal;
        case TLQCompareFunctionLessEqual:
            return lessOrEqual;
        case TLQCompareFunctionGreater:
            return greater;
        case TLQCompareFunctionNotEqual:
            return notEqual;
        default:
            return greaterOrEqual;
    }
}

/// Nothing has to be compared.
bool isDecided(std::uint64_t comparison) {
    return comparison == TLQCompareFunctionNever || comparison == TLQCompareFunctionAlways;
}

}  // namespace

// ---- Constructs

/// The outermost construct begins a record when it can, so that nothing else is lost if it fails.
void ComputeControlFlow::enter() {
    // Indirect execution is finished before a position is taken, here as at the else and at each
    // end, so that it does not straddle the edge of a construct.
    _context.indirectExecution.finish();
    // Only the outermost construct may restart the pass: inside another one, the stack holds
    // addresses in the current stream that have yet to be used.
    if (!isOpen() && _context.hasDispatched()) _context.restartComputePass();
    // What is recorded for later cannot depend on what is decided now.
    if (_context.substreams.isRecording()) fail();
}

void ComputeControlFlow::start(Kind kind, const Condition& condition) {
    enter();
    // A decided condition never touches its buffer, so that may be null here, while
    // writePredicate() counts a null buffer as a failure.
    if (isDecided(condition.comparison)) {
        _open.push_back(writeDecided(kind, condition.comparison == TLQCompareFunctionAlways));
    } else {
        _open.push_back(writePredicate(kind, condition, comparisonOf(condition.comparison)));
    }
}

void ComputeControlFlow::startElse() {
    if (!isIn(Kind::conditional)) return void(reject());
    _context.indirectExecution.finish();
    _context.substreams.whileJoined([&] {
        // The order matters. The link ends the first branch and will jump past the alternative;
        // only then is the target of the false case set, which puts it behind the link. The other
        // way round, the false case would run into the link and skip the alternative too. From
        // here on endIf() has the link to fill in.
        auto* const link = writeLink();
        endHere(_open.back());
        _open.back() = {Kind::alternative, 0, link, true};
    });
}

void ComputeControlFlow::startDoWhile() {
    enter();
    _context.substreams.whileJoined([&] {
        // The condition is not known yet and the body runs at least once, so there is nothing to
        // skip and no target, just the address to return to.
        _open.push_back({Kind::loopWithConditionBehind, position(), nullptr});
    });
}

bool ComputeControlFlow::endIf() {
    if (!isIn(Kind::conditional) && !isIn(Kind::alternative)) return reject();
    _context.indirectExecution.finish();
    _context.substreams.whileJoined([&] { endHere(_open.back()); });
    return leave();
}

bool ComputeControlFlow::endWhile() {
    if (!isIn(Kind::loop)) return reject();
    _context.indirectExecution.finish();
    _context.substreams.whileJoined([&] {
        // The jump back comes before the end is taken, so that leaving the loop lands behind it.
        // `start` lies ahead of the predicate, so each round compares again.
        _context.substreams.write(ComputeJump::to(_open.back().start));
        endHere(_open.back());
    });
    return leave();
}

bool ComputeControlFlow::endDoWhile(const Condition& condition) {
    if (!isIn(Kind::loopWithConditionBehind)) return reject();
    _context.indirectExecution.finish();
    const auto start = _open.back().start;
    // The predicate tests the opposite, so that its false case can be the way back. To repeat
    // while the word is less than 5, the kernel tests for at least 5: a 3 makes that false and
    // leads to `start`, a 5 makes it true and goes on behind the loop.
    if (!isDecided(condition.comparison)) {
        const auto behind = writePredicate(Kind::loopWithConditionBehind, condition,
                                           opposite(comparisonOf(condition.comparison)));
        // Replaces the address behind the predicate that writePredicate() put there.
        store(behind.target, start);
    } else if (condition.comparison == TLQCompareFunctionAlways) {
        _context.substreams.whileJoined([&] { _context.substreams.write(ComputeJump::to(start)); });
    }
    return leave();
}

bool ComputeControlFlow::leave() {
    // Popped first, so that isOpen() below tells whether an enclosing construct remains.
    _open.pop_back();
    // A full resource list counts as a failure, because something the work needs may not have
    // fitted in.
    if (_context.common.storage.resourceList->room() == 0) fail();
    const bool failed = _failed;
    // An inner end reports the failure but leaves the flag set, so the ends of all enclosing
    // constructs answer false as well.
    if (isOpen()) return !failed;
    // The flag is cleared only after the restart, so hasFailed() still answers true during it.
    if (failed) _context.restartComputePass();
    _failed = false;
    _context.threadgroupBatches.beginNext();
    return !failed;
}

/// An end without its beginning.
bool ComputeControlFlow::reject() {
    // Nothing is popped: the construct stays open and still needs its proper end. Outside of any
    // construct, a stray end has no effect on the pass.
    if (isOpen()) fail();
    return false;
}

// ---- The control stream

std::uint64_t ComputeControlFlow::position() const {
    // Reserving no bytes gives the address where the next command will go.
    return _context.common.buffers.reserveStream(_context.stream, 0).gpu;
}

void ComputeControlFlow::endHere(const Construct& construct) {
    // A link in the stream needs a whole jump. Otherwise the target is a word that the predicate
    // reads, which takes the bare address.
    if (construct.isLink) {
        store(construct.target, ComputeJump::to(position()));
    } else if (construct.target) {
        store(construct.target, position());
    }
}

std::uint8_t* ComputeControlFlow::writeLink() {
    // Reserved before writing, so that the pointer is to the jump itself and not behind it. The
    // jump has no valid target until endHere() stores one.
    auto* const link =
        _context.common.buffers.reserveStream(_context.stream, sizeof(ComputeJump)).cpu;
    _context.substreams.write(ComputeJump::to(undecidedTarget));
    return link;
}

/// Without a program: the work is left out by a plain link, or not at all.
ComputeControlFlow::Construct ComputeControlFlow::writeDecided(Kind kind, bool goesIn) {
    Construct construct{kind, 0, nullptr};
    _context.substreams.whileJoined([&] {
        construct.start = position();
        construct.isLink = !goesIn;
        if (!goesIn) construct.target = writeLink();
    });
    return construct;
}

ComputeControlFlow::Construct ComputeControlFlow::writePredicate(Kind kind,
                                                                 const Condition& condition,
                                                                 PredicateComparison comparison) {
    auto& buffers = _context.common.buffers;
    const auto newCopy = [&](eZarnDataBufferPools pool, const auto& value) {
        // `decltype(value)` is a reference, for which alignof gives the alignment of the type
        // referred to.
        const auto room = buffers.allocate(pool, sizeof value, alignof(decltype(value)));
        store(room.cpu, value);
        return room;
    };
    constexpr std::uint64_t unknown = 0;
    constexpr ComputeSize one{1, 1, 1};
    std::uint64_t left = 0;
    if (auto* const buffer = condition.buffer) {
        _context.useResource(*buffer, resourceUsageRead);
        left = buffer->gpuAddress() + condition.offset;
    } else {
        // Encoding goes on with address 0, so that a construct is still pushed and the later ends
        // find their match. The failure keeps the work from running.
        fail();
    }

    Construct construct{kind, 0, nullptr};
    _context.substreams.whileJoined([&] {
        construct.start = position();
        // Earlier dispatches may still be writing the word to compare. The barrier of the launch
        // below does the same for the link, which must be written before the GPU jumps to it.
        _context.encodeBarrier();
        const auto link = newCopy(poolArguments, ComputeJump::to(undecidedTarget));
        const auto reference = newCopy(poolRecords, condition.reference);
        // Both addresses are known only once the jumps below are written. The CPU can fill them in
        // afterwards, as the kernel reads them when the pass runs.
        const auto whenTrue = newCopy(poolRecords, unknown),
                   whenFalse = newCopy(poolRecords, unknown);
        using Slots = PredicateSlots;
        const auto& kernel =
            _context.common.device.driverPipelines->controlFlowPredicate(std::uint32_t(comparison));
        _context.launch({.kernel = kernel,
                         .size = LaunchSize::ofThreadgroups(one, one),
                         .driverBuffers = {{Slots::left, left},
                                           {Slots::right, reference.gpu},
                                           {Slots::whenTrue, whenTrue.gpu},
                                           {Slots::whenFalse, whenFalse.gpu},
                                           {Slots::link, link.gpu}},
                         .barrier = true});
        // Coming back from a call, the GPU reads the stream anew, and with it the link.
        _context.substreams.write(ComputeJump::call(newCopy(poolRecords, ComputeReturn{}).gpu));
        _context.substreams.write(ComputeJump::to(link.gpu));
        // For now both cases go on right behind the predicate. The false one is moved later: by
        // endHere() to the end of the skipped work, or by endDoWhile() to the start of the loop.
        store(whenTrue.cpu, position());
        store(whenFalse.cpu, position());
        construct.target = whenFalse.cpu;
    });
    return construct;
}

}  // namespace Zarn
