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

class DecodePowerTimer::PostedLevel : public PoolTask {
public:
    PostedLevel(DecodePowerTimer& timer, GpuDevice& device, DecodePowerLevel level)
        : PoolTask(&device), timer_(timer), device_(device), level_(level) {}

    /// Only the last level that was asked for counts.
    void Run() override {
        std::unique_lock lock(timer_.lock_);
        if (level_ == timer_.requested_) timer_.ChangeLevel(std::move(lock), device_, level_);
    }

private:
    DecodePowerTimer& timer_;
    GpuDevice& device_;
    const DecodePowerLevel level_;
};

Status DecodePowerTimer::SetLevel(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay) {
    std::unique_lock lock(lock_);
    if (delay.count() == 0) {
        NoteRequest(level);
        return ChangeLevel(std::move(lock), device, level);
    }

    if (pending_ && pending_->level == level) {
        pending_->device = &device;  // whoever asked first may leave before the time comes
    } else {
        SetLater(device, level, delay);
    }
    return Status::Ok;
}

void DecodePowerTimer::SetLater(GpuDevice& device, DecodePowerLevel level, std::chrono::seconds delay) {
    pending_ = {&device, level, platform::Ticks() + delay.count() * platform::kTicksPerSecond};
    if (timer_.Start(delay)) return;
    TracePoint(TraceCategory::System);
    pending_.reset();
}

Status DecodePowerTimer::PostLevelAsync(GpuDevice& device, DecodePowerLevel level) {
    if (!sendsLevels_) return Status::Ok;
    std::unique_ptr<PoolTask> task(new (std::nothrow) PostedLevel(*this, device, level));
    if (!task) {
        TracePoint(TraceCategory::Queuing);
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
    // Nobody else would end the last level.
    if (level == DecodePowerLevel::None && SendChange(device, level)) requested_ = level_ = level;
}

void DecodePowerTimer::OnTimer() {
    const std::scoped_lock firing(firing_);
    std::unique_lock lock(lock_);
    // While the driver was slow, the level that this call was for may have made way for a later one.
    if (!pending_ || platform::Ticks() < pending_->due) return;
    const Pending due = *std::exchange(pending_, {});
    NoteRequest(due.level);
    ChangeLevel(std::move(lock), *due.device, due.level);
}

Status DecodePowerTimer::ChangeLevel(std::unique_lock<platform::Mutex> lock, GpuDevice& device,
                                     DecodePowerLevel level) {
    if (level == level_) return Status::Ok;
    if (sendsLevels_) {
        if (!SendChange(device, level)) {
            constexpr std::chrono::seconds kRetryAfter{5};
            requested_ = level_.load();  // so that the next request is sent again
            SetLater(device, level, kRetryAfter);
            return Status::Failed;
        }
        level_ = level;
    }
    lock.unlock();
    QualityOf(device).UpdateAvailableModes(device);
    return Status::Ok;
}

bool DecodePowerTimer::SendChange(GpuDevice& device, DecodePowerLevel level) const {
    const auto send = [&](bool on, DecodePowerLevel which) {
        const EscapeBlock<8> request{on, static_cast<uint32_t>(which)};
        const bool mayAccessHardware = !SettingsOf(device).IsOn(Setting::DisableHardwareAccess);
        return device.Escape(driver_escape::kDecodeLevel, request.Bytes(), {}, {.flag = mayAccessHardware}) ==
               0;
    };
    // The old level ends last, so that the clocks never drop in between.
    if (level != DecodePowerLevel::None && !send(true, level)) return false;
    if (level_ == DecodePowerLevel::None || send(false, level_)) return true;
    if (level != DecodePowerLevel::None) send(false, level);
    return false;
}

}  // namespace mmd
