#pragma once

#include "capability/engine/feature_modes.h"
#include "capability/sysinfo/user_choices.h"

namespace mmd {

/// The choices of a user who wants all that `modes` state, and else what the user at hand wants. With them a
/// program learns what would run.
UserChoices WhatIfChoices(const UserChoices& user, const FeatureModes& modes, bool overridesModel);

}  // namespace mmd
