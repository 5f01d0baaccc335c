#include "frontend/d3d11/blit_notices.h"

#include <mutex>

#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "power/decode_power_queue.h"
#include "power/event_dispatcher.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {

BlitIdleTimer::BlitIdleTimer(GpuDevice& device) : device_(device), timer_([this] { OnTimer(); }) {}

platform::ms BlitIdleTimer::Choose(uint32_t usual) const {
    const uint32_t wanted = device_.Adapter().GetSettings().GetValue(Setting::BltTimerFrequency);
    return platform::ms{wanted == 0 ? usual : wanted};
}

void BlitIdleTimer::NoteBlit() {
    const std::scoped_lock lock(lock_);
    lastBlit_ = platform::Ticks();
    if (isRunning_) return;
    isRunning_ = timer_.Start(Period());
    if (!isRunning_) TracePoint(TraceCategory::VideoProcessing);
}

void BlitIdleTimer::OnTimer() {
    {
        const std::scoped_lock lock(lock_);
        const platform::ms idle{(platform::Ticks() - lastBlit_) * 1000 / platform::kTicksPerSecond};
        if (idle <= Limit()) {
            isRunning_ = timer_.Start(Period());
            return;
        }
        isRunning_ = false;
    }
    EngineClocks clocks;
    bool isHeld = false;
    device_.Adapter().Quality().WithEngine([&](CapabilityEngine& engine) {
        isHeld = engine.GetHoldCount() != 0;
        clocks = engine.GetRequiredClocks();
    });
    if (!isHeld) return;
    device_.Adapter().PowerQueue().RequestSystemClocks(
        device_, {.engine = clocks.engine, .memory = clocks.memory}, 0, EngineKind::Graphics);
}

BlitNotices::BlitNotices(GpuDevice& device, std::optional<bool> isAutomatic) : device_(device) {
    AdapterCore& adapter = device.Adapter();
    device.Get<BlitIdleTimer>().NoteBlit();
    if (isAutomatic) {
        adapter.Quality().WithEngine(
            [&](CapabilityEngine& engine) { engine.SetDx11VideoQuality(!*isAutomatic); });
    }
    adapter.Quality().PauseQueue();
    adapter.Dispatcher().FlushEventsOf(device);
}

BlitNotices::~BlitNotices() {
    AdapterCore& adapter = device_.Adapter();
    adapter.Dispatcher().DeliverQueued();
    adapter.Quality().ResumeQueue();
}

}  // namespace mmd
