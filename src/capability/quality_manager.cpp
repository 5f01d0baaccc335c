#include "capability/quality_manager.h"

#include <utility>

#include "capability/control_panel.h"
#include "capability/engine/activity_list.h"
#include "capability/engine/bandwidth_engine.h"
#include "capability/engine/use_case_engine.h"
#include "capability/model/gpu_facts.h"
#include "capability/system_info.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/thread_pool.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// The modes in which features run for the blit that this thread prepares; null outside of blits.
constinit thread_local QualityManager::ScopedModes* blitModes = nullptr;

}  // namespace

void QualityManager::Published::Store(const FeatureModes& state) {
    for (size_t i = 0; i < modes.size(); ++i)
        modes[i].store(state[static_cast<VqFeature>(i)], std::memory_order_relaxed);
    suitability.store(state.suitability, std::memory_order_relaxed);
}

void QualityManager::Published::Store(const CapabilityEngine& engine) {
    Store(engine.GetCurrentModes());
    adaptOptions = engine.GetHolisticAdaptOptions();
}

void QualityManager::Published::Store(const Published& other) {
    for (size_t i = 0; i < modes.size(); ++i) modes[i] = other.modes[i].load(std::memory_order_relaxed);
    suitability = other.suitability.load();
    adaptOptions = other.adaptOptions.load();
}

QualityManager::ScopedModes::ScopedModes(const QualityManager& manager)
    : manager_(manager), outer_(std::exchange(blitModes, this)) {
    const std::scoped_lock lock(manager.lock_);
    modes_.Store(manager.current_);
}

QualityManager::ScopedModes::ScopedModes(const QualityManager& manager, const FeatureModes& modes,
                                         bool isOverride)
    : manager_(manager), outer_(std::exchange(blitModes, this)), isOverride_(isOverride) {
    modes_.Store(modes);
}

QualityManager::ScopedModes::~ScopedModes() { blitModes = outer_; }
QualityManager::QualityManager() = default;
QualityManager::~QualityManager() = default;

/// Whether the GPU is new enough for a `BandwidthEngine`, or a setting wants it for all. Families 130 and 135
/// have older and newer GPUs, which differ by their revision.
bool QualityManager::UsesBandwidthEngine(const AdapterCore& adapter) {
    const uint32_t family = adapter.Info().GetFamilyId();
    const uint32_t revision = adapter.Info().GetRevisionId();
    const bool isNewer130 = family == 130 && revision >= 80;
    const bool isNewer135 = family == 135 && revision >= 97 && revision <= 254;
    return adapter.GetSettings().IsOn(Setting::RIR_ForAllASICs) || family >= 136 || isNewer135 || isNewer130;
}

std::unique_ptr<CapabilityEngine> QualityManager::MakeEngine(ActivityList& streams, Listener& listener,
                                                             bool asksForClocks) const {
    const CapabilityEngine::Environment environment{*adapter_, streams, listener, asksForClocks};
    if (UsesBandwidthEngine(*adapter_)) return std::make_unique<BandwidthEngine>(environment);
    return std::make_unique<UseCaseEngine>(environment);
}

/// Creates the capability engine for the adapter's GPU.
Status QualityManager::Initialize(AdapterCore& adapter) {
    const std::scoped_lock lock(lock_);
    adapter_ = &adapter;
    kind_ = ChooseKind();
    ignoresRequests_ = adapter.GetSettings().IsOn(Setting::Devazizev);  // see `WithEnabledEngine`
    streams_ = std::make_unique<ActivityList>([this](GpuDevice& device) { OnPower(device); });
    basis_ = std::make_unique<DecisionBasis>(adapter);
    engine_ = MakeEngine(*streams_, *this, /*asksForClocks=*/true);
    // Hosts may query modes before there is a device. Until then, all supported modes count as available.
    const Status status = engine_->UpdateSupportedModes(nullptr);
    supported_.Store(engine_->GetSupportedModes());
    available_.Store(engine_->GetSupportedModes());
    return status;
}

void QualityManager::Shutdown() {
    if (kind_ == RequestMode::Threaded) adapter_->Pool()->PurgeAll(WorkerKind::CapabilityRequests);
    {
        const std::scoped_lock lock(lock_);
        engine_.reset();
    }
    streams_.reset();  // last, as the engine refers to them
}

/// Uses the worker thread with Direct3D 11 on the newer GPUs that have a `UseCaseEngine`, unless a setting
/// says otherwise. Without a thread pool, all requests run on the caller's thread.
RequestMode QualityManager::ChooseKind() const {
    // Most of these classes are GPUs from family 120 on.
    constexpr uint32_t kSmallestThreadedClass = 50;
    if (!adapter_->Pool()) return RequestMode::Direct;
    const bool isUsuallyThreaded = adapter_->Info().GetFrontEnd() == FrontEnd::Direct3d11 &&
                                   adapter_->GetSystemInfo().GetCapabilityClass() >= kSmallestThreadedClass &&
                                   !UsesBandwidthEngine(*adapter_);
    const auto usual = static_cast<uint32_t>(isUsuallyThreaded ? RequestMode::Threaded : RequestMode::Direct);
    const uint32_t kind = OverrideOf(adapter_->GetSettings(), Setting::CmStrategyDecision).value_or(usual);
    return kind == static_cast<uint32_t>(RequestMode::Threaded) ? RequestMode::Threaded : RequestMode::Direct;
}

QualityManager::ScopedModes* QualityManager::ModesOfBlit() const {
    return blitModes && &blitModes->manager_ == this ? blitModes : nullptr;
}

const QualityManager::Published& QualityManager::Current() const {
    return ModesOfBlit() ? ModesOfBlit()->modes_ : current_;
}

bool QualityManager::IsOverridden() const { return ModesOfBlit() && ModesOfBlit()->isOverride_; }

/// Copies the engine's decisions to where other threads read them. The caller holds `lock_`.
void QualityManager::Publish() {
    current_.Store(*engine_);
    available_.Store(engine_->GetAvailableModes());
    supported_.Store(engine_->GetSupportedModes());
    hasNewPrograms_ = engine_->HasNewPrograms();
    canStabilizeOnBattery_ = engine_->CanStabilizeOnBattery();
}

/// Returns the feature's modes, as a capability provider changes them if there is one.
uint32_t QualityManager::Query(VqFeature feature, const Published& modes, bool offered) const {
    const uint32_t id = ProviderAnswers::IsWanted() ? ProviderIdOf(feature) : 0;
    return id == 0 ? modes[feature] : AskProvider(id, modes[feature], offered);
}

uint32_t QualityManager::AskProvider(uint32_t providerId, uint32_t value, bool offered) const {
    return provider_.Ask(providerId, value, offered, IsOverridden());
}

FeatureModes QualityManager::GetRunningModes() const {
    FeatureModes running;
    for (size_t i = 0; i < kVqFeatureCount; ++i) running[static_cast<VqFeature>(i)] = Current().modes[i];
    running.suitability = Current().suitability;
    return running;
}

void QualityManager::ReportModesToProvider(uint32_t device, uint32_t processor) {
    if (ProviderAnswers::IsWanted()) provider_.WriteRunningModes(GetRunningModes(), device, processor);
}

/// The modes of detail enhancement, or a provider's if there is one. Super resolution enhances after scaling.
uint32_t QualityManager::QueryDetail() const {
    using enum VqFeature;
    const uint32_t modes =
        Current()[SuperRes] != 0 ? uint32_t{DetailModes::kAfterScaling} : Current()[DetailEnhance];
    return AskProvider(ProviderIdOf(DetailEnhance), modes, /*offered=*/false);
}

/// Whether denoising, contrast or details run in the large program, which does all three.
bool QualityManager::UsesCombinedEnhancer() const {
    using enum VqFeature;
    return IsOn(Denoise, DenoiseModes::kCombined) || IsOn(DynamicContrast, ContrastModes::kCombined) ||
           (QueryDetail() & DetailModes::kCombined) != 0;
}

/// Whether stabilisation is available but waits until shake detection, which runs, finds a shaky video. It
/// may run in two modes (`kAnyNewer`), but the second one only in use cases that run if none has `kNewer`.
bool QualityManager::WatchesForShake() const {
    using enum VqFeature;
    return (available_[CameraShake] & ShakeModes::kNewer) != 0 &&
           (Current()[CameraShake] & ShakeModes::kAnyNewer) == 0 && (Current()[ShakeDetection] & 1) != 0;
}

/// How many videos may be shown at once, by the mode of the feature `Scaling`: 2 if it is off, 4 in the
/// simplest mode, no limit (0) in better ones. A lower limit of the host is only traced.
uint32_t QualityManager::LimitFor(uint32_t hostLimit) const {
    const uint32_t scaling = QueryCurrent(VqFeature::Scaling);
    if (scaling > ScalingModes::kSmooth) return 0;
    const uint32_t limit = scaling == 0 ? 2 : 4;
    if (hostLimit < limit) TraceFailure(TraceCategory::CapabilityValues);
    return limit;
}

uint32_t QualityManager::GetShownVideoLimitA(GpuDevice& device) const {
    return LimitFor(InfoOf(device).Hardware().streamLimit);
}

uint32_t QualityManager::GetShownVideoLimitB(GpuDevice& device) const {
    return LimitFor(InfoOf(device).Hardware().streamLimitToo);
}

std::optional<bool> QualityManager::QueuesHostEvents() const {
    const std::scoped_lock lock(lock_);
    return engine_ ? std::optional(engine_->GetVideoProcessorCount() != 0) : std::nullopt;
}

/// Only decoded pictures that are shown without a blit can be on the plane below the desktop.
std::optional<bool> QualityManager::IsUnderlayPossible(GpuDevice& device) {
    std::optional<bool> isPossible;
    WithEngine([&](CapabilityEngine& engine) { isPossible = engine.UpdateDecodeModes(device); });
    return isPossible;
}

/// Reports the new modes to the control panel. Called by the engine.
Status QualityManager::OnAvailableModesChanged(GpuDevice& device) {
    Publish();  // the report queries the modes
    const Status status = adapter_->Panel().ReportCapabilities(device);
    // If the driver refuses the report, the next picture repeats it, as it handles failed events again. After
    // a second refusal, wait for the engine's next decision, or each picture would send a report.
    const bool isRefused = status != Status::Ok;
    if (isRefused && !isPanelRefused_) MarkFailed(Event::Clocks);
    isPanelRefused_ = isRefused;
    return status;
}

GpuFacts QualityManager::GetFacts(GpuDevice* device) { return basis_->GetFacts(device); }
UserChoices QualityManager::GetUserChoices() const { return basis_->GetUserChoices(); }

}  // namespace mmd
