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

/// What a report to a watching tool is about. The settings may limit reports to streams.
enum class ReportSubject : uint8_t { Anything, Streams };

/// Decides which features of video quality an adapter's GPU supports, which are available at present and
/// which run for the streams shown, and asks for the clocks that they take. An engine has no lock: its owner
/// lets one thread at a time in. Operations that an engine doesn't need keep the answers given here.
class CapabilityEngine {
public:
    /// Hears of modes that the control panel should know, while the engine still works.
    class Listener {
    public:
        virtual ~Listener() = default;
        virtual Status OnAvailableModesChanged(GpuDevice& device) = 0;
    };

    /// What an engine works with. Its owner keeps all of it alive.
    struct Environment {
        AdapterCore& adapter;
        ActivityList& streams;
        Listener& listener;
        bool asksForClocks = true;  ///< not while a program only tries something out
    };

    CapabilityEngine() = default;
    CapabilityEngine(const CapabilityEngine&) = delete;
    CapabilityEngine& operator=(const CapabilityEngine&) = delete;
    virtual ~CapabilityEngine() = default;

    // Devices and their decode streams, each known by the handle that its messages carry. The list of
    // streams is the owner's; the engine enters and removes them.
    virtual Status OpenDevice(GpuDevice&, bool /*aboveSd*/) { return Status::Ok; }
    virtual Status CloseDevice(GpuDevice&) { return Status::Ok; }
    virtual Status RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle) = 0;
    virtual Status UnregisterDecodeStream(GpuDevice& device, uint32_t handle) = 0;

    // Video processors that want clocks for what they show.
    virtual void AddHoldReference() = 0;
    virtual void ReleaseHoldReference() = 0;
    virtual uint32_t GetHoldCount() const = 0;
    virtual Status AddPowerContext(uint32_t /*context*/) { return Status::Ok; }
    virtual Status RemovePowerContext(uint32_t /*context*/) { return Status::Ok; }

    // What blits show. An unchanged description costs a comparison.
    virtual Status SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) = 0;
    virtual Status SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info) = 0;
    virtual Status SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams) = 0;
    /// Decides even if nothing changed.
    virtual Status ForceStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) = 0;
    /// The next description counts as changed.
    virtual void MarkStreamInfoDirty() {}
    /// Replaces what the descriptions told. False without a size.
    virtual bool SetDecisionInputs(const DecisionInputs&) { return true; }
    /// The streams come from Direct3D 11, where video quality needs the user's leave.
    virtual void SetDx11VideoQuality(bool on) = 0;
    virtual bool IsVideoQualityAllowed() const = 0;

    // The modes that were decided last.
    virtual const FeatureModes& GetSupportedModes() const = 0;
    virtual const FeatureModes& GetPcomSupportedModes() const = 0;
    virtual const FeatureModes& GetAvailableModes() const = 0;
    virtual const FeatureModes& GetPcomAvailableModes() const = 0;
    virtual const FeatureModes& GetCurrentModes() const = 0;
    /// Everything that the GPU's use cases offer.
    virtual FeatureModes GetModelSummary() const { return {}; }
    virtual uint32_t GetHolisticAdaptOptions() const { return 0; }
    virtual uint32_t GetFrameRateConversionCode() const { return 0; }
    virtual bool IsStabilizationClass() const { return true; }
    virtual bool HasNewPrograms() const { return true; }
    /// The user's choices as modes that are asked for.
    virtual FeatureModes ReadUserModes(const UserChoices& choices) const = 0;

    // Deciding anew.
    virtual Status UpdateSupportedModes(GpuDevice* device) = 0;
    virtual Status UpdateAvailableModes(GpuDevice& device) = 0;
    virtual Status UpdateCurrentModes(GpuDevice& device) = 0;
    /// While only decode streams run. True: the device's pictures may go to an underlay plane.
    virtual bool UpdateDecodeModes(GpuDevice&) { return false; }
    virtual void RefreshCurrentModes(GpuDevice&) {}
    virtual Status ReevaluatePowerState(GpuDevice&) { return Status::Ok; }
    virtual void ApplyModel(GpuDevice&) {}
    virtual void ReloadModel() {}

    // Events.
    virtual void OnPower(GpuDevice& device) = 0;
    virtual Status OnPowerPolicy(GpuDevice& device) = 0;
    virtual void OnProtection(GpuDevice&) {}
    /// The GPU was slowed down to this clock, in units of 10 kHz, because of its heat.
    virtual void OnHeat(GpuDevice&, uint32_t /*engineClock*/) {}
    virtual uint32_t GetHeatPaceEventCount() const { return 0; }
    /// It has taken features back since the model was applied, and still works.
    virtual bool IsHot() const { return false; }
    /// 0: the device has no streams on the underlay; 1, 2: it decodes for it, or not.
    virtual void SetUnderlayState(GpuDevice& device, uint32_t state) = 0;

    /// Tells a watching tool what the engine knows. `event` says what has happened.
    virtual void SendStateReport(GpuDevice&, std::string_view /*event*/, ReportSubject) {}

    // Devices hold clocks while they show or decode pictures.
    /// The device's films pause, or have ended.
    virtual Status PauseClocks(GpuDevice&) { return Status::Ok; }
    /// Its decoders go on. What is shown hasn't been told anew yet.
    virtual void ResumeClocks(GpuDevice&) {}
    /// Its streams have no blits that would ask for other clocks.
    virtual void AdaptClocks(GpuDevice&) {}
    /// The device ends, and its streams with it.
    virtual void EndClocks(GpuDevice&) {}

    // Clocks in units of 10 kHz.
    virtual Status RequestInitialClocks(GpuDevice& device) = 0;
    virtual EngineClocks GetRequiredClocks() const = 0;
    virtual void RefreshClockLimits(GpuDevice&) {}
};

}  // namespace mmd
