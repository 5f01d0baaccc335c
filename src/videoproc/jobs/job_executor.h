#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/jobs/job_ids.h"

namespace mmd {

// Jobs: single steps of video processing that developers' tools run by number, to see what a GPU program
// does. `mmd/video_jobs.h` lists surfaces and words. Jobs check these, or programs could overrun memory.

/// Whether a job can work on the surface. Not without a frame (decode targets whose fields are stored one
/// after the other), a chroma sample (pictures of one pixel), or an element (formats that only hosts know).
bool IsUsable(VideoSurface* surface);

/// A call of a job by a tool. What surfaces and words mean depends on the job; it writes to some of them.
struct Job {
    GpuDevice& device;
    JobId id;
    std::span<VideoSurface* const> surfaces;
    std::span<uint32_t> words;  ///< arguments and, for some jobs, answers; integers or floats

    VideoSurface& operator[](size_t index) const { return *surfaces[index]; }
    /// Returns a plane, which the surface must have: all have plane 0, and `JobNeeds::chroma` checks plane 1.
    HwSurface& Plane(size_t surface, size_t plane = 0) const;
    /// Returns a word that is a float.
    float Number(size_t word) const { return std::bit_cast<float>(words[word]); }
    // Return a rectangle whose top, bottom, left and right are four words, as floats or as integers.
    SurfaceRect NumberRect(size_t word) const;
    SurfaceRect WholeNumberRect(size_t word) const;
};

/// Whether a job's words begin with the rectangles to read and to write, as floats or as integers.
enum class JobRects : uint8_t { None, Numbers, WholeNumbers };

/// What a job does if a tool gives it more surfaces than it uses.
enum class MoreSurfaces : uint8_t { Refused, Ignored, IgnoredWithKernels };

/// What `ExecuteJob` checks before it runs a job.
struct JobNeeds {
    struct Memory {
        uint8_t surface = 0;  ///< its number
        uint32_t bytes = 0;
    };

    MoreSurfaces moreSurfaces{};
    uint8_t wordBytes = 0;     ///< how many bytes of its only word the job uses; 0: it uses whole words
    uint16_t kernelWords = 0;  ///< replaces `JobRow::words` on GPUs that use kernels; 0: the same
    uint16_t streamWords = 0;  ///< words for each surface after the target; the second word counts these
    uint16_t chroma = 0;       ///< surfaces that must have a chroma plane, a bit for each
    JobRects rects{};
    std::array<Memory, 4> memory{};  ///< surfaces that serve as buffers, with the least size that they need
};
/// Bytes of tables that several programs have: 256 values of 32 bits; two bytes for each U and V; six
/// `programs::ColorSector`s; and 128 spectra with 256 complex numbers.
inline constexpr uint32_t kTable = 256 * 4, kColors = 256 * 256 * 2, kSectors = 6 * 96,
                          kSpectra = 128 * 256 * 8;

/// A job that tools can run. Each file of jobs ends with a table of them.
struct JobRow {
    static constexpr uint8_t kAny = 0xFF;

    JobId id;
    uint8_t surfaces = 0;  ///< how many it uses; `kAny`: as many as the tool gives or the words say
    uint16_t words = 0;    ///< how many it reads or writes
    Status (*run)(const Job&) = nullptr;  ///< called once the surfaces and words have been checked
    JobNeeds needs{};
    void (*answer)(const Job&) = nullptr;  ///< writes answers to the words, even after a failure
};

/// Returns how many words a tool that doesn't say their number has to provide; 0 if there is no such job.
size_t CountJobWords(JobId id, size_t surfaces, const void* words);
size_t CountWordBytes(JobId id);  ///< `JobNeeds::wordBytes`: the tool's memory may end after these bytes
/// Runs and submits a job. Fails if job, program, surfaces or words are missing, too small or invalid.
Status ExecuteJob(const Job& job);

}  // namespace mmd
