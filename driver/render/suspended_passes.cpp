/*
 * Joins the encoders of render passes that were suspended and resumed, when their command buffers
 * are committed together. The parts are gathered in order of commit and checked before anything is
 * changed. Then the parts of each pass agree on resolve targets, store actions and visibility
 * results, and joinPass divides them into records. Each record is moved into the command buffer of
 * its first part, from the last record to the first. Buffers that had parts and are empty
 * afterwards are reset and leave the list.
 */
#include "driver/render/suspended_passes.h"

#include <algorithm>
#include <set>

#include "driver/render/joined_passes.h"
#include "platform/gantrel/device.h"

namespace Zarn {
namespace {

using CommandBufferNext = ZarnFenworFamilyCommandBuffer_tlqnext;

// The pointers are borrowed. They hold until releaseMergeableRenders is called at the very end of
// joinSuspendedPasses.
struct Part {
    CommandBufferNext* buffer;
    SuspendedPass* pass;
    std::size_t place;  ///< in the kernel commands of all command buffers, one behind the other
};

std::vector<Part> partsOf(const std::vector<GantrelTellan4CommandBuffer*>& buffers) {
    std::vector<Part> parts;
    std::size_t before = 0;
    for (auto* const any : buffers) {
        auto* const buffer = static_cast<CommandBufferNext*>(any);
        for (const auto& render : buffer->mergeableRenders()) {
            parts.push_back(
                {buffer, static_cast<SuspendedPass*>(render.get()), before + render->place});
        }
        // Two parts with equal places have no commands between them, even across buffers. If the
        // first buffer has 256 bytes and its pass is suspended at 256, a part at 0 in the second
        // buffer also gets 256 + 0 = 256.
        if (const auto* storage = buffer->commandBufferStorage()) before += commandBytes(*storage);
    }
    return parts;
}

// ---- What can be joined

bool sameImage(const AttachmentImage& a, const AttachmentImage& b) {
    return a.resource == b.resource && a.slice == b.slice && a.level == b.level &&
           a.depthPlane == b.depthPlane && a.flipped == b.flipped;
}

// Resolve targets are not compared, since shareResolve evens them out later.
bool drawToTheSame(const Framebuffer& a, const Framebuffer& b) {
    const auto size = [](const RenderGeometry& geometry) {
        return std::array{geometry.width, geometry.height, geometry.layerCount,
                          geometry.sampleCount};
    };
    return size(a.geometry) == size(b.geometry) &&
           std::ranges::equal(a.config.attachments, b.config.attachments,
                              [](const auto& first, const auto& second) {
                                  return sameImage(first.image, second.image);
                              });
}

// Returns the text of the first fault, or null. It changes nothing, and the joining relies on what
// it rules out: a pass without an end, a part that occurs twice, attachments that differ.
const char* faultOf(const std::vector<Part>& parts) {
    const SuspendedPass* open = nullptr;
    std::size_t openPlace = 0;
    bool canSplit = true;  // the record that holds the last part
    std::set<const SuspendedPass*> known;
    for (const auto& [buffer, pass, place] : parts) {
        if (!known.insert(pass).second) return "A command buffer is committed twice at once";
        // With open still set, this ends in the fault behind the loop.
        if (open && !pass->resumes) break;
        if (!open && pass->resumes) {
            return "A render pass is resumed that was not suspended just before in the same commit";
        }
        if (open && !drawToTheSame(*open->framebuffer, *pass->framebuffer)) {
            return "A render pass is resumed with other attachments";
        }
        // Other commands in between force a new record, which is possible only if the record so
        // far can be split.
        const bool isInterrupted = open && place != openPlace;
        if (isInterrupted && !canSplit) {
            return "A render pass cannot be split, and other work stands between its encoders: "
                   "dispatches, copies or timestamps";
        }
        // One part that cannot be split binds its whole record. If A cannot and B follows at the
        // same place, canSplit stays false though B could, and a C behind other work is a fault. A
        // new pass or a new record starts again from its own part.
        const bool goesOn = open && !isInterrupted;
        canSplit = (!goesOn || canSplit) && pass->context->canSplit();
        open = pass->suspends ? pass : nullptr;
        openPlace = place;
    }
    return open ? "A render pass is suspended and not resumed in the same commit" : nullptr;
}

// ---- Joining

/// The last one that keeps an attachment decides how.
std::uint64_t storeActionOf(std::span<const Part> pass, std::size_t attachment) {
    // Dropping only replaces what is unknown. Store followed by DontCare gives Store; Unknown,
    // DontCare, Unknown gives DontCare.
    std::uint64_t action = TLQStoreActionUnknown;
    for (const auto& part : pass) {
        const auto own = part.pass->framebuffer->storeActions.action(attachment);
        const bool keeps = own != TLQStoreActionUnknown && own != TLQStoreActionDontCare;
        if (keeps || action == TLQStoreActionUnknown) action = own;
    }
    return action;
}

/// As the last one says that names a target.
void shareResolve(std::span<const Part> pass, std::size_t attachment) {
    const auto resolveOf = [&](const Part& part) -> auto& {
        return part.pass->framebuffer->config.attachments[attachment].resolve;
    };
    // Searched from behind. If no part names a target, there is nothing to share.
    const auto named = std::find_if(pass.rbegin(), pass.rend(),
                                    [&](const Part& part) { return resolveOf(part).texture; });
    if (named == pass.rend()) return;
    const auto& config = named->pass->framebuffer->config;
    for (const auto& part : pass) {
        auto& own = part.pass->framebuffer->config;
        // Stencil may follow a depth that is not resolved itself. If it is, all know its filter.
        if (attachment >= depthIndex) own.depthFilter = config.depthFilter;
        if (attachment == stencilIndex) own.stencilFilter = config.stencilFilter;
        // This also passes over the part the target comes from.
        if (sameImage(resolveOf(part), resolveOf(*named))) continue;
        // A failure is reported to the command buffer of that part, and the loop goes on with the
        // others.
        if (!part.pass->context->addResolveTarget(attachment, resolveOf(*named))) {
            part.buffer->impl().fail("The render pass has no room for another texture");
        }
    }
}

/// Each of them may have to end the pass or to count what is visible, so all know how.
void agree(std::span<const Part> pass) {
    for (std::size_t attachment = 0; attachment < attachmentCount; ++attachment) {
        shareResolve(pass, attachment);
        // Worked out from the actions of all parts before the first of them is overwritten.
        // Setting it by force lets a common DontCare stand, which would otherwise stay open or
        // become a store.
        const auto action = storeActionOf(pass, attachment);
        for (const auto& part : pass) {
            part.pass->framebuffer->storeActions.set(attachment, action, true);
        }
    }
    const auto resultsOf = [](const Part& part) -> auto& {
        return part.pass->framebuffer->config.visibilityResults;
    };
    // The first part that has results lends them to those without. Parts with their own keep them.
    const auto known = std::ranges::find_if(pass, resultsOf);
    for (const auto& part : pass) {
        if (known != pass.end() && !resultsOf(part)) resultsOf(part) = resultsOf(*known);
    }
}

/// All parts of a record now run in the command buffer of the first. So it needs the residency sets
/// of the others, and has their errors.
void shareSetsAndErrors(std::span<const Part> record) {
    auto& head = *record.front().buffer;
    auto* const storage = head.commandBufferStorage();
    // The list starts from the storage of the head, so parts from that same buffer are skipped
    // below.
    auto* const sets = GantrelTellanResidencySetListCreate(storage);
    for (const auto& part : record) {
        if (part.buffer == &head) continue;
        GantrelTellanCommandBufferStorageMergeResidencySetList(sets,
                                                               part.buffer->commandBufferStorage());
        if (const auto error = part.buffer->error()) head.setError(error);
    }
    GantrelTellanCommandBufferStorageFinalizeResidencySetList(storage, sets);
    GantrelTellanResidencySetListDestroy(sets);
}

/// What must be visible at once to later work needs a pass between the two. It takes no memory of
/// the application's allocators: others may encode with them during the commit.
void synchroniseBehind(const Part& head) {
    const auto& later = head.pass->context->common.barriers.immediateFrontFacing;
    if (!later.any()) return;
    auto& device = *head.buffer->device();
    const auto between = device.newCommandBuffer();
    between->beginCommandBufferWithAllocator(device.newDevicePoolAliasedCommandAllocator().get());
    static_cast<CommandBufferNext&>(*between).encodeSyncCompute(later.after, later.before,
                                                                later.after, later.before);
    // The barrier goes to the place of the head, and the record is moved to that same place
    // afterwards, so it comes to stand in front. The storage is added to the resources because the
    // moved commands still need what it holds.
    moveCommands(*between->commandBufferStorage(), head.buffer->impl(), head.pass->place);
    head.buffer->commandBufferStorage()->apiResources.add(between->commandBufferStorage());
}

// The parts point into the vector of joinSuspendedPasses, which must neither change nor go away
// while records exist.
struct Record {
    std::span<const Part> parts;
    std::vector<PassPart> contexts;
};

void join(std::span<const Part> pass, std::vector<Record>& records) {
    agree(pass);
    std::vector<PassPart> contexts;
    for (std::size_t i = 0; i < pass.size(); ++i) {
        auto& part = *pass[i].pass;
        // The last value says whether the part follows directly on the one before. The first part
        // has none before it.
        contexts.push_back(
            {part.context.get(), part.memory.get(), i != 0 && pass[i].place == pass[i - 1].place});
    }
    // joinPass keeps the order, so the sizes of its groups cut the parts in the same way. The
    // contexts are copied, since the local vector ends with this function.
    for (const auto& joined : joinPass(contexts)) {
        records.push_back({pass.first(joined.size()), {joined.begin(), joined.end()}});
        pass = pass.subspan(joined.size());
    }
}

}  // namespace

const char* joinSuspendedPasses(std::vector<GantrelTellan4CommandBuffer*>& buffers) {
    const auto parts = partsOf(buffers);
    // Up to here nothing has been touched, so a refused commit leaves all buffers as they were.
    if (const char* const fault = faultOf(parts)) return fault;

    std::vector<Record> records;
    for (auto first = parts.begin(); first != parts.end();) {
        // There is always an end to find, because faultOf has refused a pass left open. Parts that
        // suspend yes, yes, no, yes, no give one pass of three and one of two.
        const auto last =
            std::find_if(first, parts.end(), [](const Part& part) { return !part.pass->suspends; });
        join({first, last + 1}, records);
        first = last + 1;
    }
    // From behind, since the places of those before stay as they are.
    for (auto record = records.rbegin(); record != records.rend(); ++record) {
        const auto& head = record->parts.front();
        synchroniseBehind(head);
        moveRecord(record->contexts, head.buffer->impl(), head.pass->place);
        shareSetsAndErrors(record->parts);
    }
    // This comes last, since releasing the renders invalidates the parts and records. A buffer
    // that never had a part stays in the list even when it is empty.
    std::erase_if(buffers, [](auto* any) {
        auto* const buffer = static_cast<CommandBufferNext*>(any);
        const bool isShared = !buffer->mergeableRenders().empty();
        buffer->releaseMergeableRenders();
        if (!isShared || commandBytes(*buffer->commandBufferStorage()) != 0) return false;
        // Read before the reset, so that the application can still ask for it.
        const auto error = buffer->error();
        buffer->leavePrograms();
        buffer->resetCommandBuffer();
        buffer->setError(error);  // until it begins again
        return true;
    });
    return nullptr;
}

}  // namespace Zarn
