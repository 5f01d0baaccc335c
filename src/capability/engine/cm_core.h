#pragma once

#include <memory>
#include <optional>
#include <string>

#include "capability/engine/cm_clocks.h"
#include "capability/engine/mode_keeping_engine.h"
#include "capability/engine/mode_selector.h"
#include "capability/engine/system_state_exporter.h"

namespace mmd {

class Settings;
enum class DecodePowerLevel : uint32_t;

/// The engine for older GPUs. It runs the use case that fits the streams, the displays and the user's choices
/// best, and asks for the power level of the decoder and for the clocks that the use case needs.
class CmCore final : public ModeKeepingEngine {
public:
    explicit CmCore(const Environment& environment);

    Status OpenDevice(MmdDeviceBase& device, bool aboveSd) override;
    Status CloseDevice(MmdDeviceBase& device) override;
    Status RegisterDecodeStream(MmdDeviceBase& device, const DecodeStreamInfo& info,
                                uint32_t handle) override;
    Status UnregisterDecodeStream(MmdDeviceBase& device, uint32_t handle) override;
    Status AddPowerContext(uint32_t context) override;
    Status RemovePowerContext(uint32_t context) override;

    Status SetStreamInfoDX9(MmdDeviceBase& device, const StreamDescriptor& streams) override;
    Status SetStreamInfoPCOM(MmdDeviceBase& device, const PcomStreamInfo& info) override;
    Status SetStreamInfoDX11(MmdDeviceBase& device, const Dx11StreamDescriptor& streams) override;
    Status ForceStreamInfoDX9(MmdDeviceBase& device, const StreamDescriptor& streams) override;
    void MarkStreamInfoDirty() override { isDirty_ = true; }
    bool SetDecisionInputs(const DecisionInputs& inputs) override;
    void SetDx11VideoQuality(bool on) override {
        isDirty_ |= on != asksForPermission_;  // modes depend on it, also for streams that stay as they are
        asksForPermission_ = on;
    }
    bool IsVideoQualityAllowed(MmdDeviceBase& device) const override;

    void SelectStreamModes(uint32_t stream) override;
    uint32_t GetMainStreamIndex() const override { return shown_.mainStream; }
    /// The next description decides about them. Until then, films that are shown keep theirs.
    void ClearStreamModes() override { isDirty_ = true; }

    CmModeState GetModelSummary() const override { return summary_; }
    uint32_t GetHolisticAdaptOptions() const override { return holisticOptions_; }
    uint32_t GetFrameRateConversionCode() const override { return shown_.inputs.frameRateConversion; }
    bool IsStabilizationClass() const override;
    bool IsExtendedCapabilityClass() const override;
    CmModeState ReadUserModes(const UserChoices& choices) const override;

    Status UpdateSupportedModes(MmdDeviceBase* device) override;
    Status UpdateAvailableModes(MmdDeviceBase& device) override;
    Status UpdateCurrentModes(MmdDeviceBase& device) override;
    bool UpdateDecodeModes(MmdDeviceBase& device) override;
    void RefreshCurrentModes(MmdDeviceBase& device, bool clearStreams) override;
    Status ReevaluatePowerState(MmdDeviceBase& device) override;
    void SetOverrideMode(MmdDeviceBase& device, OverrideMode mode) override;
    void ApplyModel(MmdDeviceBase& device) override;
    void ReloadModel() override;

    void NotifyPowerEvent(MmdDeviceBase& device) override;
    Status NotifyPowerPolicyEvent(MmdDeviceBase& device) override;
    void NotifyHeatPaceEvent(MmdDeviceBase& device, uint32_t engineClock) override;
    uint32_t GetHeatPaceEventCount() const override { return heatPaceEvents_; }
    void SetUnderlayState(MmdDeviceBase& device, uint32_t state) override;
    void SendStateReport(MmdDeviceBase& device, std::string_view event, ReportSubject subject) override;

    Status RequestInitialClocks(MmdDeviceBase& device) override;
    EngineClocks GetRequiredClocks() const override;

private:
    enum class Source : uint8_t { None, Direct3D9, Direct3D11 };
    /// What the last description told.
    struct Shown {
        DecisionInputs inputs;
        Source source = Source::None;
        bool isBypassed = false;
        bool isProcessed = true;  ///< the streams may get video quality
        uint32_t mainStream = 0;
        uint32_t streamCount = 1;
        uint32_t fields = 0;  ///< a bit for each stream of Direct3D 11 that has them

        bool operator==(const Shown&) const = default;
    };

    const Settings& GetSettings() const;

    /// Keeps what is shown now, and tells whether to decide anew. `pixels` is the size of the main picture.
    bool Show(MmdDeviceBase& device, const Shown& shown, float pixels);
    Status Decide(MmdDeviceBase& device);

    bool IsProcessed() const;
    CmModeState WantedModes(const UserChoices& choices) const;
    ModeSelector::Situation SituationOf(MmdDeviceBase& device, const GpuFacts& gpu,
                                        const UserChoices& choices) const;
    void FinishOffered(CmModeState& modes, const CmModeState& user, const GpuFacts& gpu,
                       bool hasDevice = true) const;
    void FinishCurrent(CmModeState& modes, const CmModeState& wanted, const GpuFacts& gpu) const;
    /// Without a device the steady camera stays open.
    void ApplyPlatformRules(CmModeState& modes, const GpuFacts& gpu, bool hasDevice) const;
    CmModeState ChooseModes(MmdDeviceBase& device);

    /// `isForced`: at least the clocks of normal playback, whatever is shown.
    Status DecidePowerLevel(MmdDeviceBase& device, bool isForced);
    DecodePowerLevel FindPowerLevel(MmdDeviceBase& device, bool isForced) const;
    Status RequestClocks(MmdDeviceBase& device, EngineClocks clocks);
    SystemState DescribeState(MmdDeviceBase& device) const;

    AdapterCore& adapter_;
    ActivityList& streams_;
    Listener& listener_;
    const bool asksForClocks_;
    const uint32_t class_;
    ModeSelector selector_;
    CmModeState summary_;  ///< of the use cases that there were at first, whatever displays allow later
    std::optional<uint32_t> playbackLevel_;  ///< of the power scheme by which they were judged last
    CmClocks clocks_;
    const std::unique_ptr<SystemStateExporter> exporter_;  ///< null without a watching tool

    Shown shown_;
    bool wasShown_ = false;
    bool isDirty_ = false;  ///< the next description counts as changed
    bool asksForPermission_ = false;
    bool hasInitialClocks_ = false;
    bool onlyDecodes_ = false;  ///< for a conference; once told it holds
    uint32_t openDevices_ = 0;
    uint32_t underlayState_ = 0;
    uint32_t holisticOptions_ = 0;
    uint32_t heatPaceEvents_ = 0;
    uint32_t descriptions_ = 0;
    std::string changes_;  ///< by the last description, for reports
    EngineClocks needed_;  ///< by the current modes, in MHz
};

}  // namespace mmd
