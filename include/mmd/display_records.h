#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"

// What the kernel-mode driver is told and asked of a display that shows composed frames.

namespace mmd {

/// Asks for a refresh rate that suits a video. Its frame is that of driver requests.
struct DisplayRateEscape {
    static constexpr uint32_t kCode = 0x02000000;
    static constexpr uint32_t kRequest = 0x00140028;
    enum Kind : uint32_t { kStart = 1, kUpdate = 3, kRelease = 2 };

    uint32_t size = sizeof(DisplayRateEscape) - 4;
    uint32_t frameSize = 16;
    uint32_t request = kRequest;
    uint32_t reserved12 = 0;
    uint32_t display = 0;
    uint32_t parameterSize = sizeof(DisplayRateEscape) - 20;
    uint32_t reserved24 = 0;
    uint32_t kind = 0;
    uint32_t numerator = 0;
    uint32_t denominator = 0;
    uint32_t reserved40[19]{};
};
static_assert(sizeof(DisplayRateEscape) == 116 && offsetof(DisplayRateEscape, kind) == 28);

struct DisplayRateAnswer {
    uint32_t size = 8;
    uint32_t sizeAgain = 8;
    int32_t result = -1;
};
static_assert(sizeof(DisplayRateAnswer) == 12);

/// Starts and stops pictures that come in pairs, one for each eye.
struct DisplayStreamEscape {
    static constexpr uint32_t kCode = 0x06002D03;
    enum Action : uint32_t { kStart = 1, kStop = 2 };

    uint32_t size = 64;
    uint32_t sizeAgain = 64;
    uint32_t display = 0;
    uint32_t action = 0;
    uint32_t count = 1;
    uint32_t reserved20[12]{};
};
static_assert(sizeof(DisplayStreamEscape) == 68);

struct DisplayStreamAnswer {
    uint32_t size = 64;
    uint32_t reserved4[16]{};
};
static_assert(sizeof(DisplayStreamAnswer) == 68);

/// A mode of a display. The driver tells whether it shows pairs of pictures.
struct StereoDisplayMode {
    enum Kind : uint32_t { kNone, kFirst, kSecond };

    uint32_t size = sizeof(StereoDisplayMode);
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t bitsPerPixel = 32;
    uint32_t rate = 0;
    uint32_t reserved20 = 64;
    uint32_t isSupported = 1;
    uint32_t reserved28[14]{};
    uint32_t kind = kNone;
    uint32_t reserved88[9]{};
};
static_assert(sizeof(StereoDisplayMode) == 124 && offsetof(StereoDisplayMode, kind) == 84);

struct StereoModesEscape {
    static constexpr uint32_t kCode = 0x03002C03;

    uint32_t size = 64;
    uint32_t sizeAgain = 64;
    uint32_t display = 0;
    uint32_t count = 0;
    Packed<uint64_t> modes{};  ///< address of as many `StereoDisplayMode`
    uint32_t reserved24[11]{};
};
static_assert(sizeof(StereoModesEscape) == 68 && offsetof(StereoModesEscape, modes) == 16);

struct StereoModesAnswer {
    uint32_t size = 60;
    uint32_t sizeAgain = 60;
    uint32_t status = 0;  ///< 0: the driver has told
    uint32_t reserved12[13]{};
};
static_assert(sizeof(StereoModesAnswer) == 64 && offsetof(StereoModesAnswer, status) == 8);

/// How a display adjusts its colours, and within which limits: the answer to `driver_request::kReadColors`.
struct DisplayColors {
    /// The places of the controls, and their numbers.
    enum Kind : uint32_t { kBrightness, kContrast, kHue, kSaturation, kGamma };
    struct Control {
        float least = 0;
        float most = 0;
        float usual = 0;
        uint32_t reserved12 = 0;
        float now = 0;
        uint32_t reserved20 = 0;
        uint32_t isSupported = 0;
        uint32_t reserved28[2]{};
    };

    uint32_t size = sizeof(DisplayColors) - 4;
    uint32_t reserved4[9]{};
    std::array<Control, 63> controls{};
    uint32_t reserved2308[8]{};
};
static_assert(sizeof(DisplayColors) == 2340 && offsetof(DisplayColors, controls) == 40 &&
              sizeof(DisplayColors::Control) == 36);

/// A new value. Requests with `driver_request::kWriteColors` and `kWriteOverlayColors` tell how many there
/// are, and then have them in a row.
struct DisplayColorChange {
    static constexpr size_t kCount = 32, kFirst = 52;  ///< places in the request

    uint32_t size = sizeof(DisplayColorChange);
    uint32_t kind = 0;  ///< of `DisplayColors`
    uint32_t reserved8 = 0;
    float value = 0;
    uint32_t reserved16[4]{};
};
static_assert(sizeof(DisplayColorChange) == 32 && offsetof(DisplayColorChange, value) == 12);

}  // namespace mmd
