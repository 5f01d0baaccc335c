#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace mmd {

class GpuDevice;
class VideoSurface;

/// Input and output of a job besides its surfaces: 32-bit words of the tool.
struct ShaderTestWords {
    const void* data = nullptr;  ///< null: the job gets no words
    /// Size of `data`; empty: it isn't known, and the job takes as much as it needs.
    std::optional<size_t> bytes{};
    /// Gets all words after the job; if it is empty, `data` gets those that have changed.
    std::span<std::byte> answers{};
};

/// Runs a step of video processing `repeats` times, for tools that test the GPU's shaders by it
/// (mmd/video_jobs.h). Returns false if a run fails.
bool RepeatVideoJob(GpuDevice& device, uint32_t job, std::span<VideoSurface* const> surfaces,
                    const ShaderTestWords& words, uint32_t repeats = 1);

}  // namespace mmd
