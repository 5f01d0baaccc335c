#include "capability/engine/level_features.h"

#include <array>

namespace mmd {
namespace {

using enum VqFeature;
// The modes of each level, with a column for each feature. `vq_feature.h` and `deinterlacing.h` name them.
constexpr std::array kLevelColumns{Deinterlace,     Scaling, Pulldown, StaticGamma, FrameRateConv,
                                   DynamicContrast, Denoise, DemoMode, CameraShake, DetailEnhance};
constexpr std::array<std::array<uint8_t, kLevelColumns.size()>, 8> kLevelRows{{
    {1, 0, 0, 0, 0, 0, 0, 0, 0, 0},   // level 0: simple deinterlacing
    {4, 1, 1, 0, 0, 0, 0, 0, 0, 0},   // motion-adaptive deinterlacing, smooth scaling, pulldown removal
    {4, 1, 1, 0, 0, 0, 0, 0, 0, 0},   // the same
    {4, 1, 1, 0, 0, 0, 0, 2, 2, 0},   // and stabilisation
    {4, 1, 1, 1, 0, 4, 4, 2, 0, 16},  // as 1, and contrast, denoising and details in one large program
    {4, 1, 1, 1, 0, 4, 4, 2, 2, 16},  // and stabilisation
    {8, 1, 1, 1, 2, 2, 1, 2, 0, 2},   // as 4 in separate programs, and frame rate conversion
    {8, 1, 1, 1, 2, 2, 1, 2, 0, 2},   // the same, for more than 30 pictures per second
}};

void AddLevel(FeatureModes& modes, size_t level) {
    for (size_t i = 0; i < kLevelColumns.size(); ++i) modes[kLevelColumns[i]] |= kLevelRows[level][i];
}

}  // namespace

FeatureModes FeaturesOfLevel(int level) {
    FeatureModes modes;
    if (level >= 0 && level < static_cast<int>(kLevelRows.size()))
        AddLevel(modes, static_cast<size_t>(level));
    return modes;
}

FeatureModes FeaturesUpToLevel(int level) {
    FeatureModes modes;
    for (size_t i = 0; i < kLevelRows.size() && static_cast<int>(i) <= level; ++i) AddLevel(modes, i);
    return modes;
}

}  // namespace mmd
