#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "capability/engine/activity_list.h"
#include "capability/engine/capability_engine.h"
#include "capability/engine/feature_modes.h"
#include "capability/engine/stream_descriptions.h"
#include "module/adapter_info.h"
#include "power/decode_power_queue.h"

namespace mmd {

class GpuDevice;
class RealTimeMonitorClient;
class Settings;

/// What an engine knows of the streams, and what it decided.
struct SystemState {
    DecisionInputs shown{};
    std::vector<ActivityList::Stream> streams{};
    uint32_t source = 0;        ///< of the last description: 1 Direct3D 9, 2 Direct3D 11
    uint32_t modelVersion = 0;  ///< 2: the use cases come from the model, 1: from the table file
    uint32_t descriptions = 0;  ///< until now
    uint32_t heatPaceEvents = 0;
    uint32_t underlayState = 0;
    EngineClocks requested{};  ///< in MHz
    /// What the engine takes the GPU for; empty: what the driver tells.
    std::optional<SustainableClocks> sustained{};
    bool isProtected = false;

    FeatureModes supported{};
    FeatureModes pcomSupported{};
    FeatureModes otherSupported{};  ///< on paths that compose nothing
    FeatureModes available{};
    FeatureModes pcomAvailable{};
    FeatureModes otherAvailable{};
    FeatureModes current{};
    FeatureModes wanted{};   ///< by the user
    FeatureModes useCase{};  ///< that runs, before anything was cut
};

/// Tells a tool that watches an engine what it knows, whenever that changes.
class SystemStateExporter {
public:
    /// Null unless the settings ask for reports.
    static std::unique_ptr<SystemStateExporter> Create(const Settings& settings);
    ~SystemStateExporter();

    bool Wants(ReportSubject subject) const { return subject == ReportSubject::Streams || wantsAll_; }
    /// `event` says what has happened.
    void Send(GpuDevice& device, const SystemState& state, std::string_view event);

private:
    SystemStateExporter(std::unique_ptr<RealTimeMonitorClient> link, bool wantsAll);

    const std::unique_ptr<RealTimeMonitorClient> link_;
    const bool wantsAll_;
    std::string last_;  ///< without its event
};

/// Names what a new description changes.
std::string ListChanges(const DecisionInputs& before, const DecisionInputs& now);

}  // namespace mmd
