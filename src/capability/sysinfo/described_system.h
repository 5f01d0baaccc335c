#pragma once

#include "capability/model/gpu_facts.h"
#include "capability/sysinfo/user_choices.h"
#include "mmd/system_description.h"

namespace mmd {

/// What a described computer amounts to for the capability model.
GpuFacts FactsOf(const SystemDescription& system);
UserChoices ChoicesOf(const SystemDescription& system);

}  // namespace mmd
