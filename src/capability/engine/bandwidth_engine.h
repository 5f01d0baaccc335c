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
class BandwidthEngine final : public ModeKeepingEngine {
public:
    explicit BandwidthEngine(const Environment& environment);

    Status RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle) override;
    Status UnregisterDecodeStream(GpuDevice& device, uint32_t handle) override;

    Status SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) override;
    Status SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info) override;
    Status SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams) override;
    Status ForceStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) override {
        return SetStreamInfoDX9(device, streams);
    }
    bool SetDecisionInputs(const DecisionInputs& inputs) override;
    void SetDx11VideoQuality(bool on) override { asksForPermission_ = on; }
    bool IsVideoQualityAllowed() const override;

    FeatureModes GetModelSummary() const override { return supported_; }
    FeatureModes ReadUserModes(const UserChoices& choices) const override;

    Status UpdateSupportedModes(GpuDevice* device) override;
    Status UpdateAvailableModes(GpuDevice& device) override;
    Status UpdateCurrentModes(GpuDevice& device) override;
    bool UpdateDecodeModes(GpuDevice&) override { return current_.activeMask != 0; }

    void OnPower(GpuDevice& device) override;
    Status OnPowerPolicy(GpuDevice& device) override;
    void OnProtection(GpuDevice& device) override;
    void OnHeat(GpuDevice& device, uint32_t /*engineClock*/) override {
        SendStateReport(device, "the GPU became slower", ReportSubject::Anything);
    }
    void SetUnderlayState(GpuDevice& device, uint32_t state) override;
    void SendStateReport(GpuDevice& device, std::string_view event, ReportSubject subject) override;

    void AdaptClocks(GpuDevice& device) override { RequestClocks(device); }
    Status RequestInitialClocks(GpuDevice& device) override;
    EngineClocks GetRequiredClocks() const override;
    void RefreshClockLimits(GpuDevice& device) override { RefreshSystemInfo(device); }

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
    void RefreshSystemInfo(GpuDevice& device);
    void FillCommon(GpuDevice& device, Shown& shown) const;
    /// Decides anew if something differs from what was shown before.
    Status Show(GpuDevice& device, const Shown& shown, const char* operation);

    bool HasLimitedLevels() const;
    int FindLevelCap() const;
    BestLevel FindCurrentLevel(GpuDevice& device, bool wantsStabilization, BandwidthTotals& totals);
    float AreaBeside() const;
    bool HasOnlyGraphicsBeside() const;
    float AreaElsewhere(float beside) const;
    void FillSeveral(float beside, float elsewhere, BandwidthTotals& totals);
    uint32_t SourceRateOf(GpuDevice& device) const;
    void FillSource(GpuDevice& device);
    void ApplyUserModes(const UserChoices& choices, const FeatureModes& user);
    void KeepNeeds(const BandwidthTotals& totals);
    void RequestClocks(GpuDevice& device);
    EngineKind JpegEngine() const { return UsesNewerEngines() ? EngineKind::NewJpeg : EngineKind::Jpeg; }
    ClockRequest JpegClocks(const GpuDevice& device) const;
    /// The clocks with those that films take on some GPUs, whatever is shown of them.
    ClockRequest WithFilms(ClockRequest clocks) const;
    HeldClocks& Held() override { return clocks_; }

    AdapterCore& adapter_;
    ActivityList& streams_;
    Listener& listener_;
    const ModelledGpu gpu_;
    BandwidthModel model_;
    BandwidthInputs inputs_;
    const std::unique_ptr<SystemStateExporter> exporter_;  ///< null without a watching tool

    std::optional<int> availableLevel_;
    std::optional<int> pcomAvailableLevel_;

    Shown shown_;
    bool isDecided_ = true;  ///< what runs for it
    Source source_ = Source::None;
    bool asksForPermission_ = false;
    uint32_t underlayState_ = 0;
    uint32_t descriptions_ = 0;
    HeldClocks clocks_;
    ClockRequest needed_;  ///< by what is shown
};

}  // namespace mmd
