#include "capability/engine/mode_selector.h"

#include <algorithm>
#include <utility>

#include "capability/engine/record_match.h"
#include "capability/model/cap_table_file.h"
#include "capability/model/capability_class.h"
#include "capability/model/gpu_facts.h"
#include "capability/sysinfo/user_choices.h"
#include "services/settings.h"

namespace mmd {
namespace {

/// Candidates with clocks of their own. The others only help these.
bool IsChosenAlone(const CapabilityRecord& record) {
    return record.mode.usable == 1 || record.mode.usable == 3;
}
bool IsCandidateRecord(const CapabilityRecord& record) {
    return record.mode.usable >= 1 && record.mode.usable <= 3;
}

}  // namespace

void ModeSelector::Load(const GpuFacts& gpu, const UserChoices& choices) {
    // Without memory the old ones stay.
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
    Judge(gpu, choices, false);
}

void ModeSelector::Apply(const GpuFacts& gpu, const UserChoices& choices) {
    if (model_) model_->Evaluate(gpu, choices.batteryMode == UserChoices::BatteryMode::All);
    Judge(gpu, choices, true);
}

void ModeSelector::StepDown(const GpuFacts& gpu, const UserChoices& choices) {
    if (!model_) return;
    model_->StepDown(gpu);
    Judge(gpu, choices, true);
}

void ModeSelector::Judge(const GpuFacts& gpu, const UserChoices& choices, bool hasDevice) {
    Tables tables = ListRecords();
    if (!choices.overridesModel) Prune(tables, gpu, hasDevice);
    tables_ = std::move(tables);
}

ModeSelector::Tables ModeSelector::ListRecords() const {
    Tables tables;
    if (model_) {
        const auto records = model_->Records();
        tables[1].assign(records.begin(), records.end());
        for (CapabilityRecord& record : tables[1]) record.mode.classId = class_;
        return tables;
    }
    for (const CapabilityRecord& record : fileRecords_) tables[record.mode.tableKind != 0].push_back(record);
    return tables;
}

bool ModeSelector::HasCandidates(const Tables& tables) {
    return std::ranges::any_of(tables, [](const Records& table) {
        return std::ranges::any_of(table, IsChosenAlone) ||
               std::ranges::count_if(table, IsCandidateRecord) > 1;
    });
}

/// The model has judged clocks and displays by itself. The table file may have nothing that fits the clocks:
/// what has the bandwidth will do then.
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
