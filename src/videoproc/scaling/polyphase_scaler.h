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

/// Filters by their luma taps, across and down. `Adaptive` has eight each way, and two for chroma; the others
/// have four there, but for `Taps22`.
enum class ScalerFilter : uint32_t {
    None = 0,  ///< the plain one
    Taps22 = 22,
    Taps44 = 44,
    Taps84 = 84,
    Taps88 = 88,
    Adaptive = 8822
};

/// Which weights taps have: the usual ones, or those for a step of downscaling. A single step is a first one.
/// `Soft` is for four taps before the last step, which sharpens.
enum class ScalerStep : uint8_t { None, First, Later, Soft };

/// Returns the best filter for unknown numbers.
ScalerFilter ToScalerFilter(uint32_t number);

/// Scales two-plane pictures by compute programs. Tables of weights are kept until the ratio changes. Filters
/// that the GPU lacks are replaced by the next best one.
class PolyphaseScaler {
public:
    explicit PolyphaseScaler(GpuDevice& device) : device_(device) {}

    /// Scales to another two-plane picture, of either depth.
    Status Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, ScalerFilter filter, ScalerStep step = ScalerStep::None);
    Status ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, ScalerFilter filter, const RgbColors& colors);

    /// Scales one plane of an NV12 picture by a kernel: luma (0) with eight taps, or chroma with four.
    /// Rectangles count luma pixels.
    Status ScaleByKernel(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                         const SurfaceRect& from, size_t plane, ScalerStep step = ScalerStep::None);
    /// Scales chroma alone, by a kernel or the sampler, and moves it from `siting` to the middle of its
    /// pixels. Rectangles count luma pixels; `to` begins at 0, 0.
    Status ScaleChroma(const HwSurface& target, VideoSurface& source, const SurfaceRect& to,
                       const SurfaceRect& from, const ChromaSiting& siting);

private:
    /// A table for programs, and what it was made from.
    template <typename Key>
    struct Table {
        OwnedSurface surface{};
        std::optional<Key> key{};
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
    std::array<Table<std::pair<FilterShape, float>>, 2> luma_;  ///< weights across and down
    Table<float> chroma_;
    Table<std::array<CscMatrix::Row, 3>> colors_;
    std::array<std::array<LastTaps, 2>, 2> kernelTaps_;  ///< of each plane, across and down
};

}  // namespace mmd
