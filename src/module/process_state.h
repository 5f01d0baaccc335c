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

/// The callbacks of the Direct3D 9 host. If the host leaves out a callback, the one of an earlier hand-over
/// remains, except for a few that always follow the record.
struct HostCallbacks : MmdllHostRecord {
    /// Whether surfaces ask for their GPU address with `HostSurfaceQuery::ExtendedAddress`, which only hosts
    /// with `HostAddAllocationRefEx` answer, and not with `Address`.
    bool queriesExtendedAddresses = false;

    /// Takes over all callbacks except those for overlays, which the library replaces by its own functions.
    void TakeFrom(const MmdllHostRecord& record);
};

/// The callbacks of Direct3D 11 hosts. If a host leaves out certain ones, those of an earlier host remain.
class DxxCallbacks {
public:
    /// Takes over a host's callbacks, and returns those for its device.
    DxxRuntimeCallbacks Merge(const DxxRuntimeCallbacks& record);

private:
    platform::Mutex lock_;
    DxxRuntimeCallbacks kept_;
};

/// What all adapters of the process share. It exists from the first attach to the last detach. If the library
/// is still in use then, the process is ending, and the state remains. Members are destroyed in reverse
/// order, so that the logger gets all errors of the others.
struct ProcessState {
    /// Null while the library isn't attached.
    static ProcessState* Get();

    Logger logger;
    DebugLevels debugLevels;
    LogFolder logFolder;
    ObjectRegistry registry;
    TicketTable tickets;  ///< numbers that stand for surfaces, decoders and other objects
    CapabilityProvider capabilityProvider;
    EngineIdTable engineIds;
    platform::Mutex handOverLock;  ///< guards `host`
    HostCallbacks host;
    DxxCallbacks dxxHost;
    MarkerWords markerWords;  ///< set by the host once engines get to markers in their commands
    SharedCounters counters;
    std::atomic<uint32_t> nextDeviceSerial{0};
    std::atomic<uint32_t> nextProcessorNumber{0};  ///< counts the video processors of both front ends
};

/// The Direct3D 9 host's callbacks.
inline HostCallbacks& Host() { return ProcessState::Get()->host; }

}  // namespace mmd
