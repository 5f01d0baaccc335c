#pragma once

#include "capability/engine/cm_mode_state.h"

namespace mmd {

/// The features for which a level of the bandwidth model stands.
CmModeState FeaturesOfLevel(int level);
/// Those of the level and of all below. None for a negative level.
CmModeState FeaturesUpToLevel(int level);

}  // namespace mmd
