#pragma once

#include "capability/engine/feature_modes.h"
#include "capability/sysinfo/user_choices.h"

namespace mmd {

/// Returns `user`'s choices with all features turned on that `modes` has, to find out what would run then.
UserChoices WhatIfChoices(const UserChoices& user, const FeatureModes& modes, bool overridesModel);

}  // namespace mmd
