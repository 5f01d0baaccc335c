#pragma once

#include "capability/model/gpu_facts.h"
#include "capability/sysinfo/user_choices.h"
#include "mmd/system_description.h"

namespace mmd {

// Programs describe a computer to learn which video features would run there. These convert it.

GpuFacts FactsOf(const SystemDescription& system);
UserChoices ChoicesOf(const SystemDescription& system);

}  // namespace mmd
