/*
 * Declares an engine that learns from Direct3D 9, Direct3D 11 and composed frames which streams
 * are shown, and decides by them which video features run and which clocks they need. What the
 * reports say is gathered in a snapshot, `Shown`, which is kept and compared with the next one, so
 * that equal blits need no new decision. The bandwidth model supplies the level of features, and
 * its totals serve the request for clocks.
 */
#pragma once

#include <memory>
#include <optional>

#include "capability/engine/mode_keeping_engine.h"
#include "capability/engine/system_state_exporter.h"
#include "power/bandwidth_model.h"

namespace mmd {

class Settings;

/// The engine for newer GPUs. It takes the level of features that the bandwidth model finds, cuts it by the
/// user's choices and the settings, and asks for the clocks that the level needs.
class RIRCore final : public ModeKeepingEngine {
public:
    // Has to bind `adapter_`, `streams_` and `listener_`, which are references, so what they refer
    // to must outlive the engine.
    explicit RIRCore(const Environment& environment);

    Status RegisterDecodeStream(MmdDeviceBase& device, const DecodeStreamInfo& info,
                                uint32_t handle) override;
    Status UnregisterDecodeStream(MmdDeviceBase& device, uint32_t handle) override;

    Status SetStreamInfoDX9(MmdDeviceBase& device, const StreamDescriptor& streams) override;
    Status SetStreamInfoPCOM(MmdDeviceBase& device, const PcomStreamInfo& info) override;
    Status SetStreamInfoDX11(MmdDeviceBase& device, const Dx11StreamDescriptor& streams) override;
    // A forced description takes the same path as an ordinary one.
    Status ForceStreamInfoDX9(MmdDeviceBase& device, const StreamDescriptor& streams) override {
        return SetStreamInfoDX9(device, streams);
    }
    bool SetDecisionInputs(const DecisionInputs& inputs) override;
    // Only stores the flag. Nothing is decided here, so the running features stay as they are
    // until a later call reads it.
    void SetDx11VideoQuality(bool on) override { asksForPermission_ = on; }
    bool IsVideoQualityAllowed(MmdDeviceBase& device) const override;

    void SelectStreamModes(uint32_t stream) override;
    uint32_t GetMainStreamIndex() const override { return mainStream_; }

    CmModeState GetModelSummary() const override { return supported_; }
    CmModeState ReadUserModes(const UserChoices& choices) const override;

    Status UpdateSupportedModes(MmdDeviceBase* device) override;
    Status UpdateAvailableModes(MmdDeviceBase& device) override;
    Status UpdateCurrentModes(MmdDeviceBase& device) override;
    // Updates nothing and ignores the device: the result only tells whether the current state has
    // a bit set in its mask.
    bool UpdateDecodeModes(MmdDeviceBase&) override { return current_.activeMask != 0; }
    void SetOverrideMode(MmdDeviceBase& device, OverrideMode mode) override;

    void NotifyPowerEvent(MmdDeviceBase& device) override;
    Status NotifyPowerPolicyEvent(MmdDeviceBase& device) override;
    void NotifyProtectionEvent(MmdDeviceBase& device) override;
    void SetUnderlayState(MmdDeviceBase& device, uint32_t state) override;
    void SendStateReport(MmdDeviceBase& device, std::string_view event, ReportSubject subject) override;

    Status RequestInitialClocks(MmdDeviceBase& device) override;
    EngineClocks GetRequiredClocks() const override;
    void RefreshClockLimits(MmdDeviceBase& device) override { RefreshSystemInfo(device); }

private:
    enum class Source : uint8_t { None, Direct3D9, Direct3D11 };
    /// What blits and the host told of the streams.
    struct Shown {
        DecisionInputs inputs;
        bool isBypassed = false;
        bool asksForPermission = false;
        bool isProtected = false;
        bool restrictsLevels = false;
        bool takesLevel2 = false;

        // Compares all members, with the whole of `DecisionInputs`, so a new cadence rate alone
        // makes two snapshots differ. A member added here takes part by itself. One that changes
        // with every frame would cause a new decision for each blit.
        bool operator==(const Shown&) const = default;
    };

    /// The GPU whose tables count. The settings may ask for those of any GPU.
    struct ModelledGpu {
        explicit ModelledGpu(const AdapterCore& adapter);

        uint32_t family;
        uint32_t revision;
    };

    const Settings& GetSettings() const;
    bool UsesNewerEngines() const;
    void RefreshSystemInfo(MmdDeviceBase& device);
    // Writes to `shown` alone, as it is const, so `shown_` still holds the earlier state for the
    // comparison.
    void FillCommon(MmdDeviceBase& device, Shown& shown) const;
    /// Decides anew if something differs from what was shown before.
    Status Show(MmdDeviceBase& device, const Shown& shown, const char* operation);
    void KeepStreamModes(const Dx11StreamDescriptor& streams);

    bool HasLimitedLevels() const;
    int FindLevelCap(MmdDeviceBase& device) const;
    BestLevel FindCurrentLevel(MmdDeviceBase& device, bool wantsStabilization, BandwidthTotals& totals);
    BestLevel FindLevelOfSeveral(BandwidthTotals& totals);
    void FillSource(MmdDeviceBase& device);
    void ApplyUserModes(const UserChoices& choices, const CmModeState& user);
    void RequestSystemClocks(MmdDeviceBase& device, const BandwidthTotals& totals);

    AdapterCore& adapter_;
    ActivityList& streams_;
    Listener& listener_;
    // Chosen once, in the constructor. If the setting for another GPU's tables changes later, this
    // engine keeps the ones it has.
    const ModelledGpu gpu_;
    BandwidthModel model_;
    BandwidthInputs inputs_;
    const std::unique_ptr<SystemStateExporter> exporter_;  ///< null without a watching tool

    // Empty means that there is no level, which isn't the same as level 0.
    std::optional<int> availableLevel_;
    std::optional<int> pcomAvailableLevel_;
    uint32_t mainStream_ = 0;
    uint32_t streamCount_ = 1;

    // A default snapshot that counts as decided: before the first report there is nothing to
    // choose features for.
    Shown shown_;
    bool isDecided_ = true;  ///< what runs for it
    Source source_ = Source::None;
    bool asksForPermission_ = false;
    bool requestsClocks_ = true;
    uint32_t underlayState_ = 0;
    uint32_t descriptions_ = 0;
    uint32_t gpuClockMHz_ = 0;  ///< last asked for
    uint32_t memoryClockMHz_ = 0;
};

}  // namespace mmd
