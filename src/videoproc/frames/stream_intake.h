#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "mmd/composition_records.h"
#include "videoproc/compositor/layer.h"
#include "videoproc/frames/video_frames.h"

namespace mmd {

PixelRect ToPixelRect(const CompositionRect& rect);

/// Returns the layer for a stream, as the application describes it. `surface`: null for colours.
FrameLayer MakeStreamLayer(const CompositionStream& stream, VideoSurface* surface);

/// The colours of a video, and its colour controls, with defaults for what the application doesn't describe.
struct StreamColors {
    PictureColors colors{};
    ColorControls controls{};

    StreamColors() = default;
    StreamColors(const CompositionStream& stream, const VideoSurface& picture);
    CscMatrix ToRgb(const GpuDevice& device) const;
};

/// The layers of one view of a frame: what both eyes see or, in stereo, one of them.
struct ViewLayers {
    std::vector<FrameLayer> all{};              ///< the lowest first
    std::vector<StreamColors> colors{};         ///< for each of `all`
    std::vector<Ref<VideoSurface>> pictures{};  ///< keeps the layers' surfaces alive
    /// The indices of the last main video and of the last second video; empty if there is none.
    std::array<std::optional<size_t>, 2> lastVideos{};
    /// A video on which features work before it's composed.
    struct Video {
        size_t layer = 0;  ///< index in `all`
        uint32_t kind = CompositionStream::kMainVideo;
        VideoTime time{};
    };
    std::vector<Video> videos{};
    float rate = 0;        ///< pictures per second of the first main video; 0 if that isn't known
    bool isReady = false;  ///< features have run on the videos

    void Clear();  ///< removes all layers, but keeps the lists' memory for the next frame
    void Add(const FrameLayer& layer, StreamColors ofLayer = {});
    /// Asks the host where the pictures are in memory now, as it may have moved them. False if any is gone.
    bool RefreshAllocations() const;
    /// Which picture or field of the last video of a kind is due; null without such a video.
    const VideoTime* TimeOf(uint32_t kind) const;
};

/// Turns the streams that an application hands over for a frame into layers.
class StreamIntake {
public:
    explicit StreamIntake(GpuDevice& device) : device_(device) {}

    /// Begins a frame. Streams are clipped to `target`. `isRgb`: the frame is RGB.
    void BeginFrame(const PixelRect& target, bool isRgb);
    /// Adds the streams of a view to `layers`, up to the first one that is wrong. Writes back to `streams`
    /// the rectangles and colours that are used, and to `surfaces` the copies of pictures in memory.
    CompositionResult Take(CompositionStreams& streams, size_t view, std::span<VideoSurface*> surfaces,
                           ViewLayers& layers);
    void Release();  ///< frees all surfaces

private:
    /// The copy of a picture in the application's memory.
    struct MemoryPlane {
        uint32_t id = 0;  ///< by which the application knows the picture from frame to frame
        OwnedSurface surface;

        /// Whether it is a copy of the stream's picture, perhaps of an earlier state.
        bool Holds(const CompositionStream& stream) const;
    };

    CompositionResult ReadMemory(std::span<CompositionStream> streams, size_t view,
                                 std::span<VideoSurface*> surfaces);
    CompositionResult ReadPicture(CompositionStream& stream, MemoryPlane& plane);
    CompositionResult Add(CompositionStream& stream, VideoSurface*& surface, ViewLayers& layers);
    CompositionResult DownscaleMainVideo(CompositionStream& stream, VideoSurface*& surface);
    CompositionResult AddParts(const CompositionStream& stream, ViewLayers& layers) const;
    /// Whether the graphics surface's alpha counts when it is the lowest layer: only if it has been above
    /// other layers in this frame or a recent one, as applications may leave alpha unset in the rest.
    bool HasValidAlpha(const VideoSurface& plane) const;
    void AddBackground(const CompositionStream& stream, const FrameLayer& lowest, ViewLayers& layers) const;

    GpuDevice& device_;
    PixelRect target_{};
    bool isRgb_ = true;                                 ///< the frame's format is RGB
    std::array<std::array<MemoryPlane, 2>, 2> planes_;  ///< two for each view
    OwnedSurface reduced_;    ///< by `DownscaleMainVideo`: the main video at 720 x 480
    bool mayReduce_ = false;  ///< `DownscaleMainVideo`, which has one surface, hasn't run for this frame
    std::array<Ticket, CompositionStreams::kMost>
        withValidAlpha_{};       ///< the latest surfaces for `HasValidAlpha`
    size_t nextValidAlpha_ = 0;  ///< index at which the next one is stored
};

}  // namespace mmd
