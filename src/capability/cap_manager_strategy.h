#pragma once

#include <cstdint>
#include <memory>

#include "services/status.h"

namespace mmd {

class AdapterCore;
class MmdDeviceBase;
class Settings;

/// How requests reach the capability manager: at once, or on a worker.
enum class StrategyKind : uint32_t { Threaded = 2, Direct = 3 };

/// Carries requests and events to the capability manager. The base accepts all of them and carries none.
class CapManagerStrategy {
public:
    virtual ~CapManagerStrategy() = default;

    virtual Status Initialize(AdapterCore&) { return Status::Ok; }
    virtual void Shutdown() {}

    virtual void OnDeviceCreated(MmdDeviceBase&) {}
    virtual void OnDeviceDestroyed(MmdDeviceBase&) {}
    virtual void RefreshModel(MmdDeviceBase&) {}
    virtual void UpdateAvailableModes(MmdDeviceBase&) {}

    /// The power state of an engine's context, from its creation to its end.
    virtual void AddPowerContext(uint32_t /*handle*/) {}
    virtual void RemovePowerContext(uint32_t /*handle*/) {}

    virtual void NotifyPowerEvent(MmdDeviceBase&) {}
    virtual void NotifyQmxEvent(MmdDeviceBase&) {}
    virtual void NotifyTargetInfoEvent(MmdDeviceBase&) {}
    virtual void SendStateReport(MmdDeviceBase&) {}
    virtual void NotifyHeatPaceEvent(MmdDeviceBase&, uint32_t /*value*/) {}
    virtual void NotifyPowerPolicyEvent(MmdDeviceBase&, uint32_t /*playbackLevel*/) {}
};

/// Picks the strategy for the settings and writes the kind that it chose back.
std::unique_ptr<CapManagerStrategy> CreateCapManagerStrategy(const Settings& settings, StrategyKind& kind);

}  // namespace mmd
