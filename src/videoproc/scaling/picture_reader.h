#pragma once

#include <memory>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/downscale_plan.h"
#include "videoproc/scaling/scaling_blit.h"

namespace mmd {

/// What a program reads instead of a picture: the picture itself, or what `PictureReader` has made of it.
struct ReadPicture {
    VideoSurface* surface;
    SurfaceRect part;                 ///< the source rectangle in `surface`
    ChromaOverride chromaOverride{};  ///< chroma that was scaled separately; null: that of `surface`
    bool isSmaller = false;           ///< the picture was downscaled
};

/// Prepares pictures for the programs that draw them: crops them if pixels outside the source rectangle would
/// bleed in, and downscales them if the program's filter would skip pixels. Keeps its surfaces, by format.
class PictureReader {
public:
    explicit PictureReader(GpuDevice& device) : device_(device) {}

    /// What the program that reads the picture next needs.
    struct Use {
        bool isProtected = false;       ///< copies have to be protected
        bool canBleed = false;          ///< it would read pixels outside the part
        bool toFinalSize = false;       ///< it only has two taps, so steps go down to about the final size
        bool writesFullChroma = false;  ///< it writes a target whose chroma isn't subsampled
        bool keepsAlpha = false;        ///< it needs the alpha of RGB
        bool readsOneSurface = false;   ///< it can't read chroma from another surface
        uint32_t rotation = 0;          ///< it rotates the picture, clockwise, in degrees
        ChromaSiting siting = ChromaSiting::Middle;  ///< what siting it expects
    };

    /// Prepares `part` of the picture, to be drawn at `to`. The result is valid until the next picture of
    /// that format. If nothing has to be done or can be, it is the picture itself, perhaps cropped.
    ReadPicture Read(VideoSurface& picture, const SurfaceRect& part, const SurfaceRect& to, const Use& use);

private:
    /// One step of downscaling, with a scaler of its own, whose weights then stay the same for a whole video.
    struct Stage {
        explicit Stage(GpuDevice& device) : scaler(device) {}

        ScalingBlit scaler;
        OwnedSurface picture;  ///< the result
    };
    struct Buffers {
        SurfaceFormat format{};
        bool isProtected = false;
        OwnedSurface whole{};  ///< the part in its full size, cropped or converted from packed video
        std::vector<std::unique_ptr<Stage>> stages{};  ///< in the order of the steps
        std::unique_ptr<Stage> lastChromaStage{};      ///< scales to `chroma`
        OwnedSurface chroma{};                         ///< chroma that was scaled separately
    };
    enum class Planes : uint32_t { All, Colors, Luma, Chroma };  ///< what a step writes; `Colors`: no alpha

    Status Prepare(ReadPicture& read, const SurfaceRect& to, const Use& use);
    Buffers& BuffersFor(SurfaceFormat format, bool isProtected);
    Status Unpack(VideoSurface*& picture, SurfaceRect& part, Buffers& buffers) const;
    Status Downscale(ReadPicture& read, const DownscalePlan& sizes, Planes planes, Buffers& buffers,
                     ChromaSiting siting = ChromaSiting::Middle);
    Status ScaleStage(Stage& stage, VideoSurface& picture, const SurfaceRect& to, const SurfaceRect& from,
                      Planes planes, DownscaleStep step);
    Status ScaleSeparately(ReadPicture& read, const DownscalePlan& sizes, const PictureSize& wanted,
                           Buffers& buffers);

    GpuDevice& device_;
    std::vector<std::unique_ptr<Buffers>> buffers_;
};

}  // namespace mmd
