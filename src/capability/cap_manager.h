#pragma once

#include <cstdint>
#include <optional>

#include "capability/engine/vq_feature.h"
#include "services/status.h"

namespace mmd {

class AdapterCore;
class MmdDeviceBase;

/// Decides which video-quality features may run. The base has no engine behind it and answers with defaults.
class CapManager {
public:
    virtual ~CapManager() = default;

    virtual bool UsesRirEngine(const AdapterCore&) const { return false; }
    virtual uint32_t QueryFeature(uint32_t /*feature*/, uint32_t defaultValue, bool /*supportQuery*/) {
        return defaultValue;
    }
    virtual Status UpdateAvailableModes(MmdDeviceBase&) { return Status::Ok; }

    /// A feature's modes: those that run now, that may run now, and that the GPU can run at all. Any thread
    /// may ask, at any time. Without an engine nothing runs.
    virtual uint32_t QueryCurrent(VqFeature) const { return 0; }
    virtual uint32_t QueryAvailable(VqFeature) const { return 0; }
    virtual uint32_t QuerySupported(VqFeature) const { return 0; }

    /// Whether the engine wants host events queued; empty without an engine, which drops them.
    virtual std::optional<bool> QueuesHostEvents() const { return {}; }
    /// Whether the device's pictures may go to an underlay plane; empty without an engine.
    virtual std::optional<bool> IsUnderlayPossible(MmdDeviceBase&) const { return {}; }
    /// Limits on the device's streams, told to the kernel-mode driver with a surface's layout.
    virtual uint32_t GetStreamLimitA(MmdDeviceBase&) const { return 0; }
    virtual uint32_t GetStreamLimitB(MmdDeviceBase&) const { return 0; }
};

}  // namespace mmd
