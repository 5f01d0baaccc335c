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
#include "mmd/video_command_records.h"
#include "module/adapter_info.h"
#include "power/decode_power_queue.h"

namespace mmd {

class GpuDevice;
class RealTimeMonitorClient;
class Settings;

/// The state of a capability engine, for a report: what is shown, and what the engine has decided.
struct SystemState {
    DecisionInputs shown{};
    std::vector<ActivityList::Stream> streams{};
    uint32_t source = 0;          ///< the front end of the last blit: 1 Direct3D 9, 2 Direct3D 11
    uint32_t modelVersion = 0;    ///< use cases come from: 2 the model, 1 the table file; 0: there are none
    uint32_t blits = 0;           ///< their number so far
    uint32_t heatPaceEvents = 0;  ///< `CapabilityEngine::GetHeatPaceEventCount`
    uint32_t underlayState = 0;   ///< see `CapabilityEngine::SetUnderlayState`
    EngineClocks requested{};     ///< in MHz
    std::optional<SustainableClocks> sustained{};  ///< as the engine decides by; empty: as the driver reports
    bool isProtected = false;                      ///< a protected video is playing

    // Modes with "pcom" are for frames that kernels compose, those with "other" for all other frames.
    FeatureModes supported{};
    FeatureModes pcomSupported{};
    FeatureModes otherSupported{};
    FeatureModes available{};
    FeatureModes pcomAvailable{};
    FeatureModes otherAvailable{};
    FeatureModes current{};
    FeatureModes wanted{};   ///< by the user
    FeatureModes useCase{};  ///< of the chosen use case, with features that were turned off afterwards
};

/// Sends the state of a capability engine to a developers' tool whenever it changes.
class SystemStateExporter {
public:
    /// Null unless the settings switch reports on.
    static std::unique_ptr<SystemStateExporter> Create(const Settings& settings);
    ~SystemStateExporter();

    bool Wants(ReportSubject subject) const { return subject == ReportSubject::Streams || wantsAll_; }
    /// Sends a report unless it is the same as the last. `event` says what has happened.
    void Send(GpuDevice& device, const SystemState& state, std::string_view event);

private:
    SystemStateExporter(std::unique_ptr<RealTimeMonitorClient> link, bool wantsAll);

    const std::unique_ptr<RealTimeMonitorClient> link_;
    const bool wantsAll_;  ///< also reports that aren't about streams
    std::string last_;     ///< the last report, without its event
};

/// Describes in words what differs between two descriptions of the shown streams.
std::string ListChanges(const DecisionInputs& before, const DecisionInputs& now);

/// Appends the inputs of a decision to "sys.csv" in the temporary folder, for developers. False on failure.
bool WriteSystemCsv(uint32_t family, uint32_t revision, uint32_t pciRevision, const BandwidthInputs& inputs);

}  // namespace mmd
