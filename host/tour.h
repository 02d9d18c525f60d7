/// The stations of the sample host's tour, each a paragraph of its output.
#pragma once

#include <string>

#include "platform/gantrel/device.h"

namespace host {

/// The driver's bundle of the build that this program belongs to.
std::string bundleBesideProgram(const std::string& program);

void showDevice(GantrelTellanDevice& device);

}  // namespace host
