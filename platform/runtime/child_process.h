/// What a process has to do first when it was just forked off, say to part from memory that it
/// would share with its parent.
#pragma once

namespace platform {

/// In a child that has just left its parent: `work` runs before anybody takes a lock there. Most
/// children only start another program, and never come to that. There is room for one.
void beforeFirstLock(void (*work)());

}  // namespace platform
