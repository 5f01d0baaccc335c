#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

// Weights for scaling. Unless noted, a `ratio` is new size by old, and arrays have that for width and height.

/// Returns the weights of four samples for an `offset` (0 to 1) after the second. `strength` sharpens;
/// callers pass 0 to 4.
std::array<float, 4> FourTapWeights(float offset, float ratio, float strength);

/// Fills a surface with such weights for 128 positions between two samples: in the first row for scaling
/// horizontally, in the second vertically. An empty `surface` is created. After a failure, it is empty.
Status WriteWeights(GpuDevice& device, OwnedSurface& surface, const std::array<float, 2>& ratios,
                    float strength);
/// The same for passes that use these weights for all ratios.
inline Status WriteCubicWeights(GpuDevice& device, OwnedSurface& surface) {
    return WriteWeights(device, surface, /*ratios=*/{1, 1}, /*strength=*/4);
}

/// The same with weights that result in a `sharpness` from -50 to 50 at these ratios.
Status WriteFittedWeights(GpuDevice& device, OwnedSurface& surface, const std::array<float, 2>& ratios,
                          float sharpness);

/// The same for downscaling in several steps. The last one, perhaps the only one, sharpens what those before
/// softened, and gets pictures of 1.5 times or twice the new size. Here, `ratios` are old size by new.
Status WriteStepWeights(GpuDevice& device, OwnedSurface& surface, const std::array<float, 2>& ratios,
                        bool isLast);

/// How `ScalerTaps` finds the factor `w` in its weights, sinc(x) * sinc(w * x), where x goes from -cutoff *
/// pi to cutoff * pi over all taps. With h as half of the taps:
///
///     GrowsWithTaps     w = h * response
///     Whole             w = 1 / (h * response)
///     Wide              w = 1 / ((h + 1) * response)
///     Response          w = response
///     ResponseIfNeeded  the same, or no second sinc if the cutoff is so low that no weight is negative
enum class FilterWindow : uint32_t { GrowsWithTaps, Whole, Wide, ResponseIfNeeded, Response };

/// A filter with any number of taps.
struct FilterShape {
    float response = 1;  ///< how sharp the filter is, from `SelectScalerResponse`; see `FilterWindow`
    float cutoff = 1;    ///< the range of x in that formula
    uint32_t taps = 4;
    uint32_t phases = 32;  ///< positions between two samples for which there are weights
    FilterWindow window = FilterWindow::Response;
    float shift = 0;  ///< moves the position that the filter samples to the right or down, in samples

    bool operator==(const FilterShape&) const = default;
};
std::vector<float> ScalerTaps(const FilterShape& shape);  ///< the weights of all taps for each phase in turn

/// Keeps the weights of the last shape, as most pictures have the ratio of the one before.
class LastTaps {
public:
    std::span<const float> For(const FilterShape& shape) {
        if (shape != shape_) weights_ = ScalerTaps(shape);
        shape_ = shape;
        return weights_;
    }

private:
    std::optional<FilterShape> shape_;
    std::vector<float> weights_;
};

/// Returns the `FilterShape::response` that results in this sharpness, from -50 to 50, at this ratio.
float SelectScalerResponse(float ratio, float sharpness);
/// For four taps with `FilterWindow::GrowsWithTaps`. Sharpens a little, as these soften downscaled pictures.
float SelectFourTapResponse(float ratio, float sharpness = 0);

}  // namespace mmd
