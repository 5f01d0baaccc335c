#pragma once

#include <atomic>
#include <cstdint>

#include "module/tracked_object.h"
#include "services/status.h"

namespace mmd {

class AdapterCore;
class CapManager;
class Settings;
struct DecodeStreamInfo;
struct Dx11StreamDescriptor;
struct PcomStreamInfo;
struct PictureDescription;
struct StreamDescriptor;
enum class OverrideMode : uint32_t;

/// How requests reach the capability manager: at once, or on a worker.
enum class StrategyKind : uint32_t { Threaded = 2, Direct = 3 };

/// Brings what happens on an adapter to its capability manager: on the caller's thread, or on a worker, so
/// that decoders and blits don't wait for decisions. A worker has no status to give back; then every request
/// succeeds.
class CapManagerStrategy : public TrackedObject {
public:
    CapManagerStrategy(AdapterCore& adapter, StrategyKind kind);

    Status Initialize();
    void Shutdown();
    StrategyKind Kind() const { return kind_; }

    void OnDeviceCreated(MmdDeviceBase& device);
    /// Afterwards no request of the device's own runs any more.
    void OnDeviceDestroyed(MmdDeviceBase& device);
    /// Drops the requests that wait on behalf of the device.
    void DropRequests(MmdDeviceBase& device);
    void OnRegistryNotification(RegistryNotice& notice) override;

    /// A device gets a decoder, for pictures above standard definition or not, and loses it.
    Status OpenDevice(MmdDeviceBase& device, bool aboveSd);
    void CloseDevice(MmdDeviceBase& device);
    /// The device decodes, so what waits to be told about its clocks is due.
    void FlushPowerRequests(MmdDeviceBase& device);

    /// The streams of a device, each known by the handle that its messages carry.
    Status RegisterDecodeStream(MmdDeviceBase& device, const DecodeStreamInfo& info, uint32_t handle);
    void UnregisterDecodeStream(MmdDeviceBase& device, uint32_t handle);
    Status ResizeDecodeStream(MmdDeviceBase& device, uint32_t width, uint32_t height, uint32_t handle);
    /// The stream's pictures come out of the engine like this from now on.
    Status SetDecodeStreamValue(MmdDeviceBase& device, const PictureDescription& output, uint32_t handle);
    void TouchDecodeStream(MmdDeviceBase& device, uint32_t handle);

    /// The power state of an engine's context, from its creation to its end.
    void AddPowerContext(uint32_t handle);
    void RemovePowerContext(uint32_t handle);

    /// Somebody processes video and wants clocks for it.
    void AddHoldReference();
    void ReleaseHoldReference();
    Status RequestInitialClocks(MmdDeviceBase& device);

    /// What a blit shows, before it is prepared.
    Status SetStreamInfoDX9(MmdDeviceBase& device, const StreamDescriptor& streams);
    Status SetStreamInfoPCOM(MmdDeviceBase& device, const PcomStreamInfo& info);
    Status SetStreamInfoDX11(MmdDeviceBase& device, const Dx11StreamDescriptor& streams);
    void SelectStreamModes(uint32_t stream);
    void ClearStreamModes();
    void SetOverrideMode(MmdDeviceBase& device, OverrideMode mode);
    /// While a blit is prepared, no decision of a worker may change what it sees. Blits may overlap.
    void PauseQueue();
    void ResumeQueue();

    void RefreshModel(MmdDeviceBase& device);
    virtual void UpdateAvailableModes(MmdDeviceBase& device);
    virtual void NotifyPowerEvent(MmdDeviceBase& device);
    virtual void NotifyQmxEvent(MmdDeviceBase& device);
    virtual void NotifyTargetInfoEvent(MmdDeviceBase& device);
    virtual void NotifyProtectionEvent(MmdDeviceBase& device);
    virtual void NotifyHeatPaceEvent(MmdDeviceBase& device, uint32_t engineClock);
    virtual void NotifyPowerPolicyEvent(MmdDeviceBase& device, uint32_t playbackLevel);

private:
    template <typename Request>
    class PostedRequest;
    enum class Waiting : bool { No, Yes };

    /// Runs the request here, or posts it and waits until all that the device has posted is done. Without
    /// memory to post it, it runs here if it is to be waited for. Here it needs none of its own.
    template <typename Request>
    Status Carry(MmdDeviceBase& device, Waiting waiting, const Request& request);
    void Tell(MmdDeviceBase& device, void (CapManager::*event)(MmdDeviceBase&));

    AdapterCore& adapter_;
    const StrategyKind kind_;
    std::atomic<uint32_t> pauses_ = 0;
    // Of Direct3D 11.
    std::atomic<uint32_t> lastProcessor_ = 0;
    std::atomic<uint32_t> lastMainStream_ = 0;
};

/// Picks the kind that the settings name, else the given one.
StrategyKind ChooseStrategy(const Settings& settings, StrategyKind usual);

}  // namespace mmd
