// How requests of decoders, blits and events reach the capability engine, which chooses features' modes:
// directly or on a worker thread. Debug texts call this class CapManager. An @ before a name begins a
// decision, one after it ends it.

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

/// A request that waits for the worker thread.
template <typename Request>
class QualityManager::PostedRequest : public PoolTask {
public:
    PostedRequest(GpuDevice& device, Waiting waiting, const Request& request)
        : PoolTask(&device, /*concernsAll=*/waiting == Waiting::Shared), request_(request) {}

    void Run() override {
        if (request_() != Status::Ok) TraceFailure(TraceCategory::CapabilityRequests);
    }

private:
    const Request request_;
};

/// Runs `request` on this thread if requests are direct or the caller waits for it, else posts it to the
/// worker thread. Requests of the device that were posted before run first. With a worker thread, the
/// engine's failures are only traced, so that callers get `Ok` whether they have waited or not.
template <typename Request>
Status QualityManager::Execute(GpuDevice& device, Waiting waiting, const Request& request) try {
    if (kind_ == RequestMode::Direct) return request();
    if (adapter_->GetSettings().IsOn(Setting::CmStrategyTossPoint))
        return Status::Ok;  // skips the work, to measure the rest
    ThreadPool& pool = *adapter_->Pool();
    if (waiting == Waiting::Yes) {
        pool.Flush(kWorker, &device);
        if (request() != Status::Ok) TraceFailure(TraceCategory::CapabilityRequests);
        return Status::Ok;
    }
    pool.Push(kWorker, std::make_unique<PostedRequest<Request>>(device, waiting, request));
    pool.Wake(kWorker);
    return Status::Ok;
} catch (const std::bad_alloc&) {
    TraceFailure(TraceCategory::CapabilityRequests);
    return Status::OutOfMemory;
}

/// Runs an event's request without waiting for it. If memory runs out, the next picture repeats the event.
template <typename Request>
void QualityManager::HandleEvent(GpuDevice& device, Event event, const Request& request) {
    const auto handle = [this, event, request]() -> Status {
        try {
            return request();
        } catch (const std::bad_alloc&) {
            MarkFailed(event);  // here, because the worker thread returns no status
            throw;
        }
    };
    if (Execute(device, Waiting::Shared, handle) == Status::OutOfMemory) MarkFailed(event);  // not posted
}

/// Repeats failed events. Heat is last, as it turns features off that others may turn on.
void QualityManager::RepeatFailedEvents(GpuDevice& device) {
    const uint32_t failed = failedEvents_.exchange(0);
    const auto hasFailed = [failed](Event event) {
        return (failed >> static_cast<uint32_t>(event) & 1) != 0;
    };
    if (hasFailed(Event::UserChoices)) OnUserChoices(device);
    if (hasFailed(Event::Displays)) OnDisplays(device);
    if (hasFailed(Event::Power)) OnPower(device);
    if (hasFailed(Event::PowerPolicy)) OnPowerPolicy(device);
    if (hasFailed(Event::Protection)) OnProtection(device);
    if (hasFailed(Event::Clocks)) UpdateAvailableModes(device);
    if (hasFailed(Event::Heat)) OnHeat(device, heatClock_);
}

/// Creates the device's parts that the engine will need, and follows its underlay plane.
void QualityManager::OnDeviceCreated(GpuDevice& device) {
    // These parts of the device are created on first use, which takes the device's lock. Doing that later,
    // while the engine is locked, could deadlock with a blit, which takes the locks in the opposite order.
    device.Get<IdleWatch>();
    device.Get<AppDetector>();
    device.Get<FrameRateTracker>();
    RegisterForUnderlay(*this, device);
}

/// Runs the device's requests, as some may concern other devices, and forgets its streams and clocks.
void QualityManager::OnDeviceDestroyed(GpuDevice& device) {
    UnregisterForUnderlay(*this, device);
    FinishRequests(device);
    streams_->Forget(device);
    FinishRequests(device);  // those that forgetting the streams has made
    WithEngine([&](CapabilityEngine& engine) { engine.EndClocks(device); });
}

void QualityManager::FinishRequests(GpuDevice& device) {
    if (kind_ != RequestMode::Threaded) return;
    adapter_->Pool()->Flush(kWorker, &device);
    adapter_->Pool()->Purge(kWorker, &device);  // requests that came meanwhile are dropped
}

/// Passes the new state of the device's underlay plane to the engine.
void QualityManager::OnRegistryNotification(RegistryNotice& notice) {
    if (!notice.device) {
        TraceFailure(TraceCategory::CapabilityEvents);
        return;
    }
    Execute(*notice.device, Waiting::No, [this, device = notice.device, state = notice.value] {
        return WithEngine([&](CapabilityEngine& engine) { engine.SetUnderlayState(*device, state); });
    });
}

/// Counts a device that gets a decoder, even if it gets no clocks. Callers that get a failure won't close the
/// device, so that is done here. With a worker thread, they get `Ok` and close it later.
Status QualityManager::OpenDevice(GpuDevice& device, bool aboveSd) {
    const Status status = Execute(device, Waiting::Yes, [this, &device, aboveSd] {
        return WithEnabledEngine(
            [&](CapabilityEngine& engine) { return engine.OpenDevice(device, aboveSd); });
    });
    if (status != Status::Ok) CloseDevice(device);
    return status;
}

void QualityManager::CloseDevice(GpuDevice& device) {
    Execute(device, Waiting::Yes, [this, &device] {
        return WithEnabledEngine([&](CapabilityEngine& engine) { return engine.CloseDevice(device); });
    });
}

void QualityManager::SendQueuedPowerRequests(GpuDevice& device) {
    if (ThreadPool* const pool = adapter_->Pool()) pool->Flush(WorkerKind::Power, &device);
}

Status QualityManager::RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info,
                                            uint32_t handle) {
    device.Get<IdleWatch>().Note();  // some codecs get clocks with the registration
    return Execute(device, Waiting::No,
                   [this, &device, info, handle] { return AddStream(device, info, handle); });
}

/// Registers a stream with the engine. If its pictures may be shown on an underlay plane, the engine also
/// chooses the modes for that now, as there may be no blit to do so.
Status QualityManager::AddStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle) {
    const Status status = WithEnabledEngine(
        [&](CapabilityEngine& engine) { return engine.RegisterDecodeStream(device, info, handle); });
    if (status != Status::Ok || !adapter_->Info().IsUnderlaySupported(device)) return status;
    DescribeAsShown(device, info);
    return WithEnabledEngine([&](CapabilityEngine& engine) {
        engine.UpdateDecodeModes(device);
        DebugPrint("@CapManager::UpdateDecodeStreamRegisteration\n");
        const Status decided = engine.UpdateCurrentModes(device);
        DebugPrint("CapManager::UpdateDecodeStreamRegisteration@\n");
        return decided;
    });
}

/// Describes the decoder's pictures to the engine as if a blit showed them.
void QualityManager::DescribeAsShown(GpuDevice& device, const DecodeStreamInfo& info) {
    // 0: the device shows no pictures on an underlay plane yet.
    WithEngine([&](CapabilityEngine& engine) { engine.SetUnderlayState(device, 0); });
    StreamDescriptor streams{
        .main = {info.width, info.height, info.format}, .streamCount = 1, .isDecoded = true};
    streams.streams[0] = streams.main;
    WithEnabledEngine([&](CapabilityEngine& engine) { return engine.ForceStreamInfoDX9(device, streams); });
}

/// Removes a decode stream, and has the engine decide anew for the others.
void QualityManager::UnregisterDecodeStream(GpuDevice& device, uint32_t handle) {
    Execute(device, Waiting::Yes, [this, &device, handle] {
        return WithEnabledEngine([&](CapabilityEngine& engine) {
            const Status status = engine.UnregisterDecodeStream(device, handle);
            if (status != Status::Ok) return status;
            engine.UpdateAvailableModes(device);
            // After the last stream, its last picture keeps the modes that it has.
            if (streams_->Count() == 0) return status;
            DebugPrint("@CapManager::UnregisterDecodeStream\n");
            engine.UpdateCurrentModes(device);
            DebugPrint("CapManager::UnregisterDecodeStream@\n");
            return status;
        });
    });
}

/// Stores the new size of a stream's pictures, and has the engine adapt the power level to it.
Status QualityManager::ResizeDecodeStream(GpuDevice& device, uint32_t width, uint32_t height,
                                          uint32_t handle) {
    return Execute(device, Waiting::Yes, [this, &device, width, height, handle] {
        return WithEnabledEngine([&](CapabilityEngine& engine) {
            if (!streams_->Resize(handle, width, height)) return Status::Failed;
            engine.SendStateReport(device, "a stream has another size", ReportSubject::Streams);
            const Status status = engine.ReevaluatePowerState(device);
            if (status == Status::Ok && adapter_->Info().IsUnderlaySupported(device))
                engine.UpdateDecodeModes(device);
            engine.MarkStreamsChanged();  // so that the next blit decides anew, even if it shows the same
            return status;
        });
    });
}

/// Stores what the decoder puts out. With disabled requests, streams aren't registered, which is no failure.
Status QualityManager::SetDecoderOutput(GpuDevice& device, const PictureDescription& output,
                                        uint32_t handle) {
    return Execute(device, Waiting::Yes, [this, output, handle] {
        return WithEngine([&](CapabilityEngine&) {
            return streams_->SetOutput(handle, output) || ignoresRequests_ ? Status::Ok : Status::Failed;
        });
    });
}

/// Lets the engine adapt the power state if the stream was idle, repeats failed events, and requests the
/// device's clocks again if they were released in a pause.
void QualityManager::NoteDecodedPicture(GpuDevice& device, uint32_t handle) {
    if (streams_->Touch(handle)) OnPower(device);
    if (failedEvents_ != 0) RepeatFailedEvents(device);
    if (!device.Get<IdleWatch>().Note()) return;
    Execute(device, Waiting::Yes, [this, &device] {
        return WithEngine([&](CapabilityEngine& engine) { engine.ResumeClocks(device); });
    });
}

/// Releases the device's clocks while it is idle.
Status QualityManager::PauseClocks(GpuDevice& device, const IdleWatch& watch) {
    return WithEngine([&](CapabilityEngine& engine) {
        // Playback may have resumed while this call waited for the engine.
        return watch.IsIdle() ? engine.PauseClocks(device) : Status::Ok;
    });
}

void QualityManager::AddPowerContext(uint32_t handle) {
    WithEnabledEngine([&](CapabilityEngine& engine) { return engine.AddPowerContext(handle); });
}

void QualityManager::RemovePowerContext(uint32_t handle) {
    WithEnabledEngine([&](CapabilityEngine& engine) { return engine.RemovePowerContext(handle); });
}

void QualityManager::AddVideoProcessor() {
    WithEngine([](CapabilityEngine& engine) { engine.AddVideoProcessor(); });
}

void QualityManager::RemoveVideoProcessor() {
    WithEngine([](CapabilityEngine& engine) { engine.RemoveVideoProcessor(); });
}

Status QualityManager::RequestInitialClocks(GpuDevice& device) {
    return WithEngine([&](CapabilityEngine& engine) { return engine.RequestInitialClocks(device); });
}

/// Has the engine choose modes for a blit, whose `request` describes what it shows. The blit stores its modes
/// before the engine is unlocked: afterwards, the engine may choose others for another blit.
template <typename Request>
Status QualityManager::DecideForBlit(GpuDevice& device, bool isShown, const Request& request) {
    if (failedEvents_ != 0) RepeatFailedEvents(device);
    const bool isFirst = isShown && device.Get<IdleWatch>().Note();
    return Execute(device, Waiting::Yes, [&] {
        return WithEngine([&](CapabilityEngine& engine) {
            const Status status = request(engine);
            // After a pause, the decoders get their clocks back with the first blit.
            if (isFirst) engine.ResumeClocks(device);
            if (ModesOfBlit()) ModesOfBlit()->modes_.Store(engine);
            if (isShown && IsTraced(TraceCategory::CapabilityEngine)) engine.TraceTurnedOff(GetUserChoices());
            return status;
        });
    });
}

Status QualityManager::SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) {
    return DecideForBlit(device, streams.isShown,
                         [&](CapabilityEngine& engine) { return engine.SetStreamInfoDX9(device, streams); });
}

Status QualityManager::SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info) {
    return DecideForBlit(device, info.IsShown(),
                         [&](CapabilityEngine& engine) { return engine.SetStreamInfoPCOM(device, info); });
}

Status QualityManager::SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams) {
    return DecideForBlit(device, /*isShown=*/true, [&](CapabilityEngine& engine) {
        // If the application doesn't let the driver improve the main stream automatically, most features need
        // the user's permission. Other streams don't count.
        if (streams.enabledCount != 0) engine.SetNeedsPermission(!streams.Main().isAutomatic);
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
    HandleEvent(device, Event::Clocks, [this, &device] { return UpdateAvailableModesNow(device); });
}

/// Has the engine find out which features a new device can run. Its model is a list of use cases; applying it
/// chooses those that the GPU manages with its present clocks and displays.
void QualityManager::DecideForNewDevice(GpuDevice& device) {
    WithEnabledEngine([&](CapabilityEngine& engine) {
        // Applying the model would turn features on again that are off because of heat.
        if (!engine.IsHot()) {
            const UserChoices choices = GetUserChoices();
            overridesModel_ = choices.overridesModel;
            batteryMode_ = static_cast<uint32_t>(choices.batteryMode);
            engine.FindUseCases(device);
        }
        engine.UpdateSupportedModes(&device);
        engine.UpdateAvailableModes(device);
        return OnAvailableModesChanged(device);
    });
}

/// Finds out anew whether decoded pictures may be shown without blits, on the display plane below the desktop
/// (underlay). As blits usually adapt the clocks, this does so, too.
void QualityManager::UpdateUnderlay(GpuDevice& device, CapabilityEngine& engine) {
    enum State : uint32_t { kForUnderlay = 1, kNotForUnderlay = 2 };
    if (!adapter_->Info().IsUnderlaySupported(device)) return;
    engine.SetUnderlayState(device, engine.UpdateDecodeModes(device) ? kForUnderlay : kNotForUnderlay);
    if (!device.Get<IdleWatch>().IsIdle()) engine.AdaptClocks(device);
}

/// Called when the power state, or the number of active streams, has changed.
void QualityManager::OnPower(GpuDevice& device) {
    HandleEvent(device, Event::Power, [this, &device] {
        return WithEnabledEngine([&](CapabilityEngine& engine) {
            engine.OnPower(device);
            engine.SendStateReport(device, "the power changes", ReportSubject::Anything);  // for developers
            UpdateUnderlay(device, engine);
        });
    });
}

void QualityManager::OnUserChoices(GpuDevice& device) {
    HandleEvent(device, Event::UserChoices, [this, &device] {
        TakeUserChoices(device);
        return Status::Ok;
    });
}

/// Has the engine decide anew by the user's choices. Two of them also change its model, the list of use cases
/// that the GPU can run, on which all modes depend.
void QualityManager::TakeUserChoices(GpuDevice& device) {
    WithEnabledEngine([&](CapabilityEngine& engine) {
        const UserChoices choices = GetUserChoices();
        const auto batteryMode = static_cast<uint32_t>(choices.batteryMode);
        if (choices.overridesModel != overridesModel_ || batteryMode != batteryMode_) {
            // Differs from any choice, so that the next event tries again if memory runs out here.
            constexpr uint32_t kNone = ~0u;
            batteryMode_ = kNone;
            engine.ReloadUseCases();
            engine.FindUseCases(device);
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
        engine.MarkStreamsChanged();  // so that the next blit decides anew, even if it shows the same
        UpdateUnderlay(device, engine);
    });
}

/// Has the engine decide anew about everything that depends on the displays.
void QualityManager::OnDisplays(GpuDevice& device) {
    HandleEvent(device, Event::Displays, [this, &device] {
        return WithEnabledEngine([&](CapabilityEngine& engine) {
            engine.FindUseCases(device);
            engine.UpdateSupportedModes(&device);
            engine.RefreshClockLimits(device);  // reads the GPU's clocks and displays
            engine.UpdateAvailableModes(device);
            engine.UpdateDecodeModes(device);
            DebugPrint("@CapManager::NotifyTargetInfoEvent\n");
            engine.UpdateCurrentModes(device);
            DebugPrint("CapManager::NotifyTargetInfoEvent@\n");
            engine.ReevaluatePowerState(device);  // larger displays may need a higher power level
        });
    });
}

void QualityManager::OnProtection(GpuDevice& device) {
    HandleEvent(device, Event::Protection, [this, &device] {
        return WithEngine([&](CapabilityEngine& engine) { engine.OnProtection(device); });
    });
}

void QualityManager::OnHeat(GpuDevice& device, uint32_t engineClock) {
    heatClock_ = engineClock;
    HandleEvent(device, Event::Heat, [this, &device, engineClock] {
        return WithEngine([&](CapabilityEngine& engine) { engine.OnHeat(device, engineClock); });
    });
}

void QualityManager::OnPowerPolicy(GpuDevice& device) {
    HandleEvent(device, Event::PowerPolicy, [this, &device] {
        return WithEngine([&](CapabilityEngine& engine) { return engine.OnPowerPolicy(device); });
    });
}

}  // namespace mmd
