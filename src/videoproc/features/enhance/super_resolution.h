#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/csc_matrix.h"

namespace mmd {

class FeatureSettings;

/// How much of one frequency band of luma is added to the picture. A band is the difference of each pixel to
/// the mean around it.
struct DetailBand {
    float strength = 0;  ///< the band is multiplied by this and by `factor`
    float factor = 0.25f;
    float threshold = 0;  ///< 8-bit steps; larger differences are edges, to which nothing is added
};

/// How developers compare: the original at the left, sharpened at the right. `Twice`: both show that part.
enum class DetailComparison : uint8_t { None, RightHalf, LeftHalfTwice, RightHalfTwice, MiddleTwice };

struct SuperResolutionSettings {
    uint32_t bandCount = 3;             ///< 0 leaves the picture as it is
    std::array<DetailBand, 3> bands{};  ///< of 3 by 3, 7 by 7 and 15 by 15 pixels
    float low = 16, high = 235;         ///< the range to which luma is limited
    DetailComparison comparison{};
};
/// Returns the bands for a strength of 0 to 10; more for pictures up to 720 wide that were more than doubled.
std::array<DetailBand, 3> FindDetailBands(uint32_t level, uint32_t width, float enlargement);
SuperResolutionSettings ReadSuperResolution(const FeatureSettings& settings, uint32_t width,
                                            float enlargement, RgbRange range);

/// Sharpens luma after a picture was enlarged, by adding three bands of detail to it.
class SuperResolution {
public:
    explicit SuperResolution(GpuDevice& device) : device_(device) {}

    static bool IsWanted(const FeatureSettings& settings);
    Status Enhance(VideoSurface& picture, const SuperResolutionSettings& settings);  ///< in place

private:
    Status MakeSurfaces(const HwSurface& luma);
    Status AddBands(const HwSurface& luma, const SuperResolutionSettings& settings);
    Status Apply(const HwSurface& luma, const SuperResolutionSettings& settings) const;
    Status Compare(VideoSurface& picture, const SuperResolutionSettings& settings);

    GpuDevice& device_;
    OwnedSurface sums_;  ///< the sharpened luma, a float for each pixel
    /// What the first two bands leave for the next one: for each pixel a 32-bit value, and two times a byte.
    std::array<std::array<OwnedSurface, 3>, 2> bands_;
    OwnedSurface copy_;  ///< of the picture, to compare with
};

}  // namespace mmd
