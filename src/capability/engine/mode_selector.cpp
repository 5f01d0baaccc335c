#include "capability/engine/mode_selector.h"

#include <algorithm>
#include <utility>

#include "capability/engine/record_match.h"
#include "capability/engine/record_modes.h"
#include "capability/model/cap_table_file.h"
#include "capability/model/capability_class.h"
#include "capability/model/gpu_facts.h"
#include "capability/model/model_tables.h"
#include "capability/sysinfo/user_choices.h"
#include "services/settings.h"

namespace mmd {

/// Reads the use cases of the GPU's capability class, a group of GPUs. The capability model calculates them.
/// On older GPUs, or if there is no such model, they come from the table file. `kUnmodelledClass` has none.
void ModeSelector::Load(const GpuFacts& gpu, const UserChoices& choices) {
    // Members only change at the end, so that the old use cases stay if memory runs out.
    decltype(model_) model;
    decltype(fileRecords_) fileRecords;
    const bool wantsModel = settings_.IsOn(Setting::Cm_UseCM2);
    if (CapabilityClassOf(gpu.family, gpu.revision, gpu.deviceId) != kUnmodelledClass) {
        if (UsesCapabilityModel(gpu.family, gpu.revision, gpu.deviceId, wantsModel)) {
            model = UseCaseModel::Load(settings_, gpu.capabilityClass);
        }
        if (!model) fileRecords = ReadCapTable(gpu.capabilityClass, gpu.subvendorId);
    }
    class_ = gpu.capabilityClass;
    model_ = std::move(model);
    fileRecords_ = std::move(fileRecords);
    SelectUseCases(gpu, choices, /*hasDevice=*/false);
}

void ModeSelector::Apply(const GpuFacts& gpu, const UserChoices& choices) {
    if (model_) model_->Evaluate(gpu, choices.batteryMode == UserChoices::BatteryMode::All);
    SelectUseCases(gpu, choices, /*hasDevice=*/true);
}

void ModeSelector::StepDown(const GpuFacts& gpu, const UserChoices& choices) {
    if (!model_) return;
    model_->StepDown(gpu);
    SelectUseCases(gpu, choices, /*hasDevice=*/true);
}

/// Stores the use cases that the GPU can run; all of them if the user wants features whatever the GPU can do.
/// `hasDevice`: `gpu` has clocks, which only a device can ask the driver for, so they are tested, too.
void ModeSelector::SelectUseCases(const GpuFacts& gpu, const UserChoices& choices, bool hasDevice) {
    Tables tables = ListRecords();
    if (!choices.overridesModel) Prune(tables, gpu, hasDevice);
    tables_ = std::move(tables);
}

/// Lists all use cases in the tables `kBase` and `kOverlay`. Those of the model are all in the second one.
ModeSelector::Tables ModeSelector::ListRecords() const {
    Tables tables;
    if (model_) {
        const auto records = model_->Records();
        tables[kOverlay].assign(records.begin(), records.end());
        for (CapabilityRecord& record : tables[kOverlay]) record.mode.classId = class_;
        return tables;
    }
    for (const CapabilityRecord& record : fileRecords_)
        tables[record.mode.tableKind == 0 ? kBase : kOverlay].push_back(record);
    return tables;
}

/// Whether a table has enough preferred use cases: two, or one that isn't a `kLesserCandidate`.
bool ModeSelector::HasCandidates(const Tables& tables) {
    return std::ranges::any_of(tables, [](const Records& table) {
        const auto isEnough = [](const CapabilityRecord& record) {
            return IsCandidate(record) && record.mode.usable != kLesserCandidate;
        };
        return std::ranges::any_of(table, isEnough) || std::ranges::count_if(table, IsCandidate) > 1;
    });
}

/// Removes the use cases that the GPU can't run. If that leaves too few candidates of the table file, begins
/// again with a weaker test: then the GPU may have other memory than the use case asks for, if its bandwidth
/// is high enough. Use cases of the model don't need that, as they are calculated for the GPU's clocks.
void ModeSelector::Prune(Tables& tables, const GpuFacts& gpu, bool hasDevice) const {
    for (Records& table : tables) {
        const RecordMatch match(table, gpu);
        std::erase_if(table, [&](const CapabilityRecord& record) {
            return !match.IsForHardware(record) || !match.HasMemoryWidth(record) ||
                   (hasDevice && !match.HasClocks(record));
        });
    }
    if (model_ || HasCandidates(tables)) return;
    tables = ListRecords();
    for (Records& table : tables) {
        const RecordMatch match(table, gpu);
        std::erase_if(table, [&](const CapabilityRecord& record) {
            return !match.IsForHardware(record) || (hasDevice && !match.HasBandwidth(record));
        });
    }
}

}  // namespace mmd
