#include "module/device_base.h"

#include "module/adapter_core.h"
#include "module/process_state.h"

namespace mmd {

MmdDeviceBase::MmdDeviceBase(AdapterCore& adapter, HostHandle hostDevice)
    : adapter_(adapter),
      hostDevice_(hostDevice),
      serialNumber_(ProcessState::Get()->nextDeviceSerial++),
      events_{platform::Signal(true), platform::Signal(true), platform::Signal(true),
              platform::Signal(true)} {
    const Settings& settings = adapter.GetSettings();
    bltTestSettings_.tossPoints = settings.GetValue(Setting::BltTossPoints);
    bltTestSettings_.profiling = settings.GetValue(Setting::BltProfiling);
}

MmdDeviceBase::~MmdDeviceBase() = default;

bool MmdDeviceBase::WaitEvent(NoticeKind kind, std::optional<platform::ms> limit) const {
    return events_[static_cast<size_t>(kind)].Wait(limit);
}

void MmdDeviceBase::SetEventState(const RegistryNotice& notice) {
    const auto event = static_cast<size_t>(notice.kind);
    if (event >= events_.size()) return;
    if (notice.flag) {
        events_[event].Reset();
    } else {
        events_[event].Set();
    }
}

void MmdDeviceBase::OnRegistryNotification(RegistryNotice& notice) {
    if (notice.kind == NoticeKind::Device) {
        platform::Mutex& lock = LockOf(notice.kind);
        notice.flag ? lock.lock() : lock.unlock();
    } else if (notice.kind == NoticeKind::BltTossPoints) {
        bltTestSettings_.tossPoints = notice.value;
    }
}

}  // namespace mmd
