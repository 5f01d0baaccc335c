#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/downscale_plan.h"
#include "videoproc/scaling/scaling_blit.h"

namespace mmd {

/// What programs read in place of a picture.
struct ReadPicture {
    VideoSurface* surface;
    SurfaceRect part;
    ChromaOverride chromaOverride{};
    bool isSmaller = false;  ///< than the given picture
};

/// Prepares pictures for programs: crops them to the part that is shown, and downscales them. Filters read
/// only a few pixels around each position, so pictures that get much smaller would alias. These are halved
/// first, as often as it takes. Buffers are kept for the next picture of the same kind.
class PictureReader {
public:
    explicit PictureReader(GpuDevice& device) : device_(device) {}

    /// How the picture will be used.
    struct Use {
        bool isProtected = false;
        bool canBleed = false;                       ///< programs would read pixels outside the part
        bool toFinalSize = false;                    ///< or close to it, as only plain filters follow
        bool hasFullChroma = false;                  ///< the target's chroma isn't subsampled
        bool keepsAlpha = false;                     ///< of RGB
        bool isOneSurface = false;                   ///< the next program takes one surface, in 4:2:0
        uint32_t rotation = 0;                       ///< applied afterwards
        ChromaSiting siting = ChromaSiting::Middle;  ///< of the resulting chroma
    };

    /// Crops the part, and downscales it as far as the next filters need. The result is valid until the next
    /// picture of the same kind. Returns the given picture if it's good as it is, if no program can read it,
    /// or without memory.
    ReadPicture Read(VideoSurface& picture, const SurfaceRect& part, const SurfaceRect& to, const Use& use);

private:
    struct Stage {
        explicit Stage(GpuDevice& device) : scaler(device) {}

        ScalingBlit scaler;  ///< one for each step, so that its weights stay the same
        OwnedSurface picture;
    };
    struct Buffers {
        SurfaceFormat format{};
        bool isProtected = false;
        OwnedSurface whole{};  ///< the part at full size, cropped or unpacked
        std::vector<std::unique_ptr<Stage>> stages{};
        std::unique_ptr<Stage> lastChromaStage{};  ///< the last step of chroma
        OwnedSurface chroma{};
    };
    /// `Colors` is RGB without alpha.
    enum class Planes : uint32_t { All, Colors, Luma, Chroma };

    Status Prepare(ReadPicture& read, const SurfaceRect& to, const Use& use);
    Buffers& BuffersFor(SurfaceFormat format, bool isProtected);
    Status Unpack(VideoSurface*& picture, SurfaceRect& part, Buffers& buffers) const;
    Status Downscale(ReadPicture& read, const DownscalePlan& sizes, Planes planes, Buffers& buffers,
                     ChromaSiting siting = ChromaSiting::Middle);
    Status ScaleStage(Stage& stage, VideoSurface& picture, const SurfaceRect& to, const SurfaceRect& from,
                      Planes planes, ScalerStep step);
    Status ScaleSeparately(ReadPicture& read, const DownscalePlan& sizes, const PictureSize& wanted,
                           Buffers& buffers);

    GpuDevice& device_;
    std::vector<std::unique_ptr<Buffers>> buffers_;
};

}  // namespace mmd
