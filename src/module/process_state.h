#pragma once

#include <atomic>
#include <cstdint>

#include "mmd/dxx_interface.h"
#include "mmd/host_interface.h"
#include "module/adapter_hw_record.h"
#include "module/capability_provider.h"
#include "module/marker_words.h"
#include "module/object_registry.h"
#include "module/process_use.h"
#include "module/ticket_table.h"
#include "platform/sync.h"
#include "services/debug_levels.h"
#include "services/log_folder.h"
#include "services/logger.h"
#include "services/software_counters.h"

namespace mmd {

/// The host's callbacks as the library keeps them. A callback that the host leaves out stays as an earlier
/// hand-over set it, apart from the few that always follow the record.
struct HostCallbacks : MmdllHostRecord {
    /// Whether the host had the second form of allocation references when it handed over its allocation
    /// query: surfaces then ask that query for handles of another kind.
    bool queriesExtendedHandles = false;

    /// All but the overlay callbacks, which the hand-over exchanges for the library's own.
    void TakeFrom(const MmdllHostRecord& record);
};

/// The callbacks of Direct3D 11 hosts. Some that a host leaves out stay as an earlier one set them.
class DxxCallbacks {
public:
    /// What a device of this host uses.
    DxxRuntimeCallbacks Merge(const DxxRuntimeCallbacks& record);

private:
    platform::Mutex lock_;
    DxxRuntimeCallbacks kept_;
};

/// All that the process shares between adapters, from the first attach to the last detach, and on where that
/// finds users: the process ends then. The members end in reverse order: the logger hears of everything that
/// goes wrong before.
struct ProcessState {
    /// Null while the library is not attached.
    static ProcessState* Get();

    Logger logger;
    DebugLevels debugLevels;
    LogFolder logFolder;
    ObjectRegistry registry;
    TicketTable tickets;
    CapabilityProvider capabilityProvider;
    EngineIdTable engineIds;
    platform::Mutex handOverLock;
    HostCallbacks host;
    DxxCallbacks dxxHost;
    MarkerWords markerWords;
    SharedCounters counters;
    std::atomic<uint32_t> nextDeviceSerial{0};
    std::atomic<uint32_t> nextProcessorNumber{0};  ///< of both hosts' video processors
};

/// The callbacks of the attached library.
inline HostCallbacks& Host() { return ProcessState::Get()->host; }

}  // namespace mmd
