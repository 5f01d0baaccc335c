#pragma once

#include "capability/engine/feature_modes.h"

namespace mmd {

/// The features for which a level of the bandwidth model stands.
FeatureModes FeaturesOfLevel(int level);
/// Those of the level and of all below. None for a negative level.
FeatureModes FeaturesUpToLevel(int level);

}  // namespace mmd
