// What decoders, blits and events tell the capability engine, at once or on a worker.

#include <memory>
#include <new>

#include "capability/app_detector.h"
#include "capability/engine/activity_list.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/idle_watch.h"
#include "capability/quality_manager.h"
#include "capability/sysinfo/user_choices.h"
#include "gpu/underlay_event_view.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "power/frame_rate_tracker.h"
#include "services/debug_print.h"
#include "services/settings.h"
#include "services/thread_pool.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr WorkerKind kWorker = WorkerKind::CapabilityRequests;

}  // namespace

template <typename Request>
class QualityManager::PostedRequest : public PoolTask {
public:
    PostedRequest(GpuDevice& device, Waiting waiting, const Request& request)
        : PoolTask(&device, waiting == Waiting::Anybody), request_(request) {}

    void Run() override {
        if (request_() != Status::Ok) TracePoint(TraceCategory::CapabilityRequests);
    }

private:
    const Request request_;
};

template <typename Request>
Status QualityManager::Carry(GpuDevice& device, Waiting waiting, const Request& request) try {
    if (kind_ == RequestMode::Direct) return request();
    if (adapter_->GetSettings().IsOn(Setting::CmStrategyTossPoint)) return Status::Ok;
    ThreadPool& pool = *adapter_->Pool();
    if (waiting == Waiting::Yes) {
        pool.Flush(kWorker, &device);
        if (request() != Status::Ok) TracePoint(TraceCategory::CapabilityRequests);
        return Status::Ok;
    }
    pool.Push(kWorker, std::make_unique<PostedRequest<Request>>(device, waiting, request));
    pool.Wake(kWorker);
    return Status::Ok;
} catch (const std::bad_alloc&) {
    TracePoint(TraceCategory::CapabilityRequests);
    return Status::OutOfMemory;
}

template <typename Request>
void QualityManager::Tell(GpuDevice& device, News news, const Request& request) {
    const auto tell = [this, news, request]() -> Status {
        try {
            return request();
        } catch (const std::bad_alloc&) {
            Miss(news);
            throw;
        }
    };
    if (Carry(device, Waiting::Anybody, tell) == Status::OutOfMemory) Miss(news);
}

/// Heat comes last, as it takes back what the rest may give.
void QualityManager::TellMissed(GpuDevice& device) {
    const uint32_t missed = missed_.exchange(0);
    const auto isMissed = [missed](News news) { return (missed >> static_cast<uint32_t>(news) & 1) != 0; };
    if (isMissed(News::UserChoices)) OnUserChoices(device);
    if (isMissed(News::Displays)) OnDisplays(device);
    if (isMissed(News::Power)) OnPower(device);
    if (isMissed(News::PowerPolicy)) OnPowerPolicy(device);
    if (isMissed(News::Protection)) OnProtection(device);
    if (isMissed(News::Clocks)) UpdateAvailableModes(device);
    if (isMissed(News::Heat)) OnHeat(device, heatClock_);
}

void QualityManager::OnDeviceCreated(GpuDevice& device) {
    // Making one takes the device's lock, with which pictures ask the engine.
    device.Get<IdleWatch>();
    device.Get<AppDetector>();
    device.Get<FrameRateTracker>();
    RegisterForUnderlay(*this, device);
}

void QualityManager::OnDeviceDestroyed(GpuDevice& device) {
    UnregisterForUnderlay(*this, device);
    FinishRequests(device);
    streams_->Forget(device);
    FinishRequests(device);
    WithEngine([&](CapabilityEngine& engine) { engine.EndClocks(device); });
}

void QualityManager::FinishRequests(GpuDevice& device) {
    if (kind_ != RequestMode::Threaded) return;
    adapter_->Pool()->Flush(kWorker, &device);
    adapter_->Pool()->Purge(kWorker, &device);  // nobody waits for what has come meanwhile
}

void QualityManager::OnRegistryNotification(RegistryNotice& notice) {
    if (!notice.device) {
        TracePoint(TraceCategory::CapabilityEvents);
        return;
    }
    Carry(*notice.device, Waiting::No, [this, device = notice.device, state = notice.value] {
        return WithEngine([&](CapabilityEngine& engine) { engine.SetUnderlayState(*device, state); });
    });
}

/// The engine counts the decoder even when its clocks are refused, since a worker can't tell its owner, who
/// will close it. Whoever hears of the refusal won't.
Status QualityManager::OpenDevice(GpuDevice& device, bool aboveSd) {
    const Status status = Carry(device, Waiting::Yes, [this, &device, aboveSd] {
        return IfWanted([&](CapabilityEngine& engine) { return engine.OpenDevice(device, aboveSd); });
    });
    if (status != Status::Ok) CloseDevice(device);
    return status;
}

void QualityManager::CloseDevice(GpuDevice& device) {
    Carry(device, Waiting::Yes, [this, &device] {
        return IfWanted([&](CapabilityEngine& engine) { return engine.CloseDevice(device); });
    });
}

void QualityManager::FlushPowerRequests(GpuDevice& device) {
    if (ThreadPool* const pool = adapter_->Pool()) pool->Flush(WorkerKind::Power, &device);
}

Status QualityManager::RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info,
                                            uint32_t handle) {
    device.Get<IdleWatch>().Note();  // some streams take clocks already
    return Carry(device, Waiting::No,
                 [this, &device, info, handle] { return AddStream(device, info, handle); });
}

Status QualityManager::AddStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle) {
    const Status status =
        IfWanted([&](CapabilityEngine& engine) { return engine.RegisterDecodeStream(device, info, handle); });
    if (status != Status::Ok || !adapter_->Info().IsUnderlaySupported(device)) return status;
    ForceDecodeStreamDescriptor(device, info);
    return IfWanted([&](CapabilityEngine& engine) {
        engine.UpdateDecodeModes(device);
        DebugPrint("@CapManager::UpdateDecodeStreamRegisteration\n");
        const Status decided = engine.UpdateCurrentModes(device);
        DebugPrint("CapManager::UpdateDecodeStreamRegisteration@\n");
        return decided;
    });
}

/// Nothing but the decoder's pictures will be shown, so they are described as a blit of their own.
void QualityManager::ForceDecodeStreamDescriptor(GpuDevice& device, const DecodeStreamInfo& info) {
    WithEngine([&](CapabilityEngine& engine) { engine.SetUnderlayState(device, 0); });
    StreamDescriptor streams{
        .main = {info.width, info.height, info.format}, .streamCount = 1, .isDecoded = true};
    streams.streams[0] = streams.main;
    IfWanted([&](CapabilityEngine& engine) { return engine.ForceStreamInfoDX9(device, streams); });
}

void QualityManager::UnregisterDecodeStream(GpuDevice& device, uint32_t handle) {
    Carry(device, Waiting::Yes, [this, &device, handle] {
        return IfWanted([&](CapabilityEngine& engine) {
            const Status status = engine.UnregisterDecodeStream(device, handle);
            if (status != Status::Ok) return status;
            engine.UpdateAvailableModes(device);
            // A film that has ended leaves its last picture as it was.
            if (streams_->Count() == 0) return status;
            DebugPrint("@CapManager::UnregisterDecodeStream\n");
            engine.UpdateCurrentModes(device);
            DebugPrint("CapManager::UnregisterDecodeStream@\n");
            return status;
        });
    });
}

Status QualityManager::ResizeDecodeStream(GpuDevice& device, uint32_t width, uint32_t height,
                                          uint32_t handle) {
    return Carry(device, Waiting::Yes, [this, &device, width, height, handle] {
        return IfWanted([&](CapabilityEngine& engine) {
            if (!streams_->Resize(handle, width, height)) return Status::Failed;
            engine.SendStateReport(device, "a stream has another size", ReportSubject::Streams);
            const Status status = engine.ReevaluatePowerState(device);
            if (status == Status::Ok && adapter_->Info().IsUnderlaySupported(device))
                engine.UpdateDecodeModes(device);
            engine.MarkStreamInfoDirty();
            return status;
        });
    });
}

Status QualityManager::SetDecodeStreamValue(GpuDevice& device, const PictureDescription& output,
                                            uint32_t handle) {
    return Carry(device, Waiting::Yes, [this, output, handle] {
        return WithEngine([&](CapabilityEngine&) {
            return streams_->SetOutput(handle, output) || ignoresRequests_ ? Status::Ok : Status::Failed;
        });
    });
}

void QualityManager::TouchDecodeStream(GpuDevice& device, uint32_t handle) {
    if (streams_->Touch(handle)) OnPower(device);
    if (missed_ != 0) TellMissed(device);
    if (!device.Get<IdleWatch>().Note()) return;
    Carry(device, Waiting::Yes, [this, &device] {
        return WithEngine([&](CapabilityEngine& engine) { engine.ResumeClocks(device); });
    });
}

Status QualityManager::PauseClocks(GpuDevice& device, const IdleWatch& watch) {
    return WithEngine([&](CapabilityEngine& engine) {
        // Meanwhile they may go on.
        return watch.IsIdle() ? engine.PauseClocks(device) : Status::Ok;
    });
}

void QualityManager::AddPowerContext(uint32_t handle) {
    IfWanted([&](CapabilityEngine& engine) { return engine.AddPowerContext(handle); });
}

void QualityManager::RemovePowerContext(uint32_t handle) {
    IfWanted([&](CapabilityEngine& engine) { return engine.RemovePowerContext(handle); });
}

void QualityManager::AddHoldReference() {
    WithEngine([](CapabilityEngine& engine) { engine.AddHoldReference(); });
}

void QualityManager::ReleaseHoldReference() {
    WithEngine([](CapabilityEngine& engine) { engine.ReleaseHoldReference(); });
}

Status QualityManager::RequestInitialClocks(GpuDevice& device) {
    return WithEngine([&](CapabilityEngine& engine) { return engine.RequestInitialClocks(device); });
}

/// The blit takes its modes along with the lock: by the next request they may be others'.
template <typename Request>
Status QualityManager::Decide(GpuDevice& device, bool isShown, const Request& request) {
    if (missed_ != 0) TellMissed(device);
    const bool isFirst = isShown && device.Get<IdleWatch>().Note();
    return Carry(device, Waiting::Yes, [&] {
        return WithEngine([&](CapabilityEngine& engine) {
            const Status status = request(engine);
            if (isFirst) engine.ResumeClocks(device);  // of decoders, which may go on unnoticed
            if (Own()) Own()->modes_.Take(engine);
            return status;
        });
    });
}

Status QualityManager::SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) {
    return Decide(device, streams.isShown,
                  [&](CapabilityEngine& engine) { return engine.SetStreamInfoDX9(device, streams); });
}

Status QualityManager::SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info) {
    return Decide(device, info.IsShown(),
                  [&](CapabilityEngine& engine) { return engine.SetStreamInfoPCOM(device, info); });
}

Status QualityManager::SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams) {
    return Decide(device, true, [&](CapabilityEngine& engine) {
        // What lies over the main film doesn't tell what may be done for it.
        if (streams.enabledCount != 0) engine.SetDx11VideoQuality(!streams.Main().isAutomatic);
        return engine.SetStreamInfoDX11(device, streams);
    });
}

void QualityManager::PauseQueue() {
    if (kind_ == RequestMode::Threaded) adapter_->Pool()->Pause(kWorker);
}

void QualityManager::ResumeQueue() {
    if (kind_ == RequestMode::Threaded) adapter_->Pool()->Resume(kWorker);
}

Status QualityManager::UpdateAvailableModesNow(GpuDevice& device) {
    return WithEngine([&](CapabilityEngine& engine) { return engine.UpdateAvailableModes(device); });
}

void QualityManager::UpdateAvailableModes(GpuDevice& device) {
    Tell(device, News::Clocks, [this, &device] { return UpdateAvailableModesNow(device); });
}

void QualityManager::RefreshModel(GpuDevice& device) {
    IfWanted([&](CapabilityEngine& engine) {
        // Another device makes it no cooler.
        if (!engine.IsHot()) {
            const UserChoices choices = GetUserChoices();
            overridesModel_ = choices.overridesModel;
            batteryMode_ = static_cast<uint32_t>(choices.batteryMode);
            engine.ApplyModel(device);
        }
        engine.UpdateSupportedModes(&device);
        engine.UpdateAvailableModes(device);
        return OnAvailableModesChanged(device);
    });
}

void QualityManager::PostStreamState(GpuDevice& device, CapabilityEngine& engine) {
    enum State : uint32_t { kForUnderlay = 1, kNotForUnderlay = 2 };
    if (!adapter_->Info().IsUnderlaySupported(device)) return;
    engine.SetUnderlayState(device, engine.UpdateDecodeModes(device) ? kForUnderlay : kNotForUnderlay);
    if (!device.Get<IdleWatch>().IsIdle()) engine.AdaptClocks(device);
}

void QualityManager::OnPower(GpuDevice& device) {
    Tell(device, News::Power, [this, &device] {
        return IfWanted([&](CapabilityEngine& engine) {
            engine.OnPower(device);
            engine.SendStateReport(device, "the power changes", ReportSubject::Anything);
            PostStreamState(device, engine);
        });
    });
}

void QualityManager::OnUserChoices(GpuDevice& device) {
    Tell(device, News::UserChoices, [this, &device] {
        TakeUserChoices(device);
        return Status::Ok;
    });
}

void QualityManager::TakeUserChoices(GpuDevice& device) {
    IfWanted([&](CapabilityEngine& engine) {
        const UserChoices choices = GetUserChoices();
        const auto batteryMode = static_cast<uint32_t>(choices.batteryMode);
        if (choices.overridesModel != overridesModel_ || batteryMode != batteryMode_) {
            constexpr uint32_t kNone = ~0u;  // if memory runs out, the next event tries again
            batteryMode_ = kNone;
            engine.ReloadModel();
            engine.ApplyModel(device);
            overridesModel_ = choices.overridesModel;
            batteryMode_ = batteryMode;
        }
        engine.UpdateSupportedModes(&device);
        engine.UpdateAvailableModes(device);
        DebugPrint("@CapManager::NotifyQmxEvent\n");
        engine.UpdateCurrentModes(device);
        DebugPrint("CapManager::NotifyQmxEvent@\n");
        engine.ReevaluatePowerState(device);
        engine.SendStateReport(device, "the user's choices change", ReportSubject::Anything);
        engine.MarkStreamInfoDirty();
        PostStreamState(device, engine);
    });
}

void QualityManager::OnDisplays(GpuDevice& device) {
    Tell(device, News::Displays, [this, &device] {
        return IfWanted([&](CapabilityEngine& engine) {
            engine.ApplyModel(device);
            engine.UpdateSupportedModes(&device);
            engine.RefreshClockLimits(device);
            engine.UpdateAvailableModes(device);
            engine.UpdateDecodeModes(device);
            DebugPrint("@CapManager::NotifyTargetInfoEvent\n");
            engine.UpdateCurrentModes(device);
            DebugPrint("CapManager::NotifyTargetInfoEvent@\n");
            engine.ReevaluatePowerState(device);  // more displays need higher clocks
        });
    });
}

void QualityManager::OnProtection(GpuDevice& device) {
    Tell(device, News::Protection, [this, &device] {
        return WithEngine([&](CapabilityEngine& engine) { engine.OnProtection(device); });
    });
}

void QualityManager::OnHeat(GpuDevice& device, uint32_t engineClock) {
    heatClock_ = engineClock;
    Tell(device, News::Heat, [this, &device, engineClock] {
        return WithEngine([&](CapabilityEngine& engine) { engine.OnHeat(device, engineClock); });
    });
}

void QualityManager::OnPowerPolicy(GpuDevice& device) {
    Tell(device, News::PowerPolicy, [this, &device] {
        return WithEngine([&](CapabilityEngine& engine) { return engine.OnPowerPolicy(device); });
    });
}

}  // namespace mmd
