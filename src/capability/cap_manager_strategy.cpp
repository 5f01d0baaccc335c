#include "capability/cap_manager_strategy.h"

#include <new>
#include <utility>

#include "capability/cap_manager.h"
#include "capability/engine/stream_descriptions.h"
#include "gpu/underlay_event_view.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/thread_pool.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr WorkerKind kWorker = WorkerKind::CapabilityRequests;

}  // namespace

template <typename Request>
class CapManagerStrategy::PostedRequest : public PoolTask {
public:
    PostedRequest(CapManager& manager, MmdDeviceBase& device, const Request& request)
        : PoolTask(&device), manager_(manager), request_(request) {}

    void Run() override try {
        if (request_(manager_) != Status::Ok) TracePoint(TraceCategory::CapabilityRequests);
    } catch (const std::bad_alloc&) {
        TracePoint(TraceCategory::CapabilityRequests);
    }

private:
    CapManager& manager_;
    const Request request_;
};

StrategyKind ChooseStrategy(const Settings& settings, StrategyKind usual) {
    const auto forced = OverrideOf(settings, Setting::CmStrategyDecision);
    if (!forced) return usual;
    return *forced == static_cast<uint32_t>(StrategyKind::Threaded) ? StrategyKind::Threaded
                                                                    : StrategyKind::Direct;
}

/// Without workers every request runs at once.
CapManagerStrategy::CapManagerStrategy(AdapterCore& adapter, StrategyKind kind)
    : adapter_(adapter), kind_(adapter.Pool() ? kind : StrategyKind::Direct) {}

Status CapManagerStrategy::Initialize() { return adapter_.Manager().Initialize(adapter_); }

void CapManagerStrategy::Shutdown() {
    if (kind_ == StrategyKind::Threaded) adapter_.Pool()->PurgeAll(kWorker);
    adapter_.Manager().Shutdown();
}

template <typename Request>
Status CapManagerStrategy::Carry(MmdDeviceBase& device, Waiting waiting, const Request& request) try {
    CapManager& manager = adapter_.Manager();
    if (kind_ == StrategyKind::Direct) return request(manager);
    if (adapter_.GetSettings().IsOn(Setting::CmStrategyTossPoint)) return Status::Ok;
    ThreadPool& pool = *adapter_.Pool();
    std::unique_ptr<PoolTask> task(new (std::nothrow) PostedRequest(manager, device, request));
    const bool isPosted = task != nullptr;
    if (isPosted) pool.Push(kWorker, std::move(task));
    if (waiting == Waiting::Yes) {
        pool.Flush(kWorker, &device);
        if (!isPosted) return request(manager);
    } else {
        pool.Wake(kWorker);
    }
    return isPosted ? Status::Ok : Status::OutOfMemory;
} catch (const std::bad_alloc&) {
    TracePoint(TraceCategory::CapabilityRequests);
    return Status::OutOfMemory;
}

void CapManagerStrategy::OnDeviceCreated(MmdDeviceBase& device) { RegisterForUnderlay(*this, device); }

void CapManagerStrategy::OnDeviceDestroyed(MmdDeviceBase& device) {
    UnregisterForUnderlay(*this, device);
    adapter_.Manager().Forget(device);
    DropRequests(device);
}

void CapManagerStrategy::DropRequests(MmdDeviceBase& device) {
    if (kind_ == StrategyKind::Threaded) adapter_.Pool()->Purge(kWorker, &device);
}

void CapManagerStrategy::OnRegistryNotification(RegistryNotice& notice) {
    if (!notice.device) {
        TracePoint(TraceCategory::CapabilityEvents);
        return;
    }
    Carry(*notice.device, Waiting::No, [device = notice.device, state = notice.value](CapManager& manager) {
        return manager.WithEngine([&](CapabilityEngine& engine) { engine.SetUnderlayState(*device, state); });
    });
}

/// The engine counts the decoder even when its clocks are refused, since a worker can't tell its owner, who
/// will close it. Whoever hears of the refusal won't.
Status CapManagerStrategy::OpenDevice(MmdDeviceBase& device, bool aboveSd) {
    const Status status = Carry(device, Waiting::Yes, [&device, aboveSd](CapManager& manager) {
        return manager.OpenDevice(device, aboveSd);
    });
    if (status != Status::Ok) CloseDevice(device);
    return status;
}

void CapManagerStrategy::CloseDevice(MmdDeviceBase& device) {
    Carry(device, Waiting::Yes, [&device](CapManager& manager) { return manager.CloseDevice(device); });
}

void CapManagerStrategy::FlushPowerRequests(MmdDeviceBase& device) {
    if (ThreadPool* const pool = adapter_.Pool()) pool->Flush(WorkerKind::Power, &device);
}

Status CapManagerStrategy::RegisterDecodeStream(MmdDeviceBase& device, const DecodeStreamInfo& info,
                                                uint32_t handle) {
    return Carry(device, Waiting::No, [&device, info, handle](CapManager& manager) {
        return manager.RegisterDecodeStream(device, info, handle);
    });
}

void CapManagerStrategy::UnregisterDecodeStream(MmdDeviceBase& device, uint32_t handle) {
    Carry(device, Waiting::Yes,
          [&device, handle](CapManager& manager) { return manager.UnregisterDecodeStream(device, handle); });
}

Status CapManagerStrategy::ResizeDecodeStream(MmdDeviceBase& device, uint32_t width, uint32_t height,
                                              uint32_t handle) {
    return Carry(device, Waiting::Yes, [&device, width, height, handle](CapManager& manager) {
        return manager.ResizeDecodeStream(device, width, height, handle);
    });
}

Status CapManagerStrategy::SetDecodeStreamValue(MmdDeviceBase& device, const PictureDescription& output,
                                                uint32_t handle) {
    return Carry(device, Waiting::Yes, [output, handle](CapManager& manager) {
        return manager.SetDecodeStreamValue(output, handle);
    });
}

void CapManagerStrategy::TouchDecodeStream(MmdDeviceBase& device, uint32_t handle) {
    adapter_.Manager().TouchDecodeStream(device, handle);
}

void CapManagerStrategy::AddPowerContext(uint32_t handle) {
    adapter_.Manager().WithEngine([&](CapabilityEngine& engine) { return engine.AddPowerContext(handle); });
}

void CapManagerStrategy::RemovePowerContext(uint32_t handle) {
    adapter_.Manager().WithEngine(
        [&](CapabilityEngine& engine) { return engine.RemovePowerContext(handle); });
}

void CapManagerStrategy::AddHoldReference() {
    adapter_.Manager().WithEngine([](CapabilityEngine& engine) { engine.AddHoldReference(); });
}

void CapManagerStrategy::ReleaseHoldReference() {
    adapter_.Manager().WithEngine([](CapabilityEngine& engine) { engine.ReleaseHoldReference(); });
}

Status CapManagerStrategy::RequestInitialClocks(MmdDeviceBase& device) {
    return adapter_.Manager().WithEngine(
        [&](CapabilityEngine& engine) { return engine.RequestInitialClocks(device); });
}

Status CapManagerStrategy::SetStreamInfoDX9(MmdDeviceBase& device, const StreamDescriptor& streams) {
    return Carry(device, Waiting::No, [&device, streams](CapManager& manager) {
        return manager.WithEngine(
            [&](CapabilityEngine& engine) { return engine.SetStreamInfoDX9(device, streams); });
    });
}

Status CapManagerStrategy::SetStreamInfoPCOM(MmdDeviceBase& device, const PcomStreamInfo& info) {
    return Carry(device, Waiting::No, [&device, info](CapManager& manager) {
        return manager.WithEngine(
            [&](CapabilityEngine& engine) { return engine.SetStreamInfoPCOM(device, info); });
    });
}

Status CapManagerStrategy::SetStreamInfoDX11(MmdDeviceBase& device, const Dx11StreamDescriptor& streams) {
    // The demonstration splits the picture by the modes that run, so it waits for them. So does a processor
    // that follows on another one, or is the first, and a main stream that follows on another: the last modes
    // aren't those of its film.
    const bool isNew = lastProcessor_.exchange(streams.processor) != streams.processor;
    const bool isOther = lastMainStream_.exchange(streams.MainStream()) != streams.MainStream();
    const bool waits = isNew || isOther || adapter_.Manager().QueryCurrent(VqFeature::DemoMode) != 0 ||
                       streams.outputModeIs2;
    return Carry(device, waits ? Waiting::Yes : Waiting::No, [&device, streams](CapManager& manager) {
        return manager.WithEngine(
            [&](CapabilityEngine& engine) { return engine.SetStreamInfoDX11(device, streams); });
    });
}

void CapManagerStrategy::SelectStreamModes(uint32_t stream) {
    adapter_.Manager().WithEngine([&](CapabilityEngine& engine) { engine.SelectStreamModes(stream); });
}

void CapManagerStrategy::ClearStreamModes() {
    adapter_.Manager().WithEngine([](CapabilityEngine& engine) { engine.ClearStreamModes(); });
}

void CapManagerStrategy::SetOverrideMode(MmdDeviceBase& device, OverrideMode mode) {
    adapter_.Manager().WithEngine([&](CapabilityEngine& engine) { engine.SetOverrideMode(device, mode); });
}

void CapManagerStrategy::PauseQueue() {
    if (kind_ == StrategyKind::Threaded && pauses_++ == 0) adapter_.Pool()->Pause(kWorker);
}

void CapManagerStrategy::ResumeQueue() {
    if (kind_ == StrategyKind::Threaded && --pauses_ == 0) adapter_.Pool()->Resume(kWorker);
}

void CapManagerStrategy::RefreshModel(MmdDeviceBase& device) { adapter_.Manager().RefreshModel(device); }

void CapManagerStrategy::UpdateAvailableModes(MmdDeviceBase& device) {
    Carry(device, Waiting::No,
          [&device](CapManager& manager) { return manager.UpdateAvailableModes(device); });
}

void CapManagerStrategy::Tell(MmdDeviceBase& device, void (CapManager::*event)(MmdDeviceBase&)) {
    Carry(device, Waiting::No, [&device, event](CapManager& manager) {
        (manager.*event)(device);
        return Status::Ok;
    });
}

void CapManagerStrategy::NotifyPowerEvent(MmdDeviceBase& device) {
    Tell(device, &CapManager::NotifyPowerEvent);
}

void CapManagerStrategy::NotifyQmxEvent(MmdDeviceBase& device) { Tell(device, &CapManager::NotifyQmxEvent); }

void CapManagerStrategy::NotifyTargetInfoEvent(MmdDeviceBase& device) {
    Tell(device, &CapManager::NotifyTargetInfoEvent);
}

void CapManagerStrategy::NotifyProtectionEvent(MmdDeviceBase& device) {
    Carry(device, Waiting::No, [&device](CapManager& manager) {
        return manager.WithEngine([&](CapabilityEngine& engine) { engine.NotifyProtectionEvent(device); });
    });
}

void CapManagerStrategy::NotifyHeatPaceEvent(MmdDeviceBase& device, uint32_t engineClock) {
    Carry(device, Waiting::No, [&device, engineClock](CapManager& manager) {
        return manager.WithEngine(
            [&](CapabilityEngine& engine) { engine.NotifyHeatPaceEvent(device, engineClock); });
    });
}

void CapManagerStrategy::NotifyPowerPolicyEvent(MmdDeviceBase& device, uint32_t) {
    Carry(device, Waiting::No, [&device](CapManager& manager) {
        return manager.WithEngine(
            [&](CapabilityEngine& engine) { return engine.NotifyPowerPolicyEvent(device); });
    });
}

}  // namespace mmd
