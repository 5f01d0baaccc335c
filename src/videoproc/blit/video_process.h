#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "gpu/video_surface.h"
#include "videoproc/blit/picture_maker.h"
#include "videoproc/blit/playback_watch.h"
#include "videoproc/blit/sample_copies.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// A video processor of an application: draws a video's picture, and overlays above it, onto a target, with
/// all features that are on. It keeps intermediate surfaces and the features' history from blit to blit.
class VideoProcess {
public:
    explicit VideoProcess(GpuDevice& device);
    VideoProcess(const VideoProcess&) = delete;
    VideoProcess& operator=(const VideoProcess&) = delete;
    ~VideoProcess();

    Status Blit(VideoSurface& target, const BlitParams& params);
    /// Drops surfaces and history, so that the next picture is treated like the first one. Only the video's
    /// earliest start is kept: else a seek back to its first picture would look like a loop, whose last
    /// pictures are shown first.
    void DropHistory();

private:
    /// Everything that is kept from blit to blit, in the order in which a blit uses it.
    struct Stages {
        Stages(GpuDevice& device, std::optional<int64_t> earliestStart)
            : samples(device), playback(earliestStart), pictures(device), drawing(device) {}

        SampleCopies samples;
        PlaybackWatch playback;
        OwnedSurface beneath;  ///< copy of the target, for `CopyTarget`
        PictureMaker pictures;
        BlitDrawing::Stages drawing;
    };

    /// If a picture differs from the last one in any of these, the features' history is dropped.
    struct Look {
        bool isRgb = false;
        RgbRange range{};
        TransferMatrix matrix{};

        bool operator==(const Look&) const = default;
    };

    void DropOutdatedHistory(const VideoSurface& target, const BlitParams& params);
    static Status Show(Stages& stages, VideoSurface& target, const BlitParams& params);
    Status CopyTarget(Stages& stages, VideoSurface& target, BlitParams& params) const;
    bool MayImprove(const BlitParams& params, bool wantsNv12) const;
    bool WantsNv12(const VideoSurface& target, const BlitParams& params) const;

    GpuDevice& device_;
    BlitParams readable_;       ///< the current blit, with copies; a member, so that its memory is reused
    bool hasShown_ = false;     ///< a blit has succeeded
    bool isProtected_ = false;  ///< whether the last target was
    Look look_;                 ///< of the last picture that wasn't an earlier blit's target, nor a logo
    SurfaceRect place_{};       ///< destination rectangle of that picture
    std::unique_ptr<Stages> stages_;
    std::optional<int64_t> earliestStart_;  ///< of the dropped `stages_`, for the next ones
};

}  // namespace mmd
