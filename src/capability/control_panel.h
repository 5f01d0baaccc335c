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

/// An adjustment of a video's colours.
struct ColorControls {
    float brightness = 0;  ///< added, in 8-bit steps
    float contrast = 1;    ///< a factor
    float hue = 0;         ///< degrees
    float saturation = 1;  ///< a factor

    bool operator==(const ColorControls&) const = default;
};

/// How strongly the features work that the user has chosen: 0 to 100 unless a comment says otherwise.
struct FeatureStrengths {
    /// An adjustment of one of six ranges of hue.
    struct StretchedColor {
        float angle = 0;   ///< rotation of the hue, in degrees
        float gain = 100;  ///< saturation, in percent

        bool operator==(const StretchedColor&) const = default;
    };

    float denoise = 0;
    float detail = 0;
    float superResolution = 0;  ///< of detail enhancement after scaling; 0 to 10
    float colorVibrance = 0;
    float contrastShare = 0.25f;  ///< how much of dynamic contrast's curve is mixed in, 0 to 1
    float fleshtone = 0;
    float mosquitoNoise = 0;
    float deblocking = 0;
    float falseContour = 0;
    float staticGamma = 0;
    float frameRateConversion = 0.25f;  ///< 0.25 is low, 0.5 medium, 1 high
    std::array<StretchedColor, 6> colorStretch{};

    // Stabilisation of shaky videos.
    float shakeStrength = 1;  ///< 1 to 3
    float shakeDelay = 1;     ///< pictures
    float shakeZoom = 95;     ///< the part of the picture that stays visible, in percent
    bool showsShakeBesideOriginal = false;
    bool showsShakeLogo = false;

    bool correctsChroma = false;  ///< turns chroma correction on
    float chromaCorrection = 0;   ///< its strength

    bool operator==(const FeatureStrengths&) const = default;
};

/// The library's side of the control panel in which users choose video-quality features. It tells the panel
/// which features an adapter offers, and the rest of the library what the user has chosen. This base class is
/// a panel without features; `CreateControlPanel` makes the real ones.
class ControlPanel {
public:
    explicit ControlPanel(const Settings& settings) : settings_(settings) {}
    virtual ~ControlPanel() = default;

    /// A switch or slider of the control panel.
    struct Row {
        uint32_t number = 0;  ///< a `VqRow`
        FeatureEntry entry;   ///< what the panel offers
        FeatureState state;   ///< what the user has chosen
    };
    virtual std::vector<Row> GetRows() const { return {}; }

    virtual Status Build(AdapterCore&) { return Status::Ok; }

    // After a change in the control panel, the event dispatcher calls these in this order.
    /// Stores the contents of the host's event, a `HostVideoSettings`.
    virtual void TakeSettings(std::span<const std::byte>) {}
    /// Reads the state of each row from the kernel-mode driver. False if the driver refuses.
    virtual bool ReadFeatureStates(GpuDevice&) { return true; }
    /// Reads the choices that the user has made for this application only.
    virtual Status ReloadProfile(GpuDevice&) { return Status::Ok; }
    /// Tells the kernel-mode driver which rows the panel offers.
    virtual Status PublishFeatures(GpuDevice&) { return Status::Ok; }

    /// Publishes whether the device's videos may be shown on the display plane below the desktop (underlay).
    virtual void AnnounceUnderlayState(GpuDevice&) {}

    /// Called when an application begins to show video: loads the user's choices for this application.
    virtual void FollowApplication(GpuDevice&) {}

    /// Shows in the panel whether a video is found to be shaky.
    virtual void SetShakeStatus(GpuDevice&, bool /*isShaky*/) {}
    /// Called when video has been shown for a while. Answers a panel that has asked whether video is shown.
    virtual void AcknowledgeVideoProbe(GpuDevice&) {}

    /// Called when the capability engine finds that other features are possible: tells the kernel-mode driver
    /// which rows the panel offers. The caller holds the engine's lock.
    virtual Status ReportCapabilities(GpuDevice&) { return Status::Ok; }
    /// What the user has chosen. Any thread may call this and the functions below.
    virtual UserChoices GetUserChoices() const { return {}; }
    virtual FeatureStrengths GetStrengths() const { return {}; }

    /// The colours that the user has chosen, which replace those of applications. Empty if there are none.
    virtual std::optional<ColorControls> GetUserColors() const { return {}; }
    /// The range of RGB values that the user has chosen: 1 is 16 to 235, 2 is full range, 0 is no choice.
    virtual uint32_t GetDynamicRange() const { return 0; }
    /// How much gamma is corrected, 0 to 1.
    virtual float GetGammaStrength() const { return 0; }

protected:
    const Settings& settings_;
};

}  // namespace mmd
