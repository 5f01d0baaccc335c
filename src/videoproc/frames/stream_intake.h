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

/// The stream's whole picture or colour, as the host describes it.
FrameLayer MakeStreamLayer(const CompositionStream& stream, VideoSurface* surface);

/// What the host says of a video's colours.
struct StreamColors {
    PictureColors colors{};
    ColorControls controls{};

    StreamColors() = default;
    StreamColors(const CompositionStream& stream, const VideoSurface& picture);
    CscMatrix ToRgb(const GpuDevice& device) const;
};

/// The layers of one view.
struct ViewLayers {
    std::vector<FrameLayer> all{};
    std::vector<StreamColors> colors{};         ///< of each
    std::vector<Ref<VideoSurface>> pictures{};  ///< of all layers
    /// Where the last main video and the last video above it are.
    std::array<std::optional<size_t>, 2> lastVideos{};
    /// All videos, of which frames are made before they are composed.
    struct Video {
        size_t layer = 0;
        uint32_t kind = CompositionStream::kMainVideo;
        VideoTime time{};
    };
    std::vector<Video> videos{};
    float rate = 0;        ///< frames in a second of the first main video, if it's known
    bool isReady = false;  ///< to be composed, for one eye or for both

    /// Keeps its memory for the next frame.
    void Clear();
    void Add(const FrameLayer& layer, StreamColors ofLayer = {});
    /// The host may have moved pictures since it handed them over. False if it has destroyed any.
    bool RefreshAllocations() const;
    /// What is due of the last video of a kind.
    const VideoTime* TimeOf(uint32_t kind) const;
};

/// Turns the streams that hosts hand over into layers.
class StreamIntake {
public:
    explicit StreamIntake(GpuDevice& device) : device_(device) {}

    /// Streams are cut at the target.
    void BeginFrame(const PixelRect& target, bool isRgb);
    /// Ends at the first stream that is wrong; those before it stay. The host gets the places and colours
    /// that are used, and the surfaces that take the place of its pictures in memory.
    CompositionResult Take(CompositionStreams& streams, size_t view, std::span<VideoSurface*> surfaces,
                           ViewLayers& layers);
    /// Gives all surfaces back.
    void Release();

private:
    struct MemoryPlane {
        uint32_t id = 0;
        OwnedSurface surface;

        /// Whether it is made for the stream's picture.
        bool Holds(const CompositionStream& stream) const;
    };

    CompositionResult ReadMemory(std::span<CompositionStream> streams, size_t view,
                                 std::span<VideoSurface*> surfaces);
    CompositionResult ReadPicture(CompositionStream& stream, MemoryPlane& plane);
    CompositionResult Add(CompositionStream& stream, VideoSurface*& surface, ViewLayers& layers);
    CompositionResult Reduce(CompositionStream& stream, VideoSurface*& surface);
    CompositionResult AddParts(const CompositionStream& stream, ViewLayers& layers) const;
    /// Whether the plane was seen above others, so that its pixels' alpha means something.
    bool LiesOver(const VideoSurface& plane) const;
    void AddBackground(const CompositionStream& stream, const FrameLayer& lowest, ViewLayers& layers) const;

    GpuDevice& device_;
    PixelRect target_{};
    bool isRgb_ = true;                                 ///< the target
    std::array<std::array<MemoryPlane, 2>, 2> planes_;  ///< of each view
    OwnedSurface reduced_;
    bool mayReduce_ = false;                                ///< once in a frame
    std::array<Ticket, CompositionStreams::kMost> over_{};  ///< the last planes above others
    size_t nextOver_ = 0;
};

}  // namespace mmd
