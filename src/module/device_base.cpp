#include "module/device_base.h"

#include <utility>

#include "compute/event_watch.h"
#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "encode/first/settings/config.h"
#include "gpu/blit_module.h"
#include "gpu/border_color_table.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "gpu/resource_module.h"
#include "gpu/surface_layout_policy.h"
#include "mmd/driver_answers.h"
#include "mmd/driver_codes.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/object_registry.h"
#include "module/process_state.h"
#include "services/escape_block.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// The notices that a device answers: tools read and change its test settings with them. "Toss points" are
/// steps that are skipped to measure the others.
constexpr NoticeKind kOwnNotices[] = {
    NoticeKind::DecodeTossPoints,      NoticeKind::FirstEncoderValue,      NoticeKind::BltTossPoints,
    NoticeKind::DecodeTossPointsQuery, NoticeKind::DecodeTossPointsQuery2, NoticeKind::Dx11Query,
    NoticeKind::FirmwareLogMode,       NoticeKind::FirmwareLogModeQuery,   NoticeKind::DeviceSpare,
};

}  // namespace

GpuDevice::GpuDevice(AdapterCore& adapter, HostHandle hostDevice) : GpuDevice(adapter, hostDevice, {}) {}

GpuDevice::GpuDevice(AdapterCore& adapter, HostHandle hostDevice, HostModules modules)
    : adapter_(adapter.Hold()),
      hostDevice_(hostDevice),
      serialNumber_(ProcessState::Get()->nextDeviceSerial++),
      modules_(std::move(modules)),
      decodeConfig_(std::make_unique<DecodeConfig>(
          DecodeConfig::Load(adapter.GetSettings(), adapter.GetDecodeCaps(), adapter.Info(), {}))),
      perfMonitor_(std::make_unique<PerfMonitor>(*this)),
      events_{platform::ManualResetEvent(true), platform::ManualResetEvent(true),
              platform::ManualResetEvent(true), platform::ManualResetEvent(true)} {  // set: no work runs
    const Settings& settings = adapter.GetSettings();
    blitTestSettings_.tossPoints = settings.GetValue(Setting::BltTossPoints);
    blitTestSettings_.profiling = settings.GetValue(Setting::BltProfiling);
}

GpuDevice::~GpuDevice() = default;

void GpuDevice::AdapterRelease::operator()(AdapterCore* adapter) const { adapter->LetGo(); }

/// Creates the engines' writers, the addressing library and the border colours, and refreshes `AdapterInfo`.
Status GpuDevice::Initialize() {
    for (size_t kind = 0; kind < writers_.size(); ++kind) {
        auto context = CreateJobContext(static_cast<EngineKind>(kind));
        if (!context) return Status::Failed;
        writers_[kind] = std::make_unique<PacketWriter>(*this, std::move(context));
        if (const Status status = writers_[kind]->CreateBlockList(); status != Status::Ok) return status;
    }
    AdapterInfo& info = adapter_->Info();
    const auto expect = [](bool answered) {
        if (!answered) TraceFailure(TraceCategory::AdapterQueries);
    };
    expect(info.QueryMemoryInfo(*this));
    info.IsPowerManaged(*this);  // the driver sees the question; its answer isn't used
    expect(info.RefreshDisplayPowerFlag(*this));
    expect(info.RefreshDisplayScaling(*this));
    expect(info.RefreshDisplayTargets(*this));
    // With this setting, there is no addressing library, and decode targets get fixed alignments.
    if (!adapter_->GetSettings().IsOn(Setting::Devazizev)) {
        if (const Status status = Get<SurfaceLayoutPolicy>().Initialize(); status != Status::Ok)
            return status;
    }
    borderColors_ = std::make_unique<BorderColorTable>(*this);
    RegisterInRegistry();
    return Status::Ok;
}

/// The thread that calls compute applications back makes and releases surfaces, which are in the host's list
/// for a moment. So it ends before the list is emptied, and after the calls that could start it again.
void GpuDevice::EndHosted() {
    hosted_.EndThreads();
    if (auto* const watch = parts_.Find<compute::EventWatch>()) watch->End();
    hosted_.EndAll();
}

/// Destroys everything that may still need the host.
void GpuDevice::Teardown() {
    UnregisterFromRegistry();
    parts_.EndAll();  // first, as their threads may use the instruments
    perfMonitor_->Stop();
    parts_.EndAll();  // those that the instruments have created meanwhile
    borderColors_.reset();
    for (auto& writer : writers_) {
        if (writer) writer->DestroyBlockList();
        writer.reset();
    }
}

const GpuJobContext* GpuDevice::GetContext(EngineKind kind) const {
    const auto& writer = writers_[static_cast<size_t>(kind)];
    return writer ? &writer->Context() : nullptr;
}

void GpuDevice::SetDecodeConfig(const DecodeConfig& config) { *decodeConfig_ = config; }

/// Whether the host has sent a table of clocks, and the setting allows its use.
bool GpuDevice::UsesHostClockTable() {
    return adapter_->GetSettings().GetValue(Setting::EnableVCOPforclocks) == 1 &&
           adapter_->Info().Hardware().hasClockTable;
}

uint32_t GpuDevice::ReadRegister(uint32_t number) {
    const RegisterQuestion question{.number = number};
    if (const auto answer = Ask<RegisterAnswer>(*this, driver_escape::kRegister, question))
        return answer->value;
    TraceFailure(TraceCategory::Arguments);
    return 0;
}

/// Subscribes to the notices that the device answers, as far as the settings allow. Those of tools name no
/// device (null) and reach all. `NoticeKind::Device` takes or releases the lock of the one that it names.
void GpuDevice::RegisterInRegistry() {
    const Settings& settings = adapter_->GetSettings();
    ObjectRegistry* const registry = ObjectRegistry::Get();
    if (!registry || !settings.IsOn(Setting::EnableEventDispatcher)) return;
    if (settings.IsOn(Setting::EnableMmdUIO)) {
        for (const NoticeKind kind : kOwnNotices) registry->Register(this, /*device=*/nullptr, kind);
    }
    registry->Register(this, this, NoticeKind::Device);
}

void GpuDevice::UnregisterFromRegistry() {
    const Settings& settings = adapter_->GetSettings();
    ObjectRegistry* const registry = ObjectRegistry::Get();
    if (!registry || !settings.IsOn(Setting::EnableEventDispatcher)) return;
    if (settings.IsOn(Setting::EnableMmdUIO)) {
        for (const NoticeKind kind : kOwnNotices) registry->Unregister(this, /*device=*/nullptr, kind);
    }
    registry->Unregister(this, this, NoticeKind::Device);
}

/// Returns whether the exclusive work of this kind has ended within `limit`.
bool GpuDevice::WaitForOtherWork(NoticeKind kind, std::optional<platform::ms> limit) const {
    const auto event = static_cast<size_t>(kind);
    if (event < events_.size()) return events_[event].Wait(limit);
    TraceFailure(TraceCategory::Arguments);  // no such work is ever announced
    return true;
}

/// An event is set as long as no exclusive work of its kind runs.
void GpuDevice::OnWorkNotice(const RegistryNotice& notice) {
    const auto event = static_cast<size_t>(notice.kind);
    if (event >= events_.size()) return;
    if (notice.flag) {
        events_[event].Reset();
    } else {
        events_[event].Set();
    }
}

/// Answers a notice: takes or releases a lock, or changes or returns a test setting. "Toss points" are steps
/// that are skipped, so that the time of the others can be measured.
void GpuDevice::OnRegistryNotification(RegistryNotice& notice) {
    switch (notice.kind) {
        case NoticeKind::Device: {
            platform::Mutex& lock = LockOf(notice.kind);  // which the sender releases with a second notice
            notice.flag ? lock.lock() : lock.unlock();
            break;
        }
        case NoticeKind::DecodeTossPoints: decodeConfig_->tossPoints = notice.value; break;
        case NoticeKind::FirstEncoderValue:  // the toss points of the first encode engine
            Get<first::Config>().tossPoints = notice.value;
            break;
        case NoticeKind::DecodeTossPointsQuery:
        case NoticeKind::DecodeTossPointsQuery2:  // the same question
            notice.value = decodeConfig_->tossPoints;
            break;
        case NoticeKind::BltTossPoints: blitTestSettings_.tossPoints = notice.value; break;
        case NoticeKind::FirmwareLogMode: adapter_->GetDecodeCaps().SetFirmwareLogMode(notice.value); break;
        case NoticeKind::FirmwareLogModeQuery:
            notice.value = adapter_->GetDecodeCaps().GetFirmwareLogMode();
            break;
        default:  // `Dx11Query` and `DeviceSpare`: only the tools know what they are for
            break;
    }
}

}  // namespace mmd
