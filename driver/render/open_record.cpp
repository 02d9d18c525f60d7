/*
 * Joins what several contexts ask of a pass. `merge` widens the needs of one shared record;
 * `goOnBehind` hands a context what was known before it, and its flags are only ever turned on.
 */
#include "driver/render/open_record.h"

#include <algorithm>

namespace Zarn {
namespace {

// A sample counts as known by resource and index together, so a pair repeated within `others` is
// also kept once.
void append(TimestampList& list, const TimestampList& others) {
    for (const auto& other : others) {
        const bool isKnown = std::ranges::any_of(list, [&](const ZarnTimestampEntry& entry) {
            return entry.resource == other.resource && entry.index == other.index;
        });
        if (!isKnown) list.push_back(other);
    }
}

}  // namespace

// Both name every member: whoever adds one has to say here what becomes of it.

void RecordNeeds::merge(const RecordNeeds& other) {
    const auto& [drawn, words, waitsForQueue, waitsForVertices, clears, ofVertices, ofFragments,
                 starts, ends] = other;
    hasDrawn |= drawn;
    // Words add up where flags are joined: 3 and 2 give 5.
    barriers += words;
    functionsWaitForQueue |= waitsForQueue;
    functionsWaitForVertices |= waitsForVertices;
    clearsVisibility |= clears;
    vertexSpill.mergeFrom(ofVertices);
    fragmentSpill.mergeFrom(ofFragments);
    for (int half : {0, 1}) {
        append(startTimes[half], starts[half]);
        append(endTimes[half], ends[half]);
    }
}

void PassSoFar::goOnBehind(const PassSoFar& earlier) {
    const auto& [itsDepth, isRead, writesMemory, chooses] = earlier;
    // The earlier depth state replaces this one, but only if it has a buffer.
    if (itsDepth.buffer) depth = itsDepth;
    readsDepth |= isRead;
    pixelsWriteMemory |= writesMemory;
    choosesPrograms |= chooses;
}

}  // namespace Zarn
