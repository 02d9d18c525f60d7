/// The GPU's side of a queue: reads the commands of the submissions that have arrived, and plays
/// their records in an order that it is free to choose. All that it knows is in here, so that any
/// thread can go on with it.
#pragma once

#include <list>

#include "platform/gpu/open_records.h"

namespace platform::gpu {

class SubmissionPlayer {
public:
    using Submissions = std::list<OpenSubmission>;

    explicit SubmissionPlayer(TrackedQueue* queue) : _queue(queue) {}

    void add(Submissions& arrived) { _open.splice(_open.end(), arrived); }
    bool isAnyOpen() const { return !_open.empty(); }
    template <class Visitor>
    void eachOpen(const Visitor& visit) {
        for (auto& open : _open) visit(open);
    }
    /// No record that has arrived is held back any longer.
    void hurry() { _isAwaited = true; }
    /// Reads a command, or plays a record. False when all is read and nobody waits for the rest.
    bool goOn();
    /// The first submission, if it is over. They complete in the order in which they came.
    Submissions takeOver();

    Submissions told;  ///< to be cleared up by another thread

private:
    void read(OpenSubmission& open, const Zarn::KernelCommandHeader& header);
    void addRecord(const OpenRecord& record);
    void playOne();

    TrackedQueue* const _queue;  ///< or none
    Submissions _open;
    OpenRecords _records;
    bool _isAwaited = false;
};

}  // namespace platform::gpu
