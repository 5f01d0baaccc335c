#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace mmd {

class GpuDevice;
class VideoSurface;

/// What a tool hands over for a job.
struct ShaderTestWords {
    const void* data = nullptr;
    std::optional<size_t> bytes{};   ///< where it isn't known, there are as many as the job takes
    std::span<std::byte> answers{};  ///< get all words; without such a place, `data` gets those that changed
};

/// Runs a job of video processing as a tool asks for it (video_jobs.h), `repeats` times. False when one run
/// fails.
bool RunShaderTest(GpuDevice& device, uint32_t job, std::span<VideoSurface* const> surfaces,
                   const ShaderTestWords& words, uint32_t repeats = 1);

}  // namespace mmd
