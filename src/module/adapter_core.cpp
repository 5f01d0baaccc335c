#include "module/adapter_core.h"

#include <new>

#include "capability/control_panel.h"
#include "capability/features/listed_panel.h"
#include "capability/quality_manager.h"
#include "capability/system_info.h"
#include "decode/decode_caps.h"
#include "frontend/d3d9/caps_queries.h"
#include "gpu/chip_quirks.h"
#include "gpu/gpu_variant.h"
#include "mmd/adapter_fields.h"
#include "mmd/host_result.h"
#include "module/adapter_hw_record.h"
#include "module/adapter_info.h"
#include "module/gpu_job_fence.h"
#include "module/process_state.h"
#include "platform/files.h"
#include "platform/own_library.h"
#include "power/computer_state.h"
#include "power/decode_power_queue.h"
#include "power/event_dispatcher.h"
#include "power/power_services.h"
#include "services/settings.h"
#include "services/thread_pool.h"
#include "services/traced.h"
#include "services/tweak_parameters.h"

namespace mmd {
namespace {

/// Sets the folder for diagnostic files, if the settings name one.
void ChooseLogFolder(LogFolder& folder, const Settings& settings) {
    if (settings.GetValue(Setting::LoggerTempFolderUsage) == 1) {
        folder.Set(platform::PathOf(platform::Place::Temporary));
    } else if (const auto path = settings.GetText(TextSetting::LoggerDirectoryPath)) {
        folder.Set(*path);
    }
}

}  // namespace

/// Creates an adapter from the host's records. Returns null if the library doesn't support the GPU. The
/// library holds itself as long as there are adapters, should the host unload it.
AdapterCore* AdapterCore::Open(void*, const HostAdapterRecordA* a, const void* const* records) try {
    constexpr size_t kRecordB = 1;  // index in `records`, whose first element isn't read
    if (!a || !records || !records[kRecordB]) return nullptr;
    auto adapter = std::make_unique<AdapterCore>();
    const auto& b = *static_cast<const HostAdapterRecordB*>(records[kRecordB]);
    const bool isOpen = adapter->Initialize(*a, b) == Status::Ok && platform::KeepLibraryLoaded();
    return isOpen ? adapter.release() : nullptr;
} catch (const std::bad_alloc&) {
    return nullptr;
}

/// Ends the host's use of an adapter. The last call may unload the library, so nothing may follow it.
MMD_TAIL_CALL void AdapterCore::Close(AdapterCore* adapter) {
    if (!adapter) return;
    adapter->LetGo();
    platform::LetLibraryUnload();
}

uint32_t AdapterCore::ForwardGetCaps(AdapterCore* adapter, const HostCapsRequest* request) {
    return adapter ? AnswerCapsQuery(*adapter, request) : host_result::kInvalidCall;
}

AdapterCore::AdapterCore() : AdapterCore(FrontEnd::Direct3d9) {}

AdapterCore::AdapterCore(FrontEnd frontEnd) : frontEnd_(frontEnd), settings_(std::make_unique<Settings>()) {}

AdapterCore::~AdapterCore() {
    if (manager_) manager_->Shutdown();
}

AdapterCore* AdapterCore::Hold() {
    ++holders_;
    return this;
}

void AdapterCore::LetGo() {
    if (--holders_ == 0) delete this;
}

/// Reads what the host says of the GPU, and then the settings, on which some of it depends.
Status AdapterCore::Initialize(const HostAdapterRecordA& a, const HostAdapterRecordB& b) {
    if (!process_) return Status::Failed;  // the library isn't attached
    AdapterHwRecord record = BuildHwRecord(a, b, ProcessState::Get()->engineIds);

    for (size_t i = 0; i < cachedClocks_.size(); ++i) {
        const auto [engine, memory] = adapter_b::kClockTable[i].In(b);
        cachedClocks_[i] = {engine, memory};
    }

    if (!settings_->Load(adapter_a::kRegistryPath.In(a))) return Status::Failed;
    if (settings_->IsOn(Setting::EnableUnderlayEmulation)) record.underlaySupported = true;
    info_ = std::make_unique<AdapterInfo>(record, a, b, frontEnd_);
    return CreateServices(record);
}

/// Creates the services in the order in which they need each other.
Status AdapterCore::CreateServices(const AdapterHwRecord& record) {
    ProcessState& process = *ProcessState::Get();
    debugLevels_ = process.debugLevels.Apply(*settings_);
    process.logger.ApplySettings(*settings_);
    ChooseLogFolder(process.logFolder, *settings_);
    fences_ = std::make_unique<GpuJobFence>(*info_);

    CreateBackgroundServices();
    computer_ = std::make_unique<ComputerState>(*this);
    dispatcher_ = std::make_unique<EventDispatcher>(*this);
    powerQueue_ = std::make_unique<DecodePowerQueue>();
    tweaks_ = std::make_unique<TweakParameters>(*settings_);

    // The quality manager decides by the user's choices in the panel, and by the class of the GPU.
    panel_ = CreatePanel();
    systemInfo_ = CreateSystemInfo();
    if (const Status status = panel_->Build(*this); status != Status::Ok) return status;

    const auto variant = FindGpuVariant(info_->GetFamilyId(), info_->GetRevisionId());
    if (!variant) return Status::Failed;
    variant_ = *variant;

    manager_ = CreateQualityManager();
    if (const Status status = manager_->Initialize(*this); status != Status::Ok)
        return Traced(TraceCategory::Objects, status);

    quirks_ = std::make_unique<ChipQuirks>(variant_);
    quirks_->Init(*info_);
    if (record.pipeCount > record.pipes.size())
        return Traced(TraceCategory::Objects, Status::Failed);  // an error of the host's
    // Selects the first pipe whose pictures can be encoded, for the encoders.
    quirks_->SelectDisplayPipe(std::span(record.pipes).first(record.pipeCount));
    decodeCaps_ = std::make_unique<DecodeCaps>(DecodeCaps::ReadTraits(variant_, *settings_, *info_));
    return Status::Ok;
}

/// Creates the thread pool and what tracks the system's power, unless the settings switch them off.
void AdapterCore::CreateBackgroundServices() try {
    if (!settings_->IsOn(Setting::EnableMMDQueues)) return;
    pool_ = std::make_unique<ThreadPool>();
    if (settings_->IsOn(Setting::EnabledPowerServices)) {
        powerServices_ = std::make_unique<PowerServices>(*settings_);
    }
} catch (const std::bad_alloc&) {
    // Without the pool, events are handled on the thread that reports them.
    TraceFailure(TraceCategory::Arguments);
}

std::unique_ptr<ControlPanel> AdapterCore::CreatePanel() { return CreateControlPanel(*settings_); }

std::unique_ptr<SystemInfo> AdapterCore::CreateSystemInfo() { return std::make_unique<SystemInfo>(*this); }

std::unique_ptr<QualityManager> AdapterCore::CreateQualityManager() {
    return std::make_unique<QualityManager>();
}

VideoLoadTracker& AdapterCore::Loads() const { return powerQueue_->Loads(); }
ActivitySource& AdapterCore::Activity() const { return *powerQueue_; }

void AdapterCore::OnDeviceCreated(GpuDevice& device) {
    manager_->OnDeviceCreated(device);
    dispatcher_->Register(device);
    if (powerServices_) powerServices_->Broadcast(&device);
    manager_->DecideForNewDevice(device);
}

/// Ends what the services still do for a device.
void AdapterCore::OnDeviceDestroyed(GpuDevice& device) {
    // Each step may leave work for the next one: the host's queued events become requests to the quality
    // manager, its requests change the power level, and after a change it decides once more what can run.
    dispatcher_->Unregister(device);
    dispatcher_->HandleQueuedEvents(device);
    manager_->OnDeviceDestroyed(device);
    powerQueue_->Drain(device);
    manager_->FinishRequests(device);
}

}  // namespace mmd
