#pragma once

#include <string>
#include <vector>

#include "simulator/gpu/gpu.h"
#include "simulator/host/allocations.h"
#include "simulator/host/contexts.h"
#include "simulator/host/description.h"
#include "simulator/host/displays.h"
#include "simulator/host/faults.h"
#include "simulator/host/journal.h"
#include "simulator/host/kernel_driver.h"

namespace sim {

/// The simulated display driver that loads the library, with its GPU: everything that the Direct3D 9 and 11
/// halves have in common. All parts may be used from any thread; no lock is held while the GPU or the library
/// works.
struct Host {
    explicit Host(const HostDescription& description);

    /// Misuses of callbacks, faults of the GPU, and whatever the library hasn't released. To be called after
    /// the library was closed.
    std::vector<std::string> Problems();

    Journal journal;
    FaultPlan faults;
    Gpu gpu;
    Displays displays;
    KernelDriver driver;
    Allocations allocations;
    Contexts contexts;
};

}  // namespace sim
