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

class ComputePass;

/// Filters by luma's taps: 84 is 8 horizontally, 4 vertically. Chroma has 4x4; `Taps22` and `Adaptive`: 2x2.
enum class ScalerFilter : uint32_t {
    None = 0,  ///< `PolyphaseScaler` isn't used
    Taps22 = 22,
    Taps44 = 44,
    Taps84 = 84,
    Taps88 = 88,
    Adaptive = 8822  ///< to the picture's content; eight taps for luma, two for chroma
};

/// Which step of downscaling a scaler does, as each has other weights. `None`: it does all of the scaling at
/// once. `Soft`: any step but the last, for RGB with four taps.
enum class DownscaleStep : uint8_t { None, First, Later, Soft };

/// Returns the filter with this number, or `Adaptive` for unknown ones.
ScalerFilter ToScalerFilter(uint32_t number);

/// Scales NV12 and P010 with many taps, by shaders or kernels, or the next best filter that the GPU has.
class PolyphaseScaler {
public:
    explicit PolyphaseScaler(GpuDevice& device) : device_(device) {}

    /// Scales NV12 or P010 to either of these.
    Status Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, ScalerFilter filter, DownscaleStep step = DownscaleStep::None);
    Status ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, ScalerFilter filter, const RgbColors& colors);

    /// Scales luma (`plane` 0, 8 taps) or chroma (1, 4 taps) with a kernel. Rectangles are in picture pixels.
    Status ScaleByKernel(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                         const SurfaceRect& from, size_t plane, DownscaleStep step = DownscaleStep::None);
    /// Scales chroma, resampled from `siting` to the centre. In pixels of the picture; `to` begins at 0, 0.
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
    void AddPlanes(ComputePass& pass, const Request& request, const HwSurface& chroma, bool toRgb) const;
    template <typename Key, typename MakeValues>
    Status Update(Table<Key>& table, const Key& key, const MakeValues& makeValues);
    Status UpdateTables(const Request& request, const CscMatrix* matrix);
    Status RunKernel(const Request& request, size_t plane, const HwSurface& target,
                     const ChromaSiting& sourceSiting, const ChromaSiting& targetSiting);
    bool WantsExactHalving(const Request& request) const;
    bool CanHalveExactly(const Request& request) const;
    Status Halve(const Request& request);

    GpuDevice& device_;
    std::array<Table<std::pair<FilterShape, float>>, 2> luma_;  ///< weights for luma, by direction
    Table<float> chroma_;                                       ///< weights for chroma, by `GainBetween`
    Table<std::array<CscMatrix::Row, 3>> colors_;               ///< the matrix to RGB
    std::array<std::array<LastTaps, 2>, 2> kernelTaps_;         ///< by plane and direction
};

}  // namespace mmd
