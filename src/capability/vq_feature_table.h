#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "capability/sysinfo/user_choices.h"
#include "services/status.h"

namespace mmd {

class AdapterCore;
class MmdDeviceBase;
class Settings;

/// How colours are adjusted: hue in degrees, brightness in steps of 255, the others as factors.
struct ColourControls {
    float brightness = 0;
    float contrast = 1;
    float hue = 0;
    float saturation = 1;

    bool operator==(const ColourControls&) const = default;
};

/// An adapter's video-quality features as the control panel sees them. The base knows no features.
class VqFeatureTable {
public:
    explicit VqFeatureTable(const Settings& settings) : settings_(settings) {}
    virtual ~VqFeatureTable() = default;

    virtual Status Build(AdapterCore&) { return Status::Ok; }

    /// What a change in the control panel sets off.
    virtual void SetSettingsBlock(std::span<const std::byte>) {}
    virtual void ReadFeatureStates(MmdDeviceBase&) {}
    virtual void RefreshVideoSettingHandler(MmdDeviceBase&) {}
    virtual void PublishFeatures(MmdDeviceBase&) {}
    virtual void BroadcastStreamState(MmdDeviceBase&) {}

    /// Tells the kernel-mode driver which features the control panel may offer.
    virtual Status ReportCapabilities(MmdDeviceBase&) { return Status::Ok; }
    /// What the user chose. Any thread may ask.
    virtual UserChoices GetUserChoices() const { return {}; }

    /// The user's own colours, once he took a preset. They replace those of applications.
    virtual std::optional<ColourControls> GetUserColours() const { return {}; }
    /// The range of RGB pictures that the user chose: 1 from 16 to 235, 2 the full one; 0 leaves it open.
    virtual uint32_t GetDynamicRange() const { return 0; }
    /// 0 to 1.
    virtual float GetGammaStrength() const { return 0; }

protected:
    const Settings& settings_;
};

}  // namespace mmd
