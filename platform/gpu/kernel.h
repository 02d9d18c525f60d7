/// The kernel's side of a command queue: takes submissions and works through their commands on a
/// thread of its own. Queues run side by side and meet at events, and where they track each other's
/// hazards. It knows bytes and resource identifiers, none of the objects that made them.
///
/// A GPU works on several submissions at once. So this one begins no record before it has room for
/// no other, or somebody waits: whatever an application commits in one go may then happen in any
/// order that its words allow, however fast the threads are.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "driver/hardware/kernel_records.h"
#include "platform/runtime/mutex.h"
#include "platform/runtime/work_queue.h"

namespace platform::gpu {

/// An entry of a residency list.
struct ResourceUse {
    std::uint32_t resource;
    std::uint32_t usage;
};

/// One encoder record among the kernel commands, and what belongs to it alone.
struct RecordSegment {
    std::size_t start, size;
    std::uint64_t sidebandOffset;  ///< added to the offsets that the record holds
    std::span<const ResourceUse> resources;
    std::uint64_t scissorEnd, depthBiasEnd;  ///< GPU addresses behind the last entries written
    std::uint64_t encoder = 0;               ///< 0 when the record itself names it
};

/// What a command buffer hands over. The memory behind the spans lives until `completed` returned.
struct Submission {
    std::uint64_t number = 0;  ///< in its queue, which counts them
    std::span<const std::uint8_t> commands;
    std::vector<RecordSegment> segments;
    std::span<const std::uint8_t> sideband;
    bool segmentOpen = false;                  ///< an encoder was never ended
    bool isVersion4 = false;                   ///< of the API; no record comes behind another
    std::vector<std::uint32_t> residencySets;  ///< resident for every record
    GantrelCommandQueueCommandBufferArgs arguments;
    /// The debug buffer, for word of the encoders that a fault has hit; may be empty.
    std::span<std::uint8_t> encoderStatuses;
    bool isAwaited = false;  ///< somebody waits for it already
    /// Called once with the faults found, when this and all earlier submissions of the queue are
    /// over. Nothing that an application wrote may run here.
    std::function<void(const std::vector<std::string>& faults)> over;
    /// Called once, behind the same calls of earlier submissions.
    std::function<void()> completed;
};

/// Size and kind of the command at that place, or none when no command can stand there.
std::optional<Zarn::KernelCommandHeader> commandAt(std::span<const std::uint8_t> commands,
                                                   std::size_t at);

struct OpenSubmission;
class SubmissionPlayer;
class TrackedQueue;

class KernelQueue : public Object {
public:
    /// `tracksOthers`: work that shares resources with that of other such queues keeps its order.
    explicit KernelQueue(bool tracksOthers);

    /// Returns at once; submissions complete in the order of these calls.
    void submit(Submission submission);
    /// Whoever waits for a submission calls this first. Events need no call.
    void hurry();
    /// Of those that are not over, on the thread that plays.
    void eachOpen(const std::function<void(OpenSubmission&)>& visit);

    // For what `completed` calls; elsewhere these do nothing.

    /// Before anything that the application wrote, which may wait for work of this queue: meanwhile
    /// another thread plays.
    static void letOthersPlay();
    /// Before a wait for what may be told behind this: another thread also tells the rest.
    static void leaveToOthers();

private:
    using Submissions = std::list<OpenSubmission>;

    ~KernelQueue() override;

    void take(Submissions& arrived);
    /// With the lock held. What the parent of this process has not finished, it finishes itself;
    /// the caller clears up what is left of it here.
    Submissions forgetParent();
    void callPlayer();
    void play();
    void stopPlaying();
    /// Call `completed`, in the order of the submissions. False when another thread plays by then.
    bool complete(Submissions& over);
    bool tellAll(Submissions told);
    /// Waits for what arrives. False when nothing does: then the thread that plays is gone.
    bool takeArrived();

    std::unique_ptr<TrackedQueue> _tracked;     ///< or none
    std::unique_ptr<SubmissionPlayer> _player;  ///< of the thread that plays
    Mutex _lock;
    Condition _news;
    Submissions _arrived;
    Submissions _over;  ///< not told, since another thread is at the one before
    Submissions _told;  ///< the thread that submits next clears up
    std::uint64_t _submissions = 0;
    bool _isAwaited = false;  ///< all that arrived before those in `_arrived`
    bool _isCalled = false;   ///< a thread that will play, unless one does by then
    bool _isPlaying = false;
    /// Another thread than the one that plays. That one begins it, and need not lock to see it end.
    std::atomic<bool> _isTelling{false};
    LastProcess _process;
    /// Read without the lock, over and over: in a cache line that others leave alone.
    alignas(64) std::atomic<bool> _hasNews{false};
};

}  // namespace platform::gpu
