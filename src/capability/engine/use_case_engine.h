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

/// The engine for older GPUs. It runs the use case that fits the streams, the displays and the user's choices
/// best, and asks for the power level of the decoder and for the clocks that the use case needs.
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
        isDirty_ |= on != asksForPermission_;  // modes depend on it, also for streams that stay as they are
        asksForPermission_ = on;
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
    void RefreshCurrentModes(GpuDevice& device) override { Decide(device, false); }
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
    enum class Source : uint8_t { None, Direct3D9, Direct3D11 };
    /// What the last description told.
    struct Shown {
        DecisionInputs inputs;
        Source source = Source::None;
        bool isBypassed = false;
        bool isProcessed = true;  ///< the streams may get video quality

        bool operator==(const Shown&) const = default;
    };

    const Settings& GetSettings() const;

    Shown ShownBy(const StreamDescriptor& streams) const;
    /// Keeps what is shown now, and tells whether to decide anew. `pixels` is the size of the main picture.
    bool Show(const Shown& shown, float pixels);
    Status Decide(GpuDevice& device, bool isShown);

    bool IsProcessed() const;
    FeatureModes WantedModes(const UserChoices& choices) const;
    ModeSelector::Situation SituationOf(GpuDevice& device, const GpuFacts& gpu,
                                        const UserChoices& choices) const;
    void FinishOffered(FeatureModes& modes, const FeatureModes& user, const GpuFacts& gpu,
                       bool hasDevice = true) const;
    void FinishCurrent(FeatureModes& modes, const FeatureModes& wanted, const GpuFacts& gpu) const;
    /// Without a device `CameraShake` stays as it is.
    void ApplyPlatformRules(FeatureModes& modes, const GpuFacts& gpu, bool hasDevice) const;
    EngineClocks FindPlainClocks(GpuDevice& device, const GpuFacts& gpu) const;
    EngineClocks ClocksOfAll(EngineClocks clocks, const GpuFacts& gpu) const;
    FeatureModes ChooseModes(GpuDevice& device);

    /// `isForced`: at least the clocks of normal playback, whatever is shown.
    Status DecidePowerLevel(GpuDevice& device, bool isForced);
    DecodePowerLevel FindPowerLevel(GpuDevice& device, bool isForced) const;
    /// For what is shown. True when the driver has given others than before.
    bool RequestClocks(GpuDevice& device);
    ClockRequest JpegClocks(const GpuDevice& device) const;
    HeldClocks& Held() override { return clocks_.Held(); }
    SystemState DescribeState(GpuDevice& device) const;

    AdapterCore& adapter_;
    ActivityList& streams_;
    Listener& listener_;
    const bool asksForClocks_;
    const uint32_t class_;
    ModeSelector selector_;
    FeatureModes summary_;  ///< of the use cases that there were at first, whatever displays allow later
    std::optional<uint32_t> playbackLevel_;  ///< of the power scheme by which they were judged last
    bool isModelDue_ = false;                ///< they have to be judged anew
    ClockRequests clocks_;
    const std::unique_ptr<SystemStateExporter> exporter_;  ///< null without a watching tool

    Shown shown_;
    bool wasShown_ = false;
    bool isDirty_ = true;  ///< the next description counts as changed
    bool asksForPermission_ = false;
    bool hasInitialClocks_ = false;
    bool onlyDecodes_ = false;  ///< for a conference; once told it holds
    uint32_t openDevices_ = 0;
    uint32_t underlayState_ = 0;
    uint32_t holisticOptions_ = 0;
    uint32_t heatPaceEvents_ = 0;
    bool isHot_ = false;  ///< since the use cases were judged
    uint32_t descriptions_ = 0;
    std::string changes_;  ///< by the last description, for reports
    EngineClocks needed_;  ///< by the current modes, in MHz
};

}  // namespace mmd
