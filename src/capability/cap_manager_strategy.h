#pragma once

#include <cstdint>
#include <memory>

#include "services/status.h"

namespace mmd {

class AdapterCore;
class MmdDeviceBase;
class Settings;
struct DecodeStreamInfo;
struct PictureDescription;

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

    /// A device gets a decoder, for pictures above standard definition or not, and loses it.
    virtual Status OpenDevice(MmdDeviceBase&, bool /*aboveSd*/) { return Status::Ok; }
    virtual void CloseDevice(MmdDeviceBase&) {}
    /// The device decodes, so what waits to be told about its clocks is due.
    virtual void FlushPowerRequests(MmdDeviceBase&) {}

    /// The streams of a device, each known by the handle that its messages carry.
    virtual Status RegisterDecodeStream(MmdDeviceBase&, const DecodeStreamInfo&, uint32_t /*handle*/) {
        return Status::Ok;
    }
    virtual void UnregisterDecodeStream(MmdDeviceBase&, uint32_t /*handle*/) {}
    virtual Status ResizeDecodeStream(MmdDeviceBase&, uint32_t /*width*/, uint32_t /*height*/,
                                      uint32_t /*handle*/) {
        return Status::Ok;
    }
    /// The stream's pictures come out of the engine like this from now on.
    virtual Status SetDecodeStreamValue(MmdDeviceBase&, const PictureDescription&, uint32_t /*handle*/) {
        return Status::Ok;
    }
    virtual void TouchDecodeStream(MmdDeviceBase&, uint32_t /*handle*/) {}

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
