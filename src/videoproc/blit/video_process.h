#pragma once

#include <memory>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/blit/picture_maker.h"
#include "videoproc/blit/playback_watch.h"
#include "videoproc/blit/sample_copies.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// A video processor of an application: brings a picture and what lies over it onto a target. It keeps what
/// the next picture of the same size can use.
class VideoProcess {
public:
    explicit VideoProcess(GpuDevice& device);
    VideoProcess(const VideoProcess&) = delete;
    VideoProcess& operator=(const VideoProcess&) = delete;
    ~VideoProcess();

    Status Blit(VideoSurface& target, const BlitParams& params);
    /// Drops all that is kept for the next picture.
    void DropHistory() { stages_.reset(); }

private:
    /// What the steps of a blit keep for the next one.
    struct Stages {
        explicit Stages(GpuDevice& device) : samples(device), pictures(device), drawing(device) {}

        SampleCopies samples;
        PlaybackWatch playback;
        OwnedSurface beneath;  ///< what the target held, where that is shown
        PictureMaker pictures;
        BlitDrawing::Stages drawing;
    };

    struct Look {
        bool isRgb = false;
        RgbRange range{};
        TransferMatrix matrix{};

        bool operator==(const Look&) const = default;
    };

    /// Makes the picture, plans the blit, and draws it.
    static Status Show(Stages& stages, VideoSurface& target, const BlitParams& params);
    /// Shows a copy where the target itself is among the pictures, which would be read while it is written.
    Status CopyTarget(Stages& stages, VideoSurface& target, BlitParams& params) const;
    /// Whether features may work on the picture, which gets planes if the blit wants them.
    bool MayImprove(const BlitParams& params, bool wantsPlanes) const;
    /// Whether packed pictures must lie in planes for this blit.
    bool WantsPlanes(const VideoSurface& target, const BlitParams& params) const;

    GpuDevice& device_;
    BlitParams readable_;  ///< of the last blit, for the memory of its lists
    bool hasShown_ = false;
    bool isProtected_ = false;  ///< as the last target was, and its pictures
    Look look_;                 ///< of the last picture that wasn't the target of a blit
    std::unique_ptr<Stages> stages_;
};

}  // namespace mmd
