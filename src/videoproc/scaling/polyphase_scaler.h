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

/// Filters by their taps for luma, across and down. `Adaptive` has eight each way, and two for chroma; the
/// others have four there, but for `Taps22`.
enum class ScalerFilter : uint32_t {
    None = 0,  ///< the plain one
    Taps22 = 22,
    Taps44 = 44,
    Taps84 = 84,
    Taps88 = 88,
    Adaptive = 8822
};

/// What weights taps have: the usual ones, or those for the steps in which pictures get smaller. A single
/// step is a first one. Four taps are soft until the last step, which sharpens.
enum class ScalerStep : uint8_t { None, First, Later, Soft };

/// Numbers that no filter has stand for the best one.
ScalerFilter ToScalerFilter(uint32_t number);

/// Scales pictures with luma and chroma in two planes by compute programs. Their tables of weights are kept
/// until other ratios need new ones. GPUs lack some filters and get the next best one.
class PolyphaseScaler {
public:
    explicit PolyphaseScaler(GpuDevice& device) : device_(device) {}

    /// To a picture of the same kind, of either depth.
    Status Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, ScalerFilter filter, ScalerStep step = ScalerStep::None);
    Status ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, ScalerFilter filter, const RgbColors& colors);

    /// One plane of an NV12 picture by a kernel: luma (0) with eight taps, or chroma with four. Rectangles
    /// count pixels of the picture.
    Status ScaleByKernel(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                         const SurfaceRect& from, size_t plane, ScalerStep step = ScalerStep::None);
    /// Chroma alone, to a plane of its own, by a kernel or the sampler. What lies at `siting` comes to the
    /// middle. Rectangles count pixels of which four share their chroma; the first one begins the plane.
    Status ScaleChroma(const HwSurface& target, VideoSurface& source, const SurfaceRect& to,
                       const SurfaceRect& from, const ChromaSiting& siting);

private:
    /// What a program reads, and what it was made from.
    template <typename Key>
    struct Table {
        OwnedSurface surface{};
        std::optional<Key> key{};
    };
    struct Request;

    /// `matrix` is null unless the destination is RGB.
    Status Run(const Request& request, const CscMatrix* matrix);
    template <typename Key, typename MakeValues>
    Status Update(Table<Key>& table, const Key& key, const MakeValues& makeValues);
    Status UpdateTables(const Request& request, const CscMatrix* matrix);
    Status RunKernel(const Request& request, size_t plane, const HwSurface& target, const ChromaSiting& had,
                     const ChromaSiting& wanted);
    /// Whether developers want what gets exactly half its size done in a way of its own.
    bool IsExactHalf(const Request& request) const;
    /// Whether the program for exactly half the size may do luma.
    bool IsHalving(const Request& request) const;
    Status Halve(const Request& request);

    GpuDevice& device_;
    std::array<Table<std::pair<FilterShape, float>>, 2> luma_;  ///< weights across and down
    Table<float> chroma_;
    Table<std::array<CscMatrix::Row, 3>> colors_;
    std::array<std::array<LastTaps, 2>, 2> kernelTaps_;  ///< of each plane, across and down
};

}  // namespace mmd
