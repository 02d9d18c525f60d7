/// For memory that a process shares with those forked off it, unless they take care.
#pragma once

namespace platform {

/// In a child that has just left its parent: `work` runs before anybody takes a lock there. Most
/// children only start another program, and never come to that. There is room for one.
void beforeFirstLock(void (*work)());

}  // namespace platform
