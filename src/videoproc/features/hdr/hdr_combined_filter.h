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

/// How kernels see the colours of a picture of light.
compute::ChannelOrder OrderOfRgb(SurfaceFormat format);

/// Kernels that change light read sixteen bits of a sample, whatever a surface holds. Films of eight bits go
/// by way of `deep`.
Status Deepen(VideoSurface*& picture, OwnedSurface& deep, const VideoSurface& target);

/// A picture on its way to a display with another range or other colours.
struct HdrConversion {
    VideoSurface* target = nullptr;
    VideoSurface* source = nullptr;
    SurfaceRect to{};
    SurfaceRect from{};
    PictureColors sourceColors{};
    PictureColors targetColors{};
    ColorControls controls{};
    HdrMetadata stream{};
    HdrMetadata display{};
    bool fitsColors = false;  ///< to those that the display has
    bool keepsTones = true;   ///< 80 nits are white then
    bool isDesktop = false;   ///< then tones stay, too, and the usual curve isn't that of videos
};

/// Scales a picture, brings its light to the range of a display and its colours to the display's, and encodes
/// it for the target, all by one kernel. Its tables stay for the next picture.
class HdrCombinedFilter {
public:
    explicit HdrCombinedFilter(GpuDevice& device) : device_(device) {}
    static bool IsAvailable(GpuDevice& device);

    /// To RGB of eight bits, ten bits or half floats from NV12 and P010, or to such planes from these and
    /// from RGB of ten bits or half floats. `NotSupported` for anything else. With a `factor`
    /// of 1, 10,000 nits are 1.
    Status Run(const HdrConversion& conversion, float factor = 1);

private:
    struct Launch;

    Status UpdateCurves();
    Status UpdateTones(const LuminanceRange& source, const LuminanceRange& target);
    /// 0 copies pixels.
    void UpdateWeights(float ratio);

    GpuDevice& device_;
    std::array<OwnedSurface, 8> curves_;  ///< by `TransferCurve`
    OwnedSurface tones_;
    std::optional<std::array<LuminanceRange, 2>> toneRanges_;  ///< that `tones_` was made for
    float ratio_ = 0;
    std::vector<float> weights_;  ///< for that ratio
    OwnedSurface deep_;
};

}  // namespace mmd
