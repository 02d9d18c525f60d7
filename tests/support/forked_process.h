/// Tests that fork off processes while other threads run.
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>

/// A sanitizer's allocator does not free its locks in a forked process. One that another thread
/// held stays taken there for ever.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool childrenMayHang = true;
#else
constexpr bool childrenMayHang = false;
#endif

#define SKIP_WHERE_CHILDREN_MAY_HANG() \
    if (childrenMayHang) GTEST_SKIP() << "This sanitizer's allocator does not survive the fork"

/// Ends with the number of the first thing that was wrong; when it hangs, by a signal.
inline int statusOf(pid_t child) {
    int status = -1;
    waitpid(child, &status, 0);
    return status;
}
