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

/// Decode targets whose fields lie apart have no frame for a job to work on, pictures of a single pixel no
/// chroma, and surfaces that only the host knows the format of no elements.
bool IsUsable(VideoSurface* surface);

/// One operation on whole surfaces, as tests ask for it: the first surface is written, the others are read.
/// What the words mean depends on the job; some jobs write into them.
struct Job {
    GpuDevice& device;
    JobId id;
    std::span<VideoSurface* const> surfaces;
    std::span<uint32_t> words;

    VideoSurface& operator[](size_t index) const { return *surfaces[index]; }
    /// It must have that plane; all have the first one.
    HwSurface& Plane(size_t surface, size_t plane = 0) const;
    float Number(size_t word) const { return std::bit_cast<float>(words[word]); }
    /// Rectangles lie there as top, bottom, left and right.
    SurfaceRect NumberRect(size_t word) const;
    SurfaceRect WholeNumberRect(size_t word) const;
};

/// The numbers that tell the part to read and the place to write, with which some jobs' words begin.
enum class JobPlaces : uint8_t { None, Numbers, WholeNumbers };

/// What a job makes of surfaces behind those that it uses.
enum class MoreSurfaces : uint8_t { Refused, Ignored, IgnoredWithKernels };

/// What else a job asks of its caller.
struct JobNeeds {
    struct Room {
        uint8_t surface = 0;
        uint32_t bytes = 0;
    };

    MoreSurfaces more{};
    uint8_t bytes = 0;          ///< of its only word that it uses; 0 for all
    uint16_t kernelWords = 0;   ///< where GPUs use kernels and fewer are enough; 0 for as many
    uint16_t pictureWords = 0;  ///< more for each surface but the first; the second word counts these
    uint16_t chroma = 0;        ///< a bit for each surface that must have it
    JobPlaces places{};
    std::array<Room, 4> room{};  ///< that its program takes whatever the size of the picture
};
/// Tables that programs share: of levels, of colours, of sectors of these, and of spectra.
inline constexpr uint32_t kLevels = 256 * 4, kColors = 256 * 256 * 2, kSectors = 6 * 96,
                          kSpectra = 128 * 256 * 8;

struct JobRow {
    static constexpr uint8_t kCounted = 0xFF;

    JobId id;
    uint8_t surfaces = 0;  ///< `kCounted`: the words tell
    uint16_t words = 0;    ///< that the job reads or writes
    Status (*run)(const Job&) = nullptr;
    JobNeeds needs{};
    void (*tell)(const Job&) = nullptr;  ///< writes what tools want to know, also when the job is refused
};

/// How many words a caller who doesn't tell must have put there; 0 for jobs that don't exist.
size_t CountJobWords(JobId id, size_t surfaces, const void* words);
/// What a job uses of its only word, behind which the caller's memory may end; 0 for jobs that use whole
/// words.
size_t ShortBlockBytes(JobId id);
/// Runs a job and submits its work. `Failed` for jobs that don't exist or that the GPU has no program for,
/// and for missing surfaces or words.
Status ExecuteJob(const Job& job);

}  // namespace mmd
