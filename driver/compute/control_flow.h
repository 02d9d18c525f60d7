/// Conditions and loops that the GPU decides while it works on a compute pass. A program of the
/// driver compares a word in memory and then writes a link of the control stream: to the work that
/// depends on it, or past that.
#pragma once

#include <cstdint>
#include <vector>

#include "driver/hardware/control_flow_arguments.h"

class GantrelTellanBuffer;

namespace Zarn {

class ComputeContext;

class ComputeControlFlow {
public:
    explicit ComputeControlFlow(ComputeContext& context) : _context(context) {}

    /// Compares the word in the buffer with `reference`.
    struct Condition {
        GantrelTellanBuffer* buffer;
        std::uint64_t offset;
        std::uint64_t comparison;  ///< as the API numbers them
        std::uint32_t reference;
    };
    void startIf(const Condition& condition) { start(Kind::conditional, condition); }
    void startElse();
    void startWhile(const Condition& condition) { start(Kind::loop, condition); }
    void startDoWhile();

    // The ends answer false when something went wrong inside. Nothing then runs of all that lies
    // in the outermost construct.
    bool endIf();
    bool endWhile();
    bool endDoWhile(const Condition& condition);

    /// All of a construct must be in one record.
    bool isOpen() const { return !_open.empty(); }
    void fail() { _failed = true; }
    bool hasFailed() const { return _failed; }

private:
    enum class Kind : std::uint8_t { conditional, alternative, loop, loopWithConditionBehind };
    struct Construct {
        Kind kind;
        std::uint64_t start;  ///< address in the control stream to which loops go back
        /// Gets to know where the work ends that may be left out: a link, or the address that the
        /// predicate puts into one. None when nothing is left out.
        std::uint8_t* target;
        bool isLink = false;
    };

    void enter();
    void start(Kind kind, const Condition& condition);
    bool isIn(Kind kind) const { return isOpen() && _open.back().kind == kind; }
    bool leave();
    bool reject();
    std::uint64_t position() const;
    void endHere(const Construct& construct);
    std::uint8_t* writeLink();
    Construct writeDecided(Kind kind, bool goesIn);
    Construct writePredicate(Kind kind, const Condition& condition, PredicateComparison comparison);

    ComputeContext& _context;
    std::vector<Construct> _open;
    bool _failed = false;
};

}  // namespace Zarn
