#pragma once

#include <cstdint>
#include <string_view>

#include "capability/engine/feature_modes.h"
#include "module/adapter_info.h"
#include "services/status.h"

namespace mmd {

class ActivityList;
class AdapterCore;
class GpuDevice;
struct DecisionInputs;
struct DecodeStreamInfo;
struct Dx11StreamDescriptor;
struct ComposingReport;
struct StreamDescriptor;
struct UserChoices;

/// What a state report to a developers' tool is about. A setting limits reports to those about streams.
enum class ReportSubject : uint8_t { Anything, Streams };

/// Decides in which modes (bit masks, 0 is off) video-quality features run, and requests the GPU clocks that
/// they need. There are three sets of modes: those that the GPU supports, those that are available with its
/// present power and displays, and the current ones for the streams that are shown.
///
/// The engines are the `BandwidthEngine` for newer GPUs and the `UseCaseEngine` for older ones. They aren't
/// thread-safe: the `QualityManager` locks them. Functions with a body here are optional.
class CapabilityEngine {
public:
    /// Is notified when the control panel can offer other features. The engine is still locked then.
    class Listener {
    public:
        virtual ~Listener() = default;
        virtual Status OnAvailableModesChanged(GpuDevice& device) = 0;
    };

    /// What an engine needs. All of it must outlive the engine.
    struct Environment {
        AdapterCore& adapter;
        ActivityList& streams;  ///< the adapter's decode streams
        Listener& listener;
        bool asksForClocks = true;  ///< false for trials, which only find out what would run
    };

    CapabilityEngine() = default;
    CapabilityEngine(const CapabilityEngine&) = delete;
    CapabilityEngine& operator=(const CapabilityEngine&) = delete;
    virtual ~CapabilityEngine() = default;

    // Devices that decode (`aboveSd`: HD or more) and their streams, by the handles in decoders' messages.
    virtual Status OpenDevice(GpuDevice&, bool /*aboveSd*/) { return Status::Ok; }
    virtual Status CloseDevice(GpuDevice&) { return Status::Ok; }
    virtual Status RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle) = 0;
    virtual Status UnregisterDecodeStream(GpuDevice& device, uint32_t handle) = 0;

    // The number of video processors that need clocks.
    virtual void AddHoldReference() = 0;
    virtual void ReleaseHoldReference() = 0;
    virtual uint32_t GetHoldCount() const = 0;
    // The driver's handles for the power state of each context of a GPU engine.
    virtual Status AddPowerContext(uint32_t /*context*/) { return Status::Ok; }
    virtual Status RemovePowerContext(uint32_t /*context*/) { return Status::Ok; }

    // Describe what a blit shows. The engine only decides anew if the description has changed.
    virtual Status SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) = 0;
    virtual Status SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info) = 0;
    virtual Status SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams) = 0;
    /// Decides even if nothing changed.
    virtual Status ForceStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) = 0;
    /// The next description counts as changed.
    virtual void MarkStreamInfoDirty() {}
    /// Replaces the last description, without deciding. False if the main stream has no size.
    virtual bool SetDecisionInputs(const DecisionInputs&) { return true; }
    /// `on`: a Direct3D 11 application hasn't allowed features, so most of them need the user's permission.
    virtual void SetDx11VideoQuality(bool on) = 0;
    virtual bool IsVideoQualityAllowed() const = 0;

    // The last decisions. Modes with "Pcom" are for frames that kernels compose of several layers.
    virtual const FeatureModes& GetSupportedModes() const = 0;
    virtual const FeatureModes& GetPcomSupportedModes() const = 0;
    virtual const FeatureModes& GetAvailableModes() const = 0;
    virtual const FeatureModes& GetPcomAvailableModes() const = 0;
    virtual const FeatureModes& GetCurrentModes() const = 0;
    /// The modes of stabilisation that the GPU has in any situation.
    virtual FeatureModes GetModelSummary() const { return {}; }
    /// The features that adapt to the picture's content: 1 mosquito noise, 2 denoise, 4 deblocking.
    virtual uint32_t GetHolisticAdaptOptions() const { return 0; }
    virtual uint32_t GetFrameRateConversionCode() const { return 0; }  ///< 2460: from 24 to 60 Hz
    virtual bool IsStabilizationClass() const { return true; }         ///< may stabilise on battery
    virtual bool HasNewPrograms() const { return true; }  ///< the newer ones, where there are two
    /// Converts the user's choices to modes.
    virtual FeatureModes ReadUserModes(const UserChoices& choices) const = 0;

    // Decide anew about one of the sets of modes. `device` is null as long as the adapter has none.
    virtual Status UpdateSupportedModes(GpuDevice* device) = 0;
    virtual Status UpdateAvailableModes(GpuDevice& device) = 0;
    virtual Status UpdateCurrentModes(GpuDevice& device) = 0;
    /// Whether decoded pictures may be shown without a blit, on the underlay: a plane below the desktop.
    virtual bool UpdateDecodeModes(GpuDevice&) { return false; }
    /// Like `UpdateCurrentModes`, with a new power level and a state report. At present, nothing calls it.
    virtual void RefreshCurrentModes(GpuDevice&) {}
    /// Requests another power level for the decode engine if the streams need it.
    virtual Status ReevaluatePowerState(GpuDevice&) { return Status::Ok; }
    // A use case says which features run for certain streams, and what GPU, clocks and displays that needs.
    /// Finds out anew which use cases the GPU can run with its present clocks and displays.
    virtual void ApplyModel(GpuDevice&) {}
    /// Reads the use cases anew.
    virtual void ReloadModel() {}

    // Events.
    virtual void OnPower(GpuDevice& device) = 0;
    virtual Status OnPowerPolicy(GpuDevice& device) = 0;
    virtual void OnProtection(GpuDevice&) {}
    /// The GPU was slowed down to this clock, in units of 10 kHz, because it is too hot.
    virtual void OnHeat(GpuDevice&, uint32_t /*engineClock*/) {}
    virtual uint32_t GetHeatPaceEventCount() const { return 0; }
    /// Whether features are turned off because of heat, while videos still play.
    virtual bool IsHot() const { return false; }
    /// 0: the device shows no pictures on an underlay plane; 1: it may do so; 2: it may not.
    virtual void SetUnderlayState(GpuDevice& device, uint32_t state) = 0;

    /// Sends the engine's state to a developers' tool. `event` says what has happened.
    virtual void SendStateReport(GpuDevice&, std::string_view /*event*/, ReportSubject) {}

    // The clocks that a device has requested for its videos.
    /// Releases them, because playback is paused or has ended.
    virtual Status PauseClocks(GpuDevice&) { return Status::Ok; }
    /// Requests the released clocks again.
    virtual void ResumeClocks(GpuDevice&) {}
    /// Requests the clocks that the last decision needs, if they differ.
    virtual void AdaptClocks(GpuDevice&) {}
    /// Releases and forgets them. The device may be destroyed afterwards.
    virtual void EndClocks(GpuDevice&) {}

    // Clocks in units of 10 kHz.
    virtual Status RequestInitialClocks(GpuDevice& device) = 0;
    virtual EngineClocks GetRequiredClocks() const = 0;
    virtual void RefreshClockLimits(GpuDevice&) {}
};

}  // namespace mmd
