#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <utility>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/filter_weights.h"
#include "videoproc/common/output_gamma.h"

namespace mmd {

/// Filters by their taps for luma, horizontally and vertically. Chroma has four taps in each direction, or
/// two with `Taps22` and `Adaptive`.
enum class ScalerFilter : uint32_t {
    None = 0,  ///< `PolyphaseScaler` isn't used
    Taps22 = 22,
    Taps44 = 44,
    Taps84 = 84,
    Taps88 = 88,
    Adaptive = 8822  ///< eight taps for luma, two for chroma
};

/// Which step of downscaling (`DownscalePlan`) a filter does, as each has other weights: none, the first or
/// only one, or a later one. For RGB that is scaled with four taps, `Soft` is any but the last.
enum class ScalerStep : uint8_t { None, First, Later, Soft };

/// Returns the filter with this number, or `Adaptive` for unknown ones.
ScalerFilter ToScalerFilter(uint32_t number);

/// Scales NV12 and P010 pictures with many taps, by compute shaders or kernels. Filters that the GPU lacks
/// are replaced by the next best one. Weights are kept until the scaling ratio changes.
class PolyphaseScaler {
public:
    explicit PolyphaseScaler(GpuDevice& device) : device_(device) {}

    /// Scales to NV12 or P010, whichever the source has.
    Status Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, ScalerFilter filter, ScalerStep step = ScalerStep::None);
    Status ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, ScalerFilter filter, const RgbColors& colors);

    /// Scales a single plane with a kernel: luma (`plane` 0) with eight taps, or chroma (1) with four.
    /// Rectangles are in pixels of the picture.
    Status ScaleByKernel(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                         const SurfaceRect& from, size_t plane, ScalerStep step = ScalerStep::None);
    /// Scales chroma into a plane of its own, and resamples it from `siting` to the centre of 2x2 pixels.
    /// Rectangles are in pixels of the picture; `to` begins at 0, 0.
    Status ScaleChroma(const HwSurface& target, VideoSurface& source, const SurfaceRect& to,
                       const SurfaceRect& from, const ChromaSiting& siting);

private:
    /// A table that shaders read, and from what its values were computed.
    template <typename Key>
    struct Table {
        OwnedSurface surface{};
        std::optional<Key> key{};  ///< empty: there are no valid values
    };
    struct Request;

    Status Run(const Request& request, const CscMatrix* matrix);
    template <typename Key, typename MakeValues>
    Status Update(Table<Key>& table, const Key& key, const MakeValues& makeValues);
    Status UpdateTables(const Request& request, const CscMatrix* matrix);
    Status RunKernel(const Request& request, size_t plane, const HwSurface& target,
                     const ChromaSiting& sourceSiting, const ChromaSiting& targetSiting);
    bool WantsExactHalving(const Request& request) const;
    bool CanHalveExactly(const Request& request) const;
    Status Halve(const Request& request);

    GpuDevice& device_;
    /// Weights for scaling luma horizontally and vertically, by filter and `GainBetween`.
    std::array<Table<std::pair<FilterShape, float>>, 2> luma_;
    Table<float> chroma_;                                ///< weights for chroma, by `GainBetween`
    Table<std::array<CscMatrix::Row, 3>> colors_;        ///< the matrix to RGB
    std::array<std::array<LastTaps, 2>, 2> kernelTaps_;  ///< by plane and direction
};

}  // namespace mmd
