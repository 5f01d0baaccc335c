#include "capability/quality_manager.h"

#include <new>
#include <utility>

#include "capability/control_panel.h"
#include "capability/engine/activity_list.h"
#include "capability/engine/bandwidth_engine.h"
#include "capability/engine/use_case_engine.h"
#include "capability/model/gpu_facts.h"
#include "capability/sysinfo/what_if_choices.h"
#include "capability/system_info.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/process_state.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/thread_pool.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Lets something stand in another's place for a while.
template <typename Thing>
class StandIn {
public:
    StandIn(const Thing*& place, const Thing& thing) : place_(place), outer_(std::exchange(place, &thing)) {}
    StandIn(const StandIn&) = delete;
    StandIn& operator=(const StandIn&) = delete;
    ~StandIn() { place_ = outer_; }

private:
    const Thing*& place_;
    const Thing* const outer_;
};

constinit thread_local QualityManager::OwnModes* ownModes = nullptr;  ///< of the blit on this thread

}  // namespace

void QualityManager::Published::Take(const FeatureModes& state) {
    for (size_t i = 0; i < modes.size(); ++i)
        modes[i].store(state[static_cast<VqFeature>(i)], std::memory_order_relaxed);
    pipelineWord.store(state.pipelineWord, std::memory_order_relaxed);
}

QualityManager::OwnModes::OwnModes(const QualityManager& manager)
    : manager_(manager), outer_(std::exchange(ownModes, this)) {}
QualityManager::OwnModes::~OwnModes() { ownModes = outer_; }

QualityManager::QualityManager() = default;
QualityManager::~QualityManager() = default;

bool QualityManager::UsesRirEngine(const AdapterCore& adapter) {
    const uint32_t family = adapter.Info().GetFamilyId();
    const uint32_t revision = adapter.Info().GetRevisionId();
    return adapter.GetSettings().IsOn(Setting::RIR_ForAllASICs) || family >= 136 ||
           (family == 135 && revision >= 97 && revision <= 254) || (family == 130 && revision >= 80);
}

std::unique_ptr<CapabilityEngine> QualityManager::MakeEngine(
    const CapabilityEngine::Environment& environment) const {
    if (UsesRirEngine(*adapter_)) return std::make_unique<BandwidthEngine>(environment);
    return std::make_unique<UseCaseEngine>(environment);
}

Status QualityManager::Initialize(AdapterCore& adapter) {
    const std::scoped_lock lock(lock_);
    adapter_ = &adapter;
    kind_ = ChooseKind();
    ignoresRequests_ = adapter.GetSettings().IsOn(Setting::Devazizev);
    streams_ = std::make_unique<ActivityList>([this](GpuDevice& device) { NotifyPowerEvent(device); });
    engine_ = MakeEngine({adapter, *streams_, *this});
    // Hosts ask before there is a device. Then all that the GPU can run counts as available.
    const Status status = engine_->UpdateSupportedModes(nullptr);
    supported_.Take(engine_->GetSupportedModes());
    available_.Take(engine_->GetSupportedModes());
    return status;
}

void QualityManager::Shutdown() {
    if (kind_ == RequestMode::Threaded) adapter_->Pool()->PurgeAll(WorkerKind::CapabilityRequests);
    {
        const std::scoped_lock lock(lock_);
        engine_.reset();
    }
    streams_.reset();
}

/// Requests reach the engine at once, but for newer GPUs of the older engine on Direct3D 11. Without workers
/// all do.
RequestMode QualityManager::ChooseKind() const {
    constexpr uint32_t kSmallestThreadedClass = 50;
    if (!adapter_->Pool()) return RequestMode::Direct;
    const bool isUsuallyThreaded = adapter_->Info().GetFrontEnd() == FrontEnd::Direct3d11 &&
                                   adapter_->GetSystemInfo().GetCapabilityClass() >= kSmallestThreadedClass &&
                                   !UsesRirEngine(*adapter_);
    const auto usual = static_cast<uint32_t>(isUsuallyThreaded ? RequestMode::Threaded : RequestMode::Direct);
    const uint32_t kind = OverrideOf(adapter_->GetSettings(), Setting::CmStrategyDecision).value_or(usual);
    return kind == static_cast<uint32_t>(RequestMode::Threaded) ? RequestMode::Threaded : RequestMode::Direct;
}

const QualityManager::Published& QualityManager::Current() const {
    const bool isOwn = ownModes && &ownModes->manager_ == this && ownModes->isDecided_;
    return isOwn ? ownModes->modes_ : current_;
}

void QualityManager::Publish() {
    const auto take = [&](Published& current) {
        current.Take(engine_->GetCurrentModes());
        current.adaptOptions = engine_->GetHolisticAdaptOptions();
    };
    take(current_);
    if (ownModes && &ownModes->manager_ == this) {
        take(ownModes->modes_);
        ownModes->isDecided_ = true;
    }
    available_.Take(engine_->GetAvailableModes());
    supported_.Take(engine_->GetSupportedModes());
    isOverridden_ = engine_->IsOverrideActive();
    hasNewPrograms_ = engine_->HasNewPrograms();
    isStabilizationClass_ = engine_->IsStabilizationClass();
}

uint32_t QualityManager::Query(VqFeature feature, const Published& modes, bool supportQuery) const {
    const uint32_t value = modes[feature];
    if (!ProcessState::Get()->capabilityProvider.IsActive()) return value;
    const uint32_t id = ProviderIdOf(feature);
    return id == 0 ? value : QueryFeature(id, value, supportQuery);
}

uint32_t QualityManager::QueryFeature(uint32_t providerId, uint32_t value, bool supportQuery) const {
    const CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
    if (!provider.IsActive()) return value;
    uint32_t answer = MapFeatureValueToProvider(providerId, value);
    const CapabilityProvider::Use registration = provider.Get();
    const bool isOverridden = isOverridden_;
    if (registration->type == ProviderType::Callback && registration->callback) {
        answer =
            registration->callback(registration->context, providerId, answer, isOverridden, supportQuery);
    } else if (registration->type == ProviderType::Table && !supportQuery && !isOverridden &&
               providerId >= 1 && providerId <= table_.size() && table_[providerId - 1].featureId != 0) {
        answer = std::atomic_ref(const_cast<uint32_t&>(table_[providerId - 1].value)).load();
    }
    return MapFeatureValueFromProvider(providerId, answer);
}

void QualityManager::RefreshFeatureTable(uint32_t device, uint32_t processor) {
    const CapabilityProvider& provider = ProcessState::Get()->capabilityProvider;
    if (!provider.IsActive()) return;
    const CapabilityProvider::Use registration = provider.Get();
    if (registration->type != ProviderType::Table || !registration->tableCallback) return;
    for (uint32_t id = 1; id <= table_.size(); ++id) {
        const std::optional<VqFeature> feature = FeatureOfProviderId(id);
        if (!feature && id != kPipelineWordId) continue;
        const uint32_t value = feature ? Current()[*feature] : Current().pipelineWord.load();
        std::atomic_ref(table_[id - 1].featureId).store(id);
        std::atomic_ref(table_[id - 1].value).store(MapFeatureValueToProvider(id, value));
    }
    FeatureTableNotice notice{processor, device, table_.data(), kProviderFeatureCount};
    registration->tableCallback(registration->context, &notice);
}

uint32_t QualityManager::QueryDetail() const {
    using enum VqFeature;
    constexpr uint32_t kAfterScaling = 8;
    const uint32_t modes = Current()[SuperRes] != 0 ? kAfterScaling : Current()[DetailEnhance];
    return QueryFeature(ProviderIdOf(DetailEnhance), modes, false);
}

bool QualityManager::UsesLargePrograms() const {
    using enum VqFeature;
    return (QueryCurrent(Denoise) & 4) != 0 || (QueryCurrent(DynamicContrast) & 4) != 0 ||
           (QueryDetail() & 16) != 0;
}

bool QualityManager::WatchesForShake() const {
    using enum VqFeature;
    return (available_[CameraShake] & 2) != 0 && (Current()[CameraShake] & 6) == 0 &&
           (Current()[ShakeDetection] & 1) != 0;
}

uint32_t QualityManager::LimitFor(uint32_t hostLimit) const {
    const uint32_t scaling = QueryCurrent(VqFeature::Scaling);
    if (scaling > 1) return 0;
    const uint32_t limit = scaling == 0 ? 2 : 4;
    if (hostLimit < limit) TracePoint(TraceCategory::CapabilityValues);
    return limit;
}

uint32_t QualityManager::GetStreamLimitA(GpuDevice& device) const {
    return LimitFor(device.Adapter().Info().Hardware().streamLimit);
}

uint32_t QualityManager::GetStreamLimitB(GpuDevice& device) const {
    return LimitFor(device.Adapter().Info().Hardware().streamLimitToo);
}

std::optional<bool> QualityManager::QueuesHostEvents() const {
    const std::scoped_lock lock(lock_);
    return engine_ ? std::optional(engine_->GetHoldCount() != 0) : std::nullopt;
}

std::optional<bool> QualityManager::IsUnderlayPossible(GpuDevice& device) {
    std::optional<bool> isPossible;
    WithEngine([&](CapabilityEngine& engine) { isPossible = engine.UpdateDecodeModes(device); });
    return isPossible;
}

Status QualityManager::OnAvailableModesChanged(GpuDevice& device) {
    Publish();  // the report asks for them
    return adapter_->Panel().ReportCapabilities(device);
}

void QualityManager::TryComputer(const GpuFacts& gpu, const UserChoices& choices,
                                 const std::function<void(CapabilityEngine&, ActivityList&)>& trial) {
    struct Nobody final : Listener {
        Status OnAvailableModesChanged(GpuDevice&) override { return Status::Ok; }
    } nobody;
    ActivityList streams([](GpuDevice&) {});
    const std::scoped_lock lock(lock_);
    const StandIn computer(triedFacts_, gpu);
    const StandIn user(triedChoices_, choices);
    trial(*MakeEngine({*adapter_, streams, nobody, false}), streams);
}

GpuFacts QualityManager::GetFacts(GpuDevice* device) {
    if (triedFacts_) return *triedFacts_;
    GpuFacts facts = GpuFacts::Read(*adapter_, device);
    if (!device) return facts;
    if (facts_) facts.KeepClocksOf(*facts_);
    facts_ = std::make_unique<GpuFacts>(facts);
    return facts;
}

UserChoices QualityManager::GetUserChoices() const {
    return triedChoices_ ? *triedChoices_ : adapter_->Panel().GetUserChoices();
}

std::optional<FeatureModes> QualityManager::TryOut(GpuDevice& device, const DecisionInputs& inputs,
                                                   bool overridesModel) {
    const std::scoped_lock lock(lock_);
    if (!engine_ || !engine_->SetDecisionInputs(inputs)) return {};
    const UserChoices choices = WhatIfChoices(GetUserChoices(), engine_->GetSupportedModes(), overridesModel);
    std::optional<FeatureModes> modes;
    {
        const StandIn user(triedChoices_, choices);
        TakeUserChoices(device);
        modes = engine_->GetCurrentModes();
    }
    TakeUserChoices(device);  // so that the user's own choices hold again
    return modes;
}

}  // namespace mmd
