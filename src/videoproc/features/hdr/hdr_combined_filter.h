#pragma once

#include <array>
#include <optional>
#include <vector>

#include "compute/image_format.h"
#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/picture_colors.h"
#include "videoproc/features/hdr/hdr_metadata.h"
#include "videoproc/features/hdr/transfer_curves.h"

namespace mmd {

/// The channel order in which HDR kernels get an RGB surface.
compute::ChannelOrder OrderOfRgb(SurfaceFormat format);

/// Replaces an NV12 picture by a P010 copy in `deep`, as HDR kernels read 16-bit samples. Leaves others.
Status Deepen(VideoSurface*& picture, OwnedSurface& deep, const VideoSurface& target);

/// How to convert a picture for a display with another luminance range or gamut.
struct HdrConversion {
    VideoSurface* target = nullptr;
    VideoSurface* source = nullptr;
    SurfaceRect to{};
    SurfaceRect from{};
    PictureColors sourceColors{};
    PictureColors targetColors{};
    ColorControls controls{};
    HdrMetadata stream{};     ///< what the picture was mastered for
    HdrMetadata display{};    ///< what the display can show
    bool fitsColors = false;  ///< maps the gamut to the display's
    bool keepsTones = true;   ///< doesn't map tones; SDR white stays at 80 nits
    bool isDesktop = false;   ///< graphics: SDR has the sRGB curve instead of a video's, and tones stay
};

/// Converts pictures with one kernel, which scales them, maps tones and gamut to the display, and encodes
/// them for the target. The curves are tables that the kernel reads; they are kept for the next picture.
class HdrCombinedFilter {
public:
    explicit HdrCombinedFilter(GpuDevice& device) : device_(device) {}
    static bool IsAvailable(GpuDevice& device);

    /// Converts between NV12, P010 and RGB of eight bits, ten bits or half floats. `NotSupported` for other
    /// formats, and from RGB to RGB. `factor` multiplies linear light, which has 10,000 nits at 1.
    Status Run(const HdrConversion& conversion, float factor = 1);

private:
    struct Launch;  ///< one run of a kernel

    Status UpdateCurves();
    Status UpdateTones(const LuminanceRange& source, const LuminanceRange& target);
    void UpdateWeights(float ratio);

    GpuDevice& device_;
    std::array<OwnedSurface, 8> curves_;  ///< tables of all `TransferCurve`s
    OwnedSurface tones_;                  ///< the table that maps tones
    /// The ranges of source and display that `tones_` was made for.
    std::optional<std::array<LuminanceRange, 2>> toneRanges_;
    float ratio_ = 0;             ///< source pixels for one of the target, for which `weights_` were made
    std::vector<float> weights_;  ///< of the scaling filter, four for each phase
    OwnedSurface deep_;           ///< the copy that `Deepen` makes
};

}  // namespace mmd
