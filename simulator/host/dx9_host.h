#pragma once

#include "mmd/host_interface.h"

namespace sim {

struct Journal;

/// The callbacks of the Direct3D 9 path. Each call is noted in the journal given last; those that this host
/// doesn't serve refuse.
mmd::MmdllHostRecord HostCallbackRecord(Journal& journal);

}  // namespace sim
