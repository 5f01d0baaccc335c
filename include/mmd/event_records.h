#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// What a host reports about the computer around a GPU, with the library's entry `PostEvent`. The examples do
// it.
//
// When. When it has made a device, the host posts `VideoSettings` and `Displays`, and whatever else it knows;
// later each event again when something of it changes. Until then the library assumes full power, displays of
// 60 Hz, and no choices of the user; choices from an earlier run apply from the first `VideoSettings` on.
//
// To which device. Events are about an adapter; any of its devices takes them. On Direct3D 9 one device is
// enough. On Direct3D 11 each device has its own adapter, and needs its own events.
//
// How. The record needn't outlive the call. Its contents apply from the next picture on. Reserved bytes
// aren't read. Types that `GetSupportedEvents` doesn't list are ignored.

namespace mmd {

/// The types of events, each with its record.
struct HostEvent {
    enum Type : uint32_t {
        Power = 1,          ///< `HostPowerEvent`
        VideoSettings = 2,  ///< `HostVideoSettings`
        Displays = 5,       ///< `HostDisplaysEvent`
        Protection = 6,     ///< `HostProtectionEvent`
        Heat = 7,           ///< `HostHeatEvent`
    };
};

/// The computer goes on battery or back, or the driver's power management wants video to use less or more
/// power. GPUs from family 136 on, and some of 130 and 135, only request their clocks again: which features
/// run there depends on the system's power scheme, not on this record.
struct HostPowerEvent {
    enum Told : uint32_t {
        kSaving = 1 << 0,   ///< `saving` is valid
        kQuality = 1 << 3,  ///< if `kSaving` isn't set, `quality` is valid
    };
    static constexpr uint32_t kSavesPower = 1 << 1;   ///< in `saving`: video runs fewer features
    static constexpr uint32_t kFullQuality = 1 << 9;  ///< in `quality`: video runs all features

    uint32_t reserved0 = 0;
    uint32_t told = 0;  ///< `Told`
    uint32_t saving = 0;
    std::array<uint32_t, 69> reserved12{};
    uint32_t isQualityTold = 0;  ///< 0: `quality` isn't valid, whatever `told` says
    uint32_t quality = 0;
    std::array<uint32_t, 59> reserved296{};
};
static_assert(sizeof(HostPowerEvent) == 532);
static_assert(offsetof(HostPowerEvent, isQualityTold) == 288);

/// The user has changed something in the control panel. The library then asks the kernel-mode driver for the
/// rows of the panel and their sliders. The choices in this record only apply to features without such a row,
/// and only with the setting `QMXNextVideoSettings_NA = 1`; otherwise the event just says that rows have
/// changed.
struct HostVideoSettings {
    /// Features that are switched on.
    enum Enabled : uint32_t {
        kDenoise = 1 << 0,
        kDetail = 1 << 1,
        kColorVibrance = 1 << 2,
        kFleshtone = 1 << 3,
        kDynamicContrast = 1 << 4,
        kTrueWhite = 1 << 6,
        kLcdOverdrive = 1 << 7,
        kBlueStretch = 1 << 9,
        kStaticGamma = 1 << 10,
        kDynamicRange = 1 << 11,
        kOverridesModel = 1 << 12,
        kDeblocking = 1 << 14,
        kMosquitoNoise = 1 << 15,
        kInternetVideo = 1 << 16,
    };

    /// `Enabled`.
    bool Has(Enabled bit) const { return (enabled & bit) != 0; }

    /// Bytes of the record; 0: the host has none of these choices, and the library keeps those of its
    /// settings.
    uint32_t size = sizeof(HostVideoSettings);
    uint32_t reserved = 0;
    uint32_t underlayMode = 0;  ///< 1: overlays are also shown on the plane below the desktop
    uint32_t pulldown = 0;      ///< 1: pulldown detection is on
    uint32_t reserved2 = 0;
    uint32_t denoiseStrength = 0;  ///< strengths are on the scale of the panel's sliders
    uint32_t detailStrength = 0;
    uint32_t vibranceStrength = 0;
    uint32_t fleshtoneStrength = 0;
    std::array<uint32_t, 2> reserved3{};
    uint32_t lrtcCoefficient = 0;  ///< a value for LCD overdrive
    int32_t brightness = 0;        ///< 0 changes nothing
    int32_t contrast = 100;        ///< in hundredths, as saturation; 100 changes nothing
    int32_t hue = 0;               ///< in tenths of a degree
    int32_t saturation = 100;
    uint32_t hasUsualColors = 1;  ///< 0 once the user has chosen colours
    uint32_t dynamicContrast = 0;
    uint32_t reserved4 = 0;
    uint32_t enabled = 0;
    uint32_t deinterlaceMethod = 0;
    uint32_t staticGamma = 0;
    uint32_t dynamicRange = 0;
    uint32_t overridesModel = 0;
    uint32_t demoMode = 0;
    uint32_t deblockStrength = 0;
    uint32_t mosquitoStrength = 0;
    uint32_t reserved5 = 0;
    uint32_t internetVideo = 0;
    std::array<uint32_t, 3> reserved6{};
};
static_assert(sizeof(HostVideoSettings) == 128);
static_assert(offsetof(HostVideoSettings, enabled) == 76);

/// A display that shows something.
struct HostDisplay {
    uint32_t flags = 0;        ///< not read
    uint32_t refreshRate = 0;  ///< Hz
    uint32_t width = 0;
    uint32_t height = 0;
    std::array<uint32_t, 12> reserved16{};
};
static_assert(sizeof(HostDisplay) == 64);

/// Displays are connected, disconnected or changed. The library asks the kernel-mode driver for whatever
/// isn't in the record, so the driver has to know of the change before the event.
struct HostDisplaysEvent {
    static constexpr size_t kMost = 6;  ///< most displays

    uint32_t reserved0 = 0;
    uint32_t count = 0;
    std::array<uint32_t, 6> reserved8{};        ///< not read
    std::array<HostDisplay, kMost> displays{};  ///< only the first `count` need exist
};
static_assert(offsetof(HostDisplaysEvent, displays) == 32);

/// Protected video begins to play on the computer, or the last one has ended. Meanwhile GPUs from family 136
/// on, and some of 130 and 135, stabilise no video at all. Video on protected surfaces is never stabilised,
/// on any GPU.
struct HostProtectionEvent {
    /// In `state`: protected video plays, if any of these bits is set.
    static constexpr uint32_t kPlays = 0x3;

    uint32_t reserved0 = 0;
    uint32_t state = 0;
    std::array<uint32_t, 14> reserved8{};
};
static_assert(sizeof(HostProtectionEvent) == 64);

/// The GPU was slowed down because it is too hot. Video then runs fewer features, except on GPUs that go by
/// the power scheme (`HostPowerEvent`).
struct HostHeatEvent {
    static constexpr uint32_t kSlower = 64;

    uint32_t kind = kSlower;  ///< only `kSlower` is handled
    uint32_t clock = 0;       ///< new clock of the shader units, in units of 10 kHz
    std::array<uint32_t, 14> reserved8{};
};
static_assert(sizeof(HostHeatEvent) == 64);

}  // namespace mmd
