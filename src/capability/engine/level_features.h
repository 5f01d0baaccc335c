#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

/// The modes that a feature level of the bandwidth model runs.
FeatureModes FeaturesOfLevel(int level);
/// The modes of this level and all lower ones together. None for a negative level.
FeatureModes FeaturesUpToLevel(int level);

}  // namespace mmd
