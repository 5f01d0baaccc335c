#include "capability/idle_watch.h"

#include <mutex>
#include <utility>

#include "capability/quality_manager.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {

IdleWatch::IdleWatch(GpuDevice& device) : device_(device), timer_([this] { OnTimer(); }) {}

/// The time in the setting `BltTimerFrequency`, in ms, or `usual` if the setting is 0.
platform::ms IdleWatch::SettingOr(uint32_t usual) const {
    const uint32_t wanted = SettingsOf(device_).GetValue(Setting::BltTimerFrequency);
    return platform::ms{wanted == 0 ? usual : wanted};
}

/// Called for each picture. Starts the timer, and returns true if the device was idle.
bool IdleWatch::Note() {
    const std::scoped_lock lock(lock_);
    lastPicture_ = platform::Ticks();
    if (!isRunning_) {
        isRunning_ = timer_.Start(Period());
        if (!isRunning_) TraceFailure(TraceCategory::VideoProcessing);
    }
    return std::exchange(isIdle_, false);
}

bool IdleWatch::IsIdle() const {
    const std::scoped_lock lock(lock_);
    return isIdle_;
}

/// Checks again later while pictures come, else releases the device's clocks and rests until the next one.
void IdleWatch::OnTimer() {
    {
        const std::scoped_lock lock(lock_);
        const platform::ms idle{(platform::Ticks() - lastPicture_) * 1000 / platform::kTicksPerSecond};
        if (idle <= Limit()) {
            isRunning_ = timer_.Start(Period());
            return;
        }
        isIdle_ = true;
        isRunning_ = false;
    }
    if (QualityOf(device_).PauseClocks(device_, *this) == Status::Ok) return;
    // The driver refused to release the clocks, so try again later.
    const std::scoped_lock lock(lock_);
    if (isIdle_) isRunning_ = timer_.Start(Period());
}

}  // namespace mmd
