#pragma once

#include <memory>
#include <optional>
#include <string>

#include "capability/engine/capability_engine.h"
#include "capability/engine/clock_requests.h"
#include "capability/engine/mode_selector.h"
#include "capability/engine/system_state_exporter.h"

namespace mmd {

class Settings;
enum class DecodePowerLevel : uint32_t;

/// The capability engine for older GPUs. These have a list of use cases (`CapabilityRecord`): each says which
/// features run for which streams, and which clocks that needs. For new streams, the engine
///   1. requests a power level for the decode engine (`DecidePowerLevel`),
///   2. chooses the best use case for streams, displays and the user's choices (`ModeSelector`),
///   3. turns features of that use case off that may not run (`FinishCurrent`), and
///   4. requests the clocks that it needs (`ClockRequests`).
/// "Pcom" in names stands for frames that kernels compose of several streams.
class UseCaseEngine final : public CapabilityEngine {
public:
    explicit UseCaseEngine(const Environment& environment);

    Status OpenDevice(GpuDevice& device, bool aboveSd) override;
    Status CloseDevice(GpuDevice& device) override;
    Status RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle) override;
    Status UnregisterDecodeStream(GpuDevice& device, uint32_t handle) override;
    void AddPowerContext(uint32_t context) override { clocks_.AddContext(context); }
    Status RemovePowerContext(uint32_t context) override {
        return clocks_.RemoveContext(context) ? Status::Ok : Status::Failed;
    }

    Status SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) override;
    Status SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info) override;
    Status SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams) override;
    Status ForceStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) override {
        isDirty_ = true;
        return SetStreamInfoDX9(device, streams);
    }
    void MarkStreamsChanged() override { isDirty_ = true; }
    bool SetDecisionInputs(const DecisionInputs& inputs) override;
    void SetNeedsPermission(bool on) override {
        isDirty_ |= on != needsPermission_;  // the modes have to change, even if the streams don't
        needsPermission_ = on;
    }
    bool IsVideoQualityAllowed() const override;

    FeatureModes GetModelSummary() const override { return summary_; }
    uint32_t GetHolisticAdaptOptions() const override { return holisticOptions_; }
    uint32_t GetFrameRateConversionCode() const override { return shown_.inputs.frameRateConversion; }
    bool CanStabilizeOnBattery() const override;
    bool HasNewPrograms() const override;
    FeatureModes ReadUserModes(const UserChoices& choices) const override;

    Status UpdateSupportedModes(GpuDevice* device) override;
    Status UpdateAvailableModes(GpuDevice& device) override;
    Status UpdateCurrentModes(GpuDevice& device) override;
    bool UpdateDecodeModes(GpuDevice& device) override;
    void RefreshCurrentModes(GpuDevice& device) override { Decide(device, /*isShown=*/false); }
    Status ReevaluatePowerState(GpuDevice& device) override {
        return DecidePowerLevel(device, /*isForced=*/false);
    }
    void FindUseCases(GpuDevice& device) override;
    void ReloadUseCases() override;

    void OnPower(GpuDevice& device) override;
    Status OnPowerPolicy(GpuDevice& device) override;
    void OnHeat(GpuDevice& device, uint32_t engineClock) override;
    uint32_t GetHeatPaceEventCount() const override { return heatPaceEvents_; }
    bool IsHot() const override { return isHot_ && clocks_.Granted().engine != 0; }
    void SendStateReport(GpuDevice& device, std::string_view event, ReportSubject subject) override;

    Status PauseClocks(GpuDevice& device) override;
    void AdaptClocks(GpuDevice& device) override;
    Status RequestInitialClocks(GpuDevice& device) override;
    EngineClocks GetRequiredClocks() const override;

private:
    /// What is shown, as the last blit has described it.
    struct Shown {
        DecisionInputs inputs;
        Source source = Source::None;
        bool isBypassed = false;  ///< the video is to be shown without improvements
        bool isProcessed = true;  ///< features may run; also true while a Direct3D 9 video stays bypassed

        bool operator==(const Shown&) const = default;
    };

    const Settings& GetSettings() const;

    Shown ShownBy(const StreamDescriptor& streams) const;
    bool UpdateShown(const Shown& shown, float pixels);
    Status Decide(GpuDevice& device, bool isShown);

    bool IsProcessed() const;
    FeatureModes WantedModes(const UserChoices& choices) const;
    ModeSelector::Situation SituationOf(GpuDevice& device, const GpuFacts& gpu,
                                        const UserChoices& choices) const;
    void FinishOffered(FeatureModes& modes, const FeatureModes& user, const GpuFacts& gpu,
                       bool hasDevice = true) const;
    void FinishCurrent(FeatureModes& modes, const FeatureModes& wanted, const GpuFacts& gpu);
    void ApplyPlatformRules(FeatureModes& modes, const GpuFacts& gpu, bool hasDevice) const;
    EngineClocks FindLeastClocks(GpuDevice& device, const GpuFacts& gpu) const;
    EngineClocks AddOtherVideos(EngineClocks clocks, const GpuFacts& gpu) const;
    EngineClocks FindClocks(GpuDevice& device, const GpuFacts& gpu, const EngineClocks& own) const;
    FeatureModes ChooseModes(GpuDevice& device);

    Status DecidePowerLevel(GpuDevice& device, bool isForced);
    DecodePowerLevel FindPowerLevel(GpuDevice& device, bool isForced) const;
    bool RequestClocks(GpuDevice& device);
    ClockRequest JpegClocks(const GpuDevice& device) const;
    HeldClocks& Held() override { return clocks_.Held(); }
    SystemState DescribeState(GpuDevice& device) const;

    const bool asksForClocks_;  ///< false in trials
    const uint32_t class_;      ///< the GPU's capability class: GPUs that share use cases
    ModeSelector selector_;     ///< has the use cases
    FeatureModes summary_;      ///< of the use cases at the start, before displays and clocks ruled some out
    std::optional<uint32_t> playbackLevel_;  ///< the power scheme's level when `FindUseCases` ran last
    bool isModelDue_ = false;                ///< `FindUseCases` has to run before the next decision
    ClockRequests clocks_;
    const std::unique_ptr<SystemStateExporter> exporter_;  ///< null unless settings ask for state reports

    Shown shown_;
    bool isShownKnown_ = false;       ///< a blit or a trial has filled `shown_`
    bool isDirty_ = true;             ///< the next description counts as changed
    bool hasInitialClocks_ = false;   ///< `RequestInitialClocks` has run
    bool isVideoConference_ = false;  ///< the application was found to be one
    uint32_t openDevices_ = 0;        ///< devices with decoders
    uint32_t holisticOptions_ = 0;    ///< see `GetHolisticAdaptOptions`
    uint32_t heatPaceEvents_ = 0;     ///< how often `OnHeat` turned features down, for reports
    bool isHot_ = false;              ///< features are turned off because of heat, until `FindUseCases`
    std::string changes_;             ///< what the last description changed, for reports
    EngineClocks needed_;             ///< the clocks that the current modes need, in MHz
};

}  // namespace mmd
