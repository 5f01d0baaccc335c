#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace mmd {

class GpuDevice;
class VideoSurface;

/// Runs a job of video processing as a tool asks for it, `repeats` times. `data` holds as many words as the
/// job takes, where its size isn't known. False when one run fails.
bool RunShaderTest(GpuDevice& device, uint32_t job, std::span<VideoSurface* const> surfaces, void* data,
                   std::optional<size_t> dataBytes, uint32_t repeats = 1);

}  // namespace mmd
