/// The stations of the sample host's tour, each a paragraph of its output.
#pragma once

#include <string>

#include "platform/gantrel/device.h"

namespace host {

/// The driver's bundle of the build that this program belongs to.
std::string bundleBesideProgram(const std::string& program);

void showDevice(GantrelTellanDevice& device);
/// Textures of all kinds, and where the driver put them.
void showTextures(GantrelTellanDevice& device);
/// What the kernel gets of a command buffer.
void showCommands(GantrelTellanDevice& device);
/// A kernel at work.
void showCompute(GantrelTellanDevice& device);
/// One that encodes dispatches, and a pass that runs some of them.
void showIndirectCommands(GantrelTellanDevice& device);
/// A picture on its way through textures and back.
void showCopies(GantrelTellanDevice& device);
/// What the kernel gets of draws, and what comes of them.
void showRendering(GantrelTellanDevice& device);
/// Functions in front of the vertices, and what they leave to draw.
void showMeshes(GantrelTellanDevice& device);
/// What a pipeline for one render target sends, and for another.
void showSpecialization(GantrelTellanDevice& device);
/// How profiling tools know whose program they have seen.
void showSampling(GantrelTellanDevice& device);
/// The texture codec, on its own: how much is left of a picture in each pixel format.
void showCompression();
/// Region copies, on their own.
void showLayouts();
/// Rays and what they hit.
void showRayTracing(GantrelTellanDevice& device);

}  // namespace host
