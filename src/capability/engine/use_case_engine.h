#pragma once

#include <memory>
#include <optional>
#include <string>

#include "capability/engine/clock_requests.h"
#include "capability/engine/mode_keeping_engine.h"
#include "capability/engine/mode_selector.h"
#include "capability/engine/system_state_exporter.h"

namespace mmd {

class Settings;
enum class DecodePowerLevel : uint32_t;

/// The capability engine for older GPUs. These have a list of use cases (`CapabilityRecord`): each says which
/// features run for which streams, and which clocks that needs. The engine chooses the best one for streams,
/// displays and the user's choices, and requests its clocks and a power level for the decode engine. "Pcom"
/// in names stands for frames that kernels compose of several streams.
class UseCaseEngine final : public ModeKeepingEngine {
public:
    explicit UseCaseEngine(const Environment& environment);

    Status OpenDevice(GpuDevice& device, bool aboveSd) override;
    Status CloseDevice(GpuDevice& device) override;
    Status RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle) override;
    Status UnregisterDecodeStream(GpuDevice& device, uint32_t handle) override;
    Status AddPowerContext(uint32_t context) override;
    Status RemovePowerContext(uint32_t context) override;

    Status SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) override;
    Status SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info) override;
    Status SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams) override;
    Status ForceStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) override;
    void MarkStreamInfoDirty() override { isDirty_ = true; }
    bool SetDecisionInputs(const DecisionInputs& inputs) override;
    void SetDx11VideoQuality(bool on) override {
        isDirty_ |= on != needsPermission_;  // the modes have to change, even if the streams don't
        needsPermission_ = on;
    }
    bool IsVideoQualityAllowed() const override;

    FeatureModes GetModelSummary() const override { return summary_; }
    uint32_t GetHolisticAdaptOptions() const override { return holisticOptions_; }
    uint32_t GetFrameRateConversionCode() const override { return shown_.inputs.frameRateConversion; }
    bool IsStabilizationClass() const override;
    bool HasNewPrograms() const override;
    FeatureModes ReadUserModes(const UserChoices& choices) const override;

    Status UpdateSupportedModes(GpuDevice* device) override;
    Status UpdateAvailableModes(GpuDevice& device) override;
    Status UpdateCurrentModes(GpuDevice& device) override;
    bool UpdateDecodeModes(GpuDevice& device) override;
    void RefreshCurrentModes(GpuDevice& device) override { Decide(device, /*isShown=*/false); }
    Status ReevaluatePowerState(GpuDevice& device) override;
    void ApplyModel(GpuDevice& device) override;
    void ReloadModel() override;

    void OnPower(GpuDevice& device) override;
    Status OnPowerPolicy(GpuDevice& device) override;
    void OnHeat(GpuDevice& device, uint32_t engineClock) override;
    uint32_t GetHeatPaceEventCount() const override { return heatPaceEvents_; }
    bool IsHot() const override { return isHot_ && clocks_.Granted().engine != 0; }
    void SetUnderlayState(GpuDevice& device, uint32_t state) override;
    void SendStateReport(GpuDevice& device, std::string_view event, ReportSubject subject) override;

    Status PauseClocks(GpuDevice& device) override;
    void AdaptClocks(GpuDevice& device) override;
    Status RequestInitialClocks(GpuDevice& device) override;
    EngineClocks GetRequiredClocks() const override;

private:
    /// Which front end has described the streams.
    enum class Source : uint8_t { None, Direct3D9, Direct3D11 };
    /// What is shown, as the last blit has described it.
    struct Shown {
        DecisionInputs inputs;
        Source source = Source::None;
        bool isBypassed = false;  ///< the video is to be shown without improvements
        bool isProcessed = true;  ///< features may run, or just have run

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
    void FinishCurrent(FeatureModes& modes, const FeatureModes& wanted, const GpuFacts& gpu) const;
    void ApplyPlatformRules(FeatureModes& modes, const GpuFacts& gpu, bool hasDevice) const;
    EngineClocks FindLeastClocks(GpuDevice& device, const GpuFacts& gpu) const;
    EngineClocks AddOtherVideos(EngineClocks clocks, const GpuFacts& gpu) const;
    FeatureModes ChooseModes(GpuDevice& device);

    Status DecidePowerLevel(GpuDevice& device, bool isForced);
    DecodePowerLevel FindPowerLevel(GpuDevice& device, bool isForced) const;
    bool RequestClocks(GpuDevice& device);
    ClockRequest JpegClocks(const GpuDevice& device) const;
    HeldClocks& Held() override { return clocks_.Held(); }
    SystemState DescribeState(GpuDevice& device) const;

    AdapterCore& adapter_;
    ActivityList& streams_;
    Listener& listener_;
    const bool asksForClocks_;  ///< false in trials
    const uint32_t class_;      ///< the GPU's capability class
    ModeSelector selector_;     ///< has the use cases
    FeatureModes summary_;      ///< of the use cases at the start, before displays and clocks ruled some out
    std::optional<uint32_t> playbackLevel_;  ///< the power scheme's level when `ApplyModel` ran last
    bool isModelDue_ = false;                ///< `ApplyModel` has to run before the next decision
    ClockRequests clocks_;
    const std::unique_ptr<SystemStateExporter> exporter_;  ///< null unless settings ask for state reports

    Shown shown_;
    bool wasShown_ = false;          ///< `shown_` has been described
    bool isDirty_ = true;            ///< the next description counts as changed
    bool needsPermission_ = false;   ///< most features need the user's permission (Direct3D 11)
    bool hasInitialClocks_ = false;  ///< `RequestInitialClocks` has run
    bool onlyDecodes_ = false;       ///< for a video conference; stays true
    uint32_t openDevices_ = 0;       ///< devices with decoders
    uint32_t underlayState_ = 0;     ///< as `SetUnderlayState` got it, for reports
    uint32_t holisticOptions_ = 0;   ///< see `GetHolisticAdaptOptions`
    uint32_t heatPaceEvents_ = 0;    ///< their number, for reports
    bool isHot_ = false;             ///< features are turned off because of heat, until `ApplyModel`
    uint32_t descriptions_ = 0;      ///< the number of blits, for reports
    std::string changes_;            ///< by the last description, for reports
    EngineClocks needed_;            ///< by the current modes, in MHz
};

}  // namespace mmd
