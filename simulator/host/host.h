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

/// The host display driver with its GPU, as far as it serves both front ends. Any thread may call its parts;
/// none holds a lock while the GPU or the library works.
struct Host {
    explicit Host(const HostDescription& description);

    /// Misuses, faults of the GPU and whatever the library has left behind, to ask for once it is gone.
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
