#include "power/decode_power_timer.h"

#include <memory>
#include <new>
#include <utility>

#include "capability/quality_manager.h"
#include "mmd/driver_codes.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/escape_block.h"
#include "services/settings.h"
#include "services/thread_pool.h"
#include "services/trace.h"

namespace mmd {

/// A change of the level on the thread pool. Does nothing if another level was requested since it was posted.
class DecodePowerTimer::PostedLevel : public PoolTask {
public:
    PostedLevel(DecodePowerTimer& timer, GpuDevice& device, DecodePowerLevel level)
        : PoolTask(&device), timer_(timer), device_(device), level_(level) {}

    void Run() override {
        std::unique_lock lock(timer_.lock_);
        if (level_ == timer_.requested_) timer_.ChangeLevel(std::move(lock), device_, level_);
    }

private:
    DecodePowerTimer& timer_;
    GpuDevice& device_;
    const DecodePowerLevel level_;
};

/// Changes the level now if `delay` is 0, else later. A new delayed level replaces the pending one.
Status DecodePowerTimer::SetLevel(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay) {
    std::unique_lock lock(lock_);
    if (delay.count() == 0) {
        NoteRequest(level);
        return ChangeLevel(std::move(lock), device, level);
    }

    if (pending_ && pending_->level == level) {
        // The delay goes on. The device that requested the level first may be destroyed before its end.
        pending_->device = &device;
    } else {
        SetLater(device, level, delay);
    }
    return Status::Ok;
}

/// Replaces the pending level and starts the timer for it. The caller holds `lock_`.
void DecodePowerTimer::SetLater(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay) {
    pending_ = {&device, level, platform::Ticks() + delay.count() * platform::kTicksPerSecond};
    if (timer_.Start(delay)) return;
    TraceFailure(TraceCategory::System);
    pending_.reset();
}

/// Has the thread pool change the level, which counts as requested from now on. Some drivers take no levels.
Status DecodePowerTimer::PostLevelAsync(GpuDevice& device, DecodePowerLevel level) {
    if (!sendsLevels_) return Status::Ok;
    std::unique_ptr<PoolTask> task(new (std::nothrow) PostedLevel(*this, device, level));
    if (!task) {
        TraceFailure(TraceCategory::Queuing);
        return Status::Failed;
    }
    NoteRequest(level);
    PoolOf(device)->Push(WorkerKind::Power, std::move(task));
    return Status::Ok;
}

void DecodePowerTimer::NoteRequest(DecodePowerLevel level) {
    if (sendsLevels_) requested_ = level;
}

void DecodePowerTimer::ClearPending() {
    const std::scoped_lock lock(lock_);
    pending_.reset();
}

void DecodePowerTimer::Drain(GpuDevice& device) {
    const std::scoped_lock notFiring(firing_);
    if (ThreadPool* const pool = PoolOf(device)) pool->Flush(WorkerKind::Power, &device);
    const std::scoped_lock lock(lock_);
    if (!pending_ || pending_->device != &device) return;
    const DecodePowerLevel level = std::exchange(pending_, {})->level;
    // Send a pending `None` now, or the last level would stay requested after the device has gone. Any other
    // can be dropped: the next device that decodes requests its own level.
    if (level == DecodePowerLevel::None && SendChange(device, level)) requested_ = level_ = level;
}

/// Sets the pending level once its delay is over.
void DecodePowerTimer::OnTimer() {
    const std::scoped_lock firing(firing_);
    std::unique_lock lock(lock_);
    // While this call waited for the lock, a level with a later time may have replaced its own.
    if (!pending_ || platform::Ticks() < pending_->due) return;
    const Pending due = *std::exchange(pending_, {});
    NoteRequest(due.level);
    ChangeLevel(std::move(lock), *due.device, due.level);
}

/// Sends the level to the driver, and has the quality manager decide anew which video features can run. That
/// may take other locks, so `lock` (on `lock_`) is released first.
Status DecodePowerTimer::ChangeLevel(std::unique_lock<platform::Mutex> lock, GpuDevice& device,
                                     DecodePowerLevel level) {
    if (level == level_) return Status::Ok;
    if (sendsLevels_) {
        if (!SendChange(device, level)) {
            constexpr std::chrono::seconds kRetryAfter{5};
            // The next request for this level counts as new and sends it again; without one, the timer does.
            requested_ = level_.load();
            SetLater(device, level, kRetryAfter);
            return Status::Failed;
        }
        level_ = level;
    }
    lock.unlock();
    QualityOf(device).UpdateAvailableModes(device);
    return Status::Ok;
}

/// Requests the new level and releases the current one, which stays if the driver refuses either (false).
bool DecodePowerTimer::SendChange(GpuDevice& device, DecodePowerLevel level) const {
    const auto send = [&](bool isRequested, DecodePowerLevel which) {  // false: releases the level
        const EscapeBlock<8> request{isRequested, static_cast<uint32_t>(which)};
        // The escape's `flag` allows the driver to access the hardware.
        const bool mayAccessHardware = !SettingsOf(device).IsOn(Setting::DisableHardwareAccess);
        return device.Escape(driver_escape::kDecodeLevel, request.Bytes(), {}, {.flag = mayAccessHardware}) ==
               0;
    };
    // The current level is released last, so that the clocks don't drop in between.
    if (level != DecodePowerLevel::None && !send(true, level)) return false;
    if (level_ == DecodePowerLevel::None || send(false, level_)) return true;
    // The current level couldn't be released, so the new one is.
    if (level != DecodePowerLevel::None) send(false, level);
    return false;
}

}  // namespace mmd
