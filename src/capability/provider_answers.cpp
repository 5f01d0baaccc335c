#include "capability/provider_answers.h"

#include <atomic>

#include "capability/engine/feature_modes.h"
#include "module/process_state.h"

namespace mmd {

bool ProviderAnswers::IsWanted() { return ProcessState::Get()->capabilityProvider.IsActive(); }

/// The modes in which the provider, an external program, wants a feature to run. One that has a table instead
/// of a callback only answers for running modes, and only while these are the ones that the engine chose.
uint32_t ProviderAnswers::Ask(uint32_t providerId, uint32_t value, bool offered, bool isOverridden) const {
    if (!IsWanted()) return value;
    uint32_t answer = MapFeatureValueToProvider(providerId, value);
    const CapabilityProvider::Use registration = ProcessState::Get()->capabilityProvider.Get();
    // Other blits and the provider's own threads may write into the table at any time.
    const auto read = [](const uint32_t& field) {
        return std::atomic_ref(const_cast<uint32_t&>(field)).load();
    };
    if (registration->type == ProviderType::Callback && registration->callback) {
        answer = registration->callback(registration->context, providerId, answer, isOverridden, offered);
    } else if (registration->type == ProviderType::Table && !offered && !isOverridden && providerId >= 1 &&
               providerId <= table_.size() && read(table_[providerId - 1].featureId) != 0) {
        answer = read(table_[providerId - 1].value);
    }
    return MapFeatureValueFromProvider(providerId, answer);
}

/// Fills the table with the running modes and notifies the provider.
void ProviderAnswers::WriteRunningModes(const FeatureModes& running, uint32_t device, uint32_t processor) {
    const CapabilityProvider::Use registration = ProcessState::Get()->capabilityProvider.Get();
    if (registration->type != ProviderType::Table || !registration->tableCallback) return;
    for (uint32_t id = 1; id <= table_.size(); ++id) {
        const std::optional<VqFeature> feature = FeatureOfProviderId(id);
        if (!feature && id != kUsableId) continue;
        const uint32_t value = feature ? running[*feature] : running.suitability;
        std::atomic_ref(table_[id - 1].featureId).store(id);
        std::atomic_ref(table_[id - 1].value).store(MapFeatureValueToProvider(id, value));
    }
    FeatureTableNotice notice{processor, device, table_.data(), kProviderFeatureCount};
    registration->tableCallback(registration->context, &notice);
}

}  // namespace mmd
