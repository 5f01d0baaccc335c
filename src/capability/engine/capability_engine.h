#pragma once

#include <cstdint>
#include <string_view>

#include "capability/engine/feature_modes.h"
#include "capability/engine/vq_feature_rules.h"
#include "module/adapter_info.h"
#include "power/held_clocks.h"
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
/// There are two engines: the `BandwidthEngine` for newer GPUs and the `UseCaseEngine` for older ones.
/// An engine only overrides optional functions, those with a body here, if it has something to do for them.
/// Engines aren't thread-safe: the `QualityManager` holds its lock while it calls them.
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

    explicit CapabilityEngine(const Environment& environment)
        : adapter_(environment.adapter), streams_(environment.streams), listener_(environment.listener) {}
    CapabilityEngine(const CapabilityEngine&) = delete;
    CapabilityEngine& operator=(const CapabilityEngine&) = delete;
    virtual ~CapabilityEngine() = default;

    // Devices that decode (`aboveSd`: more than standard definition), and their streams. A stream's `handle`
    // identifies it in the decoder's messages.
    virtual Status OpenDevice(GpuDevice&, bool /*aboveSd*/) { return Status::Ok; }
    virtual Status CloseDevice(GpuDevice&) { return Status::Ok; }
    virtual Status RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle) = 0;
    virtual Status UnregisterDecodeStream(GpuDevice& device, uint32_t handle) = 0;

    // Count the video processors. A `BandwidthEngine` only requests clocks for features while there is one.
    void AddVideoProcessor() { ++videoProcessors_; }
    void RemoveVideoProcessor() { videoProcessors_ -= videoProcessors_ != 0; }
    uint32_t GetVideoProcessorCount() const { return videoProcessors_; }
    // The driver's handles for the power state of each context of a GPU engine.
    virtual void AddPowerContext(uint32_t /*context*/) {}
    virtual Status RemovePowerContext(uint32_t /*context*/) { return Status::Ok; }

    // Describe what a blit shows: one of Direct3D 9, a frame that kernels compose of several streams
    // ("PCOM"), or a blit of Direct3D 11. The engine only decides anew if the description has changed.
    virtual Status SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) = 0;
    virtual Status SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info) = 0;
    virtual Status SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams) = 0;
    /// Like `SetStreamInfoDX9`, but a `UseCaseEngine` decides anew even if nothing has changed.
    virtual Status ForceStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) = 0;
    /// The next description counts as changed.
    virtual void MarkStreamsChanged() {}
    /// Replaces the last description, without deciding, for a trial. False if the main stream has no size.
    virtual bool SetDecisionInputs(const DecisionInputs& inputs) = 0;
    /// `on`: a Direct3D 11 application hasn't allowed features, so most of them need the user's permission.
    virtual void SetNeedsPermission(bool on) = 0;
    virtual bool IsVideoQualityAllowed() const = 0;

    // The last decisions. Modes with "Pcom" are for frames that kernels compose.
    const FeatureModes& GetSupportedModes() const { return supported_; }
    const FeatureModes& GetPcomSupportedModes() const { return pcomSupported_; }
    const FeatureModes& GetAvailableModes() const { return available_; }
    const FeatureModes& GetPcomAvailableModes() const { return pcomAvailable_; }
    const FeatureModes& GetCurrentModes() const { return current_; }
    /// The modes of stabilisation that the GPU has in any situation.
    virtual FeatureModes GetModelSummary() const { return {}; }
    /// The features that adapt to the picture's content, a mask of `UserChoices::Adapting`.
    virtual uint32_t GetHolisticAdaptOptions() const { return 0; }
    virtual uint32_t GetFrameRateConversionCode() const { return 0; }  ///< 2460: from 24 to 60 Hz; 0: none
    virtual bool CanStabilizeOnBattery() const { return true; }        ///< may also stabilise on battery
    /// Whether the GPU runs the newer versions of shaders and kernels that exist in two.
    virtual bool HasNewPrograms() const { return true; }
    /// Converts the user's choices to modes.
    virtual FeatureModes ReadUserModes(const UserChoices& choices) const = 0;

    // Decide anew about one of the three sets of modes. `device` is null as long as the adapter has none.
    virtual Status UpdateSupportedModes(GpuDevice* device) = 0;
    virtual Status UpdateAvailableModes(GpuDevice& device) = 0;
    virtual Status UpdateCurrentModes(GpuDevice& device) = 0;
    /// Whether decoded pictures may be shown without a blit, on the underlay: a plane below the desktop.
    virtual bool UpdateDecodeModes(GpuDevice&) { return false; }
    /// Like `UpdateCurrentModes`, with a new power level and a state report. At present, nothing calls it.
    virtual void RefreshCurrentModes(GpuDevice&) {}
    /// Requests another power level for the decode engine if the streams need it.
    virtual Status ReevaluatePowerState(GpuDevice&) { return Status::Ok; }
    /// Finds out anew which use cases the GPU can run with its present clocks and displays. A use case says
    /// which features run for certain streams, and what that needs.
    virtual void FindUseCases(GpuDevice&) {}
    /// Reads the use cases anew.
    virtual void ReloadUseCases() {}

    // Events: something has changed, and the engine decides anew.
    virtual void OnPower(GpuDevice& device) = 0;  ///< the power state, or the number of active streams
    virtual Status OnPowerPolicy(GpuDevice& device) = 0;  ///< the power scheme
    virtual void OnProtection(GpuDevice&) {}              ///< protected videos begin or end
    /// The GPU was slowed down to this clock, in units of 10 kHz, because it is too hot.
    virtual void OnHeat(GpuDevice&, uint32_t /*engineClock*/) {}
    virtual uint32_t GetHeatPaceEventCount() const { return 0; }  ///< events that turned features down
    /// Whether features are turned off because of heat, while videos still play.
    virtual bool IsHot() const { return false; }
    /// 0: the device shows no pictures on an underlay plane; 1: it may do so; 2: it may not.
    void SetUnderlayState(GpuDevice& device, uint32_t state) {
        underlayState_ = state;
        SendStateReport(device, "the underlay changes", ReportSubject::Anything);
    }

    /// Logs which rules have turned off improvements that the user wants for the video that is shown.
    void TraceTurnedOff(const UserChoices& choices) { turnedOff_.Log(ReadUserModes(choices), supported_); }

    /// Sends the engine's state to a developers' tool. `event` says what has happened.
    virtual void SendStateReport(GpuDevice& device, std::string_view event, ReportSubject subject) = 0;

    // These are about the clocks that a device has requested for its videos.
    /// Releases the clocks, because playback is paused or has ended.
    virtual Status PauseClocks(GpuDevice& device) { return Held().Pause(device); }
    /// Requests the released clocks again.
    void ResumeClocks(GpuDevice& device) { Held().Resume(device); }
    /// Requests the clocks that the last decision needs, if they differ.
    virtual void AdaptClocks(GpuDevice& device) = 0;
    /// Releases and forgets the clocks. The device may be destroyed afterwards.
    void EndClocks(GpuDevice& device) { Held().End(device); }

    /// Requests a low clock for the JPEG engine. At present, nothing has the quality manager do that.
    virtual Status RequestInitialClocks(GpuDevice& device) = 0;
    /// The clocks for the current modes, in units of 10 kHz.
    virtual EngineClocks GetRequiredClocks() const = 0;
    /// Reads the GPU's clocks and displays anew.
    virtual void RefreshClockLimits(GpuDevice&) {}

protected:
    /// Which front end has described the streams.
    enum class Source : uint8_t { None, Direct3D9, Direct3D11 };

    virtual HeldClocks& Held() = 0;  ///< the clocks that devices have requested

    /// Notifies the control panel if modes have changed. If that fails, the next decision does it again.
    Status TellPanel(GpuDevice& device, bool isChanged) {
        isPanelTold_ &= !isChanged;
        if (isPanelTold_) return Status::Ok;
        const Status status = listener_.OnAvailableModesChanged(device);
        isPanelTold_ = status == Status::Ok;
        return status;
    }

    AdapterCore& adapter_;
    ActivityList& streams_;
    Listener& listener_;
    FeatureModes supported_;
    FeatureModes pcomSupported_;
    FeatureModes available_;
    FeatureModes pcomAvailable_;
    FeatureModes current_;
    TurnedOffTrace turnedOff_;      ///< follows the decisions about `current_`
    bool isPanelTold_ = true;       ///< the control panel knows the supported and available modes
    bool needsPermission_ = false;  ///< most features need the user's permission (Direct3D 11)
    uint32_t underlayState_ = 0;    ///< as `SetUnderlayState` got it, for reports
    uint32_t blits_ = 0;            ///< their number, for reports
    uint32_t videoProcessors_ = 0;  ///< the number of video processors
    uint32_t processor_ = 0;        ///< the video processor of the last blit, by its serial number
};

}  // namespace mmd
