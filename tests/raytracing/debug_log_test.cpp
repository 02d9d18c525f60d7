/*
 * Fills a BVHDebugLog by hand, as a failed build would leave it, and checks what is printed to
 * stderr. The failure noted in the log decides whether there is any output, and its place decides
 * which records belong to it.
 */
#include "driver/raytracing/debug_log.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>

namespace Zarn {
namespace {

std::string printed(const BVHDebugLog* log, const char* label = nullptr) {
    testing::internal::CaptureStderr();
    bvhPrintDebugBufferContents(log, label);
    return testing::internal::GetCapturedStderr();
}

TEST(DebugLog, TellsWhatTheFailedThreadgroupNoted) {
    const auto log = std::make_unique<BVHDebugLog>();
    // Without a line there was no failure, and the five entries counted below are not printed
    // either.
    log->lines[0] = log->lines[1] = BVHDebugLog::noLine;
    log->count = log->nonTemporalCount = 5;
    EXPECT_EQ(printed(log.get()), "");
    EXPECT_EQ(printed(nullptr), "*** BVH Build Debug Log == nil ***\n");

    log->lines[0] = 12;
    // Leaves no terminating zero, so printing has to stop at the end of the array by itself.
    std::memset(log->file, 'f', sizeof log->file);  // without an end
    log->place = {3, {7, 0, 0}};
    // The bits of 1.0f, which are 1065353216 as an integer; the context is printed in each of
    // these forms.
    log->context[0] = 0x3F800000;
    const std::uint32_t entries[] = {0x401, 1, 0x999, 0x401, 0x701};
    for (std::size_t i = 0; i < std::size(entries); ++i) {
        auto& record = log->records[i];
        record.place = {3, {i == 3 ? 8 : 7, 5, 0}};  // one is another threadgroup's
        record.entry = entries[i];
        record.lanes = 1;
        // Printed as two signed halves, the high one first: -1 and 7.
        record.values[0] = 0xFFFFFFFF00000007;
    }
    const auto text = printed(log.get(), "Refit");
    // As wide as one printed value, 14 + 1 + 8 characters, and stands for a lane that noted
    // nothing.
    const std::string file(256, 'f'), blank(23, ' ');
    const auto end = " ON FILE " + file + " LINE 12 or -1 *** \n";
    EXPECT_EQ(text.find("**** BVH ASSERTION FAILED FOR \"Refit\"" + end), 0u);
    EXPECT_TRUE(
        text.ends_with("\n\n**** 1 UNLABELED LOG MESSAGES SKIPPED \n"
                       "**** BVH ASSERTION FAILED" +
                       end));
    for (const auto& part :
         {std::string("Dispatch 3, TG {7, 0, 0}, Thread In TG {0, 0, 0}, Simd In TG 0\n"),
          std::string("ctx 0: 0x        3f800000, 1065353216, 1065353216, 1.000000\n"),
          std::string("*** Debug Log ***\n5 entries (5 nontemporal)\nBVH8 Node Start,End, "
                      "logID 0x00000401, logSlot 0, Dispatch[3], TG[7,5,0], Wave0, "
                      "Mask0x00000001\n            -1,       7; " +
                      blank + "; "),
          "Complete LoadLeafs, logID 0x00000701, logSlot 4, Dispatch[3], TG[7,5,0], Wave0, "
          "Mask0x00000001\n" +
              blank + "; "}) {
        EXPECT_NE(text.find(part), std::string::npos) << part << text;
    }
    // Slot 3 is the record of threadgroup 8, while the failure was in threadgroup 7.
    EXPECT_EQ(text.find("logSlot 3"), std::string::npos);

    // Counts that nobody believes.
    log->count = ~0u;
    // Following such a count would run far past the records, so printing must still get to its
    // last line.
    EXPECT_TRUE(printed(log.get()).ends_with(end));
}

}  // namespace
}  // namespace Zarn
