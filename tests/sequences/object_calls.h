/// What a device and its objects can be asked for beside encoders, with arguments drawn at random.
#pragma once

#include "tests/sequences/any_arguments.h"

namespace Zarn {

/// One of all these calls. What it makes, other calls get.
void callAnyObject(AnyArguments& a);

}  // namespace Zarn
