#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "capability/sysinfo/user_choices.h"
#include "mmd/vq_feature_records.h"
#include "services/status.h"

namespace mmd {

class AdapterCore;
class GpuDevice;
class Settings;

/// How colours are adjusted: hue in degrees, brightness in steps of 255, the others as factors.
struct ColorControls {
    float brightness = 0;
    float contrast = 1;
    float hue = 0;
    float saturation = 1;

    bool operator==(const ColorControls&) const = default;
};

/// How strongly the user's features work: 0 to 100 where nothing else is said.
struct FeatureStrengths {
    /// A colour that is stretched, as an angle on the wheel of chroma, and to how many percent.
    struct StretchedColor {
        float angle = 0;
        float gain = 100;

        bool operator==(const StretchedColor&) const = default;
    };

    float denoise = 0;
    float detail = 0;
    float superResolution = 0;  ///< detail of the enhancement that also scales
    float colorVibrance = 0;
    float contrastShare = 0.25f;  ///< of the curve that evens out a picture's light, 0 to 1
    float fleshtone = 0;
    float mosquitoNoise = 0;
    float deblocking = 0;
    float falseContour = 0;
    float staticGamma = 0;
    float frameRateConversion = 0.25f;  ///< 0 to 1
    std::array<StretchedColor, 6> colorStretch{};

    float shakeStrength = 1;
    float shakeDelay = 1;  ///< pictures
    float shakeZoom = 95;
    bool showsShakeBesideOriginal = false;
    bool showsShakeLogo = false;

    bool correctsChroma = false;
    float chromaCorrection = 0;

    bool operator==(const FeatureStrengths&) const = default;
};

/// An adapter's video-quality features as the control panel sees them. The base knows no features.
class ControlPanel {
public:
    explicit ControlPanel(const Settings& settings) : settings_(settings) {}
    virtual ~ControlPanel() = default;

    /// A row of the control panel. The numbers count all rows that there are in any table.
    struct Row {
        uint32_t number = 0;
        FeatureEntry entry;
        FeatureState state;
    };
    virtual std::vector<Row> GetRows() const { return {}; }

    virtual Status Build(AdapterCore&) { return Status::Ok; }

    // What a change in the control panel sets off, in this order.
    /// What the host's event brings along.
    virtual void TakeSettings(std::span<const std::byte>) {}
    /// Asks the kernel-mode driver for the user's choices and sliders. False when it refuses to tell.
    virtual bool ReadFeatureStates(GpuDevice&) { return true; }
    /// The same for those that he made for this application.
    virtual Status ReloadProfile(GpuDevice&) { return Status::Ok; }
    /// Tells the kernel-mode driver which rows the panel may offer from now on.
    virtual Status PublishFeatures(GpuDevice&) { return Status::Ok; }

    /// Tells whoever follows notices whether the device's films may go to an underlay.
    virtual void AnnounceUnderlayState(GpuDevice&) {}

    /// An application shows video: the profile that the control panel has for it counts from now on.
    virtual void FollowApplication(GpuDevice&) {}

    // What video processors tell the control panel.
    virtual void SetMotionDetectStatus(GpuDevice&, bool /*isMoving*/) {}
    /// Video has been shown for a while. A control panel that asked is told.
    virtual void AcknowledgeVideoProbe(GpuDevice&) {}

    /// The same when the capability engine finds that other features are possible. It holds its lock then.
    virtual Status ReportCapabilities(GpuDevice&) { return Status::Ok; }
    /// What the user chose. Any thread may ask.
    virtual UserChoices GetUserChoices() const { return {}; }
    virtual FeatureStrengths GetStrengths() const { return {}; }

    /// The user's own colours, once he took a preset. They replace those of applications.
    virtual std::optional<ColorControls> GetUserColors() const { return {}; }
    /// The range of RGB pictures that the user chose: 1 from 16 to 235, 2 the full one; 0 leaves it open.
    virtual uint32_t GetDynamicRange() const { return 0; }
    /// 0 to 1.
    virtual float GetGammaStrength() const { return 0; }

protected:
    const Settings& settings_;
};

}  // namespace mmd
