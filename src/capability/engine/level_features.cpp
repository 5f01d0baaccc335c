#include "capability/engine/level_features.h"

#include <algorithm>

namespace mmd {
namespace {

using enum VqFeature;

/// The modes of each feature level. Levels 1 and 2 run the same features, and so do levels 6 and 7: these
/// only differ in the videos for which the bandwidth model chooses them.
constexpr ModeRow kLevelModes[] = {
    // Level 0 to 7.
    {{1, 4, 4, 4, 4, 4, 8, 8}, Deinterlace},  // bits of `DeintMode`: `Bob`, `MA2`, `CAF7Y`
    {{0, 1, 1, 1, 1, 1, 1, 1}, Scaling},         {{0, 1, 1, 1, 1, 1, 1, 1}, Pulldown},
    {{0, 0, 0, 2, 0, 2, 0, 0}, CameraShake},      // `ShakeModes::kNewer`
    {{0, 0, 0, 2, 2, 2, 2, 2}, DemoMode},         // `DemoModes::kHalf`
    {{0, 0, 0, 0, 4, 4, 1, 1}, Denoise},          // `kLarge`, `kPlain`
    {{0, 0, 0, 0, 4, 4, 2, 2}, DynamicContrast},  // `kLarge`, `kByCurve`
    {{0, 0, 0, 0, 16, 16, 2, 2}, DetailEnhance},  // `kLarge`, `kByKernels`
    {{0, 0, 0, 0, 1, 1, 1, 1}, StaticGamma},     {{0, 0, 0, 0, 0, 0, 2, 2}, FrameRateConv},  // `kWithModel`
};
constexpr int kHighestLevel = 7;

void AddLevel(FeatureModes& modes, int level) {
    for (const ModeRow& row : kLevelModes) modes[row.feature] |= row.modes[static_cast<size_t>(level)];
}

}  // namespace

FeatureModes FeaturesOfLevel(int level) {
    FeatureModes modes;
    if (level >= 0 && level <= kHighestLevel) AddLevel(modes, level);
    return modes;
}

FeatureModes FeaturesUpToLevel(int level) {
    FeatureModes modes;
    for (int i = 0; i <= std::min(level, kHighestLevel); ++i) AddLevel(modes, i);
    return modes;
}

}  // namespace mmd
