#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Weights of the four samples around a place that lies `offset` (0 to 1) behind the second one. `ratio` is
/// the picture's new size by its old one; `strength` sharpens.
std::array<float, 4> FourTapWeights(float offset, float ratio, float strength);

/// Fills a surface, and makes it first if need be, with the weights of 128 places between two samples: for
/// columns in the first row, for rows in the second one. After a failure there is no surface.
Status WriteWeights(GpuDevice& device, OwnedSurface& surface, const std::array<float, 2>& ratios,
                    float strength);
/// The weights that passes use which know no ratio.
inline Status WriteCubicWeights(GpuDevice& device, OwnedSurface& surface) {
    return WriteWeights(device, surface, {1, 1}, 4);
}

/// The same, fitted to the ratios. `sharpness` is from -50 to 50.
Status WriteFittedWeights(GpuDevice& device, OwnedSurface& surface, const std::array<float, 2>& ratios,
                          float sharpness);

/// For a picture that gets smaller in several steps, of which the last one sharpens what the others have left
/// too soft. That gets it from 1.5 times or twice its size, and also does single steps. `ratios` are old
/// sizes by new ones.
Status WriteStepWeights(GpuDevice& device, OwnedSurface& surface, const std::array<float, 2>& ratios,
                        bool isLast);

/// What the sinc of a filter is multiplied with: another one that grows with the taps, spans all of them or
/// two more, or is as wide as the response says. `ResponseIfNeeded` leaves it out where pictures shrink so
/// much that all taps lie in the sinc's middle.
enum class FilterWindow : uint32_t { Growing, Whole, Wide, ResponseIfNeeded, Response };

/// A filter of many taps.
struct FilterShape {
    float response = 1;  ///< the window's share of the taps
    float cutoff = 1;    ///< the part of the frequencies that it lets through
    uint32_t taps = 4;
    uint32_t phases = 32;  ///< places between two samples
    FilterWindow window = FilterWindow::Response;
    float shift = 0;  ///< how far behind its place it looks, in samples, from -0.5 to 0.5

    bool operator==(const FilterShape&) const = default;
};
/// The weights of each phase, one phase after the other.
std::vector<float> ScalerTaps(const FilterShape& shape);

/// The weights of the shape that was wanted last.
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

/// The response that gives a scaled picture a sharpness from -50 to 50.
float SelectScalerResponse(float ratio, float sharpness);
/// The same for filters of four taps with a growing window, which leave shrunk pictures softer than others.
float SelectFourTapResponse(float ratio, float sharpness = 0);

}  // namespace mmd
