#include "driver/texture_access/compressed_walk.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <functional>
#include <mutex>
#include <span>
#include <thread>
#include <utility>

#include "driver/common/bits.h"
#include "driver/texture_access/element_copy.h"
#include "driver/texture_access/macroblock_copy.h"
#include "driver/texture_access/macroblock_layout.h"
#include "platform/panesh/panesh.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/work_queue.h"

namespace Zarn {
namespace {

using HalvaneCompressionGen2::Codec;
using HalvaneCompressionGen2::Macroblock;

/// Whole macroblocks are shared out to several threads in runs of so many.
constexpr std::uint32_t kShare = 32;
/// Microseconds of work for each thread: with less, it would come when all is done.
constexpr std::uint64_t kWorthSharing = 200;
/// So many macroblocks take less than that. Nobody needs to look at the clock.
constexpr std::uint64_t kFew = 128;
/// Microseconds of work that tell how long the rest takes.
constexpr std::uint64_t kSample = 20;

/// The codec takes so many macroblocks at a time, or a multiple of it, best.
constexpr std::uint32_t kRun = 4;

bool isUncached(Panesh* surface) {
    const auto mode = surface ? PaneshGetCacheMode(surface) & 0xF00 : 0;
    return mode == 0x100 || mode >= 0x600;
}

/// A run of columns or rows of macroblocks.
struct Span {
    std::uint32_t begin, end;

    std::uint32_t size() const { return end - begin; }
    bool contains(std::uint32_t index) const { return begin <= index && index < end; }
};

/// Numbered pieces of work, done by the thread that has them and by whoever comes to help.
class SharedWork {
public:
    SharedWork(std::uint32_t first, std::uint32_t end, std::function<void(std::uint32_t)> piece)
        : _end(end), _piece(std::move(piece)), _next(first) {}

    /// Returns when everything is done. Helpers that come later find nothing left.
    void finish() {
        takePieces();
        std::unique_lock lock(_mutex);
        _finished = true;
        _helpersLeft.wait(lock, [this] { return _helpers == 0; });
    }

    void help() {
        {
            std::lock_guard lock(_mutex);
            if (_finished) return;
            ++_helpers;
        }
        takePieces();
        std::lock_guard lock(_mutex);
        if (--_helpers == 0) _helpersLeft.notify_one();
    }

private:
    void takePieces() {
        for (std::uint32_t i; (i = _next.fetch_add(1)) < _end;) _piece(i);
    }

    const std::uint32_t _end;
    const std::function<void(std::uint32_t)> _piece;
    std::atomic<std::uint32_t> _next;
    // No child ever sees these, so helpers need not wait for somebody who forks.
    std::mutex _mutex;
    std::condition_variable _helpersLeft;
    unsigned _helpers = 0;
    bool _finished = false;
};

/// Calls `piece` for 0 to `count` - 1. How long that takes depends on the format and the pixels, so
/// this thread begins alone. Those of the queue help once it is clear that they save time.
template <class Piece>
void shareOut(platform::WorkQueue& queue, std::uint32_t count, const Piece& piece) {
    static const unsigned processors = std::max(std::thread::hardware_concurrency(), 1u);
    const std::uint64_t start = platform::hostMicroseconds();
    std::uint32_t done = 0;
    std::uint64_t threads = 1;
    while (threads < 2) {
        if (done == count) return;
        piece(done++);
        const std::uint64_t spent = platform::hostMicroseconds() - start, left = count - done;
        if (spent < kSample) continue;
        threads = std::min<std::uint64_t>({processors, left, spent * left / done / kWorthSharing});
    }
    const auto work = std::make_shared<SharedWork>(done, count, piece);
    for (unsigned i = 1; i < threads; ++i) {
        queue.async([work] { work->help(); });
    }
    work->finish();
}

/// Where pixels lie in macroblocks that are in Morton order.
ElementLayout plainLayout(const MacroblockLayout& level, TileShape macroblock,
                          std::uint64_t pixelBytes) {
    const TileShape tile{level.tile.log2Width + macroblock.log2Width,
                         level.tile.log2Height + macroblock.log2Height};
    auto layout = ElementLayout::tiled(tile, tile, level.tileBytes, 0, pixelBytes);
    layout.tileRowBytes = level.tileRowBytes;
    return layout;
}

/// Copies a rectangle of one level, macroblock by macroblock.
class RegionWalk {
public:
    /// Where the level of one slice lies, and the client's first row for it.
    struct Slice {
        std::uint8_t *data, *metadata, *client;
    };

    RegionWalk(const TextureDescription& texture, const LevelMemory& level,
               const TextureRegion& region, std::uint64_t clientPitch, CopyDirection direction,
               const MacroblockCoding& coding, const Codec& codec)
        : _texture(texture),
          _region(region),
          _clientPitch(clientPitch),
          _direction(direction),
          _macroblock(macroblockShape(coding.samples, coding.order)),
          _levelWidth(std::max(texture.width >> level.level, 1u)),
          _levelHeight(std::max(texture.height >> level.level, 1u)),
          _codec(codec),
          _copier(coding, codec, texture.componentType),
          _layout(macroblockLayout(texture, level, coding, _copier.slotBytes())),
          _staged(isUncached(texture.surface) || _layout.slotBytes < _copier.slotBytes()),
          _plain(plainLayout(_layout, _macroblock, _copier.pixelBytes())) {
        const bool keepsForm = direction == CopyDirection::read || codec.storesRaw;
        if (keepsForm && !_staged) _plainHeaders = codec.plainHeader * 0x0101'0101'0101'0101u;
    }

    void copy(const Slice& slice) const;
    /// Whether a macroblock that the region touches has a subblock without pixels.
    bool hasLostSubblocks(const std::uint8_t* headers) const;

private:
    bool copyPlain(const Slice& slice, Span columns, std::uint32_t row) const;
    void copyRow(const Slice& slice, Span columns, std::uint32_t row) const;
    void inTurn(const std::function<void()>& work) const;
    bool isPlain(const std::uint8_t* headers) const {
        return _plainHeaders && std::memcmp(headers, &_plainHeaders, sizeof _plainHeaders) == 0;
    }
    void copyMacroblock(const MacroblockPart& part) const {
        if (isPlain(part.headers)) {
            const auto& [x, y, width, height] = part.covered;
            return copyElements(ElementLayout::twiddled(_macroblock, _plain.elementBytes),
                                part.payloads, {x, y, width, height}, part.client, part.clientPitch,
                                _direction);
        }
        const bool isMerged = _direction == CopyDirection::write && !part.isWhole;
        _staged || isMerged ? copyStaged(part) : copyInPlace(part);
    }
    void copyStaged(MacroblockPart part) const;
    void replace(const MacroblockPart& stored, const MacroblockPart& part) const;
    void copyInPlace(const MacroblockPart& part) const {
        _direction == CopyDirection::read ? _copier.read(part) : _copier.write(part);
    }

    const TextureDescription& _texture;
    const TextureRegion& _region;
    std::uint64_t _clientPitch;
    CopyDirection _direction;
    TileShape _macroblock;
    std::uint32_t _levelWidth, _levelHeight;
    const Codec& _codec;
    MacroblockCopier _copier;
    MacroblockLayout _layout;
    bool _staged;
    ElementLayout _plain;
    std::uint64_t _plainHeaders = 0;  ///< of macroblocks that go without the codec; 0: none does
};

/// The macroblocks that `size` pixels from `first` on touch.
Span touched(std::uint32_t first, std::uint32_t size, unsigned log2Macroblock) {
    return {first >> log2Macroblock, ((first + size - 1) >> log2Macroblock) + 1};
}

/// Those among them of which no pixel is missed.
Span covered(std::uint32_t first, std::uint32_t size, unsigned log2Macroblock) {
    const std::uint32_t begin = (first + (1u << log2Macroblock) - 1) >> log2Macroblock;
    return {begin, std::max(begin, (first + size) >> log2Macroblock)};
}

void RegionWalk::copy(const Slice& slice) const {
    const Span columns = touched(_region.x, _region.width, _macroblock.log2Width);
    const Span rows = touched(_region.y, _region.height, _macroblock.log2Height);
    const Span wholeColumns = covered(_region.x, _region.width, _macroblock.log2Width);
    const Span wholeRows = covered(_region.y, _region.height, _macroblock.log2Height);

    const auto copyWhole = [&](Span some, std::uint32_t row) {
        if (!copyPlain(slice, some, row)) copyRow(slice, some, row);
    };
    const std::uint64_t whole = std::uint64_t{wholeColumns.size()} * wholeRows.size();
    if (_texture.macroblockQueue && whole > kFew) {
        const std::uint32_t shares = divideUp(wholeColumns.size(), kShare);
        shareOut(*_texture.macroblockQueue, shares * wholeRows.size(), [&](std::uint32_t i) {
            const std::uint32_t begin = wholeColumns.begin + i % shares * kShare;
            const std::uint32_t end = std::min(begin + kShare, wholeColumns.end);
            copyWhole({begin, end}, wholeRows.begin + i / shares);
        });
    } else {
        for (std::uint32_t row = wholeRows.begin; row < wholeRows.end; ++row) {
            copyWhole(wholeColumns, row);
        }
    }

    for (std::uint32_t row = rows.begin; row < rows.end; ++row) {
        if (wholeRows.contains(row)) {
            copyRow(slice, {columns.begin, wholeColumns.begin}, row);
            copyRow(slice, {wholeColumns.end, columns.end}, row);
        } else {
            copyRow(slice, columns, row);
        }
    }
}

bool RegionWalk::hasLostSubblocks(const std::uint8_t* headers) const {
    const Span columns = touched(_region.x, _region.width, _macroblock.log2Width);
    const Span rows = touched(_region.y, _region.height, _macroblock.log2Height);
    const auto isLost = [&](std::uint8_t header) { return _codec.isOverBudget(header); };
    bool found = false;
    // Others may be writing to the macroblocks at the edges.
    inTurn([&] {
        for (std::uint32_t row = rows.begin; !found && row < rows.end; ++row) {
            const auto rowPlace = _layout.ofRow(row);
            for (std::uint32_t column = columns.begin; !found && column < columns.end; ++column) {
                const auto* first = headers + (rowPlace + _layout.ofColumn(column)).headers;
                found = std::any_of(first, first + _layout.headerBytes, isLost);
            }
        }
    });
    return found;
}

/// Copies full macroblocks as if there were no compression; false if some need the codec.
bool RegionWalk::copyPlain(const Slice& slice, Span columns, std::uint32_t row) const {
    if (_plainHeaders == 0 || columns.size() == 0) return false;
    const bool writes = _direction == CopyDirection::write;
    const auto rowPlace = _layout.ofRow(row);
    const auto headersOf = [&](std::uint32_t column) {
        return slice.metadata + (rowPlace + _layout.ofColumn(column)).headers;
    };
    for (std::uint32_t column = columns.begin; !writes && column < columns.end; ++column) {
        if (!isPlain(headersOf(column))) return false;
    }
    const std::uint32_t x = columns.begin << _macroblock.log2Width;
    const std::uint32_t y = row << _macroblock.log2Height;
    copyElements(
        _plain, slice.data, {x, y, columns.size() << _macroblock.log2Width, _macroblock.height()},
        slice.client + (y - _region.y) * _clientPitch + (x - _region.x) * _plain.elementBytes,
        _clientPitch, _direction);
    for (std::uint32_t column = columns.begin; writes && column < columns.end; ++column) {
        std::memcpy(headersOf(column), &_plainHeaders, sizeof _plainHeaders);
    }
    return true;
}

void RegionWalk::copyRow(const Slice& slice, Span columns, std::uint32_t row) const {
    const auto rowPlace = _layout.ofRow(row);
    const std::uint32_t y = row << _macroblock.log2Height;
    const std::uint32_t top = std::max(y, _region.y);
    const std::uint32_t bottom = std::min(y + _macroblock.height(), _region.y + _region.height);
    const std::uint32_t height = std::min(_macroblock.height(), _levelHeight - y);
    std::uint8_t* const client = slice.client + (top - _region.y) * _clientPitch;
    std::array<Macroblock, kRun> run;
    std::uint32_t inRun = 0;
    const auto copyRun = [&] {
        const std::span some(run.data(), std::exchange(inRun, 0));
        _direction == CopyDirection::read ? _copier.readFull(some, _clientPitch)
                                          : _copier.writeFull(some, _clientPitch);
    };
    for (std::uint32_t column = columns.begin; column < columns.end; ++column) {
        const auto place = rowPlace + _layout.ofColumn(column);
        const std::uint32_t x = column << _macroblock.log2Width;
        const std::uint32_t left = std::max(x, _region.x);
        const std::uint32_t right = std::min(x + _macroblock.width(), _region.x + _region.width);
        const std::uint32_t width = std::min(_macroblock.width(), _levelWidth - x);
        const MacroblockPart part{
            .payloads = slice.data + place.data,
            .headers = slice.metadata + place.headers,
            .newPayloads = slice.data + place.data,
            .newHeaders = slice.metadata + place.headers,
            .width = width,
            .height = height,
            .covered = {left - x, top - y, right - left, bottom - top},
            .isWhole = right - left == width && bottom - top == height,
            .client = client + (left - _region.x) * _copier.pixelBytes(),
            .clientPitch = _clientPitch,
        };
        if (!_staged && _copier.isFull(part)) {
            run[inRun++] = {part.client, part.payloads, part.headers};
            if (inRun == kRun) copyRun();
        } else {
            part.isWhole ? copyMacroblock(part) : inTurn([&] { copyMacroblock(part); });
        }
    }
    if (inRun) copyRun();
}

/// Writers that share a macroblock keep each other's pixels, because the device lets only one at a
/// time take one apart.
void RegionWalk::inTurn(const std::function<void()>& work) const {
    _texture.partialMacroblockQueue ? _texture.partialMacroblockQueue->sync(work) : work();
}

/// Uncached memory is slow to read byte by byte: macroblocks there move as a whole. So do those
/// whose slot is smaller than the codec takes it to be. And who reads the rest of a macroblock
/// while a part of it is written must not see how it is taken apart.
void RegionWalk::copyStaged(MacroblockPart part) const {
    const MacroblockPart stored = part;
    alignas(16) std::array<std::uint8_t, MacroblockCopier::kLargestMacroblock> payloads;
    std::array<std::uint8_t, 32> headers;
    if (_staged || _codec.lossy) {  // the codec leaves gaps for subblocks over budget
        std::memset(payloads.data(), 0, _copier.slotBytes());
        if (_direction == CopyDirection::read || !part.isWhole) {
            std::memcpy(payloads.data(), stored.payloads, _layout.slotBytes);
        }
        part.payloads = payloads.data();
    }
    part.newPayloads = payloads.data();
    part.newHeaders = headers.data();
    copyInPlace(part);
    if (_direction == CopyDirection::write) replace(stored, part);
}

/// The GPU may read the macroblock at any time. Where payloads keep their sizes, only bytes of
/// written pixels change. Where they grow, what the old headers do not reach comes first, then all
/// headers at once: a macroblock of one colour shows that until it shows the new pixels.
void RegionWalk::replace(const MacroblockPart& stored, const MacroblockPart& part) const {
    const auto payloadsOf = [&](const std::uint8_t* headers) {
        return _codec.payloadBytes({headers, _layout.headerBytes});
    };
    const auto bytes = _staged ? _layout.slotBytes : payloadsOf(part.newHeaders);
    if (std::memcmp(stored.headers, part.newHeaders, _layout.headerBytes) == 0) {
        std::memcpy(stored.payloads, part.newPayloads, bytes);
        return;
    }
    const auto reached = std::min<std::uint64_t>(payloadsOf(stored.headers), bytes);
    std::memcpy(stored.payloads + reached, part.newPayloads + reached, bytes - reached);
    std::atomic_thread_fence(std::memory_order_release);
    for (std::uint32_t i = 0; i < _layout.headerBytes; i += sizeof(std::uint64_t)) {
        std::memcpy(stored.headers + i, part.newHeaders + i, sizeof(std::uint64_t));
    }
    std::atomic_thread_fence(std::memory_order_release);
    std::memcpy(stored.payloads, part.newPayloads, reached);
}

}  // namespace

bool copyCompressedRegion(const TextureDescription& texture, const LevelMemory& level,
                          const TextureRegion& region, const ClientImage& client,
                          CopyDirection direction) {
    const auto coding = macroblockCodingForCPU(texture);
    if (!coding) return false;
    if (region.width == 0 || region.height == 0) return true;
    const Codec* codec = codecFor(coding->format, coding->samples, coding->codecSetting,
                                  coding->order, coding->footprint);
    if (!codec) return false;

    const RegionWalk walk(texture, level, region, client.bytesPerRow, direction, *coding, *codec);
    bool complete = true;
    for (std::uint32_t image = 0; image < region.depth; ++image) {
        const std::uint64_t slice = std::uint64_t{region.z} + image;
        auto* const headers = level.metadata + slice * level.metadataSliceBytes;
        walk.copy({level.data + slice * level.sliceBytes, headers,
                   client.bytes + image * client.bytesPerImage});
        complete = complete && !(codec->lossy && walk.hasLostSubblocks(headers));
    }
    return complete;
}

}  // namespace Zarn
