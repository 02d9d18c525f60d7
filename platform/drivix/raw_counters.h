/// The service that profiling tools use to read raw counters of the GPU. This host has none: there
/// is no group of counters, and the driver then refuses to map shader samples.
#pragma once

#include <vector>

#include "platform/runtime/object.h"

inline std::vector<Ref<platform::Object>> QVDCopyAllCounterSourceGroup() { return {}; }
inline void QVDReleaseAllCounterSourceGroup() {}
