#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/csc_matrix.h"

namespace mmd {

class FeatureSettings;

/// What is added of differences to nearer or farther surroundings.
struct DetailBand {
    float strength = 0;
    float factor = 0.25f;
    float threshold = 0;  ///< larger differences are edges, which stay
};

/// Shows the picture beside what it was.
enum class DetailComparison : uint8_t { None, RightHalf, LeftHalfTwice, RightHalfTwice, MiddleTwice };

struct SuperResolutionSettings {
    uint32_t bandCount = 3;
    std::array<DetailBand, 3> bands{};
    float low = 16;  ///< the range of luma
    float high = 235;
    DetailComparison comparison{};
};
/// `level` is 0 to 10. Small pictures that were much enlarged get more.
std::array<DetailBand, 3> FindDetailBands(uint32_t level, uint32_t width, float enlargement);
SuperResolutionSettings ReadSuperResolution(const FeatureSettings& settings, uint32_t width,
                                            float enlargement, RgbRange range);

/// Adds details to luma after a picture was enlarged.
class SuperResolution {
public:
    explicit SuperResolution(GpuDevice& device) : device_(device) {}

    static bool IsWanted(const FeatureSettings& settings);
    Status Enhance(VideoSurface& picture, const SuperResolutionSettings& settings);

private:
    Status AddBands(const HwSurface& luma, const SuperResolutionSettings& settings);
    Status Apply(const HwSurface& luma, const SuperResolutionSettings& settings) const;
    Status Compare(VideoSurface& picture, const SuperResolutionSettings& settings);

    GpuDevice& device_;
    OwnedSurface sums_;  ///< a number for each pixel
    /// What a band leaves for the next one: words and two times bytes.
    std::array<std::array<OwnedSurface, 3>, 2> bands_;
    OwnedSurface copy_;
};

}  // namespace mmd
