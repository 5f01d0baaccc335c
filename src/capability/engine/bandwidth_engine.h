#pragma once

#include <memory>
#include <optional>

#include "capability/engine/capability_engine.h"
#include "capability/engine/system_state_exporter.h"
#include "power/bandwidth_model.h"

namespace mmd {

class Settings;

/// The capability engine for newer GPUs. Decides in three steps, whenever blits describe other videos:
///   1. The `BandwidthModel` calculates the highest feature level that fits into memory bandwidth and GPU
///      clocks. A feature level, 0 to 7, is a fixed set of features.
///   2. The engine turns the features of that level off that the user or the settings don't want.
///   3. It requests the clocks that the level needs from the driver.
/// "Pcom" in names stands for frames that kernels compose of several streams.
class BandwidthEngine final : public CapabilityEngine {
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
    void SetNeedsPermission(bool on) override { needsPermission_ = on; }
    bool IsVideoQualityAllowed() const override;

    FeatureModes GetModelSummary() const override { return supported_; }
    FeatureModes ReadUserModes(const UserChoices& choices) const override;

    Status UpdateSupportedModes(GpuDevice* device) override;
    Status UpdateAvailableModes(GpuDevice& device) override;
    Status UpdateCurrentModes(GpuDevice& device) override;
    /// True while improvements run.
    bool UpdateDecodeModes(GpuDevice&) override { return current_.improvements != 0; }

    void OnPower(GpuDevice& device) override;
    Status OnPowerPolicy(GpuDevice& device) override;
    void OnProtection(GpuDevice& device) override;
    void OnHeat(GpuDevice& device, uint32_t /*engineClock*/) override {
        SendStateReport(device, "the GPU became slower", ReportSubject::Anything);
    }
    void SendStateReport(GpuDevice& device, std::string_view event, ReportSubject subject) override;

    void AdaptClocks(GpuDevice& device) override { RequestClocks(device); }
    Status RequestInitialClocks(GpuDevice& device) override;
    EngineClocks GetRequiredClocks() const override { return {needed_.engine, needed_.memory}; }
    void RefreshClockLimits(GpuDevice& device) override { RefreshSystemInfo(device); }

private:
    /// What is shown: all that decides about the current modes.
    struct Shown {
        DecisionInputs inputs;
        bool isBypassed = false;       ///< the video is to be shown without improvements
        bool needsPermission = false;  ///< most features need the user's permission (Direct3D 11)
        bool isProtected = false;      ///< some protected video is playing on the computer
        bool restrictsLevels = false;  ///< only levels 0 to 2 are allowed, as this video is protected
        bool forcesLevel2 = false;     ///< runs level 2 whether it fits or not, as the video is in BT.2020

        bool operator==(const Shown&) const = default;
    };

    /// The GPU for which the bandwidth model calculates. A setting replaces it by a generic one.
    struct ModelledGpu {
        explicit ModelledGpu(const AdapterCore& adapter);

        uint32_t family;
        uint32_t revision;
    };

    const Settings& GetSettings() const;
    bool HasNewJpegEngine() const;
    void RefreshSystemInfo(GpuDevice& device);
    void Decide(GpuDevice& device, const char* event);
    void FillDeviceState(GpuDevice& device, Shown& shown) const;
    Status UpdateShown(GpuDevice& device, const Shown& shown, const char* operation);

    bool IsLimitedByPowerScheme() const;
    int FindLevelCap() const;
    BestLevel FindCurrentLevel(GpuDevice& device, bool wantsStabilization, BandwidthTotals& totals);
    // Areas are in pixels. "Other streams" are those of the blit except its main one, such as subtitles;
    // "other videos" are those of other blits.
    float AreaOfOtherStreams() const;
    bool HasOtherVideos() const;
    float AreaOfOtherVideos(float otherStreams) const;
    void AddOtherVideos(float otherStreams, float otherVideos, BandwidthTotals& totals);
    void AddFadingVideos(BandwidthTotals& totals) const;
    void UpdatePcomAvailableModes(BandwidthInputs inputs);
    int FindAvailableLevel(const BandwidthInputs& inputs);
    uint32_t SourceRateOf(GpuDevice& device) const;
    void FillSource(GpuDevice& device);
    void ApplyUserModes(const UserChoices& choices, const FeatureModes& user);
    void StoreNeededClocks(const BandwidthTotals& totals);
    void RequestClocks(GpuDevice& device);
    EngineKind JpegEngine() const { return HasNewJpegEngine() ? EngineKind::NewJpeg : EngineKind::Jpeg; }
    ClockRequest JpegClocks(const GpuDevice& device) const;
    ClockRequest RaiseForDecoding(ClockRequest clocks) const;
    HeldClocks& Held() override { return clocks_; }

    const ModelledGpu gpu_;
    BandwidthModel model_;
    BandwidthInputs inputs_;  ///< of the model: the GPU and, from the last decision, streams and displays
    const std::unique_ptr<SystemStateExporter> exporter_;  ///< null unless settings ask for state reports

    // The levels from which the available modes come; empty before the first decision.
    std::optional<int> availableLevel_;
    std::optional<int> pcomAvailableLevel_;

    Shown shown_;
    bool isDecided_ = true;  ///< the current modes are those for `shown_`; false: the next blit decides anew
    Source source_ = Source::None;
    HeldClocks clocks_;
    ClockRequest needed_;  ///< the clocks that `shown_` needs
};

}  // namespace mmd
