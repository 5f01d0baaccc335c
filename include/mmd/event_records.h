#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// What a host tells the library of the computer around a GPU, with `PostEvent`. The examples do it.
//
// When. As soon as there is a device, the host posts `VideoSettings` and `Displays`, and what else it knows;
// later each event whenever something of it changes. Before, the library takes the computer for one with full
// power, displays of 60 Hz and a user who has chosen nothing: his choices from an earlier run count from the
// first `VideoSettings` on.
//
// To whom. Events are about an adapter, and any of its devices takes them. With Direct3D 9 one device is
// enough; with Direct3D 11 each device has an adapter of its own and wants its own events.
//
// How. The record needn't outlive the call. What it brings counts from the next picture on. Reserved bytes
// are 0 or the host's own business, and types that `GetSupportedEvents` doesn't list are ignored.

namespace mmd {

/// The types, each with its record.
struct HostEvent {
    enum Type : uint32_t {
        Power = 1,          ///< `HostPowerEvent`
        VideoSettings = 2,  ///< `HostVideoSettings`
        Displays = 5,       ///< `HostDisplaysEvent`
        Protection = 6,     ///< `HostProtectionEvent`
        Heat = 7,           ///< `HostHeatEvent`
    };
};

/// The computer goes on battery or back, or the driver's power management wants something else of video. GPUs
/// from family 136 on, and some of 130 and 135, ask for their clocks anew, and otherwise go by the video
/// quality of the system's power scheme: what is said here takes no feature from their films.
struct HostPowerEvent {
    enum Told : uint32_t {
        kSaving = 1 << 0,   ///< `saving` holds
        kQuality = 1 << 3,  ///< otherwise `quality` does, if it is told
    };
    static constexpr uint32_t kSavesPower = 1 << 1;   ///< in `saving`: video gets less than its full quality
    static constexpr uint32_t kFullQuality = 1 << 9;  ///< in `quality`: it gets all

    uint32_t reserved0 = 0;
    uint32_t told = 0;
    uint32_t saving = 0;
    std::array<uint32_t, 69> reserved12{};
    uint32_t isQualityTold = 0;
    uint32_t quality = 0;
    std::array<uint32_t, 59> reserved296{};
};
static_assert(sizeof(HostPowerEvent) == 532);
static_assert(offsetof(HostPowerEvent, isQualityTold) == 288);

/// The user has chosen something in the control panel. The library asks the kernel-mode driver for the rows
/// that the panel shows, with their sliders. What is said here counts where the panel has no row for it, and
/// only with the setting `QMXNextVideoSettings_NA = 1`: without it, the event just says that rows have
/// changed.
struct HostVideoSettings {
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

    bool Has(Enabled bit) const { return (enabled & bit) != 0; }

    /// 0: the host has none of these choices. Those of the settings stay.
    uint32_t size = sizeof(HostVideoSettings);
    uint32_t reserved = 0;
    uint32_t underlayMode = 0;  ///< 1: overlays are shown on the underlay as well
    uint32_t pulldown = 0;
    uint32_t reserved2 = 0;
    uint32_t denoiseStrength = 0;
    uint32_t detailStrength = 0;
    uint32_t vibranceStrength = 0;
    uint32_t fleshtoneStrength = 0;
    std::array<uint32_t, 2> reserved3{};
    uint32_t lrtcCoefficient = 0;
    int32_t brightness = 0;
    int32_t contrast = 100;  ///< in hundredths, as saturation
    int32_t hue = 0;         ///< in tenths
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
    uint32_t flags = 0;        ///< the host's own
    uint32_t refreshRate = 0;  ///< Hz
    uint32_t width = 0;
    uint32_t height = 0;
    std::array<uint32_t, 12> reserved16{};
};
static_assert(sizeof(HostDisplay) == 64);

/// Displays come, go or change. What the library hasn't heard here it asks the kernel-mode driver, who has to
/// know of the change already.
struct HostDisplaysEvent {
    static constexpr size_t kMost = 6;

    uint32_t reserved0 = 0;
    uint32_t count = 0;
    std::array<uint32_t, 6> reserved8{};        ///< what hosts say here decides nothing
    std::array<HostDisplay, kMost> displays{};  ///< only `count` of them need be there
};
static_assert(offsetof(HostDisplaysEvent, displays) == 32);

/// Protected films begin to play on the computer, or none plays any more. Meanwhile GPUs from family 136 on,
/// and some of 130 and 135, steady no film at all. Films on protected surfaces are never steadied, on no GPU
/// and whatever is told here.
struct HostProtectionEvent {
    static constexpr uint32_t kPlays = 0x3;  ///< any of these bits

    uint32_t reserved0 = 0;
    uint32_t state = 0;
    std::array<uint32_t, 14> reserved8{};
};
static_assert(sizeof(HostProtectionEvent) == 64);

/// The GPU was slowed down because of its heat. Films then run fewer features, but on GPUs that go by the
/// power scheme (`HostPowerEvent`).
struct HostHeatEvent {
    static constexpr uint32_t kSlower = 64;

    uint32_t kind = kSlower;  ///< others are ignored
    uint32_t clock = 0;       ///< of the engine, in units of 10 kHz
    std::array<uint32_t, 14> reserved8{};
};
static_assert(sizeof(HostHeatEvent) == 64);

}  // namespace mmd
