#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "gpu/video_surface.h"
#include "videoproc/frames/stream_process.h"

namespace mmd {

/// What is remembered of the film that each stream of a processor shows. Applications that open or close
/// another one go on with a film as another stream; then its memory goes there, too.
class StreamHistories {
public:
    static constexpr size_t kStreams = 16;

    explicit StreamHistories(GpuDevice& device) : device_(device) {}

    /// The pictures that a frame shows, by stream; null where that is no video.
    void NoteVideos(std::span<VideoSurface* const> videos);
    /// One for each eye.
    StreamProcess& ProcessOf(size_t stream, size_t view);

private:
    struct History {
        static constexpr size_t kPictures = 16;  ///< films go round in so many surfaces, or fewer

        bool Shows(const VideoSurface& picture) const;
        bool IsLike(const VideoSurface& picture) const;
        void Add(const VideoSurface& picture);

        std::array<std::unique_ptr<StreamProcess>, 2> processes{};
        std::array<Ticket, kPictures> pictures{};
        size_t next = 0;
        SurfaceFormat format = SurfaceFormat::Invalid;
        std::array<uint32_t, 2> size{};
        bool isShown = false;  ///< by the last frame
    };

    GpuDevice& device_;
    std::array<History, kStreams> histories_{};
};

}  // namespace mmd
