/*
 * Records the calls that the bins make on an encoder as text, and compares that text command by
 * command. Each command runs from begin() through synchronize() to end(), after which the notes
 * are taken and emptied. The bins carry what they know from one command to the next, so the
 * expectations within a test depend on their order. Another test adds up primitives over keyframes
 * without needing a device.
 */
#include "driver/raytracing/progress_bins.h"

#include <gtest/gtest.h>

#include "tests/device/new_device.h"
#include "tests/raytracing/geometry.h"

namespace Zarn {
namespace {

using Bins = ADSCommandProgressBins;
using Access = Bins::Access;

/// Notes what it is told.
class Notes final : public GantrelTellanComputeCommandEncoder {
public:
    void setSubstream(std::uint32_t substream) override { add("on", substream); }
    void signalProgress(std::uint32_t value) override { add("signal", value); }
    void waitForProgress(std::uint32_t value) override { add("wait", value); }
    void waitForVirtualSubstream(std::uint32_t substream) override { add("follow", substream); }
    void beginVirtualSubstream() override { _text += "begin "; }
    void endVirtualSubstream() override { _text += "end "; }

    // Leaves the text empty, so that the next command's notes stand alone.
    std::string take() { return std::exchange(_text, {}); }

private:
    void add(const char* what, std::uint32_t number) {
        _text += what + std::to_string(number) + " ";
    }
    std::string _text;
};

TEST(ProgressBins, CommandsWaitForThoseThatTouchTheSameBuffer) {
    const auto device = newDevice();
    const auto notes = platform::make<Notes>();
    const auto a = device->newBufferWithLength(65536, 0), b = device->newBufferWithLength(65536, 0);
    // The four numbers are a fixed and a growing cost, first for other work and then for builds. A
    // build of size 10 costs 100 + 2 * 10 = 120, and other work of size 5 costs 10 + 5 = 15.
    Bins bins(*notes, {10, 1, 100, 2}, 2, 1 << 20, false);
    const auto command = [&](Bins::Work work, std::uint64_t size, const GantrelTellanBuffer* used) {
        bins.begin(work, size);
        bins.synchronize(used, Access::read);
        bins.synchronize(used, Access::write);
        bins.end();
        return notes->take();
    };
    // 120 on the first substream, then 15, 15 and 100 on the second.
    EXPECT_EQ(command(Bins::Work::build, 10, a.get()), "on0 signal0 ");
    EXPECT_EQ(command(Bins::Work::other, 5, b.get()), "on1 signal1 ");
    EXPECT_EQ(command(Bins::Work::other, 5, a.get()), "on1 wait0 signal2 ");
    EXPECT_EQ(command(Bins::Work::build, 0, nullptr), "on1 ");
    // By now the second substream has 130 against 120 on the first, so the command goes to the
    // first. It waits for value 1, which the earlier user of b signalled.
    EXPECT_EQ(command(Bins::Work::other, 0, b.get()), "on0 wait1 signal3 ");

    TLQIndirectInstanceAccelerationStructureDescriptor anything;
    bins.begin(Bins::Work::build, 0);
    // This descriptor does not tell which structures it uses, so the expected notes show both
    // substreams waiting for a new signal.
    bins.synchronize(anything, Access::read);
    bins.end();
    EXPECT_EQ(notes->take(), "on0 signal4 on0 wait4 on1 wait4 on0 ");
}

TEST(ProgressBins, PrimitivesCountForEachKeyframe) {
    const auto count = [](const std::vector<Geometry>& geometries) {
        return ProgressBinsGetPrimitiveCountFromDescriptor(*describe(geometries));
    };
    // 5 triangles, 2 at 3 keyframes and 4 curves at 2 keyframes: 5 + 6 + 8 = 19. The 9 control
    // points do not count.
    EXPECT_EQ(count({triangles(5), movingTriangles(2, 3), movingCurves(4, 9, 2)}), 19u);
    EXPECT_EQ(count({instances(7)}), 7u);
}

TEST(ProgressBins, RangesCountWithVirtualSubstreams) {
    const auto device = newDevice();
    const auto notes = platform::make<Notes>();
    const auto buffer = device->newBufferWithLength(65536, 0);
    // Both kinds of work cost 10 whatever their size, so commands alternate between the two
    // substreams.
    Bins bins(*notes, {10, 0, 10, 0}, 2, 1, true);
    const auto command = [&](std::uint64_t offset, std::uint64_t length, Access access) {
        bins.begin(Bins::Work::other, 0);
        bins.synchronize(buffer.get(), offset, length, access);
        bins.end();
        return notes->take();
    };
    EXPECT_EQ(command(0, 100, Access::write), "on0 ");
    EXPECT_EQ(command(100, 100, Access::read), "on1 ");
    // Reads bytes 50 to 149, of which the first command has written those below 100. The second
    // command only reads, so there is no need to follow it.
    EXPECT_EQ(command(50, 100, Access::read), "on0 on0 follow0 ");
    // Bytes 150 to 159 lie within what the second command reads, 100 to 199, so the write follows
    // that one, number 1 counted from zero.
    EXPECT_EQ(command(150, 10, Access::write), "on1 on1 follow1 ");
    // Also for what begins just where they end.
    EXPECT_EQ(command(1000, 10, Access::write), "on0 ");
    EXPECT_EQ(command(900, 100, Access::write), "on1 on0 follow4 ");
}

}  // namespace
}  // namespace Zarn
