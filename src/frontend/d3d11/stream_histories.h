#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "gpu/video_surface.h"
#include "videoproc/frames/stream_process.h"

namespace mmd {

/// The history of the video in each stream of a processor: what its features (`StreamProcess`) remember. If
/// another video opens or closes, applications may renumber their streams: each video takes its history
/// along.
class StreamHistories {
public:
    static constexpr size_t kStreams = 16;

    explicit StreamHistories(GpuDevice& device) : device_(device) {}

    /// Moves histories to the streams that show their video now. Called with each frame; `videos` has the
    /// picture of each stream, null where it shows no video.
    void NoteVideos(std::span<VideoSurface* const> videos);
    /// Features of a stream; `view` is 1 for the right eye.
    StreamProcess& ProcessOf(size_t stream, size_t view);

private:
    /// What is known of the video that a stream has shown.
    struct History {
        /// Surfaces that are remembered: players use so many in turn, or fewer.
        static constexpr size_t kPictures = 16;

        /// Whether the picture's surface has shown this video before.
        bool Shows(const VideoSurface& picture) const;
        /// Whether the picture has the format and size of this video.
        bool IsLike(const VideoSurface& picture) const;
        /// Remembers the picture's surface, format and size.
        void Add(const VideoSurface& picture);

        std::array<std::unique_ptr<StreamProcess>, 2> processes{};  ///< features, for each eye
        std::array<Ticket, kPictures> pictures{};                   ///< surfaces of its last pictures
        size_t next = 0;                                            ///< counts new surfaces
        SurfaceFormat format = SurfaceFormat::Invalid;
        std::array<uint32_t, 2> size{};
        bool isShown = false;  ///< the last frame with videos has shown it
    };

    void TakeHistory(size_t stream, std::span<VideoSurface* const> videos);

    GpuDevice& device_;
    std::array<History, kStreams> histories_{};
};

}  // namespace mmd
